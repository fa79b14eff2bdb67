// Turning computed values into register values.
#pragma once

#include <cstdint>

namespace camera {

// Towards zero; what doesn't fit gives the nearest end of the range, and no number gives 0.
constexpr uint32_t ToU32(double value)
{
    if (!(value > 0))
        return 0;
    return value >= 4294967295.0 ? UINT32_MAX : static_cast<uint32_t>(value);
}

}
