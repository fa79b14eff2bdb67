/*
 * Tells how the bits of a stored pixel divide into colours, and in which pixel format the images
 * of a colour mode are stored. Both answers come from constant tables, so there is no state and no
 * order of calls. GetPixelLayout goes by depth alone for the basic formats and looks the others up
 * in kMasks. PixelFormatOfColorMode first reduces the mode with StoredLike and then searches
 * kModeFormats. What a table doesn't list is no error: the caller gets a layout with nothing but
 * its bits set, or kNoFormat.
 */
#include "device/memory/images.h"

#include "img/memory_format.h"
#include "img/pixel_layout.h"

#include <algorithm>

namespace {

constexpr uint32_t kByteMask[3] = {0xFF0000, 0xFF00, 0xFF};

// Layout of a format whose depth alone doesn't tell it. Rows with three equal masks hold one
// sample per pixel, so the same bits serve red, green and blue.
struct Masks
{
    uint32_t pixelFormat, red, green, blue;
    // A value here overrides the depth that the caller passes: kBgr12Format gives 24 bits even
    // when asked with 48.
    uint32_t bits = 0; // 0: follow from bits per pixel
    bool masked = true;
};

constexpr Masks kMasks[] = {
    {kRgbyFormat, 0xFF, 0xFF00, 0xFF0000},
    {kBgryFormat, 0xFF0000, 0xFF00, 0xFF},
    {kRgb10PackedFormat, 0x3FF, 0xFFC00, 0x3FF00000},
    {kBgr10PackedFormat, 0x3FF00000, 0xFFC00, 0x3FF},
    {kMono12Format, 0xFFF, 0xFFF, 0xFFF},
    {kRaw12Format, 0xFFF, 0xFFF, 0xFFF},
    {kRaw16Format, 0xFFFF, 0xFFFF, 0xFFFF},
    {kMono16Format, 0xFFFF, 0xFFFF, 0xFFFF},
    {kRgb12Format, 0xFF, 0xFF00, 0xFF0000, 24, false},
    {kBgr12Format, 0xFF0000, 0xFF00, 0xFF, 24, false},
    {kRgba12Format, 0xFF, 0xFF00, 0xFF0000, 32},
    {kBgra12Format, 0xFF0000, 0xFF00, 0xFF, 32},
    {kMono10Format, 0x3FF, 0x3FF, 0x3FF},
    {kRaw10Format, 0x3FF, 0x3FF, 0x3FF},
    {kBgr10Format, 0xFF0000, 0xFF00, 0xFF, 24, false},
    {kRgb10Format, 0xFF, 0xFF00, 0xFF0000, 24, false},
};

// Layout for the formats that are told apart by depth; the masks are in blue-green-red order, with
// blue in the lowest bits.
PixelLayout LayoutByDepth(int32_t bitsPerPixel, uint32_t bits)
{
    switch (bitsPerPixel) {
    case 8:
        return {.bits = bits, .grey = true};
    case 15:
        // Five bits for each colour, the top bit unused; at 16 bits green has six.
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
    {VY_CM_BGRA8_PACKED, kBgrFormat},
    {VY_CM_BGR8_PACKED, kBgrFormat},
    {VY_CM_BGR565_PACKED, kBgrFormat},
    {VY_CM_BGR5_PACKED, kBgrFormat},
    {VY_SET_CM_RGB8, kBgrFormat},
    {VY_CM_MONO8, kGrey8Format},
    {VY_CM_SENSOR_RAW8, kGrey8Format},
    {VY_CM_UYVY_PACKED, kUyvyFormat},
    {VY_SET_CM_UYVY_MONO, kUyvyFormat},
    {VY_SET_CM_UYVY_BAYER, kUyvyFormat},
    {VY_CM_CBYCRY_PACKED, kCbYCrYFormat},
    {VY_CM_BGRY8_PACKED, kBgryFormat},
    {VY_CM_BGR10_PACKED, kBgr10PackedFormat},
    {VY_CM_MONO12, kMono12Format},
    {VY_CM_SENSOR_RAW12, kRaw12Format},
    {VY_CM_MONO16, kMono16Format},
    {VY_CM_SENSOR_RAW16, kRaw16Format},
    {VY_CM_BGR12_UNPACKED, kBgr12Format},
    {VY_CM_BGRA12_UNPACKED, kBgra12Format},
    {VY_CM_JPEG, kJpegFormat},
    {VY_CM_SENSOR_RAW10, kRaw10Format},
    {VY_CM_MONO10, kMono10Format},
    {VY_CM_BGR10_UNPACKED, kBgr10Format},
    {VY_CM_RGBA8_PACKED, kRgbFormat},
    {VY_CM_RGB8_PACKED, kRgbFormat},
    {VY_CM_RGBY8_PACKED, kRgbyFormat},
    {VY_CM_RGB10_PACKED, kRgb10PackedFormat},
    {VY_CM_RGB12_UNPACKED, kRgb12Format},
    {VY_CM_RGBA12_UNPACKED, kRgba12Format},
    {VY_CM_RGB10_UNPACKED, kRgb10Format},
    {VY_CM_RGB8_PLANAR, kPlanarFormat},
};

}

PixelLayout GetPixelLayout(int32_t bitsPerPixel, uint32_t pixelFormat)
{
    // Rounded up to whole bytes: 12 gives 19 / 8 * 8 = 16, and 15 also gives 16.
    const uint32_t bits = (bitsPerPixel + 7) / 8 * 8;
    if (pixelFormat <= kBgrFormat || pixelFormat == kGrey8Format) {
        PixelLayout layout = LayoutByDepth(bitsPerPixel, bits);
        // The same depths with red and blue exchanged: at 24 bits red becomes 0xFF and blue
        // 0xFF0000.
        if (pixelFormat == kRgbFormat)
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
    // StoredLike comes first because the table has rows only for the modes that it returns.
    auto row = std::ranges::find(kModeFormats, pixel_layout::StoredLike(colorMode), &ModeFormat::colorMode);
    return row == std::end(kModeFormats) ? uint32_t{kNoFormat} : row->pixelFormat;
}
