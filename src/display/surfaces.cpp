#include "display/surfaces.h"

#include <mutex>

struct CDisplayManager::State
{
    std::mutex mutex;
    uint32_t window = 0;
};

CDisplayManager::CDisplayManager() : m_state(std::make_unique<State>()) {}

CDisplayManager::~CDisplayManager() = default;

void CDisplayManager::SetWindow(uint32_t window)
{
    std::lock_guard lock(m_state->mutex);
    m_state->window = window;
}
