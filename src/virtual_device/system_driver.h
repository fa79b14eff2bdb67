// The system driver of the Zent SDK: lists its cameras as the driver of USB or network cameras would.
#pragma once

#include "devicedriver/driver.h"
#include "devicedriver/user_space/remote_event.h"
#include "virtual_device/device_list.h"

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

namespace devicedriver {

class ZentSystemDriver : public CSystemDriver
{
public:
    explicit ZentSystemDriver(const TechnologyInfo& technology) : CSystemDriver(technology) {}
    ~ZentSystemDriver() override { listener.End(); }

    // While this is off, as at first, the driver doesn't open. One that is open stays so until it is closed.
    void SetCompatibilityMode(bool enabled);

    NtStatus Open() override; // kStatusNoSuchDevice without the SDK
    NtStatus Close() override;
    bool IsOpen() override { return List() != nullptr; }
    NtStatus Read(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size, uint32_t deviceIndex,
                  uint32_t mode) override;
    NtStatus Write(uint32_t kind, uint32_t address, const uint8_t* buffer, uint32_t size,
                   uint32_t deviceIndex, bool verify) override;
    NtStatus IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* bytesReturned,
                       uint32_t* systemError) override;
    NtStatus RegisterRemoteEvent(RemoteEventPtr& slot, uint32_t creation, uint32_t eventId,
                                 uint32_t resetKind, uint32_t initialState) override;
    NtStatus UnregisterRemoteEvent(RemoteEventPtr& slot, uint32_t mode) override;
    std::unique_ptr<CDriver> CreateDeviceDriver(uint32_t deviceId) override; // throws without the camera
    void Shutdown() override;                                                // gives its events back

private:
    using DeviceList = virtual_device::zent::DeviceList;

    std::shared_ptr<DeviceList> List() const; // null: closed
    std::shared_ptr<VirtualRemoteEvent> FindEvent(uint32_t eventId, uint32_t resetKind,
                                                  uint32_t initialState);

    std::atomic<bool> m_compatibilityMode = false;
    mutable std::mutex m_mutex; // of the next two
    std::shared_ptr<DeviceList> m_devices;
    std::map<uint32_t, std::shared_ptr<VirtualRemoteEvent>> m_events;
};

}
