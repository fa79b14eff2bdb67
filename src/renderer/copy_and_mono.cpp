#include "api/pixel_types.h"
#include "renderer/converters.h"
#include "renderer/target.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <span>

namespace renderer {
namespace {

bool IsUyvy(uint32_t baseMode)
{
    return (baseMode >= 12 && baseMode <= 14) || baseMode == 23;
}

// ---- Copy ----

// Pixels in reverse order. UYVY pairs share their chroma: (U, Y0, V, Y1) turns to (U, Y1, V, Y0).
void CopyMirrored(uint8_t* to, const uint8_t* from, int width, int bytesPerPixel, bool uyvy)
{
    if (uyvy) {
        for (int pair = 0; pair < width / 2; ++pair) {
            const uint8_t* source = from + 4 * (width / 2 - 1 - pair);
            const uint8_t pixels[4] = {source[0], source[3], source[2], source[1]};
            std::memcpy(to + 4 * pair, pixels, 4);
        }
        return;
    }
    for (int x = 0; x < width; ++x)
        std::memcpy(to + size_t(x) * bytesPerPixel, from + size_t(width - 1 - x) * bytesPerPixel,
                    bytesPerPixel);
}

void CopyLines(const ConversionRequest& request, int bytesPerPixel)
{
    ConversionRequest upright = request;
    upright.orientationFlags &= ~Mirrored;
    const Target<uint8_t> target(upright, bytesPerPixel);
    // Types that no converter reads may be shorter than the target's pixels.
    const int width = int(std::min<size_t>(request.width(), request.sourcePitch / bytesPerPixel));
    for (int y = 0; y < request.height(); ++y) {
        const uint8_t* source = request.sourceBuffer + y * request.sourcePitch;
        if (request.orientationFlags & Mirrored)
            CopyMirrored(target.Line(y), source, width, bytesPerPixel, IsUyvy(request.baseMode()));
        else
            std::memcpy(target.Line(y), source, size_t(width) * bytesPerPixel);
    }
}

template <class Sample, class Function>
void ForEachTargetLine(const ConversionRequest& request, Function function)
{
    for (int y = 0; y < request.height(); ++y) {
        auto* line = reinterpret_cast<Sample*>(request.target.address + size_t(y) * request.target.pitch);
        function(std::span(line, size_t(request.width())));
    }
}

// Of grey images as they were written.
template <class Sample>
ChannelMeans GreyMeans(const ConversionRequest& request, int bits)
{
    uint64_t sum = 0;
    ForEachTargetLine<Sample>(
        request, [&](std::span<Sample> line) { sum = std::accumulate(line.begin(), line.end(), sum); });
    return {.overall = double(sum >> (bits - 8)) / (double(request.width()) * request.height())};
}

// Of each colour's sites in the mosaic.
template <class Sample>
ChannelMeans MosaicMeans(const ConversionRequest& request, int bits)
{
    uint64_t sums[2][2] = {};
    for (int y = 0; y < request.height(); ++y) {
        const auto* line = reinterpret_cast<const Sample*>(request.sourceBuffer + y * request.sourcePitch);
        for (int x = 0; x < request.width(); ++x)
            sums[y & 1][x & 1] += line[x];
    }
    const double quarter = double(request.width()) * request.height() / 4 * (1 << (bits - 8));
    ChannelMeans means{.red = double(sums[0][0]) / quarter,
                       .green = double(sums[0][1] + sums[1][0]) / (2 * quarter),
                       .blue = double(sums[1][1]) / quarter};
    means.overall = (means.green + means.red + means.blue) / 3;
    return means;
}

int BitsOfSamples(uint32_t pixelType)
{
    switch (pixelType) {
    case BayerRG10:
    case Raw10:
        return 10;
    case BayerRG12:
    case Raw12:
        return 12;
    case BayerRG16:
    case Raw16:
        return 16;
    default:
        return 8;
    }
}

template <class Sample, class Tone>
Converted FinishSamples(const ConversionRequest& request, const RenderParameters& parameters,
                        const Tone& tone)
{
    const int bits = BitsOfSamples(request.sourcePixelType);
    if (IsRawMode(request.baseMode()))
        return {.means =
                    parameters.needBrightnessStats ? MosaicMeans<Sample>(request, bits) : ChannelMeans()};
    if (parameters.toneActive)
        ForEachTargetLine<Sample>(request, [&](std::span<Sample> line) {
            for (Sample& sample : line)
                sample = tone[std::min<size_t>(sample, tone.size() - 1)];
        });
    return {0, parameters.statistics() ? GreyMeans<Sample>(request, bits) : ChannelMeans()};
}

Converted CopyJpeg(const ConversionRequest& request)
{
    if (request.sourceDataSize > size_t(request.target.height) * request.target.pitch)
        return {518, {}};
    std::memcpy(request.target.address, request.sourceBuffer, request.sourceDataSize);
    return {};
}

// ---- Mono ----

// Grey with neutral chroma. Answers the mean.
double WriteUyvy(const ConversionRequest& request, const RenderParameters& parameters)
{
    const Target<uint8_t> target(request, 2);
    uint64_t sum = 0;
    for (int y = 0; y < request.height(); ++y) {
        const uint8_t* source = request.sourceBuffer + y * request.sourcePitch;
        uint8_t* pixel = target.Line(y);
        for (int x = 0; x < request.width(); ++x, pixel += target.step) {
            pixel[0] = 128;
            pixel[1] = parameters.tablesAreIdentity ? source[x] : parameters.tables->lumaRange8[source[x]];
            sum += pixel[1];
        }
    }
    return double(sum) / (double(request.width()) * request.height());
}

struct MonoRow
{
    uint8_t baseMode;
    Output output;
};

constexpr MonoRow kMonoRows[] = {
    {0, Output::Bgr32},        {1, Output::Bgr24},   {2, Output::Bgr565},   {3, Output::Bgr555},
    {15, Output::Bgr555},      {16, Output::Bgr555}, {17, Output::Bgr565},  {18, Output::Bgr565},
    {19, Output::Bgr24},       {20, Output::Bgr24},  {21, Output::Bgr32},   {22, Output::Bgr32},
    {25, Output::Bgr10Packed}, {30, Output::Bgr12},  {31, Output::Bgr12x4}, {35, Output::Bgr10},
};

}

int BytesPerTargetPixel(const ConversionRequest& request)
{
    if (IsUyvy(request.baseMode())) // the two grey kinds are no pixel types
        return 2;
    uint8_t bytes = 0;
    return BytesPerPixelOfColorMode(uint16_t(request.targetColorMode), &bytes) ? bytes : 0;
}

Converted CopyImage(const ConversionRequest& request, const RenderParameters& parameters)
{
    if (request.sourcePixelType == Jpeg)
        return CopyJpeg(request);

    const int bytes = BytesPerTargetPixel(request);
    if (bytes == 0)
        return {32, {}};
    CopyLines(request, bytes);
    if (!IsRaw(request.sourcePixelType))
        return {};

    switch (request.baseMode()) {
    case 6:
    case 11:
        return FinishSamples<uint8_t>(request, parameters, parameters.tables->lutGamma8[0]);
    case 33:
    case 34:
        return FinishSamples<uint16_t>(request, parameters, parameters.tables->lutGamma10[0]);
    case 26:
    case 27:
    case 28:
    case 29:
        return FinishSamples<uint16_t>(request, parameters, parameters.tables->lutGamma12[0]);
    default:
        return {};
    }
}

Converted ConvertMonoImage(const ConversionRequest& request, const RenderParameters& parameters)
{
    const bool bayer = request.sourceClass == SourceClass::Bayer; // raw samples, shown in grey
    if (IsUyvy(request.baseMode())) {
        const double mean = WriteUyvy(request, parameters);
        if (!parameters.statistics())
            return {};
        return {0, bayer ? MosaicMeans<uint8_t>(request, 8) : ChannelMeans{.overall = mean}};
    }

    const MonoRow* row = std::ranges::find(kMonoRows, request.baseMode(), &MonoRow::baseMode);
    if (row == std::end(kMonoRows))
        return {32, {}};
    const bool planar = row->baseMode <= 1 && request.targetColorMode & Planar;
    if (planar && request.target.bitsPerPixel != 24)
        return {518, {}};
    const ChannelMeans means = RunKernel(planar ? Output::BgrPlanar : row->output, Demosaic::Grey,
                                         parameters.toneActive, request, parameters);
    return {0, {.overall = means.overall}};
}

}
