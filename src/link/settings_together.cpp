#include "link/settings_together.h"

#include "link/driver.h"
#include "platform/system.h"

#include <algorithm>
#include <utility>

namespace {

thread_local int living = 0;
thread_local uint64_t allPassed = 0; // when they will have; on the clock of TickMs

}

void LetImagesPass(uint32_t ms)
{
    constexpr uint32_t kSettlesMs = 100; // clocks and supplies need their time, too
    if (living > 0 && ms > kSettlesMs) {
        allPassed = std::max(allPassed, platform::TickMs() + ms);
        ms = kSettlesMs;
    }
    platform::SleepMs(ms);
}

SettingsTogether::SettingsTogether(CDriver& driver) : m_driver(driver)
{
    ++living;
}

SettingsTogether::~SettingsTogether()
{
    if (--living > 0)
        return;
    const uint64_t end = std::exchange(allPassed, 0), now = platform::TickMs();
    if (end > now && !m_driver.IsGone())
        platform::SleepMs(static_cast<uint32_t>(end - now));
}
