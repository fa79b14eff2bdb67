/*
 * Measures brightness, colour means and value counts straight from image memory. WithLayout turns
 * the colour mode into a layout type that knows how to read one pixel, and ForEachPixel walks an
 * area with it and hands the samples to the measuring function. Areas come in sensor coordinates
 * and are first cut to the image and translated to memory positions. The two means look at a
 * coarse grid of pixels, while the value counts take every pixel of their area. Samples arrive in
 * memory order, so each function that separates colours has to sort them by the red-first bit of
 * the mode.
 */
#include "auto/pixel_statistics.h"

#include "device/errors.h"
#include "device/memory/image_descriptor.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

// The planar mode contains the red-first bit as well (8321 = 8192 + 128 + 1), so its first plane
// is treated as red.
constexpr uint32_t kPlanar = 8321, kRaw8 = 11, kMono8 = 6;
constexpr uint32_t kRedFirst = 0x80;

// ---- How pixels lie in memory. Read takes the distance to the next line or plane, where one is needed.

// Samples of whole words, some of which may be left out.
template <class Word, int WordsPerPixel, int Count, int Bits, int First = 0>
struct Words
{
    static constexpr int bytes = WordsPerPixel * sizeof(Word);
    static constexpr int count = Count;
    static constexpr int BitsOf(int) { return Bits; }

    static std::array<uint32_t, Count> Read(const uint8_t* pixel, size_t)
    {
        std::array<uint32_t, Count> samples;
        for (int i = 0; i < Count; ++i) {
            Word word;
            // Copying works at any address, also where a 16-bit word isn't aligned.
            std::memcpy(&word, pixel + (First + i) * sizeof word, sizeof word);
            samples[i] = word;
        }
        return samples;
    }
};

// Samples that share a word, from its lowest bit on.
template <class Word, int First, int Second, int Third>
struct Fields
{
    static constexpr int bytes = sizeof(Word);
    static constexpr int count = 3;
    static constexpr int BitsOf(int sample) { return std::array{First, Second, Third}[sample]; }

    static std::array<uint32_t, 3> Read(const uint8_t* pixel, size_t)
    {
        constexpr auto mask = [](int bits) { return (1u << bits) - 1; };
        Word word;
        std::memcpy(&word, pixel, sizeof word);
        // With 5, 6 and 5 bits, 0xF81F gives 31, 0 and 31. Bits above the third field are dropped,
        // such as the top one of a 5-5-5 word.
        return {word & mask(First), word >> First & mask(Second), word >> (First + Second) & mask(Third)};
    }
};

struct Planes
{
    static constexpr int bytes = 1;
    static constexpr int count = 3;
    static constexpr int BitsOf(int) { return 8; }

    static std::array<uint32_t, 3> Read(const uint8_t* pixel, size_t plane)
    {
        return {pixel[0], pixel[plane], pixel[2 * plane]};
    }
};

// A raw pixel with the three that complete its colours.
struct MosaicCell
{
    static constexpr int bytes = 1;
    static constexpr int count = 4;
    static constexpr int BitsOf(int) { return 8; }

    static std::array<uint32_t, 4> Read(const uint8_t* pixel, size_t line)
    {
        // Reads one pixel to the right and one line below, so whoever walks an area with this
        // layout has to stop one column and one line early.
        return {pixel[0], pixel[1], pixel[line], pixel[line + 1]};
    }
};

// Calls visit(layout) for the layout of a colour mode; false when there is none.
template <class Visitor>
bool WithLayout(uint32_t colorMode, Visitor visit)
{
    // Planar has to be told apart before the switch, which knows only small mode numbers with the
    // red-first bit removed: 128 shares the layout of 0, and 129 that of 1.
    if (colorMode == kPlanar) {
        visit(Planes{});
        return true;
    }
    switch (colorMode & ~kRedFirst) {
    case 0:
    case 24:
        visit(Words<uint8_t, 4, 3, 8>{});
        return true;
    case 1:
        visit(Words<uint8_t, 3, 3, 8>{});
        return true;
    case 2:
        visit(Fields<uint16_t, 5, 6, 5>{});
        return true;
    case 3:
        visit(Fields<uint16_t, 5, 5, 5>{});
        return true;
    case kMono8:
    case kRaw8:
        visit(Words<uint8_t, 1, 1, 8>{});
        return true;
    case 7:
        visit(Fields<uint8_t, 2, 3, 2>{});
        return true;
    case 12: // of a luma and half a colour
    case 13:
    case 14:
    case 23:
        // Two bytes per pixel, of which only the second, the luma, is read.
        visit(Words<uint8_t, 2, 1, 8, 1>{});
        return true;
    case 25:
        visit(Fields<uint32_t, 10, 10, 10>{});
        return true;
    case 26:
    case 27:
        visit(Words<uint16_t, 1, 1, 12>{});
        return true;
    case 28:
    case 29:
        visit(Words<uint16_t, 1, 1, 16>{});
        return true;
    case 30:
        visit(Words<uint16_t, 3, 3, 12>{});
        return true;
    case 31:
        visit(Words<uint16_t, 4, 3, 12>{});
        return true;
    case 33:
    case 34:
        visit(Words<uint16_t, 1, 1, 10>{});
        return true;
    case 35:
        visit(Words<uint16_t, 3, 3, 10>{});
        return true;
    default:
        return false;
    }
}

constexpr uint32_t To8Bits(uint32_t sample, int bits)
{
    // Narrow samples are shifted up without filling the low bits: the highest 5-bit value 31
    // becomes 248, while 1023 of 10 bits becomes 255.
    return bits > 8 ? sample >> (bits - 8) : sample << (8 - bits);
}

bool IsRedFirst(uint32_t colorMode)
{
    return colorMode & kRedFirst;
}

// ---- Which pixels

struct Window
{
    int32_t first, end, step = 1;

    // Counts positions from first up to but not including end, whatever the step is.
    int32_t size() const { return std::max(0, end - first); }
    // Large windows are sampled more coarsely.
    Window Sampled() const { return {first, end, size() <= 100 ? 2 : size() < 1024 ? 4 : 8}; }
};

// Where an area lies in memory on one axis. A set flag: memory is addressed in sensor coordinates.
Window FindWindow(uint32_t position, uint32_t size, int32_t imageStart, int32_t imageSize, bool isAbsolute)
{
    const int32_t origin = isAbsolute ? imageStart : 0;
    const int64_t start = int64_t{position} - (isAbsolute ? 0 : imageStart);
    const int64_t imageEnd = int64_t{origin} + imageSize;
    return {int32_t(std::clamp<int64_t>(start, origin, imageEnd)),
            int32_t(std::clamp<int64_t>(start + size, origin, imageEnd))};
}

struct Area
{
    Window columns, lines;

    Area(const CapturedImage& image, const ControlArea& area)
        : columns(FindWindow(area.x, area.width, image.left, image.width(), image.xAbsolute)),
          lines(FindWindow(area.y, area.height, image.top, image.height(), image.yAbsolute))
    {
    }

    Area Sampled() const
    {
        Area sampled = *this;
        sampled.columns = columns.Sampled();
        sampled.lines = lines.Sampled();
        return sampled;
    }
};

template <class Layout, class Visitor>
void ForEachPixel(const CapturedImage& image, const Area& area, Visitor visit)
{
    constexpr bool isPlanar = std::is_same_v<Layout, Planes>;
    // Planes are taken to lie without padding, so a line is as long as the image is wide and a
    // plane is width times height. Other layouts get the distance to the next line instead.
    const size_t pitch = isPlanar ? size_t(image.width()) : image.pitch;
    const size_t next = isPlanar ? pitch * image.height() : pitch;
    for (int32_t y = area.lines.first; y < area.lines.end; y += area.lines.step) {
        const uint8_t* line = image.address + y * pitch;
        for (int32_t x = area.columns.first; x < area.columns.end; x += area.columns.step)
            visit(Layout::Read(line + size_t(x) * Layout::bytes, next));
    }
}

template <class Layout>
int32_t MeanOfSamples(const CapturedImage& image, const Area& area)
{
    uint64_t sum = 0, count = 0;
    ForEachPixel<Layout>(image, area, [&](const auto& samples) {
        // All samples weigh the same, whatever their colour: a pixel with 255 in one channel and 0
        // in the other two adds 85 on average. An empty area gives 0.
        for (int i = 0; i < Layout::count; ++i)
            sum += To8Bits(samples[i], Layout::BitsOf(i));
        count += Layout::count;
    });
    return count ? int32_t(sum / count) : 0;
}

template <class Layout>
ColorMeans MeansOfColors(const CapturedImage& image, const Area& area)
{
    std::array<uint64_t, 3> sums{};
    uint64_t count = 0;
    ForEachPixel<Layout>(image, area, [&](const auto& samples) {
        for (int i = 0; i < 3; ++i)
            sums[i] += samples[i];
        ++count;
    });
    std::array<int32_t, 3> means{};
    for (int i = 0; i < 3 && count; ++i) {
        const int bits = Layout::BitsOf(i);
        // Scaling the sum instead of each sample keeps the low bits: 15 and 17 of 12 bits add up
        // to 32, which gives 2 and a mean of 1, whereas scaled singly they would give 0 and 1 and
        // a mean of 0.
        means[i] = int32_t((bits > 8 ? sums[i] >> (bits - 8) : sums[i] << (8 - bits)) / count);
    }
    if (IsRedFirst(image.colorMode))
        return {means[0], means[1], means[2]};
    return {means[2], means[1], means[0]};
}

// The five bits of red and blue are stretched to the six of green.
uint32_t BinOf(uint32_t sample, int bits, int binBits)
{
    // The limit keeps a word with bits above its nominal width inside the table: 5000 in a 12-bit
    // mode goes to bin 4095.
    if (bits == binBits)
        return std::min(sample, (1u << bits) - 1);
    // Rounded to the nearest bin: 16 of 31 becomes 33 of 63, and 31 becomes 63. The 32 values
    // leave half of the 64 bins empty.
    return uint32_t(sample * ((1 << binBits) - 1) / double((1 << bits) - 1) + 0.5);
}

template <class Layout>
void Count(const CapturedImage& image, const Area& area, ValueCounts& counts)
{
    constexpr int binBits =
        Layout::count == 3 ? std::max(Layout::BitsOf(0), Layout::BitsOf(1)) : Layout::BitsOf(0);
    // Modes of 15 and 16 bits have always been counted as if red came first.
    const bool isPacked16 = image.colorMode == 2 || image.colorMode == 3;
    const bool isRedFirst = Layout::count == 1 || isPacked16 || IsRedFirst(image.colorMode);
    std::array<uint32_t*, Layout::count> channels; // by sample
    for (int i = 0; i < Layout::count; ++i) {
        counts.channels[i].assign(1u << binBits, 0);
        // Pointers are taken after assign, which may move the storage. For blue-first modes sample
        // 0 goes to channel 2, so channel 0 is red either way.
        channels[isRedFirst ? i : Layout::count - 1 - i] = counts.channels[i].data();
    }
    if constexpr (Layout::count == 3)
        counts.mean.assign(1u << binBits, 0);
    uint32_t* const mean = counts.mean.data();
    ForEachPixel<Layout>(image, area, [&](const auto& samples) {
        uint32_t sum = 0;
        for (int i = 0; i < Layout::count; ++i) {
            const uint32_t bin = BinOf(samples[i], Layout::BitsOf(i), binBits);
            ++channels[i][bin];
            sum += bin;
        }
        // The mean is that of the three bins, rounded down: 10, 20 and 33 go to bin 21. It can't
        // exceed the highest bin.
        if constexpr (Layout::count == 3)
            ++mean[sum / 3];
    });
    // This equals the number of pixels visited only while both steps are 1, so the area mustn't be
    // a sampled one.
    counts.pixels = uint64_t(area.columns.size()) * area.lines.size();
}

}

int32_t MeasureBrightness(const CapturedImage& image, const ControlArea& area)
{
    Area sampled = Area(image, area).Sampled();
    if (image.colorMode == kRaw8) {
        // A cell reaches one pixel further right and down. An empty window then ends before it
        // starts, which the loops take as nothing to do, and the result is 0.
        --sampled.columns.end;
        --sampled.lines.end;
        return MeanOfSamples<MosaicCell>(image, sampled);
    }
    int32_t mean = 0;
    WithLayout(image.colorMode, [&]<class Layout>(Layout) { mean = MeanOfSamples<Layout>(image, sampled); });
    return mean;
}

ColorMeans MeasureColors(const CapturedImage& image, const ControlArea& area)
{
    ColorMeans means;
    WithLayout(image.colorMode, [&]<class Layout>(Layout) {
        // Modes with a single sample per pixel, raw ones among them, leave the means as
        // constructed.
        if constexpr (Layout::count == 3)
            means = MeansOfColors<Layout>(image, Area(image, area).Sampled());
    });
    return means;
}

bool CanCountValues(uint32_t colorMode)
{
    // Narrower than what WithLayout knows: 7, 12 and 24 have a layout but aren't counted. Each
    // mode listed here needs a layout, or CountValues would return without counting.
    constexpr uint32_t modes[] = {0,  1,  2,  3,  6,   11,  25,  26,  27,  28,  29,     30,
                                  31, 33, 34, 35, 128, 129, 153, 158, 159, 163, kPlanar};
    return std::ranges::find(modes, colorMode) != std::end(modes);
}

ValueCounts CountValues(const CapturedImage& image, const ControlArea& area)
{
    if (!CanCountValues(image.colorMode))
        throw VYIErrorException(kNotSupported);
    ValueCounts counts;
    // Raw images are counted as one channel here, unlike in ComputeImageHistogram, which separates
    // their colours.
    WithLayout(image.colorMode,
               [&]<class Layout>(Layout) { Count<Layout>(image, Area(image, area), counts); });
    return counts;
}

// The counters hold 256 bins each for blue, green and red, in this order. The caller has to
// provide all 768 except for 8-bit mono, also for other modes with one sample, which use just the
// first 256. A mode without a layout leaves them at zero.
void ComputeImageHistogram(const ImageMemoryDescriptor& memory, uint32_t colorMode, uint32_t* counters)
{
    constexpr size_t kBins = 256;
    const bool isPlanar = colorMode == kPlanar;
    const uint32_t mode = isPlanar ? kPlanar : colorMode & 0xFF;
    const CapturedImage image{.address = memory.address,
                              .pitch = memory.pitch,
                              .colorMode = mode,
                              .right = memory.width - 1,
                              .bottom = memory.height - 1};
    Area area(image, ControlArea{0, 0, uint32_t(memory.width), uint32_t(memory.height)});
    std::fill_n(counters, (mode & 0x7F) == kMono8 ? kBins : 3 * kBins, 0);

    if ((mode & 0x7F) == kRaw8) {
        uint32_t* const blue = counters;
        uint32_t* const green = counters + kBins;
        uint32_t* const red = counters + 2 * kBins;
        // Steps of 2 keep each cell on the same colour pattern, red at the top left. With 5
        // columns, cells start at 0 and 2, and the last column is left out.
        area.columns = {0, memory.width - 1, 2}; // whole cells
        area.lines = {0, memory.height - 1, 2};
        ForEachPixel<MosaicCell>(image, area, [&](const auto& cell) {
            ++red[cell[0]];
            ++green[cell[1]];
            ++green[cell[2]];
            ++blue[cell[3]];
        });
        return;
    }
    WithLayout(mode, [&]<class Layout>(Layout) {
        std::array<uint32_t*, Layout::count> channels; // by sample
        for (int i = 0; i < Layout::count; ++i)
            channels[i] = counters + kBins * (Layout::count == 3 && IsRedFirst(mode) ? 2 - i : i);
        ForEachPixel<Layout>(image, area, [&](const auto& samples) {
            for (int i = 0; i < Layout::count; ++i) {
                const int bits = Layout::BitsOf(i);
                // Wide samples are reduced to their upper 8 bits; narrow ones are counted as they
                // are, so 5-bit values fill only bins 0 to 31.
                ++channels[i][bits > 8 ? samples[i] >> (bits - 8) & 0xFF : samples[i]];
            }
        });
    });
}
