// Bayer to colours packed in one word a pixel: 5-6-5 and 5-5-5 bits in 16, three times 10 bits in 32.
#include "renderer/kernels/color_step.h"
#include "renderer/kernels/frame.h"

namespace renderer {
namespace {

// Of each colour: the low bits that are dropped, and where the rest begins in the word.
struct Layout
{
    // Also decides the word: 8 bits go into words of 16, others into words of 32.
    int bits; // of a sample
    int dropRed, dropGreen, dropBlue;
    int red, green, blue;
};
// In kBgr565 a red of 255 loses 3 bits, becomes 31 and moves up by 11 to 0xF800. In kBgr10 a
// sample of 4095 becomes 1023.
constexpr Layout kBgr565 = {8, 3, 2, 3, 11, 5, 0}, kBgr555 = {8, 3, 3, 3, 10, 5, 0},
                 kBgr10 = {12, 2, 2, 2, 20, 10, 0};

// Writes the pixels of one pair of lines and gathers their sums. Layout and colour step are
// template arguments, so the shifts are constants and the step costs nothing where it is off.
template <const Layout& layout, class Interpolation, bool colorStep>
class PackedPixels
{
    static constexpr int kBits = layout.bits;
    using Word = std::conditional_t<kBits == 8, uint16_t, uint32_t>;

public:
    using Sample = SampleOf<kBits>;
    using Limit = DepthLimit<kBits>;
    static constexpr bool kHasVectors = true;

    PackedPixels(const ConversionRequest& request, const RenderParameters& parameters, int y, bool isSingle)
        : m_parameters(parameters),
          m_target(request, 1),
          m_line{m_target.Line(y), m_target.Line(isSingle ? y : y + 1)},
          m_redFirst(request.targetColorMode & RgbOrder)
    {
    }

    void Write(int line, int x, Color<int> color)
    {
        // Changes the local copy of the colour, so the sums and the stored word both see the
        // corrected value.
        if constexpr (colorStep)
            ColorStep<kBits, Interpolation>(color, m_parameters);
        // The same shifts as in Pack: what is counted is the field that is stored.
        sums.red += color.red >> layout.dropRed;
        sums.green += color.green >> layout.dropGreen;
        sums.blue += color.blue >> layout.dropBlue;
        m_line[line][x * m_target.step] = Word(Pack(color));
    }

#if VL
    void Write(int x, CellColors<Cells<Sample>> cells)
    {
        for (auto& line : cells.pixel)
            for (auto& color : line)
                if constexpr (colorStep)
                    ColorStep<kBits, Interpolation>(color, m_parameters);
        // Unlike the Write for a single pixel, this one counts only on request.
        if (m_parameters.statistics()) {
            Sums whole;
            whole.Add(cells);
            // The shift falls on the sum of the whole step, not on each sample, so low bits may
            // carry: 7 and 7 add 14 >> 3 = 1 here, but 0 each in the Write for a single pixel.
            sums.red += whole.red >> layout.dropRed;
            sums.green += whole.green >> layout.dropGreen;
            sums.blue += whole.blue >> layout.dropBlue;
        }
        for (int line = 0; line < 2; ++line)
            StoreInOrder(m_line[line] + x * m_target.step, Vector<Word>(Pack(cells.pixel[line][0])),
                         Vector<Word>(Pack(cells.pixel[line][1])), m_target.IsMirrored());
    }
#endif

    static ChannelMeans Means(const Sums& sums, double pixels)
    {
        // Undoes the drop for 8 bits: 31 << 3 is 248. Sums from 12 bits have already lost 2 bits
        // and lose 2 more here, so 4095 counts as 1023 and ends as 255.
        if constexpr (kBits == 8)
            return ColorMeans((sums.red << layout.dropRed) / pixels,
                              (sums.green << layout.dropGreen) / pixels,
                              (sums.blue << layout.dropBlue) / pixels);
        else
            return ColorMeans((sums.red >> 2) / pixels, (sums.green >> 2) / pixels,
                              (sums.blue >> 2) / pixels);
    }

    // In units of the stored fields, not of samples; only Means of the same layout can scale them
    // back.
    Sums sums;

private:
    // Values must already lie within the layout's bits, as nothing is masked: in 5-5-5 a green of
    // 256 would become 32 << 5 and set the lowest bit of the field above.
    template <class T>
    T Pack(const Color<T>& color) const
    {
        // Each colour is shifted by its own drop before the two change places. That fits because
        // red and blue drop equally many bits in every layout.
        const T red = color.red >> layout.dropRed, blue = color.blue >> layout.dropBlue;
        return (m_redFirst ? blue : red) << layout.red | color.green >> layout.dropGreen << layout.green |
               (m_redFirst ? red : blue) << layout.blue;
    }

    const RenderParameters& m_parameters;
    // Must stay declared before m_line, whose pointers are computed from it during construction.
    const Target<Word> m_target;
    Word* const m_line[2];
    const bool m_redFirst;
};

template <class Interpolation, bool colorStep>
using Bgr565 = PackedPixels<kBgr565, Interpolation, colorStep>;
template <class Interpolation, bool colorStep>
using Bgr555 = PackedPixels<kBgr555, Interpolation, colorStep>;
template <class Interpolation, bool colorStep>
using Bgr10Packed = PackedPixels<kBgr10, Interpolation, colorStep>;

}

constinit const KernelRow VYRA_LEVEL::packedKernels[] = {
    {Output::Bgr565, Kernels<Bgr565, QuadCentre, Grey>()},
    {Output::Bgr555, Kernels<Bgr555, QuadCentre, Grey>()},
    {Output::Bgr10Packed, Kernels<Bgr10Packed, Gradient, QuadCentre, Grey>()},
    {}};

}
