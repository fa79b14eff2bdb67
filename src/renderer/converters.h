// The ways from a prepared source image to the target, and the choice among them.
#pragma once

#include "img/pixel_types.h"
#include "renderer/conversion.h"

#include <algorithm>
#include <initializer_list>

namespace renderer {

Converted ConvertBayerImage(const ConversionRequest& request, const RenderParameters& parameters);
Converted CopyImage(const ConversionRequest& request,
                    const RenderParameters& parameters); // source is target format
Converted ConvertMonoImage(const ConversionRequest& request, const RenderParameters& parameters);
Converted ConvertYCbCrImage(const ConversionRequest& request, const RenderParameters& parameters);
Converted DecodeJpegImage(const ConversionRequest& request, const RenderParameters& parameters);

Converter ChooseConverter(const ConversionRequest& request); // null: no way between these formats

bool FillsTargetFromStart(const ConversionRequest& request); // wherever the area lies
int BytesPerTargetPixel(const ConversionRequest& request);   // 0: packed or unknown

inline bool IsAnyOf(uint32_t value, std::initializer_list<uint32_t> values)
{
    return std::ranges::find(values, value) != values.end();
}

using img::PixelType;
using enum img::PixelType;

inline bool IsRaw(uint32_t pixelType)
{
    return IsAnyOf(pixelType, {BayerRG8, BayerRG10, BayerRG12, BayerRG16, Raw8, Raw10, Raw12, Raw16});
}

inline int SampleBytes(uint32_t pixelType)
{
    return IsAnyOf(pixelType, {Mono8, BayerRG8, Raw8}) ? 1 : 2;
}

// Base modes that hold the sensor's samples as they are.
inline bool IsRawMode(uint32_t baseMode)
{
    return IsAnyOf(baseMode, {11, 27, 29, 33});
}

inline bool IsUyvy(uint32_t baseMode)
{
    return IsAnyOf(baseMode, {12, 13, 14, 23});
}

inline bool IsPlanar(const ConversionRequest& request)
{
    return request.baseMode() <= 1 && request.targetColorMode & Planar;
}

inline bool TakesEightBits(uint32_t baseMode)
{
    return baseMode < 25;
}

// The modes from 25 on are made of words: a source of bytes would be read past its end.
inline bool HasSamplesFor(const ConversionRequest& request)
{
    return TakesEightBits(request.baseMode()) || SampleBytes(request.sourcePixelType) == 2;
}

}
