/*
 * Sets up the objects that talk to a camera, all around the one CDriver, and writes register pairs
 * over I2C.
 */
#include "device/driver_base.h"

#include "core/event_record.h"

CDriverBase::CDriverBase(DeviceHost& deviceHost, CEventHandler& events,
                         std::unique_ptr<devicedriver::CDriver> attached)
    : host(deviceHost),
      driver(std::move(attached)),
      queue(driver, events, deviceHost),
      messages(driver),
      bus(driver, deviceHost),
      spi(driver)
{
}

int CDrvRegisterIO::WriteRegister16(uint8_t device, uint32_t address, uint8_t first, uint8_t second,
                                    uint32_t flag)
{
    // The bytes go out in the order given, with no swapping; the caller decides which half comes
    // first.
    const uint8_t data[]{first, second};
    return m_driver.WriteI2C(device, address, sizeof data, data, flag, m_host.ReportedSensorId());
}
