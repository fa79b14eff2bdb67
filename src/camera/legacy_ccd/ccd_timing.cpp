// Starting the timing core, its vertical modes, and what else isn't area or exposure.
#include "camera/legacy_ccd/ccd_timing.h"

#include "base/errors.h"
#include "base/file_bytes.h"
#include "camera/factors.h"
#include "link/driver_base.h"
#include "oslib/ini.h"
#include "platform/system.h"

#include <cstdlib>
#include <utility>

namespace legacy_ccd {
namespace {

constexpr int kPatternGroups = 12;

// The smallest that the mode names.
int VerticalFactorOf(uint32_t mode)
{
    // Takes the first match in the table's order, leaves out factors above 4 and answers 1 when
    // the mode has no vertical bit.
    for (const camera::FactorBits& bits : camera::kFactorBits)
        if (bits.factor <= 4 && (mode & bits.vertical))
            return static_cast<int>(bits.factor);
    return 1;
}

}

// ---- Start

void CCCDTiming::ResetTimingState()
{
    m_state = {};
}

void CCCDTiming::UseRegionCounts(uint32_t windowUs)
{
    // Counts don't exist yet at this point: CountRegions fills them at the end of the next
    // ApplyAoi, and until then ProgramExposure answers kInvalidParameter unless they were counted
    // before.
    m_regionCounts = true;
    m_windowUs = windowUs;
}

bool CCCDTiming::ResetTimingCore()
{
    return m_frontEnd.Put("TGCORE_RSTB", 0) && m_frontEnd.Put("TGCORE_RSTB", 1);
}

int CCCDTiming::BuildTiming(const CcdTimingDescription& description)
{
    Writer put(m_frontEnd);
    m_frontEnd.timing.hdOffsetting = m_frontEnd.timing.vdOffsetting = false;
    // A second call keeps the first description and only writes the patterns and idle clamps
    // again; the one passed in is ignored.
    if (m_state.programmed) {
        ProgramPatterns(put);
        ProgramIdleClamps(put);
    } else {
        m_description = description;
        // Line and frame lengths are multiplied by this count, so 0 would make the long lines
        // vanish.
        m_description.fieldCount = std::max(description.fieldCount, 1);
        m_patterns = PatternTable(description);
        m_pixelClock = static_cast<int>(description.referenceClock);
        m_frontEnd.timing.valid = true;
        ClearRegions(put);
        RecomputeHorizontalTiming();
        ProgramIdleClamps(put);
        ProgramPatterns(put);
    }
    // On the first start this runs before programmed is set, so GetExposureClocks answers 0 and
    // ProgramExposure finds no area, which ApplyPixelClock accepts.
    ApplyPixelClock(m_pixelClock);
    m_state.programmed = true;
    m_device.link.SetIoModeNibble(1);
    return put.Arrived() ? kSuccess : kFailure;
}

void CCCDTiming::ClearRegions(Writer& put)
{
    // A region whose start is kNever doesn't begin. ProgramRegions gives the ones in use their
    // real lines once there is an area.
    for (int region = 1; region <= 3; ++region)
        put("CLPSCP#", region, kNever);
    for (int region = 1; region <= 3; ++region)
        put("PBLKSCP#", region, kNever);
    for (int region = 1; region <= 7; ++region) {
        put("VTPRCP#", region, kNever);
        put("VTPREGPTR#", region, 0);
    }
}

void CCCDTiming::ProgramIdleClamps(Writer& put)
{
    put("VDHDOFF", 1);
    // All four patterns start without pulses. ProgramClamps later fills only pattern 0, for the
    // area; the other regions of the frame go on using pattern 1 as it is left here.
    for (int pattern = 0; pattern < 4; ++pattern) {
        put("CLPOBPOL#", pattern, 1);
        put("CLPOBTOG1_#", pattern, kNever);
        put("CLPOBTOG2_#", pattern, kNever);
    }
    for (int pattern = 0; pattern < 4; ++pattern) {
        put("CLPDMSPOL#", pattern, 1);
        put("CLPDMTOG1_#", pattern, kNever);
        put("CLPDMTOG2_#", pattern, kNever);
    }
    for (int pattern = 0; pattern < 4; ++pattern) {
        put("PBLKSPOL#", pattern, 0);
        put("PBLKTOG1_#", pattern, kNever);
        if (pattern == 0)
            put("PBLKBTOG2_0", kNever);
        else
            put("PBLKTOG2_#", pattern, kNever);
    }
    // Replaces the 0 that the loop has just written for pattern 1, so it must stay after it.
    put("PBLKSPOL1", 1);
}

// The first that uses it.
std::optional<int> CCCDTiming::EntryOfGroup(int group) const
{
    for (int entry = 0; entry < AllPatterns; ++entry)
        if (m_patterns[entry].group == group)
            return entry;
    return {};
}

void CCCDTiming::ProgramPatterns(Writer& put)
{
    // The lengths written here are those at the reference clock. RecomputeHorizontalTiming scales
    // the table again, and ProgramVtpToggles then writes the scaled ones.
    m_patterns.Unscale();
    for (int entry = 0; entry < AllPatterns; ++entry) {
        const int group = m_patterns[entry].group;
        // Several entries may share a group; only the first writes it, so that the later ones
        // don't overwrite its length.
        if (group >= kPatternGroups || EntryOfGroup(group) != entry)
            continue;
        put("VTPPOL#", group, 1);
        put("VTPTOG1_#", group, 0);
        put("VTPTOG2_#", group, m_patterns.Length(entry));
        if (!put("VTPTOG3_#", group, m_patterns.Length(entry))) // the short patterns end here
            continue;
        put("VTPLEN#", group, m_patterns.Period(entry));
        put("VTPREP#", group, entry >= FinalTransfer ? kNever : 1);
    }
}

// ---- Binning and subsampling

int CCCDTiming::SetVerticalBinning(uint32_t mode, ClampRetime retime)
{
    const bool on = mode & camera::kVerticalModes;
    return SetVerticalMode({.factor = VerticalFactorOf(mode), .binning = on, .retime = retime});
}

int CCCDTiming::SetVerticalSubsampling(uint32_t mode, ClampRetime retime)
{
    const bool on = mode & camera::kVerticalModes;
    return SetVerticalMode({.factor = VerticalFactorOf(mode), .subsampling = on, .retime = retime});
}

int CCCDTiming::SetVerticalMode(const VerticalMode& mode)
{
    // The new mode is stored first because the line timing is computed from it. Only pattern
    // registers are written here, so positions and regions follow the new factor only when an area
    // is applied again. On failure the same steps run with the former mode.
    const VerticalMode former = std::exchange(m_state.vertical, mode);
    RecomputeHorizontalTiming();
    const int code = ProgramVtpToggles();
    if (code != kSuccess) {
        m_state.vertical = former;
        RecomputeHorizontalTiming();
        ProgramVtpToggles();
    }
    return code;
}

void CCCDTiming::RecomputeHorizontalTiming()
{
    const CcdTimingDescription& sensor = m_description;
    const int factor = m_state.vertical.factor;
    m_patterns.Scale(sensor, m_pixelClock);
    m_patterns.SetDivisor(sensor.divideByThree && factor > 1 ? 3 : 1);

    // A unit of 10 clocks that scaling raises to 12 adds, with 40 units, 80 clocks to the line.
    // Binning and subsampling add the time of their further transfers: twice BinnedLineExtra at
    // factor 3, but once if the sensor divides by three.
    const int unit = ScaleToClock(sensor.horizontalUnit, sensor, m_pixelClock);
    m_state.hdExtra = (unit - sensor.horizontalUnit) * sensor.horizontalUnitCount;
    if (factor > 1)
        m_state.hdExtra += (factor - (sensor.divideByThree ? 2 : 1)) * BinnedLineExtra();

    const int line = LineLength();
    const int slow = m_patterns.SpanOfEarliest(LineTransfer), fast = m_patterns.SpanOfEarliest(FinalTransfer);
    auto& regions = m_state.regions;
    regions[Gate].SetLineTiming(line, fast);
    regions[AfterGate].SetLineTiming(line, slow);
    regions[AboveArea].SetLineTiming(line * sensor.fieldCount, fast);
    regions[Area].SetLineTiming(line, slow);
    regions[BelowArea].SetLineTiming(line, fast);
    if (m_regionCounts)
        regions[Extension].SetLineTiming(line, slow);
}

int CCCDTiming::ProgramVtpToggles()
{
    Writer put(m_frontEnd);
    for (int group = 0; group < kPatternGroups; ++group)
        if (const std::optional<int> entry = EntryOfGroup(group)) {
            put("VTPTOG1_#", group, 0);
            put("VTPTOG2_#", group, m_patterns.Length(*entry));
            put("VTPTOG3_#", group, m_patterns.Length(*entry));
            put("VTPLEN#", group, m_patterns.Period(*entry));
        }
    return put.Arrived() ? kSuccess : kFailure;
}

int CCCDTiming::BinnedLineExtra() const
{
    // The phases can differ in period, so the longer of the first and the third is taken.
    return std::max(m_patterns.Period(LineTransfer), m_patterns.Period(LineTransfer + 2));
}

uint16_t CCCDTiming::GateMask() const
{
    const VerticalMode& mode = m_state.vertical;
    // Without subsampling the first mask applies, even when binning; subsampling by 2 takes the
    // second.
    return m_description.gateMasks[mode.subsampling ? static_cast<size_t>(mode.factor - 1) : 0];
}

int CCCDTiming::ExtraLines() const
{
    const VerticalMode& mode = m_state.vertical;
    if (mode.factor == 1)
        return m_description.extraLines[0];
    // The table holds the unbinned case at 0, subsampling at its factor and binning from 5 on:
    // factor 2 at 5, factors 3 and 4 both at 7.
    const int binned = mode.factor == 2 ? 5 : 7;
    return m_description.extraLines[static_cast<size_t>(mode.binning ? binned : mode.factor)];
}

// ---- Trigger

int CCCDTiming::SetTriggerMode(uint32_t mode)
{
    // The mode decides which half-line flag the second substrate pulse follows, so that pulse is
    // placed again. Before the timing is programmed, or without region counts, the mode is only
    // stored.
    const uint32_t former = std::exchange(m_state.triggerMode, mode);
    if (!m_regionCounts || !m_state.programmed)
        return kSuccess;
    Writer put(m_frontEnd);
    ProgramSecondSubPulse(put);
    if (put.Arrived())
        return kSuccess;
    m_state.triggerMode = former;
    return kFailure;
}

// The chip gives the last of the substrate pulses a place of its own: here, the second half of a long line.
void CCCDTiming::ProgramSecondSubPulse(Writer& put)
{
    const bool half = m_state.triggerMode ? m_state.exposure.triggeredHalf : m_state.exposure.half;
    const auto place = [&](int position) {
        // Moves the pulse by one line within the long one: with lines of 2000 clocks and two
        // fields, 300 becomes 2300, and 2000 wraps to 0.
        return half ? (position + LineLength()) % (LineLength() * m_description.fieldCount) : position;
    };
    put("SUBCK2TOG1", place(m_frontEnd.Get12("SUBCK1TOG1")));
    put("SUBCK2TOG2", place(m_frontEnd.Get12("SUBCK1TOG2")));
}

double CCCDTiming::GetExposureFrameFactor() const
{
    return m_state.triggerMode ? m_state.exposure.longFrames + 4.0 : 1.0;
}

// ---- Signal path

// A mono sensor leaves the amplifier of the color gains free for this.
int CCCDTiming::SetGainBoost(uint32_t on)
{
    constexpr uint8_t kHighestGain = 31;
    if (on > 1)
        return kInvalidParameter;
    // Switching the boost off succeeds on a sensor that doesn't have it, so callers needn't ask
    // first.
    if (!IsGainBoostSupported())
        return on ? kNotSupportedByCamera : kSuccess;
    // Waits a frame and 10 ms more before the gains change; a period of 0 means no wait.
    if (const uint32_t period = m_device.link.GetFramePeriodMs())
        platform::SleepMs(period + 10);
    return m_frontEnd.SetPixelGains(on ? kHighestGain : 0) ? kSuccess : kFailure;
}

int CCCDTiming::SetTestImage(uint32_t image)
{
    const auto passSignal = [&] {
        return m_frontEnd.Set6("CTLMODE", kPixelGainsByColor) && m_frontEnd.Write("CTLMODE", 5);
    };
    const auto power = [&](PowerMode mode) {
        return m_frontEnd.Set6("OPRMODE", mode) && m_frontEnd.Write("OPRMODE");
    };
    // An image number that none of the branches knows leaves the chip as it is and is answered
    // with kSuccess.
    bool done = true;
    if (image == 0) {
        // Must be read before power() overwrites OPRMODE. Only a chip that was in standby needs
        // the wait before its timing core is reset.
        const bool asleep = m_frontEnd.Get6("OPRMODE") & 3;
        done = passSignal() && power(PowerOn);
        if (done && asleep)
            platform::SleepMs(kWakeUpMs);
        done = done && ResetTimingCore();
    } else if (image == kWhiteImage)
        done = m_frontEnd.Put("CTLMODE", kOutputsHigh) && power(PowerOn) && ResetTimingCore();
    else if (image == kBlackImage)
        done = passSignal() && power(PowerFastStandby);
    return done ? kSuccess : kFailure;
}

// ---- The application's ini file

int CCCDTiming::ReadHorizontalOffset(const std::filesystem::path& file, int minimum, int maximum) const
{
    constexpr size_t kLargestFile = 1 << 20;
    const auto bytes = ReadFileBytes(file, kLargestFile);
    if (!bytes)
        return 0;
    CSimpleIniA ini;
    const bool loaded = ini.LoadData(std::string(bytes->begin(), bytes->end())) >= 0;
    const char* text = loaded ? ini.GetValue("ROI", "HorizontalOffset", "") : "";
    char* end = nullptr;
    // Base 0 takes hexadecimal and octal too: 0x10 is 16 and 010 is 8. Text after the number is
    // ignored, and the wide type keeps large values intact until they are clamped.
    long long offset = std::strtoll(text, &end, 0);
    if (end == text) { // no reason to keep the camera shut, but its images aren't where the user wants them
        platform::DebugOutput(file.string() + ": no number for HorizontalOffset in [ROI]; 0 is taken\n");
        return 0;
    }
    // Rounds down to an even column, so that the color pattern keeps its phase: 7 becomes 6 and -3
    // becomes -4.
    if (m_frontEnd.IsColor())
        offset &= ~1;
    return static_cast<int>(std::clamp<long long>(offset, minimum, maximum));
}

}
