/*
 * Keeps one atomic switch for the whole process, off at the start; while it is on, a failed call's
 * name and translated code go into a message box.
 */
#include "api/error_report.h"

#include "base/return_codes.h"
#include "platform/dialogs.h"

#include <atomic>
#include <string>

namespace {

std::atomic<bool> showErrors{false};

}

void SetErrorReport(bool on)
{
    showErrors = on;
}

bool IsErrorReportOn()
{
    return showErrors;
}

void ReportApiError(const char* function, int32_t internal)
{
    if (!showErrors)
        return;
    // May be null; a string can't be built from that, so empty text stands in.
    const char* text = GetErrorText(internal);
    const std::string message = std::string("Function ") + function + " returned with error " +
                                std::to_string(TranslateReturnCode(internal)) + " = " + (text ? text : "") +
                                "\n";
    const auto answer =
        platform::ShowMessage("Vyra API function call failed", message, platform::Buttons::OkCancel);
    if (answer != platform::Answer::Ok)
        showErrors = false;
}
