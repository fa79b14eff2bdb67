/*
 * Picks for a colour mode a reading function that is compiled for its pixel layout and channel
 * order, so the choice is made once and not for each pixel. LumaReaderOf finds the layout through
 * StoredLike and WithLayout. The reader it returns locates the first pixel and lets Luma weigh the
 * samples of each one.
 */
#include "img/luma.h"

#include "img/pixel_layout.h"
#include "platform/vectorized.h"

namespace {

using namespace pixel_layout;

// Sums stay in 16 bits, as the weights of white add up to 255.
template <class Layout, bool RedFirst>
uint16_t Luma(const uint8_t* pixel, size_t planeSize)
{
    constexpr uint16_t kRed = 76, kGreen = 150, kBlue = 29;
    const auto samples = Layout::Read(pixel, planeSize);
    const auto weighted = [&](int i, uint16_t weight) {
        return uint16_t(uint16_t(To8Bits(samples[i], Layout::BitsOf(i))) * weight);
    };
    uint16_t sum = weighted(0, Layout::count == 1 ? kRed + kGreen + kBlue : RedFirst ? kRed : kBlue);
    if constexpr (Layout::count == 3)
        sum += weighted(1, kGreen) + weighted(2, RedFirst ? kBlue : kRed);
    // White gives 254: its sum 65025 >> 7 is 508, and 509 >> 1 is 254.
    return ((sum >> 7) + 1) >> 1; // adding a half first could overflow, with bits above a sample's depth
}

template <class Layout, bool RedFirst>
void ReadLuma(const PixelSource& source, uint32_t x, uint32_t y, uint32_t count, uint16_t* out)
{
    const uint8_t* const pixels = source.image + size_t(y) * source.pitch + size_t(x) * Layout::bytes;
    Vectorized([=, planeSize = source.planeSize] {
#pragma omp simd
        for (size_t i = 0; i < count; ++i)
            out[i] = Luma<Layout, RedFirst>(pixels + i * Layout::bytes, planeSize);
    });
}

}

LumaReader LumaReaderOf(uint32_t colorMode)
{
    LumaReader reader = nullptr;
    if (colorMode != VY_SET_CM_RGB8) { // too coarse
        WithLayout(img::StoredLike(colorMode), [&]<class Layout>(Layout) {
            // With a single sample the order makes no difference, so both branches then name the
            // same function.
            reader = IsRedFirst(colorMode) ? ReadLuma<Layout, Layout::count == 3> : ReadLuma<Layout, false>;
        });
    }
    return reader;
}
