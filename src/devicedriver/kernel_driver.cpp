#include "devicedriver/kernel_driver.h"

#include "devicedriver/lost_requests.h"

#include <cstdlib>
#include <cstring>
#include <utility>

namespace devicedriver {
namespace {

constexpr uint32_t kMaySet = 0x10000, kMayWait = 0x20000; // bits of event identifiers
constexpr uint32_t kOwnerMask = 0x03000000, kDeviceOwner = 0x02000000;
constexpr uint32_t kEventKinds = 5;

// Without one of these the camera would open, and then never deliver an image.
bool IsNeededForImages(uint32_t identifier)
{
    return identifier == TransferWanted || identifier == BuffersGivenBack ||
           identifier == CaptureEventsWaiting;
}

}

RemoteEvent::RemoteEvent(const RemoteEventDescriptor& wanted)
    : descriptor(wanted), m_event(wanted.resetKind == ManualReset, wanted.initialState == 1)
{
    descriptor.handle = static_cast<uint64_t>(m_event.Handle());
}

NtStatus RemoteEvent::Set()
{
    if (!(descriptor.identifier & kMaySet))
        return kStatusNotSupported;
    m_event.Set();
    return m_event.IsEmpty() ? kStatusFailed : kStatusSuccess;
}

NtStatus RemoteEvent::Reset()
{
    if (!(descriptor.identifier & kMaySet))
        return kStatusNotSupported;
    m_event.Reset();
    return m_event.IsEmpty() ? kStatusFailed : kStatusSuccess;
}

NtStatus RemoteEvent::Wait(const int32_t* timeoutMs)
{
    if (!(descriptor.identifier & kMayWait))
        return kStatusNotSupported;
    if (m_event.IsEmpty())
        return kStatusFailed;
    if (m_event.Wait(static_cast<uint32_t>(*timeoutMs)))
        return kStatusSuccess;
    return *timeoutMs ? kStatusTimeout : kStatusNotReady;
}

NtStatus KernelPort::Open()
{
    const std::lock_guard lock(m_mutex);
    if (m_users == 0) {
        std::shared_ptr<platform::DriverPort> port = platform::DriverPort::Open(m_device);
        if (!port)
            return kStatusNoSuchDevice;
        const std::lock_guard portLock(m_portMutex);
        m_port = std::move(port);
    }
    ++m_users;
    return kStatusSuccess;
}

NtStatus KernelPort::Close()
{
    const std::lock_guard lock(m_mutex);
    if (m_users == 0 || --m_users > 0)
        return kStatusSuccess;
    const std::lock_guard portLock(m_portMutex);
    m_port.reset();
    return kStatusSuccess;
}

NtStatus KernelPort::IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* returned,
                               uint32_t* systemError)
{
    std::unique_lock lock(m_portMutex);
    const std::shared_ptr<platform::DriverPort> port = m_port;
    lock.unlock();
    if (!port)
        return kStatusNoResource;
    // Drivers write their answers over the question, also those that fail. Without memory it is asked once.
    const bool mayRepeat = m_answers && MayComeTwice(code, {static_cast<const uint8_t*>(buffer), size});
    const std::unique_ptr<void, decltype(&std::free)> question(mayRepeat ? std::malloc(size) : nullptr,
                                                               std::free);
    if (question)
        std::memcpy(question.get(), buffer, size);

    uint32_t answered = 0;
    NtStatus status = port->Control(code, buffer, size, &answered);
    if (status == kStatusIoError && question) {
        std::memcpy(buffer, question.get(), size);
        status = port->Control(code, buffer, size, &answered);
    }
    m_answers = status != kStatusIoError;
    if (returned)
        *returned = answered;
    if (systemError)
        *systemError = status;
    return status;
}

NtStatus KernelPort::Register(RemoteEventPtr& slot, uint32_t creation, const RemoteEventDescriptor& wanted)
{
    const std::lock_guard lock(m_mutex);
    if (wanted.identifier == DevicesChanged && m_hasSystemEvent)
        return kStatusBusy;
    if (wanted.identifier != DevicesChanged && (wanted.identifier & 0xFFFF) >= kEventKinds)
        return kStatusInvalidParameter;

    std::shared_ptr<RemoteEvent> event;
    if (creation == CreateEvent)
        event = std::make_shared<RemoteEvent>(wanted);
    else if (creation == ReuseEvent)
        event = std::dynamic_pointer_cast<RemoteEvent>(slot);
    if (!event)
        return kStatusInvalidParameter;
    if (event->GetHandle() < 0) // the process has as many files open as it may
        return kStatusNoResource;

    // Other events serve the library also when the driver does not know them.
    RemoteEventDescriptor descriptor = event->descriptor;
    const NtStatus status =
        IoControl(request::RegisterEvent, &descriptor, sizeof descriptor, nullptr, nullptr);
    if (status != kStatusSuccess && status != kStatusNoSuchDevice) {
        descriptor = event->descriptor;
        IoControl(request::UnregisterEvent, &descriptor, sizeof descriptor, nullptr, nullptr);
        if (IsNeededForImages(event->descriptor.identifier))
            return status;
    }
    if (event->descriptor.identifier == DevicesChanged)
        m_hasSystemEvent = true;
    slot = std::move(event);
    return kStatusSuccess;
}

NtStatus KernelPort::Unregister(RemoteEventPtr& slot, uint32_t mode)
{
    const auto event = std::dynamic_pointer_cast<RemoteEvent>(slot);
    if (!event || (mode != DeleteEvent && mode != KeepEvent))
        return kStatusInvalidParameter;

    const std::lock_guard lock(m_mutex);
    RemoteEventDescriptor descriptor = event->descriptor;
    const NtStatus status =
        IoControl(request::UnregisterEvent, &descriptor, sizeof descriptor, nullptr, nullptr);
    if (event->descriptor.identifier == DevicesChanged)
        m_hasSystemEvent = false;
    if (mode == DeleteEvent)
        slot.reset();
    // A driver that is gone or closed has forgotten its events.
    return status == kStatusNoSuchDevice || status == kStatusNoResource ? NtStatus{kStatusSuccess} : status;
}

KernelSystemDriver::KernelSystemDriver(const TechnologyInfo& technology)
    : KernelDriver(technology.driverName, technology)
{
}

std::unique_ptr<CDriver> KernelSystemDriver::CreateDeviceDriver(uint32_t deviceId)
{
    return std::make_unique<KernelDeviceDriver>(m_technology.driverName, deviceId - m_technology.idOffset);
}

KernelDeviceDriver::KernelDeviceDriver(const std::string& systemDriver, uint32_t index)
    : KernelDriver(systemDriver + "-" + std::to_string(index)), m_index(index)
{
}

NtStatus KernelDeviceDriver::RegisterRemoteEvent(RemoteEventPtr& slot, uint32_t creation, uint32_t eventId,
                                                 uint32_t resetKind, uint32_t initialState)
{
    if ((eventId & kOwnerMask) != kDeviceOwner)
        return kStatusInvalidParameter;
    return KernelDriver::RegisterRemoteEvent(slot, creation, eventId, resetKind, initialState);
}

}
