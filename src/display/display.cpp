#include "display/display.h"

#include "device/errors.h"

#include <mutex>

struct CDisplay::State
{
    std::mutex mutex;
    int32_t x = 0, y = 0; // of the image's first pixel in the window
};

CDisplay::CDisplay(CMemory& memory, CDisplayManager& displays)
    : m_state(std::make_unique<State>()), m_memory(memory), m_displays(displays)
{
}

CDisplay::~CDisplay() = default;

int CDisplay::SetDisplayPosition(int32_t x, int32_t y)
{
    std::lock_guard lock(m_state->mutex);
    m_state->x = x;
    m_state->y = y;
    return kSuccess;
}
