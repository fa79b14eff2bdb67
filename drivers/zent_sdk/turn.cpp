/*
 * Serialises the simulation: a Turn holds the one mutex while it lives, and the static functions
 * reach it through a thread-local pointer, so they need a live Turn on the calling thread.
 */
#include "drivers/zent_sdk/turn.h"

#include <condition_variable>

namespace zent_sim {
namespace {

struct Lock
{
    std::mutex mutex;
    std::condition_variable changed;
};

thread_local Turn* current = nullptr;

}

Turn::Turn() : m_lock(Global<Lock>().mutex)
{
    current = this;
}

Turn::~Turn()
{
    current = nullptr;
    // Unlocked before the jobs run, so that a job can take a Turn itself.
    m_lock.unlock();
    for (const auto& job : m_jobs)
        job();
}

void Turn::Afterwards(std::function<void()> job)
{
    current->m_jobs.push_back(std::move(job));
}

void Turn::Aside(const std::function<void()>& job)
{
    current->m_lock.unlock();
    job();
    current->m_lock.lock();
}

void Turn::WakeAll()
{
    Global<Lock>().changed.notify_all();
}

void Turn::Sleep(Clock::time_point until)
{
    if (until == Clock::time_point::max())
        Global<Lock>().changed.wait(current->m_lock);
    else
        Global<Lock>().changed.wait_until(current->m_lock, until);
}

}
