/*
 * Turns the settings in m_set into registers of an I2C sensor, on top of the shared rolling
 * shutter base. Exposure and gain steps put their results into m_pending; SendFrameRegisters later
 * writes that set to the sensor and to the camera's timer, so a change there has no effect until
 * it is sent. Trigger, shutter, window and test pattern methods write to the sensor at once. Two
 * flags link the methods: m_rearmTrigger changes how the link is stopped and whether the trigger
 * is switched after a frame change, and m_restarted spares the first shutter switch after a
 * restart the pause of live images.
 */
#include "camera/imx/imx178.h"

#include "base/board_types.h"
#include "camera/live_pause.h"
#include "camera/truncate.h"
#include "platform/system.h"

#include <algorithm>
#include <optional>
#include <tuple>
#include <utility>

namespace camera::imx {

namespace {

constexpr uint16_t kStandby = 0x3000;
constexpr uint16_t kLanes = 0x3004;
constexpr uint16_t kTriggerControl = 0x300C;
constexpr uint16_t kBlackLevel = 0x3015;
constexpr uint16_t kBlackClamp = 0x3018;
constexpr uint16_t kGainBoost = 0x301B;
constexpr uint16_t kGain = 0x301F; // tenths of a decibel
constexpr uint16_t kShutterLine = 0x3034;
constexpr uint16_t kExposureLines = 0x3037;
constexpr uint16_t kOutputMode = 0x3059;
constexpr uint16_t kPatternControl = 0x3099;
constexpr uint16_t kDivider = 0x3101;
constexpr uint16_t kWindowX = 0x319C, kWindowWidth = 0x319E, kWindowY = 0x31A0, kWindowHeight = 0x31A2;

constexpr uint8_t kAnalogStandby = 0x01, kDigitalStandby = 0x06;

// Sensor addresses and timer words stand side by side here; the sequencer gets them as one list.
constexpr uint16_t kExposureRegisters[]{kShutterLine, kFrameWord, kStartWord};
constexpr uint16_t kGainRegisters[]{kGain, kGain + 1};
constexpr uint16_t kXRegisters[]{kWindowX, kWindowX + 1};
constexpr uint16_t kYRegisters[]{kWindowY, kWindowY + 1};

constexpr CommandBus kI2cBus{
    .busType = 1,
    .addressBytes = 2,
    .addressBits = 16,
    .dataBytes = 1,
    .dataBits = 8,
    .command = 0x1A,
    .clock = 400'000,
};

// The numbers feed the formulas below: offsetY lengthens both the window and the blanking, and
// pauseLines keeps the timer's start behind a running readout.
constexpr Wiring kWiring{
    .bus = kI2cBus,
    .standby = kStandby,
    .standbyBits = kAnalogStandby | kDigitalStandby,
    .lineLength = 0x302F,
    .mirror = 0x300F,
    .sequencer = {kExposureRegisters, kGainRegisters, kXRegisters, kYRegisters},
    .pixelSize = 240,
    .minWidth = 88,
    .offsetY = 2,
    .pauseLines = 16,
    .sourceGain = 1.1,
    .longExposureGain = 1.3,
    .exposureOffset = 0.005,
    .linkSettleTime = 20,
};

// Limits the master gain before the source gain multiplies it, so with a source gain of 1.1 the
// product can reach 15.95.
constexpr double kHighestGain = 14.5;

}

CCameraSonyImx178::CCameraSonyImx178(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
    : CCameraSonyImx_RS(sensorId, device, kWiring, kHighestGain, previous)
{
    // Belongs in the body because m_set is a member of a base class. The height counts in
    // GetReadoutLines.
    m_set.aoi = {.width = 3048, .height = 2036};
}

// ---- Start and standby

int CCameraSonyImx178::InitSensor(uint32_t keep)
{
    // Noted before the base class runs, so that a shutter switch during the start already finds
    // it.
    m_restarted = keep != 0;
    return CCameraSonyImx_RS::InitSensor(keep);
}

void CCameraSonyImx178::StopDataInterface()
{
    constexpr uint32_t kLinkOn = 0x1, kTriggerArmed = 0x2;
    Check(m_lvds.PowerDown());
    // The trigger bit goes in a write of its own, before the link bit. Without m_rearmTrigger it
    // stays as it is.
    if (m_rearmTrigger)
        ChangeFpga(kDataLinkRegister, kTriggerArmed, 0);
    ChangeFpga(kDataLinkRegister, kLinkOn, 0);
}

// It has to run freely while the link is trained.
void CCameraSonyImx178::WakeUp()
{
    // The trigger is switched off for the wake-up; the last line of the method restores it from
    // m_set, which is not touched here.
    if (m_set.triggered) {
        WriteDirect(kTriggerControl, 0);
        platform::SleepMs(10);
    }
    // The analog part wakes first and gets 10 ms before the digital part follows. The link starts
    // after both, 20 ms later.
    SetBits(kStandby, kAnalogStandby, false);
    platform::SleepMs(10);
    SetBits(kStandby, kDigitalStandby, false);
    platform::SleepMs(20);
    StartDataInterface();
    WriteDirect(kTriggerControl, m_set.triggered);
}

// The mode changes while the sensor is in standby. If BeginStandby fails, the old mode is still in
// place; if EndStandby fails, the old mode is put back and the wake-up is tried once more.
int CCameraSonyImx178::SetShutterMode(uint32_t mode)
{
    if (!m_link.board.hasPersistentMemory && !m_link.board.Is(board::kUsb3KA))
        return kNotSupportedByCamera;
    return Guarded([&] {
        LivePause pause(m_device);
        Check(BeginStandby());
        const uint32_t before = std::exchange(m_rearmTrigger, mode);
        if (const int result = EndStandby(); result != kSuccess) {
            m_rearmTrigger = before;
            std::ignore = EndStandby(); // the first failure counts
            // Throws the first result, so Resume below is reached only after a successful wake-up.
            Check(result);
        }
        Check(pause.Resume());
    });
}

// ---- Readout

void CCameraSonyImx178::ApplyPixelClockRegisters(const TimingEntry& entry)
{
    const bool four = entry.lanes == 4; // or eight
    WriteMasked(kLanes, four ? 0x03 : 0x01, 0x0F);
    WriteMasked(kOutputMode, four ? 0x30 : 0x10, 0x70);
    // Whole division maps dividers 1, 2 and 4 to the codes 0, 1 and 2.
    WriteMasked(kDivider, entry.divider / 2, 0x03);
}

// Only window 0 is written; a call for another index or for switching off does nothing.
void CCameraSonyImx178::SetSensorAoiWindow(const Area& window, uint32_t index, bool enable)
{
    constexpr uint32_t kMirroredColumns = 4, kMirroredRows = 2018; // where the sensor counts from then
    if (index != 0 || !enable)
        return;
    // The mirrored row start contains this height, so the start has to be written again whenever
    // the height changes. A window of 100 rows at row 50 gives a height of 102, and a start of 50,
    // or 50 + 2018 + 102 = 2170 when mirrored.
    const uint32_t height = m_wiring.offsetY + window.height;
    WriteWord(kWindowX, window.x + (m_set.mirror & VY_MIRROR_LEFT_RIGHT ? kMirroredColumns : 0));
    WriteWord(kWindowY, window.y + (m_set.mirror & VY_MIRROR_UP_DOWN ? kMirroredRows + height : 0));
    WriteWord(kWindowWidth, window.width);
    WriteWord(kWindowHeight, height);
}

void CCameraSonyImx178::SetAoiWindow(const Area& window)
{
    // The sensor cuts the window itself; a crop left in the FPGA would cut it a second time.
    SetSensorAoiWindow(window, 0, true);
    ClearFpgaCropIfAny();
}

// ---- Frames and exposure

int CCameraSonyImx178::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    // Works in whole lines. At a line length of 1000 a line takes 13.51 us, so the shortest frame
    // needs 23 lines; an area 2036 high needs 2063 plus any GigE blanking, and then the readout
    // decides, at about 27.9 ms.
    const double line = GetLineTimeUs();
    const uint32_t readout = GetReadoutLines() + (m_set.triggered ? 12 : 0);
    double shortest = std::max(ToU32(kShortestFrame / line) + 1, readout) * line;
    double longest = GetLongestFrameUs();
    // Long exposure and merged lines leave one possible frame time, so both ends become equal.
    // Long exposure is asked first.
    if (m_set.longExposure)
        shortest = longest = CapLongFrame(GetLongFrameUs(readout));
    else if (m_set.merge.IsOn())
        shortest = longest = GetReadingLines() * ReadingsPerImage() * line;
    return GiveFrameTimes(shortest, longest, minimum, maximum, increment);
}

int CCameraSonyImx178::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                                 const Now&)
{
    // Lines that an exposure may fill. With a triggered period of 3000 and a readout of 2063
    // lines, a global start leaves 3000 - 2062 = 938, a rolling one 2991.
    uint32_t lines = m_pending.frameLines - m_model.minShutterLine;
    if (m_set.triggered)
        lines = m_pending.periodLines - (StartsGlobally() ? GetReadoutLines() - 1 : 9);
    // With a global start the longest time is given as it is; otherwise it is cut to whole lines,
    // so that it can be reached in steps of the increment.
    const double longest = GetLongestExposure(lines, 1001);
    *minimum = ExposureOfLines(1);
    *maximum = StartsGlobally() ? longest : ExposureOfLines(WholeLinesIn(longest));
    return Give(increment, GetLineTimeMs());
}

void CCameraSonyImx178::SetExposureLines(uint32_t lines)
{
    const uint32_t frame = m_pending.frameLines;
    // The exposure runs from the shutter line to the end of the frame, so a longer one starts
    // earlier, but not before this line.
    const uint32_t earliest =
        m_set.triggered && m_set.merge.IsTriggered(false) ? kFirstTriggeredLine : m_model.minShutterLine;
    // The inner minimum keeps the unsigned subtraction from wrapping: 5000 lines in a frame of
    // 2100 give 0, which is then raised to the earliest line. 100 lines give 2000.
    m_pending.shutterLine = std::max(frame - std::min(frame, lines), earliest);
    // In these modes the requested lines are stored as the exposure; otherwise it is what remains
    // after the limit above.
    const bool frameFollows = m_set.longExposure || m_set.triggered;
    m_set.exposure = ExposureOfLines(frameFollows ? lines : frame - m_pending.shutterLine);
}

void CCameraSonyImx178::SendFrameRegisters()
{
    // Derived from the shutter line, so SetExposureLines has to run first. The sensor and the
    // timer get the same length.
    const uint32_t exposure = m_pending.frameLines - m_pending.shutterLine;
    WriteAtOnce(kGain, m_pending.analogGain, 2);
    WriteAtOnce(kBlackLevel, m_pending.blackLevel, 2);
    WriteAtOnce(kExposureLines, exposure, 3);
    WriteAtOnce(kShutterLine, m_pending.shutterLine, 3);
    // The timer takes one less than the number of lines: 2100 is sent as 2099.
    WriteTimer(kFrameWord, m_pending.frameLines - 1);
    WriteTimer(kExposureWord, exposure);
    WriteTimer(kStartWord, m_pending.timerStart);
}

uint32_t CCameraSonyImx178::GetTimerStart(bool byInput) const
{
    constexpr double kShortestDelay = 0.015; // milliseconds
    const uint32_t exposure = m_pending.frameLines - m_pending.shutterLine;
    uint32_t line = m_pending.periodLines - exposure; // may wrap in free run
    // An external trigger can come while the last frame is still read out, so the start waits
    // until the exposure ends pauseLines after the readout. With a readout of 2063 and an exposure
    // of 100 lines that is 2079 - 100 = 1979. An exposure longer than that leaves only the short
    // delay.
    if (byInput && !m_set.merge.IsOn()) {
        const uint32_t busy = GetReadoutLines() + m_wiring.pauseLines;
        line = std::max(busy - std::min(busy, exposure), ToU32(kShortestDelay / GetLineTimeMs() + 1) + 3);
    }
    return std::max<uint32_t>({line, m_model.minTimerLine, StartsGlobally() ? GetReadoutLines() : 0}) + 1;
}

// From the start of a frame to the start of its exposure.
int CCameraSonyImx178::GetFlashOffset(uint32_t* offset, const Now&)
{
    const double line = GetLineTimeUs();
    return Give(offset, ToU32(m_set.triggered ? line * (m_written.shutterLine + 22) : line * 12 - 6));
}

// ---- Trigger and shutter

void CCameraSonyImx178::AfterFrameRegisters(bool live, bool byInput)
{
    // Live images started by software triggers are left alone; single images and external triggers
    // get the switch.
    if (!m_rearmTrigger || !m_set.triggered || (live && !byInput))
        return;
    // Off, then on, with a wait after each, so that the sensor sees both edges.
    for (const bool on : {false, true}) {
        WriteDirect(kTriggerControl, on);
        AwaitTriggerSwitch();
    }
}

void CCameraSonyImx178::SetTriggerModeRegister(bool on)
{
    WriteDirect(kTriggerControl, on);
    // Set after the write has succeeded and before StartsGlobally is asked, so that the shutter
    // registers follow the new mode.
    m_set.triggered = m_pending.triggered = on;
    WriteShutterRegisters(StartsGlobally());
    AwaitTriggerSwitch();
    FollowTriggerMode();
}

void CCameraSonyImx178::WriteShutterRegisters(bool globalStart)
{
    WriteDirect(0x3012, globalStart ? 0x01 : 0);
    WriteDirect(0x3061, globalStart ? 0x12 : 0);
    // Switches the upper four bits and keeps the lower four.
    Check(m_registers.SetBits(0x305E, 0xF0, globalStart, true));
}

// A restart puts the shutter back before the live images go on.
void CCameraSonyImx178::SwitchShutter(bool globalStart)
{
    uint32_t live = 0;
    std::optional<LivePause> pause;
    // The exchange comes first in the condition, so the flag is cleared by every call, whether or
    // not images are live.
    if (!std::exchange(m_restarted, false) && m_link.IsLiveEndless(&live))
        pause.emplace(m_device);
    WriteShutterRegisters(globalStart);
    if (pause)
        Check(pause->Resume());
}

// ---- Levels

void CCameraSonyImx178::ApplyGainFactors(const GainFactors& gains)
{
    Check(m_link.SetFirmwareRgbGains(gains.red, gains.green, gains.blue));
    WriteDirect(kGainBoost, m_set.gainBoost ? 0x1E : 0);
    // Only the pending value changes here. The color gains went to the firmware above, so the
    // sensor gets the master gain alone.
    m_pending.analogGain = ToU32(TenthsOfDecibel(m_set.sourceGain * std::min(gains.master, kHighestGain)));
    // Keeps the gains as asked for, not the limited master.
    m_set.gains = gains;
}

void CCameraSonyImx178::SetSensorTestPattern(const TestPattern& pattern)
{
    // The clamp is off while a pattern shows.
    SetBits(kBlackClamp, 0x01, !pattern.on);
    SetBits(kPatternControl, 0x01, pattern.on);
    SetBits(kPatternControl, 0x04, pattern.on);
    SetBits(kPatternControl, 0x02, !pattern.IsLine());
    // The code takes the upper five bits; the three switches set above lie outside the mask.
    WriteMasked(kPatternControl, GetPatternCode(pattern.pattern), 0xF8);
    // A column of 1000 (0x3E8) puts 0xE8 here and 0x03 into the low half of the next register.
    WriteWord(0x309A, pattern.column, 0x0F);
    WriteWord(0x309C, pattern.row, 0x0F);
    WriteDirect(0x309E, 1);
    SetBits(0x309F, 0x01, true);
    WriteWord(0x30A3, pattern.value1, 0x1F);
    WriteWord(0x30A5, pattern.value2, 0x1F);
}

}
