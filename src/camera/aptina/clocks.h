// The pixel clocks of the 18-megapixel sensor. Each decides how many pixels travel side by side.
#pragma once

#include <cstdint>
#include <vector>

namespace camera::aptina {

struct PixelClock
{
    uint32_t mhz;
    uint32_t bits;       // of a pixel on the link
    uint32_t lanes;      // 4 or 8
    uint32_t atOnce = 1; // pixels that the board takes together: 1, 2 or 4

    bool operator==(const PixelClock&) const = default;

    uint32_t BoardClock() const { return bits == 12 ? 24 : 20; } // that the sensor gets, in MHz, as the next
    double OutputClock() const { return double(mhz) / lanes; }
    double LinkClock() const { return OutputClock() * bits / 2; }

    // Of the clock generator
    uint32_t SystemDivider() const { return bits == 8 && mhz > 240 ? 1 : 2; }
    uint32_t Multiplier() const { return mhz * bits * 2 * SystemDivider() / (BoardClock() * lanes); }
};

struct ClockChoice
{
    bool onMipi = false;
    uint32_t bits = 10;

    // What the color mode allows the board
    bool twoAtOnce = true, fourAtOnce = true;

    // For service
    bool high = true, onFourLanes = false, limitsTwelveBits = true;
};

std::vector<PixelClock> OfferedClocks(const ClockChoice& choice); // rising

}
