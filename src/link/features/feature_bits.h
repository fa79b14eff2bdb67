// Feature bits of the camera's firmware. Most stand for test images that the board draws.
#pragma once

#include <cstdint>

struct CDriverBase;

int GetDeviceFeatureCapabilities(CDriverBase& base, uint32_t out[2]);
bool IsDeviceFeatureSupported(CDriverBase& base, uint32_t lowMask, uint32_t highMask);
int SetDeviceFeatureBits(CDriverBase& base, uint32_t lowMask, uint32_t highMask, uint32_t lowState,
                         uint32_t highState);
