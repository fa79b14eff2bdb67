// Writes vectors of three colours as pixels side by side.
#pragma once

#include "renderer/kernels/lanes.h"

#if VL
namespace renderer {
namespace {

template <class V>
constexpr int kGroup = 16 / sizeof(V{}[0]); // shuffles are cheap inside 16 bytes

template <auto from, class V>
inline V Shuffle(V a, V b, V c)
{
    constexpr int ofTwo = 2 * kElements<V>;
    V ab = Shuffle<[](int i) { return from(i) < ofTwo ? from(i) : i; }>(a, b);
    return Shuffle<[](int i) { return from(i) < ofTwo ? i : from(i) - kElements<V>; }>(ab, c);
}

// Low or high half of each group: a0 b0 a1 b1 ...
template <int half, class V>
inline V Zip(V a, V b)
{
    return Shuffle<[](int i) {
        constexpr int group = kGroup<V>;
        return i / group * group + half * group / 2 + i % group / 2 + i % 2 * kElements<V>;
    }>(a, b);
}

// a0 b0 c0 0 a1 b1 c1 0 ..., or in place of the 0 what was there.
template <bool keepFourth, class Sample, class V = Samples<Sample>>
inline void StoreQuads(Sample* to, V a, V b, V c)
{
    using Pairs = Vector<std::conditional_t<sizeof(Sample) == 1, uint16_t, uint32_t>>;
    Pairs abLow = Pairs(Zip<0>(a, b)), abHigh = Pairs(Zip<1>(a, b));
    Pairs cLow = Pairs(Zip<0>(c, V{})), cHigh = Pairs(Zip<1>(c, V{}));
    V quads[4] = {V(Zip<0>(abLow, cLow)), V(Zip<1>(abLow, cLow)), V(Zip<0>(abHigh, cHigh)),
                  V(Zip<1>(abHigh, cHigh))};
    typedef uint64_t Group __attribute__((vector_size(16)));
    constexpr uint64_t fourth = sizeof(Sample) == 1 ? 0xFF000000FF000000 : 0xFFFF000000000000;
    for (int group = 0; group < VL / 16; ++group)
        for (const V& quad : quads) {
            Group words;
            std::memcpy(&words, reinterpret_cast<const char*>(&quad) + 16 * group, 16);
            if constexpr (keepFourth) {
                Group before;
                std::memcpy(&before, to, 16);
                words |= before & fourth;
            }
            std::memcpy(to, &words, 16);
            to += kGroup<V>;
        }
}

// Element i of what is stored is element from(i) of all arguments in a row.
template <auto from, class Sample, class V>
inline void StoreShuffled(Sample* to, V a, V b, V c)
{
    auto store = [&]<int part>(std::integral_constant<int, part>) {
        V words = Shuffle<[](int i) { return from(part * kElements<V> + i); }>(a, b, c);
        std::memcpy(to + part * VL / sizeof(Sample), &words, VL);
    };
    store(std::integral_constant<int, 0>());
    store(std::integral_constant<int, 1>());
    store(std::integral_constant<int, 2>());
}

// Brings element i of a colour to place 3 * i + colour, modulo the size of the group.
template <int color, class V>
inline V Spread(V v)
{
    return Shuffle<[](int i) {
        constexpr int group = kGroup<V>, third = group == 16 ? 11 : 3; // 3 * third is 1, modulo group
        return i / group * group + (i % group + group - color) * third % group;
    }>(v, v);
}

// After that one of the colours belongs in each place, in each third of the group's pixels another one.
template <int third, int color, class V>
inline V Only(V v)
{
    return [&]<int... i>(std::integer_sequence<int, i...>)
    {
        return v & V{ElementOf<V>((third * kGroup<V> + i % kGroup<V>) % 3 == color ? -1 : 0)...};
    }
    (std::make_integer_sequence<int, kElements<V>>());
}

template <int third, class V>
inline V Weave(V a, V b, V c)
{
#ifdef __SSE4_1__ // blends words
    if constexpr (sizeof(ElementOf<V>) == 2)
        return Shuffle<[](int i) { return (third * kGroup<V> + i % kGroup<V>) % 3 * kElements<V> + i; }>(a, b, c);
#endif
    return Only<third, 0>(a) | Only<third, 1>(b) | Only<third, 2>(c);
}

// a0 b0 c0 a1 b1 c1 ...
template <class Sample, class V = Samples<Sample>>
inline void StoreTriples(Sample* to, V a, V b, V c)
{
    constexpr int columns = kElements<V>;
#ifdef __AVX512VBMI__
    constexpr bool hasWholeShuffles = true;
#else
    constexpr bool hasWholeShuffles = VL == 64 && sizeof(Sample) == 2;
#endif
    if constexpr (hasWholeShuffles) {
        StoreShuffled<[](int i) { return i % 3 * columns + i / 3; }>(to, a, b, c);
        return;
    }

#ifdef __SSSE3__ // shuffles inside 16 bytes
    a = Spread<0>(a);
    b = Spread<1>(b);
    c = Spread<2>(c);
    // The first groups of all three vectors belong in front, then the second ones. In two halves each:
    using Halves = Vector<int64_t>;
    StoreShuffled<[](int i) { return i / 2 % 3 * kElements<Halves> + i / 6 * 2 + i % 2; }>(
        to, Halves(Weave<0>(a, b, c)), Halves(Weave<1>(a, b, c)), Halves(Weave<2>(a, b, c)));
#else
    Sample quads[4 * columns];
    StoreQuads<false>(quads, a, b, c);
    for (int i = 0; i < columns - 1; ++i)
        std::memcpy(to + 3 * i, quads + 4 * i, 4 * sizeof(Sample)); // each store mends the one before
    std::memcpy(to + 3 * columns - 3, quads + 4 * columns - 4, 3 * sizeof(Sample));
#endif
}

}
}
#endif
