// A simulated camera with one of Micron's smaller sensors.
#pragma once

#include "tests/inside/simulated_camera.h"

#include <map>

namespace micron {

// Opens a simulated camera with the sensor that a test names and reads that sensor's registers.
// Start() has to come first, because it also notes the bus address on which Register() and
// ExpectRegisters() then read. One test can so go through sensors at different addresses.
inline constexpr uint8_t kBus = 0x5D, kBusOfV403 = 0x5C;
inline constexpr sim::Board kUsb2{0x40}, kGigE{0x80};
inline constexpr uint16_t kV403 = 16, kV403Color = 17, kM001 = 48, kM001Color = 49, kT001 = 9,
                          kT001Color = 10, kD001 = 7, kD001Color = 8, kD131 = 22, kD131Color = 23, kM131 = 20,
                          kM131Color = 21;

using Registers = std::map<uint32_t, uint32_t>;

class Micron : public SimulatedCameraTest
{
protected:
    // Sensors 16 and 17 answer at 0x5C, the others at 0x5D. Call it inside
    // ASSERT_NO_FATAL_FAILURE, as a failed opening only returns from here.
    void Start(uint16_t id, sim::Board board = kUsb2)
    {
        m_bus = id == kV403 || id == kV403Color ? kBusOfV403 : kBus;
        OpenSensor({.sensorId = id, .board = board});
    }

    uint32_t Register(uint32_t address) { return camera->Register(m_bus, address); }
    void ExpectRegisters(const Registers& expected)
    {
        for (const auto& [address, value] : expected)
            EXPECT_EQ(Register(address), value) << "register 0x" << std::hex << address;
    }

    int32_t SetClock(uint32_t clock) { return Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock); }
    int32_t SetExposure(double ms) { return Tell(vy_Exposure, VY_EXPOSURE_SET, ms); }
    int32_t SetTrigger(int32_t mode) { return vy_SetExternalTrigger(handle, mode); }
    double Dark() { return Take(sim::Wall(0, 0, 0)).Mean(); }

private:
    uint8_t m_bus = kBus;
};

}
