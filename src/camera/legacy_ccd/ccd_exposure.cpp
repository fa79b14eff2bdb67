// Frame rate, exposure and flash times of the regions that the area has laid out.
#include "camera/legacy_ccd/ccd_timing.h"

#include "base/errors.h"
#include "camera/truncate.h"
#include "link/driver_base.h"

#include <cmath>
#include <utility>

namespace legacy_ccd {
namespace {

constexpr double kFailed = -1.0;
constexpr double kRounding = 1e-6; // a rate that is set again keeps its last line
constexpr uint32_t kMostLongFrames = 0xFFFF;

ExposureRecord::Frame Frame(int subLines, int lines)
{
    return {static_cast<uint16_t>(subLines), static_cast<uint16_t>(lines)};
}

}

// ---- Frame rate

int CCCDTiming::GetReadoutClocks() const
{
    int clocks = 0;
    for (int region = Gate; region <= BelowArea; ++region)
        clocks += m_state.regions[region].Clocks();
    return clocks;
}

int CCCDTiming::GetReadoutLines() const
{
    int lines = 0;
    for (int region = Gate; region <= BelowArea; ++region)
        lines += m_state.regions[region].lines;
    return lines;
}

int CCCDTiming::GetFrameClocks() const
{
    // Built on the counts that CountRegions reads from the registers, while GetReadoutClocks goes
    // by the lines as laid out. The exposure code needs the former, since there the gate may own
    // two lines.
    int clocks = m_state.vdExtension * LineLength();
    for (int region = Gate; region <= BelowArea; ++region)
        clocks += m_state.regions[region].CountedClocks();
    return clocks;
}

int CCCDTiming::GetMaxVdLines() const
{
    return kMostLines + (m_description.fieldCount - 1) * m_state.fieldLineStep;
}

double CCCDTiming::GetFrameRateForClock(int clock) const
{
    // The clock is in MHz: at 20, a frame of 1000000 clocks gives 20 frames per second.
    const int clocks = m_state.vdExtension * LineLength() + GetReadoutClocks();
    return clocks == 0 ? kFailed : clock * 1e6 / clocks;
}

TimeRange CCCDTiming::GetFrameTimeRange(int clock) const
{
    // In seconds. The shortest frame has the least extension that the sensor allows, the longest
    // fills the line counter up to one line below kMostLines, and the step is one line.
    const double line = LineLength() / (clock * 1e6), readout = GetReadoutClocks() / (clock * 1e6);
    return {readout + m_description.minimumVdExtension * line,
            readout + (kMostLines - 1 - GetReadoutLines()) * line, line};
}

double CCCDTiming::ApplyFrameRate(double fps, int clock, bool noFlush)
{
    constexpr double kMostFrames = 30; // a frame that is stretched further gets all lines there are
    if (fps < 0 || m_state.frameLines == 0 || LineLength() == 0 || clock == 0)
        return kFailed;
    const TimeRange range = GetFrameTimeRange(clock);
    // Not a number stands for as fast as possible: it becomes 1000 and is then limited, like any
    // other rate, to what the shortest and the longest frame allow.
    fps = std::max(std::min(std::isnan(fps) ? 1000 : fps, 1 / range.minimum), 1 / range.maximum);

    const double clocks = clock * 1e6 / fps, stretch = clocks / GetReadoutClocks();
    // Both terms count the long lines once for every field, so the surplus cancels out and what is
    // left is kMostLines minus the lines of the readout.
    const int most = GetMaxVdLines() - m_state.frameLines;
    // At 20 MHz, 10 frames per second are 2000000 clocks. With a readout of 1500000 and lines of
    // 2000 clocks, 250 lines are wanted.
    const int wanted =
        static_cast<int>(camera::ToU32((clocks - GetReadoutClocks()) / LineLength() + kRounding));
    int extension = stretch > kMostFrames ? most : std::max(wanted, m_description.minimumVdExtension);
    const bool tooLong = extension > most;
    if (tooLong)
        extension = m_description.minimumVdExtension ? most : most - 1;

    // The extension is in place before the register is sent and goes back if that fails. With
    // noFlush, VDLEN is only stored and the caller has to send it.
    const int former = std::exchange(m_state.vdExtension, extension);
    m_frontEnd.Set12("VDLEN", static_cast<uint16_t>(GetReadoutLines() + extension));
    if (!noFlush && !m_frontEnd.Write("VDLEN")) {
        m_state.vdExtension = former;
        return kFailed;
    }
    // The requested rate is answered only if the extension could follow it; otherwise the rate is
    // computed from the extension that was really set.
    return tooLong || stretch <= 1 || stretch > kMostFrames ? GetFrameRateForClock(clock) : fps;
}

// The exposure keeps its number of clocks, as far as the longest exposure of the sensor allows.
int CCCDTiming::ApplyPixelClock(int clock)
{
    // Stores the new clock while comparing it, because PlaceTriggeredFrame, reached through
    // ProgramExposure below, converts the window with m_pixelClock.
    const bool slower = clock < std::exchange(m_pixelClock, clock);
    const bool calibrated = m_frontEnd.ApplyRegisterSet();
    // A kept number of clocks lasts longer at a slower clock: 100 ms at 40 MHz become 200 ms at 20
    // MHz. Long triggered exposures may thereby pass the sensor's limit and are then set anew at
    // that limit.
    if (slower && m_state.triggerMode && m_state.exposure.longFrames > 0) {
        const double longest = GetExposureRange(clock).value_or(TimeRange{}).maximum;
        if (GetCurrentExposure(clock) > longest)
            ApplyExposure(longest, clock);
    }
    if (m_regionCounts) {
        const int code =
            ProgramExposure(static_cast<uint32_t>(GetExposureClocks()), m_state.exposure.longFrames);
        if (code != kSuccess && code != kInvalidParameter) // the latter: there is no area yet
            return kFailure;
    }
    return calibrated ? kSuccess : kFailure;
}

// ---- The exposure that is set

int CCCDTiming::CountOf(int region) const
{
    // The extension changes with the frame rate, without the regions being counted again, so its
    // length comes from the state.
    return region == Extension ? m_state.vdExtension : m_state.regions[region].count;
}

// From the end of a substrate pulse to the gate pulse, were they in one line.
int CCCDTiming::ClocksToGate() const
{
    // Negative when the substrate pulse ends later in its line than the gate pulse begins: 300 -
    // 1200 gives -900. Callers therefore add whole lines to it.
    return m_frontEnd.Get12("SGTOG1_0") - m_frontEnd.Get12("SUBCK1TOG2");
}

std::optional<TimeRange> CCCDTiming::GetExposureRange(int clock) const
{
    if (clock == 0)
        return {};
    // Worked out in clocks and divided by the clocks of a millisecond at the end.
    // longestTriggerExposure is in microseconds, so its product with the clock in MHz is in clocks
    // too.
    const double line = LineLength(), shortest = line + ClocksToGate();
    const int extension = m_state.vdExtension;
    double longest = GetReadoutClocks() + shortest + (extension - (m_regionCounts ? 2 : 3)) * line;
    if (m_state.triggerMode)
        longest = std::min((extension - 4 + m_state.frameLines) * line * kMostLines + shortest,
                           static_cast<double>(m_description.longestTriggerExposure) * clock);
    const double clocksPerMs = clock * 1000.0;
    return TimeRange{shortest / clocksPerMs, longest / clocksPerMs, line / clocksPerMs};
}

// All lines after the last substrate pulse, up to those before the gate pulse of the next frame.
int CCCDTiming::GetExposureClocks() const
{
    if (!m_state.programmed)
        return 0;
    // These lines, from the start of the frame, are over before the exposure begins. The loop
    // takes them off region by region: with 11 of them and one line each for Gate and AfterGate, 9
    // come off the sweep. Gate stands at the end again for the next frame.
    int pulsed = m_frontEnd.Get12("SGACTLINE") + m_frontEnd.Get12("SUBCKNUM");
    int clocks = ClocksToGate();
    for (const int region : {Gate, AfterGate, AboveArea, Area, BelowArea, Extension, Gate}) {
        const int lines = std::min(pulsed, CountOf(region));
        clocks += (CountOf(region) - lines) * m_state.regions[region].lineLength;
        pulsed -= lines;
    }
    return std::max(clocks - (m_state.exposure.half ? m_state.regions[AboveArea].lineLength / 2 : 0), 0);
}

double CCCDTiming::GetCurrentExposure(int clock) const
{
    if (clock == 0)
        return kFailed;
    const double frames = m_state.exposure.longFrames;
    return (frames * GetFrameClocks() + GetExposureClocks()) / (clock * 1000.0);
}

// ---- Setting it

double CCCDTiming::ApplyExposure(double ms, int clock)
{
    const double frame = GetFrameClocks();
    double target = std::floor(ms * clock * 1000 + 0.5);
    uint32_t frames = 0;
    // Only trigger mode 1 splits the exposure into whole frames and a rest. At 20 MHz with a frame
    // of 1000000 clocks, 120 ms are 2400000 clocks: two frames and 399999, which the + 1 below
    // makes 400000.
    if (m_state.triggerMode == 1 && frame > 0 && target > frame) {
        frames = std::min(camera::ToU32(target / frame), kMostLongFrames);
        target = std::max(target - frames * frame - 1, 1.0); // 0 would ask for a further frame
    }
    // Zero or less is passed on as 0, which ProgramExposure takes as a wish for the longest
    // exposure.
    const uint32_t clocks = ms > 0 ? camera::ToU32(target + 1) : 0;
    return ProgramExposure(clocks, frames) == kSuccess ? GetCurrentExposure(clock) : kFailed;
}

// With a single substrate pulse.
int CCCDTiming::LongestExposureClocks() const
{
    // Answers 0 until the area has been counted, so ProgramExposure refuses with kInvalidParameter
    // before it touches the state.
    const int frame = GetFrameClocks();
    const bool counted = m_state.regions[Area].count > 0;
    return counted ? frame - m_state.regions[AfterGate].lineLength + ClocksToGate() : 0;
}

int CCCDTiming::ProgramExposure(uint32_t clocks, uint32_t longExposureFrames)
{
    const int shortest = LineLength() + ClocksToGate(), longest = LongestExposureClocks();
    if (longest <= 0 || shortest > longest)
        return kInvalidParameter;
    // Compared in 64 bits, so that a request beyond the range of int ends at the longest exposure
    // instead of turning negative.
    const int target = clocks ? static_cast<int>(std::clamp<int64_t>(clocks, shortest, longest)) : longest;
    const SubPulses pulses = PlaceSubPulses(longest, target);
    const TriggeredFrame triggered = PlaceTriggeredFrame(pulses.exposure);
    const ExposureRecord record = MakeRecord(pulses, triggered, longExposureFrames);

    const Exposure former = m_state.exposure;
    // Has to be stored before ProgramSecondSubPulse, which reads the half-line flags from the
    // state. If the registers or the record don't arrive, the former exposure comes back.
    m_state.exposure = {longExposureFrames, pulses.half, triggered.pulses.half, record.triggered};
    Writer put(m_frontEnd);
    ProgramSecondSubPulse(put);
    const int code = put.Arrived() ? m_frontEnd.SendExposureRecord(record) : kFailure;
    // GetExposureClocks reads the exposure back from this register, so it changes only once the
    // record has been accepted.
    if (code == kSuccess)
        m_frontEnd.Set12("SUBCKNUM", record.freeRunning.subLines);
    else
        m_state.exposure = former;
    return code;
}

// Adds pulses to the first, line by line, until the exposure has come down to the target or is nearest to it.
CCCDTiming::SubPulses CCCDTiming::PlaceSubPulses(int from, int target) const
{
    const int line = m_state.regions[Area].lineLength;
    SubPulses pulses{.exposure = from};
    for (const int region : {AboveArea, Area, BelowArea, Extension, Gate}) {
        const int length = m_state.regions[region].lineLength;
        const bool halves = region == AboveArea && m_description.fieldCount > 1;
        for (int i = 0; i < CountOf(region); ++i) {
            const int excess = pulses.exposure - target;
            // Stops when a further line would miss the target by more than the present excess:
            // with lines of 2000 clocks, an excess of 900 stays and one of 1100 goes down by
            // another line. In the gate region lines are taken until no excess is left.
            if (excess <= 0 || (region != Gate && std::abs(excess - line) > excess))
                return pulses;
            // A long line can be shortened by half: with 4000 clocks, an excess of 1500 takes off
            // 2000 and ends the search with the half flag set.
            if (halves && excess <= length / 2)
                return {pulses.lines, true, pulses.exposure - length / 2};
            pulses.exposure -= length;
            ++pulses.lines;
        }
    }
    return pulses;
}

// A trigger starts a frame that is no longer than the exposure needs, but at least as long as the window.
CCCDTiming::TriggeredFrame CCCDTiming::PlaceTriggeredFrame(int exposure) const
{
    const auto& regions = m_state.regions;
    const int longLine = regions[AboveArea].lineLength;
    int clocks = regions[Gate].CountedClocks() + regions[AfterGate].CountedClocks() + longLine;
    int lines = regions[Gate].count + regions[AfterGate].count + 1;
    // Microseconds times MHz give clocks, so this is the window plus the gate line, or the lines
    // already counted if they are longer.
    const int least =
        std::max(clocks, static_cast<int>(m_windowUs) * m_pixelClock + regions[Gate].lineLength);

    const int longLinesEnd = m_frontEnd.Get12("VTPRCP3");
    // Lines up to VTPRCP3, where the area begins, are long ones; later ones have the area's
    // length. The line is counted before it is compared.
    const auto addLine = [&] { clocks += ++lines <= longLinesEnd ? longLine : regions[Area].lineLength; };
    while (clocks < least)
        addLine();
    if (lines <= longLinesEnd) {
        clocks -= longLine / 2;
        if (clocks < least)
            addLine();
    }

    const int longest = clocks - regions[AfterGate].CountedClocks() + ClocksToGate();
    // If even a single substrate pulse leaves too little time in this frame, the frame has to
    // grow; otherwise further pulses shorten the exposure within it.
    if (longest < exposure)
        return FindShutterRegion(exposure);
    return {PlaceSubPulses(longest, exposure), lines};
}

// The shortest frame that holds the exposure after a single substrate pulse.
CCCDTiming::TriggeredFrame CCCDTiming::FindShutterRegion(int target) const
{
    const auto& regions = m_state.regions;
    const VerticalRegion& above = regions[AboveArea];
    const int line = regions[Area].lineLength;
    const int firstLong = regions[Gate].count + regions[AfterGate].count + 1;
    bool half = m_description.fieldCount > 1;
    int lines = firstLong;
    int clocks =
        regions[Gate].CountedClocks() + ClocksToGate() + (half ? above.lineLength / 2 : above.lineLength);
    // Holds references, so each call answers with the values that half, clocks and lines have at
    // that moment.
    const auto found = [&] { return TriggeredFrame{{1, half, clocks}, lines}; };

    int region = AboveArea;
    if (half) {
        region = Area;
        // Skips the whole sweep at once when the target lies beyond it. Otherwise the loop below
        // goes through it in steps of one area line, half of a long line when there are two
        // fields.
        if (const int rest = above.lineLength * (above.count - 1); clocks + rest < target) {
            clocks += rest;
            lines += above.count - 1;
        }
        while (lines < firstLong + above.count - 1) {
            half = clocks < target;
            if (!half)
                return found();
            ++lines;
            clocks += line;
            if (clocks >= target)
                return found();
            clocks += line;
            half = false;
        }
    }
    for (; region < Extension && clocks + regions[region].CountedClocks() < target; ++region) {
        clocks += regions[region].CountedClocks();
        lines += regions[region].count;
    }
    // Rounds up to whole lines: 4500 clocks left with lines of 2000 make 3.
    lines += (std::max(target - clocks, 0) + line - 1) / line;
    if (half && lines > firstLong + above.count) { // a whole line less comes to the same
        half = false;
        --lines;
    }
    return found();
}

ExposureRecord CCCDTiming::MakeRecord(const SubPulses& pulses, const TriggeredFrame& triggered,
                                      uint32_t longFrames) const
{
    const int frameLines = m_state.readoutLinesTotal + m_state.vdExtension;
    ExposureRecord::Frame window = Frame(triggered.pulses.lines, triggered.lines);
    // A long exposure runs over whole frames, so its window is the full free-running frame. Where
    // a window would have a single line, it gets a second one with one more pulse.
    if (longFrames > 0)
        window = Frame(pulses.lines, frameLines);
    if (window.lines == 1)
        window = Frame(window.subLines + 1, 2);
    return {
        .triggered = window,
        .readout = Frame(triggered.pulses.lines, m_state.readoutLinesTotal),
        .freeRunning = Frame(pulses.lines, frameLines),
        .vdRise = m_frontEnd.Get6("VDRISE"),
        .longExposureFrames = static_cast<uint16_t>(longFrames),
        .gateMask = GateMask(),
    };
}

// ---- Flash

// From the gate pulse to the first line of the image.
double CCCDTiming::GetReadoutDelay() const
{
    const int rise = m_frontEnd.Get6("VDRISE");
    int longLines = 0;
    if (rise > m_state.fieldLineOffset) {
        const bool within = rise < m_state.fieldLineOffset + m_state.fieldLineStep;
        longLines = m_state.fieldLineStep + (within ? rise - m_state.fieldLineOffset : 0);
    }
    // Each long line lasts fieldCount - 1 lines more than VDRISE counts. The result is in
    // microseconds, as clocks are divided by MHz.
    const int lines = rise + longLines * (m_description.fieldCount - 1) - m_frontEnd.Get12("SGACTLINE");
    return static_cast<double>(LineLength() * lines - m_frontEnd.Get12("SGTOG1_0")) /
           m_frontEnd.timing.pixelClock;
}

std::optional<CCCDTiming::Flash> CCCDTiming::GetFlashDuration() const
{
    const double ms = GetCurrentExposure(static_cast<int>(m_frontEnd.timing.pixelClock));
    if (ms < 0)
        return {};
    return Flash{0, camera::ToU32(ms * 1000 + 0.5)};
}

// From the trigger to the end of the last substrate pulse.
std::optional<uint32_t> CCCDTiming::GetGlobalFlashStart() const
{
    uint32_t triggered = 0;
    if (!m_device.link.IsTriggerActive(&triggered))
        return {};
    if (!triggered || m_frontEnd.timing.pixelClock == 0)
        return 0;

    const auto& regions = m_state.regions;
    const VerticalRegion& above = regions[AboveArea];
    const int subLines = m_state.exposure.window.subLines;
    const int lines = m_state.exposure.window.lines - regions[Gate].count - regions[AfterGate].count;
    const int half = above.lineLength / 2, endsInHalf = lines <= above.count ? half : 0;
    const int longLines = std::min(lines, above.count);

    int clocks = regions[Gate].CountedClocks() + regions[AfterGate].CountedClocks();
    // The last pulse ends within its line, so every branch counts one line less and SUBCK1TOG2
    // adds the remainder: three pulses inside the sweep make two long lines plus that position.
    if (lines < subLines) // the pulses go on into the next frame
        clocks += above.lineLength * longLines + regions[Area].lineLength * (lines - longLines) - endsInHalf +
                  (subLines - lines - 1) * regions[Gate].lineLength;
    else if (subLines < above.count)
        clocks += (subLines - 1) * above.lineLength;
    else
        clocks += above.CountedClocks() - (m_frontEnd.Get12("SGACTLINE") % 2 ? endsInHalf : 0) +
                  (subLines - above.count - 1) * regions[Area].lineLength;
    clocks += (m_state.exposure.triggeredHalf ? half : 0) + m_frontEnd.Get12("SUBCK1TOG2");
    // Limited to 0 before the cast, since a negative sum would turn into a huge unsigned number.
    return static_cast<uint32_t>(std::max(clocks, 0)) / m_frontEnd.timing.pixelClock;
}

}
