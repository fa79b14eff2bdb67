/*
 * Turns internal return codes into the codes and texts of the C interface, and exceptions and
 * driver states into internal codes. Codes and texts come from one table, found by binary search
 * on the internal code; a driver state becomes an internal code first and then goes through the
 * same table. The error box uses both lookups, and its switch is atomic because calls may come
 * from several threads.
 */
#include "api/return_codes.h"

#include "device/errors.h"
#include "platform/dialogs.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <new>
#include <string>

namespace {

struct Row
{
    int32_t internal;
    int32_t api;
    const char* text;
};

// The rows must be in ascending order of the internal code, or the binary search in Find misses
// some.
constexpr Row kRows[] = {
#define ROW(internal, api, text) {internal, api, text},
#include "api/return_codes.inc"
#undef ROW
};
static_assert(std::size(kRows) == 216);

std::atomic<bool> showErrors{false};

const Row* Find(int32_t internal)
{
    // lower_bound yields the first row that isn't smaller, which may belong to another code: with
    // rows 5 and 7, a search for 6 stops at 7. Hence the comparison below.
    auto row = std::lower_bound(std::begin(kRows), std::end(kRows), internal,
                                [](const Row& r, int32_t code) { return r.internal < code; });
    return row != std::end(kRows) && row->internal == internal ? row : nullptr;
}

}

int32_t TranslateReturnCode(int32_t internal)
{
    const Row* row = Find(internal);
    return row ? row->api : -1;
}

const char* GetErrorText(int32_t internal)
{
    const Row* row = Find(internal);
    return row ? row->text : nullptr;
}

int32_t ErrorCodeFromCurrentException()
{
    // Rethrows the exception being handled, so this may be called only from within a catch block;
    // elsewhere the bare throw ends the program.
    try {
        throw;
    } catch (const VYIErrorException& error) {
        return error.code;
    } catch (const std::bad_alloc&) {
        return kOutOfMemory;
    } catch (...) {
        return kException;
    }
}

int32_t NtStatusToErrorCode(NtStatus status)
{
    switch (status) {
    case kStatusSuccess:
    case kStatusPending:
        return kSuccess;
    case kStatusNotImplemented:
    case kStatusNotSupported:
        return kNotSupported;
    case kStatusInvalidHandle:
        return kInvalidHandle;
    case kStatusInvalidParameter:
        return kInvalidParameter;
    case kStatusNoSuchDevice:
        return kNoCamera;
    case kStatusNoMemory:
        return kOutOfMemory;
    case kStatusBusy:
        return kAccessDenied;
    case kStatusDataDiffers:
        return 510;
    case kStatusTimeout:
        return kTimeout;
    case kStatusIoError:
        return kIoFailed;
    default:
        return kFailure;
    }
}

int32_t NtStatusToApiCode(NtStatus status)
{
    return TranslateReturnCode(NtStatusToErrorCode(status));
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
    const char* text = GetErrorText(internal);
    // A missing text is replaced by an empty one, since a null pointer must not be added to a
    // std::string.
    const std::string message = std::string("Function ") + function + " returned with error " +
                                std::to_string(TranslateReturnCode(internal)) + " = " + (text ? text : "") +
                                "\n";
    const auto answer =
        platform::ShowMessage("Vyra API function call failed", message, platform::Buttons::OkCancel);
    if (answer != platform::Answer::Ok)
        showErrors = false;
}
