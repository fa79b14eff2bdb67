// What the sensor operations depend on: pixel clock and area.
#pragma once
#include <cstdint>
struct Rect
{
    uint32_t x0, y0, x1, y1; // inclusive
    uint32_t width() const { return x1 - x0 + 1; }
    uint32_t height() const { return y1 - y0 + 1; }
};
struct Now
{
    uint32_t clock; // MHz
    Rect rect;      // sensor pixels
    uint32_t globalShutter;
};
