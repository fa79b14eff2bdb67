#include "base/board_types.h"
#include "core/library.h"

#include "base/errors.h"
#include "base/sensor_traits.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/kept_settings.h"
#include "devicedriver/camera_list.h"
#include "devicedriver/system_drivers.h"
#include "link/event_record.h"
#include "oslib/one_of.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <tuple>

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
        return camera.deviceId < 1000 ? 0x40 : 0x80;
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

// Else the sensor would wake up waiting for triggers that its driver knows nothing of.
int SwitchTriggerOff(CDevice& device)
{
    if (device.capture.SetExternalTrigger(VY_TRIGGER_OFF) != kSuccess)
        return kSuccess;
    const int code = device.sensor.SetTriggerMode(0, 0);
    return IsRefusal(code) ? kSuccess : code;
}

// Nothing here and in the next keeps a camera from being closed or sent to sleep, which ends images in any
// case. Some sensors must run once more before they can be stopped for good.
void StopForGood(CDevice& device)
{
    const Board& board = device.link.board;
    if (TraitsOf(board.sensorId).compactBoardStopsTwice && board.HasIoExtension()) {
        std::ignore = device.link.StopLive(VY_STOP_NOW);
        device.capture.CaptureVideo(VY_DONT_WAIT, false);
    }
    std::ignore = device.link.StopLive(VY_STOP_NOW);
}

void StopMerging(CDevice& device)
{
    std::ignore = device.link.StopLive(VY_STOP_NOW);
    uint32_t off = 0;
    device.DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_MERGE, &off, sizeof off);
    device.capture.CaptureVideo(VY_DONT_WAIT, false); // it, too, runs once more
}

void StopAndClose(CDevice& device, bool keepSensor)
{
    // The image in hand is still handled, but no automatic control shall wake the sensor for it.
    const std::lock_guard turn(device.controls.settingsLock);
    device.capture.LeaveImages();
    Guarded([&] {
        if (TraitsOf(device.link.board.sensorId).closesSeparated)
            StopMerging(device);
        StopForGood(device);
        device.capture.SetDisplayMode(VY_DISPLAY_BITMAP);
        device.capture.SetDisplayWindow(0);
        if (!device.removed && !keepSensor) {
            StopLiveAndForwardSwitch(&device, 1);
            std::ignore = device.sensor.PrepareCmosisExit();
        }
    });
    Guarded([&] { device.CloseDevice(0); });
}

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
            device->capture.SetCameraMemoryMode(2, device->link.board.IsGigE());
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
        const std::lock_guard lock(m_slots[handle].mutex); // another thread may have found the camera by now
        SetDevice(handle, nullptr);
    }
    device->CloseDevice(0);
    return code;
}

int CLibrary::ExitBoard(uint32_t handle, bool keepSensor, bool signalRemoval)
{
    if (CheckCameraHandle(handle) != 0)
        return kFailure;
    if (const auto open = GetDevice(handle); open && open->link.IsCaptureThread())
        throw VYIErrorException(kAccessDenied); // a function of the application that would wait for itself
    // Whoever waits for an image gives up.
    if (!LockDeviceToClose(handle))
        throw VYIErrorException(kMultiplexerBusy);
    std::shared_ptr<CDevice> device = m_slots[handle].device;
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

int StopLiveAndForwardSwitch(CDevice* device, uint32_t standby)
{
    if (!device)
        return kFailure;
    int triggered = kSuccess;
    if (standby) {
        StopForGood(*device);
        if (SwitchTriggerOff(*device) != kSuccess)
            triggered = SwitchTriggerOff(*device);
    }
    if (int code = device->sensor.PrepareCapture(standby))
        return code;
    const int stopped = device->link.SetCaptureStopMode(standby);
    return triggered != kSuccess ? triggered : stopped;
}
