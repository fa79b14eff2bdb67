/*
 * Converts raw Bayer images. The colour mode picks a row of kRows, the row and the quality pick an
 * interpolation, and RunKernel then does the pixels. ConvertBayerImage checks all this first, so a
 * refused request returns an error and zero means before any kernel has run. Packed 10-bit BGR may
 * get a second pass over the finished lines.
 */
#include "base/errors.h"
#include "img/pixel_type_table.h"
#include "renderer/converters.h"
#include "renderer/lines.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace renderer {
namespace {

enum class ColorStepWhen : uint8_t
{
    TablesMatter,
    WhiteBalanceOn,
    Never
};

// One bit for each quality mode: Modes(0, 2) is 1 | 4 = 5.
constexpr uint8_t Modes(auto... modes)
{
    return uint8_t(((1 << modes) | ...));
}

// What a colour mode asks of the kernels. A quality mode (0 to 4) that no interpolation lists is refused.
struct Row
{
    uint8_t baseMode;
    Output output;
    uint8_t gradientModes, quadCentreModes;
    ColorStepWhen colorStep = ColorStepWhen::TablesMatter;
};

constexpr uint8_t kAll = Modes(0, 1, 2, 3, 4);

constexpr Row kRows[] = {
    {VY_CM_BGRA8_PACKED, Output::Bgr32, Modes(0, 2), Modes(1)},
    {VY_CM_BGR8_PACKED, Output::Bgr24, Modes(0, 2), Modes(1)},
    {VY_CM_BGR565_PACKED, Output::Bgr565, 0, kAll},
    {VY_CM_BGR5_PACKED, Output::Bgr555, 0, kAll},
    {VY_CM_MONO8, Output::Y8, Modes(0, 2, 4), Modes(1)},
    {VY_CM_UYVY_PACKED, Output::Uyvy, Modes(2), Modes(0, 1, 4)},
    {VY_SET_CM_UYVY_MONO, Output::UyvyGrey, Modes(2), Modes(0, 1, 4)},
    {GreyBgr5, Output::GreyBgr555, 0, kAll, ColorStepWhen::Never},
    {GreyBgr565, Output::GreyBgr565, 0, kAll, ColorStepWhen::Never},
    {GreyBgr8, Output::GreyBgr24, Modes(2), Modes(0, 1, 4), ColorStepWhen::WhiteBalanceOn},
    {GreyBgra8, Output::GreyBgr32, Modes(2), Modes(0, 1, 4), ColorStepWhen::WhiteBalanceOn},
    {VY_CM_CBYCRY_PACKED, Output::Uyvy, Modes(2), Modes(0, 1, 4)},
    {VY_CM_BGR10_PACKED, Output::Bgr10Packed, Modes(0, 2), Modes(1)},
    {VY_CM_MONO12, Output::Y12, Modes(0, 2, 4), Modes(1)},
    {VY_CM_MONO16, Output::Y16, Modes(0, 2, 4), Modes(1)},
    {VY_CM_BGR12_UNPACKED, Output::Bgr12, Modes(0, 2), Modes(1)},
    {VY_CM_BGRA12_UNPACKED, Output::Bgr12x4, Modes(0, 2), Modes(1)},
    {VY_CM_MONO10, Output::Y10, Modes(0, 2, 4), Modes(1)},
    {VY_CM_BGR10_UNPACKED, Output::Bgr10, Modes(0, 2), Modes(1)},
};

// The modes in fromCamerasAlone have no row, so ConvertBayerImage refuses them. They are listed so
// that the assertion below fails only for a mode that nobody has thought of.
constexpr bool IsKnown(uint32_t baseMode)
{
    constexpr uint32_t fromCamerasAlone[] = {VY_CM_SENSOR_RAW8,  VY_CM_SENSOR_RAW10, VY_CM_SENSOR_RAW12,
                                             VY_CM_SENSOR_RAW16, VY_CM_BGRY8_PACKED, VY_CM_JPEG};
    return std::ranges::count(kRows, baseMode, &Row::baseMode) != 0 ||
           std::ranges::count(fromCamerasAlone, baseMode) != 0;
}
static_assert(img::IsTrueForEachColorMode(IsKnown), "a color mode has no row for Bayer images");

bool WantsColorStep(const Row& row, const RenderParameters& parameters)
{
    switch (row.colorStep) {
    case ColorStepWhen::TablesMatter:
        return !parameters.tablesAreIdentity;
    case ColorStepWhen::WhiteBalanceOn:
        return parameters.whiteBalanceActive;
    case ColorStepWhen::Never:
        break;
    }
    return false;
}

// The gradient is tried first, then the centre of the quad. For BGR8 the masks are 5 and 2, so
// quality 1 gives QuadCentre, 2 gives Gradient, and 3 gives nothing.
std::optional<Demosaic> ChooseInterpolation(const Row& row, uint32_t quality, bool planar)
{
    if (row.gradientModes >> quality & 1)
        return Demosaic::Gradient;
    if (row.quadCentreModes >> quality & 1)
        return Demosaic::QuadCentre;
    // Rows that list quality 4 in a mask have returned already. Planar output has no such way out
    // and is refused at this quality.
    if (quality == 4 && row.baseMode <= VY_CM_BGR8_PACKED && !planar)
        return Demosaic::Nearest;
    return std::nullopt;
}

// Of finished words with three times 10 bits.
void CorrectBySecondOrder(const ConversionRequest& request, double gamma)
{
    // Both ends stay fixed, 0 at 0 and 1023 at 1023; the rest is cut, not rounded. With gamma 2,
    // entry 256 is 511.7 and becomes 511. Gamma must not be 0, which the caller checks.
    std::array<uint32_t, 1024> tone;
    for (int i = 0; i < 1024; ++i)
        tone[i] = uint32_t(std::pow(i / 1023.0, 1 / gamma) * 1023);
    // An odd last line stays out: of 1025 lines, 1024 are corrected.
    const int written = request.height() & ~1;
    ForEachBand(request, written, [&](int first, int end) {
        for (int y = first; y < end; ++y)
            GetUncappedLineKernels().correctBySecondOrder(
                TargetLine<uint32_t>(request, y, request.target.pitch), request.width(), tone.data());
    });
}

// This one only turns images upside down, and always measures them.
ChannelMeans RunNearest(Output output, bool colorStep, ConversionRequest request, RenderParameters parameters)
{
    // Request and parameters are copies, so these changes don't reach the caller.
    request.orientationFlags &= ~Mirrored;
    parameters.needColorStats = true;
    return RunKernel(output, Demosaic::Nearest, colorStep, request, parameters);
}

}

Converted ConvertBayerImage(const ConversionRequest& request, const RenderParameters& parameters)
{
    const Row* row = std::ranges::find(kRows, request.baseMode(), &Row::baseMode);
    if (row == std::end(kRows) || !HasSamplesFor(request))
        return {kInvalidParameter, {}};
    const bool planar = IsPlanar(request);
    if (planar && request.target.bitsPerPixel != 24)
        return {kBufferTooSmall, {}};
    const std::optional<Demosaic> demosaic =
        ChooseInterpolation(*row, parameters.bayerConversionMode, planar);
    if (!demosaic)
        return {kInvalidParameter, {}};

    // Planar output replaces only the kernel's output; interpolation and colour step still follow
    // the row of the colour mode.
    const Output output = planar ? Output::BgrPlanar : row->output;
    const bool colorStep = WantsColorStep(*row, parameters);
    if (demosaic == Demosaic::Nearest)
        return {kSuccess, RunNearest(output, colorStep, request, parameters)};
    const ChannelMeans means = RunKernel(output, *demosaic, colorStep, request, parameters);
    // Works in place on what the kernel has just written, so it must come after RunKernel. It is
    // left out when the colour step ran. The means were taken before it and don't include it.
    if (output == Output::Bgr10Packed && parameters.secondOrderGamma != 0 && !colorStep)
        CorrectBySecondOrder(request, parameters.secondOrderGamma);
    return {kSuccess, means};
}

}
