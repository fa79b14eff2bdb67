/*
 * Translates between the format names of a camera, PFNC numbers, pixel types and colour modes by
 * searching three constant tables. kFormats leads from a name or number to the pixel types and the
 * colour mode, kChoices leads back from a pixel type to the name to ask for, and kAliases lists
 * what can replace that name. The functions keep no state and can be called in any order. Input
 * without a row is no error: it gives 0, an empty result or nullopt, or adds nothing to a mask.
 */
#include "img/genicam_formats.h"

#include "img/pixel_types.h"

#include <vyra/vyra.h>

#include <algorithm>

namespace {

using enum img::PixelType;

constexpr uint16_t kNoMode = 0xFFFF;

struct Format
{
    std::string_view name;
    uint32_t pfnc;              // from 0x40000000: the maker's own packings
    // BayerRG8, BayerRG10 and BayerRG12 stand under Raw8, Raw10 and Raw12, so
    // PfncFromPixelTypeIndex answers Raw10 with the number of BayerRG10.
    img::PixelType index;       // the row that describes its buffers
    // Packed variants list the types of their plain form: Mono12p has its own index but delivers
    // Mono12 and Raw12. Entries left out are 0, the index that also stands for no match.
    img::PixelType delivers[2]; // what a camera that has it is good for
    // Packing can change the mode: BayerRG10 goes with the unpacked BGR10 mode, BayerRG10p with
    // the packed one.
    uint16_t colorMode;
};

constexpr Format kFormats[] = {
    {"BayerRG8", 0x01080009, Raw8, {BayerRG8, Raw8}, VY_CM_BGR8_PACKED},
    {"BayerRG10", 0x0110000D, Raw10, {BayerRG10, Raw10}, VY_CM_BGR10_UNPACKED},
    {"BayerRG12", 0x01100011, Raw12, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"Mono8", 0x01080001, Mono8, {Mono8, Raw8}, VY_CM_MONO8},
    {"Mono10", 0x01100003, Mono10, {Mono10, Raw10}, VY_CM_MONO10},
    {"Mono12", 0x01100005, Mono12, {Mono12, Raw12}, VY_CM_MONO12},
    {"Mono10p", 0x010A0046, Mono10p, {Mono10, Raw10}, VY_CM_MONO10},
    {"Mono12p", 0x010C0047, Mono12p, {Mono12, Raw12}, VY_CM_MONO12},
    {"RGB8", 0x02180014, RGB8, {RGB8}, VY_CM_RGB8_PACKED},
    {"RGB10", 0x02300018, RGB10, {}, kNoMode},
    {"RGB12", 0x0230001A, RGB12, {}, kNoMode},
    {"BGR8", 0x02180015, BGR8, {BGR8}, VY_CM_BGR8_PACKED},
    {"BGR10", 0x02300019, BGR10, {}, kNoMode},
    {"BGR12", 0x0230001B, BGR12, {}, kNoMode},
    {"RGBa8", 0x02200016, RGBa8, {}, kNoMode},
    {"BGRa8", 0x02200017, BGRa8, {}, kNoMode},
    {"RGB10p32", 0x0220001D, RGB10p32, {RGB10p32}, VY_CM_RGB10_PACKED},
    {"BGR10p32", 0x0220001E, BGR10p32, {BGR10p32}, VY_CM_BGR10_PACKED},
    {"BayerRG10p", 0x010A0058, BayerRG10p, {BayerRG10, Raw10}, VY_CM_BGR10_PACKED},
    {"BayerRG12p", 0x010C0059, BayerRG12p, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"RGBa10", 0x0240005F, RGBa10, {RGB10}, kNoMode},
    {"RGBa12", 0x02400061, RGBa12, {RGB12}, kNoMode},
    {"BGRa10", 0x0240004C, BGRa10, {BGR10}, kNoMode},
    {"BGRa12", 0x0240004E, BGRa12, {BGR12}, kNoMode},
    {"BayerBG10p", 0x010A0052, BayerBG10p, {BayerRG10, Raw10}, VY_CM_BGR10_PACKED},
    {"BayerBG12p", 0x010C0053, BayerBG12p, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"BayerGB10p", 0x010A0054, BayerGB10p, {BayerRG10, Raw10}, VY_CM_BGR10_PACKED},
    {"BayerGB12p", 0x010C0055, BayerGB12p, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"BayerGR10p", 0x010A0056, BayerGR10p, {BayerRG10, Raw10}, VY_CM_BGR10_PACKED},
    {"BayerGR12p", 0x010C0057, BayerGR12p, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"BayerGB8", 0x0108000A, BayerGB8, {BayerRG8, Raw8}, VY_CM_BGR8_PACKED},
    {"BayerGB10", 0x0110000E, BayerGB10, {BayerRG10, Raw10}, VY_CM_BGR10_UNPACKED},
    {"BayerGB12", 0x01100012, BayerGB12, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"BayerBG8", 0x0108000B, BayerBG8, {BayerRG8, Raw8}, VY_CM_BGR8_PACKED},
    {"BayerBG10", 0x0110000F, BayerBG10, {BayerRG10, Raw10}, VY_CM_BGR10_UNPACKED},
    {"BayerBG12", 0x01100013, BayerBG12, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"BayerGR8", 0x01080008, BayerGR8, {BayerRG8, Raw8}, VY_CM_BGR8_PACKED},
    {"BayerGR10", 0x0110000C, BayerGR10, {BayerRG10, Raw10}, VY_CM_BGR10_UNPACKED},
    {"BayerGR12", 0x01100010, BayerGR12, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"BayerRG10g40ORX", 0x40000001, BayerRG10g40, {BayerRG10, Raw10}, VY_CM_BGR10_UNPACKED},
    {"BayerGB10g40ORX", 0x40000002, BayerGB10g40, {BayerRG10, Raw10}, VY_CM_BGR10_UNPACKED},
    {"BayerGR10g40ORX", 0x40000003, BayerGR10g40, {BayerRG10, Raw10}, VY_CM_BGR10_UNPACKED},
    {"BayerBG10g40ORX", 0x40000004, BayerBG10g40, {BayerRG10, Raw10}, VY_CM_BGR10_UNPACKED},
    {"BayerRG12g24ORX", 0x40000011, BayerRG12g24, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"BayerGB12g24ORX", 0x40000012, BayerGB12g24, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"BayerGR12g24ORX", 0x40000013, BayerGR12g24, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"BayerBG12g24ORX", 0x40000014, BayerBG12g24, {BayerRG12, Raw12}, VY_CM_BGR12_UNPACKED},
    {"Mono10g40ORX", 0x4000000F, Mono10g40, {Mono10, Raw10}, VY_CM_MONO10},
    {"Mono12g24ORX", 0x4000001F, Mono12g24, {Mono12, Raw12}, VY_CM_MONO12},
};

struct Choice
{
    img::PixelType type;
    // An empty name means that there is nothing to ask such a camera for: BayerRG10 gives none for
    // a mono camera, while Raw10 gives Mono10 there and BayerRG10 for a colour camera.
    std::string_view ofMonoCamera, ofColorCamera;
};

// clang-format off
constexpr Choice kChoices[] = {
    {Raw8, "Mono8", "BayerRG8"},
    {Raw10, "Mono10", "BayerRG10"},
    {Raw12, "Mono12", "BayerRG12"},
    {Mono8, "Mono8", "Mono8"},
    {Mono10, "Mono10", "Mono10"},
    {Mono12, "Mono12", "Mono12"},
    {BayerRG8, "", "BayerRG8"},
    {BayerRG10, "", "BayerRG10"},
    {BayerRG12, "", "BayerRG12"},
    {RGB8, "RGB8", "RGB8"},
    {BGR8, "BGR8", "BGR8"},
    {RGB10p32, "RGB10p32", "RGB10p32"},
    {BGR10p32, "BGR10p32", "BGR10p32"},
    {RGB10, "RGB10", "RGB10"},
    {BGR10, "BGR10", "BGR10"},
    {RGB12, "RGB12", "RGB12"},
    {BGR12, "BGR12", "BGR12"},
};
// clang-format on

struct Aliases
{
    std::string_view name;
    // Unused places stay empty and mark the end of the list, so an empty name between two others
    // would hide the later ones.
    std::string_view alternatives[11];
};

constexpr Aliases kAliases[] = {
    {"Mono10", {"Mono10g40ORX", "Mono10p"}},
    {"Mono12", {"Mono12g24ORX", "Mono12p"}},
    {"BayerRG8", {"BayerGB8", "BayerGR8", "BayerBG8"}},
    {"BayerRG10",
     {"BayerGR10", "BayerGB10", "BayerBG10", "BayerGR10g40ORX", "BayerBG10g40ORX", "BayerRG10g40ORX",
      "BayerGB10g40ORX", "BayerBG10p", "BayerGR10p", "BayerRG10p", "BayerGB10p"}},
    {"BayerRG12",
     {"BayerBG12", "BayerGB12", "BayerGR12", "BayerRG12g24ORX", "BayerGB12g24ORX", "BayerGR12g24ORX",
      "BayerBG12g24ORX", "BayerRG12p", "BayerBG12p", "BayerGB12p", "BayerGR12p"}},
    {"RGB10p32", {"RGBa10"}},
    {"RGB10", {"RGBa10"}},
    {"BGR10", {"BGRa10"}},
    {"RGB12", {"RGBa12"}},
    {"BGR12", {"BGRa12"}},
};

// Searches one column, given as a pointer to member, from the top; the first match wins and null
// means none.
template <class Row, size_t Count, class Key>
const Row* Find(const Row (&rows)[Count], Key Row::*column, const auto& key)
{
    const Row* row = std::ranges::find(rows, key, column);
    return row == std::end(rows) ? nullptr : row;
}

}

uint32_t PixelTypeIndexFromPfnc(uint32_t pfnc)
{
    const Format* format = Find(kFormats, &Format::pfnc, pfnc);
    return format ? uint32_t{format->index} : 0;
}

uint32_t PfncFromPixelTypeIndex(uint32_t index)
{
    const Format* format = Find(kFormats, &Format::index, index);
    return format ? format->pfnc : 0;
}

uint64_t PixelTypeMaskFromFormatNames(std::span<const std::string> names)
{
    uint64_t mask = 0;
    for (const std::string_view name : names) {
        // The mask holds types, not names, so Mono12 and Mono12p add the same two bits, and a
        // camera that has both gains nothing from the second.
        if (const Format* format = Find(kFormats, &Format::name, name))
            mask |= PixelTypeOfIndex(format->delivers[0]) | PixelTypeOfIndex(format->delivers[1]);
    }
    return mask;
}

std::string_view FormatNameOfPixelTypeIndex(uint32_t index, bool colorCamera)
{
    // Packed types such as Mono10p have no row in kChoices and get no name; they are reached by
    // asking for Mono10 and then taking its aliases.
    const Choice* choice = Find(kChoices, &Choice::type, index);
    if (!choice)
        return {};
    return colorCamera ? choice->ofColorCamera : choice->ofMonoCamera;
}

std::span<const std::string_view> PixelFormatAliases(std::string_view name)
{
    const Aliases* aliases = Find(kAliases, &Aliases::name, name);
    if (!aliases)
        return {};
    // The span ends before the first empty name. BayerRG10 fills all 11 places, so there the
    // search stops at the end of the array. The names lie in a constant table, so the span stays
    // valid.
    return {aliases->alternatives, std::ranges::find(aliases->alternatives, std::string_view())};
}

std::optional<uint16_t> ColorModeOfFormatName(std::string_view name)
{
    const Format* format = Find(kFormats, &Format::name, name);
    // RGB10 has a row but no mode, and the caller can't tell this from an unknown name.
    if (!format || format->colorMode == kNoMode)
        return std::nullopt;
    return format->colorMode;
}
