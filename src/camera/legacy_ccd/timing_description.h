// What the timing generator has to know of a CCD. Horizontal counts are pixel clocks, vertical ones lines.
#pragma once

#include <array>
#include <cstdint>

namespace legacy_ccd {

// One pulse in the line.
struct PatternEntry
{
    static constexpr uint16_t kNoGroup = 255;

    uint16_t inverted = 0;
    uint16_t positionFactor = 0, unit = 0;
    uint16_t lengthFactor = 0, lengthUnit = 0;
    uint16_t startFactor = 0;
    uint16_t absolute = 0;     // the position is the pulse's start, not its end
    uint16_t group = kNoGroup; // the vertical transfer pattern that holds it
};

// Where the entries stand. Each of the transfers has four, one for each vertical clock phase.
enum PatternIndex
{
    LineTransfer = 0, // moves a line into the horizontal register
    FastTransfer = 4, // sweeps out the lines above the area
    GateTransfer = 8, // in the line of the sensor-gate pulse
    SubstratePulse = 12,
    GatePulse = 13,
    GivenPatterns = 14,
    ReadoutTransfer = 14, // a copy of LineTransfer, for the lines of the area
    FinalTransfer = 18,   // a copy of FastTransfer, for the lines below it
    AllPatterns = 22,
};

struct CcdArea
{
    int x0 = 0, y0 = 0, x1 = 0, y1 = 0; // inclusive

    bool operator==(const CcdArea&) const = default;
};

struct CcdTimingDescription
{
    // A line begins with the vertical transfer: some units and an offset.
    int horizontalUnit = 0, horizontalUnitCount = 0, horizontalOffset = 0;
    std::array<int, 3> dummyPixels{}; // the third is subtracted from every column position
    std::array<int, 2> blackPixels{}; // the first are those that the clamp looks at
    int lineLength = 0;

    std::array<int, 3> topLines{};
    int activeLines = 0;
    std::array<int, 2> bottomLines{};
    int minimumVdExtension = 0;

    double referenceClock = 0;    // MHz, for which the units are given
    bool scalesWithClock = false; // the pulses keep their time, not their number of clocks
    std::array<PatternEntry, GivenPatterns> patterns{};

    std::array<uint16_t, 4> gateMasks{}; // SGMASK for subsampling by 1 to 4
    std::array<int, 8> extraLines{};     // by vertical mode: 2 to 4 subsampling, 5 binning by 2, 7 by more

    int endColumn = 0, endLine = 0; // of the sensor
    CcdArea activeArea;

    bool noLineMode = false;             // forbids the sensor-gate line mode
    bool invertWrap = false;             // the gate pulse comes in the second line, unless it wraps
    bool gateKeepsUnit = false;          // its position doesn't scale with the clock
    bool retimesClamp = false;           // SGPOL1 is set, with a pause after it
    bool divideByThree = false;          // pulses are a third as long when lines are binned or left out
    int fieldCount = 1;                  // lines above the area are so many times as long
    uint16_t singleClamp = 0;            // SINGLE_CLAMP
    uint32_t longestTriggerExposure = 0; // us
    int hotPixelOffset = 0;              // columns from the factory's list of hot pixels to the active area
};

}
