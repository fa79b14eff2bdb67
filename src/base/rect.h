// An area of pixels, by its corners.
#pragma once

#include <cstdint>

struct Rect
{
    uint32_t x0 = 0, y0 = 0, x1 = 0, y1 = 0; // inclusive

    uint32_t width() const { return x1 - x0 + 1; }
    uint32_t height() const { return y1 - y0 + 1; }
    bool isZero() const { return !x0 && !y0 && !x1 && !y1; }
    bool operator==(const Rect&) const = default;
};
