// The pixel clocks, in MHz, that a sensor takes on a kind of board. Where it leaves out or bins columns, the
// board has fewer pixels to carry and may allow more.
#pragma once

#include "base/board_types.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>

struct ClockRange
{
    uint32_t minimum = 0, maximum = 0;
};

struct ClockBand
{
    using Boards = std::array<uint8_t, 8>; // board types; none: every board

    Boards boards{};
    uint32_t minimum = 0, maximum = 0;
    // With the horizontal factor F: at most base + perFactor * F (unless both are 0), at least
    // minimumPerFactor * F.
    uint32_t base = 0, perFactor = 0, minimumPerFactor = 0;
};

inline constexpr ClockBand::Boards kUsb2Boards{board::kUsb2KA, board::kUsb2KC, board::kUsb2Type42};
inline constexpr ClockBand::Boards kClassicGigeBoards{board::kGigEKD, board::kGigEKA, board::kGigEKG,
                                                      board::kGigEPoE};

// The first band that has the board counts. Nothing: the sensor isn't built into such a board.
constexpr std::optional<ClockRange> FindClockRange(std::span<const ClockBand> bands, uint8_t boardType,
                                                   uint32_t factorX = 1)
{
    for (const ClockBand& band : bands) {
        const bool everyBoard = band.boards[0] == 0;
        if (!everyBoard && (boardType == 0 || std::ranges::count(band.boards, boardType) == 0))
            continue;
        const uint32_t carried = band.base + band.perFactor * factorX;
        return ClockRange{std::max(band.minimum, band.minimumPerFactor * factorX),
                          carried ? std::min(carried, band.maximum) : band.maximum};
    }
    return std::nullopt;
}
