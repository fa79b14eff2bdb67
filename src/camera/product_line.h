// The letters by which a model name tells what kind of board the sensor sits on.
#pragma once

#include "device/errors.h"

#include <cstdint>

namespace camera {

inline const char* ProductLine(uint8_t boardType) // throws 32
{
    switch (boardType) {
    case 0x62:
        return "KB";
    case 0x64:
    case 0x84:
    case 0x8C:
        return "KG";
    case 0x8A:
        return "KH";
    case 0x60:
    case 0x8B:
        return "KA";
    default:
        throw VYIErrorException(kInvalidParameter);
    }
}

}
