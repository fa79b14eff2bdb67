// The module's lens. The module searches for the sharpest position itself; a thread tells when it has found
// it.
#pragma once

#include "camera/mt9p111_module/module_registers.h"
#include "oslib/event.h"
#include "oslib/timer_thread.h"

#include <atomic>
#include <cstdint>
#include <functional>

namespace mt9p111 {

class Lens
{
public:
    static constexpr uint32_t kNearest = 112, kFarthest = 240;

    Lens(ModuleRegisters& registers, std::function<void()> onSearchEnded);
    ~Lens() { StopThread(); }

    uint32_t Position() const { return m_position; } // last known
    uint32_t ReadPosition();                         // throws, as the next
    void Move(uint32_t position);

    // The thread watches one search after the other. It reads and clears the state of the search, no more.
    void StartThread() { m_thread.Start(); }
    void StopThread();
    bool IsSearching() const { return m_searching; }
    void WatchSearch(); // that the module has begun
    void CancelSearch();
    uint32_t SearchState() const { return m_state; } // as VY_FOCUS_ONCE_STATE

private:
    enum State : uint32_t
    {
        None = 0,
        Failed = 1,
        Sharp = 2,
        Running = 4,
        TimedOut = 8,
        Cancelled = 16,
    };

    void Watch();
    void EndSearch(State end);
    State AwaitEnd();

    ModuleRegisters& m_registers;
    const std::function<void()> m_onSearchEnded;
    std::atomic<uint32_t> m_position = kFarthest;
    std::atomic<uint32_t> m_state = None;
    std::atomic<bool> m_searching = false; // cleared from outside, it ends the watching
    oslib::Event m_ended{false};
    oslib::TimerThread m_thread;
};

}
