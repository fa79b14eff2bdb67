// Levels of edge enhancement as the C interface knows them, and the factors that the filter wants.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>

inline constexpr uint8_t kEdgeFactors[] = {0, 32, 27, 18, 13, 9, 6, 4, 3, 2}; // by level

inline uint8_t EdgeFactorOfLevel(uint32_t level)
{
    return level < std::size(kEdgeFactors) ? kEdgeFactors[level] : 0;
}

inline uint32_t EdgeLevelOfFactor(uint32_t factor)
{
    const auto found = std::ranges::find(kEdgeFactors, factor);
    return found == std::end(kEdgeFactors) ? 0 : uint32_t(found - std::begin(kEdgeFactors));
}
