// Calls a function once a period. All timers share one thread, so the functions should be short.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace oslib {

class PeriodicTimer
{
public:
    // The period counts from the end of one call to the next.
    PeriodicTimer(uint32_t ms, std::function<void()> call);
    ~PeriodicTimer(); // waits for a running call, unless it is made from that call
    PeriodicTimer(const PeriodicTimer&) = delete;

private:
    struct Entry;
    class Service;

    std::shared_ptr<Entry> m_entry;
};

}
