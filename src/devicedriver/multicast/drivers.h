// The drivers through which the device layer sees watched cameras.
#pragma once

#include "devicedriver/driver.h"
#include "devicedriver/multicast/manager.h"
#include "devicedriver/user_space/remote_event.h"

#include <atomic>
#include <memory>
#include <span>

namespace multicast {

class CPassiveMCSystemDriver : public devicedriver::CSystemDriver
{
public:
    explicit CPassiveMCSystemDriver(const devicedriver::TechnologyInfo& technology)
        : CSystemDriver(technology)
    {
    }
    ~CPassiveMCSystemDriver() override { listener.End(); }

    NtStatus Open() override;
    NtStatus Close() override;
    bool IsOpen() override { return m_open; }
    NtStatus IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* bytesReturned,
                       uint32_t* systemError) override;
    NtStatus RegisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t creation, uint32_t eventId,
                                 uint32_t resetKind, uint32_t initialState) override;
    NtStatus UnregisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t mode) override;
    std::unique_ptr<devicedriver::CDriver> CreateDeviceDriver(uint32_t deviceId) override;
    void Shutdown() override; // ends the receiver

private:
    std::atomic<bool> m_open{false};
};

class CPassiveMCDeviceDriver : public devicedriver::CDriver
{
public:
    explicit CPassiveMCDeviceDriver(uint32_t slot) : m_slot(slot) {}
    ~CPassiveMCDeviceDriver() override { Close(); }

    NtStatus Open() override;
    NtStatus Close() override;
    bool IsOpen() override { return m_open; }
    NtStatus Read(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size, uint32_t deviceIndex,
                  uint32_t mode) override;
    NtStatus IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* bytesReturned,
                       uint32_t* systemError) override;
    uint32_t GetDeviceIndex() override { return m_slot; }
    NtStatus RegisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t creation, uint32_t eventId,
                                 uint32_t resetKind, uint32_t initialState) override;
    NtStatus UnregisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t mode) override;

private:
    BoardInformationRecord BoardInformation() const;
    NtStatus ExchangeTimeout(std::span<uint8_t> buffer);

    const uint32_t m_slot;
    DevicePtr m_device; // stays after closing
    std::atomic<bool> m_open{false};
    std::atomic<uint32_t> m_timeoutMs{10'000}; // unless the application sets one for the camera
};

// The entry of a watched camera in the list of cameras; its device number is the slot.
CameraInfoRecord CameraListEntry(const CVirtualMCDevice& device);

}
