// Bayer to grey: as grey pixels of 8 to 16 bits, as colour pixels that are grey, and as UYVY with or without
// colour.
#include "renderer/kernels/color_step.h"
#include "renderer/kernels/frame.h"
#include "renderer/kernels/layouts.h"

namespace renderer {
namespace {

// Grey is the sum of the colours' shares, in units of 1 / 2^bits. Single cells find the shares in tables,
// tone included; vectors apply the tone curve and whole weights, which is a little less exact.
template <int bits>
inline int LumaSum(const Color<int>& color, const EngineTables& tables)
{
    // The colour indexes the tables, so callers must bring it into 0 to 2^bits - 1 with Limit
    // first.
    const auto& luma = OfDepth<bits>(tables.luma8, tables.luma10, tables.luma12);
    return luma[0][color.red] + luma[1][color.green] + luma[2][color.blue];
}

// Of colours that have their tone.
inline int StraightLumaSum(const Color<int>& color)
{
    // Each share is rounded by itself, not the sum, because VectorSum rounds share by share too
    // and both must give the same pixels.
    auto share = [](int value, double weight) { return int(256 * value * weight + 0.5); };
    return share(color.red, kLumaWeights[0]) + share(color.green, kLumaWeights[1]) +
           share(color.blue, kLumaWeights[2]);
}

#if VL
// sum(color) of the even and of the odd columns, in 16 bits; its high byte.
template <class Function>
inline Bytes HighBytes(const Color<Bytes>& color, Function sum)
{
    // The sums must fit 16 unsigned bits. Weights that add up to 256 keep to that: 255 * 256 =
    // 65280.
    const Words even = sum(EachChannel([](Bytes v) { return Words(Even(v)); }, color));
    const Words odd = sum(EachChannel([](Bytes v) { return Words(Odd(v)); }, color));
    // An even column is the low byte of its word, so its high byte moves down. That of an odd
    // column already lies where it belongs.
    return Bytes(even >> 8 | (odd & 0xFF00));
}
#endif

template <class T>
inline T Weighted(const Color<T>& color, const Color<uint16_t>& weights)
{
    return color.red * weights.red + color.green * weights.green + color.blue * weights.blue;
}

// ---- Grey pixels ----

// 16 bits are made of 12.
template <int outputBits, int bits = outputBits == 16 ? 12 : outputBits>
struct GreyPixels : LinePair<GreyLine<SampleOf<bits>>>
{
    using Sample = SampleOf<bits>;
    using LinePair<GreyLine<Sample>>::LinePair;
    // This forbids ConvertVectors to overlap its last vector with the one before. Columns that
    // don't fill a vector are then left to the single cells and their tables.
    static constexpr bool kVectorsDiffer = true;
    // Each set adds up to 2^bits (77 + 150 + 29 = 256), so that white stays the highest value and
    // no grey exceeds it.
    static constexpr Color<uint16_t> kWeights = bits == 8    ? Color<uint16_t>{77, 150, 29}
                                                : bits == 10 ? Color<uint16_t>{306, 601, 117}
                                                             : Color<uint16_t>{1225, 2404, 467};

    void Write(int line, int x, const Color<int>& estimate)
    {
        // The limit comes first, since the values become table indexes. The tone is in the tables,
        // so there is no tone step here.
        const int grey = Scaled(LumaSum<bits>(Limit<bits>(estimate), this->tables));
        // Grey has one sum only, kept in the green channel, where Means looks for it.
        this->sums.green += grey;
        this->target[line].Put(x, grey);
    }

#if VL
    void Write(int x, const CellColors<Wide<Sample>>& estimates)
    {
        // The tone must come before the weights, as in the tables of the single cells: a curve
        // applied to the finished grey would give another result.
        const LineColors<bits> lines = ToneStep<bits>(AsLines<bits>(estimates), this->parameters);
        for (int line = 0; line < 2; ++line) {
            const Vector<Sample> grey = Grey(lines[line]);
            // ConvertLinePair reads the sums only for statistics, so the loop saves the additions
            // otherwise.
            if (this->parameters.statistics())
                this->sums.green += grey;
            this->target[line].Put(x, grey);
        }
    }

    static Bytes Grey(const Color<Bytes>& color)
    {
        return HighBytes(color, [](const Color<Words>& wide) { return Weighted(wide, kWeights); });
    }

    // Products of 10 or 12 bits don't fit 16, so even and odd columns are summed in 32-bit lanes.
    // WideProduct wants values below 32768, which these depths keep.
    static Words Grey(const Color<Words>& color)
    {
        const auto even = EachChannel(WideProduct<0>, color, kWeights);
        const auto odd = EachChannel(WideProduct<1>, color, kWeights);
        return Join(Scaled(even.red + even.green + even.blue), Scaled(odd.red + odd.green + odd.blue));
    }
#endif

    // 16 bits also keep the sum's fraction, so the upper bits that fill them up are added.
    static auto Scaled(auto sum)
    {
        // Works for one sum and for a vector of them. White in 12 bits has the sum 4095 * 4096 =
        // 16773120. For 16 bits that gives 65520 + 15 = 65535, the full range; for 12 bits the
        // shift by 12 gives 4095.
        return outputBits == 16 ? (sum >> 8) + (sum >> 20) : sum >> bits;
    }

    static ChannelMeans Means(const Totals& totals, double pixels)
    {
        // Brings the total to the scale of 8 bits, by 2 bits for Y10 and 8 for Y16. Shifting the
        // total and not each pixel loses less than one unit in the whole image.
        return {.overall = double(totals.green >> (outputBits - 8)) / pixels};
    }
};

// ---- Grey in colour pixels ----
// These are the same at every level.

enum class Luma
{
    Exact,           // as in the tables
    Corrected,       // after the colour tables, which have the tone already
    WholeInTheMiddle // whole weights from column 2 on, in blocks of 16 that leave out the last two columns
};

template <class Layout, Luma luma>
class GreyBgrPixels : public LinePair<Layout>
{
    // They add up to 256, so white stays 255. They are not the weights of GreyPixels<8>, and the
    // two must not be merged.
    static constexpr Color<uint16_t> kWholeWeights{76, 151, 29};

public:
    using Sample = uint8_t;
    // An overlapping last vector would carry whole weights past the last block, to columns that
    // need the tables.
    static constexpr bool kVectorsDiffer = luma == Luma::WholeInTheMiddle;

    // The blocks are 16 columns at every vector length. A width of 40 gives 2 + 36 / 16 * 16 = 34:
    // vectors of 16 or 32 bytes end there, and where vectors of 64 don't fit, single cells do
    // columns 2 to 33 with the same weights. Below a width of 20 the end is 2, and no column is in
    // a block.
    GreyBgrPixels(const ConversionRequest& request, const RenderParameters& parameters, int y)
        : LinePair<Layout>(request, parameters, y), m_endOfBlocks(2 + (request.width() - 4) / 16 * 16)
    {
    }

    void Write(int line, int x, const Color<int>& estimate)
    {
        const Color<int> color = Limit<8>(Corrected(estimate));
        const bool isInBlock = luma == Luma::WholeInTheMiddle && x >= 2 && x < m_endOfBlocks;
        // Each way applies the tone once: the colour tables have done it, WithTone does it, or the
        // luma tables include it.
        const int sum = luma == Luma::Corrected ? StraightLumaSum(color)
                        : isInBlock             ? Weighted(WithTone<8>(color, this->tables), kWholeWeights)
                                                : LumaSum<8>(color, this->tables);
        Put(line, x, sum >> 8);
    }

#if VL
    void Write(int x, const CellColors<Shorts>& estimates)
    {
        LineColors<8> lines = AsLines<8>(Corrected(estimates));
        // After the colour tables, a tone step would apply the curve a second time.
        if (luma != Luma::Corrected)
            lines = ToneStep<8>(lines, this->parameters);
        for (int line = 0; line < 2; ++line)
            Put(line, x, HighBytes(lines[line], VectorSum));
    }
#endif

    static ChannelMeans Means(const Totals& totals, double pixels)
    {
        return {.overall = SingleMean(totals.green, pixels)};
    }

private:
    auto Corrected(const auto& estimate) const
    {
        return luma == Luma::Corrected ? FromColorTables(estimate, this->tables) : estimate;
    }

    void Put(int line, int x, auto grey)
    {
        // An overlapping last vector counts some pixels twice. That does no harm, because
        // ConvertVectors overlaps only without statistics, when the sums aren't read.
        this->sums.green += grey;
        this->target[line].Put(x, Color{grey, grey, grey});
    }

#if VL
    static Words VectorSum(const Color<Words>& color)
    {
        if constexpr (luma == Luma::WholeInTheMiddle)
            return Weighted(color, kWholeWeights);
        // Computes the tables' entries: 15 bits of a weight's fraction are enough to round all of them right.
        auto share = [](Words value, double weight) {
            // For a weight of 0.3, 256 * 0.3 = 76.8 splits into 76 and 0.8 * 32768 = 26214. A
            // value of 100 then gives 7600 + 80 = 7680. The whole part is exact, so only the
            // fraction is rounded.
            const auto whole = uint16_t(256 * weight);
            const auto fraction = int16_t((256 * weight - whole) * 32768 + 0.5);
            return value * whole + Words(TimesFraction(Shorts(value), Shorts{} + fraction));
        };
        return share(color.red, kLumaWeights[0]) + share(color.green, kLumaWeights[1]) +
               share(color.blue, kLumaWeights[2]);
    }
#endif

    const int m_endOfBlocks;
};

// ---- UYVY ----

inline int Component(const Color<int>& color, const EngineTables& tables, int first)
{
    // Three tables follow one another from first on, for red, green and blue. Their entries are in
    // units of 1 / 1024.
    const auto* three = &tables.yuvTable[first];
    return (three[0][color.red] + three[1][color.green] + three[2][color.blue]) >> 10;
}

#if VL
// The same, computed: only the rests are looked up.
inline Shorts Component(const Color<Shorts>& color, const StraightTables& lines, Shorts rests)
{
    const Shorts values[3] = {color.red, color.green, color.blue};
    // Units of 1 / 1024 would overflow 16 bits, so coarse counts in 1 / 32 and fine holds what is
    // left in 1 / 1024. A start of 1000 becomes 31 and 8, as 31 * 32 + 8 = 1000.
    Shorts coarse = Shorts{} + int16_t(lines.start >> 5), fine = rests + int16_t(lines.start & 31);
    for (int i = 0; i < 3; ++i) {
        coarse += values[i] * lines.coarse[i];
        // The shift by 7 uses the lane's range without overflow, as 255 * 128 = 32640. The product
        // is value * fine / 256, to the nearest.
        fine += TimesFraction(values[i] << 7, Shorts{} + lines.fine[i]);
    }
    // Shifting in two steps loses nothing against one shift by 10: coarse 100 and fine 70 give 102
    // >> 5 = 3, like 3270 >> 10.
    return (coarse + (fine >> 5)) >> 5;
}
#endif

// Even columns of the target have Cb, odd ones Cr.
template <bool inColor, bool colorStep>
class UyvyPixels : public LinePair<UyvyLine>
{
public:
    using LinePair::LinePair;
    using Sample = uint8_t;
    static constexpr bool kVectorsDiffer = false;

    void Write(int line, int x, const Color<int>& estimate)
    {
        const Color<int> color = Limit<8>(Corrected(estimate));
        // The place in the target decides, not the source column: mirrored at a width of 640,
        // column 0 lands on 639 and takes Cr.
        const int chroma = Component(color, tables, target[line].Column(x) % 2 ? kCrTables : kCbTables);
        Put(line, x, color, Component(color, tables, kLumaTables), Limit<8>(chroma));
    }

#if VL
    void Write(int x, const CellColors<Shorts>& estimates)
    {
        const LineColors<8> lines = AsLines<8>(Corrected(estimates));
        // Back to wide lanes for computing, now with values that fit a byte. Put needs the lines
        // themselves for the sums.
        const CellColors<Shorts> cells = AsCells(lines);
        Shorts luma[2][2], chroma[2][2];
        for (int column = 0; column < 2; ++column) {
            // Vectors begin at even columns, so columns 0 and 1 stand for the parity of all the
            // others, mirrored or not.
            const int kind = target[0].Column(column) % 2;
            const auto narrow = [](Shorts upper, Shorts lower) { return Narrow(upper, lower); };
            // Both lines share one vector of bytes, so that one look-up per channel serves them.
            const Color<Bytes> both = EachChannel(narrow, cells.pixel[0][column], cells.pixel[1][column]);
            const Color<Bytes> each = LookUp(both, tables.yuvRests[kind]);
            // Adds two rests at once: luma in the low four bits, chroma in the high four. 0x21 +
            // 0x12 + 0x30 = 0x63 means 3 and 6. The low parts must stay below 16 together, or they
            // would carry into chroma.
            const Bytes sum = each.red + each.green + each.blue;
            // Undoes Narrow: in each group of 16 bytes the first half belongs to the upper line,
            // the second to the lower.
            const Shorts rests[2] = {Shorts(Zip<0>(sum, Bytes{})), Shorts(Zip<1>(sum, Bytes{}))};
            for (int line = 0; line < 2; ++line) {
                const Color<Shorts>& color = cells.pixel[line][column];
                luma[line][column] = Component(color, tables.lumaLines, rests[line] & 15);
                chroma[line][column] = Component(color, tables.chromaLines[kind], rests[line] >> 4);
            }
        }
        for (int line = 0; line < 2; ++line)
            Put(line, x, lines[line], JoinLimited(luma[line][0], luma[line][1]),
                JoinLimited(chroma[line][0], chroma[line][1]));
    }
#endif

    static ChannelMeans Means(const Totals& totals, double pixels)
    {
        return inColor ? SingleColorMeans(totals, pixels)
                       : ChannelMeans{.overall = SingleMean(totals.green, pixels)};
    }

private:
    auto Corrected(const auto& estimate) const
    {
        return colorStep ? FromColorTables(estimate, tables) : estimate;
    }

    template <class T>
    void Put(int line, int x, const Color<T>& color, T luma, T chroma)
    {
        // The means follow the target: with colour they come from the channels after limit and
        // colour step, without it from luma alone. Chroma is then dropped, and the layout writes
        // its neutral value.
        if constexpr (inColor) {
            Add(sums, color);
            target[line].Put(x, luma, chroma);
        } else {
            sums.green += luma;
            target[line].Put(x, luma);
        }
    }
};

// Without colour tables, these mirror the samples at the image's edges even in the bilinear interpolation.
template <class Interpolation, class Layout>
constexpr KernelPair kGreyBgr = {
    ConvertMosaic<
        std::conditional_t<std::is_same_v<Interpolation, QuadCentre>, Bilinear<true>, Interpolation>,
        GreyBgrPixels<Layout, Luma::WholeInTheMiddle>>,
    ConvertMosaic<Interpolation, GreyBgrPixels<Layout, Luma::Corrected>>};

template <class Interpolation, bool inColor>
constexpr KernelPair kUyvy = kKernels<Interpolation, UyvyPixels<inColor, false>, UyvyPixels<inColor, true>>;

using Bgr24 = BgrLine<uint8_t>;
using Bgr32 = BgrLine<uint8_t, Fourth::Kept>;

}

// The Y rows have the same kernel with and without colour step, so that step changes nothing
// there. The 565 and 555 rows leave the second kernel null and exist for QuadCentre only. The
// empty row at the end must stay, as the tables carry no length.
constinit const KernelRow VYRA_LEVEL::greyKernels[] = {
    {Output::Y8, Demosaic::Gradient, kKernels<Gradient, GreyPixels<8>>},
    {Output::Y8, Demosaic::QuadCentre, kKernels<QuadCentre, GreyPixels<8>>},
    {Output::Y10, Demosaic::Gradient, kKernels<Gradient, GreyPixels<10>>},
    {Output::Y10, Demosaic::QuadCentre, kKernels<QuadCentre, GreyPixels<10>>},
    {Output::Y12, Demosaic::Gradient, kKernels<Gradient, GreyPixels<12>>},
    {Output::Y12, Demosaic::QuadCentre, kKernels<QuadCentre, GreyPixels<12>>},
    {Output::Y16, Demosaic::Gradient, kKernels<Gradient, GreyPixels<16>>},
    {Output::Y16, Demosaic::QuadCentre, kKernels<QuadCentre, GreyPixels<16>>},
    {Output::GreyBgr24, Demosaic::Gradient, kGreyBgr<Gradient, Bgr24>},
    {Output::GreyBgr24, Demosaic::QuadCentre, kGreyBgr<QuadCentre, Bgr24>},
    {Output::GreyBgr32, Demosaic::Gradient, kGreyBgr<Gradient, Bgr32>},
    {Output::GreyBgr32, Demosaic::QuadCentre, kGreyBgr<QuadCentre, Bgr32>},
    {Output::GreyBgr565,
     Demosaic::QuadCentre,
     {ConvertMosaic<QuadCentre, GreyBgrPixels<Bgr565Line, Luma::Exact>>}},
    {Output::GreyBgr555,
     Demosaic::QuadCentre,
     {ConvertMosaic<QuadCentre, GreyBgrPixels<Bgr555Line, Luma::Exact>>}},
    {Output::Uyvy, Demosaic::Gradient, kUyvy<Gradient, true>},
    {Output::Uyvy, Demosaic::QuadCentre, kUyvy<QuadCentre, true>},
    {Output::UyvyGrey, Demosaic::Gradient, kUyvy<Gradient, false>},
    {Output::UyvyGrey, Demosaic::QuadCentre, kUyvy<QuadCentre, false>},
    {}};

}
