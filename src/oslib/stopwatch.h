// Measures how long something takes.
#pragma once

#include <chrono>
#include <cstdint>

namespace oslib {

class Stopwatch
{
public:
    void Restart() { m_start = Clock::now(); }
    int64_t ElapsedMs() const { return Elapsed<std::chrono::milliseconds>(); }
    int64_t ElapsedUs() const { return Elapsed<std::chrono::microseconds>(); }

private:
    using Clock = std::chrono::steady_clock;

    template <class Unit>
    int64_t Elapsed() const
    {
        return std::chrono::duration_cast<Unit>(Clock::now() - m_start).count();
    }

    Clock::time_point m_start = Clock::now();
};

}
