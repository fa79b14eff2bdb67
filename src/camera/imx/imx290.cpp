/*
 * Turns the settings in m_set into registers of a sensor whose triggered frames are exposed first
 * and read out afterwards, which is why triggered times count the readout separately. Exposure and
 * gain steps fill m_pending, and SendFrameRegisters writes it to the timer and the sensor. The
 * shutter's start mode is kept in two register tables, and a change of the trigger mode writes one
 * of them again. Clock divider and gain boost share a register, so each changes only its own bits.
 */
#include "camera/imx/imx290.h"

#include "camera/truncate.h"

#include <algorithm>

namespace camera::imx {

namespace {

constexpr uint16_t kSpeed = 0x209; // the divider, and the gain boost
constexpr uint16_t kBlackLevel = 0x20A;
constexpr uint16_t kBlackClamp = 0x20E;
constexpr uint16_t kGain = 0x214; // steps of 0.3 decibel
constexpr uint16_t kShutterLine = 0x220;
constexpr uint16_t kExposureLines = 0x224;
constexpr uint16_t kWindowY = 0x23C, kWindowHeight = 0x23E, kWindowX = 0x240, kWindowWidth = 0x242;
constexpr uint16_t kLanes = 0x246;
constexpr uint16_t kTriggerControl = 0x266;
constexpr uint16_t kPatternControl = 0x28C;

// An exposure that is shorter than the readout changes nothing but the sensor's own registers.
constexpr uint16_t kExposureRegisters[]{
    // Each byte has its own entry, as SendFrameRegisters writes the shutter and exposure lines
    // with a command for each byte.
    kFrameWord,       kExposureWord,  kStartWord,         kShutterLine,       kShutterLine + 1,
    kShutterLine + 2, kExposureLines, kExposureLines + 1, kExposureLines + 2,
};
constexpr uint16_t kGainRegisters[]{kGain};
constexpr uint16_t kXRegisters[]{kWindowX, kWindowX + 1};
constexpr uint16_t kYRegisters[]{kWindowY, kWindowY + 1};

// No bus and no standby register are named, so the defaults of Wiring apply. Unlike the IMX178,
// this one names a register for the frame length.
constexpr Wiring kWiring{
    .lineLength = 0x21C,
    .frameLength = 0x218,
    .mirror = 0x207,
    .sequencer = {kExposureRegisters, kGainRegisters, kXRegisters, kYRegisters},
    .pixelSize = 290,
    .minWidth = 32,
    .defaultBlackLevel = 2,
    .sourceGain = 1.3,
    .longExposureGain = 1.3,
    .exposureOffset = 0.004,
    .linkSettleTime = 20,
};

constexpr double kHighestGain = 20;

// In the order in which they are written.
constexpr RegisterValue kGlobalStart[]{
    {0x268, 0x01}, {0x24B, 0xC0}, {0x24D, 0x10},        {0x2B0, 0x03},
    {0x2B3, 0x13}, {0x30F, 0x00}, {kTriggerControl, 1},
};
// Sets the same seven registers as kGlobalStart, but the trigger control comes first instead of
// last: it is off before the others change.
constexpr RegisterValue kRollingStart[]{
    {kTriggerControl, 0}, {0x268, 0x19}, {0x24B, 0x00}, {0x24D, 0x00},
    {0x2B0, 0x43},        {0x2B3, 0x12}, {0x30F, 0x03},
};

}

CCameraSonyImx290::CCameraSonyImx290(uint16_t sensorId, CDriverBase& device, const CCamera* previous)
    : CCameraSonyImx_RS(sensorId, device, kWiring, kHighestGain, previous)
{
}

// ---- Readout

void CCameraSonyImx290::ApplyPixelClockRegisters(const TimingEntry& entry)
{
    // Any count other than 2 or 4 takes the last code. The lower half of the register is kept.
    WriteMasked(kLanes, entry.lanes == 2 ? 0xD0 : entry.lanes == 4 ? 0xE0 : 0xF0, 0xF0);
    // The mask leaves out the gain boost bit of the same register.
    WriteMasked(kSpeed, entry.divider / 2, 0x03);
}

void CCameraSonyImx290::SetSensorAoiWindow(const Area& window, uint32_t index, bool enable)
{
    // The sensor has one window here; other indexes and switching off are ignored.
    if (index != 0 || !enable)
        return;
    WriteWord(kWindowX, window.x);
    WriteWord(kWindowY,
              window.y + (m_set.mirror & VY_MIRROR_UP_DOWN ? 1 : 0)); // keeps the order of the colors
    WriteWord(kWindowWidth, window.width);
    WriteWord(kWindowHeight, window.height);
}

// ---- Frames and exposure

// A triggered frame is exposed first and read then; in free run the two overlap.
int CCameraSonyImx290::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    const double line = GetLineTimeUs();
    const uint32_t readout = GetReadoutLines();
    // At 13.51 us per line and 1103 lines of readout, free run reaches about 14.9 ms; a triggered
    // frame takes twice the readout, about 29.8 ms.
    double shortest =
        (m_set.triggered ? 2 * readout : std::max(ToU32(kShortestFrame / line), readout)) * line;
    double longest = GetLongestFrameUs();
    // One possible time in both cases. When triggered, the readout comes on top of the long frame,
    // and merged readings take twice as long.
    if (m_set.longExposure)
        shortest = longest = GetLongFrameUs(readout) + (m_set.triggered ? readout * line : 0);
    else if (m_set.merge.IsOn())
        shortest = longest = GetReadingLines() * ReadingsPerImage() * line * (m_set.triggered ? 2 : 1);
    return GiveFrameTimes(shortest, longest, minimum, maximum, increment);
}

int CCameraSonyImx290::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                                 const Now&)
{
    uint32_t lines = m_pending.frameLines - m_model.minShutterLine;
    // Readout and exposure do not overlap here, so the whole readout is taken off. A period of
    // 2300 with a readout of 1103 lines leaves 1183 with a global start, 1194 with a rolling one.
    if (m_set.triggered)
        lines = m_pending.periodLines - GetReadoutLines() - (StartsGlobally() ? 14 : 3);
    *minimum = ExposureOfLines(m_set.longExposure ? GetReadoutLines() - 1 : 1);
    *maximum = ExposureOfLines(WholeLinesIn(GetLongestExposure(lines, 1000)) - 1);
    return Give(increment, GetLineTimeMs());
}

// The exposure starts in the line after the shutter's.
void CCameraSonyImx290::SetExposureLines(uint32_t lines)
{
    const uint32_t frame = m_pending.frameLines;
    m_pending.shutterLine = std::max<uint32_t>(frame - std::min(frame, lines + 1), m_model.minShutterLine);
    // In these modes the requested lines are stored even if the shutter line had to be raised.
    const bool frameFollows = m_set.longExposure || m_set.triggered;
    m_set.exposure = ExposureOfLines(frameFollows ? lines : frame - m_pending.shutterLine - 1);
}

void CCameraSonyImx290::SendFrameRegisters()
{
    // The timer comes first and the sensor after it. The timer's exposure is always 1 line; the
    // real length goes to the sensor alone.
    WriteTimer(kStartWord, m_pending.timerStart);
    WriteTimer(kExposureWord, 1);
    WriteTimer(kFrameWord, m_pending.frameLines - 1);
    // The mask keeps 20 bits, so the upper half of the third byte is written as 0.
    WriteDirect(kExposureLines, (m_pending.frameLines - m_pending.shutterLine) & kLongestFrame, 3);
    WriteDirect(kShutterLine, m_pending.shutterLine & kLongestFrame, 3);
    WriteDirect(kGain, m_pending.analogGain, 1);
    WriteDirect(kBlackLevel, m_pending.blackLevel, 2);
}

// From the start of a frame to the start of its exposure.
int CCameraSonyImx290::GetFlashOffset(uint32_t* offset, const Now&)
{
    return Give(offset, ToU32(GetLineTimeUs() * (m_set.triggered ? m_written.shutterLine + 20 : 9)));
}

// ---- Trigger and shutter

void CCameraSonyImx290::SetTriggerModeRegister(bool on)
{
    // StartsGlobally is asked before and after the flag changes. The first answer belongs to the
    // mode that is being left, the second picks the table for the new one.
    if (StartsGlobally())
        WriteDirect(kTriggerControl, on);
    m_set.triggered = on;
    WriteShutterRegisters(StartsGlobally());
    FollowTriggerMode();
}

void CCameraSonyImx290::WriteShutterRegisters(bool globalStart)
{
    // Goes through the table in order, so the place of an entry is the moment of its write. A
    // failure throws and leaves the rest unwritten.
    for (const auto& [address, value] : globalStart ? kGlobalStart : kRollingStart)
        WriteDirect(address, value);
}

// ---- Levels

void CCameraSonyImx290::ApplyGainFactors(const GainFactors& gains)
{
    Check(m_link.SetFirmwareRgbGains(gains.red, gains.green, gains.blue));
    // Changes only the boost bit; the divider in the low bits stays.
    SetBits(kSpeed, 0x10, m_set.gainBoost);
    // Tenths of a decibel become steps of 0.3: 60 tenths are 20 steps. The value waits in
    // m_pending until SendFrameRegisters runs.
    m_pending.analogGain = ToU32(TenthsOfDecibel(m_set.sourceGain * gains.master) / 3);
    m_set.gains = gains;
}

void CCameraSonyImx290::SetSensorTestPattern(const TestPattern& pattern)
{
    // Indexed by Pattern in the order of its declaration, so Column takes 0xA0. A new or moved
    // pattern needs the same change here.
    static constexpr uint8_t kCodes[]{0, 0xD0, 0x50, 0xC0, 0xA0, 0x90, 0x10, 0x20};
    SetBits(kBlackClamp, 0x01, !pattern.on);
    SetBits(kPatternControl, 0x01, pattern.on);
    SetBits(kPatternControl, 0x02, !pattern.IsLine());
    SetBits(kPatternControl, 0x04, pattern.on);
    WriteMasked(kPatternControl, kCodes[static_cast<size_t>(pattern.pattern)], 0xF0);
    WriteWord(0x288, pattern.column, 0x0F);
    // A row has 11 bits here; the column and both values have 12.
    WriteWord(0x28A, pattern.row, 0x07);
    WriteWord(0x292, pattern.value1, 0x0F);
    WriteWord(0x294, pattern.value2, 0x0F);
}

}
