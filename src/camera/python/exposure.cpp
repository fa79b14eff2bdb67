// Frame rate and exposure: by the sensor's lines in free run, by the camera's timer with a trigger.
#include "camera/python/python_camera.h"

#include "camera/factors.h"
#include "camera/truncate.h"
#include "link/features/request_manager.h"

#include <algorithm>
#include <utility>

namespace camera::python {

namespace {

constexpr uint32_t kMostLines = 0x7FFF; // the registers count half lines
constexpr uint32_t kLongLineFactor = 64;
constexpr double kShortestFrame = 1.0 / 3250;  // s
constexpr double kShortestClosing = 0.05;      // ms
constexpr double kLongestUsualExposure = 1000; // ms, as the next
constexpr double kShortestLongExposure = 500;

// The camera's timer counts microseconds, and lets the sensor expose for some periods more.
constexpr uint32_t kMostCounts = 0xFFFFFF, kHighestPrescaler = 255;
constexpr double kPeriodsBeyondTimer = 2000;

// A time that was computed from whole steps gives them back, however the division rounds.
uint32_t WholeSteps(double steps)
{
    return ToU32(steps + 1e-6);
}

double OnLines(double ms, const Timing& timing)
{
    // The offset comes off before the division and back on after it, so the result is a time that
    // ExposeByLines can reach. With an offset of 0.03 and lines of 0.02 ms, 1 ms is 48.5 lines,
    // cut to 48, and gives 0.99 ms.
    return WholeSteps((ms - timing.exposureOffset) / timing.line) * timing.line + timing.exposureOffset;
}

double OnTimerSteps(double ms, double frameUs, const Timing& timing)
{
    const double beyond = timing.period * kPeriodsBeyondTimer;
    const double us = (ms - beyond) * 1000;
    // The exposure and the rest of the frame share one prescaler, so the longer of them chooses
    // it. Times below kMostCounts microseconds divide to 0, which is raised to 1 because it is the
    // step of the rounding.
    const uint32_t prescaler = std::max(ToU32(std::max(frameUs - us, us)) / kMostCounts, 1u);
    return RoundDown(std::max(WholeSteps(us), 1u), prescaler) / 1000.0 + beyond;
}

// In lines; fitted to measurements, as the next two.
double OverlapCorrection(double width, double height)
{
    return width * width * (4.74e-8 * height - 3.58593e-5) + (0.08323 - 1.145e-4 * height) * width +
           (0.0963231198 * height - 76.38231198);
}

// Lines that narrow windows add to a frame.
double NarrowWindowLines(double width, double minWidth, double rowsLeftOut)
{
    constexpr double kWideEnough = 720;
    if (width >= kWideEnough)
        return 0;
    // This is 0 at 720 columns and 1 at minWidth. There the full height costs 84 lines and each
    // row left out takes 0.093 off, so beyond about 903 rows the max keeps the sum from going
    // negative.
    const double narrowness = (kWideEnough - width) / (kWideEnough - minWidth);
    return std::max(0.0, 84 * narrowness - (0.093 - 1.5e-4 * (width - minWidth)) * rowsLeftOut);
}

// Microseconds.
int32_t FlashCorrection(uint32_t clock)
{
    if (clock == 20 || clock == 40)
        return clock == 20 ? -317 : -162;
    const double c = clock;
    return static_cast<int32_t>(c * c * c * 1.096262321e-05 - c * c * 0.007579066846 + c * 1.842911994 -
                                187.266487);
}

int GiveRange(const VY_RANGE_D& range, double* minimum, double* maximum, double* increment)
{
    *minimum = range.min;
    *maximum = range.max;
    *increment = range.inc;
    return kSuccess;
}

}

// ---- The times that everything is made of

Timing CCameraOnSemiPython::GetTiming() const
{
    const PixelClockRecord record = Record();
    Timing timing{};
    timing.lineLength = IsOn(FixedLineLength)
                            ? m_set.fixedLineLength
                            : LineLength(record.topOfRange) * (m_set.longExposure ? kLongLineFactor : 1);
    timing.period = (record.eightBit ? 4.0 : 5.0) * (m_model.lanes / record.lanes) / record.lvdsClock / 1000;
    timing.line = timing.lineLength * timing.period;
    timing.opening = 200 * timing.period;
    timing.closing = m_figures.closingPeriods * timing.period;
    if (m_set.hdr)
        AdjustForKnees(timing);
    timing.exposureOffset = std::max(kShortestClosing, timing.closing) - 612 * timing.period - 0.0073;

    const auto periodsOfRow = [&](uint32_t columns) {
        return record.topOfRange ? std::max(2 * Kernels(columns) + 4, 64u) : 2 * Kernels(columns) + 68;
    };
    // Black lines are charged at the width of the whole sensor, image rows only at the columns
    // read. topOfRange adds one line to the black ones when it is set.
    uint32_t periods = (BlackLines() + record.topOfRange) * periodsOfRow(m_model.width) +
                       RowsRead() * periodsOfRow(ColumnsRead());
    if (const ShortLineRow* row = FindShortLineRow())
        periods += ToU32(double(row->extraPeriods) * RowsRead() / m_model.height);
    timing.transfer = periods * timing.period / Readings();
    return timing;
}

// What the shortest frame needs besides readout and transfer.
double CCameraOnSemiPython::LineGaps(const Timing& timing) const
{
    const double width = ColumnsRead();
    const double rowsLeftOut = double(m_model.height) - RowsRead() / Readings();
    double lines = (m_model.width - width) / m_model.width + 0.175;
    lines += NarrowWindowLines(width, m_figures.minWidth, rowsLeftOut);
    if (m_set.binning & kRows)
        lines += m_figures.binningLines;
    return std::max(lines * timing.line, m_link.board.IsNewGigEKAOrKG() ? 0.1 : 0);
}

// The inverse of FrameTime, rounded to the nearest line by the 0.5 and capped at kMostLines. Both
// must change together, since FrameTimes and ProgramFrameLength pass a time through one and back
// through the other.
uint32_t CCameraOnSemiPython::FrameLines(double ms, const Timing& timing) const
{
    const double inLines = ms - (timing.opening + timing.closing) + FrameOverlap(timing);
    return std::min(ToU32(inLines / timing.line + 0.5 + m_figures.frameLineOffset), kMostLines);
}

double CCameraOnSemiPython::FrameTime(uint32_t lines, const Timing& timing) const
{
    return (double(lines) - m_figures.frameLineOffset) * timing.line + (timing.opening + timing.closing) -
           FrameOverlap(timing);
}

// In microseconds, from the rate in m_set: 50 frames per second give 20000 before the correction.
// The rate has to be up to date, which is why ProgramTiming sets the frame length ahead of the
// exposure.
double CCameraOnSemiPython::TimerFrame(const Timing& timing) const
{
    return 1e6 / m_set.frameRate - (timing.closing - timing.opening) * 1000;
}

// ---- Ranges

VY_RANGE_D CCameraOnSemiPython::FrameTimes() const
{
    constexpr uint32_t kLinesForKnees = 38;
    const Timing timing = GetTiming();
    const auto quantized = [&](double ms) { return FrameTime(FrameLines(ms, timing), timing); };

    double shortest =
        quantized(ReadoutTime(timing) + timing.transfer + timing.closing + timing.opening + LineGaps(timing));
    double longest = timing.line * kMostLines;
    if (m_set.hdr)
        shortest += kLinesForKnees * timing.line;
    if (m_set.longExposure) { // the frame follows the exposure
        const double needed = m_set.exposure + (m_set.binning & kRows ? timing.transfer : 0);
        // Both limits become one time: the exposure, cut to the longest frame but not under the
        // shortest, since the outer max wins. FrameTimes thus depends on m_set.exposure in this
        // mode.
        shortest = longest = std::max(std::min(needed, longest), shortest);
    } else {
        if (!IsOn(NoFrameTimeLimit))
            longest = std::min(longest, m_figures.longestFrame);
        // With merged readings the limit of 1/3250 s holds for their sum and is applied below
        // instead. Two readings of 0.1 ms make 0.2 ms and are stretched to about 0.308 ms.
        if (!m_set.merge.IsOn())
            shortest = std::max(shortest, kShortestFrame * 1000);
    }

    VY_RANGE_D seconds{quantized(shortest) / 1000, quantized(longest) / 1000, timing.line / 1000};
    if (m_set.merge.IsOn())
        seconds.min = seconds.max = std::max(Readings() * seconds.min, kShortestFrame);
    return seconds;
}

VY_RANGE_D CCameraOnSemiPython::Exposures() const
{
    const Timing timing = GetTiming();
    // The inner min keeps the unsigned difference at 0 when the frame is shorter than the lines
    // without exposure.
    const uint32_t lines = m_set.frameLines - std::min(LinesWithoutExposure(), m_set.frameLines);
    double shortest = timing.exposureOffset + (m_set.triggered ? 0 : timing.line);
    double longest = lines * timing.line + timing.exposureOffset;
    if (m_set.binning & kRows) // can't expose while it is being read
        longest -= ReadoutTime(timing) + timing.transfer + timing.closing + timing.opening;
    if (m_set.longExposure)
        longest = m_set.triggered ? double(kMostCounts) * kHighestPrescaler / 1000 : timing.line * kMostLines;

    if (!IsOn(NoExposureLimit)) {
        longest = std::min(longest, m_set.longExposure ? m_figures.longestExposure : kLongestUsualExposure);
        shortest = std::max(shortest, m_set.longExposure ? kShortestLongExposure : 0);
        for (double* ms : {&shortest, &longest})
            *ms = m_set.triggered ? OnTimerSteps(*ms, TimerFrame(timing), timing) : OnLines(*ms, timing);
    }
    if (m_set.hdr)
        shortest += (ToU32(timing.period * 3424 / timing.line) + 3) * timing.line;
    // In a frame too short to expose, longest falls below shortest; the range then collapses to
    // shortest instead of being inverted.
    return {shortest, std::max(longest, shortest), timing.line};
}

int CCameraOnSemiPython::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now&)
{
    // These are frame times in seconds, not rates: the minimum belongs to the highest rate.
    return GiveRange(FrameTimes(), minimum, maximum, increment);
}

int CCameraOnSemiPython::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                                   const Now&)
{
    return GiveRange(Exposures(), minimum, maximum, increment);
}

int CCameraOnSemiPython::GetExposureRange(double* minimum, double* maximum, double* increment, const Now&)
{
    // Exposures takes the mode from m_set, so long exposure is lent to it for this call and put
    // back. The range is that of long exposure, whatever mode is set.
    const bool longExposure = std::exchange(m_set.longExposure, true);
    const VY_RANGE_D range = Exposures();
    m_set.longExposure = longExposure;
    return GiveRange(range, minimum, maximum, increment);
}

// Line scan and long exposure have a single rate, and so no span.
double CCameraOnSemiPython::RateOfShare() const
{
    const VY_RANGE_D times = FrameTimes();
    // Undoes the division in ProgramFrameLength, so the share carries over to new limits. Frame
    // times of 0.01 to 1 s span 99 frames per second, and 49.5 is a share of 0.5; if the shortest
    // becomes 0.02 s, the span is 49 and the rate 24.5.
    return times.min < times.max ? (1 / times.min - 1 / times.max) * m_set.rateShare : 1 / times.min;
}

// ---- Setting them

int CCameraOnSemiPython::SetFrameRate(double fps, const Now&, double* reached)
{
    return Apply([&] {
        ProgramTiming(fps, m_set.exposure);
        *reached = m_set.frameRate;
    });
}

int CCameraOnSemiPython::SetExposure(double ms, const Now&, double* reached)
{
    return Apply([&] {
        ProgramExposure(ms);
        *reached = m_set.exposure;
    });
}

int CCameraOnSemiPython::SetLongExposure(uint32_t on)
{
    return Apply([&] {
        Require(on == 0 || !m_set.merge.IsOn(), kNotSupported); // whose readings are short
        if (m_set.longExposure == (on == 1))
            return;
        WhileStopped([&] {
            SwitchLongExposure(on == 1);
            ProgramTiming(m_set.frameRate, m_set.exposure);
        });
    });
}

void CCameraOnSemiPython::SwitchLongExposure(bool on)
{
    m_set.longExposure = on;
    // The pair is kept only on the first switch, as a second one would store the values of long
    // exposure, whose frame rate follows the exposure.
    if (on && !m_set.beforeLong) {
        m_set.beforeLong = {m_set.frameRate, m_set.exposure};
    } else if (!on && m_set.beforeLong) {
        m_set.frameRate = m_set.beforeLong->frameRate;
        m_set.exposure = m_set.beforeLong->exposure;
        m_set.beforeLong.reset();
    }
}

void CCameraOnSemiPython::ProgramTiming(double fps, double exposure)
{
    // The order matters: frame and exposure are counted in lines of this length, and the longest
    // exposure depends on the frame lines set next. The length is halved because the registers
    // count half lines.
    Write(reg::TimeUnit, GetTiming().lineLength / 2);
    ProgramFrameLength(fps);
    ProgramExposure(exposure);
}

void CCameraOnSemiPython::ProgramFrameLength(double fps)
{
    constexpr uint32_t kMarginLines = 13;
    const Timing timing = GetTiming();
    const VY_RANGE_D times = FrameTimes();
    const double rate = std::max(std::min(1 / times.min, fps), 1 / times.max);
    // The wanted time is split over the readings and rounded to whole lines, and the rate is then
    // computed back from them. m_set.frameRate is therefore what is reached, not what was asked.
    m_set.frameLines = FrameLines(1000 / rate / Readings(), timing);
    m_set.frameRate = 1000 / (FrameTime(m_set.frameLines, timing) * Readings());
    if (times.min < times.max)
        m_set.rateShare = m_set.frameRate / (1 / times.min - 1 / times.max);
    Write(reg::FrameLength, 2 * m_set.frameLines);

    const double lines = kMarginLines + OverlapCorrection(m_set.aoi.width, m_set.aoi.height);
    // ExposeByLines shortens the frame by half a line for exposures above this. It needs the new
    // m_set.frameLines, which Exposures reads.
    m_set.overlapLimit =
        Exposures().max - lines * timing.line - timing.transfer - std::max(timing.closing, kShortestClosing);
}

// 0 stands for the longest.
void CCameraOnSemiPython::ProgramExposure(double ms)
{
    const VY_RANGE_D range = Exposures();
    if (ms == 0)
        ms = m_set.calibrating ? m_calibrationExposure : range.max;
    ms = std::max(std::min(range.max, ms), range.min);
    if (m_set.triggered)
        ExposeByTimer(ms);
    else
        ExposeByLines(ms);
    ProgramGains(); // they make up for long exposures
    if (m_set.hdr)
        ProgramKneePoints();
}

void CCameraOnSemiPython::ExposeByTimer(double ms)
{
    const Timing timing = GetTiming();
    const double beyond = timing.period * kPeriodsBeyondTimer;
    // The sensor exposes for this much beyond the timer, so the timer counts less. With periods of
    // 0.00002 ms it is 0.04 ms, and 10 ms become 9960 microseconds.
    const double us = (ms - beyond) * 1000;
    const uint32_t exposed = std::max(WholeSteps(us), 1u);
    const uint32_t rest = std::max(ToU32(TimerFrame(timing) - us), 1u) / Readings();
    // The divisor is one more than kMostCounts, so both counts fit 24 bits. 40 s give 40000000 /
    // 16777216 + 1 = 3 and 13333333 counts, which make 39.999999 s before the part beyond the
    // timer.
    const uint32_t prescaler = std::max(exposed, rest) / (kMostCounts + 1) + 1;
    Require(prescaler <= kHighestPrescaler);

    m_set.exposureCount = exposed / prescaler;
    m_set.afterExposureCount = m_set.longExposure ? 1 : rest / prescaler;
    m_set.exposure = m_set.exposureCount * prescaler / 1000.0 + beyond;
    if (m_set.longExposure)
        ProgramFrameLength(1000 / ms);
    WriteTimer(kExposureWord, std::max(m_set.exposureCount, 1u));
    WriteTimer(kAfterExposureWord, std::max(m_set.afterExposureCount, 1u));
    WriteTimer(kPrescalerWord, prescaler);
}

void CCameraOnSemiPython::ExposeByLines(double ms)
{
    const Timing timing = GetTiming();
    const uint32_t lines = std::min(ToU32((ms - timing.exposureOffset) / timing.line + 0.5), kMostLines);
    m_set.exposure = lines * timing.line + timing.exposureOffset;
    // m_set.exposure is set first because FrameTimes takes the single frame time of this mode from
    // it, and the rate passed here is clamped to that.
    if (m_set.longExposure)
        ProgramFrameLength(1000 / m_set.exposure);
    Write(reg::Exposure, 2 * lines);
    // Replaces the even value from ProgramFrameLength: 1000 lines are written as 2000, or as 1999
    // beyond overlapLimit.
    Write(reg::FrameLength, 2 * m_set.frameLines - (m_set.exposure > m_set.overlapLimit ? 1 : 0));
}

void CCameraOnSemiPython::WriteTimer(TimerWord word, uint32_t value)
{
    Check(m_requestManager->Write24(word, value));
}

// ---- Trigger and flash

int CCameraOnSemiPython::SetTriggerMode(uint32_t mode)
{
    return Apply([&] {
        const bool triggered = m_set.merge.IsTriggered(mode == 1);
        if (triggered == m_set.triggered)
            return;
        WhileStopped([&] {
            m_set.triggered = triggered;
            ProgramTrigger();
            ProgramTiming(m_set.frameRate, m_set.exposure);
        });
    });
}

void CCameraOnSemiPython::ProgramTrigger()
{
    SetBits(reg::Sequencer, bits::TriggeredSlave, m_set.triggered);
    WriteField(reg::Sequencer, bits::MonitorField, m_set.triggered ? bits::MonitorForTrigger : 0);
}

// From the start of the frame to that of the exposure.
int CCameraOnSemiPython::GetFlashOffset(uint32_t* offset, const Now&)
{
    const uint32_t clock = m_set.pixelClock;
    if (m_set.triggered)
        return Give(offset, clock == 20 ? 10 : clock == 40 ? 5 : 2);
    return Guarded([&] {
        // The exposure fills the end of the frame, so it starts after the difference. 2000 and 500
        // half lines at 0.02 ms a line leave 1500 * 0.01 ms, or 15000 microseconds, and at a clock
        // of 100 the correction of -67 makes that 14933.
        const double halfLines = double(Read(reg::FrameLength)) - Read(reg::Exposure);
        const double us = ToU32(halfLines * (GetTiming().line * 0.5) * 1000);
        *offset = ToU32(us + FlashCorrection(clock));
    });
}

int CCameraOnSemiPython::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now&)
{
    *delay = 0;
    return Give(duration, ToU32(m_set.exposure * 1000));
}

}
