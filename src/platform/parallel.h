// Loops whose turns are shared among threads, by OpenMP.
#pragma once

#include <cstdint>

namespace platform {

// Starts the OpenMP runtime with a schedule such as "dynamic,1"; later calls change nothing. False where it
// can't start: it would end the program.
bool StartOpenMP(const char* schedule);
bool HasOpenMP(); // it was started

namespace { // pixel kernels are compiled for several instruction sets: each has its own copy

// Calls work(i) for i = first, first + step ... before end. Without threads OpenMP isn't asked at all, as
// even a parallel region for one thread would start its runtime.
template <class Work>
inline void ForEachTurn(int64_t first, int64_t end, int64_t step, bool parallel, const Work& work)
{
    if (!parallel) {
        for (int64_t i = first; i < end; i += step)
            work(i);
        return;
    }
#pragma omp parallel for schedule(runtime)
    for (int64_t i = first; i < end; i += step)
        work(i);
}

}
}
