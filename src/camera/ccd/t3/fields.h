// The registers of the T3 timing core and their bit fields, as identifiers for its register map.
#pragma once

#include "camera/register_map.h"

#include <cstdint>

namespace ccd::t3 {

// Packs a bit range and a register number into one identifier: the highest bit from bit 24 up, the
// lowest from bit 16 up, and the number at the bottom, with a flag that marks it as a field. For
// bits 9 to 0 of register 5 that is 0x09000005 plus the flag. The number must not reach into the
// other parts.
constexpr uint32_t Field(uint32_t number, uint32_t highest, uint32_t lowest)
{
    return highest << 24 | lowest << 16 | CRegisterMap::Field | number;
}

constexpr uint32_t Bit(uint32_t number, uint32_t bit)
{
    return Field(number, bit, bit);
}

// Positions in a line or a frame have 13 bits; a run of them lies two to a register.
constexpr uint32_t Position(uint32_t first, uint32_t index)
{
    // Even indexes take bits 12 to 0 and odd ones bits 25 to 13. Index 3 thus lies in the second
    // register, in bits 25 to 13. Bit 26 stays free, and the pulses below keep their polarity
    // there.
    const uint32_t lowest = index % 2 * 13;
    return Field(first + index / 2, lowest + 12, lowest);
}

// A run of 5-bit values lies five to a register.
constexpr uint32_t Selector(uint32_t first, uint32_t index, uint32_t highest = 4, uint32_t lowest = 0)
{
    // The highest and lowest bit count within the 5-bit value, so that a part of it can be
    // addressed. Index 6 lies in the second register, from bit 5 on.
    const uint32_t shift = index % 5 * 5;
    return Field(first + index / 5, shift + highest, shift + lowest);
}

// All 13 bits set, the largest value that a position can hold. Unused toggles are parked here.
inline constexpr int32_t kNever = 0x1FFF;      // a position that is never reached
// Nine bits, for the six regions of a frame and the three behind them.
inline constexpr uint32_t kAllRegions = 0x1FF; // in fields with a bit for each region

// ---- Analog front end
inline constexpr uint32_t AFE_000 = 0x000;
inline constexpr uint32_t AFE_STANDBY = Field(AFE_000, 1, 0);
inline constexpr uint32_t CLAMP_ENABLE = Bit(AFE_000, 3);
inline constexpr uint32_t CDSMODE = Bit(AFE_000, 9);
// A bare number like this has neither bit range nor field flag and stands for the whole register.
inline constexpr uint32_t AFE_001 = 0x001;
inline constexpr uint32_t AFE_002 = 0x002;
inline constexpr uint32_t AFE_003 = 0x003;
inline constexpr uint32_t CDS_GAIN = Field(0x004, 1, 0);
// Ten bits, so the range is 0 to 1023.
inline constexpr uint32_t VGA_GAIN = Field(0x005, 9, 0);
inline constexpr uint32_t CLAMPLEVEL = Field(0x006, 9, 0);

// ---- Reset, outputs and mode
inline constexpr uint32_t MISC_010 = 0x010; // SW_RST
inline constexpr uint32_t MISC_011 = 0x011; // OUT_CONTROL
inline constexpr uint32_t MISC_014 = 0x014;
inline constexpr uint32_t TGCORE_RSTB = Bit(MISC_014, 0);
inline constexpr uint32_t IOCTL_023 = 0x023;
inline constexpr uint32_t HCLKMODE = Field(IOCTL_023, 7, 5);
inline constexpr uint32_t MODE_028 = 0x028; // HPATNUM
inline constexpr uint32_t FIELDNUM = Field(0x02A, 2, 0);
// Indexes 0 to 4 lie in register 0x02B, 5 and 6 in the one after it.
constexpr uint32_t FIELDSEL(uint32_t index) // 0 to 6
{
    return Selector(0x02B, index);
}

// ---- The horizontal clocks; edges and phases in 64ths of a pixel
inline constexpr uint32_t TICO_030 = 0x030; // H1
inline constexpr uint32_t TICO_031 = 0x031; // H2
inline constexpr uint32_t TICO_032 = 0x032; // HL
inline constexpr uint32_t TICO_033 = 0x033; // RG
// The argument of this and the next two is one of the registers TICO_030 to TICO_033, not a
// channel number. They share one layout: an edge in bits 5 to 0, another in bits 13 to 8, and the
// polarity in bit 16. Six bits let an edge lie at 0 to 63, which is one pixel.
constexpr uint32_t POSLOC(uint32_t clock)
{
    return Field(clock, 5, 0);
}
constexpr uint32_t NEGLOC(uint32_t clock)
{
    return Field(clock, 13, 8);
}
constexpr uint32_t POL(uint32_t clock)
{
    return Bit(clock, 16);
}
inline constexpr uint32_t RGNEGLOC = NEGLOC(TICO_033);
inline constexpr uint32_t TICO_034 = 0x034;
inline constexpr uint32_t H1BLKRETIME = Bit(TICO_034, 0);
inline constexpr uint32_t H2BLKRETIME = Bit(TICO_034, 1);
inline constexpr uint32_t HLBLKRETIME = Bit(TICO_034, 2);
inline constexpr uint32_t HL_HBLK_EN = Bit(TICO_034, 3);
inline constexpr uint32_t HCLK_WIDTH = Field(TICO_034, 7, 4);
inline constexpr uint32_t TICO_035 = 0x035;
// The six drive strengths have 3 bits each, 0 to 7, and begin 4 bits apart.
inline constexpr uint32_t H1DRV = Field(TICO_035, 2, 0);
inline constexpr uint32_t H2DRV = Field(TICO_035, 6, 4);
inline constexpr uint32_t H3DRV = Field(TICO_035, 10, 8);
inline constexpr uint32_t H4DRV = Field(TICO_035, 14, 12);
inline constexpr uint32_t HLDRV = Field(TICO_035, 18, 16);
inline constexpr uint32_t RGDRV = Field(TICO_035, 22, 20);
inline constexpr uint32_t TICO_036 = 0x036;
// The three sampling values share a register without gaps, 6 bits each.
inline constexpr uint32_t SHDLOC = Field(TICO_036, 5, 0);
inline constexpr uint32_t SHPLOC = Field(TICO_036, 11, 6);
inline constexpr uint32_t SHPWIDTH = Field(TICO_036, 17, 12);
inline constexpr uint32_t TICO_037 = 0x037;
inline constexpr uint32_t DOUTPHASEP = Field(TICO_037, 5, 0);
inline constexpr uint32_t DOUTPHASEEN = Field(TICO_037, 11, 6);

// ---- The LVDS output
inline constexpr uint32_t LVDS_03E = 0x03E;
inline constexpr uint32_t LVDS_040 = 0x040; // power
inline constexpr uint32_t LVDS_041 = 0x041; // transmitter
// Four bits, for delays of 0 to 15.
inline constexpr uint32_t TCLK_DELAY = Field(LVDS_041, 6, 3);
inline constexpr uint32_t LVDS_042 = 0x042;
inline constexpr uint32_t LVDS_043 = 0x043; // the number of sync words
inline constexpr uint32_t LVDS_044 = 0x044; // and the words
inline constexpr uint32_t LVDS_045 = 0x045;
inline constexpr uint32_t LVDS_046 = 0x046;
inline constexpr uint32_t LVDS_04B = 0x04B; // test patterns
inline constexpr uint32_t LVDS_04D = 0x04D;
inline constexpr uint32_t SYNC_DELAY = Field(LVDS_04D, 12, 0);

// ---- The frame; counters in lines
inline constexpr uint32_t FR_REGION_NUM = Field(0x450, 3, 0);
inline constexpr uint32_t FR_EXT_SYNC_SG = Field(0x450, 6, 4);
// The three counters up to the exposure have 28 bits and reach 268,435,455 lines, far more than
// the 8191 of a position. The one for leaving standby has 15 bits and reaches 32767.
inline constexpr uint32_t FR_CNT_NO_SUB = Field(0x451, 27, 0);
inline constexpr uint32_t FR_CNT_SUB = Field(0x452, 27, 0);
inline constexpr uint32_t FR_CNT_EXPOSURE = Field(0x453, 27, 0);
inline constexpr uint32_t FR_CNT_LEAVE_STDBY = Field(0x454, 14, 0);
inline constexpr uint32_t FR_HD_START = Position(0x455, 0);
inline constexpr uint32_t FR_HD_LENGTH = Position(0x455, 1);
inline constexpr uint32_t FR_VD_START = Position(0x456, 0);
inline constexpr uint32_t FR_VD_LENGTH = Position(0x456, 1);

// ---- Substrate pulse, sensor gates and vertical transfer patterns
inline constexpr uint32_t SUB_TOG0 = Position(0x458, 0);
inline constexpr uint32_t SUB_TOG1 = Position(0x458, 1);
inline constexpr uint32_t SUB_POLARITY = Bit(0x458, 26);
inline constexpr uint32_t SUB_LAST_TOG0 = Position(0x459, 0); // of the pulse that begins the exposure
inline constexpr uint32_t SUB_LAST_TOG1 = Position(0x459, 1);
// Each gate has one register with two toggles, 0 and 1, and its polarity above them. A toggle of 2
// would address the next gate.
constexpr uint32_t VSG_TOG(uint32_t gate, uint32_t toggle)
{
    return Position(0x460 + gate, toggle);
}
constexpr uint32_t VSG_POLARITY(uint32_t gate)
{
    return Bit(0x460 + gate, 26);
}
// Each pattern has two registers with room for four positions: toggles 0 to 2, then the length.
// For pattern 5, toggle 2 is in bits 12 to 0 of register 0x48B and the length in bits 25 to 13 of
// the same one.
constexpr uint32_t VTP_TOG(uint32_t pattern, uint32_t toggle)
{
    return Position(0x480 + 2 * pattern, toggle);
}
constexpr uint32_t VTP_LEN(uint32_t pattern)
{
    return Position(0x480 + 2 * pattern, 3);
}

// ---- What is done to the pixels: test images, horizontal binning, color gains, lookup table
inline constexpr uint32_t HPP_470 = 0x470;
inline constexpr uint32_t IMG_GEN_ON = Bit(HPP_470, 0);
inline constexpr uint32_t BS_ON = Bit(HPP_470, 1);
inline constexpr uint32_t GAIN_ON = Bit(HPP_470, 2);
inline constexpr uint32_t LUT_ON = Bit(HPP_470, 3);
inline constexpr uint32_t IMG_GEN_STYPE = Bit(HPP_470, 7);
inline constexpr uint32_t IMG_GEN_SIZE = Bit(HPP_470, 8);
inline constexpr uint32_t IMG_GEN_ONGO = Bit(HPP_470, 10);
inline constexpr uint32_t IMG_GEN_TYPE = Field(HPP_470, 13, 11);
inline constexpr uint32_t BS_MODE = Bit(HPP_470, 14);
inline constexpr uint32_t BS_HRZ_NO = Field(HPP_470, 17, 15);
inline constexpr uint32_t BS_STYPE = Bit(HPP_470, 21);
inline constexpr uint32_t LUT_BANK = Field(HPP_470, 25, 24);
inline constexpr uint32_t GAIN_RED = Field(0x471, 13, 0);
// Shares its register with red, 14 bits each, while blue has the next one to itself.
inline constexpr uint32_t GAIN_GREEN = Field(0x471, 27, 14);
inline constexpr uint32_t GAIN_BLUE = Field(0x472, 13, 0);
// Gains are multiples of 1/1024, so 0x600 is a gain of 1.5, and the 14 bits end just below 16.
inline constexpr uint32_t kGainOfOne = 0x400;
inline constexpr uint32_t kLutEntries = 128; // of each of the four banks
inline constexpr uint32_t kLutValueMask = 0x3FFF;
// Two entries of 14 bits share a register, so a bank takes 64 registers and the four banks take
// 0x600 to 0x6FF. Entry 3 of bank 1 is number 131, in bits 27 to 14 of register 0x641. The entry
// must be below kLutEntries, or it falls into the next bank.
constexpr uint32_t HPP_LUT(uint32_t bank, uint32_t entry)
{
    const uint32_t lowest = entry % 2 * 14;
    return Field(0x600 + (kLutEntries * bank + entry) / 2, lowest + 13, lowest);
}

// ---- Status and control
inline constexpr uint32_t TCSTATUS = 0xC00;
inline constexpr uint32_t STARTUP_ACTIVE = Bit(TCSTATUS, 3);
inline constexpr uint32_t TC_MODE = Bit(TCSTATUS, 4); // 1 in standby
inline constexpr uint32_t ACTIVE_LUT_BANK = Field(TCSTATUS, 9, 8);
inline constexpr uint32_t TCMODE = 0xC01;
inline constexpr uint32_t TC_STANDBY = Bit(TCMODE, 8);
inline constexpr uint32_t TRIGGER_MODE = Field(TCMODE, 11, 10);
inline constexpr uint32_t FRAME_COUNT_MODE = Bit(TCMODE, 12);
// The two buses begin two registers apart, which leaves room for ten outputs each.
inline constexpr uint32_t OUTSEL_VBUS = 0xC04;
inline constexpr uint32_t OUTSEL_XVBUS = 0xC06;
// The type is the lower 2 bits of an output's 5-bit value, and the number from SIG_NO the upper 3.
// For output 7 they are bits 11 to 10 and 14 to 12 of the second register.
constexpr uint32_t SIG_TYPE(uint32_t bus, uint32_t output)
{
    return Selector(bus, output, 1, 0);
}
constexpr uint32_t SIG_NO(uint32_t bus, uint32_t output)
{
    return Selector(bus, output, 4, 2);
}
inline constexpr uint32_t CORE_VERSION = 0xC08;
inline constexpr uint32_t TCSTATUS2 = 0xD00;
inline constexpr uint32_t SLEEP_STATUS = Bit(TCSTATUS2, 0);
inline constexpr uint32_t TCMODE2 = 0xD01;
inline constexpr uint32_t SLEEP = Bit(TCMODE2, 0);
inline constexpr uint32_t FREQ_40PLUS = Bit(TCMODE2, 1);
inline constexpr uint32_t PP_PIXEL_DEPTH = Field(TCMODE2, 3, 2);

}
