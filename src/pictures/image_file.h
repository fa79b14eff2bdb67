// Image files: BMP, JPEG, PNG and RAW.
#pragma once

#include "img/image_descriptor.h"
#include "oslib/nt_status.h"

#include <cstdint>
#include <filesystem>
#include <span>

class CMemoryElement;

enum class ImageFileType : int32_t
{
    Bmp = 0,
    Jpeg = 1,
    Png = 2,
    Raw = 4,
};

// Pixels go into the memory, whose size and format stay; after an error it is unchanged.
NtStatus ImageFileRead(ImageFileType type, CMemoryElement& memory, const std::filesystem::path& file);
NtStatus ImageFileWrite(ImageFileType type, CMemoryElement& memory, const std::filesystem::path& file);
NtStatus ImageFileWriteEx(ImageFileType type, CMemoryElement& memory, const std::filesystem::path& file,
                          int32_t quality);
NtStatus ImageFileGetDescriptor(ImageFileType type, const std::filesystem::path& file,
                                ImageMemoryDescriptor* descriptor);

int CodeOfImageFile(NtStatus status); // an internal return code

// By the first bytes; BMP for anything unknown.
ImageFileType DetectImageFileType(const std::filesystem::path& file);

// A JPEG frame of a camera: into the target of the request, in its colour mode.
NtStatus Decompress(std::span<const uint8_t> frame, const ImageMemoryDescriptor& target, uint32_t colorMode);
