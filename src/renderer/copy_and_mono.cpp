// Sources that need no interpolation: copies, and grey images.
#include "base/errors.h"
#include "img/pixel_type_table.h"
#include "renderer/converters.h"
#include "renderer/lines.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

namespace renderer {
namespace {

// ---- Copy ----

template <int bytes>
void MirrorPixels(uint8_t* to, const uint8_t* from, size_t width)
{
    for (size_t x = 0; x < width; ++x)
        std::memcpy(to + x * bytes, from + (width - 1 - x) * bytes, bytes);
}

// Pairs share their chroma: (U, Y0, V, Y1) turns to (U, Y1, V, Y0).
void MirrorUyvy(uint8_t* to, const uint8_t* from, size_t width)
{
    for (size_t pair = 0; pair < width / 2; ++pair) {
        uint32_t word;
        std::memcpy(&word, from + 4 * (width / 2 - 1 - pair), sizeof word);
        // Read as a little-endian word, U and V are bytes 0 and 2 and stay under the first mask.
        // Turning the word by 16 bits swaps the two Y bytes, which the second mask picks.
        word = (word & 0x00FF00FF) | (std::rotl(word, 16) & 0xFF00FF00);
        std::memcpy(to + 4 * pair, &word, sizeof word);
    }
}

// A line that begins with brightness lacks its first chroma sample: it takes that of the next pair.
void AlignPairs(std::vector<uint8_t>& to, const uint8_t* from)
{
    // Reading from[3] needs four bytes, and for an empty line the count size() - 1 would wrap
    // around.
    if (to.size() < 4)
        return;
    // Y0 V0 Y1 U1 Y2 V1 becomes U1 Y0 V0 Y1 U1 Y2: everything moves up by one byte, and the last
    // byte of the source line drops out.
    to[0] = from[3];
    std::copy_n(from, to.size() - 1, to.begin() + 1);
}

// Copies line by line without looking at sample values, and returns no means. Each line is cut to
// the bytes that the source really has, so a short source leaves the rest of the target as it was.
Converted CopyLines(const ConversionRequest& request)
{
    constexpr decltype(&MirrorUyvy) mirrors[] = {MirrorPixels<1>, MirrorPixels<2>, MirrorPixels<3>,
                                                 MirrorPixels<4>, MirrorPixels<5>, MirrorPixels<6>,
                                                 MirrorPixels<7>, MirrorPixels<8>};
    const size_t bytes = BytesPerTargetPixel(request);
    // The table of mirrors ends at eight bytes, and a size of 0 would divide by zero below.
    if (bytes == 0 || bytes > std::size(mirrors))
        return {kInvalidParameter, {}};
    // UYVY has two bytes per pixel too, but moving them as whole pixels would exchange U and V, so
    // it needs a mirror of its own.
    const auto mirror = IsUyvy(request.baseMode()) ? MirrorUyvy : mirrors[bytes - 1];

    std::vector<uint8_t> aligned;
    for (int y = 0; y < request.height(); ++y) {
        // Types that no converter reads may be shorter than the target's pixels.
        const size_t begin = std::min(y * request.sourcePitch, request.sourceDataSize);
        const size_t length = std::min(request.sourcePitch, request.sourceDataSize - begin);
        const size_t width = std::min<size_t>(request.width(), length / bytes);
        const uint8_t* source = SourceLine<uint8_t>(request, y);
        if (request.lumaFirst && IsUyvy(request.baseMode())) {
            // The shifted line lives in this buffer until the next line replaces it, so the source
            // itself is not changed.
            aligned.resize(width * bytes);
            AlignPairs(aligned, source);
            source = aligned.data();
        }
        uint8_t* target = TargetLine<uint8_t>(request, y, request.target.pitch);
        if (request.orientationFlags & Mirrored)
            mirror(target, source, width);
        else
            std::memcpy(target, source, width * bytes);
    }
    return {};
}

Converted CopyJpeg(const ConversionRequest& request)
{
    // The file is copied as one run of bytes, so only the whole capacity of the target counts;
    // width and orientation play no part.
    if (request.sourceDataSize > size_t(request.target.height) * request.target.pitch)
        return {kBufferTooSmall, {}};
    std::memcpy(request.target.address, request.sourceBuffer, request.sourceDataSize);
    return {};
}

// Of each colour's sites in the mosaic, whole cells only. "Rounded" takes a sum or a count to the precision
// wanted.
template <class Rounded>
ChannelMeans MosaicMeans(const ConversionRequest& request, int bits)
{
    const auto sumCells = bits == 8 ? GetLineKernels().sumCellsOfBytes : GetLineKernels().sumCellsOfWords;
    uint64_t sums[3] = {};
    // A cell takes two lines; with an odd height the last line has no partner and is left out.
    for (int y = 0; y + 1 < request.height(); y += 2)
        sumCells(SourceLine<uint8_t>(request, y), SourceLine<uint8_t>(request, y + 1), request.width() / 2,
                 bits - 8, sums);
    // A cell of four pixels has one red, two green and one blue site, hence the factors 4, 2 and
    // 4. In an image of 4 by 2 with red samples 100 and 140, the mean is 240 * 4 / 8 = 120.
    const double pixels = Rounded(double(request.width()) * request.height());
    ChannelMeans means{.red = Rounded(sums[0]) * 4.0 / pixels,
                       .green = Rounded(sums[1]) * 2.0 / pixels,
                       .blue = Rounded(sums[2]) * 4.0 / pixels};
    // The three colours count alike here; this is not a weighted brightness.
    means.overall = (means.green + means.red + means.blue) / 3;
    return means;
}

// Ties a color mode of single samples to the kernel output that writes it.
struct SampleRow
{
    uint8_t baseMode;
    Output output;
    // Also decides how MosaicMeans adds up: 8 takes the kernel for bytes, more takes the one for
    // words.
    int bits;
};

// Grey and raw modes of the same depth share an output. CopySamples tells them apart with
// IsSensorRawMode.
constexpr SampleRow kSampleRows[] = {
    {VY_CM_MONO8, Output::Y8, 8},    {VY_CM_SENSOR_RAW8, Output::Y8, 8},
    {VY_CM_MONO10, Output::Y10, 10}, {VY_CM_SENSOR_RAW10, Output::Y10, 10},
    {VY_CM_MONO12, Output::Y12, 12}, {VY_CM_SENSOR_RAW12, Output::Y12, 12},
    {VY_CM_MONO16, Output::Y16, 16}, {VY_CM_SENSOR_RAW16, Output::Y16, 16},
};

// Raw samples to a grey or a raw image.
Converted CopySamples(const ConversionRequest& request, RenderParameters parameters, const SampleRow& row)
{
    if (!HasSamplesFor(request))
        return {kInvalidParameter, {}};
    // Samples of 12 bits are first written as they are, then stretched in place by
    // FillSixteenBits.
    const bool widens = row.baseMode == VY_CM_MONO16 && request.sourcePixelType == Raw12;
    const Output output = widens ? Output::Y12 : row.output;
    const bool isRaw = IsSensorRawMode(row.baseMode);
    // Has to be read before the parameters are reset below, which also clears the wish for
    // statistics.
    const bool wantsMosaicMeans = isRaw && parameters.needBrightnessStats;
    // Only the tables survive: a raw target gets neither tone nor colour correction, and the
    // kernel takes no statistics for it.
    if (isRaw)
        parameters = {.tables = parameters.tables};

    // Copying lines is enough when there is no table to apply, nothing to measure and nothing to
    // mirror. Otherwise the kernel does it all in one pass.
    const bool isPlain =
        !parameters.lutPathNeeded && !parameters.statistics() && !(request.orientationFlags & Mirrored);
    const Converted converted =
        isPlain
            ? CopyLines(request)
            : Converted{0, RunKernel(output, Demosaic::None, parameters.lutPathNeeded, request, parameters)};
    if (widens)
        FillSixteenBits(request);
    // For raw targets the means come from the source's mosaic, colour by colour, since the kernel
    // was told to measure nothing.
    return wantsMosaicMeans ? Converted{0, MosaicMeans<double>(request, row.bits)} : converted;
}

// ---- Mono ----

struct MonoRow
{
    uint8_t baseMode;
    Output output;
};

// Several modes share one output because a grey pixel looks the same in them. A mode without a row
// is refused by ConvertMonoImage.
constexpr MonoRow kMonoRows[] = {
    {VY_CM_BGRA8_PACKED, Output::Bgr32},
    {VY_CM_BGR8_PACKED, Output::Bgr24},
    {VY_CM_BGR565_PACKED, Output::Bgr565},
    {VY_CM_BGR5_PACKED, Output::Bgr555},
    {VY_CM_UYVY_PACKED, Output::UyvyGrey},
    {VY_SET_CM_UYVY_MONO, Output::UyvyGrey},
    {VY_SET_CM_UYVY_BAYER, Output::UyvyGrey},
    {VY_CM_CBYCRY_PACKED, Output::UyvyGrey},
    {GreyBgr5, Output::Bgr555},
    {RawBgr5, Output::Bgr555},
    {GreyBgr565, Output::Bgr565},
    {RawBgr565, Output::Bgr565},
    {GreyBgr8, Output::Bgr24},
    {RawBgr8, Output::Bgr24},
    {GreyBgra8, Output::Bgr32},
    {RawBgra8, Output::Bgr32},
    {VY_CM_BGR10_PACKED, Output::Bgr10Packed},
    {VY_CM_BGR12_UNPACKED, Output::Bgr12},
    {VY_CM_BGRA12_UNPACKED, Output::Bgr12x4},
    {VY_CM_BGR10_UNPACKED, Output::Bgr10},
};

// Evaluated while compiling, so a new color mode that is in neither table stops the build at the
// assertion below.
constexpr bool IsKnown(uint32_t baseMode)
{
    return std::ranges::count(kSampleRows, baseMode, &SampleRow::baseMode) != 0 ||
           std::ranges::count(kMonoRows, baseMode, &MonoRow::baseMode) != 0 ||
           baseMode == VY_CM_BGRY8_PACKED || baseMode == VY_CM_JPEG; // from cameras alone
}
static_assert(img::IsTrueForEachColorMode(IsKnown), "a color mode has no row for mono images");

}

void FillSixteenBits(const ConversionRequest& request)
{
    ForEachLine(request, [&](int y) {
        auto* const line = TargetLine<uint16_t>(request, y, request.target.pitch);
        // Repeats the upper four of the 12 bits at the bottom, so that the full range is reached:
        // 0 stays 0, 0x800 becomes 0x8008 and 0xFFF becomes 0xFFFF. Samples above 0xFFF would lose
        // their upper bits.
        std::transform(line, line + request.width(), line,
                       [](uint16_t sample) { return uint16_t(sample << 4 | sample >> 8); });
    });
}

Converted CopyImage(const ConversionRequest& request, const RenderParameters& parameters)
{
    // Comes first, since a JPEG file has no lines that the other ways could step through.
    if (request.sourcePixelType == Jpeg)
        return CopyJpeg(request);
    const SampleRow* row = std::ranges::find(kSampleRows, request.baseMode(), &SampleRow::baseMode);
    // Raw sources may still need tables, means or the fill to 16 bits. Others, Mono8 among them,
    // are copied as they are.
    if (IsRaw(request.sourcePixelType) && row != std::end(kSampleRows))
        return CopySamples(request, parameters, *row);
    return CopyLines(request);
}

Converted ConvertMonoImage(const ConversionRequest& request, const RenderParameters& parameters)
{
    const MonoRow* row = std::ranges::find(kMonoRows, request.baseMode(), &MonoRow::baseMode);
    if (row == std::end(kMonoRows) || !HasSamplesFor(request))
        return {kInvalidParameter, {}};
    // Three planes of bytes take 24 bits for each pixel, and a target declared otherwise is turned
    // down before a kernel writes to it.
    if (IsPlanar(request) && request.target.bitsPerPixel != 24)
        return {kBufferTooSmall, {}};

    const bool isUyvy = row->output == Output::UyvyGrey; // its table also narrows the range
    const bool tone = isUyvy ? !parameters.tablesAreIdentity : parameters.lutPathNeeded;
    // A planar target shares its base mode with a packed one, so the flag overrules the output
    // found in the table.
    const ChannelMeans means = RunKernel(IsPlanar(request) ? Output::BgrPlanar : row->output, Demosaic::None,
                                         tone, request, parameters);
    // A mosaic shown as grey UYVY still reports a mean for each colour: it is taken from the
    // source samples, and that of the kernel is dropped.
    if (isUyvy && request.sourceClass == SourceClass::Bayer && parameters.statistics())
        return {0, MosaicMeans<float>(request, 8)};
    return {0, means};
}

}
