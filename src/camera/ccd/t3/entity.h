// A camera's T3 timing core as a whole: its field, its clock edges, and whether and when it makes frames.
#pragma once

#include "camera/ccd/t3/field.h"
#include "camera/ccd/t3/precision_timing.h"

namespace ccd {

class CT3Entity
{
public:
    enum class Mode : uint32_t
    {
        FreeRun,
        Triggered,
        Standby,
        Running, // out of standby, with the trigger as it was
        Sleep,   // the clock may change
        Awake,   // as Running
    };
    enum TriggerMode : uint32_t
    {
        kStopped,
        kFreeRun,
        kTriggered,
    };

    CT3Entity(const CRegisterMapT3Access& registers, const CCcdTimingStructure& timing);

    const CRegisterMapT3Access& GetRegisters() const { return m_registers; }
    CT3Field& GetField() { return m_field; }
    const CT3PrecisionTiming& GetPrecisionTiming() const { return m_precisionTiming; }

    // These wait for the core, a minute at most for each step.
    void SetMode(Mode mode);
    void StopFrame() const; // ends the frame at once; there is no other until a trigger mode is set
    void SetTriggerMode(uint32_t mode) const;

    // Does the work between two frames. If the core can't be started again, the next call tries that.
    void WhileStopped(auto work)
    {
        if (const uint32_t mode = m_registers.ReadNow(t3::TRIGGER_MODE); mode != kStopped)
            m_interruptedMode = mode;
        const auto stopAndWork = [&] {
            StopFrame();
            work();
        };
        WithLastStep(stopAndWork, [&] { SetTriggerMode(m_interruptedMode); });
    }

private:
    enum class State
    {
        Unknown,
        Standby,
        Stopped,
        FreeRun,
        Triggered,
        Asleep,
    };

    State GetState() const;
    void SetSleep(bool on) const;
    void SetStandby(bool on) const;
    void ChangeTrigger(TriggerMode mode, TriggerMode former) const;

    CRegisterMapT3Access m_registers;
    CT3Field m_field;
    CT3PrecisionTiming m_precisionTiming;
    uint32_t m_interruptedMode = kStopped;
};

}
