#include "zent/call.h"

namespace zent {
namespace {

const ErrorStyle::Code* Find(std::span<const ErrorStyle::Code> codes, int32_t code)
{
    return static_cast<uint32_t>(code) < codes.size() ? &codes[code] : nullptr;
}

}

std::string ErrorStyle::NameOf(int32_t code) const
{
    const Code* known = Find(codes, code);
    return known && !known->name.empty() ? std::string(prefix).append(known->name) : std::string();
}

void ErrorStyle::RaiseLastError(int32_t (*getLastError)(int32_t*, char*, size_t*)) const
{
    int32_t code = 0;
    size_t size = 0;
    const auto query = [&](char* buffer) {
        if (getLastError(&code, buffer, &size) != 0)
            raiseOther("Could not query the last error!");
    };
    query(nullptr);
    std::string description(size, '\0');
    query(size ? description.data() : nullptr);

    const Code* known = Find(codes, code);
    if (const Thrower raise = known ? known->raise : raiseOther) {
        raise(std::string(opening) + "Error-Code: " + std::to_string(code) + " (" + NameOf(code) +
              ") | Error-Description: " + description.c_str() + std::string(closing));
    }
}

}
