// Text files with values for a module's registers, in lines like "REG= 0x5800, 0x13". What follows is a
// remark, and so are all other lines.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace camera {

struct ListedRegister
{
    uint16_t address;
    uint16_t value;
};

// Throws kCannotOpenFile, or kInvalidParameter when there is no register in it.
std::vector<ListedRegister> ReadRegisterListFile(const std::wstring& path);

}
