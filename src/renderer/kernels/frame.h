// What all kernels share: the way through the image. A kernel is an interpolation and a class Pixels, which
// says what becomes of the colours.
#pragma once

#include "renderer/kernels/cells.h"
#include "renderer/kernels/demosaic.h"
#include "renderer/kernels/kernel_table.h"
#include "renderer/target.h"

#include <algorithm>

namespace renderer {
namespace {

struct Sums
{
    uint64_t red = 0, green = 0, blue = 0;

#if VL
    template <class V>
    void Add(const CellColors<V>& cells)
    {
        auto total = [&](auto color) {
            return Total(cells.pixel[0][0].*color + cells.pixel[0][1].*color + cells.pixel[1][0].*color +
                         cells.pixel[1][1].*color);
        };
        red += total(&Color<V>::red);
        green += total(&Color<V>::green);
        blue += total(&Color<V>::blue);
    }
#endif
};

template <class Sample>
inline Lines<Sample> LinesAround(const ConversionRequest& request, int y)
{
    Lines<Sample> lines;
    for (int i = 0; i < 6; ++i) {
        int line = y + i - 2;
        line += line < 0 ? 2 : line >= request.height() ? -2 : 0;
        line = std::max(line, 0);
        lines.line[i] =
            reinterpret_cast<const Sample*>(request.sourceBuffer + line * ptrdiff_t(request.sourcePitch));
    }
    return lines;
}

#if VL
// For outputs that look everything up in tables: there vectors only help with the interpolation.
template <class Pixels, class V>
inline void WriteOneByOne(Pixels& pixels, int x, const CellColors<V>& cells)
{
    for (int line = 0; line < 2; ++line)
        for (int column = 0; column < 2; ++column) {
            ElementOf<V> red[kElements<V>], green[kElements<V>], blue[kElements<V>];
            std::memcpy(red, &cells.pixel[line][column].red, sizeof red);
            std::memcpy(green, &cells.pixel[line][column].green, sizeof green);
            std::memcpy(blue, &cells.pixel[line][column].blue, sizeof blue);
            for (int i = 0; i < kElements<V>; ++i)
                pixels.Write(line, x + 2 * i + column, Color<int>{red[i], green[i], blue[i]});
        }
}
#endif

// Flattened: everything that it calls becomes part of it, so that the places of the samples are constants.
template <class Interpolation, class Pixels>
[[gnu::flatten]] void ConvertLinePair(const Lines<typename Pixels::Sample>& lines, const PlacesInLine& places,
                                      Pixels& pixels)
{
    using Sample = typename Pixels::Sample;
    typename Pixels::Limit limit;
    const int width = places.width;
    for (int x = 0; x < width;) {
#if VL
        if (x != 0 && x + kColumns<Sample> <= width - 2) {
            const auto cells = Interpolation::Colors(VectorOfCells<Sample>{lines, x}, limit);
            if constexpr (Pixels::kHasVectors)
                pixels.Write(x, cells);
            else
                WriteOneByOne(pixels, x, cells);
            x += kColumns<Sample>;
            continue;
        }
#endif
        const SingleCell<Sample> cell{lines, x, width, places.At(x)};
        const CellColors<int> colors = Interpolation::Colors(cell, limit);
        for (int line = 0; line < 2; ++line)
            for (int column = 0; column < 2 && cell.Has(column); ++column)
                pixels.Write(line, x + column, colors.pixel[line][column]);
        x += 2;
    }
}

template <class Interpolation, class Pixels>
ChannelMeans ConvertLines(const ConversionRequest& request, const RenderParameters& parameters)
{
    const int width = request.width(), height = request.height();
    const bool isMosaic = Interpolation::kRow != Demosaic::Grey;
    const int end = isMosaic ? height - 1 : height; // a mosaic's odd last line is not written
    const PlacesInLine places(width);
    uint64_t red = 0, green = 0, blue = 0;

#pragma omp parallel for schedule(runtime) if (request.useOpenMp) reduction(+ : red, green, blue)
    for (int y = 0; y < end; y += 2) {
        Lines<typename Pixels::Sample> lines = LinesAround<typename Pixels::Sample>(request, y);
        const bool isSingle = y == height - 1; // converted as a pair that lies twice at the same place
        if (isSingle)
            lines.line[3] = lines.line[2];
        Pixels pixels(request, parameters, y, isSingle);
        ConvertLinePair<Interpolation>(lines, places, pixels);
        red += pixels.sums.red >> isSingle;
        green += pixels.sums.green >> isSingle;
        blue += pixels.sums.blue >> isSingle;
    }
    return Pixels::Means({red, green, blue}, std::max(double(int64_t(width) * height), 1.0));
}

// The kernels of an output: without and with colour step, by interpolation.
template <template <class Interpolation, bool colorStep> class Pixels, class... Interpolation>
constexpr KernelSet Kernels()
{
    KernelSet set;
    auto add = [&]<class I>(Demosaic row, I) {
        set.with[size_t(row)][0] = ConvertLines<I, Pixels<I, false>>;
        set.with[size_t(row)][1] = ConvertLines<I, Pixels<I, true>>;
    };
    (add(Interpolation::kRow, Interpolation()), ...);
    return set;
}

inline ChannelMeans ColorMeans(double red, double green, double blue)
{
    return {red, green, blue, (green + red + blue) / 3.0};
}

}
}
