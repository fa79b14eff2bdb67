// Failures inside the library: an internal return code, either returned or carried by an exception.
//
// What nobody expected, like std::out_of_range, is a slip of our own, and callers only get a number. So the
// error log has a line for it, with the place that caught it: where it was thrown isn't known.
#pragma once

#include "base/return_codes.h"

#include <atomic>
#include <cstdint>
#include <exception>
#include <source_location>

// For functions whose failure nobody may drop without a word. GCC heeds [[nodiscard]] only where it knows the
// callee, which it doesn't of virtual functions.
#define VYRA_HEED [[gnu::warn_unused_result]]

class VYIErrorException : public std::exception
{
public:
    explicit VYIErrorException(int32_t returnCode,
                               std::source_location place = std::source_location::current())
        : code(returnCode), where(place)
    {
    }
    const char* what() const noexcept override { return ""; }

    int32_t code;
    std::source_location where; // for debuggers: who has refused
};

// For catch blocks. Both tell of what nobody expected: no VYIErrorException, no lack of memory, and nothing
// that others refuse, for which the SDK and the system throw a std::runtime_error.
int32_t ErrorCodeFromCurrentException(std::source_location where = std::source_location::current());
void TellSlip(std::source_location where = std::source_location::current());

inline std::atomic<void (*)(const char* line)> onUnexpectedException = nullptr; // writes it to the log

// For sequences that end at the first failure: Check throws it, and Guarded turns it into the answer.
inline void Check(int32_t result, std::source_location where = std::source_location::current())
{
    if (result != kSuccess)
        throw VYIErrorException(result, where);
}

inline void Require(bool condition, int32_t code = kInvalidParameter,
                    std::source_location where = std::source_location::current())
{
    if (!condition)
        throw VYIErrorException(code, where);
}

template <class Work>
int32_t Guarded(Work work, std::source_location where = std::source_location::current())
{
    try {
        work();
        return kSuccess;
    } catch (...) {
        return ErrorCodeFromCurrentException(where);
    }
}

// For what others may refuse without harm. Whether it succeeded.
template <class Work>
bool Attempt(Work work, std::source_location where = std::source_location::current())
{
    try {
        work();
        return true;
    } catch (const std::exception&) {
        TellSlip(where);
        return false;
    }
}

inline void CheckRange(uint32_t value, uint32_t minimum, uint32_t maximum, uint32_t step,
                       std::source_location where = std::source_location::current())
{
    Require(value >= minimum && value <= maximum && value % step == 0, kInvalidParameter, where);
}
