// The error box. Any answer but OK switches it off again.
#pragma once

#include <cstdint>

void SetErrorReport(bool on);
bool IsErrorReportOn();
void ReportApiError(const char* function, int32_t internal);
