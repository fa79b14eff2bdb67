// Bayer to grey: as grey pixels of 8 to 16 bits, as colour pixels that are grey, and as UYVY with or without
// colour.
#include "renderer/kernels/color_step.h"
#include "renderer/kernels/frame.h"
#include "renderer/kernels/interleave.h"

namespace renderer {
namespace {

// Grey is the sum of the colours' shares, in units of 1 / 2^shift.
struct Weights
{
    int red, green, blue, shift;
};

template <int bits>
inline int LumaSum(const EngineTables& tables, const Color<int>& c)
{
    auto sum = [&](const auto& luma) { return luma[0][c.red] + luma[1][c.green] + luma[2][c.blue]; };
    if constexpr (bits == 8)
        return sum(tables.luma8);
    else if constexpr (bits == 10)
        return sum(tables.luma10);
    else
        return sum(tables.luma12);
}

// ---- Grey pixels ----

template <Output output>
struct GreyFormat;
template <>
struct GreyFormat<Output::Y8>
{
    static constexpr int bits = 8, meanShift = 0;
    static constexpr Weights weights{77, 150, 29, 8};
};
template <>
struct GreyFormat<Output::Y10>
{
    static constexpr int bits = 10, meanShift = 2;
    static constexpr Weights weights{306, 601, 117, 10};
};
template <>
struct GreyFormat<Output::Y12>
{
    static constexpr int bits = 12, meanShift = 4;
    static constexpr Weights weights{1225, 2404, 467, 12};
};
template <>
struct GreyFormat<Output::Y16> // 12-bit samples, spread over 16 bits
{
    static constexpr int bits = 12, meanShift = 8;
    static constexpr Weights weights{1225, 2404, 467, 0};
};

template <Output output>
class GreyPixels
{
    using Format = GreyFormat<output>;
    static constexpr int kBits = Format::bits;

public:
    using Sample = SampleOf<kBits>;
    using Limit = DepthLimit<kBits>;
    static constexpr bool kHasVectors = true;

    GreyPixels(const ConversionRequest& request, const RenderParameters& parameters, int y, bool)
        : m_parameters(parameters), m_target(request, 1), m_line{m_target.Line(y), m_target.Line(y + 1)}
    {
    }

    void Write(int line, int x, const Color<int>& color)
    {
        const int grey = Scale(LumaSum<kBits>(*m_parameters.tables, color));
        m_line[line][x * m_target.step] = Sample(grey);
        sums.green += grey;
    }

#if VL
    void Write(int x, CellColors<Cells<Sample>> cells)
    {
        using Grey = Unsigned<Cells<Sample>>;
        Grey total{};
        for (int line = 0; line < 2; ++line) {
            Grey grey[2];
            for (int column = 0; column < 2; ++column) {
                Color<Cells<Sample>>& color = cells.pixel[line][column];
                if (m_parameters.toneActive)
                    ApplyTone<kBits>(color, *m_parameters.tables);
                constexpr Weights weights = Format::weights;
                grey[column] = Scale(Grey(color.red) * weights.red + Grey(color.green) * weights.green +
                                     Grey(color.blue) * weights.blue);
                total += grey[column];
            }
            auto pixels = Join<Sample>(Cells<Sample>(grey[0]), Cells<Sample>(grey[1]));
            Sample* first = m_line[line] + x * m_target.step;
            if (m_target.IsMirrored()) {
                first -= kColumns<Sample> - 1;
                pixels = Reversed(pixels);
            }
            std::memcpy(first, &pixels, VL);
        }
        if (m_parameters.statistics())
            sums.green += Total(Cells<Sample>(total));
    }
#endif

    static ChannelMeans Means(const Sums& sums, double pixels)
    {
        return {.overall = double(sums.green >> Format::meanShift) / pixels};
    }

    Sums sums; // green stands for grey

private:
    template <class T>
    static T Scale(T sum)
    {
        if constexpr (output == Output::Y16)
            return sum >> 8 | sum >> 16;
        else
            return sum >> Format::weights.shift;
    }

    const RenderParameters& m_parameters;
    const Target<Sample> m_target;
    Sample* const m_line[2];
};

template <class Interpolation, bool>
using Y8 = GreyPixels<Output::Y8>;
template <class Interpolation, bool>
using Y10 = GreyPixels<Output::Y10>;
template <class Interpolation, bool>
using Y12 = GreyPixels<Output::Y12>;
template <class Interpolation, bool>
using Y16 = GreyPixels<Output::Y16>;

// ---- Grey in colour pixels, UYVY ----
// At the lowest levels only: longer vectors would show in the rounding, and tables take most of the time.

#if VL == 0 || !defined __SSSE3__

// The colour tables of these outputs also take estimates outside 0 to 255.
inline void CorrectEstimates(Color<int>& c, const EngineTables& tables)
{
    auto sum = [&](int output) {
        const auto& shares = tables.ccTable8;
        return Limit(shares[3 * output][c.red + kTable8Offset] +
                         shares[3 * output + 1][c.green + kTable8Offset] +
                         shares[3 * output + 2][c.blue + kTable8Offset],
                     255);
    };
    c = {sum(0), sum(1), sum(2)};
}

template <Output output, bool colorStep>
class GreyBgrPixels
{
    using Word =
        std::conditional_t<output == Output::GreyBgr24 || output == Output::GreyBgr32, uint8_t, uint16_t>;
    static constexpr int kWords = output == Output::GreyBgr24 ? 3 : output == Output::GreyBgr32 ? 4 : 1;

public:
    using Sample = uint8_t;
    using Limit = std::conditional_t<colorStep, NoLimit, DepthLimit<8>>;
    static constexpr bool kHasVectors = kWords > 1 && !colorStep;

    GreyBgrPixels(const ConversionRequest& request, const RenderParameters& parameters, int y, bool)
        : m_parameters(parameters), m_target(request, kWords), m_line{m_target.Line(y), m_target.Line(y + 1)}
    {
    }

    void Write(int line, int x, Color<int> color)
    {
        if constexpr (colorStep)
            CorrectEstimates(color, *m_parameters.tables);
        const int grey = LumaSum<8>(*m_parameters.tables, color) >> 8;
        sums.green += grey;
        Word* pixel = m_line[line] + x * m_target.step;
        if constexpr (kWords > 1)
            pixel[0] = pixel[1] = pixel[2] = Word(grey);
        else if constexpr (output == Output::GreyBgr565)
            *pixel = Word(grey >> 3 << 11 | grey >> 2 << 5 | grey >> 3);
        else
            *pixel = Word(grey >> 3 << 10 | grey >> 3 << 5 | grey >> 3);
    }

#if VL
    void Write(int x, CellColors<Cells<Sample>> cells)
    {
        using Grey = Unsigned<Cells<Sample>>;
        Grey total{};
        for (int line = 0; line < 2; ++line) {
            Grey grey[2];
            for (int column = 0; column < 2; ++column) {
                Color<Cells<Sample>>& color = cells.pixel[line][column];
                if (m_parameters.toneActive)
                    ApplyTone<8>(color, *m_parameters.tables);
                grey[column] = (Grey(color.red) * 76 + Grey(color.green) * 151 + Grey(color.blue) * 29) >> 8;
                total += grey[column];
            }
            auto pixels = Join<Sample>(Cells<Sample>(grey[0]), Cells<Sample>(grey[1]));
            Word* first = m_line[line] + x * m_target.step;
            if (m_target.IsMirrored()) {
                first += (kColumns<Sample> - 1) * m_target.step;
                pixels = Reversed(pixels);
            }
            if constexpr (kWords == 4)
                StoreQuads<true>(first, pixels, pixels, pixels);
            else
                StoreTriples(first, pixels, pixels, pixels);
        }
        sums.green += Total(Cells<Sample>(total));
    }
#endif

    static ChannelMeans Means(const Sums& sums, double pixels)
    {
        return {.overall = double(sums.green) / pixels};
    }

    Sums sums;

private:
    const RenderParameters& m_parameters;
    const Target<Word> m_target;
    Word* const m_line[2];
};

template <class Interpolation, bool colorStep>
using GreyBgr24 = GreyBgrPixels<Output::GreyBgr24, colorStep>;
template <class Interpolation, bool colorStep>
using GreyBgr32 = GreyBgrPixels<Output::GreyBgr32, colorStep>;
template <class Interpolation, bool colorStep>
using GreyBgr565 = GreyBgrPixels<Output::GreyBgr565, colorStep>;
template <class Interpolation, bool colorStep>
using GreyBgr555 = GreyBgrPixels<Output::GreyBgr555, colorStep>;

// Two bytes a pixel: chroma, which two neighbours share, and luma.
template <bool inColor, bool colorStep>
class UyvyPixels
{
public:
    using Sample = uint8_t;
    using Limit = std::conditional_t<colorStep, NoLimit, DepthLimit<8>>;
    static constexpr bool kHasVectors = false;

    UyvyPixels(const ConversionRequest& request, const RenderParameters& parameters, int y, bool)
        : m_parameters(parameters),
          m_target(request, 2),
          m_line{m_target.Line(y), m_target.Line(y + 1)},
          m_lastColumn(request.width() - 1)
    {
    }

    void Write(int line, int x, Color<int> color)
    {
        const EngineTables& tables = *m_parameters.tables;
        if constexpr (colorStep)
            CorrectEstimates(color, tables);
        auto component = [&](int first) {
            return (tables.yuvTable[first][color.red] + tables.yuvTable[first + 1][color.green] +
                    tables.yuvTable[first + 2][color.blue]) >>
                   10;
        };
        const int luma = component(6);
        uint8_t* pixel = m_line[line] + x * m_target.step;
        pixel[1] = uint8_t(luma);
        if constexpr (inColor) {
            const int column = m_target.IsMirrored() ? m_lastColumn - x : x;
            pixel[0] = uint8_t(renderer::Limit(component(column & 1 ? 0 : 3), 255)); // Cb first, then Cr
            sums.red += color.red;
            sums.green += color.green;
            sums.blue += color.blue;
        } else {
            pixel[0] = 128;
            sums.green += luma;
        }
    }

    static ChannelMeans Means(const Sums& sums, double pixels)
    {
        if constexpr (inColor)
            return ColorMeans(sums.red / pixels, sums.green / pixels, sums.blue / pixels);
        else
            return {.overall = double(sums.green) / pixels};
    }

    Sums sums;

private:
    const RenderParameters& m_parameters;
    const Target<uint8_t> m_target;
    uint8_t* const m_line[2];
    const int m_lastColumn;
};

template <class Interpolation, bool colorStep>
using Uyvy = UyvyPixels<true, colorStep>;
template <class Interpolation, bool colorStep>
using UyvyGrey = UyvyPixels<false, colorStep>;

#endif

}

constinit const KernelRow VYRA_LEVEL::greyKernels[] = {
    {Output::Y8, Kernels<Y8, Gradient, QuadCentre>()},
    {Output::Y10, Kernels<Y10, Gradient, QuadCentre>()},
    {Output::Y12, Kernels<Y12, Gradient, QuadCentre>()},
    {Output::Y16, Kernels<Y16, Gradient, QuadCentre>()},
#if VL == 0 || !defined __SSSE3__
    {Output::GreyBgr24, Kernels<GreyBgr24, Gradient, QuadCentre>()},
    {Output::GreyBgr32, Kernels<GreyBgr32, Gradient, QuadCentre>()},
    {Output::GreyBgr565, Kernels<GreyBgr565, QuadCentre>()},
    {Output::GreyBgr555, Kernels<GreyBgr555, QuadCentre>()},
    {Output::Uyvy, Kernels<Uyvy, Gradient, QuadCentre>()},
    {Output::UyvyGrey, Kernels<UyvyGrey, Gradient, QuadCentre>()},
#endif
    {}};

}
