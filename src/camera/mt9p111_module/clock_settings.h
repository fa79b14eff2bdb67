// The module's clocks for each size of its images.
#pragma once

#include <cstdint>
#include <iterator>
#include <optional>

namespace mt9p111 {

constexpr uint32_t kPixelClocks[]{9, 18, 30, 35}; // MHz

// Values of the registers.
struct ClockSetting
{
    uint16_t pll;
    uint8_t dividers;      // low byte
    uint16_t pixelDivider; // 12 bits
    uint8_t outputClock;
    uint16_t lineLength = 0;
};

std::optional<ClockSetting> FindClockSetting(uint32_t formatId, uint32_t clock, bool jpeg);

}
