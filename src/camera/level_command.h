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

// Throws what it refuses: unknown commands with the last code.
void RunLevelCommand(uint32_t command, const CommandBuffer& buffer, const Level& level, auto set, int unknown)
{
    switch (command) {
    case VY_SHARPNESS_CAPS:
    case VY_SHARPNESS_INC:
        return buffer.Put(1);
    case VY_SHARPNESS_GET:
        return buffer.PutRecord(level.value);
    case VY_SHARPNESS_MIN:
        return buffer.PutRecord(level.minimum);
    case VY_SHARPNESS_MAX:
        return buffer.PutRecord(level.maximum);
    case VY_SHARPNESS_DEFAULT:
        return buffer.Put(0);
    case VY_SHARPNESS_SET: {
        const auto value = buffer.In<int32_t>();
        Require(value >= level.minimum && value <= level.maximum);
        return set(value);
    }
    default:
        throw VYIErrorException(unknown);
    }
}

// Here the buffer has to fit whatever the command is.
int AnswerLevel(uint32_t command, void* data, uint32_t size, const Level& level, auto set)
{
    const CommandBuffer buffer{data, size};
    return Guarded([&] {
        buffer.Expect<int32_t>();
        RunLevelCommand(command, buffer, level, set, kNotSupportedByCamera);
    });
}

}
