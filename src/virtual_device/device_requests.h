// Requests of the device layer that a camera of the SDK answers from its features: records of the board, of
// the bus and of device features. They catch what the SDK throws.
#pragma once

#include "devicedriver/requests.h"
#include "oslib/nt_status.h"

#include <cstdint>
#include <span>

namespace virtual_device::zent {

class Device;

BoardInformationRecord GetBoardInfo(Device& device);
uint64_t GetPixelFormatInfo(Device& device); // the mask of pixel types
NtStatus AccessBusRegister(Device& device, std::span<uint8_t> request);

// Whole records of a feature, from their header on.
NtStatus SetDeviceFeature(Device& device, std::span<const uint8_t> record);
NtStatus GetDeviceFeature(Device& device, std::span<uint8_t> record);

}
