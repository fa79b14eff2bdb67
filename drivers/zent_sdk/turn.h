// One lock guards the whole simulation.
#pragma once

#include "zent/sdk.h"

#include <chrono>
#include <functional>
#include <mutex>
#include <stdexcept>
#include <vector>

namespace zent_sim {

using Clock = std::chrono::steady_clock;

// Becomes the return code and the last error of the C function under way.
struct Failure : std::runtime_error
{
    Failure(int32_t code, const std::string& text) : runtime_error(text), code(code) {}

    int32_t code;
};

// Holds the lock. The static functions work on the calling thread's turn.
class Turn
{
public:
    Turn();
    ~Turn();
    Turn(const Turn&) = delete;

    static void Afterwards(std::function<void()> job);   // when the lock has been given back
    static void Aside(const std::function<void()>& job); // now, without the lock

    static void WakeAll(); // after a change that somebody may be waiting for
    static void Sleep(Clock::time_point until = Clock::time_point::max()); // or until woken

    static void WaitFor(const auto& condition)
    {
        while (!condition())
            Sleep();
    }

private:
    std::unique_lock<std::mutex> m_lock;
    std::vector<std::function<void()>> m_jobs;
};

// The library still calls while the process ends, so nothing global is ever destroyed.
template <class State>
State& Global()
{
    static State& state = *new State;
    return state;
}

}
