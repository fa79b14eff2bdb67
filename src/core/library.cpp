#include "core/library.h"

#include "base/errors.h"
#include "core/long_work.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "devicedriver/camera_list.h"
#include "devicedriver/system_drivers.h"
#include "platform/at_end.h"
#include "platform/system.h"

#include <chrono>
#include <vector>

namespace {

constexpr uint32_t kPatienceMs = 2000; // for a call that is still busy with a camera when the library ends
constexpr uint32_t kWayOutMs = 200;    // for that call to leave the library's code, before it is unloaded

void AwaitLongWork()
{
    if (!LongWork::IsGoingOn())
        return;
    for (const uint64_t end = platform::TickMs() + kPatienceMs;
         LongWork::IsGoingOn() && platform::TickMs() < end;)
        platform::SleepMs(1);
    platform::SleepMs(kWayOutMs);
}

// Those of the library's own events, then the application's (VY_EV_FREE).
std::vector<uint32_t> ManagedNumbers()
{
    std::vector<uint32_t> numbers{0x82, 0x86, 0x8A, 0x81, 0x85, 0x89, 0x83, 0x87, 0x8B};
    for (uint32_t number = 10000; number <= 10200; ++number)
        numbers.push_back(number);
    return numbers;
}

}

CLibrary::CLibrary() : m_eventManager(ManagedNumbers())
{
    InitEvents();
    ReadSettings();
    devicedriver::SystemDrivers().onDeviceChange = [this] {
        Guarded([this] { HandleDeviceChange(); }); // the next change tries again
    };
    camera_list::SetDeviceEventHandler([this](uint32_t event, uint32_t) { SignalLibraryEvent(event); });
    onUnexpectedException = [](const char* line) {
        GetLibrary().errorLog.Printf("T=0x%08X %s\n", platform::ThreadId(), line);
    };
}

// The application's other threads may still be running, also inside a call. What works on cameras by itself
// ends first: listeners, then workers. A camera that is in use gets a little time.
void CLibrary::Shutdown()
{
    m_ending = true;
    // A signal's handler has ended the process in the middle of a question for cameras. Nobody gives back the
    // locks of that; the system takes back the cameras.
    if (devicedriver::SystemDriverMap::IsBusyOnThisThread())
        return;
    devicedriver::SystemDrivers().Shutdown();
    m_workers.clear(); // waits for them
    m_eventManager.CloseAll();
    for (uint32_t handle = 1; handle <= kMaxHandle; ++handle) {
        if (m_slots[handle].isOpen)
            CloseAtEnd(handle);
    }
    AwaitLongWork();
}

void CLibrary::CloseAtEnd(uint32_t handle)
{
    Slot& slot = m_slots[handle];
    ++slot.busy; // ends waits for images, and holds new calls off
    const uint64_t end = platform::TickMs() + kPatienceMs;
    if (const std::shared_ptr<CDevice> device = GetDevice(handle)) {
        device->capture.imageCallback.Pause();
        if (!device->capture.imageCallback.AwaitReturn(std::chrono::milliseconds(kPatienceMs)))
            return; // it may be waiting for this thread; the system takes the camera back
    }
    bool wasInUse = false;
    while (!slot.mutex.try_lock()) {
        wasInUse = true;
        if (platform::TickMs() >= end)
            return;
        platform::SleepMs(1);
    }
    camera_list::ForgetDevice(m_devices[handle].get()); // the application's exit handlers may open it again
    SetDevice(handle, nullptr);
    --slot.busy;
    slot.mutex.unlock();
    if (wasInUse)
        platform::SleepMs(kWayOutMs);
}

// The object outlives everything, so that a late call finds a library without cameras.
CLibrary& GetLibrary()
{
    static CLibrary& library = *new CLibrary;
    static const platform::AtEnd end([] { library.Shutdown(); });
    return library;
}

Process& GetProcess()
{
    return GetLibrary();
}
