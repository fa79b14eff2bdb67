/*
 * Moves the T3 core between sleep, standby, stopped, free run and triggered operation, and waits
 * for its status registers to confirm sleep, standby and the end of a frame. SetMode reads the
 * state once, leaves sleep before standby, and only then lets ChangeTrigger write the trigger
 * mode. StopFrame serves ChangeTrigger and WhileStopped, and leaves the trigger mode at kStopped.
 */
#include "camera/ccd/t3/entity.h"

namespace ccd {

namespace {

constexpr uint32_t kTries = 60000; // a millisecond apart

// Bits of TCMODE
constexpr uint32_t kTriggerModeBits = 0xC00;
constexpr uint32_t kForceEnd = 0xE0; // FORCE_EXP_END, FORCE_FRAME_END, NO_BAD_FRAME
// Bits of TCSTATUS
constexpr uint32_t kFrameEnded = 0x200040; // STATE_READY_TRIG, LAST_REGION
constexpr uint32_t kEndForced = 0xC00;

}

CT3Entity::CT3Entity(const CRegisterMapT3Access& registers, const CCcdTimingStructure& timing)
    : m_registers(registers), m_field(registers, timing), m_precisionTiming(registers)
{
}

CT3Entity::State CT3Entity::GetState() const
{
    if (m_registers.ReadNow(t3::SLEEP_STATUS))
        return State::Asleep;
    if (m_registers.ReadNow(t3::TC_STANDBY))
        return State::Standby;
    // The index is a two-bit field, as kTriggerModeBits shows, so the four entries cover whatever
    // is read; 3 gives Unknown.
    constexpr State kByTriggerMode[]{State::Stopped, State::FreeRun, State::Triggered, State::Unknown};
    return kByTriggerMode[m_registers.ReadNow(t3::TRIGGER_MODE)];
}

void CT3Entity::SetSleep(bool on) const
{
    m_registers.WriteNow(t3::SLEEP, on);
    Check(m_registers.GetRegisterMap().WaitForValue(t3::SLEEP_STATUS, on, kTries));
}

void CT3Entity::SetStandby(bool on) const
{
    if (m_registers.ReadNow(t3::TC_MODE) == on)
        return;
    m_registers.WriteNow(t3::TC_STANDBY, on);
    Check(m_registers.GetRegisterMap().WaitForValue(t3::TC_MODE, on, kTries));
}

void CT3Entity::SetMode(Mode mode)
{
    const State state = GetState();
    if (mode == Mode::Sleep) {
        Guarded([&] { SetStandby(true); }); // sleep stops the core in any case
        SetSleep(true);
        return;
    }
    if (state == State::Asleep) {
        Require(mode <= Mode::Awake);
        SetSleep(false);
    }
    SetStandby(mode == Mode::Standby);

    // A core that already runs freely is passed on as kStopped, so the mode is merely written
    // again and the current frame isn't ended.
    if (mode == Mode::FreeRun)
        ChangeTrigger(kFreeRun, state == State::Triggered ? kTriggered : kStopped);
    if (mode == Mode::Triggered)
        ChangeTrigger(kTriggered, state == State::FreeRun ? kFreeRun : kStopped);
}

// While it runs in the other mode, the core has to be stopped; it must not stay so after a failure.
void CT3Entity::ChangeTrigger(TriggerMode mode, TriggerMode former) const
{
    const int result = Guarded([&] {
        if (former != kStopped)
            StopFrame();
        m_registers.WriteNow(t3::TRIGGER_MODE, mode);
    });
    // Guarded as well, so that a failure to restore the former mode doesn't hide the first error.
    if (result != kSuccess && former != kStopped)
        Guarded([&] { m_registers.WriteNow(t3::TRIGGER_MODE, former); });
    Check(result);
}

void CT3Entity::StopFrame() const
{
    CRegisterMap& map = m_registers.GetRegisterMap();
    // Both values written below have the trigger bits at zero, so no new frame follows the one
    // that is ended; the second value takes back the force bits.
    const uint32_t stopped = m_registers.ReadNow(t3::TCMODE) & ~(kTriggerModeBits | kForceEnd);
    const auto forceEnd = [&] {
        m_registers.WriteNow(t3::TCMODE, stopped | kForceEnd);
        Check(map.WaitForBitsSet(t3::TCSTATUS, kFrameEnded, kTries));
    };
    WithLastStep(forceEnd, [&] { m_registers.WriteNow(t3::TCMODE, stopped); });
    Check(map.WaitForBitsClear(t3::TCSTATUS, kEndForced, kTries));
}

void CT3Entity::SetTriggerMode(uint32_t mode) const
{
    m_registers.Write(t3::TRIGGER_MODE, mode);
}

}
