// The one place where a camera talks to its driver.
#pragma once

#include "devicedriver/driver.h"

#include <cstdint>
#include <memory>

namespace sequencer {
class SequencerObserver;
}

class CDriver
{
public:
    // Takes over the attached driver. Without one the object can still be used: IsOpen is false
    // and DeviceIoRequest returns kNoDriver.
    explicit CDriver(std::unique_ptr<devicedriver::CDriver> attached = nullptr);
    ~CDriver();

    int OpenDevice(uint32_t& deviceId);
    int CloseDevice();
    bool IsOpen() const;
    // The buffer serves both ways: a record goes in with its header filled, and the answer is read
    // from the same record. The result is an error code, not the driver's own status.
    int DeviceIoRequest(uint32_t code, void* buffer, uint32_t size, uint32_t* returned = nullptr,
                        uint32_t* systemError = nullptr);
    // The answer overwrites the message, so a caller that needs its question again must keep a
    // copy.
    int ExchangeMessage(CameraMessage* message, uint32_t p1, uint32_t p2, uint32_t p3);
    int SendMessage(CameraMessage* message, uint32_t length);
    int ExchangeShortMessage(CameraMessage* message, uint8_t length);
    int SendModuleMessage(uint8_t* message);
    int SendCommandBuffer(uint8_t* buffer);
    int ReadI2C(uint8_t device, uint32_t address, uint32_t length, uint8_t* out, uint16_t sensorId);
    // Takes at most 62 bytes, else kInvalidParameter. Any flag other than 0 is sent as 1, and
    // sensorId has no influence.
    int WriteI2C(uint8_t device, uint32_t address, uint32_t length, const uint8_t* data, uint32_t flag,
                 uint16_t sensorId);
    int ReadRegister(uint16_t address, uint32_t* value);
    int SendRegisterList(RegisterListRequest* list);
    int DeviceRead(uint32_t kind, uint32_t address, void* buffer, uint32_t size, uint32_t deviceIndex);
    int DeviceWrite(uint32_t kind, uint32_t address, const void* buffer, uint32_t size, uint32_t deviceIndex,
                    uint32_t verify);
    NtStatus RegisterRemoteEvent(devicedriver::IRemoteEvent** slot, uint32_t creation, uint32_t eventId,
                                 uint32_t resetKind, uint32_t initialState);
    NtStatus UnregisterRemoteEvent(devicedriver::IRemoteEvent** slot, uint32_t mode);
    int QueryDriverValue(uint32_t id, uint32_t* value);
    bool IsNetworkCamera() const { return m_network; }

private:
    // Null until a driver is attached, so test IsOpen before using it.
    std::unique_ptr<devicedriver::CDriver> m_driver;
    bool m_network = false;
};
