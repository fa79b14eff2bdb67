// Settings of a test's own: while one exists, the library reads and writes them in an empty folder.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <unistd.h>

// Points VYRA_CONFIG_DIR at a new temporary folder, and on destruction puts the former value back
// and deletes the folder with its contents. The variable belongs to the whole process, so objects
// that overlap must be destroyed in reverse order.
class SettingsFolder
{
public:
    SettingsFolder()
    {
        std::string name = (std::filesystem::temp_directory_path() / "vyra-XXXXXX").string();
        // Replaces the X's in place, hence the writable string.
        m_path = mkdtemp(name.data());
        if (const char* before = std::getenv("VYRA_CONFIG_DIR"))
            m_before = before;
        setenv("VYRA_CONFIG_DIR", m_path.c_str(), 1);
    }
    ~SettingsFolder()
    {
        setenv("VYRA_CONFIG_DIR", m_before.c_str(), 1);
        std::filesystem::remove_all(m_path);
    }
    SettingsFolder(const SettingsFolder&) = delete;

    const std::filesystem::path& Path() const { return m_path; }

    void Write(const char* file, const std::string& text) const { std::ofstream(m_path / file) << text; }

    std::string Read(const char* file) const
    {
        // A file that cannot be opened reads as an empty string.
        std::ifstream stream(m_path / file);
        return {std::istreambuf_iterator<char>(stream), {}};
    }

private:
    std::filesystem::path m_path;
    std::string m_before;
};
