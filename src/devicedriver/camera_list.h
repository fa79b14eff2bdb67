// The process-wide list of cameras, each with the device object that has it open.
#pragma once

#include "devicedriver/requests.h"

#include <cstdint>
#include <functional>
#include <list>
#include <mutex>
#include <vector>

class CDevice;

namespace camera_list {

struct camera_list_entry
{
    CameraInfoRecord record;
    CDevice* ownerDevice = nullptr; // has the camera open in this process
    uint32_t ownerHandle = 0;
    bool removed = false;  // gone from the drivers' lists while open
    bool toldGone = false; // the last event told that; it may go again before it is connected
    bool returned = false; // there again, after another plugging
    bool outOfUse = false; // the device object knows that it has gone
    bool inWork = false;   // it is being told so, or connected again
    uint32_t reattachCount = 0;

    // Same plugging of the same camera; same camera, plugged in again or not.
    bool HasSameKey(const camera_list_entry& other) const;
    bool HasSameIdentity(const camera_list_entry& other) const;
};

class CameraList
{
public:
    using iterator = std::list<camera_list_entry>::iterator;

    iterator begin() { return m_entries.begin(); }
    iterator end() { return m_entries.end(); }
    bool empty() const { return m_entries.empty(); }

    // Null when there is none.
    camera_list_entry* FindDevice(const CDevice* device);
    camera_list_entry* FindDeviceId(uint32_t deviceId);
    camera_list_entry* FindKey(const camera_list_entry& like);

private:
    friend void RefreshCameraList();

    std::list<camera_list_entry> m_entries; // in the order in which the cameras came
};

using StoreLock = std::unique_lock<std::recursive_mutex>;

// Everybody reads and writes the list through this and keeps the lock meanwhile.
CameraList& GetCameraListStore(StoreLock& lock);

enum class DeviceEvent : uint32_t
{
    Removed = 0x81,
    Added = 0x82,
    Changed = 0x83,
};

// Where the device events go, with their numbers: first those above, each followed by that of the camera's
// class (0x85 to 0x87 USB, 0x89 to 0x8B GigE). The library sets it before it lists cameras; it is called
// under the lock of the list. Returns the one before.
using DeviceEventHandler = std::function<void(uint32_t event, uint32_t deviceId)>;
DeviceEventHandler SetDeviceEventHandler(DeviceEventHandler handler);

// Compares the list with what the drivers report now, tells the differences and takes them over. Entries
// without a device object are made anew; those with one stay, also when the camera is gone.
void RefreshCameraList();

bool IsDeviceIdInUse(uint32_t deviceId); // by any process
void SetCameraIdOfDevice(uint32_t deviceId, uint32_t cameraId);

// The camera has been opened; device null, handle 0: closed.
void SetEntryDevice(const camera_list_entry& entry, CDevice* device, uint32_t handle);

// The device object is being closed: its camera can be opened anew.
void ForgetDevice(const CDevice* device);

// The open cameras that have gone, and those that have come back and are free. Each is marked as in work and
// returned once, until ClearEntryFlags.
std::vector<camera_list_entry> FindGoneCameras();
std::vector<camera_list_entry> FindReattachableCameras();

bool MarkOutOfUse(const CDevice* device); // false: its camera hasn't gone, or it is already

// The work on an entry has ended; all: its device object is connected again. Answers how many attempts have
// failed since the camera was last plugged in.
uint32_t ClearEntryFlags(const camera_list_entry& entry, bool all);

inline bool IsGigEDeviceId(uint32_t deviceId)
{
    return deviceId >= 1001 && deviceId <= 1499;
}

}
