// Everything that is asked of the driver around image capture, and the tests on board type and sensor.
#pragma once

#include "device/requests.h"
#include "oslib/nt_status.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

class CDriver;
class CEventHandler;
class EepromFpnCorrectionAccess;
struct DeviceHost;
namespace CapEng {
class CTimeoutControl;
}

struct ValueRange
{
    uint32_t minimum, maximum, increment, standard, reserved;
};

// Can't be copied, because of its references and the unique_ptr.
class CDrvQueueMgr
{
public:
    // Only references to the three are kept, so they have to outlive this object.
    CDrvQueueMgr(CDriver& driver, CEventHandler& events, DeviceHost& host);
    // Has to be defined where Parts is complete, since m_parts deletes one.
    ~CDrvQueueMgr();

    int InitCapture();
    int CloseCapture();
    int InitSensorGeometry(const SensorInfoRecord& sensor, uint32_t width, uint32_t height, bool noColourMap,
                           uint32_t lookupEntries);

    uint8_t GetBoardType() const { return m_boardType; }
    // The upper four bits of the type: 0x62 belongs to family 0x60, as the default type 0x60 does.
    uint8_t GetBoardFamily() const { return m_boardType & 0xF0; }
    uint16_t GetSensorId() const { return m_sensorId; }
    void SetBoardType(uint8_t type) { m_boardType = type; }
    void SetSensorId(uint16_t id) { m_sensorId = id; }
    // True for types 0x80 to 0x8F.
    bool IsBoardFamily80() const { return GetBoardFamily() == 0x80; }
    bool IsOpen() const;

    int StartCapture(uint32_t* sequence, uint32_t flags);
    int StopLive(uint32_t mode);
    int EnterCaptureHold();
    int ReleaseCaptureHold();
    int IsLiveActive(uint32_t* active);
    int SetTriggerMode(uint32_t count);
    int ApplyTriggerMode(uint32_t mode, bool low16Only);
    int SetTriggerDelay(uint32_t delay);
    int GetTriggerInfo(ValueRange* range);
    int SetFlashParams(uint32_t delay, uint32_t duration, uint32_t period);
    int SetIoModeBits(uint32_t bits);
    int GetCapabilities(uint32_t* capabilities);
    bool HasCapabilities(uint32_t mask) const;
    int SetDeviceFeature1000(uint32_t a, uint32_t b, uint32_t c, uint32_t d);
    int SetColorMode(uint32_t mode);
    int UpdateCaptureTimeout(uint32_t mode);
    int SetFrameRate(double framesPerSecond);
    int SetCaptureAoiSize(uint32_t start, uint32_t end);
    // The caller gets a share of its own, so the object stays alive while the caller holds it,
    // even if this class has let go of its own.
    std::shared_ptr<CapEng::CTimeoutControl> GetTimeoutControl();

    // Words that other parts write and read.
    bool blockStatus = false, extended = false, status2 = false, fastLink = false, type62 = false;
    // Like the words above, a plain public member: writing it does nothing by itself, and takes
    // effect only where it is read.
    bool unlockMaxPixelClock = false;
    uint32_t timingLevel = 3;

private:
    CDriver& m_driver;
    CEventHandler& m_events;
    DeviceHost& m_host;
    // Holds until SetBoardType() is called, so a family test before that answers for 0x60.
    uint8_t m_boardType = 0x60;
    uint16_t m_sensorId = 0;
    struct Parts;
    std::unique_ptr<Parts> m_parts; // capture control, geometry, pool, transfer control, colour modes
    // Shared, unlike m_parts, because GetTimeoutControl() gives it to callers.
    std::shared_ptr<CapEng::CTimeoutControl> m_timeouts;
};
