/*
 * Turns the sensor's timing for one region into registers and keeps track of how many rows it puts
 * out and how long its lines are. Program writes the clocks and the line length. Arrange then
 * converts sensor lines into rows through the region's transformation and sets where the next
 * region begins. Until Arrange has run, the region counts no rows and has no duration. A new
 * scaling factor or packing length also has no effect on the rows before the next Arrange.
 */
#include "camera/ccd/t3/region.h"

#include <algorithm>

namespace ccd {

namespace {

constexpr int32_t kOutputDelay = 12;   // pixel clocks, added to the start of a vertical clock
constexpr int32_t kUncountedTicks = 2; // a line is that much longer than HD_LEN says

// The gate, closing and idle regions have one line each, and those behind the frame none.
uint32_t LinesOf(uint32_t region, const CCcdTimingStructure::Lines& lines)
{
    switch (region) {
    case kTopRegion:
        return lines.s32DummyTop + lines.s32BlackTop;
    case kImageRegion:
        return lines.s32Valid;
    case kBottomRegion:
        return lines.s32BlackBottom;
    default:
        return region < kFrameRegions ? 1 : 0;
    }
}

// The image can be scaled, and the lines above and below it are packed. The other regions keep
// their lines as they are.
RegionTransformation TransformationOf(uint32_t region, const CCcdTimingStructure& timing)
{
    if (region == kImageRegion)
        return CTfIntScaling{};
    if (region != kTopRegion && region != kBottomRegion)
        return CTfIdentity{};
    return CTfPacking{timing.GetMaxVStart(region), timing.GetMaxVSequenceLength(region),
                      timing.m_timing_hor.s32HdLen};
}

uint32_t AdConfigOf(uint32_t region)
{
    constexpr uint32_t kFirstOfFrame = 2, kLastOfFrame = 3;
    if (region == kGateRegion)
        return kFirstOfFrame;
    return region == kIdleRegion ? kLastOfFrame : 0;
}

}

CT3Region::CT3Region(const CRegisterMapT3Access& registers, uint32_t index, const CCcdTimingStructure& timing)
    : m_registers(registers),
      m_index(index),
      m_bank{index},
      m_clocks(timing.m_V.at(index)),
      m_patterns(registers, index, timing),
      m_transformation(TransformationOf(index, timing)),
      m_lines(LinesOf(index, timing.m_structure_ver)),
      m_hdLen(timing.m_timing_hor.s32HdLen)
{
}

void CT3Region::Program()
{
    m_registers.Write({
        {kReadoutField.HPAT_SEL(m_index), m_patterns.GetBank().u32Number},
        {m_patterns.GetBank().HBLK_MODE(), 0},
        {m_bank.AD_CONFIG(), AdConfigOf(m_index)},
    });
    for (uint32_t v = 0; v < kVerticalOutputs; ++v)
        m_registers.Write(m_bank.V(v).PTR, m_clocks.def[v].s32Seq);
    for (uint32_t v = 0; v < kVerticalOutputs; ++v)
        m_registers.Write(m_bank.V(v).POL, m_clocks.def[v].s32Pol);
    for (uint32_t v = 0; v < kVerticalOutputs; ++v) {
        const int32_t start = m_clocks.def[v].s32Start;
        // A start of 0 is written unchanged and gets no delay, while 40 becomes 52.
        m_registers.Write(m_bank.V(v).START, start != 0 ? start + kOutputDelay : 0);
    }
    WriteLineLength(GetLineLength());
}

// That of the output that starts last.
uint32_t CT3Region::GetVerticalPatternLength() const
{
    const auto used = m_clocks.Used();
    // Without a used output the first one stands in. The length comes from the registers, so the
    // patterns must be programmed before this is called.
    const VDef& last = used.empty() ? m_clocks.def[0] : *std::ranges::max_element(used, {}, &VDef::s32Start);
    return CTCV2Sequence(m_registers, last.s32Seq).GetLength();
}

uint32_t CT3Region::Arrange(int32_t skippedLines, int32_t extraLines, uint32_t firstRow)
{
    // Negative arguments work through unsigned wraparound, as long as the result is not below
    // zero: 1000 lines, 100 skipped and -200 extra give 700.
    const uint32_t lines = m_lines - skippedLines + extraLines;
    const RowLayout layout =
        std::visit([&](const auto& how) { return how.Transform(lines); }, m_transformation);
    m_registers.Write(m_bank.SWEEP(), std::holds_alternative<CTfPacking>(m_transformation));
    // The register counts repetitions, so a factor of 1 is written as 0.
    m_registers.Write(m_bank.REPEAT(), layout.factor - 1);
    // A region that begins at row 11 and has 700 rows puts the next one at row 711.
    SetChangePosition(firstRow + layout.rows);
    m_outputRows = layout.rows;
    return layout.rest;
}

void CT3Region::SetChangePosition(uint32_t row) const
{
    // The last region has no successor whose start could be set.
    Require(m_index + 1 < kRegions);
    m_registers.Write(kReadoutField.SCP(m_index + 1), row);
}

void CT3Region::SetScalingFactor(uint32_t factor)
{
    auto* scaling = std::get_if<CTfIntScaling>(&m_transformation);
    Require(scaling, kFailure);
    Require(factor >= 1);
    scaling->m_u32Factor = factor;
}

void CT3Region::SetLineExtension(int32_t ticks)
{
    m_lineExtension = ticks;
    // The packing has to know the new length, or the next Arrange would fit lines into rows of the
    // old one.
    if (auto* packing = std::get_if<CTfPacking>(&m_transformation))
        packing->m_s32LineLength = GetLineLength();
    m_patterns.Extend(ticks);
    WriteLineLength(GetLineLength());
}

void CT3Region::SetExtraLineLength(int32_t ticks)
{
    const int64_t total = int64_t{m_hdLen} + m_lineExtension + ticks;
    // Checked before anything is written, and the member is set last, so a refused length leaves
    // the region as it was.
    Require(total <= t3::kNever);
    WriteLineLength(static_cast<int32_t>(total));
    m_extraLineLength = ticks;
}

void CT3Region::WriteLineLength(int32_t ticks) const
{
    // A line of 3000 ticks is written as 2998.
    m_registers.Write(m_bank.HD_LEN(), int64_t{ticks} - kUncountedTicks);
}

}
