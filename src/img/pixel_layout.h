// How the pixels of each colour mode lie in memory. A layout has the bytes of a pixel, the count of its
// samples and their bits; Read gives the samples, and takes the distance to the next plane where there is
// one.
#pragma once

#include "img/conversion_request.h"

#include <vyra/vyra.h>

#include <array>
#include <cstdint>
#include <cstring>

namespace pixel_layout {

// Samples of whole words, some of which may be left out.
template <class Word, int WordsPerPixel, int Count, int Bits, int First = 0>
struct Words
{
    static constexpr int bytes = WordsPerPixel * sizeof(Word);
    static constexpr int count = Count;
    static constexpr int BitsOf(int) { return Bits; }

    static std::array<uint32_t, Count> Read(const uint8_t* pixel, size_t)
    {
        std::array<uint32_t, Count> samples;
#pragma GCC unroll 3
        for (int i = 0; i < Count; ++i) {
            Word word;
            std::memcpy(&word, pixel + (First + i) * sizeof word, sizeof word);
            samples[i] = word;
        }
        return samples;
    }
};

// Samples that share a word, from its lowest bit on.
template <class Word, int First, int Second, int Third>
struct Fields
{
    static constexpr int bytes = sizeof(Word);
    static constexpr int count = 3;
    static constexpr int BitsOf(int sample) { return std::array{First, Second, Third}[sample]; }

    static std::array<uint32_t, 3> Read(const uint8_t* pixel, size_t)
    {
        constexpr auto mask = [](int bits) { return (1u << bits) - 1; };
        Word word;
        std::memcpy(&word, pixel, sizeof word);
        return {word & mask(First), word >> First & mask(Second), word >> (First + Second) & mask(Third)};
    }
};

struct Planes
{
    static constexpr int bytes = 1;
    static constexpr int count = 3;
    static constexpr int BitsOf(int) { return 8; }

    static std::array<uint32_t, 3> Read(const uint8_t* pixel, size_t plane)
    {
        return {pixel[0], pixel[plane], pixel[2 * plane]};
    }
};

using Uyvy = Words<uint8_t, 2, 1, 8, 1>; // half a colour, and the luma

// Calls visit(layout) for the layout of a colour mode, if it has one.
void WithLayout(uint32_t colorMode, auto visit)
{
    if (colorMode == VY_CM_RGB8_PLANAR)
        return visit(Planes{});
    switch (colorMode & ~renderer::RgbOrder) {
    case VY_CM_MONO8:
    case VY_CM_SENSOR_RAW8:
        return visit(Words<uint8_t, 1, 1, 8>{});
    case VY_CM_MONO10:
    case VY_CM_SENSOR_RAW10:
        return visit(Words<uint16_t, 1, 1, 10>{});
    case VY_CM_MONO12:
    case VY_CM_SENSOR_RAW12:
        return visit(Words<uint16_t, 1, 1, 12>{});
    case VY_CM_MONO16:
    case VY_CM_SENSOR_RAW16:
        return visit(Words<uint16_t, 1, 1, 16>{});
    case VY_CM_UYVY_PACKED:
    case VY_SET_CM_UYVY_MONO:
    case VY_SET_CM_UYVY_BAYER:
    case VY_CM_CBYCRY_PACKED:
        return visit(Uyvy{});
    case VY_SET_CM_RGB24:
        return visit(Words<uint8_t, 3, 3, 8>{});
    case VY_CM_BGRA8_PACKED:
    case VY_CM_BGRY8_PACKED:
        return visit(Words<uint8_t, 4, 3, 8>{});
    case VY_CM_BGR10_UNPACKED:
        return visit(Words<uint16_t, 3, 3, 10>{});
    case VY_CM_BGR12_UNPACKED:
        return visit(Words<uint16_t, 3, 3, 12>{});
    case VY_CM_BGRA12_UNPACKED:
        return visit(Words<uint16_t, 4, 3, 12>{});
    case VY_SET_CM_RGB8:
        return visit(Fields<uint8_t, 2, 3, 2>{});
    case VY_CM_BGR5_PACKED:
        return visit(Fields<uint16_t, 5, 5, 5>{});
    case VY_CM_BGR565_PACKED:
        return visit(Fields<uint16_t, 5, 6, 5>{});
    case VY_CM_BGR10_PACKED:
        return visit(Fields<uint32_t, 10, 10, 10>{});
    }
}

// The modes 15 to 22 have no names. Two by two they are stored like others.
constexpr uint32_t StoredLike(uint32_t colorMode)
{
    constexpr uint32_t kFirst = 15;
    constexpr std::array<uint32_t, 4> kLike{VY_CM_BGR5_PACKED, VY_CM_BGR565_PACKED, VY_SET_CM_RGB24,
                                            VY_CM_BGRA8_PACKED};
    const uint32_t pair = (colorMode - kFirst) / 2;
    return pair < kLike.size() ? kLike[pair] : colorMode;
}

constexpr bool IsRedFirst(uint32_t colorMode)
{
    return colorMode & renderer::RgbOrder;
}

constexpr uint32_t To8Bits(uint32_t sample, int bits)
{
    return bits > 8 ? sample >> (bits - 8) : sample << (8 - bits);
}

}
