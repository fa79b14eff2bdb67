// The registers of the AD9895, the analog front end and timing generator of the classic CCD cameras. Its
// cells hold up to 6 bits; a wider register is a pair of them, NAME_L and NAME_H.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace legacy_ccd {

// RegisterMapBuilder must end at exactly this count, or the map doesn't compile.
inline constexpr uint16_t kCells = 672;
// Lies beyond kCells, so GetRegisterName answers null for it and GetRegisterWidth 0.
inline constexpr uint16_t kUnbound = 0xFFFF; // the address of a register that the chip doesn't have

enum class CellKind : uint8_t
{
    // An address that the builder jumps over. Cells made by Unnamed are Single, with a width of 0.
    Empty,
    Single,
    // The cell at the next address holds the upper bits.
    Low,
    High,
};

// What is added to a position in the line while HD offsetting is on.
enum class HdOffset : uint8_t
{
    None,
    Right,
    RightInLine, // what runs over the line's end begins again at its start
    Both,
};

// Holds its name in place, so that the whole map can be a compile-time constant. The letters start
// as zeros and names have at most 16 of them, which keeps a terminator at the end: GetRegisterName
// hands them out as a C string.
struct Cell
{
    CellKind kind = CellKind::Empty;
    // Of this cell alone; a pair's width is the sum of both.
    uint8_t width = 0; // bits
    // For a pair it is set on the low cell only.
    HdOffset offset = HdOffset::None;
    uint8_t nameLength = 0;
    char letters[17]{};

    constexpr std::string_view Name() const { return {letters, nameLength}; }

    // "#" stands for the number.
    constexpr void AppendToName(std::string_view text, int number = 0)
    {
        // Writes on from nameLength, so a second call adds a suffix: "VTPLEN#" with 11 and then
        // "_L" gives "VTPLEN11_L". Numbers may have two digits at most.
        for (const char letter : text) {
            if (letter == '#' && number >= 10)
                letters[nameLength++] = static_cast<char>('0' + number / 10);
            letters[nameLength++] = letter == '#' ? static_cast<char>('0' + number % 10) : letter;
        }
    }
};

// Lays the cells out, in the order of their addresses.
class RegisterMapBuilder
{
public:
    // Each group goes on at the address where the one before it stopped, so the order of these
    // calls, and of the lines within them, is the address map. A cell put in or taken out shifts
    // all that follow, up to the next place that sets m_next.
    static consteval std::array<Cell, kCells> Build()
    {
        RegisterMapBuilder map;
        map.SignalProcessor();
        map.ClampsAndBlanking();
        map.PixelClocks();
        map.VerticalPatterns();
        map.VerticalSequences();
        map.SensorGate();
        map.Shutter();
        // A throw during constant evaluation stops the compiler. Only the total is checked: two
        // registers of equal size that change places go unnoticed.
        if (map.m_next != kCells)
            throw "cells are missing";
        return map.m_cells;
    }

private:
    using enum HdOffset;

    // Takes the next address. A "#" in the name becomes m_number, which the loops of the callers
    // set beforehand; names without it ignore the number.
    constexpr Cell& Add(CellKind kind, std::string_view name, uint8_t width)
    {
        Cell& cell = m_cells[m_next++];
        cell.kind = kind;
        cell.width = width;
        cell.AppendToName(name, m_number);
        return cell;
    }

    constexpr void Single(std::string_view name, uint8_t width) { Add(CellKind::Single, name, width); }

    // Leaves m_number at last + 1, so a later name with "#" needs its own loop.
    constexpr void Singles(std::string_view name, int first, int last, uint8_t width)
    {
        for (m_number = first; m_number <= last; ++m_number)
            Single(name, width);
    }

    // Keeps the addresses that follow in place. The cells have no name and no width.
    constexpr void Unnamed(int count) { Singles("", 1, count, 0); }

    // The low cell takes 6 bits and the high one the rest: a width of 10 is split into 6 + 4. The
    // suffix is added after the number, as in "VTPLEN3_L".
    constexpr void Pair(std::string_view name, uint8_t width = 12, HdOffset offset = None)
    {
        Cell& low = Add(CellKind::Low, name, 6);
        low.AppendToName("_L");
        low.offset = offset;
        Add(CellKind::High, name, width - 6).AppendToName("_H");
    }

    constexpr void Pairs(std::string_view name, int first, int last)
    {
        for (m_number = first; m_number <= last; ++m_number)
            Pair(name);
    }

    constexpr void SignalProcessor()
    {
        Pair("OPRMODE", 8);
        Pair("CCDGAIN", 10);
        Pair("REFBLACK", 8);
        Single("CTLMODE", 6);
        Singles("PXGA_GAIN#", 0, 3, 6);
        Unnamed(5);
        Single("INTIAL2", 6);
        Unnamed(6);
        Single("SW_RESET", 1);
        Single("OUT_CONT", 1);
        Pair("UPDATE");
        Single("PREVENTUPDATE", 1);
        Single("READBACK", 1);
        Single("DOUTPHASE", 6);
        for (const char* name :
             {"DCLKMODE", "CLIDIVIDE", "DISABLERESTORE", "FIELDVAL", "H1HBLKRETIME", "H3HBLKRETIME",
              "SYNCENABLE", "SYNCPOL", "SYNCSUSPEND", "OUTPUTLD", "OUTPUTPBLK", "TGCORE_RSTB", "FTRANCCD"})
            Single(name, 1);
        Single("INTIAL1", 6);
        Unnamed(4);
        // The unnamed cells end at 47, so address 48 stays Empty.
        m_next = 49;
        Single("SINGLE_CLAMP", 1);
        Single("DOUT_DELAY", 2);
        Single("OSC_PWRDOWN", 1);
        // Addresses 52 to 99 stay Empty; the clamp registers begin at 100.
        m_next = 100;
    }

    constexpr void ClampsAndBlanking()
    {
        // Takes an address, but with a width of 0 it counts as no register in GetRegisterWidth.
        Single("CLPOB/DM", 0);
        Pairs("CLPSCP#", 1, 3);
        Pairs("CLPMASK#", 0, 4);
        for (m_number = 0; m_number < 4; ++m_number) {
            Single("CLPDMSPOL#", 1);
            Pair("CLPDMTOG1_#");
            Pair("CLPDMTOG2_#");
        }
        Singles("CLPDMSPTR#", 0, 3, 2);
        for (m_number = 0; m_number < 4; ++m_number) {
            Single("CLPOBPOL#", 1);
            Pair("CLPOBTOG1_#", 12, RightInLine);
            Pair("CLPOBTOG2_#", 12, RightInLine);
        }
        Singles("CLPOBSPTR#", 0, 3, 2);
        for (m_number = 0; m_number < 4; ++m_number) {
            Single("HBLKMASK_H1_#", 1);
            Single("HBLKMASK_H3_#", 1);
            Pair("HBLKTOG1_#", 12, Right);
            Pair("HBLKTOG2_#", 12, Right);
        }
        for (m_number = 0; m_number < 4; ++m_number) {
            Single("PBLKSPOL#", 1);
            Pair("PBLKTOG1_#");
            // Only number 0 has the additional B, so the family "PBLKTOG2_#" is unbound at 0.
            Pair(m_number == 0 ? "PBLKBTOG2_#" : "PBLKTOG2_#");
        }
        Single("PBLKSPTR0", 2);
        for (m_number = 1; m_number <= 3; ++m_number) {
            Pair("PBLKSCP#");
            Single("PBLKSPTR#", 2);
        }
    }

    constexpr void PixelClocks()
    {
        Single("H12POL", 1);
        Single("H1POSLOC", 6);
        Single("H1NEGLOC", 6);
        Single("H34POL", 1);
        Single("H3POSLOC", 6);
        Single("H3NEGLOC", 6);
        Singles("H#DRV", 1, 4, 3);
        Single("RGPOL", 1);
        Single("RGPOSLOC", 6);
        Single("RGNEGLOC", 6);
        Single("RGDRV", 3);
        Single("SHPPOSLOC", 6);
        Single("SHDPOSLOC", 6);
        Single("MASTER", 1);
        Single("VDHDPOL", 1);
        Single("VDRISE", 6);
        Pair("VDLEN");
        Pair("HDRISE", 12, Both);
        Pair("HDLASTLEN");
    }

    constexpr void VerticalPatterns()
    {
        for (m_number = 0; m_number < 8; ++m_number) {
            Single("VTPPOL#", 1);
            Pair("VTPTOG1_#");
            Pair("VTPTOG2_#");
            Pair("VTPTOG3_#");
            Pair("VTPLEN#", 10);
            Pair("VTPREP#");
        }
        // Patterns 8 to 11 are smaller: 8 cells instead of 11, no VTPTOG3, toggles of 10 bits, and
        // a VTPREP that is a single cell. Code that runs over all twelve numbers must go by the
        // width of each register.
        for (m_number = 8; m_number < 12; ++m_number) {
            Single("VTPPOL#", 1);
            Pair("VTPTOG1_#", 10);
            Pair("VTPTOG2_#", 10);
            Pair("VTPLEN#", 10);
            Single("VTPREP#", 6);
        }
        Single("VTPREGPTR0", 3);
        for (m_number = 1; m_number <= 7; ++m_number) {
            Pair("VTPRCP#");
            Single("VTPREGPTR#", 3);
        }
    }

    constexpr void VerticalSequences()
    {
        // The digits of the phases are spelled out because "#" can stand for one number only, here
        // that of the sequence: "V1_5START#" becomes "V1_5START0" to "V1_5START4".
        constexpr const char* kPhases[4][5]{
            {"V1SPTRFIRST#", "V1INVFIRST#", "V1SPTRSECOND#", "V1INVSECOND#", "V1_5START#"},
            {"V2SPTRFIRST#", "V2INVFIRST#", "V2SPTRSECOND#", "V2INVSECOND#", "V2_6START#"},
            {"V3SPTRFIRST#", "V3INVFIRST#", "V3SPTRSECOND#", "V3INVSECOND#", "V3_7START#"},
            {"V4SPTRFIRST#", "V4INVFIRST#", "V4SPTRSECOND#", "V4INVSECOND#", "V4_8START#"},
        };
        for (m_number = 0; m_number < 5; ++m_number) {
            Single("SWEEP#", 1);
            Single("MULTI#", 1);
            Pair("HDLEN#");
            Single("HBLKSPTR#", 2);
            Single("VTPALT#", 1);
            for (const auto& names : kPhases) {
                Single(names[0], 4);
                Single(names[1], 1);
                Single(names[2], 4);
                Single(names[3], 1);
                Pair(names[4], 12, Right);
            }
            for (const char* name : {"V1_4FREEZE#", "V1_4RESUME#", "V5_8FREEZE#", "V5_8RESUME#"})
                Pair(name);
        }
        // Takes back the last cell, V5_8RESUME4_H, and clears it first, since Add appends to
        // whatever name is there. The new one gets the same address, so the pair stays whole under
        // two different names.
        m_cells[--m_next] = {};
        Add(CellKind::High, "VTP5_8RESUME4_H", 6); // scripts know it by this name
    }

    constexpr void SensorGate()
    {
        Single("VTP_SGLINEMODE", 1);
        for (m_number = 1; m_number <= 4; ++m_number) {
            Single("V#SPTR_SGLINE", 4);
            Single("V#INV_SGLINE", 1);
            Pair("V#START_SGLINE", 12, Right);
        }
        for (m_number = 0; m_number < 4; ++m_number) {
            Single("SGPOL#", 1);
            Pair("SGTOG1_#", 12, Right);
            Pair("SGTOG2_#", 12, Right);
        }
        Add(CellKind::Low, "SGACTLINE_L", 6);
        // As a Single it begins a register of its own, 6 bits wide. SGACTLINE_L still counts as 12
        // bits, because GetRegisterWidth adds the next cell whatever its kind.
        Single("SGACTLINE_H", 6); // can be sent alone
        Singles("SGSEL#", 1, 8, 2);
        Pair("SGMASK", 8);
    }

    // The last group: it begins at 625 and must end at 671 to fill the map.
    constexpr void Shutter()
    {
        Single("SUBCKPOL", 1);
        for (const char* name : {"SUBCK1TOG1", "SUBCK1TOG2", "SUBCK2TOG1", "SUBCK2TOG2"})
            Pair(name, 12, Right);
        Pair("SUBCKNUM");
        Single("SUBCKSUPPRESS", 6);
        Pair("EXPOSURE");
        Single("VDHDOFF", 1);
        Single("TRIGGER", 3);
        Single("READOUT", 3);
        Single("VSUBMODE", 1);
        Single("VSUBKEEPON", 1);
        Single("VSUBPOL", 1);
        Pair("VSUBON");
        Single("MSHUTON", 1);
        Single("MSHUTPOL", 1);
        for (const char* name :
             {"MSHUTONPOS_LN", "MSHUTONPOS_PIX", "MSHUTOFF_FD", "MSHUTOFF_LN", "MSHUTOFF_PX"})
            Pair(name);
        Single("STROBPOL", 1);
        for (const char* name :
             {"STROBON_FD", "STROBON_LN", "STROBON_PX", "STROBOFF_FD", "STROBOFF_LN", "STROBOFF_PX"})
            Pair(name);
    }

    std::array<Cell, kCells> m_cells{};
    uint16_t m_next = 0;
    int m_number = 0;
};

// Built by the compiler, so it is there before any code runs, and inline makes it one table for
// all sources.
inline constexpr std::array<Cell, kCells> kRegisterMap = RegisterMapBuilder::Build();

// Of a cell, or of a pair by its name without "_L"; kUnbound when there is none.
consteval uint16_t AddressOf(std::string_view name, int number = 0)
{
    Cell single, low;
    single.AppendToName(name, number);
    low = single;
    // "_L" fits only after 14 letters, as 16 and the terminator fill the cell. A longer name can
    // still match a cell by its full name.
    if (low.nameLength <= 14)
        low.AppendToName("_L");
    for (uint16_t address = 0; address < kCells; ++address) {
        const Cell& cell = kRegisterMap[address];
        // The second letter rules out many cells before the costlier comparisons of whole names,
        // which keeps the compile-time search short. It is the same in single and low, because the
        // suffix comes at the end.
        if (cell.letters[1] == single.letters[1] &&
            (cell.Name() == single.Name() || cell.Name() == low.Name()))
            return address;
    }
    return kUnbound;
}

// A register, by its address or by its name. A wrong name doesn't compile.
struct TgRegister
{
    // Implicit, so that an address found at run time can be passed where a register is expected.
    // It isn't checked against kCells.
    constexpr TgRegister(uint16_t cell) : address(cell) {}

    // Also implicit: Get12("VDLEN") is resolved to the address of VDLEN_L while compiling and
    // costs no search at run time.
    template <size_t Size>
    consteval TgRegister(const char (&name)[Size]) : address(AddressOf(name))
    {
        if (address == kUnbound)
            throw "no such register";
    }

    uint16_t address;
};

// The registers that differ by a number: "VTPLEN#". A number that the chip lacks gives an unbound one.
class RegisterFamily
{
public:
    template <size_t Size>
    consteval RegisterFamily(const char (&pattern)[Size])
    {
        // Twelve numbers, 0 to 11, reach the highest in the map, those of the vertical patterns.
        for (size_t number = 0; number < m_addresses.size(); ++number)
            m_addresses[number] = AddressOf(pattern, static_cast<int>(number));
        // Tests 1 rather than 0 because some families, such as "SGSEL#" and "CLPSCP#", begin at 1.
        if (m_addresses[1] == kUnbound)
            throw "no such registers";
    }

    // number must be from 0 to 11. Where the family has gaps, the caller has to compare the
    // address with kUnbound.
    constexpr TgRegister operator[](int number) const { return m_addresses[static_cast<size_t>(number)]; }

private:
    std::array<uint16_t, 12> m_addresses{};
};

// Compares whole cell names, so a pair is found by "VDLEN_L" and not by "VDLEN", unlike with
// AddressOf.
std::optional<uint16_t> FindRegister(std::string_view name); // the first cell so named, in whatever case
const char* GetRegisterName(uint16_t address);               // null beyond the map
uint32_t GetRegisterWidth(uint16_t address);                 // bits; 0 where no register begins

}
