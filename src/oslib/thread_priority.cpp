/*
 * Maps priorities to seven steps of niceness: 14 / 15 picks 19, 45 / 15 picks 0 and 100 / 15 picks
 * -20, the last.
 */
#include "oslib/thread_priority.h"

#include <sys/resource.h>

namespace oslib {

NtStatus SetThreadPriority(uint32_t threadId, uint32_t priority)
{
    // Idle, lowest, below normal, normal, above normal, highest, time critical.
    constexpr int kNiceness[] = {19, 10, 5, 0, -5, -10, -20};
    constexpr uint32_t kPrioritiesPerClass = 15;
    if (!IsThreadPriority(priority))
        return kStatusInvalidParameter;
    const int niceness = kNiceness[priority / kPrioritiesPerClass];
    // Linux takes a thread's id here and changes that thread alone.
    return setpriority(PRIO_PROCESS, threadId, niceness) == 0 ? kStatusSuccess : kStatusFailed;
}

}
