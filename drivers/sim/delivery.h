// All that an image is made of but the scene: the sensor's output, its flaws, and what the board does to it.
#pragma once

#include "drivers/sim/output.h"
#include "drivers/sim/sim.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

namespace sim {

// For red, green and blue 64 straight pieces, each by its two ends; 4096 is white.
using LookupTable = std::array<std::array<uint16_t, 128>, 3>;

// What each colour is made of: rows red, green, blue.
using ColourMatrix = std::array<std::array<double, 3>, 3>;

struct Delivery
{
    Output output;
    std::vector<Pixel> hotPixels = {};
    std::vector<Pixel> correctedPixels = {}; // get the mean of their neighbours in the line
    std::optional<LookupTable> table = {};
    std::optional<ColourMatrix> mixture = {}; // of images that the camera converts to colours
};

}
