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
#include <vector>

namespace platform {
namespace {

// A number that the system has given to another file meanwhile must not be written to.
bool IsEventFd(int handle)
{
    std::error_code failed;
    const auto target = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(handle), failed);
    return !failed && target == "anon_inode:[eventfd]";
}

// poll, going on with the rest of the time after a signal.
int PollFor(std::vector<pollfd>& files, uint32_t ms)
{
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::milliseconds(ms);
    for (;;) {
        int rest = -1;
        if (ms != UINT32_MAX) {
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
            rest = static_cast<int>(std::clamp<int64_t>(left, 0, INT32_MAX));
        }
        const int found = poll(files.data(), files.size(), rest);
        if (found >= 0 || errno != EINTR)
            return found;
    }
}

}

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
    std::swap(m_handle, other.m_handle);
    std::swap(m_manual, other.m_manual);
    return *this;
}

SharedEvent SharedEvent::Adopt(int handle, bool manual)
{
    SharedEvent event;
    event.m_manual = manual;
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
    std::vector<pollfd> file{{m_handle, POLLIN, 0}};
    eventfd_t count = 0;
    if (m_handle >= 0 && PollFor(file, 0) > 0)
        eventfd_read(m_handle, &count);
}

bool SharedEvent::Wait(uint32_t ms)
{
    SharedEvent* const self = this;
    return WaitAny({&self, 1}, ms) == 0;
}

int SharedEvent::WaitAny(std::span<SharedEvent* const> events, uint32_t ms)
{
    std::vector<pollfd> files;
    for (const SharedEvent* event : events)
        files.push_back({event->m_handle, POLLIN, 0}); // poll passes over -1
    if (PollFor(files, ms) <= 0)
        return -1;
    for (size_t i = 0; i < files.size(); ++i) {
        if (!(files[i].revents & POLLIN))
            continue;
        if (!events[i]->m_manual)
            events[i]->Reset();
        return static_cast<int>(i);
    }
    return -1;
}

}
