// Long tables of register values can't be checked by eye, and a slip of the keyboard shows only as a poor
// image. A checksum beside the table lets the compiler notice every change:
//
//     constexpr RegisterValue kStart[]{{0x228, 48}, {0x27E, 8}};
//     static_assert(Checksum(kStart, &RegisterValue::address, &RegisterValue::value) == 0x1FBCFEAB);
#pragma once

#include <cstdint>
#include <functional>

namespace camera {

// FNV-1a over whole words, for tables that are summed in pieces.
class RunningChecksum
{
public:
    constexpr void Add(auto... words) { ((m_sum = (m_sum ^ static_cast<uint32_t>(words)) * kPrime), ...); }
    constexpr uint32_t Value() const { return m_sum; }

private:
    static constexpr uint32_t kPrime = 16777619;
    uint32_t m_sum = 2166136261;
};

// Over the named fields of each row, in their order. Without fields the rows are numbers themselves.
constexpr uint32_t Checksum(const auto& rows, auto... fields)
{
    RunningChecksum sum;
    for (const auto& row : rows) {
        if constexpr (sizeof...(fields) == 0)
            sum.Add(row);
        else
            sum.Add(std::invoke(fields, row)...);
    }
    return sum.Value();
}

}
