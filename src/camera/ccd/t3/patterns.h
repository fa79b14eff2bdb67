// The pulses of one line: vertical transfer patterns, and blanking and clamps.
#pragma once

#include "camera/ccd/t3/banks.h"
#include "camera/ccd/t3/register_access.h"
#include "camera/ccd/timing_structure.h"

namespace ccd {

// One of the 16 vertical transfer patterns.
class CTCV2Sequence
{
public:
    CTCV2Sequence(CRegisterMapT3Access registers, uint32_t number);

    void Program(const VSeqDef& pattern) const; // not one that ends before its first toggle
    uint32_t GetNumber() const { return m_number; }
    uint32_t GetLength() const;

private:
    CRegisterMapT3Access m_registers;
    uint32_t m_number;
};

struct Pulse
{
    uint32_t u32Pol;
    int32_t s32Tog1, s32Tog2;
};

// The horizontal pulses of one region's lines.
class HorizontalPatterns
{
public:
    HorizontalPatterns(CRegisterMapT3Access registers, uint32_t region, const CCcdTimingStructure& timing);

    CT3RegBankHPat GetBank() const { return m_bank; }
    void ProgramHBlk() const { WriteBlanking(m_blanking); }
    void ProgramClpOb() const { WriteClamp(m_clamp); }
    void ProgramPBlk() const;
    // For a vertical transfer that takes so many pixel clocks longer than in the sensor's timing.
    void Extend(int32_t ticks) const;

private:
    void WriteBlanking(const Pulse& pulse) const;
    void WriteClamp(const Pulse& pulse) const;

    CRegisterMapT3Access m_registers;
    CT3RegBankHPat m_bank;
    Pulse m_blanking, m_clamp, m_preBlanking;
    uint32_t m_transferStart;
};

}
