// A camera that is to rest, for a while or for good.
#pragma once

#include <cstdint>

class CDevice;

// Stops live images and the trigger and puts the sensor into standby, or wakes it.
int StopLiveAndForwardSwitch(CDevice* device, uint32_t standby);

void StopAndClose(CDevice& device, bool keepSensor); // which else goes into standby
