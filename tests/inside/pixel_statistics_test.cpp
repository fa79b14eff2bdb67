/*
 * Compares the counts of pixel values with a plain loop over the same pixels, for both byte orders
 * of 24-bit colour and with and without threads. CountValues and ComputeImageHistogram get the
 * same memory through different descriptors and must agree. A second test pins down the luma of
 * 10-bit words, including words above their depth.
 */
#include "device/automatic/pixel_statistics.h"
#include "img/image_descriptor.h"
#include "img/luma.h"

#include <gtest/gtest.h>
#include <vyra/vyra.h>

#include <algorithm>
#include <random>
#include <span>

namespace {

TEST(PixelStatistics, CountsEveryPixelOnceWithOneThreadOrMany)
{
    constexpr int kWidth = 37, kHeight = 101, kBins = 256;
    std::vector<uint8_t> pixels(3 * kWidth * kHeight);
    // The generator starts from its default seed, so the pixels are the same in every run.
    std::ranges::generate(pixels, std::minstd_rand());
    std::array<std::vector<uint32_t>, 4> expected; // by byte, then their mean
    expected.fill(std::vector<uint32_t>(kBins));
    for (size_t i = 0; i < pixels.size(); i += 3) {
        for (int byte = 0; byte < 3; ++byte)
            ++expected[byte][pixels[i + byte]];
        // The mean is taken per pixel and rounded down: 255, 255 and 254 count as 254.
        ++expected[3][(pixels[i] + pixels[i + 1] + pixels[i + 2]) / 3];
    }

    ImageMemoryDescriptor memory;
    memory.address = pixels.data();
    memory.width = kWidth;
    memory.height = kHeight;
    memory.pitch = 3 * kWidth;
    for (const auto& [mode, red] : {std::pair<uint32_t, int>{VY_CM_RGB8_PACKED, 0}, {VY_SET_CM_RGB24, 2}}) {
        const CapturedImage image{.address = pixels.data(),
                                  .pitch = memory.pitch,
                                  .colorMode = mode,
                                  .right = kWidth - 1,
                                  .bottom = kHeight - 1};
        for (const bool parallel : {false, true}) {
            const ValueCounts counts = CountValues(image, {0, 0, kWidth, kHeight}, parallel);
            // The channels come out as red, green, blue. If red is byte 2, blue is byte 2 - 2 = 0.
            EXPECT_EQ(counts.channels, (std::array{expected[red], expected[1], expected[2 - red]}));
            EXPECT_EQ(counts.mean, expected[3]);

            // Filled with 77 so that the test fails if counts are added to old contents or a bin
            // is left unwritten.
            std::vector<uint32_t> histogram(3 * kBins, 77);
            ComputeImageHistogram(memory, mode, histogram.data(), parallel);
            for (int color = 0; color < 3; ++color) // blue first
                EXPECT_TRUE(std::ranges::equal(std::span(histogram).subspan(color * kBins, kBins),
                                               counts.channels[2 - color]));
        }
    }
}

TEST(Luma, OfWordsWithBitsAboveTheirDepthGoesUpTo256)
{
    // Small words lose two bits, so 2 gives 0 and 4 gives 1. 1028 gives 256, one more than a byte
    // can hold, so a table indexed by luma needs room for it. Beyond the depth luma no longer
    // grows with the word: 0xFFFF gives 191.
    const uint16_t words[]{0, 2, 4, 1023, 1028, 0xFFFF};
    std::array<uint16_t, 6> luma{};
    LumaReaderOf(VY_CM_MONO10)({reinterpret_cast<const uint8_t*>(words)}, 0, 0, 6, luma.data());
    EXPECT_EQ(luma, (std::array<uint16_t, 6>{0, 0, 1, 254, 256, 191}));
}

}
