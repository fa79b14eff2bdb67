// An event that the application or a driver also holds: an eventfd.
#pragma once

#include <cstdint>

namespace platform {

class SharedEvent
{
public:
    SharedEvent() = default; // empty: can't be set, never signalled
    SharedEvent(bool manual, bool set);
    ~SharedEvent();
    SharedEvent(SharedEvent&& other) noexcept;
    SharedEvent& operator=(SharedEvent&& other) noexcept;

    // Keeps a duplicate of the other side's event; empty unless the handle is an eventfd.
    static SharedEvent Adopt(int handle, bool manual = false);

    int Handle() const { return m_handle; } // -1: empty
    bool IsEmpty() const { return m_handle < 0; }
    void Set();
    void Reset();
    bool Wait(uint32_t ms); // UINT32_MAX: without limit; resets the event unless it is manual

private:
    int m_handle = -1;
    bool m_manual = false;
};

}
