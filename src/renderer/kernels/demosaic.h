// The interpolations: from the raw samples around a 2 x 2 cell to red, green and blue of its four pixels.
//
// Every cell of the mosaic looks like this:    R G
//                                              G B
//
// A cell answers at(line, column) with the sample there, (0, 0) being its red one. It may be a single cell,
// then a sample is an int, or many cells side by side, one in each lane of a vector (cells.h). "limit" keeps
// the results in the range of the pixels.
#pragma once

#include "renderer/conversion.h"

namespace renderer {
namespace {

template <class T>
struct Color
{
    T red, green, blue;
};

template <class T>
struct CellColors
{
    Color<T> pixel[2][2]; // [line][column]
};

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
    return Surroundings<decltype(at(0, 0))>{.own = at(0, 0),
                                            .sides = at(0, -1) + at(0, 1),
                                            .above = at(-1, 0) + at(1, 0),
                                            .corners = at(-1, -1) + at(-1, 1) + at(1, -1) + at(1, 1),
                                            .farSides = at(0, -2) + at(0, 2),
                                            .farAbove = at(-2, 0) + at(2, 0)};
}

// 5 x 5 samples. The colour that a pixel lacks comes from its neighbours of that colour, corrected by how
// much the pixel's own sample stands out from its surroundings.
struct Gradient
{
    static constexpr Demosaic kRow = Demosaic::Gradient;

    // At a red or blue site: the two colours that are missing.
    template <class T>
    static inline T Green(const Surroundings<T>& s)
    {
        return (4 * s.own + 2 * (s.sides + s.above) - (s.farSides + s.farAbove)) >> 3;
    }
    template <class T>
    static inline T Opposite(const Surroundings<T>& s)
    {
        return (12 * s.own + 4 * s.corners - 3 * (s.farSides + s.farAbove)) >> 4;
    }

    // At a green site: the colour of its neighbours in the line, and of those above and below.
    template <class T>
    static inline T OfSides(const Surroundings<T>& s)
    {
        return (10 * s.own + 8 * s.sides - 2 * (s.corners + s.farSides) + s.farAbove) >> 4;
    }
    template <class T>
    static inline T OfAbove(const Surroundings<T>& s)
    {
        return (10 * s.own + 8 * s.above - 2 * (s.corners + s.farAbove) + s.farSides) >> 4;
    }

    template <class Cell, class Limit>
    static inline auto Colors(const Cell& cell, Limit limit)
    {
        auto red = Around(cell, 0, 0), greenOfRed = Around(cell, 0, 1);
        auto greenOfBlue = Around(cell, 1, 0), blue = Around(cell, 1, 1);
        auto redSite = red, blueSite = blue;
        if (cell.IsFirst()) // green of a line's first cell looks down only
        {
            redSite.above = 2 * cell.at(1, 0);
            redSite.farAbove = 2 * cell.at(2, 0);
            blueSite.farAbove = 2 * cell.at(3, 1);
        }
        auto own = [&](const auto& site) { return limit.Sample(site.own); };
        auto estimate = [&](auto value) { return limit.Estimate(value); };
        return CellColors<decltype(red.own)>{
            {{{own(red), estimate(Green(redSite)), estimate(Opposite(red))},
              {estimate(OfSides(greenOfRed)), own(greenOfRed), estimate(OfAbove(greenOfRed))}},
             {{estimate(OfAbove(greenOfBlue)), own(greenOfBlue), estimate(OfSides(greenOfBlue))},
              {estimate(Opposite(blue)), estimate(Green(blueSite)), own(blue)}}}};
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
struct QuadCentre
{
    static constexpr Demosaic kRow = Demosaic::QuadCentre;

    template <class Cell, class Limit>
    static inline auto Colors(const Cell& cell, Limit limit)
    {
        auto quad = [&](int nearLine, int farLine, int nearColumn, int farColumn) {
            auto beside = 3 * cell.at(nearLine, nearColumn) + cell.at(farLine, nearColumn);
            auto beyond = 3 * cell.at(nearLine, farColumn) + cell.at(farLine, farColumn);
            return limit.Sample((3 * beside + beyond) >> 4);
        };
        auto green = [&](int line, int column) { return limit.Sample(GreenOfBlock(cell, line, column)); };
        return CellColors<decltype(green(0, 0))>{{{{quad(0, 2, 0, 2), green(0, 0), quad(1, -1, 1, -1)},
                                                   {quad(0, 2, 2, 0), green(0, 1), quad(1, -1, 1, 3)}},
                                                  {{quad(2, 0, 0, 2), green(1, 0), quad(1, 3, 1, -1)},
                                                   {quad(2, 0, 2, 0), green(1, 1), quad(1, 3, 1, 3)}}}};
    }
};

// Plain means of the nearest samples.
struct Nearest
{
    static constexpr Demosaic kRow = Demosaic::Nearest;

    template <class Cell, class Limit>
    static inline auto Colors(const Cell& cell, Limit)
    {
        auto red = Around(cell, 0, 0), greenOfRed = Around(cell, 0, 1);
        auto greenOfBlue = Around(cell, 1, 0), blue = Around(cell, 1, 1);
        auto green = [&](int line, int column) { return GreenOfBlock(cell, line, column); };
        return CellColors<decltype(red.own)>{{{{red.own, green(0, 0), red.corners >> 2},
                                               {greenOfRed.sides >> 1, green(0, 1), greenOfRed.above >> 1}},
                                              {{greenOfBlue.above >> 1, green(1, 0), greenOfBlue.sides >> 1},
                                               {blue.corners >> 2, green(1, 1), blue.own}}}};
    }
};

// Grey images have no mosaic.
struct Grey
{
    static constexpr Demosaic kRow = Demosaic::Grey;

    template <class Cell, class Limit>
    static inline auto Colors(const Cell& cell, Limit limit)
    {
        auto grey = [&](int line, int column) {
            auto sample = limit.Sample(cell.at(line, column));
            return Color<decltype(sample)>{sample, sample, sample};
        };
        return CellColors<decltype(grey(0, 0).red)>{{{grey(0, 0), grey(0, 1)}, {grey(1, 0), grey(1, 1)}}};
    }
};

}
}
