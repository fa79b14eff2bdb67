/*
 * Writes the pulses of a sensor line into the registers of the timing core. Vertical transfer
 * patterns are written on their own, by number. The horizontal pulses of a region are worked out
 * once from the sensor's timing and kept as pairs of toggle positions, and the registers are
 * written when one of the programming methods is called. Extending a line starts from these kept
 * values, so repeated extensions replace each other and do not add up.
 */
#include "camera/ccd/t3/patterns.h"

namespace ccd {

namespace {

constexpr uint32_t kFirstPatternGroup = 16; // that of region 0; the lower ones are not used
constexpr uint32_t kBlankingToggles = 6, kBlankingStarts = 3, kAlternations = 6;
constexpr uint32_t kWindows = 2; // of clamp and pre-blanking

Pulse MakePulse(int32_t polarity, int32_t start, int32_t width)
{
    return {static_cast<uint32_t>(polarity), start, start + width};
}

// A start or width outside 0 to kNever means no pre-blanking, and both toggles are parked.
// Otherwise the dummy pixels on the left are blanked too: start 10, width 50 and 12 dummies give
// toggles at 10 and 72.
Pulse PreBlankingOf(const CCcdTimingStructure& timing)
{
    const auto& line = timing.m_timing_hor;
    const auto fits = [](int32_t position) { return position >= 0 && position <= t3::kNever; };
    if (!fits(line.s32PblkStart) || !fits(line.s32PblkWidth))
        return MakePulse(line.s32PblkPol, t3::kNever, 0);
    return MakePulse(line.s32PblkPol, line.s32PblkStart,
                     line.s32PblkWidth + timing.m_structure_hor.s32DummyLeft);
}

}

CTCV2Sequence::CTCV2Sequence(CRegisterMapT3Access registers, uint32_t number)
    : m_registers(std::move(registers)), m_number(number)
{
    Require(number < kSequences);
}

void CTCV2Sequence::Program(const VSeqDef& pattern) const
{
    // A length equal to the first toggle is still accepted.
    Require(static_cast<uint32_t>(pattern.s32Len) >= static_cast<uint32_t>(pattern.s32Tog1));
    m_registers.Write({
        {t3::VTP_TOG(m_number, 0), pattern.s32Tog1},
        {t3::VTP_TOG(m_number, 1), pattern.s32Tog2},
        {t3::VTP_TOG(m_number, 2), pattern.s32Tog3},
        {t3::VTP_LEN(m_number), pattern.s32Len},
    });
}

// Read back from the register, so the pattern has to be programmed first.
uint32_t CTCV2Sequence::GetLength() const
{
    return m_registers.Read(t3::VTP_LEN(m_number));
}

HorizontalPatterns::HorizontalPatterns(CRegisterMapT3Access registers, uint32_t region,
                                       const CCcdTimingStructure& timing)
    : m_registers(std::move(registers)), m_bank{kFirstPatternGroup + region}
{
    const auto& line = timing.m_timing_hor;
    m_blanking = MakePulse(line.s32HblkPol, line.s32HblkStart, line.s32HblkWidth);
    m_clamp = MakePulse(line.s32ClpObPol, line.s32ClpObStart, line.s32ClpObWidth);
    m_preBlanking = PreBlankingOf(timing);
    m_transferStart = line.s32VtpOffset;
}

// Odd and even lines get the same single pulse.
void HorizontalPatterns::WriteBlanking(const Pulse& pulse) const
{
    // The pulse needs two of the six toggles. The others are parked, so that they add no further
    // edges to the line.
    const int32_t toggles[kBlankingToggles]{pulse.s32Tog1, pulse.s32Tog2, t3::kNever,
                                            t3::kNever,    t3::kNever,    t3::kNever};
    m_registers.Write(m_bank.HBLK_MODE(), 0);
    for (uint32_t i = 0; i < kBlankingToggles; ++i)
        m_registers.Write(m_bank.HBLK_TOGO(i), toggles[i]);
    for (uint32_t i = 0; i < kBlankingToggles; ++i)
        m_registers.Write(m_bank.HBLK_TOGE(i), toggles[i]);
    // H1 and HL are masked to the level of the polarity, and H2 to the opposite one.
    m_registers.Write({
        {m_bank.HBLK_MASK_H1(), pulse.u32Pol != 0},
        {m_bank.HBLK_MASK_H2(), pulse.u32Pol == 0},
        {m_bank.HBLK_MASK_HL(), pulse.u32Pol != 0},
    });
    for (uint32_t i = 0; i < kBlankingStarts; ++i)
        m_registers.Write(m_bank.HBLK_STARTABC(i), 0);
    for (uint32_t i = 0; i < kAlternations; ++i)
        m_registers.Write(m_bank.HBLK_ALT_PAT(i), 0);
    m_registers.Write({
        {m_bank.HBLK_HDLEN_SEL(), 0},
        {m_bank.HBLK_REP(), 1},
        {m_bank.HBLK_START(), 0},
        {m_bank.HBLK_END(), 0},
    });
}

// Both windows get the same toggles, so neither keeps a different pulse.
void HorizontalPatterns::WriteClamp(const Pulse& pulse) const
{
    for (uint32_t window = 0; window < kWindows; ++window) {
        m_registers.Write(m_bank.CLPOB_TOG(window, 0), pulse.s32Tog1);
        m_registers.Write(m_bank.CLPOB_TOG(window, 1), pulse.s32Tog2);
    }
}

void HorizontalPatterns::ProgramPBlk() const
{
    for (uint32_t window = 0; window < kWindows; ++window) {
        m_registers.Write(m_bank.PBLK_TOG(window, 0), m_preBlanking.s32Tog1);
        m_registers.Write(m_bank.PBLK_TOG(window, 1), m_preBlanking.s32Tog2);
    }
}

void HorizontalPatterns::Extend(int32_t ticks) const
{
    // The blanking begins where it did and ends later, by the ticks that the transfer takes
    // longer.
    WriteBlanking({m_blanking.u32Pol, m_blanking.s32Tog1, m_blanking.s32Tog2 + ticks});
    // A clamp behind the vertical transfer moves with the pixels.
    const auto isBehind = [&](int32_t toggle) { return static_cast<uint32_t>(toggle) >= m_transferStart; };
    // One toggle at or behind the start of the transfer is enough to move both, which keeps the
    // width. With the transfer at 100, a clamp from 150 to 170 and 30 ticks, it becomes 180 to
    // 200.
    if (isBehind(m_clamp.s32Tog1) || isBehind(m_clamp.s32Tog2))
        WriteClamp({m_clamp.u32Pol, m_clamp.s32Tog1 + ticks, m_clamp.s32Tog2 + ticks});
}

}
