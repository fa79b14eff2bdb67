#include "link/outage.h"

#include "base/return_codes.h"

#include <utility>

namespace {

constexpr int kMostLostOtherwise = 2; // whoever loses one, or its second attempt, mends that himself

thread_local int lostInARow = 0;
thread_local bool hasBeenOut = false;

}

void NoteAnswer(int code)
{
    lostInARow = code == kIoFailed || code == kTimeout ? lostInARow + 1 : 0;
    hasBeenOut |= lostInARow > kMostLostOtherwise;
}

bool TakeOutage()
{
    return std::exchange(hasBeenOut, false);
}
