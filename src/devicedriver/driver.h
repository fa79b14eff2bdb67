// The drivers that reach cameras: their interfaces, the technologies and the numbers of their cameras.
#pragma once

#include "devicedriver/device_change.h"
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"

#include <cstdint>
#include <memory>
#include <string>

namespace devicedriver {

// An event that the library and a driver share: it lives until both have let go of it.
struct IRemoteEvent
{
    virtual ~IRemoteEvent() = default;
    virtual NtStatus Set() = 0;
    virtual NtStatus Reset() = 0;
    virtual NtStatus Wait(const int32_t* timeoutMs) = 0; // -1: without limit
    virtual int GetHandle() = 0;                         // an eventfd; -1: none
};

using RemoteEventPtr = std::shared_ptr<IRemoteEvent>;

// What a driver with a module does with the slot. The others always put in an event of their own, and always
// empty the slot.
enum SlotUse : uint32_t
{
    CreateEvent = 0, // puts a new one in
    ReuseEvent = 1,  // registers the one that is there
    DeleteEvent = 2, // empties it, also when the module refuses to forget the event
    KeepEvent = 3,
};

struct IRemoteEventManager
{
    virtual ~IRemoteEventManager() = default;
    virtual NtStatus RegisterRemoteEvent(RemoteEventPtr& slot, uint32_t creation, uint32_t eventId,
                                         uint32_t resetKind, uint32_t initialState) = 0;
    virtual NtStatus UnregisterRemoteEvent(RemoteEventPtr& slot, uint32_t mode) = 0;
};

struct IDriver
{
    virtual ~IDriver() = default;
    virtual NtStatus Open() = 0;
    virtual NtStatus Close() = 0;
    virtual bool IsOpen() = 0;
    // mode 1 reads kind 2 byte by byte; deviceIndex 0 means the driver's own camera.
    virtual NtStatus Read(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size,
                          uint32_t deviceIndex, uint32_t mode) = 0;
    virtual NtStatus Write(uint32_t kind, uint32_t address, const uint8_t* buffer, uint32_t size,
                           uint32_t deviceIndex, bool verify) = 0;
    // One buffer carries the request in and the answer out; the last two may be null.
    virtual NtStatus IoControl(uint32_t code, void* buffer, uint32_t size, uint32_t* bytesReturned,
                               uint32_t* systemError) = 0;
    virtual uint32_t GetDeviceIndex() = 0; // the driver's own number of its camera; 0: a system driver
};

// Base of all drivers: camera memory and driver values on top of IoControl.
class CDriver : public IDriver, public IRemoteEventManager
{
public:
    NtStatus Read(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size, uint32_t deviceIndex,
                  uint32_t mode) override;
    NtStatus Write(uint32_t kind, uint32_t address, const uint8_t* buffer, uint32_t size,
                   uint32_t deviceIndex, bool verify) override;
    uint32_t GetDeviceIndex() override { return 0; }
    virtual NtStatus QueryDriverValue(uint32_t selector, uint32_t* value);

private:
    NtStatus ReadOnce(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size, uint32_t deviceIndex);
};

// Bits of a technology mask.
enum Technology : uint32_t
{
    Usb = 1,
    GigE = 2,
    PassiveMulticast = 16,
    Zent = 32,
    AllTechnologies = 0xFFFFFFFF,
};

struct TechnologyInfo
{
    Technology technology;
    uint32_t idOffset;      // device identifier = offset + the driver's own number
    const char* driverName; // of the system driver; a camera's driver adds "-" and its number
    ListenerKind listener;
};

const TechnologyInfo* FindTechnology(uint32_t technologyBit); // null: no such technology
Technology TechnologyOfDeviceId(uint32_t deviceId);           // 0 for identifier 0

// One for each technology: lists its cameras and tells when they change.
class CSystemDriver : public CDriver
{
public:
    explicit CSystemDriver(const TechnologyInfo& technology);

    uint32_t GetDeviceCount(); // 0 after any failure
    NtStatus GetDeviceList(CameraListRecord* list, uint32_t* size);
    virtual std::unique_ptr<CDriver> CreateDeviceDriver(uint32_t deviceId) = 0;
    Technology GetTechnology() const { return m_technology.technology; }
    virtual void Shutdown() {} // the library ends

    DeviceChangeListener listener; // must be stopped before the driver is destroyed

protected:
    const TechnologyInfo& m_technology;
};

// Null: no such technology. Whoever knows them all provides it: core/system_driver_factory.cpp.
std::shared_ptr<CSystemDriver> CreateSystemDriver(uint32_t technologyBit);
std::unique_ptr<CDriver> CreateDeviceDriverById(uint32_t deviceId); // not opened; throws for 0

}
