// Work on single lines, before and after the conversion proper. Every level writes the same, but for the
// second-order correction. Plain loops are left to the compiler, which makes vectors of them.
#include "renderer/kernels/colors.h"
#include "renderer/kernels/interleave.h"
#include "renderer/kernels/kernel_table.h"

namespace renderer {
namespace {

// ---- Raw samples ----

[[gnu::flatten]] void UnpackTenBits(uint16_t* to, const uint8_t* from, size_t samples)
{
    size_t i = 0;
#if VL
    for (; i + 3 * kElements<Words> <= samples; i += 3 * kElements<Words>) {
        const uint8_t* words = from + i / 3 * 4;
        const auto a = Words(Load(words)), b = Words(Load(words + VL));
        const Words low = Unzip<0>(a, b), high = Unzip<1>(a, b);
        StoreTriples(to + i, low & 1023, (low >> 10 | high << 6) & 1023, high >> 4 & 1023);
    }
#endif
    for (; i < samples; ++i) {
        uint32_t word;
        std::memcpy(&word, from + i / 3 * 4, sizeof word);
        to[i] = word >> i % 3 * 10 & 1023;
    }
}

// 16 bits are balanced as 12.
template <int bits>
void Balance(void* target, const void* source, int width, double evenGain, double oddGain)
{
    using Sample = SampleOf<bits>;
    auto balanced = [](int sample, double gain) {
        constexpr int used = bits == 16 ? 12 : bits;
        const int value = Limit<used>(int(Limit<used>(sample >> (bits - used)) * gain + 0.5));
        return Sample(bits == 16 ? value << 4 | value >> 8 : value);
    };
    auto* __restrict to = static_cast<Sample*>(target);
    const auto* from = static_cast<const Sample*>(source);
    for (size_t x = 0; x < size_t(width / 2); ++x) {
        to[2 * x] = balanced(from[2 * x], evenGain);
        to[2 * x + 1] = balanced(from[2 * x + 1], oddGain);
    }
    if (width % 2)
        to[width - 1] = balanced(from[width - 1], evenGain);
}

template <class Sample>
void SumCells(const void* upperLine, const void* lowerLine, int cells, int shift, uint64_t* sums)
{
    const auto *upper = static_cast<const Sample*>(upperLine), *lower = static_cast<const Sample*>(lowerLine);
    uint32_t red = 0, green = 0, blue = 0;
    for (size_t i = 0; i < size_t(cells); ++i) {
        red += upper[2 * i] >> shift;
        green += (upper[2 * i + 1] + lower[2 * i]) >> shift;
        blue += lower[2 * i + 1] >> shift;
    }
    sums[0] += red;
    sums[1] += green;
    sums[2] += blue;
}

// ---- YCbCr ----

// (ofCb * cb + ofCr * cr) / 65536, rounded down. A byte of the factors at a time, so that 16 bits are enough.
template <int ofCb, int ofCr, class T>
inline T ChromaShare(T cb, T cr)
{
    auto byte = [&](int shift) {
        auto of = [&](int factor) { return int16_t(((factor + 0x808080) >> shift & 0xFF) - 0x80); };
        return cb * of(ofCb) + cr * of(ofCr);
    };
    return byte(16) + ((byte(8) + (byte(0) >> 8)) >> 8);
}

// Not limited yet.
template <class T>
inline Color<T> FromYCbCr(T luma, T cb, T cr)
{
    const T grey = luma - 1 + (luma >> 7) + ((luma + 2) >> 8); // 1 to 254 stretched over 0 to 255
    cb -= 128;
    cr -= 128;
    return {grey + ChromaShare<0, 89849>(cb, cr), grey + ChromaShare<-22020, -45744>(cb, cr),
            grey + ChromaShare<113508, 0>(cb, cr)};
}

template <int bytes>
[[gnu::flatten]] void ConvertYCbCr(uint8_t* to, const uint8_t* from, int pairs)
{
    int pair = 0;
#if VL
    for (; pair + VL / 2 <= pairs; pair += VL / 2) {
        const auto a = Words(Load(from + 4 * pair)), b = Words(Load(from + 4 * pair + VL));
        const auto first = Bytes(Unzip<0>(a, b)), second = Bytes(Unzip<1>(a, b));
        const Color<Shorts> even = FromYCbCr(Odd(first), Even(first), Even(second));
        const Color<Shorts> odd = FromYCbCr(Odd(second), Even(first), Even(second));
        const Color<Bytes> color = EachChannel(JoinLimited, even, odd);
        if constexpr (bytes == 3)
            StoreTriples(to + 6 * pair, color.blue, color.green, color.red);
        else
            StoreQuads<false>(to + 8 * pair, color.blue, color.green, color.red);
    }
#endif
    for (int x = 2 * pair; x < 2 * pairs; ++x) {
        const uint8_t* chroma = from + x / 2 * 4;
        const Color<int> color = Limit<8>(FromYCbCr<int>(from[2 * x + 1], chroma[0], chroma[2]));
        const uint8_t pixel[4] = {uint8_t(color.blue), uint8_t(color.green), uint8_t(color.red), 0};
        std::memcpy(to + x * bytes, pixel, bytes);
    }
}

// ---- Second-order correction ----

// Shares of each term in the three fields a, b and c of the word, from the highest one. Fields count from 0
// to 1.
constexpr double kShares[9][3] = {
    {1.51014266, -0.517593027, -0.0735555761},   // a
    {-0.368585842, 2.09799705, -0.71713808},     // b
    {-0.141556824, -0.580404064, 1.79069368},    // c
    {0.0964674811, 0.0700785276, -0.0444888691}, // a a
    {-0.530841149, 0.324283774, -0.511547132},   // b b
    {-0.440591525, -0.154432398, 0.323982209},   // c c
    {0.311489601, -0.371807159, 0.788365087},    // a b
    {-0.205414054, 0.683294341, 0.0184536459},   // a c
    {0.782114937, -0.554445751, -0.517591326},   // b c
};

// Wide vectors round in single precision, the others cut off in double: they may differ by one.
#if VL >= 32
inline int SecondOrderField(int field, int word)
{
    const auto a = float(word >> 20 & 1023), b = float(word >> 10 & 1023), c = float(word & 1023);
    auto share = [&](int term) { return float(kShares[term][field] / (term < 3 ? 1 : 1023)); };
    const float sum = share(2) * c + share(1) * b + share(0) * a + share(3) * a * a + share(4) * b * b +
                      share(5) * c * c + share(6) * a * b + share(7) * a * c + share(8) * b * c;
    constexpr float noFraction = 0x1.8p23f; // a sum with it is rounded to the nearest whole number
    return Limit<10>(int(sum + noFraction) - int(noFraction));
}
#else
inline int SecondOrderField(int field, int word)
{
    const double a = word >> 20 & 1023, b = word >> 10 & 1023, c = word & 1023;
    auto linear = [&](int term, double value) { return kShares[term][field] * value / 1023; };
    auto square = [&](int term, double value) { return kShares[term][field] * value * value / 1023 / 1023; };
    const double sum = linear(1, b) + linear(0, a) + linear(2, c) + square(3, a) + square(4, b) +
                       square(5, c) + a / 1023 * linear(6, b) + a / 1023 * linear(7, c) +
                       b / 1023 * linear(8, c);
    return Limit<10>(int(sum * 1023));
}
#endif

[[gnu::flatten]] void CorrectBySecondOrder(uint32_t* __restrict words, int width, const uint32_t* tone)
{
    for (int x = 0; x < width; ++x)
        words[x] = SecondOrderField(0, words[x]) << 20 | SecondOrderField(1, words[x]) << 10 |
                   SecondOrderField(2, words[x]);
    for (int x = 0; x < width; ++x)
        words[x] = tone[words[x] >> 20] << 20 | tone[words[x] >> 10 & 1023] << 10 | tone[words[x] & 1023];
}

}

constinit const LineKernels VYRA_LEVEL::lineKernels = {
    .unpackTenBits = UnpackTenBits,
    .balance8 = Balance<8>,
    .balance10 = Balance<10>,
    .balance12 = Balance<12>,
    .balance16 = Balance<16>,
    .sumCellsOfBytes = SumCells<uint8_t>,
    .sumCellsOfWords = SumCells<uint16_t>,
    .yCbCrToBgr24 = ConvertYCbCr<3>,
    .yCbCrToBgr32 = ConvertYCbCr<4>,
    .correctBySecondOrder = CorrectBySecondOrder,
};

}
