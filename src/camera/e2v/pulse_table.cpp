/*
 * Checks a list of pulses against limits drawn from exposure and clock, and keeps it as whole
 * ticks in a block for the board. The constructor turns ms into ticks, Times turns them back, and
 * Within keeps the pulses that fit an exposure. Ticks carry no unit, so both need the tick the
 * table was built with to give the same times.
 */
#include "camera/e2v/pulse_table.h"

#include "base/errors.h"
#include "camera/truncate.h"

#include <algorithm>

namespace e2v {

namespace {

constexpr double kStep = 0.0001;

// A table that was read back has to be accepted again.
constexpr double kRoundingError = 1e-9;

bool Reaches(double ms, double least)
{
    return ms + kRoundingError >= least;
}

}

PulseTable::Limits PulseTable::LimitsFor(double exposure, uint32_t clockMHz)
{
    const double firstPeriod = clockMHz < 20 ? 0.5 : clockMHz < 70 ? 0.2 : 0.1;
    const double firstLength = clockMHz < 20 ? 0.2 : clockMHz < 70 ? 0.1 : 0.05;
    return {.length = {kStep, std::min(exposure - firstPeriod - kStep, 50.0), kStep},
            .pause = {kStep, exposure - kStep, kStep},
            .period = {0.016, exposure, kStep},
            .leastFirstPeriod = firstPeriod,
            .leastFirstLength = firstLength,
            .fewestPulses = 3,
            .mostPulses = kMostPulses,
            .reserved = {}};
}

PulseTable::PulseTable(const Pulses& pulses, const Limits& limits, double tick)
{
    double total = 0;
    for (const auto& [length, pause] : pulses) {
        if (length == 0 || pause == 0)
            break;
        const double period = length + pause;
        total += period;
        Require(Reaches(length, limits.length.least) && Reaches(pause, limits.pause.least));
        // The longest period bounds the sum of the pulses so far, not the single one.
        Require(Reaches(period, limits.period.least) && Reaches(limits.period.most, total));
        Require(m_count > 0 ||
                (Reaches(period, limits.leastFirstPeriod) && Reaches(length, limits.leastFirstLength)));
        // The added half rounds to the nearest tick.
        m_ticks[m_count++] = {camera::ToU32(period / tick + 0.5), camera::ToU32(length / tick + 0.5)};
    }
}

PulseTable::Pulses PulseTable::Times(double tick) const
{
    Pulses pulses;
    // Unused entries have 0 ticks and so become the 0 that ends the list.
    std::ranges::transform(m_ticks, pulses.begin(), [tick](Ticks pulse) {
        return Pulse{pulse.length * tick, (pulse.period - pulse.length) * tick};
    });
    return pulses;
}

PulseTable PulseTable::Within(double exposure, double tick) const
{
    PulseTable fitting;
    double total = 0;
    for (uint32_t n = 0; n < m_count; ++n) {
        // Periods of 2, 3 and 4 ms add up to 2, 5 and 9, so an exposure of 6 ms keeps two pulses.
        total += m_ticks[n].period * tick;
        if (!Reaches(exposure, total))
            break;
        fitting.m_ticks[fitting.m_count++] = m_ticks[n];
    }
    return fitting;
}

}
