// The pixel clocks that the boards' newer clock generator reaches.
#pragma once

#include <cstdint>
#include <vector>

// In MHz: 1 apart up to 50, 2 up to 100, then 4.
inline std::vector<uint32_t> ClocksBetween(uint32_t lowest, uint32_t highest)
{
    std::vector<uint32_t> clocks;
    for (uint32_t clock = lowest; clock <= highest; clock += clock < 50 ? 1 : clock < 100 ? 2 : 4)
        clocks.push_back(clock);
    return clocks;
}
