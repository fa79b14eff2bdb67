// The commands of vy_Sequencer.
#include "base/command_buffer.h"
#include "device/device.h"
#include "device/sequencer/control.h"

#include <vyra/vyra.h>

namespace sequencer {

namespace {

// The question comes only after the parameter was found good.
void Answer(const CommandBuffer& parameter, auto question)
{
    // The type of the answer is whatever the question returns, so a question has to return exactly
    // what the caller's buffer is to hold. Hence the uint32_t{...} around the bool answers below.
    parameter.Out<decltype(question())>(question);
}

const wchar_t* FileName(const CommandBuffer& parameter)
{
    Require(parameter.data != nullptr);
    return static_cast<const wchar_t*>(parameter.data);
}

void Store(const CommandBuffer& parameter, const FeatureValue& value)
{
    Require(parameter.data != nullptr);
    // The kind of the value is known only at run time. The visit unpacks it, so that the caller
    // gets the bare double, integer or struct and not the variant around it.
    std::visit([&](const auto& content) { Answer(parameter, [&] { return content; }); }, value);
}

uint32_t SetThatExists(ISequencerControl& control, uint32_t index)
{
    // Good are 0 to GetMaxSets() - 1. Without a sequencer GetMaxSets() itself throws
    // kNotSupported, before the index is compared.
    Require(index < control.GetMaxSets());
    return index;
}

void Execute(ISequencerControl& control, uint32_t command, const CommandBuffer& parameter)
{
    // Read on demand: commands that take no number never look at the parameter as one.
    const auto word = [&] { return parameter.In<uint32_t>(); };
    switch (command) {
    case VY_SEQUENCER_SET:
        return control.SetSequencerEnabled(word() != 0);
    case VY_SEQUENCER_GET:
        return Answer(parameter, [&] { return uint32_t{control.IsSequencerEnabled()}; });
    case VY_SEQUENCER_SET_EDIT:
        return control.SetConfigurationMode(word() != 0);
    case VY_SEQUENCER_GET_EDIT:
        return Answer(parameter, [&] { return uint32_t{control.IsConfigurationMode()}; });
    case VY_SEQUENCER_CAPS:
        return Answer(parameter, [&] { return uint32_t{control.IsSupported()}; });
    case VY_SEQUENCER_RESET:
        return control.Reset();
    case VY_SEQUENCER_LOAD:
        return control.LoadConfiguration(FileName(parameter));
    case VY_SEQUENCER_SAVE:
        return control.SaveConfiguration(FileName(parameter));
    case VY_SEQUENCER_STORE:
        return control.SaveCurrentSet();
    case VY_SEQUENCER_SET_START:
        return control.SetStartSet(SetThatExists(control, word()));
    case VY_SEQUENCER_GET_START:
        return Answer(parameter, [&] { return control.GetStartSet(); });
    case VY_SEQUENCER_SELECT:
        // No SetThatExists here, as SelectSet compares the index with kSets itself.
        return control.SelectSet(word());
    case VY_SEQUENCER_SELECTED:
        return Answer(parameter, [&] { return control.GetCurrentSet(); });
    case VY_SEQUENCER_SET_PATH: {
        const auto path = parameter.In<VY_PATH>();
        const bool isTaken = path.source != 0; // else it may lead anywhere
        const uint32_t next = isTaken ? SetThatExists(control, path.next) : path.next;
        // The braces follow the order in which Path declares its fields: source, activation, next.
        // VY_PATH below has next before the other two. The path's own index is checked by SetPath.
        return control.SetPath(path.path, {path.source, path.activation, next});
    }
    case VY_SEQUENCER_GET_PATH: {
        // The same buffer carries question and answer, so the index has to be taken out before the
        // answer is written over it.
        const uint32_t index = parameter.In<VY_PATH>().path;
        return Answer(parameter, [&] {
            const Path path = control.GetPath(index);
            return VY_PATH{index, path.nextIndex, path.triggerSource, path.triggerActivation};
        });
    }
    case VY_SEQUENCER_SETS:
        return Answer(parameter, [&] { return control.GetMaxSets(); });
    case VY_SEQUENCER_SELECT_FEATURE:
        return control.SelectFeature(parameter.In<uint64_t>());
    case VY_SEQUENCER_SELECTED_FEATURE:
        return Answer(parameter, [&] { return control.GetSelectedFeature(); });
    case VY_SEQUENCER_SET_FEATURE:
        // Only 1 means on. A 2 switches the feature off, while the two modes above take any number
        // but 0 as on.
        return control.SetFeatureEnabled(word() == 1);
    case VY_SEQUENCER_GET_FEATURE:
        return Answer(parameter, [&] { return uint32_t{control.IsFeatureEnabled()}; });
    case VY_SEQUENCER_FEATURES:
        return Answer(parameter, [&] { return control.GetSupportedFeatures(); });
    case VY_SEQUENCER_VALUE:
        // The value is fetched before the parameter is looked at, since its kind decides the type
        // of the answer. A set that was never stored therefore throws first.
        return Store(parameter, control.GetFeatureValue());
    case VY_SEQUENCER_PATHS:
        return Answer(parameter, [&] { return control.GetMaxPaths(); });
    case VY_SEQUENCER_FIRMWARE_CAPS:
        return Answer(parameter, [&] { return control.GetCapabilities(); });
    case VY_SEQUENCER_SEND:
        return control.SendCurrentSetCommand();
    case VY_SEQUENCER_STATUS:
        return Answer(parameter, [&] { return control.GetFirmwareStatus(); });
    default:
        throw VYIErrorException(kInvalidParameter);
    }
}

}

int SequencerCommand(CDevice& device, uint32_t command, void* parameter, uint32_t size)
{
    // The control is fetched inside the guarded call, so a throw from there becomes a return code
    // like one from the command.
    return Guarded([&] { Execute(*device.GetSequencerControl(), command, {parameter, size, kNullPointer}); });
}

}
