// Waiting for what another thread does. The limit only ends a test that has failed, so it is generous: the
// machine may be busy, and sanitizers take several times as long.
#pragma once

#include <chrono>
#include <thread>

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr std::chrono::seconds kPatience{120};
#else
inline constexpr std::chrono::seconds kPatience{30};
#endif

bool Eventually(auto condition, std::chrono::milliseconds pause = std::chrono::milliseconds(2))
{
    const auto end = std::chrono::steady_clock::now() + kPatience;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(pause);
    }
    return true;
}
