// Measures the fixed pattern of a sensor from flat images at several levels.
#pragma once

#include <cstdint>
#include <vector>

class CDevice;

// Throws an internal return code on any failure.
void CalibrateFpnSoftware(CDevice& device, uint32_t colorMode, uint32_t frameCount, uint32_t levelCount,
                          uint32_t pass, std::vector<double>& gains, std::vector<double>& offsets);
