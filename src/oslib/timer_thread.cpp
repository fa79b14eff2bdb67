#include "oslib/timer_thread.h"

#include <chrono>

namespace oslib {

TimerThread::TimerThread(uint32_t periodMs, std::function<void(Reason)> call)
    : m_period(periodMs), m_call(std::move(call))
{
}

TimerThread::~TimerThread()
{
    RequestStop();
    if (m_thread.joinable())
        m_thread.join();
}

NtStatus TimerThread::Start()
{
    std::lock_guard lock(m_mutex);
    if (m_thread.joinable())
        return kStatusBusy;
    m_stopping = false;
    m_triggered = false;
    m_thread = std::thread([this] { Run(); });
    return kStatusSuccess;
}

NtStatus TimerThread::Trigger()
{
    std::lock_guard lock(m_mutex);
    if (!m_thread.joinable())
        return kStatusNoResource;
    if (m_stopping)
        return kStatusBusy;
    m_triggered = true;
    m_changed.notify_all();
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
    if (!IsRunning())
        return kStatusNoResource;
    if (const NtStatus status = RequestStop())
        return status;
    m_thread.join();
    return kStatusSuccess;
}

bool TimerThread::IsRunning() const
{
    std::lock_guard lock(m_mutex);
    return m_thread.joinable();
}

// A stop comes before a trigger, and a trigger before the period. What falls due while the function runs is
// made up for by one call.
void TimerThread::Run()
{
    using Clock = std::chrono::steady_clock;
    const std::chrono::milliseconds period(m_period);
    m_call(Reason::Started);
    auto due = Clock::now() + period;

    std::unique_lock lock(m_mutex);
    while (!m_stopping) {
        Reason reason = Reason::Triggered;
        const auto wanted = [this] { return m_stopping || m_triggered; };
        if (m_period == kNoPeriod) {
            m_changed.wait(lock, wanted);
        } else if (!m_changed.wait_until(lock, due, wanted)) {
            reason = Reason::Period;
            due = std::max(due + period, Clock::now());
        }
        if (m_stopping)
            break;
        if (reason == Reason::Triggered)
            m_triggered = false;
        lock.unlock();
        m_call(reason);
        lock.lock();
    }
    lock.unlock();
    m_call(Reason::Stopping);
}

}
