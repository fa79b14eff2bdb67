// The drivers that reach cameras: interfaces, identifiers, technologies.
#pragma once

#include "device/requests.h"

#include <cstdint>
#include <memory>
#include <string>

#include "oslib/nt_status.h"

namespace devicedriver {

struct IRemoteEvent
{
    virtual ~IRemoteEvent() = default;
    virtual NtStatus Set() = 0;
    virtual NtStatus Reset() = 0;
    virtual NtStatus Wait(const int32_t* timeoutMs) = 0;
    virtual int GetHandle() = 0;
};

struct IRemoteEventManager
{
    virtual ~IRemoteEventManager() = default;
    virtual NtStatus RegisterRemoteEvent(IRemoteEvent** slot, uint32_t creation, uint32_t eventId,
                                         uint32_t resetKind, uint32_t initialState) = 0;
    virtual NtStatus UnregisterRemoteEvent(IRemoteEvent** slot, uint32_t mode) = 0;
};

struct IDriver
{
    virtual ~IDriver() = default;
    virtual NtStatus Open() = 0;
    virtual NtStatus Close() = 0;
    virtual bool IsOpen() = 0;
    virtual NtStatus Read(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size,
                          uint32_t deviceIndex, uint32_t mode) = 0;
    virtual NtStatus Write(uint32_t kind, uint32_t address, const uint8_t* buffer, uint32_t size,
                           uint32_t deviceIndex, bool verify) = 0;
    virtual NtStatus IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* bytesReturned,
                               uint32_t* systemError) = 0;
    virtual uint32_t GetDeviceIndex() = 0;
};

// Base of all drivers: memory and value access on top of IoControl.
class CDriver : public IDriver, public IRemoteEventManager
{
public:
    NtStatus Read(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size, uint32_t deviceIndex,
                  uint32_t mode) override;
    NtStatus Write(uint32_t kind, uint32_t address, const uint8_t* buffer, uint32_t size,
                   uint32_t deviceIndex, bool verify) override;
    uint32_t GetDeviceIndex() override { return 0; }
    virtual NtStatus QueryDriverValue(uint32_t selector, uint32_t* value);
};

class DeviceChangeHandler;

class CSystemDriver : public CDriver
{
public:
    uint32_t GetDeviceCount();
    NtStatus GetDeviceList(CameraListRecord* list, uint32_t* size);
    virtual std::unique_ptr<IDriver> CreateDeviceDriver(uint32_t deviceId, const std::string& name,
                                                        const std::string& prefix) = 0;
    uint32_t GetTechnology();
};

std::shared_ptr<CSystemDriver> CreateSystemDriver(uint32_t technologyBit);
std::unique_ptr<IDriver> CreateDeviceDriverById(uint32_t deviceId);

}
