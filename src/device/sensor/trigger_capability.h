// What a board can do with a sensor while it is triggered.
#pragma once

#include <cstdint>

struct TriggerCapability
{
    uint32_t freeRun = 0;   // bits of merged images, see DeviceFeatureCommand
    uint32_t triggered = 0; // the same
};

TriggerCapability GetTriggerCapability(uint8_t boardType, uint16_t sensorId);
