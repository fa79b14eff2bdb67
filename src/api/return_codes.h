#pragma once
#include "oslib/nt_status.h"
#include <cstdint>
int32_t TranslateReturnCode(int32_t internal);
int32_t NtStatusToErrorCode(NtStatus status);
int32_t NtStatusToApiCode(NtStatus status);
int32_t ErrorCodeFromCurrentException();
const char* GetErrorText(int32_t internal); // null: no text
void ReportApiError(const char* function, int32_t internal);
