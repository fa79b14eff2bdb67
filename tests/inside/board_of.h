// For what no simulated camera tells of its board.
#pragma once

#include "link/queue.h"

inline Board& BoardOf(CDrvQueueMgr& link)
{
    return const_cast<Board&>(link.board);
}
