/*
 * Averages sampled channel values inside a control area. FindWindow turns the area into a clipped
 * range and a step for each axis, and the colour mode selects an entry of kFormats whose function
 * adds the samples of one pixel to a Sum. Planar images have no entry there and are read directly.
 * All channels weigh the same, so the result is a plain mean and not a luma.
 */
#include "auto/brightness.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

// The sum needs 64 bits: 32 would overflow after some 16.8 million samples of 255.
struct Sum
{
    uint64_t value = 0;
    uint32_t count = 0;

    void Add(uint32_t sample)
    {
        value += sample;
        ++count;
    }
};

// Copies the bytes because a pixel's address needn't be aligned for T.
template <class T>
T Read(const uint8_t* from)
{
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

using AddPixel = void (*)(Sum&, const uint8_t* pixel, uint32_t pitch);

// Reads Count bytes from First on. Four-byte pixels thus lose their last byte, and <1, 1> takes
// only the luma of a UYVY pixel.
template <int Count, int First = 0>
void AddBytes(Sum& sum, const uint8_t* pixel, uint32_t)
{
    for (int i = 0; i < Count; ++i)
        sum.Add(pixel[First + i]);
}

// Shift brings the depth down to 8 bits: 4095 >> 4 and 1023 >> 2 both give 255.
template <int Count, int Shift>
void AddWords(Sum& sum, const uint8_t* pixel, uint32_t)
{
    for (int i = 0; i < Count; ++i)
        sum.Add(Read<uint16_t>(pixel + 2 * i) >> Shift);
}

// A raw pixel counts with the three that complete its colours.
void AddCell(Sum& sum, const uint8_t* pixel, uint32_t pitch)
{
    // Reaches one pixel to the right and one line down, so the caller must keep the last column
    // and line out of its window.
    for (const uint8_t* line : {pixel, pixel + pitch}) {
        sum.Add(line[0]);
        sum.Add(line[1]);
    }
}

void AddBits565(Sum& sum, const uint8_t* pixel, uint32_t)
{
    // Each field moves to the top of a byte and its low bits stay 0, so white, 0xFFFF, adds 248,
    // 252 and 248.
    const uint32_t value = Read<uint16_t>(pixel);
    sum.Add(value << 3 & 0xF8);
    sum.Add(value >> 3 & 0xFC);
    sum.Add(value >> 8 & 0xF8);
}

void AddBits555(Sum& sum, const uint8_t* pixel, uint32_t)
{
    const uint32_t value = Read<uint16_t>(pixel);
    sum.Add(value << 3 & 0xF8);
    sum.Add(value >> 2 & 0xF8);
    sum.Add(value >> 7 & 0xF8);
}

void AddBits332(Sum& sum, const uint8_t* pixel, uint32_t)
{
    sum.Add(*pixel << 6 & 0xFF);
    sum.Add((*pixel & 0xFC) << 3 & 0xFF);
    sum.Add((*pixel & 0xE0) << 1 & 0xFF);
}

void AddBits10(Sum& sum, const uint8_t* pixel, uint32_t)
{
    const auto value = Read<uint32_t>(pixel);
    // Each shift also drops the two lowest bits of its 10-bit field.
    for (int shift : {2, 12, 22})
        sum.Add(value >> shift & 0xFF);
}

struct Format
{
    uint32_t colorMode;
    uint32_t bytesPerPixel;
    AddPixel add;
};

constexpr uint32_t kRaw8 = 11;

constexpr Format kFormats[] = {
    {0, 4, AddBytes<3>},      {24, 4, AddBytes<3>},    {128, 4, AddBytes<3>},    {152, 4, AddBytes<3>},
    {1, 3, AddBytes<3>},      {129, 3, AddBytes<3>},   {2, 2, AddBits565},       {3, 2, AddBits555},
    {6, 1, AddBytes<1>},      {7, 1, AddBits332},      {kRaw8, 1, AddCell},      {12, 2, AddBytes<1, 1>},
    {13, 2, AddBytes<1, 1>},  {14, 2, AddBytes<1, 1>}, {23, 2, AddBytes<1, 1>},  {25, 4, AddBits10},
    {153, 4, AddBits10},      {26, 2, AddWords<1, 4>}, {27, 2, AddWords<1, 4>},  {28, 2, AddWords<1, 8>},
    {29, 2, AddWords<1, 8>},  {33, 2, AddWords<1, 2>}, {34, 2, AddWords<1, 2>},  {30, 6, AddWords<3, 4>},
    {158, 6, AddWords<3, 4>}, {35, 6, AddWords<3, 2>}, {163, 6, AddWords<3, 2>}, {31, 8, AddWords<3, 4>},
    {159, 8, AddWords<3, 4>},
};

// Half open: end is the first position not visited.
struct Window
{
    int32_t first, end, step;
};

// Where the control area lies in memory on one axis. A set flag: memory is addressed in sensor coordinates.
Window FindWindow(uint32_t position, uint32_t size, int32_t imageStart, int32_t imageSize, bool isAbsolute)
{
    // An area at 100 of size 200 in an image that starts at 40 covers 60 to 260 in relative memory
    // and 100 to 300 in absolute memory.
    const int32_t origin = isAbsolute ? imageStart : 0;
    // Computed in 64 bits, as the start may be negative and start + size may exceed 32 bits.
    const int64_t start = int64_t(position) - (isAbsolute ? 0 : imageStart);
    const auto first = int32_t(std::clamp<int64_t>(start, origin, int64_t(origin) + imageSize));
    const auto end = int32_t(std::clamp<int64_t>(start + size, origin, int64_t(origin) + imageSize));
    const int32_t pixels = end - first;
    // Larger windows are sampled more coarsely: 100 pixels with step 2 give 50 samples, 1024 with
    // step 8 give 128.
    return {first, end, pixels <= 100 ? 2 : pixels < 1024 ? 4 : 8};
}

}

int32_t MeasureBrightness(const CapturedImage& image, const ControlArea& area)
{
    constexpr uint32_t kPlanar = 8321;
    Window columns = FindWindow(area.x, area.width, image.left, image.width(), image.xAbsolute);
    Window lines = FindWindow(area.y, area.height, image.top, image.height(), image.yAbsolute);
    Sum sum;
    auto visit = [&](auto addAt) {
        for (int32_t y = lines.first; y < lines.end; y += lines.step)
            for (int32_t x = columns.first; x < columns.end; x += columns.step)
                addAt(x, y);
    };
    if (image.colorMode == kPlanar) {
        // The planes follow each other without padding, so lines are counted in widths and not by
        // pitch.
        const size_t plane = size_t(image.width()) * image.height();
        visit([&](int32_t x, int32_t y) {
            for (int i = 0; i < 3; ++i)
                sum.Add(image.address[i * plane + size_t(y) * image.width() + x]);
        });
    } else {
        const auto format = std::ranges::find(kFormats, image.colorMode, &Format::colorMode);
        if (format == std::end(kFormats))
            return 0;
        if (image.colorMode == kRaw8) {
            // Leaves room for the neighbours that AddCell reads. A window one pixel wide becomes
            // empty and measures 0.
            --columns.end;
            --lines.end;
        }
        visit([&](int32_t x, int32_t y) {
            format->add(sum, image.address + size_t(y) * image.pitch + size_t(x) * format->bytesPerPixel,
                        image.pitch);
        });
    }
    return sum.count ? int32_t(sum.value / sum.count) : 0;
}
