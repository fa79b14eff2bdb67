// Finds the SDK's cameras: it keeps producers, systems and interfaces open, and tells who comes and goes.
#pragma once

#include "zent/device.h"

#include <atomic>
#include <list>
#include <mutex>

namespace zent {

class ZentDeviceManager
{
public:
    ZentDeviceManager();
    ~ZentDeviceManager();

    static std::shared_ptr<ZentDeviceManager> Instance(); // NotInitializedException while nobody uses it

    // The next update opens the file, once; one that fails is not tried again.
    void AddProducer(const std::string& ctiPath);

    // Asks all systems, then all interfaces; cameras behind a new producer are found at once. A system or
    // interface that fails is passed over.
    void Update();

    // Closes everything and reports all lost. Unless forced, it throws while cameras are open.
    void Reset(bool force);

    std::vector<core::Interface> Interfaces() const;
    std::vector<core::DeviceDescriptor> Devices() const;

    std::atomic<uint64_t> systemUpdateTimeout = 100; // milliseconds
    std::atomic<uint64_t> interfaceUpdateTimeout = 300;

    // Update (in this order) and Reset call these, and must not be called from them. What is lost is named by
    // its key; if it is back already, its loss is told first.
    core::CallbackList<core::System> systemFound;
    core::CallbackList<core::Interface> interfaceFound;
    core::CallbackList<std::string> interfaceLost;
    core::CallbackList<core::DeviceDescriptor> deviceFound;
    core::CallbackList<std::string> deviceLost;

    // The SDK calls these at any time.
    core::CallbackList<core::DeviceDescriptor> deviceDisconnected;
    core::CallbackList<core::DeviceDescriptor, core::DeviceReconnectInformation> deviceReconnected;
    core::CallbackList<> deviceListChanged;

private:
    struct WatchedSystem;
    struct WatchedInterface;
    struct Changes;
    class OpenDevices;

    void OpenProducers(Changes& changes);
    void TakeInterfaceReports(WatchedSystem& system, Changes& changes);
    bool WatchInterface(WatchedSystem& system, const core::InterfaceDescriptor& descriptor, Changes& changes);
    void TakeDeviceReports(WatchedInterface& interface, Changes& changes);
    void PublishLists();
    void Notify(const Changes& changes);

    std::mutex m_updateMutex; // for the whole of an update or reset
    std::list<WatchedSystem> m_systems;

    mutable std::mutex m_listMutex; // for these three
    std::vector<std::string> m_pendingProducerPaths;
    std::vector<core::Interface> m_interfaces;
    std::vector<core::DeviceDescriptor> m_devices;

    std::shared_ptr<OpenDevices> m_openDevices; // descriptors that outlive the manager share it
};

// The one manager of the process, which lives until its last user lets go.
std::shared_ptr<ZentDeviceManager> AcquireZentDeviceManager();

}
