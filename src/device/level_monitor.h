// Watches a value of the camera, its temperature, and tells when it crosses a level.
#pragma once

#include "oslib/periodic_timer.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

class CDevice;

class LevelMonitor
{
public:
    using Levels = std::array<double, 3>;                  // fallen below, reached, reached the highest
    using Reader = std::function<std::optional<double>()>; // empty: nothing to compare now

    explicit LevelMonitor(CDevice& device); // levels by the kind of camera
    LevelMonitor(const Levels& levels, Reader read);

    // Handlers run on the timers' thread, in the order of their groups 3 to 5. Watches are 0 to 2. Answer
    // kInvalidParameter for other numbers.
    int Connect(uint32_t watch, uint32_t group, std::function<void()> handler);
    int Disconnect(uint32_t watch, uint32_t group);
    int SetLevel(uint32_t watch, double level);

    void Start(); // looks once a second
    void Stop();
    void Poll();
    uint32_t GetState() const; // 0 normal, 1 and 2: the second or third level has been reached

private:
    // A watch that has fired stays silent until an opposite one fires.
    struct Watch
    {
        std::atomic<double> level;
        std::atomic<bool> fired;
        std::multimap<uint32_t, std::function<void()>> handlers;
    };
    void Fire(Watch& watch);

    const Reader m_read;
    std::array<Watch, 3> m_watches;
    std::mutex m_mutex; // of the handlers and the timer
    std::unique_ptr<oslib::PeriodicTimer> m_timer;
};
