// The ways from a prepared source image to the target, and the choice among them.
#pragma once

#include "img/color_mode_groups.h"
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

void FillSixteenBits(const ConversionRequest& request); // of a target that holds grey of 12

Converter ChooseConverter(const ConversionRequest& request); // null: no way between these formats

// Of the codes VY_CONVERTER_...: 0 stands for the usual one, and those above 63 are taken on trust.
constexpr bool MayLibraryConvertBy(uint32_t code)
{
    const bool isOneBit = (code & (code - 1)) == 0;
    return code > 63 || (isOneBit && code != VY_CONVERTER_CAMERA);
}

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

using camera::IsSensorRawMode;

inline bool IsUyvy(uint32_t baseMode)
{
    return img::SamplesOf(baseMode) == img::Samples::Uyvy;
}

inline bool IsPlanar(const ConversionRequest& request)
{
    return request.baseMode() <= VY_CM_BGR8_PACKED && request.targetColorMode & Planar;
}

inline bool TakesEightBits(uint32_t baseMode)
{
    return img::SourceBits(baseMode) == 8;
}

// The others are made of words: a source of bytes would be read past its end.
inline bool HasSamplesFor(const ConversionRequest& request)
{
    return TakesEightBits(request.baseMode()) || SampleBytes(request.sourcePixelType) == 2;
}

}
