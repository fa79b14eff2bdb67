// The thread that waits until the cameras of one technology change.
#pragma once

#include "oslib/nt_status.h"

#include <atomic>
#include <condition_variable>
#include <future>
#include <memory>
#include <mutex>
#include <thread>

namespace devicedriver {

class CSystemDriver;
struct IRemoteEvent;

enum class ListenerKind
{
    Permanent,      // the driver is always there
    Reopens,        // a kernel driver, which may start later
    ReleasesDriver, // the same, and it can only be unloaded while nobody has it open
};

class DeviceChangeListener
{
public:
    DeviceChangeListener(CSystemDriver& driver, ListenerKind kind) : m_driver(driver), m_kind(kind) {}
    ~DeviceChangeListener() { End(); }

    // Counted: the thread runs while somebody needs it. It never waits for itself.
    void Start();
    void Stop(bool wait);
    void End();    // whatever the count
    void Signal(); // look at the cameras now, as if the driver had reported a change

private:
    using StopFlag = std::atomic<bool>;

    void StartThread();
    void Finish(std::unique_lock<std::mutex> lock, bool wait);
    void Run(const StopFlag& stop);
    void Listen(const StopFlag& stop);
    void PauseBeforeReopening(const StopFlag& stop);
    NtStatus Register();
    void Unregister();

    CSystemDriver& m_driver;
    const ListenerKind m_kind;

    std::mutex m_mutex; // of the next three
    uint32_t m_users = 0;
    std::shared_ptr<StopFlag> m_stop;
    std::shared_future<void> m_run;
    std::atomic<std::thread::id> m_thread;

    std::mutex m_eventMutex;
    std::condition_variable m_wake; // from the pause before reopening
    bool m_missedSignal = false;    // came while there was no event
    std::shared_ptr<IRemoteEvent> m_event;
};

}
