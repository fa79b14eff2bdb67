// Which of their three color corrections sensors offer. Each can be weakened by a factor.
#pragma once

#include <vyra/vyra.h>

namespace camera {

inline constexpr uint32_t kOuterColorSets =
    VY_COLOR_CORRECTION_WITH_FACTOR | VY_COLOR_CORRECTION_SET_1 | VY_COLOR_CORRECTION_SET_3;
inline constexpr uint32_t kAllColorSets = kOuterColorSets | VY_COLOR_CORRECTION_SET_2;

}
