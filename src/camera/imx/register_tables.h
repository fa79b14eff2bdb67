// What the sensors' registers get once at the start, and with each bit depth. Sony gives these values without
// saying what they do.
#pragma once

#include <cstdint>
#include <span>

namespace camera::imx {

struct RegisterValue
{
    uint16_t address;
    uint8_t value;
};

struct DepthRegister
{
    uint16_t address;
    uint8_t tenBits, twelveBits;
};

// Written in rising order of their addresses.
struct RegisterTables
{
    std::span<const RegisterValue> start;
    std::span<const DepthRegister> depth;
};

// Each has the name of the first model that uses it.
extern const RegisterTables kRegisters174, kRegisters250, kRegisters252, kRegisters253, kRegisters264,
    kRegisters265, kRegisters267, kRegisters273, kRegisters178, kRegisters290;

}
