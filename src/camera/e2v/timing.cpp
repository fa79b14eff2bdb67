// Pixel clock, frame rate, exposure and flash times of the e2v sensors. The sensor runs on a clock of its
// own; the pixel clock only decides how long a line has to be.
#include "base/board_types.h"
#include "camera/e2v/e2v_sensor.h"

#include "camera/truncate.h"
#include "link/control.h"

#include <algorithm>

using camera::ToU32;

namespace e2v {

namespace {

// WriteFrameRate puts in this many blank rows while merging, whatever rate was wanted.
constexpr uint32_t kMergeBlankRows = 7;

// So that a time which was computed from whole steps gives the same steps again.
constexpr double kRoundingError = 1e-6;

}

// ---- Pixel clock

int E2vSensor::GetPixelClockRange(uint32_t* minimum, uint32_t* maximum)
{
    return GiveClockRange(Clocks(), minimum, maximum);
}

// What a USB 2 link carries: the fewer pixels leave the sensor, the more.
uint32_t E2vSensor::ScaledUsb2Clock(uint32_t highest) const
{
    // A scale of 1 allows 35 MHz and a scale of 2 allows 70, unless the highest clock is lower.
    // Where BinsAfterStart holds, the scale does not count.
    return BinsAfterStart() ? highest : std::min(highest, ToU32(m_scale * 35));
}

// Until the sensor is initialised, the defaults are those of facts. Default clock and default
// frame rate both ask here, so that 84 MHz and 25 fps go together.
bool E2vSensor::HasFastDefaults() const
{
    return m_initialised && m_link.board.fastLink &&
           (m_link.board.Is(board::kUsb3KB) || m_link.board.Is(board::kUsb3KE));
}

int E2vSensor::GetDefaultPixelClock(uint32_t* clock)
{
    if (IsMerging())
        return Give(clock, DefaultClockWhileMerging());
    return Give(clock, HasFastDefaults() ? 84 : facts.defaultClock);
}

int E2vSensor::GetPixelClockCount(uint32_t* count)
{
    return Give(count, ListedClocks().size());
}

int E2vSensor::GetPixelClockList(uint32_t* clocks)
{
    // No size comes with the array: it needs room for as many entries as GetPixelClockCount gives.
    std::ranges::copy(ListedClocks(), clocks);
    return kSuccess;
}

int E2vSensor::ApplyPixelClock(uint32_t clock, uint32_t)
{
    if (!Clocks() || !IsClockAllowed(clock, Clocks()))
        return kInvalidParameter;
    if (TakesListedClocksOnly() && !std::ranges::count(ListedClocks(), clock))
        return kInvalidParameter;

    // WriteClock replaces m_clock early, so after a later failure the old value would be lost. The
    // caller gets the code of the first failure, however the way back goes.
    const uint32_t before = m_clock;
    const int code = Guarded([&] { ChangeClock(clock); });
    if (code != kSuccess) // clock and line length have to fit each other
        Guarded([&] { ChangeClock(before); });
    return code;
}

// Throws on failure, for ApplyPixelClock to catch. m_timedPixels stays 0 until the last step is
// done, so a change that broke off does not count as timed for the present line.
void E2vSensor::ChangeClock(uint32_t clock)
{
    constexpr uint32_t kTooSlowToHalt = 10; // MHz
    m_timedPixels = 0;
    if (!m_triggered && m_clock < kTooSlowToHalt)
        Check(ClassicSensor::ApplyPixelClock(facts.defaultClock, 0));
    {
        const CaptureHold hold(m_link);
        // Decides both about the halt and about SendChangeTiming: a triggered sensor gets neither
        // unless keepSettings is set.
        const bool runs = !m_triggered || keepSettings;
        WhileHalted(runs, [&] { WriteClock(clock); });
        if (runs)
            SendChangeTiming();
        FinishClockChange();
    }
    // A slower clock makes the lines longer, which can push the rate below the model's slowest;
    // less blanking then brings it back. A rate of 0 means that there is no line time to reckon
    // with.
    if (!m_longExposure && FrameRate() > 0 && FrameRate() < m_model.slowestRate)
        WriteFrameRate(m_model.slowestRate);
    WriteSequenceAreas();
    m_timedPixels = LinePixels();
}

// The exposure keeps its rows, not its time.
void E2vSensor::WriteClock(uint32_t clock)
{
    constexpr uint32_t kReadsForALock = 500;
    Check(ClassicSensor::ApplyPixelClock(clock, 0));
    // The order counts: the line length depends on the new m_clock, and the exposure on the new
    // line length. ExposureMs() then gives the old rows in their new time, which counts back to
    // the same rows if the limits allow it.
    FollowClock(std::exchange(m_clock, clock));
    WriteLineLength();
    WriteExposure(ExposureMs());
    WaitSensorStatus(kReadsForALock);
}

// Ticks of half the sensor clock that pass while the pixel clock sends a line, plus 20. With 120
// MHz, 1320 pixels and a pixel clock of 60 MHz that is 1320 + 20 = 1340, times the margin.
double E2vSensor::LineForPixels(double margin) const
{
    return (SensorClockMHz() * 0.5 * LinePixels() / m_clock + 20) * margin;
}

double E2vSensor::LineForSampling()
{
    // Both values sit above the low 8 bits of their registers. A sampling of 100 and a conversion
    // of 36 need 204 + 550 = 754.
    const uint32_t sampling = m_registers.Read(SampleTime) >> 8;
    const uint32_t conversion = m_registers.Shadow(ConversionTime) >> 8;
    return 2 * sampling + 4 + (conversion + 1064) * 0.5;
}

// The fine exposure has 8 bits for a line, so longer lines count it in longer steps.
void E2vSensor::WriteLineLength()
{
    const uint32_t length = ShortestLine();
    m_registers.Write(LineLength, ReadoutNow().bits | (length & kValueField));
    m_lineLength = length;
    // The bounds are 255 steps of 1, 2 and 4. A length of 600 gets divider 2, which makes 150
    // steps of 4.
    const uint32_t divider = length <= 255 ? 0 : length <= 510 ? 1 : length <= 1020 ? 2 : 3;
    m_registers.Change(Readout, FineDivider, divider << 14);
}

void E2vSensor::WriteReadoutKind()
{
    // The mask leaves out the value field, so the line keeps its length while the bits beside it
    // change.
    m_registers.Change(LineLength, ~uint32_t{kValueField}, ReadoutNow().bits);
}

int E2vSensor::GetGlobalResetTime(uint32_t* triggerWord)
{
    return Give(triggerWord, ToU32(LineMs() * 8000)); // eight lines, in us
}

// ---- Frame rate

int E2vSensor::GetDefaultFrameRate(double* fps)
{
    return Give(fps, HasFastDefaults() ? 25 : facts.defaultFrameRate);
}

// Without the blanking: whoever needs the whole frame adds m_blankRows.
uint32_t E2vSensor::FrameRows() const
{
    constexpr uint32_t kDarkRows = 8, kClampRows = 1;
    return m_readRows + kDarkRows + kClampRows + ReadoutNow().rows;
}

double E2vSensor::FrameRate() const
{
    // 1066 rows of 0.02 ms take 21.32 ms, which is 46.9 fps. Merging adds a row to each reading
    // and multiplies by the number of readings.
    const double rows = m_blankRows + FrameRows();
    const double ms = IsMerging() ? (rows + 1) * LineMs() * m_merge.readings : rows * LineMs();
    return ms > 0 ? 1000 / ms : 0;
}

E2vSensor::Span E2vSensor::FrameSeconds() const
{
    constexpr uint32_t kMostBlankRows = 65520;
    const double line = LineMs() / 1000;
    // During a long exposure the range is just the present frame time, but WriteFrameRate does not
    // hold itself to it then.
    if (m_longExposure && FrameRate() > 0)
        return {1 / FrameRate(), 1 / FrameRate()};
    if (IsMerging()) {
        const double only = (FrameRows() + kLeastBlankRows) * line * m_merge.readings;
        return {only, only};
    }
    return {(FrameRows() + kLeastBlankRows + AddedBlankRows()) * line,
            std::min((FrameRows() + kMostBlankRows) * line, m_model.longestFrame)};
}

// In spite of the name these are seconds per frame, so the minimum belongs to the fastest rate.
// The step is one line, as blanking changes by whole rows.
int E2vSensor::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now)
{
    if (now.clock == 0)
        return kFailure;
    *minimum = FrameSeconds().least;
    *maximum = FrameSeconds().most;
    return Give(increment, LineMs() / 1000);
}

int E2vSensor::GetFrameRate(const Now& now, double* fps)
{
    return Give(fps, now.clock == 0 ? -1 : now.rect.height() == 0 ? 0 : FrameRate());
}

int E2vSensor::SetFrameRate(double fps, const Now& now, double* reached)
{
    const int code = now.clock == 0 ? kFailure : Guarded([&] { WriteFrameRate(fps); });
    return Give(reached, code == kSuccess ? FrameRate() : 0, code);
}

// A triggered sensor has no blanking, but its exposure is limited as if it had.
void E2vSensor::WriteFrameRate(double fps)
{
    const auto [shortest, longest] = FrameSeconds();
    const double seconds = m_longExposure ? 1 / fps : std::min(std::max(1 / fps, shortest), longest);
    // At 30 fps and 0.02 ms a line, 33.33 ms are 1667 rows; with 1050 frame rows, 617 of them are
    // blank. Taking at least FrameRows() keeps the unsigned subtraction below from wrapping round.
    const uint32_t rows = std::max(ToU32(seconds / LineMs() * 1000 + 0.5), FrameRows());
    const uint32_t blank =
        IsMerging() ? kMergeBlankRows : std::clamp(rows - FrameRows(), kLeastBlankRows, 0xFFFFu);
    // m_blankRows keeps the value that a triggered sensor does not get, and FrameRate and
    // LongestExposureOfFrame go on reckoning with it.
    m_registers.Write(BlankRows, m_triggered ? 0 : blank);
    m_blankRows = blank;
}

// ---- Exposure

uint32_t E2vSensor::FineSteps() const
{
    return std::max(m_lineLength / (FineDividerNow() / 8), 1u);
}

double E2vSensor::LongestExposureOfFrame() const
{
    // Without merging, the read rows cancel out in the next line. 16 blank and 1050 frame rows
    // then allow 1065 lines, one less than the frame.
    const uint32_t read = IsMerging() ? m_merge.lines + Border() : m_readRows;
    const uint32_t frame = m_blankRows + FrameRows() - m_readRows + read;
    return std::min(frame - 1, kLongestExposureRows) * LineMs();
}

int E2vSensor::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now& now)
{
    if (now.clock == 0)
        return kFailure;
    *minimum = ExposureLimits().least;
    *maximum = ExposureLimits().most;
    return Give(increment, LineMs());
}

int E2vSensor::GetExposureRangeForTiming2(double* minimum, double* maximum, double* increment, const Now& now)
{
    // The limits are the same; here the step is a fine one instead of a whole line.
    const int code = GetExposureRangeForTiming(minimum, maximum, increment, now);
    return code != kSuccess ? code : Give(increment, FineStepMs());
}

int E2vSensor::GetExposure(const Now& now, double* ms)
{
    return Give(ms, now.clock == 0 ? -1 : ExposureMs());
}

int E2vSensor::SetExposure(double ms, const Now& now, double* reached)
{
    if (m_scansLine || now.clock == 0)
        return Give(reached, -1, kFailure);
    const int code = Guarded([&] { WriteExposure(ms); });
    if (code == kSuccess)
        return Give(reached, ExposureMs());
    Guarded([&] { WriteExposureOf(kMainArea, m_exposure); }); // the rows may be there, the fine part not
    return Give(reached, -1, code);
}

E2vSensor::ExposureCount E2vSensor::CountExposure(double ms) const
{
    // 0 asks for the longest exposure. With 0.02 ms a line and 200 fine steps, 1.015 ms are 50.75
    // lines: 50 rows and 150 steps.
    const auto [shortest, longest] = ExposureLimits();
    const double lines = (ms == 0 ? longest : std::min(std::max(ms, shortest), longest)) / LineMs();
    const uint32_t rows = std::min(ToU32(lines + kRoundingError), kLongestExposureRows);
    const uint32_t fine = std::min(ToU32((lines - rows) * FineSteps() + kRoundingError), 255u);
    return {rows, RaiseFineExposure({rows, fine})};
}

void E2vSensor::WriteExposureOf(const AreaRegisters& area, ExposureCount count)
{
    m_registers.Write(area.exposureRows, count.rows);
    m_registers.Change(area.exposureFine, 0xFF, count.fine);
}

// A single line is exposed for as long as it takes to read it.
void E2vSensor::WriteExposure(double ms)
{
    if (m_scansLine)
        return;
    const ExposureCount count = CountExposure(ms);
    WriteExposureOf(kMainArea, count);
    // Stored once the main area has taken it, so a write that fails before this leaves the old
    // count for SetExposure to put back. It has to precede the loop, where ExposureMs() tells the
    // new time.
    m_exposure = count;
    ForEachFollowingArea([&](VY_SEQUENCE_AOI& area, const AreaRegisters& registers) {
        WriteExposureOf(registers, count);
        area.exposure = ExposureMs();
    });
    if (m_logMode == LogMode::Automatic)
        SetLogMode(LogMode::Automatic, 0);
    FollowExposure();
}

// ---- Flash

int E2vSensor::GetFlashOffset(uint32_t* offset, const Now&)
{
    uint32_t triggered = 0;
    if (!m_link.IsTriggerActive(&triggered))
        return Give(offset, 0, kFailure);
    if (!triggered)
        return Give(offset, 0);
    return Give(offset, HasGlobalShutter() ? GlobalFlashOffset() : ToU32(LineMs() * 10000)); // ten lines
}

int E2vSensor::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now)
{
    *delay = *duration = 0;
    uint32_t triggered = 0;
    if (!m_link.IsTriggerActive(&triggered))
        return kFailure;

    const double lineUs = LineMs() * 1000;
    // A fine part counts as a whole line.
    const double exposureUs = lineUs * (m_exposure.rows + (m_exposure.fine > 0));
    // In free run the exposure ends with the frame, so it starts its own length before that end.
    const double startUs = triggered ? 0 : (FrameRows() + m_blankRows) * lineUs - exposureUs;
    FlashTimes window{0, exposureUs};
    if (!HasGlobalShutter()) {
        // The rows start one after the other, so they are exposed together from the start of the
        // last until the end of the first. 1500 exposed rows of 20 us with an image of 1000 rows
        // leave 30000 - 20000 = 10000 us.
        const double lastRowUs = lineUs * now.rect.height();
        window = {startUs + lastRowUs, exposureUs - lastRowUs};
    } else if (!triggered) {
        window = GlobalFlashWindow(startUs, exposureUs);
    }
    // The first row ends before the last one starts, so no flash reaches them all. Delay and
    // duration stay 0.
    if (window.duration < 0)
        return kFailure;
    *delay = ToU32(window.delay);
    *duration = ToU32(window.duration);
    return kSuccess;
}

}
