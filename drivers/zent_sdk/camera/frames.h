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

// What light reaches the pixels of a frame.
struct View
{
    std::shared_ptr<const Scene> scene; // none: the chart
    std::vector<std::pair<int, int>> hotPixels;
    bool colorSensor;
    Axis x, y;

    bool operator==(const View&) const = default;
};

// All that a frame depends on.
struct FrameRecipe
{
    View view;
    std::array<double, 3> factors; // red, green, blue
    double blackLevel;
    std::optional<std::array<double, 9>> matrix;
    std::optional<std::array<int, kLutEntries>> lut;
    std::string testPattern;
    int phase; // of a pattern that moves
    const Format* format;

    size_t Bytes() const { return format->LineBytes(view.x.size) * view.y.size; }
    bool operator==(const FrameRecipe&) const = default;
};

std::vector<std::string> TestPatternNames(); // "Off" first
bool IsMoving(const std::string& testPattern);

// Does again only what has changed: most frames cost a copy, and a new exposure takes no new look.
class FramePainter
{
public:
    void Prepare(const FrameRecipe& recipe);
    void Paint(const FrameRecipe& recipe, void* memory);

private:
    void PaintScene(const FrameRecipe& recipe);

    std::optional<View> m_view;
    std::vector<Light> m_seen;
    std::optional<FrameRecipe> m_recipe;
    std::vector<uint8_t> m_bytes;
};

}
