// The two sizes of CMOSIS sensors, and the pixel clocks that they can have.
#pragma once

#include "camera/formats.h"
#include "camera/model_name.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace camera::cmosis {

struct Model
{
    uint16_t monoId, colorId, nearInfraredId;
    ModelCode code;
    uint32_t height;       // all are equally wide
    uint32_t overheadRows; // between exposure and readout
    int32_t testImageRow;  // of the sensor, where the board's test image begins
    bool hasFewGigeClocks;
    std::span<const CenteredFormat> formats;
};

inline constexpr uint32_t kWidth = 2048;

const Model& ModelOf(uint16_t sensorId); // of a CMOSIS sensor

// Bits of a pixel on the sensor's link, as the C interface counts depths.
enum class Depth : uint32_t
{
    Bits10 = 2,
    Bits12 = 4,
};

// What decides about the clocks, besides the sensor.
struct ClockRules
{
    bool newerGigeBoard = false;
    bool wideRange = false; // for 12 bits, as the first cameras had it
};

// How the sensor runs at a pixel clock.
struct ClockSetting
{
    uint32_t pixelClock; // MHz
    Depth depth;
    uint32_t lanes;
    bool highRate; // the board takes two pixels at a time

    double SensorClock() const; // MHz; a tenth or a twelfth of what goes over each lane
    uint32_t LaneClock() const;
    uint32_t GainBase() const; // the gain register's value that leaves the image as it is
};

std::optional<ClockSetting> FindClock(uint32_t pixelClock, Depth depth, ClockRules rules);

std::vector<uint32_t> ClocksOf(const Model& model, Depth depth, ClockRules rules); // rising

}
