// Timing and voltages of the EV76C560's pixels, for each shutter and range of clocks.
#include "camera/e2v/ev76c560.h"

#include "camera/table_checksum.h"

namespace e2v {

namespace {

constexpr int32_t kNone = -1; // the table leaves the register alone

// One register value with at most one exception to it. A cell without an exception holds the same
// number twice, so choosing between the two does no harm there.
struct Cell
{
    enum Case : uint8_t
    {
        Always,
        NearInfrared,
        FastClock,
    };

    // Not explicit, so that the rows can list plain numbers, kNone among them.
    constexpr Cell(int32_t always) : usual(always), special(always) {}
    constexpr Cell(int32_t usually, Case when, int32_t then)
        : usual(usually), special(then), specialCase(when)
    {
    }

    int32_t usual, special;
    Case specialCase = Always;
};

// For Nir(0xF800, 0xF400) a near infrared sensor gets 0xF400 and the others get 0xF800.
constexpr Cell Nir(int32_t usual, int32_t nearInfrared)
{
    return {usual, Cell::NearInfrared, nearInfrared};
}

// For Fast(0x7E55, 0x0000) the register gets 0 while RunsFast() holds, say at clock 90 in wide
// mode, and 0x7E55 at clock 80.
constexpr Cell Fast(int32_t usual, int32_t fastClock)
{
    return {usual, Cell::FastClock, fastClock};
}

// Rows are written from top to bottom, and an address may occur twice: 0x41 gets 0x9715 from its
// first row with the Global table and then the value of its second row.
struct Row
{
    uint8_t address;
    Cell cells[8]; // by CE2vEV76C560::Table
};

// clang-format off
constexpr Row kRows[]{
    {0x38, {0x0000, Nir(0xF800, 0xF400), 0xF400, 0x0018, 0x007F, 0x007F, 0xF48B, 0xF48B}},
    {0x41, {kNone, 0x9715, kNone, kNone, kNone, kNone, kNone, kNone}},
    {0x41, {0x9703, Nir(0x971F, 0x9715), 0x9715, 0x9703,
            Fast(0x9700, 0x9704), Fast(0x9706, 0x9704), Fast(0x9715, 0x933F), Fast(0x9715, 0x933F)}},
    {0x44, {0x5C00, 0x5C00, 0x5C00, 0x5C00, kNone, kNone, kNone, kNone}},
    {0x45, {0xA7B5, Nir(0xA7A5, 0xA4A5), 0xA7A5, 0xA7A5,
            Fast(0xA7B5, 0xA7B7), Fast(0xA7B5, 0xA7B7), Fast(0xA7A5, 0xA4A4), 0xA7A7}},
    {0x46, {Nir(0x0300, 0x0380), Nir(0x0300, 0x0380), Nir(0x0200, 0x0280), 0x0300,
            Nir(0x0300, 0x0380), Nir(0x0300, 0x0380), Nir(0x0200, 0x0280), Nir(0x0300, 0x0380)}},
    {0x48, {kNone, kNone, kNone, kNone, Fast(0x7E55, 0x0000), kNone, 0x7E55, 0x7E55}},
    {0x47, {0x0013, 0x0013, 0x0013, 0x0013, kNone, 0x0013, 0x0013, 0x0013}},
    {0x4A, {0x6026, 0x8EAF, 0x17AF, 0x6026, 0x6026, 0x6026, 0x17AF, 0x8EAF}},
    {0x4C, {0x0A1E, 0x0A1E, 0x0101, 0x0A1E, 0x0A1E, 0x0A1E, 0x0101, 0x0A1E}},
    {0x4D, {0x2039, 0x016F, 0x0101, 0x2039, 0x2039, 0x2039, 0x0101, 0x016F}},
    {0x4E, {0x4B5F, 0x798D, 0x0216, 0x4B5F, 0x4B5F, 0x4B5F, 0x0216, 0x798D}},
    {0x4F, {0x2024, 0x555A, 0x0101, 0x2024, 0x2024, 0x2024, 0x0101, 0x555A}},
    {0x50, {0x0A1E, 0x0A0A, 0x0101, 0x0A1E, 0x0A1E, 0x0A1E, 0x0101, 0x0A0A}},
    {0x51, {0x0207, 0x0207, 0x0101, 0x0207, 0x0207, 0x0207, 0x0101, 0x0207}},
    {0x52, {0x014D, 0x017B, 0x0104, 0x014D, 0x014D, 0x014D, 0x0104, 0x017B}},
    {0x53, {0x053F, 0x053E, 0x053E, 0x053F, 0x053F, 0x053F, 0x053E, 0x053E}},
    {0x55, {0x053D, 0x053C, 0x053C, 0x053D, 0x053D, 0x053D, 0x053C, 0x053C}},
    {0x56, {0x4059, 0x3F59, 0x3F59, 0x4059, 0x4059, 0x4059, 0x3F59, 0x3F59}},
    {0x57, {0x4044, 0x3F44, 0x3F44, 0x4044, 0x4044, 0x4044, 0x3F44, 0x3F44}},
    {0x58, {0x053D, 0x053C, 0x053C, 0x053D, 0x053D, 0x053D, 0x053C, 0x053C}},
    {0x5A, {0x073E, 0x073D, 0x073D, 0x073E, 0x073E, 0x073E, 0x073D, 0x073D}},
    {0x5B, {0x053F, 0x053E, 0x053E, 0x053F, 0x053F, 0x053F, 0x053E, 0x053E}},
    {0x64, {0x0101, 0x011B, 0x011B, 0x0101, 0x0101, 0x0101, 0x011B, 0x011B}},
    {0x7A, {0x0004, 0x0004, 0x0004, 0x0004, kNone, 0x0004, kNone, kNone}},
    {0x69, {kNone, kNone, kNone, kNone, Fast(0x546F, 0x4D6F), kNone, 0x506F, 0x506F}},
};
// clang-format on

constexpr uint32_t ChecksumOfRows()
{
    // Takes in the addresses and both values of each cell, but not specialCase: exchanging Nir for
    // Fast with the same numbers leaves the sum as it is.
    camera::RunningChecksum sum;
    for (const Row& row : kRows) {
        sum.Add(row.address);
        for (const Cell& cell : row.cells)
            sum.Add(cell.usual, cell.special);
    }
    return sum.Value();
}
// Stops the build when a number in the rows changes by accident. An intended change needs a new
// sum here.
static_assert(ChecksumOfRows() == 0xE3CE0EED);

constexpr uint8_t kSupply = 0x45;
// Replaces the value of the kSupply row for Table::Global alone; the other global tables keep
// theirs on a board with two sensors.
constexpr int32_t kSupplyOfTwoSensors = 0xA5A5; // with the global shutter

}

// Line scan is asked first because m_shutter keeps the chosen shutter while line scan is on. A
// global start has a column of its own in wide mode only and shares Rolling otherwise.
CE2vEV76C560::Table CE2vEV76C560::TableNow() const
{
    if (m_scansLine)
        return m_wideMode ? Table::WideRolling : Table::LineScan;
    switch (m_shutter) {
    case Shutter::Rolling:
        return m_wideMode ? Table::WideRolling : Table::Rolling;
    case Shutter::GlobalStart:
        return m_wideMode ? Table::WideGlobalStart : Table::Rolling;
    case Shutter::GlobalAlternative:
        return m_wideMode ? Table::WideGlobalAlternative : Table::GlobalAlternative;
    default:
        return m_wideMode ? Table::WideGlobal : Table::Global;
    }
}

// Walks down one column of the rows. RunsFast() depends on the clock, so the same table can give
// other values after a clock change.
void CE2vEV76C560::LoadModeTable(Table table, bool withBlackLevel)
{
    for (const auto& [address, cells] : kRows) {
        const Cell& cell = cells[static_cast<size_t>(table)];
        // Cells marked Always end up at RunsFast() as well, which is harmless because their two
        // values are equal.
        const bool isSpecial = cell.specialCase == Cell::NearInfrared ? m_isNearInfrared : RunsFast();
        int32_t value = isSpecial ? cell.special : cell.usual;
        if (address == kSupply && table == Table::Global && SensorsSideBySide() > 1)
            value = kSupplyOfTwoSensors;
        // kNone can't be mistaken for a register value, since those are never negative. The
        // LineScan table writes its black level even if the caller asked to leave it out.
        if (value == kNone || (address == BlackLevel && !withBlackLevel && table != Table::LineScan))
            continue;
        // In wide mode the shadow of BlackLevel keeps its former value, so later reads of the
        // shadow don't see the number from the table.
        if (address == BlackLevel && m_wideMode)
            m_registers.WritePastShadow(address, value);
        else
            m_registers.Write(address, value);
    }
    // Recorded last, so m_table names a table whose writes have been gone through.
    m_table = table;
}

}
