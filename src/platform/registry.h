// Settings that stay: one INI file for the machine, one for the user.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

enum class Root : uint32_t
{
    Machine,
    User
};

constexpr const char* kLibraryKey = "Software\\Orx\\vyra";
constexpr const char* kUsbDriverKey = "System\\CurrentControlSet\\Services\\vyra_usb";

// The settings below one key. A section of the file is a key with its subkey, so anybody can edit it by hand:
//     [Software\Orx\vyra\Parameters]
//     LogAPI = 1
// Results: 0; 11 no such key, or the file can't be written; 12 no such value, no number, or a text above 255
// characters.
class RegistryKey
{
public:
    RegistryKey(Root root, std::string path) : m_root(root), m_path(std::move(path)) {}

    int ReadDword(std::string_view subkey, std::string_view name, uint32_t* value) const; // failed: 0
    int ReadString(std::string_view subkey, std::string_view name, std::string* value) const;
    int WriteDword(std::string_view subkey, std::string_view name, uint32_t value);
    int WriteString(std::string_view subkey, std::string_view name, std::string_view value);
    int DeleteValue(std::string_view subkey, std::string_view name);

private:
    std::string SectionOf(std::string_view subkey) const;

    Root m_root;
    std::string m_path;
};

// A number among the library's parameters; nearly every caller needs only this.
std::optional<uint32_t> LibrarySetting(Root root, std::string_view name);

inline RegistryKey UsbDriverSettings()
{
    return {Root::Machine, kUsbDriverKey};
}

}
