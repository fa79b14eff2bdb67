// Loops whose turns are shared among threads: the caller's own, and workers that all callers in the process
// share.
#pragma once

#include <cstdint>

namespace platform {

// How many turns a thread takes at once, for all loops from now on.
constexpr int64_t kEqualShares = 0; // as many as each of the others
void SetTurnsAtOnce(int64_t count);

// Calls turn(context, i) for i = first, first + step ... before end, and returns when all have returned.
// Wakes as many workers as the loop is worth, and never waits for one that hasn't begun: without any, the
// caller does all turns itself. A turn's exception ends the loop and is the caller's.
using Turn = void (*)(const void* context, int64_t i);
void ShareTurns(int64_t first, int64_t end, int64_t step, Turn turn, const void* context);

namespace { // pixel kernels are compiled for several instruction sets: each has its own copy

// Calls work(i) for i = first, first + step ... before end.
template <class Work>
inline void ForEachTurn(int64_t first, int64_t end, int64_t step, bool parallel, const Work& work)
{
    if (parallel) {
        const Turn turn = [](const void* context, int64_t i) { (*static_cast<const Work*>(context))(i); };
        ShareTurns(first, end, step, turn, &work);
        return;
    }
    for (int64_t i = first; i < end; i += step)
        work(i);
}

}
}
