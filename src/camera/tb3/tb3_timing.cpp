// Frame rate and exposure of a Tb3 camera: its field counts them in ticks of the pixel clock.
#include "camera/tb3/tb3_camera.h"

#include <algorithm>

namespace camera {

namespace {

constexpr double kFineStepMs = 0.001;
constexpr double kLongestFineMs = 1000.0;

// The clock is in MHz, so a millisecond has clock * 1000 ticks: 30000 ticks at 30 MHz last 1 ms.
double ToMs(int64_t ticks, uint32_t clock)
{
    return ticks / (clock * 1e3);
}

double ToSeconds(int64_t ticks, uint32_t clock)
{
    return ticks / (clock * 1e6);
}

// Rounds to the nearest for values from 0 up, as the cast cuts off the fraction: 2.5 becomes 3.
int64_t ToTicks(double ticks)
{
    return static_cast<int64_t>(ticks + 0.5);
}

// Questions tell no reason when they fail.
int Ask(const Now& now, auto question)
{
    // The clock is tested first, so a question is never asked with a divisor of 0.
    return now.clock >= 1 && Guarded(question) == kSuccess ? kSuccess : kFailure;
}

}

// ---- Frame rate

int CCameraTb3::GetFrameRateRange(double* minimum, double* maximum, double* increment, const Now& now)
{
    // These are frame times in seconds, not rates: 600000 ticks at 30 MHz give 0.02, the period of
    // 50 fps.
    return Ask(now, [&] {
        *minimum = ToSeconds(m_field.GetMinFrameTimeTicks(), now.clock);
        *maximum = ToSeconds(m_field.GetMaxFrameTimeTicks(now.clock), now.clock);
        *increment = ToSeconds(m_field.GetFrameTimeStepTicks(), now.clock);
    });
}

int CCameraTb3::GetFrameRate(const Now& now, double* fps)
{
    return Ask(now, [&] { *fps = now.clock * 1e6 / m_field.GetFrameTimeTicks(); });
}

int CCameraTb3::SetFrameRate(double fps, const Now& now, double* reached)
{
    return Guarded([&] {
        Require(fps > 0, kFailure);
        // During a long exposure the frame time is left alone, and reached tells the rate that
        // holds.
        if (!m_field.GetLongExposure()) {
            const int64_t ticks = ToTicks(now.clock * 1e6 * std::min(1 / fps, m_config.maxFramePeriod));
            const int64_t longest = m_field.GetMaxFrameTimeTicks(now.clock);
            // The shortest frame time is applied last, so it wins if it lies above the longest.
            m_field.SetFrameTimeTicks(std::max(std::min(ticks, longest), m_field.GetMinFrameTimeTicks()));
        }
        Check(GetFrameRate(now, reached));
    });
}

// The ticks stay when the clock changes, so with a slower one they may last too long.
void CCameraTb3::FitTimingToClock(uint32_t clock)
{
    constexpr double kRateMargin = 0.01;
    const Now now{.clock = clock, .rect = {}};
    double shortest = 0, longest = 0, step = 0, value = 0;
    if (m_field.GetLongExposure()) {
        Check(GetExposureRangeForTiming(&shortest, &longest, &step, now));
        Check(GetExposure(now, &value));
        if (value > longest)
            Check(SetExposure(longest, now, &value));
    } else {
        Check(GetFrameRateRange(&shortest, &longest, &step, now));
        Check(GetFrameRate(now, &value));
        // Here value is a rate and longest a time. The request is a little too slow so that
        // SetFrameRate cuts it to the longest: for 2 s it asks for 0.49 fps, about 2.04 s, and
        // gets 2 s unless maxFramePeriod is shorter.
        if (1 / value > longest)
            Check(SetFrameRate(1 / longest - kRateMargin, now, &value));
    }
}

// ---- Exposure

int CCameraTb3::GetExposureRangeForTiming(double* minimum, double* maximum, double* increment, const Now& now)
{
    // With long exposure on, the maximum is the model's own limit in ms and doesn't depend on the
    // clock.
    return Ask(now, [&] {
        *minimum = ToMs(m_field.GetMinExposureTicks(), now.clock);
        *maximum = m_field.GetLongExposure() == 1 ? m_config.maxLongExposure
                                                  : ToMs(m_field.GetMaxExposureTicks(now.clock), now.clock);
        *increment = ToMs(m_field.GetExposureStepTicks(), now.clock);
    });
}

int CCameraTb3::GetExposureRangeForTiming2(double* minimum, double* maximum, double* increment,
                                           const Now& now)
{
    // This range uses the field's second maximum, cut at 1000 ms, and a fixed step of 0.001 ms.
    return Ask(now, [&] {
        *minimum = ToMs(m_field.GetMinExposureTicks(), now.clock);
        *maximum = std::min(ToMs(m_field.GetMaxExposure2Ticks(now.clock), now.clock), kLongestFineMs);
        *increment = kFineStepMs;
    });
}

int CCameraTb3::GetExposureRange(double* minimum, double* maximum, double* increment, const Now& now)
{
    return GetExposureRangeForTiming(minimum, maximum, increment, now);
}

int CCameraTb3::GetExposureTime(double* fineIncrement, uint32_t clock)
{
    return fineIncrement && clock != 0 ? Give(fineIncrement, kFineStepMs) : kInvalidParameter;
}

int CCameraTb3::GetExposure(const Now& now, double* ms)
{
    return Ask(now, [&] { *ms = ToMs(m_field.GetExposureTicks(), now.clock); });
}

// 0 asks for the longest.
int CCameraTb3::SetExposure(double ms, const Now& now, double* reached)
{
    return Guarded([&] {
        double shortest = 0, longest = 0, step = 0;
        Check(GetExposureRangeForTiming(&shortest, &longest, &step, now));
        // The negated test further down also catches a NaN, which fails the comparisons before it
        // and ends as the shortest time.
        if (ms > longest || ms == 0)
            ms = longest;
        else if (!(ms >= shortest))
            ms = shortest;
        // The time reached is read back from the field, since whole ticks may not meet ms exactly.
        WithLastStep([&] { m_field.SetExposureTicks(ToTicks(now.clock * 1e3 * ms), now.clock); },
                     [&] { Check(GetExposure(now, reached)); });
    });
}

int CCameraTb3::GetLongExposureSupport(uint32_t* longSupport)
{
    // The answer is s32HorExtra itself, so 0 there means no long exposure.
    return Give(longSupport, m_field.GetTiming().m_timing_hor.s32HorExtra);
}

int CCameraTb3::SetLongExposure(uint32_t on)
{
    return Guarded(
        [&] { m_registers.WriteTogether([&] { m_field.SetLongExposure(on, m_format->GetPixelClock()); }); });
}

int CCameraTb3::GetUsualFrameRate(const Now& now, double* fps)
{
    // Computed from the regions and the additional ticks, not from the frame time that
    // GetFrameRate uses.
    return Ask(now, [&] {
        *fps = now.clock * 1e6 / (m_field.GetRegionsTicks() + m_field.GetExtendedAdditionalTicks());
    });
}

// All pixels are exposed at once.
int CCameraTb3::GetGlobalFlash(uint32_t* delay, uint32_t* duration, const Now& now)
{
    // Ticks divided by MHz are microseconds, cut to whole ones: 30000 ticks at 30 MHz give 1000.
    return Guarded([&] {
        Require(now.clock >= 1, kFailure);
        *duration = static_cast<uint32_t>(m_field.GetExposureTicks() / now.clock);
        *delay = 0;
    });
}

}
