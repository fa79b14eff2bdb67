// The CCD sensors that the T3 core drives, by the id of the mono one. Some of them have other ids on older
// boards.
#pragma once

#include <cstdint>

namespace ccd {

inline constexpr uint16_t kIcx445 = 154, kIcx655 = 156, kIcx204 = 384, kIcx424 = 386, kIcx267 = 388,
                          kIcx414 = 392, kIcx415 = 402, kIcx274 = 408, kIcx692 = 414;

constexpr uint16_t MonoId(uint16_t sensorId)
{
    return sensorId & ~1;
}

}
