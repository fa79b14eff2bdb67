#include "platform/registry.h"
#include "base/errors.h"
#include "base/file_bytes.h"
#include "oslib/one_of.h"

#include <SimpleIni.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <pwd.h>
#include <span>
#include <sys/file.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace platform {
namespace {

constexpr size_t kMaxText = 255;

// Empty when not set. A program with more rights than its caller must not write where the caller's
// environment says.
std::filesystem::path FolderIn(const char* variable)
{
    const char* folder = secure_getenv(variable);
    return folder ? folder : "";
}

// Of the user whose rights the program has. One with more rights than its caller has no environment to trust.
std::filesystem::path HomeOfUser()
{
    if (const auto home = FolderIn("HOME"); home.is_absolute())
        return home;
    constexpr size_t kRoom = 16 << 10;
    std::vector<char> texts(kRoom);
    passwd user{};
    passwd* found = nullptr;
    getpwuid_r(geteuid(), &user, texts.data(), texts.size(), &found);
    return found ? found->pw_dir : "/";
}

std::filesystem::path FileOf(Root root)
{
    const bool machine = root == Root::Machine;
    if (const auto folder = FolderIn("VYRA_CONFIG_DIR"); !folder.empty())
        return folder / (machine ? "machine.ini" : "user.ini");
    if (machine)
        return "/etc/vyra/registry.ini";
    if (const auto folder = FolderIn("XDG_CONFIG_HOME"); folder.is_absolute())
        return folder / "vyra/registry.ini";
    return HomeOfUser() / ".config/vyra/registry.ini";
}

int OpenFolder(const std::filesystem::path& folder, int flags = 0)
{
    return open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | flags);
}

void CreateFolder(const std::filesystem::path& folder)
{
    std::error_code failed;
    if (folder.empty() || std::filesystem::exists(folder, failed))
        return;
    const std::filesystem::path parent = folder.parent_path();
    CreateFolder(parent);
    if (!std::filesystem::create_directory(folder, failed))
        return;
    if (const int made = OpenFolder(folder, O_NOFOLLOW); made >= 0) { // it may be a link by now
        GiveToOwnerOf(parent, made);
        close(made);
    }
}

// Keeps other writers out of the folder, those of other processes too. A lock in a file of its own would keep
// out all other users for good.
class WriteLock
{
public:
    explicit WriteLock(const std::filesystem::path& folder) : m_lock(OpenFolder(folder))
    {
        // Whoever may read the folder can lock it, so nobody waits without end.
        using namespace std::chrono_literals;
        constexpr std::chrono::milliseconds kLongest = 10s, kPause = 5ms;
        for (auto waited = 0ms; m_lock >= 0 && waited < kLongest; waited += kPause) {
            m_isHeld = flock(m_lock, LOCK_EX | LOCK_NB) == 0;
            if (m_isHeld || !IsOneOf(errno, {EWOULDBLOCK, EINTR})) // a file system may have no locks
                return;
            std::this_thread::sleep_for(kPause);
        }
    }
    ~WriteLock()
    {
        if (m_lock >= 0)
            close(m_lock);
    }
    WriteLock(const WriteLock&) = delete;

    explicit operator bool() const { return m_isHeld; }

private:
    const int m_lock;
    bool m_isHeld = false;
};

// Readers see the file as it was before or as it is after the change, never half of it.
int Change(Root root, const std::function<int(CSimpleIniA&)>& change)
{
    const std::filesystem::path path = FileOf(root);
    CreateFolder(path.parent_path());
    const WriteLock lock(path.parent_path());
    if (!lock)
        return kNoRegistryKey;

    CSimpleIniA file;
    file.SetUnicode();
    std::error_code failed;
    if (std::filesystem::exists(path, failed) && file.LoadFile(path.c_str()) != SI_OK)
        return kNoRegistryKey;
    if (int code = change(file))
        return code;
    std::string text;
    if (file.Save(text) != SI_OK)
        return kNoRegistryKey;
    const std::span bytes(reinterpret_cast<const uint8_t*>(text.data()), text.size());
    return WriteWholeFile(path, bytes, Replacing::FilesOfOthersToo) == Writing::Done ? 0 : kNoRegistryKey;
}

// A line feed in a text would become a line of its own, perhaps another setting.
bool CanBeWritten(std::string_view text)
{
    return text.size() <= kMaxText &&
           std::none_of(text.begin(), text.end(), [](unsigned char c) { return c < ' ' && c != '\t'; });
}

}

std::string RegistryKey::SectionOf(std::string_view subkey) const
{
    return m_path + "\\" + std::string(subkey);
}

int RegistryKey::ReadString(std::string_view subkey, std::string_view name, std::string* value) const
{
    value->clear();
    const std::string section = SectionOf(subkey);
    CSimpleIniA file;
    file.SetUnicode();
    if (file.LoadFile(FileOf(m_root).c_str()) != SI_OK || !file.GetSection(section.c_str()))
        return kNoRegistryKey;
    const char* text = file.GetValue(section.c_str(), std::string(name).c_str());
    if (!text || std::string_view(text).size() > kMaxText)
        return kNoRegistryValue;
    *value = text;
    return 0;
}

int RegistryKey::ReadDword(std::string_view subkey, std::string_view name, uint32_t* value) const
{
    *value = 0;
    std::string text;
    if (int code = ReadString(subkey, name, &text))
        return code;
    char* end = nullptr;
    const long long number = std::strtoll(text.c_str(), &end, 0);
    if (text.empty() || *end || number < INT32_MIN || number > UINT32_MAX)
        return kNoRegistryValue;
    *value = static_cast<uint32_t>(number);
    return 0;
}

int RegistryKey::WriteString(std::string_view subkey, std::string_view name, std::string_view value)
{
    if (!CanBeWritten(value))
        return kNoRegistryValue;
    return Change(m_root, [&](CSimpleIniA& file) {
        const SI_Error result =
            file.SetValue(SectionOf(subkey).c_str(), std::string(name).c_str(), std::string(value).c_str());
        return result < 0 ? kNoRegistryValue : 0;
    });
}

int RegistryKey::WriteDword(std::string_view subkey, std::string_view name, uint32_t value)
{
    return WriteString(subkey, name, std::to_string(value));
}

int RegistryKey::DeleteValue(std::string_view subkey, std::string_view name)
{
    return Change(m_root, [&](CSimpleIniA& file) {
        const std::string section = SectionOf(subkey);
        if (!file.GetSection(section.c_str()))
            return kNoRegistryKey;
        return file.Delete(section.c_str(), std::string(name).c_str()) ? 0 : kNoRegistryValue;
    });
}

std::optional<uint32_t> LibrarySetting(Root root, std::string_view name)
{
    uint32_t value = 0;
    if (RegistryKey(root, kLibraryKey).ReadDword("Parameters", name, &value) != 0)
        return std::nullopt;
    return value;
}

}
