#include "renderer/converters.h"

#include "img/pixel_types.h"
#include "renderer/ipl/converter.h"

namespace renderer {
namespace {

// Whether the source already is what the target shall hold. So are colors that the camera has made.
bool IsPassThrough(uint32_t pixelType, uint32_t baseMode)
{
    switch (pixelType) {
    case Mono8:
        return baseMode == 6;
    case BayerRG8:
    case Raw8:
        return baseMode == 11;
    case BayerRG10:
    case Raw10:
        return baseMode == 33;
    case BayerRG12:
    case Raw12:
        return baseMode == 27;
    case Jpeg:
        return baseMode == 32;
    case BayerRG16:
        return baseMode == 29;
    case YCbCr422:
        return baseMode == 23;
    default:
        return true;
    }
}

}

Converter ChooseConverter(const ConversionRequest& request)
{
    const uint32_t type = request.sourcePixelType, mode = request.baseMode();
    if (NeedsIplForPixelType(type))
        return CanConvertByIpl(request) ? ConvertByIpl : nullptr;
    if (IsPassThrough(type, mode))
        return CopyImage;
    switch (request.sourceClass) {
    case SourceClass::Mono:
        if (!IsAnyOf(type, {Mono8, Raw8, Raw10, Raw12}))
            return nullptr;
        return IsAnyOf(mode, {6, 11, 26, 28, 34}) ? CopyImage : ConvertMonoImage;
    case SourceClass::Bayer:
        if (type == Jpeg)
            return nullptr; // far shorter than a mosaic
        if (mode == 11)
            return CopyImage;
        return IsAnyOf(mode, {14, 16, 18, 20, 22}) ? ConvertMonoImage : ConvertBayerImage;
    default:
        break;
    }
    if (type == Jpeg)
        return DecodeJpegImage;
    if (request.sourceClass != SourceClass::Other)
        return nullptr;
    return type == Mono8 || type == BayerRG8 ? ConvertBayerImage : ConvertYCbCrImage;
}

bool FillsTargetFromStart(const ConversionRequest& request)
{
    return IsPlanar(request) || request.sourcePixelType == Jpeg ||
           ChooseConverter(request) == ConvertYCbCrImage;
}

int BytesPerTargetPixel(const ConversionRequest& request)
{
    if (IsUyvy(request.baseMode())) // the two grey kinds are no pixel types
        return 2;
    if (IsPlanar(request))
        return 3;
    uint8_t bytes = 0;
    return BytesPerPixelOfColorMode(uint16_t(request.baseMode()), &bytes) ? bytes : 0;
}

}
