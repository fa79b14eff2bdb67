/*
 * Hands one recursive lock to callers by ticket, lets a timed taker go in between them, and can
 * give up its whole depth for a while, with the state guarded by m_mutex.
 */
#include "device/settings_lock.h"

#include <utility>

void SettingsLock::Take(uint32_t depth)
{
    std::unique_lock lock(m_mutex);
    if (!IsMine()) {
        const uint32_t ticket = m_ticketsGiven++;
        // A served ticket makes the next one due, but its holder gets in only once the depth is 0
        // and no try_lock_for is waiting.
        m_changed.wait(lock, [&] { return ticket == m_ticketsServed && m_depth == 0 && !m_controlsWait; });
        ++m_ticketsServed;
        m_owner = std::this_thread::get_id();
    }
    m_depth += depth;
}

void SettingsLock::lock()
{
    Take(1);
}

void SettingsLock::unlock()
{
    const std::lock_guard lock(m_mutex);
    if (--m_depth == 0)
        m_changed.notify_all();
}

bool SettingsLock::try_lock_for(std::chrono::milliseconds patience)
{
    std::unique_lock lock(m_mutex);
    m_controlsWait = true;
    const bool isFree = m_changed.wait_for(lock, patience, [&] { return m_depth == 0; });
    m_controlsWait = false;
    if (isFree) {
        m_owner = std::this_thread::get_id();
        m_depth = 1;
    }
    return isFree;
}

SettingsLock::Loan::Loan(SettingsLock& lock, bool isNeeded) : m_lock(lock)
{
    const std::lock_guard guard(lock.m_mutex);
    if (isNeeded && lock.IsMine()) {
        m_depth = std::exchange(lock.m_depth, 0);
        lock.m_changed.notify_all();
    }
}

SettingsLock::Loan::~Loan()
{
    if (m_depth > 0)
        m_lock.Take(m_depth);
}
