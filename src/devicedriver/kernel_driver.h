// Cameras behind a driver module: USB and GigE.
#pragma once

#include "devicedriver/driver.h"
#include "platform/driver_port.h"
#include "platform/shared_event.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>

namespace devicedriver {

// An event that the module signals: it gets the eventfd in the descriptor.
class RemoteEvent : public IRemoteEvent
{
public:
    explicit RemoteEvent(const RemoteEventDescriptor& descriptor);

    NtStatus Set() override;
    NtStatus Reset() override;
    NtStatus Wait(const int32_t* timeoutMs) override;
    int GetHandle() override { return m_event.Handle(); }

    RemoteEventDescriptor descriptor;

private:
    platform::SharedEvent m_event;
};

// The way to one device of the module; counts how often it was opened.
class KernelPort
{
public:
    explicit KernelPort(std::string device) : m_device(std::move(device)) {}

    NtStatus Open();
    NtStatus Close();
    bool IsOpen() const { return m_users > 0; }
    NtStatus IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* returned, uint32_t* systemError);
    NtStatus Register(RemoteEventPtr& slot, uint32_t creation, const RemoteEventDescriptor& wanted);
    NtStatus Unregister(RemoteEventPtr& slot, uint32_t mode);

private:
    const std::string m_device;
    std::recursive_mutex m_mutex; // of opening, closing and events
    std::atomic<uint32_t> m_users{0};
    std::shared_ptr<platform::DriverPort> m_port; // requests under way keep it
    std::mutex m_portMutex;
    std::atomic<bool> m_answers{true}; // else repetitions would double the time that an outage takes
    bool m_hasSystemEvent = false;
};

// A system or device driver over such a port.
template <class Base>
class KernelDriver : public Base
{
public:
    template <class... Arguments>
    explicit KernelDriver(std::string device, Arguments&&... arguments)
        : Base(std::forward<Arguments>(arguments)...), m_port(std::move(device))
    {
    }

    NtStatus Open() override { return m_port.Open(); }
    NtStatus Close() override { return m_port.Close(); }
    bool IsOpen() override { return m_port.IsOpen(); }

    NtStatus IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* returned,
                       uint32_t* systemError) override
    {
        return m_port.IoControl(code, buffer, size, returned, systemError);
    }

    NtStatus RegisterRemoteEvent(RemoteEventPtr& slot, uint32_t creation, uint32_t eventId,
                                 uint32_t resetKind, uint32_t initialState) override
    {
        return m_port.Register(slot, creation, {eventId, 0, 0, resetKind, initialState});
    }

    NtStatus UnregisterRemoteEvent(RemoteEventPtr& slot, uint32_t mode) override
    {
        return m_port.Unregister(slot, mode);
    }

private:
    KernelPort m_port;
};

class KernelSystemDriver : public KernelDriver<CSystemDriver>
{
public:
    explicit KernelSystemDriver(const TechnologyInfo& technology);
    ~KernelSystemDriver() override { listener.End(); }
    std::unique_ptr<CDriver> CreateDeviceDriver(uint32_t deviceId) override;
};

class KernelDeviceDriver : public KernelDriver<CDriver>
{
public:
    KernelDeviceDriver(const std::string& systemDriver, uint32_t index);
    uint32_t GetDeviceIndex() override { return m_index; }
    NtStatus RegisterRemoteEvent(RemoteEventPtr& slot, uint32_t creation, uint32_t eventId,
                                 uint32_t resetKind, uint32_t initialState) override;

private:
    const uint32_t m_index;
};

}
