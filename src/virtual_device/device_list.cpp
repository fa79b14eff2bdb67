/*
 * Keeps a map of the ORX cameras that the SDK's device manager reports, and answers lookups from
 * it. A thread calls Update about every second; the manager's callbacks go to OnDeviceFound and
 * OnDeviceLost, which change the map and then call onChange. A camera that fails while it is asked
 * who it is waits in m_silent until the next Update asks it again. m_selectorMutex covers updates
 * and the selecting of cameras on an interface, m_devicesMutex the map and the silent cameras.
 * Code that needs both takes m_selectorMutex first.
 */
#include "virtual_device/device_list.h"

#include "base/errors.h"
#include "virtual_device/insist.h"
#include "zent/exceptions.h"

#include <algorithm>
#include <cctype>
#include <chrono>
#include <random>
#include <stdexcept>
#include <string_view>
#include <utility>

namespace virtual_device::zent {

using namespace ::zent::core;
using ::zent::core::nodes::IntegerNode;
using ::zent::core::nodes::StringNode;

namespace {

constexpr std::string_view kMaker = "ORX"; // other makers' cameras are not ours to list
constexpr std::chrono::seconds kUpdatePeriod(1);

std::array<uint8_t, 16> RandomUuid()
{
    std::random_device random;
    std::array<uint8_t, 16> uuid;
    std::ranges::generate(uuid, [&] { return static_cast<uint8_t>(random()); });
    uuid[6] = (uuid[6] & 0x0F) | 0x40; // version 4
    uuid[8] = (uuid[8] & 0x3F) | 0x80; // RFC 4122
    return uuid;
}

// The maker's producer files by their names in lower case. Of equal names the last one counts.
std::map<std::string, std::string> FindMakersProducers()
{
    std::map<std::string, std::string> paths;
    for (const std::string& path : ::zent::EnvironmentInspector::CTIPaths()) {
        try {
            const SystemDescriptor system = ProducerLibrary(path).System();
            if (!system.VendorName().starts_with(kMaker))
                continue;
            std::string name = system.CTIFileName();
            // RegisterProducers looks the names up in lower case, so the spelling on the disk
            // doesn't matter.
            std::ranges::transform(name, name.begin(),
                                   [](unsigned char letter) { return std::tolower(letter); });
            paths[name] = system.CTIFullPath();
        } catch (const Exception&) {
            // The other files may work.
        }
    }
    return paths;
}

// Adds at most one producer for each transport. With orx_gevgentl.cti and orx_gevgentlk.cti both
// there, the first is added and the break passes over the second; the latter counts only when the
// former is missing.
void RegisterProducers(::zent::ZentDeviceManager& manager)
{
    const auto producers = FindMakersProducers();
    for (const std::string transport : {"gev", "u3v"}) {
        for (const char* ending : {"gentl.cti", "gentlk.cti"}) {
            const auto found = producers.find("orx_" + transport + ending);
            if (found == producers.end())
                continue;
            manager.AddProducer(found->second);
            break;
        }
    }
}

}

// Takes the lowest 48 bits, the highest byte first: 0x112233445566 gives 11 first, then after the
// shift by 8 the cast keeps 22, and so on to 66. Bits above the 48 are cut off by the cast.
MacAddress ToMacAddress(int64_t value)
{
    MacAddress address;
    for (uint8_t& byte : address) {
        byte = static_cast<uint8_t>(value >> 40);
        value <<= 8;
    }
    return address;
}

uint32_t CameraIdOfName(const std::string& userDefinedName)
{
    constexpr uint32_t none = 255;
    const auto isDigit = [](unsigned char letter) { return std::isdigit(letter) != 0; };
    if (userDefinedName.empty() || !std::ranges::all_of(userDefinedName, isDigit))
        return none;
    uint32_t id = 0;
    // The cap at each digit keeps a long name from overflowing: "300" goes 3, 30, 255, and any
    // further digit leaves it at 255. "007" gives 7, and "0" is raised to 1 at the end.
    for (const char digit : userDefinedName)
        id = std::min(id * 10 + static_cast<uint32_t>(digit - '0'), none);
    return std::max(id, 1u);
}

DeviceList::DeviceList(std::shared_ptr<const ::zent::LibraryUse> library, std::function<void()> onChange)
    : m_library(std::move(library)), m_onChange(std::move(onChange))
{
    try {
        m_manager->Reset(false);
        m_manager->systemUpdateTimeout = m_manager->interfaceUpdateTimeout = 100;
        RegisterProducers(*m_manager);
        // Both callbacks are in place before the first Update, so that nothing it finds goes
        // unreported.
        m_foundCallback = m_manager->deviceFound.Add([this](auto& device) { OnDeviceFound(device); });
        m_lostCallback = m_manager->deviceLost.Add([this](auto& key) { OnDeviceLost(key); });
        Update();
        // Starts last, because the thread uses the manager, the callbacks and the lists that the
        // lines above prepare.
        m_updates = std::jthread([this](const std::stop_token& stop) { KeepUpdating(stop); });
    } catch (const std::exception&) {
        TellSlip(); // a list without cameras serves the library as well, and the other technologies go on
    }
}

DeviceList::~DeviceList()
{
    // Assigning an empty jthread requests the stop and joins, so the thread is in no Update while
    // the callbacks are removed and the manager is reset.
    m_updates = {}; // ends it
    Attempt([&] {
        m_manager->deviceFound.Remove(m_foundCallback);
        m_manager->deviceLost.Remove(m_lostCallback);
        m_manager->Reset(true); // else its next user does it
    });
}

void DeviceList::Update()
{
    const std::lock_guard lock(m_selectorMutex);
    std::vector<DeviceDescriptor> silent;
    {
        const std::lock_guard devicesLock(m_devicesMutex);
        // Taken out as a whole, since OnDeviceFound locks m_devicesMutex itself and puts a camera
        // that is still silent back into m_silent.
        silent.swap(m_silent);
    }
    for (const DeviceDescriptor& device : silent)
        OnDeviceFound(device);
    // Reads and clears in one step: a TellAgain that arrives during onChange stays set for the
    // next round.
    if (m_tellsAgain.exchange(false))
        m_onChange();
    Attempt([&] { m_manager->Update(); }); // the next one may succeed
}

void DeviceList::KeepUpdating(const std::stop_token& stop)
{
    std::mutex mutex;
    std::condition_variable_any pause;
    std::unique_lock lock(mutex);
    // Only the stop token wakes this early; nobody notifies it, and the mutex is there just
    // because the wait needs one. A full period without a stop gives false and runs one more
    // Update.
    while (!pause.wait_for(lock, stop, kUpdatePeriod, [&] { return stop.stop_requested(); }))
        Guarded([this] { Update(); });
}

void DeviceList::OnDeviceFound(const DeviceDescriptor& device)
{
    bool isMakers = false;
    // Other makers' cameras end as known but not the maker's, and are dropped. Add puts the entry
    // into the map as its last step, so a failure before that leaves none behind.
    const bool isKnown = Insist([&] {
        isMakers = device.VendorName().starts_with(kMaker);
        if (isMakers)
            Add(device);
    });
    if (!isKnown) {
        const std::lock_guard lock(m_devicesMutex);
        m_silent.push_back(device);
    } else if (isMakers)
        m_onChange();
}

void DeviceList::Add(const DeviceDescriptor& device)
{
    auto entry = std::make_shared<ZentDeviceDescriptor>(m_library, device, RandomUuid());
    entry->cameraId = CameraIdOfName(device.UserDefinedName());
    // The callback holds a copy of onChange and not the list, as an entry may outlive the list.
    entry->informationChanged =
        device.RegisterInformationChangedCallback([onChange = m_onChange](auto&) { onChange(); });

    const std::lock_guard lock(m_devicesMutex);
    // Finds the lowest free number from 1 on: with 1 and 3 taken the camera gets 2. The lock lasts
    // until the entry is in, or two cameras could choose the same number.
    while (m_devices.contains(entry->index))
        ++entry->index;
    m_devices.emplace(entry->index, entry);
}

void DeviceList::OnDeviceLost(const std::string& key)
{
    ZentDeviceEntry lost; // ends without the lock
    {
        const std::lock_guard lock(m_devicesMutex);
        std::erase_if(m_silent, [&](const auto& device) { return device.Key() == key; });
        const auto found = std::ranges::find_if(
            m_devices, [&](const auto& device) { return device.second->descriptor.Key() == key; });
        // Silent cameras and those of other makers have no entry, so their loss isn't told.
        if (found == m_devices.end())
            return;
        lost = std::move(found->second);
        m_devices.erase(found);
    }
    m_onChange();
}

uint32_t DeviceList::Count() const
{
    const std::lock_guard lock(m_devicesMutex);
    return static_cast<uint32_t>(m_devices.size());
}

std::vector<ZentDeviceEntry> DeviceList::Devices() const
{
    const std::lock_guard lock(m_devicesMutex);
    std::vector<ZentDeviceEntry> devices;
    for (const auto& [index, device] : m_devices)
        devices.push_back(device);
    return devices;
}

ZentDeviceEntry DeviceList::FindDeviceByIndex(uint32_t index) const
{
    const std::lock_guard lock(m_devicesMutex);
    const auto found = m_devices.find(index);
    if (found == m_devices.end())
        throw std::out_of_range("Invalid device id");
    return found->second;
}

// The address is known to the interface and not to the entries, so the serial number links the
// two. The selector lock is held throughout, or an update or another reader could move the
// selector between the reads.
ZentDeviceEntry DeviceList::FindDeviceByMac(const MacAddress& address) const
{
    const auto lock = LockSelector();
    for (const Interface& interface : m_manager->Interfaces()) {
        std::string serial;
        try {
            const NodeMap features = interface.FirstNodeMap();
            const auto cameraAddress = [&] {
                return features.FindNodeAs<IntegerNode>("GevDeviceMACAddress").Value();
            };
            // The selector still stands on the camera that matched, so this serial number is that
            // camera's. Without a match it stays empty, which the loop below takes for none.
            if (SelectCamera(features, [&] { return ToMacAddress(cameraAddress()) == address; }))
                serial = features.FindNodeAs<StringNode>("DeviceSerialNumber").Value();
        } catch (const Exception&) {
            continue; // no network adapter
        }
        for (const ZentDeviceEntry& device : Devices()) {
            if (!serial.empty() && device->descriptor.SerialNumber() == serial)
                return device;
        }
    }
    throw std::out_of_range("Invalid device mac");
}

}
