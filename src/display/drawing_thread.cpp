/*
 * Started threads enter a process-wide set; at exit, a handler bars new starts and joins all that
 * are in it.
 */
#include "display/drawing_thread.h"

#include "base/errors.h"
#include "platform/at_end.h"

#include <set>

struct DrawingThread::All
{
    static All& Get()
    {
        // Never deleted, so that it outlasts static objects.
        static All& all = *new All;
        return all;
    }

    std::mutex mutex; // before that of a thread
    std::set<DrawingThread*> threads;
    bool hasEnded = false;
};

bool DrawingThread::Start(std::function<void()> work)
{
    All& all = All::Get();
    const std::lock_guard lock(all.mutex);
    if (all.hasEnded)
        return false;
    all.threads.insert(this);
    // Set before the thread exists, as its work may ask IsRunning at once.
    m_isRunning = true;
    if (!Attempt([&] { m_thread = std::thread(std::move(work)); }))
        m_isRunning = false; // the system has no more threads
    return m_isRunning;
}

void DrawingThread::End()
{
    Join();
    All& all = All::Get();
    const std::lock_guard lock(all.mutex);
    all.threads.erase(this);
}

void DrawingThread::Join()
{
    m_isRunning = false;
    // End and the exit handler may meet here: the second waits, then finds nothing left to join.
    const std::lock_guard lock(m_joining);
    if (m_thread.joinable())
        m_thread.join();
}

void DrawingThread::EndBeforeDrivers()
{
    static const platform::AtEnd end([] {
        All& all = All::Get();
        const std::lock_guard lock(all.mutex);
        all.hasEnded = true;
        // The lock is held while joining, so work that calls Start or End by now would deadlock.
        for (DrawingThread* thread : all.threads)
            thread->Join();
    });
}
