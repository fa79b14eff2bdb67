// The CCD sensors that the T3 core drives.
#pragma once

#include "base/sensor_family.h"

#include <cstdint>

namespace ccd {

using sensor::kIcx204;
using sensor::kIcx267;
using sensor::kIcx274;
using sensor::kIcx414;
using sensor::kIcx415;
using sensor::kIcx424;
using sensor::kIcx445;
using sensor::kIcx655;
using sensor::kIcx692;

constexpr uint16_t MonoId(uint16_t sensorId)
{
    return sensorId & ~1;
}

}
