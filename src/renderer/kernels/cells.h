// What the interpolations see of the image: a single cell, one at a line's end, or many cells in a vector.
#pragma once

#include "renderer/kernels/lanes.h"

#include <cstdint>

namespace renderer {
namespace {

// Six lines, the first of them two above the cell's own. Above and below the image the nearest line with the
// same colours stands in.
template <class Sample>
struct Lines
{
    const Sample* line[6];

    const Sample* operator[](int i) const { return line[i + 2]; }
};

template <class Sample>
struct InnerCell
{
    const Lines<Sample>& lines;
    int x;

    static constexpr bool IsFirst() { return false; }
    static constexpr bool Has(int) { return true; }
    int at(int line, int column) const { return lines[line][x + column]; }
    int Mirrored(int line, int column, int right) const { return at(line, column + right); }
};

template <class Sample>
struct EndCell
{
    const Lines<Sample>& lines;
    int x;
    int width;

    bool IsFirst() const { return x == 0; }
    bool Has(int column) const { return x + column >= 0 && x + column < width; }

    // In place of a missing column stands the one two further in, which has the same colours.
    int at(int line, int column) const
    {
        int inside = x + column < 0 ? x + column + 2 : x + column >= width ? x + column - 2 : x + column;
        return lines[line][inside >= 0 && inside < width ? inside : 0];
    }

    // Or the one on the other side of the pixel.
    int Mirrored(int line, int column, int right) const
    {
        return at(line, Has(column + right) ? column + right : column - right);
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

    Cells<Sample> at(int line, int column) const
    {
        // One load has an even and an odd column of each cell, so none reaches past the line's last sample.
        const Sample* pair = lines[line] + x + (column & ~1);
        return column & 1 ? LoadOdd(pair) : LoadEven(pair);
    }
    Cells<Sample> Mirrored(int line, int column, int right) const { return at(line, column + right); }
};
#endif

}
}
