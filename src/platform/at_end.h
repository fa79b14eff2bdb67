// The end of the process, or of the library when it is unloaded.
#pragma once

#include <csignal>
#include <initializer_list>
#include <unistd.h>

namespace platform {

// The end waits for most threads of the library, so exit() would hang or fail there. Those that are begun
// while one exists leave signals whose handlers may call it to others. Not for threads that call the
// application's functions: programs that are started there couldn't be ended.
class NoExitOnNewThreads
{
public:
    NoExitOnNewThreads()
    {
        sigset_t ending;
        sigemptyset(&ending);
        for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGALRM, SIGTERM})
            sigaddset(&ending, signal);
        pthread_sigmask(SIG_BLOCK, &ending, &m_before);
    }
    ~NoExitOnNewThreads() { pthread_sigmask(SIG_SETMASK, &m_before, nullptr); }
    NoExitOnNewThreads(const NoExitOnNewThreads&) = delete;

private:
    sigset_t m_before;
};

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
