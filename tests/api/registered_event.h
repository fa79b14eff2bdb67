// An event of an open camera, for tests that count them.
#pragma once

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <cstdint>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

// An eventfd that is registered with the camera.
class RegisteredEvent
{
public:
    RegisteredEvent(uint32_t camera, uint32_t event) : m_camera(camera), m_event(event)
    {
        EXPECT_EQ(vy_InitEvent(camera, m_handle, event), 0);
        EXPECT_EQ(vy_EnableEvent(camera, event), 0);
    }
    ~RegisteredEvent()
    {
        vy_DisableEvent(m_camera, m_event);
        vy_ExitEvent(m_camera, m_event);
        close(m_handle);
    }
    RegisteredEvent(const RegisteredEvent&) = delete;

    uint64_t Take(int ms = 0)
    {
        pollfd file{m_handle, POLLIN, 0};
        eventfd_t count = 0;
        return poll(&file, 1, ms) == 1 && eventfd_read(m_handle, &count) == 0 ? count : 0;
    }

    // Events may come a moment after the call that captured the image has returned.
    uint64_t TakeAll(uint64_t expected)
    {
        uint64_t total = 0;
        while (total < expected) {
            const uint64_t count = Take(30000);
            if (count == 0)
                break;
            total += count;
        }
        return total + Take(20);
    }

private:
    const uint32_t m_camera, m_event;
    const int m_handle = eventfd(0, EFD_NONBLOCK);
};
