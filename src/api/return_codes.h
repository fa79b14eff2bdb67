// Internal return codes, the codes of the C interface, driver states: one table turns each into the next.
#pragma once

#include "oslib/nt_status.h"

#include <cstdint>

// Refusals of more than one family of functions, beside those of device/errors.h.
inline constexpr int32_t kImageLocked = 119;
inline constexpr int32_t kNoMemoryBoard = 504;
inline constexpr int32_t kNotWithTrigger = 509;
inline constexpr int32_t kNoColorsToBalance = 532;
inline constexpr int32_t kInvalidColorFormat = 545;
inline constexpr int32_t kNotWithSyncTrigger = 553;

int32_t TranslateReturnCode(int32_t internal); // the code of the C interface, -1 when it has none
int32_t NtStatusToErrorCode(NtStatus status);  // a driver's answer as internal code
int32_t NtStatusToApiCode(NtStatus status);

const char* GetErrorText(int32_t internal); // null: no text

// The error box. Any answer but OK switches it off again.
void SetErrorReport(bool on);
bool IsErrorReportOn();
void ReportApiError(const char* function, int32_t internal);
