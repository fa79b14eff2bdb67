// What tells the Sony ICX sensors apart. Sizes, modes and defaults stand with the facts of all classic
// sensors.
#pragma once

#include "base/sensor_family.h"
#include "camera/legacy_ccd/start_program.h"
#include "camera/legacy_ccd/timing_description.h"
#include "img/color_matrix.h"

namespace legacy_ccd {

enum IcxHabit : uint32_t
{
    HoldsSync = 0x01,          // while it starts; all of them release it
    ReleasesSyncEarly = 0x02,  // before the timing is built
    NeedsEveryWrite = 0x04,    // a lost one ends the start
    RetimesH1 = 0x08,          // where the camera was calibrated so
    SilentUntilStarted = 0x10, // gains reach only the image before its first start
    WritesCcdGain = 0x20,      // also as a register, after the gain message
    SettlesSlowly = 0x40,      // a new area waits for all frames of a triggered image
    HoldsCaptureForTestImage = 0x80,
};

struct IcxModel
{
    // In the current folder, it may move the active area by some columns.
    struct OffsetFile
    {
        const char* name = nullptr;
        int minimum = 0, maximum = 0;
    };

    SensorFamily family;
    uint32_t habits = 0;
    uint16_t monoGainBase, colorGainBase; // CCDGAIN at gain 0
    double minimumExposure = 300;         // us
    uint16_t vdLines, fastVdLines;        // of the start program; the latter at timing level 3
    OffsetFile offsetFile{};
    std::span<const uint8_t> formats{};
    std::array<ColorCorrectionSet, 3> colorSets;
    const StartProgram& program;
    const CcdTimingDescription& description;

    bool Has(IcxHabit habit) const { return habits & habit; }
};

const IcxModel& IcxModelOf(SensorFamily family); // one that IsCcd

}
