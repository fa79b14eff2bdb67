#include "virtual_device/io_settings.h"

#include "base/errors.h"
#include "virtual_device/features.h"
#include "virtual_device/output_lines.h"

#include <algorithm>
#include <span>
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

    void Run(const auto& settings, std::source_location where = std::source_location::current())
    {
        if (!Attempt(settings, where))
            m_result = m_whenFailed;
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

constexpr std::pair<uint32_t, const char*> kInputs[] = {{1, "Line0"}, {2, "Line2"}, {3, "Line3"}};

std::string LineOfInput(uint32_t input) // empty: the source stays as it is
{
    const auto* const row = std::ranges::find(kInputs, input, &std::pair<uint32_t, const char*>::first);
    return row != std::end(kInputs) ? row->second : "";
}

// Of the rows with a name.
std::optional<uint32_t> NumberOf(std::span<const std::pair<uint32_t, const char*>> rows,
                                 const std::string& name)
{
    const auto row = std::ranges::find(rows, name, &std::pair<uint32_t, const char*>::second);
    return row != rows.end() ? std::optional(row->first) : std::nullopt;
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
    if (TrySetEnumerationEntry(features, "LineSelector", line))
        MakeInput(features);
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

std::optional<CaptureTriggerBlock> GetTrigger(const NodeMap& features)
{
    const auto read = [&](const char* name) {
        return ReadIfReadable<EnumerationNode>(features, name).value_or("");
    };
    CaptureTriggerBlock trigger{};
    if (!features.HasNode("TriggerSelector") || !SelectImageTrigger(features))
        return trigger;
    if (read("TriggerMode") != "On") {
        trigger.input = NumberOf(kInputs, read("TriggerSource")).value_or(kInputs[0].first);
        return trigger;
    }
    const bool counts = read("TriggerSource") == "Counter0Active" &&
                        TrySetEnumerationEntry(features, "CounterSelector", "Counter0");
    const auto input = NumberOf(kInputs, read(counts ? "CounterTriggerSource" : "TriggerSource"));
    const auto mode = NumberOf(kActivations, read(counts ? "CounterTriggerActivation" : "TriggerActivation"));
    if (!input || !mode)
        return std::nullopt;
    trigger.input = *input;
    trigger.mode = *mode;
    if (counts)
        trigger.count =
            static_cast<uint32_t>(ReadIfReadable<IntegerNode>(features, "CounterDuration").value_or(1));
    return trigger;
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

NtStatus SetFlashTimes(const NodeMap& features, const CaptureIoBlock& io, uint32_t& known)
{
    Groups groups(kStatusIoError);
    groups.Run([&] {
        TrySetEnumerationEntry(features, "FlashReference", "ExposureActive");
        SetFloatClamped(features, "FlashStartDelay", io.flashDelay);
        if (io.flashDuration != known)
            SetFloatClamped(features, "FlashDuration", io.flashDuration);
        known = io.flashDuration;
    });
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
        TrySetEnumerationEntry(features, "CounterResetSource", "Counter1End");
        TrySetEnumerationEntry(features, "CounterEventSource", "ExposureTriggerMissed");
        TrySetEnumerationEntry(features, "CounterTriggerSource", "AcquisitionStart");
        SetIntegerClamped(features, "CounterDuration", INT64_MAX);
        if (features.FindNode("CounterReset").IsWritable())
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
