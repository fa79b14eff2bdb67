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

// Results: 0; 11 no such key, or the file can't be written; 12 no such value, no number, or a text above 255
// characters
class RegistryKey
{
public:
    RegistryKey(Root root, std::string path) : m_root(root), m_path(std::move(path)) {}

    int ReadDword(std::string_view subkey, std::string_view name, uint32_t* value) const;
    int ReadString(std::string_view subkey, std::string_view name, std::string* value) const;
    int WriteDword(std::string_view subkey, std::string_view name, uint32_t value);
    int WriteString(std::string_view subkey, std::string_view name, std::string_view value);
    int DeleteValue(std::string_view subkey, std::string_view name);

private:
    Root m_root;
    std::string m_path;
};

std::optional<uint32_t> LibrarySetting(Root root, std::string_view name);

}
