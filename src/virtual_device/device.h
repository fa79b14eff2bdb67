// An open camera of the SDK: its features, its images, and what only drivers of other cameras are asked.
#pragma once

#include "devicedriver/user_space/remote_event.h"
#include "virtual_device/capture_engine.h"
#include "virtual_device/device_list.h"
#include "virtual_device/output_lines.h"

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace virtual_device::zent {

class Device
{
public:
    explicit Device(ZentDeviceEntry entry); // opens the camera, with the settings that it is to start with
    Device(const Device&) = delete;

    const ZentDeviceDescriptor& Entry() const { return *m_entry; }
    const ::zent::core::Device& CoreDevice() const { return m_core; }
    const ::zent::core::NodeMap& NodeMap() const { return m_nodeMap; } // the camera's features
    const MacAddress& GetMacAddress() const { return m_macAddress; }   // zeros: it has none

    const devicedriver::DeviceEvents& Events() const { return m_events; }
    OutputLines& Lines() { return m_lines; }
    CaptureEngine& Engine() { return m_engine; }

    // The number that the user has given to the camera: 1 to 255.
    uint8_t GetCameraId() const;
    void SetCameraId(uint8_t id);
    BoardEepromRecord GetIdentityBlock() const;

    // The camera's own memory of settings, "Default" or "UserSet0" and so on. A camera without any succeeds.
    bool HasUserSet(const std::string& name) const;
    void LoadUserSet(const std::string& name);
    void SaveUserSet(const std::string& name);
    void LoadInitialUserSet(); // the one that the user has chosen for opening

    void ResetDevice();

private:
    const ZentDeviceEntry m_entry;
    const ::zent::core::Device m_core;
    const ::zent::core::NodeMap m_nodeMap;
    const MacAddress m_macAddress;
    devicedriver::DeviceEvents m_events;
    OutputLines m_lines{m_nodeMap};
    CaptureEngine m_engine;
};

// The open cameras, by their own numbers. Any thread may ask. A camera stays open for as long as its driver
// has it: others may hold it for a call only, or it couldn't be opened again after it was unplugged.
class ZentDeviceMap
{
public:
    std::shared_ptr<Device> Open(ZentDeviceEntry entry); // replaces a camera that had the number
    std::shared_ptr<Device> Find(uint32_t index) const;  // null: not open
    std::shared_ptr<Device> FindByMac(const MacAddress& address) const;

private:
    mutable std::mutex m_mutex;
    std::map<uint32_t, std::weak_ptr<Device>> m_devices;
};

ZentDeviceMap& GetZentDeviceMap();

// The camera that the library knows by this identifier; std::out_of_range when it isn't open.
std::shared_ptr<Device> FindOpenDevice(uint32_t deviceId);

}
