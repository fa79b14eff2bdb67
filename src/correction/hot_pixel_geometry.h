// Where a pixel of the sensor lies in an image: each sensor reads its pixels in its own way when it mirrors,
// bins or leaves out.
#pragma once

#include "correction/hot_pixels.h"

HotpixelList MapCameraPixels(const HotpixelList& sensor, const HotPixelGeometry& geometry);

// The application's list is only moved and mirrored.
HotpixelList MapSoftwarePixels(const HotpixelList& sensor, const HotPixelGeometry& geometry);
