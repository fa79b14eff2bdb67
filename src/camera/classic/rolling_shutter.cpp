/*
 * Converts frame rates, exposures and flash times to counts of sensor rows and back. The public
 * methods take the Timing of the current area from the derived class, and the two setters hand it
 * a count to write. m_blankRows and m_shutterRows change after a successful write, and the getters
 * calculate from them instead of reading the sensor. Where the shutter has no maximum of its own,
 * its limit contains m_blankRows, so the frame rate goes before the exposure.
 */
#include "camera/classic/rolling_shutter.h"

#include "camera/truncate.h"
#include "link/queue.h"

#include <algorithm>
#include <cmath>

namespace {

double RowSeconds(const RowTiming& timing, uint32_t clock)
{
    return timing.rowClocks / (clock * 1e6);
}

double ExposureMs(const RowTiming& timing, uint32_t clock, uint32_t rows)
{
    return (rows * timing.rowClocks - timing.shutterLostClocks) / (clock * 1e3);
}

uint32_t WholeRows(double rows, bool rounded, uint32_t least, uint32_t most)
{
    constexpr double kSlack = 1e-6; // a time that is set again keeps its last row
    // Without the slack a calculated 99.9999995 would become 99 rows, and a time that is read and
    // set again would shrink. most is applied last, so it wins over least.
    return std::min(std::max(camera::ToU32(rows + (rounded ? 0.5 : kSlack)), least), most);
}

}

int RollingFlashWindow(double rowUs, uint32_t height, uint32_t shutterRows, double frameUs, bool triggered,
                       FlashWindow* window)
{
    *window = {};
    const double exposure = rowUs * shutterRows;
    double delay = 0, duration = 0, latest = 0;
    if (triggered) {
        delay = (height + 2.0) * rowUs;
        // The cast keeps the subtraction out of unsigned numbers, so a shutter much shorter than
        // the height gives a negative duration. With rows of 10 us, a height of 1000 and 1200
        // shutter rows, the delay is 10020 us and the duration 2030 us.
        duration = (static_cast<double>(shutterRows) - height + 3) * rowUs;
        latest = exposure + 2;
    } else {
        latest = frameUs - rowUs;
        delay = (height - 1.0) * rowUs + (frameUs - exposure);
        // This comes to exposure - height * rowUs. The same rows in a frame of 15000 us give a
        // delay of 12990 us and a duration of 2000 us.
        duration = latest - delay;
    }
    // Has to come before the casts below, as a negative double has no defined value as uint32_t.
    if (delay > latest || duration < 0 || delay < 0)
        return kFailure;
    *window = {static_cast<uint32_t>(delay), static_cast<uint32_t>(duration)};
    return kSuccess;
}

uint32_t RowTimedSensor::ByTimingLevel(uint32_t relaxed, uint32_t usual) const
{
    const uint32_t level = m_device.link.board.timingLevel;
    return level == 1 || level == 2 ? relaxed : usual;
}

// ---- Frame rate

int RowTimedSensor::GetFrameRate(const Now& now, double* fps)
{
    if (now.clock == 0)
        return Give(fps, -1);
    const RowTiming timing = Timing(now.rect);
    const uint32_t rows = timing.readRows + std::min(m_blankRows, timing.maxBlank);
    return Give(fps, rows ? 1 / (rows * RowSeconds(timing, now.clock)) : 0);
}

double RowTimedSensor::FrameUs(const Now& now)
{
    double fps = 0;
    return GetFrameRate(now, &fps) == kSuccess && fps > 0 ? 1e6 / fps : 0;
}

int RowTimedSensor::SetFrameRate(double fps, const Now& now, double* reached)
{
    if (now.clock == 0 || fps == 0)
        return Give(reached, 0, kFailure);
    const RowTiming timing = Timing(now.rect);
    // Rows of a whole frame less those read: rows of 50 us at 20 fps make 1000, and with 800 read
    // 200 stay blank.
    const double wanted = 1 / (RowSeconds(timing, now.clock) * fps) - timing.readRows;
    const uint32_t rows = WholeRows(wanted, timing.roundsBlank, timing.minBlank, timing.maxBlank);
    if (const int code = WriteBlankRows(rows); code != kSuccess) {
        WriteBlankRows(m_blankRows); // some have them in several registers
        return Give(reached, 0, code);
    }
    m_blankRows = rows;
    return GetFrameRate(now, reached);
}

int RowTimedSensor::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now)
{
    if (now.clock == 0)
        return kFailure;
    const RowTiming timing = Timing(now.rect);
    // The limits are times of a frame in seconds, not rates, so the minimum belongs to the highest
    // rate.
    const double row = RowSeconds(timing, now.clock);
    *minimum = (timing.readRows + timing.minBlank) * row;
    *maximum = (timing.longestFrame ? timing.longestFrame : timing.readRows + timing.maxBlank) * row;
    *increment = row;
    return kSuccess;
}

// ---- Exposure

uint32_t RowTimedSensor::LongestShutter(const RowTiming& timing, const Rect& area) const
{
    return timing.maxShutter ? timing.maxShutter : area.height() + m_blankRows;
}

uint32_t RowTimedSensor::ExposedRows(const RowTiming& timing, const Rect& area) const
{
    if (timing.zeroFollowsFrame && m_shutterRows == 0)
        return area.height() + m_blankRows;
    return timing.maxShutter ? std::min(m_shutterRows, timing.maxShutter) : m_shutterRows;
}

int RowTimedSensor::GetExposure(const Now& now, double* ms)
{
    if (now.clock == 0)
        return Give(ms, -1);
    const RowTiming timing = Timing(now.rect);
    return Give(ms, ExposureMs(timing, now.clock, ExposedRows(timing, now.rect)));
}

int RowTimedSensor::SetExposure(double ms, const Now& now, double* reached)
{
    if (now.clock == 0)
        return Give(reached, -1, kFailure);
    const RowTiming timing = Timing(now.rect);
    // Nothing is written, so the shutter goes on following the frame even if ms belongs to an
    // earlier frame rate.
    if (timing.zeroFollowsFrame && m_shutterRows == 0 && now.reapply)
        return GetExposure(now, reached);
    const uint32_t longest = LongestShutter(timing, now.rect);
    // The inverse of ExposureMs. At 20 MHz with 1000 clocks a row and 500 lost, 10 ms give 200.5;
    // rounded down, 200 rows last 9.975 ms.
    const double wanted = (ms * now.clock * 1e3 + timing.shutterLostClocks) / timing.rowClocks;
    uint32_t rows = WholeRows(wanted, timing.roundsShutter, timing.minShutter, longest);
    if (ms == 0)
        rows = timing.zeroFollowsFrame ? 0 : longest;
    // After a start or from a file, what was never set comes back as the time of the frame.
    const uint32_t wholeFrame = now.rect.height() + m_blankRows;
    // A time equal to the frame's counts as following if the shutter follows now, or if longest is
    // below the frame: with 1200 rows in the frame and a maxShutter of 1100, 1200 can't be a fixed
    // exposure.
    const bool wasNeverSet =
        std::abs(wanted - wholeFrame) < 0.5 && (m_shutterRows == 0 || longest < wholeFrame);
    if (timing.zeroFollowsFrame && wasNeverSet)
        rows = 0;
    if (const int code = WriteShutterRows(rows); code != kSuccess) {
        WriteShutterRows(m_shutterRows);
        return Give(reached, -1, code);
    }
    m_shutterRows = rows;
    return GetExposure(now, reached);
}

int RowTimedSensor::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment,
                                              const Now& now)
{
    if (now.clock == 0)
        return kFailure;
    const RowTiming timing = Timing(now.rect);
    *minimum = ExposureMs(timing, now.clock, timing.minShutter);
    *maximum = ExposureMs(timing, now.clock, LongestShutter(timing, now.rect));
    *increment = timing.rowClocks / (now.clock * 1e3);
    return kSuccess;
}

// ---- Flash

int RowTimedSensor::GetFlashOffset(uint32_t* offset, const Now& now)
{
    const RowTiming timing = Timing(now.rect);
    if (timing.flashOffsetRows == 0)
        return ClassicSensor::GetFlashOffset(offset, now);
    uint32_t triggered = 0;
    if (now.clock == 0 || !m_device.link.IsTriggerActive(&triggered))
        return Give(offset, 0, kFailure);
    if (!triggered)
        return Give(offset, 0);
    // Clocks divided by MHz are microseconds: 4 rows of 1000 clocks at 20 MHz are 200 us, with the
    // board's lag 300 or 174.
    double us = timing.flashOffsetRows * timing.rowClocks / now.clock;
    if (timing.flashOffsetHasBoardLag)
        us += m_device.link.board.IsGigE() ? 100 : -26;
    return Give(offset, camera::ToU32(us));
}

int RowTimedSensor::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now)
{
    // Stays empty unless a window is found, so both outputs become 0 on failure.
    FlashWindow window{};
    uint32_t triggered = 0;
    int code = kFailure;
    if (now.clock != 0 && m_device.link.IsTriggerActive(&triggered)) {
        const RowTiming timing = Timing(now.rect);
        code = RollingFlashWindow(timing.rowClocks / now.clock, now.rect.height(),
                                  ExposedRows(timing, now.rect), FrameUs(now), triggered, &window);
    }
    *delay = window.delay;
    *duration = window.duration;
    return code;
}
