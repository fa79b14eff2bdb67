// Frame time and exposure of a field, from its regions and back into its exposure records.
#include "camera/ccd/t3/field.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace ccd {

namespace {

// Rounds to the nearest whole number of lines, and a remainder of exactly half an even line goes
// down. With lines of 100 ticks, 150 ticks give 1 row and 151 give 2.
int64_t NearestRows(int64_t ticks, int64_t lineTicks)
{
    return ticks / lineTicks + (ticks % lineTicks > lineTicks / 2);
}

}

void CT3Field::InitFromConfig(const Borders& margins, uint32_t lowestClock, double maxFramePeriod)
{
    // The window comes first, because the row and tick counts used below are taken from the
    // regions.
    SetWindow(margins);
    m_s64ExtraRows = 0;
    // The exposure starts at the earliest permitted row and takes all the rest of the frame.
    m_normal = {
        .s64SubRows = kFewestSubRows,
        .s64ExposureRows = m_s64FrameRows + AdditionalRows() - kFewestSubRows,
        .s32LineTicks = m_regions[LocateRow(kFewestSubRows).region].GetLineLength(),
    };
    WriteExposure(m_normal);
    // MaxExtraRows works from these stored values, so its limit does not follow later changes of
    // the frame or the line length.
    m_longestFrame = {lowestClock, maxFramePeriod, GetMinFrameTimeTicks(), IdleLineTicks()};
}

// ---- The regions

int64_t CT3Field::SumRows(uint32_t first, uint32_t last) const
{
    int64_t rows = 0;
    for (uint32_t index = first; index <= last; ++index)
        rows += m_regions[index].GetRows();
    return rows;
}

// Both ends are included. A first region behind the last gives 0, which GetExposureTicks relies on
// when the exposure starts in the closing region.
int64_t CT3Field::SumTicks(uint32_t first, uint32_t last) const
{
    int64_t ticks = 0;
    for (uint32_t index = first; index <= last; ++index)
        ticks += m_regions[index].GetDurationTicks();
    return ticks;
}

int64_t CT3Field::GetRegionLineTicks(uint32_t region) const
{
    Require(region < m_regions.size(), kFailure);
    return m_regions[region].GetLineLength();
}

// Walks through the regions, taking off their rows, and skips those without any. The idle region
// takes whatever is left, so its offset has no upper limit. With 1 gate row and 10 top rows, row 5
// is offset 4 of the top region, and row 11 is offset 0 of the image region.
CT3Field::Place CT3Field::LocateRow(int64_t row) const
{
    Place place{kGateRegion, row};
    while (place.region < kIdleRegion && place.offset >= m_regions[place.region].GetRows())
        place.offset -= m_regions[place.region++].GetRows();
    return place;
}

// Of a frame with a normal exposure.
int64_t CT3Field::IdleRows() const
{
    return m_normal.s64SubRows + m_normal.s64ExposureRows - SumRows(kGateRegion, kClosingRegion);
}

// Changes the records and then the core. If that fails, both are as before.
void CT3Field::ChangeTiming(auto change)
{
    const auto former = std::make_tuple(m_normal, m_long, m_s64ExtraRows, m_u32LongExposure);
    const int result = Guarded([&] {
        change();
        WriteActiveExposure();
    });
    if (result == kSuccess)
        return;
    // The records have to be restored before the second write, which derives the registers from
    // them. Its own result is dropped, so that the caller gets the first failure.
    std::tie(m_normal, m_long, m_s64ExtraRows, m_u32LongExposure) = former;
    Guarded([&] { WriteActiveExposure(); });
    Check(result);
}

// ---- Frame time

int64_t CT3Field::MaxExtraRows(uint32_t clock) const
{
    const auto& [lowestClock, seconds, shortestTicks, lineTicks] = m_longestFrame;
    if (clock < lowestClock)
        return 0;
    const auto longestTicks = static_cast<int64_t>(clock * 1e6 * seconds);
    return (lineTicks / 2 + longestTicks - shortestTicks) / lineTicks;
}

// During a long exposure the readout is followed by the exposure rows, each as long as an idle
// line, so the shortest frame time grows with the exposure.
int64_t CT3Field::GetMinFrameTimeTicks() const
{
    const int64_t readout = GetRegionsTicks() + GetAdditionalRowsTicks();
    return m_u32LongExposure ? readout + IdleLineTicks() * m_long.s64ExposureRows : readout;
}

int64_t CT3Field::GetMaxFrameTimeTicks(uint32_t clock) const
{
    return GetMinFrameTimeTicks() + GetFrameTimeStepTicks() * MaxExtraRows(clock);
}

int64_t CT3Field::GetFrameTimeTicks() const
{
    return GetMinFrameTimeTicks() + GetFrameTimeStepTicks() * m_s64ExtraRows;
}

void CT3Field::SetFrameTimeTicks(int64_t ticks)
{
    const int64_t extension = ticks - GetMinFrameTimeTicks();
    Require(extension >= 0);
    // Rounds down to whole idle lines: an extension of 7500 ticks with lines of 3000 gives 2 rows.
    const int64_t extraRows = extension / IdleLineTicks();
    ChangeTiming([&] {
        // The sub rows already contain the earlier extra rows, so just the difference is added.
        // Going from 10 extra rows to 4 passes -6. The old count must therefore be replaced last.
        if (!m_u32LongExposure)
            AddRowsBeforeExposure(extraRows - m_s64ExtraRows);
        m_s64ExtraRows = extraRows;
    });
}

// The frame grows or shrinks in front of the exposure, which is shortened only when there is no other way.
void CT3Field::AddRowsBeforeExposure(int64_t rows)
{
    // The sum of both counts changes by exactly the given rows. With 5 sub rows above the fewest,
    // taking away 8 leaves the fewest and shortens the exposure by 3.
    const int64_t wanted = m_normal.s64SubRows + rows;
    m_normal.s64SubRows = std::max(wanted, kFewestSubRows);
    m_normal.s64ExposureRows -= m_normal.s64SubRows - wanted;
}

// ---- Exposure

int64_t CT3Field::SgEnd() const
{
    Require(m_extSyncSg.has_value(), kFailure);
    return m_registers.Read(t3::VSG_TOG(*m_extSyncSg, 1));
}

int64_t CT3Field::GetMinExposureTicks() const
{
    const int32_t rows = m_timing.m_timing_ver.s32VerExtra4;
    return rows > 0 ? IdleLineTicks() * (rows + 1) + SubToSgTicks() : SgEnd();
}

int64_t CT3Field::GetMaxExposureTicks(uint32_t clock) const
{
    if (m_u32LongExposure)
        return IdleLineTicks() * (MaxExtraRows(clock) + 1) + SubToSgTicks();
    // Here the limit depends on the frame time now set, less one line of the gate region and one
    // of the top region. The clock matters for long exposures alone.
    const int64_t firstRows = GetRegionLineTicks(kGateRegion) + GetRegionLineTicks(kTopRegion);
    return GetFrameTimeTicks() - firstRows + SubToSgTicks();
}

int64_t CT3Field::GetMaxExposure2Ticks(uint32_t clock) const
{
    if (m_u32LongExposure)
        return GetMaxExposureTicks(clock);
    return SumTicks(kBottomRegion, kClosingRegion) + GetExtendedAdditionalTicks() + SubToSgTicks();
}

int64_t CT3Field::GetExposureTicks() const
{
    // Reverses PlaceExposure: the record holds whole rows and a shift, and the rest of the last
    // line comes from SubToSgTicks.
    const ExposureRecord& record = m_u32LongExposure ? m_long : m_normal;
    const int64_t ends = record.s64ShiftTicks + SubToSgTicks();
    const auto [region, offset] = LocateRow(m_normal.s64SubRows);
    if (m_u32LongExposure || region == kIdleRegion)
        return IdleLineTicks() * (record.s64ExposureRows + 1) + ends;
    // The lines that remain in the starting region, plus one. At offset 4 of 10 rows that makes 7
    // lines.
    const int64_t inRegion = GetRegionLineTicks(region) * (m_regions[region].GetRows() - offset + 1);
    return inRegion + SumTicks(region + 1, kClosingRegion) + IdleLineTicks() * IdleRows() + ends;
}

// Moves the start from its earliest row through the regions until no more than the wanted time is left.
// While the image is read, the pulse has to stay within the blanking; behind it, it can be shifted.
CT3Field::ExposureStart CT3Field::FindExposureStart(int64_t ticks, int64_t longest) const
{
    auto [region, offset] = LocateRow(kFewestSubRows);
    const uint32_t firstRegion = region;
    int64_t row = kFewestSubRows;
    int64_t left = longest;
    for (;; ++region) {
        const bool last = region == kIdleRegion;
        const int64_t line = GetRegionLineTicks(region);
        // The offset counts in the first region alone; the exchange clears it for those that
        // follow.
        const int64_t rows = (last ? IdleRows() : m_regions[region].GetRows()) - std::exchange(offset, 0);
        const bool startsHere = left - rows * line < ticks;
        // With 90000 ticks left, 70000 wanted and lines of 3000, 7 rows are passed and 69000 ticks
        // remain. Behind the image the shift is then 1000.
        const int64_t passed = startsHere ? NearestRows(left - ticks, line) : rows;
        row += passed;
        left -= passed * line;
        if (startsHere || last) {
            // If even the idle rows leave too much time, the shift is negative and takes off the
            // remainder.
            const bool wholeRows = region == firstRegion || region <= kImageRegion;
            return {row, region, wholeRows ? 0 : ticks - left};
        }
    }
}

void CT3Field::SetExposureTicks(int64_t ticks, uint32_t clock)
{
    ChangeTiming([&] { PlaceExposure(ticks, clock); });
}

void CT3Field::PlaceExposure(int64_t ticks, uint32_t clock)
{
    if (m_u32LongExposure) {
        const int64_t line = IdleLineTicks();
        const int64_t beforeGate = ticks - SgEnd();
        // With lines of 3000 ticks, 9500 ticks before the gate and s32SubTog2 at 200, this gives 3
        // rows and a shift of 500 - 2800 = -2300. GetExposureTicks counts 4 lines and that shift.
        m_long = {
            .s64SubRows = m_s64FrameRows + AdditionalRows(),
            .s64ExposureRows = beforeGate / line,
            .s64ShiftTicks = beforeGate % line - (line - m_timing.m_sub.s32SubTog2),
            .s32LineTicks = static_cast<int32_t>(line),
        };
    } else {
        const int64_t longest = GetMaxExposureTicks(clock);
        // A longer time than the frame permits is cut to the longest without an error.
        const ExposureStart start = FindExposureStart(std::min(ticks, longest), longest);
        // The right side still reads the old record, so the sum of both counts, and with it the
        // frame length, stays the same.
        m_normal = {
            .s64SubRows = start.row,
            .s64ExposureRows = m_normal.s64SubRows + m_normal.s64ExposureRows - start.row,
            .s64ShiftTicks = start.shift,
            .s32LineTicks = m_regions[start.region].GetLineLength(),
        };
    }
}

void CT3Field::SetLongExposure(uint32_t on, uint32_t clock)
{
    // Has to be read before the flag changes, because the flag selects the record it comes from.
    const int64_t ticks = GetExposureTicks();
    ChangeTiming([&] {
        // The limits and PlaceExposure below depend on the new mode. ChangeTiming has saved the
        // old flag and puts it back on failure.
        m_u32LongExposure = on;
        const int64_t fitting = on ? ticks : std::min(ticks, GetMaxExposureTicks(clock));
        PlaceExposure(std::max(fitting, GetMinExposureTicks()), clock);
    });
}

}
