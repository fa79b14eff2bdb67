// Keeps live images stopped while a camera changes something that they can't go through.
#pragma once

#include "base/errors.h"
#include "link/driver_base.h"

#include <vyra/vyra.h>

#include <utility>

namespace camera {

// Starts them again on every way out, as it does with a single image that is awaited. Does nothing where no
// capture runs, so pauses may be nested.
class LivePause
{
public:
    explicit LivePause(CDriverBase& device) : m_device(device) // throws when they can't be stopped
    {
        uint32_t running = 0, endless = 0;
        if (!device.link.IsCapturing(&running))
            return;
        if (!running) {
            device.link.turns.AwaitArrived();
            return;
        }
        device.link.IsLiveEndless(&endless);
        Check(device.link.StopLive(VY_STOP_NOW));
        m_wasLive = endless != 0;
        m_stopped = m_wasLive || !device.link.HasSingleImage(); // which may have come just before
    }
    ~LivePause()
    {
        Guarded([&] { Resume(); });
    }
    LivePause(const LivePause&) = delete;
    LivePause& operator=(const LivePause&) = delete;

    // For a caller that reports how the new start went.
    int Resume()
    {
        uint32_t sequence = 0;
        if (!std::exchange(m_stopped, false))
            return kSuccess;
        return m_wasLive ? m_device.host.CaptureVideo(0, 0) : m_device.link.StartCapture(&sequence, 1);
    }

private:
    CDriverBase& m_device;
    bool m_stopped = false, m_wasLive = false;
};

}
