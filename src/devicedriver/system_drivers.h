// The system drivers of the process, one for each technology, opened for as long as somebody needs them.
#pragma once

#include "devicedriver/driver.h"

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace devicedriver {

class SystemDriverMap
{
public:
    // The mask is any combination of Technology bits. A driver that is not installed counts as open and has
    // no cameras.
    bool OpenDrivers(uint32_t mask);
    void CloseDrivers(uint32_t mask);

    // For listeners: they let go of a driver without cameras, so that it can be unloaded, and wait for it to
    // come back. Whoever opens the drivers meanwhile sees all cameras nevertheless.
    bool ReleaseIfEmpty(CSystemDriver& driver);
    bool Reopen(CSystemDriver& driver);

    std::shared_ptr<CSystemDriver> GetUsbDriver() { return GetDriver(Usb); }
    std::shared_ptr<CSystemDriver> GetGigEDriver() { return GetDriver(GigE); }
    std::shared_ptr<CSystemDriver> GetPassiveMulticastDriver() { return GetDriver(PassiveMulticast); }
    std::shared_ptr<CSystemDriver> GetZentDriver() { return GetDriver(Zent); }
    std::shared_ptr<CSystemDriver> GetDriver(uint32_t technologyBit); // throws std::out_of_range

    // Cameras of all technologies in the mask; opens and closes their drivers. The list's count is its room
    // before, and afterwards the number of cameras, which may be more than there was room for.
    uint32_t CountCameras(uint32_t mask);
    void ListCameras(CameraListRecord* list, uint32_t mask);
    std::vector<CameraInfoRecord> ListCameras(uint32_t mask);             // the first 127
    int FindCameraListEntry(uint32_t deviceId, CameraInfoRecord* camera); // -1: not there

    // Listeners for changes; each start also holds the technology's driver open.
    void StartListeners(uint32_t mask);
    void StopListeners(uint32_t mask, bool wait);
    void SignalListeners();

    // What a listener calls, on its own thread, when cameras may have come or gone. The library sets it
    // before it starts the first listener.
    std::function<void()> onDeviceChange;
    void HandleDeviceChange();

    // The end of the library: joins all listeners, then closes all drivers.
    void Shutdown();

    // This thread is in the middle of a call here, which may hold locks: it was interrupted by a signal.
    static bool IsBusyOnThisThread();

private:
    friend SystemDriverMap& SystemDrivers();
    SystemDriverMap();
    ~SystemDriverMap() = delete;

    struct Entry
    {
        Technology technology;
        std::shared_ptr<CSystemDriver> driver; // null: not in this build
        std::atomic<int> users{0};
    };

    template <class Work>
    void ForEach(uint32_t mask, Work work);

    std::array<Entry, 4> m_entries;
    std::mutex m_mutex;
};

SystemDriverMap& SystemDrivers(); // the only one; made at the first call, never destroyed

}
