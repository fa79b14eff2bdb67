// What a color mode of the C interface means for a sensor: raw data, and how many bits a channel.
#pragma once

#include <vyra/vyra.h>

#include <cstdint>

// Further modes, with which images are made for windows: BGR images that show grey, and such that show the
// samples of a mosaic as they are.
enum WindowColorMode : uint8_t
{
    GreyBgr5 = 15,
    RawBgr5 = 16,
    GreyBgr565 = 17,
    RawBgr565 = 18,
    GreyBgr8 = 19,
    RawBgr8 = 20,
    GreyBgra8 = 21,
    RawBgra8 = 22,
};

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
