#include "platform/registry.h"
#include "base/errors.h"
#include "base/file_bytes.h"

#include <SimpleIni.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <span>
#include <sys/file.h>
#include <unistd.h>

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

std::filesystem::path FileOf(Root root)
{
    const bool machine = root == Root::Machine;
    if (const auto folder = FolderIn("VYRA_CONFIG_DIR"); !folder.empty())
        return folder / (machine ? "machine.ini" : "user.ini");
    if (machine)
        return "/etc/vyra/registry.ini";
    if (const auto folder = FolderIn("XDG_CONFIG_HOME"); folder.is_absolute())
        return folder / "vyra/registry.ini";
    const auto home = FolderIn("HOME");
    return (home.is_absolute() ? home : "/") / ".config/vyra/registry.ini";
}

// Keeps other writers of the same file out, those of other processes too.
class WriteLock
{
public:
    explicit WriteLock(const std::filesystem::path& file)
        : m_lock(open((file.string() + ".lock").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600))
    {
        while (m_lock >= 0 && !m_isHeld) {
            m_isHeld = flock(m_lock, LOCK_EX) == 0;
            if (!m_isHeld && errno != EINTR)
                return;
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
    std::error_code failed;
    std::filesystem::create_directories(path.parent_path(), failed);
    const WriteLock lock(path);
    if (!lock)
        return kNoRegistryKey;

    CSimpleIniA file;
    file.SetUnicode();
    if (std::filesystem::exists(path, failed) && file.LoadFile(path.c_str()) != SI_OK)
        return kNoRegistryKey;
    if (int code = change(file))
        return code;
    std::string text;
    if (file.Save(text) != SI_OK)
        return kNoRegistryKey;
    const std::span bytes(reinterpret_cast<const uint8_t*>(text.data()), text.size());
    return WriteWholeFile(path, bytes) == Writing::Done ? 0 : kNoRegistryKey;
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
