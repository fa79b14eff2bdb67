// Lines for developers on the debugger output, chosen by level and component in vyra_log_config.json.
// They add their own lines while they look for a fault: the library itself calls nothing here.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

enum class LogLevel
{
    Info,
    Warning,
    Error,
    Debug,
    Flow
};

class LOGGER
{
public:
    // "MagicCookie" of the file must have this value.
    static constexpr int64_t kConfigIdentity = 0x5679726143666731;

    static LOGGER& Get(); // reads the file once: ~/.vyraconf, else beside the program

    LOGGER() = default; // lets nothing pass
    void LoadConfig(const std::filesystem::path& file);

    // A line that is put together with <<, and written when the message goes.
    class Message
    {
    public:
        Message(LOGGER& logger, LogLevel level, std::string_view component);
        ~Message();
        Message(const Message&) = delete;

        template <class Value>
        Message& operator<<(const Value& value)
        {
            m_text << value;
            return *this;
        }

    private:
        LOGGER& m_logger;
        const LogLevel m_level;
        const std::string m_component;
        std::ostringstream m_text;
    };

    // Without a component it comes from "Vyra".
    Message Tell(LogLevel level, std::string_view component = {}) { return {*this, level, component}; }
    Message Info(std::string_view component = {}) { return Tell(LogLevel::Info, component); }
    Message Warning(std::string_view component = {}) { return Tell(LogLevel::Warning, component); }
    Message Error(std::string_view component = {}) { return Tell(LogLevel::Error, component); }
    Message Debug(std::string_view component = {}) { return Tell(LogLevel::Debug, component); }
    Message Flow(std::string_view component = {}) { return Tell(LogLevel::Flow, component); }

    void Emit(std::string_view text, std::string_view component, LogLevel level);
    bool IsEnabled(std::string_view component, LogLevel level) const;
    bool IsLevelEnabled(LogLevel level) const;

private:
    // A component with its levels (none given: all), or the first part of a name such as "Camera:Timing". A
    // name fits wherever it occurs in the component's.
    struct Entry
    {
        std::string name;
        std::optional<std::set<LogLevel>> levels;
        std::vector<Entry> children;

        bool Matches(std::string_view text, LogLevel level) const;
        bool MatchesPath(std::string_view path, LogLevel level) const;
    };
    static void Add(std::vector<Entry>& entries, std::string_view name,
                    const std::optional<std::set<LogLevel>>& levels);
    void Apply(const std::string& json);
    void Write(std::string_view text, std::string_view component, LogLevel level);

    std::recursive_mutex m_mutex;
    std::vector<Entry> m_entries;
    std::map<LogLevel, bool> m_levels;
};
