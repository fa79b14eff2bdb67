// The vectors of one instruction-set level: VL bytes long, written with the compiler's vector types. Kernels
// are compiled once for each level; everything here is local to them.
#pragma once

#include <cstdint>
#include <cstring>
#include <limits>
#include <type_traits>
#include <utility>

#if VL
#include <immintrin.h>
#endif

namespace renderer {
namespace {

template <int bits>
using SampleOf = std::conditional_t<bits == 8, uint8_t, uint16_t>;
template <int bits>
constexpr int kHighest = (1 << bits) - 1;

inline int Limit(int value, int highest)
{
    return value < 0 ? 0 : value > highest ? highest : value;
}

#if VL

template <class T>
struct VectorType
{
    typedef T type __attribute__((vector_size(VL)));
};
template <class T>
using Vector = typename VectorType<T>::type;

// Side by side, each sample of a line: bytes or words.
template <class Sample>
using Samples = Vector<Sample>;
template <class Sample>
constexpr int kColumns = VL / sizeof(Sample);

// One value of each cell, in lanes twice as wide as the samples.
template <class Sample>
using Lane = std::conditional_t<sizeof(Sample) == 1, int16_t, int32_t>;
template <class Sample>
using Cells = Vector<Lane<Sample>>;
template <class Sample>
constexpr int kSampleBits = 8 * sizeof(Sample);

template <class V>
using ElementOf = std::remove_cvref_t<decltype(V{}[0])>;
template <class V>
constexpr int kElements = sizeof(V) / sizeof(ElementOf<V>);

// Element i of the result is element from(i) of a and b in a row. With constant places the compiler finds the
// level's cheapest instructions.
template <auto from, class V>
inline V Shuffle(V a, V b)
{
    return [&]<int... i>(std::integer_sequence<int, i...>)
    {
        return __builtin_shufflevector(a, b, from(i)...);
    }
    (std::make_integer_sequence<int, kElements<V>>());
}

template <class V>
using Unsigned = Vector<std::make_unsigned_t<ElementOf<V>>>;

template <class V>
inline V Load(const void* from)
{
    V v;
    std::memcpy(&v, from, VL);
    return v;
}

template <class Sample>
inline Cells<Sample> LoadEven(const Sample* pair)
{
    return Load<Cells<Sample>>(pair) & (Cells<Sample>{} + std::numeric_limits<Sample>::max());
}

template <class Sample>
inline Cells<Sample> LoadOdd(const Sample* pair)
{
    return Cells<Sample>(Load<Unsigned<Cells<Sample>>>(pair) >> kSampleBits<Sample>);
}

template <class V>
inline V Reversed(V v)
{
    return Shuffle<[](int i) { return kElements<V> - 1 - i; }>(v, v);
}

// Even and odd columns back in their order, when a result fits in half a lane.
template <class Sample>
inline Samples<Sample> Join(Cells<Sample> even, Cells<Sample> odd)
{
    return Samples<Sample>(even | odd << kSampleBits<Sample>);
}

// The same with results that fill the lanes.
template <class Word>
inline void StoreInOrder(Word* first, Vector<Word> even, Vector<Word> odd, bool mirrored)
{
    constexpr int columns = kElements<Vector<Word>>;
    auto low = Shuffle<[](int i) { return i / 2 + i % 2 * columns; }>(even, odd);
    auto high = Shuffle<[](int i) { return (columns + i) / 2 + i % 2 * columns; }>(even, odd);
    if (mirrored) {
        first -= 2 * columns - 1;
        std::swap(low, high);
        low = Reversed(low);
        high = Reversed(high);
    }
    std::memcpy(first, &low, VL);
    std::memcpy(first + columns, &high, VL);
}

template <class V>
inline V Limit(V value, int highest)
{
    V top = V{} + ElementOf<V>(highest);
    value = value < top ? value : top;
    return value > V{} ? value : V{};
}

template <int distance = VL / 8>
inline uint32_t Total(Vector<uint32_t> v)
{
    if constexpr (distance == 0)
        return v[0];
    else
        return Total<distance / 2>(v + Shuffle<[](int i) { return i ^ distance; }>(v, v));
}
inline uint32_t Total(Vector<int32_t> v)
{
    return Total(Vector<uint32_t>(v));
}
inline uint32_t Total(Vector<int16_t> v)
{
    auto pairs = Vector<uint32_t>(v);
    return Total((pairs & 0xFFFF) + (pairs >> 16));
}

#endif

inline int LimitSample(int value, int highest)
{
    return value > highest ? highest : value;
}

#if VL
// Of values that fit in 16 bits.
inline Vector<int32_t> LimitSample(Vector<int32_t> value, int highest)
{
#if VL == 16 && !defined __SSE4_1__ // has no minimum of words, but a sum that stops at 65535
    const __m128i above = _mm_set1_epi32(65535 - highest);
    return Vector<int32_t>(_mm_sub_epi16(_mm_adds_epu16(__m128i(value), above), above));
#else
    using Halves = Vector<uint16_t>;
    const Halves top = Halves{} + uint16_t(highest), halves = Halves(value);
    return Vector<int32_t>(halves < top ? halves : top);
#endif
}
#endif

// Pixels of so many bits. Words may hold samples above their depth; bytes can't.
template <int bits>
struct DepthLimit
{
    template <class T>
    static inline T Estimate(T value)
    {
        return Limit(value, kHighest<bits>);
    }
    template <class T>
    static inline T Sample(T value)
    {
        if constexpr (bits == 8)
            return value;
        else
            return LimitSample(value, kHighest<bits>);
    }
};

struct NoLimit
{
    template <class T>
    static inline T Estimate(T value)
    {
        return value;
    }
    template <class T>
    static inline T Sample(T value)
    {
        return value;
    }
};

}
}
