// What the module is programmed with at each start.
#pragma once

#include "camera/mt9p111_module/module_registers.h"

namespace mt9p111 {

void StartProcessor(ModuleRegisters& registers); // after a reset: clock, patch and the settings of both modes
void LoadProcessing(ModuleRegisters& registers); // colours, tones, white balance, noise
void LoadAutofocus(ModuleRegisters& registers);

}
