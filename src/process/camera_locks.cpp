/*
 * Locks cameras so that one thread can ask another to give way. InterruptAndLockDevice raises the
 * slot's busy count while it tries for the mutex; the holder can see that through
 * IsCurrentHandleBusy, and LockHandle steps back for it. Lock depths, the current camera and the
 * patience belong to each thread, so a lock must be released by the thread that took it.
 */
#include "process/process.h"

#include "base/errors.h"
#include "platform/system.h"

#include <algorithm>
#include <chrono>
#include <optional>

namespace {

constexpr uint32_t kNoHandle = UINT32_MAX;

using Clock = HurriedCalls::Clock;

thread_local uint32_t currentHandle = kNoHandle;
thread_local std::optional<Clock::duration> patience; // of HurriedCalls; none: without end

// How often a thread has locked each camera: exported functions call others.
thread_local std::array<uint8_t, Process::kMaxHandle + 1> lockDepth{};

void OnLocked(uint32_t handle)
{
    ++lockDepth[handle];
    currentHandle = handle;
}

void Lock(oslib::FairMutex& mutex)
{
    if (!patience) {
        mutex.lock();
        return;
    }
    const auto start = Clock::now();
    const bool isLocked = mutex.try_lock_for(*patience);
    // Charged before the throw, so that failed waits use up patience too.
    HurriedCalls::LosePatience(start);
    if (!isLocked)
        throw VYIErrorException(kMultiplexerBusy);
}

}

void Process::LockHandle(uint32_t handle)
{
    Slot& slot = m_slots[handle];
    Lock(slot.mutex);
    // Only a thread without this camera gives way. One that already holds it would keep its outer
    // lock while waiting here, and the interrupting thread could never get the mutex.
    while (slot.busy > 0 && lockDepth[handle] == 0) {
        slot.mutex.unlock();
        platform::SleepMs(1);
        Lock(slot.mutex);
    }
    OnLocked(handle);
}

bool Process::InterruptAndLockDevice(uint32_t handle, const std::atomic<bool>& cancelled)
{
    Slot& slot = m_slots[handle];
    const auto start = Clock::now();
    // Raised before the first try and lowered on success and failure alike; threads in LockHandle
    // wait until it is back at zero.
    ++slot.busy;
    bool locked = slot.mutex.try_lock();
    while (!locked && !cancelled && HurriedCalls::HasPatience(start)) {
        platform::SleepMs(1);
        locked = slot.mutex.try_lock();
    }
    --slot.busy;
    HurriedCalls::LosePatience(start);
    if (locked)
        OnLocked(handle);
    return locked;
}

void Process::UnlockDevice(uint32_t handle)
{
    // Inner unlocks leave the camera current; only the outermost one clears it.
    if (--lockDepth[handle] == 0)
        currentHandle = kNoHandle;
    m_slots[handle].mutex.unlock();
}

bool Process::IsCurrentHandleBusy() const
{
    return currentHandle != kNoHandle && m_slots[currentHandle].busy > 0;
}

HurriedCalls::HurriedCalls()
{
    patience = std::chrono::milliseconds(500);
}

HurriedCalls::~HurriedCalls()
{
    patience.reset();
}

bool HurriedCalls::HasPatience(Clock::time_point since)
{
    return !patience || Clock::now() - since < *patience;
}

void HurriedCalls::LosePatience(Clock::time_point since)
{
    // The budget is shared by all waits of a HurriedCalls: after 200 ms of 500, the next may take
    // 300. It stops at zero.
    if (patience)
        patience = std::max(*patience - (Clock::now() - since), Clock::duration::zero());
}
