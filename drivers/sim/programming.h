// What the registers of a sensor mean for its images.
#pragma once

#include "drivers/sim/frames.h"
#include "drivers/sim/registers.h"
#include "drivers/sim/sensors.h"

#include <chrono>
#include <optional>

namespace sim {

// Nothing when the sensor is not known well enough, or not programmed yet.
std::optional<std::chrono::microseconds> ProgrammedPeriod(const Sensor& sensor, const Registers& registers);

Light ProgrammedLight(const Sensor& sensor, const Registers& registers);

}
