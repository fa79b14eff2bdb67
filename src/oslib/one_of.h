// The test for lists of sensors, modes and codes.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <utility>

constexpr bool IsOneOf(auto value, std::initializer_list<int> list)
{
    return std::ranges::any_of(list, [value](int entry) { return std::cmp_equal(value, entry); });
}
