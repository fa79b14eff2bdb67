/*
 * Chooses the function that turns a prepared source image into the target's format, and answers
 * how that target lies in memory. ChooseConverter applies its rules in a fixed order: types that
 * need IPL, sources that already are what the target shall hold, then the class of the source. A
 * null result means that no converter fits.
 */
#include "renderer/converters.h"

#include "img/pixel_types.h"
#include "renderer/ipl_converter.h"

namespace renderer {
namespace {

// Whether the source already is what the target shall hold. So are colors that the camera has made.
bool IsPassThrough(uint32_t pixelType, uint32_t baseMode)
{
    switch (pixelType) {
    case Mono8:
        return baseMode == VY_CM_MONO8;
    case BayerRG8:
    case Raw8:
        return baseMode == VY_CM_SENSOR_RAW8;
    case BayerRG10:
    case Raw10:
        return baseMode == VY_CM_SENSOR_RAW10;
    case BayerRG12:
    case Raw12:
        return baseMode == VY_CM_SENSOR_RAW12;
    case Jpeg:
        return baseMode == VY_CM_JPEG;
    case BayerRG16:
        return baseMode == VY_CM_SENSOR_RAW16;
    case YCbCr422:
        return baseMode == VY_CM_CBYCRY_PACKED;
    default:
        return true;
    }
}

}

Converter ChooseConverter(const ConversionRequest& request)
{
    const uint32_t type = request.sourcePixelType, mode = request.baseMode();
    // Must come before IsPassThrough, which answers true for a type that its switch does not list
    // and would send it to CopyImage.
    if (NeedsIplForPixelType(type))
        return CanConvertByIpl(request) ? ConvertByIpl : nullptr;
    if (IsPassThrough(type, mode))
        return CopyImage;
    switch (request.sourceClass) {
    case SourceClass::Mono:
        if (!IsAnyOf(type, {Mono8, Raw8, Raw10, Raw12}))
            return nullptr;
        return IsAnyOf(mode, {VY_CM_MONO8, VY_CM_SENSOR_RAW8, VY_CM_MONO12, VY_CM_MONO16, VY_CM_MONO10})
                   ? CopyImage
                   : ConvertMonoImage;
    case SourceClass::Bayer:
        if (type == Jpeg)
            return nullptr; // far shorter than a mosaic
        if (mode == VY_CM_SENSOR_RAW8)
            return CopyImage;
        return IsAnyOf(mode, {VY_SET_CM_UYVY_BAYER, RawBgr5, RawBgr565, RawBgr8, RawBgra8})
                   ? ConvertMonoImage
                   : ConvertBayerImage;
    default:
        break;
    }
    // A JPEG target was served above as a copy, so what arrives here has to be decoded.
    if (type == Jpeg)
        return DecodeJpegImage;
    if (request.sourceClass != SourceClass::Other)
        return nullptr;
    return type == Mono8 || type == BayerRG8 ? ConvertBayerImage : ConvertYCbCrImage;
}

bool FillsTargetFromStart(const ConversionRequest& request)
{
    // ChooseConverter is asked again, so this answer follows each change of its rules.
    return IsPlanar(request) || request.sourcePixelType == Jpeg ||
           ChooseConverter(request) == ConvertYCbCrImage;
}

int BytesPerTargetPixel(const ConversionRequest& request)
{
    if (IsPlanar(request))
        return 3;
    uint8_t bytes = 0;
    // The length counts only if the lookup succeeds; otherwise the caller gets 0.
    return BytesPerPixelOfColorMode(uint16_t(request.baseMode()), &bytes) ? bytes : 0;
}

}
