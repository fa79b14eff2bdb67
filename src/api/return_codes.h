// Internal return codes, the codes of the C interface, driver states: one table turns each into the next.
#pragma once

#include "oslib/nt_status.h"

#include <cstdint>

int32_t TranslateReturnCode(int32_t internal); // the code of the C interface, -1 when it has none
int32_t NtStatusToErrorCode(NtStatus status);  // a driver's answer as internal code
int32_t NtStatusToApiCode(NtStatus status);

const char* GetErrorText(int32_t internal); // null: no text

// The error box. Any answer but OK switches it off again.
void SetErrorReport(bool on);
bool IsErrorReportOn();
void ReportApiError(const char* function, int32_t internal);
