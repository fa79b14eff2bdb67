// Fills image buffers with what the camera looks at.
#pragma once

#include "drivers/sim/sensors.h"
#include "drivers/sim/sim.h"

#include <cstddef>
#include <cstdint>

namespace sim {

// How bright the scene comes out; 1 shows it as it is.
struct Light
{
    double red = 1, green = 1, blue = 1;
};

struct Frame
{
    const Sensor& sensor;
    sim::Pattern pattern;
    uint32_t number; // since the capture started
    double seconds;  // what moves in the scene goes by this time
    Light light;
};

struct FrameSize
{
    uint32_t lines, lineBytes;
};

// Writes at most room bytes from the layout's first line on. Nothing, and no lines, when the image does not
// fit or the camera has no such pixel type.
FrameSize Paint(const Frame& frame, const VyraImageLayout& layout, size_t room);

}
