// What the sensor operations depend on: pixel clock and area.
#pragma once

#include "base/rect.h"

#include <cstdint>

struct Now
{
    uint32_t clock = 0; // MHz
    Rect rect;          // sensor pixels
    uint32_t globalShutter = 0;
    bool reapply = false; // an exposure that is set again because something else changed
};
