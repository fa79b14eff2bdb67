// How pixels lie in a line of the target. Put(x, ...) takes the pixel of source column x, or vectors with the
// pixels from there on; bottom-up and mirrored images are turned here.
#pragma once

#include "renderer/kernels/colors.h"
#include "renderer/kernels/interleave.h"
#include "renderer/lines.h"

namespace renderer {
namespace {

// A pixel has so many words.
template <class Word, int words>
class LineOf
{
public:
    static constexpr bool kVectorsDiffer = false;  // from single pixels in what they write
    static constexpr Color<int> kDropped{0, 0, 0}; // low bits that have no room

    LineOf(const ConversionRequest& request, int y) : LineOf(request, y, request.target.pitch) {}

    int Column(int x) const { return m_mirrored ? m_width - 1 - x : x; }

protected:
    LineOf(const ConversionRequest& request, int y, size_t pitch)
        : m_first(TargetLine<Word>(request, y, pitch)),
          m_twoLines((request.orientationFlags & BottomUp ? -2 : 2) * ptrdiff_t(pitch)),
          m_width(request.width()),
          m_mirrored(request.orientationFlags & Mirrored),
          m_redFirst(request.targetColorMode & RgbOrder)
    {
    }

    Word* At(int x) const { return m_first + ptrdiff_t(Column(x)) * words; }

    // The first in memory of so many pixels from x on. Stores that miss the cache would hold the loop up, so
    // this also asks for the same columns two lines on.
    Word* VectorAt(int x, int columns) const
    {
        Word* first = m_first + ptrdiff_t(m_mirrored ? m_width - columns - x : x) * words;
        for (size_t byte = 0; byte < columns * words * sizeof(Word); byte += 64)
            __builtin_prefetch(reinterpret_cast<char*>(first) + m_twoLines + byte);
        return first;
    }

    // "Blue" is what comes first in memory, or lies in the lowest bits.
    template <class T>
    Color<T> Ordered(const Color<T>& color) const
    {
        return m_redFirst ? Color{color.blue, color.green, color.red} : color;
    }

#if VL
    template <class V>
    V Turned(V samples) const
    {
        return m_mirrored ? Reversed(samples) : samples;
    }
    template <class V>
    Color<V> Turned(const Color<V>& color) const
    {
        return m_mirrored ? EachChannel(Reversed<V>, color) : color;
    }
#endif

private:
    Word* m_first;
    ptrdiff_t m_twoLines; // bytes
    int m_width;
    bool m_mirrored, m_redFirst;
};

template <class Sample>
struct GreyLine : LineOf<Sample, 1>
{
    using LineOf<Sample, 1>::LineOf;

    void Put(int x, int grey) const { *this->At(x) = Sample(grey); }
#if VL
    void Put(int x, Vector<Sample> grey) const
    {
        Store(this->VectorAt(x, kColumns<Sample>), this->Turned(grey));
    }
#endif
};

enum class Fourth
{
    None,
    Kept,
    ClearedByVectors
};

// Blue, green, red, and perhaps a fourth sample.
template <class Sample, Fourth fourth = Fourth::None>
struct BgrLine : LineOf<Sample, fourth == Fourth::None ? 3 : 4>
{
    using LineOf<Sample, fourth == Fourth::None ? 3 : 4>::LineOf;
    static constexpr bool kVectorsDiffer = fourth == Fourth::ClearedByVectors;

    void Put(int x, Color<int> color) const
    {
        color = this->Ordered(color);
        Sample* pixel = this->At(x);
        pixel[0] = Sample(color.blue);
        pixel[1] = Sample(color.green);
        pixel[2] = Sample(color.red);
    }

#if VL
    void Put(int x, Color<Vector<Sample>> color) const
    {
        color = this->Turned(this->Ordered(color));
        Sample* first = this->VectorAt(x, kColumns<Sample>);
        if constexpr (fourth == Fourth::None)
            StoreTriples(first, color.blue, color.green, color.red);
        else
            StoreQuads<fourth == Fourth::Kept>(first, color.blue, color.green, color.red);
    }
#endif
};

// Three images of bytes, one after the other and without gaps.
class PlanarLine : public LineOf<uint8_t, 1>
{
public:
    PlanarLine(const ConversionRequest& request, int y)
        : LineOf(request, y, request.width()), m_plane(size_t(request.width()) * request.height())
    {
    }

    void Put(int x, Color<int> color) const
    {
        color = Ordered(color);
        uint8_t* pixel = At(x);
        pixel[0] = uint8_t(color.blue);
        pixel[m_plane] = uint8_t(color.green);
        pixel[2 * m_plane] = uint8_t(color.red);
    }

#if VL
    void Put(int x, Color<Bytes> color) const
    {
        color = Turned(Ordered(color));
        uint8_t* first = VectorAt(x, VL);
        Store(first, color.blue);
        Store(first + m_plane, color.green);
        Store(first + 2 * m_plane, color.red);
    }
#endif

private:
    size_t m_plane;
};

// All colours in one word twice as wide as a sample, blue in the lowest bits.
template <int bits, int redBits, int greenBits, int blueBits>
class PackedLine : public LineOf<std::conditional_t<bits == 8, uint16_t, uint32_t>, 1>
{
    using Word = std::conditional_t<bits == 8, uint16_t, uint32_t>;
    using Sample = SampleOf<bits>;

public:
    using LineOf<Word, 1>::LineOf;
    static constexpr Color<int> kDropped{bits - redBits, bits - greenBits, bits - blueBits};

    void Put(int x, const Color<int>& color) const { *this->At(x) = Word(Pack<0>(this->Ordered(color))); }

#if VL
    void Put(int x, Color<Vector<Sample>> color) const
    {
        const auto pairs =
            EachChannel([](auto v) { return Vector<Word>(v); }, this->Turned(this->Ordered(color)));
        StorePairs(this->VectorAt(x, kColumns<Sample>), Pack<0>(pairs), Pack<8 * sizeof(Sample)>(pairs));
    }
#endif

private:
    // Of samples that begin at this bit.
    template <int first, class T>
    static T Pack(const Color<T>& color)
    {
        auto field = [](T value, int width, int to) {
            const int from = first + bits - width;
            return (to > from ? value << (to - from) : value >> (from - to)) & Word(((1 << width) - 1) << to);
        };
        return field(color.red, redBits, greenBits + blueBits) | field(color.green, greenBits, blueBits) |
               field(color.blue, blueBits, 0);
    }
};
using Bgr565Line = PackedLine<8, 5, 6, 5>;
using Bgr555Line = PackedLine<8, 5, 5, 5>;
using Bgr10PackedLine = PackedLine<12, 10, 10, 10>;

// Two bytes a pixel: chroma, Cb and Cr by turns, and luma.
struct UyvyLine : LineOf<uint8_t, 2>
{
    using LineOf::LineOf;
    static constexpr uint8_t kNoColor = 128;

    void Put(int x, int luma, int chroma = kNoColor) const
    {
        At(x)[0] = uint8_t(chroma);
        At(x)[1] = uint8_t(luma);
    }
#if VL
    void Put(int x, Bytes luma, Bytes chroma = Bytes{} + kNoColor) const
    {
        StorePairs(VectorAt(x, VL), Turned(chroma), Turned(luma));
    }
#endif
};

}
}
