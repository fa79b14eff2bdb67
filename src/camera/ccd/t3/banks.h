// The groups of registers that the T3 core has several times. Runs of fields count from 0.
#pragma once

#include "camera/ccd/t3/fields.h"

namespace ccd {

// What happens within a line: blanking, clamp on optical black, pre-blanking. Groups 0 to 31.
struct CT3RegBankHPat
{
    uint32_t u32Number;

    constexpr uint32_t At(uint32_t offset) const { return 0x800 + 16 * u32Number + offset; }
    constexpr uint32_t HBLK_TOGO(uint32_t toggle) const { return t3::Position(At(0), toggle); } // odd lines
    constexpr uint32_t HBLK_TOGE(uint32_t toggle) const { return t3::Position(At(3), toggle); } // even lines
    constexpr uint32_t HBLK_STARTABC(uint32_t index) const { return t3::Position(At(6), index); }
    constexpr uint32_t HBLK_ALT_PAT(uint32_t index) const // the sixth overlaps the fifth
    {
        return index == 5 ? t3::Field(At(8), 17, 13) : t3::Field(At(8), 3 * index + 2, 3 * index);
    }
    constexpr uint32_t HBLK_MODE() const { return t3::Field(At(8), 19, 18); }
    constexpr uint32_t HBLK_HDLEN_SEL() const { return t3::Bit(At(8), 20); }
    constexpr uint32_t HBLK_REP() const { return t3::Field(At(9), 20, 13); }
    constexpr uint32_t HBLK_MASK_H1() const { return t3::Bit(At(9), 21); }
    constexpr uint32_t HBLK_MASK_H2() const { return t3::Bit(At(9), 22); }
    constexpr uint32_t HBLK_MASK_HL() const { return t3::Bit(At(9), 23); }
    constexpr uint32_t HBLK_START() const { return t3::Position(At(10), 0); }
    constexpr uint32_t HBLK_END() const { return t3::Position(At(10), 1); }
    constexpr uint32_t CLPOB_TOG(uint32_t window, uint32_t toggle) const
    {
        return t3::Position(At(12 + window), toggle);
    }
    constexpr uint32_t PBLK_TOG(uint32_t window, uint32_t toggle) const
    {
        return t3::Position(At(14 + window), toggle);
    }
};

// Which lines have which of these patterns. Fields 0 to 31; only field 0 is ever read out.
struct CT3RegBankFieldHor
{
    static constexpr uint32_t kMasks = 3; // ranges of lines that go without the pulse

    uint32_t u32Number;

    constexpr uint32_t At(uint32_t offset) const { return 0xA00 + 16 * u32Number + offset; }
    constexpr uint32_t SCP(uint32_t region) const { return t3::Position(At(0), region); } // its first line
    constexpr uint32_t HPAT_SEL(uint32_t region) const { return t3::Selector(At(5), region); }
    constexpr uint32_t CLPOB_POL() const { return t3::Field(At(8), 8, 0); }
    constexpr uint32_t CLPOB_PAT() const { return t3::Field(At(8), 17, 9); }
    constexpr uint32_t CLPOBMASKSTART(uint32_t mask) const { return t3::Position(At(9 + mask), 0); }
    constexpr uint32_t CLPOBMASKEND(uint32_t mask) const { return t3::Position(At(9 + mask), 1); }
    constexpr uint32_t PBLK_POL() const { return t3::Field(At(12), 8, 0); }
    constexpr uint32_t PBLK_PAT() const { return t3::Field(At(12), 17, 9); }
    constexpr uint32_t PBLKMASKSTART(uint32_t mask) const { return t3::Position(At(13 + mask), 0); }
    constexpr uint32_t PBLKMASKEND(uint32_t mask) const { return t3::Position(At(13 + mask), 1); }
};

inline constexpr CT3RegBankFieldHor kReadoutField{0};

// Line length and vertical clocks of a region, 0 to 8.
struct CTCV2RegBankRegion
{
    struct Output
    {
        uint32_t PTR, POL, START; // its pattern, the level that it begins with, and when
    };

    uint32_t u32Number;

    constexpr uint32_t At(uint32_t offset) const { return 0x400 + 8 * u32Number + offset; }
    constexpr uint32_t HD_LEN() const { return t3::Position(At(0), 0); }
    constexpr uint32_t AD_CONFIG() const { return t3::Field(At(0), 14, 13); }
    constexpr uint32_t SWEEP() const { return t3::Bit(At(0), 27); }
    constexpr uint32_t REPEAT() const { return t3::Position(At(4), 1); }
    constexpr Output V(uint32_t index) const
    {
        const Output outputs[]{
            {t3::Field(At(0), 18, 15), t3::Bit(At(1), 25), t3::Field(At(1), 24, 12)},
            {t3::Field(At(0), 22, 19), t3::Bit(At(1), 26), t3::Position(At(2), 0)},
            {t3::Field(At(0), 26, 23), t3::Bit(At(1), 27), t3::Position(At(2), 1)},
            {t3::Field(At(1), 3, 0), t3::Bit(At(2), 26), t3::Position(At(3), 0)},
            {t3::Field(At(1), 7, 4), t3::Bit(At(2), 27), t3::Position(At(3), 1)},
            {t3::Field(At(1), 11, 8), t3::Bit(At(3), 26), t3::Position(At(4), 0)},
        };
        return outputs[index];
    }
};

}
