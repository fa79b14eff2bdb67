// Waiting for what another thread does. The limit only ends a test that has failed, so it is generous: the
// machine may be busy.
#pragma once

#include <chrono>
#include <thread>

bool Eventually(auto condition, std::chrono::milliseconds pause = std::chrono::milliseconds(2))
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(pause);
    }
    return true;
}
