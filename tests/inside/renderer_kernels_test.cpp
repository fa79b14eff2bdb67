#include "renderer_reference.h"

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
    Output output;
    int bits;      // of a sample and of its colours
    int wordBytes; // of the target
    int words;     // of a pixel
};

constexpr Format kFormats[] = {
    {Output::Bgr24, 8, 1, 3},      {Output::Bgr32, 8, 1, 4},      {Output::BgrPlanar, 8, 1, 1},
    {Output::Bgr10, 10, 2, 3},     {Output::Bgr12, 12, 2, 3},     {Output::Bgr12x4, 12, 2, 4},
    {Output::Bgr565, 8, 2, 1},     {Output::Bgr555, 8, 2, 1},     {Output::Bgr10Packed, 12, 4, 1},
    {Output::Y8, 8, 1, 1},         {Output::Y10, 10, 2, 1},       {Output::Y12, 12, 2, 1},
    {Output::Y16, 12, 2, 1},       {Output::GreyBgr24, 8, 1, 3},  {Output::GreyBgr32, 8, 1, 4},
    {Output::GreyBgr565, 8, 2, 1}, {Output::GreyBgr555, 8, 2, 1}, {Output::Uyvy, 8, 1, 2},
    {Output::UyvyGrey, 8, 1, 2},
};
static_assert(std::size(kFormats) == size_t(Output::Count));

bool IsGreyInColor(Output output)
{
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

// Tables that agree in nothing, so that a step in the wrong place shows.
std::unique_ptr<EngineTables> RandomTables()
{
    auto tables = std::make_unique<EngineTables>();
    std::mt19937 random(5);
    auto fill = [&](auto& channels, int lowest, int highest) {
        for (auto& channel : channels)
            for (auto& entry : channel)
                entry = std::remove_cvref_t<decltype(entry)>(lowest + int(random() % (highest - lowest + 1)));
    };
    fill(tables->lutGamma8, 0, 255);
    fill(tables->lutGamma10, 0, 1023);
    fill(tables->lutGamma12, 0, 4095);
    fill(tables->luma8, 0, 255 * 85);
    fill(tables->luma10, 0, 1023 * 341);
    fill(tables->luma12, 0, 4095 * 1365);
    fill(tables->ccTable8, -150, 250);
    fill(tables->ccTable10, -600, 1000);
    fill(tables->ccTable12, -2400, 4000);
    fill(tables->yuvTable, -20000, 87000);
    for (int luma = 6; luma < 9; ++luma)
        for (int32_t& entry : tables->yuvTable[luma])
            entry = std::max(entry, 0);
    for (int i = 0; i < 9; ++i) {
        tables->ccMatrixInt[i] = int(random() % 400) - 150;
        tables->ccMatrixFloat[i] = float(tables->ccMatrixInt[i]) / 256 + 0.001f;
    }
    return tables;
}

struct Level
{
    const KernelLevel& kernels;
    int firstVectorColumn = 0, columnsPerStep = 0, endOfVectors = 0;

    // From column 2 on, in whole steps, and never the last two.
    Level(const KernelLevel& level, const Format& format, int width, bool colorStep) : kernels(level)
    {
        const int bytes = level.code >= kAvx512Level ? 64 : level.code >= kAvx2Level ? 32 : 16;
        const bool fromTables =
            IsUyvy(format.output) || (IsGreyInColor(format.output) && (colorStep || format.wordBytes == 2));
        const bool scalar = level.code < kSse2Level || fromTables;
        if (scalar || width < 4)
            return;
        columnsPerStep = bytes / (format.bits == 8 ? 1 : 2);
        firstVectorColumn = 2;
        endOfVectors = 2 + (width - 4) / columnsPerStep * columnsPerStep;
    }
    bool IsVector(int x) const { return x >= firstVectorColumn && x < endOfVectors; }
};

// The same conversion as a kernel's, one pixel at a time.
template <class Sample>
class Reference
{
public:
    Reference(const Format& format, const Level& level, Demosaic demosaic, bool colorStep,
              const ConversionRequest& request, const RenderParameters& parameters)
        : m_format(format),
          m_level(level),
          m_demosaic(demosaic),
          m_colorStep(colorStep),
          m_request(request),
          m_tables(*parameters.tables),
          m_width(request.width()),
          m_height(request.height())
    {
    }

    ChannelMeans Write(uint8_t* target)
    {
        const bool unlimited = m_colorStep && (IsGreyInColor(m_format.output) || IsUyvy(m_format.output));
        const reference::Mosaic<Sample> mosaic{reinterpret_cast<const Sample*>(m_request.sourceBuffer),
                                               m_width, m_height, (1 << m_format.bits) - 1, !unlimited};
        const int written =
            m_demosaic == Demosaic::Grey ? m_height : m_height & ~1; // a mosaic's odd last line is not
        std::vector<Rgb> results;
        for (int y = 0; y < written; ++y)
            for (int x = 0; x < m_width; ++x)
                results.push_back(WritePixel(target, y, x, mosaic.Color(m_demosaic, y, x)));
        return Means(results, written);
    }

private:
    Rgb Correct(const Rgb& color, bool inVector) const
    {
        if (!m_colorStep)
            return color;
        if (m_demosaic == Demosaic::Grey)
            return reference::Tone(m_tables, m_format.bits, color);
        if (!inVector)
            return reference::FromTables(m_tables, m_format.bits, color,
                                         !IsGreyInColor(m_format.output) && !IsUyvy(m_format.output));
        return reference::TimesMatrix(m_tables, m_format.bits,
                                      reference::Tone(m_tables, m_format.bits, color), m_level.kernels.code);
    }

    int Grey(const Rgb& color, bool inVector) const
    {
        auto sum = [&](const auto& luma) {
            return luma[0][color.red] + luma[1][color.green] + luma[2][color.blue];
        };
        const Rgb tone = m_colorStep ? reference::Tone(m_tables, m_format.bits, color) : color;
        auto weigh = [&](int red, int green, int blue) {
            return red * tone.red + green * tone.green + blue * tone.blue;
        };
        switch (m_format.output) {
        case Output::Y8:
            return (inVector ? weigh(77, 150, 29) : sum(m_tables.luma8)) >> 8;
        case Output::Y10:
            return (inVector ? weigh(306, 601, 117) : sum(m_tables.luma10)) >> 10;
        case Output::Y12:
            return (inVector ? weigh(1225, 2404, 467) : sum(m_tables.luma12)) >> 12;
        case Output::Y16: {
            const int wide = inVector ? weigh(1225, 2404, 467) : sum(m_tables.luma12);
            return uint16_t(wide >> 8 | wide >> 16);
        }
        default:
            return (inVector ? weigh(76, 151, 29) : sum(m_tables.luma8)) >> 8;
        }
    }

    int Yuv(const Rgb& color, int first) const
    {
        return (m_tables.yuvTable[first][color.red] + m_tables.yuvTable[first + 1][color.green] +
                m_tables.yuvTable[first + 2][color.blue]) >>
               10;
    }

    // Answers what counts for the means.
    Rgb WritePixel(uint8_t* target, int y, int x, Rgb color)
    {
        const bool inVector = m_level.IsVector(x), redFirst = m_request.targetColorMode & RgbOrder;
        const int line = m_request.orientationFlags & BottomUp ? m_height - 1 - y : y;
        const int column = m_request.orientationFlags & Mirrored ? m_width - 1 - x : x;
        uint8_t* pixel =
            target + size_t(line) * m_request.target.pitch + column * m_format.words * m_format.wordBytes;
        auto put = [&](size_t word, int value) {
            std::memcpy(pixel + word * m_format.wordBytes, &value, m_format.wordBytes);
        };

        if (IsGrey(m_format.output)) {
            const int grey = Grey(color, inVector);
            put(0, grey);
            return {grey, grey, grey};
        }
        if (!IsGreyInColor(m_format.output) || m_colorStep)
            color = Correct(color, inVector);
        const int first = redFirst ? color.red : color.blue, last = redFirst ? color.blue : color.red;
        switch (m_format.output) {
        case Output::BgrPlanar:
            pixel = target + size_t(line) * m_width + column;
            put(0, first);
            put(size_t(m_width) * m_height, color.green);
            put(size_t(2) * m_width * m_height, last);
            return color;
        case Output::Bgr565:
            put(0, last >> 3 << 11 | color.green >> 2 << 5 | first >> 3);
            return color;
        case Output::Bgr555:
            put(0, last >> 3 << 10 | color.green >> 3 << 5 | first >> 3);
            return color;
        case Output::Bgr10Packed:
            put(0, last >> 2 << 20 | color.green >> 2 << 10 | first >> 2);
            return color;
        case Output::Uyvy:
            put(0, std::clamp(Yuv(color, column % 2 ? 0 : 3), 0, 255));
            put(1, Yuv(color, 6));
            return color;
        case Output::UyvyGrey: {
            const int luma = uint8_t(Yuv(color, 6));
            put(0, 128);
            put(1, luma);
            return {luma, luma, luma};
        }
        case Output::GreyBgr24:
        case Output::GreyBgr32:
        case Output::GreyBgr565:
        case Output::GreyBgr555: {
            const bool tone = std::exchange(m_colorStep, false);
            const int grey = Grey(color, inVector);
            m_colorStep = tone;
            if (m_format.wordBytes == 1)
                put(0, grey), put(1, grey), put(2, grey);
            else if (m_format.output == Output::GreyBgr565)
                put(0, grey >> 3 << 11 | grey >> 2 << 5 | grey >> 3);
            else
                put(0, grey >> 3 << 10 | grey >> 3 << 5 | grey >> 3);
            return {grey, grey, grey};
        }
        default:
            put(0, first);
            put(1, color.green);
            put(2, last);
            if (m_format.words == 4 && inVector && m_demosaic < Demosaic::Nearest)
                put(3, 0);
            return color;
        }
    }

    ChannelMeans Means(const std::vector<Rgb>& results, int written) const
    {
        ChannelMeans means;
        means.red = Mean(results, written, &Rgb::red, m_format.output == Output::Bgr10Packed ? 2 : 3);
        means.green = Mean(results, written, &Rgb::green, m_format.output == Output::Bgr555 ? 3 : 2);
        means.blue = Mean(results, written, &Rgb::blue, m_format.output == Output::Bgr10Packed ? 2 : 3);
        return means;
    }

    double Mean(const std::vector<Rgb>& results, int written, int Rgb::*color, int dropped) const
    {
        const double pixels = double(m_width) * m_height;
        auto at = [&](int y, int x) { return results[y * m_width + x].*color; };
        uint64_t sum = 0;
        if (!IsPacked(m_format.output)) {
            for (const Rgb& result : results)
                sum += result.*color;
            return double(sum >> (m_format.output == Output::Y16 ? 8 : m_format.bits - 8)) / pixels;
        }
        // Of packed pixels the fields count; but a vector adds all its columns up before it drops the low
        // bits.
        for (int y = 0; y < written; y += 2) {
            const int lines = std::min(2, written - y);
            uint64_t pair = 0;
            for (int x = 0; x < m_width;) {
                const int columns = m_level.IsVector(x) ? m_level.columnsPerStep : 1;
                uint64_t whole = 0;
                for (int i = 0; i < 2 * columns; ++i) {
                    const int value = at(lines == 2 ? y + i / columns : y, x + i % columns);
                    whole += columns > 1 ? value : value >> dropped << dropped;
                }
                pair += whole >> dropped;
                x += columns;
            }
            sum += lines == 2 ? pair : pair / 2; // a single line counts as a pair of equal ones
        }
        return double(m_format.bits == 8 ? sum << dropped : sum >> 2) / pixels;
    }

    const Format& m_format;
    const Level& m_level;
    const Demosaic m_demosaic;
    bool m_colorStep;
    const ConversionRequest& m_request;
    const EngineTables& m_tables;
    const int m_width, m_height;
};

// Noise, black and white, or nearly flat.
template <class Sample>
void Paint(const GuardedImage<Sample>& image, int highest, uint32_t seed)
{
    std::mt19937 random(seed);
    for (Sample& sample : image)
        switch (seed % 3) {
        case 0:
            sample = Sample(random() % (highest + 1));
            break;
        case 1:
            sample = random() % 2 ? Sample(highest) : Sample(0);
            break;
        default:
            sample = Sample(highest / 2 + random() % 20);
        }
}

template <class Sample>
void CompareWithReference(const Format& format, const EngineTables& tables, int width, int height,
                          uint32_t seed)
{
    const GuardedImage<Sample> source(size_t(width) * height);
    Paint(source, (1 << format.bits) - 1, seed);

    const bool planar = format.output == Output::BgrPlanar;
    const size_t line = size_t(width) * format.words * format.wordBytes;
    const size_t pitch = line + (planar ? 0 : seed % 3 * format.wordBytes);
    const size_t bytes = planar ? 3 * line * height : pitch * (height - 1) + line;
    ConversionRequest request;
    request.sourceBuffer = source.bytes();
    request.sourcePitch = width * sizeof(Sample);
    request.target.pitch = uint32_t(pitch);
    request.aoiRight = width - 1;
    request.aoiBottom = height - 1;
    request.targetColorMode = seed & 4 ? RgbOrder : 0;
    request.orientationFlags = (seed & 8 ? BottomUp : 0u) | (seed & 16 ? Mirrored : 0u);

    for (int i = 0; i < 2 * int(Demosaic::Count); ++i) {
        const auto demosaic = Demosaic(i / 2);
        const bool colorStep = i % 2;
        const RenderParameters parameters{.tables = &tables,
                                          .needColorStats = true,
                                          .tablesAreIdentity = !colorStep,
                                          .toneActive = colorStep,
                                          .colorCorrectionActive = colorStep};
        for (const KernelLevel& kernels : kKernelLevels) {
            const Kernel kernel = kernels.Find(format.output, demosaic, colorStep);
            if (!kernel || !kernels.CanRun())
                continue;
            const Level level(kernels, format, width, colorStep);
            std::vector<uint8_t> expected(bytes, 0xEE);
            const ChannelMeans expectedMeans =
                Reference<Sample>(format, level, demosaic, colorStep, request, parameters)
                    .Write(expected.data());

            const GuardedImage<uint8_t> target(bytes, 0xEE);
            request.target.address = target.bytes();
            const ChannelMeans means = kernel(request, parameters);

            const auto [wrong, right] = std::mismatch(target.begin(), target.end(), expected.begin());
            SCOPED_TRACE(testing::Message()
                         << kernels.name << ", output " << int(format.output) << ", interpolation "
                         << int(demosaic) << ", colour step " << colorStep << ", " << width << " x " << height
                         << ", seed " << seed);
            ASSERT_EQ(wrong, target.end())
                << "line " << (wrong - target.begin()) / pitch << ", byte "
                << (wrong - target.begin()) % pitch << " is " << int(*wrong) << ", not " << int(*right);
            const bool grey =
                IsGrey(format.output) || IsGreyInColor(format.output) || format.output == Output::UyvyGrey;
            ASSERT_DOUBLE_EQ(grey ? means.overall : means.green, expectedMeans.green);
            ASSERT_DOUBLE_EQ(grey ? expectedMeans.red : means.red, expectedMeans.red);
            ASSERT_DOUBLE_EQ(grey ? expectedMeans.blue : means.blue, expectedMeans.blue);
        }
    }
}

class EveryOutput : public testing::TestWithParam<Format>
{
};

TEST_P(EveryOutput, EqualsTheReferenceAtEveryLevel)
{
    const std::unique_ptr<EngineTables> tables = RandomTables();
    uint32_t seed = 1;
    for (int width = 4; width <= 200; width += width < 140 ? 2 : 10)
        for (int i = 0; i < 2; ++i) {
            const int height = 2 + int(++seed * 7 % 6);
            if (GetParam().bits == 8)
                CompareWithReference<uint8_t>(GetParam(), *tables, width, height, seed);
            else
                CompareWithReference<uint16_t>(GetParam(), *tables, width, height, seed);
            if (HasFatalFailure())
                return;
        }
}

INSTANTIATE_TEST_SUITE_P(Renderer, EveryOutput, testing::ValuesIn(kFormats),
                         [](const auto& info) { return "Output" + std::to_string(int(info.param.output)); });

// ---- Single figures, worked out by hand ----

// A small image of one colour, converted at any level.
template <class Sample>
struct Figure
{
    Figure(int width, int height, int red, int green, int blue)
        : width(width), height(height), source(size_t(width) * height), pixels(source.size() * 4)
    {
        for (int i = 0; i < width * height; ++i) {
            const int y = i / width % 2, x = i % width % 2;
            source[i] = Sample(y != x ? green : y ? blue : red);
        }
    }

    ChannelMeans Convert(const char* level, Output output, Demosaic demosaic,
                         const EngineTables* tables = nullptr)
    {
        format = std::ranges::find(kFormats, output, &Format::output);
        ConversionRequest request;
        request.sourceBuffer = reinterpret_cast<uint8_t*>(source.data());
        request.sourcePitch = width * sizeof(Sample);
        request.target.address = reinterpret_cast<uint8_t*>(pixels.data());
        request.target.pitch = width * format->wordBytes * format->words;
        request.aoiRight = width - 1;
        request.aoiBottom = height - 1;
        const RenderParameters parameters{
            .tables = tables, .needColorStats = true, .colorCorrectionActive = tables != nullptr};
        for (const KernelLevel& kernels : kKernelLevels)
            if (kernels.name == std::string(level) && kernels.CanRun())
                return kernels.Find(output, demosaic, tables != nullptr)(request, parameters);
        return {};
    }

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
};

TEST(RendererFigures, OneBrighterSample)
{
    Figure<uint8_t> image(40, 12, 100, 100, 100);
    image.source[6 * 40 + 10] = 116; // red
    for (const char* level : {"generic", "sse2"}) {
        image.Convert(level, Output::Bgr24, Demosaic::Gradient);
        EXPECT_EQ(image.At(6, 10, 2), 116);
        EXPECT_EQ(image.At(6, 10, 1), 108);
        EXPECT_EQ(image.At(6, 10, 0), 112);
        EXPECT_EQ(image.At(6, 11, 2), 108);
        EXPECT_EQ(image.At(7, 11, 2), 104);
        image.Convert(level, Output::Bgr24, Demosaic::QuadCentre);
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
    const auto tables = std::make_unique<EngineTables>();
    struct
    {
        int red, green, blue;
        std::array<float, 3> factors;
        int sse2, avx2, avx512;
    } const cases[] = {{121, 95, 271, {-0.2f, -0.3f, 0.2f}, 1, 2, 2},
                       {109, 136, 345, {-0.1f, -0.6f, 0.4f}, 45, 46, 45}};
    for (const auto& test : cases) {
        std::copy_n(test.factors.begin(), 3, tables->ccMatrixFloat.begin());
        Figure<uint16_t> image(80, 2, test.red, test.green, test.blue);
        for (const auto& [level, expected] :
             {std::pair("sse2", test.sse2), std::pair("avx2", test.avx2), std::pair("avx512", test.avx512)})
            if (image.Convert(level, Output::Bgr12, Demosaic::Gradient, tables.get()).overall != 0)
                EXPECT_EQ(image.At(0, 20, 2), expected) << level;
    }
}

TEST(RendererFigures, GreyAndPackedPixels)
{
    Figure<uint16_t> bright(20, 2, 5000, 5000, 5000); // above 12 bits
    for (const char* level : {"generic", "sse2", "ssse3", "sse41"}) {
        bright.Convert(level, Output::Bgr12, Demosaic::QuadCentre);
        for (int x = 0; x < 20; ++x)
            EXPECT_EQ(bright.At(1, x), 4095) << level;
    }
    Figure<uint16_t> packed(12, 2, 1003, 2003, 3003);
    EXPECT_DOUBLE_EQ(packed.Convert("generic", Output::Bgr10Packed, Demosaic::Gradient).red, 62.5);
    EXPECT_DOUBLE_EQ(packed.Convert("sse2", Output::Bgr10Packed, Demosaic::Gradient).red, 62.625);
    EXPECT_EQ(packed.At(1, 5), 250 << 20 | 500 << 10 | 750);
    Figure<uint8_t> small(20, 2, 100, 100, 100);
    EXPECT_DOUBLE_EQ(small.Convert("generic", Output::Bgr565, Demosaic::QuadCentre).red, 96);
    EXPECT_EQ(small.At(1, 7), 0x632C);
}

}
