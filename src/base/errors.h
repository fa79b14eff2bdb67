// Failures inside the library: an internal return code, either returned or carried by an exception.
#pragma once

#include "base/return_codes.h"

#include <cstdint>
#include <exception>

class VYIErrorException : public std::exception
{
public:
    explicit VYIErrorException(int32_t returnCode) : code(returnCode) {}
    const char* what() const noexcept override { return ""; }

    int32_t code;
};

int32_t ErrorCodeFromCurrentException(); // to be called in a catch block

// For sequences that end at the first failure: Check throws it, and Guarded turns it into the answer.
inline void Check(int32_t result)
{
    if (result != kSuccess)
        throw VYIErrorException(result);
}

inline void Require(bool condition, int32_t code = kInvalidParameter)
{
    if (!condition)
        throw VYIErrorException(code);
}

template <class Work>
int32_t Guarded(Work work)
{
    try {
        work();
        return kSuccess;
    } catch (...) {
        return ErrorCodeFromCurrentException();
    }
}

inline void CheckRange(uint32_t value, uint32_t minimum, uint32_t maximum, uint32_t step)
{
    if (value < minimum || value > maximum || value % step != 0)
        throw VYIErrorException(kInvalidParameter);
}
