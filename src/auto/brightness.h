// How bright a part of an image is.
#pragma once

#include "auto/captured_image.h"
#include "auto/software_control.h"

#include <cstdint>

// Mean of sampled pixels, 0 to 255 at every depth; 0 for colour modes that can't be measured.
int32_t MeasureBrightness(const CapturedImage& image, const ControlArea& area);
