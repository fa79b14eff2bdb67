#include "virtual_device/system_driver.h"

#include "base/errors.h"
#include "devicedriver/user_space/board_memory.h"
#include "devicedriver/user_space/records.h"
#include "virtual_device/camera_info.h"
#include "virtual_device/device_driver.h"
#include "virtual_device/insist.h"
#include "virtual_device/ip_configuration.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <span>
#include <stdexcept>
#include <utility>

namespace devicedriver {

using namespace virtual_device::zent;

namespace {

constexpr uint32_t kOwnerMask = 0x03000000, kSystemOwner = 0x01000000;

bool IsVersionSupported(const zent::Version& version)
{
    return version.major >= 1 && version.minor >= 2;
}

NtStatus ListCameras(DeviceList& devices, std::span<uint8_t> buffer)
{
    uint32_t room = 0;
    if (buffer.size() < sizeof room)
        return kStatusInvalidParameter;
    std::memcpy(&room, buffer.data(), sizeof room);
    uint32_t count = devices.Count();
    if (room > 0) {
        const std::span<uint8_t> records = buffer.subspan(sizeof room);
        room = std::min<uint32_t>(room, records.size() / sizeof(CameraInfoRecord));
        count = 0;
        for (const ZentDeviceEntry& device : devices.Devices()) {
            if (count == room)
                break;
            // An open camera that is missing here is given up until it is listed again.
            const bool answers = Insist([&] {
                const CameraInfoRecord record = FillZentCameraListEntry(*device, devices);
                std::memcpy(&records[count * sizeof record], &record, sizeof record);
            });
            count += answers;
            if (!answers)
                devices.TellAgain();
        }
    }
    std::memcpy(buffer.data(), &count, sizeof count);
    return kStatusSuccess;
}

NtStatus TellDeviceInformation(const DeviceList& devices, std::span<uint8_t> buffer)
{
    if (buffer.size() != sizeof(DeviceInformationRecord))
        return kStatusInvalidParameter;
    const ZentDeviceEntry camera = devices.FindDeviceByIndex(Load<DeviceInformationRecord>(buffer).device);
    const auto open = GetZentDeviceMap().Find(camera->index);
    return Answer(buffer, FillZentDeviceInfo(*camera, devices, open ? &open->NodeMap() : nullptr));
}

NtStatus AnswerRequest(DeviceList& devices, uint32_t code, std::span<uint8_t> buffer)
{
    switch (code) {
    case request::DeviceList:
        return ListCameras(devices, buffer);
    case request::DeviceInformation:
        return TellDeviceInformation(devices, buffer);
    case request::IpConfiguration:
        return ConfigureGigEAddress(devices, buffer);
    case request::InUse:
        return kStatusSuccess;
    default:
        return kStatusNotImplemented;
    }
}

}

std::shared_ptr<ZentSystemDriver::DeviceList> ZentSystemDriver::List() const
{
    const std::lock_guard lock(m_mutex);
    return m_devices;
}

void ZentSystemDriver::SetCompatibilityMode(bool enabled)
{
    m_compatibilityMode = enabled;
}

NtStatus ZentSystemDriver::Open()
{
    if (!m_compatibilityMode || !zent::Library::IsAvailable())
        return kStatusNoSuchDevice;
    try {
        auto library = std::make_shared<const zent::LibraryUse>();
        if (!IsVersionSupported(zent::Library::GetVersion()))
            return kStatusNoSuchDevice;
        const auto changed = FindEvent(DevicesChanged, AutomaticReset, 0);
        auto devices = std::make_shared<DeviceList>(std::move(library), [changed] { changed->Set(); });
        const std::lock_guard lock(m_mutex);
        m_devices = std::move(devices);
        return kStatusSuccess;
    } catch (const std::exception&) {
        TellSlip();
        return kStatusNoSuchDevice;
    }
}

NtStatus ZentSystemDriver::Close()
{
    std::shared_ptr<DeviceList> closed; // ends without the lock
    const std::lock_guard lock(m_mutex);
    closed.swap(m_devices);
    return kStatusSuccess;
}

NtStatus ZentSystemDriver::Read(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size,
                                uint32_t deviceIndex, uint32_t)
{
    const auto devices = List();
    if (!devices)
        return kStatusNoSuchDevice;
    const ZentDeviceEntry device = devices->FindDeviceByIndex(deviceIndex);
    const BoardAnswers answers{
        [&] { return FillZentBoardInfoBlock(*device, *devices); },
        [&] { return static_cast<uint8_t>(device->cameraId); },
    };
    try {
        return answers.Read(kind, address, {buffer, buffer ? size : 0});
    } catch (const std::exception&) {
        TellSlip();
        return kStatusNoSuchDevice;
    }
}

NtStatus ZentSystemDriver::Write(uint32_t, uint32_t, const uint8_t*, uint32_t, uint32_t, bool)
{
    return kStatusNotImplemented;
}

NtStatus ZentSystemDriver::IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* bytesReturned,
                                     uint32_t*)
{
    const auto devices = List();
    if (!devices)
        return kStatusNoSuchDevice;
    NtStatus status;
    try {
        status = AnswerRequest(*devices, code, {static_cast<uint8_t*>(buffer), buffer ? size : 0});
    } catch (const std::out_of_range&) {
        status = kStatusNoSuchDevice;
    } catch (const std::exception&) {
        TellSlip();
        status = kStatusFailed;
    }
    if (bytesReturned)
        *bytesReturned = status == kStatusSuccess ? size : 0;
    return status;
}

std::shared_ptr<VirtualRemoteEvent> ZentSystemDriver::FindEvent(uint32_t eventId, uint32_t resetKind,
                                                                uint32_t initialState)
{
    const std::lock_guard lock(m_mutex);
    auto& event = m_events[eventId];
    if (!event)
        event = std::make_shared<VirtualRemoteEvent>(eventId, resetKind, initialState);
    return event;
}

NtStatus ZentSystemDriver::RegisterRemoteEvent(RemoteEventPtr& slot, uint32_t, uint32_t eventId,
                                               uint32_t resetKind, uint32_t initialState)
{
    if ((eventId & kOwnerMask) != kSystemOwner || (eventId == DevicesChanged && resetKind != AutomaticReset))
        return kStatusInvalidParameter;
    auto event = FindEvent(eventId, resetKind, initialState);
    if (event->GetResetKind() != resetKind)
        return kStatusInvalidParameter;
    if (initialState == 1)
        event->Set();
    slot = std::move(event);
    return kStatusSuccess;
}

NtStatus ZentSystemDriver::UnregisterRemoteEvent(RemoteEventPtr& slot, uint32_t)
{
    slot.reset();
    return kStatusSuccess;
}

void ZentSystemDriver::Shutdown()
{
    const std::lock_guard lock(m_mutex);
    m_events.clear();
}

std::unique_ptr<CDriver> ZentSystemDriver::CreateDeviceDriver(uint32_t deviceId)
{
    const auto devices = List();
    if (!devices)
        throw std::out_of_range("Invalid device id");
    return std::make_unique<ZentDeviceDriver>(devices->FindDeviceByIndex(deviceId - m_technology.idOffset));
}

}
