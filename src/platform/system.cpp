#include "platform/system.h"

#include <chrono>
#include <cstdio>
#include <thread>
#include <unistd.h>

namespace platform {

uint32_t ThreadId()
{
    return static_cast<uint32_t>(gettid());
}

void SleepMs(uint32_t ms)
{
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

uint64_t TickMs()
{
    const auto sinceStart = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(sinceStart).count();
}

void DebugOutput(std::string_view text)
{
    std::fwrite(text.data(), 1, text.size(), stderr);
}

}
