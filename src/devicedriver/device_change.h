// The thread that waits until the cameras of one technology change.
#pragma once

#include <atomic>
#include <cstdint>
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

    // Counted: the thread runs while somebody needs it.
    void Start();
    void Stop(bool wait);
    void End();    // whatever the count
    void Signal(); // look at the cameras now, as if the driver had reported a change

private:
    void Run();
    void ListenOnce();
    void Leave(bool wait);
    bool Register();
    void Unregister();

    CSystemDriver& m_driver;
    const ListenerKind m_kind;
    std::atomic<int> m_users{0};
    std::mutex m_mutex; // of the thread's start and end
    std::thread m_thread;
    std::mutex m_eventMutex;
    IRemoteEvent* m_event = nullptr;
};

}
