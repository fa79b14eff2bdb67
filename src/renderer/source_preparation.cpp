/*
 * Brings raw samples into the form that the conversion expects: unpacked, of a fitting depth, with
 * lines in order, red first and colours balanced. Most steps write a new image into whichever of
 * two member buffers the current one does not occupy, then point the request at it, so that steps
 * can follow each other without copying back. Unpacking has to come before the change of depth,
 * which knows only unpacked types. White balance and colour correction take the first sample of
 * the first line for red. CorrectBayerColors alone works in place.
 */
#include "renderer/source_preparation.h"

#include "renderer/converters.h"
#include "renderer/lines.h"

#include <algorithm>
#include <cstring>

namespace renderer {
namespace {

// Only raw and red-first types are listed, and anything else is taken for 16 bits. A type of 8
// bits with another first colour must therefore have gone through BeginWithRed before.
LineKernels::Balance BalanceOf(uint32_t pixelType)
{
    const LineKernels& kernels = GetLineKernels();
    switch (pixelType) {
    case BayerRG8:
    case Raw8:
        return kernels.balance8;
    case BayerRG10:
    case Raw10:
        return kernels.balance10;
    case BayerRG12:
    case Raw12:
        return kernels.balance12;
    default:
        return kernels.balance16;
    }
}

// ---- Packed samples of the Zent SDK's cameras

enum class Packing
{
    Stream, // the samples' bits one after the other, the lowest first
    Grouped // the upper 8 bits of each sample, then a byte with the lower ones
};

// For 10 bits 4 samples share 5 bytes, for 12 bits 2 samples share 3.
template <int bits>
constexpr int kGroupSamples = 8 / (bits - 8); // fill whole bytes, one more than there are samples

template <Packing packing, int bits>
void UnpackGroup(uint16_t* to, const uint8_t* from)
{
    constexpr int lowBits = bits - 8, samples = kGroupSamples<bits>;
    // The group as one number, first byte lowest. Even the 40 bits of the larger group fit, and
    // sample 1 of a 10-bit stream is simply bits 10 to 19.
    uint64_t all = 0;
    for (int i = 0; i <= samples; ++i)
        all |= uint64_t{from[i]} << 8 * i;
    for (int i = 0; i < samples; ++i) {
        // The last byte holds the low bits of sample 0 lowest. With 10 bits, an upper byte of 128
        // for sample 1 and a last byte of 12 give low = 3 and the sample 128 << 2 | 3 = 515.
        const int low = from[samples] >> i * lowBits & ((1 << lowBits) - 1);
        to[i] = packing == Packing::Grouped ? uint16_t(from[i] << lowBits | low)
                                            : uint16_t(all >> i * bits & ((1 << bits) - 1));
    }
}

template <Packing packing, int bits>
void Unpack(uint16_t* to, const uint8_t* from, size_t samples)
{
    constexpr size_t size = kGroupSamples<bits>;
    for (; samples >= size; samples -= size, to += size, from += size + 1)
        UnpackGroup<packing, bits>(to, from);
    // An incomplete group is still read in full, so the source must hold all its bytes. It goes
    // through a local array because the target has room only for the samples that remain: of 6
    // samples with 10 bits, the last 2 come this way.
    if (samples) {
        uint16_t last[size];
        UnpackGroup<packing, bits>(last, from);
        std::copy_n(last, samples, to);
    }
}

// Each row keeps the first colour of its type, so that FirstRedOf answers the same before and
// after unpacking.
constexpr struct
{
    PixelType packed, unpacked;
    void (*unpack)(uint16_t* to, const uint8_t* from, size_t samples);
} kPackedTypes[]{
    {BayerRG10p, BayerRG10, Unpack<Packing::Stream, 10>},
    {BayerRG12p, BayerRG12, Unpack<Packing::Stream, 12>},
    {Mono10p, Raw10, Unpack<Packing::Stream, 10>},
    {Mono12p, Raw12, Unpack<Packing::Stream, 12>},
    {BayerBG10p, BayerBG10, Unpack<Packing::Stream, 10>},
    {BayerBG12p, BayerBG12, Unpack<Packing::Stream, 12>},
    {BayerGB10p, BayerGB10, Unpack<Packing::Stream, 10>},
    {BayerGB12p, BayerGB12, Unpack<Packing::Stream, 12>},
    {BayerGR10p, BayerGR10, Unpack<Packing::Stream, 10>},
    {BayerGR12p, BayerGR12, Unpack<Packing::Stream, 12>},
    {BayerRG10g40, BayerRG10, Unpack<Packing::Grouped, 10>},
    {BayerGB10g40, BayerGB10, Unpack<Packing::Grouped, 10>},
    {BayerGR10g40, BayerGR10, Unpack<Packing::Grouped, 10>},
    {BayerBG10g40, BayerBG10, Unpack<Packing::Grouped, 10>},
    {Mono10g40, Raw10, Unpack<Packing::Grouped, 10>},
    {BayerRG12g24, BayerRG12, Unpack<Packing::Grouped, 12>},
    {BayerGB12g24, BayerGB12, Unpack<Packing::Grouped, 12>},
    {BayerGR12g24, BayerGR12, Unpack<Packing::Grouped, 12>},
    {BayerBG12g24, BayerBG12, Unpack<Packing::Grouped, 12>},
    {Mono12g24, Raw12, Unpack<Packing::Grouped, 12>},
};

// From here on, the image is what a step has written.
void ContinueWith(ConversionRequest& image, uint8_t* buffer, size_t pitch)
{
    // From now on BufferFor picks the other buffer. The size follows from the height, so any
    // trimming of the area must be done before.
    image.sourceBuffer = buffer;
    image.sourcePitch = pitch;
    image.sourceDataSize = pitch * image.height();
}

}

uint8_t* SourcePreparation::BufferFor(const ConversionRequest& image, size_t pitch)
{
    // An image in buffer 0 goes to buffer 1; one in buffer 1 or in outside memory goes to buffer
    // 0. Resizing may move the chosen buffer, which is harmless only because the image is not in
    // it.
    std::vector<uint8_t>& buffer = m_buffers[image.sourceBuffer == m_buffers[0].data()];
    buffer.resize(pitch * image.height());
    return buffer.data();
}

void SourcePreparation::UnpackTenBitPacked(ConversionRequest& image)
{
    if (image.sourcePixelType != Raw10p32 && image.sourcePixelType != BayerRG10p32)
        return;
    // The samples are one run without padding between lines, so sourcePitch plays no part. With a
    // width of 4, the second line starts at the second sample of the second word.
    const size_t pitch = image.width() * sizeof(uint16_t), pixels = size_t(image.width()) * image.height();
    uint8_t* buffer = BufferFor(image, pitch);
    GetLineKernels().unpackTenBits(reinterpret_cast<uint16_t*>(buffer), image.sourceBuffer, pixels);
    ContinueWith(image, buffer, pitch);
    image.sourcePixelType = image.sourcePixelType == Raw10p32 ? Raw10 : BayerRG10;
}

void SourcePreparation::UnpackGroups(ConversionRequest& image)
{
    const auto type =
        std::ranges::find(kPackedTypes, image.sourcePixelType, [](auto& row) { return row.packed; });
    const bool isGrey = IsAnyOf(image.sourcePixelType, {Mono10p, Mono12p, Mono10g40, Mono12g24});
    // Grey types are unpacked only for mono sources and Bayer types only for the others. A type
    // that is not in the table leaves the image as it is.
    if (type == std::end(kPackedTypes) || isGrey != (image.sourceClass == SourceClass::Mono))
        return; // grey of a color camera is not raw
    // As with the 32-bit words, groups run on across line ends, and only the whole image may end
    // in an incomplete one.
    const size_t pitch = image.width() * sizeof(uint16_t), samples = size_t(image.width()) * image.height();
    uint8_t* buffer = BufferFor(image, pitch);
    type->unpack(reinterpret_cast<uint16_t*>(buffer), image.sourceBuffer, samples);
    ContinueWith(image, buffer, pitch);
    image.sourcePixelType = type->unpacked;
}

// Some cameras have no format of 8 bits, and applications convert images of any depth.
void SourcePreparation::FitDepth(ConversionRequest& image)
{
    const uint32_t type = image.sourcePixelType, mode = image.baseMode();
    // Zero stands for a type that this step does not handle, which includes Bayer types that do
    // not begin with red.
    const int bits = IsAnyOf(type, {Raw10, BayerRG10}) ? 10 : IsAnyOf(type, {Raw12, BayerRG12}) ? 12 : 0;
    // Modes deeper than 12 bits get samples of 12.
    const int wanted = std::min(12, int(img::SourceBits(mode)));
    if (bits == 0 || bits == wanted)
        return;
    const size_t width = image.width(), pitch = width * (wanted == 8 ? 1 : sizeof(uint16_t));
    uint8_t* const buffer = BufferFor(image, pitch);
    const auto fitted = [=](uint16_t sample) {
        // From 10 to 12 bits 1023 becomes 4092, as the new low bits are zero. From 12 to 8 bits
        // 4095 becomes 255, so the result fits the bytes written below.
        return uint16_t(wanted > bits ? sample << (wanted - bits) : sample >> (bits - wanted));
    };
    // May run on several threads. Each line writes only its own part of the buffer, and the
    // request changes only after all are done.
    ForEachLine(image, [&](int y) {
        const auto* const samples = SourceLine<uint16_t>(image, y);
        uint8_t* const line = buffer + y * pitch;
        if (wanted == 8)
            std::transform(samples, samples + width, line, fitted);
        else
            std::transform(samples, samples + width, reinterpret_cast<uint16_t*>(line), fitted);
    });
    ContinueWith(image, buffer, pitch);
    const bool isGrey = IsAnyOf(type, {Raw10, Raw12});
    image.sourcePixelType = wanted == 8    ? isGrey ? Raw8 : BayerRG8
                            : wanted == 10 ? isGrey ? Raw10 : BayerRG10
                            : isGrey       ? Raw12
                                           : BayerRG12;
}

// Answers which line of the source belongs at line y of the ordered image. Lines outside the
// complete blocks or pairs stay where they are.
int LineAsRead(LineOrder order, int linesPerBlock, int height, int y)
{
    const int blocks = linesPerBlock ? height / linesPerBlock : 0;
    const int half = linesPerBlock / 2; // of a block
    const int upper = height / 2;       // lines of the upper part
    switch (order) {
    case LineOrder::Straight:
        break;
    case LineOrder::BlocksFromBelow:
        if (const int block = y / linesPerBlock; block < blocks)
            return (blocks - 1 - block) * linesPerBlock + y % linesPerBlock;
        break;
    case LineOrder::SplitBlocksFromBelow:
    case LineOrder::SplitBlocks: {
        // Tests half first, since a block of one line has no halves to divide by.
        if (half == 0 || y / half >= 2 * blocks)
            break;
        const bool isLower = y / half >= blocks;
        const int block = y / half % blocks;
        const int readAs = order == LineOrder::SplitBlocks ? block : blocks - 1 - block;
        return readAs * linesPerBlock + isLower * half + y % half;
    }
    case LineOrder::Alternating:
        // The upper part takes the even lines, the lower part the odd ones. Of 5 lines they are
        // read as 0, 2, 1, 3, and the last stays.
        if (y < 2 * upper)
            return y < upper ? 2 * y : 2 * (y - upper) + 1;
        break;
    case LineOrder::AlternatingPairs:
        // Also keeps an image of one line, where upper is 0, away from the remainder below.
        if (y >= 2 * upper)
            break;
        // The upper part takes the second pair of every four lines: 8 lines are read as 2, 3, 6,
        // 7, 0, 1, 4, 5.
        if (const int line = y % upper; line < height / 4 * 2)
            return line / 2 * 4 + line % 2 + (y < upper ? 2 : 0);
        break;
    }
    return y;
}

void SourcePreparation::OrderLines(ConversionRequest& image, LineOrder order, int linesPerBlock)
{
    if (!IsRaw(image.sourcePixelType) || order == LineOrder::Straight)
        return;

    const size_t pitch = size_t(image.width()) * SampleBytes(image.sourcePixelType);
    // A second buffer is needed because a line may be read long after its own place has been
    // written.
    uint8_t* buffer = BufferFor(image, pitch);
    for (int y = 0; y < image.height(); ++y) {
        const int line = LineAsRead(order, linesPerBlock, image.height(), y);
        std::memcpy(buffer + y * pitch, SourceLine<uint8_t>(image, line), pitch);
    }
    ContinueWith(image, buffer, pitch);
}

// Tells by how many columns and lines red is away from the first sample: in GR it is in the second
// column, hence {1, 0}. Types that begin with red, or have no pattern, give zeros.
FirstRed FirstRedOf(uint32_t pixelType)
{
    if (IsAnyOf(pixelType,
                {BayerGR8, BayerGR10, BayerGR12, BayerGR10p, BayerGR12p, BayerGR10g40, BayerGR12g24}))
        return {1, 0};
    if (IsAnyOf(pixelType,
                {BayerGB8, BayerGB10, BayerGB12, BayerGB10p, BayerGB12p, BayerGB10g40, BayerGB12g24}))
        return {0, 1};
    if (IsAnyOf(pixelType,
                {BayerBG8, BayerBG10, BayerBG12, BayerBG10p, BayerBG12p, BayerBG10g40, BayerBG12g24}))
        return {1, 1};
    return {};
}

// Mirrors the samples until red comes first, and toggles the orientation flags so that the output
// turns them back. The copy must not be the vector that holds the source, as it is resized and
// written while the source is read.
void BeginWithRed(ConversionRequest& image, FirstRed red, std::vector<uint8_t>& copy)
{
    if (red.x) {
        // Mirroring brings red to the front only if the width is even: G R G R turns into R G R G,
        // but G R G R G would still begin with green. So an odd last column is given up, and
        // likewise an odd last line below.
        image.aoiRight -= image.width() % 2;
        image.orientationFlags ^= Mirrored;
    }
    if (red.y) {
        image.aoiBottom -= image.height() % 2;
        image.orientationFlags ^= BottomUp;
    }
    uint8_t bytesPerPixel = 0;
    PixelTypeBytesPerPixel(image.sourcePixelType, &bytesPerPixel);
    // Computed after the trimming, since width() and height() follow the area.
    const size_t pitch = size_t(image.width()) * bytesPerPixel;
    copy.resize(pitch * image.height());
    for (int y = 0; y < image.height(); ++y) {
        const uint8_t* from = image.sourceBuffer + y * image.sourcePitch;
        uint8_t* to = &copy[(red.y ? image.height() - 1 - y : y) * pitch];
        if (!red.x)
            std::memcpy(to, from, pitch);
        else if (bytesPerPixel == 1)
            std::reverse_copy(from, from + pitch, to);
        else
            std::reverse_copy(reinterpret_cast<const uint16_t*>(from),
                              reinterpret_cast<const uint16_t*>(from + pitch),
                              reinterpret_cast<uint16_t*>(to));
    }
    ContinueWith(image, copy.data(), pitch);
}

void SourcePreparation::BeginWithRed(ConversionRequest& image)
{
    if (!IsAnyOf(image.sourcePixelType, {BayerGR8, BayerGB8, BayerBG8}))
        return;
    // Chosen as in BufferFor, but handed over unsized, because the size is known only after the
    // area has been trimmed.
    std::vector<uint8_t>& buffer = m_buffers[image.sourceBuffer == m_buffers[0].data()];
    renderer::BeginWithRed(image, FirstRedOf(image.sourcePixelType), buffer);
    image.sourcePixelType = BayerRG8;
}

void SourcePreparation::WhiteBalance(ConversionRequest& image, const ColorGains& gains)
{
    auto usable = [](double gain) {
        // The comparison also turns NaN into 0, which makes the colour black. The upper bound
        // keeps the product within an int: 4095 * 65536 is about 268 million.
        return gain > 0 ? std::min(gain, 65536.0) : 0.0;
    }; // any number may be set
    // Ordered so that a line's two gains are neighbours: even lines take red and green, odd ones
    // green and blue.
    const double ofSite[3] = {usable(gains.red), usable(gains.green), usable(gains.blue)};
    const size_t pitch = size_t(image.width()) * SampleBytes(image.sourcePixelType);
    uint8_t* buffer = BufferFor(image, pitch);
    const LineKernels::Balance balance = BalanceOf(image.sourcePixelType);
    ForEachLine(image, [&](int y) {
        balance(buffer + y * pitch, SourceLine<uint8_t>(image, y), image.width(), ofSite[y % 2],
                ofSite[y % 2 + 1]);
    });
    ContinueWith(image, buffer, pitch);
}

// Expects samples of one byte with red first, and overwrites the source. An odd last line or
// column keeps its values.
void CorrectBayerColors(const ConversionRequest& image, const BayerMatrix& matrix)
{
    // Factors count in 32nds: with 24 of red, 8 of green and none of blue, a red of 200 and a
    // green of 100 give (4800 + 800) / 32 = 175.
    constexpr int one = 32;
    for (int y = 0; y + 1 < image.height(); y += 2) {
        uint8_t* const upper = image.sourceBuffer + y * image.sourcePitch;
        uint8_t* const lower = upper + image.sourcePitch;
        for (int x = 0; x + 1 < image.width(); x += 2) {
            // All four samples are read before any is written, since each result depends on the
            // old values of its neighbours.
            const int red = upper[x], greens[]{upper[x + 1], lower[x]}, blue = lower[x + 1];
            const auto mixed = [&](int color, int green) {
                const auto& [ofRed, ofGreen, ofBlue] = matrix[color];
                return uint8_t(std::clamp((ofRed * red + ofGreen * green + ofBlue * blue) / one, 0, 255));
            };
            // Red and blue are mixed with the mean of both greens, while each green site uses its
            // own sample and so keeps its detail.
            const int green = (greens[0] + greens[1]) / 2;
            upper[x] = mixed(0, green);
            upper[x + 1] = mixed(1, greens[0]);
            lower[x] = mixed(1, greens[1]);
            lower[x + 1] = mixed(2, green);
        }
    }
}

}
