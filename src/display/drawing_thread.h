// The thread of a renderer. Graphics drivers leave the process before this library does, and whoever still
// draws with them crashes it. So all these threads end first.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <thread>

class DrawingThread
{
public:
    DrawingThread() = default;
    ~DrawingThread() { End(); }
    DrawingThread(const DrawingThread&) = delete;

    bool Start(std::function<void()> work);        // false: the process is ending
    void End();                                    // waits for it
    bool IsRunning() const { return m_isRunning; } // else the work shall return soon

    // To be called once the drivers are loaded: what is registered last ends first.
    static void EndBeforeDrivers();

private:
    struct All;

    void Join();

    std::atomic<bool> m_isRunning = false;
    std::mutex m_joining;
    std::thread m_thread;
};
