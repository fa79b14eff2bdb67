#include "virtual_device/ip_configuration.h"

#include "base/board_types.h"
#include "base/errors.h"
#include "devicedriver/requests.h"
#include "devicedriver/user_space/records.h"
#include "platform/system.h"
#include "virtual_device/camera_info.h"
#include "virtual_device/device.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

namespace virtual_device::zent {
namespace {

using ::zent::core::DeviceAccessStatus;
using ::zent::core::DeviceAccessType;

enum Command : uint32_t
{
    GetKind = 0,
    SetPersistentAddress = 0x1010000,
    SetDhcp = 0x1020000,
    GetPersistentAddress = 0x2010000,
    GetDhcp = 0x2020000,
};

// The data of a request, in network byte order where it is an address.
struct Addresses
{
    uint32_t address, mask, gateway; // of the shorter commands only the first
};

size_t DataSize(uint32_t command)
{
    switch (command) {
    case SetPersistentAddress:
    case GetPersistentAddress:
        return sizeof(Addresses);
    case GetKind:
    case SetDhcp:
    case GetDhcp:
        return sizeof Addresses::address;
    default:
        return 0;
    }
}

struct Camera
{
    std::shared_ptr<Device> open; // null: only listed
    ZentDeviceEntry listed;

    bool IsOutOfReach() const
    {
        return !open && listed->descriptor.AccessStatus() == DeviceAccessStatus::NoAccess;
    }

    NodeMap Features(DeviceAccessType access) const
    {
        return open ? open->NodeMap() : listed->descriptor.OpenDevice(access).RemoteDevice().FirstNodeMap();
    }
};

Camera FindCamera(const DeviceList& devices, const IpConfigurationHeader& request)
{
    const auto index = static_cast<int32_t>(request.target);
    MacAddress mac;
    std::ranges::copy(request.mac, mac.begin());
    if (auto open = index < 0 ? GetZentDeviceMap().FindByMac(mac) : GetZentDeviceMap().Find(request.target))
        return {open, nullptr};
    return {nullptr, index < 0 ? devices.FindDeviceByMac(mac) : devices.FindDeviceByIndex(request.target)};
}

void SetAddress(const NodeMap& map, const char* name, uint32_t address)
{
    map.FindNodeAs<IntegerNode>(name).SetValue(ToNetworkOrder(address));
}

uint32_t GetAddress(const NodeMap& map, const char* name)
{
    return ToNetworkOrder(map.FindNodeAs<IntegerNode>(name).Value());
}

void ForceAddress(const DeviceList& devices, const ZentDeviceEntry& camera, const Addresses& wanted)
{
    const auto lock = devices.LockSelector();
    const auto interface = SelectOnInterface(camera->descriptor);
    if (!interface || !interface->HasNode("GevDeviceForceIPAddress"))
        return;
    SetAddress(*interface, "GevDeviceForceIPAddress", wanted.address);
    SetAddress(*interface, "GevDeviceForceSubnetMask", wanted.mask);
    SetAddress(*interface, "GevDeviceForceGateway", wanted.gateway);
    interface->FindNodeAs<CommandNode>("GevDeviceForceIP").Execute();
}

// The camera's new entry, which it gets when its adapter has found it again; null: it doesn't come back.
ZentDeviceEntry WaitForReturn(DeviceList& devices, const std::string& serial)
{
    constexpr int rounds = 10;
    constexpr uint32_t pauseMs = 500;
    for (int round = 0; round < rounds; ++round) {
        devices.Update();
        platform::SleepMs(pauseMs);
        for (const ZentDeviceEntry& device : devices.Devices()) {
            if (device->descriptor.SerialNumber() == serial)
                return device;
        }
    }
    return nullptr;
}

void StoreAddress(const NodeMap& features, const Addresses& wanted)
{
    features.FindNodeAs<BooleanNode>("GevCurrentIPConfigurationPersistentIP").SetValue(wanted.address != 0);
    SetAddress(features, "GevPersistentIPAddress", wanted.address);
    SetAddress(features, "GevPersistentSubnetMask", wanted.mask);
    SetAddress(features, "GevPersistentDefaultGateway", wanted.gateway);
    features.FindNodeAs<CommandNode>("DeviceReset").Execute(); // it starts with them
}

Addresses ReadAddress(const DeviceList& devices, const Camera& camera)
{
    if (camera.IsOutOfReach()) {
        const auto lock = devices.LockSelector();
        const auto interface = SelectOnInterface(camera.listed->descriptor);
        if (!interface)
            return {};
        return {GetAddress(*interface, "GevDeviceIPAddress"), GetAddress(*interface, "GevDeviceSubnetMask"),
                0};
    }
    const NodeMap features = camera.Features(DeviceAccessType::ReadOnly);
    if (!features.FindNodeAs<BooleanNode>("GevCurrentIPConfigurationPersistentIP").Value())
        return {};
    return {GetAddress(features, "GevPersistentIPAddress"), GetAddress(features, "GevPersistentSubnetMask"),
            GetAddress(features, "GevPersistentDefaultGateway")};
}

uint32_t KindOf(const Camera& camera)
{
    constexpr uint32_t storesAddress = 1, usesDhcp = 2;
    const std::string type =
        camera.open ? camera.open->CoreDevice().TLType() : camera.listed->descriptor.TLType();
    return BoardTypeFromTransportLayer(type) == board::kZentGigE ? storesAddress | usesDhcp : 0;
}

NtStatus Execute(DeviceList& devices, Camera camera, uint32_t command, Addresses& data)
{
    const auto dhcp = [&](DeviceAccessType access) {
        return camera.Features(access).FindNodeAs<BooleanNode>("GevCurrentIPConfigurationDHCP");
    };
    switch (command) {
    case GetKind:
        data.address = KindOf(camera);
        break;
    case SetPersistentAddress:
        if (camera.IsOutOfReach()) {
            const std::string serial = camera.listed->descriptor.SerialNumber();
            ForceAddress(devices, camera.listed, data);
            camera.listed = WaitForReturn(devices, serial);
            if (!camera.listed)
                return kStatusNoSuchDevice;
        }
        StoreAddress(camera.Features(DeviceAccessType::Control), data);
        break;
    case SetDhcp:
        dhcp(DeviceAccessType::Control).SetValue(data.address & 1);
        break;
    case GetPersistentAddress:
        data = ReadAddress(devices, camera);
        break;
    case GetDhcp:
        data.address = dhcp(DeviceAccessType::ReadOnly).Value();
        break;
    }
    return kStatusSuccess;
}

}

NtStatus ConfigureGigEAddress(DeviceList& devices, std::span<uint8_t> request)
{
    constexpr size_t overhead = sizeof(IpConfigurationHeader) + ConfigurationHeader::kTail;
    if (request.size() < overhead)
        return kStatusInvalidParameter;
    auto header = devicedriver::Load<IpConfigurationHeader>(request);
    Camera camera = FindCamera(devices, header);
    const size_t size = DataSize(header.command);
    if (request.size() < overhead + size) {
        header.status = kStatusInvalidParameter;
    } else {
        Addresses data{};
        uint8_t* const body = request.data() + sizeof header;
        std::memcpy(&data, body, size);
        try {
            header.status = Execute(devices, std::move(camera), header.command, data);
            std::memcpy(body, &data, size);
        } catch (const std::exception&) {
            TellSlip();
            header.status = kStatusIoError;
        }
    }
    std::memcpy(request.data(), &header, sizeof header);
    return header.status;
}

}
