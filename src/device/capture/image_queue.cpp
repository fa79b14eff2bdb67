/*
 * Keeps the numbers of filled memories in a deque under one mutex, from Push() until a wait takes
 * them, a flush drops them or the queue closes. Each number other than 0 stands for a lock on its
 * memory: dropping the entry gives the lock back, while a wait hands it on with the number. One
 * condition variable tells of new images, cancelled waits and, for the destructor, of waiters that
 * have left. Init() has to come first, as a closed queue refuses waits and unlocks what is pushed.
 */
#include "device/capture/image_queue.h"

#include "base/errors.h"
#include "pictures/image_memory.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

CImageQueue::~CImageQueue()
{
    std::unique_lock lock(m_mutex);
    Close();
    // Threads that Close() has woken still need the mutex and the condition variable, so these
    // must outlive the last waiter.
    m_changed.wait(lock, [&] { return m_waiting == 0; });
}

int CImageQueue::Init()
{
    std::lock_guard lock(m_mutex);
    if (m_open)
        Close();
    m_open = true;
    return kSuccess;
}

int CImageQueue::Exit()
{
    std::lock_guard lock(m_mutex);
    if (!m_open)
        return kFailure;
    Close();
    return kSuccess;
}

void CImageQueue::Close()
{
    if (m_open) {
        for (int32_t image : m_images)
            Unlock(image);
        m_images.clear();
        m_memory.UnlockAllImages(); // also what the application took and still holds
        m_open = false;
    }
    ++m_cancels;
    m_changed.notify_all();
}

void CImageQueue::Unlock(int32_t image)
{
    // A damaged image is queued as a negative number but has its memory locked like others; 0 has
    // none.
    if (image != 0)
        m_memory.UnlockImage(std::abs(image));
}

int CImageQueue::WaitForNextImage(uint32_t timeoutMs, int32_t* image)
{
    std::unique_lock lock(m_mutex);
    if (!m_open)
        return kFailure;
    if (m_images.empty()) {
        // Comparing with the count at the start lets a cancellation end the waits under way, not
        // later ones.
        const uint64_t cancelsBefore = m_cancels;
        ++m_waiting;
        const bool woken = m_changed.wait_for(lock, std::chrono::milliseconds(timeoutMs), [&] {
            return !m_images.empty() || m_cancels != cancelsBefore;
        });
        --m_waiting;
        m_changed.notify_all();
        if (!woken)
            return 1;
        // Cancelling wins over an image that came at the same moment; that stays for the next
        // wait.
        if (m_cancels != cancelsBefore)
            return 2;
    }
    if (image)
        *image = m_images.front();
    m_images.pop_front();
    return kSuccess;
}

int CImageQueue::CancelWait()
{
    std::lock_guard lock(m_mutex);
    if (!m_open)
        return kNullPointer;
    ++m_cancels;
    m_changed.notify_all();
    return kSuccess;
}

int CImageQueue::GetCount(uint32_t* count)
{
    std::lock_guard lock(m_mutex);
    if (!m_open)
        return kNullPointer;
    *count = CountImages();
    return kSuccess;
}

int CImageQueue::Flush()
{
    return KeepNewest(0);
}

int CImageQueue::KeepNewest(uint32_t count)
{
    std::lock_guard lock(m_mutex);
    if (!m_open)
        return kNullPointer;
    uint32_t images = CountImages();
    if (images < count)
        return kInvalidParameter;
    // What was lost before the first image that stays is of no use to anybody.
    while (!m_images.empty() && (images > count || !IsImage(m_images.front()))) {
        // With 5, -3, 0, 7 and a count of 1, 5 goes as surplus, then -3 and 0 as leading failures;
        // 7 stays.
        images -= IsImage(m_images.front());
        Unlock(m_images.front());
        m_images.pop_front();
    }
    return kSuccess;
}

uint32_t CImageQueue::CountImages() const
{
    return uint32_t(std::ranges::count_if(m_images, IsImage));
}

bool CImageQueue::IsOpen()
{
    std::lock_guard lock(m_mutex);
    return m_open;
}

void CImageQueue::Push(int32_t image)
{
    std::lock_guard lock(m_mutex);
    if (!m_open) {
        Unlock(image);
        return;
    }
    if (const int code = Guarded([&] { m_images.push_back(image); })) {
        Unlock(image);
        throw VYIErrorException(code);
    }
    m_changed.notify_all();
}
