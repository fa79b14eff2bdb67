/*
 * Keeps the timers in one list, from which a single thread picks the one due first, sleeps until
 * then and calls it without the mutex. One condition variable carries all news: a timer added, a
 * call ended, the thread dismissed. A timer's destructor takes its entry off the list and waits
 * for its running call, so what the function uses may go afterwards.
 */
#include "oslib/periodic_timer.h"

#include "base/errors.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace oslib {

using Clock = std::chrono::steady_clock;

struct PeriodicTimer::Entry
{
    std::chrono::milliseconds period;
    std::function<void()> call;
    Clock::time_point due;
};

// The one thread of all timers. It starts with the first timer and ends with the last one.
class PeriodicTimer::Service
{
public:
    static Service& Get()
    {
        // Never destroyed, so that timers with static storage still find it when the program ends.
        static Service& service = *new Service;
        return service;
    }

    void Add(std::shared_ptr<Entry> entry)
    {
        std::lock_guard lock(m_mutex);
        m_entries.reserve(m_entries.size() + 1); // all that may fail comes first
        // The new thread waits for the mutex held here, and so first sees the list with the entry
        // in it.
        if (!m_thread.joinable())
            m_thread = std::thread([this] { Run(); });
        m_entries.push_back(std::move(entry));
        m_changed.notify_all();
    }

    void Remove(const std::shared_ptr<Entry>& entry)
    {
        std::unique_lock lock(m_mutex);
        std::erase(m_entries, entry);
        // The timers' own thread would wait for ever for the call it is in, and can't join itself.
        if (std::this_thread::get_id() == m_thread.get_id())
            return;
        m_changed.wait(lock, [&] { return m_running != entry.get(); });
        if (!m_entries.empty() || m_running || !m_thread.joinable())
            return;
        // Run leaves its loop once m_thread no longer names it. A timer added meanwhile starts a
        // thread of its own.
        std::thread thread = std::move(m_thread);
        m_changed.notify_all();
        lock.unlock();
        thread.join();
    }

private:
    void Run()
    {
        std::unique_lock lock(m_mutex);
        while (m_thread.get_id() == std::this_thread::get_id()) {
            const auto next = std::min_element(m_entries.begin(), m_entries.end(),
                                               [](const auto& a, const auto& b) { return a->due < b->due; });
            if (next == m_entries.end()) {
                m_changed.wait(lock);
            } else if (const auto due = (*next)->due; due > Clock::now()) {
                m_changed.wait_until(lock, due);
            } else {
                Call(lock, *next);
            }
        }
    }

    // Holds the entry by value, as its timer may be removed while the mutex is free.
    void Call(std::unique_lock<std::mutex>& lock, std::shared_ptr<Entry> entry)
    {
        m_running = entry.get();
        lock.unlock();
        Guarded(entry->call); // the next time may go better
        lock.lock();
        entry->due = Clock::now() + entry->period;
        m_running = nullptr;
        m_changed.notify_all();
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::shared_ptr<Entry>> m_entries;
    Entry* m_running = nullptr;
    std::thread m_thread;
};

PeriodicTimer::PeriodicTimer(uint32_t ms, std::function<void()> call)
    : m_entry(std::make_shared<Entry>(std::chrono::milliseconds(ms), std::move(call),
                                      Clock::now() + std::chrono::milliseconds(ms)))
{
    Service::Get().Add(m_entry);
}

PeriodicTimer::~PeriodicTimer()
{
    Service::Get().Remove(m_entry);
}

}
