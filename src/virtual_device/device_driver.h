// The driver of one camera of the SDK: it answers the requests of the device layer from the camera's
// features.
#pragma once

#include "devicedriver/driver.h"
#include "virtual_device/device.h"

#include <cstdint>
#include <memory>
#include <mutex>

namespace devicedriver {

class ZentDeviceDriver : public CDriver
{
public:
    explicit ZentDeviceDriver(virtual_device::zent::ZentDeviceEntry entry) : m_entry(std::move(entry)) {}
    ~ZentDeviceDriver() override { Close(); }

    NtStatus Open() override;
    NtStatus Close() override;
    bool IsOpen() override { return GetDevice() != nullptr; }
    NtStatus Read(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size, uint32_t deviceIndex,
                  uint32_t mode) override;
    NtStatus Write(uint32_t kind, uint32_t address, const uint8_t* buffer, uint32_t size,
                   uint32_t deviceIndex, bool verify) override;
    NtStatus IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* bytesReturned,
                       uint32_t* systemError) override;
    uint32_t GetDeviceIndex() override { return m_entry->index; }
    NtStatus RegisterRemoteEvent(RemoteEventPtr& slot, uint32_t creation, uint32_t eventId,
                                 uint32_t resetKind, uint32_t initialState) override;
    NtStatus UnregisterRemoteEvent(RemoteEventPtr& slot, uint32_t mode) override;

private:
    using Device = virtual_device::zent::Device;

    std::shared_ptr<Device> GetDevice() const; // null: closed

    const virtual_device::zent::ZentDeviceEntry m_entry;
    mutable std::mutex m_mutex;
    std::shared_ptr<Device> m_device;
};

}
