/*
 * Keeps a tree of opened systems, their interfaces and the cameras behind them, and turns the
 * SDK's found and lost callbacks into ordered notices. Those callbacks append to a queue beside
 * each system or interface; Update lets the SDK search, drains the queues into the tree and
 * gathers the differences in Changes. It then publishes copies of the lists and tells the
 * listeners. Reset empties the same tree, and m_updateMutex keeps the two apart.
 */
#include "zent/device_manager.h"

#include "base/errors.h"
#include "zent/exceptions.h"

#include <algorithm>
#include <future>
#include <optional>
#include <utility>

namespace zent {

using namespace zent::core;

namespace {

std::mutex instanceMutex;
std::weak_ptr<ZentDeviceManager> instance;

// What the SDK's callbacks have told since the last update. They do no more than this, so they need none of
// the manager's locks.
template <class Descriptor>
class Reports
{
public:
    struct Report
    {
        std::string id;
        std::optional<Descriptor> found; // none: lost
    };

    auto OnFound()
    {
        // The callback holds the address of this object, which must therefore stay where it is and
        // outlive the registration.
        return [this](const Descriptor& descriptor) { Add({descriptor.ID(), descriptor}); };
    }

    auto OnLost()
    {
        return [this](const std::string& id) { Add({id, std::nullopt}); };
    }

    std::vector<Report> Take()
    {
        const std::lock_guard lock(m_mutex);
        // Reports that arrive while the caller works through these wait for the next call. Their
        // order is kept, since found then lost means something else than lost then found.
        return std::exchange(m_reports, {});
    }

    void Add(Report report)
    {
        const std::lock_guard lock(m_mutex);
        m_reports.push_back(std::move(report));
    }

private:
    std::mutex m_mutex;
    std::vector<Report> m_reports;
};

// Of one kind of module in one update.
template <class Item>
struct Turnover
{
    std::vector<Item> found;
    std::vector<std::string> lost;

    // What came and went between two updates has never been.
    void Lose(const std::string& key)
    {
        // Nothing erased means that listeners know the key from an earlier update. Say A is known
        // and is reported lost, found, lost: the first Lose puts A in lost, the second takes the
        // new A out of found again, and listeners hear of one loss.
        if (!std::erase_if(found, [&](const Item& item) { return item.Key() == key; }))
            lost.push_back(key);
    }

    bool IsBack(const std::string& key) const { return std::ranges::count(found, key, &Item::Key) != 0; }

    // Listeners know things by their keys: the old one must go before a new one of the same key comes.
    void Tell(const CallbackList<Item>& onFound, const CallbackList<std::string>& onLost) const
    {
        // With lost = A, B and found = A, C the calls are: lost A, found A, found C, lost B.
        for (const std::string& key : lost) {
            if (IsBack(key))
                onLost.Invoke(key);
        }
        for (const Item& item : found)
            onFound.Invoke(item);
        for (const std::string& key : lost) {
            if (!IsBack(key))
                onLost.Invoke(key);
        }
    }
};

// An update may take its whole time-out, so all run side by side.
void RunSideBySide(const std::vector<std::function<void()>>& tasks)
{
    std::vector<std::future<void>> results;
    // The last task is deferred and runs in this thread at wait(), so three tasks need two new
    // threads and a single one none. The other futures block in their destructors, so the tasks
    // have ended when this returns and may refer to the caller's objects.
    for (const auto& task : tasks)
        results.push_back(std::async(&task == &tasks.back() ? std::launch::deferred : std::launch::async,
                                     [&task] { Attempt(task); }));
    if (!results.empty())
        results.back().wait(); // here; the others are waited for as they end
}

}

struct ZentDeviceManager::Changes
{
    std::vector<System> systems;
    Turnover<Interface> interfaces;
    Turnover<DeviceDescriptor> devices;
};

struct ZentDeviceManager::WatchedInterface
{
    WatchedInterface(ZentDeviceManager& manager, const Interface& opened) : interface(opened), id(opened.ID())
    {
        registrations.push_back(interface.RegisterDeviceFoundCallback(reports.OnFound()));
        registrations.push_back(interface.RegisterDeviceLostCallback(reports.OnLost()));
        // These three skip the queue: the listeners run at once, in whichever thread the SDK calls
        // from, during an update or between two.
        registrations.push_back(
            interface.RegisterDeviceReconnectedCallback([&manager](auto& device, auto& information) {
                manager.deviceReconnected.Invoke(device, information);
            }));
        registrations.push_back(interface.RegisterDeviceDisconnectedCallback(
            [&manager](auto& device) { manager.deviceDisconnected.Invoke(device); }));
        registrations.push_back(
            interface.RegisterDeviceListChangedCallback([&manager] { manager.deviceListChanged.Invoke(); }));
    }

    struct Listed
    {
        std::string id;
        DeviceDescriptor descriptor;
    };

    Interface interface;
    std::string id;
    std::vector<Listed> devices;
    Reports<DeviceDescriptor> reports;
    std::vector<CallbackRegistration> registrations; // they end first
};

struct ZentDeviceManager::WatchedSystem
{
    explicit WatchedSystem(const std::string& ctiPath)
        : path(ctiPath), system(ProducerLibrary(ctiPath).System().OpenSystem())
    {
        registrations.push_back(system.RegisterInterfaceFoundCallback(reports.OnFound()));
        registrations.push_back(system.RegisterInterfaceLostCallback(reports.OnLost()));
    }

    std::string path;
    System system;
    // Declared after system, so the interfaces are destroyed before the system they came from. A
    // list, because adding or erasing leaves the other elements at their addresses, which
    // callbacks and tasks hold.
    std::list<WatchedInterface> interfaces;
    Reports<InterfaceDescriptor> reports;
    std::vector<CallbackRegistration> registrations; // they end first
};

class ZentDeviceManager::OpenDevices
{
public:
    void Add(const Device& device)
    {
        Entry entry{device.Lifetime(), device.DisplayName()};
        const std::lock_guard lock(m_mutex);
        DropClosed();
        m_entries.push_back(std::move(entry));
    }

    void CheckNoOpenDevices()
    {
        const std::lock_guard lock(m_mutex);
        DropClosed();
        if (m_entries.empty())
            return;
        std::string message = "Can't reset the device manager while there are devices open. "
                              "The following devices (" +
                              std::to_string(m_entries.size()) + ") are open: ";
        for (const Entry& entry : m_entries)
            message += entry.displayName + ' ';
        throw InternalErrorException(message);
    }

private:
    struct Entry
    {
        std::weak_ptr<const void> lifetime;
        std::string displayName;
    };

    void DropClosed()
    {
        std::erase_if(m_entries, [](const Entry& entry) { return entry.lifetime.expired(); });
    }

    std::mutex m_mutex;
    std::vector<Entry> m_entries;
};

std::shared_ptr<ZentDeviceManager> AcquireZentDeviceManager()
{
    const std::lock_guard lock(instanceMutex);
    auto manager = instance.lock();
    if (!manager)
        instance = manager = std::make_shared<ZentDeviceManager>();
    return manager;
}

std::shared_ptr<ZentDeviceManager> ZentDeviceManager::Instance()
{
    const std::lock_guard lock(instanceMutex);
    if (auto manager = instance.lock())
        return manager;
    throw NotInitializedException("Library is not initialized. Call zent::Library::Initalize() first!");
}

ZentDeviceManager::ZentDeviceManager() : m_openDevices(std::make_shared<OpenDevices>()) {}

ZentDeviceManager::~ZentDeviceManager()
{
    Attempt([this] { Reset(true); }); // when a listener fails, all is closed
}

void ZentDeviceManager::AddProducer(const std::string& ctiPath)
{
    // Takes just the list mutex, so it need not wait for a running update; a path that comes after
    // OpenProducers has taken its batch is left to the next one.
    const std::lock_guard lock(m_listMutex);
    m_pendingProducerPaths.push_back(ctiPath);
}

std::vector<Interface> ZentDeviceManager::Interfaces() const
{
    const std::lock_guard lock(m_listMutex);
    return m_interfaces;
}

std::vector<DeviceDescriptor> ZentDeviceManager::Devices() const
{
    const std::lock_guard lock(m_listMutex);
    return m_devices;
}

void ZentDeviceManager::Update()
{
    // Still held in Notify, and std::mutex is not recursive: a listener that called Update or
    // Reset would lock it a second time. Interfaces() and Devices() use the other mutex, which
    // this thread has released by then.
    const std::lock_guard lock(m_updateMutex);
    Changes changes;
    OpenProducers(changes);

    std::vector<std::function<void()>> tasks;
    for (WatchedSystem& watched : m_systems)
        tasks.push_back([&] { watched.system.UpdateInterfaces(systemUpdateTimeout); });
    // The time-outs of one round overlap. With the defaults, three systems of two interfaces each
    // take up to about 100 + 300 = 400 ms instead of 3 * 100 + 6 * 300 = 2100 ms.
    RunSideBySide(std::exchange(tasks, {}));

    for (WatchedSystem& system : m_systems) {
        // A system's interface list is settled before tasks refer to its elements, and an
        // interface found just now is asked for its cameras in the same update.
        TakeInterfaceReports(system, changes);
        for (WatchedInterface& watched : system.interfaces)
            tasks.push_back([&] { watched.interface.UpdateDevices(interfaceUpdateTimeout); });
    }
    RunSideBySide(std::exchange(tasks, {}));

    for (WatchedSystem& system : m_systems) {
        for (WatchedInterface& interface : system.interfaces)
            TakeDeviceReports(interface, changes);
    }
    // Comes before the notices, so that a listener that asks for the lists finds the state it is
    // being told about.
    PublishLists();
    Notify(changes);
}

void ZentDeviceManager::OpenProducers(Changes& changes)
{
    std::vector<std::string> paths;
    {
        // The paths are taken out under the lock and opened without it, so that readers of the
        // lists need not wait while producers load.
        const std::lock_guard lock(m_listMutex);
        paths.swap(m_pendingProducerPaths);
    }
    for (const std::string& path : paths) {
        if (std::ranges::count(m_systems, path, &WatchedSystem::path))
            continue;
        try {
            changes.systems.push_back(m_systems.emplace_back(path).system);
        } catch (const NotInitializedException&) {
            // Concerns the whole library rather than one producer, so the caller must hear of it.
            // This handler has to stand before the one for the base class.
            throw;
        } catch (const Exception&) {
            // The other producers may work.
        }
    }
}

// What is reported found a second time has been away, too.
void ZentDeviceManager::TakeInterfaceReports(WatchedSystem& system, Changes& changes)
{
    for (const auto& [id, found] : system.reports.Take()) {
        const auto known = std::ranges::find(system.interfaces, id, &WatchedInterface::id);
        if (known != system.interfaces.end()) {
            // The cameras go with their interface, and their keys must be read before erase
            // destroys the entries. If the interface is back, its new entry starts without
            // cameras, and those found again in this update are told as lost, then found.
            for (const auto& device : known->devices)
                changes.devices.Lose(device.descriptor.Key());
            changes.interfaces.Lose(known->interface.Key());
            system.interfaces.erase(known);
        }
        if (found && !WatchInterface(system, *found, changes))
            system.reports.Add({id, found}); // the next update tries again
    }
}

bool ZentDeviceManager::WatchInterface(WatchedSystem& system, const InterfaceDescriptor& descriptor,
                                       Changes& changes)
{
    try {
        const WatchedInterface& watched = system.interfaces.emplace_back(*this, descriptor.OpenInterface());
        changes.interfaces.found.push_back(watched.interface);
        return true;
    } catch (const Exception&) {
        return false; // the other interfaces may work
    }
}

void ZentDeviceManager::TakeDeviceReports(WatchedInterface& interface, Changes& changes)
{
    for (const auto& [id, found] : interface.reports.Take()) {
        const auto known = std::ranges::find(interface.devices, id, &WatchedInterface::Listed::id);
        if (known != interface.devices.end()) {
            changes.devices.Lose(known->descriptor.Key());
            interface.devices.erase(known);
        }
        if (found) {
            // Holds the registry itself and not the manager, so that a camera can still be entered
            // there when the manager has gone.
            found->DeviceOpenedCallbacks().Add([open = m_openDevices](auto& device) { open->Add(device); });
            interface.devices.push_back({id, *found});
            changes.devices.found.push_back(*found);
        }
    }
}

// Others read copies, so that they need not wait for an update.
void ZentDeviceManager::PublishLists()
{
    std::vector<Interface> interfaces;
    std::vector<DeviceDescriptor> devices;
    for (const WatchedSystem& system : m_systems) {
        for (const WatchedInterface& watched : system.interfaces) {
            interfaces.push_back(watched.interface);
            for (const auto& device : watched.devices)
                devices.push_back(device.descriptor);
        }
    }
    // The new lists were built without the lock, so readers are held up by two swaps. The old
    // contents are released after the lock, as the vectors were declared before it.
    const std::lock_guard lock(m_listMutex);
    m_interfaces.swap(interfaces);
    m_devices.swap(devices);
}

void ZentDeviceManager::Notify(const Changes& changes)
{
    for (const System& system : changes.systems)
        systemFound.Invoke(system);
    // Interfaces are told in full before cameras, so a new camera follows its interface. A lost
    // interface is likewise named before its cameras, whereas Reset names the cameras first.
    changes.interfaces.Tell(interfaceFound, interfaceLost);
    changes.devices.Tell(deviceFound, deviceLost);
}

void ZentDeviceManager::Reset(bool force)
{
    const std::lock_guard updateLock(m_updateMutex);
    // Checked before anything changes: if it throws, the manager is as it was.
    if (!force)
        m_openDevices->CheckNoOpenDevices();

    const std::vector<Interface> interfaces = Interfaces();
    const std::vector<DeviceDescriptor> devices = Devices();
    m_systems.clear();
    PublishLists();
    {
        const std::lock_guard lock(m_listMutex);
        // Paths not yet opened are dropped as well, so producers must be added anew after a reset.
        m_pendingProducerPaths.clear();
    }
    for (const DeviceDescriptor& device : devices)
        deviceLost.Invoke(device.Key());
    for (const Interface& interface : interfaces)
        interfaceLost.Invoke(interface.Key());
}

}
