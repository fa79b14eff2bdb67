// The buffer that comes with a command. Whoever takes the command says what it holds.
#pragma once

#include "device/errors.h"

#include <cstdint>
#include <cstring>

namespace camera {

// Throws 32 when the size is another than that of the value.
struct CommandBuffer
{
    void* data;
    uint32_t size;
    int missing = kInvalidParameter; // thrown when there is no buffer

    template <class T = uint32_t>
    void Expect() const
    {
        if (size != sizeof(T))
            throw VYIErrorException(kInvalidParameter);
        if (!data)
            throw VYIErrorException(missing);
    }

    template <class T = uint32_t>
    T Get() const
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
};

}
