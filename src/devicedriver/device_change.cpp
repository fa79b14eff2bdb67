#include "devicedriver/device_change.h"

#include "base/errors.h"
#include "devicedriver/driver.h"
#include "devicedriver/system_drivers.h"

#include <chrono>
#include <utility>

namespace devicedriver {

void DeviceChangeListener::Start()
{
    const std::lock_guard lock(m_mutex);
    if (m_users == 0)
        StartThread();
    ++m_users;
}

void DeviceChangeListener::StartThread()
{
    m_stop = std::make_shared<StopFlag>(false);
    // The driver has one event for changes: an earlier thread must have given it back.
    m_run = std::async(std::launch::async, [this, stop = m_stop, earlier = m_run]() mutable {
        if (earlier.valid())
            std::exchange(earlier, {}).wait(); // and is forgotten, or each would keep all before it
        m_thread = std::this_thread::get_id();
        Guarded([&] { Run(*stop); }); // nobody asks for what becomes of it
    });
}

void DeviceChangeListener::Stop(bool wait)
{
    std::unique_lock lock(m_mutex);
    if (m_users > 0 && --m_users == 0)
        Finish(std::move(lock), wait);
}

void DeviceChangeListener::End()
{
    std::unique_lock lock(m_mutex);
    m_users = 0;
    if (m_run.valid())
        Finish(std::move(lock), true);
}

void DeviceChangeListener::Finish(std::unique_lock<std::mutex> lock, bool wait)
{
    *m_stop = true;
    const std::shared_future<void> run = m_run;
    lock.unlock();
    Signal();
    if (wait && m_thread.load() != std::this_thread::get_id())
        run.wait();
}

void DeviceChangeListener::Signal()
{
    const std::lock_guard lock(m_eventMutex);
    if (m_event)
        m_event->Set();
    else
        m_missedSignal = true;
    m_wake.notify_all();
}

void DeviceChangeListener::Run(const StopFlag& stop)
{
    while (!stop) {
        const bool mayBeAbsent = m_kind != ListenerKind::Permanent;
        if (mayBeAbsent && !SystemDrivers().Reopen(m_driver)) {
            PauseBeforeReopening(stop);
            continue;
        }
        const NtStatus registered = Register();
        if (registered == kStatusSuccess)
            Listen(stop);
        else if (registered == kStatusNoResource) // until the program closes some file
            PauseBeforeReopening(stop);
        else
            return; // nobody will tell us about changes
    }
}

void DeviceChangeListener::Listen(const StopFlag& stop)
{
    constexpr int32_t forever = -1;
    while (!stop && (m_kind == ListenerKind::Permanent || m_driver.IsOpen())) {
        const NtStatus waited = m_event->Wait(&forever);
        if (stop || waited != kStatusSuccess)
            continue;
        if (m_kind == ListenerKind::ReleasesDriver && m_driver.GetDeviceCount() == 0) {
            Unregister();
            if (!SystemDrivers().ReleaseIfEmpty(m_driver))
                return; // a camera came at this very moment
            SystemDrivers().HandleDeviceChange();
            PauseBeforeReopening(stop); // a driver that stays loaded would open again at once
            return;
        }
        SystemDrivers().HandleDeviceChange();
    }
    Unregister();
}

void DeviceChangeListener::PauseBeforeReopening(const StopFlag& stop)
{
    std::unique_lock lock(m_eventMutex);
    m_wake.wait_for(lock, std::chrono::milliseconds(100), [&] { return stop.load(); });
    const bool signalled = std::exchange(m_missedSignal, false);
    lock.unlock();
    if (signalled && !stop) // a driver without cameras tells nothing, not even that the last has gone
        SystemDrivers().HandleDeviceChange();
}

NtStatus DeviceChangeListener::Register()
{
    constexpr uint32_t set = 1; // so that the first look comes at once
    RemoteEventPtr event;
    const NtStatus status =
        m_driver.RegisterRemoteEvent(event, CreateEvent, DevicesChanged, AutomaticReset, set);
    const std::lock_guard lock(m_eventMutex);
    m_event = std::move(event);
    return status;
}

void DeviceChangeListener::Unregister()
{
    const std::lock_guard lock(m_eventMutex);
    m_driver.UnregisterRemoteEvent(m_event, DeleteEvent);
}

}
