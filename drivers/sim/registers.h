// The registers of a camera: what was written last reads back, unless a test wants another answer.
#pragma once

#include <cstdint>
#include <map>
#include <utility>

namespace sim {

class Registers
{
public:
    // What the camera's processor was told is kept behind the FPGA's registers.
    static constexpr uint32_t kBoardClock = 0x10000;  // MHz
    static constexpr uint32_t kSuppliesOff = 0x10001; // a bit for each of the sensor's
    static constexpr uint32_t kSensorClock = 0x10002; // MHz, of the sensor alone

    using Address = std::pair<uint32_t, uint32_t>; // device, address there
    using Values = std::map<Address, uint32_t>;

    uint32_t Get(uint32_t device, uint32_t address) const; // 0 when nobody wrote it
    const Values& All() const { return m_values; }
    void Set(uint32_t device, uint32_t address, uint32_t value);
    void Fix(uint32_t device, uint32_t address, uint32_t value); // Set no longer changes it
    bool IsFixed(uint32_t device, uint32_t address) const;

    // Fixed ones stay.
    void Forget(uint32_t device);
    void ForgetAll();

private:
    Values m_values, m_fixed;
};

}
