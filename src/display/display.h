// Draws image memories into the application's window.
#pragma once

#include <cstdint>
#include <memory>

class CDisplayManager;
class CMemory;
class CMemoryElement;

class CDisplay
{
public:
    CDisplay(CMemory& memory, CDisplayManager& displays);
    ~CDisplay();

    int RenderImage(int32_t memoryId, uint32_t mode);
    int UpdateSurfaceMemory(CMemoryElement& memory);
    int HookDisplayWindow(uint32_t window, int32_t memoryId, bool on, uint32_t memoryType);
    bool IsDisplayModeChange(uint32_t oldMode, uint32_t newMode) const;
    int SetDisplayPosition(int32_t x, int32_t y);

private:
    struct State;
    std::unique_ptr<State> m_state;
    CMemory& m_memory;
    CDisplayManager& m_displays;
};
