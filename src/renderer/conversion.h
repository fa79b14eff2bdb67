// What engine, converters and pixel kernels share: lookup tables, settings of one conversion, kinds of
// output.
#pragma once

#include "renderer/request.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace renderer {

template <class T, size_t N>
using Channels = std::array<std::array<T, N>, 3>; // [red, green, blue][value]

template <size_t N>
using Matrix = std::array<std::array<int32_t, N>, 9>; // [3 * output + input][value]

constexpr int kTable8Offset = 200; // ccTable8 also answers for values from -200 to 449

// Built by the engine after a change of settings; no kernel computes a curve itself.
struct EngineTables
{
    Channels<uint8_t, 256> lutGamma8; // tone curve and gamma
    Channels<uint16_t, 1024> lutGamma10;
    Channels<uint16_t, 4096> lutGamma12;
    Channels<int32_t, 256> luma8; // the same, times the channel's weight in grey, times 256
    Channels<int32_t, 1024> luma10;
    Channels<int32_t, 4096> luma12;
    Matrix<650> ccTable8; // the same, times the colour-correction matrix; at value + kTable8Offset
    Matrix<1024> ccTable10;
    Matrix<4096> ccTable12;
    Matrix<256> yuvTable; // Cr, Cb and luma, times 1024
    std::array<uint8_t, 256> lumaRange8;
    std::array<int32_t, 9> ccMatrixInt; // times 256
    std::array<float, 9> ccMatrixFloat;
};

// The settings of one conversion; converters and kernels only read them.
struct RenderParameters
{
    const EngineTables* tables = nullptr;
    uint32_t bayerConversionMode = 1;
    double secondOrderGamma = 0; // second-order correction of packed 10-bit pixels, unless 0
    bool needBrightnessStats = false, needColorStats = false;
    bool tablesAreIdentity = true;      // no colour step at all
    bool toneActive = false;            // tone step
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
    Grey,       // no mosaic: red, green and blue of a pixel are its own sample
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

// Instruction sets by number: the higher, the larger.
using SimdLevel = int64_t;
constexpr SimdLevel kGenericLevel = 100000, kSse2Level = 20000000, kSsse3Level = 30100000,
                    kSse41Level = 40100000, kAvx2Level = 50300000, kAvx512Level = 60100000,
                    kNoLevelCap = 80100000;

SimdLevel DetectCpuSimdLevel(); // what this processor and operating system can run
SimdLevel GetForcedSimdLevel(); // the cap of the setting "ForceSimdInstructionSet" alone

// Converts an image with the kernel for this processor.
ChannelMeans RunKernel(Output output, Demosaic demosaic, bool colorStep, const ConversionRequest& request,
                       const RenderParameters& parameters);

}
