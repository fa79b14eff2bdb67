// The gains of the sensor: an amplifier with coarse and fine steps, and a digital factor behind it.
#pragma once

#include <array>
#include <cstdint>

namespace camera::aptina {

struct GainCode
{
    uint8_t coarse;   // doubles with each step; 1 is 1
    uint8_t fine;     // 0 to 15, up to almost twice
    uint16_t digital; // 64ths

    static constexpr GainCode FromWord(uint16_t word) // of a gain register
    {
        return {static_cast<uint8_t>(word & 7), static_cast<uint8_t>(word >> 3 & 0xF),
                static_cast<uint16_t>(word >> 7)};
    }
    constexpr uint16_t Word() const { return static_cast<uint16_t>(digital << 7 | fine << 3 | coarse); }

    constexpr double Factor() const
    {
        return 1 / (1 - fine / 32.0) * ((1 << coarse) / 2.0) * (digital / 64.0);
    }
    GainCode Times(double factor) const; // by the digital part, as far as that goes
};

using GainSteps = std::array<GainCode, 101>; // for the master gains of the C interface, 0 to 100

const GainSteps& StepsOnLvds(); // up to 16
const GainSteps& StepsOnMipi(); // up to 10

}
