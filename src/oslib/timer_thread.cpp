/*
 * Runs one function on a thread of its own and tells it why: first Started, then a trigger or a
 * period at a time, last Stopping. Callers only change flags and times under the mutex and notify;
 * the thread looks at them again after each wake-up and calls the function with the mutex free, so
 * the function may use Trigger, Arm or RequestStop itself. After a stop, Join has to collect the
 * thread before Start works again.
 */
#include "oslib/timer_thread.h"

#include "base/errors.h"
#include "oslib/thread_priority.h"
#include "platform/system.h"

#include <utility>

namespace oslib {

TimerThread::TimerThread(uint32_t periodMs, std::function<void(Reason)> call)
    : m_call(std::move(call)), m_period(periodMs)
{
}

TimerThread::~TimerThread()
{
    // The answer doesn't matter: if a stop has been asked for already, Join still waits for its
    // end.
    RequestStop();
    Join();
}

NtStatus TimerThread::Start()
{
    std::lock_guard lock(m_mutex);
    if (m_period == 0 || !m_call)
        return kStatusInvalidParameter;
    if (m_thread.joinable())
        return kStatusBusy;
    // A former run leaves its stop flag and thread id behind. The new thread can't read them
    // before this lock is gone.
    m_stopping = false;
    m_triggered = false;
    m_threadId = 0;
    BeginPeriod();
    try {
        m_thread = std::thread([this] { Run(); });
    } catch (const std::exception&) {
        return kStatusNoResource;
    }
    return kStatusSuccess;
}

NtStatus TimerThread::Trigger()
{
    std::lock_guard lock(m_mutex);
    if (const NtStatus status = CheckRunning())
        return status;
    m_triggered = true;
    m_changed.notify_all();
    return kStatusSuccess;
}

NtStatus TimerThread::Arm()
{
    std::lock_guard lock(m_mutex);
    if (const NtStatus status = CheckRunning())
        return status;
    BeginPeriod();
    return kStatusSuccess;
}

NtStatus TimerThread::RequestStop()
{
    std::lock_guard lock(m_mutex);
    if (!m_thread.joinable())
        return kStatusSuccess;
    if (m_stopping)
        return kStatusBusy;
    m_stopping = true;
    m_changed.notify_all();
    return kStatusSuccess;
}

NtStatus TimerThread::Stop()
{
    // RequestStop is content without a thread, so that case is told apart here.
    if (!IsRunning())
        return kStatusNoResource;
    if (const NtStatus status = RequestStop())
        return status;
    return Join();
}

NtStatus TimerThread::Join()
{
    std::unique_lock lock(m_mutex);
    if (!m_thread.joinable())
        return kStatusNoResource;
    m_changed.wait(lock, [this] { return m_stopping; });
    std::thread ending = std::move(m_thread);
    lock.unlock();
    // Of two callers that waited together, only one gets the thread; joining an empty one would
    // throw.
    if (ending.joinable())
        ending.join();
    return kStatusSuccess;
}

bool TimerThread::IsRunning() const
{
    std::lock_guard lock(m_mutex);
    return m_thread.joinable();
}

NtStatus TimerThread::SetPeriod(uint32_t ms)
{
    if (ms == 0)
        return kStatusInvalidParameter;
    std::lock_guard lock(m_mutex);
    m_period = ms;
    BeginPeriod();
    return kStatusSuccess;
}

NtStatus TimerThread::SetPriority(uint32_t priority)
{
    if (!IsThreadPriority(priority))
        return kStatusInvalidParameter;
    std::unique_lock lock(m_mutex);
    if (!m_thread.joinable())
        return kStatusNoResource;
    m_changed.wait(lock, [this] { return m_threadId != 0; });
    return SetThreadPriority(m_threadId, priority);
}

NtStatus TimerThread::CheckRunning() const
{
    if (!m_thread.joinable())
        return kStatusNoResource;
    return m_stopping ? kStatusBusy : kStatusSuccess;
}

void TimerThread::BeginPeriod()
{
    m_due = Clock::now() + std::chrono::milliseconds(m_period);
    m_changed.notify_all();
}

// A stop comes before a trigger, and a trigger before the period. What falls due while the function runs is
// made up for by one call.
Reason TimerThread::WaitForReason()
{
    std::unique_lock lock(m_mutex);
    while (!m_stopping) {
        if (std::exchange(m_triggered, false))
            return Reason::Triggered;
        // A copy, since BeginPeriod may change m_due while the wait has released the mutex.
        const Clock::time_point due = m_due;
        const Clock::time_point now = Clock::now();
        if (m_period == kNoPeriod) {
            m_changed.wait(lock);
        } else if (now < due) {
            m_changed.wait_until(lock, due);
        } else {
            const std::chrono::milliseconds period(m_period);
            // Stays on the grid of periods: 100 ms, due at 1000 and now 1250 give 250 / 100 + 1 =
            // 3, so the next is due at 1300.
            m_due += period * ((now - due) / period + 1);
            return Reason::Period;
        }
    }
    return Reason::Stopping;
}

void TimerThread::Run()
{
    {
        std::lock_guard lock(m_mutex);
        m_threadId = platform::ThreadId();
        m_changed.notify_all();
    }
    Reason reason = Reason::Started;
    // Captures the reason by reference: each call passes the one of its own round.
    const auto call = [&] { m_call(reason); };
    Guarded(call);
    while (reason != Reason::Stopping) {
        reason = WaitForReason();
        Guarded(call);
    }
}

}
