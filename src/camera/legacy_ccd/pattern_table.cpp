/*
 * Keeps the transfer patterns twice: as given by the description, and as currently scaled, which
 * is the copy that every position and length is computed from. The constructor spreads the
 * description's patterns over the derived transfers and numbers their groups from the lengths it
 * finds. Scale starts over from the given copy, so one clock change doesn't build on the last. The
 * divisor acts on results and leaves the entries alone.
 */
#include "camera/legacy_ccd/pattern_table.h"

#include "camera/truncate.h"

#include <algorithm>

namespace legacy_ccd {

int ScaleToClock(int clocks, const CcdTimingDescription& description, int clock)
{
    if (!description.scalesWithClock)
        return clocks;
    return static_cast<int>(camera::ToU32(clocks * clock / description.referenceClock + 0.5));
}

// The phases of a transfer share a pattern. Where the first one or two have another length, these get the
// next.
PatternTable::PatternTable(const CcdTimingDescription& description)
{
    std::ranges::copy(description.patterns, m_given.begin());
    std::copy_n(&m_given[LineTransfer], 4, &m_given[ReadoutTransfer]);
    std::copy_n(&m_given[FastTransfer], 4, &m_given[FinalTransfer]);
    // Length reads m_current, so the given entries must be there before the comparison below.
    Unscale();

    int apart = 0;
    // Lengths 10, 20, 20, 20 set one phase apart, and 10, 10, 20, 20 set two.
    if (Length(0) != Length(1))
        apart = 1;
    else if (Length(2) == Length(3) && Length(1) != Length(2))
        apart = 2;
    const struct
    {
        int transfer;
        uint16_t group;
    } shared[]{{LineTransfer, 0}, {ReadoutTransfer, 0}, {FastTransfer, 2}, {FinalTransfer, 4}};
    for (const auto& [transfer, group] : shared) {
        SetGroups(transfer, 4, group);
        // Overwrites the first phases after all four got the base group: with one apart,
        // LineTransfer has groups 1, 0, 0, 0.
        SetGroups(transfer, apart, group + 1);
    }
    for (uint16_t phase = 0; phase < 4; ++phase)
        SetGroups(GateTransfer + phase, 1, 6 + phase);
    // SetGroups wrote to m_given only; this brings the groups into m_current.
    Unscale();
}

void PatternTable::SetGroups(int transfer, int phases, uint16_t group)
{
    for (int phase = 0; phase < phases; ++phase)
        m_given[static_cast<size_t>(transfer + phase)].group = group;
}

void PatternTable::Scale(const CcdTimingDescription& description, int clock)
{
    Unscale();
    for (PatternEntry& entry : m_current) {
        entry.unit = static_cast<uint16_t>(ScaleToClock(entry.unit, description, clock));
        entry.lengthUnit = static_cast<uint16_t>(ScaleToClock(entry.lengthUnit, description, clock));
    }
    if (description.gateKeepsUnit)
        m_current[GatePulse].unit = m_given[GatePulse].unit;
}

int PatternTable::Start(int index) const
{
    return (*this)[index].startFactor * (*this)[index].unit / m_divisor;
}

int PatternTable::Length(int index) const
{
    return (*this)[index].lengthFactor * (*this)[index].lengthUnit / m_divisor;
}

int PatternTable::RawPosition(int index) const
{
    return (*this)[index].positionFactor * (*this)[index].unit / m_divisor;
}

int PatternTable::Position(int index) const
{
    // A position that isn't absolute marks the pulse's end: 50 with a length of 20 starts at 30.
    return RawPosition(index) - ((*this)[index].absolute ? 0 : Length(index));
}

int PatternTable::SpanOfEarliest(int transfer) const
{
    int earliest = transfer;
    for (int index = transfer + 1; index < transfer + 4; ++index)
        if (Position(index) < Position(earliest))
            earliest = index;
    return RawPosition(earliest) + Length(earliest);
}

}
