// What the device layer asks: levels, directions and abilities of lines, flash, counters, pulses.
#include "virtual_device/camera_messages.h"

#include "virtual_device/device.h"
#include "virtual_device/insist.h"
#include "virtual_device/io_settings.h"
#include "virtual_device/message_bytes.h"
#include "virtual_device/output_lines.h"

namespace virtual_device::zent {

using namespace messages;

namespace {

// The choice stays in the camera: later reads of the level, mode or source of a line speak of the
// line selected last, so this comes before each of them. The line's number is taken as the entry's
// value, not as part of its name.
void SelectLine(const NodeMap& features, int line)
{
    features.FindNodeAs<EnumerationNode>("LineSelector").SetCurrentEntryByValue(line);
}

// Asks for all levels at once where the camera can tell them, else for one line after another. A
// line whose level can't be read counts as low.
uint8_t ReadLines(const NodeMap& features) // "Line0" is bit 0
{
    SelectLine(features, 0);
    if (const auto all = ReadIfReadable<IntegerNode>(features, "LineStatusAll"))
        return static_cast<uint8_t>(*all);
    uint8_t levels = 0;
    for (int line = 0; line < kLines; ++line) {
        SelectLine(features, line);
        levels |= ReadIfReadable<BooleanNode>(features, "LineStatus").value_or(false) << line;
    }
    return levels;
}

// The answer is one byte at 4. It is cleared before the camera is asked, so a group that isn't
// handled below gets 0 together with success.
NtStatus AnswerLineStates(Device& device, const Answer& message)
{
    if (!device.NodeMap().HasNode("LineSelector"))
        return kStatusNotSupported;
    const auto group = message.Get(2);
    message.Put<uint8_t>(4, 0);
    const uint8_t levels = ReadLines(device.NodeMap());
    if (group == TriggerAndFlash)
        message.Put<uint8_t>(4, (levels & 1) << 1 | (levels >> 1 & 1));
    else if (group == GeneralPurpose || group == AlsoGeneralPurpose)
        message.Put<uint8_t>(4, levels >> kFirstGeneralLine);
    return kStatusSuccess;
}

NtStatus AnswerCounters(Device& device, const Answer& message)
{
    const FrameCounters counters = device.Engine().GetFrameCounters();
    message.Put(6, counters.deliveredFrames);
    message.Put(10, counters.missedTriggers);
    return kStatusSuccess;
}

// Some sources of a line are there only while a trigger is on.
class TriggerForAWhile
{
public:
    // The trigger is selected before its source and mode are touched, because those belong to the
    // selected one. Where a node is missing or the trigger is on already, m_wasOff stays false and
    // the destructor changes nothing.
    explicit TriggerForAWhile(const NodeMap& features) : m_features(features)
    {
        if (!features.HasNodes("TriggerSelector", "TriggerSource", "TriggerMode"))
            return;
        TrySetEnumerationEntry(features, "TriggerSelector", "ExposureStart");
        TrySetEnumerationEntry(features, "TriggerSource", "Line0");
        const auto mode = features.FindNodeAs<EnumerationNode>("TriggerMode");
        m_wasOff = mode.Value() == "Off";
        if (m_wasOff)
            mode.SetCurrentEntry("On");
    }

    // Puts back the mode alone; the selected trigger and its source stay as the constructor set
    // them.
    ~TriggerForAWhile()
    {
        if (m_wasOff)
            Insist([&] { SetEnumerationEntry(m_features, "TriggerMode", "Off"); });
    }

private:
    // Only a reference, so the features have to outlive the object.
    const NodeMap& m_features;
    bool m_wasOff = false;
};

// Goes into the message as it is, so the order of its fields is that of the answer.
struct FlashAbilities
{
    // Sets of modes, a bit for each.
    static constexpr uint32_t kExposureLow = 0x22, kExposureHigh = 0x44, kLevels = 0x18, kOff = 0x01;

    enum Extra : uint32_t
    {
        CountsTriggers = 1,
        FiltersInputs = 2,
        DelaysTriggers = 4,
    };

    FlashMode mode = FlashMode::Off;
    uint32_t modes = 0, extras = 0;
};
// The length of the message is tested against this size, and a further field would change what the
// asker gets from byte 6 on.
static_assert(sizeof(FlashAbilities) == 12);

// Adds up what the entries of the selected line's source offer. With an inverter an exposure
// source gives 0x44 | 0x22 = 0x66, without one just 0x44. A user output can be held at either
// level and so gives both bits of kLevels.
void ReadFlashSources(const NodeMap& features, const EnumerationNode& source, FlashAbilities& flash)
{
    using Flash = FlashAbilities;
    const bool canInvert = features.HasNode("LineInverter");
    for (const EnumerationEntryNode& entry : source.Entries()) {
        const std::string name = entry.SymbolicValue();
        if (name == "UserOutput1")
            flash.modes |= Flash::kLevels;
        else if (IsExposureSource(name))
            flash.modes |= Flash::kExposureHigh | (canInvert ? Flash::kExposureLow : 0);
        else if (name == "Off")
            flash.modes |= Flash::kOff;
        else if (name == "Counter0Active" && features.HasNode("CounterSelector"))
            flash.extras |= Flash::CountsTriggers;
    }
}

// Of an output that can't be changed.
uint32_t OnlyModes(const NodeMap& features, FlashMode mode)
{
    using Flash = FlashAbilities;
    // Outside of exposure, the mode that is set is the only one, and its number is the number of
    // its bit. An exposure output can still be turned round by an inverter, which gives it both
    // sets.
    if (mode != FlashMode::LowWhileExposing && mode != FlashMode::HighWhileExposing)
        return 1u << static_cast<uint32_t>(mode);
    if (features.HasNode("LineInverter"))
        return Flash::kExposureLow | Flash::kExposureHigh;
    return mode == FlashMode::LowWhileExposing ? Flash::kExposureLow : Flash::kExposureHigh;
}

// Finds what the flash output can do and in which mode it is. The asking itself changes the
// camera: it selects a line, turns the trigger on for a while and may set the source to "Off".
NtStatus AnswerFlashConfiguration(Device& device, const Answer& message)
{
    using Flash = FlashAbilities;
    const NodeMap& features = device.NodeMap();
    if (!message.Holds(6 + sizeof(Flash)))
        return kStatusSuccess;
    Flash flash;
    // An empty answer goes in first, so that the message holds zeros if a later step throws.
    message.Put(6, flash);
    // Has to live until the sources are listed, else those that need a trigger would be missing.
    // As a local object it also ends on an exception.
    const TriggerForAWhile trigger(features);
    // The line comes before the source is looked at, because "LineSource" tells of the selected
    // line.
    if (features.HasNode("LineSource"))
        TrySetEnumerationEntry(features, "LineSelector", "Line1");
    const auto source = FindIfPresent<EnumerationNode>(features, "LineSource");
    if (source && source->IsWritable())
        ReadFlashSources(features, *source, flash);
    if (features.HasNode("LineNoiseFilterDuration"))
        flash.extras |= Flash::FiltersInputs;
    if (features.HasNode("TriggerDelay"))
        flash.extras |= Flash::DelaysTriggers;
    if (source && source->IsReadable()) {
        flash.mode = ReadFlashMode(features);
        // A source that is none of the known flash modes is told as Off, and the camera is then
        // made to agree with that. An output that follows the PWM is left alone, as this would end
        // its pulses.
        if (flash.mode == FlashMode::Off && source->Value() != "Off" && !FollowsPwm(features))
            source->SetCurrentEntry("Off");
    }

    // Nothing was collected: the source is missing, can't be written or has no entry that counts
    // here. The modes then follow from the present one.
    if (flash.modes == 0)
        flash.modes = OnlyModes(features, flash.mode);
    message.Put(6, flash);
    return kStatusSuccess;
}

NtStatus AnswerDirections(const NodeMap& features, const Answer& message)
{
    if (!features.HasNodes("LineSelector", "LineMode"))
        return kStatusNotSupported;
    uint8_t outputs = 0;
    const NtStatus result = ForGeneralLines([&](int line, int bit) {
        SelectLine(features, line);
        outputs |= (features.FindNodeAs<EnumerationNode>("LineMode").Value() == "Output") << bit;
    });
    // A bit is set for a line that is an output and was asked for: asked for 0b11 with outputs
    // 0b10 gives 0b10. A 0 can thus mean an input or a line that wasn't asked for.
    message.Put<uint8_t>(4, message.Get(3) & outputs);
    return result;
}

// The four bytes lie in the message in this order, from byte 6 on.
struct LineAbilities // a bit for each line for any use
{
    uint8_t pwm = 0, trigger = 0, flash = 0, output = 0;
};

// Adds the line's bit to each use that it can have. The trigger comes first, since an input can be
// a trigger source without having any source of its own.
void ReadLineAbilities(const NodeMap& features, int line, uint8_t bit, LineAbilities& abilities)
{
    const std::string name = Numbered("Line", line);
    if (SelectImageTrigger(features) && features.HasNode("TriggerSource") &&
        features.FindNodeAs<EnumerationNode>("TriggerSource").HasEntry(name))
        abilities.trigger |= bit;
    // If the line can't be selected, the entries below would be those of the line before it, and
    // their abilities would be given to this one.
    if (!features.HasNode("LineSource") || !TrySetEnumerationEntry(features, "LineSelector", name))
        return;
    for (const auto& entry : features.FindNodeAs<EnumerationNode>("LineSource").Entries()) {
        const std::string source = entry.SymbolicValue();
        abilities.pwm |= source == "PWM0" ? bit : 0;
        abilities.flash |= IsExposureSource(source) ? bit : 0;
        abilities.output |= source == Numbered("UserOutput", line) ? bit : 0;
    }
}

// The group decides between two questions: which general lines are outputs now, or what each of
// them could be used for.
NtStatus AnswerLineDirections(Device& device, const Answer& message)
{
    const auto group = message.Get(2);
    if (group == GeneralPurpose)
        return AnswerDirections(device.NodeMap(), message);
    message.Put<uint8_t>(4, 0);
    if (group != Capabilities)
        return kStatusSuccess;
    LineAbilities abilities;
    message.Put(6, abilities);
    const NtStatus result = ForGeneralLines([&](int line, int bit) {
        ReadLineAbilities(device.NodeMap(), line, static_cast<uint8_t>(1 << bit), abilities);
    });
    message.Put(6, abilities);
    return result;
}

// Further values for the byte at 2, beside PwmHertz: they ask for the limits and steps instead of
// the present values.
enum PwmLimit : uint8_t
{
    PwmMinima = 0x64,
    PwmMaxima = 0x65,
    PwmIncrements = 0x66,
};

// The camera has the duty cycle as an integer, the message as a fraction, hence the division by
// kPercent in each case. A message that is too short, or asks for something else, is left as it is
// and still succeeds.
NtStatus AnswerPwm(Device& device, const Answer& message)
{
    struct Values
    {
        double frequency, dutyCycle;
    };
    const NodeMap& features = device.NodeMap();
    if (!message.Holds(6 + sizeof(Values)))
        return kStatusSuccess;
    if (!features.HasNodes("PWMFrequency", "PWMDutyCycle"))
        return kStatusNotSupported;
    const auto frequency = features.FindNodeAs<FloatNode>("PWMFrequency");
    const auto dutyCycle = features.FindNodeAs<IntegerNode>("PWMDutyCycle");
    switch (message.Get(2)) {
    case PwmHertz:
        message.Put(6, Values{frequency.Value(), dutyCycle.Value() / kPercent});
        break;
    case PwmMinima:
        message.Put(6, Values{frequency.Minimum(), dutyCycle.Minimum() / kPercent});
        break;
    case PwmMaxima:
        message.Put(6, Values{frequency.Maximum(), dutyCycle.Maximum() / kPercent});
        break;
    case PwmIncrements:
        // The frequency's step is fixed here; the camera is asked only for that of the duty cycle.
        message.Put(6, Values{0.1, dutyCycle.Increment() / kPercent});
        break;
    }
    return kStatusSuccess;
}

NtStatus AnswerThroughput(Device& device, const Answer& message)
{
    constexpr int64_t megabyte = 1 << 20;
    message.Put<uint32_t>(6, 0);
    const auto bytes = ReadIfReadable<IntegerNode>(device.NodeMap(), "DeviceLinkCalculatedThroughput");
    if (!bytes)
        return kStatusNotSupported;
    // Whole units of 2^20 bytes, rounded down: 125,000,000 bytes become 119.
    message.Put(6, static_cast<uint32_t>(*bytes / megabyte));
    return kStatusSuccess;
}

// A new kind of question needs a row here beside its function.
constexpr Row<Answer> kAnswers[] = {
    {LineStates, AnswerLineStates},
    {Counters, AnswerCounters},
    {FlashConfiguration, AnswerFlashConfiguration},
    {LineDirections, AnswerLineDirections},
    {Pwm, AnswerPwm},
    {Throughput, AnswerThroughput},
};

}

NtStatus AnswerCameraMessage(Device& device, std::span<uint8_t> message)
{
    return CarryOut<Answer>(kAnswers, device, Answer(message));
}

}
