// The settings of a camera of the Zent SDK, which keeps them itself, or writes them to a file of the SDK's.
#pragma once

#include "parameters/parameter_sets.h"

std::shared_ptr<parameter_set::IParameterSetImpl> CreateZentParameterSet(CDevice& device);

// The settings that the user has chosen for opening. The colour mode stays.
void LoadInitialZentSet(CDevice& device);

// The camera's own standard settings; what it doesn't know itself stays as it is.
int ResetZentToDefault(CDevice& device);
