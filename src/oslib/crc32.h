// Checksums of camera memory, calibration files and images.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace oslib {

// The checksum of Ethernet and zlib; 0 for no data.
uint32_t BufferCrc32(std::span<const uint8_t> data);
uint32_t StringCrc32(std::string_view text);

// The same polynomial from the highest bit down, over whole 32-bit words: what cameras send with an image.
// Continues from an earlier value; the bytes after the last whole word don't count.
uint32_t WordCrc32Msb(uint32_t value, std::span<const uint8_t> data);

}
