#include "base/file_bytes.h"

#include "base/errors.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <memory>
#include <string>
#include <sys/stat.h>
#include <tuple>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

struct Close
{
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, Close>;

enum class Sync : bool
{
    No,
    Yes
};

bool Write(std::FILE* file, std::span<const uint8_t> bytes, Sync sync)
{
    return (bytes.empty() || std::fwrite(bytes.data(), bytes.size(), 1, file) == 1) &&
           std::fflush(file) == 0 && (sync == Sync::No || fsync(fileno(file)) == 0);
}

Writing WriteInPlace(const fs::path& target, std::span<const uint8_t> bytes)
{
    File file(std::fopen(target.c_str(), "wbe"));
    if (!file)
        return Writing::CannotOpen;
    const bool isWritten = Write(file.get(), bytes, Sync::No);
    return std::fclose(file.release()) == 0 && isWritten ? Writing::Done : Writing::Failed;
}

// Beside the target, as renaming works only within a file system. No two threads or processes get the same.
// A name may be taken by a process that was killed while it saved: in a container, the next one has its id.
// take(name) gives it to a file; empty when that fails.
fs::path TakeName(const fs::path& target, const auto& take)
{
    static std::atomic<uint32_t> count;
    for (;;) {
        const std::string name = ".vyra-" + std::to_string(getpid()) + "-" + std::to_string(count++);
        const fs::path whole = target.parent_path() / name;
        if (take(whole.c_str()))
            return whole;
        if (errno != EEXIST)
            return {};
    }
}

// The file has no name before: nothing is left of it when the process is killed or the power is cut. Empty
// when that fails, as not all systems have such files, or name them later.
fs::path FillThenName(const fs::path& target, const auto& fill)
{
    const fs::path folder = target.has_parent_path() ? target.parent_path() : ".";
    const int id = open(folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0666);
    const File file(id < 0 ? nullptr : fdopen(id, "wb"));
    if (!file || !fill(file.get()))
        return {};
    const std::string link = "/proc/self/fd/" + std::to_string(id);
    return TakeName(target, [&](const char* free) {
        return linkat(AT_FDCWD, link.c_str(), AT_FDCWD, free, AT_SYMLINK_FOLLOW) == 0;
    });
}

// Root replaces the file of a user without taking it away.
void KeepOwnerAndRights(int file, const struct stat& old)
{
    if (geteuid() == 0)
        std::ignore = fchown(file, old.st_uid, old.st_gid);
    fchmod(file, old.st_mode & ACCESSPERMS);
}

// The target is a plain file, or not there yet.
Writing Replace(const fs::path& target, std::span<const uint8_t> bytes, Replacing replacing)
{
    struct stat old = {};
    const bool exists = stat(target.c_str(), &old) == 0;
    const bool isWritable = !exists || faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS) == 0;
    if (!isWritable && (replacing == Replacing::WritableFiles || old.st_uid == geteuid()))
        return Writing::CannotOpen;
    const auto fill = [&](std::FILE* file) {
        if (exists)
            KeepOwnerAndRights(fileno(file), old);
        if (replacing == Replacing::FilesOfOthersToo && (!exists || old.st_uid == 0))
            GiveToOwnerOf(target.parent_path(), fileno(file));
        // The old file must not go before the new one is on the disk, or a power cut would leave none.
        return Write(file, bytes, exists ? Sync::Yes : Sync::No);
    };
    fs::path name = FillThenName(target, fill);
    bool isFilled = !name.empty();
    if (!isFilled) {
        File file;
        name = TakeName(target, [&](const char* free) {
            file.reset(std::fopen(free, "wbxe"));
            return file != nullptr;
        });
        if (!file) // a folder that takes no new files may still hold one that can be written
            return errno == EACCES ? WriteInPlace(target, bytes) : Writing::CannotOpen;
        isFilled = fill(file.get()) && std::fclose(file.release()) == 0;
    }
    if (isFilled && std::rename(name.c_str(), target.c_str()) == 0)
        return Writing::Done;
    std::remove(name.c_str());
    return Writing::Failed;
}

}

fs::path WholePath(const fs::path& name)
{
    constexpr ptrdiff_t kMostCharacters = 260;
    const auto beginsCharacter = [](char byte) { return (byte & 0xC0) != 0x80; }; // of UTF-8
    std::error_code error;
    fs::path whole = fs::absolute(name, error);
    Require(!error && std::ranges::count_if(whole.native(), beginsCharacter) <= kMostCharacters);
    return whole;
}

std::optional<std::vector<uint8_t>> ReadFileBytes(const fs::path& name, size_t limit)
{
    std::error_code error;
    const uintmax_t size = fs::file_size(name, error); // fails for all but plain files
    if (error || size > limit)
        return std::nullopt;
    const File file(std::fopen(name.c_str(), "rbe"));
    if (!file)
        return std::nullopt;
    std::vector<uint8_t> bytes(size);
    if (size != 0 && std::fread(bytes.data(), 1, size, file.get()) != size)
        return std::nullopt;
    return bytes;
}

Writing WriteWholeFile(const fs::path& name, std::span<const uint8_t> bytes, Replacing replacing)
{
    std::error_code error;
    const fs::path resolved = fs::canonical(name, error); // a link stays one
    const fs::path& target = error ? name : resolved;
    const fs::file_status old = fs::symlink_status(target, error);
    const bool isSpecial = fs::exists(old) && !fs::is_regular_file(old); // a pipe, a device, a loose link
    return isSpecial ? WriteInPlace(target, bytes) : Replace(target, bytes, replacing);
}

NtStatus WriteFileBytes(const fs::path& name, std::span<const uint8_t> bytes)
{
    return WriteWholeFile(name, bytes) == Writing::Done ? kStatusSuccess : kStatusIoError;
}

void GiveToOwnerOf(const fs::path& folder, int made)
{
    struct stat owner = {};
    if (geteuid() == 0 && stat(folder.empty() ? "." : folder.c_str(), &owner) == 0)
        std::ignore = fchown(made, owner.st_uid, owner.st_gid); // some file systems have no owners
}
