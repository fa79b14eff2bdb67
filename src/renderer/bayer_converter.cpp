#include "renderer/converters.h"

#include <algorithm>

namespace renderer {
namespace {

enum class ColorStepWhen : uint8_t
{
    TablesMatter,
    WhiteBalanceOn,
    Never
};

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
    {0, Output::Bgr32, Modes(0, 2), Modes(1)},
    {1, Output::Bgr24, Modes(0, 2), Modes(1)},
    {2, Output::Bgr565, 0, kAll},
    {3, Output::Bgr555, 0, kAll},
    {6, Output::Y8, Modes(0, 2, 4), Modes(1)},
    {12, Output::Uyvy, Modes(2), Modes(0, 1, 4)},
    {13, Output::UyvyGrey, Modes(2), Modes(0, 1, 4)},
    {15, Output::GreyBgr555, 0, kAll, ColorStepWhen::Never},
    {17, Output::GreyBgr565, 0, kAll, ColorStepWhen::Never},
    {19, Output::GreyBgr24, Modes(2), Modes(0, 1, 4), ColorStepWhen::WhiteBalanceOn},
    {21, Output::GreyBgr32, Modes(2), Modes(0, 1, 4), ColorStepWhen::WhiteBalanceOn},
    {23, Output::Uyvy, Modes(2), Modes(0, 1, 4)},
    {25, Output::Bgr10Packed, Modes(0, 2), Modes(1)},
    {26, Output::Y12, Modes(0, 2, 4), Modes(1)},
    {28, Output::Y16, Modes(0, 2, 4), Modes(1)},
    {30, Output::Bgr12, Modes(0, 2), Modes(1)},
    {31, Output::Bgr12x4, Modes(0, 2), Modes(1)},
    {34, Output::Y10, Modes(0, 2, 4), Modes(1)},
    {35, Output::Bgr10, Modes(0, 2), Modes(1)},
};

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

}

Converted ConvertBayerImage(const ConversionRequest& request, const RenderParameters& parameters)
{
    const Row* row = std::ranges::find(kRows, request.baseMode(), &Row::baseMode);
    if (row == std::end(kRows))
        return {32, {}};

    const bool planar = row->baseMode <= 1 && request.targetColorMode & Planar;
    if (planar && request.target.bitsPerPixel != 24)
        return {518, {}};

    Demosaic demosaic;
    const uint32_t mode = parameters.bayerConversionMode;
    if (row->gradientModes >> mode & 1)
        demosaic = Demosaic::Gradient;
    else if (row->quadCentreModes >> mode & 1)
        demosaic = Demosaic::QuadCentre;
    else if (row->baseMode <= 1 && !planar && mode == 4)
        demosaic = Demosaic::Nearest;
    else
        return {32, {}};

    ConversionRequest upright = request;
    if (demosaic == Demosaic::Nearest)
        upright.orientationFlags &= ~Mirrored; // this mode only turns images upside down
    const bool colorStep = WantsColorStep(*row, parameters);
    const ChannelMeans means =
        RunKernel(planar ? Output::BgrPlanar : row->output, demosaic, colorStep, upright, parameters);
    if (row->output == Output::Bgr10Packed && parameters.secondOrderGamma != 0 && !colorStep)
        CorrectBySecondOrder(request, parameters.secondOrderGamma);
    return {0, means};
}

}
