/*
 * Watches a camera's temperature and calls handlers when it crosses one of three levels. A timer
 * calls Poll once a second, which reads the value and compares it with three watches: falling
 * below the lowest level, reaching the middle one and reaching the highest. A watch that has fired
 * stays silent until a crossing the other way arms it again, so a value that wavers around one
 * level doesn't call again and again. The mutex guards the handlers and the timer and is not held
 * while handlers run.
 */
#include "device/level_monitor.h"

#include "base/board_types.h"
#include "base/errors.h"
#include "device/device.h"

#include <vector>

namespace {

constexpr uint32_t kPeriodMs = 1000;

// Celsius. Cameras on the network, and those with their electronics, may get warmer.
constexpr LevelMonitor::Levels kWarm = {70, 75, 80};
constexpr LevelMonitor::Levels kCool = {60, 65, 70};

LevelMonitor::Levels LevelsOf(const CDevice& device)
{
    if (device.link.board.IsZent())
        return device.link.board.Is(board::kZentGigE) ? kWarm : kCool;
    return device.driver.IsNetworkCamera() ? kWarm : kCool;
}

std::optional<double> ReadTemperature(CDevice& device)
{
    DeviceInformationRecord information{};
    if (!device.driver.IsOpen() || device.QueryDeviceInfoRecord(&information) != kSuccess ||
        information.temperature == 0)
        return std::nullopt;
    // Comes in sixteenths of a degree: 1120 is 70 degrees. Zero counts as no reading.
    return information.temperature / 16.0;
}

}

LevelMonitor::LevelMonitor(CDevice& device)
    : LevelMonitor(LevelsOf(device), [&device] { return ReadTemperature(device); })
{
}

LevelMonitor::LevelMonitor(const Levels& levels, Reader read) : m_read(std::move(read))
{
    for (uint32_t i = 0; i < levels.size(); ++i)
        m_watches[i].level = levels[i];
    // Starts as fired, so a cold camera doesn't report a fall at the first reading.
    m_watches[0].fired = true;
}

int LevelMonitor::Connect(uint32_t watch, uint32_t group, std::function<void()> handler)
{
    if (watch >= m_watches.size() || group < 3 || group > 5)
        return kInvalidParameter;
    std::lock_guard lock(m_mutex);
    m_watches[watch].handlers.emplace(group, std::move(handler));
    return kSuccess;
}

int LevelMonitor::Disconnect(uint32_t watch, uint32_t group)
{
    if (watch >= m_watches.size() || group < 3 || group > 5)
        return kInvalidParameter;
    std::lock_guard lock(m_mutex);
    m_watches[watch].handlers.erase(group);
    return kSuccess;
}

int LevelMonitor::SetLevel(uint32_t watch, double level)
{
    if (watch >= m_watches.size())
        return kInvalidParameter;
    m_watches[watch].level = level;
    return kSuccess;
}

uint32_t LevelMonitor::GetState() const
{
    return m_watches[2].fired ? 2 : m_watches[1].fired ? 1 : 0;
}

void LevelMonitor::Start()
{
    Stop();
    auto timer = std::make_unique<oslib::PeriodicTimer>(kPeriodMs, [this] { Poll(); });
    std::lock_guard lock(m_mutex);
    m_timer.swap(timer);
}

void LevelMonitor::Stop()
{
    std::unique_ptr<oslib::PeriodicTimer> timer; // ends without the lock, which its call takes
    std::lock_guard lock(m_mutex);
    // Locals end in reverse order: first the lock, then the old timer.
    timer.swap(m_timer);
}

void LevelMonitor::Poll()
{
    const std::optional<double> value = m_read();
    if (!value)
        return;
    auto& [fallen, reached, highest] = m_watches;
    // With levels 60, 65 and 70, a jump from 50 to 72 calls only the highest watch. At 62 nothing
    // happens; at 59 the lowest fires and arms the other two.
    if (!highest.fired && *value >= highest.level) {
        reached.fired = true; // stays silent on the same way up
        fallen.fired = false;
        Fire(highest);
    }
    if (!reached.fired && *value >= reached.level) {
        fallen.fired = false;
        Fire(reached);
    }
    if (!fallen.fired && *value < fallen.level) {
        reached.fired = false;
        highest.fired = false;
        Fire(fallen);
    }
}

void LevelMonitor::Fire(Watch& watch)
{
    watch.fired = true;
    std::vector<std::function<void()>> handlers;
    {
        std::lock_guard lock(m_mutex);
        // Copied under the lock and called without it, so a handler may itself connect or
        // disconnect.
        for (const auto& [group, handler] : watch.handlers)
            handlers.push_back(handler);
    }
    for (const auto& handler : handlers)
        handler();
}
