/*
 * Writes and reads Windows bitmaps, and writes raw dumps of an image memory. Reading and
 * describing both go through ReadHeader, which refuses what can't be used; the code after it
 * relies on its checks of size and place. DecodeBmp copies lines whose pixels are laid out like
 * those of the memory, and sends the others through LineConverter, with 0x00RRGGBB words in
 * between. EncodeBmp builds the header and a palette or masks before it appends the lines, the
 * lowest first. Failures leave as FileError with a status.
 */
#include "pictures/image_formats.h"

#include "platform/screen_format.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

namespace {

using platform::ScreenFormat; // bitmaps lay out their lines as screens do

#pragma pack(push, 1)
// Must match the file byte for byte: packed, 14 bytes of file header and then 40 that begin with
// size. Without the packing, fileSize would move from offset 2 to 4. The defaults are used too:
// EncodeBmp writes those it doesn't replace, and ReadHeader compares the signature with them.
struct BmpHeader
{
    uint16_t signature = 0x4D42; // "BM"
    uint32_t fileSize = 0;
    uint32_t reserved = 0;
    uint32_t pixels = 0; // their place in the file

    uint32_t size = 40; // of the rest
    int32_t width = 0, height = 0;
    uint16_t planes = 1;
    uint16_t bitCount = 0;
    uint32_t compression = 0;
    uint32_t imageSize = 0;
    int32_t resolution[2] = {};
    uint32_t colorsUsed = 0, colorsImportant = 0;
};
#pragma pack(pop)
static_assert(sizeof(BmpHeader) == 54);

constexpr uint32_t kMasks = 3; // compression: three masks follow the header
constexpr uint32_t kGreenOf15Bits = 0x3E0;

ScreenFormat Format(uint32_t bits, uint32_t red, uint32_t green, uint32_t blue)
{
    // In bits: each line of a bitmap fills whole groups of 4 bytes.
    constexpr uint32_t linePadding = 32;
    return {bits, linePadding, red, green, blue};
}

template <class T>
void Append(Bytes& bytes, const T& value)
{
    // Copies the value as it lies in memory, so T must be a plain type without pointers that
    // matter to a reader.
    const size_t end = bytes.size();
    bytes.resize(end + sizeof value);
    std::memcpy(bytes.data() + end, &value, sizeof value);
}

// Without masks 16 bits are 15.
ScreenFormat FormatOf(std::span<const uint8_t> file, const BmpHeader& header)
{
    uint32_t masks[3];
    // The masks take bytes 54 to 65. A file too short for them is treated as if it had none.
    if (header.compression == kMasks && file.size() >= sizeof header + sizeof masks) {
        std::memcpy(masks, file.data() + sizeof header, sizeof masks);
        return Format(header.bitCount, masks[0], masks[1], masks[2]);
    }
    return header.bitCount == 16 ? Format(16, 0x7C00, kGreenOf15Bits, 0x1F)
                                 : Format(header.bitCount, 0xFF0000, 0xFF00, 0xFF);
}

BmpHeader ReadHeader(std::span<const uint8_t> file)
{
    BmpHeader header;
    const BmpHeader expected;
    if (file.size() < sizeof header)
        throw FileError{kStatusRefused};
    std::memcpy(&header, file.data(), sizeof header);
    const bool isKnownDepth =
        header.bitCount == 8 || header.bitCount == 16 || header.bitCount == 24 || header.bitCount == 32;
    // A negative height is valid and means that the top line comes first. INT32_MIN is refused
    // because std::abs can't represent its opposite.
    if (header.signature != expected.signature || header.width < 1 || header.height == INT32_MIN ||
        !isKnownDepth || (header.compression != 0 && header.compression != kMasks) ||
        header.pixels < sizeof header)
        throw FileError{kStatusRefused};
    const uint64_t lineBytes = FormatOf(file, header).Pitch(uint32_t(header.width));
    // Counts in 64 bits, as 60000 x 60000 pixels of 24 bits are 10.8 billion bytes. The last line
    // must have its padding too: 10 x 2 such pixels need 2 x 32 bytes. A height of 0 passes here.
    if (header.pixels + lineBytes * std::abs(header.height) > file.size())
        throw FileError{kStatusRefused};
    return header;
}

using Palette = std::array<uint32_t, 256>; // 0x00RRGGBB

Palette PaletteOf(std::span<const uint8_t> file, const BmpHeader& header)
{
    Palette palette;
    // Starts as a ramp of greys, so an index for which the file has no colour still gets a value.
    for (uint32_t grey = 0; grey < palette.size(); ++grey)
        palette[grey] = grey * 0x010101;
    // The palette follows the header, whose length the file states: 14 + 40 = 54 as a rule.
    // Limiting it to header.pixels keeps the subtraction below from wrapping.
    const size_t start = std::min<size_t>(offsetof(BmpHeader, size) + size_t{header.size}, header.pixels);
    const size_t colors = header.colorsUsed ? header.colorsUsed : palette.size();
    // What lies before the pixels limits the copy. With pixels at 118 and a start of 54 there are
    // 64 bytes, thus 16 colours, and the indices from 16 on stay grey.
    const size_t bytes = std::min({colors * sizeof palette[0], sizeof palette, header.pixels - start});
    std::memcpy(palette.data(), file.data() + start, bytes);
    return palette;
}

uint8_t Brightness(uint32_t pixel) // as the reader of PNG files has it
{
    const uint32_t red = pixel >> 16 & 0xFF, green = pixel >> 8 & 0xFF, blue = pixel & 0xFF;
    // The weights add up to 32768, which the shift by 15 divides out again, and 16384 rounds to
    // the nearest. White stays 255, and pure red gives 54.
    return uint8_t((6968 * red + 23434 * green + 2366 * blue + 16384) >> 15);
}

// From the lines of a file to those of a memory that has other pixels.
class LineConverter
{
public:
    LineConverter(std::span<const uint8_t> file, const BmpHeader& header, const PixelLayout& memory)
        : m_from(FormatOf(file, header)),
          m_to(Format(memory.bits, memory.red, memory.green, memory.blue)),
          m_isGrey(memory.grey),
          m_palette(PaletteOf(file, header)),
          m_pixels(size_t(header.width)),
          m_line(m_pixels.size())
    {
    }

    // Overwrites both buffers at each call, so one converter can't work on two lines at the same
    // time.
    void operator()(const uint8_t* from, uint8_t* to)
    {
        const size_t width = m_pixels.size();
        auto* line = reinterpret_cast<uint8_t*>(m_line.data()); // whole words, unlike those of the file
        if (m_from.bitsPerPixel == 8) {
            std::transform(from, from + width, m_pixels.begin(),
                           [&](uint8_t index) { return m_palette[index]; });
        } else {
            // Takes the pixels without the padding: 10 of 24 bits are 30 bytes, though the line
            // has 32.
            std::memcpy(line, from, width * m_from.bitsPerPixel / 8);
            m_from.UnpackLine(line, width, m_pixels.data());
        }
        if (m_isGrey) {
            std::ranges::transform(m_pixels, to, Brightness);
        } else {
            // The line buffer is free again, since its pixels have been unpacked to m_pixels.
            m_to.PackLine(m_pixels.data(), width, line);
            std::memcpy(to, line, width * m_to.bitsPerPixel / 8);
        }
    }

private:
    const ScreenFormat m_from, m_to;
    const bool m_isGrey;
    const Palette m_palette;
    // The order counts: m_line gets its size from m_pixels, which must be initialized before it. A
    // word for each pixel has room for the file's deepest ones, of 32 bits.
    std::vector<uint32_t> m_pixels, m_line;
};

}

Bytes EncodeBmp(const ImageMemoryDescriptor& memory)
{
    constexpr int32_t kMostBits = 32; // that programs read
    if (!IsPlainFormat(memory.pixelFormat) || memory.bitsPerPixel > kMostBits)
        throw FileError{kStatusInvalidParameter};
    const PixelLayout layout = GetPixelLayout(memory.bitsPerPixel, memory.pixelFormat);
    const size_t lineBytes = size_t(memory.width) * memory.BytesPerPixel();
    // Rounds up to a multiple of 4: 30 becomes 32, and 32 stays.
    const size_t paddedBytes = (lineBytes + 3) / 4 * 4;
    // Goes between header and pixels: 1024 bytes of palette put the pixels at 1078, 12 bytes of
    // masks put them at 66, and nothing at 54.
    Bytes extra;
    if (layout.grey) {
        for (uint32_t grey = 0; grey < 256; ++grey)
            Append(extra, grey * 0x010101);
    } else if (layout.masked) {
        for (uint32_t mask : {layout.red, layout.green, layout.blue})
            Append(extra, mask);
    }

    BmpHeader header;
    header.width = memory.width;
    header.height = memory.height;
    header.bitCount = uint16_t(layout.bits);
    header.compression = layout.masked ? kMasks : 0;
    header.imageSize = uint32_t(paddedBytes * memory.height);
    header.colorsUsed = header.colorsImportant = layout.grey ? 256 : 0;
    header.pixels = uint32_t(sizeof header + extra.size());
    header.fileSize = header.pixels + header.imageSize;

    Bytes file;
    file.reserve(header.fileSize);
    Append(file, header);
    file.insert(file.end(), extra.begin(), extra.end());
    // The height in the header is positive, which means that the lowest line comes first.
    for (int32_t line = memory.height - 1; line >= 0; --line) {
        const uint8_t* start = LineOf(memory, line);
        file.insert(file.end(), start, start + lineBytes);
        // Has to run before the padding is added, because it finds the start of the line by
        // counting back from the end of the file.
        if (layout.bits == 24 && memory.pixelFormat == kRgbFormat) // these files have no masks to tell it
            for (auto pixel = file.end() - lineBytes; pixel != file.end(); pixel += 3)
                std::swap(pixel[0], pixel[2]);
        file.resize(file.size() + paddedBytes - lineBytes);
    }
    return file;
}

void DecodeBmp(std::span<const uint8_t> file, const ImageMemoryDescriptor& memory)
{
    const BmpHeader header = ReadHeader(file);
    // A smaller picture is accepted and fills the first lines and columns; the rest of the memory
    // keeps its content.
    const int32_t height = std::abs(header.height);
    if (header.width > memory.width || height > memory.height)
        throw FileError{kStatusTooLarge};
    const ScreenFormat format = FormatOf(file, header);
    const PixelLayout layout = GetPixelLayout(memory.bitsPerPixel, memory.pixelFormat);
    const bool hasColors = layout.grey || layout.red != 0; // else pixels of that size are taken as they lie
    // Grey memory is never alike, even for a file of 8 bits, whose bytes are indices into a
    // palette and not brightness. For 16 bits the masks decide: a file with 5 bits of green is
    // converted for a memory with 6.
    const bool isAlike = format.bitsPerPixel == layout.bits && !layout.grey &&
                         (hasColors ? format == Format(layout.bits, layout.red, layout.green, layout.blue)
                                    : header.compression == 0);
    if (!IsPlainFormat(memory.pixelFormat) || (!hasColors && !isAlike))
        throw FileError{kStatusNotSupported};

    LineConverter convert(file, header, layout);
    const size_t pitch = format.Pitch(uint32_t(header.width));
    for (int32_t i = 0; i < height; ++i) {
        const uint8_t* from = file.data() + header.pixels + i * pitch;
        uint8_t* to = LineOf(memory, header.height > 0 ? height - 1 - i : i);
        if (isAlike)
            std::memcpy(to, from, size_t(header.width) * header.bitCount / 8);
        else
            convert(from, to);
    }
}

void DescribeBmp(std::span<const uint8_t> file, ImageMemoryDescriptor& image)
{
    const BmpHeader header = ReadHeader(file);
    if (header.height == 0) // no memory can be made for it
        throw FileError{kStatusRefused};
    // Files say 16 bits for both kinds, so the green mask has to tell them apart: 0x3E0 has 5
    // bits, 0x7E0 would have 6.
    const bool has15Bits = header.bitCount == 16 && FormatOf(file, header).green == kGreenOf15Bits;
    image.width = header.width;
    image.height = std::abs(header.height);
    image.bitsPerPixel = has15Bits ? 15 : header.bitCount;
    // 8 bits are described as grey even if the palette has colours, which DecodeBmp then turns
    // into brightness. Other fields of the descriptor aren't touched.
    image.pixelFormat = header.bitCount == 8 ? kGrey8Format : kBgrFormat;
}

Bytes EncodeRaw(const ImageMemoryDescriptor& memory)
{
    // Works on a copy, because the fields cleared next, such as the address, mean something only
    // while this memory exists.
    ImageMemoryDescriptor header = memory;
    header.size = 0;
    header.memoryId = 0;
    header.address = nullptr;
    Bytes file;
    Append(file, header);
    // Takes the pixels as one run from the address, without padding or a change of order.
    const size_t bytes = size_t(memory.width) * memory.height * memory.BytesPerPixel();
    file.insert(file.end(), memory.address, memory.address + bytes);
    return file;
}
