// The registers of a camera: what was written last reads back, unless a test wants another answer.
#pragma once

#include "devicedriver/requests.h"
#include "oslib/nt_status.h"

#include <cstdint>
#include <map>
#include <mutex>
#include <span>
#include <utility>

namespace sim {

class Registers
{
public:
    // Where the clock is kept that the camera's processor was told, in MHz; behind the FPGA's registers.
    static constexpr uint32_t kBoardClock = 0x10000;

    uint32_t Get(uint32_t device, uint32_t address) const; // 0 when nobody wrote it
    void Set(uint32_t device, uint32_t address, uint32_t value);
    void Fix(uint32_t device, uint32_t address, uint32_t value); // Set no longer changes it
    void PowerUp();                                              // forgets all but the fixed ones

    // The requests that reach registers, answered in place.
    NtStatus Bus(std::span<uint8_t> request);
    NtStatus List(std::span<uint8_t> request);
    NtStatus Commands(std::span<uint8_t> request);

private:
    NtStatus Command(uint8_t type, uint8_t bus, std::span<uint8_t> record);

    using Address = std::pair<uint32_t, uint32_t>;
    mutable std::mutex m_mutex;
    std::map<Address, uint32_t> m_values, m_fixed;
};

}
