// The calibration image needs a step of the sensor's program to last longer or shorter with the clock.
#pragma once

#include <cstdint>
#include <span>

namespace camera::python {

struct ReadoutDelay
{
    uint32_t highestClock, delay;
};

// The last row holds for all clocks beyond.
constexpr uint32_t GetReadoutDelayForClock(std::span<const ReadoutDelay> rows, uint32_t clock)
{
    for (const ReadoutDelay& row : rows)
        if (clock <= row.highestClock)
            return row.delay;
    return rows.back().delay;
}

}
