#include "api/settings_gate.h"

#include "base/errors.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"

void RequireSensorSettings(CDevice& device)
{
    Require(device.sensor.Traits().hasSettings, kNotSupported);
}
