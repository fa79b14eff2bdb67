#include "renderer/engine.h"

namespace renderer {

struct CEngine::State
{
    std::recursive_mutex mutex;
    CSensorBase* sensor = nullptr;
};

CEngine::CEngine() : m_state(std::make_unique<State>()) {}

CEngine::~CEngine() = default;

void CEngine::SetSensor(CSensorBase* sensor)
{
    m_state->sensor = sensor;
}

CSensorBase* CEngine::GetSensor() const
{
    return m_state->sensor;
}

std::recursive_mutex& CEngine::Mutex()
{
    return m_state->mutex;
}

}
