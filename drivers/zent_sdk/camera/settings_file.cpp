/*
 * Writes a camera's settings to a text file and reads them back, either all of them or none. Below
 * a heading, each line holds one value as "name[selected] value". Loading first parses the whole
 * file into a separate collection, and only then are the features touched; if one value is not
 * allowed there, the earlier settings return. Errors leave as Failure.
 */
#include "drivers/zent_sdk/camera/features.h"
#include "drivers/zent_sdk/turn.h"

#include <charconv>
#include <fstream>

namespace zent_sim {
namespace {

constexpr std::string_view kHeading = "# Zent node map";

Failure Faulty(const std::string& what)
{
    return {ZENT_RETURN_CODE_INVALID_ARGUMENT, "The file has a faulty setting: " + what};
}

// The number must fill the whole text: end has to stand on the string's final zero, so "12x" is
// faulty, and so are an empty text and a number too large for the type.
template <class Type>
Value Parse(const std::string& text)
{
    Type number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || *end)
        throw Faulty(text);
    return number;
}

Value ParseValue(const Feature& feature, const std::string& text)
{
    if (feature.type == ZENT_NODE_TYPE_INTEGER || feature.type == ZENT_NODE_TYPE_BOOLEAN)
        return Parse<int64_t>(text);
    return feature.type == ZENT_NODE_TYPE_FLOAT ? Parse<double>(text) : text;
}

// "Gain[AnalogAll] 2" has its brackets at 4 and 14, which gives the name "Gain", the selection
// "AnalogAll" and the value "2". A line without brackets, even a blank one, is faulty. Of two
// lines for the same value the later one wins.
void ParseLine(const Features& features, const std::string& line, Features::Settings& settings)
{
    const size_t opening = line.find('[');
    const size_t closing = line.find("] ", opening);
    const Feature* feature = features.Find(line.substr(0, opening));
    if (closing == std::string::npos || !feature || feature->keeping != Keeping::Setting)
        throw Faulty(line);
    const Selected selected = line.substr(opening + 1, closing - opening - 1);
    settings[feature->name][selected] = ParseValue(*feature, line.substr(closing + 2));
}

// Limits follow from other settings, so they are checked when all are in place.
void Apply(Features& features, const Features::Settings& settings)
{
    // Kept for the way back: a refused value must not leave half a file in force.
    const Features::Settings before = features.Save();
    features.Restore(settings);
    for (const auto& [name, values] : settings) {
        for (const auto& [selected, value] : values) {
            if (!features.Allows(features[name], value, selected)) {
                features.Restore(before);
                throw Faulty(name);
            }
        }
    }
    // Told once for the whole file, and not at all after a refusal.
    if (features.changed)
        features.changed();
}

}

// It tells what has been written since the camera's defaults.
void StoreToFile(const Features& features, const std::string& path)
{
    std::ofstream file(path);
    file << kHeading << '\n';
    for (const auto& [name, values] : features.Save()) {
        for (const auto& [selected, value] : values)
            file << name << '[' << selected << "] " << ToText(value) << '\n';
    }
    // A stream that failed to open or to write stays failed, so this one check covers all the
    // steps above.
    if (!file.flush())
        throw Failure(ZENT_RETURN_CODE_IO, "Can't write " + path);
}

void LoadFromFile(Features& features, const std::string& path)
{
    // Asked through Find first, since not all features need to include this one.
    if (features.Find("TLParamsLocked") && features.Int("TLParamsLocked"))
        throw Failure(ZENT_RETURN_CODE_BAD_ACCESS, "The camera is acquiring");
    std::ifstream file(path);
    std::string line;
    if (!std::getline(file, line) || line != kHeading)
        throw Failure(ZENT_RETURN_CODE_IO, path + " is no file of a node map");
    Features::Settings settings;
    while (std::getline(file, line))
        ParseLine(features, line, settings);
    Apply(features, settings);
}

}
