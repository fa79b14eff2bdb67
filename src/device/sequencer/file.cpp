// The sequencer's configuration as an XML file.
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "device/sequencer/sequencer_control.h"
#include "oslib/xml_file.h"
#include "platform/system.h"

#include <algorithm>
#include <cstring>
#include <locale>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <tuple>
#include <vector>

namespace sequencer {

namespace {

using Tree = boost::property_tree::ptree;

constexpr uint32_t kVersion = 1;

struct Writer
{
    std::ostringstream& text;

    void operator()(int32_t value) const { text << value; }
    void operator()(uint32_t value) const { text << value; }
    void operator()(double value) const { text << value; }
    void operator()(const GainConfiguration& gains) const
    {
        // FromText reads in this same order. A change on one side only would load gains into the
        // wrong channels without any error.
        text << gains.red << ' ' << gains.green << ' ' << gains.blue << ' ' << gains.master << ' ';
    }
    void operator()(const FlashParam& flash) const
    {
        text << flash.mode << ' ' << flash.duration << ' ' << flash.delay << ' ';
    }
};

std::string ToText(const FeatureValue& value)
{
    std::ostringstream text;
    // Keeps the decimal point a point whatever locale the application has set. FromText does the
    // same, so files can move between systems.
    text.imbue(std::locale::classic());
    std::visit(Writer{text}, value);
    return text.str();
}

// Empty unless the whole text is a value of the feature's kind.
std::optional<FeatureValue> FromText(Feature feature, const std::string& text)
{
    std::istringstream stream(text);
    stream.imbue(std::locale::classic());
    FeatureValue value;
    switch (feature) {
    case Exposure:
        stream >> value.emplace<double>();
        break;
    case Gain: {
        auto& gains = value.emplace<GainConfiguration>();
        stream >> gains.red >> gains.green >> gains.blue >> gains.master;
        break;
    }
    case AoiOffsetX:
    case AoiOffsetY:
        stream >> value.emplace<int32_t>();
        break;
    case Flash: {
        auto& flash = value.emplace<FlashParam>();
        stream >> flash.mode >> flash.duration >> flash.delay;
        break;
    }
    }
    if (!stream)
        return {};
    // Writer ends gains and flash with a space, which has to be skipped before asking for the end.
    // Anything else left over spoils the value: "12 x" is no position.
    stream >> std::ws;
    return stream.eof() ? std::optional(value) : std::nullopt;
}

Tree ToTree(uint32_t index, const Path& path)
{
    Tree tree;
    tree.put("Index", index);
    tree.put("NextIndex", path.nextIndex);
    tree.put("TriggerActivation", path.triggerActivation);
    tree.put("TriggerSource", path.triggerSource);
    return tree;
}

}

// What a file holds. Reading throws when something that must be there is missing or out of range.
struct SequencerControl::FileContent
{
    struct Path
    {
        uint32_t index;
        // Holds only the fields that the file names. The others aren't sent, and in the copy they
        // keep the 0 that Reset gave them.
        std::vector<std::pair<Command, uint32_t>> fields;
    };
    struct Set
    {
        uint32_t index;
        std::map<int32_t, FeatureValue> values = {};
        std::vector<Path> paths = {};
    };

    explicit FileContent(const Tree& document)
    {
        // A version that is missing or no number reads as 2 and is refused like that of a newer
        // file.
        if (document.get<uint32_t>("Sequencer.Version", kVersion + 1) > kVersion)
            throw VYIErrorException(kInvalidParameter);
        if (const auto start = document.get_optional<uint32_t>("Sequencer.Configuration.StartSet"))
            startSet = *start;
        // Throws when Sets is missing. An empty one is fine and leaves the camera without sets.
        for (const auto& [element, set] : document.get_child("Sequencer.Configuration.Sets"))
            if (element == "Set")
                sets.push_back(ReadSet(set));
    }

    static Set ReadSet(const Tree& tree)
    {
        Set set{tree.get<uint32_t>("Index")};
        if (set.index >= kSets)
            throw VYIErrorException(kInvalidParameter);
        const Tree& features = tree.get_child("Features");
        // A text that FromText can't take only leaves the feature out of this set; the rest of the
        // file still counts.
        for (const auto& [feature, name] : kFeatureNames)
            if (const auto value = FromText(feature, features.get(std::string(name), "")))
                set.values[feature] = *value;
        for (const auto& [element, path] : tree.get_child("Paths"))
            if (element == "Path")
                set.paths.push_back(ReadPath(path));
        return set;
    }

    static Path ReadPath(const Tree& tree)
    {
        constexpr std::pair<const char*, Command> kFields[]{
            {"NextIndex", kNextIndex},
            {"TriggerActivation", kTriggerActivation},
            {"TriggerSource", kTriggerSource},
        };
        Path path{tree.get<uint32_t>("Index"), {}};
        if (path.index >= kPaths)
            throw std::out_of_range("no such path");
        for (const auto& [name, command] : kFields)
            if (const auto value = tree.get_optional<uint32_t>(name))
                path.fields.emplace_back(command, *value);
        return path;
    }

    std::optional<uint32_t> startSet;
    std::vector<Set> sets;
};

void SequencerControl::SaveConfiguration(const wchar_t* file)
{
    SensorInfoRecord sensor{};
    Check(m_device.sensor.GetSensorInfo(&sensor));

    Tree sets;
    for (uint32_t index = 0; index < kSets; ++index) {
        const Set& set = m_sets[index];
        if (!set.valid)
            continue;
        Tree features, paths;
        // Positions are written in image pixels, because Replay hands them to ApplyFeature without
        // scaling. Features that are switched off now are left out, though the set still holds
        // their values.
        for (const auto& [feature, name] : kFeatureNames)
            if (const auto value = set.stored.find(feature);
                value != set.stored.end() && m_enabledFeatures.contains(feature))
                features.put(std::string(name), ToText(InImage(feature, value->second)));
        for (uint32_t path = 0; path < kPaths; ++path)
            paths.add_child("Path", ToTree(path, set.paths[path]));

        Tree tree;
        tree.put("Index", index);
        tree.add_child("Features", features);
        tree.add_child("Paths", paths);
        // add_child appends, so each set gets an element of its own; put_child would replace the
        // one before.
        sets.add_child("Set", tree);
    }

    Tree document;
    document.put("Sequencer.Version", kVersion);
    // strnlen stops at the end of the array, as a model name that fills it has no zero behind it.
    // Loading doesn't compare the model.
    document.put("Sequencer.Model", std::string(sensor.model, strnlen(sensor.model, sizeof sensor.model)));
    document.put("Sequencer.Configuration.StartSet", m_startSet);
    document.put_child("Sequencer.Configuration.Sets", sets);
    // Written last, so a failure before this leaves an existing file as it was.
    oslib::WriteXmlFile(platform::ToPath(file), document);
}

// A file that can't be read changes nothing; after one that the camera refuses, the old sets come back.
void SequencerControl::LoadConfiguration(const wchar_t* file)
{
    RequireConfigurationMode();
    const FileContent content(oslib::ReadXmlFile(platform::ToPath(file)));

    std::map<int32_t, FeatureValue> ofSensor;
    // A feature that can't be read is just missing here, and then isn't put back after a failure.
    for (const auto& [feature, name] : kFeatureNames)
        Guarded([&] { ofSensor.emplace(feature, ReadFeature(feature)); });
    auto state = std::tie(m_sets, m_enabledFeatures, m_current, m_startSet, m_selectedFeature, m_editing);
    // state refers to the members, before holds copies of them, so one assignment brings all six
    // back. m_running isn't among them: loading requires the editing mode, which excludes running.
    const auto before = std::apply([](const auto&... values) { return std::tuple(values...); }, state);
    try {
        Replay(content);
    } catch (...) {
        state = before;
        // Replays from the members, which therefore have to be back already.
        RestoreToCamera();
        // RestoreToCamera ends with the settings it found, and those may come from the half-loaded
        // file. The values from before the loading have to follow it.
        for (const auto& [feature, value] : ofSensor)
            Guarded([&] { ApplyFeature(feature, value); });
        throw;
    }
}

void SequencerControl::Replay(const FileContent& content)
{
    Reset();
    // Reset has cleared m_editing, and SetStartSet would refuse without it.
    SetConfigurationMode(true);
    if (content.startSet)
        SetStartSet(*content.startSet);
    for (const FileContent::Set& set : content.sets) {
        SelectSet(set.index);
        for (const auto& [feature, value] : set.values) {
            // StoreSet reads the camera's settings, so they are applied first. A feature stays
            // enabled for the sets that follow; one that doesn't name it is stored with the value
            // the camera still has.
            ApplyFeature(feature, value);
            SwitchFeature(feature, true);
        }
        for (const FileContent::Path& path : set.paths) {
            Send(kSelectPath, path.index);
            for (const auto& [command, value] : path.fields)
                SetPathField(path.index, command, value);
        }
        StoreSet();
        if (const auto exposure = set.values.find(Exposure); exposure != set.values.end()) {
            auto& stored = std::get<double>(Current().stored.at(Exposure));
            // StoreSet has noted what the sensor reached. With 50 ms in the file and 33 ms
            // reached, stored goes back to 50, and AreSetsOutdated can notice later that more has
            // become possible.
            stored = std::max(stored, std::get<double>(exposure->second)); // less may be possible now
        }
    }
}

}
