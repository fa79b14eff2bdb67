// What the sensors are loaded with. The values are the maker's; most have no documented meaning.
#pragma once

#include <cstdint>
#include <span>

namespace camera::python {

struct RegisterValue
{
    uint16_t address, value;
};

struct RegisterField
{
    uint16_t address, value, mask;
};

struct RegisterTables
{
    std::span<const RegisterValue> start;
    std::span<const uint16_t> program; // of the sensor's sequencer

    // On top of these for a response with knee points; empty: there is none.
    std::span<const RegisterField> hdrFields;
    std::span<const uint16_t> hdrProgram;
};

extern const RegisterTables kLargeTables, kSmallTables, k480Tables;

// The heights that a knee point can have at a clock. All 0: they are not known.
struct KneeLevels
{
    uint32_t clock = 0;
    uint32_t low = 0, high = 0; // of 1024
    uint32_t lowestCode = 0;    // gives `high`; code 15 gives `low`
};

KneeLevels SmallKneeLevels(uint32_t clock);

}
