// What the device layer is told of the SDK's cameras, also of those that nobody has open.
#pragma once

#include "devicedriver/requests.h"
#include "virtual_device/device_list.h"

#include <cstdint>
#include <string>

namespace virtual_device::zent {

constexpr uint16_t kSensorId = 0xE00; // of all cameras of the SDK

uint8_t BoardTypeFromTransportLayer(const std::string& type);       // 0: unknown
bool IsInServiceMode(const ::zent::core::DeviceDescriptor& camera); // it can't be opened then

// These throw what the SDK throws.
CameraInfoRecord FillZentCameraListEntry(const ZentDeviceDescriptor& camera, const DeviceList& list);
BoardEepromRecord FillZentBoardInfoBlock(const ZentDeviceDescriptor& camera, const DeviceList& list);

}
