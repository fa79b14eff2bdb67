// Fills image buffers with what the camera looks at.
#pragma once

#include "drivers/sim/samples.h"

#include <cstddef>
#include <cstdint>

namespace sim {

struct FrameSize
{
    uint32_t lines = 0, lineBytes = 0;
    uint32_t compressedBytes = 0;
};

// Writes at most room bytes from the layout's first line on. Nothing, and no lines, when the image does not
// fit or the camera has no such pixel type.
FrameSize Paint(const Frame& frame, const VyraImageLayout& layout, size_t room);

}
