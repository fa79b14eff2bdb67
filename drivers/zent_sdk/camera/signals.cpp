/*
 * Turns changes on a camera's lines into waiting triggers, counter values and flash counts. A
 * change of an input goes through Edge, which may queue a trigger or start counters; a counter
 * that starts or ends makes an edge of its own, which may trigger in turn. The camera looks at
 * WaitingTrigger and calls Expose for each exposure, which uses up one trigger and counts the
 * event. Triggers are accepted only between Start and Stop. Levels are not stored but worked out
 * from settings and inputs when asked.
 */
#include "drivers/zent_sdk/camera/signals.h"

#include <cmath>
#include <utility>

namespace zent_sim {
namespace {

constexpr const char* kLines[] = {"Line0", "Line1", "Line2", "Line3"}; // trigger, flash, two for any use
constexpr double kLongestTime = 16'777'215;                            // microseconds, like all times here

std::vector<std::string> Activations()
{
    return {"RisingEdge", "FallingEdge", "LevelHigh", "LevelLow"};
}

// Edges and levels are treated alike: RisingEdge and LevelHigh act when high is true, the other
// two when it is false. Whether there was a change at all is for the caller to know.
bool ActsAt(const std::string& activation, bool high)
{
    return high == (activation == "RisingEdge" || activation == "LevelHigh");
}

}

// The rows added here call back into this object, so it must stay in its place for as long as the
// features are used.
Signals::Signals(Features& features) : m_features(features)
{
    AddTrigger();
    AddLines();
    AddCounters();
    AddOutputSources();
}

void Signals::AddTrigger()
{
    Features& f = m_features;
    f.Enumeration("TriggerSelector", {"ExposureStart"});
    f.Enumeration("TriggerMode", {"Off", "On"});
    f.Enumeration("TriggerSource", {"Software", "Line0", "Line2", "Line3", "Counter0Active"});
    f.Enumeration("TriggerActivation", Activations());
    f.Float("TriggerDelay").Within(0, kLongestTime, 1);
    // A new divider starts a new count; triggers seen under the old one don't carry over.
    f.Integer("TriggerDivider", 1).Within(1, 64, 1).Then([this] { m_triggersSeen = 0; });
    // With another source chosen the command does nothing, and reports no error.
    f.Command("TriggerSoftware", [this] {
        if (m_features.Text("TriggerSource") == "Software")
            Trigger();
    });
}

void Signals::AddLines()
{
    Features& f = m_features;
    f.Enumeration("LineSelector", {std::begin(kLines), std::end(kLines)});
    f.Enumeration("LineMode", {"Input", "Output"})
        .Per("LineSelector")
        .Initially([](const Selected& line) { return line == "Line1" ? "Output" : "Input"; })
        .WritableIf([](const Selected& line) { return line == "Line2" || line == "Line3"; });
    f.Enumeration("LineSource", {"Off", "ExposureActive", "FlashActive", "Counter0Active", "PWM0",
                                 "UserOutput0", "UserOutput1", "UserOutput2", "UserOutput3"})
        .Per("LineSelector")
        .WritableIf([](const Selected& line) { return line != "Line0"; });
    f.Boolean("LineInverter").Per("LineSelector");
    f.Float("LineNoiseFilterDuration").Per("LineSelector").Within(0, 65'535);
    f.Boolean("LineStatus").Per("LineSelector").Computed([this](auto& line) {
        return int64_t{LineLevel(line)};
    });
    // Line0 is the lowest bit: Line1 and Line3 high give 2 + 8 = 10. Inversion is already in these
    // levels.
    f.Integer("LineStatusAll").Computed([this](auto&) {
        int64_t all = 0;
        for (size_t bit = 0; bit < std::size(kLines); ++bit)
            all |= LineLevel(kLines[bit]) << bit;
        return all;
    });
}

// A counter is active from its trigger until it has counted its duration.
void Signals::AddCounters()
{
    Features& f = m_features;
    const std::string selector = "CounterSelector";
    f.Enumeration(selector, {"Counter0", "Counter1"});
    f.Enumeration("CounterEventSource", {"Off", "ExposureStart", "ExposureTriggerMissed"}).Per(selector);
    f.Enumeration("CounterTriggerSource", {"Off", "AcquisitionStart", "Line0", "Line2", "Line3"})
        .Per(selector);
    f.Enumeration("CounterTriggerActivation", Activations()).Per(selector);
    f.Enumeration("CounterResetSource", {"Off", "CounterTrigger", "Counter0End", "Counter1End"})
        .Per(selector);
    f.Integer("CounterDuration", 1).Per(selector).Within(1, UINT32_MAX, 1);
    f.Integer("CounterValue").Per(selector).Computed([this](auto& name) { return m_counters[name].value; });
    // The selector's name is captured as a copy, as the local string is gone when the command
    // runs.
    f.Command("CounterReset", [this, selector] { ResetCounter(m_features.Text(selector)); });
}

// Flashes are counted, not timed: the times of flash and timer are only kept.
void Signals::AddOutputSources()
{
    Features& f = m_features;
    f.Enumeration("UserOutputSelector", {"UserOutput0", "UserOutput1", "UserOutput2", "UserOutput3"});
    f.Boolean("UserOutputValue").Per("UserOutputSelector");

    f.Enumeration("PWMSelector", {"PWM0"});
    f.Enumeration("PWMTriggerSource", {"Off", "UserOutput0"});
    f.Enumeration("PWMTriggerActivation", {"LevelHigh", "LevelLow"});
    f.Float("PWMFrequency", 1000).Within(1, 100'000);
    f.Integer("PWMDutyCycle", 50).Within(0, 100, 1);

    f.Enumeration("FlashReference", {"ExposureActive", "GlobalStartWindow"});
    for (const char* name : {"FlashStartDelay", "FlashDuration", "TimerDelay", "TimerDuration"})
        f.Float(name).Within(0, kLongestTime, 1);
}

// Whoever asks does so between two exposures.
bool Signals::Level(const std::string& signal) const
{
    // Line and signal levels ask each other, but this ends: no line has another line as its
    // source, and the PWM's gate is a user output.
    if (signal.starts_with("Line"))
        return LineLevel(signal);
    if (signal.starts_with("UserOutput"))
        return m_features.Int("UserOutputValue", signal);
    if (signal == "Counter0Active")
        return m_counters.at("Counter0").active;
    // Other names count as low, among them ExposureActive and FlashActive, since no exposure is
    // under way when this is asked.
    return signal == "PWM0" && PwmLevel();
}

// The inverter acts on outputs and inputs alike. An input that was never set is low before
// inversion.
bool Signals::LineLevel(const std::string& line) const
{
    const bool inverted = m_features.Int("LineInverter", line);
    if (m_features.Text("LineMode", line) == "Output")
        return Level(m_features.Text("LineSource", line)) != inverted;
    return (m_inputs.contains(line) && m_inputs.at(line)) != inverted;
}

bool Signals::PwmLevel() const
{
    const std::string gate = m_features.Text("PWMTriggerSource");
    if (gate == "Off" || !ActsAt(m_features.Text("PWMTriggerActivation"), Level(gate)))
        return false;
    const double seconds = std::chrono::duration<double>(Clock::now().time_since_epoch()).count();
    // The fraction of the current period, in percent, is compared with the duty cycle: at 1000 Hz,
    // 12.3 ms is 12.3 periods, and 30 < 50 is high. A duty cycle of 0 is never high, one of 100
    // always, because the fraction stays below 1.
    return std::fmod(seconds * m_features.Real("PWMFrequency"), 1) * 100 < m_features.Int("PWMDutyCycle");
}

// Levels are compared after inversion, so raising an inverted input makes a falling edge. Setting
// the same level again makes none. On an output the value is only remembered.
void Signals::SetInput(const std::string& line, bool high)
{
    const bool before = LineLevel(line);
    m_inputs[line] = high;
    if (m_features.Text("LineMode", line) == "Input" && LineLevel(line) != before)
        Edge(line, !before);
}

void Signals::Pulse(const std::string& line, std::chrono::microseconds width)
{
    // A pulse just as long as the filter's duration still passes.
    if (width.count() < m_features.Real("LineNoiseFilterDuration", line))
        return;
    // The pulse goes away from the resting level and back, so it makes two edges, and a line
    // resting high pulses low.
    const bool resting = m_inputs[line];
    SetInput(line, !resting);
    SetInput(line, resting);
}

// Both the trigger and the counters may act on the same edge. StartCounter can come back here with
// the counter's own signal, but no counter is triggered by another, so it goes no deeper.
void Signals::Edge(const std::string& signal, bool high)
{
    const Features& f = m_features;
    if (f.Text("TriggerSource") == signal && ActsAt(f.Text("TriggerActivation"), high))
        Trigger();
    for (const auto& [name, counter] : m_counters) {
        if (f.Text("CounterTriggerSource", name) == signal &&
            ActsAt(f.Text("CounterTriggerActivation", name), high))
            StartCounter(name);
    }
}

void Signals::Trigger()
{
    // The order matters: a trigger counts towards the divider only while acquiring in triggered
    // mode. With a divider of 3, two are swallowed and the third is queued.
    if (!m_acquiring || !IsTriggered() || ++m_triggersSeen < m_features.Int("TriggerDivider"))
        return;
    m_triggersSeen = 0;
    m_triggers.push_back(Clock::now());
}

void Signals::MissTrigger()
{
    if (m_acquiring && IsTriggered())
        Count("ExposureTriggerMissed");
}

// A trigger for a counter that is already active can clear its value but makes no second edge.
void Signals::StartCounter(const std::string& name)
{
    Counter& counter = m_counters[name];
    if (m_features.Text("CounterResetSource", name) == "CounterTrigger")
        counter.value = 0;
    if (!std::exchange(counter.active, true))
        Edge(name + "Active", true);
}

// A counter triggered by the start of acquisition stays active while acquiring, as that event
// won't come again before the next start. Others wait for their next trigger.
void Signals::ResetCounter(const std::string& name)
{
    const bool triggered = m_acquiring && m_features.Text("CounterTriggerSource", name) == "AcquisitionStart";
    m_counters[name] = {.active = triggered};
}

void Signals::Count(const std::string& event)
{
    for (auto& [name, counter] : m_counters) {
        if (!counter.active || m_features.Text("CounterEventSource", name) != event)
            continue;
        // With a duration of 3, the third event ends the counter.
        if (++counter.value < m_features.Int("CounterDuration", name))
            continue;
        counter.active = false;
        if (m_features.Text("CounterResetSource", name) == name + "End")
            counter.value = 0;
        // Comes last, so that whatever the edge sets off finds the counter already ended.
        Edge(name + "Active", false);
    }
}

void Signals::Start()
{
    // Drops triggers left from before. The flag must be set before the edge, because the edge may
    // start Counter0, whose signal may be the trigger source, and Trigger ignores it when not
    // acquiring.
    Stop();
    m_acquiring = true;
    Edge("AcquisitionStart", true);
}

void Signals::Stop()
{
    m_acquiring = false;
    m_triggers.clear();
    m_triggersSeen = 0;
}

void Signals::Expose()
{
    // Must come before the count: the count can end Counter0, and that edge may queue a new
    // trigger, which a later pop could take away unused.
    if (!m_triggers.empty())
        m_triggers.pop_front();
    Count("ExposureStart");
    for (const char* line : kLines) {
        const std::string source = m_features.Text("LineSource", line);
        if (m_features.Text("LineMode", line) == "Output" &&
            (source == "ExposureActive" || source == "FlashActive"))
            ++m_flashes[line];
    }
}

void Signals::LosePower()
{
    for (auto& [name, counter] : m_counters)
        counter = {};
}

bool Signals::IsTriggered() const
{
    return m_features.Text("TriggerMode") == "On";
}

// A level is looked at anew on each call. With an edge activation in triggered mode the answer is
// no, and exposures need a waiting trigger.
bool Signals::RunsFreely() const
{
    const std::string activation = m_features.Text("TriggerActivation");
    return !IsTriggered() ||
           (activation.starts_with("Level") && ActsAt(activation, Level(m_features.Text("TriggerSource"))));
}

// The oldest trigger, which stays in the queue until Expose removes it.
std::optional<Clock::time_point> Signals::WaitingTrigger() const
{
    return m_triggers.empty() ? std::nullopt : std::optional(m_triggers.front());
}

}
