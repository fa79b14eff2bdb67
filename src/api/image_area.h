// The part of the sensor that is read: what the functions that change it share.
#pragma once

#include <vyra/vyra.h>

#include <cstdint>

class CDevice;
struct CommandBuffer;

// Lines that the sensor adds below the image count in both.
int SetImageArea(CDevice& device, const VY_RECT& area);
VY_RECT GetAreaToRestore(CDevice& device); // with the flags of its position

// The commands of vy_AOI for several areas.
int SeveralAreasCommand(CDevice& device, uint32_t command, const CommandBuffer& parameter);
