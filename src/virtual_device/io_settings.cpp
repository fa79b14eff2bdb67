#include "virtual_device/io_settings.h"

#include "virtual_device/features.h"

#include <algorithm>
#include <utility>

namespace virtual_device::zent {
namespace {

constexpr uint32_t kAnyLine = 0x8; // a bit of the modes that wait for an input

constexpr std::pair<uint32_t, const char*> kActivations[] = {
    {trigger_mode::Rising, "RisingEdge"},
    {trigger_mode::Falling, "FallingEdge"},
    {trigger_mode::LevelHigh, "LevelHigh"},
    {trigger_mode::LevelLow, "LevelLow"},
};

// Settings that belong together. When one of them fails, the other groups are still carried out.
class Groups
{
public:
    explicit Groups(NtStatus whenFailed) : m_whenFailed(whenFailed) {}

    void Run(const auto& settings)
    {
        try {
            settings();
        } catch (const std::exception&) {
            m_result = m_whenFailed;
        }
    }

    NtStatus Result() const { return m_result; }

private:
    const NtStatus m_whenFailed;
    NtStatus m_result = kStatusSuccess;
};

void Execute(const NodeMap& features, const std::string& name)
{
    features.FindNodeAs<CommandNode>(name).Execute();
}

// ---- trigger

std::string LineOfInput(uint32_t input) // empty: the source stays as it is
{
    switch (input) {
    case 1:
        return "Line0";
    case 2:
        return "Line2";
    case 3:
        return "Line3";
    default:
        return {};
    }
}

bool HasLine(const NodeMap& features, const std::string& line)
{
    return features.FindNodeAs<EnumerationNode>("LineSelector").HasEntry(line);
}

void ListenTo(const NodeMap& features, const std::string& line, const std::string& source)
{
    if (line.empty() || !features.HasNodes(source, "LineSelector", "LineMode"))
        return;
    TrySetEnumerationEntry(features, source, line);
    if (!TrySetEnumerationEntry(features, "LineSelector", line))
        return;
    const auto mode = features.FindNodeAs<EnumerationNode>("LineMode");
    if (mode.Value() != "Input")
        mode.SetCurrentEntry("Input");
}

void SetActivation(const NodeMap& features, const std::string& name, uint32_t mode)
{
    const auto* const row = std::ranges::find(kActivations, mode, &std::pair<uint32_t, const char*>::first);
    if (row != std::end(kActivations))
        TrySetEnumerationEntry(features, name, row->second);
}

// A counter is active from a trigger until it has counted its images, and the camera exposes meanwhile.
void CountImagesOfTrigger(const NodeMap& features, uint32_t images)
{
    if (!features.HasNodes("TriggerSource", "TriggerMode", "TriggerActivation", "CounterSelector",
                           "CounterResetSource", "CounterEventSource", "CounterDuration", "CounterReset"))
        return;
    constexpr std::pair<const char*, const char*> settings[] = {
        {"TriggerSource", "Counter0Active"},      {"TriggerMode", "On"},
        {"TriggerActivation", "LevelHigh"},       {"CounterSelector", "Counter0"},
        {"CounterResetSource", "CounterTrigger"}, {"CounterEventSource", "ExposureStart"},
    };
    for (const auto& [name, entry] : settings)
        TrySetEnumerationEntry(features, name, entry);
    SetIntegerClamped(features, "CounterDuration", images);
    Execute(features, "CounterReset");
}

// ---- flash

void FollowExposure(const NodeMap& features, bool inverted)
{
    if (!TrySetEnumerationEntry(features, "LineSource", "FlashActive"))
        TrySetEnumerationEntry(features, "LineSource", "ExposureActive");
    TrySetBoolean(features, "LineInverter", inverted);
}

void HoldLevel(const NodeMap& features, const std::string& userOutput, bool high)
{
    TrySetEnumerationEntry(features, "LineSource", userOutput);
    TrySetBoolean(features, "LineInverter", false);
    if (TrySetEnumerationEntry(features, "UserOutputSelector", userOutput))
        TrySetBoolean(features, "UserOutputValue", high);
}

// Of the selected line.
void SetLineSource(const NodeMap& features, FlashMode mode, const std::string& userOutput)
{
    switch (mode) {
    case FlashMode::Off:
        if (!FollowsPwm(features)) {
            TrySetEnumerationEntry(features, "LineSource", "Off");
            TrySetBoolean(features, "LineInverter", false);
        }
        break;
    case FlashMode::LowWhileExposing:
    case FlashMode::LowWhileExposing2:
        FollowExposure(features, true);
        break;
    case FlashMode::HighWhileExposing:
    case FlashMode::HighWhileExposing2:
        FollowExposure(features, false);
        break;
    case FlashMode::High:
    case FlashMode::Low:
        HoldLevel(features, userOutput, mode == FlashMode::High);
        break;
    }
}

void SetOutput(const NodeMap& features, FlashMode mode, const std::string& number)
{
    const std::string line = "Line" + number;
    if (!features.HasNode("LineSelector") || !HasLine(features, line))
        return;
    SetEnumerationEntry(features, "LineSelector", line);
    const auto lineMode = features.FindNodeAs<EnumerationNode>("LineMode");
    if (lineMode.Value() != "Output")
        lineMode.SetCurrentEntry("Output");
    SetLineSource(features, mode, "UserOutput" + number);
}

// A line that no longer follows the flash output; it may have got another use already.
void Release(const NodeMap& features, const std::string& number)
{
    SetEnumerationEntry(features, "LineSelector", "Line" + number);
    if (IsExposureSource(ReadIfReadable<EnumerationNode>(features, "LineSource").value_or("")))
        SetLineSource(features, FlashMode::Off, {});
}

bool SelectMissedTriggers(const NodeMap& features)
{
    return TrySetEnumerationEntry(features, "CounterSelector", "Counter1");
}

}

bool SelectImageTrigger(const NodeMap& features)
{
    return TrySetEnumerationEntry(features, "TriggerSelector", "ExposureStart") ||
           TrySetEnumerationEntry(features, "TriggerSelector", "ReadOutStart");
}

bool IsExposureSource(const std::string& source)
{
    return source == "ExposureActive" || source == "FlashActive";
}

bool FollowsPwm(const NodeMap& features)
{
    return ReadIfReadable<EnumerationNode>(features, "LineSource") == "PWM0";
}

NtStatus SetTrigger(const NodeMap& features, const CaptureTriggerBlock& trigger)
{
    const uint32_t mode = trigger.mode & 0xFFFF;
    if (mode == trigger_mode::Software)
        return kStatusNotImplemented;
    const std::string line = LineOfInput(trigger.input);
    Groups groups(kStatusInvalidParameter);
    bool canTrigger = false;
    groups.Run([&] {
        canTrigger = features.HasNodes("TriggerSelector", "LineSelector");
        if (canTrigger)
            SelectImageTrigger(features);
    });
    groups.Run([&] { canTrigger = canTrigger && (line.empty() || HasLine(features, line)); });
    if (!canTrigger)
        return groups.Result();

    if (trigger.count >= 2 && (mode & kAnyLine)) {
        groups.Run([&] { CountImagesOfTrigger(features, trigger.count); });
        groups.Run([&] { ListenTo(features, line, "CounterTriggerSource"); });
        groups.Run([&] { SetActivation(features, "CounterTriggerActivation", mode); });
        return groups.Result();
    }
    groups.Run([&] { ListenTo(features, line, "TriggerSource"); });
    groups.Run([&] { SetActivation(features, "TriggerActivation", mode); });
    groups.Run([&] { SetFloatClamped(features, "TriggerDelay", trigger.delay); });
    groups.Run(
        [&] { TrySetEnumerationEntry(features, "TriggerMode", mode == trigger_mode::Off ? "Off" : "On"); });
    return groups.Result();
}

NtStatus SetTriggerDivider(const NodeMap& features, uint32_t divider)
{
    Groups groups(kStatusInvalidParameter);
    groups.Run([&] {
        if (features.HasNode("TriggerDivider") && SelectImageTrigger(features))
            features.FindNodeAs<IntegerNode>("TriggerDivider").SetValue(divider);
    });
    return groups.Result();
}

NtStatus GetTriggerDivider(const NodeMap& features, std::optional<uint32_t>& divider)
{
    Groups groups(kStatusInvalidParameter);
    groups.Run([&] {
        if (features.HasNode("TriggerDivider") && SelectImageTrigger(features))
            divider = static_cast<uint32_t>(features.FindNodeAs<IntegerNode>("TriggerDivider").Value());
    });
    return groups.Result();
}

NtStatus SetFlash(const NodeMap& features, const CaptureIoBlock& io, KnownFlash& known)
{
    const FlashMode mode{io.ioMode >> 16};
    Groups groups(kStatusIoError);
    groups.Run([&] {
        TrySetEnumerationEntry(features, "FlashReference", "ExposureActive");
        SetFloatClamped(features, "FlashStartDelay", io.flashDelay);
        if (io.flashDuration != known.duration)
            SetFloatClamped(features, "FlashDuration", io.flashDuration);
        known.duration = io.flashDuration;
    });
    groups.Run([&] { SetOutput(features, mode, "1"); });
    constexpr std::pair<uint32_t, const char*> lines[] = {{1, "2"}, {2, "3"}}; // by the bits of the extension
    for (const auto& [bit, number] : lines) {
        if (io.ioModeExtension & bit)
            groups.Run([&] { SetOutput(features, mode, number); });
        else if (known.followers & bit)
            groups.Run([&] { Release(features, number); });
    }
    known.followers = io.ioModeExtension;
    return groups.Result();
}

NtStatus CountMissedTriggers(const NodeMap& features)
{
    Groups groups(kStatusInvalidParameter);
    groups.Run([&] {
        if (!SelectMissedTriggers(features) ||
            !features.HasNodes("CounterResetSource", "CounterEventSource", "CounterTriggerSource",
                               "CounterDuration", "CounterReset"))
            return;
        SetEnumerationEntry(features, "CounterResetSource", "Counter1End");
        SetEnumerationEntry(features, "CounterEventSource", "ExposureTriggerMissed");
        SetEnumerationEntry(features, "CounterTriggerSource", "AcquisitionStart");
        const auto duration = features.FindNodeAs<IntegerNode>("CounterDuration");
        duration.SetValue(duration.Maximum());
        Execute(features, "CounterReset");
    });
    return groups.Result();
}

uint32_t GetMissedTriggers(const NodeMap& features)
{
    uint32_t missed = 0;
    Groups groups(kStatusIoError);
    groups.Run([&] {
        if (SelectMissedTriggers(features))
            missed = static_cast<uint32_t>(features.FindNodeAs<IntegerNode>("CounterValue").Value());
    });
    return missed;
}

void ResetMissedTriggers(const NodeMap& features)
{
    Groups groups(kStatusIoError);
    groups.Run([&] {
        if (SelectMissedTriggers(features))
            Execute(features, "CounterReset");
    });
}

}
