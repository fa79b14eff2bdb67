// What a test can set of a simulated PYTHON, with Camera::SetRegister.
#pragma once

#include "drivers/sim/sim.h"

namespace sim::python {

constexpr uint32_t kBench = Camera::OwnDevices;

enum BenchRegister : uint32_t
{
    LampFactor,     // so many times the usual light, as a calibration needs it
    PatternPercent, // of white: a pattern of the columns that repeats after two kernels
};

}
