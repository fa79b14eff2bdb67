// How the types of liquid lens are driven: they arrive sooner when they are first sent too far.
#pragma once

#include <cstdint>

namespace focus {

enum class Action : uint8_t // why the lens moves
{
    Set,
    SingleRun,
    Continuous,
};

struct LensRange
{
    uint32_t minimum = 0, maximum = 0, increment = 1;
};

struct Drive
{
    uint32_t value;  // where to send the lens first
    uint32_t holdMs; // before it is sent to its target
};

struct Lens_model
{
    // From a position to another, at a temperature in degrees Celsius.
    Drive (*drive)(Action action, const LensRange& range, uint32_t current, uint32_t target,
                   double temperature);
    uint16_t settleMs[3]; // for each action: until images show the new focus
};

const Lens_model* FindLensModel(uint8_t lensType); // null: an unknown type

}
