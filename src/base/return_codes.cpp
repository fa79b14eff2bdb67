#include "base/return_codes.h"

#include <algorithm>
#include <iterator>

namespace {

struct Row
{
    int32_t internal;
    int32_t api;
    const char* text;
};

constexpr Row kRows[] = {
#define ROW(name, internal, api, text) {internal, api, text},
#include "base/return_codes.inc"
#undef ROW
};
static_assert(std::size(kRows) == 216);

const Row* Find(int32_t internal)
{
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
        return kWrongChecksum;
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
