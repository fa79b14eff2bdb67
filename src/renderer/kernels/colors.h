// Red, green and blue: of one pixel, or in vectors of many.
#pragma once

#include "renderer/conversion.h"
#include "renderer/kernels/lanes.h"

#include <array>

namespace renderer {
namespace {

template <class T>
struct Color
{
    T red, green, blue;
};

// The same function on the reds, the greens and the blues.
template <class Function, class... Colors>
inline auto EachChannel(Function function, const Colors&... colors)
{
    return Color{function(colors.red...), function(colors.green...), function(colors.blue...)};
}

template <int bits, class T>
inline auto Limit(const Color<T>& color)
{
    return EachChannel([](T value) { return Limit<bits>(value); }, color);
}

template <class T>
struct CellColors
{
    Color<T> pixel[2][2]; // [line][column]
    bool mayBeNegative = true;
};

#if VL
// The pixels of many cells as they lie in their two lines, limited to so many bits.
template <int bits>
using LineColors = std::array<Color<Vector<SampleOf<bits>>>, 2>;

template <int bits, class V>
inline LineColors<bits> AsLines(const CellColors<V>& cells)
{
    const auto narrow = [](V upper, V lower) { return Narrow(upper, lower); };
    const auto even = EachChannel(narrow, cells.pixel[0][0], cells.pixel[1][0]);
    const auto odd = EachChannel(narrow, cells.pixel[0][1], cells.pixel[1][1]);
    const auto limit = [&](auto values) {
        return Limit<bits>(cells.mayBeNegative ? NotNegative(values) : values);
    };
    return {EachChannel([&](auto a, auto b) { return limit(Zip<0>(a, b)); }, even, odd),
            EachChannel([&](auto a, auto b) { return limit(Zip<1>(a, b)); }, even, odd)};
}

template <class V>
inline auto AsCells(const std::array<Color<V>, 2>& lines)
{
    const auto even = [](V samples) { return Even(samples); };
    const auto odd = [](V samples) { return Odd(samples); };
    return CellColors<decltype(Even(V()))>{{{EachChannel(even, lines[0]), EachChannel(odd, lines[0])},
                                            {EachChannel(even, lines[1]), EachChannel(odd, lines[1])}}};
}
#endif

}
}
