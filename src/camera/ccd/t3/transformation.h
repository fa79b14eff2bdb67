// How a region clocks its sensor lines out. A row is one line period of the timing core.
#pragma once

#include "base/errors.h"

#include <cstdint>
#include <variant>

namespace ccd {

struct RowLayout
{
    uint32_t rows;
    uint32_t factor; // lines that move at once
    uint32_t rest;   // lines that are left to the next region

    bool operator==(const RowLayout&) const = default;
};

// A row for each line.
struct CTfIdentity
{
    RowLayout Transform(uint32_t lines) const { return {lines, 1, 0}; }
};

// Several lines are added up in each row: vertical binning.
struct CTfIntScaling
{
    uint32_t m_u32Factor = 1;

    RowLayout Transform(uint32_t lines) const
    {
        return {lines / m_u32Factor, m_u32Factor, lines % m_u32Factor};
    }
};

// Lines that nobody wants are swept out back to back. In pixel clocks.
struct CTfPacking
{
    int32_t m_s32Offset = 0;         // to the first transfer
    int32_t m_s32TransferLength = 0; // of one line
    int32_t m_s32LineLength = 0;

    RowLayout Transform(uint32_t lines) const
    {
        constexpr int32_t kTooShort = 16;
        Require(m_s32LineLength > kTooShort && m_s32TransferLength > 0, kFailure);
        const int64_t ticks = int64_t{m_s32TransferLength} * lines + m_s32Offset;
        const auto filled = static_cast<uint32_t>((ticks + m_s32LineLength - 1) / m_s32LineLength);
        return {filled + 1, lines, 0};
    }
};

using RegionTransformation = std::variant<CTfIdentity, CTfIntScaling, CTfPacking>;

}
