#include "platform/registry.h"

#include <SimpleIni.h>

#include <cstdlib>
#include <filesystem>

namespace platform {
namespace {

std::filesystem::path FileOf(Root root)
{
    const bool machine = root == Root::Machine;
    if (const char* folder = std::getenv("VYRA_CONFIG_DIR"))
        return std::filesystem::path(folder) / (machine ? "machine.ini" : "user.ini");
    if (machine)
        return "/etc/vyra/registry.ini";
    if (const char* folder = std::getenv("XDG_CONFIG_HOME"))
        return std::filesystem::path(folder) / "vyra/registry.ini";
    const char* home = std::getenv("HOME");
    return std::filesystem::path(home ? home : "/") / ".config/vyra/registry.ini";
}

}

int RegistryKey::ReadDword(std::string_view subkey, std::string_view name, uint32_t* value) const
{
    CSimpleIniA file;
    file.SetUnicode();
    if (file.LoadFile(FileOf(m_root).c_str()) != SI_OK)
        return 11;
    const std::string section = m_path + "\\" + std::string(subkey);
    if (!file.GetSection(section.c_str()))
        return 11;
    const char* text = file.GetValue(section.c_str(), std::string(name).c_str());
    if (!text)
        return 12;
    char* end = nullptr;
    const unsigned long number = std::strtoul(text, &end, 0);
    if (end == text || *end)
        return 12;
    *value = static_cast<uint32_t>(number);
    return 0;
}

std::optional<uint32_t> LibrarySetting(Root root, std::string_view name)
{
    uint32_t value = 0;
    if (RegistryKey(root, "Software\\Orx\\vyra").ReadDword("Parameters", name, &value) != 0)
        return std::nullopt;
    return value;
}

}
