/*
 * Turns the text of a register file into address and value pairs, in the order of the lines and
 * with repeated addresses kept. Lines that ParseLine refuses are passed over, so only a file
 * without a single match counts as wrong.
 */
#include "camera/register_list_file.h"

#include "base/errors.h"
#include "base/file_bytes.h"
#include "platform/system.h"

#include <cstdio>
#include <optional>
#include <sstream>

namespace camera {

namespace {

// A remark may follow the two numbers, but no third one.
std::optional<ListedRegister> ParseLine(const std::string& line)
{
    unsigned address = 0, value = 0;
    int end = 0;
    // sscanf doesn't count %n, so 2 means both numbers were read and end is set.
    if (std::sscanf(line.c_str(), "REG= %x ,%x%n", &address, &value, &end) != 2 ||
        line.find(',', end) != line.npos || address > UINT16_MAX || value > UINT16_MAX)
        return std::nullopt;
    return ListedRegister{static_cast<uint16_t>(address), static_cast<uint16_t>(value)};
}

}

std::vector<ListedRegister> ReadRegisterListFile(const std::wstring& path)
{
    const auto bytes = ReadFileBytes(platform::ToPath(path.c_str()));
    Require(bytes.has_value(), kCannotOpenFile);
    std::vector<ListedRegister> list;
    std::istringstream text(std::string(bytes->begin(), bytes->end()));
    for (std::string line; std::getline(text, line);)
        if (const auto listed = ParseLine(line))
            list.push_back(*listed);
    Require(!list.empty()); // another kind of file
    return list;
}

}
