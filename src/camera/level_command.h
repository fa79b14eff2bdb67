// Commands for a module's sharpness or saturation, which have the same numbers.
#pragma once

#include "base/command_buffer.h"

#include <vyra/vyra.h>

#include <cstdint>

namespace camera {

struct Level
{
    int32_t value, minimum, maximum;
};

inline int AnswerLevel(uint32_t command, void* buffer, uint32_t size, const Level& level, auto set)
{
    if (!buffer || size != sizeof(int32_t))
        return kInvalidParameter;
    const CommandBuffer word{buffer, size};
    const auto tell = [&](int32_t value) {
        word.PutRecord(value);
        return int{kSuccess};
    };
    switch (command) {
    case VY_SHARPNESS_CAPS:
    case VY_SHARPNESS_INC:
        return tell(1);
    case VY_SHARPNESS_GET:
        return tell(level.value);
    case VY_SHARPNESS_MIN:
        return tell(level.minimum);
    case VY_SHARPNESS_MAX:
        return tell(level.maximum);
    case VY_SHARPNESS_DEFAULT:
        return tell(0);
    case VY_SHARPNESS_SET: {
        const auto value = word.In<int32_t>();
        if (value < level.minimum || value > level.maximum)
            return kInvalidParameter;
        return Guarded([&] { set(value); });
    }
    default:
        return kNotSupportedByCamera;
    }
}

}
