// Sources that have their colours already. They fill the target from its start, upright, blue first.
#include "base/errors.h"
#include "pictures/image_file.h"
#include "renderer/converters.h"
#include "renderer/lines.h"

#include <algorithm>
#include <cstring>
#include <emmintrin.h>
#include <span>

namespace renderer {
namespace {

int BytesPerPixel(const ConversionRequest& request)
{
    return request.baseMode() == VY_CM_BGRA8_PACKED ? 4 : 3;
}

uint8_t* UprightLine(const ConversionRequest& request, int y)
{
    return request.target.address + size_t(y) * request.target.pitch;
}

// Two pixels share their chroma: Cb Y0 Cr Y1. Where luma comes first, the line begins within a pair, as Y0 Cr
// Y1, and borrows the Cb of the next one. A last pixel without a partner borrows the Cr before it.
void ConvertLine(const ConversionRequest& request, int y)
{
    const int bytes = BytesPerPixel(request);
    const auto convert = bytes == 4 ? GetLineKernels().yCbCrToBgr32 : GetLineKernels().yCbCrToBgr24;
    const uint8_t* source = SourceLine<uint8_t>(request, y);
    uint8_t* target = UprightLine(request, y);
    int pairs = request.width() / 2;
    if (request.lumaFirst && pairs > 0) {
        const uint8_t first[4] = {source[3], source[0], source[1], source[2]};
        convert(target, first, 1);
        source += 3;
        target += 2 * bytes;
        --pairs;
    }
    convert(target, source, pairs);
    if (request.width() % 2) {
        const uint8_t* rest = source + 4 * pairs;
        const uint8_t last[4] = {rest[0], rest[1], request.width() > 1 ? rest[-2] : uint8_t(128), 0};
        uint8_t pixels[8];
        convert(pixels, last, 1);
        std::memcpy(target + 2 * pairs * bytes, pixels, bytes);
    }
}

// Tone curve and colour correction on a finished line.
void ApplyColorTablesBGR8(const ConversionRequest& request, const RenderParameters& parameters, int y)
{
    if (parameters.tablesAreIdentity)
        return;
    const auto& [red, green, blue] = parameters.tables->colorShares8;
    const int bytes = BytesPerPixel(request);
    uint8_t* pixel = UprightLine(request, y);
    for (const uint8_t* end = pixel + size_t(request.width()) * bytes; pixel != end; pixel += bytes) {
        const uint64_t sum =
            blue[pixel[0] + kTable8Offset] + green[pixel[1] + kTable8Offset] + red[pixel[2] + kTable8Offset];
        const __m128i words = _mm_cvtsi64_si128(int64_t(sum)) ^ _mm_set1_epi16(int16_t(kShareBias));
        const int limited = _mm_cvtsi128_si32(_mm_packus_epi16(words, words));
        std::memcpy(pixel, &limited, 3);
    }
}

}

Converted ConvertYCbCrImage(const ConversionRequest& request, const RenderParameters& parameters)
{
    if (request.baseMode() > VY_CM_BGR8_PACKED)
        return {kFailure, {}};
    ForEachLine(request, [&](int y) {
        ConvertLine(request, y);
        ApplyColorTablesBGR8(request, parameters, y);
    });
    return {};
}

Converted DecodeJpegImage(const ConversionRequest& request, const RenderParameters& parameters)
{
    if (request.baseMode() > VY_CM_BGR8_PACKED && request.baseMode() != VY_CM_CBYCRY_PACKED)
        return {kFailure, {}};
    const std::span<const uint8_t> frame(request.sourceBuffer, request.sourceDataSize);
    constexpr uint8_t begin[] = {0xFF, 0xD8}, end[] = {0xFF, 0xD9};
    if (frame.size() < 4 || !std::ranges::equal(frame.first(2), begin) ||
        !std::ranges::equal(frame.last(2), end))
        return {kCannotConvertImage, {}};
    if (const int32_t code = NtStatusToErrorCode(Decompress(frame, request.target, request.baseMode())))
        return {code, {}};
    if (request.baseMode() != VY_CM_CBYCRY_PACKED)
        ForEachLine(request, [&](int y) { ApplyColorTablesBGR8(request, parameters, y); });
    return {};
}

}
