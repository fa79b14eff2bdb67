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

    // UINT32_MAX: without limit. Answers kStatusTimeout, or kStatusNotReady when ms was 0.
    NtStatus Wait(uint32_t ms);

    // Every waiter returns as if the event had been set, now and later.
    void Close();

    // Waits for one of the events, the first in the list wins, or for all of them at once (hit is then null).
    // At most 64 events and some time: else kStatusInvalidParameter.
    static NtStatus WaitMultiple(std::span<Event* const> events, bool all, uint32_t ms, Event** hit);

private:
    struct Waiter;
    enum class Outcome
    {
        NotYet,
        Done
    };
    static Outcome TakeAny(std::span<Event* const> events, Event** hit);
    static Outcome TakeAll(std::span<Event* const> events);
    void WakeAll();

    std::mutex m_mutex;
    std::condition_variable m_changed;
    const bool m_manual;
    bool m_set;
    bool m_closed = false;
    std::vector<Waiter*> m_waiters;
};

}
