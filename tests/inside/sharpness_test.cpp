/*
 * Checks the figures for sharpness in three ways: against images whose result can be worked out by
 * hand, against plain formulas, and through the camera interface. For the formulas, a row of
 * kLayouts tells RandomImage where the bits of each sample go; it writes them and keeps the
 * brightness of each pixel beside them. PlainSharpness works on that brightness alone, while
 * Measure gives the raw bytes to the library, so a mistake in unpacking a colour mode shows as a
 * difference. The last test deals only with the regions and return codes of CMeasure.
 */
#include "device/automatic/measure.h"
#include "focus/sharpness.h"
#include "tests/inside/both_levels.h"
#include "tests/inside/simulated_camera.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

namespace {

constexpr int32_t kWidth = 96, kHeight = 80;
constexpr VY_RECT kArea{0, 0, kWidth, kHeight};
// The numbers by which CreateSharpnessMeasure knows its algorithms. They are not consecutive: for
// 4 it returns nullptr.
constexpr uint8_t kSquares = 1, kDiagonals = 2, kStatistics = 3, kGradients = 6;

// Rows follow each other without padding, so the pitch is kWidth. Values above 255 lose their
// higher bits.
std::vector<uint8_t> Grey(auto value)
{
    std::vector<uint8_t> image(kWidth * kHeight);
    for (int32_t y = 0; y < kHeight; ++y) {
        for (int32_t x = 0; x < kWidth; ++x)
            image[y * kWidth + x] = static_cast<uint8_t>(value(x, y));
    }
    return image;
}

// The defaults suit the images of Grey: one byte per pixel, one region over everything and no
// threshold. The pitch counts bytes, so wider pixels need kWidth times their size.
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
    // The horizontal difference is 8 everywhere and the vertical one 0, hence 8 * 8. For the
    // diagonals, x + (x + 1) - (x + 2) - (x + 3) is -4, and 16 / 4 gives 4.
    EXPECT_EQ(Measure(kSquares, ramp.data()), 64.0);
    EXPECT_EQ(Measure(kDiagonals, ramp.data()), 4.0);

    const auto stripes = Grey([](int, int y) { return y % 2 ? 254 : 0; });
    EXPECT_NEAR(Measure(kStatistics, stripes.data()), 127.0, 2.0); // the last line is not looked at
    EXPECT_EQ(Measure(kGradients, Grey([](int, int) { return 77; }).data()), 0.0);
}

TEST(Sharpness, ThresholdLeavesWeakGradientsOut)
{
    // The ramp gives gradients of 8, and the stripes give 0, as columns two apart are equal there.
    // Only at x = 47 do 47 and 68 meet: 4 * 21 = 84. A threshold of 9 leaves just these, with a
    // mean of 84; without it the mean over 93 columns is about 4.9.
    const auto steps = Grey([](int x, int) { return x < 48 ? x : 48 + 20 * (x % 2); });
    EXPECT_GT(Measure(kGradients, steps.data(), 6, kWidth, {{kArea, 1, 1, 1}}, 9),
              Measure(kGradients, steps.data(), 6, kWidth, {{kArea, 1, 1, 1}}, 0));
}

// The samples of a pixel as bits of a long number, so that no code is shared with the library.
struct Layout
{
    struct Sample
    {
        // firstBit counts from the start of the pixel, with the lowest bit of each byte first.
        int firstBit, bits, weight;
    };
    std::vector<uint32_t> modes;
    int bytes;
    std::vector<Sample> samples;
};

// The three weights add up to 255, so a grey sample counts as much as three equal colours.
constexpr int kBlue = 29, kGreen = 150, kRed = 76, kAll = 255;
// The bits of one whole plane. In the planar mode a pixel moves on by one byte, and its next
// colour lies this much further.
constexpr int kPlane = 8 * kWidth * kHeight;

const Layout kLayouts[] = {
    {{8321}, 1, {{0, 8, kRed}, {kPlane, 8, kGreen}, {2 * kPlane, 8, kBlue}}},
    {{6, 11}, 1, {{0, 8, kAll}}},
    {{12, 13, 14, 23}, 2, {{8, 8, kAll}}},
    {{1, 19, 20}, 3, {{0, 8, kBlue}, {8, 8, kGreen}, {16, 8, kRed}}},
    {{0, 21, 22, 24}, 4, {{0, 8, kBlue}, {8, 8, kGreen}, {16, 8, kRed}}},
    {{129}, 3, {{0, 8, kRed}, {8, 8, kGreen}, {16, 8, kBlue}}},
    {{128, 152}, 4, {{0, 8, kRed}, {8, 8, kGreen}, {16, 8, kBlue}}},
    {{3, 15, 16}, 2, {{0, 5, kBlue}, {5, 5, kGreen}, {10, 5, kRed}}},
    {{2, 17, 18}, 2, {{0, 5, kBlue}, {5, 6, kGreen}, {11, 5, kRed}}},
    {{33, 34}, 2, {{0, 10, kAll}}},
    {{26, 27}, 2, {{0, 12, kAll}}},
    {{28, 29}, 2, {{0, 16, kAll}}},
    {{35}, 6, {{0, 10, kBlue}, {16, 10, kGreen}, {32, 10, kRed}}},
    {{30}, 6, {{0, 12, kBlue}, {16, 12, kGreen}, {32, 12, kRed}}},
    {{31}, 8, {{0, 12, kBlue}, {16, 12, kGreen}, {32, 12, kRed}}},
    {{163}, 6, {{0, 10, kRed}, {16, 10, kGreen}, {32, 10, kBlue}}},
    {{158}, 6, {{0, 12, kRed}, {16, 12, kGreen}, {32, 12, kBlue}}},
    {{159}, 8, {{0, 12, kRed}, {16, 12, kGreen}, {32, 12, kBlue}}},
    {{25}, 4, {{0, 10, kBlue}, {10, 10, kGreen}, {20, 10, kRed}}},
    {{153}, 4, {{0, 10, kRed}, {10, 10, kGreen}, {20, 10, kBlue}}},
};

struct RandomImage
{
    // The bytes start as zero, since the samples are only ORed in. At least three per pixel are
    // needed because the planar layout says 1 but fills three planes.
    explicit RandomImage(const Layout& layout) : bytes(kWidth * kHeight * std::max(layout.bytes, 3))
    {
        std::minstd_rand random;
        for (int pixel = 0; pixel < kWidth * kHeight; ++pixel) {
            // Half of the divisor 256, so that the division below rounds: a grey of 100 gives (128
            // + 25500) / 256 = 100.
            int sum = 128;
            for (const auto& [firstBit, bits, weight] : layout.samples) {
                const uint32_t value = random() % (1 << bits);
                // Goes bit by bit, so a sample may cross bytes: six bits from bit 5 fill the top
                // three of one byte and the lowest three of the next.
                for (int bit = 0, at = 8 * pixel * layout.bytes + firstBit; bit < bits; ++bit, ++at)
                    bytes[at / 8] |= (value >> bit & 1) << at % 8;
                sum += (value << 8 >> bits) * weight;
            }
            luma[pixel / kWidth][pixel % kWidth] = sum / 256;
        }
    }

    // The last line and column of a region are never looked at.
    double PlainSharpness(uint8_t algorithm, const SharpnessRegion& region, int threshold) const
    {
        const int size = algorithm == kStatistics ? 1 : algorithm == kDiagonals ? 4 : 3;
        const VY_RECT& rect = region.rect;
        double sum = 0, squares = 0, count = 0;
        for (int y = rect.y; y + size < rect.y + rect.height; y += region.y_step) {
            for (int x = rect.x; x + size < rect.x + rect.width; x += region.x_step) {
                const auto at = [&](int right, int down) { return luma[y + down][x + right]; };
                int value = at(0, 0);
                if (algorithm == kDiagonals) {
                    // The division is one of whole numbers, as the library must give the same: a
                    // difference of 3 counts as 9 / 4 = 2.
                    value = int(std::pow(at(0, 0) + at(1, 1) - at(2, 2) - at(3, 3), 2)) / 4;
                } else if (algorithm != kStatistics) {
                    const int a = at(0, 0) + 2 * at(0, 1) + at(0, 2) - at(2, 0) - 2 * at(2, 1) - at(2, 2);
                    const int b = at(0, 0) + 2 * at(1, 0) + at(2, 0) - at(0, 2) - 2 * at(1, 2) - at(2, 2);
                    value = algorithm == kSquares ? a * a + b * b : std::abs(a) + std::abs(b);
                    // The root makes the threshold mean the same size of gradient for both
                    // algorithms. What lies below is left out of the count too, not counted as 0.
                    // The other two algorithms ignore the threshold.
                    if ((algorithm == kSquares ? std::sqrt(value) : value) < threshold)
                        continue;
                }
                sum += value;
                squares += double(value) * value;
                ++count;
            }
        }
        return algorithm == kStatistics ? squares / sum - sum / count : sum / count;
    }

    std::vector<uint8_t> bytes;
    std::array<std::array<int, kWidth>, kHeight> luma;
};

TEST(Sharpness, EqualsThePlainFormulasInEveryColourMode)
{
    constexpr int kThreshold = 130;
    for (const Layout& layout : kLayouts) {
        const RandomImage image(layout);
        for (const uint8_t algorithm : {kSquares, kDiagonals, kStatistics, kGradients}) {
            for (const SharpnessRegion& region :
                 {SharpnessRegion{kArea, 1, 1, 1}, {{5, 3, 77, 70}, 1, 3, 2}}) {
                const double expected = image.PlainSharpness(algorithm, region, kThreshold);
                // The expected figure is computed once, and both ways through the library have to
                // meet it.
                WithAndWithoutAvx2([&] {
                    for (const uint32_t mode : layout.modes) {
                        EXPECT_DOUBLE_EQ(Measure(algorithm, image.bytes.data(), mode, kWidth * layout.bytes,
                                                 {region}, kThreshold),
                                         expected)
                            << "mode " << mode << ", algorithm " << int{algorithm};
                    }
                });
            }
        }
    }
}

TEST(Sharpness, RegionsEndWithTheImage)
{
    const auto image = Grey([](int x, int y) { return (x * x + y * 31) % 251; });
    const std::atomic<bool> cancel = false;
    const VY_RECT area{500, 400, kWidth, kHeight};
    const auto measure = [&](VY_RECT region) {
        return CreateSharpnessMeasure(kSquares, {{region, 1, 0, 0}}, 0, cancel)
            ->measure(image.data(), kWidth, 6, area, false, false, false);
    };
    // Regions are given in the coordinates of the area, which starts at 500, 400 here. This one
    // begins before it and ends far beyond, and is cut to the whole image. The zeros at the end of
    // the region act like the ones in Measure's default.
    EXPECT_EQ(measure({0, 0, INT32_MAX, INT32_MAX}), Measure(kSquares, image.data()));
    // The area ends at x = 596, so nothing of this region is left.
    EXPECT_EQ(measure({600, 400, 50, 50}), 0.0);
    EXPECT_EQ(measure({500, 400, 50, 0}), 0.0);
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
    // The same ramp gives 64 when nobody cancels.
    EXPECT_EQ(measure->measure(image.data(), kWidth, 6, kArea, false, false, true), 0.0);
    EXPECT_FALSE(measure->supports_color_mode(32));
    EXPECT_EQ(CreateSharpnessMeasure(4, {}, 0, cancel), nullptr);
}

TEST(Sharpness, OfEvenImagesIsNothingWhateverTheUnusedBitsHold)
{
    // 1028 is 1024 + 4, so a bit above the ten used ones is set. All pixels are equal, and the
    // spread must be 0 however that bit is treated.
    const std::vector<uint16_t> image(kWidth * kHeight, 1028); // of 10 bits: more than white
    EXPECT_EQ(Measure(kStatistics, image.data(), VY_CM_MONO10, 2 * kWidth), 0.0);
}

struct SharpnessOfImages : SimulatedCameraTest
{
    float Contrast(const VY_RECT& region)
    {
        // This 4 is a number of vy_Measure; CreateSharpnessMeasure has no algorithm for it.
        EXPECT_EQ(Tell(vy_Measure, VY_MEASURE_SET_ALGORITHM, uint32_t{4}), 0);
        VY_MEASURE_IMAGE image{.area = 0, .value = 0, .rect = region, .memory = memory.address};
        EXPECT_EQ(Tell(vy_Measure, VY_MEASURE_SET_AREA, image), 0);
        return Ask<VY_MEASURE_IMAGE>(vy_Measure, VY_MEASURE_SHARPNESS).value;
    }
};

TEST_F(SharpnessOfImages, IsTheSameWhereverTheyLieInMemory)
{
    constexpr uint16_t kGrey = 7, kColour = 551;
    for (const uint16_t sensorId : {kGrey, kColour}) {
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        const VY_RECT area = UseSmallArea();
        // The memory must reach to the far corner of the area, because with VY_AOI_ABSOLUTE the
        // image lies at its own position in it instead of at the start.
        width = area.x + area.width;
        height = area.y + area.height;
        for (const Layout& layout : kLayouts) {
            // The layout counts one byte per plane, but the memory needs room for all three.
            const int32_t mode = int32_t(layout.modes[0]),
                          bytes = mode == VY_CM_RGB8_PLANAR ? 3 : layout.bytes;
            if (vy_SetColorMode(handle, mode) != 0)
                continue;
            SCOPED_TRACE(testing::Message() << "sensor " << sensorId << ", mode " << mode);
            const auto contrast = [&](int32_t flag) {
                EXPECT_EQ(vy_SetImageAOI(handle, area.x | flag, area.y | flag, area.width, area.height), 0);
                memory = Allocate(8 * bytes);
                memory.Fill(0);
                EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
                TakePrepared(sim::Tiles);
                return Contrast(area);
            };
            const float expected = contrast(0);
            // Makes sure that there are edges to measure, so that the next check doesn't compare
            // two zeros.
            EXPECT_GT(expected, 3);
            EXPECT_EQ(contrast(VY_AOI_ABSOLUTE), expected);
        }
    }
}

TEST(Measure, RegionsLieInsideTheImage)
{
    CMeasure measure;
    measure.SelectImage({10, 20, 90, 60}, false, false);
    EXPECT_EQ(measure.SetRegion(0, {9, 20, 10, 10}), 32);
    // The image reaches from 10 to 100 and from 20 to 80, so a region may touch the far corner.
    // One column further, or one before the start, is refused with 32.
    EXPECT_EQ(measure.SetRegion(0, {90, 70, 10, 10}), 0);
    EXPECT_EQ(measure.SetRegion(0, {91, 70, 10, 10}), 32);
    EXPECT_EQ(measure.SetRegion(5, {10, 20, 10, 10}), 32);
    EXPECT_EQ(measure.SetDefaultRegions(1), 0);
    VY_RECT centre{};
    measure.GetRegion(0, &centre);
    // Centred: 10 + (90 - 32) / 2 = 39.
    EXPECT_EQ(centre.x, 39);
    EXPECT_EQ(centre.width, 32);
    EXPECT_EQ(measure.SetAlgorithm(8), 32);
    EXPECT_EQ(measure.MeasureSharpness(0, 6, false, false).code, 114);
}

}
