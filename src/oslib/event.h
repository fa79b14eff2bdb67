// An event that threads of this process wait for. For events that others see too: platform/shared_event.h.
#pragma once

#include "oslib/nt_status.h"

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

namespace oslib {

class Event
{
public:
    explicit Event(bool manual, bool set = false) : m_manual(manual), m_set(set) {}

    void Set();
    void Reset();
    NtStatus Wait(uint32_t ms);
    void Close(); // every waiter returns, now and later

    // Waits for one of the events, or for all of them at once.
    static NtStatus WaitMultiple(std::span<Event* const> events, bool all, uint32_t ms, Event** hit);

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    const bool m_manual;
    bool m_set;
    bool m_closed = false;
};

}
