/*
 * Keeps a list of monitors that after Enumerate holds one to four entries, and finds the first
 * whose area contains a window's origin.
 */
#include "display/monitors.h"

using platform::Desktop;

namespace {

constexpr size_t kMostMonitors = 4;

// A point left of or above the area gives a negative difference, which as an unsigned number is
// huge: one comparison checks both ends. With area.x 1920, x 1919 becomes 4294967295.
bool Holds(platform::Rect area, platform::Point point)
{
    return uint32_t(point.x - area.x) < area.width && uint32_t(point.y - area.y) < area.height;
}

}

void CMultiMon::Enumerate()
{
    const Desktop& desktop = *Desktop::Get();
    m_monitors = desktop.Monitors();
    if (m_monitors.size() > kMostMonitors)
        m_monitors.resize(kMostMonitors);
    if (m_monitors.empty()) {
        const platform::Size screen = desktop.ScreenSize();
        m_monitors.push_back({"display", {0, 0, screen.width, screen.height}, desktop.BitsPerPixel()});
    }
}

size_t CMultiMon::MonitorIndexFromWindow(uint32_t window) const
{
    const std::optional<platform::Point> origin = Desktop::Get()->OriginOf(window);
    for (size_t index = 0; origin && index < m_monitors.size(); ++index) {
        if (Holds(m_monitors[index].area, *origin))
            return index;
    }
    return 0;
}
