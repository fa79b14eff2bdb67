// Rows that are exposed one after the other: when all of them are exposed at once.
#pragma once

#include <cstdint>

class CDrvQueueMgr;

struct FlashWindow
{
    uint32_t delay, duration; // microseconds
};

// shutterRows: exposure in rows. rowMs: time of a row. -1 with an empty window when no moment fits all rows.
int RollingFlashWindow(CDrvQueueMgr& queue, double rowMs, uint32_t height, uint32_t shutterRows,
                       FlashWindow* window);
