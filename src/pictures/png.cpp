/*
 * Turns image memories into PNG files and back with libpng, and works out from a file's header
 * which memory would suit it. For writing, LayoutOf maps the pixel format to a colour type and
 * depth, and lines go to libpng directly or through a buffer that unpacks them. For reading,
 * Reader checks the signature and header, then the transformations are chosen by the memory's
 * depth, and the memory is changed only after the whole picture has been decoded. Samples of 10 or
 * 12 bits are stretched to 16 in the file, with their true depth noted in its sBIT chunk.
 * Failures, libpng's included, leave as FileError, and destructors free libpng's objects.
 */
#include "pictures/image_formats.h"

#include "oslib/one_of.h"

#include <png.h>

#include <algorithm>
#include <cstring>

namespace {

// Tells whether libpng can work on pixels laid out as in memory or needs UnpackLine to split
// packed words into separate samples first.
enum class Source
{
    Memory,
    Bits555,
    Bits565,
    Bits10, // three in 32 bits
};

struct Layout
{
    // The depth is that of the file's samples, while significant counts the bits that carry
    // something: a 12-bit grey image has 16 and 12.
    int colorType, bitDepth;
    int significant;
    Source source = Source::Memory;
    int significantGreen = 0; // 0: as the others
};

// Picks by bits per pixel first and then, where one size has several meanings, by format. A pair
// that isn't listed ends in the exception at the bottom.
Layout LayoutOf(const ImageMemoryDescriptor& memory)
{
    const uint32_t format = memory.pixelFormat;
    switch (memory.bitsPerPixel) {
    case 8:
        return {PNG_COLOR_TYPE_GRAY, 8, 8};
    case 10:
    case 12:
        return {PNG_COLOR_TYPE_GRAY, 16, memory.bitsPerPixel};
    case 15:
        if (IsOneOf(format, {kRgbFormat, kBgrFormat}))
            return {PNG_COLOR_TYPE_RGB, 8, 5, Source::Bits555};
        break;
    case 16:
        if (IsOneOf(format, {kRaw16Format, kMono16Format}))
            return {PNG_COLOR_TYPE_GRAY, 16, 16};
        if (IsOneOf(format, {kMono12Format, kRaw12Format}))
            return {PNG_COLOR_TYPE_GRAY, 16, 12};
        if (IsOneOf(format, {kMono10Format, kRaw10Format}))
            return {PNG_COLOR_TYPE_GRAY, 16, 10};
        // Green has one bit more than red and blue, hence the extra 6.
        if (IsOneOf(format, {kRgbFormat, kBgrFormat}))
            return {PNG_COLOR_TYPE_RGB, 8, 5, Source::Bits565, 6};
        break;
    case 24:
        return {PNG_COLOR_TYPE_RGB, 8, 8};
    case 32:
        if (IsOneOf(format, {kRgb10PackedFormat, kBgr10PackedFormat}))
            return {PNG_COLOR_TYPE_RGB, 16, 10, Source::Bits10};
        if (IsOneOf(format, {kRgbFormat, kBgrFormat, kRgbyFormat, kBgryFormat}))
            return {PNG_COLOR_TYPE_RGB_ALPHA, 8, 8};
        break;
    case 48:
        if (IsOneOf(format, {kRgb12Format, kBgr12Format}))
            return {PNG_COLOR_TYPE_RGB, 16, 12};
        if (IsOneOf(format, {kBgr10Format, kRgb10Format}))
            return {PNG_COLOR_TYPE_RGB, 16, 10};
        break;
    case 64:
        return {PNG_COLOR_TYPE_RGB_ALPHA, 16, 12};
    }
    throw FileError{kStatusNotSupported};
}

bool IsBlueFirst(const ImageMemoryDescriptor& memory)
{
    // A memory without a format counts as blue first. For grey pictures the answer makes no
    // difference, as libpng has no colours to swap there.
    return IsOneOf(memory.pixelFormat, {kNoFormat, kBgrFormat, kBgryFormat, kBgr10PackedFormat, kBgr12Format,
                                        kBgra12Format, kBgr10Format});
}

png_color_8 SignificantBits(const Layout& layout)
{
    // Each field is filled, and libpng uses those that fit the colour type.
    const auto bits = png_byte(layout.significant);
    const auto green = png_byte(layout.significantGreen ? layout.significantGreen : layout.significant);
    return {.red = bits, .green = green, .blue = bits, .gray = bits, .alpha = bits};
}

// Samples of one pixel, lowest bits first, each as wide as the file's.
template <class Pixel, class Sample, int... Bits>
void UnpackLine(const uint8_t* from, int32_t width, uint8_t* to, bool inHighBits)
{
    for (int32_t x = 0; x < width; ++x) {
        Pixel pixel;
        // Copied, because lines needn't be aligned for the pixel type.
        std::memcpy(&pixel, from + x * sizeof pixel, sizeof pixel);
        for (int bits : {Bits...}) {
            // Samples for 8-bit files move to the top here: 31 of 5 bits becomes 248. Those of 10
            // bits stay low, because png_set_shift raises them later; shifting here too would do
            // it twice.
            const auto sample = Sample((pixel & ((1u << bits) - 1)) << (inHighBits ? 8 - bits : 0));
            std::memcpy(to, &sample, sizeof sample);
            to += sizeof sample;
            pixel = Pixel(pixel >> bits);
        }
    }
}

// 32-bit pictures that were loaded from a file have 255 in every fourth byte, images of cameras 0. An image
// that was taken over such a picture has both, because not every conversion writes these bytes in the columns
// at the edges. Lines that differ are a mask of the application's own.
bool IsOpaque(const ImageMemoryDescriptor& memory)
{
    // Each line is held against the first. Columns may differ from one another, so a 0 at the left
    // edge beside 255 elsewhere still passes, as long as it runs down the whole picture.
    const uint8_t* const first = LineOf(memory, 0);
    for (int32_t y = 0; y < memory.height; ++y) {
        const uint8_t* const line = LineOf(memory, y);
        for (int32_t fourth = 3; fourth < 4 * memory.width; fourth += 4)
            if (!IsOneOf(line[fourth], {0, 255}) || line[fourth] != first[fourth])
                return false;
    }
    return true;
}

void CopyOpaque(const uint8_t* from, int32_t width, uint8_t* to)
{
    std::copy_n(from, 4 * size_t(width), to);
    // The file gets 255, PNG's value for opaque, which is why EncodePng doesn't turn the alpha
    // round in this case.
    for (int32_t x = 0; x < width; ++x)
        to[4 * x + 3] = 255;
}

int CompressionLevel(int32_t quality)
{
    // A higher quality means less compression, and no pixel changes either way: 20 gives level 9,
    // 95 gives 2, 100 to 109 give 1. Outside that range the level is 0, which stores without
    // compressing.
    return quality < 20 || quality >= 110 ? 0 : 11 - quality / 10;
}

[[noreturn]] void Throw(png_structp, png_const_charp)
{
    // libpng doesn't allow its error function to return, so the way out is an exception.
    throw FileError{kStatusRefused};
}

void Ignore(png_structp, png_const_charp) {} // else warnings go to the standard error

struct Writer
{
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, Throw, Ignore);
    // Null as well when the first object couldn't be made, so callers need to check info alone.
    png_infop info = png ? png_create_info_struct(png) : nullptr;

    ~Writer() { png_destroy_write_struct(&png, &info); }
};

struct ReadObjects // freed also when the header is damaged
{
    ~ReadObjects() { png_destroy_read_struct(&png, &info, nullptr); }

    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, Throw, Ignore);
    png_infop info = png ? png_create_info_struct(png) : nullptr;
};

// The libpng objects sit in the base because this constructor can throw. The destructor of a
// half-built Reader wouldn't run, but that of its finished base does.
struct Reader : ReadObjects
{
    explicit Reader(std::span<const uint8_t> file) : rest(file)
    {
        // The signature is looked at, not consumed: rest still starts at the first byte, because
        // png_read_info wants to read the signature itself.
        if (file.size() < 8 || png_sig_cmp(file.data(), 0, 8) != 0)
            throw FileError{kStatusRefused};
        if (!info)
            throw FileError{kStatusNoMemory};
        // libpng keeps this pointer for later reads, so a Reader has to stay where it was built.
        png_set_read_fn(png, this, [](png_structp png, png_bytep to, size_t size) {
            auto& rest = static_cast<Reader*>(png_get_io_ptr(png))->rest;
            if (size > rest.size())
                png_error(png, "too short");
            std::memcpy(to, rest.data(), size);
            rest = rest.subspan(size);
        });
        png_read_info(png, info);
    }

    // For example 3 channels of 16 bits make 48. Ask before png_read_update_info, which changes
    // these values to those after the transformations.
    int BitsPerPixel() const { return png_get_channels(png, info) * png_get_bit_depth(png, info); }
    bool IsGreyWithAlpha() const { return png_get_color_type(png, info) == PNG_COLOR_TYPE_GRAY_ALPHA; }

    int SignificantBits() const // of samples of 16 bits; libpng has those of grey ones as green, too
    {
        png_color_8* significant = nullptr;
        return png_get_sBIT(png, info, &significant) ? significant->green : 16;
    }

    std::span<const uint8_t> rest;
};

// The file's pixels become those of the memory.
void ConvertTo(int32_t bitsPerPixel, Reader& file)
{
    // The type is read before anything is set up. A palette has the colour bit, so it isn't taken
    // for grey. libpng applies the transformations in an order of its own, whatever the order of
    // the calls.
    const int colorType = png_get_color_type(file.png, file.info);
    const bool hasAlpha = colorType & PNG_COLOR_MASK_ALPHA;
    const bool isGrey = !(colorType & PNG_COLOR_MASK_COLOR);
    if (png_get_bit_depth(file.png, file.info) == 16)
        png_set_strip_16(file.png);
    // Palettes become RGB and grey of fewer than 8 bits becomes 8, so that what follows meets
    // whole bytes.
    png_set_expand(file.png);
    // The filler is 255 in each fourth byte. Alpha isn't inverted on this path, unlike in the two
    // functions for deep samples.
    if (bitsPerPixel == 32 && !hasAlpha)
        png_set_filler(file.png, 0xFFFF, PNG_FILLER_AFTER);
    if (bitsPerPixel != 32)
        png_set_strip_alpha(file.png);
    // The 1 makes libpng accept coloured pixels silently, and the negative weights choose its own
    // defaults.
    if (bitsPerPixel == 8 && !isGrey)
        png_set_rgb_to_gray_fixed(file.png, 1, -1, -1);
    if (bitsPerPixel != 8 && isGrey)
        png_set_gray_to_rgb(file.png);
}

// For a memory that has held no image yet: the file says how many bits its samples have.
bool IsAsDeepAsNewMemory(const Reader& file, const ImageMemoryDescriptor& memory)
{
    // Grey with alpha at 8 bits each also counts 16 bits and would otherwise pass for plain 16-bit
    // grey.
    return memory.pixelFormat == kNoFormat && memory.bitsPerPixel == file.BitsPerPixel() &&
           !file.IsGreyWithAlpha();
}

void TakeSamplesAsSaved(Reader& file)
{
    png_color_8* significant = nullptr;
    // Undoes the stretching: with 12 significant bits 65535 becomes 4095 again. Without the chunk
    // the samples keep their 16 bits.
    if (png_get_sBIT(file.png, file.info, &significant))
        png_set_shift(file.png, significant);
    // PNG stores the high byte first, the memory the low one.
    png_set_swap(file.png);
    png_set_invert_alpha(file.png);
}

// Other memories with more than 8 bits a sample take only files of their own kind.
void TakeDeepSamples(const Layout& layout, Reader& file)
{
    // Colour type and depth must agree exactly, and packed memories are refused because nothing
    // here packs samples again.
    if (layout.source != Source::Memory || layout.colorType != png_get_color_type(file.png, file.info) ||
        layout.bitDepth != png_get_bit_depth(file.png, file.info))
        throw FileError{kStatusNotSupported};
    const png_color_8 significant = SignificantBits(layout);
    // The memory's depth decides, not the file's sBIT: a 12-bit memory takes the upper 12 of the
    // 16 bits.
    png_set_shift(file.png, &significant);
    png_set_swap(file.png);
    png_set_invert_alpha(file.png);
}

uint32_t GreyFormat(int significantBits)
{
    return significantBits == 10 ? kMono10Format : significantBits == 12 ? kMono12Format : kMono16Format;
}

}

Bytes EncodePng(const ImageMemoryDescriptor& memory, int32_t quality)
{
    if (IsOneOf(memory.pixelFormat, {kUyvyFormat, kCbYCrYFormat, kPlanarFormat}) ||
        memory.pixelFormat >= kJpegFormat)
        throw FileError{kStatusInvalidParameter};
    const Layout layout = LayoutOf(memory);
    // Six bytes a pixel are enough for the widest use, three 16-bit samples unpacked from 30 bits.
    Bytes file, line(size_t(memory.width) * 6);
    Writer writer;
    if (!writer.info)
        throw FileError{kStatusNoMemory};
    png_set_write_fn(
        writer.png, &file,
        [](png_structp png, png_bytep data, size_t size) {
            auto& file = *static_cast<Bytes*>(png_get_io_ptr(png));
            file.insert(file.end(), data, data + size);
        },
        nullptr);
    png_set_compression_level(writer.png, CompressionLevel(quality));
    png_set_IHDR(writer.png, writer.info, memory.width, memory.height, layout.bitDepth, layout.colorType,
                 PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    const png_color_8 significant = SignificantBits(layout);
    // Has to be set before png_write_info, which writes the chunks of the header.
    png_set_sBIT(writer.png, writer.info, &significant);
    const bool isOpaque =
        layout.colorType == PNG_COLOR_TYPE_RGB_ALPHA && layout.bitDepth == 8 && IsOpaque(memory);
    if (!isOpaque)
        png_set_invert_alpha(writer.png); // 0 in memory is opaque
    png_write_info(writer.png, writer.info);
    if (layout.bitDepth == 16) {
        // Stretches samples over all 16 bits by repeating their bits, so 1023 of 10 bits becomes
        // 65535 and white stays white.
        png_set_shift(writer.png, &significant);
        png_set_swap(writer.png);
    }
    if (IsBlueFirst(memory))
        png_set_bgr(writer.png);

    for (int32_t y = 0; y < memory.height; ++y) {
        const uint8_t* row = LineOf(memory, y);
        if (layout.source == Source::Bits555)
            UnpackLine<uint16_t, uint8_t, 5, 5, 5>(row, memory.width, line.data(), true);
        else if (layout.source == Source::Bits565)
            UnpackLine<uint16_t, uint8_t, 5, 6, 5>(row, memory.width, line.data(), true);
        else if (layout.source == Source::Bits10)
            UnpackLine<uint32_t, uint16_t, 10, 10, 10>(row, memory.width, line.data(), false);
        else if (isOpaque)
            CopyOpaque(row, memory.width, line.data());
        png_write_row(writer.png, layout.source == Source::Memory && !isOpaque ? row : line.data());
    }
    png_write_end(writer.png, writer.info);
    return file;
}

void DecodePng(std::span<const uint8_t> file, const ImageMemoryDescriptor& memory)
{
    Reader reader(file);
    const int32_t width = int32_t(png_get_image_width(reader.png, reader.info));
    const int32_t height = int32_t(png_get_image_height(reader.png, reader.info));
    // A smaller picture is fine and lands in the upper left corner; what lies beside and below it
    // keeps its content.
    if (width > memory.width || height > memory.height)
        throw FileError{kStatusFailed};
    if (IsBlueFirst(memory))
        png_set_bgr(reader.png);
    if (memory.bitsPerPixel == 8 || memory.bitsPerPixel == 24 || memory.bitsPerPixel == 32)
        ConvertTo(memory.bitsPerPixel, reader);
    else if (IsAsDeepAsNewMemory(reader, memory))
        TakeSamplesAsSaved(reader);
    else
        TakeDeepSamples(LayoutOf(memory), reader);
    // This and the transformations have to be set before png_read_update_info, because the bytes
    // per line asked for next are those after the conversion.
    png_set_interlace_handling(reader.png);
    png_read_update_info(reader.png, reader.info);
    const size_t lineBytes = png_get_rowbytes(reader.png, reader.info);
    if (lineBytes > memory.pitch)
        throw FileError{kStatusNotSupported};

    // Decoding goes to a buffer first. If the file turns out damaged halfway, the exception leaves
    // the memory untouched.
    Bytes pixels(lineBytes * height);
    std::vector<png_bytep> rows(height);
    for (int32_t y = 0; y < height; ++y)
        rows[y] = pixels.data() + y * lineBytes;
    png_read_image(reader.png, rows.data());
    png_read_end(reader.png, nullptr);
    for (int32_t y = 0; y < height; ++y)
        std::memcpy(LineOf(memory, y), rows[y], lineBytes);
}

void DescribePng(std::span<const uint8_t> file, ImageMemoryDescriptor& image)
{
    Reader reader(file);
    const int colorType = png_get_color_type(reader.png, reader.info);
    const int bits = reader.BitsPerPixel();
    uint32_t format = kNoFormat;
    if (colorType == PNG_COLOR_TYPE_GRAY && bits == 8)
        format = kGrey8Format;
    else if (colorType == PNG_COLOR_TYPE_GRAY && bits == 16)
        format = GreyFormat(reader.SignificantBits());
    else if ((colorType == PNG_COLOR_TYPE_RGB && bits == 24) ||
             (colorType == PNG_COLOR_TYPE_RGB_ALPHA && bits == 32))
        format = kBgrFormat;
    else if (colorType == PNG_COLOR_TYPE_RGB && bits == 48)
        format = reader.SignificantBits() == 10 ? kBgr10Format : kBgr12Format;
    else
        throw FileError{kStatusNotSupported};

    // A damaged header must not cost gigabytes of memory.
    constexpr uint64_t kBestCompression = 1032;
    const uint32_t height = png_get_image_height(reader.png, reader.info);
    // A file of 1000 bytes may describe up to 1,032,000 bytes of pixels. The product is taken in
    // 64 bits, as a damaged header could overflow 32.
    if (uint64_t{png_get_rowbytes(reader.png, reader.info)} * height > kBestCompression * file.size())
        throw FileError{kStatusRefused};
    // Written after the last check, so a refused file leaves the description as it was.
    image.width = int32_t(png_get_image_width(reader.png, reader.info));
    image.height = int32_t(height);
    image.bitsPerPixel = bits;
    image.pixelFormat = format;
}
