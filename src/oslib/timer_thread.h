// A thread that calls a function once a period, and when it is asked to.
#pragma once

#include "oslib/nt_status.h"

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <thread>

namespace oslib {

enum class Reason
{
    Period = 10,
    Started = 11, // the first call, before any wait
    Triggered = 12,
    Stopping = 13 // the last call
};

class TimerThread
{
public:
    static constexpr uint32_t kNoPeriod = UINT32_MAX; // called only when triggered

    TimerThread(uint32_t periodMs, std::function<void(Reason)> call);
    ~TimerThread(); // stops and waits

    NtStatus Start();
    NtStatus Trigger();
    NtStatus RequestStop(); // doesn't wait: also for the function itself
    NtStatus Stop();        // waits for the last call
    bool IsRunning() const;

private:
    void Run();

    const uint32_t m_period;
    const std::function<void(Reason)> m_call;
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_triggered = false;
    bool m_stopping = false;
    std::thread m_thread;
};

}
