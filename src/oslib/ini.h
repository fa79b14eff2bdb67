// Numbers in INI files, decimal or hexadecimal (0x1F).
#pragma once

#include "base/return_codes.h"

#include <SimpleIni.h>

#include <cstdint>
#include <string>
#include <type_traits>

namespace oslib {

// The default stands for a missing key and for a text that is no number.
template <class T>
T IniGetTypedValue(const CSimpleIniA& file, const char* section, const char* key, T standard,
                   bool* hasMultiple = nullptr)
{
    static_assert(std::is_integral_v<T> && sizeof(T) == 4);
    if (hasMultiple)
        *hasMultiple = false;
    const char* text = file.GetValue(section, key, nullptr, hasMultiple);
    if (!text)
        return standard;
    // Base 10 is named outright so that a leading zero changes nothing: "010" gives 10, where base
    // 0 would read it as octal 8.
    const bool hexadecimal = text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
    char* end = nullptr;
    // 64 bits hold both signed and unsigned values: "4294967295" survives for a uint32_t and
    // becomes -1 for an int32_t.
    const long long number = std::strtoll(text, &end, hexadecimal ? 16 : 10);
    // Only a text without a number at its start counts as none: "12ms" gives 12.
    return end == text ? standard : static_cast<T>(number);
}

inline SI_Error IniSetValue(CSimpleIniA& file, const char* section, const char* key, const char* text,
                            const char* comment = nullptr)
{
    // With true, the text replaces all values of a key that stands there more than once, instead
    // of joining them.
    return file.SetValue(section, key, text, comment, true);
}

template <class T>
SI_Error IniSetTypedValue(CSimpleIniA& file, const char* section, const char* key, T value,
                          const char* comment = nullptr)
{
    return IniSetValue(file, section, key, std::to_string(value).c_str(), comment);
}

inline int IniErrorToCode(SI_Error result)
{
    // SimpleIni's errors are negative; inserted and updated are kinds of success.
    if (result >= 0)
        return kSuccess;
    if (result == SI_NOMEM)
        return kOutOfMemory;
    return result == SI_FAIL || result == SI_FILE ? kCannotOpenFile : kFailure;
}

}
