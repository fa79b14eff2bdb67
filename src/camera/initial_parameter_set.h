// Which parameter set a camera loads when it opens: a setting of the user.
#pragma once

#include <cstdint>

// 0 none, 1 and 2 the camera's own.
uint32_t ReadInitialParameterSetSetting();
int WriteInitialParameterSetSetting(uint32_t kind);
int ConfigureInitialParameterSet(uint32_t command, void* parameter, uint32_t size);
uint32_t InitialParameterSetCapability(); // its bit of VY_CONFIGURATION_CAPS
