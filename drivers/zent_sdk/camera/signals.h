// A camera's lines, and what is wired to them: trigger, counters, flash, user outputs, PWM.
#pragma once

#include "drivers/zent_sdk/camera/features.h"
#include "drivers/zent_sdk/turn.h"

namespace zent_sim {

class Signals
{
public:
    explicit Signals(Features& features); // adds its rows

    // From outside
    void SetInput(const std::string& line, bool high);
    void Pulse(const std::string& line, std::chrono::microseconds width);
    void MissTrigger();
    uint64_t Flashes(const std::string& line) { return m_flashes[line]; }

    // From the camera
    void Start();
    void Stop();
    void Expose();
    void LosePower();

    bool IsTriggered() const;
    bool RunsFreely() const; // untriggered, or for as long as a level lasts
    std::optional<Clock::time_point> WaitingTrigger() const;

private:
    struct Counter
    {
        bool active = false;
        int64_t value = 0;
    };

    void AddTrigger();
    void AddLines();
    void AddCounters();
    void AddOutputSources();

    bool Level(const std::string& signal) const;
    bool LineLevel(const std::string& line) const;
    bool PwmLevel() const;
    void Edge(const std::string& signal, bool high);
    void Trigger();
    void StartCounter(const std::string& name);
    void ResetCounter(const std::string& name);
    void Count(const std::string& event);

    Features& m_features;
    bool m_acquiring = false;
    int64_t m_triggersSeen = 0;
    std::deque<Clock::time_point> m_triggers;
    std::map<std::string, bool> m_inputs;
    std::map<std::string, Counter> m_counters{{"Counter0", {}}, {"Counter1", {}}};
    std::map<std::string, uint64_t> m_flashes;
};

}
