// How the library starts its threads. The application's signal handlers run on its own threads alone: here
// they would interrupt work that holds locks, and longjmp would leave for another thread's stack.
#pragma once

#include <csignal>
#include <initializer_list>
#include <thread>
#include <utility>

namespace platform {

// Threads that are started while one exists get only the signals that they cause themselves, and a
// profiler's.
class NoSignalsForNewThreads
{
public:
    NoSignalsForNewThreads()
    {
        sigset_t blocked;
        sigfillset(&blocked);
        for (const int taken : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP, SIGSYS, SIGPROF})
            sigdelset(&blocked, taken);
        pthread_sigmask(SIG_BLOCK, &blocked, &m_before);
    }
    ~NoSignalsForNewThreads() { pthread_sigmask(SIG_SETMASK, &m_before, nullptr); }
    NoSignalsForNewThreads(const NoSignalsForNewThreads&) = delete;

private:
    sigset_t m_before;
};

inline sigset_t BlockedSignals() // of this thread
{
    sigset_t blocked;
    pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
    return blocked;
}

// While one exists, this thread blocks these signals alone. A function of the application needs those of its
// own threads: a program that it starts has them, too, and with all blocked couldn't be ended.
class SignalMask
{
public:
    explicit SignalMask(const sigset_t& blocked) { pthread_sigmask(SIG_SETMASK, &blocked, &m_before); }
    ~SignalMask() { pthread_sigmask(SIG_SETMASK, &m_before, nullptr); }
    SignalMask(const SignalMask&) = delete;

private:
    sigset_t m_before;
};

template <class Work>
std::thread StartThread(Work&& work)
{
    const NoSignalsForNewThreads guard;
    return std::thread(std::forward<Work>(work));
}

}
