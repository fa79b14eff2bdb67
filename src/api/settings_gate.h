// Devices that open like cameras and have nothing to set.
#pragma once

class CDevice;

// Throws kNotSupported for a camera that only its own host controls, and for a board without a sensor.
void RequireSensorSettings(CDevice& device);
