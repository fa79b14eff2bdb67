// The lens before a sensor, for cameras that can move it.
#pragma once

#include <cmath>
#include <optional>

namespace sim {

// Positions run from 0 to 1, over all that the lens can do.
struct Lens
{
    static constexpr double kBlurOverAll = 16; // pixels

    double position = 0;            // a chip sets it
    std::optional<double> sharpest; // a test sets it; until then every position is sharp

    double Blur() const { return sharpest ? std::abs(position - *sharpest) * kBlurOverAll : 0; }
};

}
