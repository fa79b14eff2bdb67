// What every sensor class gets: the link to the camera's driver, its processor and its buses.
#pragma once

#include "base/errors.h"
#include "link/driver.h"
#include "link/queue.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

class CEventHandler;

// What the parts of a device ask of the whole; the defaults serve parts that stand alone.
struct DeviceHost
{
    virtual int GetSensorInfo(SensorInfoRecord&) { return kSuccess; }
    virtual uint16_t ReportedSensorId() { return 0; }       // as the camera's board tells it
    virtual uint16_t ReadSensorRegisterWord() { return 0; } // the sensor chip's own revision
    VYRA_HEED virtual int RefreshBoardInfo() { return kSuccess; }
    virtual void SetSourceFormat(uint16_t /*format*/, uint32_t /*colorMode*/, uint32_t /*converter*/) {}
    virtual uint32_t ExternalTrigger() { return 0; }
    virtual uint32_t GetLongExposure() { return 0; }
    virtual double GetLongestExposure() { return 0; } // ms, the longest; 0: not known
    // For the library's own threads: does the work between two calls of the application, unless it is
    // cancelled before its turn comes.
    virtual void WithCameraLocked(const std::atomic<bool>& /*cancelled*/, const std::function<void()>&) {}
    VYRA_HEED virtual int CaptureVideo(int /*wait*/, int /*mode*/) { return kFailure; }
};

enum class Supplies : uint8_t // what a board does with those of a mask
{
    Off,
    On
};

// Messages to the camera's processor.
class CDrvMessageIO
{
public:
    explicit CDrvMessageIO(CDriver& driver) : m_driver(driver) {}

    int ReadFpgaRegister(uint16_t address, uint32_t* value);
    int WriteFpgaRegister(uint16_t address, uint32_t value);
    int SetControlBits(Supplies state, uint8_t mask, uint16_t clock); // of the sensor
    int SetSwitch(uint32_t on);
    // Only network cameras do the waiting themselves; for others the call waits, unless the kind is 8.
    int SendTimedCommand(uint32_t kind, uint16_t first, uint16_t second, uint32_t delayMs);
    int ExchangeSpiByte(uint8_t byte, uint8_t* answer);
    int Send(CameraMessage* message, uint32_t length);
    int ExchangeShort(CameraMessage* message, uint8_t length);
    int Renumerate(uint32_t argument);

private:
    CDriver& m_driver;
};

// Registers of the chips on the camera's bus. Bits 28 and 29 of an address are flags of the request.
class CDrvRegisterIO
{
public:
    CDrvRegisterIO(CDriver& driver, DeviceHost& host) : m_driver(driver), m_host(host) {}

    int ReadRegister16(uint8_t device, uint32_t address, uint8_t* first, uint8_t* second);
    int ReadRegister8(uint8_t device, uint32_t address, uint8_t* value);
    int WriteRegister16(uint8_t device, uint32_t address, uint8_t first, uint8_t second, uint32_t flag);
    int WriteRegister8(uint8_t device, uint32_t address, uint8_t value, uint32_t flag);
    int SendMessageA240(uint16_t value, const uint8_t* selector);

private:
    CDriver& m_driver;
    DeviceHost& m_host;
};

// Single registers by register lists.
class CSPI
{
public:
    explicit CSPI(CDriver& driver) : m_driver(driver) {}

    int ReadRegister(uint16_t address, uint32_t* value);
    int WriteRegister(uint16_t address, uint32_t value);

private:
    CDriver& m_driver;
};

struct CDriverBase
{
    CDriverBase(DeviceHost& deviceHost, CEventHandler& events,
                std::unique_ptr<devicedriver::CDriver> attached = nullptr);

    DeviceHost& host;
    CDriver driver;
    CDrvQueueMgr link;
    CDrvMessageIO messages;
    CDrvRegisterIO bus;
    CSPI spi;

    // Bits 0 and 2: supplies of the sensor that are off. Bit 1: the switch, which holds a module in reset.
    uint32_t GetDeviceCfgMode() const { return m_mode; }
    int SetDeviceCfgMode(uint32_t mode, uint16_t clock);
    int SetSwitchState(bool on);
    // As the message of CDrvMessageIO, sent even when nothing changes. Mask bit 1 stands for bit 2 of the
    // mode.
    int SendControlBits(Supplies state, uint8_t mask, uint16_t clock);

private:
    uint32_t m_mode = 0;
};
