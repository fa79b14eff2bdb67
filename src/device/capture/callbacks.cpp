/*
 * Keeps one application function with its context and runs it on the caller's thread while the
 * mutex is free. Run counts a call before the work and again after it; AwaitReturn compares the
 * two counts, so whoever has called Pause or Unregister can then wait for a call already under
 * way.
 */
#include "device/capture/callbacks.h"

#include "base/errors.h"
#include "process/process.h"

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
    uint32_t result = 0;
    Run([&] {
        Function function = nullptr;
        void* context = nullptr;
        {
            // Both are read under one lock, so a Register in between can't pair one function with
            // another's context.
            std::lock_guard lock(m_mutex);
            function = m_function;
            context = m_context;
        }
        if (!function)
            return;
        const S_VY_CALLBACK_EVCTX_IMAGE_PROCESSING copy = image;
        S_VY_CALLBACK_FDBK_IMAGE_PROCESSING answer{};
        result = function(context, &copy, &answer);
        *feedback = answer;
    });
    return result;
}

void Mgr::Run(const std::function<void()>& work)
{
    {
        std::lock_guard lock(m_mutex);
        // Tested and counted under the same lock: once Pause has returned, a call is either
        // counted already or doesn't happen.
        if (m_isPaused)
            return;
        m_caller = std::this_thread::get_id();
        ++m_calls;
    }
    struct Return // also by an exception of the application
    {
        ~Return()
        {
            std::lock_guard lock(mgr.m_mutex);
            mgr.m_caller = std::thread::id();
            ++mgr.m_returns;
            mgr.m_returned.notify_all();
        }
        Mgr& mgr;
    } const whenDone{*this};
    const HurriedCalls hurry;
    work();
}

void Mgr::Pause()
{
    std::lock_guard lock(m_mutex);
    m_isPaused = true;
}

void Mgr::Resume()
{
    std::lock_guard lock(m_mutex);
    m_isPaused = false;
}

bool Mgr::AwaitReturn(std::chrono::milliseconds patience)
{
    std::unique_lock lock(m_mutex);
    // The count is taken once, so later calls don't prolong the wait: with 5 calls begun and 4
    // returned it ends at the fifth return.
    return m_returned.wait_for(lock, patience,
                               [&, call = m_calls] { return m_returns >= call || IsRunningHere(); });
}

}
