// What the color modes of the C interface are; their table is in color_modes.cpp.
#pragma once

#include <vyra/vyra.h>

#include <array>
#include <cstdint>

// Further modes, with which images are made for windows: BGR images that show grey, and such that show the
// samples of a mosaic as they are.
enum WindowColorMode : uint8_t
{
    GreyBgr5 = 15,
    RawBgr5 = 16,
    GreyBgr565 = 17,
    RawBgr565 = 18,
    GreyBgr8 = 19,
    RawBgr8 = 20,
    GreyBgra8 = 21,
    RawBgra8 = 22,
};

namespace img {

// How the samples of a pixel lie in memory, see pixel_layout.h.
enum class Samples : uint8_t
{
    None, // a compressed image, or an unknown mode
    Byte,
    Word10, // a word of 16 bits, as the next
    Word12,
    Word16,
    Uyvy,
    ThreeBytes,
    FourBytes, // the last one is unused
    ThreeWords10,
    ThreeWords12,
    FourWords12,
    Bits232, // in one word, blue in the lowest bits
    Bits555,
    Bits565,
    Bits101010,
    Planes,
};

bool IsColorMode(uint32_t colorMode); // that images can have, in any order of colors and planes
Samples SamplesOf(uint32_t colorMode);
uint32_t SourceBits(uint32_t colorMode);  // that a raw sample has to have for it: 8, 10, 12 or 16
bool HasColors(uint32_t colorMode);       // neither grey nor raw
bool HasColorSamples(uint32_t colorMode); // red, green and blue of each pixel, as they can be measured
bool HasChroma(uint32_t colorMode);       // beside luma, if only a constant one

// Modes for windows are stored like those without grey and raw.
constexpr uint32_t StoredLike(uint32_t colorMode)
{
    constexpr std::array<uint32_t, 4> kLike{VY_CM_BGR5_PACKED, VY_CM_BGR565_PACKED, VY_CM_BGR8_PACKED,
                                            VY_CM_BGRA8_PACKED};
    const uint32_t pair = (colorMode - GreyBgr5) / 2;
    return pair < kLike.size() ? kLike[pair] : colorMode;
}

}

namespace camera {

bool IsSensorRawMode(uint32_t mode);

// Of the modes that have a sample for each color, or one in all.
bool IsEightBitMode(uint32_t mode);
bool IsTenBitMode(uint32_t mode);
bool IsDeepMode(uint32_t mode); // 12 or 16 bits a channel, or three of 10 in 32

}
