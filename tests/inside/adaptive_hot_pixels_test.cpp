/*
 * Plants defects in flat raw images and checks that the correction finds and replaces them, and
 * that it leaves real structure alone. RawImage keeps its samples in 16 bits, packs them to the
 * bytes of the format for a call, and takes the corrected values back, so a second call sees the
 * result of the first. The settings, the list and the detections still due live in the
 * AdaptiveHotPixels object. It must therefore outlive the images of a test, and the order of
 * requests and images decides which of them are searched.
 */
#include "correction/adaptive_hot_pixels.h"
#include "tests/inside/both_levels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

struct Format
{
    uint32_t pixelType, bits;
};
constexpr Format kFormats[]{{28, 8}, {29, 10}, {30, 12}, {5, 8}, {6, 10}, {7, 12}};

// 301 is no multiple of a vector's length, so every row leaves a rest that is handled on its own.
constexpr int kWidth = 301, kHeight = 200;

struct RawImage
{
    explicit RawImage(Format wanted) : format(wanted), samples(kWidth * kHeight)
    {
        request.sourcePitch = kWidth * Bytes();
        request.sourcePixelType = format.pixelType;
        // The right and bottom edges belong to the area, hence the - 1. The pitch above is in
        // bytes.
        request.aoiRight = kWidth - 1;
        request.aoiBottom = kHeight - 1;
    }

    uint32_t Bytes() const { return format.bits > 8 ? 2 : 1; }
    // Gives the same brightness in every depth: 100 stays 100 in 8 bits and becomes 1600 in 12.
    int Scaled(int value) const { return value << (format.bits - 8); }

    void Apply(AdaptiveHotPixels& pixels)
    {
        std::vector<uint8_t> raw(samples.size() * Bytes());
        // With one byte for a sample this copies the lower one, which comes first on a
        // little-endian machine.
        for (size_t i = 0; i < samples.size(); ++i)
            std::memcpy(&raw[i * Bytes()], &samples[i], Bytes());
        // The buffer lives only until the end of this call, so the request must not be used
        // outside it.
        request.sourceBuffer = raw.data();
        ASSERT_EQ(pixels.Apply(request, 1.0), 0);
        for (size_t i = 0; i < samples.size(); ++i)
            std::memcpy(&samples[i], &raw[i * Bytes()], Bytes());
    }

    uint16_t& At(int x, int y) { return samples[size_t(y) * kWidth + x]; }

    Format format;
    std::vector<uint16_t> samples;
    renderer::ConversionRequest request;
};

TEST(AdaptiveHotPixels, PlantedOnesGoInEveryFormat)
{
    constexpr int kColumns = 60, kLines = 50;
    WithAndWithoutAvx2([] {
        for (const Format& format : kFormats) {
            RawImage image(format);
            std::ranges::fill(image.samples, uint16_t(image.Scaled(100)));
            std::vector<HotPixel> planted;
            for (int i = 0; i < kColumns * kLines; ++i) {
                // Defects stand five columns and three rows apart, so none is a direct neighbour
                // of another. They are planted row by row, the order in which the list is compared
                // below.
                const auto [x, y] = planted.emplace_back(2 + 5 * (i % kColumns), 2 + 3 * (i / kColumns));
                // Two of three are too bright and the third is too dark.
                image.At(x, y) = uint16_t(image.Scaled(i % 3 ? 200 : 20));
            }
            AdaptiveHotPixels pixels;
            pixels.Set({.enabled = true});
            image.Apply(pixels);
            EXPECT_TRUE(pixels.Pixels() == planted) << format.pixelType;
            // Counts the whole image, so it also fails if a good pixel was changed.
            EXPECT_EQ(std::ranges::count(image.samples, image.Scaled(100)), kWidth * kHeight)
                << format.pixelType;
        }
    });
}

TEST(AdaptiveHotPixels, TwoNeighboursNeedTheClusterPass)
{
    // Without the cluster pass each of the two is replaced with the help of the other: 150 is
    // halfway between 100 and 200.
    for (const auto& [clusters, expected] : {std::pair{false, 150}, {true, 100}}) {
        RawImage image({28, 8});
        std::ranges::fill(image.samples, uint16_t{100});
        image.At(50, 50) = image.At(51, 50) = 200;
        AdaptiveHotPixels pixels;
        pixels.Set({.enabled = true, .correctClusters = clusters});
        image.Apply(pixels);
        EXPECT_EQ(image.At(50, 50), expected);
        EXPECT_EQ(image.At(51, 50), expected);
    }
}

TEST(AdaptiveHotPixels, ListStaysUntilADetectionIsAskedFor)
{
    RawImage image({5, 8});
    std::ranges::fill(image.samples, uint16_t{100});
    image.At(40, 40) = 250;
    AdaptiveHotPixels pixels;
    pixels.Set({.enabled = true});
    image.Apply(pixels);
    ASSERT_EQ(pixels.Pixels(), (std::vector<HotPixel>{{40, 40}}));

    // The new defect stays, because without a request only the pixels in the list are corrected.
    // The detection then replaces the list instead of adding to it: 40, 40 is already mended in
    // these samples and drops out.
    image.At(60, 60) = 250;
    image.Apply(pixels);
    EXPECT_EQ(image.At(60, 60), 250);
    pixels.RequestDetection(false);
    image.Apply(pixels);
    EXPECT_EQ(image.At(60, 60), 100);
    EXPECT_EQ(pixels.Pixels(), (std::vector<HotPixel>{{60, 60}}));
}

// The first of two still shows another place, and is converted once more for the display.
TEST(AdaptiveHotPixels, AreLookedForInAsManyImagesAsAsked)
{
    RawImage image({5, 8});
    std::ranges::fill(image.samples, uint16_t{100});
    AdaptiveHotPixels pixels;
    pixels.Set({.enabled = true});
    pixels.RequestDetection(false, 2);
    image.At(40, 40) = 250;
    image.Apply(pixels);
    // The next call is the same image again and must not use up the second search. Otherwise the
    // defect at 60, 60 would come too late.
    pixels.ExpectSameImage();
    image.Apply(pixels);
    image.At(60, 60) = 250;
    image.Apply(pixels);
    EXPECT_EQ(image.At(60, 60), 100);
    EXPECT_EQ(pixels.Pixels(), (std::vector<HotPixel>{{60, 60}}));
}

TEST(AdaptiveHotPixels, ListOfALargerAreaIsHarmless)
{
    RawImage image({28, 8});
    std::ranges::fill(image.samples, uint16_t{100});
    image.At(kWidth - 5, kHeight - 5) = 250;
    AdaptiveHotPixels pixels;
    pixels.Set({.enabled = true});
    image.Apply(pixels);
    // The list still holds the pixel at 296, 195, far outside the new area of 21 by 21. It has to
    // be skipped and not written.
    image.request.aoiRight = 20;
    image.request.aoiBottom = 20;
    image.Apply(pixels);
    EXPECT_EQ(std::ranges::count(image.samples, 100), kWidth * kHeight);
}

TEST(AdaptiveHotPixels, StructureIsNoDefect)
{
    RawImage image({7, 12});
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x)
            image.At(x, y) = uint16_t(x < 150 ? 800 : 3200); // an edge
    }
    const auto before = image.samples;
    AdaptiveHotPixels pixels;
    // Both sides of the edge differ by a factor of four, but every pixel has equals above and
    // below it.
    pixels.Set({.enabled = true, .level = 5});
    image.Apply(pixels);
    EXPECT_EQ(image.samples, before);
}

}
