// Fills image buffers with what the camera looks at.
#pragma once

#include "drivers/sim/samples.h"

#include <cstddef>
#include <cstdint>

namespace sim {

struct FrameSize
{
    uint32_t lines, lineBytes;
};

// Writes at most room bytes from the layout's first line on. Nothing, and no lines, when the image does not
// fit or the camera has no such pixel type.
FrameSize Paint(const Frame& frame, const VyraImageLayout& layout, size_t room);

}
