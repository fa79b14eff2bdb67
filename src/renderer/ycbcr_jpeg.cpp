#include "api/return_codes.h"
#include "files/image_file.h"
#include "renderer/converters.h"

#include <algorithm>
#include <span>

namespace renderer {
namespace {

constexpr int32_t kFailure = -1, kBadFrame = 548;

// 4:2:2 to blue, green, red, in 1/65536. Luma from 1 to 254 is stretched over the whole range.
class YCbCr
{
public:
    YCbCr()
    {
        for (int i = 0; i < 256; ++i)
            m_luma[i] = int32_t(i * 255.0 / 253.0 - 255.0 / 253.0) * 65536;
    }

    void ToBgr(uint8_t* pixel, int luma, int cb, int cr) const
    {
        const int32_t grey = m_luma[luma];
        cb -= 128;
        cr -= 128;
        auto code = [](int32_t value) { return uint8_t(std::clamp(value >> 16, 0, 255)); };
        pixel[0] = code(grey + 113508 * cb);
        pixel[1] = code(grey - 45744 * cr - 22020 * cb);
        pixel[2] = code(grey + 89849 * cr);
    }

private:
    int32_t m_luma[256];
};

// Two pixels share their chroma: Cb Y0 Cr Y1. Where luma comes first, the line begins within a pair, as Y0 Cr
// Y1, and borrows the Cb of the next one.
void ConvertLine(const YCbCr& colors, const uint8_t* source, uint8_t* target, int width, int bytesPerPixel,
                 bool lumaFirst)
{
    for (int x = 0; x < width; x += 2) {
        const bool borrows = x == 0 && lumaFirst, isWhole = x + 1 < width;
        const uint8_t* luma = borrows ? source : source + 1;
        const int cb = borrows ? source[3] : source[0], cr = isWhole || x == 0 ? luma[1] : luma[-3];
        for (int i = 0; i < (isWhole ? 2 : 1); ++i, target += bytesPerPixel) {
            colors.ToBgr(target, luma[2 * i], cb, cr);
            if (bytesPerPixel == 4)
                target[3] = 0;
        }
        source += borrows ? 3 : 4;
    }
}

void ApplyColorTables(const ConversionRequest& request, const RenderParameters& parameters)
{
    if (parameters.tablesAreIdentity)
        return;
    const auto& shares = parameters.tables->ccTable8;
    const int bytesPerPixel = request.baseMode() == 0 ? 4 : 3;
#pragma omp parallel for schedule(runtime) if (request.useOpenMp)
    for (int y = 0; y < request.height(); ++y) {
        uint8_t* pixel = request.target.address + size_t(y) * request.target.pitch;
        for (int x = 0; x < request.width(); ++x, pixel += bytesPerPixel) {
            const int color[3] = {pixel[2] + kTable8Offset, pixel[1] + kTable8Offset,
                                  pixel[0] + kTable8Offset};
            for (int output = 0; output < 3; ++output) {
                const int sum = shares[3 * output][color[0]] + shares[3 * output + 1][color[1]] +
                                shares[3 * output + 2][color[2]];
                pixel[2 - output] = uint8_t(std::clamp(sum, 0, 255));
            }
        }
    }
}

}

Converted ConvertYCbCrImage(const ConversionRequest& request, const RenderParameters& parameters)
{
    if (request.baseMode() > 1)
        return {kFailure, {}};
    static const YCbCr colors;
    const int bytesPerPixel = request.baseMode() == 0 ? 4 : 3;
#pragma omp parallel for schedule(runtime) if (request.useOpenMp)
    for (int y = 0; y < request.height(); ++y)
        ConvertLine(colors, request.sourceBuffer + y * request.sourcePitch,
                    request.target.address + size_t(y) * request.target.pitch, request.width(), bytesPerPixel,
                    request.lumaFirst);
    ApplyColorTables(request, parameters);
    return {};
}

Converted DecodeJpegImage(const ConversionRequest& request, const RenderParameters& parameters)
{
    if (request.baseMode() > 1 && request.baseMode() != 23)
        return {kFailure, {}};
    const std::span<const uint8_t> frame(request.sourceBuffer, request.sourceDataSize);
    constexpr uint8_t begin[] = {0xFF, 0xD8}, end[] = {0xFF, 0xD9};
    if (frame.size() < 4 || !std::ranges::equal(frame.first(2), begin) ||
        !std::ranges::equal(frame.last(2), end))
        return {kBadFrame, {}};
    if (const int32_t code = NtStatusToErrorCode(Decompress(frame, request.target, request.baseMode())))
        return {code, {}};
    if (request.baseMode() != 23)
        ApplyColorTables(request, parameters);
    return {};
}

}
