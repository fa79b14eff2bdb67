// How drivers in this process read and fill the records of requests, which lie at any address.
#pragma once

#include "oslib/nt_status.h"

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

namespace devicedriver {

// Cuts what is too long, so that the text always ends.
template <size_t N>
void SetText(char (&target)[N], std::string_view text)
{
    std::memset(target, 0, N);
    text.copy(target, N - 1);
}

template <class Record>
Record Load(std::span<const uint8_t> buffer, size_t offset = 0)
{
    Record record;
    std::memcpy(&record, buffer.data() + offset, sizeof record);
    return record;
}

// Copies an answer that fills the whole buffer.
template <class Record>
NtStatus Answer(std::span<uint8_t> buffer, const Record& record)
{
    if (buffer.size() != sizeof record)
        return kStatusInvalidParameter;
    std::memcpy(buffer.data(), &record, sizeof record);
    return kStatusSuccess;
}

}
