#include "device/memory/images.h"

#include <algorithm>

namespace {

constexpr uint32_t kByteMask[3] = {0xFF0000, 0xFF00, 0xFF};

struct Masks
{
    uint32_t pixelFormat, red, green, blue;
    uint32_t bits = 0; // 0: follow from bits per pixel
    bool masked = true;
};

constexpr Masks kMasks[] = {
    {7, 0xFF, 0xFF00, 0xFF0000},
    {8, 0xFF0000, 0xFF00, 0xFF},
    {9, 0x3FF, 0xFFC00, 0x3FF00000},
    {10, 0x3FF00000, 0xFFC00, 0x3FF},
    {11, 0xFFF, 0xFFF, 0xFFF},
    {12, 0xFFF, 0xFFF, 0xFFF},
    {14, 0xFFFF, 0xFFFF, 0xFFFF},
    {15, 0xFFFF, 0xFFFF, 0xFFFF},
    {16, 0xFF, 0xFF00, 0xFF0000, 24, false},
    {17, 0xFF0000, 0xFF00, 0xFF, 24, false},
    {18, 0xFF, 0xFF00, 0xFF0000, 32},
    {19, 0xFF0000, 0xFF00, 0xFF, 32},
    {21, 0x3FF, 0x3FF, 0x3FF},
    {22, 0x3FF, 0x3FF, 0x3FF},
    {23, 0xFF0000, 0xFF00, 0xFF, 24, false},
    {24, 0xFF, 0xFF00, 0xFF0000, 24, false},
};

PixelLayout LayoutByDepth(int32_t bitsPerPixel, uint32_t bits)
{
    switch (bitsPerPixel) {
    case 8:
        return {.bits = bits, .grey = true};
    case 15:
        return {.bits = bits, .masked = true, .red = 0x7C00, .green = 0x3E0, .blue = 0x1F};
    case 16:
        return {.bits = bits, .masked = true, .red = 0xF800, .green = 0x7E0, .blue = 0x1F};
    case 24:
    case 32:
        return {.bits = bits,
                .masked = bitsPerPixel == 32,
                .red = kByteMask[0],
                .green = kByteMask[1],
                .blue = kByteMask[2]};
    default:
        return {.bits = bits};
    }
}

struct ModeFormat
{
    uint32_t colorMode, pixelFormat;
};

constexpr ModeFormat kModeFormats[] = {
    {0, 2},   {1, 2},   {2, 2},   {3, 2},   {7, 2},   {15, 2},   {16, 2},   {17, 2},   {18, 2},    {19, 2},
    {20, 2},  {21, 2},  {22, 2},  {6, 5},   {11, 5},  {12, 3},   {13, 3},   {14, 3},   {23, 6},    {24, 8},
    {25, 10}, {26, 11}, {27, 12}, {28, 15}, {29, 14}, {30, 17},  {31, 19},  {32, 26},  {33, 22},   {34, 21},
    {35, 23}, {128, 1}, {129, 1}, {152, 7}, {153, 9}, {158, 16}, {159, 18}, {163, 24}, {8321, 20},
};

}

PixelLayout GetPixelLayout(int32_t bitsPerPixel, uint32_t pixelFormat)
{
    const uint32_t bits = (bitsPerPixel + 7) / 8 * 8;
    if (pixelFormat == 0 || pixelFormat == 1 || pixelFormat == 2 || pixelFormat == 5) {
        PixelLayout layout = LayoutByDepth(bitsPerPixel, bits);
        if (pixelFormat == 1)
            std::swap(layout.red, layout.blue);
        return layout;
    }
    auto row = std::ranges::find(kMasks, pixelFormat, &Masks::pixelFormat);
    if (row == std::end(kMasks))
        return {.bits = bits};
    return {row->bits ? row->bits : bits, false, row->masked, row->red, row->green, row->blue};
}

uint32_t PixelFormatOfColorMode(uint32_t colorMode)
{
    auto row = std::ranges::find(kModeFormats, colorMode, &ModeFormat::colorMode);
    return row == std::end(kModeFormats) ? 0 : row->pixelFormat;
}
