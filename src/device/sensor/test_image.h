// Test images, and the gains that have to rest while one is shown.
#pragma once

#include <cstdint>

class CDevice;

int ShowTestImage(CDevice& device, uint32_t image, int32_t value); // VY_TEST_IMAGE_...
int EndTestImage(CDevice& device); // the sensor has started anew, and shows the scene
