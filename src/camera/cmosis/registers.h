// Registers of the CMOSIS sensors. They hold 8 bits; what is wider begins with its low byte.
#pragma once

#include <cstdint>

namespace camera::cmosis {

namespace reg {
enum : uint16_t
{
    Lines = 1,             // 16 bits, of all windows together
    WindowRow = 3,         // 16 bits for each of the windows, as the next
    WindowHeight = 19,     // 0 in all: the lines are those of the first window
    SkippedInPair = 35,    // 16 bits: rows left out between the two of a pair
    SkippedAfterPair = 37, // 16 bits: and between pairs
    SinglePixels = 39,     // no color filters
    ExposureControl = 41,
    Exposure = 42,       // 24 bits, rows
    SecondExposure = 56, // the same, of every other row
    LaneCode = 72,
    OverheadRows = 73, // between exposure and readout
    LowLanes = 80,
    HighLanes = 81,
    DepthTiming = 93,
    BlackLevel = 100, // 14 bits
    Gain = 103,       // of the converter; what is right depends on its clock
    DepthConverter = 111,
    DepthOutput = 112,
    GainControl = 121,
    Temperature = 126, // 16 bits
};
}

namespace bits {
inline constexpr uint32_t DualExposure = 0x2, UsualExposure = 0x4; // ExposureControl
inline constexpr uint32_t GainBoost = 0x1, BlackReference = 0x2;   // GainControl
}

inline constexpr uint32_t kWindows = 8;

}
