// The sizes of image that the module delivers. Each has its own pixel clocks, as an application sees them.
#pragma once

#include <cstdint>
#include <span>

namespace camera::mcb1172 {

struct ClockPair
{
    uint8_t low, high; // MHz; 0: it has none
};

struct OutputSize
{
    uint32_t id;
    uint16_t width, height;
    uint8_t code;  // the module's
    bool slowOnly; // its processor always runs at the lower clock
    bool live;     // also without a trigger
    bool registerSetA;
    ClockPair free, triggeredB, triggeredA; // by the register set that the trigger's set-up has used
    const char* caption;
};

std::span<const OutputSize> OutputSizes(); // by width, then height

// Null: there is none.
const OutputSize* FindByCode(uint8_t code);
const OutputSize* FindBySize(uint32_t width, uint32_t height);

}
