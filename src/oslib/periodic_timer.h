#pragma once
#include <cstdint>
#include <functional>
namespace oslib {
struct PeriodicTimer
{
    PeriodicTimer(uint32_t ms, std::function<void()> call);
    ~PeriodicTimer(); // waits for a running call, unless on its own thread
};
}
