// What a camera of the SDK tells of each image, as the device layer reads it.
#pragma once

#include "devicedriver/requests.h"
#include "zent/data_stream.h"

#include <cstdint>

namespace virtual_device::zent {

// Turns time stamps, which count from when the camera got power, into local time.
class FrameClock
{
public:
    // Local time when the camera's clock was 0, in 100 ns; the same for all images until one of the two
    // clocks is set.
    uint64_t Beginning(uint64_t nanoseconds);

    // For an image without a time stamp: what the camera's clock shows, in ns. Of a camera that never sends
    // any it is local time.
    uint64_t Now() const;

private:
    uint64_t m_beginning = 0;
};

// Throws when the image itself can't be asked; what else is missing stays 0.
ImageTrailer DescribeFrame(const ::zent::core::Buffer& frame, const ::zent::core::NodeMap& features,
                           FrameClock& clock);

}
