#include "virtual_device/device.h"

#include "base/errors.h"
#include "camera/initial_parameter_set.h"
#include "devicedriver/driver.h"
#include "devicedriver/user_space/records.h"
#include "virtual_device/camera_info.h"
#include "virtual_device/features.h"

#include <algorithm>
#include <stdexcept>
#include <utility>
#include <vector>

namespace virtual_device::zent {
namespace {

// command is "UserSetLoad" or "UserSetSave".
void UseUserSet(const NodeMap& features, const std::string& name, const char* command)
{
    if (!features.HasNodes("UserSetSelector", command))
        return;
    features.FindNodeAs<EnumerationNode>("UserSetSelector").SetCurrentEntry(name);
    features.FindNodeAs<CommandNode>(command).ExecuteAndWait();
}

// The user chooses the settings that cameras start with. Not every camera has them all.
void LoadInitialUserSet(const NodeMap& features)
{
    constexpr const char* kUserSets[] = {"Default", "UserSet0", "UserSet1"}; // by the value of the setting
    for (const char* name : {kUserSets[ReadInitialParameterSetSetting()], kUserSets[0]}) {
        if (Attempt([&] { UseUserSet(features, name, "UserSetLoad"); }))
            return;
    }
}

NodeMap PrepareFeatures(const ::zent::core::Device& camera)
{
    NodeMap features = camera.RemoteDevice().FirstNodeMap();
    LoadInitialUserSet(features);
    return features;
}

MacAddress ReadMacAddress(const NodeMap& features)
{
    try {
        return ToMacAddress(ReadIfReadable<IntegerNode>(features, "GevMACAddress").value_or(0));
    } catch (const std::exception&) {
        return {};
    }
}

}

Device::Device(ZentDeviceEntry entry)
    : m_entry(std::move(entry)),
      m_core(m_entry->descriptor.OpenDevice(::zent::core::DeviceAccessType::Control)),
      m_nodeMap(PrepareFeatures(m_core)),
      m_macAddress(ReadMacAddress(m_nodeMap)),
      m_engine(m_events, m_core, m_nodeMap, m_lines)
{
}

uint8_t Device::GetCameraId() const
{
    return static_cast<uint8_t>(CameraIdOfName(m_core.UserDefinedName()));
}

void Device::SetCameraId(uint8_t id)
{
    m_nodeMap.FindNodeAs<StringNode>("DeviceUserID").SetValue(std::to_string(id));
    m_entry->cameraId = id;
}

BoardEepromRecord Device::GetIdentityBlock() const
{
    constexpr size_t serialDigits = 11;
    BoardEepromRecord record{};
    m_core.SerialNumber().copy(record.serial, serialDigits);
    devicedriver::SetText(record.maker, "Orx GmbH");
    record.cameraId = static_cast<uint8_t>(m_entry->cameraId);
    record.boardType = BoardTypeFromTransportLayer(m_core.TLType());
    return record;
}

bool Device::HasUserSet(const std::string& name) const
{
    const auto selector = FindIfPresent<EnumerationNode>(m_nodeMap, "UserSetSelector");
    return selector && selector->HasEntry(name);
}

void Device::LoadUserSet(const std::string& name)
{
    UseUserSet(m_nodeMap, name, "UserSetLoad");
}

void Device::LoadInitialUserSet()
{
    zent::LoadInitialUserSet(m_nodeMap);
}

void Device::SaveUserSet(const std::string& name)
{
    UseUserSet(m_nodeMap, name, "UserSetSave");
}

void Device::ResetDevice()
{
    m_nodeMap.FindNodeAs<CommandNode>("DeviceReset").Execute();
}

std::shared_ptr<Device> ZentDeviceMap::Open(ZentDeviceEntry entry)
{
    const uint32_t index = entry->index;
    auto device = std::make_shared<Device>(std::move(entry));
    const std::lock_guard lock(m_mutex);
    m_devices[index] = device;
    return device;
}

std::shared_ptr<Device> ZentDeviceMap::Find(uint32_t index) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = m_devices.find(index);
    return found == m_devices.end() ? nullptr : found->second.lock();
}

std::shared_ptr<Device> ZentDeviceMap::FindByMac(const MacAddress& address) const
{
    std::vector<std::shared_ptr<Device>> open; // one that closes meanwhile ends without the lock
    {
        const std::lock_guard lock(m_mutex);
        for (const auto& [index, device] : m_devices)
            open.push_back(device.lock());
    }
    const auto found = std::ranges::find_if(
        open, [&](const auto& device) { return device && device->GetMacAddress() == address; });
    return found == open.end() ? nullptr : *found;
}

ZentDeviceMap& GetZentDeviceMap()
{
    static ZentDeviceMap& map = *new ZentDeviceMap;
    return map;
}

std::shared_ptr<Device> FindOpenDevice(uint32_t deviceId)
{
    using namespace devicedriver;
    if (auto device = GetZentDeviceMap().Find(deviceId - FindTechnology(Zent)->idOffset))
        return device;
    throw std::out_of_range("device not found");
}

}
