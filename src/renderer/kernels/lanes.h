// The vectors of one instruction-set level: VL bytes long, written with the compiler's vector types. Kernels
// are compiled once for each level; everything here is local to them. The generic level has no vectors.
#pragma once

#include <cstdint>
#include <cstring>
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

template <int bits>
inline int Limit(int value)
{
    return value < 0 ? 0 : value > kHighest<bits> ? kHighest<bits> : value;
}

inline int Times(int factor, int value)
{
    return factor * value;
}

#if VL

template <class T>
struct VectorType
{
    typedef T type __attribute__((vector_size(VL)));
};
template <class T>
using Vector = typename VectorType<T>::type;

template <class V>
using ElementOf = std::remove_cvref_t<decltype(V{}[0])>;
template <class V>
constexpr int kElements = sizeof(V) / sizeof(ElementOf<V>);

// Samples side by side, as they lie in a line.
using Bytes = Vector<uint8_t>;
using Words = Vector<uint16_t>;
template <class Sample>
constexpr int kColumns = VL / sizeof(Sample);

// Every second one, in lanes twice as wide: there is room to compute.
using Shorts = Vector<int16_t>;
using Ints = Vector<int32_t>;
template <class Sample>
using Wide = std::conditional_t<sizeof(Sample) == 1, Shorts, Ints>;

template <class T>
inline Vector<T> Load(const T* from)
{
    Vector<T> v;
    std::memcpy(&v, from, VL);
    return v;
}

template <class V>
inline void Store(void* to, V v)
{
    std::memcpy(to, &v, VL);
}

// ---- Order ----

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
constexpr int kGroup = 16 / sizeof(ElementOf<V>); // shuffles are cheap inside 16 bytes

// The low or high half of each group: a0 b0 a1 b1 ...
template <int half, class V>
inline V Zip(V a, V b)
{
    return Shuffle<[](int i) {
        constexpr int group = kGroup<V>;
        return i / group * group + half * group / 2 + i % group / 2 + i % 2 * kElements<V>;
    }>(a, b);
}

// The even or odd elements of a, then those of b.
template <int parity, class V>
inline V Unzip(V a, V b)
{
    return Shuffle<[](int i) { return 2 * i + parity; }>(a, b);
}

template <class V>
inline V Reversed(V v)
{
    using Halves = Vector<int64_t>;
    const auto groups = Halves(Shuffle<[](int i) { return i ^ (kGroup<V> - 1); }>(v, v));
    return V(Shuffle<[](int i) { return i ^ (kElements<Halves> - 2); }>(groups, groups));
}

// ---- Instructions that the compiler doesn't find by itself ----

#if VL == 64
using Native = __m512i;
#define VYRA_NATIVE(operation) _mm512_##operation
#elif VL == 32
using Native = __m256i;
#define VYRA_NATIVE(operation) _mm256_##operation
#else
using Native = __m128i;
#define VYRA_NATIVE(operation) _mm_##operation
#endif

// In lanes half as wide, and limited to what fits there. Of each group, the values of a come first.
inline Bytes Narrow(Shorts a, Shorts b)
{
    return Bytes(VYRA_NATIVE(packus_epi16)(Native(a), Native(b)));
}
inline auto Narrow(Ints a, Ints b)
{
#ifdef __SSE4_1__
    return Words(VYRA_NATIVE(packus_epi32)(Native(a), Native(b)));
#else
    return Shorts(_mm_packs_epi32(Native(a), Native(b)));
#endif
}

// a * b / 32768, to the nearest.
inline Shorts TimesFraction(Shorts a, Shorts b)
{
#ifdef __SSSE3__
    return Shorts(VYRA_NATIVE(mulhrs_epi16)(Native(a), Native(b)));
#else
    const Shorts high = Shorts(_mm_mulhi_epi16(Native(a), Native(b)));
    return 2 * high + Shorts(((Words(a) * Words(b) >> 14) + 1) >> 1);
#endif
}

// The even or odd elements of values below 32768, times a factor.
template <int parity>
inline Ints WideProduct(Words values, int16_t factor)
{
    return Ints(VYRA_NATIVE(madd_epi16)(Native(values), Native(Ints{} + (factor << 16 * parity))));
}

// The compiler must take the value as it is, in a register: it can't compute it in a way that it likes
// better.
template <class V>
inline V Opaque(V value)
{
    __asm__("" : "+v"(value));
    return value;
}

// Multiplying is faster than shifting and adding.
inline Shorts Times(int factor, Shorts value)
{
    return Opaque(Shorts{} + int16_t(factor)) * value;
}
inline Ints Times(int factor, Ints value)
{
    return factor * value;
}

// ---- Between samples and wide lanes ----

inline Shorts Even(Bytes samples)
{
    return Shorts(samples) & 0xFF;
}
inline Shorts Odd(Bytes samples)
{
    return Shorts(Words(samples) >> 8);
}
inline Ints Even(Words samples)
{
    return Ints(samples) & 0xFFFF;
}
inline Ints Odd(Words samples)
{
    return Ints(Vector<uint32_t>(samples) >> 16);
}

// Back again, of values that fit.
inline Words Join(Ints even, Ints odd)
{
    return Words(even | odd << 16);
}

inline Bytes JoinLimited(Shorts even, Shorts odd)
{
    return Zip<0>(Narrow(even, even), Narrow(odd, odd));
}

template <class V>
inline V NotNegative(V values)
{
    if constexpr (std::is_signed_v<ElementOf<V>>)
        return values > 0 ? values : 0;
    else
        return values;
}

// Words may hold more than their depth allows; bytes can't.
template <int bits>
inline Bytes Limit(Bytes samples)
{
    return samples;
}
template <int bits>
inline Words Limit(Shorts notNegative)
{
    return Words(VYRA_NATIVE(min_epi16)(Native(notNegative), Native(Shorts{} + kHighest<bits>)));
}
template <int bits>
inline Words Limit(Words samples)
{
    const auto highest = Native(Words{} + kHighest<bits>);
#ifdef __SSE4_1__
    return Words(VYRA_NATIVE(min_epu16)(Native(samples), highest));
#else
    return samples - Words(_mm_subs_epu16(Native(samples), highest));
#endif
}

// ---- Sums ----

inline Ints PartialSums(Bytes samples)
{
    return Ints(VYRA_NATIVE(sad_epu8)(Native(samples), Native{}));
}
inline Ints PartialSums(Words samples)
{
    return Even(samples) + Odd(samples);
}

template <int distance = kElements<Ints> / 2>
inline int Total(Ints v)
{
    if constexpr (distance == 0)
        return v[0];
    else
        return Total<distance / 2>(v + Shuffle<[](int i) { return i ^ distance; }>(v, v));
}

#endif

// Of the samples in a line or two, however they come.
class Sum
{
public:
    void operator+=(int value) { m_total += value; }

#if VL
    void operator+=(Bytes samples)
    {
        m_lanes += PartialSums(samples);
    }
    void operator+=(Words samples)
    {
        m_lanes += PartialSums(samples);
    }
#endif

    operator uint64_t() const
    {
        uint64_t total = m_total;
#if VL
        for (int i = 0; i < kElements<Ints>; ++i)
            total += uint32_t(m_lanes[i]);
#endif
        return total;
    }

private:
    uint64_t m_total = 0;
#if VL
    Ints m_lanes = {};
#endif
};

}
}
