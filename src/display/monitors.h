// The monitors of the desktop, and which of them shows a window.
#pragma once

#include "platform/desktop.h"

#include <cstddef>
#include <vector>

class CMultiMon
{
public:
    // Takes the first four. A desktop that tells of none has one, "display", as large as the screen.
    void Enumerate();
    const std::vector<platform::Monitor>& GetMonitors() const { return m_monitors; }

    size_t MonitorIndexFromWindow(uint32_t window) const; // that holds its top left corner; 0 when none does

private:
    std::vector<platform::Monitor> m_monitors;
};
