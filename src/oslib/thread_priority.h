// How much of the processor a thread gets when there isn't enough for all.
#pragma once

#include "oslib/nt_status.h"

#include <cstdint>

namespace oslib {

constexpr bool IsThreadPriority(uint32_t priority)
{
    return priority >= 1 && priority <= 100; // 45 to 59 is normal
}

// For a thread of this process, by its platform::ThreadId. kStatusFailed where the system doesn't grant it:
// lowering is open to everybody, raising needs CAP_SYS_NICE or room under RLIMIT_NICE.
NtStatus SetThreadPriority(uint32_t threadId, uint32_t priority);

}
