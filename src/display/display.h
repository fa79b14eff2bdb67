#pragma once
#include "device/driver_base.h"
class CMemory;
class CDisplayManager
{
public:
    CDisplayManager();
};
class CDisplay
{
public:
    explicit CDisplay(CMemory& memory);
};
