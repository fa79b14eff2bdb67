#include "devicedriver/user_space/frame_clock.h"

#include <algorithm>
#include <utility>

namespace devicedriver {

uint64_t FrameClock::Now() const
{
    return platform::LocalFileTime() - m_beginning;
}

// Images come late, each by another time, but never early: what seems early shows how late the others were.
// No date is later than the present then, so none steps back. Lateness is followed within a minute, as no two
// clocks run alike. More of it means that the camera has started anew or that somebody has set the computer's
// clock.
uint64_t FrameClock::Beginning(uint64_t timeStamp, uint64_t localTime)
{
    constexpr int64_t kLatest = 5'000'000; // half a second
    constexpr int64_t kMinute = 600'000'000;
    const auto passed = static_cast<int64_t>(timeStamp - std::exchange(m_lastTimeStamp, timeStamp));
    const auto difference = static_cast<int64_t>(localTime - timeStamp - m_beginning);
    const bool isCertain = difference < 0 || difference > kLatest;
    m_beginning += isCertain ? difference : difference * std::clamp<int64_t>(passed, 0, kMinute) / kMinute;
    return m_beginning;
}

}
