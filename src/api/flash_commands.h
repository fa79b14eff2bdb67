// The commands of vy_IO that concern the flash.
#pragma once

#include "base/command_buffer.h"

#include <cstdint>

class CDevice;

// VY_IO_GLOBAL_FLASH to VY_IO_SET_FLASH_AUTO, but those for pulses and single pins
int FlashCommand(CDevice& device, uint32_t command, const CommandBuffer& parameter);
