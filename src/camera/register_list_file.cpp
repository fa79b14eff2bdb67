#include "camera/register_list_file.h"

#include "base/errors.h"
#include "base/file_bytes.h"
#include "platform/system.h"

#include <cstdio>
#include <sstream>

namespace camera {

std::vector<ListedRegister> ReadRegisterListFile(const std::wstring& path)
{
    const auto bytes = ReadFileBytes(platform::ToPath(path.c_str()));
    Require(bytes.has_value(), kCannotOpenFile);
    std::vector<ListedRegister> list;
    std::istringstream text(std::string(bytes->begin(), bytes->end()));
    for (std::string line; std::getline(text, line);) {
        unsigned address = 0, value = 0;
        char more = 0;
        if (std::sscanf(line.c_str(), "REG= %x ,%x %c", &address, &value, &more) == 2 &&
            address <= UINT16_MAX && value <= UINT16_MAX)
            list.push_back({static_cast<uint16_t>(address), static_cast<uint16_t>(value)});
    }
    return list;
}

}
