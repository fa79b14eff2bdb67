// Flags that go with a register's address on the camera's bus.
#pragma once

#include <cstdint>

namespace bus_address {

inline constexpr uint32_t kOf16Bits = 1u << 28; // else it has 8
inline constexpr uint32_t kNone = 1u << 29; // the chip has no registers, or the data begin with the number

}
