/*
 * Maps the library's identifiers to its file descriptors and sets or polls them. Signal and Take
 * hold the mutex during their system calls, so once Unregister returns, nothing here touches that
 * descriptor any more.
 */
#include "drivers/sim/remote_events.h"

#include <poll.h>
#include <unistd.h>

namespace sim {

NtStatus RemoteEvents::Register(const RemoteEventDescriptor& event)
{
    const std::lock_guard lock(m_mutex);
    // A second registration of the same identifier replaces the descriptor. The former one stays
    // open, as it is only borrowed.
    m_handles[event.identifier] = static_cast<int>(event.handle);
    return kStatusSuccess;
}

NtStatus RemoteEvents::Unregister(const RemoteEventDescriptor& event)
{
    const std::lock_guard lock(m_mutex);
    m_handles.erase(event.identifier);
    return kStatusSuccess;
}

bool RemoteEvents::Has(uint32_t identifier) const
{
    const std::lock_guard lock(m_mutex);
    return m_handles.contains(identifier);
}

void RemoteEvents::Signal(uint32_t identifier)
{
    const std::lock_guard lock(m_mutex);
    const uint64_t one = 1;
    if (const auto event = m_handles.find(identifier); event != m_handles.end())
        (void)!write(event->second, &one, sizeof one);
}

bool RemoteEvents::Take(uint32_t identifier)
{
    const std::lock_guard lock(m_mutex);
    const auto event = m_handles.find(identifier);
    if (event == m_handles.end())
        return false;
    pollfd state{event->second, POLLIN, 0};
    uint64_t count;
    // A poll without waiting comes first, so that the read doesn't block on an unset event with
    // the mutex held.
    return poll(&state, 1, 0) == 1 && read(event->second, &count, sizeof count) == sizeof count;
}

}
