// For what no simulated camera tells of its board.
#pragma once

#include "link/queue.h"

inline Board& BoardOf(CDrvQueueMgr& queue)
{
    return const_cast<Board&>(queue.board);
}
