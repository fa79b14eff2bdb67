/*
 * Three classes tied by their constructors: a sequence needs images, images need a memory, and a
 * memory needs the driver's queue.
 */
#pragma once
#include "device/driver_base.h"
class CImage
{
public:
    explicit CImage(class CMemory& memory);
};
class CSequence
{
public:
    explicit CSequence(CImage& images);
};
class CMemory
{
public:
    explicit CMemory(CDrvQueueMgr& queue);
};
