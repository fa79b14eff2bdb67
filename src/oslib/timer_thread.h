// A thread that calls a function once a period, and when it is asked to.
#pragma once

#include "oslib/nt_status.h"

#include <chrono>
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

    NtStatus Start(); // kStatusInvalidParameter for the period 0 or without a function

    // These answer kStatusNoResource without a thread, and kStatusBusy once a stop has been asked for.
    NtStatus Trigger();
    NtStatus Arm();  // the period begins anew
    NtStatus Stop(); // waits for the last call

    NtStatus RequestStop(); // doesn't wait: also for the function itself
    NtStatus Join();        // waits for the last call, without asking for it
    bool IsRunning() const; // from Start until Stop or Join

    NtStatus SetPeriod(uint32_t ms);         // counts from now; not 0
    NtStatus SetPriority(uint32_t priority); // see thread_priority.h

private:
    using Clock = std::chrono::steady_clock;

    NtStatus CheckRunning() const;
    void BeginPeriod();
    Reason WaitForReason();
    void Run();

    const std::function<void(Reason)> m_call;
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    uint32_t m_period;
    Clock::time_point m_due;
    uint32_t m_threadId = 0; // once the thread has told it
    bool m_triggered = false;
    bool m_stopping = false;
    std::thread m_thread;
};

}
