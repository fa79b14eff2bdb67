// The boards that sensors sit on. Their types tell the interface in the upper half; the letters are those of
// the camera's model name.
#pragma once

#include <cstdint>

namespace board {

inline constexpr uint8_t kUsb2KA = 0x40, kUsb2KC = 0x41, kUsb2Type42 = 0x42, kUsb2WithoutPins = 0x43,
                         kUsb2Type45 = 0x45;
inline constexpr uint8_t kUsb3KA = 0x60, kUsb3KB = 0x62, kUsb3WithoutPins = 0x63, kUsb3KG = 0x64,
                         kUsb3KE = 0x65;
inline constexpr uint8_t kGigEKD = 0x80, kGigEKA = 0x81, kGigEKB = 0x82, kGigEKG = 0x84, kGigEPoE = 0x86,
                         kGigEKQ = 0x87, kRobotic = 0x88;
// The second generation of network boards.
inline constexpr uint8_t kNewGigEKH = 0x8A, kNewGigEKA = 0x8B, kNewGigEKG = 0x8C;
// As which the cameras of the Zent SDK appear.
inline constexpr uint8_t kZentUsb = 0xE1, kZentGigE = 0xE2;
// As which the cameras of other hosts appear.
inline constexpr uint8_t kWatched = 0xF0;

}
