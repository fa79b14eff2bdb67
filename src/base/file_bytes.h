// Files: their whole path, and all their bytes in one piece.
#pragma once

#include "oslib/nt_status.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <vector>

// From the root on. Throws kInvalidParameter when that takes more than 260 characters.
std::filesystem::path WholePath(const std::filesystem::path& name);

// Empty when the file can't be read or is larger than the limit.
std::optional<std::vector<uint8_t>> ReadFileBytes(const std::filesystem::path& file, size_t limit = SIZE_MAX);

enum class Writing
{
    Done,
    CannotOpen,
    Failed // the disk is full, for one
};

enum class Replacing
{
    WritableFiles,
    FilesOfOthersToo // where the folder allows it; what root writes belongs to the folder's user
};

// A file that was there stays as it is until the new one is complete.
Writing WriteWholeFile(const std::filesystem::path& file, std::span<const uint8_t> bytes,
                       Replacing replacing = Replacing::WritableFiles);

// The same for those who don't tell the failures apart: 0 or kStatusIoError.
NtStatus WriteFileBytes(const std::filesystem::path& file, std::span<const uint8_t> bytes);

// For an open file or folder that root has just made in the folder of a user: it would keep the user out.
void GiveToOwnerOf(const std::filesystem::path& folder, int made);
