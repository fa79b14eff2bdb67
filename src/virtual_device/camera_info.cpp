#include "virtual_device/camera_info.h"

#include "devicedriver/user_space/records.h"
#include "virtual_device/features.h"

#include <algorithm>
#include <optional>

namespace virtual_device::zent {

using devicedriver::SetText;
using ::zent::core::DeviceAccessStatus;
using ::zent::core::DeviceDescriptor;

namespace {

enum ListStatus : uint32_t
{
    Free = 0,
    ServiceMode = 1, // the camera can't be opened
    OtherSubnet = 8, // than that of its network adapter
    InUse = 64,
};

// Selects the camera on its interface; needs the list's selector lock.
bool SelectOnInterface(const DeviceDescriptor& camera, const NodeMap& interface)
{
    const std::string serial = camera.SerialNumber();
    return SelectCamera(
        interface, [&] { return interface.FindNodeAs<StringNode>("DeviceSerialNumber").Value() == serial; });
}

bool IsInOtherSubnet(const DeviceDescriptor& camera, const DeviceList& list)
{
    const auto lock = list.LockSelector();
    const auto maps = camera.ParentInterface().NodeMaps();
    if (maps.empty() || !SelectOnInterface(camera, maps[0]))
        return false;
    const auto read = [&](const char* name) { return ReadIfReadable<IntegerNode>(maps[0], name); };
    const auto address = read("GevDeviceIPAddress"), adapter = read("GevInterfaceSubnetIPAddress");
    const auto mask = read("GevInterfaceSubnetMask");
    return address && adapter && mask && (*address & *mask) != (*adapter & *mask);
}

ListStatus StatusOf(const DeviceDescriptor& camera, const DeviceList& list)
{
    switch (camera.AccessStatus()) {
    case DeviceAccessStatus::NoAccess:
        return camera.TLType() == "GEV" && IsInOtherSubnet(camera, list) ? OtherSubnet : InUse;
    case DeviceAccessStatus::ReadOnly:
    case DeviceAccessStatus::Busy:
    case DeviceAccessStatus::OpenReadWrite:
    case DeviceAccessStatus::OpenReadOnly:
        return InUse;
    default:
        return IsInServiceMode(camera) ? ServiceMode : Free;
    }
}

}

uint8_t BoardTypeFromTransportLayer(const std::string& type)
{
    return type == "GEV" ? 0xE2 : type == "U3V" ? 0xE1 : 0;
}

bool IsInServiceMode(const DeviceDescriptor& camera)
{
    return camera.ModelName().ends_with("-Service");
}

CameraInfoRecord FillZentCameraListEntry(const ZentDeviceDescriptor& camera, const DeviceList& list)
{
    const DeviceDescriptor& descriptor = camera.descriptor;
    CameraInfoRecord record{};
    record.cameraId = camera.cameraId;
    record.deviceId = camera.index;
    record.listedSensorId = kSensorId;
    record.status = StatusOf(descriptor, list);
    record.inUse = record.status == InUse;
    record.boardType = BoardTypeFromTransportLayer(descriptor.TLType());
    SetText(record.serial, descriptor.SerialNumber());
    SetText(record.model, descriptor.ModelName());
    SetText(record.fullModelName, descriptor.ModelName());
    std::ranges::copy(camera.uuid, record.uniqueKey);
    return record;
}

BoardEepromRecord FillZentBoardInfoBlock(const ZentDeviceDescriptor& camera, const DeviceList& list)
{
    const CameraInfoRecord listed = FillZentCameraListEntry(camera, list);
    BoardEepromRecord record{};
    std::copy_n(listed.serial, sizeof record.serial, record.serial);
    SetText(record.maker, "ORX GmbH");
    record.cameraId = static_cast<uint8_t>(listed.cameraId);
    return record;
}

}
