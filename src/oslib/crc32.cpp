/*
 * Runs table-driven CRC-32 in both bit orders, with the tables computed at compile time from one
 * polynomial and its mirror image.
 */
#include "oslib/crc32.h"

#include <array>

namespace oslib {
namespace {

constexpr uint32_t kPolynomial = 0x04C11DB7;
constexpr uint32_t kReflectedPolynomial = 0xEDB88320;

constexpr auto kReflectedTable = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; ++bit)
            value = value >> 1 ^ (value & 1 ? kReflectedPolynomial : 0);
        table[i] = value;
    }
    return table;
}();

constexpr auto kTable = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i << 24;
        for (int bit = 0; bit < 8; ++bit)
            value = value << 1 ^ (value >> 31 ? kPolynomial : 0);
        table[i] = value;
    }
    return table;
}();

}

uint32_t BufferCrc32(std::span<const uint8_t> data)
{
    // Starting from all ones and inverting at the end makes empty data give 0.
    uint32_t value = UINT32_MAX;
    for (uint8_t byte : data)
        value = value >> 8 ^ kReflectedTable[(value ^ byte) & 0xFF];
    return ~value;
}

uint32_t StringCrc32(std::string_view text)
{
    return BufferCrc32({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

uint32_t WordCrc32Msb(uint32_t value, std::span<const uint8_t> data)
{
    // Each word is taken as little-endian and fed from its highest byte, hence the inner loop
    // backwards. Nothing is inverted, so an image can be summed in pieces, provided that each but
    // the last is a multiple of 4 bytes long.
    for (size_t word = 0; word + 4 <= data.size(); word += 4) {
        for (size_t byte = 4; byte-- > 0;)
            value = value << 8 ^ kTable[value >> 24 ^ data[word + byte]];
    }
    return value;
}

}
