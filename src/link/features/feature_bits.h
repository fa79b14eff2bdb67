// Feature bits of the camera's firmware. Most stand for test images that the board draws.
#pragma once

#include <cstdint>

class CDriver;
struct CDriverBase;

constexpr uint32_t kGigETestImages = 0xC081E0; // of older network cameras, which don't tell them

int GetDeviceFeatureCapabilities(CDriverBase& base, uint32_t out[2]);
bool IsDeviceFeatureSupported(CDriverBase& base, uint32_t lowMask, uint32_t highMask);
int SetDeviceFeatureBits(CDriverBase& base, uint32_t lowMask, uint32_t highMask, uint32_t lowState,
                         uint32_t highState);
int SelectGigETestImage(CDriver& driver, uint32_t image); // one of these; 0 switches it off
