/*
 * Writes a frame into the caller's buffer in the pixel format that the layout asks for. Paint
 * finds the format in a table, works out the size, and returns an empty FrameSize for an unknown
 * format, a bad rectangle or too little room. Pixels then yields the samples line by line, one
 * channel for each letter of the format, with the colour matrix applied. Packed, JPEG and
 * line-by-line formats each take their own way from there, and the 16-bit word formats pass
 * through a line of 8-bit RGB first.
 */
#include "drivers/sim/frames.h"

#include "drivers/sim/jpeg.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace sim {
namespace {

enum class Storage
{
    Plain,    // samples of more than 8 bits take two bytes
    Packed10, // three samples in four bytes
    YCbCr,    // 4:2:2
    Bgr555,   // three colors in a word
    Bgr565,
    Jpeg,
};

struct Format
{
    uint32_t pixelType; // row of the library's table
    int bits;
    Storage storage;
    std::string_view samples; // of a pixel: Y grey, P of the Bayer pattern, R, G, B, and - for an empty one

    // Relies on the order of Storage: the three word formats have to stay next to each other, from
    // YCbCr to Bgr565.
    bool IsWord() const { return storage >= Storage::YCbCr && storage <= Storage::Bgr565; }
    int SampleBytes() const { return bits > 8 ? 2 : 1; }
    // 12-bit RGB takes 2 * 3 = 6 bytes. Word formats take 2 whatever their letters, which describe
    // only the line they are converted from.
    int PixelBytes() const { return IsWord() ? 2 : SampleBytes() * int(samples.size()); }
};

constexpr Format kFormats[] = {
    {1, 8, Storage::Plain, "Y"},      {28, 8, Storage::Plain, "Y"},     {2, 10, Storage::Plain, "Y"},
    {29, 10, Storage::Plain, "Y"},    {3, 12, Storage::Plain, "Y"},     {30, 12, Storage::Plain, "Y"},
    {4, 16, Storage::Plain, "Y"},     {24, 16, Storage::Plain, "Y"},    {5, 8, Storage::Plain, "P"},
    {6, 10, Storage::Plain, "P"},     {7, 12, Storage::Plain, "P"},     {25, 16, Storage::Plain, "P"},
    {22, 10, Storage::Packed10, "Y"}, {23, 10, Storage::Packed10, "P"}, {8, 8, Storage::Plain, "RGB"},
    {9, 8, Storage::Plain, "BGR"},    {10, 8, Storage::Plain, "RGB-"},  {11, 8, Storage::Plain, "BGR-"},
    {12, 10, Storage::Plain, "RGB"},  {13, 10, Storage::Plain, "BGR"},  {14, 12, Storage::Plain, "RGB"},
    {15, 12, Storage::Plain, "BGR"},  {19, 12, Storage::Plain, "RGB-"}, {20, 12, Storage::Plain, "BGR-"},
    {26, 8, Storage::Plain, "RGBY"},  {27, 8, Storage::Plain, "BGRY"},  {17, 8, Storage::YCbCr, "RGB"},
    {32, 8, Storage::YCbCr, "RGB"},   {33, 8, Storage::Bgr555, "RGB"},  {34, 8, Storage::Bgr565, "RGB"},
    {21, 8, Storage::Jpeg, "RGB"},
};

// The lines of an image, with the samples of each pixel side by side.
class Pixels
{
public:
    // Keeps references to the format and to the frame's matrix, so both have to outlive this
    // object.
    Pixels(const Frame& frame, const Format& format, int width, int height)
        : m_format(format), m_width(width), m_mixture(frame.delivery.mixture)
    {
        m_channels.reserve(format.samples.size());
        // An empty sample gets no channel. WriteLine uses a channel's number as its place in the
        // pixel, so '-' may stand only at the end of a format's letters.
        for (const char letter : format.samples) {
            if (letter != '-')
                m_channels.emplace_back(frame, width, height, format.bits, FilterOf(letter, frame.sensor));
        }
    }

    bool RepeatsLineBeforeLast(int y) const { return m_channels[0].RepeatsLineBeforeLast(y); }
    std::span<const uint16_t> OnlyChannel(int y) { return m_channels[0].Line(y); }

    void WriteLine(int y, uint8_t* target)
    {
        // Only formats with an empty sample need this, as Spread skips those bytes and they would
        // keep what the buffer held before.
        if (m_format.samples.size() > m_channels.size())
            std::fill_n(target, m_width * m_format.PixelBytes(), 0);
        Lines lines;
        for (size_t n = 0; n < m_channels.size(); ++n)
            lines[n] = m_channels[n].Line(y);
        // Grey and Bayer formats have a single channel and stay unmixed.
        if (m_mixture && m_channels.size() >= 3)
            Mix(lines);
        for (size_t n = 0; n < m_channels.size(); ++n) {
            if (m_format.SampleBytes() == 1)
                Spread<uint8_t>(lines[n], target + n);
            else
                Spread<uint16_t>(lines[n], target + 2 * n);
        }
    }

private:
    using Lines = std::array<std::span<const uint16_t>, 4>; // of the channels

    // Finds each colour by its letter, so RGB and BGR take the same matrix; a fourth channel Y is
    // left alone. Starting at 0.5 makes the cast round: 99.6 becomes 100.1 and then 100. The clamp
    // keeps negative sums and those above white within the sample's bits.
    void Mix(Lines& lines)
    {
        constexpr std::string_view colours = "RGB";
        const double white = (1 << m_format.bits) - 1;
        for (size_t row = 0; row < 3; ++row) {
            m_mixed[row].resize(m_width);
            for (int x = 0; x < m_width; ++x) {
                double value = 0.5;
                for (size_t n = 0; n < 3; ++n)
                    value += (*m_mixture)[row][n] * lines[m_format.samples.find(colours[n])][x];
                m_mixed[row][x] = static_cast<uint16_t>(std::clamp(value, 0.0, white));
            }
        }
        // Only now may the lines be replaced, since every row of the matrix reads all three
        // unmixed ones.
        for (size_t row = 0; row < 3; ++row)
            lines[m_format.samples.find(colours[row])] = m_mixed[row];
    }

    // No filter for P, which asks for no particular colour. On a grey sensor each other letter
    // gives Clear, so red, green and blue come from the same filter.
    static std::optional<Filter> FilterOf(char letter, const Sensor& sensor)
    {
        if (letter == 'P')
            return std::nullopt;
        if (letter == 'Y' || !sensor.colour)
            return Clear;
        return letter == 'R' ? Red : letter == 'G' ? Green : Blue;
    }

    template <class Sample>
    void Spread(std::span<const uint16_t> line, uint8_t* target) const
    {
        // One whole pixel. In 12-bit BGR- the step is 8 bytes, and red, the third channel, begins
        // at byte 4 of each.
        const size_t step = m_format.samples.size() * sizeof(Sample);
        for (const uint16_t value : line) {
            const auto sample = static_cast<Sample>(value);
            std::memcpy(target, &sample, sizeof sample);
            target += step;
        }
    }

    const Format& m_format;
    const int m_width;
    const std::optional<ColourMatrix>& m_mixture;
    std::vector<Samples> m_channels;
    std::vector<uint16_t> m_mixed[3];
};

// Samples are packed without regard to the ends of lines.
void PaintPacked(Pixels& pixels, uint8_t* target, int height)
{
    uint32_t word = 0;
    size_t count = 0;
    for (int y = 0; y < height; ++y) {
        for (const uint32_t sample : pixels.OnlyChannel(y)) {
            // The count runs on over the lines, so with a width of 4 the second line begins in the
            // middle place of the second word. The word is written after each sample, so a last
            // one that is not full gets written too.
            word = (count % 3 == 0 ? 0 : word) | sample << (10 * (count % 3));
            std::memcpy(target + count++ / 3 * sizeof word, &word, sizeof word);
        }
    }
}

// A pair of pixels has the colour of its first: Cb Y Cr Y. With luma first, the line begins a byte later in
// that row. The differences are scaled as the library takes them.
void ToYCbCr(std::span<const uint8_t> rgb, bool lumaFirst, uint8_t* target)
{
    const size_t width = rgb.size() / 3;
    const auto colourAt = [&](size_t x) { return Colour{rgb[3 * x], rgb[3 * x + 1], rgb[3 * x + 2]}; };
    const auto chroma = [&](size_t x) {
        // The lower even column is the first of the pair. With luma first the column asked for is
        // one further on, which at the end of the line would lie outside, hence the limit.
        const Colour first = colourAt(std::min(x, width - 1) & ~size_t{1});
        const int luma = first.Through(Clear);
        // Even columns carry the blue difference, odd ones the red. Blue 200 with luma 100 gives
        // 14800 / 256 = 57, stored as 128 + 57 = 185.
        const int difference = x % 2 == 0 ? (first.blue - luma) * 148 : (first.red - luma) * 187;
        return static_cast<uint8_t>(std::clamp(128 + difference / 256, 0, 255));
    };
    for (size_t x = 0; x < width; ++x) {
        target[2 * x + !lumaFirst] = colourAt(x).Through(Clear);
        target[2 * x + lumaFirst] = chroma(x + lumaFirst);
    }
}

// Blue in the lower 5 bits, then green, then 5 of red.
void ToWords(std::span<const uint8_t> rgb, int greenBits, uint8_t* target)
{
    for (size_t n = 0; n < rgb.size(); n += 3, target += 2) {
        // With 6 bits of green, red starts at bit 11 and white is 0xFFFF; with 5 it starts at bit
        // 10, the top bit stays 0, and white is 0x7FFF.
        const auto word = static_cast<uint16_t>(rgb[n + 2] >> 3 | rgb[n + 1] >> (8 - greenBits) << 5 |
                                                rgb[n] >> 3 << (5 + greenBits));
        std::memcpy(target, &word, sizeof word);
    }
}

void PaintLines(Pixels& pixels, const Format& format, const VyraImageLayout& layout, int height,
                bool lumaFirst)
{
    // Room for as many pixels as the pitch holds, which is also the width that Paint gives to
    // Pixels for these formats. Other formats are written straight to the target.
    std::vector<uint8_t> rgb(format.IsWord() ? layout.pitch / 2 * 3 : 0);
    for (int y = 0; y < height; ++y) {
        uint8_t* target = layout.firstLine + static_cast<size_t>(y) * layout.pitch;
        if (pixels.RepeatsLineBeforeLast(y)) {
            std::memcpy(target, target - 2 * layout.pitch, layout.pitch);
        } else if (format.storage == Storage::YCbCr) {
            pixels.WriteLine(y, rgb.data());
            ToYCbCr(rgb, lumaFirst, target);
        } else if (format.IsWord()) {
            pixels.WriteLine(y, rgb.data());
            ToWords(rgb, format.storage == Storage::Bgr565 ? 6 : 5, target);
        } else {
            pixels.WriteLine(y, target);
        }
    }
}

}

FrameSize Paint(const Frame& frame, const VyraImageLayout& layout, size_t room)
{
    const Format* format = std::ranges::find(kFormats, layout.pixelType, &Format::pixelType);
    // Right and bottom belong to the image: 0 to 639 is 640 columns.
    const int width = layout.right - layout.left + 1, height = layout.bottom - layout.top + 1;
    if (format == std::end(kFormats) || width <= 0 || height <= 0 || layout.left < 0 || layout.top < 0)
        return {};
    const auto lines = static_cast<uint32_t>(height);

    if (format->storage == Storage::Packed10) {
        // Rounded up to whole words of three samples: 10 samples need 4 words, 16 bytes. As lines
        // do not end with a word, the line size returned below is rounded down: 640 columns give
        // 853.
        if ((static_cast<size_t>(width) * height + 2) / 3 * 4 > room)
            return {};
        Pixels pixels(frame, *format, width, height);
        PaintPacked(pixels, layout.firstLine, height);
        return {lines, static_cast<uint32_t>(width * 4 / 3)};
    }
    if (format->storage == Storage::Jpeg) {
        Pixels pixels(frame, *format, width, height);
        // The compressor fetches its lines through the callback and is told the room; 0 bytes
        // means failure and gives an empty size.
        const uint32_t bytes =
            CompressJpeg({width, height, frame.delivery.output.jpegQuality, frame.number},
                         [&](int y, uint8_t* rgb) { pixels.WriteLine(y, rgb); }, {layout.firstLine, room});
        return bytes > 0 ? FrameSize{lines, layout.pitch, bytes} : FrameSize{};
    }
    // Some sensors send more columns than the image has, and the buffer has room for them.
    const auto columns = static_cast<int>(layout.pitch) / format->PixelBytes();
    // Bytes left over at the end of the pitch are not painted: 1922 bytes of 8-bit RGB hold 640
    // columns and leave 2. The product is taken in size_t, so large images do not overflow 32
    // bits.
    if (columns < width || size_t{lines} * layout.pitch > room)
        return {};
    // Takes the columns of the pitch, not the width asked for, so that the additional ones are
    // painted as well.
    Pixels pixels(frame, *format, columns, height);
    PaintLines(pixels, *format, layout, height, frame.delivery.output.lumaFirst);
    return {lines, layout.pitch};
}

}
