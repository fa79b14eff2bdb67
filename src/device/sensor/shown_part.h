// What follows when images show another part of the sensor, or several.
#pragma once

#include "device/device.h"

#include <tuple>

// Lists count from the image's corner, and hot pixels that were found lie elsewhere. Null: no device.
inline void MoveHotPixels(CDevice* device)
{
    if (!device)
        return;
    std::ignore = device->UpdateHotPixelGeometry();
    device->ResetAdaptiveHotPixelDetection();
}
