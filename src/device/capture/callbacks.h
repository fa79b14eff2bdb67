// Functions of the application on the capture thread of one camera: above all the one that sees every image
// before it is converted.
#pragma once

#include <vyra/vyra.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <thread>

namespace Callback {

using Function = decltype(VY_CALLBACK::function);

// Holds at most one function. Results are internal return codes. None of these locks is held while the
// function runs: it may itself wait for whoever calls here. The capture thread holds the image memory that
// comes next.
class Mgr
{
public:
    int Register(Function function, void* context,
                 uint32_t* id);  // kInvalidParameter: no function, kAccessDenied: there is one already
    int Unregister(uint32_t id); // kNoCamera: there is none, kInvalidParameter: id 0. It may still be running

    // The function gets copies of both records. Answers its result, 0 without a function.
    uint32_t Invoke(const S_VY_CALLBACK_EVCTX_IMAGE_PROCESSING& image,
                    S_VY_CALLBACK_FDBK_IMAGE_PROCESSING* feedback);
    // Work that calls another function; what follows holds for that as well.
    void Run(const std::function<void()>& work);
    bool IsRunningHere() const { return m_caller == std::this_thread::get_id(); }

    // From now on nobody calls a function, until Resume.
    void Pause();
    void Resume();

    // Waits until the function that runs now has returned; a function needn't wait for itself. False: it
    // takes longer than that.
    bool AwaitReturn(std::chrono::milliseconds patience);

private:
    std::mutex m_mutex;
    std::condition_variable m_returned;
    Function m_function = nullptr;
    void* m_context = nullptr;
    bool m_isPaused = false;
    uint64_t m_calls = 0, m_returns = 0;
    std::atomic<std::thread::id> m_caller{};
};

}
