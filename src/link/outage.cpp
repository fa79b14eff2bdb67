/*
 * Counts lost requests for each thread separately, and repeats questions to the driver while they
 * fail and patience lasts.
 */
#include "link/outage.h"

#include "base/return_codes.h"

#include <thread>
#include <utility>

namespace {

constexpr uint32_t kMostMended = 1; // lost requests that others mend

thread_local uint32_t lostRequests = 0, lostBefore = 0;

bool IsLost(int code)
{
    return code == kIoFailed || code == kTimeout;
}

}

void NoteAnswer(int code)
{
    lostRequests += IsLost(code);
}

void ForgetAnswer(int code)
{
    lostRequests -= IsLost(code);
}

// Each call starts a new count: from 3 to 4 lost requests is no outage, from 3 to 5 is one.
bool TakeOutage()
{
    return lostRequests - std::exchange(lostBefore, lostRequests) > kMostMended;
}

uint32_t LostRequests()
{
    return lostRequests;
}

int AskDriver(const std::function<int()>& ask, std::chrono::milliseconds patience,
              const std::function<bool()>& isCancelled)
{
    const auto end = std::chrono::steady_clock::now() + patience;
    // Asked at least once, even with no patience or when already cancelled.
    int code = ask();
    while ((IsLost(code) || code == kFailure) && !isCancelled() && std::chrono::steady_clock::now() < end) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        code = ask();
    }
    return code;
}
