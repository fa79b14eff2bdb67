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

    // UINT32_MAX: without limit. Answers kStatusTimeout, or kStatusNotReady when ms was 0. The count, which
    // may be null, tells how often the event was set since it was last reset or waited for.
    NtStatus Wait(uint32_t ms, uint32_t* count = nullptr);

    // Every wait for an event that isn't set ends with kStatusCancelled, now and later.
    void Close();

    // Waits for one of the events, the first in the list wins, or for all of them at once (hit is then null).
    // At most 64 events and some time: else kStatusInvalidParameter.
    static NtStatus WaitMultiple(std::span<Event* const> events, bool all, uint32_t ms, Event** hit,
                                 uint32_t* count = nullptr);

private:
    struct Waiter;
    static NtStatus TakeAny(std::span<Event* const> events, Event** hit, uint32_t* count);
    static NtStatus TakeAll(std::span<Event* const> events);
    uint32_t Take(); // under the mutex
    void WakeAll();

    std::mutex m_mutex;
    std::condition_variable m_changed;
    const bool m_manual;
    bool m_set;
    uint32_t m_count = 0;
    bool m_closed = false;
    std::vector<Waiter*> m_waiters;
};

}
