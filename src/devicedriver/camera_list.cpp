/*
 * Keeps one list of cameras for the process and brings it in line with what the system drivers
 * report. A refresh compares the old list with a new enumeration, collects events, replaces the
 * entries that nobody has opened and signals at the end. Entries of open cameras stay, even while
 * the camera is gone. FindGoneCameras and FindReattachableCameras hand such entries out for work
 * and mark them until ClearEntryFlags takes the mark away. One mutex guards the list and the event
 * handler.
 */
#include "devicedriver/camera_list.h"

#include "devicedriver/network_requests.h"
#include "devicedriver/system_drivers.h"
#include "platform/registry.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <string>
#include <utility>

namespace camera_list {
namespace {

struct Store
{
    // Recursive, because events are signalled with the lock held: a handler that asks for the list
    // on the same thread locks it a second time.
    std::recursive_mutex mutex;
    CameraList cameras;
    DeviceEventHandler eventHandler;
};

Store& TheStore()
{
    // Never deleted, so it can still be used by threads and destructors that run while the process
    // ends.
    static Store& store = *new Store;
    return store;
}

// Some USB cameras know only a placeholder; the system knows their number by their place in the list.
void CompleteSerial(CameraInfoRecord& camera, size_t position)
{
    if (camera.deviceId >= devicedriver::kFirstNetworkId || camera.serial[0] != '#')
        return;
    platform::RegistryKey driver = platform::UsbDriverSettings();
    std::string text;
    if (driver.ReadString("ENUM", std::to_string(position), &text) != 0)
        return;
    // A longer text loses its beginning, not its end: with room for 15 characters, a text of 20 is
    // copied from position 5. The copy writes no end mark, so the last byte of the field is left
    // alone.
    const size_t length = std::min(text.size(), sizeof camera.serial - 1);
    text.copy(camera.serial, length, text.size() - length);
}

std::list<camera_list_entry> EnumerateCameras()
{
    std::list<camera_list_entry> cameras;
    for (CameraInfoRecord& camera :
         devicedriver::SystemDrivers().ListCameras(devicedriver::AllTechnologies)) {
        // The size is this camera's place counted from 0, as long as the camera is added only
        // afterwards.
        CompleteSerial(camera, cameras.size());
        cameras.emplace_back().record = camera;
    }
    return cameras;
}

// First equal entry of a list, or null.
template <class List, class Test>
auto* Find(List& entries, Test test)
{
    const auto found = std::ranges::find_if(entries, test);
    return found == entries.end() ? nullptr : &*found;
}

auto SameKey(const camera_list_entry& like)
{
    return [&](const camera_list_entry& entry) { return entry.HasSameKey(like); };
}

class EventList
{
public:
    void Add(DeviceEvent event, uint32_t deviceId)
    {
        constexpr uint32_t toUsbEvent = 4, toGigEEvent = 8, lastWithUsbEvent = 255;
        const auto number = static_cast<uint32_t>(event);
        m_events.emplace_back(number, deviceId);
        // USB ids get a second event 4 higher, GigE ids one 8 higher. Number 1 for device 3 is
        // thus signalled as 1 and then as 5.
        if (deviceId <= lastWithUsbEvent)
            m_events.emplace_back(number + toUsbEvent, deviceId);
        else if (IsGigEDeviceId(deviceId))
            m_events.emplace_back(number + toGigEEvent, deviceId);
    }

    void Signal() const
    {
        for (const auto& [event, deviceId] : m_events) {
            if (TheStore().eventHandler)
                TheStore().eventHandler(event, deviceId);
        }
    }

private:
    std::vector<std::pair<uint32_t, uint32_t>> m_events;
};

// The open camera that this one was before it was plugged in again. Cameras without a number of their own
// look alike, so one that is still there is another. Of several that have gone, it is the one with its camera
// id, unless that has changed.
camera_list_entry* FindEarlier(CameraList& stored, const std::list<camera_list_entry>& present,
                               const camera_list_entry& camera)
{
    const auto likeness = [&](const camera_list_entry& known) {
        // Pairs compare their first part first, so an equal camera id outweighs an entry that
        // hasn't returned yet. On a tie the earlier entry in the list stays.
        return std::pair(known.record.cameraId == camera.record.cameraId, !known.returned);
    };
    camera_list_entry* earlier = nullptr;
    for (camera_list_entry& known : stored) {
        const bool isGone = known.ownerDevice && !Find(present, SameKey(known));
        if (isGone && known.HasSameIdentity(camera) && (!earlier || likeness(known) > likeness(*earlier)))
            earlier = &known;
    }
    return earlier;
}

void NoteArrivals(CameraList& stored, const std::list<camera_list_entry>& present, EventList& events)
{
    for (const camera_list_entry& camera : present) {
        // One that was only missing in a list is lost to its device object, too.
        camera_list_entry* const known = stored.FindKey(camera);
        // An entry already told gone goes on below and counts as an arrival, though its key is the
        // same.
        if (known && !known->toldGone) {
            if (known->record.status != camera.record.status || known->record.inUse != camera.record.inUse)
                events.Add(DeviceEvent::Changed, camera.record.deviceId);
            continue;
        }
        events.Add(DeviceEvent::Added, camera.record.deviceId);
        camera_list_entry* const earlier = known ? known : FindEarlier(stored, present, camera);
        if (!earlier)
            continue;
        // True if the camera left and came back between two refreshes. This must run before the
        // record is replaced, or the event would carry the new device id.
        if (!std::exchange(earlier->toldGone, false))
            events.Add(DeviceEvent::Removed, earlier->record.deviceId);
        earlier->removed = earlier->returned = true;
        earlier->reattachCount = 0;
        // With the new key in place, NoteDepartures finds the entry among those present, and the
        // refresh merges the two instead of listing the camera twice.
        earlier->record = camera.record;
    }
}

void NoteDepartures(CameraList& stored, const std::list<camera_list_entry>& present, EventList& events)
{
    for (camera_list_entry& known : stored) {
        if (Find(present, SameKey(known)))
            continue;
        known.removed = true;
        // The flag limits this to one event for an absence, however many refreshes miss the
        // camera.
        if (!std::exchange(known.toldGone, true))
            events.Add(DeviceEvent::Removed, known.record.deviceId);
    }
}

}

bool camera_list_entry::HasSameKey(const camera_list_entry& other) const
{
    return std::memcmp(record.uniqueKey, other.record.uniqueKey, sizeof record.uniqueKey) == 0;
}

bool camera_list_entry::HasSameIdentity(const camera_list_entry& other) const
{
    constexpr size_t compared = 12;
    if (record.sensorId != other.record.sensorId ||
        std::memcmp(record.serial, other.record.serial, compared) != 0)
        return false;
    // The camera id may have changed just before the camera went. It counts where the serial number is none.
    return record.serial[0] != '#' || record.cameraId == other.record.cameraId;
}

camera_list_entry* CameraList::FindDevice(const CDevice* device)
{
    // A null device matches the first entry that nobody has opened.
    return Find(m_entries, [&](const auto& entry) { return entry.ownerDevice == device; });
}

camera_list_entry* CameraList::FindDeviceId(uint32_t deviceId)
{
    return Find(m_entries, [&](const auto& entry) { return entry.record.deviceId == deviceId; });
}

camera_list_entry* CameraList::FindKey(const camera_list_entry& like)
{
    return Find(m_entries, SameKey(like));
}

// The caller has to keep the lock for as long as it uses the list or a pointer into it.
CameraList& GetCameraListStore(StoreLock& lock)
{
    lock = StoreLock(TheStore().mutex);
    return TheStore().cameras;
}

DeviceEventHandler SetDeviceEventHandler(DeviceEventHandler handler)
{
    const StoreLock lock(TheStore().mutex);
    return std::exchange(TheStore().eventHandler, std::move(handler));
}

void RefreshCameraList()
{
    StoreLock lock;
    CameraList& stored = GetCameraListStore(lock); // first: an older view must not follow a newer one
    std::list<camera_list_entry> present = EnumerateCameras();
    EventList events;
    NoteArrivals(stored, present, events);
    NoteDepartures(stored, present, events);

    // Comes after both comparisons, which need the old entries. Cameras dropped here return from
    // the new enumeration if they are still there.
    stored.m_entries.remove_if([](const auto& entry) { return entry.ownerDevice == nullptr; });
    for (camera_list_entry& open : stored.m_entries) {
        const auto now = std::ranges::find_if(present, SameKey(open));
        if (now == present.end()) {
            // The entry stays for its device object but gives up the old id, which may go to
            // another camera.
            open.record.deviceId = 0;
            continue;
        }
        open.record = now->record;
        present.erase(now);
    }
    // Matched cameras were erased above, so what is left are those without an open entry.
    stored.m_entries.splice(stored.m_entries.end(), present);
    // Comes last, so that a handler sees the new list. The lock is still held: a handler must not
    // wait for another thread that needs the list.
    events.Signal();
}

void SetEntryDevice(const camera_list_entry& entry, CDevice* device, uint32_t handle)
{
    StoreLock lock;
    if (camera_list_entry* found = GetCameraListStore(lock).FindKey(entry)) {
        found->ownerDevice = device;
        found->ownerHandle = handle;
    }
}

void ForgetDevice(const CDevice* device)
{
    StoreLock lock;
    if (camera_list_entry* found = GetCameraListStore(lock).FindDevice(device)) {
        found->ownerDevice = nullptr;
        found->ownerHandle = 0;
    }
}

// True once for a removal, so the caller acts on it a single time, until ClearEntryFlags resets
// the flag.
bool MarkOutOfUse(const CDevice* device)
{
    StoreLock lock;
    camera_list_entry* found = GetCameraListStore(lock).FindDevice(device);
    if (!found || !found->removed || found->outOfUse)
        return false;
    found->outOfUse = true;
    return true;
}

uint32_t ClearEntryFlags(const camera_list_entry& entry, bool all)
{
    StoreLock lock;
    // Sought by its owner, since a refresh may have given the entry another key after the caller's
    // copy was made.
    camera_list_entry* found = GetCameraListStore(lock).FindDevice(entry.ownerDevice);
    if (!found)
        return 0;
    found->inWork = false;
    if (all) {
        found->outOfUse = false;
        // It may have come once more before it was opened, or after that: then nobody uses it.
        if (found->HasSameKey(entry) || found->record.inUse)
            found->returned = found->removed = false;
        found->reattachCount = 0;
    }
    return found->reattachCount;
}

std::vector<camera_list_entry> FindGoneCameras()
{
    StoreLock lock;
    std::vector<camera_list_entry> result;
    for (camera_list_entry& open : GetCameraListStore(lock)) {
        if (!open.ownerDevice || !open.removed || open.outOfUse || open.inWork)
            continue;
        // Marked before it is copied, so a second call doesn't hand out the same camera while the
        // first is at work.
        open.inWork = true;
        result.push_back(open);
    }
    return result;
}

std::vector<camera_list_entry> FindReattachableCameras()
{
    StoreLock lock;
    CameraList& stored = GetCameraListStore(lock);
    std::vector<camera_list_entry> result;
    for (const camera_list_entry& camera : EnumerateCameras()) {
        // The key fits although the camera may have come back with a new one, because NoteArrivals
        // has put the new record into the open entry.
        camera_list_entry* open = stored.FindKey(camera);
        if (!open || camera.record.inUse || !open->ownerDevice || open->inWork || !open->returned)
            continue;
        open->inWork = true;
        ++open->reattachCount;
        open->record.deviceId = camera.record.deviceId;
        result.push_back(*open);
    }
    return result;
}

bool IsDeviceIdInUse(uint32_t deviceId)
{
    RefreshCameraList();
    StoreLock lock;
    const camera_list_entry* entry = GetCameraListStore(lock).FindDeviceId(deviceId);
    return entry && entry->record.inUse != 0;
}

// Changes only the list, not the camera, so that FindEarlier compares with the new number even
// before the next refresh.
void SetCameraIdOfDevice(uint32_t deviceId, uint32_t cameraId)
{
    StoreLock lock;
    if (camera_list_entry* entry = GetCameraListStore(lock).FindDeviceId(deviceId))
        entry->record.cameraId = cameraId;
}

}
