/*
 * Sharpens a converted image in its own memory with a filter of 3 by 3 pixels. Apply reads the
 * factor once and lets a Sharpener choose by sample layout: FilterSamples for bytes, words and
 * planes, FilterFields for colours packed into one word. Both hand a line filter to ForEachLine,
 * which keeps unfiltered copies and spreads bands of lines over threads. The outermost pixels stay
 * as they are. The line buffer belongs to the CEdgeEnhancement object, so two calls of Apply on
 * the same object must not overlap.
 */
#include "renderer/edge_enhancement.h"

#include "base/return_codes.h"
#include "img/pixel_layout.h"
#include "platform/parallel.h"
#include "platform/vectorized.h"

#include <algorithm>
#include <bit>
#include <new>
#include <vector>

// Each sample P becomes ((f + 8) * P - the sum of its eight neighbours) / f, limited to its range: the
// smaller the factor f, the sharper the image. Each channel is filtered by itself, from the
// unfiltered image.

namespace {

// The three ways to divide by f. The reciprocal is a little too small: a result may be one less than exact.
struct ByReciprocal
{
    // Taking one off lets the reciprocal of factor 1, 65535, fit into 16 bits. Factor 4 gives
    // 16383, and 400 * 16383 >> 16 is 99 instead of 100. The factor must not be 0.
    explicit ByReciprocal(uint32_t factor) : reciprocal(uint16_t(65536 / factor - 1)) {}
    uint16_t operator()(uint16_t value) const { return uint16_t(uint32_t{value} * reciprocal >> 16); }
    // For words, up to 40 * 65535 is multiplied by a 16-bit reciprocal, which needs 64 bits.
    uint32_t operator()(uint32_t value) const { return uint32_t(uint64_t{value} * reciprocal >> 16); }

    uint16_t reciprocal;
};

// Exact, for values of 15 bits.
struct ByPowerOfTwo
{
    explicit ByPowerOfTwo(uint32_t factor) : half(uint16_t(32768 / factor)) {}
    // The value is doubled to make up for the halved reciprocal, and must still fit into 16 bits.
    // With factor 8, half is 4096, and 100 gives 200 * 4096 >> 16 = 12, the same as 100 / 8.
    uint16_t operator()(uint16_t value) const { return uint16_t(uint32_t{uint16_t(2 * value)} * half >> 16); }

    uint16_t half; // of the reciprocal
};

// Plain division without rounding loss, used for the 555 and 565 fields.
struct ByDivision
{
    explicit ByDivision(uint32_t divisor) : factor(divisor) {}
    uint32_t operator()(uint32_t value) const { return value / factor; }

    uint32_t factor;
};

template <class Number, class Divide>
Number Sharpen(Number weight, Number sample, Number neighbours, Number maximum, Divide divide)
{
    // In a flat area nothing changes: with factor 4, 12 * 100 - 800 = 400, and 400 / 4 = 100. If
    // the neighbours add up to only 620, the result rises to 580 / 4 = 145.
    const auto lifted = Number(weight * sample - neighbours);
    // Negative values become 0 before the change to unsigned, where they would turn into huge
    // ones.
    const auto result = Number(divide(std::make_unsigned_t<Number>(lifted > 0 ? lifted : 0)));
    return result < maximum ? result : maximum;
}

// An area whose samples are words of their own.
template <class Word>
struct Plane
{
    Word* first;  // sample of the area
    size_t pitch; // samples
    int32_t height;
};

// Can never equal a channel number, as those are not negative.
constexpr int kNone = -1;

// Calls filter(above, line, below, out) for each inner line, with the first samples of the three lines as
// they were before. Each thread takes a band of lines and keeps copies of those that it or others overwrite.
template <class Word>
void ForEachLine(const Plane<Word>& plane, size_t samples, std::vector<uint8_t>& buffer, bool parallel,
                 auto filter)
{
    constexpr int32_t kBand = 64; // lines
    enum Slot
    {
        AboveBand,
        BelowBand,
        EvenLine,
        OddLine,
        Slots
    };
    const int32_t end = plane.height - 1, bands = (end - 1 + kBand - 1) / kBand;
    // Sized once before the threads start, since growing later would move the slots that they
    // point into.
    buffer.resize(size_t(bands) * Slots * samples * sizeof(Word));
    const auto lineOf = [&](int32_t y) { return plane.first + y * plane.pitch; };
    const auto slotOf = [&](int32_t band, Slot slot) {
        return reinterpret_cast<Word*>(buffer.data()) + (band * Slots + slot) * samples;
    };
    const auto endOf = [&](int32_t band) { return std::min(1 + (band + 1) * kBand, end); };

    // All bands save their two outer neighbours before any line is filtered. Those lines belong to
    // other bands or to the image's border, and another thread might already have overwritten
    // them.
    for (int32_t band = 0; band < bands; ++band) {
        std::copy_n(lineOf(band * kBand), samples, slotOf(band, AboveBand));
        std::copy_n(lineOf(endOf(band)), samples, slotOf(band, BelowBand));
    }
    platform::ForEachTurn(0, bands, 1, parallel, [&](int32_t band) {
        const Word* above = slotOf(band, AboveBand);
        for (int32_t y = 1 + band * kBand; y < endOf(band); ++y) {
            // Two slots in turn suffice: the copy of the line before lies in the other one and is
            // still needed as the line above.
            Word* const line = slotOf(band, y % 2 ? OddLine : EvenLine);
            std::copy_n(lineOf(y), samples, line);
            // Within the band the next line is still unfiltered in the image. After the band's
            // last line the saved copy has to stand in for it.
            filter(above, line, y + 1 < endOf(band) ? lineOf(y + 1) : slotOf(band, BelowBand), lineOf(y));
            above = line;
        }
    });
}

// Filters the samples from..to - 1 of each inner line. Kept: the one of two or four channels that stays.
template <int Channels, int Kept, class Word, class Divide>
void FilterSamples(const Plane<Word>& plane, int32_t from, int32_t to, int32_t factor, uint32_t maximum,
                   Divide divide, std::vector<uint8_t>& buffer, bool parallel)
{
    using Number = std::conditional_t<sizeof(Word) == 1, int16_t, int32_t>; // the narrower, the faster
    // For bytes, 16 bits are enough: the weight is at most 40, and 40 * 255 = 10200.
    const auto weight = Number(factor + 8), highest = Number(maximum);
    const auto filter = [=](const Word* above, const Word* line, const Word* below, Word* out) {
        Vectorized([=] {
#pragma omp simd
            for (int32_t x = from; x < to; ++x) {
                const Word own = line[x];
                // Neighbours lie a whole pixel apart, so a sample is compared only with samples of
                // its own channel.
                const auto neighbours =
                    Number(above[x - Channels] + above[x] + above[x + Channels] + line[x - Channels] +
                           line[x + Channels] + below[x - Channels] + below[x] + below[x + Channels]);
                const auto result = Word(Sharpen<Number>(weight, own, neighbours, highest, divide));
                // The kept channel is calculated like the others and then replaced. The mask gives
                // the channel number only if Channels is a power of two.
                out[x] = Kept != kNone && (x & (Channels - 1)) == Kept ? own : result;
            }
        });
    };
    // The filter reads one pixel beyond the last sample it writes, so the copies must reach that
    // far.
    ForEachLine(plane, to + Channels, buffer, parallel, filter);
}

// Pixels whose colours are fields of one word.
template <class Word, class Divide>
void FilterFields(const Plane<Word>& plane, int32_t width, int32_t factor,
                  std::initializer_list<uint32_t> masks, Divide divide, std::vector<uint8_t>& buffer,
                  bool parallel)
{
    const int32_t weight = factor + 8;
    const auto filter = [=](const Word* above, const Word* line, const Word* below, Word* out) {
        for (int32_t x = 1; x < width - 1; ++x) {
            uint32_t word = 0;
            for (uint32_t mask : masks) {
                const int shift = std::countr_zero(mask);
                int32_t all = 0; // the nine samples of the field
                // The sample itself is added too and taken off again below, which leaves the eight
                // neighbours.
                for (const Word* each : {above, line, below})
                    all += ((each[x - 1] & mask) >> shift) + ((each[x] & mask) >> shift) +
                           ((each[x + 1] & mask) >> shift);
                const auto sample = static_cast<int32_t>((line[x] & mask) >> shift);
                // The shifted mask is also the field's largest value: 0x07E0 >> 5 is 63, so a
                // result cannot spill into the next field.
                word |= uint32_t(Sharpen<int32_t>(weight, sample, all - sample, mask >> shift, divide))
                        << shift;
            }
            // Bits outside the masks come out as 0, such as the top bit of a 555 pixel.
            out[x] = static_cast<Word>(word);
        }
    };
    ForEachLine(plane, width, buffer, parallel, filter);
}

// Works for one image during one call of Apply. It holds references to the request and the buffer
// and must not outlive them.
class Sharpener
{
public:
    Sharpener(const renderer::ConversionRequest& request, uint8_t factor, std::vector<uint8_t>& buffer)
        : m_request(request), m_width(request.width()), m_factor(factor), m_buffer(buffer)
    {
    }

    void Run() const
    {
        // Without an inner pixel there is nothing to filter, and ForEachLine would find no valid
        // bands.
        if (m_width < 3 || m_request.height() < 3)
            return;
        using img::Samples;
        switch (img::SamplesOf(img::StoredLike(m_request.baseMode()))) {
        case Samples::Byte:
            // At a width of 20, 18 inner pixels are rounded down to 16: pixels 1 to 16 are
            // filtered.
            return Bytes<1, kNone>(Whole(m_width - 2));
        case Samples::ThreeBytes:
            if (m_request.targetColorMode & renderer::Planar)
                return Planes();
            return Bytes<3, kNone>(Whole(3 * (m_width - 2)));
        case Samples::FourBytes:
            return Bytes<4, kNone>(Whole(4 * (m_width - 2)));
        case Samples::Uyvy:
            return Bytes<2, 0>(2 * Whole(m_width - 2) - 2); // luma only: the odd bytes
        case Samples::Word10:
            return Words<1, kNone>(1023);
        case Samples::Word12:
            return Words<1, kNone>(4095);
        case Samples::Word16:
            return Words<1, kNone>(65535);
        case Samples::ThreeWords10:
            return Words<3, kNone>(1023);
        case Samples::ThreeWords12:
            return Words<3, kNone>(4095);
        case Samples::FourWords12:
            // The fourth word of each pixel keeps its value.
            return Words<4, 3>(4095);
        case Samples::Bits555:
            return Fields<uint16_t>({0x001F, 0x03E0, 0x7C00}, ByDivision(m_factor));
        case Samples::Bits565:
            return Fields<uint16_t>({0x001F, 0x07E0, 0xF800}, ByDivision(m_factor));
        case Samples::Bits232:
            return Fields<uint8_t>({0x03, 0x1C, 0x60}, ByReciprocal(m_factor));
        case Samples::Bits101010:
            return Fields<uint32_t>({0x3FF, 0xFFC00, 0x3FF00000}, ByReciprocal(m_factor));
        // Images of other layouts are left unsharpened, and Apply still reports success.
        default:
            return;
        }
    }

private:
    // Eight-bit images are filtered in groups of eight samples; what is left at the right stays as it is.
    static int32_t Whole(int32_t samples) { return samples / 8 * 8; }

    template <class Word>
    Plane<Word> Target() const
    {
        return {reinterpret_cast<Word*>(m_request.target.address), m_request.target.pitch / sizeof(Word),
                m_request.height()};
    }

    template <int Channels, int Kept>
    void Bytes(int32_t samples) const
    {
        const auto filter = [&](auto divide) {
            FilterSamples<Channels, Kept>(Target<uint8_t>(), Channels, Channels + samples, m_factor, 255,
                                          divide, m_buffer, m_request.useOpenMp);
        };
        // The exact way needs values of 15 bits, which 10200, the largest for bytes, does not
        // exceed.
        if (std::has_single_bit(m_factor))
            filter(ByPowerOfTwo(m_factor));
        else
            filter(ByReciprocal(m_factor));
    }

    template <int Channels, int Kept>
    void Words(uint32_t maximum) const
    {
        FilterSamples<Channels, Kept>(Target<uint16_t>(), Channels, Channels * (m_width - 1), m_factor,
                                      maximum, ByReciprocal(m_factor), m_buffer, m_request.useOpenMp);
    }

    // Red, green and blue behind one another, without gaps.
    void Planes() const
    {
        // The pitch of the target plays no part here, and its address must be the start of the
        // first plane.
        const size_t size = size_t(m_width) * m_request.height();
        for (int plane = 0; plane < 3; ++plane) {
            const Plane<uint8_t> target{m_request.target.address + plane * size, size_t(m_width),
                                        m_request.height()};
            FilterSamples<1, kNone>(target, 1, m_width - 1, m_factor, 255, ByReciprocal(m_factor), m_buffer,
                                    m_request.useOpenMp);
        }
    }

    template <class Word, class Divide>
    void Fields(std::initializer_list<uint32_t> masks, Divide divide) const
    {
        FilterFields(Target<Word>(), m_width, m_factor, masks, divide, m_buffer, m_request.useOpenMp);
    }

    const renderer::ConversionRequest& m_request;
    int32_t m_width;
    uint8_t m_factor;
    std::vector<uint8_t>& m_buffer;
};

}

uint32_t CEdgeEnhancement::SetFactor(uint8_t factor)
{
    if (factor > 32)
        return kInvalidParameter;
    m_factor = factor;
    // Keeps the level in step with the factor, so that GetLevel answers 2 for factor 16 and 1 for
    // any other that sharpens.
    m_kind = factor == 0 ? 0 : factor == 16 ? 2 : 1;
    return kSuccess;
}

// Switching off keeps the last factor, as Apply looks at the level as well.
uint32_t CEdgeEnhancement::SetLevel(uint32_t kind)
{
    m_kind = kind;
    if (kind == 1)
        m_factor = 4;
    else if (kind == 2)
        m_factor = 16;
    return kSuccess;
}

uint32_t CEdgeEnhancement::Apply(const renderer::ConversionRequest& image)
{
    // One copy serves both the test and the filter. A second read could find a 0 set meanwhile,
    // and the filter would divide by it.
    const uint8_t factor = m_factor;
    if (m_kind == 0 || factor == 0)
        return kSuccess;
    // Memory is requested before the first line is filtered, and all three planes need the same
    // amount, so a failure leaves the image unsharpened but whole.
    try {
        Sharpener(image, factor, m_buffer).Run();
        return kSuccess;
    } catch (const std::bad_alloc&) {
        return kOutOfMemory;
    }
}
