// The buffer that comes with a command. Whoever takes the command says what it holds.
#pragma once

#include "base/errors.h"

#include <cstddef>
#include <cstdint>
#include <cstring>

// Throws kInvalidParameter when the size is another than that of the value.
struct CommandBuffer
{
    void* data;
    uint32_t size;
    int32_t codeForNull = kInvalidParameter; // thrown when there is no buffer

    void Check(size_t wanted) const
    {
        Require(size == wanted);
        Require(data != nullptr, codeForNull);
    }

    template <class T = uint32_t>
    void Expect() const
    {
        Check(sizeof(T));
    }

    template <class T = uint32_t>
    T In() const
    {
        Expect<T>();
        T value;
        std::memcpy(&value, data, sizeof value);
        return value;
    }

    template <class T>
    void PutRecord(const T& value) const
    {
        Expect<T>();
        std::memcpy(data, &value, sizeof value);
    }

    void Put(uint32_t value) const { PutRecord(value); }

    // Asks only when the buffer fits. The query returns the value, or takes a T& and returns a code: then the
    // buffer is written only after a success.
    template <class T>
    int32_t Out(auto query) const
    {
        Expect<T>();
        T value{};
        int32_t code = kSuccess;
        if constexpr (requires { query(value); })
            code = query(value);
        else
            value = query();
        if (code == kSuccess)
            PutRecord(value);
        return code;
    }
};
