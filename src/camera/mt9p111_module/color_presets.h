// Corrections of the lens's shading for four kinds of light.
#pragma once

#include "camera/classic/chip.h"

#include <cstdint>
#include <vector>

namespace mt9p111 {

inline constexpr uint32_t kColorPresets = 0xF; // a bit for each

std::vector<Chip::Step> ColorPreset(uint32_t preset); // empty: there is no such

}
