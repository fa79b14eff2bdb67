// Grey images to every kind of pixel. There is nothing to interpolate, and every level writes the same.
#include "renderer/kernels/color_step.h"
#include "renderer/kernels/kernel_table.h"
#include "renderer/kernels/layouts.h"
#include "renderer/kernels/totals.h"

namespace renderer {
namespace {

// The tone curve of each channel, and means of the 8 highest bits that are written.
template <int bits, class TargetLayout>
struct AsColor
{
    using Sample = SampleOf<bits>;
    using Layout = TargetLayout;
    // True for layouts that store fewer than 8 bits of a channel. Their sums then count the stored
    // fields, not whole bytes.
    static constexpr bool kHasShortFields = bits == 8 && Layout::kDropped.red != 0;
    // How far each channel is shifted down before it is counted: by the dropped bits for short
    // fields, otherwise down to 8 bits, so 2 for samples of 10 bits and 4 for 12.
    static constexpr Color<int> kUncounted =
        kHasShortFields ? Layout::kDropped : Color<int>{bits - 8, bits - 8, bits - 8};

    template <bool tone, class T>
    static Color<T> Write(const Layout& line, int x, T sample, const EngineTables& tables)
    {
        // The limit comes first, because the sample becomes an index into the tone tables.
        const T grey = Limit<bits>(sample);
        // One grey goes through three curves, so with tone the channels of a pixel may differ.
        const Color<T> color =
            tone ? WithTone<bits>(Color{grey, grey, grey}, tables) : Color{grey, grey, grey};
        line.Put(x, color);
        // The pixel is stored at full depth. Only the returned copy, which ConvertLine adds up, is
        // shifted.
        return EachChannel([](T value, int uncounted) { return value >> uncounted; }, color, kUncounted);
    }

    static ChannelMeans Means(const Totals& totals, double pixels)
    {
        // Short fields give a mean for each channel, brought back to the scale of 8 bits: a red of
        // 255 with 3 bits dropped counts as 31, and 31 << 3 gives 248.
        if constexpr (kHasShortFields)
            return ColorMeans(
                EachChannel([&](uint64_t sum, int uncounted) { return double(sum << uncounted) / pixels; },
                            totals, kUncounted));
        // Every other layout reports only the overall mean. The sums of the three channels are
        // averaged in whole numbers before the division by the pixels.
        return {.overall = SingleMean((totals.red + totals.green + totals.blue) / 3, pixels)};
    }
};

// The samples themselves, or through the tone curve of red. That of 12 bits also serves 16.
template <int outputBits, int bits = outputBits == 16 ? 12 : outputBits>
struct AsGrey
{
    using Sample = SampleOf<bits>;
    using Layout = GreyLine<Sample>;

    template <bool tone, class T>
    static Color<T> Write(const Layout& line, int x, T sample, const EngineTables& tables)
    {
        // Only the way through the table needs the limit, which keeps the index inside it. Without
        // tone the sample is written as it was read.
        const T grey = tone ? LookUp(Limit<bits>(sample), ToneTables<bits>(tables)[0]) : sample;
        line.Put(x, grey);
        // Grey is counted in green alone, which is the only sum that Means reads.
        return {T(), grey, T()};
    }

    static ChannelMeans Means(const Totals& totals, double pixels)
    {
        // The sums hold samples at full depth, so the division takes the mean to the scale of 8
        // bits and keeps the fraction: a mean of 1023 in 10 bits becomes 255.75.
        return {.overall = double(totals.green) / pixels / (1 << (outputBits - 8))};
    }
};

struct AsUyvy
{
    using Sample = uint8_t;
    using Layout = UyvyLine;

    template <bool tone, class T>
    static Color<T> Write(const Layout& line, int x, T sample, const EngineTables& tables)
    {
        // Here tone selects the table for the range of luma, not one of the tone curves.
        const T luma = tone ? LookUp(sample, tables.lumaRange8) : sample;
        line.Put(x, luma);
        return {T(), luma, T()};
    }

    static ChannelMeans Means(const Totals& totals, double pixels)
    {
        return {.overall = SingleMean(totals.green, pixels)};
    }
};

// Converts line y and answers its sums. Write is instantiated twice from the same generic lambda,
// for vectors and for int, so both ways through a line share one piece of arithmetic.
template <class Pixels, bool tone>
[[gnu::flatten, gnu::noinline]] Totals ConvertLine(const ConversionRequest& request,
                                                   const RenderParameters& parameters, int y)
{
    using Sample = typename Pixels::Sample;
    const Sample* source = SourceLine<Sample>(request, y);
    const typename Pixels::Layout line(request, y);
    const EngineTables& tables = *parameters.tables;
    const bool statistics = parameters.statistics();
    Color<Sum> sums;
    auto write = [&](int x, auto sample) {
        const auto counted = Pixels::template Write<tone>(line, x, sample, tables);
        if (statistics)
            Add(sums, counted);
    };

    const int width = request.width();
    int x = 0;
#if VL
    // Whole vectors only, so that no load reaches past the line: with 32 columns to a vector and a
    // width of 70, this loop ends at x = 64 and the next one does the last 6.
    for (; x + kColumns<Sample> <= width; x += kColumns<Sample>)
        write(x, Load(source + x));
#endif
    for (; x < width; ++x)
        write(x, int(source[x]));
    // Without statistics the sums stay zero, and SumOverLines then skips its atomic additions.
    return statistics ? TotalsOf(sums) : Totals();
}

template <class Pixels, bool tone>
ChannelMeans ConvertMono(const ConversionRequest& request, const RenderParameters& parameters)
{
    const Totals totals =
        SumOverLines<1>(request, [&](int y) { return ConvertLine<Pixels, tone>(request, parameters, y); });
    return Pixels::Means(totals, PixelCount(request));
}

// The kernel without tone comes first, the one with tone second; whoever picks from the pair
// relies on that order.
template <class Pixels>
constexpr KernelPair kMono = {ConvertMono<Pixels, false>, ConvertMono<Pixels, true>};

}

// New rows belong before the empty one at the end. Bgr10Packed takes samples of 12 bits, so its
// layout has to bring them down to 10.
constinit const KernelRow VYRA_LEVEL::monoKernels[] = {
    {Output::Bgr24, Demosaic::None, kMono<AsColor<8, BgrLine<uint8_t>>>},
    {Output::Bgr32, Demosaic::None, kMono<AsColor<8, BgrLine<uint8_t, Fourth::Kept>>>},
    {Output::BgrPlanar, Demosaic::None, kMono<AsColor<8, PlanarLine>>},
    {Output::Bgr565, Demosaic::None, kMono<AsColor<8, Bgr565Line>>},
    {Output::Bgr555, Demosaic::None, kMono<AsColor<8, Bgr555Line>>},
    {Output::Bgr10, Demosaic::None, kMono<AsColor<10, BgrLine<uint16_t>>>},
    {Output::Bgr12, Demosaic::None, kMono<AsColor<12, BgrLine<uint16_t>>>},
    {Output::Bgr12x4, Demosaic::None, kMono<AsColor<12, BgrLine<uint16_t, Fourth::Kept>>>},
    {Output::Bgr10Packed, Demosaic::None, kMono<AsColor<12, Bgr10PackedLine>>},
    {Output::Y8, Demosaic::None, kMono<AsGrey<8>>},
    {Output::Y10, Demosaic::None, kMono<AsGrey<10>>},
    {Output::Y12, Demosaic::None, kMono<AsGrey<12>>},
    {Output::Y16, Demosaic::None, kMono<AsGrey<16>>},
    {Output::UyvyGrey, Demosaic::None, kMono<AsUyvy>},
    {}};

}
