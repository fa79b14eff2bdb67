/*
 * Reads, writes and describes image files by handing each type to its codec. Files pass through
 * memory as a whole: Load fetches all bytes before a decoder sees them, and an encoder finishes
 * before WriteFileBytes is called. Try turns FileError and lack of memory into a status, and
 * CodeOfImageFile makes a return code of such a status. Raw files can only be written.
 */
#include "pictures/image_file.h"

#include "base/errors.h"
#include "base/file_bytes.h"
#include "pictures/image_formats.h"
#include "pictures/image_memory.h"

#include <fstream>
#include <new>

namespace {

// Codec libraries report damaged files by other exceptions; whoever reads gets one answer for them.
template <class Work>
NtStatus Try(Work work)
{
    try {
        return work();
    } catch (const FileError& error) {
        return error.status;
    } catch (const std::bad_alloc&) {
        return kStatusNoMemory;
    }
}

Bytes Load(const std::filesystem::path& file)
{
    auto bytes = ReadFileBytes(file);
    if (!bytes)
        throw FileError{kStatusIoError};
    // The move is needed: the vector lies inside an optional, and returning it plainly would copy
    // the whole file.
    return std::move(*bytes);
}

}

NtStatus ImageFileRead(ImageFileType type, CMemoryElement& memory, const std::filesystem::path& file)
{
    return Try([&]() -> NtStatus {
        const ImageMemoryDescriptor target = memory.GetDescriptor();
        switch (type) {
        case ImageFileType::Bmp:
            // The loaded bytes are a temporary that lives until the decoder returns, so a decoder
            // must not keep its view of them.
            DecodeBmp(Load(file), memory.GetPicture());
            return kStatusSuccess;
        case ImageFileType::Jpeg:
            DecodeJpeg(Load(file), target);
            return kStatusSuccess;
        case ImageFileType::Png:
            DecodePng(Load(file), target);
            return kStatusSuccess;
        case ImageFileType::Raw:
            return kStatusNotSupported;
        }
        // Reached by a number that is none of the enumerators, which a cast can produce.
        return kStatusInvalidParameter;
    });
}

NtStatus ImageFileWrite(ImageFileType type, CMemoryElement& memory, const std::filesystem::path& file)
{
    // These two have a quality, the others don't, and ImageFileWriteEx refuses those. They must
    // therefore be handled here and not passed on.
    if (type == ImageFileType::Jpeg || type == ImageFileType::Png)
        return ImageFileWriteEx(type, memory, file, kDefaultQuality);
    return Try([&]() -> NtStatus {
        // Encoding comes first, as an argument of the call, so a picture that can't be encoded
        // leaves an existing file alone.
        if (type == ImageFileType::Bmp)
            return WriteFileBytes(file, EncodeBmp(memory.GetPicture()));
        if (type == ImageFileType::Raw)
            return WriteFileBytes(file, EncodeRaw(memory.GetPicture()));
        return kStatusInvalidParameter;
    });
}

NtStatus ImageFileWriteEx(ImageFileType type, CMemoryElement& memory, const std::filesystem::path& file,
                          int32_t quality)
{
    return Try([&]() -> NtStatus {
        switch (type) {
        case ImageFileType::Jpeg:
            return WriteFileBytes(file, EncodeJpeg(memory.GetPicture(), quality));
        case ImageFileType::Png:
            return WriteFileBytes(file, EncodePng(memory.GetPicture(), quality));
        case ImageFileType::Bmp:
        case ImageFileType::Raw:
            return kStatusNotSupported;
        }
        return kStatusInvalidParameter;
    });
}

NtStatus ImageFileGetDescriptor(ImageFileType type, const std::filesystem::path& file,
                                ImageMemoryDescriptor* descriptor)
{
    return Try([&]() -> NtStatus {
        switch (type) {
        case ImageFileType::Bmp:
            // The whole file is loaded for a few numbers, because the header is checked against
            // the file's real length. The descriptor must not be null.
            DescribeBmp(Load(file), *descriptor);
            return kStatusSuccess;
        case ImageFileType::Jpeg:
            DescribeJpeg(Load(file), *descriptor);
            return kStatusSuccess;
        case ImageFileType::Png:
            DescribePng(Load(file), *descriptor);
            return kStatusSuccess;
        case ImageFileType::Raw:
            return kStatusNotSupported;
        }
        return kStatusInvalidParameter;
    });
}

int CodeOfImageFile(NtStatus status)
{
    // The first three get codes that speak of the file or picture; the general translation does
    // the rest.
    switch (status) {
    case kStatusRefused:
        return kInvalidBitmap;
    case kStatusTooLarge:
        return kBitmapTooLarge;
    case kStatusIoError: // no folder, no right, no room
        return kCannotOpenFile;
    default:
        return NtStatusToErrorCode(status);
    }
}

ImageFileType DetectImageFileType(const std::filesystem::path& file)
{
    std::ifstream stream(file, std::ios::binary);
    // As int, the bytes are 0 to 255 and can be compared with 0x89 and 0xFF, which a signed char
    // couldn't equal. A missing or empty file gives the end mark instead, counts as a bitmap, and
    // fails only when it is read.
    const int first = stream.get(), second = stream.get();
    if (first == 0x89 && second == 'P')
        return ImageFileType::Png;
    if (first == 0xFF && second == 0xD8)
        return ImageFileType::Jpeg;
    return ImageFileType::Bmp;
}
