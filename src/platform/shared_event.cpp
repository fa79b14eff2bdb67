/*
 * Keeps an event in the counter of an eventfd: above zero it is set, at zero it is not. Set adds
 * one, Reset reads the counter back to zero, and Wait polls for it and then resets unless the
 * event is manual. Each object owns its descriptor and closes it; -1 marks an empty one, on which
 * Set does nothing and no wait succeeds.
 */
#include "platform/shared_event.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <filesystem>
#include <poll.h>
#include <string>
#include <sys/eventfd.h>
#include <unistd.h>
#include <utility>

namespace platform {
namespace {

// A number that the system has given to another file meanwhile must not be written to.
bool IsEventFd(int handle)
{
    // The number is looked up anew on each call; one that is closed has no link, so the read fails
    // and it doesn't count as an event.
    std::error_code failed;
    const auto target = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(handle), failed);
    return !failed && target == "anon_inode:[eventfd]";
}

// poll, going on with the rest of the time after a signal. Without allocations: threads that nobody could
// tell of a failure wait here.
bool IsReadable(int handle, uint32_t ms)
{
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::milliseconds(ms);
    pollfd file{handle, POLLIN, 0}; // poll passes over -1
    for (;;) {
        int rest = -1;
        if (ms != UINT32_MAX) {
            // Rounded up, so that 0.4 ms left waits 1 ms instead of ending early. The lower bound
            // matters after a late signal: poll would take a negative rest as no limit.
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
            rest = static_cast<int>(std::clamp<int64_t>(left, 0, INT32_MAX));
        }
        const int found = poll(&file, 1, rest);
        if (found >= 0 || errno != EINTR)
            return found > 0 && (file.revents & POLLIN);
    }
}

}

// The counter starts at 1 or 0. Non-blocking, so that a read in Reset returns even if another
// thread has emptied the counter since the poll.
SharedEvent::SharedEvent(bool manual, bool set)
    : m_handle(eventfd(set, EFD_CLOEXEC | EFD_NONBLOCK)), m_manual(manual)
{
}

SharedEvent::~SharedEvent()
{
    if (m_handle >= 0)
        close(m_handle);
}

SharedEvent::SharedEvent(SharedEvent&& other) noexcept
    : m_handle(std::exchange(other.m_handle, -1)), m_manual(other.m_manual)
{
}

SharedEvent& SharedEvent::operator=(SharedEvent&& other) noexcept
{
    // The old descriptor goes to the other object, whose destructor closes it.
    std::swap(m_handle, other.m_handle);
    std::swap(m_manual, other.m_manual);
    return *this;
}

SharedEvent SharedEvent::Adopt(int handle, bool manual)
{
    SharedEvent event;
    event.m_manual = manual;
    // The caller's handle stays the caller's to close. If duplicating fails, fcntl gives -1 and
    // the event is empty.
    if (handle >= 0 && IsEventFd(handle))
        event.m_handle = fcntl(handle, F_DUPFD_CLOEXEC, 0);
    return event;
}

void SharedEvent::Set()
{
    if (m_handle >= 0)
        eventfd_write(m_handle, 1);
}

void SharedEvent::Reset()
{
    eventfd_t count = 0;
    // One read takes the whole count: after three calls of Set, a single Reset clears the event.
    if (IsReadable(m_handle, 0))
        eventfd_read(m_handle, &count);
}

bool SharedEvent::Wait(uint32_t ms)
{
    if (!IsReadable(m_handle, ms))
        return false;
    if (!m_manual)
        Reset();
    return true;
}

}
