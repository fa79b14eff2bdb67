// Conversion by the image-processing library, for the formats that no other converter reads.
#pragma once

#include "renderer/conversion.h"

namespace renderer {

bool NeedsIplForPixelType(uint32_t pixelType); // only the library reads it

// Whether the library can be asked for this conversion.
bool CanConvertByIpl(const ConversionRequest& request);

Converted ConvertByIpl(const ConversionRequest& request, const RenderParameters& parameters);

}
