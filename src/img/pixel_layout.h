// How the pixels of each colour mode lie in memory. A layout has the bytes of a pixel, the count of its
// samples and their bits; Read gives the samples, and takes the distance to the next plane where there is
// one.
#pragma once

#include "img/color_mode_groups.h"
#include "img/conversion_request.h"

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
    switch (img::SamplesOf(colorMode)) {
        using enum img::Samples;
    case None:
        return;
    case Byte:
        return visit(Words<uint8_t, 1, 1, 8>{});
    case Word10:
        return visit(Words<uint16_t, 1, 1, 10>{});
    case Word12:
        return visit(Words<uint16_t, 1, 1, 12>{});
    case Word16:
        return visit(Words<uint16_t, 1, 1, 16>{});
    case Uyvy:
        return visit(pixel_layout::Uyvy{});
    case ThreeBytes:
        return visit(Words<uint8_t, 3, 3, 8>{});
    case FourBytes:
        return visit(Words<uint8_t, 4, 3, 8>{});
    case ThreeWords10:
        return visit(Words<uint16_t, 3, 3, 10>{});
    case ThreeWords12:
        return visit(Words<uint16_t, 3, 3, 12>{});
    case FourWords12:
        return visit(Words<uint16_t, 4, 3, 12>{});
    case Bits232:
        return visit(Fields<uint8_t, 2, 3, 2>{});
    case Bits555:
        return visit(Fields<uint16_t, 5, 5, 5>{});
    case Bits565:
        return visit(Fields<uint16_t, 5, 6, 5>{});
    case Bits101010:
        return visit(Fields<uint32_t, 10, 10, 10>{});
    case Planes:
        return visit(pixel_layout::Planes{});
    }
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
