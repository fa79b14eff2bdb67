/*
 * Reads runs of pixels as 8-bit luma, whatever their colour mode. LumaReaderOf maps the mode to an
 * instance of ReadLuma, which finds the pixels in memory and has Luma weigh their channels. The
 * layout is a template argument, so its cases are decided at compile time and not for each pixel.
 * Callers must be ready for a null reader.
 */
#include "auto/luma.h"

#include <array>
#include <type_traits>

namespace {

// Decides only which weights the first and last channel get; green is in the middle in both
// orders.
enum Order
{
    BlueFirst,
    RedFirst,
};

// Which words of memory make a pixel, and which bits of them a colour.
struct PixelLayout
{
    // Selects the type of Word: 1, 2 or 4 bytes.
    uint8_t wordBytes;
    // Also the distance to the next pixel, so it includes words that hold no colour, as the fourth
    // of kBgr32.
    uint8_t words;    // a pixel
    uint8_t first;    // word with the first channel
    uint8_t channels; // 1 or 3
    // In the order of memory; for fields, from the lowest bit up.
    std::array<uint8_t, 3> bits;
    Order order = BlueFirst;
    bool fields = false; // all channels in one word
    bool planar = false;
};

constexpr PixelLayout kGrey8{1, 1, 0, 1, {8}};
constexpr PixelLayout kGrey10{2, 1, 0, 1, {10}};
constexpr PixelLayout kGrey12{2, 1, 0, 1, {12}};
constexpr PixelLayout kGrey16{2, 1, 0, 1, {16}};
// Starts at word 1, as the luma follows a chroma byte.
constexpr PixelLayout kUyvy{1, 2, 1, 1, {8}};
constexpr PixelLayout kBgr24{1, 3, 0, 3, {8, 8, 8}};
constexpr PixelLayout kBgr32{1, 4, 0, 3, {8, 8, 8}};
constexpr PixelLayout kRgb24{1, 3, 0, 3, {8, 8, 8}, RedFirst};
constexpr PixelLayout kRgb32{1, 4, 0, 3, {8, 8, 8}, RedFirst};
// One word to the next pixel, but a whole plane to its next channel.
constexpr PixelLayout kPlanes{1, 1, 0, 3, {8, 8, 8}, RedFirst, false, true};
constexpr PixelLayout kBgr555{2, 1, 0, 3, {5, 5, 5}, BlueFirst, true};
constexpr PixelLayout kBgr565{2, 1, 0, 3, {5, 6, 5}, BlueFirst, true};
constexpr PixelLayout kBgr10{2, 3, 0, 3, {10, 10, 10}};
constexpr PixelLayout kBgr12{2, 3, 0, 3, {12, 12, 12}};
constexpr PixelLayout kBgr12x4{2, 4, 0, 3, {12, 12, 12}};
constexpr PixelLayout kRgb10{2, 3, 0, 3, {10, 10, 10}, RedFirst};
constexpr PixelLayout kRgb12{2, 3, 0, 3, {12, 12, 12}, RedFirst};
constexpr PixelLayout kRgb12x4{2, 4, 0, 3, {12, 12, 12}, RedFirst};
constexpr PixelLayout kBgr10Packed{4, 1, 0, 3, {10, 10, 10}, BlueFirst, true};
constexpr PixelLayout kRgb10Packed{4, 1, 0, 3, {10, 10, 10}, RedFirst, true};

template <int Bytes>
using Word = std::conditional_t<Bytes == 1, uint8_t, std::conditional_t<Bytes == 2, uint16_t, uint32_t>>;

// Sums stay in 16 bits, as the weights of white add up to 255.
template <const PixelLayout& Layout>
uint16_t Luma(const Word<Layout.wordBytes>* pixel, uint32_t planeSize)
{
    // 76 + 150 + 29 = 255, the weight that a single channel gets alone, so grey gives the same
    // luma in mono and colour modes.
    constexpr uint16_t kRed = 76, kGreen = 150, kBlue = 29, kAll = 255;
    constexpr uint16_t first = Layout.order == RedFirst ? kRed : kBlue;
    constexpr uint16_t last = Layout.order == RedFirst ? kBlue : kRed;
    constexpr std::array<uint16_t, 3> weights{Layout.channels == 1 ? kAll : first, kGreen, last};

    // Half of 256, to round the final shift. The largest sum is 255 * 255 + 128 = 65153, which
    // still fits and gives 254.
    uint16_t sum = 128;
    int shift = 0;
    for (int channel = 0; channel < Layout.channels; ++channel) {
        const int bits = Layout.bits[channel];
        uint32_t value;
        // The shift grows by the bits of the channels before: 0, 5 and 11 for kBgr565.
        if (Layout.fields)
            value = *pixel >> shift & ((1u << bits) - 1);
        else if (Layout.planar)
            value = pixel[size_t(channel) * planeSize];
        else
            value = pixel[Layout.first + channel];
        shift += bits;
        // Brings every depth to 8 bits: 1023 of 10 bits becomes 255, 31 of 5 bits becomes 248.
        value = bits >= 8 ? value >> (bits - 8) : value << (8 - bits);
        sum = static_cast<uint16_t>(sum + static_cast<uint16_t>(value) * weights[channel]);
    }
    return sum >> 8;
}

template <const PixelLayout& Layout>
void ReadLuma(const PixelSource& source, uint32_t x, uint32_t y, uint32_t count, uint16_t* out)
{
    // The pitch counts bytes, so the line is found before the pointer is cast to words.
    const uint8_t* line = source.image + size_t(y) * source.pitch;
    const auto* pixels = reinterpret_cast<const Word<Layout.wordBytes>*>(line) + size_t(x) * Layout.words;
#pragma omp simd
    for (uint32_t i = 0; i < count; ++i)
        out[i] = Luma<Layout>(pixels + size_t(i) * Layout.words, source.planeSize);
}

}

LumaReader LumaReaderOf(uint32_t colorMode)
{
    switch (colorMode) {
    case 6:
    // Raw pixels are read one by one as grey, without the neighbours that complete their colours.
    case 11:
        return ReadLuma<kGrey8>;
    case 33:
    case 34:
        return ReadLuma<kGrey10>;
    case 26:
    case 27:
        return ReadLuma<kGrey12>;
    case 28:
    case 29:
        return ReadLuma<kGrey16>;
    case 12:
    case 13:
    case 14:
    case 23:
        return ReadLuma<kUyvy>;
    case 1:
    case 19:
    case 20:
        return ReadLuma<kBgr24>;
    case 0:
    case 21:
    case 22:
    case 24:
        return ReadLuma<kBgr32>;
    case 129:
        return ReadLuma<kRgb24>;
    case 128:
    case 152:
        return ReadLuma<kRgb32>;
    // The one layout that uses the source's planeSize.
    case 0x2081:
        return ReadLuma<kPlanes>;
    case 3:
    case 15:
    case 16:
        return ReadLuma<kBgr555>;
    case 2:
    case 17:
    case 18:
        return ReadLuma<kBgr565>;
    case 35:
        return ReadLuma<kBgr10>;
    case 30:
        return ReadLuma<kBgr12>;
    case 31:
        return ReadLuma<kBgr12x4>;
    case 163:
        return ReadLuma<kRgb10>;
    case 158:
        return ReadLuma<kRgb12>;
    case 159:
        return ReadLuma<kRgb12x4>;
    case 25:
        return ReadLuma<kBgr10Packed>;
    case 153:
        return ReadLuma<kRgb10Packed>;
    default:
        return nullptr;
    }
}
