/*
 * Tries the mathematics behind the column correction on artificial images, without a camera.
 * StripedSensor makes images with known stripes; freed of shading, averaged by column and
 * smoothed, they become a ColumnLevel. FitColumnGainOffset needs two levels of different light to
 * find a gain and an offset for each column, and NormalizeFpnCoefficients works on its result
 * afterwards. The remaining tests show which levels are refused and how calibration frames are
 * judged as too dark or too bright.
 */
#include "base/errors.h"
#include "correction/fpn_fit.h"
#include "device/fpn_calibration.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

constexpr uint32_t kWidth = 640, kHeight = 40;

// What a sensor makes of light that falls off to the edges: each column has a gain and an offset of its own.
struct StripedSensor
{
    std::vector<double> gains, offsets;

    // With a strength of 1, gains lie within 0.98 and 1.02 and offsets within 16 and 24.
    explicit StripedSensor(double strength) : gains(kWidth), offsets(kWidth)
    {
        for (uint32_t x = 0; x < kWidth; x++) {
            gains[x] = 1 + strength * 0.02 * std::sin(x * 2.1);
            offsets[x] = 20 + strength * 4 * std::cos(x * 1.3);
        }
    }

    std::vector<float> Image(double light) const
    {
        std::vector<float> image(kWidth * kHeight);
        for (uint32_t i = 0; i < image.size(); i++) {
            const uint32_t x = i % kWidth;
            // Runs from -1 at the left or upper edge to almost 1 at the other. The first division
            // of i is one of integers and gives the row, so the order of the divisions matters.
            const double fromCentre = x / (kWidth / 2.0) - 1, fromMiddle = i / kWidth / (kHeight / 2.0) - 1;
            const double shade = 1 - 0.1 * fromCentre * fromCentre - 0.05 * fromMiddle + 0.03 * fromCentre;
            image[i] = static_cast<float>(light * shade * gains[x] + offsets[x]);
        }
        return image;
    }

    // Shading has to go before the averaging, or it would count as a difference between columns.
    // The smoothed means are what the columns should have been without stripes.
    ColumnLevel Level(double light) const
    {
        std::vector<float> image = Image(light);
        RemoveFrameShading(image, kWidth, false);
        ColumnLevel level{std::vector<float>(kWidth), {}};
        for (uint32_t i = 0; i < image.size(); i++)
            level.means[i % kWidth] += image[i] / kHeight;
        level.smooth = GaussianSmooth1D(level.means, 16.5);
        return level;
    }
};

double Spread(const std::vector<double>& values)
{
    const auto [least, greatest] = std::minmax_element(values.begin(), values.end());
    return *greatest - *least;
}

TEST(FixedPatternFit, StripesAreGoneAfterIt)
{
    const StripedSensor sensor(1);
    const ColumnLevel levels[] = {sensor.Level(250), sensor.Level(800)};
    std::vector<double> gains(kWidth), offsets(kWidth);
    FitColumnGainOffset(levels, gains, offsets);
    for (const ColumnLevel& level : levels) {
        std::vector<double> before(kWidth), after(kWidth);
        for (uint32_t x = 0; x < kWidth; x++) {
            before[x] = level.means[x] - level.smooth[x];
            // The order of the correction: first the offset is taken away, then the gain applied.
            // The target is the smoothed level, so what remains should be nearly nothing.
            after[x] = gains[x] * (level.means[x] - offsets[x]) - level.smooth[x];
        }
        // Makes sure there were stripes to remove; without them the next check would prove
        // nothing.
        EXPECT_GT(Spread(before), 10);
        EXPECT_LT(Spread(after), 0.01);
    }
    NormalizeFpnCoefficients(gains, offsets, 1023);
    EXPECT_EQ(*std::min_element(offsets.begin(), offsets.end()), 0);
    constexpr double kWhite = 4 * 1023; // in 12 bits
    // Starts above the expected result, so the minimum must come from a column. The column that
    // white reaches least must land just on 4092; with a lower result white would turn grey, with
    // a higher one all columns were raised more than needed.
    double least = 2 * kWhite;
    for (uint32_t x = 0; x < kWidth; x++)
        least = std::min(least, gains[x] * (kWhite - offsets[x]));
    EXPECT_NEAR(least, kWhite, 0.01) << "white stays white, and nothing gets brighter than that needs";
}

TEST(FixedPatternFit, AnEvenSensorNeedsNoCorrection)
{
    // All columns are alike, so the smoothed level equals the means and the fit has nothing to
    // change: gain 1, offset 0.
    const std::vector<float> dark(kWidth, 200), bright(kWidth, 800);
    const ColumnLevel levels[] = {{dark, GaussianSmooth1D(dark, 16.5)},
                                  {bright, GaussianSmooth1D(bright, 16.5)}};
    std::vector<double> gains(kWidth), offsets(kWidth);
    FitColumnGainOffset(levels, gains, offsets);
    NormalizeFpnCoefficients(gains, offsets, 1023);
    EXPECT_NEAR(*std::max_element(gains.begin(), gains.end()), 1, 1e-5);
    EXPECT_NEAR(*std::max_element(offsets.begin(), offsets.end()), 0, 1e-2);
}

TEST(FixedPatternFit, ShadingGoesAndDetailStays)
{
    std::vector<float> frame(kWidth * kHeight), expected(frame.size(), 0);
    for (uint32_t i = 0; i < frame.size(); i++) {
        const double x = i % kWidth, y = i / kWidth;
        // Nothing above the second degree in x and y, a shape that RemoveFrameShading has to take
        // away completely while it keeps the mean.
        frame[i] = static_cast<float>(500 + 1e-4 * x * x - 0.02 * y * y + 1e-3 * x * y - 0.1 * x + y);
    }
    const double mean = std::accumulate(frame.begin(), frame.end(), 0.0) / frame.size();
    // Added after the mean was taken, at row 1, column 360. This single pixel is the detail that
    // must keep its 50 above the rest.
    frame[1000] += 50;
    RemoveFrameShading(frame, kWidth, true);
    for (uint32_t i = 0; i < frame.size(); i++)
        ASSERT_NEAR(frame[i], mean + (i == 1000 ? 50 : 0), 0.05) << i;
}

TEST(FixedPatternFit, ColumnsThatTellNothingAreRefused)
{
    std::vector<double> gains(2), offsets(2);
    const auto fit = [&](std::vector<ColumnLevel> levels) {
        // Guarded turns an exception into its error code, so good and bad levels can be compared
        // alike.
        return Guarded([&] { FitColumnGainOffset(levels, gains, offsets); });
    };
    EXPECT_EQ(fit({{{100, 100}, {100, 100}}, {{200, 200}, {200, 200}}}), 0);
    // The second column has a mean of 0 in the darker level.
    EXPECT_EQ(fit({{{100, 0}, {100, 100}}, {{200, 200}, {200, 200}}}), kFailure);
    // The second column gives 200 at both levels. Without a difference between them no gain can be
    // worked out.
    EXPECT_EQ(fit({{{100, 200}, {100, 100}}, {{200, 200}, {200, 200}}}), kFailure);
    // 99 columns are too few for this smoothing; 100 are enough, as the next line shows.
    EXPECT_THROW(GaussianSmooth1D(std::vector<float>(99), 16.5), VYIErrorException);
    EXPECT_EQ(GaussianSmooth1D(std::vector<float>(100, 5), 16.5).size(), 100u);
}

TEST(FixedPatternFrames, AreJudgedByTheirGreenPixels)
{
    constexpr uint32_t width = 20;
    std::vector<float> frame(width * width, 500);
    const auto judge = [&](uint32_t level, bool isColor) {
        const auto [isDark, isBright] =
            JudgeCalibrationFrame(frame, width, isColor, CalibrationLimits::Of(level, 1023));
        // Makes one number of both answers: 1 is too dark, 2 too bright, 3 would be both, 0 is a
        // good frame.
        return isDark * 1 + isBright * 2;
    };
    // The same frame of 500 is too bright for level 0 and too dark for level 1.
    EXPECT_EQ(judge(0, false), 2);
    EXPECT_EQ(judge(1, false), 1);
    // A chessboard in which the green pixels, those with an odd sum of column and row, have 300
    // and the others 900. Judged as colour only the 300 count; judged as monochrome the 900 are
    // too bright.
    for (uint32_t i = 0; i < frame.size(); i++)
        frame[i] = (i % width + i / width) % 2 ? 300 : 900;
    EXPECT_EQ(judge(0, true), 0);
    EXPECT_EQ(judge(0, false), 2);
    FillWithGreen(frame, width);
    EXPECT_EQ(frame, std::vector<float>(frame.size(), 300));
    // Pixels 1, 3 and 5 of the first row are green ones, so they count in a colour frame. The
    // third of them tips the verdict.
    frame[1] = frame[3] = 409; // two of 400 are allowed
    EXPECT_EQ(judge(0, true), 0);
    frame[5] = 409;
    EXPECT_EQ(judge(0, true), 2);
    EXPECT_THROW(CalibrationLimits::Of(2, 1023), VYIErrorException);
}

}
