// The SDK's cameras with the numbers that the library knows them by.
#pragma once

#include "zent/device_manager.h"
#include "zent/library.h"

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

namespace virtual_device::zent {

using MacAddress = std::array<uint8_t, 6>; // in the order in which it is written

MacAddress ToMacAddress(int64_t value); // of a feature

// A camera in the list. Whoever holds it keeps the SDK initialised.
struct ZentDeviceDescriptor
{
    std::shared_ptr<const ::zent::LibraryUse> library;
    ::zent::core::DeviceDescriptor descriptor;
    std::array<uint8_t, 16> uuid;         // new whenever the camera appears
    uint32_t index = 1;                   // the camera's own number; free again when it is gone
    std::atomic<uint32_t> cameraId = 255; // from its user-defined name
    ::zent::core::CallbackRegistration informationChanged = {};
};
using ZentDeviceEntry = std::shared_ptr<ZentDeviceDescriptor>;

// The identifier that a camera's user-defined name gives it: 1 to 255, the latter without a number.
uint32_t CameraIdOfName(const std::string& userDefinedName);

// Lists the maker's cameras for as long as it lives; the device manager is its own meanwhile.
class DeviceList
{
public:
    // Looks for cameras once before it returns. onChange is called on any thread when cameras come, go or
    // tell something new of themselves; also after the end of the list, if somebody still has an entry.
    DeviceList(std::shared_ptr<const ::zent::LibraryUse> library, std::function<void()> onChange);
    ~DeviceList();
    DeviceList(const DeviceList&) = delete;

    uint32_t Count() const;
    std::vector<ZentDeviceEntry> Devices() const;            // by index
    ZentDeviceEntry FindDeviceByIndex(uint32_t index) const; // std::out_of_range without one, as the next
    ZentDeviceEntry FindDeviceByMac(const MacAddress& address) const;

    void Update(); // looks for cameras now; a thread does so every second

    // Some camera didn't answer when the list was told: it shall be asked for again, soon.
    void TellAgain() { m_tellsAgain = true; }

    // An interface tells of one camera at a time. Whoever selects one holds this until he has read all.
    [[nodiscard]] std::unique_lock<std::mutex> LockSelector() const
    {
        return std::unique_lock(m_selectorMutex);
    }

private:
    void OnDeviceFound(const ::zent::core::DeviceDescriptor& device);
    void OnDeviceLost(const std::string& key);
    void Add(const ::zent::core::DeviceDescriptor& device);
    void KeepUpdating(const std::stop_token& stop);

    const std::shared_ptr<const ::zent::LibraryUse> m_library;
    const std::function<void()> m_onChange;
    const std::shared_ptr<::zent::ZentDeviceManager> m_manager = ::zent::AcquireZentDeviceManager();
    uint32_t m_foundCallback = 0, m_lostCallback = 0;

    mutable std::mutex m_selectorMutex; // also for updates, which come before the next
    mutable std::mutex m_devicesMutex;
    std::map<uint32_t, ZentDeviceEntry> m_devices;
    std::vector<::zent::core::DeviceDescriptor> m_silent; // found, but they haven't told who they are
    std::atomic<bool> m_tellsAgain = false;

    std::jthread m_updates;
};

// Selects one of an interface's cameras after the other until one is the wanted. It stays selected.
template <class Test>
bool SelectCamera(const ::zent::core::NodeMap& interface, Test isWanted)
{
    using ::zent::core::nodes::IntegerNode;
    const int64_t count = interface.FindNodeAs<IntegerNode>("DeviceCount").Value();
    const auto selector = interface.FindNodeAs<IntegerNode>("DeviceSelector");
    for (int64_t position = 0; position < count; ++position) {
        selector.SetValue(position);
        if (isWanted())
            return true;
    }
    return false;
}

}
