/*
 * Computes a weighted mean of sharpness figures over the regions of an image. For each region the
 * limits are cut to the memory, the lines are split into bands that can run in parallel, and each
 * band turns its lines into brightness and adds up the values of the chosen algorithm. The sums of
 * the bands are then joined into one figure, which is 0 if too few positions counted or the cancel
 * flag was set. The sums are kept in 32 bits within short blocks and in 64 bits beyond them.
 */
#include "focus/sharpness.h"

#include "img/conversion_request.h"
#include "img/luma.h"
#include "platform/parallel.h"
#include "platform/vectorized.h"

#include <algorithm>
#include <array>

namespace {

constexpr int kMostRows = 4;
constexpr int32_t kBand = 32; // lines that a thread takes at once

using Rows = std::array<const uint16_t*, kMostRows>; // of brightness

struct Sums
{
    int64_t values = 0, squares = 0;
    uint32_t counted = 0;
};

// Gradients and differences fit into 16 bits, of which a vector holds twice as many.
int16_t GradientX(const Rows& row, int32_t x)
{
    // Left column less right column, the middle row counting twice. With brightness up to 255 the
    // result lies within ±1020.
    return int16_t(row[0][x] + 2 * row[1][x] + row[2][x] - row[0][x + 2] - 2 * row[1][x + 2] - row[2][x + 2]);
}

int16_t GradientY(const Rows& row, int32_t x)
{
    return int16_t(row[0][x] + 2 * row[0][x + 1] + row[0][x + 2] - row[2][x] - 2 * row[2][x + 1] -
                   row[2][x + 2]);
}

// Adds value(x) of every step-th position, where it isn't below the least. Sums of so many positions fit
// into 32 bits, which vectors add fastest.
template <int32_t Positions>
void AddValues(int32_t count, int32_t step, auto least, Sums& sums, auto value)
{
    // The distance is a parameter so that the same loop serves adjacent positions, which vectors
    // can load together, and wider steps.
    const auto add = [=](int32_t begin, int32_t end, auto distance) {
        uint32_t sum = 0;
        uint16_t counted = 0;
        static_assert(Positions <= UINT16_MAX);
#pragma omp simd reduction(+ : sum, counted)
        for (int32_t x = begin; x < end; x += distance) {
            const auto each = value(x);
            const bool counts = each >= least;
            // A value below the least adds 0 instead of being skipped, which keeps the loop free
            // of branches. The cast keeps the term in its narrow type.
            sum += decltype(each)(counts ? each : 0);
            counted += counts;
        }
        return std::pair(sum, counted);
    };
    // A block advances by a multiple of the step, so the grid of positions continues unbroken from
    // block to block.
    for (int32_t begin = 0; begin < count; begin += Positions * step) {
        const int32_t end = std::min(count, begin + Positions * step);
        const auto [sum, counted] =
            step == 1 ? Vectorized([=] { return add(begin, end, 1); }) : add(begin, end, step);
        sums.values += sum;
        sums.counted += counted;
    }
}

void AddGradients(const Rows& row, int32_t count, int32_t step, int16_t threshold, Sums& sums)
{
    AddValues<32768>(count, step, threshold, sums, [=](int32_t x) {
        return int16_t(std::abs(GradientX(row, x)) + std::abs(GradientY(row, x)));
    });
}

void AddSquaredGradients(const Rows& row, int32_t count, int32_t step, int16_t threshold, Sums& sums)
{
    // Squares are compared with the squared threshold, which saves the root: gradients 12 and 16
    // give 400 and just reach a threshold of 20. The blocks are shorter because the terms are
    // large: with brightness up to 255, 1024 times 2080800 is 2130739200 and fits into 32 bits.
    AddValues<1024>(count, step, threshold * threshold, sums, [=](int32_t x) {
        const int16_t a = GradientX(row, x), b = GradientY(row, x);
        return a * a + b * b;
    });
}

void AddDiagonals(const Rows& row, int32_t count, int32_t step, int16_t, Sums& sums)
{
    AddValues<32768>(count, step, 0u, sums, [=](int32_t x) {
        const auto difference = int16_t(row[0][x] + row[1][x + 1] - row[2][x + 2] - row[3][x + 3]);
        // Two pixels of a diagonal less the next two. With brightness up to 255 the difference is
        // at most 510, and a quarter of its square 65025, of which 32768 fit into the sum. The
        // threshold isn't used, so flat positions count too.
        return uint32_t(difference * difference) / 4;
    });
}

void AddStatistics(const Rows& row, int32_t count, int32_t step, int16_t, Sums& sums)
{
    // A separate object, so that the second pass doesn't count the positions twice.
    Sums squares;
    AddValues<32768>(count, step, uint16_t{0}, sums, [=](int32_t x) { return row[0][x]; });
    AddValues<32768>(count, step, 0u, squares, [=](int32_t x) { return uint32_t(row[0][x] * row[0][x]); });
    sums.squares += squares.values;
}

struct Algorithm
{
    uint8_t id;
    int32_t rows;   // that a position needs
    int32_t border; // positions that are left out at the right and at the bottom
    void (*add)(const Rows& row, int32_t count, int32_t step, int16_t threshold, Sums& sums);
};

// A position reads as many pixels to the right and downwards as the border says, which is one less
// than the rows. No entry may need more rows than kMostRows.
constexpr Algorithm kAlgorithms[]{
    {1, 3, 2, AddSquaredGradients},
    {2, 4, 3, AddDiagonals},
    {3, 1, 0, AddStatistics},
    {6, 3, 2, AddGradients},
};

// The positions to look at, in pixels of the memory.
struct Window
{
    int32_t begin = 0, last = 0, end = 0;

    Window(int32_t regionStart, int32_t regionSize, int32_t areaStart, int32_t areaSize, bool relative,
           int32_t border)
    {
        // In image coordinates a region at 500 in an area that starts at 400 begins at pixel 100.
        // In 64 bits neither this nor the sum below can overflow.
        const int64_t first = relative ? regionStart : int64_t{regionStart} - areaStart;
        const int32_t memorySize = relative ? areaStart + areaSize : areaSize;
        begin = int32_t(std::clamp<int64_t>(first, 0, memorySize));
        last = int32_t(std::clamp<int64_t>(first + regionSize, 0, memorySize)) - 1;
        // For 640 pixels and a border of 2, last is 639 and end 637, so position 636 reads up to
        // pixel 638. A region outside the memory gets an end that isn't above begin, and Run finds
        // no bands.
        end = last > border ? last - border : 0;
    }
};

class Measurement
{
public:
    Measurement(const Algorithm& algorithm, LumaReader read, const PixelSource& source,
                const SharpnessRegion& region, const Window& x, const Window& y, uint32_t threshold,
                const std::atomic<bool>& cancel)
        : m_algorithm(algorithm),
          m_read(read),
          m_source(source),
          m_region(region),
          m_x(x),
          m_y(y),
          m_threshold(int16_t(std::min<uint32_t>(threshold, INT16_MAX))),
          m_cancel(cancel)
    {
    }

    double Run(bool parallel) const
    {
        // Rounded up: 100 lines make 4 bands, the last with 4 lines.
        const int32_t bands = m_x.end > m_x.begin ? (m_y.end - m_y.begin + kBand - 1) / kBand : 0;
        std::vector<Sums> sums(std::max(bands, 0));
        platform::ForEachTurn(0, bands, 1, parallel, [&](int32_t band) {
            // Each turn writes only its own element, so no lock is needed. Relaxed order is
            // enough, as the flag just saves work here and is tested again before a result is
            // returned.
            if (!m_cancel.load(std::memory_order_relaxed))
                sums[band] = AddBand(m_y.begin + band * kBand);
        });
        int64_t values = 0, squares = 0;
        uint32_t counted = 0;
        for (const Sums& band : sums) {
            values += band.values;
            squares += band.squares;
            counted += band.counted;
        }
        // LeastCount can round down to 0, so the test for 0 is still needed before the divisions.
        if (m_cancel || counted < LeastCount() || counted == 0)
            return 0;
        if (m_algorithm.add == AddStatistics)
            return values ? double(squares) / double(values) - double(values) / counted : 0;
        return double(values) / counted;
    }

private:
    // A two-hundredth of all positions; with fewer there is nothing to focus on.
    uint32_t LeastCount() const
    {
        const auto rows = static_cast<uint32_t>(m_y.last - m_y.begin - m_algorithm.border);
        const auto columns = static_cast<uint32_t>(m_x.last - m_x.begin - m_algorithm.border);
        // Positions of 400 by 200 with steps of 2 make 80000 / 800 = 100. The steps are at least
        // 1, which the constructor of Measure_sharpness_impl ensures.
        return rows * columns / (uint32_t{m_region.x_step} * m_region.y_step * 200);
    }

    // Each line of the image becomes brightness once; the last few are kept.
    Sums AddBand(int32_t top) const
    {
        // The extra pixels are those that the last position reads to its right.
        const int32_t count = m_x.end - m_x.begin, width = count + m_algorithm.rows - 1;
        const int32_t bottom = std::min(m_y.end, top + kBand), step = m_region.y_step;
        std::vector<uint16_t> lines(size_t(m_algorithm.rows) * width);
        // A ring of lines: consecutive lines, as many as the algorithm needs, fall into different
        // slots.
        const auto line = [&](int32_t y) { return &lines[size_t(y % m_algorithm.rows) * width]; };

        Sums sums;
        int32_t next = top; // line to read
        // Starts at the first line of the region's grid within the band, so the result doesn't
        // depend on the bands. With a step of 5 the second band begins 32 lines down and its first
        // position is at 35.
        for (int32_t y = m_y.begin + (top - m_y.begin + step - 1) / step * step; y < bottom; y += step) {
            // Skips lines that no position needs when the step exceeds the rows. With a step of 1
            // and three rows, only one new line is read for each further position.
            next = std::max(next, y);
            for (; next < y + m_algorithm.rows; ++next)
                m_read(m_source, m_x.begin, next, width, line(next));
            Rows rows{};
            for (int32_t i = 0; i < m_algorithm.rows; ++i)
                rows[i] = line(y + i);
            m_algorithm.add(rows, count, m_region.x_step, m_threshold, sums);
        }
        return sums;
    }

    const Algorithm& m_algorithm;
    LumaReader m_read;
    const PixelSource& m_source;
    const SharpnessRegion& m_region;
    Window m_x, m_y;
    // Limited to 32767, as 40000 would become negative in 16 bits and let every gradient count.
    int16_t m_threshold;
    const std::atomic<bool>& m_cancel;
};

class Measure_sharpness_impl : public auto_focus::sharpness::Imeasure_sharpness
{
public:
    Measure_sharpness_impl(const Algorithm& algorithm, const std::vector<SharpnessRegion>& regions,
                           uint32_t threshold, const std::atomic<bool>& cancel)
        : m_algorithm(algorithm), m_regions(regions), m_threshold(threshold), m_cancel(cancel)
    {
        for (SharpnessRegion& region : m_regions) {
            // AddBand divides by the line step and the loops advance by both, so neither may be 0.
            region.x_step = std::max<uint8_t>(region.x_step, 1);
            region.y_step = std::max<uint8_t>(region.y_step, 1);
        }
    }

    bool supports_color_mode(uint32_t color_mode) const override
    {
        return LumaReaderOf(color_mode) != nullptr;
    }

    double measure(const void* image, int pitch, uint32_t color_mode, const VY_RECT& area,
                   bool region_x_relative, bool region_y_relative, bool parallel) const override
    {
        PixelSource source{static_cast<const uint8_t*>(image), static_cast<uint32_t>(pitch), 0};
        if (color_mode & renderer::Planar) {
            // Planes are taken to lie without gaps, so the width replaces the pitch that was
            // passed.
            source.pitch = area.width;
            source.planeSize = uint32_t(area.width) * area.height;
        }
        const LumaReader read = LumaReaderOf(color_mode);
        double sum = 0, weights = 0;
        for (const SharpnessRegion& region : m_regions) {
            const int32_t border = m_algorithm.border;
            const VY_RECT& rect = region.rect;
            const Window x(rect.x, rect.width, area.x, area.width, region_x_relative, border);
            const Window y(rect.y, rect.height, area.y, area.height, region_y_relative, border);
            if (read)
                sum +=
                    region.weight *
                    Measurement(m_algorithm, read, source, region, x, y, m_threshold, m_cancel).Run(parallel);
            // Added even if the region yielded 0, so a region without structure lowers the mean:
            // figures 10 and 0 with weights 3 and 1 give 7.5.
            weights += region.weight;
        }
        // Weights are whole numbers, so the 1 matters only if all are 0, and then the result is 0.
        return sum / std::max(weights, 1.0);
    }

private:
    const Algorithm& m_algorithm;
    std::vector<SharpnessRegion> m_regions;
    const uint32_t m_threshold;
    const std::atomic<bool>& m_cancel;
};

}

std::unique_ptr<auto_focus::sharpness::Imeasure_sharpness>
CreateSharpnessMeasure(uint8_t algorithm, const std::vector<SharpnessRegion>& regions, uint32_t threshold,
                       const std::atomic<bool>& cancel)
{
    // Points into the constant table, so the reference that the measure keeps stays valid.
    const auto* found = std::ranges::find(kAlgorithms, algorithm, &Algorithm::id);
    if (found == std::end(kAlgorithms))
        return nullptr;
    return std::make_unique<Measure_sharpness_impl>(*found, regions, threshold, cancel);
}
