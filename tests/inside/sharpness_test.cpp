#include "auto/measure.h"
#include "auto/sharpness.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace {

constexpr int32_t kWidth = 96, kHeight = 80;
constexpr VY_RECT kArea{0, 0, kWidth, kHeight};
constexpr uint8_t kSquares = 1, kDiagonals = 2, kStatistics = 3, kGradients = 6;

std::vector<uint8_t> Grey(auto value)
{
    std::vector<uint8_t> image(kWidth * kHeight);
    for (int32_t y = 0; y < kHeight; ++y) {
        for (int32_t x = 0; x < kWidth; ++x)
            image[y * kWidth + x] = static_cast<uint8_t>(value(x, y));
    }
    return image;
}

double Measure(uint8_t algorithm, const void* image, uint32_t mode = 6, int pitch = kWidth,
               std::vector<SharpnessRegion> regions = {{kArea, 1, 1, 1}}, uint32_t threshold = 0,
               bool parallel = false)
{
    const std::atomic<bool> cancel = false;
    return CreateSharpnessMeasure(algorithm, regions, threshold, cancel)
        ->measure(image, pitch, mode, kArea, false, false, parallel);
}

TEST(Sharpness, KnownImagesGiveKnownFigures)
{
    const auto ramp = Grey([](int x, int) { return x; });
    EXPECT_EQ(Measure(kGradients, ramp.data()), 8.0); // 1 + 2 + 1 lines, two columns apart
    EXPECT_EQ(Measure(kSquares, ramp.data()), 64.0);
    EXPECT_EQ(Measure(kDiagonals, ramp.data()), 4.0);

    const auto stripes = Grey([](int, int y) { return y % 2 ? 254 : 0; });
    EXPECT_NEAR(Measure(kStatistics, stripes.data()), 127.0, 2.0); // the last line is not looked at
    EXPECT_EQ(Measure(kGradients, Grey([](int, int) { return 77; }).data()), 0.0);
}

TEST(Sharpness, ThresholdLeavesWeakGradientsOut)
{
    const auto steps = Grey([](int x, int) { return x < 48 ? x : 48 + 20 * (x % 2); });
    EXPECT_GT(Measure(kGradients, steps.data(), 6, kWidth, {{kArea, 1, 1, 1}}, 9),
              Measure(kGradients, steps.data(), 6, kWidth, {{kArea, 1, 1, 1}}, 0));
}

TEST(Sharpness, GreyMeasuresTheSameInEveryColourMode)
{
    const auto grey = Grey([](int x, int y) { return (x * 7 + y * 13) % 250; });
    const double expected = Measure(kGradients, grey.data());
    struct Case
    {
        uint32_t mode, bytes, shift;
    };
    for (const auto& [mode, bytes, shift] : {Case{1, 3, 0},
                                             {0, 4, 0},
                                             {129, 3, 0},
                                             {34, 2, 2},
                                             {26, 2, 4},
                                             {28, 2, 8},
                                             {30, 6, 4},
                                             {35, 6, 2},
                                             {159, 8, 4}}) {
        std::vector<uint8_t> image(grey.size() * bytes);
        const uint32_t sampleBytes = shift ? 2 : 1;
        for (size_t i = 0; i < grey.size(); ++i) {
            for (uint32_t sample = 0; sample < bytes / sampleBytes; ++sample) {
                const uint16_t value = uint16_t(grey[i] << shift);
                std::memcpy(&image[i * bytes + sample * sampleBytes], &value, sampleBytes);
            }
        }
        EXPECT_NEAR(Measure(kGradients, image.data(), mode, int(kWidth * bytes)), expected, 1.0)
            << "mode " << mode;
    }
}

TEST(Sharpness, RegionsCountByWeightAndThreadsAgree)
{
    const auto image = Grey([](int x, int y) { return (x * x + y * 31) % 251; });
    const SharpnessRegion left{{0, 0, 40, 80}, 1, 1, 1}, right{{40, 0, 56, 80}, 3, 3, 3};
    const double one = Measure(kSquares, image.data(), 6, kWidth, {left});
    const double other = Measure(kSquares, image.data(), 6, kWidth, {right});
    EXPECT_DOUBLE_EQ(Measure(kSquares, image.data(), 6, kWidth, {left, right}), (one + 3 * other) / 4);
    EXPECT_EQ(Measure(kSquares, image.data(), 6, kWidth, {left}, 0, true), one);
}

TEST(Sharpness, CancelledOrUnknown)
{
    const auto image = Grey([](int x, int) { return x; });
    const std::atomic<bool> cancel = true;
    const auto measure = CreateSharpnessMeasure(kSquares, {{kArea, 1, 1, 1}}, 0, cancel);
    EXPECT_EQ(measure->measure(image.data(), kWidth, 6, kArea, false, false, true), 0.0);
    EXPECT_FALSE(measure->supports_color_mode(32));
    EXPECT_EQ(CreateSharpnessMeasure(4, {}, 0, cancel), nullptr);
}

TEST(Measure, RegionsLieInsideTheImage)
{
    CMeasure measure;
    measure.SelectImage({10, 20, 90, 60}, false, false);
    EXPECT_EQ(measure.SetRegion(0, {9, 20, 10, 10}), 32);
    EXPECT_EQ(measure.SetRegion(0, {90, 70, 10, 10}), 0);
    EXPECT_EQ(measure.SetRegion(0, {91, 70, 10, 10}), 32);
    EXPECT_EQ(measure.SetRegion(5, {10, 20, 10, 10}), 32);
    EXPECT_EQ(measure.SetDefaultRegions(1), 0);
    VY_RECT centre{};
    measure.GetRegion(0, &centre);
    EXPECT_EQ(centre.x, 39);
    EXPECT_EQ(centre.width, 32);
    EXPECT_EQ(measure.SetAlgorithm(8), 32);
    EXPECT_EQ(measure.MeasureSharpness(0, 6, false).code, 114);
}

}
