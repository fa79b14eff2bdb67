#include "core/library.h"

#include "base/errors.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/functions/functions.h"
#include "devicedriver/camera_list.h"
#include "devicedriver/system_drivers.h"
#include "link/event_record.h"
#include "link/outage.h"
#include "platform/system.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <system_error>
#include <vector>

using camera_list::camera_list_entry;
using devicedriver::SystemDrivers;

namespace {

constexpr uint32_t kMaxAttempts = 5; // to connect a camera again before somebody plugs something
constexpr uint32_t kPauseMs = 300;   // after the second that fails, and so much more after each other

void Pause(uint32_t ms, const std::atomic<bool>& cancelled)
{
    const uint64_t end = platform::TickMs() + ms;
    while (!cancelled && platform::TickMs() < end)
        platform::SleepMs(1);
}

}

uint32_t CLibrary::GetNumberOfCameras(uint32_t technologies)
{
    return SystemDrivers().CountCameras(technologies);
}

int CLibrary::GetCameraList(CameraListRecord* list, uint32_t technologies)
{
    if (!list)
        return kInvalidParameter;
    SystemDrivers().ListCameras(list, technologies);
    return kSuccess;
}

std::vector<CameraInfoRecord> CLibrary::ListCameras(uint32_t technologies)
{
    return SystemDrivers().ListCameras(technologies);
}

void CLibrary::StartDeviceChangeMonitoring(uint32_t technologies)
{
    SystemDrivers().StartListeners(technologies);
    Guarded(camera_list::RefreshCameraList); // the listeners look, too
}

void CLibrary::StopDeviceChangeMonitoring(uint32_t technologies, bool wait)
{
    SystemDrivers().StopListeners(technologies, wait);
}

// Runs on the listener's thread of a technology, which must be ready for the next change: whoever uses a
// camera that has gone may keep it for long.
void CLibrary::HandleDeviceChange()
{
    if (m_ending)
        return;
    camera_list::RefreshCameraList();
    for (const camera_list_entry& entry : camera_list::FindGoneCameras())
        StartWorker(entry, &CLibrary::TakeOutOfUse);
    for (const camera_list_entry& entry : camera_list::FindReattachableCameras())
        StartWorker(entry, &CLibrary::Reconnect);
}

// A thread for each camera, so that others can come and go meanwhile.
void CLibrary::StartWorker(const camera_list_entry& entry, Work work)
{
    const std::lock_guard lock(m_workersMutex);
    std::erase_if(m_workers, [](const std::future<void>& worker) {
        return worker.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    try {
        m_workers.push_back(
            std::async(std::launch::async, [this, entry, work] { Guarded([&] { (this->*work)(entry); }); }));
    } catch (const std::system_error&) {
        camera_list::ClearEntryFlags(entry, false); // the next change tries again
    }
}

void CLibrary::TakeOutOfUse(const camera_list_entry& entry)
{
    if (LockDeviceToClose(entry.ownerHandle, m_ending)) {
        if (const std::shared_ptr<CDevice> device = m_devices[entry.ownerHandle]) { // else it was closed
            Guarded([&] { HandleRemoved(entry); });
            device->capture.imageCallback.Resume();
        }
        UnlockDevice(entry.ownerHandle);
    }
    camera_list::ClearEntryFlags(entry, false);
    if (!m_ending)
        SystemDrivers().SignalListeners(); // it may be back already
}

void CLibrary::HandleRemoved(const camera_list_entry& entry)
{
    CDevice& device = *m_devices[entry.ownerHandle]; // which the caller holds
    if (!camera_list::MarkOutOfUse(&device))         // another camera by now
        return;
    uint32_t live = 0;
    device.link.IsLiveEndless(&live);
    if (live)
        device.liveAtRemoval = true;
    device.capture.Shutdown();
    device.OnDeviceRemoved();
    device.functions.CloseDevice();
    if (!device.autoClose) {
        device.events.Signal(CEventHandler::kRemovalMessage);
        return;
    }
    ExitBoard(entry.ownerHandle, true, true);
    Guarded([this] { ApplyCpuIdleStatePolicy(false); });
}

void CLibrary::Reconnect(const camera_list_entry& entry)
{
    int result = kFailure;
    if (InterruptAndLockDevice(entry.ownerHandle, m_ending)) {
        const std::shared_ptr<CDevice> device = m_devices[entry.ownerHandle];
        if (device && device.get() == entry.ownerDevice && device->removed && entry.removed) {
            const std::lock_guard turn(device->controls.settingsLock);
            result = Guarded([&] {
                TakeOutage();
                Check(device->ReopenDevice(entry.record.deviceId | VY_BY_DEVICE, entry.record));
                if (TakeOutage())
                    device->RecoverLater();
            });
        }
        UnlockDevice(entry.ownerHandle);
    }
    if (result != kSuccess)
        Pause((entry.reattachCount - 1) * kPauseMs, m_ending); // its link may be unsteady at first
    if (m_ending)
        return;
    Guarded(camera_list::RefreshCameraList); // which tells whether the latest arrival is the one in use
    const uint32_t failures = camera_list::ClearEntryFlags(entry, result == kSuccess);
    // Also after a success: the camera may have gone again while its entry said that it was gone.
    if (failures < kMaxAttempts)
        SystemDrivers().SignalListeners();
}
