// The colour step: tone curve, white balance and colour correction on interpolated pixels.
//
// A single cell looks up tables in which all of that is multiplied out. Vectors apply the tone curve and then
// the matrix, so their pixels may differ by a code or two from those at the ends of the same line.
#pragma once

#include "renderer/kernels/demosaic.h"
#include "renderer/kernels/lanes.h"

#include <algorithm>

namespace renderer {
namespace {

template <int bits>
inline const auto& ToneTables(const EngineTables& tables)
{
    if constexpr (bits == 8)
        return tables.lutGamma8;
    else if constexpr (bits == 10)
        return tables.lutGamma10;
    else
        return tables.lutGamma12;
}

template <class T>
inline int LookUp(int value, const T* table)
{
    return table[value];
}

#if VL
template <class V, class T>
inline V LookUp(V values, const T* table)
{
#ifdef __AVX512VBMI__
    if constexpr (sizeof(T) == 1) // the 256 entries fit in four vectors
    {
        __m512i index = __m512i(values);
        __m512i low =
            _mm512_permutex2var_epi8(_mm512_loadu_si512(table), index, _mm512_loadu_si512(table + 64));
        __m512i high =
            _mm512_permutex2var_epi8(_mm512_loadu_si512(table + 128), index, _mm512_loadu_si512(table + 192));
        return V(_mm512_mask_blend_epi8(_mm512_movepi8_mask(index), low, high)) & 255;
    }
#endif
    ElementOf<V> lane[kElements<V>];
    std::memcpy(lane, &values, sizeof lane);
    for (auto& value : lane)
        value = table[value];
    std::memcpy(&values, lane, sizeof lane);
    return values;
}

#endif

template <int bits, class T>
inline void ApplyTone(Color<T>& color, const EngineTables& tables)
{
    const auto& tone = ToneTables<bits>(tables);
    color = {LookUp(color.red, tone[0].data()), LookUp(color.green, tone[1].data()),
             LookUp(color.blue, tone[2].data())};
}

template <int bits>
inline int TableSum(const EngineTables& tables, int output, const Color<int>& c)
{
    auto sum = [&](const auto& shares, int offset) {
        return shares[3 * output][c.red + offset] + shares[3 * output + 1][c.green + offset] +
               shares[3 * output + 2][c.blue + offset];
    };
    if constexpr (bits == 8)
        return int16_t(sum(tables.ccTable8, kTable8Offset)); // wraps, as the 16-bit lanes of the vectors do
    else if constexpr (bits == 10)
        return sum(tables.ccTable10, 0);
    else
        return sum(tables.ccTable12, 0);
}

template <int bits>
inline void CorrectColors(Color<int>& color, const RenderParameters& parameters)
{
    const EngineTables& tables = *parameters.tables;
    color = {Limit(TableSum<bits>(tables, 0, color), kHighest<bits>),
             Limit(TableSum<bits>(tables, 1, color), kHighest<bits>),
             Limit(TableSum<bits>(tables, 2, color), kHighest<bits>)};
}

#if VL

// value * factor / 256, to the nearest, of values from 0 to 255.
inline Vector<int16_t> Share(Vector<int16_t> value, Vector<int16_t> factor)
{
#if VL == 64
    return Vector<int16_t>(_mm512_mulhrs_epi16(__m512i(value << 7), __m512i(factor)));
#elif VL == 32
    return Vector<int16_t>(_mm256_mulhrs_epi16(__m256i(value << 7), __m256i(factor)));
#elif defined __SSSE3__
    return Vector<int16_t>(_mm_mulhrs_epi16(__m128i(value << 7), __m128i(factor)));
#else
    Vector<int16_t> low = value * factor,
                    high = Vector<int16_t>(_mm_mulhi_epi16(__m128i(value), __m128i(factor)));
    Vector<int16_t> carry = ((low >> 7) & 1); // low + 128 rounds up
    return (high << 8) + Vector<int16_t>(Vector<uint16_t>(low) >> 8) + carry;
#endif
}

inline Vector<int16_t> MatrixRow(const Color<Vector<int16_t>>& c, const EngineTables& tables, int row)
{
    const int32_t* factor = &tables.ccMatrixInt[3 * row];
    Vector<int16_t> zero{};
    return Share(c.red, zero + int16_t(factor[0])) + Share(c.green, zero + int16_t(factor[1])) +
           Share(c.blue, zero + int16_t(factor[2]));
}

// Single precision, each level in its own order of rounding.
inline Vector<int32_t> MatrixRow(const Color<Vector<int32_t>>& c, const EngineTables& tables, int row,
                                 int highest)
{
    using Floats = Vector<float>;
    const float* factor = &tables.ccMatrixFloat[3 * row];
    Floats red = __builtin_convertvector(c.red, Floats), green = __builtin_convertvector(c.green, Floats),
           blue = __builtin_convertvector(c.blue, Floats);
#if VL == 64
    Floats sum = _mm512_fmadd_ps(red, Floats{} + factor[0], green * factor[1]);
    sum = _mm512_fmadd_ps(blue, Floats{} + factor[2], sum);
#elif VL == 32
    Floats sum = _mm256_fmadd_ps(green, Floats{} + factor[1], red * factor[0]);
    sum = _mm256_fmadd_ps(blue, Floats{} + factor[2], sum);
#else
    Floats sum = (red * factor[0] + green * factor[1]) + blue * factor[2];
#endif
    sum = sum > float(highest) ? Floats{} + float(highest) : sum;
    sum = sum < 0 ? Floats{} : sum;
    return Vector<int32_t>(sum + 8388608.0f) & 0xFFFF; // 2 to the 23rd: what remains is the nearest integer
}

template <int bits, class V>
inline void CorrectColors(Color<V>& color, const RenderParameters& parameters)
{
    const EngineTables& tables = *parameters.tables;
    if (parameters.toneActive)
        ApplyTone<bits>(color, tables);
    if (!parameters.colorCorrectionActive)
        return;
    if constexpr (bits == 8)
        color = {Limit(MatrixRow(color, tables, 0), 255), Limit(MatrixRow(color, tables, 1), 255),
                 Limit(MatrixRow(color, tables, 2), 255)};
    else
        color = {MatrixRow(color, tables, 0, kHighest<bits>), MatrixRow(color, tables, 1, kHighest<bits>),
                 MatrixRow(color, tables, 2, kHighest<bits>)};
}

#endif

// Grey images have no colours to correct, but each channel its tone curve.
template <int bits, class Interpolation, class T>
inline void ColorStep(Color<T>& color, const RenderParameters& parameters)
{
    if constexpr (Interpolation::kRow != Demosaic::Grey)
        CorrectColors<bits>(color, parameters);
    else
        ApplyTone<bits>(color, *parameters.tables);
}

}
}
