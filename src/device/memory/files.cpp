// Loading and saving image memories. What the file formats can't hold goes through a copy in 24-bit colour.
#include "base/errors.h"
#include "base/file_bytes.h"
#include "device/memory/images.h"
#include "files/image_file.h"
#include "files/image_formats.h"
#include "platform/dialogs.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace {

enum PixelFormat : uint32_t
{
    VideoYuv = 3, // 16 to 235
    FullYuv = 6,
    Mono12 = 11,
    Mono16 = 15,
    Rgb12 = 16,
    Bgr12 = 17,
    Mono10 = 21,
    Bgr10 = 23,
    Rgb10 = 24,
    Jpeg = 26,
};

// The order is that of the ImageFileType numbers, which AskForName relies on. PNG has to stay
// last, because it is picked from the end of the list when it is the only choice.
const platform::Filter kFilters[] = {
    {"Bitmap Format (*.BMP)", "*.bmp"},
    {"JPEG Format (*.JPG)", "*.jpg"},
    {"PNG Format (*.PNG)", "*.png"},
};

// 13 lies in the gap between the ranges. Mono12, number 11, can only become a PNG, while for Jpeg,
// number 26, all the filters are offered.
bool IsForPngOnly(uint32_t pixelFormat)
{
    return (pixelFormat >= 7 && pixelFormat <= 12) || (pixelFormat >= 14 && pixelFormat <= 24);
}

// Refuses 3, 7 to 12 and 14 to 20. Formats from 21 on, such as Mono10, are accepted.
bool CanBeLoaded(uint32_t pixelFormat)
{
    return pixelFormat != VideoYuv && (pixelFormat < 7 || pixelFormat == 13 || pixelFormat > 20);
}

// The channels in the order in which they lie in a 24-bit line; LineOf lays this structure over
// the bytes.
struct Bgr
{
    uint8_t blue, green, red;
};

Bgr Grey(uint32_t value)
{
    return {uint8_t(value), uint8_t(value), uint8_t(value)};
}

// Limits before converting, because a byte would wrap: 300 would turn into 44.
uint8_t Clamped(double value)
{
    return uint8_t(std::lround(std::clamp(value, 0.0, 255.0)));
}

Bgr FromYuv(bool fullRange, int y, int u, int v)
{
    // At full range the brightness is taken as it is, and 127 in both colour samples means grey.
    if (fullRange)
        return {Clamped(y + 1.732 * (u - 127)), Clamped(y - 0.336 * (u - 127) - 0.698 * (v - 127)),
                Clamped(y + 1.371 * (v - 127))};
    // Stretches 16 to 235 over the whole byte: 235 gives 1.164 * 219 = 254.9, which is rounded to
    // 255 when both colour samples are 128. It is limited before the colour is added, so
    // brightness outside the range can't shift the result.
    const double luma = std::clamp(1.164 * (y - 16), 0.0, 255.0);
    return {Clamped(luma + 2.018 * (u - 128)), Clamped(luma - 0.813 * (v - 128) - 0.391 * (u - 128)),
            Clamped(luma + 1.596 * (v - 128))};
}

// U Y V Y: a pixel takes the colour sample beside its brightness and the next one. The last has no next.
void ConvertYuvLine(const uint8_t* from, std::span<Bgr> to, bool fullRange)
{
    // Two bytes a pixel. In U0 Y0 V0 Y1 U1, pixel 0 uses U0 and V0, and pixel 1 uses V0 and U1, so
    // the two samples change places at odd pixels. Written as x + 1 < size, the test also holds
    // for an empty line, where size - 1 would wrap.
    for (size_t x = 0; x + 1 < to.size(); ++x, from += 2)
        to[x] = x % 2 == 0 ? FromYuv(fullRange, from[1], from[0], from[2])
                           : FromYuv(fullRange, from[1], from[2], from[0]);
    // Repeats its left neighbour, since the next colour sample would lie beyond the line.
    if (to.size() > 1)
        to.back() = to[to.size() - 2];
}

using PixelConversion = Bgr (*)(const uint8_t* pixel);

// Low byte first; the shift leaves the upper eight of the used bits. For 12 bits, 0x0FFF >> 4 is
// 0xFF.
template <int Shift>
Bgr FromMono(const uint8_t* pixel)
{
    return Grey((pixel[0] | pixel[1] << 8) >> Shift);
}

// Keeps the channels in the order of the source, so for an RGB source the field blue holds red.
// The pixel format of the copy has to tell the order.
template <int Shift>
Bgr FromWords(const uint8_t* pixel)
{
    return {uint8_t((pixel[0] | pixel[1] << 8) >> Shift), uint8_t((pixel[2] | pixel[3] << 8) >> Shift),
            uint8_t((pixel[4] | pixel[5] << 8) >> Shift)};
}

// Five bits a channel, blue lowest, moved to the top of each byte. The low three bits stay 0, so
// 0x7FFF becomes 248 in all channels.
Bgr From15Bits(const uint8_t* pixel)
{
    const int value = pixel[0] | pixel[1] << 8;
    return {uint8_t(value << 3), uint8_t(value >> 2 & 0xF8), uint8_t(value >> 7 & 0xF8)};
}

// Green has six bits here and keeps one more: 0xFFFF becomes blue 248, green 252, red 248.
Bgr From16Bits(const uint8_t* pixel)
{
    const int value = pixel[0] | pixel[1] << 8;
    return {uint8_t(value << 3), uint8_t(value >> 3 & 0xFC), uint8_t(value >> 8 & 0xF8)};
}

// The fourth byte is dropped.
Bgr From32Bits(const uint8_t* pixel)
{
    return {pixel[0], pixel[1], pixel[2]};
}

struct CopyFormat
{
    PixelConversion convert = nullptr; // null: nothing to show
    uint32_t pixelFormat = 0;          // of the copy
};

// For JPEG, which holds 8 bits a channel.
CopyFormat FormatOfJpegCopy(int32_t bitsPerPixel, uint32_t pixelFormat)
{
    switch (bitsPerPixel) {
    case 15:
        return {From15Bits, pixelFormat};
    case 10:
    case 12:
    case 16: {
        const uint32_t format = bitsPerPixel == 16 ? pixelFormat : 5;
        if (pixelFormat == Mono10)
            return {FromMono<2>, format};
        if (pixelFormat == Mono12)
            return {FromMono<4>, format};
        if (pixelFormat == Mono16)
            return {FromMono<8>, format};
        // 16 bits can be a mono format or packed colour, so the mono formats are tested first and
        // the rest is taken as packed colour. Depths 10 and 12 know only the mono formats.
        return bitsPerPixel == 16 ? CopyFormat{From16Bits, pixelFormat} : CopyFormat{};
    }
    case 32:
        return {From32Bits, pixelFormat};
    case 48:
        // FromWords doesn't swap channels, so the copy is marked 1 for the RGB formats and 2 for
        // the BGR ones.
        switch (pixelFormat) {
        case Rgb12:
            return {FromWords<4>, 1};
        case Bgr12:
            return {FromWords<4>, 2};
        case Bgr10:
            return {FromWords<2>, 2};
        case Rgb10:
            return {FromWords<2>, 1};
        }
        return {};
    default:
        return {};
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
    // Laying the structure over raw bytes works only without padding and at any address.
    static_assert(sizeof(Bgr) == 3 && alignof(Bgr) == 1);
    // Goes by the pitch, which may be larger than three bytes a pixel. The cast comes before the
    // multiplication, so large images don't overflow 32 bits.
    uint8_t* start = copy.GetAddress() + size_t(line) * copy.GetPitch();
    return {reinterpret_cast<Bgr*>(start), size_t(copy.GetWidth())};
}

// Null when the format takes the memory as it is.
std::unique_ptr<CMemoryElement> CopyForFile(const ImageMemoryDescriptor& memory, ImageFileType type)
{
    auto lineFrom = [&](int32_t line) { return memory.address + size_t(line) * memory.pitch; };
    // Tested before the file type, because these two formats are converted for all of them.
    if (memory.pixelFormat == VideoYuv || memory.pixelFormat == FullYuv) {
        auto copy = MakeCopy(memory, 0);
        for (int32_t line = 0; line < memory.height; ++line)
            ConvertYuvLine(lineFrom(line), LineOf(*copy, line), memory.pixelFormat == FullYuv);
        return copy;
    }
    // The other file types take the memory directly, and so does JPEG at 8 and 24 bits.
    if (type != ImageFileType::Jpeg || memory.bitsPerPixel == 8 || memory.bitsPerPixel == 24)
        return nullptr;
    const CopyFormat format = FormatOfJpegCopy(memory.bitsPerPixel, memory.pixelFormat);
    auto copy = MakeCopy(memory, format.pixelFormat);
    for (int32_t line = 0; format.convert && line < memory.height; ++line) {
        const uint8_t* pixel = lineFrom(line);
        for (Bgr& target : LineOf(*copy, line)) {
            target = format.convert(pixel);
            // Steps by the size of a source pixel, which can be more than the conversion reads, as
            // with 32 bits.
            pixel += memory.BytesPerPixel();
        }
    }
    return copy;
}

int SaveCompressed(const ImageMemoryDescriptor& memory, const std::filesystem::path& name)
{
    // The stated size is limited to that of the memory, so a value too large can't make the write
    // read past its end.
    const size_t bytes =
        std::min<size_t>(memory.information.compressedSize, size_t(memory.pitch) * memory.height);
    return WriteFileBytes(name, {memory.address, bytes}) == kStatusSuccess ? kSuccess : kIoFailed;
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
    // With PNG alone the list has one entry, so entry 0 is preselected, although the type's own
    // number is 2.
    const auto choice =
        platform::AskFile(platform::Purpose::Save, filters, pngOnly || index > 2 ? 0 : int(index),
                          index < std::size(endings) ? endings[index] : "raw", owner);
    // Thrown, not returned: SaveImageFile calls this inside Guarded, which makes a return code of
    // it.
    if (!choice)
        throw VYIErrorException(kCancelled);
    // Must come before the filter is looked at: in the list of one, PNG is filter 0, which would
    // be read as the first type.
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
    // The shared pointer keeps the memory alive while the file is read, even if it is freed
    // elsewhere meanwhile.
    const std::shared_ptr<CMemoryElement> memory = GetElement(memoryId);
    if (!memory)
        return kInvalidMemoryId;
    if (!CanBeLoaded(memory->GetPixelFormat()))
        return kInvalidParameter;
    // Two failures have codes of their own; success and the rest go through the general
    // translation.
    switch (const NtStatus status = ImageFileRead(DetectImageFileType(name), *memory, name)) {
    case kStatusRefused:
        return kInvalidBitmap;
    case kStatusTooLarge:
        return kBitmapTooLarge;
    default:
        return NtStatusToErrorCode(status);
    }
}

int CMemory::SaveImageFile(uint32_t memoryId, ImageFileType type, std::filesystem::path name, uint32_t owner,
                           int32_t quality)
{
    const std::shared_ptr<CMemoryElement> memory = GetElement(memoryId);
    if (!memory)
        return kInvalidMemoryId;
    return Guarded([&] {
        const ImageMemoryDescriptor descriptor = memory->GetDescriptor();
        // Comes before the tests of the type, because the dialog may change it. Only a type chosen
        // there is remembered.
        if (name.empty()) {
            SaveChoice choice = AskForName(descriptor.pixelFormat, type, owner);
            type = choice.type;
            name = std::move(choice.name);
            m_lastFileType = type;
        }
        // The memory already holds a JPEG file's bytes, so they are written as they are, and the
        // quality has no effect.
        if (descriptor.pixelFormat == Jpeg && type == ImageFileType::Jpeg)
            return Check(SaveCompressed(descriptor, name));
        // Owns the converted image and must live until the file is written, since source only
        // refers to it.
        const std::unique_ptr<CMemoryElement> copy = CopyForFile(descriptor, type);
        CMemoryElement& source = copy ? *copy : *memory;
        // 0 and -1 both ask for the standard quality; any other value, such as 90, is passed on.
        const bool standardQuality = quality == 0 || quality == -1;
        Check(NtStatusToErrorCode(standardQuality ? ImageFileWrite(type, source, name)
                                                  : ImageFileWriteEx(type, source, name, quality)));
    });
}
