// Sums of an image's colours, and their means.
#pragma once

#include "renderer/kernels/colors.h"
#include "renderer/lines.h"

namespace renderer {
namespace {

using Totals = Color<uint64_t>; // grey counts as green

template <class T>
inline void Add(Color<Sum>& sums, const Color<T>& color)
{
    sums.red += color.red;
    sums.green += color.green;
    sums.blue += color.blue;
}

inline Totals TotalsOf(const Color<Sum>& sums)
{
    return {sums.red, sums.green, sums.blue};
}

// Calls convert(y) for so many lines at a time, and adds up what it answers.
template <int lines, class Convert>
inline Totals SumOverLines(const ConversionRequest& request, const Convert& convert)
{
    Totals totals{};
    ForEachBand(request, request.height() / lines * lines, [&](int first, int end) {
        Totals band{};
        for (int y = first; y < end; y += lines)
            band = EachChannel([](uint64_t a, uint64_t b) { return a + b; }, band, convert(y));
        if (band.red || band.green || band.blue) {
            __atomic_fetch_add(&totals.red, band.red, __ATOMIC_RELAXED);
            __atomic_fetch_add(&totals.green, band.green, __ATOMIC_RELAXED);
            __atomic_fetch_add(&totals.blue, band.blue, __ATOMIC_RELAXED);
        }
    });
    return totals;
}

inline double PixelCount(const ConversionRequest& request)
{
    return double(request.width()) * request.height();
}

inline ChannelMeans ColorMeans(const Color<double>& means)
{
    return {means.red, means.green, means.blue, (means.green + means.red + means.blue) / 3.0};
}

// Some outputs divide in single precision. It shows when a mean is close to a whole number.
inline double SingleMean(uint64_t sum, double pixels)
{
    return float(double(sum)) / float(pixels);
}

inline ChannelMeans SingleColorMeans(const Totals& totals, double pixels)
{
    return ColorMeans(EachChannel([&](uint64_t sum) { return SingleMean(sum, pixels); }, totals));
}

}
}
