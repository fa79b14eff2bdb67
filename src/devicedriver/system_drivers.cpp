/*
 * Keeps one driver for each of four technologies, counts its users, and gathers the cameras of
 * several technologies into one list. Queries such as ListCameras open the drivers of their mask,
 * ask them in table order and close them again, while StartListeners holds them open until
 * StopListeners. The technologies and driver pointers are set once in the constructor, so ForEach
 * reads them without a lock. m_mutex guards opening and closing; it is not recursive, so nobody
 * may hold it when calling OpenDrivers or CloseDrivers.
 */
#include "devicedriver/system_drivers.h"

#include "base/return_codes.h"

#include <algorithm>
#include <cstddef>
#include <span>
#include <stdexcept>
#include <vector>

namespace devicedriver {
namespace {

struct LongestList
{
    static constexpr uint32_t kRoom = 127;
    // 4 + 127 * 112 = 14228 bytes, which is exactly 3557 words.
    static constexpr uint32_t kBytes = offsetof(CameraListRecord, cameras) + kRoom * sizeof(CameraInfoRecord);

    LongestList() { record.cameraCount = kRoom; }

    // The count of an answer tells all cameras, also those that there was no room for.
    std::span<const CameraInfoRecord> Cameras() const
    {
        return {record.cameras, std::min(record.cameraCount, kRoom)};
    }

    // Must stay above record, which is bound to this memory as the members are initialised in
    // order. A copy of the struct would still refer to the first one's words.
    std::vector<uint32_t> words = std::vector<uint32_t>(kBytes / sizeof(uint32_t));
    CameraListRecord& record = *reinterpret_cast<CameraListRecord*>(words.data());
};

thread_local std::atomic<int> callsOfThisThread = 0; // atomic for the handlers of signals

// A count and not a flag, because calls nest: ListCameras without room calls CountCameras, which
// calls OpenDrivers, and the thread stays busy until the outermost one returns.
struct BusyThread
{
    BusyThread() { ++callsOfThisThread; }
    ~BusyThread() { --callsOfThisThread; }
    BusyThread(const BusyThread&) = delete;
};

}

SystemDriverMap& SystemDrivers()
{
    static SystemDriverMap& map = *new SystemDriverMap;
    return map;
}

SystemDriverMap::SystemDriverMap()
{
    constexpr Technology all[] = {Usb, GigE, PassiveMulticast, Zent};
    for (size_t i = 0; i < m_entries.size(); ++i) {
        m_entries[i].technology = all[i];
        m_entries[i].driver = CreateSystemDriver(all[i]);
    }
}

template <class Work>
void SystemDriverMap::ForEach(uint32_t mask, Work work)
{
    for (Entry& entry : m_entries) {
        if (entry.technology & mask && entry.driver)
            work(entry);
    }
}

bool SystemDriverMap::IsBusyOnThisThread()
{
    return callsOfThisThread > 0;
}

bool SystemDriverMap::OpenDrivers(uint32_t mask)
{
    const BusyThread busy;
    const std::lock_guard lock(m_mutex);
    ForEach(mask, [](Entry& entry) {
        ++entry.users;
        if (entry.driver->IsOpen()) // not even with other users: it may have been released
            return;
        // One that is not installed stays counted, and has no cameras.
        const NtStatus status = entry.driver->Open();
        if (status != kStatusSuccess && status != kStatusNoSuchDevice)
            --entry.users;
    });
    return true;
}

void SystemDriverMap::CloseDrivers(uint32_t mask)
{
    const BusyThread busy;
    const std::lock_guard lock(m_mutex);
    ForEach(mask, [](Entry& entry) {
        // Only the last user closes, and the driver may already be closed by ReleaseIfEmpty.
        if (entry.users > 0 && --entry.users == 0 && entry.driver->IsOpen())
            entry.driver->Close();
    });
}

// Leaves the count of users alone, so the next OpenDrivers must look at the driver itself to
// notice that it has to be opened again.
bool SystemDriverMap::ReleaseIfEmpty(CSystemDriver& driver)
{
    const std::lock_guard lock(m_mutex);
    if (driver.GetDeviceCount() != 0)
        return false;
    driver.Close();
    return true;
}

bool SystemDriverMap::Reopen(CSystemDriver& driver)
{
    const std::lock_guard lock(m_mutex);
    return driver.IsOpen() || driver.Open() == kStatusSuccess;
}

// Takes exactly one bit: a combination matches no entry and throws. The result is null for a
// technology without a driver.
std::shared_ptr<CSystemDriver> SystemDriverMap::GetDriver(uint32_t technologyBit)
{
    const auto entry = std::ranges::find(m_entries, technologyBit, &Entry::technology);
    if (entry == m_entries.end())
        throw std::out_of_range("invalid map<K, T> key");
    return entry->driver;
}

uint32_t SystemDriverMap::CountCameras(uint32_t mask)
{
    const BusyThread busy;
    uint32_t count = 0;
    OpenDrivers(mask);
    ForEach(mask, [&](Entry& entry) { count += entry.driver->GetDeviceCount(); });
    CloseDrivers(mask);
    return count;
}

void SystemDriverMap::ListCameras(CameraListRecord* list, uint32_t mask)
{
    const BusyThread busy;
    const uint32_t room = list->cameraCount;
    if (room == 0) {
        list->cameraCount = CountCameras(mask);
        return;
    }
    uint32_t count = 0;
    LongestList found;
    OpenDrivers(mask);
    ForEach(mask, [&](Entry& entry) {
        // The previous driver's answer has overwritten the count, so the room is set anew for
        // each.
        found.record.cameraCount = LongestList::kRoom;
        uint32_t answered = LongestList::kBytes;
        if (entry.driver->GetDeviceList(&found.record, &answered) != kStatusSuccess)
            return;
        const auto cameras = found.Cameras();
        // With room for 5 and drivers that report 3 and 4 cameras, this copies 3, then min(5 - 3,
        // 4) = 2, and the list's count becomes 7. Without the test, room - count would wrap round
        // once count exceeds room.
        if (count < room)
            std::copy_n(cameras.begin(), std::min<size_t>(room - count, cameras.size()),
                        list->cameras + count);
        count += found.record.cameraCount;
    });
    CloseDrivers(mask);
    list->cameraCount = count;
}

std::vector<CameraInfoRecord> SystemDriverMap::ListCameras(uint32_t mask)
{
    LongestList list;
    ListCameras(&list.record, mask);
    const auto cameras = list.Cameras();
    return {cameras.begin(), cameras.end()};
}

int SystemDriverMap::FindCameraListEntry(uint32_t deviceId, CameraInfoRecord* camera)
{
    for (const CameraInfoRecord& listed : ListCameras(TechnologyOfDeviceId(deviceId))) {
        if (listed.deviceId != deviceId)
            continue;
        *camera = listed;
        return kSuccess;
    }
    return kFailure;
}

void SystemDriverMap::StartListeners(uint32_t mask)
{
    const BusyThread busy;
    OpenDrivers(mask);
    // Collects the technologies whose listener did start, so that an exception stops just these
    // before the drivers are given back.
    uint32_t started = 0;
    try {
        ForEach(mask, [&](Entry& entry) {
            entry.driver->listener.Start();
            started |= entry.technology;
        });
    } catch (...) {
        ForEach(started, [](Entry& entry) { entry.driver->listener.Stop(false); });
        CloseDrivers(mask);
        throw;
    }
}

void SystemDriverMap::StopListeners(uint32_t mask, bool wait)
{
    const BusyThread busy;
    ForEach(mask, [&](Entry& entry) { entry.driver->listener.Stop(wait); });
    CloseDrivers(mask);
}

void SystemDriverMap::SignalListeners()
{
    ForEach(AllTechnologies, [](Entry& entry) { entry.driver->listener.Signal(); });
}

void SystemDriverMap::HandleDeviceChange()
{
    if (onDeviceChange)
        onDeviceChange();
}

void SystemDriverMap::Shutdown()
{
    // Comes before the lock: a listener may be waiting for m_mutex in ReleaseIfEmpty or Reopen,
    // and joining it with the mutex held would never end.
    ForEach(AllTechnologies, [](Entry& entry) { entry.driver->listener.End(); });
    const std::lock_guard lock(m_mutex);
    ForEach(AllTechnologies, [](Entry& entry) {
        entry.users = 0;
        while (entry.driver->IsOpen())
            entry.driver->Close();
        entry.driver->Shutdown();
    });
}

}
