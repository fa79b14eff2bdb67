// From light to the bytes of a frame: mirror, binning or decimation, area, exposure and gains, black level,
// hot pixels, colour matrix, lookup table, pixel format. A test pattern takes the place of all but the last.
#pragma once

#include "drivers/zent_sdk/camera/formats.h"

#include <array>

namespace zent_sim {

// The chain in one direction. A mirror turns the whole sensor and keeps the order of the Bayer colours.
struct Axis
{
    int sensor, binning, decimation, offset, size;
    bool reverse;

    int Reduced() const { return sensor / (binning * decimation); }
    int FirstOnSensor(int position) const; // of the pixels that make this one of the frame
    bool operator==(const Axis&) const = default;
};

// Begin and end of 64 straight pieces, each for 64 of the sensor's 4096 levels.
inline constexpr int kLutEntries = 128;

// All that a frame depends on.
struct FrameRecipe
{
    std::shared_ptr<const Scene> scene; // none: the chart
    std::vector<std::pair<int, int>> hotPixels;
    bool colorSensor;
    Axis x, y;
    std::array<double, 3> factors; // red, green, blue
    double blackLevel;
    std::optional<std::array<double, 9>> matrix;
    std::optional<std::array<int, kLutEntries>> lut;
    std::string testPattern;
    int phase; // of a pattern that moves
    const Format* format;

    size_t Bytes() const { return format->LineBytes(x.size) * y.size; }
    bool operator==(const FrameRecipe&) const = default;
};

std::vector<std::string> TestPatternNames(); // "Off" first
bool IsMoving(const std::string& testPattern);

// Paints only when the recipe has changed: most frames cost a copy.
class FramePainter
{
public:
    void Paint(const FrameRecipe& recipe, void* memory);

private:
    std::optional<FrameRecipe> m_recipe;
    std::vector<uint8_t> m_bytes;
};

}
