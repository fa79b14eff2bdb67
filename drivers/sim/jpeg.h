// The frames of cameras that compress their images.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

namespace sim {

struct JpegFrame
{
    int width, height;
    int quality;     // 1 to 100
    uint32_t number; // frames that follow each other differ in length, even of a still scene
};

// `line` writes red, green and blue of each pixel. Answers the frame's length; 0: it does not fit.
uint32_t CompressJpeg(const JpegFrame& frame, const std::function<void(int y, uint8_t* rgb)>& line,
                      std::span<uint8_t> room);

}
