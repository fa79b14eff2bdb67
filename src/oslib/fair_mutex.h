// A recursive mutex that serves its waiters in the order of their coming: a thread that locks it again and again
// can't keep the others out.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

namespace oslib {

class FairMutex
{
public:
    void lock()
    {
        if (TakeAgain())
            return;
        std::unique_lock lock(m_mutex);
        const uint64_t number = m_next++;
        m_served.wait(lock, [&] { return m_serving == number; });
        Take();
    }

    bool try_lock()
    {
        if (TakeAgain())
            return true;
        std::lock_guard lock(m_mutex);
        if (m_next != m_serving)
            return false;
        ++m_next;
        Take();
        return true;
    }

    void unlock()
    {
        if (--m_depth > 0)
            return;
        bool hasWaiters = false;
        {
            std::lock_guard lock(m_mutex);
            m_owner.store({}, std::memory_order_relaxed);
            hasWaiters = ++m_serving != m_next;
        }
        if (hasWaiters)
            m_served.notify_all();
    }

private:
    bool TakeAgain()
    {
        // Only the owner itself can find itself here.
        if (m_owner.load(std::memory_order_relaxed) != std::this_thread::get_id())
            return false;
        ++m_depth;
        return true;
    }

    void Take()
    {
        m_owner.store(std::this_thread::get_id(), std::memory_order_relaxed);
        m_depth = 1;
    }

    std::mutex m_mutex;
    std::condition_variable m_served;
    uint64_t m_next = 0, m_serving = 0; // numbers of waiters
    std::atomic<std::thread::id> m_owner{};
    uint32_t m_depth = 0; // the owner's alone
};

}
