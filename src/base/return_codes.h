// Internal return codes, the codes of the C interface, driver states: one table turns each into the next.
#pragma once

#include "oslib/nt_status.h"

#include <cstdint>

#define ROW(name, internal, api, text) inline constexpr int32_t name = internal;
#include "base/return_codes.inc"
#undef ROW

int32_t TranslateReturnCode(int32_t internal); // the code of the C interface, -1 when it has none
int32_t NtStatusToErrorCode(NtStatus status);  // a driver's answer as internal code
int32_t NtStatusToApiCode(NtStatus status);

const char* GetErrorText(int32_t internal); // null: no text
