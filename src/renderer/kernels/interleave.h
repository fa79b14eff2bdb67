// Stores two, three or four vectors so that their elements take turns.
#pragma once

#include "renderer/kernels/lanes.h"

#if VL
namespace renderer {
namespace {

template <auto from, class V>
inline V Shuffle(V a, V b, V c)
{
    constexpr int ofTwo = 2 * kElements<V>;
    V ab = Shuffle<[](int i) { return from(i) < ofTwo ? from(i) : i; }>(a, b);
    return Shuffle<[](int i) { return from(i) < ofTwo ? i : from(i) - kElements<V>; }>(ab, c);
}

// Zipping works inside groups. Dealt out to the groups like this first, parts of a vector come out in order.
template <class Part, class V>
inline V Dealt(V v)
{
    using Parts = Vector<Part>;
    constexpr int groups = VL / 16;
    return V(
        Shuffle<[](int i) { return i % kGroup<Parts> * groups + i / kGroup<Parts>; }>(Parts(v), Parts(v)));
}

// a0 b0 a1 b1 ...
template <class V>
inline void StorePairs(void* to, V a, V b)
{
    a = Dealt<uint64_t>(a);
    b = Dealt<uint64_t>(b);
    Store(to, Zip<0>(a, b));
    Store(static_cast<char*>(to) + VL, Zip<1>(a, b));
}

// a0 b0 c0 0 a1 b1 c1 0 ..., or in place of the 0 what was there.
template <bool keepFourth, class Sample, class V>
inline void StoreQuads(Sample* to, V a, V b, V c)
{
    using Pairs = Wide<Sample>;
    a = Dealt<uint32_t>(a);
    b = Dealt<uint32_t>(b);
    c = Dealt<uint32_t>(c);
    const Pairs ab[2] = {Pairs(Zip<0>(a, b)), Pairs(Zip<1>(a, b))};
    const Pairs c0[2] = {Pairs(Zip<0>(c, V{})), Pairs(Zip<1>(c, V{}))};
    auto store = [&](int part, Pairs quads) {
        constexpr uint64_t fourth = sizeof(Sample) == 1 ? 0xFF000000FF000000 : 0xFFFF000000000000;
        Sample* place = to + part * kElements<V>;
        if constexpr (keepFourth)
            quads |= Pairs(Vector<uint64_t>(Load(place)) & fourth);
        Store(place, quads);
    };
    store(0, Zip<0>(ab[0], c0[0]));
    store(1, Zip<1>(ab[0], c0[0]));
    store(2, Zip<0>(ab[1], c0[1]));
    store(3, Zip<1>(ab[1], c0[1]));
}

// Element i of what is stored is element from(i) of all arguments in a row.
template <auto from, int part = 0, class Sample, class V>
inline void StoreShuffled(Sample* to, V a, V b, V c)
{
    Store(to + part * kColumns<Sample>,
          Shuffle<[](int i) { return from(part * kElements<V> + i); }>(a, b, c));
    if constexpr (part < 2)
        StoreShuffled<from, part + 1>(to, a, b, c);
}

// A third of the triples of each group, from the pairs a0 b0 a1 b1 ... of half a group, and from c. The pairs
// of the second third begin at a quarter of the group, those of the last at its middle.
template <int third, class V>
inline V Weave(V pairs, V c)
{
    return Shuffle<[](int i) {
        constexpr int group = kGroup<V>;
        const int first = i / group * group, place = third * group + i % group, triple = place / 3;
        return first + (place % 3 == 2 ? kElements<V> + triple : 2 * triple + place % 3 - third * group / 2);
    }>(pairs, c);
}

// a0 b0 c0 a1 b1 c1 ...
template <class Sample, class V>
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

#ifdef __SSSE3__                    // shuffles inside 16 bytes
    using Halves = Vector<int64_t>; // of groups
    const V low = Zip<0>(a, b), high = Zip<1>(a, b);
    const auto middle = V(
        Shuffle<[](int i) { return i % 2 ? kElements<Halves> + i - 1 : i + 1; }>(Halves(low), Halves(high)));
    // The first groups of all three thirds belong in front, then the second ones.
    StoreShuffled<[](int i) { return i / 2 % 3 * kElements<Halves> + i / 6 * 2 + i % 2; }>(
        to, Halves(Weave<0>(low, c)), Halves(Weave<1>(middle, c)), Halves(Weave<2>(high, c)));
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
