// What a camera of the SDK tells of each image, as the device layer reads it.
#pragma once

#include "devicedriver/requests.h"
#include "devicedriver/user_space/frame_clock.h"
#include "zent/data_stream.h"

namespace virtual_device::zent {

// Throws when the image itself can't be asked; what else is missing stays 0.
ImageTrailer DescribeFrame(const ::zent::core::Buffer& frame, const ::zent::core::NodeMap& features,
                           devicedriver::FrameClock& clock);

}
