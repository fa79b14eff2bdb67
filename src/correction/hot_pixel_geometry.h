// Where a pixel of the sensor lies in an image: each sensor reads its pixels in its own way when it mirrors,
// bins or leaves out.
#pragma once

#include "correction/hot_pixels.h"

enum class ListOwner : uint8_t
{
    Camera,
    Application,
};

HotpixelList MapPixels(const HotpixelList& sensor, const HotPixelGeometry& geometry, ListOwner owner);
