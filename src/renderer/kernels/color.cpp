// Bayer to colour pixels.
#include "renderer/kernels/color_step.h"
#include "renderer/kernels/frame.h"
#include "renderer/kernels/layouts.h"

namespace renderer {
namespace {

// Takes estimates from an interpolation, limits them to the working depth, applies the colour step
// if asked, counts the result and lets the layout store it. The depth is that of the calculation
// and may exceed what the layout keeps: Bgr10Packed is worked out at 12 bits.
template <int bits, class Layout, bool colorStep>
struct ColorPixels : LinePair<Layout>
{
    using LinePair<Layout>::LinePair;
    using Sample = SampleOf<bits>;
    // With the colour step, single pixels use multiplied-out tables while vectors round after the
    // tone curve and again in the matrix.
    static constexpr bool kVectorsDiffer = colorStep || Layout::kVectorsDiffer;
    static constexpr Color<int> kDropped = Layout::kDropped;

    void Write(int line, int x, const Color<int>& estimate)
    {
        // Limited first, because the colour step uses the values as table indices and estimates
        // may lie outside the range.
        Color<int> color = Limit<bits>(estimate);
        if constexpr (colorStep)
            color = ColorStep<bits>(color, this->tables);
        Count(color);
        this->target[line].Put(x, color);
    }

#if VL
    void Write(int x, const CellColors<Wide<Sample>>& estimates)
    {
        LineColors<bits> lines = AsLines<bits>(estimates);
        // Tone curve first, then matrix; each returns its input unchanged when the parameters
        // switch it off.
        if constexpr (colorStep)
            lines = MatrixStep<bits>(ToneStep<bits>(lines, this->parameters), this->parameters);
        if (this->parameters.statistics())
            Count(lines);
        this->target[0].Put(x, lines[0]);
        this->target[1].Put(x, lines[1]);
    }

    void Count(const LineColors<bits>& lines)
    {
        // Red stands for all three channels here, so a layout that drops bits must drop some of
        // red too.
        if constexpr (kDropped.red == 0) {
            Add(this->sums, lines[0]);
            Add(this->sums, lines[1]);
        } else { // the low bits are dropped once, of a whole step's sum
            auto total = [](auto upper, auto lower) {
                return Total(PartialSums(upper) + PartialSums(lower));
            };
            // Shifting the sum loses less than shifting each pixel: with 3 bits dropped, 7 and 7
            // count as 14 >> 3 = 1, not as 0 + 0.
            Count(EachChannel(total, lines[0], lines[1]));
        }
    }
#endif

    void Count(const Color<int>& color)
    {
        Add(this->sums,
            EachChannel([](int value, int dropped) { return value >> dropped; }, color, kDropped));
    }

    static ChannelMeans Means(const Totals& totals, double pixels)
    {
        // Undoes the shift made while counting, then goes to the 8-bit scale. At 12 bits with 2
        // dropped, a pixel of 4095 is counted as 1023, becomes 4092 again, and 4092 >> 4 gives
        // 255.
        auto mean = [&](uint64_t sum, int dropped) { return double(sum << dropped >> (bits - 8)) / pixels; };
        return ColorMeans(EachChannel(mean, totals, kDropped));
    }
};

// Those of the interpolation Nearest: all columns alike.
template <class Layout, bool colorStep>
struct NearestPixels : ColorPixels<8, Layout, false>
{
    using Plain = ColorPixels<8, Layout, false>;
    using Plain::Plain;

    void Write(int line, int x, const Color<int>& estimate) { Plain::Write(line, x, Corrected(estimate)); }
#if VL
    void Write(int x, const CellColors<Shorts>& estimates)
    {
        // The table results can be negative. Nearest leaves mayBeNegative at true and the
        // correction keeps it, so the base still raises such values to zero before limiting.
        Plain::Write(x, Corrected(estimates));
    }
#endif

    auto Corrected(const auto& estimate) const
    {
        // Applied to the unlimited estimate; the base limits afterwards. The base is instantiated
        // without a colour step, so the correction isn't made twice.
        return colorStep ? FromColorTables(estimate, this->tables) : estimate;
    }

    // Hides the base's Means, which would otherwise be found for these pixels.
    static constexpr auto Means = SingleColorMeans;
};

template <class Interpolation, int bits, class Layout>
constexpr KernelPair kColor =
    kKernels<Interpolation, ColorPixels<bits, Layout, false>, ColorPixels<bits, Layout, true>>;

template <class Layout>
constexpr KernelPair kNearest = kKernels<Nearest, NearestPixels<Layout, false>, NearestPixels<Layout, true>>;

using Bgr24 = BgrLine<uint8_t>;
using Bgr32 = BgrLine<uint8_t, Fourth::ClearedByVectors>;
using Bgr48 = BgrLine<uint16_t>;
using Bgr64 = BgrLine<uint16_t, Fourth::ClearedByVectors>;

}

// Searched by output and interpolation together, so a pair not listed has no kernel at this level.
// The empty row at the end stops the search.
constinit const KernelRow VYRA_LEVEL::colorKernels[] = {
    {Output::Bgr24, Demosaic::Gradient, kColor<Gradient, 8, Bgr24>},
    {Output::Bgr24, Demosaic::QuadCentre, kColor<QuadCentre, 8, Bgr24>},
    {Output::Bgr24, Demosaic::Nearest, kNearest<Bgr24>},
    {Output::Bgr32, Demosaic::Gradient, kColor<Gradient, 8, Bgr32>},
    {Output::Bgr32, Demosaic::QuadCentre, kColor<QuadCentre, 8, Bgr32>},
    {Output::Bgr32, Demosaic::Nearest, kNearest<BgrLine<uint8_t, Fourth::Kept>>},
    {Output::BgrPlanar, Demosaic::Gradient, kColor<Gradient, 8, PlanarLine>},
    {Output::BgrPlanar, Demosaic::QuadCentre, kColor<QuadCentre, 8, PlanarLine>},
    {Output::Bgr565, Demosaic::QuadCentre, kColor<QuadCentre, 8, Bgr565Line>},
    {Output::Bgr555, Demosaic::QuadCentre, kColor<QuadCentre, 8, Bgr555Line>},
    {Output::Bgr10, Demosaic::Gradient, kColor<Gradient, 10, Bgr48>},
    {Output::Bgr10, Demosaic::QuadCentre, kColor<QuadCentre, 10, Bgr48>},
    {Output::Bgr12, Demosaic::Gradient, kColor<Gradient, 12, Bgr48>},
    {Output::Bgr12, Demosaic::QuadCentre, kColor<QuadCentre, 12, Bgr48>},
    {Output::Bgr12x4, Demosaic::Gradient, kColor<Gradient, 12, Bgr64>},
    {Output::Bgr12x4, Demosaic::QuadCentre, kColor<QuadCentre, 12, Bgr64>},
    {Output::Bgr10Packed, Demosaic::Gradient, kColor<Gradient, 12, Bgr10PackedLine>},
    {Output::Bgr10Packed, Demosaic::QuadCentre, kColor<QuadCentre, 12, Bgr10PackedLine>},
    {}};

}
