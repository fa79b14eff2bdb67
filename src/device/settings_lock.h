// Automatic controls change exposure and gains from the capture thread, through the same sensor objects as
// the application's calls. So the two take turns: every call holds this lock, and so do the controls at work.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

class SettingsLock
{
public:
    // For calls, which may call others. They go in the order of their coming, and let waiting controls go
    // first: a thread that asks without a pause must not keep anybody out.
    void lock();
    void unlock();

    // For the controls. They can't wait for long, as the call may be waiting for their thread.
    bool try_lock_for(std::chrono::milliseconds patience);

    // Gives the lock away while a call waits for images, or works long without the sensor; never in the
    // middle of a change. Does nothing on a thread that doesn't hold it.
    class [[nodiscard]] Loan
    {
    public:
        explicit Loan(SettingsLock& lock, bool isNeeded = true);
        ~Loan();
        Loan(const Loan&) = delete;

    private:
        SettingsLock& m_lock;
        uint32_t m_depth = 0;
    };

private:
    bool IsMine() const { return m_depth > 0 && m_owner == std::this_thread::get_id(); }
    void Take(uint32_t depth);

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::thread::id m_owner;
    uint32_t m_depth = 0; // 0: free
    uint32_t m_ticketsGiven = 0, m_ticketsServed = 0;
    bool m_controlsWait = false;
};
