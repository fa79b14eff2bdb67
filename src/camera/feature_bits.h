// The answer to VY_DEVICE_FEATURE_CAPS.
#pragma once

#include <cstdint>

namespace camera::feature {

enum Bit : uint32_t
{
    RollingShutter = 0x1,
    GlobalShutter = 0x2,
    LineScan = 0x4,
    LogMode = 0x20,
    GlobalStart = 0x40, // a rolling shutter that can start all rows at once
    Merge = 0x100,
    FpnCorrection = 0x200,
    SourceGain = 0x400,
    BlackReference = 0x800,
    BitDepth = 0x1000,
    RawTemperature = 0x2000,
    Jpeg = 0x4000,
    Noise = 0x8000,
    Effect = 0x20000,
    WideClock = 0x40000,
    MultiExposure = 0x80000,
    WideRange = 0x100000,
    LevelTrigger = 0x200000,
    I2cRestart = 0x400000,
    MemoryModes = 0x800000,
    MemorySwitch = 0x1000000,

    // Not the sensor's, and without a name in the C interface
    SpecialCapture = 0x10000,
    ExtendedBoard = 0x2000000,
    BoardFeature = 0x4000000,
};

// A command of vy_DeviceFeature that the interface has no name for; boards with two sensors take it.
inline constexpr uint32_t kSetSensorHalves = 77;

inline constexpr uint32_t kLogModeManual = 2; // takes the place of the gain
inline constexpr uint32_t kLogModeAutomatic = 3;

}
