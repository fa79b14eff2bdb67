// Measures how long something takes, on the clock that tests can move on.
#pragma once

#include "platform/system.h"

#include <cstdint>
#include <optional>

namespace oslib {

// Runs from its construction.
class Stopwatch
{
public:
    void Restart() { *this = Stopwatch(); }
    void Stop() { m_stopUs = platform::TickUs(); } // the readings stand until the next Stop or Restart

    int64_t ElapsedUs() const { return (m_stopUs ? *m_stopUs : platform::TickUs()) - m_startUs; }
    int64_t ElapsedMs() const { return ElapsedUs() / 1000; }

    // Writes "label : 1.500" to the debugger's output, and returns these milliseconds.
    float Print(const char* label) const;

private:
    uint64_t m_startUs = platform::TickUs();
    std::optional<uint64_t> m_stopUs;
};

}
