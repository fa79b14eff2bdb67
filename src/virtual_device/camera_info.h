// What the device layer is told of the SDK's cameras, also of those that nobody has open.
#pragma once

#include "devicedriver/requests.h"
#include "virtual_device/device_list.h"

#include <cstdint>
#include <optional>
#include <string>

namespace virtual_device::zent {

uint8_t BoardTypeFromTransportLayer(const std::string& type);       // 0: unknown
bool IsInServiceMode(const ::zent::core::DeviceDescriptor& camera); // it can't be opened then

// These throw what the SDK throws.
CameraInfoRecord FillZentCameraListEntry(const ZentDeviceDescriptor& camera, const DeviceList& list);
BoardEepromRecord FillZentBoardInfoBlock(const ZentDeviceDescriptor& camera, const DeviceList& list);

// Tells as much as can be read at the moment; the temperature, for example, only of an open camera.
DeviceInformationRecord FillZentDeviceInfo(const ZentDeviceDescriptor& camera, const DeviceList& list,
                                           const ::zent::core::NodeMap* openCamera);

// Selects the camera on its interface, whose features then tell of it: null without them, or when the camera
// isn't there. Whoever asks holds the list's selector lock.
std::optional<::zent::core::NodeMap> SelectOnInterface(const ::zent::core::DeviceDescriptor& camera);

uint32_t ParseFirmwareVersion(const std::string& version); // 0 for other than three or four numbers
uint32_t ToNetworkOrder(int64_t address);                  // also the way back

}
