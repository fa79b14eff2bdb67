// The colour step: tone curve and colour correction on interpolated pixels.
//
// A single cell looks up tables in which both are multiplied out. Vectors apply the tone curve and then the
// matrix, so their pixels may differ by a code or two from those at the ends of the same line.
#pragma once

#include "renderer/kernels/look_up.h"

namespace renderer {
namespace {

// Of three tables, the one for this depth.
template <int bits>
inline const auto& OfDepth(const auto& table8, const auto& table10, const auto& table12)
{
    if constexpr (bits == 8)
        return table8;
    else if constexpr (bits == 10)
        return table10;
    else
        return table12;
}

template <int bits>
inline const auto& ToneTables(const EngineTables& tables)
{
    return OfDepth<bits>(tables.lutGamma8, tables.lutGamma10, tables.lutGamma12);
}

template <int bits, class T>
inline Color<T> WithTone(const Color<T>& color, const EngineTables& tables)
{
    return LookUp(color, ToneTables<bits>(tables));
}

template <int bits>
inline Color<int> ColorStep(const Color<int>& color, const EngineTables& tables)
{
    const auto& shares = OfDepth<bits>(tables.ccTable8, tables.ccTable10, tables.ccTable12);
    constexpr int offset = bits == 8 ? kTable8Offset : 0;
    auto output = [&](int row) {
        const int sum = shares[3 * row][color.red + offset] + shares[3 * row + 1][color.green + offset] +
                        shares[3 * row + 2][color.blue + offset];
        return Limit<bits>(bits == 8 ? int16_t(sum) : sum); // wraps, as the lanes of the vectors do
    };
    return {output(0), output(1), output(2)};
}

inline uint64_t SumOfShares(const Color<int>& color, const EngineTables& tables)
{
    const auto& [red, green, blue] = tables.colorShares8;
    return red[color.red + kTable8Offset] + green[color.green + kTable8Offset] +
           blue[color.blue + kTable8Offset];
}

// For outputs that use the tables in every column, on estimates that are not limited yet. Nor is the result.
inline Color<int> FromColorTables(const Color<int>& estimate, const EngineTables& tables)
{
    const uint64_t sum = SumOfShares(estimate, tables);
    auto word = [&](int i) { return uint16_t(sum >> 16 * i) - kShareBias; };
    return {word(2), word(1), word(0)};
}

#if VL

// Apart, and a whole step at a time: a vector can't be loaded until its pieces have been stored for a while.
[[gnu::noinline]] inline void SumUpShares(uint64_t (&sums)[2][2][kElements<Shorts>],
                                          const CellColors<Shorts>& cells, const EngineTables& tables)
{
    for (int pixel = 0; pixel < 4; ++pixel) {
        const Color<Shorts>& colors = cells.pixel[pixel / 2][pixel % 2];
#pragma GCC unroll 32
        for (int i = 0; i < kElements<Shorts>; ++i) {
            uint64_t sum = SumOfShares({colors.red[i], colors.green[i], colors.blue[i]}, tables);
            __asm__("" : "+r"(sum)); // vectors of look-ups would be slower
            sums[pixel / 2][pixel % 2][i] = sum;
        }
    }
}

inline CellColors<Shorts> FromColorTables(CellColors<Shorts> cells, const EngineTables& tables)
{
    uint64_t sums[2][2][kElements<Shorts>];
    SumUpShares(sums, cells, tables);
    for (int line = 0; line < 2; ++line)
        for (int column = 0; column < 2; ++column) {
            auto quarter = [&](int i) { return Ints(Load(&sums[line][column][i * VL / 8])); };
            const Words blueGreen[2] = {Words(Unzip<0>(quarter(0), quarter(1))),
                                        Words(Unzip<0>(quarter(2), quarter(3)))};
            const Words red[2] = {Words(Unzip<1>(quarter(0), quarter(1))),
                                  Words(Unzip<1>(quarter(2), quarter(3)))};
            const Color<Words> words{Unzip<0>(red[0], red[1]), Unzip<1>(blueGreen[0], blueGreen[1]),
                                     Unzip<0>(blueGreen[0], blueGreen[1])};
            cells.pixel[line][column] =
                EachChannel([](Words word) { return Shorts(word - kShareBias); }, words);
        }
    return cells;
}

// Each term to the nearest 1/256.
inline Shorts MatrixRow(const Color<Shorts>& color, const EngineTables& tables, int row)
{
    auto term = [&](Shorts value, int column) {
        return TimesFraction(value << 7, Shorts{} + int16_t(tables.ccMatrixInt[3 * row + column]));
    };
    return term(color.red, 0) + term(color.green, 1) + term(color.blue, 2);
}

// Single precision, each level in its own order of rounding.
inline Ints MatrixRow(const Color<Ints>& color, const EngineTables& tables, int row)
{
    using Floats = Vector<float>;
    const float* factor = &tables.ccMatrixFloat[3 * row];
    const auto [red, green, blue] =
        EachChannel([](Ints v) { return __builtin_convertvector(v, Floats); }, color);
    auto all = [](float value) { return value - Floats{}; };
#if VL == 64
    const Floats sum =
        _mm512_fmadd_ps(blue, all(factor[2]), _mm512_fmadd_ps(red, all(factor[0]), green * factor[1]));
    return Ints(_mm512_maskz_cvtps_epi32(0xFFFF, sum));
#elif VL == 32
    const Floats sum =
        _mm256_fmadd_ps(blue, all(factor[2]), _mm256_fmadd_ps(green, all(factor[1]), red * factor[0]));
    return Ints(_mm256_cvtps_epi32(sum));
#else
    return Ints(_mm_cvtps_epi32((red * all(factor[0]) + green * factor[1]) + blue * factor[2]));
#endif
}

template <int bits>
inline LineColors<bits> ToneStep(const LineColors<bits>& lines, const RenderParameters& parameters)
{
    if (!parameters.lutPathNeeded)
        return lines;
    return {WithTone<bits>(lines[0], *parameters.tables), WithTone<bits>(lines[1], *parameters.tables)};
}

template <int bits>
inline LineColors<bits> MatrixStep(const LineColors<bits>& lines, const RenderParameters& parameters)
{
    if (!parameters.colorCorrectionActive)
        return lines;
    const EngineTables& tables = *parameters.tables;
    auto cells = AsCells(lines);
    for (auto& line : cells.pixel)
        for (auto& color : line)
            color = {MatrixRow(color, tables, 0), MatrixRow(color, tables, 1), MatrixRow(color, tables, 2)};
    return AsLines<bits>(cells);
}

#endif

}
}
