// What the interpolations see of the image: a single cell, or many side by side in a vector.
#pragma once

#include "renderer/kernels/lanes.h"
#include "renderer/lines.h"

#include <cstdint>

namespace renderer {
namespace {

// Six lines, the first of them two above the cell's own. Above and below the image the nearest line with the
// same colours stands in.
template <class Sample>
struct Lines
{
    Lines(const ConversionRequest& request, int y) : pitch(request.sourcePitch)
    {
        for (int i = 0; i < 6; ++i) {
            const int wanted = y + i - 2;
            const int inside = wanted < 0 ? wanted + 2 : wanted >= request.height() ? wanted - 2 : wanted;
            line[i] = SourceLine<Sample>(request, inside);
        }
    }

    const Sample* operator[](int i) const { return line[i + 2]; }

    // The two lines that the next pair needs beside these.
    void PrefetchNextPair(int x) const
    {
        __builtin_prefetch(reinterpret_cast<const char*>(line[5] + x) + pitch);
        __builtin_prefetch(reinterpret_cast<const char*>(line[5] + x) + 2 * pitch);
    }

    const Sample* line[6];
    size_t pitch;
};

// Where the samples around a cell are, in columns from its first one. At a line's ends some are missing.
struct Places
{
    Places() = default;

    [[gnu::noinline]] Places(int x, int width)
    {
        auto has = [&](int column) { return x + column >= 0 && x + column < width; };
        for (int column = -2; column < 4; ++column) {
            // The one two further in has the same colours.
            const int inside = x + column < 0 ? column + 2 : column - 2;
            same[column + 2] = has(column) ? column : has(inside) ? inside : 0;
        }
        for (int pixel = 0; pixel < 2; ++pixel)
            for (int right = -2; right <= 2; ++right) {
                // So has the one on the other side of the pixel.
                const int column = has(pixel + right) ? pixel + right : pixel - right;
                mirrored[pixel][right + 2] = same[column + 2];
            }
    }

    int same[6] = {-2, -1, 0, 1, 2, 3};
    int mirrored[2][5] = {{-2, -1, 0, 1, 2}, {-1, 0, 1, 2, 3}};
};

struct PlacesInLine
{
    explicit PlacesInLine(int width)
        : width(width), first(0, width), last{{width - 3, width}, {width - 2, width}, {width - 1, width}}
    {
    }

    const Places& At(int x) const { return x == 0 ? first : x < width - 3 ? inner : last[x - (width - 3)]; }

    int width;
    Places first, inner, last[3];
};

template <class Sample>
struct SingleCell
{
    Lines<Sample> lines;
    int x, width;
    const Places& places;

    bool IsFirst() const { return x == 0; }
    bool Has(int column) const { return x + column < width; }
    int at(int line, int column) const { return lines[line][x + places.same[column + 2]]; }
    int Mirrored(int line, int column, int right) const
    {
        return lines[line][x + places.mirrored[column][right + 2]];
    }
};

#if VL
template <class Sample>
struct VectorOfCells
{
    const Lines<Sample>& lines;
    int x;

    static constexpr bool IsFirst() { return false; }
    static constexpr bool Has(int) { return true; }

    Wide<Sample> at(int line, int column) const
    {
        // One load has an even and an odd column of each cell, so none reaches past the line's last sample.
        const Vector<Sample> pairs = Load(lines[line] + x + (column & ~1));
        return column & 1 ? Odd(pairs) : Even(pairs);
    }
    Wide<Sample> Mirrored(int line, int column, int right) const { return at(line, column + right); }
};
#endif

}
}
