// The CCD sensors that the T3 core drives, by the id of the mono sensor. The color sensor has the next one.
#pragma once

#include <cstdint>

namespace ccd {

inline constexpr uint16_t kIcx445 = 0x9A;
inline constexpr uint16_t kIcx655 = 0x9C;
inline constexpr uint16_t kIcx204 = 0x180;
inline constexpr uint16_t kIcx424 = 0x182;
inline constexpr uint16_t kIcx267 = 0x184;
inline constexpr uint16_t kIcx414 = 0x188;
inline constexpr uint16_t kIcx415 = 0x192;
inline constexpr uint16_t kIcx274 = 0x198;
inline constexpr uint16_t kIcx692 = 0x19E;

constexpr uint16_t MonoId(uint16_t sensorId)
{
    return sensorId & ~1;
}

}
