// Dates for images whose camera only counts the time since it got power.
#pragma once

#include "platform/system.h"

#include <cstdint>

namespace devicedriver {

// All times are in 100 ns.
class FrameClock
{
public:
    // Local time when the camera's clock was 0, told with each image that arrives. It changes by little from
    // one to the next, until one of the two clocks is set.
    uint64_t Beginning(uint64_t timeStamp, uint64_t localTime = platform::LocalFileTime());

    // For an image without a time stamp: what the camera's clock shows. Of a camera that never sends any it
    // is local time.
    uint64_t Now() const;

private:
    uint64_t m_beginning = 0;
    uint64_t m_lastTimeStamp = 0;
};

}
