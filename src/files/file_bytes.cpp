/*
 * Reads and writes whole files. A regular file is first written under a temporary name beside the
 * target and renamed over it only when complete, so a failed write leaves the old content in
 * place. Pipes and devices are written directly, as a rename would put a regular file where they
 * were.
 */
#include "files/file_bytes.h"

#include <fstream>
#include <string>

namespace {

bool WriteAll(const std::filesystem::path& file, std::span<const uint8_t> bytes)
{
    std::ofstream stream(file, std::ios::binary | std::ios::trunc);
    stream.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
    // Closing flushes the buffer, so a full disk may show in the stream's state only after this.
    stream.close();
    return bool(stream);
}

}

std::optional<std::vector<uint8_t>> ReadFileBytes(const std::filesystem::path& file, size_t limit)
{
    std::error_code error;
    if (!std::filesystem::is_regular_file(file, error) || std::filesystem::file_size(file, error) > limit)
        return std::nullopt;
    std::ifstream stream(file, std::ios::binary);
    if (!stream)
        return std::nullopt;
    return std::vector<uint8_t>(std::istreambuf_iterator<char>(stream), {});
}

NtStatus WriteFileBytes(const std::filesystem::path& file, std::span<const uint8_t> bytes)
{
    std::error_code error;
    if (std::filesystem::exists(file, error) && !std::filesystem::is_regular_file(file, error))
        return WriteAll(file, bytes) ? kStatusSuccess : kStatusIoError; // a pipe or device
    // Renaming onto a link would replace the link itself, so the file it leads to is the target.
    const std::filesystem::path target =
        std::filesystem::is_symlink(file, error) ? std::filesystem::canonical(file, error) : file;
    std::filesystem::path temporary = target;
    temporary += ".part";
    if (WriteAll(temporary, bytes)) {
        std::filesystem::rename(temporary, target, error);
        if (!error)
            return kStatusSuccess;
    }
    std::filesystem::remove(temporary, error);
    return kStatusIoError;
}
