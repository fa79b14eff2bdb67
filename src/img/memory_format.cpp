/*
 * Derives how a pixel's bits are used from the bits per pixel and the stored format number.
 * GetPixelLayout lays out the first formats and 8-bit grey by depth alone, the others by the
 * samples of their colour mode. Both ways give colour masks in blue-first order, and a swap at the
 * end serves the red-first formats.
 */
#include "img/memory_format.h"

#include "img/color_mode_groups.h"

#include <utility>

using enum img::Samples;

namespace {

constexpr uint32_t kRed = 0xFF0000, kGreen = 0xFF00, kBlue = 0xFF; // as BGR has them

img::Samples SamplesIn(uint32_t format)
{
    return img::SamplesOf(ColorModeOfPixelFormat(format));
}

// Chooses by the depth before rounding, as 15 and 16 bits both round to 16 but divide them
// differently.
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
        return {.bits = bits, .masked = bitsPerPixel == 32, .red = kRed, .green = kGreen, .blue = kBlue};
    default:
        return {.bits = bits};
    }
}

PixelLayout LayoutBySamples(uint32_t format, uint32_t bits)
{
    switch (SamplesIn(format)) {
    case Word10:
    case Word12:
    case Word16: {
        // All three channels get the same mask, so each shows the one grey sample. 10 bits give
        // 0x3FF.
        const uint32_t mask = (1u << BitsInWord(format)) - 1;
        return {.bits = bits, .masked = true, .red = mask, .green = mask, .blue = mask};
    }
    case FourBytes:
        return {.bits = bits, .masked = true, .red = kRed, .green = kGreen, .blue = kBlue};
    case ThreeWords10:
    case ThreeWords12:
        return {.bits = 24, .red = kRed, .green = kGreen, .blue = kBlue};
    case FourWords12:
        return {.bits = 32, .masked = true, .red = kRed, .green = kGreen, .blue = kBlue};
    case Bits101010:
        return {.bits = bits, .masked = true, .red = 0x3FF00000, .green = 0xFFC00, .blue = 0x3FF};
    default:
        return {.bits = bits};
    }
}

}

bool IsGreyWordFormat(uint32_t format)
{
    const img::Samples samples = SamplesIn(format);
    return samples == Word10 || samples == Word12 || samples == Word16;
}

int BitsInWord(uint32_t format)
{
    switch (SamplesIn(format)) {
    case Word10:
    case Word12:
    case Word16:
    case ThreeWords10:
    case ThreeWords12:
    case FourWords12:
        return static_cast<int>(img::SourceBits(ColorModeOfPixelFormat(format)));
    default:
        return 0;
    }
}

PixelLayout GetPixelLayout(int32_t bitsPerPixel, uint32_t format)
{
    // Rounded up to whole bytes: 15 becomes 22 / 8 * 8 = 16.
    const uint32_t bits = (bitsPerPixel + 7) / 8 * 8;
    const bool isByDepth = format <= kBgrFormat || format == kGrey8Format;
    PixelLayout layout = isByDepth ? LayoutByDepth(bitsPerPixel, bits) : LayoutBySamples(format, bits);
    // Does nothing to layouts without masks, as both are 0. With 16 bits, red changes from 0xF800
    // to 0x1F.
    if (IsRedFirstFormat(format))
        std::swap(layout.red, layout.blue);
    return layout;
}
