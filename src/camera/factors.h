// Modes of binning and subsampling: a bit for each factor and direction, as in the C interface.
#pragma once

#include <cstdint>

namespace camera {

inline constexpr uint32_t kHorizontalModes = 0x2AAA;
inline constexpr uint32_t kVerticalModes = 0x1555;

struct FactorBits
{
    uint32_t factor, vertical, horizontal;
};

inline constexpr FactorBits kFactorBits[]{
    {2, 0x1, 0x2},     {3, 0x10, 0x20},   {4, 0x4, 0x8},        {5, 0x40, 0x80},
    {6, 0x100, 0x200}, {8, 0x400, 0x800}, {16, 0x1000, 0x2000},
};

// The row that has the value in this column; else factor 1, which has no bits.
constexpr FactorBits FindFactor(uint32_t FactorBits::*column, uint32_t value)
{
    for (const FactorBits& row : kFactorBits)
        if (row.*column == value)
            return row;
    return {1, 0, 0};
}

// 1 unless exactly one bit of the direction is set.
constexpr uint32_t FactorX(uint32_t mode)
{
    return FindFactor(&FactorBits::horizontal, mode & kHorizontalModes).factor;
}

constexpr uint32_t FactorY(uint32_t mode)
{
    return FindFactor(&FactorBits::vertical, mode & kVerticalModes).factor;
}

constexpr uint32_t BothWays(uint32_t factor) // the mode that has it
{
    const FactorBits bits = FindFactor(&FactorBits::factor, factor);
    return bits.vertical | bits.horizontal;
}

// A step of 0 allows every value.
constexpr uint32_t RoundDown(uint32_t value, uint32_t step)
{
    return step == 0 ? value : value / step * step;
}

}
