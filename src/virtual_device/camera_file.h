// The memory of a camera of the SDK that is the application's own: a file in the camera.
#pragma once

#include <cstdint>
#include <span>

namespace virtual_device::zent {

class Device;

// Both throw when the camera refuses, or has less. Images stop meanwhile.
void ReadUserData(Device& device, uint32_t offset, std::span<uint8_t> bytes);
void WriteUserData(Device& device, uint32_t offset, std::span<const uint8_t> bytes);

}
