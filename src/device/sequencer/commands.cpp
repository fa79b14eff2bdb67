// The commands of vy_Sequencer.
#include "device/device.h"
#include "device/sequencer/control.h"

#include <vyra/vyra.h>

#include <cstring>

namespace sequencer {

namespace {

// The parameter of a command: checked, read and written as one value.
class Parameter
{
public:
    Parameter(void* data, uint32_t size) : m_data(data), m_size(size) {}

    template <class Value>
    Value Get() const
    {
        Require(sizeof(Value));
        Value value;
        std::memcpy(&value, m_data, sizeof value);
        return value;
    }

    // The question comes only after the parameter was found good.
    void Answer(auto question) const
    {
        using Value = decltype(question());
        Require(sizeof(Value));
        const Value value = question();
        std::memcpy(m_data, &value, sizeof value);
    }

    const wchar_t* FileName() const
    {
        if (!m_data)
            throw VYIErrorException(kInvalidParameter);
        return static_cast<const wchar_t*>(m_data);
    }

    void Store(const FeatureValue& value) const
    {
        std::visit(
            [this](const auto& content) {
                if (!m_data || m_size != sizeof content)
                    throw VYIErrorException(kInvalidParameter);
                std::memcpy(m_data, &content, sizeof content);
            },
            value);
    }

private:
    void Require(uint32_t size) const
    {
        if (m_size != size)
            throw VYIErrorException(kInvalidParameter);
        if (!m_data)
            throw VYIErrorException(kNullPointer);
    }

    void* m_data;
    uint32_t m_size;
};

void Execute(ISequencerControl& control, uint32_t command, const Parameter& parameter)
{
    const auto word = [&] { return parameter.Get<uint32_t>(); };
    switch (command) {
    case VY_SEQUENCER_SET:
        return control.SetSequencerEnabled(word() != 0);
    case VY_SEQUENCER_GET:
        return parameter.Answer([&] { return uint32_t{control.IsSequencerEnabled()}; });
    case VY_SEQUENCER_SET_EDIT:
        return control.SetConfigurationMode(word() != 0);
    case VY_SEQUENCER_GET_EDIT:
        return parameter.Answer([&] { return uint32_t{control.IsConfigurationMode()}; });
    case VY_SEQUENCER_CAPS:
        return parameter.Answer([&] { return uint32_t{control.IsSupported()}; });
    case VY_SEQUENCER_RESET:
        return control.Reset();
    case VY_SEQUENCER_LOAD:
        return control.LoadConfiguration(parameter.FileName());
    case VY_SEQUENCER_SAVE:
        return control.SaveConfiguration(parameter.FileName());
    case VY_SEQUENCER_STORE:
        return control.SaveCurrentSet();
    case VY_SEQUENCER_SET_START:
        return control.SetStartSet(word());
    case VY_SEQUENCER_GET_START:
        return parameter.Answer([&] { return control.GetStartSet(); });
    case VY_SEQUENCER_SELECT:
        return control.SelectSet(word());
    case VY_SEQUENCER_SELECTED:
        return parameter.Answer([&] { return control.GetCurrentSet(); });
    case VY_SEQUENCER_SET_PATH: {
        const auto path = parameter.Get<VY_PATH>();
        return control.SetPath(path.path, {path.source, path.activation, path.next});
    }
    case VY_SEQUENCER_GET_PATH: {
        const uint32_t index = parameter.Get<VY_PATH>().path;
        return parameter.Answer([&] {
            const Path path = control.GetPath(index);
            return VY_PATH{index, path.nextIndex, path.triggerSource, path.triggerActivation};
        });
    }
    case VY_SEQUENCER_SETS:
        return parameter.Answer([&] { return control.GetMaxSets(); });
    case VY_SEQUENCER_SELECT_FEATURE:
        return control.SelectFeature(parameter.Get<uint64_t>());
    case VY_SEQUENCER_SELECTED_FEATURE:
        return parameter.Answer([&] { return control.GetSelectedFeature(); });
    case VY_SEQUENCER_SET_FEATURE:
        return control.SetFeatureEnabled(word() == 1);
    case VY_SEQUENCER_GET_FEATURE:
        return parameter.Answer([&] { return uint32_t{control.IsFeatureEnabled()}; });
    case VY_SEQUENCER_FEATURES:
        return parameter.Answer([&] { return control.GetSupportedFeatures(); });
    case VY_SEQUENCER_VALUE:
        return parameter.Store(control.GetFeatureValue());
    case VY_SEQUENCER_PATHS:
        return parameter.Answer([&] { return control.GetMaxPaths(); });
    case VY_SEQUENCER_CAPS_2:
        return parameter.Answer([&] { return control.GetCapabilities(); });
    case VY_SEQUENCER_SEND:
        return control.SendCurrentSetCommand();
    case VY_SEQUENCER_STATUS:
        return parameter.Answer([&] { return control.GetFirmwareStatus(); });
    default:
        throw VYIErrorException(kInvalidParameter);
    }
}

}

int SequencerCommand(CDevice& device, uint32_t command, void* parameter, uint32_t size)
{
    return Guarded([&] { Execute(*device.GetSequencerControl(), command, {parameter, size}); });
}

}
