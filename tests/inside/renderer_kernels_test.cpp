/*
 * Runs the renderer's pixel kernels and compares their bytes and channel means with a slow
 * conversion done pixel by pixel. The parameterised test walks through image widths; for each it
 * paints a source, builds a request and picks tables, then lets the levels this processor can run
 * convert the same image. The slow conversion follows each level's split into columns done by
 * vectors and columns done singly, because the two round differently. The remaining tests convert
 * small images of known colours and check single values. Both halves take the layout of a pixel
 * from one table of formats.
 */
#include "renderer_reference.h"

#include "renderer/engine_tables.h"
#include "renderer/kernels/kernel_table.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <random>
#include <string>
#include <vector>

using namespace renderer;
using reference::GuardedImage;
using reference::Rgb;

namespace {

struct Format
{
    // Ends up in the name of the test case, so it must be unique and hold nothing but letters,
    // digits and underscores.
    const char* name;
    Output output;
    // Can be more than the target keeps: Bgr10Packed takes 12-bit samples and drops two bits of
    // each colour.
    int bits;      // of a sample and of its colours
    int wordBytes; // of the target
    // BgrPlanar has 1, because its three colours lie in separate planes and a step to the next
    // pixel is one word.
    int words;     // of a pixel
};

constexpr Format kFormats[] = {
    {"Bgr24", Output::Bgr24, 8, 1, 3},
    {"Bgr32", Output::Bgr32, 8, 1, 4},
    {"BgrPlanar", Output::BgrPlanar, 8, 1, 1},
    {"Bgr10", Output::Bgr10, 10, 2, 3},
    {"Bgr12", Output::Bgr12, 12, 2, 3},
    {"Bgr12x4", Output::Bgr12x4, 12, 2, 4},
    {"Bgr565", Output::Bgr565, 8, 2, 1},
    {"Bgr555", Output::Bgr555, 8, 2, 1},
    {"Bgr10Packed", Output::Bgr10Packed, 12, 4, 1},
    {"Y8", Output::Y8, 8, 1, 1},
    {"Y10", Output::Y10, 10, 2, 1},
    {"Y12", Output::Y12, 12, 2, 1},
    {"Y16", Output::Y16, 12, 2, 1},
    {"GreyBgr24", Output::GreyBgr24, 8, 1, 3},
    {"GreyBgr32", Output::GreyBgr32, 8, 1, 4},
    {"GreyBgr565", Output::GreyBgr565, 8, 2, 1},
    {"GreyBgr555", Output::GreyBgr555, 8, 2, 1},
    {"Uyvy", Output::Uyvy, 8, 1, 2},
    {"UyvyGrey", Output::UyvyGrey, 8, 1, 2},
};
// An output added to the enumeration without a line here stops the build. The check only counts,
// so a line entered twice would hide a missing one.
static_assert(std::size(kFormats) == size_t(Output::Count));

// GoogleTest finds this by its name and signature, and PrintToStringParamName turns what it writes
// into the name of the test case.
void PrintTo(const Format& format, std::ostream* to)
{
    *to << format.name;
}

bool IsGreyInColor(Output output)
{
    // This and the range checks below rest on the order of the enumerators in Output; moving one
    // there changes the answers here.
    return output >= Output::GreyBgr24 && output <= Output::GreyBgr555;
}
bool IsUyvy(Output output)
{
    return output == Output::Uyvy || output == Output::UyvyGrey;
}
bool IsGrey(Output output)
{
    return output >= Output::Y8 && output <= Output::Y16;
}
bool IsPacked(Output output)
{
    return output >= Output::Bgr10Packed && output <= Output::Bgr555;
}

// A curve of noise, and another matrix for the vectors than in the tables: a step in the wrong place shows.
std::unique_ptr<EngineTables> Tables(bool withCurve)
{
    // A fixed seed gives the same tables in each run, so a failure can be repeated.
    std::mt19937 random(5);
    LutTable curve;
    // Each channel gets ends between 0 and 1 in thousandths, in no rising order.
    for (auto& channel : curve.channels)
        for (double& end : channel)
            end = random() % 1001 / 1000.0;
    // The settings only point to the curve, which therefore has to live until the tables are
    // built.
    const TableSettings settings{.curve = withCurve ? &curve : nullptr,
                                 .colorCorrection = true,
                                 .matrix = {0.9, 0.5, -0.3, -0.4, 1.3, 0.1, 0.7, -0.6, 0.8},
                                 .saturationU = withCurve ? 2.0 : 1.0,
                                 .saturationV = withCurve ? 0.37 : 1.0};
    auto tables = std::make_unique<EngineTables>();
    BuildEngineTables(settings, *tables);
    // Must follow BuildEngineTables, which would otherwise replace these numbers. The whole ones
    // run from -150 to 249, where 256 stands for one; the extra 0.001 makes the float matrix
    // differ slightly from the whole one.
    for (int i = 0; i < 9; ++i) {
        tables->ccMatrixInt[i] = int(random() % 400) - 150;
        tables->ccMatrixFloat[i] = float(tables->ccMatrixInt[i]) / 256 + 0.001f;
    }
    return tables;
}

struct Case
{
    // A reference, so the format must outlive the case; the test parameter it comes from does.
    const Format& format;
    Demosaic demosaic;
    bool colorStep;
    ConversionRequest request;
    RenderParameters parameters;
};

// The same conversion as a kernel's, one pixel at a time.
template <class Sample>
class Reference
{
public:
    Reference(const Case& test, SimdLevel level)
        : m_case(test),
          m_output(test.format.output),
          m_bits(test.format.bits),
          m_tables(*test.parameters.tables),
          m_level(level),
          m_width(test.request.width()),
          m_height(test.request.height()),
          m_isMono(test.demosaic == Demosaic::None),
          m_step(ColumnsOfAStep(test, level))
    {
    }

    // What depends on the level: those with the same answer write the same.
    static int ColumnsOfAStep(const Case& test, SimdLevel level)
    {
        const Format& format = test.format;
        // The level plays no part here: 16 columns even for the generic kernel, as long as the
        // words are bytes and there is no colour step.
        if (IsGreyInColor(format.output))
            return format.wordBytes == 1 && !test.colorStep ? 16 : 0;
        // Zero means that no column belongs to a vector and each pixel follows the rule for single
        // cells.
        if (level < kSse2Level || IsUyvy(format.output) || test.demosaic >= Demosaic::Nearest)
            return 0;
        // The bytes of a vector divided by those of a sample: AVX2 takes 32 columns of 8-bit
        // samples but 16 of 16-bit ones.
        return (level >= kAvx512Level ? 64 : level >= kAvx2Level ? 32 : 16) / int(sizeof(Sample));
    }

    // Writes in the layout the request asks for, flips and line pitch included. Bytes that belong
    // to no converted pixel are left as the caller filled them.
    ChannelMeans Write(uint8_t* target) const
    {
        const bool fromTables = m_case.colorStep && (IsGreyInColor(m_output) || IsUyvy(m_output));
        // The width serves as the distance between lines and the request's source pitch is not
        // read, so the source lines must follow each other without a gap.
        const reference::Mosaic<Sample> mosaic{
            .samples = reinterpret_cast<const Sample*>(m_case.request.sourceBuffer),
            .width = m_width,
            .height = m_height,
            .highest = (1 << m_bits) - 1,
            .limited = !fromTables,
            .mirrored = IsGreyInColor(m_output) && m_step != 0};
        std::vector<Rgb> results;
        for (int y = 0; y < (m_isMono ? m_height : m_height & ~1);
             ++y) // a mosaic's odd last line is left out
            for (int x = 0; x < m_width; ++x) {
                const Rgb color =
                    m_isMono ? OfMono(mosaic.at(y, x)) : OfBayer(mosaic.Color(m_case.demosaic, y, x), x);
                // Kept in the order of the source, whatever flips Put applies, because the sums
                // group pixels by their source column.
                results.push_back(Put(target, y, x, color));
            }
        return Means(results);
    }

private:
    // From column 2 on, in whole steps, and never the last two.
    bool IsVector(int x) const { return m_step != 0 && x >= 2 && x < 2 + (m_width - 4) / m_step * m_step; }

    Rgb OfMono(int sample) const
    {
        // For 12 bits, a sample of 5000 becomes 4095 before it is used as a colour or sent through
        // the curve.
        const int limited = std::min(sample, (1 << m_bits) - 1);
        // Does not ask whether the curve is needed, unlike the member Tone. That is why monochrome
        // cases are always given the tables with a curve.
        const Rgb tone = reference::Tone(m_tables, m_bits, {limited, limited, limited});
        if (!IsGrey(m_output) && !IsUyvy(m_output))
            return m_case.colorStep ? tone : Rgb{limited, limited, limited};
        // Without the colour step the grey is the sample itself, not the limited one, so a value
        // above its depth passes unchanged.
        const int grey = !m_case.colorStep  ? sample
                         : IsGrey(m_output) ? tone.red
                                            : m_tables.lumaRange8[sample];
        return {grey, grey, grey};
    }

    Rgb OfBayer(Rgb color, int x) const
    {
        const bool isColor = !IsGrey(m_output) && !IsGreyInColor(m_output) && !IsUyvy(m_output);
        // Vector columns apply curve and matrix one after the other, the rest look up tables that
        // combine them. With 40 columns and a step of 16, columns 2 to 33 are vectors: (40 - 4) /
        // 16 * 16 is 32.
        if (m_case.colorStep && isColor && IsVector(x)) {
            color = Tone(color);
            return m_case.parameters.colorCorrectionActive
                       ? reference::TimesMatrix(m_tables, m_bits, color, m_level)
                       : color;
        }
        // Grey outputs skip the colour tables, since their tone comes with the luma: from the luma
        // tables in single cells, from Tone in vectors.
        if (m_case.colorStep && !IsGrey(m_output))
            color = reference::FromTables(m_tables, m_bits, color, isColor);
        if (isColor || m_output == Output::Uyvy)
            return color;
        const int grey = m_output == Output::UyvyGrey ? Yuv(color, kLumaTables) : Grey(color, IsVector(x));
        return {grey, grey, grey};
    }

    Rgb Tone(const Rgb& color) const
    {
        return m_case.parameters.lutPathNeeded ? reference::Tone(m_tables, m_bits, color) : color;
    }

    // Vectors weight the toned colours with whole numbers, single cells add three table entries.
    // Each set of weights adds up to a power of two (77 + 150 + 29 = 256), so in a vector a flat
    // 100 comes back as exactly 100.
    int Grey(const Rgb& color, bool inVector) const
    {
        auto sum = [&](const auto& luma, int red, int green, int blue) {
            const Rgb tone = Tone(color);
            return inVector ? red * tone.red + green * tone.green + blue * tone.blue
                            : luma[0][color.red] + luma[1][color.green] + luma[2][color.blue];
        };
        switch (m_output) {
        case Output::Y8:
            return sum(m_tables.luma8, 77, 150, 29) >> 8;
        case Output::Y10:
            return sum(m_tables.luma10, 306, 601, 117) >> 10;
        case Output::Y12:
            return sum(m_tables.luma12, 1225, 2404, 467) >> 12;
        // The sum has 24 bits. Its top 16 bits alone would leave white at 65520; adding the top
        // four bits once more gives 65520 + 15 = 65535.
        case Output::Y16: {
            const int wide = sum(m_tables.luma12, 1225, 2404, 467);
            return (wide >> 8) + (wide >> 20);
        }
        default:
            // The weights 76 and 151 differ from the 77 and 150 of Y8, so the two outputs may
            // differ by one for the same colour.
            return (m_case.colorStep ? StraightLuma(color) : sum(m_tables.luma8, 76, 151, 29)) >> 8;
        }
    }

    // The colour tables have brought the tone.
    static int StraightLuma(const Rgb& color)
    {
        // Each share is rounded by itself to 1/256, which can lose a step: a grey of 100 gives
        // 7654 + 15027 + 2918 = 25599, and shifted right by 8 that is 99.
        const auto share = [](int value, double weight) { return int(256 * value * weight + 0.5); };
        return share(color.red, 0.299) + share(color.green, 0.587) + share(color.blue, 0.114);
    }

    int Yuv(const Rgb& color, int first) const
    {
        // The first index picks one of the groups for luma, Cb or Cr; its three tables follow in
        // the order red, green, blue, with entries in 1024ths.
        const auto* three = &m_tables.yuvTable[first];
        return (three[0][color.red] + three[1][color.green] + three[2][color.blue]) >> 10;
    }

    Rgb Put(uint8_t* target, int y, int x, const Rgb& color) const
    {
        const ConversionRequest& request = m_case.request;
        const Format& format = m_case.format;
        const int line = request.orientationFlags & BottomUp ? m_height - 1 - y : y;
        const int column = request.orientationFlags & Mirrored ? m_width - 1 - x : x;
        uint8_t* pixel =
            target + size_t(line) * request.target.pitch + column * format.words * format.wordBytes;
        auto put = [&](size_t word, int value) {
            // Copies the low bytes of an int, which needs a little-endian machine; in return the
            // target may start at any address.
            std::memcpy(pixel + word * format.wordBytes, &value, format.wordBytes);
        };

        const bool redFirst = request.targetColorMode & RgbOrder;
        // The first colour goes to the lowest address, or to the lowest bits of a packed word.
        const int first = redFirst ? color.red : color.blue, last = redFirst ? color.blue : color.red;
        if (IsGrey(m_output)) {
            put(0, color.green);
        } else if (m_output == Output::Uyvy) {
            // Even target columns carry Cb and odd ones Cr, counted after mirroring. A strong
            // saturation can push the sum out of a byte, and without the clamp only its low eight
            // bits would be stored.
            put(0, std::clamp(Yuv(color, column % 2 ? kCrTables : kCbTables), 0, 255));
            put(1, Yuv(color, kLumaTables));
        } else if (m_output == Output::UyvyGrey) {
            put(0, 128);
            put(1, color.green);
        } else if (m_output == Output::Bgr565 || m_output == Output::GreyBgr565) {
            put(0, last >> 3 << 11 | color.green >> 2 << 5 | first >> 3);
        } else if (m_output == Output::Bgr555 || m_output == Output::GreyBgr555) {
            put(0, last >> 3 << 10 | color.green >> 3 << 5 | first >> 3);
        } else if (m_output == Output::Bgr10Packed) {
            put(0, last >> 2 << 20 | color.green >> 2 << 10 | first >> 2);
        } else {
            // The distance to the next colour: a whole plane of width times height, or one word.
            // The planes have no room for padding at the ends of lines.
            const size_t next = m_output == Output::BgrPlanar ? size_t(m_width) * m_height : 1;
            put(0, first);
            put(next, color.green);
            put(2 * next, last);
            // Only vectors clear the fourth word. Single cells and the grey outputs leave it
            // alone, so there the caller's fill must survive.
            if (format.words == 4 && IsVector(x) && !IsGreyInColor(m_output))
                put(3, 0);
        }
        return color;
    }

    // Without so many low bits of each value; but a vector adds all its pixels up before it drops them.
    uint64_t Sum(const std::vector<Rgb>& results, int Rgb::*color, int dropped) const
    {
        uint64_t sum = 0;
        for (int y = 0; y < int(results.size()) / m_width; ++y)
            for (int x = 0; x < m_width; ++x)
                if (!IsVector(x)) {
                    // Here the low bits go pixel by pixel: with three dropped, 100 counts as 12.
                    sum += results[y * m_width + x].*color >> dropped;
                } else if (y % 2 == 0 && (x - 2) % m_step == 0) {
                    // A vector adds up a block two lines high and one step wide, so only even
                    // lines and the first column of a step start one. For 32 pixels of 100 with
                    // three bits dropped that is 3200 >> 3 = 400, where single pixels would give
                    // 32 * 12 = 384.
                    uint64_t whole = 0;
                    for (int i = 0; i < 2 * m_step; ++i)
                        whole += results[(y + i / m_step) * m_width + x + i % m_step].*color;
                    sum += whole >> dropped;
                }
        return sum;
    }

    ChannelMeans Means(const std::vector<Rgb>& results) const
    {
        // Counts all lines, even an odd last one that was not converted: a flat mosaic of 100 with
        // three lines has a mean of 66.7.
        const double pixels = double(m_width) * m_height;
        // Rounds to float in three places, both operands and the quotient. The means are compared
        // exactly, so a division in double would not do.
        auto single = [&](uint64_t sum) { return double(float(sum) / float(pixels)); };
        const uint64_t grey = Sum(results, &Rgb::green, 0);
        // The bits to take off for a mean on the scale of 8 bits: 4 for 12-bit values, and 8 for
        // Y16, whose results were widened to 16.
        const int above8 = m_output == Output::Y16 ? 8 : m_bits - 8;
        // Monochrome keeps the fraction of the sum, while a mosaic's sum is cut to whole 8-bit
        // units before the division.
        if (IsGrey(m_output))
            return {.overall = m_isMono ? grey / pixels / (1 << above8) : (grey >> above8) / pixels};
        if (IsGreyInColor(m_output) || m_output == Output::UyvyGrey)
            return {.overall = single(grey)};
        // Sums the three colours and divides by 3 in whole numbers, so a remainder is lost before
        // the float division.
        if (m_isMono && m_output != Output::Bgr565 && m_output != Output::Bgr555)
            return {.overall = single((Sum(results, &Rgb::red, above8) + Sum(results, &Rgb::green, above8) +
                                       Sum(results, &Rgb::blue, above8)) /
                                      3)};
        auto mean = [&](int Rgb::*color) {
            const bool hasSixBits = m_output == Output::Bgr565 && color == &Rgb::green;
            // As many bits as the packed word cannot hold: 2 of 12 in Bgr10Packed, 2 of the green
            // in Bgr565, and 3 for the other colours of 16-bit pixels.
            const int dropped = !IsPacked(m_output)                             ? 0
                                : m_output == Output::Bgr10Packed || hasSixBits ? 2
                                                                                : 3;
            const uint64_t sum = Sum(results, color, dropped);
            const bool isSingle = m_output == Output::Uyvy || m_case.demosaic == Demosaic::Nearest;
            // The shift to the left restores the scale after the dropped bits, the one to the
            // right brings it down to 8 bits.
            return isSingle ? single(sum) : (sum << dropped >> above8) / pixels;
        };
        const double red = mean(&Rgb::red), green = mean(&Rgb::green), blue = mean(&Rgb::blue);
        return {red, green, blue, (green + red + blue) / 3};
    }

    const Case& m_case;
    const Output m_output;
    const int m_bits;
    const EngineTables& m_tables;
    const SimdLevel m_level;
    const int m_width, m_height;
    const bool m_isMono;
    const int m_step;
};

// Noise, black and white, nearly flat, or with samples above their depth.
template <class Sample>
void Paint(const GuardedImage<Sample>& image, int highest, uint32_t seed)
{
    std::minstd_rand random(seed);
    for (Sample& sample : image)
        switch (seed % 5) {
        case 0:
            sample = random() % 2 ? Sample(highest) : Sample(0);
            break;
        case 1:
            sample = Sample(highest / 2 + random() % 20);
            break;
        case 2:
            // About one sample in sixteen takes any value its type can hold. That exceeds the
            // depth only in 16-bit samples, as 8-bit ones have no room above 255.
            sample = Sample(random() % 16 ? random() % (highest + 1) : random());
            break;
        default:
            sample = Sample(random() % (highest + 1));
        }
}

std::tuple<double, double, double, double> Tuple(const ChannelMeans& means)
{
    // A tuple compares all four means at once, exactly and without a tolerance, and GoogleTest can
    // print it.
    return {means.red, means.green, means.blue, means.overall};
}

// With means and without: then the kernels may take another way.
template <class Sample>
void CompareLevels(Case test, const GuardedImage<uint8_t>& target)
{
    std::vector<uint8_t> expected;
    ChannelMeans expectedMeans;
    // No step is negative, so the first level that runs always has its reference written.
    int stepOfExpected = -1;
    for (const KernelLevel& level : kKernelLevels) {
        const Kernel kernel = level.Find(test.format.output, test.demosaic, test.colorStep);
        if (!level.CanRun())
            continue;
        // The caller has already seen a generic kernel for this combination, so each level that
        // can run has to offer one as well.
        ASSERT_TRUE(kernel) << level.name;
        const int step = Reference<Sample>::ColumnsOfAStep(test, level.code);
        // The exchange stores the new step and returns the previous one. The slow reference is
        // written again only when the split into columns changes between neighbouring levels.
        if (std::exchange(stepOfExpected, step) != step) {
            // The same fill as the target gets before each run, so a byte that the kernel should
            // leave alone, such as padding, shows when it is touched.
            expected.assign(target.end() - target.begin(), 0xEE);
            expectedMeans = Reference<Sample>(test, level.code).Write(expected.data());
        }
        for (const bool withMeans : {true, false}) {
            std::ranges::fill(target, 0xEE);
            test.parameters.needColorStats = withMeans;
            const ChannelMeans means = kernel(test.request, test.parameters);
            // Both ranges have the same length. The values behind the two iterators are read only
            // for the message of a failure, when they do not stand at the end.
            const auto [wrong, right] = std::ranges::mismatch(target, expected);
            const size_t at = wrong - target.begin(), pitch = test.request.target.pitch;
            ASSERT_TRUE(wrong == target.end())
                << level.name << ", means " << withMeans << ": line " << at / pitch << ", byte " << at % pitch
                << " is " << int(*wrong) << ", not " << int(*right);
            // Without a request for means the kernel must return them all at their defaults.
            ASSERT_EQ(Tuple(means), Tuple(withMeans ? expectedMeans : ChannelMeans())) << level.name;
        }
    }
}

template <class Sample>
void CompareWithReference(const Format& format, int width, int height, uint32_t seed)
{
    // Built once for each sample type and shared by all its formats and sizes, so nothing may
    // change them.
    static const std::unique_ptr<EngineTables> straight = Tables(false), curved = Tables(true);
    const GuardedImage<Sample> source(size_t(width) * height);
    Paint(source, (1 << format.bits) - 1, seed);

    const bool planar = format.output == Output::BgrPlanar;
    const size_t line = size_t(width) * format.words * format.wordBytes;
    // Adds none, one or two words of padding to a line. Planes get none, since they have to follow
    // each other directly.
    const size_t pitch = line + (planar ? 0 : seed % 3 * format.wordBytes);
    // The last line has no padding, so the buffer ends with the last pixel.
    const GuardedImage<uint8_t> target(planar ? 3 * line * height : pitch * (height - 1) + line);
    ConversionRequest request;
    request.sourceBuffer = source.bytes();
    request.sourcePitch = width * sizeof(Sample);
    request.target.address = target.bytes();
    request.target.pitch = uint32_t(pitch);
    // The right and bottom edges are inclusive.
    request.aoiRight = width - 1;
    request.aoiBottom = height - 1;
    // Mixes the seed, so that flips, colour order and steps do not follow the simple remainders
    // that choose the padding and the kind of image.
    const uint32_t choices = std::mt19937(seed)();
    request.targetColorMode = choices & 1 ? RgbOrder : 0;
    request.orientationFlags = choices & (BottomUp | Mirrored);

    // The generic level has to stay last in the table. It decides which combinations exist at all.
    const KernelLevel& generic = std::end(kKernelLevels)[-1];
    for (int i = 0; i < 2 * int(Demosaic::Count); ++i) {
        const auto demosaic = Demosaic(i / 2);
        const bool colorStep = i % 2;
        if (!generic.Find(format.output, demosaic, colorStep))
            continue;
        // Either of two random bits is enough, so the curve is on in about three of four cases.
        const bool tone = (colorStep || IsGreyInColor(format.output)) && choices & 0x300;
        const RenderParameters parameters{.tables = tone || demosaic == Demosaic::None ? curved.get()
                                                                                       : straight.get(),
                                          .lutPathNeeded = tone,
                                          .colorCorrectionActive = colorStep && choices & 0xC00};
        SCOPED_TRACE(testing::Message() << "interpolation " << int(demosaic) << ", colour step " << colorStep
                                        << ", " << width << " x " << height << ", seed " << seed);
        CompareLevels<Sample>({format, demosaic, colorStep, request, parameters}, target);
    }
}

class EveryOutput : public testing::TestWithParam<Format>
{
};

TEST_P(EveryOutput, EqualsTheReferenceAtEveryLevel)
{
    uint32_t seed = 0;
    // Each width up to 136 covers every remainder for up to two steps of 64 columns, as 4 + 2 * 64
    // is 132; beyond that, steps of 7 suffice. A fatal failure only leaves the helper that met it,
    // so the loop has to ask for it.
    for (int width = 4; width <= 270 && !HasFatalFailure(); width += width < 136 ? 1 : 7) {
        // Gives heights from 2 to 7, each for two widths in a row, so that odd last lines occur
        // too.
        const int height = 2 + int(++seed / 2 % 6);
        if (GetParam().bits == 8)
            CompareWithReference<uint8_t>(GetParam(), width, height, seed);
        else
            CompareWithReference<uint16_t>(GetParam(), width, height, seed);
    }
}

INSTANTIATE_TEST_SUITE_P(Renderer, EveryOutput, testing::ValuesIn(kFormats),
                         testing::PrintToStringParamName());

// Too narrow to have a rule of their own, but a flat image stays flat, and nothing else is touched.
TEST(RendererFigures, NarrowestImages)
{
    const auto tables = std::make_unique<EngineTables>();
    // The 27 rounds combine three widths, three heights and the first three interpolations.
    for (int i = 0; i < 3 * 3 * 3; ++i) {
        const int width = 1 + i % 3, height = 1 + i / 3 % 3;
        const GuardedImage<uint8_t> source(width * height, 77), target(3 * width * height);
        ConversionRequest request;
        request.sourceBuffer = source.bytes();
        request.sourcePitch = width;
        request.target.address = target.bytes();
        request.target.pitch = 3 * width;
        request.aoiRight = width - 1;
        request.aoiBottom = height - 1;
        RunKernel(Output::Bgr24, Demosaic(i / 9), false, request, {.tables = tables.get()});
        // Lines are converted in pairs: a height of 1 writes nothing, a height of 3 writes two
        // lines.
        EXPECT_EQ(std::ranges::count(target, 77), 3 * width * (height & ~1)) << width << " x " << height;
    }
}

// ---- Single figures, worked out by hand ----

// A small image of one colour, converted at any level.
template <class Sample>
struct Figure
{
    // Four 32-bit words for each pixel are more than the widest format needs, which is 8 bytes.
    // They start at zero.
    Figure(int width, int height, int red, int green, int blue)
        : width(width), height(height), source(size_t(width) * height), pixels(source.size() * 4)
    {
        BuildEngineTables({}, *tables);
        for (int i = 0; i < width * height; ++i) {
            const int y = i / width % 2, x = i % width % 2;
            // Red lies on even lines and even columns, blue on odd lines and odd columns, green on
            // the rest.
            source[i] = Sample(y != x ? green : y ? blue : red);
        }
    }

    // False: this processor lacks the level.
    bool Convert(std::string_view levelName, Output output, Demosaic demosaic, bool colorStep = false)
    {
        // Kept as a member because At needs it to find a pixel, so a conversion has to come before
        // any reading.
        format = std::ranges::find(kFormats, output, &Format::output);
        ConversionRequest request;
        request.sourceBuffer = reinterpret_cast<uint8_t*>(source.data());
        request.sourcePitch = width * sizeof(Sample);
        request.target.address = reinterpret_cast<uint8_t*>(pixels.data());
        request.target.pitch = width * format->wordBytes * format->words;
        request.aoiRight = width - 1;
        request.aoiBottom = height - 1;
        // The name has to be in the table, as the result is used without a check.
        const KernelLevel& level = *std::ranges::find(kKernelLevels, levelName, &KernelLevel::name);
        // When the level cannot run, pixels and means keep what the previous conversion left.
        if (level.CanRun())
            means = level.Find(output, demosaic, colorStep)(request, parameters);
        return level.CanRun();
    }

    std::vector<int> Line(int y, int word = 0) const
    {
        std::vector<int> line;
        for (int x = 0; x < width; ++x)
            line.push_back(At(y, x, word));
        return line;
    }

    // Words count from the lowest address: in Bgr24, 0 is blue, 1 green and 2 red.
    int At(int y, int x, int word = 0) const
    {
        int value = 0;
        std::memcpy(&value,
                    reinterpret_cast<const uint8_t*>(pixels.data()) +
                        ((y * width + x) * format->words + word) * format->wordBytes,
                    format->wordBytes);
        return value;
    }

    int width, height;
    std::vector<Sample> source;
    std::vector<uint32_t> pixels;
    const Format* format = nullptr;
    // Has to stand before the parameters, which take its address. As the tables are on the heap,
    // that address still holds after the figure is moved.
    std::unique_ptr<EngineTables> tables = std::make_unique<EngineTables>();
    RenderParameters parameters{.tables = tables.get(), .needColorStats = true};
    ChannelMeans means;
};

// One value in the columns from first to last, another outside.
std::vector<int> Middle(int width, int first, int last, int inside, int outside)
{
    std::vector<int> line(width, outside);
    std::fill(&line[first], &line[last] + 1, inside);
    return line;
}

TEST(RendererFigures, OneBrighterSample)
{
    Figure<uint8_t> image(40, 12, 100, 100, 100);
    image.source[6 * 40 + 10] = 116; // red
    for (const char* level : {"generic", "sse2"}) {
        image.Convert(level, Output::Bgr24, Demosaic::Gradient);
        // The sample stands 16 above its surroundings, so each difference is a share of 16: at its
        // own place green gains 8, a half, and blue 12, three quarters.
        EXPECT_EQ(image.At(6, 10, 2), 116);
        EXPECT_EQ(image.At(6, 10, 1), 108);
        EXPECT_EQ(image.At(6, 10, 0), 112);
        EXPECT_EQ(image.At(6, 11, 2), 108);
        EXPECT_EQ(image.At(7, 11, 2), 104);
        // Two columns further the interpolation subtracts: green loses 2 and blue 3.
        EXPECT_EQ(image.At(6, 12, 1), 98);
        EXPECT_EQ(image.At(6, 12, 0), 97);
        image.Convert(level, Output::Bgr24, Demosaic::QuadCentre);
        // The colour is taken at the centre of four cells, half a cell off, so the nearest pixels
        // get 3/4 * 3/4 = 9/16 of the excess, and those further away 3/16 or 1/16.
        EXPECT_EQ(image.At(6, 10, 2), 109);
        EXPECT_EQ(image.At(5, 9, 2), 109);
        EXPECT_EQ(image.At(6, 8, 2), 103);
        EXPECT_EQ(image.At(4, 8, 2), 101);
        image.Convert(level, Output::Bgr24, Demosaic::Nearest);
        EXPECT_EQ(image.At(6, 11, 2), 108);
        EXPECT_EQ(image.At(7, 11, 2), 104);
    }
}

TEST(RendererFigures, EachLevelRoundsTheMatrixInItsOwnOrder)
{
    // The exact sums end in a half: -24.2 - 28.5 + 54.2 = 1.5 and -10.9 - 81.6 + 138 = 45.5. The
    // order of the float operations then decides which whole number comes out.
    struct
    {
        int red, green, blue;
        std::array<float, 3> factors;
        int sse2, avx2, avx512;
    } const cases[] = {{121, 95, 271, {-0.2f, -0.3f, 0.2f}, 1, 2, 2},
                       {109, 136, 345, {-0.1f, -0.6f, 0.4f}, 45, 46, 45}};
    for (const auto& test : cases) {
        Figure<uint16_t> image(80, 2, test.red, test.green, test.blue);
        // Replaces just the first row of the matrix, the one that makes red.
        std::ranges::copy(test.factors, image.tables->ccMatrixFloat.begin());
        image.parameters.colorCorrectionActive = true;
        for (const auto& [level, expected] :
             {std::pair("sse2", test.sse2), std::pair("avx2", test.avx2), std::pair("avx512", test.avx512)}) {
            if (!image.Convert(level, Output::Bgr12, Demosaic::Gradient, true))
                continue;
            EXPECT_EQ(image.At(0, 20, 2), expected) << level;
        }
    }
}

TEST(RendererFigures, VectorsTakeTheToneCurveAndTheEdgesTheTables)
{
    // Changes the curve after the tables were built, so the edge tables know nothing of it: 7
    // marks a column done by a vector, 50 one that was looked up.
    auto expect = [](auto image, Output output, const char* level, int lastOfVectors) {
        image.parameters.lutPathNeeded = true;
        image.tables->lutGamma8[2].fill(7);
        image.tables->lutGamma8[2].changes = {7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7};
        image.tables->lutGamma10[2].fill(7);
        if (!image.Convert(level, output, Demosaic::Gradient, true))
            return;
        EXPECT_EQ(image.Line(0), Middle(image.width, 2, lastOfVectors, 7, 50)) << level;
    };
    // Of 52 columns, 48 lie between the edges: three steps of 16 end at column 49, but a single
    // step of 32 ends at column 33.
    expect(Figure<uint8_t>(52, 2, 50, 50, 50), Output::Bgr24, "ssse3", 49);
    expect(Figure<uint8_t>(52, 2, 50, 50, 50), Output::Bgr24, "avx2", 33);
    // With 16-bit samples, 42 columns hold five steps of 8, up to column 41, or one step of 32.
    expect(Figure<uint16_t>(46, 2, 50, 50, 50), Output::Bgr10, "sse41", 41);
    expect(Figure<uint16_t>(46, 2, 50, 50, 50), Output::Bgr10, "avx512", 33);
}

TEST(RendererFigures, TablesThatAgreeWithTheMatrixGiveOnePictureAtEveryLevel)
{
    Figure<uint8_t> image(150, 4, 0, 0, 0);
    std::ranges::generate(image.source, std::minstd_rand());
    EngineTables& tables = *image.tables;
    BuildEngineTables({.gamma = 2.2, .gammaInTables = true}, tables);
    tables.ccMatrixInt = {358, -77, -26, -51, 333, -26, 0, -102, 358};
    // Each entry is the product of matrix and curve, rounded by itself: 358 times a curve value of
    // 100 gives (35800 + 128) >> 8 = 140. The remainder of i by 3 is the source colour.
    for (int i = 0; i < 9; ++i)
        for (int value = 0; value < 256; ++value)
            tables.ccTable8[i][kTable8Offset + value] =
                (tables.ccMatrixInt[i] * tables.lutGamma8[i % 3][value] + 128) >> 8;
    image.parameters.lutPathNeeded = image.parameters.colorCorrectionActive = true;
    image.Convert("generic", Output::Bgr24, Demosaic::Gradient, true);
    const std::vector<uint32_t> generic = image.pixels;
    for (const KernelLevel& level : kKernelLevels) {
        // A level that cannot run leaves the picture of the one before, which has already been
        // compared, so the result needs no check.
        image.Convert(level.name, Output::Bgr24, Demosaic::Gradient, true);
        EXPECT_EQ(image.pixels, generic) << level.name;
    }
}

TEST(RendererFigures, SumsThatAreTooLargeWrapOrVanish)
{
    constexpr double largest = 32767 / 256.0; // 255 times it is 32639
    // Sums wrap at 16 bits before they are limited. Two products give 65278, which wraps to -258
    // and becomes 0; three give 97917, which wraps to 32381 and becomes 255.
    for (const auto& [third, red] : {std::pair(0.0, 0), std::pair(largest, 255)}) {
        Figure<uint8_t> image(70, 2, 255, 255, 255);
        BuildEngineTables({.colorCorrection = true, .matrix = {largest, largest, third}}, *image.tables);
        image.parameters.colorCorrectionActive = true;
        for (const KernelLevel& level : kKernelLevels) {
            if (!image.Convert(level.name, Output::Bgr24, Demosaic::Gradient, true))
                continue;
            EXPECT_EQ(image.Line(0, 2), std::vector(70, red)) << level.name;
        }
    }
    // 2147 million still fits a signed 32-bit integer and is limited to 4095. 2148 million does
    // not: SSE2 then converts to the lowest negative integer, which is limited to 0.
    for (const auto& [red, expected] :
         {std::pair(2147, 4095), std::pair(2148, 0)}) { // times a million: 2 to the 31st
        Figure<uint16_t> image(12, 2, red, 0, 0);
        image.tables->ccMatrixFloat[0] = 1e6f;
        image.parameters.colorCorrectionActive = true;
        image.Convert("sse2", Output::Bgr12, Demosaic::Gradient, true);
        EXPECT_EQ(image.At(0, 5, 2), expected);
    }
}

TEST(RendererFigures, SamplesAboveTheirDepthAreLimited)
{
    Figure<uint16_t> image(70, 2, 5000, 5000, 5000);
    for (const KernelLevel& level : kKernelLevels)
        for (const Demosaic demosaic : {Demosaic::Gradient, Demosaic::QuadCentre}) {
            if (!image.Convert(level.name, Output::Bgr12, demosaic))
                continue;
            EXPECT_EQ(image.Line(1), std::vector(70, 4095)) << level.name;
        }
}

TEST(RendererFigures, MeansOfPackedPixels)
{
    Figure<uint16_t> deep(12, 2, 1003, 2003, 3003);
    deep.Convert("generic", Output::Bgr10Packed, Demosaic::Gradient);
    // Each red counts as 1003 >> 2 = 250, so 24 pixels give 6000; times 4 and divided by 16 that
    // is 1500, and 1500 / 24 = 62.5.
    EXPECT_EQ(Tuple(deep.means), std::tuple(62.5, 125, 187.5, 125));
    deep.Convert("sse2", Output::Bgr10Packed, Demosaic::Gradient);
    // The 16 vector pixels give 16048 >> 2 = 4012 and the 8 others 2000. Together 6012 becomes
    // 1503, and 1503 / 24 = 62.625.
    EXPECT_EQ(Tuple(deep.means), std::tuple(62.625, 125.125, 187.625, 125.125));
    EXPECT_EQ(deep.Line(1), std::vector(12, 250 << 20 | 500 << 10 | 750));

    Figure<uint8_t> small(20, 2, 100, 100, 100);
    small.Convert("generic", Output::Bgr565, Demosaic::QuadCentre);
    EXPECT_DOUBLE_EQ(small.means.red, 96);
    small.Convert("sse2", Output::Bgr565, Demosaic::QuadCentre);
    // The 32 vector pixels add 3200 >> 3 = 400 and the 8 others 12 each: 496 * 8 / 40 = 99.2.
    EXPECT_DOUBLE_EQ(small.means.red, 99.2);
    // 100 keeps 12 in five bits and 25 in six: 12 << 11 | 25 << 5 | 12.
    EXPECT_EQ(small.Line(1), std::vector(20, 0x632C));
}

TEST(RendererFigures, GreyOfFlatImages)
{
    Figure<uint16_t> dark(28, 4, 9, 9, 9), middle(28, 2, 100, 100, 100), white(28, 2, 4095, 4095, 4095);
    dark.Convert("sse2", Output::Y12, Demosaic::Gradient);
    // The table entries lose fractions that the whole weights keep, so the edge columns come out
    // one lower.
    EXPECT_EQ(dark.Line(2), Middle(28, 2, 25, 9, 8));
    // 96 pixels of 9 and 16 of 8 make 992, and 992 >> 4 is 62.
    EXPECT_DOUBLE_EQ(dark.means.overall, 62.0 / 112);
    middle.Convert("sse2", Output::Y16, Demosaic::Gradient);
    EXPECT_EQ(middle.Line(0), Middle(28, 2, 25, 1600, 1599));
    white.Convert("sse2", Output::Y16, Demosaic::Gradient);
    EXPECT_EQ(white.Line(0), std::vector(28, 65535));

    Figure<uint8_t> red(40, 4, 255, 0, 0);
    for (const KernelLevel& level : kKernelLevels) {
        if (!red.Convert(level.name, Output::GreyBgr24, Demosaic::Gradient))
            continue;
        EXPECT_EQ(red.Line(1), Middle(40, 2, 33, 75, 76)) << level.name;
        EXPECT_FLOAT_EQ(float(red.means.overall), 12032.0f / 160);
    }
}

TEST(RendererFigures, GreyOfOneSample)
{
    Figure<uint16_t> image(20, 8, 0, 0, 0);
    image.source[2 * 20 + 4] = 1023; // red
    image.Convert("sse2", Output::Y10, Demosaic::Gradient);
    // At the sample itself red counts in full, green by half and blue by three quarters: (306 +
    // 300.5 + 87.75) / 1024 of 1023 is 693. The neighbours receive only red, a half and a quarter
    // of it.
    EXPECT_EQ(std::tuple(image.At(2, 4), image.At(2, 5), image.At(3, 5)), std::tuple(693, 152, 76));
    image.Convert("sse2", Output::Y10, Demosaic::QuadCentre);
    // The shares are 9/16, 3/16 and 1/16 of the red, cut to whole numbers before the weight: 1023
    // / 16 gives 63, and 63 * 306 >> 10 is 18. Rounding up to 64 would give 19.
    EXPECT_EQ(std::tuple(image.At(1, 3), image.At(0, 3), image.At(3, 5)), std::tuple(171, 57, 18));
}

// Vectors compute what single cells look up, at any saturation.
TEST(RendererFigures, UyvyOfEveryValue)
{
    Figure<uint8_t> image(1028, 6, 0, 0, 0);
    std::ranges::generate(image.source, std::minstd_rand());
    // Steps of 5 up to 200 percent, then of 100 up to 600. The second saturation runs the other
    // way, from 2 down to -4, so negative factors are covered as well.
    for (int percent = 0; percent <= 600; percent += percent < 200 ? 5 : 100) {
        // Rebuilds the tables in place, so the pointer in the parameters stays valid.
        BuildEngineTables({.saturationU = percent / 100.0, .saturationV = 2 - percent / 100.0},
                          *image.tables);
        image.Convert("generic", Output::Uyvy, Demosaic::Gradient);
        const std::vector<uint32_t> generic = image.pixels;
        image.Convert(ChooseKernelLevel().name, Output::Uyvy, Demosaic::Gradient);
        // Compares inside ASSERT_TRUE, so a failure prints the percentage and not thousands of
        // pixels.
        ASSERT_TRUE(image.pixels == generic) << percent;
    }
}

}
