// An event that the application or a driver also holds: an eventfd.
#pragma once

#include <cstdint>
#include <span>

namespace platform {

class SharedEvent
{
public:
    SharedEvent(bool manual, bool set);
    ~SharedEvent();
    SharedEvent(SharedEvent&& other) noexcept;
    SharedEvent& operator=(SharedEvent&& other) noexcept;

    static SharedEvent Adopt(int handle); // keeps a duplicate; empty unless the handle is an eventfd

    int Handle() const { return m_handle; } // -1: empty
    void Set();
    void Reset();
    bool Wait(uint32_t ms);
    static int WaitAny(std::span<SharedEvent* const> events, uint32_t ms); // index, or -1

private:
    SharedEvent() = default;

    int m_handle = -1;
    bool m_manual = false;
};

}
