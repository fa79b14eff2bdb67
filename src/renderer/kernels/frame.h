// The way through a Bayer image, which all its kernels share. A kernel is made of three things:
//
//   an interpolation (demosaic.h)           estimates the colours of a cell's pixels,
//   a class Pixels (color.cpp, grey.cpp)    corrects them or makes grey of them, and sums them up,
//   a layout (layouts.h)                    puts them into the target.
//
// Each is written for a single value and for a vector of them. Vectors begin at column 2 and leave out the
// last two columns, where neighbours are missing; single cells do the rest.
#pragma once

#include "renderer/kernels/cells.h"
#include "renderer/kernels/demosaic.h"
#include "renderer/kernels/kernel_table.h"
#include "renderer/kernels/totals.h"

namespace renderer {
namespace {

// What every class Pixels begins with: it writes two lines. It adds
//   Write(line, x, Color<int>) and Write(x, CellColors<vector>), which take estimates,
//   kVectorsDiffer: whether these two write different pixels,
//   Means(totals, pixels).
template <class Layout>
struct LinePair
{
    LinePair(const ConversionRequest& request, const RenderParameters& parameters, int y)
        : parameters(parameters), tables(*parameters.tables), target{{request, y}, {request, y + 1}}
    {
    }

    const RenderParameters parameters; // a copy, which no store into the target can change
    const EngineTables& tables;
    const Layout target[2];
    Color<Sum> sums;
};

// One copy for all kernels: only a few cells of a line come here.
template <class Interpolation, class Sample>
[[gnu::flatten, gnu::noinline]] CellColors<int> ColorsOfSingle(const SingleCell<Sample>& cell)
{
    return Interpolation::Colors(cell);
}

#if VL
// Answers the first column that is left. Where nobody can tell, the last vector overlaps the one before: that
// saves many single cells.
template <class Interpolation, class Pixels, class Sample>
inline int ConvertVectors(const Lines<Sample>& lines, int width, Pixels& pixels)
{
    constexpr int step = kColumns<Sample>;
    const int last = (width & ~1) - 2 - step; // where a vector can begin
    const bool overlaps = !Pixels::kVectorsDiffer && !pixels.parameters.statistics() && last >= 2;
    int x = 2;
    for (; x < (overlaps ? last + step : last + 1); x += step) {
        x = x < last ? x : last;
        lines.PrefetchNextPair(x);
        pixels.Write(x, Interpolation::Colors(VectorOfCells<Sample>{lines, x}));
    }
    return x;
}
#endif

// Flattened: everything that it calls becomes part of it, so that the places of the samples are constants.
template <class Interpolation, class Pixels>
[[gnu::flatten, gnu::noinline]] Totals ConvertLinePair(const ConversionRequest& request,
                                                       const RenderParameters& parameters,
                                                       const PlacesInLine& places, int y)
{
    using Sample = typename Pixels::Sample;
    const Lines<Sample> lines(request, y);
    Pixels pixels(request, parameters, y);
    const int width = places.width;

#if VL
    const int afterVectors = ConvertVectors<Interpolation>(lines, width, pixels);
#else
    const int afterVectors = 2;
#endif
    for (int x = 0; x < width; x = x == 0 ? afterVectors : x + 2) {
        const SingleCell<Sample> cell{lines, x, width, places.At(x)};
        const CellColors<int> colors = ColorsOfSingle<Interpolation>(cell);
        const int count = cell.Has(1) ? 4 : 2;
#pragma GCC unroll 1
        for (int i = 0; i < count; ++i)
            pixels.Write(i % 2, x + i / 2, colors.pixel[i % 2][i / 2]);
    }
    return parameters.statistics() ? TotalsOf(pixels.sums) : Totals();
}

// An odd last line is not written. The means take it for black.
template <class Interpolation, class Pixels>
ChannelMeans ConvertMosaic(const ConversionRequest& request, const RenderParameters& parameters)
{
    const PlacesInLine places(request.width());
    const Totals totals = SumOverLines<2>(request, [&](int y) {
        return ConvertLinePair<Interpolation, Pixels>(request, parameters, places, y);
    });
    return Pixels::Means(totals, PixelCount(request));
}

// The kernels of one interpolation: without and with colour step.
template <class Interpolation, class Plain, class Corrected = Plain>
constexpr KernelPair kKernels = {ConvertMosaic<Interpolation, Plain>,
                                 ConvertMosaic<Interpolation, Corrected>};

}
}
