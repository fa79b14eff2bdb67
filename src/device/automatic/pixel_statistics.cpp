/*
 * Measures brightness, colour means and value histograms of an area of an image. WithLayout turns
 * the colour mode into a layout type, and the templates read pixels through it. An Area clips the
 * wanted part to the image and finds it in memory. Means come from a sampled grid, histograms from
 * the pixels of the area without sampling, except for raw images, which are taken cell by cell.
 * Counting may run on several threads, with counters that are added up at the end.
 */
#include "device/automatic/pixel_statistics.h"

#include "base/errors.h"
#include "img/image_descriptor.h"
#include "img/pixel_layout.h"
#include "platform/parallel.h"

#include <algorithm>
#include <mutex>
#include <span>

namespace {

using namespace pixel_layout;

// A raw pixel with the three that complete its colours.
struct MosaicCell
{
    // The distance between neighbouring pixels, not the size of the cell: cells may start at any
    // pixel.
    static constexpr int bytes = 1;
    static constexpr int count = 4;
    static constexpr int BitsOf(int) { return 8; }

    // Reads one pixel to the right and one line down, so callers have to leave out the last column
    // and line of the image.
    static std::array<uint32_t, 4> Read(const uint8_t* pixel, size_t line)
    {
        return {pixel[0], pixel[1], pixel[line], pixel[line + 1]};
    }
};

// ---- Which pixels

struct Window
{
    // From first up to, but not including, end.
    int32_t first, end, step = 1;

    int32_t size() const { return std::max(0, end - first); }
    // Large windows are sampled more coarsely.
    Window Sampled() const { return {first, end, size() <= 100 ? 2 : size() < 1024 ? 4 : 8}; }
};

// Where an area lies in memory on one axis. A set flag: memory is addressed in sensor coordinates.
Window FindWindow(uint32_t position, uint32_t size, int32_t imageStart, int32_t imageSize, bool isAbsolute)
{
    // For an image that starts at 100 and is 200 wide, an area at 150 of width 50 becomes 50 to
    // 100 in memory of its own, or 150 to 200 when memory is absolute.
    const int32_t origin = isAbsolute ? imageStart : 0;
    const int64_t start = int64_t{position} - (isAbsolute ? 0 : imageStart);
    // Clamping both ends cuts off what lies outside the image; an area entirely outside ends up
    // empty. 64 bits keep the sums from overflowing.
    const int64_t imageEnd = int64_t{origin} + imageSize;
    return {int32_t(std::clamp<int64_t>(start, origin, imageEnd)),
            int32_t(std::clamp<int64_t>(start + size, origin, imageEnd))};
}

struct Area
{
    Window columns, lines;

    Area(const CapturedImage& image, const ControlArea& area)
    {
        Find(image, area);
        if (columns.size() == 0 || lines.size() == 0) // none is set, or the image has moved away from it
            Find(image, {uint32_t(image.left), uint32_t(image.top), uint32_t(image.width()),
                         uint32_t(image.height())});
    }

    void Find(const CapturedImage& image, const ControlArea& area)
    {
        columns = FindWindow(area.x, area.width, image.left, image.width(), image.xAbsolute);
        lines = FindWindow(area.y, area.height, image.top, image.height(), image.yAbsolute);
    }

    // Up to 100 pixels the step is 2, below 1024 it is 4, from there on 8: an area of 640 by 480
    // is measured at 160 by 120 points. size() ignores the step and stays the same.
    Area Sampled() const
    {
        Area sampled = *this;
        sampled.columns = columns.Sampled();
        sampled.lines = lines.Sampled();
        return sampled;
    }
};

template <class Layout, class Visitor>
void ForEachPixel(const CapturedImage& image, const Area area, Visitor visit)
{
    // Planes follow one another without padding, so their pitch is the width. The second argument
    // of Read is then the distance to the same pixel in the next plane; for the other layouts it
    // is the distance to the next line.
    constexpr bool isPlanar = std::is_same_v<Layout, Planes>;
    const size_t pitch = isPlanar ? size_t(image.width()) : image.pitch;
    const size_t next = isPlanar ? pitch * image.height() : pitch;
    for (int32_t y = area.lines.first; y < area.lines.end; y += area.lines.step) {
        const uint8_t* line = image.address + y * pitch;
        for (int32_t x = area.columns.first; x < area.columns.end; x += area.columns.step)
            visit(Layout::Read(line + size_t(x) * Layout::bytes, next));
    }
}

// Calls count(samples, counters) for every pixel. Threads that count at once have counters of their own,
// which are added up.
template <class Layout>
void CountPixels(const CapturedImage& image, const Area& area, bool parallel, std::span<uint32_t> counters,
                 auto count)
{
    // If it were no multiple of the step, a band would start off the grid of the one before and
    // visit other lines than a single run does.
    constexpr int32_t kBand = 32; // lines that a thread takes at once; a multiple of every step
    std::mutex mutex;
    std::vector<std::vector<uint32_t>> all; // those that no thread has
    const auto borrow = [&] {
        const std::lock_guard lock(mutex);
        // A new set starts at zero. One taken from the list keeps its counts and goes on from
        // there, so there are no more sets than threads that count at the same time.
        if (all.empty())
            return std::vector<uint32_t>(counters.size());
        std::vector<uint32_t> own = std::move(all.back());
        all.pop_back();
        return own;
    };
    const auto giveBack = [&](std::vector<uint32_t> own) {
        const std::lock_guard lock(mutex);
        all.push_back(std::move(own));
    };
    platform::ForEachTurn(area.lines.first, area.lines.end, kBand, parallel, [&](int32_t top) {
        std::vector<uint32_t> own = borrow();
        Area band = area;
        // The last band ends with the area, and the step is carried over.
        band.lines = {top, std::min(top + kBand, area.lines.end), area.lines.step};
        ForEachPixel<Layout>(image, band, [&](const auto& samples) { count(samples, own.data()); });
        giveBack(std::move(own));
    });
    // The caller's counters are overwritten, not added to. From here on the list is read without
    // the lock, so the bands have to be finished by now.
    std::ranges::fill(counters, 0);
    for (const std::vector<uint32_t>& own : all)
        std::ranges::transform(counters, own, counters.begin(), std::plus());
}

template <class Layout>
std::optional<int32_t> MeanOfSamples(const CapturedImage& image, const Area& area)
{
    uint64_t sum = 0, count = 0;
    ForEachPixel<Layout>(image, area, [&](const auto& samples) {
        // The samples weigh the same whatever their colour: 30, 60 and 90 give a brightness of 60.
        for (int i = 0; i < Layout::count; ++i)
            sum += To8Bits(samples[i], Layout::BitsOf(i));
        count += Layout::count;
    });
    // An area without pixels has no mean, which differs from a black one with 0.
    return count ? std::optional(int32_t(sum / count)) : std::nullopt;
}

template <class Layout>
ColorMeans MeansOfColors(const CapturedImage& image, const Area& area)
{
    std::array<uint64_t, 3> sums{};
    uint64_t count = 0;
    ForEachPixel<Layout>(image, area, [&](const auto& samples) {
        // Summed at full depth and reduced afterwards, so that the lower bits still count in the
        // mean.
        for (int i = 0; i < 3; ++i)
            sums[i] += samples[i];
        ++count;
    });
    std::array<int32_t, 3> means{};
    // Without pixels the loop is skipped, which avoids the division by zero and leaves means of 0.
    for (int i = 0; i < 3 && count; ++i) {
        // Four samples of 1000 at 10 bits add up to 4000; shifted by 2 and divided by 4 that is
        // 250. At 5 bits a mean of 31 becomes 248.
        const int bits = Layout::BitsOf(i);
        means[i] = int32_t((bits > 8 ? sums[i] >> (bits - 8) : sums[i] << (8 - bits)) / count);
    }
    if (IsRedFirst(image.colorMode))
        return {means[0], means[1], means[2]};
    return {means[2], means[1], means[0]};
}

// The five bits of red and blue are stretched to the six of green. Of deeper samples the upper eight count:
// white need not fill the others, where 12 bits are made of 10 or the sensor keeps the highest value for
// itself.
uint32_t BinOf(uint32_t sample, int bits, int binBits)
{
    // The limit puts a sample above its range into the last bin instead of beyond the counters. At
    // 10 bits 1023 falls into bin 255.
    if (bits >= binBits)
        return std::min(sample, (1u << bits) - 1) >> (bits - binBits);
    // The 0.5 rounds to the nearest: from 5 to 6 bits, 31 becomes 63 and 16 becomes 33.
    return uint32_t(sample * ((1 << binBits) - 1) / double((1 << bits) - 1) + 0.5);
}

template <class Layout>
ValueCounts Count(const CapturedImage& image, const Area& area, bool parallel)
{
    constexpr bool isColor = Layout::count == 3;
    // BitsOf(isColor) asks for green, the second sample, when there is colour and for the first
    // one otherwise. 5, 6 and 5 bits thus give 64 bins, 8 bits or more give 256.
    constexpr int binBits = std::min(8, std::max(Layout::BitsOf(0), Layout::BitsOf(isColor)));
    constexpr size_t bins = 1 << binBits;
    std::vector<uint32_t> all((Layout::count + isColor) * bins); // by sample, then for their mean
    CountPixels<Layout>(image, area, parallel, all, [](const auto& samples, uint32_t* counters) {
        // The mean is formed from bins, not samples, so it has the same scale as the channels and
        // stays below the number of bins: 10, 20 and 31 count in bin 20.
        uint32_t sum = 0;
#pragma GCC unroll 3
        for (int i = 0; i < Layout::count; ++i) {
            const uint32_t bin = BinOf(samples[i], Layout::BitsOf(i), binBits);
            ++counters[i * bins + bin];
            sum += bin;
        }
        if constexpr (isColor)
            ++counters[3 * bins + sum / 3];
    });

    // Modes of 15 and 16 bits have always been counted as if red came first.
    const bool isPacked16 = image.colorMode == VY_CM_BGR565_PACKED || image.colorMode == VY_CM_BGR5_PACKED;
    const bool isRedFirst = !isColor || isPacked16 || IsRedFirst(image.colorMode);
    ValueCounts counts;
    // The channels come out as red, green and blue in whichever order the pixel holds them.
    // Without colour the first one alone is filled and the range for the mean is empty.
    for (int i = 0; i < Layout::count; ++i)
        counts.channels[isRedFirst ? i : 2 - i].assign(all.begin() + i * bins, all.begin() + (i + 1) * bins);
    counts.mean.assign(all.begin() + Layout::count * bins, all.end());
    // Holds because the area isn't sampled here: its step is 1.
    counts.pixels = uint64_t(area.columns.size()) * area.lines.size();
    return counts;
}

}

std::optional<int32_t> MeasureBrightness(const CapturedImage& image, const ControlArea& area)
{
    Area sampled = Area(image, area).Sampled();
    // Each cell reaches one pixel further right and down. An area a single pixel wide or high has
    // no cell left and therefore no brightness.
    if (image.colorMode == VY_CM_SENSOR_RAW8) {
        --sampled.columns.end;
        --sampled.lines.end;
        return MeanOfSamples<MosaicCell>(image, sampled);
    }
    std::optional<int32_t> mean;
    WithLayout(image.colorMode, [&]<class Layout>(Layout) { mean = MeanOfSamples<Layout>(image, sampled); });
    return mean;
}

ColorMeans MeasureColors(const CapturedImage& image, const ControlArea& area)
{
    // Layouts without three samples leave the means at their defaults.
    ColorMeans means;
    WithLayout(image.colorMode, [&]<class Layout>(Layout) {
        if constexpr (Layout::count == 3)
            means = MeansOfColors<Layout>(image, Area(image, area).Sampled());
    });
    return means;
}

bool CanCountValues(uint32_t colorMode)
{
    // Not those that bring a luma, nor the coarsest.
    const uint32_t mode = colorMode & ~renderer::RgbOrder;
    // Stays false when WithLayout has no layout for the mode and doesn't call back.
    bool can = false;
    WithLayout(colorMode, [&]<class Layout>(Layout) { can = !std::is_same_v<Layout, Uyvy>; });
    return can && mode != VY_CM_BGRY8_PACKED && mode != VY_SET_CM_RGB8;
}

ValueCounts CountValues(const CapturedImage& image, const ControlArea& area, bool parallel)
{
    if (!CanCountValues(image.colorMode))
        throw VYIErrorException(kNotSupported);
    ValueCounts counts;
    WithLayout(image.colorMode,
               [&]<class Layout>(Layout) { counts = Count<Layout>(image, Area(image, area), parallel); });
    return counts;
}

void ComputeImageHistogram(const ImageMemoryDescriptor& memory, uint32_t colorMode, uint32_t* histogram,
                           bool parallel)
{
    static constexpr size_t kBins = 256;
    // Flags above the low byte are cut off, but the planar mode needs its upper bits to be
    // recognised.
    const uint32_t mode = colorMode == VY_CM_RGB8_PLANAR ? colorMode : colorMode & 0xFF;
    // The position stays 0 and the coordinates relative, as the memory holds just this image.
    // right and bottom are the last pixels, hence the - 1.
    const CapturedImage image{.address = memory.address,
                              .pitch = memory.pitch,
                              .colorMode = mode,
                              .right = memory.width - 1,
                              .bottom = memory.height - 1};
    Area area(image, ControlArea{0, 0, uint32_t(memory.width), uint32_t(memory.height)});
    const uint32_t baseMode = mode & ~renderer::RgbOrder;
    // The caller's buffer has to hold 256 counters for grey and 768 for the other modes.
    const std::span all(histogram, baseMode == VY_CM_MONO8 ? kBins : 3 * kBins);

    if (baseMode == VY_CM_SENSOR_RAW8) {
        // Steps of 2 count each pixel in one cell only. With a width of 5 the cells start at 0 and
        // 2, and the last column is left out.
        area.columns = {0, memory.width - 1, 2}; // whole cells
        area.lines = {0, memory.height - 1, 2};
        CountPixels<MosaicCell>(image, area, parallel, all, [](const auto& cell, uint32_t* counters) {
            // Green has two pixels in a cell, so its block gets twice as many counts as the
            // others.
            constexpr size_t kBlue = 0, kGreen = kBins, kRed = 2 * kBins;
            ++counters[kRed + cell[0]];
            ++counters[kGreen + cell[1]];
            ++counters[kGreen + cell[2]];
            ++counters[kBlue + cell[3]];
        });
        // With the other order the first and last pixel of the cell change roles, and so do the
        // outer blocks.
        if (IsRedFirst(mode))
            std::ranges::swap_ranges(all.first(kBins), all.last(kBins));
        return;
    }
    // Clears the result also for modes without a layout, for which nothing is counted below.
    std::ranges::fill(all, 0);
    WithLayout(mode, [&]<class Layout>(Layout) {
        CountPixels<Layout>(image, area, parallel, all, [](const auto& samples, uint32_t* counters) {
#pragma GCC unroll 3
            for (int i = 0; i < Layout::count; ++i) {
                // Deeper samples are reduced to 8 bits, and the remainder keeps the index inside
                // the block. Shallower ones are not stretched: 5 bits fill bins 0 to 31.
                const int bits = Layout::BitsOf(i);
                ++counters[i * kBins + (bits > 8 ? To8Bits(samples[i], bits) % kBins : samples[i])];
            }
        });
        // Blocks were filled in the order of the samples; after the exchange blue comes first for
        // both orders.
        if (Layout::count == 3 && IsRedFirst(mode))
            std::ranges::swap_ranges(all.first(kBins), all.last(kBins));
    });
}
