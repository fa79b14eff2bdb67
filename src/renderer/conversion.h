// What engine, converters and pixel kernels share: lookup tables, settings of one conversion, kinds of
// output.
#pragma once

#include "img/conversion_request.h"
#include "platform/simd_level.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace renderer {

struct ColorGains
{
    double red = 1.0, green = 1.0, blue = 1.0;
};

template <class T, size_t N>
using Channels = std::array<std::array<T, N>, 3>; // [red, green, blue][value]

template <size_t N>
using Matrix = std::array<std::array<int32_t, N>, 9>; // [3 * output + input][value]

constexpr int kTable8Offset = 200; // ccTable8 also answers for values from -200 to 449

constexpr int kCrTables = 0, kCbTables = 3, kLumaTables = 6; // the first of three in yuvTable
constexpr double kLumaWeights[3] = {0.299, 0.587, 0.114};

struct ByteTable : std::array<uint8_t, 256>
{
    std::array<uint8_t, 256>
        changes; // for byte shuffles: entry XOR the one 16 before, in each half of the table
};

constexpr uint16_t kShareBias = 0x8000; // keeps a negative sum from borrowing of the next word

// Three tables that are nearly straight lines. The sum of their entries is start plus, for each colour,
// value * (32 * coarse + fine / 256) to the nearest, plus a rest from 0 to 5.
struct StraightTables
{
    int32_t start;
    int16_t coarse[3], fine[3];
};

// Built by the engine after a change of settings; no kernel computes a curve itself.
struct EngineTables
{
    std::array<ByteTable, 3> lutGamma8; // tone curve and gamma
    Channels<uint16_t, 1024> lutGamma10;
    Channels<uint16_t, 4096> lutGamma12;
    Channels<int32_t, 256> luma8; // the same, times the channel's weight in grey, times 256
    Channels<int32_t, 1024> luma10;
    Channels<int32_t, 4096> luma12;
    Matrix<650> ccTable8; // the same, times the colour-correction matrix; at value + kTable8Offset
    Matrix<1024> ccTable10;
    Matrix<4096> ccTable12;
    Matrix<256> yuvTable; // Cr, Cb and luma, times 1024
    ByteTable lumaRange8;
    std::array<int32_t, 9> ccMatrixInt; // times 256
    std::array<float, 9> ccMatrixFloat;

    // The same in forms that are faster to look up.
    Channels<uint64_t, 650>
        colorShares8; // ccTable8; the sum of three has blue, green, red, each plus kShareBias
    StraightTables lumaLines, chromaLines[2]; // yuvTable; Cb, Cr
    std::array<ByteTable, 3>
        yuvRests[2]; // with Cb, with Cr: its rest in the high four bits, luma's in the low
};

// The settings of one conversion; converters and kernels only read them.
struct RenderParameters
{
    const EngineTables* tables = nullptr;
    uint32_t bayerConversionMode = 1;
    double secondOrderGamma = 0; // second-order correction of packed 10-bit pixels, unless 0
    double gamma = 1;            // for the image-processing library; the tables have it already
    bool needBrightnessStats = false, needColorStats = false;
    bool tablesAreIdentity = true;      // no colour step at all
    bool lutPathNeeded = false;         // tone step
    bool colorCorrectionActive = false; // matrix step
    bool whiteBalanceActive = false;    // matters for grey in BGR pixels only

    bool statistics() const { return needBrightnessStats || needColorStats; }
};

// 0 to 255 at every depth.
struct ChannelMeans
{
    double red = 0, green = 0, blue = 0, overall = 0;
};

struct Converted
{
    int32_t result = 0; // internal return code
    ChannelMeans means; // zeros unless statistics were asked for
};

using Converter = Converted (*)(const ConversionRequest&, const RenderParameters&);

enum class Demosaic : uint8_t
{
    Gradient,   // 5 x 5 samples, the sharpest
    QuadCentre, // bilinear at the centre of each 2 x 2 block, smoother
    Nearest,    // means of the nearest samples; for 24 and 32 bits only
    None,       // a grey source
    Count
};

enum class Output : uint8_t
{
    Bgr24,
    Bgr32,
    BgrPlanar,
    Bgr10,
    Bgr12,
    Bgr12x4,
    Bgr10Packed,
    Bgr565,
    Bgr555,
    Y8,
    Y10,
    Y12,
    Y16,
    GreyBgr24,
    GreyBgr32,
    GreyBgr565,
    GreyBgr555,
    Uyvy,
    UyvyGrey,
    Count
};

using Kernel = ChannelMeans (*)(const ConversionRequest&, const RenderParameters&);

// Converts an image with the kernel for this processor.
ChannelMeans RunKernel(Output output, Demosaic demosaic, bool colorStep, const ConversionRequest& request,
                       const RenderParameters& parameters);

// What is done to single lines before and after that, likewise for this processor.
struct LineKernels
{
    // Three samples in 32 bits, the first in the lowest.
    void (*unpackTenBits)(uint16_t* to, const uint8_t* from, size_t samples);

    // Samples of so many bits times gains from 0 to 65536, to the nearest and limited.
    using Balance = void (*)(void* to, const void* from, int width, double evenGain, double oddGain);
    Balance balance8, balance10, balance12, balance16;

    // Adds the red, both greens and the blue of each cell, shifted right, to three sums.
    using SumCells = void (*)(const void* upper, const void* lower, int cells, int shift, uint64_t* sums);
    SumCells sumCellsOfBytes, sumCellsOfWords;

    // Pairs of pixels as Cb Y0 Cr Y1. A fourth byte becomes 0.
    using FromYCbCr = void (*)(uint8_t* to, const uint8_t* from, int pairs);
    FromYCbCr yCbCrToBgr24, yCbCrToBgr32;

    // Three fields of 10 bits: a fixed polynomial, then a table of 1024 entries.
    void (*correctBySecondOrder)(uint32_t* words, int width, const uint32_t* tone);
};

const LineKernels& GetLineKernels();
const LineKernels& GetUncappedLineKernels(); // the processor's best, whatever the settings say

}
