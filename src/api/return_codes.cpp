#include "api/return_codes.h"

#include "device/errors.h"
#include "platform/dialogs.h"

#include <algorithm>
#include <iterator>
#include <new>

namespace {

struct Row
{
    int32_t internal;
    int32_t api;
    const char* text;
};

constexpr Row kRows[] = {
#define ROW(internal, api, text) {internal, api, text},
#include "api/return_codes.inc"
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

int32_t ErrorCodeFromCurrentException()
{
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
    case 0x00000000:
    case 0x00000103:
        return kSuccess;
    case 0xC0000002:
    case 0xC00000BB:
        return kNotSupported;
    case 0xC0000008:
        return kInvalidHandle;
    case 0xC000000D:
        return kInvalidParameter;
    case 0xC000000E:
        return kNoCamera;
    case 0xC0000017:
        return kOutOfMemory;
    case 0xC0000022:
        return kAccessDenied;
    case 0xC000003F:
        return 510;
    case 0xC00000B5:
        return kTimeout;
    case 0xC00000E9:
        return kIoFailed;
    default:
        return kFailure;
    }
}
