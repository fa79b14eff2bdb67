// Values in requests and messages, at any address. What lies outside the buffer reads 0 and is not written.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

namespace sim {

using Buffer = std::span<uint8_t>;

template <class Value>
Value Load(std::span<const uint8_t> buffer, size_t offset)
{
    Value value{};
    if (offset + sizeof value <= buffer.size())
        std::memcpy(&value, buffer.data() + offset, sizeof value);
    return value;
}

template <class Value>
void Store(Buffer buffer, size_t offset, const Value& value)
{
    if (offset + sizeof value <= buffer.size())
        std::memcpy(buffer.data() + offset, &value, sizeof value);
}

inline uint32_t BigEndian(std::span<const uint8_t> bytes)
{
    uint32_t value = 0;
    for (const uint8_t byte : bytes)
        value = value << 8 | byte;
    return value;
}

inline void PutBigEndian(Buffer bytes, uint32_t value)
{
    for (size_t i = bytes.size(); i-- > 0; value >>= 8)
        bytes[i] = static_cast<uint8_t>(value);
}

}
