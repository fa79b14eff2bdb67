// The memory of a camera of the SDK that is the application's own: a file in the camera.
#pragma once

#include "zent/nodes.h"

#include <cstdint>
#include <span>

namespace virtual_device::zent {

// Both throw when the camera refuses, or has less.
void ReadUserData(const ::zent::core::NodeMap& features, uint32_t offset, std::span<uint8_t> bytes);
void WriteUserData(const ::zent::core::NodeMap& features, uint32_t offset, std::span<const uint8_t> bytes);

}
