#include "camera/classic/rolling_shutter.h"

#include "link/queue.h"

int RollingFlashWindow(CDrvQueueMgr& queue, double rowMs, uint32_t height, uint32_t shutterRows,
                       FlashWindow* window)
{
    *window = {};
    uint32_t triggered = 0;
    if (!queue.IsTriggerActive(&triggered))
        return -1;

    const double row = rowMs * 1000;
    const double exposure = row * shutterRows;
    double delay = 0, duration = 0, latest = 0;
    if (triggered) {
        delay = (height + 2.0) * row;
        duration = (static_cast<double>(shutterRows) - height + 3) * row;
        latest = exposure + 2;
    } else {
        const double frame = queue.GetFramePeriod() * 10.0;
        latest = frame - row;
        delay = (height - 1.0) * row + (frame - exposure);
        duration = latest - delay;
    }
    if (delay > latest || duration < 0 || delay < 0)
        return -1;
    *window = {static_cast<uint32_t>(delay), static_cast<uint32_t>(duration)};
    return 0;
}
