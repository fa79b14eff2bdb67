#include "devicedriver/user_space/frame_clock.h"

#include "platform/system.h"

#include <cstdlib>

namespace devicedriver {

uint64_t FrameClock::Now() const
{
    return platform::LocalFileTime() - m_beginning;
}

// Images come a little late, each by another time, and no two clocks run alike. So small differences are
// followed, by less than lies between two images. Larger ones mean that the camera has started anew or that
// somebody has set the computer's clock.
uint64_t FrameClock::Beginning(uint64_t timeStamp)
{
    constexpr int64_t tolerance = 1'000'000; // 100 ms
    constexpr int64_t images = 256;          // that share a difference: fast ones never step back
    const uint64_t beginning = platform::LocalFileTime() - timeStamp;
    const auto difference = static_cast<int64_t>(beginning - m_beginning);
    m_beginning += std::abs(difference) > tolerance ? difference : difference / images;
    return m_beginning;
}

}
