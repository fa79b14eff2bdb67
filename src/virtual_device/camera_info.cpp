/*
 * Turns what the SDK knows of a camera into the fixed records that the device layer reads. The
 * list entry and the board record come from the descriptor alone, apart from a look at the network
 * interface when a camera gives no access. The device information adds what an open camera tells
 * of itself and, for network cameras, what their interface tells. An interface speaks of one
 * selected camera at a time, so the list's selector lock is held from the selection to the last
 * read.
 */
#include "virtual_device/camera_info.h"

#include "base/board_types.h"
#include "base/errors.h"
#include "base/sensor_family.h"
#include "devicedriver/user_space/records.h"
#include "virtual_device/features.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <bit>
#include <sstream>
#include <vector>

namespace virtual_device::zent {

using devicedriver::SetText;
using ::zent::core::DeviceAccessStatus;
using ::zent::core::DeviceDescriptor;

namespace {

// The values go into the record's status as they are.
enum ListStatus : uint32_t
{
    Free = 0,
    ServiceMode = 1, // the camera can't be opened
    OtherSubnet = 8, // than that of its network adapter
    InUse = 64,
};

// Compares the network parts only: under a mask of 0xFFFFFF00, two addresses that differ just in
// their last byte are in the same subnet. If one of the three can't be read the answer is false,
// and the camera is then listed as in use.
bool IsInOtherSubnet(const DeviceDescriptor& camera, const DeviceList& list)
{
    // Held until the return, else another thread could select another camera between the reads.
    const auto lock = list.LockSelector();
    const auto interface = SelectOnInterface(camera);
    if (!interface)
        return false;
    const auto read = [&](const char* name) { return ReadIfReadable<IntegerNode>(*interface, name); };
    const auto address = read("GevDeviceIPAddress"), adapter = read("GevInterfaceSubnetIPAddress");
    const auto mask = read("GevInterfaceSubnetMask");
    return address && adapter && mask && (*address & *mask) != (*adapter & *mask);
}

// No access has two reasons, which only the interface of a network camera can tell apart. Service
// mode is looked for last, so a camera that is in use is told as that.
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

// Returns the interface's own features after the selection. They tell of this camera only until
// another one is selected there.
std::optional<NodeMap> SelectOnInterface(const DeviceDescriptor& camera)
{
    const auto maps = camera.ParentInterface().NodeMaps();
    if (maps.empty())
        return std::nullopt;
    const NodeMap& interface = maps[0];
    const std::string serial = camera.SerialNumber();
    // The selection counts when the interface names the same serial number.
    const auto isSelected = [&] {
        return interface.FindNodeAs<StringNode>("DeviceSerialNumber").Value() == serial;
    };
    return SelectCamera(interface, isSelected) ? std::optional(interface) : std::nullopt;
}

// Turns the bytes of the lower 32 bits round: 0x01020304 becomes 0x04030201. Anything above them
// is dropped.
uint32_t ToNetworkOrder(int64_t address)
{
    return __builtin_bswap32(static_cast<uint32_t>(address));
}

uint8_t BoardTypeFromTransportLayer(const std::string& type)
{
    return type == "GEV" ? board::kZentGigE : type == "U3V" ? board::kZentUsb : 0;
}

// The ending of the model's name is the only sign that is looked at.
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
    record.listedSensorId = sensor::kZent;
    record.status = StatusOf(descriptor, list);
    // A camera in another subnet or in service mode can't be used either, but doesn't count as in
    // use.
    record.inUse = record.status == InUse;
    record.boardType = BoardTypeFromTransportLayer(descriptor.TLType());
    SetText(record.serial, descriptor.SerialNumber());
    SetText(record.model, descriptor.ModelName());
    SetText(record.fullModelName, descriptor.ModelName());
    // The copy has no limit of its own, so the record's key must have room for the whole uuid.
    std::ranges::copy(camera.uuid, record.uniqueKey);
    return record;
}

// Takes serial number and id from the list entry, so that both records agree. This also works out
// the status, and can throw for that.
BoardEepromRecord FillZentBoardInfoBlock(const ZentDeviceDescriptor& camera, const DeviceList& list)
{
    const CameraInfoRecord listed = FillZentCameraListEntry(camera, list);
    BoardEepromRecord record{};
    std::copy_n(listed.serial, sizeof record.serial, record.serial);
    SetText(record.maker, "ORX GmbH");
    // Just the lowest byte fits: 258 would become 2.
    record.cameraId = static_cast<uint8_t>(listed.cameraId);
    return record;
}

// Puts one number into each byte, the first one highest: "2.10.3" gives 0x020A0300, and a fourth
// number goes into the lowest byte. Empty pieces between dots aren't counted. A piece that doesn't
// start with a number makes std::stoi throw.
uint32_t ParseFirmwareVersion(const std::string& version)
{
    std::vector<uint32_t> numbers;
    std::istringstream text(version);
    for (std::string piece; std::getline(text, piece, '.');) {
        if (!piece.empty())
            numbers.push_back(static_cast<uint32_t>(std::stoi(piece)));
    }
    if (numbers.size() == 4)
        return numbers[0] << 24 | numbers[1] << 16 | numbers[2] << 8 | numbers[3];
    return numbers.size() == 3 ? numbers[0] << 24 | numbers[1] << 16 | numbers[2] : 0;
}

namespace {

void TellOfOpenCamera(VY_DEVICE_INFO& info, const NodeMap& features)
{
    constexpr int64_t bytesPerMegabit = 1'000'000 / 8;
    // In sixteenths of a degree: 42.5 becomes 680. The signed step between is needed for frost, as
    // a negative double can't be converted to an unsigned type directly; -1 becomes 0xFFF0.
    if (const auto degrees = ReadIfReadable<FloatNode>(features, "DeviceTemperature"))
        info.temperature = static_cast<uint16_t>(static_cast<int32_t>(*degrees * 16));
    // From bytes to megabits per second: 125,000,000 / 125,000 = 1000.
    info.link = static_cast<uint16_t>(ReadIfReadable<IntegerNode>(features, "DeviceLinkSpeed").value_or(0) /
                                      bytesPerMegabit);
    info.firmware = ParseFirmwareVersion(
        ReadIfReadable<StringNode>(features, "DeviceFirmwareVersion").value_or(std::string()));
}

// The camera must be selected on the interface before, and stay so until the end. A feature that
// can't be read gives 0 and doesn't hold up the others.
void TellOfNetwork(VY_DEVICE_INFO& info, const NodeMap& interface)
{
    constexpr uint8_t isFound = 0x01, usesDhcp = 0x10;
    constexpr size_t flags = 3; // in the first reserved bytes
    const auto read = [&](const char* name) {
        return ReadIfReadable<IntegerNode>(interface, name).value_or(0);
    };
    const auto address = [&](const char* name) { return ToNetworkOrder(read(name)); };
    const auto mac = [&](const char* name, uint8_t* target) {
        std::ranges::copy(ToMacAddress(read(name)), target);
    };
    mac("GevDeviceMACAddress", info.mac);
    info.r1[flags] = isFound;
    const auto origin = FindIfPresent<EnumerationNode>(interface, "GevDeviceIPConfigurationStatus");
    if (origin && origin->IsReadable() && origin->Value() == "DHCP")
        info.r1[flags] |= usesDhcp;
    info.ip = address("GevDeviceIPAddress");
    info.mask = address("GevDeviceSubnetMask");
    info.own_ip = address("DevicePersistentIPAddress");
    info.own_mask = address("DevicePersistentSubnetMask");
    info.host_ip = address("DevicePairedHostIPAddress");
    mac("DevicePairedHostMACAddress", info.host_mac);
    info.auto_ip_first = address("AdapterAutoconfigIPRangeBegin");
    info.auto_ip_last = address("AdapterAutoconfigIPRangeEnd");
    info.adapter_dhcp = ReadIfReadable<BooleanNode>(interface, "AdapterDHCPEnabled").value_or(false);
    info.adapter_ip = address("GevInterfaceSubnetIPAddress");
    info.adapter_mask = address("GevInterfaceSubnetMask");
    info.adapter_gateway = address("GevInterfaceGateway");
    mac("GevInterfaceMACAddress", info.adapter_mac);
}

}

// Open camera and network are asked in separate attempts, so that a failure of one doesn't cost
// what the other tells. For other than network cameras the serial number, type and ids stay 0.
DeviceInformationRecord FillZentDeviceInfo(const ZentDeviceDescriptor& camera, const DeviceList& list,
                                           const NodeMap* openCamera)
{
    constexpr uint16_t unknownTemperature = 0x0FFF;
    VY_DEVICE_INFO info{};
    info.device_id = camera.index;
    info.temperature = openCamera ? 0 : unknownTemperature;
    if (openCamera)
        Attempt([&] { TellOfOpenCamera(info, *openCamera); }); // what a failure leaves out stays 0

    const DeviceDescriptor& descriptor = camera.descriptor;
    const uint8_t type = BoardTypeFromTransportLayer(descriptor.TLType());
    if (type == board::kZentGigE) {
        Attempt([&] {
            // What the descriptor knows is filled in before the interface is asked, so it is there
            // even if that fails.
            SetText(info.serial, descriptor.SerialNumber());
            info.type = type;
            info.id = static_cast<uint8_t>(camera.cameraId);
            info.sensor_id = sensor::kZent;
            const auto lock = list.LockSelector();
            if (const auto interface = SelectOnInterface(descriptor))
                TellOfNetwork(info, *interface);
        });
    }
    // Compiles only while both types have the same size and can be copied as bytes.
    return std::bit_cast<DeviceInformationRecord>(info);
}

}
