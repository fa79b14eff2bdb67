// The function of the application that sees every image of one camera before it is converted.
#pragma once

#include <vyra/vyra.h>

#include <cstdint>
#include <mutex>

namespace Callback {

using Function = decltype(VY_CALLBACK::function);

// Holds at most one function. Results are internal return codes.
class Mgr
{
public:
    int Register(Function function, void* context,
                 uint32_t* id);  // kInvalidParameter: no function, kAccessDenied: there is one already
    int Unregister(uint32_t id); // kNoCamera: there is none, kInvalidParameter: id 0. Waits while the
                                 // function runs on another thread

    // The function gets copies of both records. Answers its result, 0 without a function.
    uint32_t Invoke(const S_VY_CALLBACK_EVCTX_IMAGE_PROCESSING& image,
                    S_VY_CALLBACK_FDBK_IMAGE_PROCESSING* feedback);

private:
    std::recursive_mutex m_mutex;
    Function m_function = nullptr;
    void* m_context = nullptr;
};

}
