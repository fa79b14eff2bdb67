#pragma once
#include "device/driver_base.h"
class CEEProm
{
public:
    explicit CEEProm(CDriverBase& base);
};
class CFunctions
{
public:
    explicit CFunctions(CDriverBase& base);
};
