/*
 * Builds the register map of a T3 core and hands it out as a CRegisterMapT3Access. One table of
 * register families drives it all: ForEachRegister expands the table into single registers,
 * T3RegisterMapText writes a section of text for each of them, and IsComplete asks a loaded map
 * for the same numbers. CreateRegisterMap puts these together and attaches the SPI device last,
 * once the map is known to be complete.
 */
#include "camera/ccd/t3/register_map_text.h"

#include "camera/ccd/t3/fields.h"

#include <cstdio>

namespace ccd {

namespace {

// One place for each number from 0 up to TCMODE2, gaps included, so this is more than the number
// of registers.
constexpr uint32_t kPlaces = t3::TCMODE2 + 1;

// Registers that are named alike. In the name, G and I stand for the numbers of the group and of the register
// within it, with two digits, g for the group with one, and N for the register's number.
struct Family
{
    std::string_view prefix, suffix;
    uint32_t first, count;
    // The stride may exceed the count: the groups of RB_ have 5 registers but lie 8 apart, so
    // group 1 starts at 0x408, and 0x405 to 0x407 aren't in the map.
    uint32_t groups = 1, stride = 0;
};

constexpr Family kFamilies[]{
    {"AFE_", "N", 0x000, 16},
    {"MISC_", "N", 0x010, 19},
    {"IOCTL_", "N", 0x023, 5},
    {"MODE_", "N", 0x028, 8},
    {"TICO_", "N", 0x030, 14},
    {"LVDS_", "N", 0x03E, 34},
    {"UPDCTL_", "N", 0x060, 18},
    {"TEST_", "N", 0x072, 1},
    {"RB_", "G_I", 0x400, 5, 9, 8},
    {"FR_", "I", 0x450, 7},
    {"SUB_", "I", 0x458, 2},
    {"VSG_", "I", 0x460, 8},
    {"HPP_", "N", 0x470, 3},
    {"VTP_", "G_I", 0x480, 2, 16, 2},
    {"HPP_LUT_", "g_N", 0x600, 64, 4, 64},
    {"HPAT_", "G_I_N", 0x800, 16, 32, 16},
    {"HFIELD_", "G_I_N", 0xA00, 16, 32, 16},
    {"TCSTATUS_0x", "N", 0xC00, 1},
    {"TCMODE_0x", "N", 0xC01, 1},
    {"OUTSEL_0x", "N", 0xC04, 4},
    {"CORE_VERSION", "", 0xC08, 1},
    {"DBG_CTRL_1", "", 0xC09, 1},
    {"DBG_CTRL_2", "", 0xC0A, 1},
    {"TCSTATUS2_0x", "N", 0xD00, 1},
    {"TCMODE2_0x", "N", 0xD01, 1},
};

constexpr void ForEachRegister(auto visit)
{
    for (const Family& family : kFamilies)
        for (uint32_t group = 0; group < family.groups; ++group)
            for (uint32_t index = 0; index < family.count; ++index)
                visit(family.first + group * family.stride + index, family, group, index);
}

static_assert([] {
    int count = 0;
    ForEachRegister([&](auto...) { ++count; });
    return count == 1503;
}());

std::string Formatted(const char* format, uint32_t number)
{
    char text[16];
    std::snprintf(text, sizeof text, format, number);
    return text;
}

// The prefix is copied whole, since some, like IOCTL_, contain the placeholder letters themselves.
// Register 0x413 is group 2, index 3 of RB_ and becomes RB_02_03; 0x640 becomes HPP_LUT_1_640.
std::string NameOf(uint32_t number, const Family& family, uint32_t group, uint32_t index)
{
    std::string name(family.prefix);
    for (char letter : family.suffix) {
        if (letter == 'N')
            name += Formatted("%03X", number);
        else if (letter == 'G' || letter == 'I')
            name += Formatted("%02u", letter == 'G' ? group : index);
        else if (letter == 'g')
            name += std::to_string(group);
        else
            name += letter;
    }
    return name;
}

// A map that lacks a register would fail only after the core has been reset.
bool IsComplete(const CRegisterMap& map)
{
    bool complete = true;
    ForEachRegister([&](uint32_t number, auto...) { complete = complete && map.HasRegister(number); });
    return complete;
}

}

std::string T3RegisterMapText()
{
    std::string text =
        "[Map]\nName=T3\nRegisterWidth=28\nNumberOfRegisters=" + std::to_string(kPlaces) + "\n";
    ForEachRegister([&](uint32_t number, const Family& family, uint32_t group, uint32_t index) {
        text += "\n[Register_0x" + Formatted("%03X", number) + "]\n";
        text += "Name=" + NameOf(number, family, group, index) + "\n";
        // Decimal here, but hexadecimal in the section's title: 0xC08 has Nr=3080.
        text += "Nr=" + std::to_string(number) + "\n";
        text += "Default=0\nMax=0x0FFFFFFF\n";
    });
    return text;
}

CRegisterMapT3Access CreateRegisterMap(CSPI& spi, std::string_view text)
{
    auto map = std::make_shared<CRegisterMapTCV2>();
    // A text that loads but lacks a register leads to the file as well.
    if (map->LoadFromText(text) != kSuccess || !IsComplete(*map)) {
        Check(map->LoadFromFile("regmap.ini"));
        Require(IsComplete(*map), kFailure);
    }
    Check(map->AttachDevice(&spi));
    return CRegisterMapT3Access(std::move(map));
}

}
