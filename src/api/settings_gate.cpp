#include "api/settings_gate.h"

#include "base/errors.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"

void RequireSensorSettings(CDevice& device)
{
    const SensorFamily family = device.sensor.Family();
    Require(family != SensorFamily::Multicast && family != SensorFamily::MultiIoBoard, kNotSupported);
}
