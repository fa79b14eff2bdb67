/*
 * Converts exposures and frame rates into whole sensor lines and keeps both inside their ranges. A
 * wanted value is fitted to its range first and then counted in lines; StoreFrameRate computes the
 * stored rate back from the lines. It also notes the rate's place in its range, from which
 * UpdateFrameRate finds a rate again when the range has moved. Long exposure saves the usual rate,
 * place, exposure and gain when it begins and brings them back when it ends.
 */
#include "camera/imx/imx_camera.h"
#include "camera/truncate.h"
#include "link/timing.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace camera::imx {

uint32_t CCameraSonyImx::ExposureLines(double ms) const
{
    // With an offset of 0.014 ms and lines of 0.01 ms, 5 ms make 498.6, so 499 lines.
    return ToU32((ms - m_wiring.exposureOffset) / GetLineTimeMs() + 0.5);
}

// An exposure that was computed from its lines gives them back, however the division rounds.
uint32_t CCameraSonyImx::WholeLinesIn(double ms) const
{
    // Here 498.6 lines give 498, while 498.9999999 still gives 499.
    return ToU32((ms - m_wiring.exposureOffset) / GetLineTimeMs() + 1e-6);
}

int CCameraSonyImx::GetDefaultFrameRate(double* fps)
{
    const BoardRates& rates = m_model.defaultRate;
    return Give(fps, IsOnSlowBoard() ? rates.slow : m_link.board.IsGigE() ? rates.gige : rates.fast);
}

uint32_t CCameraSonyImx::GetPeriodLines(double fps) const
{
    // The long exposure's rate can only lower the wanted one: 2 against 10 fps gives 2, which at
    // 10 us a line is 50000 lines.
    if (m_set.longExposure && m_set.longExposureRate != 0)
        fps = std::min(m_set.longExposureRate, fps);
    return ToU32(1e6 / fps / GetLineTimeUs() + 0.5);
}

void CCameraSonyImx::StoreFrameRate(uint32_t periodLines)
{
    m_set.frameRate = 1e6 / (periodLines * GetLineTimeUs());
    const VY_RANGE_D times = GetFrameTimes();
    // A range of one value would divide by zero; the former place then stays. In a range of 1 to
    // 100 fps, 50.5 fps lies at 0.5.
    if (times.min != times.max && times.min > 0 && times.max > 0) {
        const double position = (m_set.frameRate - 1 / times.max) / (1 / times.min - 1 / times.max);
        m_set.ratePlace = {std::clamp(position, 0.0, 1.0), m_set.triggered};
    }
}

// The time of a frame with a long exposure, no shorter than the application wants it.
double CCameraSonyImx::CapLongFrame(double microseconds) const
{
    return m_set.longExposureRate != 0 ? std::max(microseconds, 1e6 / m_set.longExposureRate) : microseconds;
}

int CCameraSonyImx::GiveFrameTimes(double shortestUs, double longestUs, double* minimum, double* maximum,
                                   double* increment) const
{
    *minimum = shortestUs / 1e6;
    *maximum = longestUs / 1e6;
    return Give(increment, GetLineTimeUs() / 1e6);
}

VY_RANGE_D CCameraSonyImx::GetFrameTimes()
{
    return GetFrameTimes(m_set.triggered);
}

VY_RANGE_D CCameraSonyImx::GetFrameTimes(bool triggered)
{
    VY_RANGE_D range{};
    // The range query goes by the trigger setting, which is therefore swapped for the call. It is
    // put back before Check, so that a failure can't leave the wrong one behind.
    const bool present = std::exchange(m_set.triggered, triggered);
    const int code = GetFrameRateRange(&range.min, &range.max, &range.inc, {});
    m_set.triggered = present;
    Check(code);
    return range;
}

double CCameraSonyImx::FitFrameRate(double fps)
{
    const VY_RANGE_D times = GetFrameTimes();
    // Times turn round as rates: the longest gives the lowest. That bound is applied last and wins
    // if rounding makes the two cross.
    return std::max(std::min(fps, 1 / times.min), 1 / times.max);
}

// 0 stands for the longest exposure.
double CCameraSonyImx::FitExposure(double ms)
{
    VY_RANGE_D range{};
    Check(GetExposureRangeForTiming(&range.min, &range.max, &range.inc, {}));
    return std::max(range.min, ms == 0 ? range.max : std::min(ms, range.max));
}

void CCameraSonyImx::SetFrameLength(uint32_t lines)
{
    CheckRange(lines, 1, kLongestFrame, 1);
    // Only noted; FlushShadowRegisters sends it once the pending values differ from the written
    // ones.
    m_pending.frameLines = lines;
}

int CCameraSonyImx::SetFrameRate(double fps, const Now&, double* reached)
{
    return Apply([&] {
        const double rate = FitFrameRate(fps);
        if (rate != m_set.frameRate) {
            SetFrameRateInternal(rate);
            RunUpdateList(Change::FrameRate);
        }
        *reached = m_set.frameRate;
    });
}

int CCameraSonyImx::SetExposure(double ms, const Now&, double* reached)
{
    return Apply([&] {
        SetExposureLines(ExposureLines(FitExposure(ms)));
        RunUpdateList(m_set.longExposure ? Change::ExposureWhileLong
                      : m_set.triggered  ? Change::ExposureWhileTriggered
                                         : Change::Exposure);
        *reached = m_set.exposure;
    });
}

int CCameraSonyImx::GetExposureRange(double* minimum, double* maximum, double* increment, const Now& now)
{
    const bool longExposure = std::exchange(m_set.longExposure, true);
    const int result = GetExposureRangeForTiming(minimum, maximum, increment, now);
    m_set.longExposure = longExposure;
    return result;
}

// True: this has switched it.
bool CCameraSonyImx::SwitchLongExposure(bool on)
{
    Require(!on || !m_set.merge.IsOn(), kNotSupported); // whose readings are short
    if (on == m_set.longExposure)
        return false;
    if (on) {
        if (!m_set.beforeLong)
            m_set.beforeLong = {m_set.frameRate, m_set.ratePlace, m_set.exposure};
        m_set.usualSourceGain = std::exchange(m_set.sourceGain, m_wiring.longExposureGain);
    } else {
        // FitExposure still sees long exposure as on and tells what the usual exposure had become.
        // If 0.02 ms was raised to a minimum of 0.1 ms, a present 0.1 ms goes back to 0.02 ms, and
        // 5 ms stays. The exchange empties the saved values, so the next start saves new ones.
        const UsualTiming usual = std::exchange(m_set.beforeLong, {}).value();
        // Long exposures may have a higher minimum. Another exposure that was set meanwhile stays.
        if (std::abs(m_set.exposure - FitExposure(usual.exposure)) <= 2 * GetLineTimeMs())
            m_set.exposure = usual.exposure;
        m_set.frameRate = usual.frameRate;
        m_set.ratePlace = usual.ratePlace;
        m_set.sourceGain = m_set.usualSourceGain;
    }
    m_set.longExposure = on;
    return true;
}

int CCameraSonyImx::SetLongExposure(uint32_t on)
{
    return Apply([&] {
        if (SwitchLongExposure(on == 1))
            WhileInStandby([&] { RunUpdateList(Change::LongExposure); });
    });
}

int CCameraSonyImx::SetLongExposureRate(double fps)
{
    return Apply([&] {
        Require(fps >= 0);
        // Stored in either state but applied only while long exposure is on; 0 sets no rate of its
        // own and fits the present one again.
        m_set.longExposureRate = fps;
        if (!m_set.longExposure)
            return;
        SetFrameRateInternal(FitFrameRate(fps != 0 ? fps : m_set.frameRate));
        RunUpdateList(Change::FrameRate);
        m_link.GetTimeoutControl()->SetExposureAndFrameRate(m_set.exposure, m_set.frameRate);
    });
}

// Keeps the rate's place in its range, or the rate itself as far as the range allows. A trigger may have
// begun or ended while the rate waited for the end of long exposures or line scan.
void CCameraSonyImx::UpdateFrameRate()
{
    if (m_keepFrameRate && m_set.frameRate != 0)
        return SetFrameRateInternal(FitFrameRate(m_set.frameRate));
    // The place is read in the range of the mode it was measured in, and the result is fitted to
    // the present mode. Place 0.5 in 1 to 60 fps gives 30.5.
    const VY_RANGE_D times = GetFrameTimes(m_set.ratePlace.triggered);
    const double lowest = 1 / times.max;
    SetFrameRateInternal(FitFrameRate(lowest + m_set.ratePlace.position * (1 / times.min - lowest)));
}

void CCameraSonyImx::UpdateExposure()
{
    SetExposureLines(ExposureLines(FitExposure(m_set.exposure)));
}

}
