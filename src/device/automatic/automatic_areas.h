// The parts of the image that the automatic functions look at. Each new area of the image makes them the
// whole of it, so that whoever only puts the image back notes them first.
#pragma once

#include "device/automatic/software_control.h"

#include <vyra/vyra.h>

class CDevice;

class AutomaticAreas
{
public:
    explicit AutomaticAreas(CDevice& device);
    void PutBack(CDevice& device) const; // those that fit into the image

private:
    ControlArea m_brightness, m_whiteBalance;
    VY_RECT m_peakWhite;
};
