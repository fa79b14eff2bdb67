/*
 * Turns image memory into BMP or raw file bytes and reads BMP back. Both BMP readers go through
 * ReadHeader, which refuses a file whose lines would reach past its end, so the copying after it
 * needs no further check of the file size. DescribeBmp gives the size and format that memory needs
 * for an image, and DecodeBmp fills such memory. Failures are thrown as FileError.
 */
#include "files/image_formats.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

#pragma pack(push, 1)
// Copied to and from the file as raw bytes, so member order, widths and packing are the format
// itself. Unpacked, fileSize would move from offset 2 to 4.
struct BmpHeader
{
    uint16_t signature = 0x4D42; // "BM"
    uint32_t fileSize = 0;       // without what fills up the lines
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

// BMP lines take a multiple of four bytes: 5 pixels of 24 bits are 15 bytes, padded to 16.
size_t PaddedTo4(size_t bytes)
{
    return (bytes + 3) / 4 * 4;
}

template <class T>
void Append(Bytes& bytes, const T& value)
{
    const size_t end = bytes.size();
    bytes.resize(end + sizeof value);
    std::memcpy(bytes.data() + end, &value, sizeof value);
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
    // INT32_MIN has no positive counterpart, so std::abs of it would be undefined. A height of 0
    // passes here; DescribeBmp refuses it, while DecodeBmp then copies nothing.
    if (header.signature != expected.signature || header.width < 1 || header.height == INT32_MIN ||
        !isKnownDepth || (header.compression != 0 && header.compression != kMasks) ||
        header.pixels < sizeof header)
        throw FileError{kStatusRefused};
    // The padding of the last line counts too, so a file that ends before it is refused.
    const uint64_t lineBytes = PaddedTo4(size_t(header.width) * header.bitCount / 8);
    if (header.pixels + lineBytes * std::abs(header.height) > file.size())
        throw FileError{kStatusRefused};
    return header;
}

}

Bytes EncodeBmp(const ImageMemoryDescriptor& memory)
{
    if (!IsPlainFormat(memory.pixelFormat))
        throw FileError{kStatusInvalidParameter};
    const PixelLayout layout = GetPixelLayout(memory.bitsPerPixel, memory.pixelFormat);
    const size_t lineBytes = size_t(memory.width) * memory.BytesPerPixel();
    Bytes extra;
    // Grey gets 256 table entries of four bytes, such as 0x00808080 for 128, so the pixels start
    // at 54 + 1024 = 1078. Masks put them at 54 + 12 = 66.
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
    header.imageSize = uint32_t(lineBytes * memory.height);
    header.colorsUsed = header.colorsImportant = layout.grey ? 256 : 0;
    header.pixels = uint32_t(sizeof header + extra.size());
    header.fileSize = header.pixels + header.imageSize;

    Bytes file;
    file.reserve(header.pixels + PaddedTo4(lineBytes) * memory.height);
    Append(file, header);
    file.insert(file.end(), extra.begin(), extra.end());
    // The height is written as positive, which means that the bottom line comes first.
    for (int32_t line = memory.height - 1; line >= 0; --line) {
        const uint8_t* start = LineOf(memory, line);
        file.insert(file.end(), start, start + lineBytes);
        file.resize(file.size() + PaddedTo4(lineBytes) - lineBytes);
    }
    return file;
}

void DecodeBmp(std::span<const uint8_t> file, const ImageMemoryDescriptor& memory)
{
    const BmpHeader header = ReadHeader(file);
    const size_t lineBytes = size_t(header.width) * header.bitCount / 8;
    const int32_t height = std::abs(header.height);
    // A smaller image leaves the rest of the memory as it was. Pixels are copied unconverted, so
    // the memory must have the file's format.
    if (header.width > memory.width || height > memory.height || lineBytes > memory.pitch)
        throw FileError{kStatusTooLarge};
    const uint8_t* from = file.data() + header.pixels;
    for (int32_t i = 0; i < height; ++i, from += PaddedTo4(lineBytes))
        std::memcpy(LineOf(memory, header.height > 0 ? height - 1 - i : i), from, lineBytes);
}

void DescribeBmp(std::span<const uint8_t> file, ImageMemoryDescriptor& image)
{
    const BmpHeader header = ReadHeader(file);
    if (header.height == 0) // no memory can be made for it
        throw FileError{kStatusRefused};
    uint32_t masks[3] = {0, kGreenOf15Bits, 0}; // a file without masks has 15 bits
    // ReadHeader ensures only the 54 bytes of the header; the masks need 12 more.
    if (header.compression == kMasks && file.size() >= sizeof header + sizeof masks)
        std::memcpy(masks, file.data() + sizeof header, sizeof masks);
    image.width = header.width;
    image.height = std::abs(header.height);
    // The green mask tells 15 from 16 bits: 0x3E0 has five bits set, while a mask of six, 0x7E0,
    // leaves 16.
    image.bitsPerPixel = header.bitCount == 16 && masks[1] == kGreenOf15Bits ? 15 : header.bitCount;
    image.pixelFormat = header.bitCount == 8 ? kGrey8Format : kBgrFormat;
}

Bytes EncodeRaw(const ImageMemoryDescriptor& memory)
{
    // Works on a copy, so the caller's descriptor keeps its address, which would mean nothing in a
    // file.
    ImageMemoryDescriptor header = memory;
    header.size = 0;
    header.memoryId = 0;
    header.address = nullptr;
    Bytes file;
    Append(file, header);
    const size_t bytes = size_t(memory.width) * memory.height * memory.BytesPerPixel();
    file.insert(file.end(), memory.address, memory.address + bytes);
    return file;
}
