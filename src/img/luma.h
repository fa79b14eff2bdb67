// The brightness of single pixels in any colour mode, for the sharpness measures.
#pragma once

#include <cstddef>
#include <cstdint>

// Where the pixels of an image lie.
struct PixelSource
{
    const uint8_t* image = nullptr;
    uint32_t pitch = 0;     // bytes
    uint32_t planeSize = 0; // bytes from one colour plane to the next, of planar images
};

// Writes (29 * blue + 150 * green + 76 * red + 128) / 256 of count pixels of line y, from column x on. Wider
// samples count with their highest 8 bits, narrower ones are widened. Grey counts for all three.
using LumaReader = void (*)(const PixelSource& source, uint32_t x, uint32_t y, uint32_t count, uint16_t* out);

LumaReader LumaReaderOf(uint32_t colorMode); // null: no pixels that could be measured, as JPEG
