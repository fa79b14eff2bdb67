/*
 * Silences a callback context that the SDK may still call, and keeps it in a list that is never
 * freed.
 */
#include "zent/sdk_event.h"

namespace zent::core {

void CallbackContext::Abandon(std::unique_ptr<CallbackContext> context)
{
    {
        const std::lock_guard lock(context->m_mutex);
        context->Clear();
    }
    static std::mutex mutex;
    static auto& abandoned = *new std::vector<std::unique_ptr<CallbackContext>>;
    const std::lock_guard lock(mutex);
    abandoned.push_back(std::move(context));
}

}
