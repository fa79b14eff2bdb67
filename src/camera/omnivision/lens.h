// The lens of the module, which a coil moves. It rests while the sensor sleeps. The autofocus moves it from
// the capture thread, also while the application puts the sensor to sleep.
#pragma once

#include "camera/omnivision/register_access.h"

#include <atomic>
#include <cstdint>
#include <mutex>

namespace camera::omnivision {

class Lens
{
public:
    static constexpr uint32_t kNearest = 112, kFarthest = 240; // positions, as the application counts them

    explicit Lens(RegisterAccess& registers) : m_registers(registers) {}

    void SetPosition(uint32_t position); // throws, as the next
    uint32_t ReadPosition();
    uint32_t LastPosition() const { return m_position; } // without asking the sensor

    // What fails here leaves the lens where it is.
    void Park();
    void Return(); // to where it was, or to where it was sent meanwhile

private:
    static constexpr uint32_t kHighestCode = 727, kPositions = kFarthest - kNearest;

    uint32_t ReadCode();
    void WriteCode(uint32_t code);
    void WaitForMove(uint32_t codes);

    RegisterAccess& m_registers;
    std::atomic<uint32_t> m_position = 0;
    std::mutex m_mutex; // of the next two, and of moves
    bool m_parked = false;
    uint32_t m_codeToReturn = 0;

    uint8_t m_speedToReturn = 0;
};

}
