// Bayer to colour pixels with a byte or word for each colour: three or four of them side by side, or three
// planes.
#include "renderer/kernels/color_step.h"
#include "renderer/kernels/frame.h"
#include "renderer/kernels/interleave.h"
#include "renderer/kernels/kernel_table.h"

namespace renderer {
namespace {

// Writes pixels of one or two neighbouring lines, one at a time or a vector step at once, and adds
// up their colours for the statistics. The outputs differ mainly in two distances: from pixel to
// pixel (kWords) and from colour to colour (m_green).
template <int bits, Output output, class Interpolation, bool colorStep>
class BgrPixels
{
    static constexpr bool kPlanar = output == Output::BgrPlanar;
    static constexpr bool kKeepsFourth =
        Interpolation::kRow == Demosaic::Nearest || Interpolation::kRow == Demosaic::Grey;
    // Words from one pixel to the next: 1 within a plane, else 3 or 4. The single-pixel Write
    // leaves a fourth word as it was.
    static constexpr int kWords = kPlanar ? 1 : output == Output::Bgr32 || output == Output::Bgr12x4 ? 4 : 3;

public:
    using Sample = SampleOf<bits>;
    using Limit = DepthLimit<bits>;
    static constexpr bool kHasVectors = true;

    // Planes lie without gaps, so their pitch is the width and not the request's. At 640 x 480,
    // green begins 307200 samples after the first colour and the third colour 614400 after it.
    // m_line is filled from m_target, which must stay declared before it. With a single line both
    // entries point to it, since line y + 1 may not exist.
    BgrPixels(const ConversionRequest& request, const RenderParameters& parameters, int y, bool isSingle)
        : m_parameters(parameters),
          m_target(request, kWords, kPlanar ? size_t(request.width()) : request.target.pitch),
          m_line{m_target.Line(y), m_target.Line(isSingle ? y : y + 1)},
          m_green(kPlanar ? ptrdiff_t(request.width()) * request.height() : 1),
          m_redFirst(request.targetColorMode & RgbOrder),
          m_statistics(parameters.statistics())
    {
    }

    void Write(int line, int x, Color<int> color)
    {
        if constexpr (colorStep)
            ColorStep<bits, Interpolation>(color, m_parameters);
        Sample* pixel = m_line[line] + x * m_target.step;
        pixel[0] = Sample(m_redFirst ? color.red : color.blue);
        pixel[m_green] = Sample(color.green);
        pixel[2 * m_green] = Sample(m_redFirst ? color.blue : color.red);
        // Counted after the colour step and, unlike in the vector path, without asking
        // m_statistics.
        sums.red += color.red;
        sums.green += color.green;
        sums.blue += color.blue;
    }

#if VL
    void Write(int x, CellColors<Cells<Sample>> cells)
    {
        for (auto& line : cells.pixel)
            for (auto& color : line)
                if constexpr (colorStep)
                    ColorStep<bits, Interpolation>(color, m_parameters);
        if (m_statistics)
            sums.Add(cells);
        for (int line = 0; line < 2; ++line)
            Store(m_line[line] + x * m_target.step, cells.pixel[line]);
    }

private:
    void Store(Sample* first, const Color<Cells<Sample>> (&column)[2])
    {
        auto a = Join<Sample>(column[0].blue, column[1].blue),
             b = Join<Sample>(column[0].green, column[1].green),
             c = Join<Sample>(column[0].red, column[1].red);
        // a, b and c are in memory order, so only the outer two change places when red comes
        // first.
        if (m_redFirst)
            std::swap(a, c);
        // The last column of the step then lies lowest in memory. With 16 columns and a step of
        // -3, the store begins 45 words below the first pixel, and the vectors are reversed to
        // match.
        if (m_target.IsMirrored()) {
            first += (kColumns<Sample> - 1) * m_target.step;
            a = Reversed(a);
            b = Reversed(b);
            c = Reversed(c);
        }
        if constexpr (kPlanar) {
            // Copied bytewise because a pixel's address need not be aligned to a vector.
            std::memcpy(first, &a, VL);
            std::memcpy(first + m_green, &b, VL);
            std::memcpy(first + 2 * m_green, &c, VL);
        } else if constexpr (kWords == 4)
            StoreQuads<kKeepsFourth>(first, a, b, c);
        else
            StoreTriples(first, a, b, c);
    }
#endif

public:
    // Brings the sums to the 8-bit scale before dividing. At 12 bits, two pixels of 4095 add up to
    // 8190, the shift by 4 gives 511, and the mean is 255.5.
    static ChannelMeans Means(const Sums& sums, double pixels)
    {
        constexpr int shift = bits - 8;
        return ColorMeans((sums.red >> shift) / pixels, (sums.green >> shift) / pixels,
                          (sums.blue >> shift) / pixels);
    }

    Sums sums;

private:
    // Held by reference, so the parameters must outlive this object.
    const RenderParameters& m_parameters;
    const Target<Sample> m_target;
    Sample* const m_line[2];
    const ptrdiff_t m_green; // words from a pixel's first colour to green, and from there to the third
    const bool m_redFirst, m_statistics;
};

// These aliases fix depth and output, leaving the two parameters that Kernels fills in for the
// table below.
template <class Interpolation, bool colorStep>
using Bgr24 = BgrPixels<8, Output::Bgr24, Interpolation, colorStep>;
template <class Interpolation, bool colorStep>
using Bgr32 = BgrPixels<8, Output::Bgr32, Interpolation, colorStep>;
template <class Interpolation, bool colorStep>
using BgrPlanar = BgrPixels<8, Output::BgrPlanar, Interpolation, colorStep>;
template <class Interpolation, bool colorStep>
using Bgr10 = BgrPixels<10, Output::Bgr10, Interpolation, colorStep>;
template <class Interpolation, bool colorStep>
using Bgr12 = BgrPixels<12, Output::Bgr12, Interpolation, colorStep>;
template <class Interpolation, bool colorStep>
using Bgr12x4 = BgrPixels<12, Output::Bgr12x4, Interpolation, colorStep>;

}

constinit const KernelRow VYRA_LEVEL::bgrKernels[] = {
    {Output::Bgr24, Kernels<Bgr24, Gradient, QuadCentre, Nearest, Grey>()},
    {Output::Bgr32, Kernels<Bgr32, Gradient, QuadCentre, Nearest, Grey>()},
    {Output::BgrPlanar, Kernels<BgrPlanar, Gradient, QuadCentre, Grey>()},
    {Output::Bgr10, Kernels<Bgr10, Gradient, QuadCentre, Grey>()},
    {Output::Bgr12, Kernels<Bgr12, Gradient, QuadCentre, Grey>()},
    {Output::Bgr12x4, Kernels<Bgr12x4, Gradient, QuadCentre, Grey>()},
    {}};

}
