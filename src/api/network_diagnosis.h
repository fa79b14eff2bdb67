// Why a camera on the network could not be opened.
#pragma once

#include <cstdint>

// The word is what the application asked for. A more precise internal code, or the given one.
int32_t DiagnoseNetworkOpenFailure(uint32_t handleWord, int32_t code);
