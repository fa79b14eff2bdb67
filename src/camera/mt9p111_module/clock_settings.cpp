#include "camera/mt9p111_module/clock_settings.h"

#include <algorithm>

namespace mt9p111 {

namespace {

struct Cell
{
    uint8_t setting;
    uint16_t lineLength;
};

struct Row
{
    uint8_t formatId;
    bool jpeg;
    Cell cells[std::size(kPixelClocks)];
};

constexpr ClockSetting kSettings[]{
    {0x0321, 0xA3, 0x86C, 1}, {0x0321, 0xA1, 0x86C, 1}, {0x0323, 0xD0, 0x846, 1}, {0x0323, 0xB0, 0x846, 1},
    {0x0324, 0x57, 0x97D, 1}, {0x0324, 0x35, 0x97D, 1}, {0x0323, 0xD0, 0x836, 1}, {0x0323, 0xB0, 0x836, 1},
    {0x0324, 0x57, 0x87A, 1}, {0x0324, 0x35, 0x87A, 1}, {0x0324, 0x57, 0xB46, 1}, {0x0324, 0x35, 0xB46, 1},
    {0x0323, 0xD0, 0xC36, 1}, {0x0323, 0xB0, 0xC46, 1}, {0x0321, 0xA3, 0xECF, 1}, {0x0324, 0xB0, 0x97E, 2},
    {0x0323, 0x60, 0x846, 2}, {0x0323, 0x50, 0x846, 2}, {0x0321, 0xA3, 0x96B, 1}, {0x0324, 0xB0, 0x948, 2},
    {0x0323, 0x60, 0x836, 2}, {0x0323, 0x50, 0x836, 2}, {0x0324, 0xB1, 0xA8F, 2}, {0x0324, 0xB1, 0xB5A, 2},
    {0x0324, 0xB0, 0x946, 2}, {0x0324, 0xB1, 0x946, 2}, {0x0324, 0xB1, 0x96C, 2},
};

constexpr Row kRows[]{
    {4, false, {{0, 35154}, {1, 20384}, {2, 21200}, {3, 20384}}},
    {5, false, {{0, 22046}, {1, 20384}, {2, 20384}, {3, 20384}}},
    {6, false, {{0, 20384}, {1, 20384}, {2, 20384}, {3, 20384}}},
    {8, false, {{4, 8698}, {5, 4356}, {6, 5080}, {7, 4356}}},
    {9, false, {{4, 8950}, {5, 4356}, {6, 5080}, {7, 4356}}},
    {12, false, {{8, 8698}, {9, 3948}, {6, 3919}, {7, 3919}}},
    {13, false, {{8, 8698}, {9, 3948}, {6, 3919}, {7, 3919}}},
    {20, false, {{0, 20384}, {1, 20384}, {2, 20384}, {3, 20384}}},
    {31, false, {{10, 12943}, {11, 5951}, {12, 3777}, {13, 3777}}},
    {32, false, {{10, 13942}, {11, 7348}, {12, 4068}, {13, 3777}}},
    {4, true, {{14, 6528}, {15, 4052}, {16, 3940}, {17, 3940}}},
    {5, true, {{18, 6528}, {19, 4052}, {20, 3940}, {21, 3940}}},
    {6, true, {{22, 4052}, {19, 4052}, {20, 3940}, {21, 3940}}},
    {8, true, {{23, 4052}, {24, 4052}, {20, 3940}, {21, 3940}}},
    {9, true, {{23, 4052}, {24, 4052}, {20, 3940}, {21, 3940}}},
    {12, true, {{25, 4052}, {24, 4052}, {20, 3940}, {21, 3940}}},
    {13, true, {{25, 4052}, {24, 4052}, {20, 3940}, {21, 3940}}},
    {20, true, {{26, 4052}, {24, 4052}, {20, 3940}, {21, 3940}}},
    {31, true, {{25, 3885}, {24, 3885}, {20, 3777}, {21, 3777}}},
    {32, true, {{25, 3885}, {24, 3885}, {20, 3777}, {21, 3777}}},
};

}

std::optional<ClockSetting> FindClockSetting(uint32_t formatId, uint32_t clock, bool jpeg)
{
    const auto column = std::ranges::find(kPixelClocks, clock) - std::begin(kPixelClocks);
    const auto row = std::ranges::find_if(
        kRows, [&](const Row& each) { return each.formatId == formatId && each.jpeg == jpeg; });
    if (column == std::size(kPixelClocks) || row == std::end(kRows))
        return std::nullopt;
    const Cell& cell = row->cells[column];
    ClockSetting setting = kSettings[cell.setting];
    setting.lineLength = cell.lineLength;
    return setting;
}

}
