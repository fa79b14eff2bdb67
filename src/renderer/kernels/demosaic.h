// The interpolations: from the raw samples around a 2 x 2 cell to red, green and blue of its four pixels.
//
// Every cell of the mosaic looks like this:    R G
//                                              G B
//
// A cell answers at(line, column) with the sample there, (0, 0) being its red one. It may be a single cell,
// then a sample is an int, or many cells side by side, one in each lane of a vector (cells.h). The results
// are estimates: they may lie outside the range of the pixels.
#pragma once

#include "renderer/kernels/colors.h"

namespace renderer {
namespace {

// Sums of the samples around a pixel.
template <class T>
struct Surroundings
{
    T own;
    T sides, above, corners; // left and right, above and below, the four diagonal ones
    T farSides, farAbove;    // the same two away
};

template <class Cell>
inline auto Around(const Cell& cell, int line, int column)
{
    auto at = [&](int down, int right) { return cell.Mirrored(line + down, column, right); };
    auto above = [&](int right) { return at(-1, right) + at(1, right); }; // neighbouring pixels share these
    return Surroundings<decltype(at(0, 0))>{.own = at(0, 0),
                                            .sides = at(0, -1) + at(0, 1),
                                            .above = above(0),
                                            .corners = above(-1) + above(1),
                                            .farSides = at(0, -2) + at(0, 2),
                                            .farAbove = at(-2, 0) + at(2, 0)};
}

// 5 x 5 samples. The colour that a pixel lacks comes from its neighbours of that colour, corrected by how
// much the pixel's own sample stands out from its surroundings.
struct Gradient
{
    // At a red or blue site: the two colours that are missing.
    template <class T>
    static T Green(const Surroundings<T>& s)
    {
        return (4 * s.own - (s.farSides + s.farAbove) + 2 * (s.sides + s.above)) >> 3;
    }
    template <class T>
    static T Opposite(const Surroundings<T>& s)
    {
        return (Times(3, 4 * s.own - (s.farSides + s.farAbove)) + 4 * s.corners) >> 4;
    }

    // At a green site: the colour of its neighbours in the line, and of those above and below.
    template <class T>
    static T OfSides(const Surroundings<T>& s)
    {
        return (2 * (Times(5, s.own) - s.corners + 4 * s.sides - s.farSides) + s.farAbove) >> 4;
    }
    template <class T>
    static T OfAbove(const Surroundings<T>& s)
    {
        return (2 * (Times(5, s.own) - s.corners + 4 * s.above - s.farAbove) + s.farSides) >> 4;
    }

    template <class Cell>
    static auto Colors(const Cell& cell)
    {
        const auto red = Around(cell, 0, 0), greenOfRed = Around(cell, 0, 1);
        const auto greenOfBlue = Around(cell, 1, 0), blue = Around(cell, 1, 1);
        auto redSite = red, blueSite = blue;
        if (cell.IsFirst()) { // green of a line's first cell looks down only
            redSite.above = 2 * cell.at(1, 0);
            redSite.farAbove = 2 * cell.at(2, 0);
            blueSite.farAbove = 2 * cell.at(3, 1);
        }
        return CellColors<decltype(cell.at(0, 0))>{
            {{{red.own, Green(redSite), Opposite(red)},
              {OfSides(greenOfRed), greenOfRed.own, OfAbove(greenOfRed)}},
             {{OfAbove(greenOfBlue), greenOfBlue.own, OfSides(greenOfBlue)},
              {Opposite(blue), Green(blueSite), blue.own}}}};
    }
};

// The mean of the two green samples in the 2 x 2 block that begins with a pixel.
template <class Cell>
inline auto GreenOfBlock(const Cell& cell, int line, int column)
{
    const int left = (line + column) & 1 ? line : line + 1; // the line whose green is in the left column
    const int right = 2 * line + 1 - left;
    if (!cell.Has(column + 1))
        return cell.at(left, column);
    return (cell.at(left, column) + cell.at(right, column + 1)) >> 1;
}

// Bilinear: all three colours of a pixel are taken half a pixel further down and right, in the centre of the
// block that the pixel begins. Four samples of red and blue weigh in with 9, 3, 3 and 1 sixteenths.
template <bool mirrorsAtEdges>
struct Bilinear
{
    // The two lines, or columns, of a colour around the centre.
    struct Bracket
    {
        int near, far;
    };
    static constexpr Bracket kRed[2] = {{0, 2}, {2, 0}}, kBlue[2] = {{1, -1}, {1, 3}}; // by the pixel's own

    template <class Cell>
    static auto Pixel(const Cell& cell, int line, int column)
    {
        auto at = [&](int y, int x) {
            return mirrorsAtEdges ? cell.Mirrored(y, column, x - column) : cell.at(y, x);
        };
        auto weighted = [&](Bracket lines, Bracket columns) {
            auto down = [&](int x) { return Times(3, at(lines.near, x)) + at(lines.far, x); };
            return (Times(3, down(columns.near)) + down(columns.far)) >> 4;
        };
        return Color{weighted(kRed[line], kRed[column]), GreenOfBlock(cell, line, column),
                     weighted(kBlue[line], kBlue[column])};
    }

    template <class Cell>
    static auto Colors(const Cell& cell)
    {
        return CellColors<decltype(cell.at(0, 0))>{
            .pixel = {{Pixel(cell, 0, 0), Pixel(cell, 0, 1)}, {Pixel(cell, 1, 0), Pixel(cell, 1, 1)}},
            .mayBeNegative = false};
    }
};
using QuadCentre = Bilinear<false>;

// Plain means of the nearest samples.
struct Nearest
{
    template <class Cell>
    static auto Colors(const Cell& cell)
    {
        const auto red = Around(cell, 0, 0), greenOfRed = Around(cell, 0, 1);
        const auto greenOfBlue = Around(cell, 1, 0), blue = Around(cell, 1, 1);
        auto green = [&](int line, int column) { return GreenOfBlock(cell, line, column); };
        return CellColors<decltype(cell.at(0, 0))>{
            {{{red.own, green(0, 0), red.corners >> 2},
              {greenOfRed.sides >> 1, green(0, 1), greenOfRed.above >> 1}},
             {{greenOfBlue.above >> 1, green(1, 0), greenOfBlue.sides >> 1},
              {blue.corners >> 2, green(1, 1), blue.own}}}};
    }
};

}
}
