/*
 * Converts between image memory and JPEG data with libjpeg, line by line. Both decoders set the
 * output colour space, call Start, and then hand each line to StoreLine, which widens or
 * rearranges its samples for the memory. DecodeJpeg unpacks the whole picture before it touches
 * the memory, while Decompress writes a camera's frame straight into its target. Failures travel
 * as exceptions, which Decompress turns into a status for its caller.
 */
#include "img/jpeg_reader.h"
#include "pictures/image_file.h"
#include "pictures/image_formats.h"

#include <vyra/vyra.h>

#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include <jpeglib.h>

namespace {

// Frees the library's state and the output buffer on every way out, exceptions included. The
// library keeps the addresses of bytes and size, so an object must stay where it was made.
struct Compressor
{
    Compressor()
    {
        // Set before jpeg_create_compress, which may itself report an error.
        jpeg.err = UseExceptions(errors);
        jpeg_create_compress(&jpeg);
        jpeg_mem_dest(&jpeg, &bytes, &size);
    }
    ~Compressor()
    {
        jpeg_destroy_compress(&jpeg);
        // The library allocates this buffer with malloc, as bytes was null when jpeg_mem_dest got
        // it.
        std::free(bytes);
    }

    jpeg_error_mgr errors;
    jpeg_compress_struct jpeg{};
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
};

// The fourth byte of 32-bit pixels: opaque in pictures from files, left alone in those of cameras.
enum class FourthByte
{
    Opaque,
    Kept
};

void StoreGrey(std::span<const uint8_t> line, uint8_t* to, int bytesPerPixel, FourthByte fourth)
{
    for (uint8_t grey : line) {
        // One byte for 8-bit pixels, else the same value for all three colours: grey 90 becomes 90
        // 90 90, and 255 where a fourth byte is made opaque.
        std::memset(to, grey, std::min(bytesPerPixel, 3));
        if (bytesPerPixel == 4 && fourth == FourthByte::Opaque)
            to[3] = 255;
        to += bytesPerPixel;
    }
}

void StoreBgr32(std::span<const uint8_t> line, uint8_t* to, FourthByte fourth)
{
    for (size_t i = 0; i + 2 < line.size(); i += 3, to += 4) {
        std::memcpy(to, &line[i], 3);
        if (fourth == FourthByte::Opaque)
            to[3] = 255;
    }
}

// Y0 Cb0 Cr0 Y1 Cb1 Cr1 becomes Cb1 Y0 Cr0 Y1.
void StoreCbYCrY(std::span<const uint8_t> line, uint8_t* to)
{
    // Six bytes become four, as two pixels share one Cb and one Cr; these are picked, not
    // averaged.
    for (size_t i = 0; i + 5 < line.size(); i += 6) {
        *to++ = line[i + 4];
        *to++ = line[i];
        *to++ = line[i + 2];
        *to++ = line[i + 3];
    }
    // With 3 pixels a line has 9 bytes: the loop takes 6, and the last pixel gives byte 7, its Cb,
    // and then byte 6, its Y.
    if (line.size() % 6 != 0) { // a last pixel without a neighbour
        *to++ = line[line.size() - 2];
        *to++ = line[line.size() - 3];
    }
}

void StoreLine(std::span<const uint8_t> line, int components, uint8_t* to, int bytesPerPixel,
               FourthByte fourth)
{
    // Grey comes first because it fits several pixel sizes. Lines that reach the plain copy
    // already have the memory's order of colours, chosen through the output colour space.
    if (components == 1)
        StoreGrey(line, to, bytesPerPixel, fourth);
    else if (bytesPerPixel == 4)
        StoreBgr32(line, to, fourth);
    else if (bytesPerPixel == 2)
        StoreCbYCrY(line, to);
    else
        std::memcpy(to, line.data(), line.size());
}

J_COLOR_SPACE ColorOrderOf(const ImageMemoryDescriptor& memory)
{
    return IsRedFirstFormat(memory.pixelFormat) ? JCS_EXT_RGB : JCS_EXT_BGR;
}

}

Bytes EncodeJpeg(const ImageMemoryDescriptor& memory, int32_t quality)
{
    const bool isGrey = memory.bitsPerPixel == 8;
    if (!IsPlainFormat(memory.pixelFormat) || quality < 0 || quality > 100)
        throw FileError{kStatusInvalidParameter};
    if (!isGrey && memory.bitsPerPixel != 24)
        throw FileError{kStatusNotSupported};
    Compressor file;
    file.jpeg.image_width = memory.width;
    file.jpeg.image_height = memory.height;
    file.jpeg.input_components = isGrey ? 1 : 3;
    file.jpeg.in_color_space = isGrey ? JCS_GRAYSCALE : ColorOrderOf(memory);
    // Works from in_color_space, so that must be set by now; it also resets the quality, which
    // therefore follows.
    jpeg_set_defaults(&file.jpeg);
    // Quality 0 is allowed and means the default of 75.
    jpeg_set_quality(&file.jpeg, quality ? quality : kDefaultQuality, false);
    jpeg_start_compress(&file.jpeg, true);
    for (int32_t y = 0; y < memory.height; ++y) {
        JSAMPROW row = LineOf(memory, y);
        jpeg_write_scanlines(&file.jpeg, &row, 1);
    }
    jpeg_finish_compress(&file.jpeg);
    // Pointer and size are final only after jpeg_finish_compress. The bytes are copied because
    // file frees its buffer on return.
    return Bytes(file.bytes, file.bytes + file.size);
}

void DecodeJpeg(std::span<const uint8_t> bytes, const ImageMemoryDescriptor& memory)
{
    JpegReader file(bytes);
    const auto width = int32_t(file.jpeg.image_width), height = int32_t(file.jpeg.image_height);
    // A smaller picture is welcome: it goes to the upper left corner, and the rest of the memory
    // keeps its contents.
    if (width > memory.width || height > memory.height)
        throw FileError{kStatusTooLarge};
    // Has to happen before Start. Grey pictures keep their single component.
    if (file.jpeg.out_color_space == JCS_RGB)
        file.jpeg.out_color_space = ColorOrderOf(memory);
    file.Start();
    const int components = file.jpeg.output_components;
    const int bytesPerPixel = int(memory.BytesPerPixel());
    const bool canStore = memory.bitsPerPixel == 32 || memory.bitsPerPixel == 24 ||
                          (memory.bitsPerPixel == 8 && components == 1);
    if (!canStore || (components != 1 && components != 3))
        throw FileError{kStatusNotSupported};

    const size_t lineBytes = size_t(width) * components;
    Bytes pixels;
    // Unpacked here first, so that damaged data, which throws on the way, leaves the memory as it
    // was.
    pixels.reserve(lineBytes * height);
    for (int32_t y = 0; y < height; ++y) {
        const auto line = file.NextLine();
        pixels.insert(pixels.end(), line.begin(), line.end());
    }
    jpeg_finish_decompress(&file.jpeg);
    for (int32_t y = 0; y < height; ++y)
        StoreLine({&pixels[y * lineBytes], lineBytes}, components, LineOf(memory, y), bytesPerPixel,
                  FourthByte::Opaque);
}

void DescribeJpeg(std::span<const uint8_t> bytes, ImageMemoryDescriptor& image)
{
    JpegReader file(bytes);
    const J_COLOR_SPACE space = file.jpeg.out_color_space;
    if (space != JCS_GRAYSCALE && space != JCS_RGB)
        throw FileError{kStatusNotSupported};

    // A damaged header must not cost gigabytes of memory. Huffman codes take a bit or more for 8 x 8 pixels.
    constexpr uint64_t kMostPixelsInAByte = 8 * DCTSIZE2;
    const uint64_t pixels = uint64_t{file.jpeg.image_width} * file.jpeg.image_height;
    // At 512 pixels a byte, a file of 1000 bytes may claim 512,000 pixels, so 1000 x 1000 is
    // refused. Arithmetic coding can take less than a bit for a block, so the limit does not hold
    // there.
    if (!file.jpeg.arith_code && pixels > kMostPixelsInAByte * bytes.size())
        throw FileError{kStatusRefused};
    image.width = int32_t(file.jpeg.image_width);
    image.height = int32_t(file.jpeg.image_height);
    image.bitsPerPixel = file.jpeg.num_components * 8;
    image.pixelFormat = space == JCS_GRAYSCALE ? kGrey8Format : kBgrFormat;
}

NtStatus Decompress(std::span<const uint8_t> frame, const ImageMemoryDescriptor& target, uint32_t colorMode)
{
    struct Format
    {
        uint32_t colorMode;
        int bytesPerPixel;
        J_COLOR_SPACE space;
    };
    constexpr Format formats[] = {{VY_CM_BGRA8_PACKED, 4, JCS_EXT_BGR},
                                  {VY_CM_BGR8_PACKED, 3, JCS_EXT_BGR},
                                  {VY_CM_CBYCRY_PACKED, 2, JCS_YCbCr}};
    // The colour mode alone sets the size of a pixel here; the target's bitsPerPixel is not
    // consulted.
    const Format* format = nullptr;
    for (const Format& candidate : formats)
        if (candidate.colorMode == colorMode)
            format = &candidate;
    if (!format)
        return kStatusInvalidParameter;
    try {
        JpegReader jpeg(frame);
        const bool isGrey = jpeg.jpeg.num_components == 1;
        // A grey frame has no Cb and Cr for StoreCbYCrY to take.
        if (isGrey && format->bytesPerPixel == 2)
            return kStatusNotSupported;
        if (!isGrey)
            jpeg.jpeg.out_color_space = format->space;
        jpeg.Start();
        // A line must fit the pitch: 1000 pixels of 4 bytes need 4000.
        if (jpeg.jpeg.output_width * size_t(format->bytesPerPixel) > target.pitch ||
            int32_t(jpeg.jpeg.output_height) > target.height)
            return kStatusNoMemory;
        // Goes directly into the target, so lines stored before an error stay there.
        for (uint32_t y = 0; y < jpeg.jpeg.output_height; ++y)
            StoreLine(jpeg.NextLine(), jpeg.jpeg.output_components, LineOf(target, y), format->bytesPerPixel,
                      FourthByte::Kept);
        jpeg_finish_decompress(&jpeg.jpeg);
        return kStatusSuccess;
    } catch (const FileError& error) {
        return error.status;
    } catch (const std::bad_alloc&) {
        return kStatusNoMemory;
    }
}
