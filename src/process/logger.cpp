/*
 * Filters developers' messages and sends those that pass to standard error. Get loads the
 * configuration once; a Message gathers its text and hands it to Emit when it is destroyed, and
 * Emit asks IsEnabled before it writes. To pass, a message needs its level switched on in m_levels
 * and at least one entry in m_entries that fits its component and level. Entries form trees, one
 * step for each part of a name between colons.
 */
#include "process/logger.h"

#include "platform/system.h"

#include <boost/json/src.hpp>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace json = boost::json;

namespace {

using Levels = std::map<LogLevel, bool>;

constexpr std::string_view kFileName = "vyra_log_config.json";

constexpr struct
{
    std::string_view name;
    LogLevel level;
} kLevels[] = {{"Info", LogLevel::Info},
               {"Warning", LogLevel::Warning},
               {"Error", LogLevel::Error},
               {"Debug", LogLevel::Debug},
               {"Flow", LogLevel::Flow}};

// Anything but an object names no level.
Levels ReadLevels(const json::value& value)
{
    Levels levels;
    if (!value.is_object())
        return levels;
    // Looks up the known names only, so other members of the object are ignored. A level that
    // isn't mentioned stays out of the map.
    for (const auto& known : kLevels) {
        if (const json::value* flag = value.as_object().if_contains(known.name))
            levels[known.level] = flag->as_bool();
    }
    return levels;
}

std::set<LogLevel> SwitchedOn(const Levels& levels)
{
    // {"Info": true, "Error": false} gives only Info: switched off and not mentioned are the same
    // here.
    std::set<LogLevel> on;
    for (const auto& [level, isOn] : levels) {
        if (isOn)
            on.insert(level);
    }
    return on;
}

std::filesystem::path FindConfig()
{
    const std::filesystem::path home = platform::HomeFolder();
    // Without a home folder the first candidate is the bare file name, which is looked up in the
    // current directory.
    const std::filesystem::path candidates[] = {home.empty() ? kFileName : home / ".vyraconf" / kFileName,
                                                platform::ProgramFolder() / kFileName};
    std::error_code failed;
    for (const auto& candidate : candidates) {
        // With the error code, a folder that can't be searched counts as one without the file and
        // doesn't throw.
        if (std::filesystem::exists(candidate, failed))
            return candidate;
    }
    return {};
}

// "Camera:Timing" becomes "Camera" and "Timing".
std::pair<std::string_view, std::string_view> SplitFirst(std::string_view path)
{
    const size_t colon = path.find(':');
    if (colon == path.npos)
        return {path, {}};
    // Splits at the first colon only: "A:B:C" gives "A" and "B:C", and the callers recurse into
    // the rest.
    return {path.substr(0, colon), path.substr(colon + 1)};
}

}

LOGGER& LOGGER::Get()
{
    // Never deleted, so that destructors of other static objects can still log at exit. The
    // language runs this initialization once, even when several threads arrive together.
    static LOGGER& logger = *[] {
        auto* made = new LOGGER;
        if (const auto file = FindConfig(); !file.empty())
            made->LoadConfig(file);
        return made;
    }();
    return logger;
}

void LOGGER::LoadConfig(const std::filesystem::path& file)
{
    std::lock_guard lock(m_mutex);
    try {
        std::ifstream stream(file, std::ios::binary);
        if (!stream)
            throw std::runtime_error("cannot read " + file.string());
        Apply(std::string(std::istreambuf_iterator<char>(stream), {}));
    } catch (const std::exception& error) {
        // Goes past the filter, since perhaps no level is on yet. Write locks m_mutex again while
        // this method holds it, which is why the mutex is recursive.
        Write(error.what(), "LOGGER::LoadConfig", LogLevel::Error);
    }
}

// What was applied before a mistake in the file stays.
void LOGGER::Apply(const std::string& text)
{
    json::parse_options options;
    options.allow_comments = true;
    options.allow_trailing_commas = true;
    options.max_depth = 32;
    const json::value root = json::parse(text, {}, options);
    const json::object& config = root.as_object();
    // A file with another number changes nothing: levels and entries stay as they were.
    if (config.at("MagicCookie").to_number<int64_t>() != kConfigIdentity)
        return;
    m_levels = ReadLevels(config.at("LogLevelsEnabled"));

    // If this member is missing, at throws: the new levels are then in force together with the old
    // entries.
    const json::array& components = config.at("LogSettings").as_array();
    m_entries.clear();
    for (const json::value& component : components) {
        if (component.is_string()) {
            Add(m_entries, component.as_string(), std::nullopt);
            continue;
        }
        const json::array& pair = component.as_array();
        if (pair.size() != 2)
            continue;
        // ["Camera", true] lets all levels pass, ["Camera", {"Error": true}] only errors. With
        // false the set is empty, so the entry lets nothing pass.
        const bool all = pair[1].is_bool() && pair[1].as_bool();
        Add(m_entries, pair[0].as_string(),
            all ? std::nullopt : std::optional(SwitchedOn(ReadLevels(pair[1]))));
    }
}

void LOGGER::Add(std::vector<Entry>& entries, std::string_view path,
                 const std::optional<std::set<LogLevel>>& levels)
{
    const auto [name, rest] = SplitFirst(path);
    // Names with the same first part share an entry: "Camera:Timing" and "Camera:Gain" become one
    // "Camera" with two children.
    auto entry = std::find_if(entries.begin(), entries.end(), [&](const Entry& e) { return e.name == name; });
    if (entry == entries.end())
        entry = entries.insert(entry, Entry{std::string(name), std::nullopt, {}});
    // Levels belong to the last part of the name. Without levels an entry keeps those it has, so a
    // plain "Camera" after a pair for it doesn't widen them.
    if (!rest.empty())
        Add(entry->children, rest, levels);
    else if (levels)
        entry->levels = levels;
}

bool LOGGER::Entry::Matches(std::string_view text, LogLevel level) const
{
    // "Cam" fits "Camera"; case matters.
    const bool fits = name == "*" || text.find(name) != text.npos;
    return fits && (!levels || levels->contains(level));
}

// The levels of "Camera:Timing" are those of "Timing"; "Camera" only has to fit.
bool LOGGER::Entry::MatchesPath(std::string_view path, LogLevel level) const
{
    // An entry without children is compared with all that is left of the path, colons included:
    // "Timing" alone also fits "Camera:Timing".
    if (children.empty())
        return Matches(path, level);
    const auto [first, rest] = SplitFirst(path);
    if (name != "*" && first.find(name) == first.npos)
        return false;
    // The children see the path without its first part. For "Camera:Timing" a message from plain
    // "Camera" leaves an empty rest, in which "Timing" isn't found.
    return std::any_of(children.begin(), children.end(),
                       [&, rest = rest](const Entry& child) { return child.MatchesPath(rest, level); });
}

bool LOGGER::IsLevelEnabled(LogLevel level) const
{
    const auto found = m_levels.find(level);
    return found != m_levels.end() && found->second;
}

bool LOGGER::IsEnabled(std::string_view component, LogLevel level) const
{
    // Message puts "Vyra" in place of an empty component, so this concerns direct callers of Emit
    // and IsEnabled.
    if (component.empty() || !IsLevelEnabled(level))
        return false;
    return std::any_of(m_entries.begin(), m_entries.end(),
                       [&](const Entry& entry) { return entry.MatchesPath(component, level); });
}

// The component is copied, because the view's text may be gone before the message is written.
LOGGER::Message::Message(LOGGER& logger, LogLevel level, std::string_view component)
    : m_logger(logger), m_level(level), m_component(component.empty() ? "Vyra" : component)
{
}

// For a temporary this runs at the end of the statement, after the last <<. The filter is asked
// only here, so the text is put together even if it is then dropped.
LOGGER::Message::~Message()
{
    m_logger.Emit(m_text.str(), m_component, m_level);
}

void LOGGER::Emit(std::string_view text, std::string_view component, LogLevel level)
{
    if (IsEnabled(component, level))
        Write(text, component, level);
}

void LOGGER::Write(std::string_view text, std::string_view component, LogLevel level)
{
    // "lost" from "Camera" as a warning becomes "Camera: WARNING! lost". The line is finished
    // before it is locked and written in one call, so that lines of several threads don't mix.
    std::string line(component);
    if (!text.empty())
        line += ": ";
    if (level == LogLevel::Warning)
        line += "WARNING! ";
    if (level == LogLevel::Error)
        line += "ERROR! ";
    line.append(text).append("\n");
    std::lock_guard lock(m_mutex);
    platform::DebugOutput(line);
}
