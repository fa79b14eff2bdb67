// What a color mode of the C interface means for a sensor: raw data, and how many bits a channel.
#pragma once

#include <vyra/vyra.h>

#include <cstdint>

namespace camera {

constexpr bool IsSensorRawMode(uint32_t mode)
{
    return mode == VY_CM_SENSOR_RAW8 || mode == VY_CM_SENSOR_RAW10 || mode == VY_CM_SENSOR_RAW12 ||
           mode == VY_CM_SENSOR_RAW16;
}

constexpr bool IsEightBitMode(uint32_t mode)
{
    mode &= 0x7F; // BGR or RGB
    return mode <= VY_CM_BGR5_PACKED || mode == VY_CM_MONO8 || mode == VY_CM_SENSOR_RAW8 ||
           mode == VY_CM_BGRY8_PACKED;
}

// 10 bits in a word of 16.
constexpr bool IsTenBitMode(uint32_t mode)
{
    mode &= 0x7F;
    return mode >= VY_CM_SENSOR_RAW10 && mode <= VY_CM_BGR10_UNPACKED;
}

// 12 or 16 bits a channel, or three of 10 in 32.
constexpr bool IsDeepMode(uint32_t mode)
{
    mode &= 0x7F;
    return mode >= VY_CM_BGR10_PACKED && mode <= VY_CM_BGRA12_UNPACKED;
}

}
