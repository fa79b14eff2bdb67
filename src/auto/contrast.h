/*
 * Declares two controls that are constructed from a device, explicitly only.
 */
#pragma once
#include "device/driver_base.h"
class CDevice;
class CAutoWBCtrl
{
public:
    explicit CAutoWBCtrl(CDevice& device);
};
class CAutoContrastCtrl
{
public:
    explicit CAutoContrastCtrl(CDevice& device);
};
