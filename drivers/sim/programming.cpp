#include "drivers/sim/programming.h"

#include "drivers/sim/sim.h"

#include <algorithm>
#include <cmath>

namespace sim {
namespace {

struct Timing
{
    double periodMs, exposureMs;
};

// Sony sensors: a timer in the camera counts lines, and a line in periods of 74 MHz.
std::optional<Timing> TimerTiming(const Registers& registers)
{
    constexpr double clocksPerMs = 74'000;
    const auto word = [&](uint32_t n) { return registers.Get(Camera::TimerWords, n); };
    if (word(0) == 0 || word(1) == 0)
        return std::nullopt;
    const double lineMs = (word(1) + 12) / clocksPerMs;
    return Timing{(word(0) + 1) * lineMs, word(2) * lineMs};
}

// Micron sensors on the camera's bus: registers count rows, a row takes the window's width and a gap.
std::optional<Timing> RowTiming(const Sensor& sensor, const Registers& registers)
{
    constexpr uint32_t rows = 3, columns = 4, blankRows = 6, shutterRows = 9;
    constexpr double gap = 322, defaultMHz = 21;
    const auto value = [&](uint32_t address) { return registers.Get(sensor.busAddress, address); };
    if (sensor.busAddress == 0 || value(shutterRows) == 0 || value(columns) == 0)
        return std::nullopt;
    const uint32_t programmedMHz = registers.Get(Camera::Fpga, Registers::kBoardClock);
    const double rowMs = (value(columns) + gap) / (1000 * (programmedMHz ? programmedMHz : defaultMHz));
    return Timing{(value(rows) + value(blankRows) + 1) * rowMs, value(shutterRows) * rowMs};
}

std::optional<Timing> ProgrammedTiming(const Sensor& sensor, const Registers& registers)
{
    const auto timing = TimerTiming(registers);
    return timing ? timing : RowTiming(sensor, registers);
}

// In tenths of a decibel, analogue and digital part.
double DecibelGain(const Registers& registers)
{
    const auto byte = [&](uint32_t address) { return registers.Get(Camera::SensorChip, address); };
    const uint32_t tenths = byte(0x402) + byte(0x403) * 256 + byte(0x404) + byte(0x405) * 256;
    return std::pow(10, tenths / 200.0);
}

// Eighths, from 96 on whole steps.
double MicronGain(uint32_t value)
{
    if (value == 0)
        return 1;
    return value < 64 ? value / 8.0 : value - 88.0;
}

}

std::optional<std::chrono::microseconds> ProgrammedPeriod(const Sensor& sensor, const Registers& registers)
{
    const auto timing = ProgrammedTiming(sensor, registers);
    if (!timing)
        return std::nullopt;
    // An exposure longer than the frame makes the frame longer.
    const double ms = std::max(timing->periodMs, timing->exposureMs);
    return std::chrono::microseconds(static_cast<int64_t>(ms * 1000));
}

Light ProgrammedLight(const Sensor& sensor, const Registers& registers)
{
    const auto timing = ProgrammedTiming(sensor, registers);
    const double exposure = timing ? timing->exposureMs / sensor.exposureMs : 1;
    if (sensor.busAddress == 0) {
        const double light = exposure * DecibelGain(registers);
        // Silicon sees less red and blue. The library's default gains make up for it.
        return sensor.colour ? Light{light / 1.68, light, light / 2.03} : Light{light, light, light};
    }
    const auto gain = [&](uint32_t address) {
        return exposure * MicronGain(registers.Get(sensor.busAddress, address));
    };
    if (!sensor.colour)
        return {gain(0x35), gain(0x35), gain(0x35)};
    return {gain(0x2D), gain(0x2B), gain(0x2C)};
}

}
