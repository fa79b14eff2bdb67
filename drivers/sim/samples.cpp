/*
 * Turns the scene into the samples of one image, line by line. The constructor prepares what all
 * lines share: tables from a brightness in the scene to a sample, offsets of columns and, for a
 * blurred image, the whole picture. Line then looks at one row, sends it through the tables, adds
 * the offsets and marks single pixels; ramps and test images bypass these steps. Frame and
 * delivery are held by reference and must outlive the object.
 */
#include "drivers/sim/samples.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <random>

namespace sim {
namespace {

// A pixel's noise is as many heads as that many coins show.
constexpr int kCoins = 32;

int Heads()
{
    thread_local std::mt19937 coins; // of the camera's thread: images differ, runs of a test don't
    // The 32 bits of one random number are the coins, so this gives 0 to 32, and 16 on average.
    return std::popcount(static_cast<uint32_t>(coins()));
}

std::span<const int> First(const Axis& axis, int count)
{
    return axis.Places().first(std::min(axis.Count(), count));
}

double LookedUp(const LookupTable::value_type& table, double level)
{
    constexpr int pieces = 64;
    constexpr double white = 4096;
    const double place = std::clamp(level, 0.0, 1.0) * pieces;
    // A level of 1 gives place 64, one past the last piece. It is held at piece 63 with a fraction
    // of 1, which yields that piece's end value, table[127].
    const int piece = std::min(static_cast<int>(place), pieces - 1);
    return std::lerp(table[2 * piece], table[2 * piece + 1], place - piece) / white;
}

// Each value becomes the mean of its neighbourhood. Its outermost two count in part, so that the least change
// of the radius changes the image.
void Smooth(uint8_t* values, int count, size_t stride, double radius, std::vector<int>& sums)
{
    // A radius of 1.5 gives whole 1, part 0.5 and margin 2: three values count fully, the two
    // beside them by half, and the share is 1 / 4.
    const int whole = static_cast<int>(radius), margin = whole + 1;
    const auto part = static_cast<float>(radius - whole), share = static_cast<float>(1 / (2 * radius + 1));
    sums.assign(count + 2 * margin + 1, 0);
    // Running sums make the cost independent of the radius; beyond the ends the outermost value
    // repeats. They must be complete before the next loop, which overwrites the values they come
    // from.
    for (int n = 0; n < count + 2 * margin; ++n)
        sums[n + 1] = sums[n] + values[std::clamp(n - margin, 0, count - 1) * stride];
    for (int n = 0; n < count; ++n) {
        const int inner = sums[n + 2 * margin] - sums[n + 1];
        const int outer = sums[n + 2 * margin + 1] - sums[n];
        values[n * stride] = static_cast<uint8_t>((inner + (outer - inner) * part) * share + 0.5f);
    }
}

}

// The samples have the full width asked for, even if the sensor has fewer columns. Those to the
// right of its last column then keep their initial 0, except in a ramp, which fills them all.
Samples::Samples(const Frame& frame, int width, int height, int bits, std::optional<Filter> filter)
    : m_frame(frame),
      m_output(frame.delivery.output),
      m_bits(bits),
      m_filter(frame.delivery.output.mixesColours ? Clear : filter),
      m_isLit(frame.pattern.kind == Pattern::Kind::Scene || frame.pattern.kind == Pattern::Kind::Wall),
      m_columns(First(frame.delivery.output.columns, width)),
      m_rows(First(frame.delivery.output.rows, height)),
      m_seen(m_columns.size()),
      m_samples(width)
{
    // Without noise one table for each filter is enough; with it there are 33, so that a noisy
    // pixel costs a draw and a lookup but no arithmetic with roots.
    m_levels.resize(frame.noise > 0 ? kCoins + 1 : 1);
    for (size_t heads = 0; heads < m_levels.size(); ++heads) {
        // The number of heads has a standard deviation of sqrt(8), so this quotient has one of 1.
        // 16 heads give no noise, 20 heads 8 / 5.66 = 1.41 times the frame's noise.
        const double noise = frame.noise * (2.0 * heads - kCoins) / std::sqrt(kCoins);
        auto& levels = m_levels[heads];
        levels[Red] = LevelsFor(Red, m_output.gains.red, noise);
        // Pixels without a colour filter share the gain and the table of green.
        levels[Green] = levels[Clear] = LevelsFor(Green, m_output.gains.green, noise);
        levels[Blue] = LevelsFor(Blue, m_output.gains.blue, noise);
    }
    if (m_isLit && m_output.columnOffset) {
        for (const int column : m_columns)
            m_columnOffsets.push_back(std::lround(m_output.columnOffset(column) * Sample(1)));
    }
    // Walls and flat images have one colour and would look the same after blurring, so they are
    // spared the work.
    if (m_output.blur > 0 &&
        (frame.pattern.kind == Pattern::Kind::Scene || frame.pattern.kind == Pattern::Kind::Tiles))
        LookBlurred();
}

uint16_t Samples::Sample(double level) const
{
    // The comparison also turns a level that is not a number into 0. With 12 bits, 0.5 becomes
    // 2047.5 + 0.5 = 2048.
    return static_cast<uint16_t>((level > 0 ? std::min(level, 1.0) : 0) * ((1 << m_bits) - 1) + 0.5);
}

Samples::Levels Samples::LevelsFor(Filter filter, double gain, double noise) const
{
    // An exposure of 0 or less counts as the one that shows the scene as it is.
    const double exposure =
        m_output.exposureMs > 0 ? m_output.exposureMs / m_frame.sensor.model->exposureMs : 1;
    const auto& table = m_frame.delivery.table;
    Levels levels;
    for (size_t seen = 0; seen < levels.size(); ++seen) {
        double level = seen / 255.0;
        if (m_isLit) {
            level *= exposure * gain;
            // Noise grows with the root of the brightness: 0.01 at white is 0.005 at a level of
            // 0.25. Black is added after the response, so the curve doesn't bend it.
            level = std::max(level + noise * std::sqrt(level), 0.0);
            level = (m_output.response ? m_output.response(level) : level) + m_output.black;
        }
        if (table)
            levels[seen] = Sample(LookedUp((*table)[filter], level));
        else
            levels[seen] = m_isLit ? Sample(level) : static_cast<uint16_t>(seen << (m_bits - 8));
    }
    return levels;
}

std::array<Filter, 2> Samples::Filters(int row) const
{
    if (m_filter)
        return {*m_filter, *m_filter};
    std::array<Filter, 2> filters{Red, Green};
    // Only parities matter. With red at row 0 and column 0, row 0 is red, green and row 1 green,
    // blue; with red at column 1 both pairs are swapped.
    if ((row ^ m_output.redRow) & 1)
        filters = {Green, Blue};
    if (m_output.redColumn & 1)
        std::swap(filters[0], filters[1]);
    return filters;
}

void Samples::Look(int row, std::span<uint8_t> seen) const
{
    const Pattern& pattern = m_frame.pattern;
    if (pattern.kind == Pattern::Kind::Scene)
        return LookAtChart(row, seen);
    if (pattern.kind == Pattern::Kind::Tiles) {
        std::ranges::transform(m_columns, seen.begin(), [&](int column) { return TileValue(column, row); });
        return;
    }
    const Colour colour{pattern.red, pattern.green, pattern.blue};
    const auto [even, odd] = Filters(row);
    // One colour fills the image, so two values make up the row. The sensor's column picks between
    // them, not the place in the image, which keeps the Bayer pattern right when columns are left
    // out.
    const uint8_t values[]{colour.Through(even), colour.Through(odd)};
    std::ranges::transform(m_columns, seen.begin(), [&](int column) { return values[column & 1]; });
}

void Samples::LookAtChart(int row, std::span<uint8_t> seen) const
{
    const Model& model = *m_frame.sensor.model;
    const Chart& chart = Chart::OfSize(model.width, model.height);
    const auto filters = Filters(row);
    const uint8_t* const lines[]{chart.Line(row, filters[0]), chart.Line(row, filters[1])};
    std::ranges::transform(m_columns, seen.begin(),
                           [&](int column) { return lines[column & 1][chart.Place(column)]; });

    const Ball ball(model.width, model.height, m_frame.seconds);
    if (row < ball.top || row > ball.top + ball.size)
        return;
    for (size_t x = 0; x < seen.size(); ++x) {
        if (ball.Covers(m_columns[x], row))
            seen[x] = ball.At(m_columns[x], row).Through(filters[m_columns[x] & 1]);
    }
}

// In a Bayer pattern only pixels of one colour are neighbours.
void Samples::LookBlurred()
{
    const auto width = static_cast<int>(m_columns.size()), height = static_cast<int>(m_rows.size());
    // With the Bayer pattern the next pixel of the same colour is two away, so each colour is
    // smoothed separately with half the radius.
    const int step = m_filter ? 1 : 2;
    const double radius = m_output.blur / step;
    // Counts the places first, first + step and so on below all: of 5 pixels with step 2, three
    // start from 0 and two from 1.
    const auto countFrom = [&](int first, int all) { return (all - first + step - 1) / step; };
    m_seen.resize(m_columns.size() * height);
    m_isBlurred = true;

    std::vector<int> sums;
    for (int y = 0; y < height; ++y) {
        const auto line = std::span(m_seen).subspan(m_columns.size() * y, width);
        Look(m_rows[y], line);
        for (int x = 0; x < std::min(step, width); ++x)
            Smooth(&line[x], countFrom(x, width), step, radius, sums);
    }
    // Columns are smoothed after all rows are finished, since each mean needs the lines above and
    // below. The two passes together average over a rectangle.
    for (int y = 0; y < std::min(step, height); ++y) {
        for (int x = 0; x < width; ++x)
            Smooth(&m_seen[y * width + x], countFrom(y, height), step * width, radius, sums);
    }
}

void Samples::Expose(int y)
{
    const size_t width = m_columns.size();
    if (!m_isBlurred)
        Look(m_rows[y], m_seen);
    const uint8_t* const seen = m_seen.data() + (m_isBlurred ? y * width : 0);
    const auto [even, odd] = Filters(m_rows[y]);
    const uint16_t* const levels[]{m_levels[0][even].data(), m_levels[0][odd].data()};
    for (size_t x = 0; x < width; ++x)
        m_samples[x] = levels[m_columns[x] & 1][seen[x]];
    // Takes the table for a new number of heads at each pixel. Without noise the loop ends at once
    // and the samples from the first table stay.
    for (size_t x = 0; x < width && m_frame.noise > 0; ++x)
        m_samples[x] = m_levels[Heads()][m_columns[x] & 1 ? odd : even][seen[x]];

    const int white = Sample(1);
    // Clamping keeps an offset from wrapping around: with 12 bits, 4090 + 41 stays at 4095.
    for (size_t x = 0; x < m_columnOffsets.size(); ++x)
        m_samples[x] = static_cast<uint16_t>(std::clamp(m_samples[x] + m_columnOffsets[x], 0, white));
    MarkPixels(m_rows[y]);
}

void Samples::MarkPixels(int row)
{
    const int width = static_cast<int>(m_columns.size()), step = m_filter ? 1 : 2;
    // Gives the width, which the callers take as "not here", for a pixel of another row or of a
    // column that the image leaves out.
    const auto placeOf = [&](const Pixel& pixel) {
        return pixel.row == row ? std::ranges::find(m_columns, pixel.column) - m_columns.begin() : width;
    };
    for (const Pixel& pixel : m_frame.delivery.hotPixels) {
        if (const auto x = placeOf(pixel); x < width)
            m_samples[x] = Sample(1);
    }
    // Comes after the hot pixels, so one that is in both lists ends up corrected.
    for (const Pixel& pixel : m_frame.delivery.correctedPixels) {
        if (const auto x = placeOf(pixel); x < width && width >= 2 * step) {
            // At an edge the neighbour inside counts twice: with step 2, x = 0 becomes a copy of
            // sample 2. The width of two steps checked above guarantees that one exists.
            const auto left = x >= step ? x - step : x + step, right = x + step < width ? x + step : x - step;
            m_samples[x] = static_cast<uint16_t>((m_samples[left] + m_samples[right]) / 2);
        }
    }
}

std::span<const uint16_t> Samples::Line(int y)
{
    if (m_frame.pattern.kind == Pattern::Kind::Ramp) {
        for (uint32_t x = 0; x < m_samples.size(); ++x)
            m_samples[x] = static_cast<uint16_t>(RampValue(x, y, m_frame.number, m_bits));
        return m_samples;
    }
    if (y >= std::ssize(m_rows)) {
        std::ranges::fill(m_samples, 0);
        return m_samples;
    }
    if (m_output.testImage) {
        for (int x = 0; x < std::ssize(m_columns); ++x)
            m_samples[x] = Sample(m_output.testImage(x, y));
    } else {
        Expose(y);
    }
    // Works last, on finished samples, and gets only those that belong to a column of the sensor.
    if (m_output.alter)
        m_output.alter({std::span(m_samples).first(m_columns.size()), m_bits, y, m_rows[y], m_columns});
    return m_samples;
}

// Even images cost next to nothing, for large sensors and for those who measure what the library costs.
bool Samples::RepeatsLineBeforeLast(int y) const
{
    // The comparison is with y - 2 because neighbouring Bayer lines differ even in an even image.
    // Column offsets don't matter here, as they are the same in each line.
    if (y < 2 || y >= std::ssize(m_rows) || m_isBlurred || m_output.testImage || m_output.alter)
        return false;
    if (m_frame.noise > 0 || !m_frame.delivery.hotPixels.empty() || !m_frame.delivery.correctedPixels.empty())
        return false;
    const int row = m_rows[y], before = m_rows[y - 2];
    switch (m_frame.pattern.kind) {
    case Pattern::Kind::Flat:
    case Pattern::Kind::Wall:
        // Rows may be left out, so the filters must be compared: with rows 0, 1, 3 the third line
        // doesn't repeat the first.
        return Filters(row) == Filters(before);
    case Pattern::Kind::Tiles:
        return row / kTileSize == before / kTileSize;
    default:
        return false;
    }
}

}
