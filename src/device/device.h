// An open camera: its parts, and what concerns more than one of them.
#pragma once

#include "device/driver_base.h"

#include <cstdint>
#include <memory>

namespace renderer {
class CEngine;
}
class CAutoContrastCtrl;
class CAutoWBCtrl;
class CBoard;
class CCaptureEngine;
class CDigitalIO;
class CDisplay;
class CDisplayManager;
class CEEProm;
class CFunctions;
class CMemory;
class CSensorBase;
class CSequence;

class CDevice : DeviceHost
{
    struct Parts;
    std::unique_ptr<Parts> parts;

public:
    CDevice(uint8_t boardType, uint16_t sensorId);
    ~CDevice();

    int InitDevice(uint32_t& deviceId, const CameraInfoRecord& camera);
    int CloseDevice(uint32_t flag);
    int ReopenDevice(uint32_t deviceId, const CameraInfoRecord& camera);
    int OnDeviceRemoved();
    uint32_t GetDeviceId() const;

    CEventHandler& events;
    CDriverBase& base;
    CDriver& driver;
    CDrvQueueMgr& queue;
    CDrvMessageIO& messages;
    CDrvRegisterIO& bus;
    renderer::CEngine& engine;
    CMemory& memory;
    CSequence& sequence;
    CDisplay& display;
    CDisplayManager& displays;
    CCaptureEngine& capture;
    CFunctions& functions;
    CEEProm& eeprom;
    CDigitalIO& io;
    CSensorBase& sensor;
    CBoard& board;
    CAutoContrastCtrl& autoContrast;
    CAutoWBCtrl& autoWhiteBalance;

    int32_t lastError = 0;
};
