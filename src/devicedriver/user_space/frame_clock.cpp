#include "devicedriver/user_space/frame_clock.h"

#include "platform/system.h"

#include <cstdlib>

namespace devicedriver {

uint64_t FrameClock::Now() const
{
    return platform::LocalFileTime() - m_beginning;
}

// Images come a little late, each by another time, so small differences don't count. Larger ones mean that
// the camera has started anew or that somebody has set the computer's clock.
uint64_t FrameClock::Beginning(uint64_t timeStamp)
{
    constexpr int64_t tolerance = 1'000'000; // 100 ms
    const uint64_t beginning = platform::LocalFileTime() - timeStamp;
    if (std::abs(static_cast<int64_t>(beginning - m_beginning)) > tolerance)
        m_beginning = beginning;
    return m_beginning;
}

}
