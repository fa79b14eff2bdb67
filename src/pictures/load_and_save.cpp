// Loading and saving image memories. What the file formats can't hold goes through a copy in 24-bit colour.
#include "base/errors.h"
#include "base/file_bytes.h"
#include "pictures/image_file.h"
#include "pictures/image_formats.h"
#include "pictures/image_memory.h"
#include "platform/dialogs.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

namespace {

// The order counts: AskForName casts the chosen index to ImageFileType and takes the last entry
// for formats that go into PNG files only.
const platform::Filter kFilters[] = {
    {"Bitmap Format (*.BMP)", "*.bmp"},
    {"JPEG Format (*.JPG)", "*.jpg"},
    {"PNG Format (*.PNG)", "*.png"},
};

bool IsForPngOnly(uint32_t pixelFormat)
{
    // A range of numbers with both ends included, so the result depends on how the pixel formats
    // are numbered.
    return pixelFormat >= kRgbyFormat && pixelFormat <= kRgb10Format;
}

bool CanBeLoaded(uint32_t pixelFormat)
{
    return pixelFormat != kUyvyFormat && pixelFormat != kJpegFormat &&
           (pixelFormat < kRgbyFormat || pixelFormat > kPlanarFormat);
}

struct Bgr
{
    uint8_t blue, green, red;
};

Bgr Grey(uint32_t value)
{
    return {uint8_t(value), uint8_t(value), uint8_t(value)};
}

uint8_t Clamped(double value)
{
    // Clamping has to come before the cast, which would wrap: 260 would become 4 instead of 255.
    return uint8_t(std::lround(std::clamp(value, 0.0, 255.0)));
}

Bgr FromYuv(bool fullRange, int y, int u, int v)
{
    if (fullRange)
        return {Clamped(y + 1.732 * (u - 127)), Clamped(y - 0.336 * (u - 127) - 0.698 * (v - 127)),
                Clamped(y + 1.371 * (v - 127))};
    // The brightness is cut to its range before the colours are added. So y = 10 counts as black
    // just like y = 16, and a grey pixel with y = 235 gets 254.9, rounded to 255.
    const double luma = std::clamp(1.164 * (y - 16), 0.0, 255.0);
    return {Clamped(luma + 2.018 * (u - 128)), Clamped(luma - 0.813 * (v - 128) - 0.391 * (u - 128)),
            Clamped(luma + 1.596 * (v - 128))};
}

// U Y V Y: a pixel takes the colour sample beside its brightness and the next one; the last the one before.
void ConvertYuvLine(const uint8_t* from, std::span<Bgr> to, bool fullRange)
{
    constexpr int kNoColor = 128;
    for (size_t x = 0; x < to.size(); ++x, from += 2) {
        // Even pixels stand on a U and find V two bytes on, odd ones the other way round. In a
        // line of 4, pixel 3 would look past the end, so it takes the U of pixel 2 from behind. A
        // line of one pixel has no second sample and gets the neutral 128.
        const int other = x + 1 < to.size() ? from[2] : x > 0 ? from[-2] : kNoColor;
        to[x] = x % 2 == 0 ? FromYuv(fullRange, from[1], from[0], other)
                           : FromYuv(fullRange, from[1], other, from[0]);
    }
}

// These keep the order of the colours.
using PixelConversion = Bgr (*)(const uint8_t* pixel);

template <int Bits>
uint8_t HighestOfWord(const uint8_t* word)
{
    // The sample fills the low bits of a word with its low byte first. With 10 bits 0x3FF is
    // shifted by 2 and gives 255; with 12 bits 0xABC gives 0xAB.
    return uint8_t((word[0] | word[1] << 8) >> (Bits - 8));
}

template <int Bits>
Bgr FromGreyWord(const uint8_t* pixel)
{
    return Grey(HighestOfWord<Bits>(pixel));
}

template <int Bits>
Bgr FromWords(const uint8_t* pixel)
{
    return {HighestOfWord<Bits>(pixel), HighestOfWord<Bits>(pixel + 2), HighestOfWord<Bits>(pixel + 4)};
}

Bgr From30Bits(const uint8_t* pixel)
{
    uint32_t word;
    // Copied, because the pixel may lie at an address that isn't aligned for a 32-bit word.
    std::memcpy(&word, pixel, sizeof word);
    return {uint8_t(word >> 2), uint8_t(word >> 12), uint8_t(word >> 22)};
}

Bgr From15Bits(const uint8_t* pixel)
{
    const int value = pixel[0] | pixel[1] << 8;
    // Five bits move to the top of each byte and the low three stay 0, so the brightest value is
    // 248, not 255.
    return {uint8_t(value << 3), uint8_t(value >> 2 & 0xF8), uint8_t(value >> 7 & 0xF8)};
}

Bgr From16Bits(const uint8_t* pixel)
{
    const int value = pixel[0] | pixel[1] << 8;
    // Green has six bits here and keeps its top at 252; the other two end at 248.
    return {uint8_t(value << 3), uint8_t(value >> 3 & 0xFC), uint8_t(value >> 8 & 0xF8)};
}

Bgr From32Bits(const uint8_t* pixel)
{
    return {pixel[0], pixel[1], pixel[2]};
}

// For JPEG, which holds 8 bits a channel. Null: there is no picture in such a memory.
PixelConversion ConversionForJpeg(const ImageMemoryDescriptor& memory)
{
    const uint32_t format = memory.pixelFormat;
    if (format == kPlanarFormat || format == kJpegFormat)
        return nullptr;
    // A format that doesn't tell the bits in its words leaves it to the memory's bits per pixel.
    const int bits = BitsInWord(format) ? BitsInWord(format) : memory.bitsPerPixel;
    switch (memory.BytesPerPixel()) {
    case 2:
        // Two bytes can be a packed colour or one grey sample. Only a format that isn't grey and
        // has at least 15 bits is taken as colour.
        if (!IsGreyWordFormat(format) && memory.bitsPerPixel >= 15)
            return memory.bitsPerPixel == 15 ? From15Bits : From16Bits;
        return bits <= 10 ? FromGreyWord<10> : bits <= 12 ? FromGreyWord<12> : FromGreyWord<16>;
    case 4:
        return format == kRgb10PackedFormat || format == kBgr10PackedFormat || bits == 30 ? From30Bits
                                                                                          : From32Bits;
    case 6:
    case 8:
        // Of four words the fourth is left out; the caller still steps over it, since it moves on
        // by BytesPerPixel.
        return bits == 10 ? FromWords<10> : FromWords<12>;
    default:
        return nullptr;
    }
}

std::unique_ptr<CMemoryElement> MakeCopy(const ImageMemoryDescriptor& memory, uint32_t pixelFormat)
{
    ImageMemoryDescriptor wanted;
    wanted.memoryType = kLibraryMemory;
    wanted.width = memory.width;
    wanted.height = memory.height;
    wanted.bitsPerPixel = 24;
    wanted.pixelFormat = pixelFormat;
    return std::make_unique<CMemoryElement>(wanted);
}

std::span<Bgr> LineOf(const CMemoryElement& copy, int32_t line)
{
    // Both conditions are needed to lay the triples directly over the bytes of a line. The span
    // ends at the width, so padding up to the pitch isn't touched.
    static_assert(sizeof(Bgr) == 3 && alignof(Bgr) == 1);
    uint8_t* start = copy.GetAddress() + size_t(line) * copy.GetPitch();
    return {reinterpret_cast<Bgr*>(start), size_t(copy.GetWidth())};
}

// Null when the format takes the memory as it is.
std::unique_ptr<CMemoryElement> ConvertForFile(const ImageMemoryDescriptor& memory, ImageFileType type)
{
    auto lineFrom = [&](int32_t line) { return memory.address + size_t(line) * memory.pitch; };
    if (memory.pixelFormat == kUyvyFormat || memory.pixelFormat == kCbYCrYFormat) {
        // ConvertYuvLine steps two bytes a pixel and would run past the end of lines with narrower
        // pixels.
        Require(memory.BytesPerPixel() >= 2, kNotSupported);
        auto copy = MakeCopy(memory, kNoFormat);
        for (int32_t line = 0; line < memory.height; ++line)
            ConvertYuvLine(lineFrom(line), LineOf(*copy, line), memory.pixelFormat == kCbYCrYFormat);
        return copy;
    }
    // JPEG takes 8 and 24 bits directly, and the other file types take whatever isn't YUV.
    if (type != ImageFileType::Jpeg || memory.bitsPerPixel == 8 || memory.bitsPerPixel == 24)
        return nullptr;
    const PixelConversion convert = ConversionForJpeg(memory);
    Require(convert != nullptr, kNotSupported);
    // The conversions don't swap colours: with a red-first source the field called blue holds red.
    // The copy's format has to say so, or red and blue would change places in the file.
    auto copy = MakeCopy(memory, IsRedFirstFormat(memory.pixelFormat) ? kRgbFormat : kBgrFormat);
    for (int32_t line = 0; line < memory.height; ++line) {
        const uint8_t* pixel = lineFrom(line);
        for (Bgr& target : LineOf(*copy, line)) {
            target = convert(pixel);
            pixel += memory.BytesPerPixel();
        }
    }
    return copy;
}

int SaveCompressed(const ImageMemoryDescriptor& memory, const std::filesystem::path& name)
{
    // The smaller of the two sizes, so that a compressed size beyond the memory can't make the
    // write read past its end.
    const size_t bytes =
        std::min<size_t>(memory.information.compressedSize, size_t(memory.pitch) * memory.height);
    return CodeOfImageFile(WriteFileBytes(name, {memory.address, bytes}));
}

struct SaveChoice
{
    ImageFileType type;
    std::filesystem::path name;
};

SaveChoice AskForName(uint32_t pixelFormat, ImageFileType wanted, uint32_t owner)
{
    const bool pngOnly = IsForPngOnly(pixelFormat);
    const std::span filters = pngOnly ? std::span(kFilters).last(1) : std::span(kFilters);
    constexpr const char* endings[] = {"bmp", "jpg", "png"};
    const auto index = uint32_t(pngOnly ? ImageFileType::Png : wanted);
    const auto choice =
        platform::AskFile(platform::Purpose::Save, filters, pngOnly || index > 2 ? 0 : int(index),
                          index < std::size(endings) ? endings[index] : "raw", owner);
    if (!choice)
        throw VYIErrorException(kCancelled);
    // Has to come before the cast below: with PNG as the sole filter its index is 0, which there
    // stands for the first entry of the full list.
    if (pngOnly)
        return {ImageFileType::Png, choice->path};
    return {choice->filter >= 0 && choice->filter <= 2 ? ImageFileType(choice->filter) : ImageFileType::Raw,
            choice->path};
}

}

int CMemory::LoadImageFile(uint32_t memoryId, std::filesystem::path name, uint32_t owner)
{
    if (name.empty()) {
        const auto choice = platform::AskFile(platform::Purpose::Open, kFilters, 0, "bmp", owner);
        if (!choice)
            return kCancelled;
        name = choice->path;
    }
    // The shared pointer is held until the end, so the memory outlives the reading even if its
    // number is given up meanwhile.
    const std::shared_ptr<CMemoryElement> memory = GetElement(memoryId);
    if (!memory)
        return kInvalidMemoryId;
    if (!CanBeLoaded(memory->GetPixelFormat()))
        return kInvalidParameter;
    // The type comes from the file itself, not from the filter chosen in the dialog.
    return CodeOfImageFile(ImageFileRead(DetectImageFileType(name), *memory, name));
}

int SaveImageFile(CMemoryElement& image, ImageFileType& type, std::filesystem::path name, uint32_t owner,
                  int32_t quality)
{
    return Guarded([&] {
        const ImageMemoryDescriptor descriptor = image.GetPicture();
        if (name.empty()) {
            SaveChoice choice = AskForName(descriptor.pixelFormat, type, owner);
            // The caller's type is the suggestion for the dialog and receives the choice. With a
            // given name it stays as it is.
            type = choice.type;
            name = std::move(choice.name);
        }
        // The memory already holds a JPEG stream, so it is written as it is and the quality has no
        // effect.
        if (descriptor.pixelFormat == kJpegFormat && type == ImageFileType::Jpeg)
            return Check(SaveCompressed(descriptor, name));
        // Has to live until the file is written, because source may refer to it.
        const std::unique_ptr<CMemoryElement> converted = ConvertForFile(descriptor, type);
        CMemoryElement& source = converted ? *converted : image;
        const bool standardQuality = quality == 0 || quality == -1;
        Check(CodeOfImageFile(standardQuality ? ImageFileWrite(type, source, name)
                                              : ImageFileWriteEx(type, source, name, quality)));
    });
}
