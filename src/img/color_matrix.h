// A matrix that corrects the colours of a sensor.
#pragma once

#include <array>
#include <cstdint>

using ColorMatrix = std::array<double, 9>; // row by row

struct ColorCorrectionSet
{
    ColorMatrix matrix{1, 0, 0, 0, 1, 0, 0, 0, 1};
    uint32_t red = 0, green = 0, blue = 0; // gain indices that belong to the matrix
};
