#include "device/device.h"

#include "auto/auto_contrast.h"
#include "auto/auto_white_balance.h"
#include "camera/sensor_base.h"
#include "core/event_record.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/digital_io.h"
#include "device/functions/eeprom.h"
#include "device/functions/functions.h"
#include "device/memory/images.h"
#include "display/display.h"
#include "display/surfaces.h"
#include "renderer/engine.h"

struct CDevice::Parts
{
    explicit Parts(CDevice& device)
        : base(device, events),
          sequence(memory),
          display(memory, displays),
          capture(device, memory),
          functions(base),
          eeprom(base, functions),
          io(base),
          sensor(base, &device),
          board(device),
          autoContrast(device),
          autoWhiteBalance(device)
    {
    }

    CEventHandler events;
    CDriverBase base;
    renderer::CEngine engine;
    CMemory memory;
    CSequence sequence;
    CDisplayManager displays;
    CDisplay display;
    CCaptureEngine capture;
    CFunctions functions;
    CEEProm eeprom;
    CDigitalIO io;
    CSensorBase sensor;
    CBoard board;
    CAutoContrastCtrl autoContrast;
    CAutoWBCtrl autoWhiteBalance;
};

CDevice::CDevice(uint8_t boardType, uint16_t sensorId)
    : parts(std::make_unique<Parts>(*this)),
      events(parts->events),
      base(parts->base),
      driver(base.driver),
      queue(base.queue),
      messages(base.messages),
      bus(base.bus),
      engine(parts->engine),
      memory(parts->memory),
      sequence(parts->sequence),
      display(parts->display),
      displays(parts->displays),
      capture(parts->capture),
      functions(parts->functions),
      eeprom(parts->eeprom),
      io(parts->io),
      sensor(parts->sensor),
      board(parts->board),
      autoContrast(parts->autoContrast),
      autoWhiteBalance(parts->autoWhiteBalance)
{
    queue.SetBoardType(boardType);
    queue.SetSensorId(sensorId);
}

CDevice::~CDevice() = default;
