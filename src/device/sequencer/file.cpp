// The sequencer's configuration as an XML file.
#include "camera/sensor_base.h"
#include "device/device.h"
#include "device/sequencer/sequencer_control.h"
#include "oslib/xml_file.h"
#include "platform/system.h"

#include <cstring>
#include <locale>
#include <optional>
#include <sstream>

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

void SequencerControl::SaveConfiguration(const wchar_t* file)
{
    SensorInfoRecord sensor{};
    Check(m_device.sensor.GetSensorInfo(&sensor));

    Tree sets;
    for (uint32_t index = 0; index < kSets; ++index) {
        Set& set = m_sets[index];
        if (!set.valid)
            continue;
        Tree features, paths;
        for (const auto& [feature, name] : kFeatureNames)
            if (m_enabledFeatures.contains(feature))
                features.put(std::string(name), ToText(set.values[feature]));
        for (uint32_t path = 0; path < kPaths; ++path)
            paths.add_child("Path", ToTree(path, set.paths[path]));

        Tree tree;
        tree.put("Index", index);
        tree.add_child("Features", features);
        tree.add_child("Paths", paths);
        sets.add_child("Set", tree);
    }

    Tree document;
    document.put("Sequencer.Version", kVersion);
    document.put("Sequencer.Model", std::string(sensor.model, strnlen(sensor.model, sizeof sensor.model)));
    document.put("Sequencer.Configuration.StartSet", m_startSet);
    document.put_child("Sequencer.Configuration.Sets", sets);
    oslib::WriteXmlFile(platform::ToPath(file), document);
}

// What was loaded before a failure stays.
void SequencerControl::LoadConfiguration(const wchar_t* file)
{
    RequireConfigurationMode();
    const Tree document = oslib::ReadXmlFile(platform::ToPath(file));
    Reset();
    SetConfigurationMode(true);
    if (document.get<uint32_t>("Sequencer.Version", kVersion + 1) > kVersion)
        throw VYIErrorException(kInvalidParameter);
    if (const auto start = document.get_optional<uint32_t>("Sequencer.Configuration.StartSet"))
        SetStartSet(*start);

    for (const auto& [element, set] : document.get_child("Sequencer.Configuration.Sets")) {
        if (element != "Set")
            continue;
        SelectSet(set.get<uint32_t>("Index"));
        const Tree& features = set.get_child("Features");
        for (const auto& [feature, name] : kFeatureNames) {
            const auto text = features.get_optional<std::string>(std::string(name));
            const auto value = text ? FromText(feature, *text) : std::nullopt;
            if (!value)
                continue;
            ApplyFeature(feature, *value);
            SwitchFeature(feature, true);
        }
        for (const auto& [pathElement, path] : set.get_child("Paths")) {
            if (pathElement != "Path")
                continue;
            const auto index = path.get<uint32_t>("Index");
            Send(kSelectPath, index);
            const std::pair<const char*, Command> fields[]{
                {"NextIndex", kNextIndex},
                {"TriggerActivation", kTriggerActivation},
                {"TriggerSource", kTriggerSource},
            };
            Current().paths.at(index); // throws for a path that there is not
            for (const auto& [field, command] : fields)
                if (const auto value = path.get_optional<uint32_t>(field))
                    SetPathField(index, command, *value);
        }
        StoreSet();
    }
}

}
