#include "base/file_bytes.h"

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

Writing WriteAndClose(File file, std::span<const uint8_t> bytes, Sync sync = Sync::No)
{
    if (!file)
        return Writing::CannotOpen;
    if (!bytes.empty() && std::fwrite(bytes.data(), bytes.size(), 1, file.get()) != 1)
        return Writing::Failed;
    if (sync == Sync::Yes && (std::fflush(file.get()) != 0 || fsync(fileno(file.get())) != 0))
        return Writing::Failed;
    return std::fclose(file.release()) == 0 ? Writing::Done : Writing::Failed;
}

Writing WriteInPlace(const fs::path& target, std::span<const uint8_t> bytes)
{
    return WriteAndClose(File(std::fopen(target.c_str(), "wbe")), bytes);
}

struct Temporary
{
    fs::path name;
    File file;
};

// Beside the target, as renaming works only within a file system. No two threads or processes get the same.
// A name may be taken by a process that was killed while it saved: in a container, the next one has its id.
Temporary MakeTemporary(const fs::path& target)
{
    static std::atomic<uint32_t> count;
    Temporary made;
    do {
        const std::string name = ".vyra-" + std::to_string(getpid()) + "-" + std::to_string(count++);
        made.name = target.parent_path() / name;
        made.file.reset(std::fopen(made.name.c_str(), "wbxe"));
    } while (!made.file && errno == EEXIST);
    return made;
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
    auto [temporary, file] = MakeTemporary(target);
    if (!file) // a folder that takes no new files may still hold one that can be written
        return errno == EACCES ? WriteInPlace(target, bytes) : Writing::CannotOpen;
    if (exists)
        KeepOwnerAndRights(fileno(file.get()), old);
    if (replacing == Replacing::FilesOfOthersToo && (!exists || old.st_uid == 0))
        GiveToOwnerOf(target.parent_path(), fileno(file.get()));
    // The old file must not go before the new one is on the disk, or a power cut would leave none.
    const Sync sync = exists ? Sync::Yes : Sync::No;
    if (WriteAndClose(std::move(file), bytes, sync) == Writing::Done &&
        std::rename(temporary.c_str(), target.c_str()) == 0)
        return Writing::Done;
    std::remove(temporary.c_str());
    return Writing::Failed;
}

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
