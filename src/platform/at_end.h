// The end of the process, or of the library when it is unloaded.
#pragma once

#include <unistd.h>

namespace platform {

// A static one does its work then, before everything that was there earlier is gone. Not in a child made by
// fork, which has neither the threads nor the cameras.
class AtEnd
{
public:
    explicit AtEnd(void (*work)()) : m_work(work) {}
    ~AtEnd()
    {
        if (getpid() == m_process)
            m_work();
    }
    AtEnd(const AtEnd&) = delete;

private:
    void (*const m_work)();
    const pid_t m_process = getpid();
};

}
