// Plain loops over pixels, compiled twice: for every processor, and for those with AVX2.
#pragma once

#include "platform/simd_level.h"

#include <atomic>

// The cap of the settings is for the conversion kernels alone. Tests switch it off to compare both.
inline std::atomic<bool>& UsesAvx2()
{
    static std::atomic<bool> uses = DetectCpuSimdLevel() >= kAvx2Level;
    return uses;
}

// All that the loop calls becomes part of this function, so no other code comes to need AVX2.
[[gnu::target("avx2"), gnu::flatten]] auto RunWithAvx2(auto loop)
{
    return loop();
}

// The loop should capture by value: then the compiler knows that no store changes what it has captured.
[[gnu::flatten]] auto Vectorized(auto loop)
{
    return UsesAvx2().load(std::memory_order_relaxed) ? RunWithAvx2(loop) : loop();
}
