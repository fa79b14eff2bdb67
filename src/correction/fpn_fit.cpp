/*
 * Provides the steps that turn images of an even scene into a gain and an offset for each column.
 * RemoveFrameShading flattens a frame, GaussianSmooth1D gives a smooth curve for a row of values,
 * FitColumnGainOffset fits each column to such curves over several levels, and
 * NormalizeFpnCoefficients brings the results into the range of the correction. The functions
 * share no state. Input that can't be fitted ends in an exception, and the output vectors may be
 * partly changed by then.
 */
#include "correction/fpn_fit.h"

#include "base/errors.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

// Over a whole rectangle the products of these are orthogonal to each other, so that every term of the
// surface can be found by itself.
struct Axis
{
    std::vector<double> linear, square; // both with a mean of 0
    double linearNorm = 0, squareNorm = 0;

    // Places pixel centres evenly between -1 and 1. A length of 4 gives -0.75, -0.25, 0.25 and
    // 0.75; their squares have the mean 0.3125, which leaves 0.25, -0.25, -0.25 and 0.25 in
    // square.
    explicit Axis(size_t length) : linear(length), square(length)
    {
        double mean = 0;
        for (size_t i = 0; i < length; i++) {
            linear[i] = (2.0 * i + 1) / length - 1;
            mean += linear[i] * linear[i] / length;
        }
        for (size_t i = 0; i < length; i++) {
            square[i] = linear[i] * linear[i] - mean;
            linearNorm += linear[i] * linear[i];
            squareNorm += square[i] * square[i];
        }
    }
};

double Coefficient(double projection, double norm)
{
    // The norm is also 0 for the square term of an axis with two pixels, as both lie equally far
    // from the middle.
    return norm > 0 ? projection / norm : 0; // a single line has no slope
}

std::vector<float> GaussianTaps(size_t half, double sigma)
{
    std::vector<float> taps(2 * half + 1);
    for (size_t i = 0; i < taps.size(); i++) {
        const double distance = (static_cast<double>(i) - half) / sigma;
        taps[i] = static_cast<float>(std::exp(-0.5 * distance * distance));
    }
    const float sum = std::accumulate(taps.begin(), taps.end(), 0.0f);
    // With a sum of 1 an even row keeps its level.
    for (float& tap : taps)
        tap /= sum;
    return taps;
}

void RequireNumber(bool isSound)
{
    if (!isSound)
        throw VYIErrorException(kFailure);
}

}

void RemoveFrameShading(std::span<float> frame, uint32_t width, bool parallel)
{
    const auto height = static_cast<int64_t>(frame.size() / width);
    const Axis x(width), y(height);
    struct Projection // of a row on the terms of its own axis
    {
        double sum = 0, linear = 0, square = 0;
    };
    std::vector<Projection> rows(height);
    // Each turn writes only its own row. The rows are added up afterwards in a fixed order, so the
    // result doesn't depend on how the threads share the work.
    platform::ForEachTurn(0, height, 1, parallel, [&](int64_t row) {
        const float* line = &frame[row * width];
        auto [sum, linear, square] = Projection{};
        for (uint32_t column = 0; column < width; column++) {
            sum += line[column];
            linear += line[column] * x.linear[column];
            square += line[column] * x.square[column];
        }
        rows[row] = {sum, linear, square};
    });
    double slopeX = 0, slopeY = 0, bendX = 0, bendY = 0, twist = 0;
    for (int64_t row = 0; row < height; row++) {
        slopeX += rows[row].linear;
        bendX += rows[row].square;
        slopeY += rows[row].sum * y.linear[row];
        bendY += rows[row].sum * y.square[row];
        twist += rows[row].linear * y.linear[row];
    }
    // The norm of a term over the rectangle is the product of its norms on both axes; a term that
    // is constant along one axis has the number of pixels there as its norm.
    slopeX = Coefficient(slopeX, x.linearNorm * height);
    bendX = Coefficient(bendX, x.squareNorm * height);
    slopeY = Coefficient(slopeY, y.linearNorm * width);
    bendY = Coefficient(bendY, y.squareNorm * width);
    twist = Coefficient(twist, x.linearNorm * y.linearNorm);

    // No constant term is subtracted, and all the others have a mean of 0, which is why the mean
    // of the frame stays.
    platform::ForEachTurn(0, height, 1, parallel, [&](int64_t row) {
        float* line = &frame[row * width];
        const double start = slopeY * y.linear[row] + bendY * y.square[row];
        const double slope = slopeX + twist * y.linear[row];
        for (uint32_t column = 0; column < width; column++)
            line[column] -= static_cast<float>(start + slope * x.linear[column] + bendX * x.square[column]);
    });
}

std::vector<float> GaussianSmooth1D(std::span<const float> values, double sigma)
{
    const size_t count = values.size();
    // Makes half at most count - 1, so that the mirrored parts below stay inside the values: a
    // sigma of 2 needs 12 neighbours on each side and thus 13 values. Written as a negation, it
    // rejects NaN, too.
    if (!(sigma > 0 && sigma * 6 + 0.5 < count))
        throw VYIErrorException(kInvalidParameter);
    const auto half = static_cast<size_t>(sigma * 6 + 0.5);
    const std::vector<float> taps = GaussianTaps(half, sigma);

    // The end values aren't repeated: a b c d with a half of 2 becomes c b a b c d c b. The window
    // that starts at i then has value i in its middle.
    std::vector<float> padded(values.begin() + 1, values.begin() + half + 1);
    std::reverse(padded.begin(), padded.end());
    padded.insert(padded.end(), values.begin(), values.end());
    padded.insert(padded.end(), values.rbegin() + 1, values.rbegin() + half + 1);

    std::vector<float> smooth(count);
    for (size_t i = 0; i < count; i++)
        smooth[i] = std::inner_product(taps.begin(), taps.end(), padded.begin() + i, 0.0f);
    return smooth;
}

// smooth = gain * (mean - offset), divided by the mean: a straight line over 1 / mean.
void FitColumnGainOffset(std::span<const ColumnLevel> levels, std::vector<double>& gains,
                         std::vector<double>& offsets)
{
    // There must be at least one level, and both output vectors must already have an element for
    // each column.
    const double count = levels.size();
    for (size_t column = 0; column < levels.front().means.size(); column++) {
        double inverses = 0, ratios = 0;
        for (const ColumnLevel& level : levels) {
            RequireNumber(level.means[column] > 0);
            inverses += 1.0 / level.means[column] / count;
            ratios += double{level.smooth[column]} / level.means[column] / count;
        }
        double variance = 0, covariance = 0;
        for (const ColumnLevel& level : levels) {
            const double inverse = 1.0 / level.means[column] - inverses;
            variance += inverse * inverse;
            covariance += inverse * (double{level.smooth[column]} / level.means[column] - ratios);
        }
        // A single level also ends here, because one point doesn't define a line.
        RequireNumber(variance > 0);
        const double slope = covariance / variance;
        // The line is gain - gain * offset / mean. Means of 100 and 200 with smooth values of 99
        // and 209 give a slope of -11 and a gain of 1.1, hence an offset of 10.
        const double gain = ratios - slope * inverses;
        RequireNumber(gain > 0);
        gains[column] = gain;
        offsets[column] = -slope / gain;
    }
}

void NormalizeFpnCoefficients(std::vector<double>& gains, std::vector<double>& offsets, uint32_t fullScale)
{
    const double least = *std::min_element(offsets.begin(), offsets.end());
    // 16 for a full scale of 255, 1 for 4095. Beyond that it is 0, and the check in the loop
    // throws.
    const uint32_t scale = 4096 / (fullScale + 1);
    const double white = double(fullScale) * scale;
    double factor = 0;
    for (size_t i = 0; i < offsets.size(); i++) {
        offsets[i] = (offsets[i] - least) * scale;
        RequireNumber(offsets[i] < white);
        // The column that needs the most decides for all, so their ratios stay. With a white of
        // 4080, a gain of 1 and an offset of 48 the factor is 4080 / 4032, about 1.012.
        factor = std::max(factor, white / ((white - offsets[i]) * gains[i]));
    }
    for (double& gain : gains)
        gain *= factor;
}
