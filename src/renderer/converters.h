// The ways from a prepared source image to the target, and the choice among them.
#pragma once

#include "renderer/conversion.h"

namespace renderer {

Converted ConvertBayerImage(const ConversionRequest& request, const RenderParameters& parameters);
Converted CopyImage(const ConversionRequest& request,
                    const RenderParameters& parameters); // source is target format
Converted ConvertMonoImage(const ConversionRequest& request, const RenderParameters& parameters);
Converted ConvertYCbCrImage(const ConversionRequest& request, const RenderParameters& parameters);
Converted DecodeJpegImage(const ConversionRequest& request, const RenderParameters& parameters);

Converter ChooseConverter(const ConversionRequest& request); // null: no way between these formats

int BytesPerTargetPixel(const ConversionRequest& request); // 0: packed or unknown

// Colour correction of finished 10-bit packed pixels, for cameras that ask for it.
void CorrectBySecondOrder(const ConversionRequest& request, double gamma);

// Rows of the pixel-type table.
enum PixelType : uint32_t
{
    Mono8 = 1,
    BayerRG8 = 5,
    BayerRG10 = 6,
    BayerRG12 = 7,
    Jpeg = 21,
    Raw10p32 = 22,
    BayerRG10p32 = 23,
    Raw16 = 24,
    BayerRG16 = 25,
    Raw8 = 28,
    Raw10 = 29,
    Raw12 = 30,
    YCbCr422 = 32
};

inline bool IsRaw(uint32_t pixelType)
{
    return (pixelType >= BayerRG8 && pixelType <= BayerRG12) || pixelType == Raw16 ||
           pixelType == BayerRG16 || (pixelType >= Raw8 && pixelType <= Raw12);
}

inline int SampleBytes(uint32_t pixelType)
{
    return pixelType == Mono8 || pixelType == BayerRG8 || pixelType == Raw8 ? 1 : 2;
}

// Base modes that hold the sensor's samples as they are.
inline bool IsRawMode(uint32_t baseMode)
{
    return baseMode == 11 || baseMode == 27 || baseMode == 29 || baseMode == 33;
}

}
