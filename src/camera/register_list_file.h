// Text files with values for a module's registers, in lines like "REG= 0x5800, 0x13". Others are remarks.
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

std::vector<ListedRegister> ReadRegisterListFile(const std::wstring& path); // throws kCannotOpenFile

}
