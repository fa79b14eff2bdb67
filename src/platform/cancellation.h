// pthread_cancel ends a thread in the middle of what it does. Inside the library it would leave locks behind.
#pragma once

#include <pthread.h>

namespace platform {

// While one exists, this thread goes on; a thread that was cancelled ends soon afterwards, or at once where
// the application wants that.
class Uncancelled
{
public:
    Uncancelled() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &m_before); }
    ~Uncancelled() noexcept(false) { pthread_setcancelstate(m_before, nullptr); }
    Uncancelled(const Uncancelled&) = delete;

private:
    int m_before = 0;
};

}
