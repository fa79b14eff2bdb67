// What the OV5640 is programmed with at each start.
#pragma once

#include "camera/omnivision/register_access.h"

#include <array>
#include <cstdint>
#include <span>

namespace camera::omnivision {

extern const std::span<const RegValue> kReset, kBlocksOn, kStart, kGammaCurve;

// The correction of the lens's shading for a kind of light, from reg::LensShading on.
struct ColorPreset
{
    uint32_t id; // a bit
    std::array<uint8_t, 62> lensShading;
};

extern const std::span<const ColorPreset> kColorPresets;
extern const std::span<const uint8_t> kColorMatrix; // the same for all of them

}
