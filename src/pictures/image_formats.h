// The image file formats, from bytes to image memory and back. Failures are thrown as FileError.
#pragma once

#include "img/file_error.h"
#include "img/memory_format.h"
#include "oslib/nt_status.h"
#include "pictures/image_memory.h"

#include <cstdint>
#include <span>
#include <vector>

// Turns image memory into the bytes of a BMP, raw, PNG or JPEG file and, for all but raw, back
// again. The Describe functions fill a descriptor from the file's bytes, and the Decode functions
// write pixels to a memory that the caller provides.
constexpr NtStatus kStatusTooLarge = 0x80000005; // for the image memory
constexpr int32_t kDefaultQuality = 75;

using Bytes = std::vector<uint8_t>;

Bytes EncodeBmp(const ImageMemoryDescriptor& memory);
void DecodeBmp(std::span<const uint8_t> file, const ImageMemoryDescriptor& memory);
void DescribeBmp(std::span<const uint8_t> file, ImageMemoryDescriptor& image);

Bytes EncodeRaw(const ImageMemoryDescriptor& memory);

Bytes EncodePng(const ImageMemoryDescriptor& memory, int32_t quality);
void DecodePng(std::span<const uint8_t> file, const ImageMemoryDescriptor& memory);
void DescribePng(std::span<const uint8_t> file, ImageMemoryDescriptor& image);

Bytes EncodeJpeg(const ImageMemoryDescriptor& memory, int32_t quality);
void DecodeJpeg(std::span<const uint8_t> file, const ImageMemoryDescriptor& memory);
void DescribeJpeg(std::span<const uint8_t> file, ImageMemoryDescriptor& image);

inline uint8_t* LineOf(const ImageMemoryDescriptor& memory, size_t line)
{
    return memory.address + line * memory.pitch;
}
