#include "link/outage.h"

#include "base/return_codes.h"

#include <utility>

namespace {

constexpr int kMostLostOtherwise = 2; // whoever loses one, or its second attempt, mends that himself

thread_local int lostInARow = 0;
thread_local uint32_t lostRequests = 0;
thread_local bool hasBeenOut = false;

}

void NoteAnswer(int code)
{
    const bool isLost = code == kIoFailed || code == kTimeout;
    lostInARow = isLost ? lostInARow + 1 : 0;
    lostRequests += isLost;
    hasBeenOut |= lostInARow > kMostLostOtherwise;
}

bool TakeOutage()
{
    return std::exchange(hasBeenOut, false);
}

uint32_t LostRequests()
{
    return lostRequests;
}
