/*
 * Converts images with the IPL library. CanConvertByIpl tells whether library and formats are
 * there, then ConvertByIpl either copies a sensor mosaic or goes through ConvertColors. That wraps
 * the source as a library image, converts it, applies mirroring, gamma and colour correction in
 * place, measures the channels and delivers the lines to the target. Library objects live for one
 * call only, and errors of the colour path come back as a status, not as an exception.
 */
#include "renderer/ipl_converter.h"

#include "base/errors.h"
#include "img/pixel_format.h"
#include "img/pixel_types.h"
#include "renderer/converters.h"
#include "renderer/lines.h"
#include "zent/ipl/library.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace renderer {
namespace {

using namespace zent;
using ipl::IplLibrary;
namespace pfnc = img::pfnc;

// The colour mode in which the library is to write, for those of BGR images that show grey.
struct Target
{
    uint16_t colorMode;
    bool grey;
};

// The special modes lie in a row, two for each entry of the list, so halving the distance finds
// it: GreyBgr5 + 5 gives index 2, BGR8. This relies on the order of their numbers.
Target TargetOf(const ConversionRequest& request)
{
    constexpr uint16_t modes[]{VY_CM_BGR5_PACKED, VY_CM_BGR565_PACKED, VY_CM_BGR8_PACKED, VY_CM_BGRA8_PACKED};
    const uint32_t mode = request.targetColorMode;
    if (mode < GreyBgr5 || mode > RawBgra8)
        return {uint16_t(mode), false};
    return {modes[(mode - GreyBgr5) / 2], true};
}

// Returns 0 if the colour mode has no matching format; CanConvertByIpl takes that as a refusal.
uint32_t PixelFormatOfTarget(const ConversionRequest& request)
{
    const uint16_t mode = TargetOf(request).colorMode;
    switch (mode) {    // without a number of their own, but with the samples of these
    case VY_CM_MONO16: // then widened
        return pfnc::Mono12;
    case VY_CM_BGRA12_UNPACKED:
        return pfnc::BGRa12;
    case VY_CM_RGBA12_UNPACKED:
        return pfnc::RGBa12;
    default:
        break;
    }
    uint32_t pixelType = 0;
    return PixelTypeIndexOfColorMode(mode, true, &pixelType)
               ? ipl::PixelFormatOf(pixelType, request.sourceClass)
               : 0;
}

// The mosaic stays as it is: nothing for the library to do but a copy.
Converted CopyRaw(ConversionRequest request, const RenderParameters& parameters)
{
    // Packed types have no whole number of bytes for a pixel and are refused, as is a source whose
    // samples differ in size from those of the target.
    uint8_t bytes = 0;
    if (!PixelTypeBytesPerPixel(request.sourcePixelType, &bytes) || bytes != BytesPerTargetPixel(request))
        return {kNotSupported, {}};
    // The request is a copy, so its type can be relabelled as raw of the target's depth. The
    // samples themselves stay unchanged.
    request.sourcePixelType = bytes == 1 ? Raw8 : request.baseMode() == VY_CM_SENSOR_RAW10 ? Raw10 : Raw12;
    return CopyImage(request, parameters);
}

// ---- Steps on the converted image. One that fails is left out.

void ApplyIplGamma(ZENT_IPL_IMAGE* image, double gamma)
{
    const ipl::GammaCorrector corrector(Get<&IplLibrary::GammaCorrector_Construct>());
    const float least = Get<&IplLibrary::GammaCorrector_GetGammaCorrectionMin>(corrector.get());
    const float greatest = Get<&IplLibrary::GammaCorrector_GetGammaCorrectionMax>(corrector.get());
    // Brings the gamma into the range that the library reports, so that an extreme setting gives
    // the nearest possible correction instead of an error.
    const float value = std::max(least, std::min(greatest, float(gamma)));
    Call<&IplLibrary::GammaCorrector_SetGammaCorrectionValue>(corrector.get(), &value);
    Call<&IplLibrary::GammaCorrector_ProcessInPlace>(corrector.get(), image);
}

void ApplyIplColorCorrection(ZENT_IPL_IMAGE* image, uint32_t pixelFormat, const std::array<float, 9>& matrix)
{
    const ipl::ColorCorrector corrector(Get<&IplLibrary::ColorCorrector_Construct>());
    // An unsupported format leaves the image uncorrected without an error.
    if (!Get<&IplLibrary::ColorCorrector_GetIsPixelFormatSupported>(corrector.get(), pixelFormat))
        return;
    Call<&IplLibrary::ColorCorrector_SetColorCorrectionFactors>(corrector.get(), matrix.data());
    Call<&IplLibrary::ColorCorrector_ProcessInPlace>(corrector.get(), image);
}

// ConvertColors calls this outside Attempt, so a failure here ends the conversion, unlike one of
// gamma or colour correction. With both flags set, a single call does both directions.
void ApplyIplMirror(ZENT_IPL_IMAGE* image, uint32_t orientation)
{
    if (!(orientation & (Mirrored | BottomUp)))
        return;
    const ipl::ImageTransformer transformer(Get<&IplLibrary::ImageTransformer_Construct>());
    if (!(orientation & BottomUp))
        Call<&IplLibrary::ImageTransformer_MirrorLeftRightInPlace>(transformer.get(), image);
    else if (!(orientation & Mirrored))
        Call<&IplLibrary::ImageTransformer_MirrorUpDownInPlace>(transformer.get(), image);
    else
        Call<&IplLibrary::ImageTransformer_MirrorUpDownLeftRightInPlace>(transformer.get(), image);
}

// The channels of an image: the number of the red one (0 or 2) if there are three, and their depth.
struct ChannelLayout
{
    uint32_t pixelFormat;
    size_t red;
    int bits;
};

// Mono8 needs no entry: formats not found are measured with scale 1, which suits 8 bits, and a
// single channel needs no order of colours.
constexpr ChannelLayout kChannelLayouts[]{
    {pfnc::RGB8, 0, 8},    {pfnc::RGBa8, 0, 8},   {pfnc::RGB10, 0, 10},  {pfnc::RGB12, 0, 12},
    {pfnc::RGBa10, 0, 10}, {pfnc::RGBa12, 0, 12}, {pfnc::BGR8, 2, 8},    {pfnc::BGRa8, 2, 8},
    {pfnc::BGR10, 2, 10},  {pfnc::BGR12, 2, 12},  {pfnc::BGRa10, 2, 10}, {pfnc::BGRa12, 2, 12},
    {pfnc::Mono10, 0, 10}, {pfnc::Mono12, 0, 12},
};

ChannelMeans ComputeIplChannelMeans(ZENT_IPL_IMAGE* image, uint32_t pixelFormat)
{
    const ChannelLayout* layout =
        std::ranges::find(kChannelLayouts, pixelFormat, &ChannelLayout::pixelFormat);
    const bool isKnown = layout != std::end(kChannelLayouts);
    // Brings the means to the scale of 8 bits: at 12 bits the sum is divided by 16, so a mean of
    // 2048 is reported as 128.
    const double scale = isKnown ? 1.0 / (1 << (layout->bits - 8)) : 1.0;
    const ipl::Histogram histogram(Get<&IplLibrary::Histogram_Construct>(image));
    // An empty channel counts as 0, which avoids a division by zero.
    const auto mean = [&](size_t channel) {
        const uint64_t count = Get<&IplLibrary::Histogram_GetPixelCountForChannel>(histogram.get(), channel);
        const uint64_t sum = Get<&IplLibrary::Histogram_GetPixelSumForChannel>(histogram.get(), channel);
        return count ? double(sum) / double(count) * scale : 0.0;
    };
    ChannelMeans means;
    const size_t channels = Get<&IplLibrary::Histogram_GetNumChannels>(histogram.get());
    if (channels == 1) {
        means.overall = mean(0);
    } else if (channels >= 3) {
        // Red is channel 0 or 2, and blue is the other of the two, hence 2 - red. For an unknown
        // order the three means are taken from channel 0. The layout may only be read if it is
        // known, as it otherwise points past the end.
        means.red = mean(isKnown ? layout->red : 0);
        means.green = mean(isKnown ? 1 : 0);
        means.blue = mean(isKnown ? 2 - layout->red : 0);
        means.overall = (means.red + means.green + means.blue) / 3;
    }
    return means;
}

// ---- The conversion

// The library knows no gaps between lines, which image memories of applications may have.
std::vector<uint8_t> CopyWithoutGaps(const ConversionRequest& request)
{
    uint8_t bytes = 0;
    const bool isPacked = !PixelTypeBytesPerPixel(request.sourcePixelType, &bytes);
    const size_t lineBytes = size_t(request.width()) * bytes;
    // An empty result means that the source buffer can be used as it is. Packed types also end
    // here, since they have no line length in whole bytes to copy by.
    if (isPacked || request.sourcePitch == lineBytes)
        return {};
    std::vector<uint8_t> copy(lineBytes * request.height());
    for (int y = 0; y < request.height(); ++y)
        std::memcpy(&copy[y * lineBytes], SourceLine<uint8_t>(request, y), lineBytes);
    return copy;
}

Converted ConvertColors(const ConversionRequest& request, const RenderParameters& parameters)
{
    const uint32_t width = request.width(), height = request.height();
    const uint32_t mode = IsAnyOf(parameters.bayerConversionMode, {1, 2})
                              ? ZENT_IPL_CONVERSION_MODE_HIGH_QUALITY
                              : ZENT_IPL_CONVERSION_MODE_FAST;
    const uint32_t pixelFormat = PixelFormatOfTarget(request);
    const size_t lineBytes = ipl::StorageSize(pixelFormat, width), size = lineBytes * height;

    // Declared before the source image, which may point into it, so that it is destroyed after
    // that image.
    std::vector<uint8_t> copy = CopyWithoutGaps(request);
    ipl::Image source = ipl::ImageOver(ipl::PixelFormatOf(request.sourcePixelType, request.sourceClass),
                                       copy.empty() ? request.sourceBuffer : copy.data(), width, height);
    // Passing through Mono8 removes the colour, so the channels of the BGR target come out grey.
    // It also reduces deeper sources to 8 bits.
    if (TargetOf(request).grey)
        source = ipl::Image(Get<&IplLibrary::Image_ConvertTo>(source.get(), uint32_t{pfnc::Mono8}, mode));

    // If the target has no gaps, the library writes straight into it, and the steps below then
    // work on the target memory itself. A BGR8 line of 100 pixels takes 300 bytes: a pitch of 300
    // is direct, one of 304 needs the copy at the end.
    const bool isDirect = lineBytes == size_t(request.target.pitch);
    const ipl::Image image(
        isDirect ? Get<&IplLibrary::Image_ConvertToBuffer>(
                       source.get(), pixelFormat, static_cast<void*>(request.target.address), size, mode)
                 : Get<&IplLibrary::Image_ConvertTo>(source.get(), pixelFormat, mode));

    // The order shapes the result: gamma isn't linear, so swapping it with the colour correction
    // would change colours. The means come last and describe the corrected image.
    ApplyIplMirror(image.get(), request.orientationFlags);
    if (parameters.gamma != 1.0)
        Attempt([&] { ApplyIplGamma(image.get(), parameters.gamma); });
    if (parameters.colorCorrectionActive)
        Attempt([&] { ApplyIplColorCorrection(image.get(), pixelFormat, parameters.tables->ccMatrixFloat); });
    Converted converted;
    if (parameters.statistics())
        Attempt([&] { converted.means = ComputeIplChannelMeans(image.get(), pixelFormat); });

    // Only now is the library's own image finished, so its lines are moved into the target at the
    // target's pitch.
    if (!isDirect) {
        const auto* from = static_cast<const uint8_t*>(Get<&IplLibrary::Image_GetData>(image.get()));
        for (uint32_t y = 0; y < height; ++y)
            std::memcpy(request.target.address + y * size_t(request.target.pitch), from + y * lineBytes,
                        lineBytes);
    }
    // The library delivered 12 bit samples for this mode. They are widened in the target, so this
    // has to follow the copy, and the means above still refer to 12 bits.
    if (request.targetColorMode == VY_CM_MONO16)
        FillSixteenBits(request);
    return converted;
}

}

// Tests a range of numbers, so a pixel type inserted between these two is included automatically.
bool NeedsIplForPixelType(uint32_t pixelType)
{
    return pixelType >= img::BayerRG10p && pixelType <= img::Mono12g24;
}

// Asks for the library first, then for a format on both sides, where 0 stands for none.
bool CanConvertByIpl(const ConversionRequest& request)
{
    return ipl::IsIplAvailable() && ipl::PixelFormatOf(request.sourcePixelType, request.sourceClass) &&
           PixelFormatOfTarget(request);
}

Converted ConvertByIpl(const ConversionRequest& request, const RenderParameters& parameters)
{
    // The raw path makes no library call for the conversion and reports an unsuitable request by
    // its status, so it stays outside the try block.
    if (IsSensorRawMode(request.baseMode()))
        return CopyRaw(request, parameters);
    try {
        return ConvertColors(request, parameters);
    } catch (const std::exception&) {
        // The target may already be partly written at this point, as a direct conversion works in
        // its memory.
        TellSlip();
        return {kCannotConvertImage, {}};
    }
}

}
