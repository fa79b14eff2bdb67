#include "core/callbacks.h"

#include "base/errors.h"

namespace Callback {

int Mgr::Register(Function function, void* context, uint32_t* id)
{
    if (!function)
        return kInvalidParameter;
    std::lock_guard lock(m_mutex);
    if (m_function)
        return kAccessDenied;
    m_function = function;
    m_context = context;
    *id = 1;
    return kSuccess;
}

int Mgr::Unregister(uint32_t id)
{
    std::lock_guard lock(m_mutex);
    if (!m_function)
        return kNoCamera;
    if (id == 0)
        return kInvalidParameter;
    m_function = nullptr;
    return kSuccess;
}

uint32_t Mgr::Invoke(const S_VY_CALLBACK_EVCTX_IMAGE_PROCESSING& image,
                     S_VY_CALLBACK_FDBK_IMAGE_PROCESSING* feedback)
{
    std::lock_guard lock(m_mutex);
    if (!m_function)
        return 0;
    const S_VY_CALLBACK_EVCTX_IMAGE_PROCESSING copy = image;
    S_VY_CALLBACK_FDBK_IMAGE_PROCESSING answer{};
    const uint32_t result = m_function(m_context, &copy, &answer);
    *feedback = answer;
    return result;
}

}
