// The network adapters of this machine.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace platform {

// IPv4 addresses are kept as they travel: the first byte of 192.168.0.1 at the lowest address.
struct Adapter
{
    std::string name;
    uint32_t index = 0;
    uint32_t address = 0;
    uint32_t netmask = 0;
    std::array<uint8_t, 6> mac{};
};

// Wired adapters, each with its first address; 0 when it has none.
std::vector<Adapter> EthernetAdapters();

uint32_t ParseAddress(const std::string& dotted); // 0xFFFFFFFF when it is no address
std::string FormatAddress(uint32_t address);

}
