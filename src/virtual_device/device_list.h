// The SDK's cameras with the numbers that the library knows them by.
#pragma once

#include "zent/device_manager.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace virtual_device::zent {

// A camera in the list.
struct ZentDeviceDescriptor
{
    uint32_t index = 0;             // the camera's own number, from 1; free again when it is gone
    uint32_t cameraId = 255;        // from its user-defined name, if that is a number
    std::array<uint8_t, 16> uuid{}; // new whenever the camera appears
    ::zent::core::DeviceDescriptor descriptor;
};
using ZentDeviceEntry = std::shared_ptr<const ZentDeviceDescriptor>;

}
