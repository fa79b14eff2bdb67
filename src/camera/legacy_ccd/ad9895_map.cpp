/*
 * Searches the compiled-in register map at run time, by name or by address, and answers an unknown
 * name or an address beyond the map with an empty value.
 */
#include "camera/legacy_ccd/ad9895_map.h"

#include <algorithm>
#include <cctype>

namespace legacy_ccd {

std::optional<uint16_t> FindRegister(std::string_view name)
{
    // Takes unsigned char because std::toupper is undefined for negative values.
    const auto upper = [](unsigned char letter) { return std::toupper(letter); };
    for (uint16_t address = 0; address < kCells; ++address)
        if (std::ranges::equal(kRegisterMap[address].Name(), name, {}, upper, upper))
            return address;
    return {};
}

const char* GetRegisterName(uint16_t address)
{
    return address < kCells ? kRegisterMap[address].letters : nullptr;
}

uint32_t GetRegisterWidth(uint16_t address)
{
    if (address >= kCells)
        return 0;
    const Cell& cell = kRegisterMap[address];
    // The high cell comes next: CCDGAIN_L gives 6 + 4 = 10, while CCDGAIN_H gives 0.
    if (cell.kind == CellKind::Low)
        return cell.width + kRegisterMap[address + 1].width;
    return cell.kind == CellKind::Single ? cell.width : 0;
}

}
