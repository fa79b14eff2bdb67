#include "core/library.h"

#include "base/board_types.h"
#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/standby.h"
#include "devicedriver/camera_list.h"
#include "devicedriver/network_requests.h"
#include "devicedriver/system_drivers.h"
#include "link/event_record.h"
#include "oslib/one_of.h"

#include <vyra/vyra.h>

#include <algorithm>

using camera_list::camera_list_entry;
using devicedriver::SystemDrivers;

namespace {

constexpr uint32_t kDeviceIdMask = 0x7FF;
constexpr uint32_t kUploadBit = 0x10000;
constexpr uint32_t kWantsFirmware = 0x10; // in the status of a listed camera

// Boards that don't tell their type, and one that goes by another's.
uint8_t BoardTypeOf(const CameraInfoRecord& camera)
{
    if (camera.boardType == 0 || camera.boardType == 0xFF)
        return camera.deviceId < devicedriver::kFirstNetworkId ? board::kUsb2KA : board::kGigEKD;
    return camera.boardType == 0x89 ? board::kNewGigEKG : camera.boardType;
}

// The drivers of all technologies, open while a camera is looked for.
class OpenDrivers
{
public:
    OpenDrivers() { SystemDrivers().OpenDrivers(devicedriver::AllTechnologies); }
    ~OpenDrivers() { SystemDrivers().CloseDrivers(devicedriver::AllTechnologies); }
    OpenDrivers(const OpenDrivers&) = delete;
};

}

// The camera that the record names was tried before: the next one is looked for.
int CLibrary::SelectCamera(CameraInfoRecord* camera, uint32_t handleWord, bool mustBeFree, bool uploadAllowed)
{
    const auto isWanted = [&](const CameraInfoRecord& listed) {
        if (handleWord == 0)
            return true;
        if (handleWord & VY_BY_DEVICE)
            return listed.deviceId == std::max(handleWord & kDeviceIdMask, 1u);
        return listed.cameraId == handleWord;
    };
    camera_list::RefreshCameraList();
    camera_list::StoreLock lock;
    int32_t status = kNoSuchDevice;
    bool isPassed = camera->deviceId == 0;
    for (const camera_list_entry& entry : camera_list::GetCameraListStore(lock)) {
        if (!isPassed) {
            isPassed = entry.HasSameKey({*camera});
            continue;
        }
        if (!isWanted(entry.record))
            continue;
        if (mustBeFree && (entry.record.inUse != 0 || entry.returned)) {
            status = kDeviceInUse;
        } else if ((entry.record.status & kWantsFirmware) && !uploadAllowed) {
            status = kNeedsFirmware;
        } else {
            *camera = entry.record;
            return kSuccess;
        }
    }
    return status;
}

int CLibrary::GetDuration(uint32_t handleWord, uint32_t* ms)
{
    if (!ms)
        return kInvalidParameter;
    const uint32_t wanted = handleWord & ~kUploadBit;
    CameraInfoRecord camera{};
    if (int code = SelectCamera(&camera, wanted, wanted == 0, true))
        return code;
    if (!IsOneOf(BoardTypeOf(camera), {board::kGigEKA, board::kGigEKB, board::kGigEKG, board::kGigEPoE,
                                       board::kGigEKQ, board::kRobotic}))
        return kNotSupportedByCamera;
    *ms = kFirmwareUploadMs;
    return kSuccess;
}

int CLibrary::InitBoard(uint32_t* handleWord)
{
    const OpenDrivers drivers;
    const bool uploadAllowed = (*handleWord & kUploadBit) || m_starterUploadAllowed;
    *handleWord &= ~kUploadBit;
    // Two calls that ask for any camera must not choose the same one.
    std::unique_lock firstFree(m_firstFreeMutex, std::defer_lock);
    if (*handleWord == 0)
        firstFree.lock();
    if ((*handleWord & VY_BY_DEVICE) && (*handleWord & kDeviceIdMask) == 0)
        *handleWord |= 1;

    const uint32_t wanted = *handleWord;
    CameraInfoRecord camera{};
    int32_t code = SelectCamera(&camera, wanted, true, uploadAllowed);
    if (code != kSuccess)
        return code;
    code = OpenCamera(camera, handleWord);
    // Another program may be opening the first free camera, which is listed as free until that is done.
    while (code == kCannotOpen && wanted == 0 && SelectCamera(&camera, 0, true, uploadAllowed) == kSuccess)
        code = OpenCamera(camera, handleWord);
    return code;
}

int CLibrary::OpenCamera(const CameraInfoRecord& camera, uint32_t* handleWord)
{
    auto device = std::make_shared<CDevice>(BoardTypeOf(camera), camera.sensorId);
    uint32_t deviceId = camera.deviceId | VY_BY_DEVICE;
    int32_t code = device->InitDevice(deviceId, camera);
    uint32_t handle = 0;
    if (code == kSuccess) {
        code = Guarded([&] {
            device->capture.SetCameraMemoryMode(VY_TRANSFER_AT_ONCE, device->link.board.IsGigE());
            handle = AssignHandle(device);
            *handleWord = handle;
            if (handle == 0)
                throw VYIErrorException(kAllDevicesInUse);
            camera_list::SetEntryDevice({camera}, device.get(), handle);
            StartDeviceChangeMonitoring(devicedriver::TechnologyOfDeviceId(camera.deviceId));
        });
    }
    if (code == kSuccess)
        return kSuccess;
    if (handle != 0) {
        camera_list::SetEntryDevice({camera}, nullptr, 0);
        SetDevice(handle, nullptr);
        UnlockDevice(handle);
    }
    device->CloseDevice(0);
    return code;
}

int CLibrary::ExitBoard(uint32_t handle, bool keepSensor, bool signalRemoval)
{
    if (CheckCameraHandle(handle) != 0)
        return kFailure;
    if (const auto open = GetDevice(handle); open && open->link.turns.IsCaptureThread())
        throw VYIErrorException(kAccessDenied); // a function of the application that would wait for itself
    // Whoever waits for an image gives up.
    if (!LockDeviceToClose(handle))
        throw VYIErrorException(kMultiplexerBusy);
    std::shared_ptr<CDevice> device = m_devices[handle];
    if (!device) {
        UnlockDevice(handle);
        return kFailure;
    }

    camera_list::ForgetDevice(device.get());
    const uint32_t technology = devicedriver::TechnologyOfDeviceId(device->GetCameraInfo().deviceId);
    StopAndClose(*device, keepSensor);
    if (signalRemoval)
        device->events.Signal(CEventHandler::kRemovalMessage);
    SetDevice(handle, nullptr);
    device.reset();
    UnlockDevice(handle);
    // After a removal the handle is still locked, and whoever holds one doesn't wait for the listener.
    StopDeviceChangeMonitoring(technology, !signalRemoval);
    SystemDrivers().SignalListeners(); // somebody may be waiting for the camera to be free
    return kSuccess;
}
