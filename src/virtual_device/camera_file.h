// The memories of a camera of the SDK that are the application's own: files in the camera.
#pragma once

#include <cstdint>
#include <span>

namespace virtual_device::zent {

class Device;

enum class UserFile
{
    First, // what the C interface reads and writes
    Second,
};

// Both throw when the camera refuses, or has less. Images stop meanwhile.
void ReadUserData(Device& device, UserFile file, uint32_t offset, std::span<uint8_t> bytes);
void WriteUserData(Device& device, UserFile file, uint32_t offset, std::span<const uint8_t> bytes);

}
