// Several exposures in one image: pulses, each with the pause behind it, which the board times.
#pragma once

#include <array>
#include <cstdint>

namespace e2v {

// Times are in ms, but for those that the board gets.
class PulseTable
{
public:
    static constexpr uint32_t kMostPulses = 64;

    struct Pulse
    {
        double length, pause;
    };
    using Pulses = std::array<Pulse, kMostPulses>; // ends before the first with a 0

    struct Limits // as VY_DEVICE_FEATURE_MULTI_EXPOSURE_LIMITS tells them
    {
        struct Range
        {
            double least, most, step;
        };
        Range length, pause, period;
        double leastFirstPeriod, leastFirstLength;
        uint32_t fewestPulses, mostPulses;
        uint8_t reserved[32];
    };
    static Limits LimitsFor(double exposure, uint32_t clockMHz);

    PulseTable() = default;
    PulseTable(const Pulses& pulses, const Limits& limits, double tick); // throws kInvalidParameter

    Pulses Times(double tick) const;
    PulseTable Within(double exposure, double tick) const; // the first pulses, as many as fit

    uint32_t Count() const { return m_count; }
    const uint8_t* Block() const { return reinterpret_cast<const uint8_t*>(m_ticks.data()); }

private:
    struct Ticks
    {
        uint32_t period, length;
    };
    std::array<Ticks, kMostPulses> m_ticks{};
    uint32_t m_count = 0;
};
static_assert(sizeof(PulseTable::Limits) == 128 && sizeof(PulseTable::Pulses) == 1024);

}
