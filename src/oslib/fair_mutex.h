// A recursive mutex that serves its waiters in the order of their coming: a thread that locks it again and
// again can't keep the others out.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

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

    bool try_lock_for(std::chrono::steady_clock::duration patience)
    {
        if (TakeAgain())
            return true;
        std::unique_lock lock(m_mutex);
        const uint64_t number = m_next++;
        if (!m_served.wait_for(lock, patience, [&] { return m_serving == number; })) {
            m_left.push_back(number);
            return false;
        }
        Take();
        return true;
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
            do
                ++m_serving;
            while (std::erase(m_left, m_serving) > 0);
            hasWaiters = m_serving != m_next;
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
    std::vector<uint64_t> m_left;       // those who have lost their patience
    std::atomic<std::thread::id> m_owner{};
    uint32_t m_depth = 0; // the owner's alone
};

}
