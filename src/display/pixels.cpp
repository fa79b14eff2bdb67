/*
 * Turns image memory of several formats into pixels of 0x00RRGGBB. MakePicture chooses a reader
 * for the format, and Sample runs it over the target. Two tables, made once for each picture, tell
 * which source column and line a target pixel shows, so that stretching, mirroring, turning and
 * hidden edges need no arithmetic in the inner loop. Planar images take the same path with readers
 * that reach into the other planes. Stretch reuses Sample for finished pictures, while DrawOver
 * combines two of them pixel by pixel.
 */
#include "display/pixels.h"

#include "base/errors.h"
#include "pictures/image_memory.h"
#include "platform/parallel.h"
#include "process/process.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace {

constexpr uint32_t Pixel(uint32_t red, uint32_t green, uint32_t blue)
{
    return red << 16 | green << 8 | blue;
}

// ---- Readers: the pixel of a line at a column. Each has a type of its own, so that it costs no call.

constexpr auto kReadGrey = [](const uint8_t* line, uint32_t x) { return line[x] * 0x010101u; };

// Channels of any width as 8 bits.
class MaskedPixels
{
public:
    MaskedPixels(const PixelLayout& layout, uint32_t bytesPerPixel)
        : m_bytes(bytesPerPixel), m_channels{Channel(layout.red), Channel(layout.green), Channel(layout.blue)}
    {
    }

    uint32_t operator()(const uint8_t* line, uint32_t x) const
    {
        // Gathered byte by byte, lowest first: this asks for no alignment and reads nothing beyond
        // a pixel of 2 or 3 bytes.
        uint32_t word = 0;
        const uint8_t* pixel = line + size_t{x} * m_bytes;
        for (uint32_t i = 0; i < m_bytes; ++i)
            word |= uint32_t{pixel[i]} << 8 * i;
        return Pixel(m_channels[0](word), m_channels[1](word), m_channels[2](word));
    }

private:
    struct Channel
    {
        // Members are initialised in the order of their declaration, and highest needs shift as
        // surplus needs highest, so that order has to stay.
        explicit Channel(uint32_t mask)
            : shift(std::countr_zero(mask)), highest(mask >> shift), surplus(std::bit_width(highest) - 8)
        {
        }

        uint32_t operator()(uint32_t word) const
        {
            const uint32_t value = word >> shift & highest;
            // A wide channel loses its lowest bits, a narrow one is scaled so that its highest
            // value becomes 255. The mask 0xF800 has shift 11 and highest 31, and a value of 16
            // becomes 16 * 255 / 31 = 131.
            return surplus >= 0 ? value >> surplus : value * 255 / highest;
        }

        int shift;
        uint32_t highest;
        int surplus; // bits beyond 8
    };

    uint32_t m_bytes;
    Channel m_channels[3];
};

// Blue, green and red in a byte each, perhaps with a fourth: by far the most frequent.
template <int bytes>
constexpr auto kReadBgr = [](const uint8_t* line, uint32_t x) {
    const uint8_t* pixel = line + size_t{x} * bytes;
    return Pixel(pixel[2], pixel[1], pixel[0]);
};

// 10 or 12 bits in a 16-bit word for each channel.
struct WidePixels
{
    // Red and blue are places within the pixel, counted in words; green is at place 1 in either
    // order.
    int channels, red, blue, surplus;

    uint32_t operator()(const uint8_t* line, uint32_t x) const
    {
        auto channel = [&](int number) {
            uint16_t value;
            std::memcpy(&value, line + (size_t{x} * channels + number) * sizeof value, sizeof value);
            // With 10 bits surplus is 2, and 1023 becomes 255.
            return uint32_t(value >> surplus & 0xFF);
        };
        return Pixel(channel(red), channel(1), channel(blue));
    }
};

// Two neighbours share their chroma: U Y V Y. Luma goes from 16 to 255.
constexpr auto kReadUyvy = [](const uint8_t* line, uint32_t x) {
    // Columns 6 and 7 both find their chroma in the pair at byte 12, and their luma at bytes 13
    // and 15.
    const uint8_t* pair = line + size_t{x / 2} * 4;
    const int luma = (line[2 * size_t{x} + 1] - 16) * 1092; // times 1024, as the factors below
    const int u = pair[0] - 128, v = pair[2] - 128;
    // Adding 512, half of 1024, rounds to the nearest. The clamp is needed since strong chroma
    // leaves the range: luma 255 with v at 127 would make red 433.
    auto channel = [&](int chroma) { return uint32_t(std::clamp((luma + chroma + 512) >> 10, 0, 255)); };
    return Pixel(channel(1436 * v), channel(-352 * u - 731 * v), channel(1815 * u));
};

// ---- From target to source

// For each column or line of the target, the one of the source that it shows.
std::vector<uint32_t> SourcePlaces(uint32_t first, uint32_t length, uint32_t targetLength, uint32_t hidden,
                                   bool reversed)
{
    // Hiding more than there is gives an empty table instead of a wrapped size, and a target
    // length of 0 doesn't get as far as the division. Four columns stretched to eight give 0 0 1 1
    // 2 2 3 3, reversed 3 3 2 2 1 1 0 0, and with two hidden 1 1 2 2 3 3.
    std::vector<uint32_t> places(targetLength - std::min(hidden, targetLength));
    for (uint32_t i = 0; i < places.size(); ++i) {
        // 64 bits wide, so that the product with the length can't overflow.
        const uint64_t place = reversed ? targetLength - 1 - (hidden + i) : hidden + i;
        places[i] = first + place * length / targetLength;
    }
    return places;
}

template <class Reader>
void Sample(const ImageMemoryDescriptor& image, const Placement& placement, const Reader& read,
            WindowPicture& picture)
{
    const auto& [source, stretched, turn, upsideDown, hidden] = placement;
    // At 90 degrees only the lines are reversed: the first target pixel shows the first column of
    // the last source line, so bottom left comes to top left. At 270 degrees only the columns are,
    // and top right comes there.
    const std::vector<uint32_t> columns =
        SourcePlaces(source.x, source.width, stretched.width, hidden.width, turn == 180 || turn == 270);
    // Upside down reverses the lines once more, so together with a turn of 180 degrees they are
    // back in order and just the columns stay reversed.
    const std::vector<uint32_t> lines = SourcePlaces(source.y, source.height, stretched.height, hidden.height,
                                                     upsideDown != (turn == 90 || turn == 180));
    const auto width = uint32_t(columns.size()), height = uint32_t(lines.size());
    const bool isUpright = turn % 180 == 0;
    // Width and height count columns and lines before the turn. What was stretched to 640 x 480
    // becomes a picture of 480 x 640 after a quarter turn.
    picture.size = isUpright ? platform::Size{width, height} : platform::Size{height, width};
    picture.pixels.resize(size_t{width} * height);

    // Each call writes one target line of its own and only reads the tables, so the order of the
    // calls doesn't matter. The pixels have to be resized before.
    platform::ForEachTurn(0, picture.size.height, 1, GetProcess().IsOpenMPEnabled(), [&](uint32_t y) {
        uint32_t* target = picture.Line(y);
        if (isUpright) {
            const uint8_t* line = image.address + size_t{lines[y]} * image.pitch;
            for (uint32_t x = 0; x < width; ++x)
                target[x] = read(line, columns[x]);
        } else {
            // A target line runs along one source column here, so the source line changes with
            // each pixel.
            for (uint32_t x = 0; x < height; ++x)
                target[x] = read(image.address + size_t{lines[x]} * image.pitch, columns[y]);
        }
    });
}

// Three planes of 8 bits, one after the other.
void SamplePlanar(const ImageMemoryDescriptor& image, const Placement& placement, uint32_t planes,
                  WindowPicture& picture)
{
    const size_t plane = size_t(image.width) * image.height;
    ImageMemoryDescriptor first = image;
    // The readers are given a line of the first plane and add whole planes to it. Lines within a
    // plane follow each other without a gap, at one byte a pixel, whatever pitch the image has.
    first.pitch = uint32_t(image.width);
    auto sample = [&](auto read) { Sample(first, placement, read, picture); };

    constexpr std::pair<uint32_t, int> colors[]{
        {VY_RENDER_PLANE_3_BLUE, 2}, {VY_RENDER_PLANE_2_GREEN, 1}, {VY_RENDER_PLANE_1_RED, 0}};
    constexpr std::pair<uint32_t, int> greys[]{
        {VY_RENDER_PLANE_3, 2}, {VY_RENDER_PLANE_2, 1}, {VY_RENDER_PLANE_1, 0}};
    // The first flag that is set decides: colours come before greys, and the third plane before
    // the second and the first.
    for (auto [flag, number] : colors) {
        if (planes & flag)
            return sample([=](const uint8_t* line, uint32_t x) {
                // Plane 0 is shifted by 16 to red, plane 1 by 8 to green, and plane 2 stays in
                // blue.
                return uint32_t{line[plane * number + x]} << (16 - 8 * number);
            });
    }
    for (auto [flag, number] : greys) {
        if (planes & flag)
            return sample(
                [=](const uint8_t* line, uint32_t x) { return line[plane * number + x] * 0x010101u; });
    }
    sample([=](const uint8_t* line, uint32_t x) {
        return Pixel(line[x], line[plane + x], line[2 * plane + x]);
    });
}

}

int SurplusBits(uint32_t pixelFormat)
{
    const int bits = BitsInWord(pixelFormat);
    return bits != 0 && !IsGreyWordFormat(pixelFormat) ? bits - 8 : 0;
}

int MakePicture(const ImageMemoryDescriptor& image, const Placement& placement, uint32_t planes,
                WindowPicture& picture)
{
    auto sample = [&](auto read) {
        Sample(image, placement, read, picture);
        return kSuccess;
    };
    const PixelLayout layout = GetPixelLayout(image.bitsPerPixel, image.pixelFormat);
    // An odd width would end within a pair: at width 5 a line has 10 bytes, and column 4 would
    // look for its V in byte 10, beyond the end.
    if (image.pixelFormat == kUyvyFormat || image.pixelFormat == kCbYCrYFormat)
        return image.BytesPerPixel() == 2 && image.width % 2 == 0 ? sample(kReadUyvy) : kInvalidParameter;
    if (image.pixelFormat == kPlanarFormat) {
        if (image.BytesPerPixel() != 3)
            return kInvalidParameter;
        SamplePlanar(image, placement, planes, picture);
        return kSuccess;
    }
    if (const int surplus = SurplusBits(image.pixelFormat)) {
        const int channels = int(layout.bits / 8);
        // The reader steps by whole words, so three channels need exactly 6 bytes a pixel.
        if (image.BytesPerPixel() != channels * sizeof(uint16_t))
            return kInvalidParameter;
        // A red mask in the lowest byte means that red comes first, at place 0, and blue at 2;
        // otherwise they change places.
        const int red = layout.red == 0xFF ? 0 : 2;
        return sample(WidePixels{channels, red, 2 - red, surplus});
    }
    if (layout.grey)
        return sample(kReadGrey);
    if (layout.red == 0)
        return kInvalidParameter;
    if (layout.red == 0xFF0000 && layout.blue == 0xFF && image.BytesPerPixel() >= 3)
        return image.BytesPerPixel() == 3 ? sample(kReadBgr<3>) : sample(kReadBgr<4>);
    return sample(MaskedPixels(layout, std::min(image.BytesPerPixel(), 4u)));
}

// The two pictures must be different ones, since Sample resizes the target while it still reads
// from the source's address.
void Stretch(const WindowPicture& from, platform::Size size, WindowPicture& to)
{
    // Sample uses nothing of the descriptor but address and pitch, and only reads through the
    // address, in spite of the cast.
    ImageMemoryDescriptor image;
    image.pitch = from.size.width * sizeof(uint32_t);
    image.address = reinterpret_cast<uint8_t*>(const_cast<uint32_t*>(from.pixels.data()));
    Sample(image, {{0, 0, from.size.width, from.size.height}, size}, kReadBgr<4>, to);
}

void DrawOver(WindowPicture& picture, const WindowPicture& over, platform::Point at, uint32_t keyColor,
              bool add)
{
    auto sum = [](uint32_t a, uint32_t b, uint32_t channel) {
        // A sum that carries out of its channel is larger than the mask and is cut to it: 0xC00000
        // + 0x800000 gives 0x1400000, which becomes 0xFF0000.
        return std::min((a & channel) + (b & channel), channel) & channel;
    };
    // The highest byte is compared as well. It is 0 in pixels of the form 0x00RRGGBB, so
    // kNoKeyColor differs from them all and nothing is left out.
    const uint32_t compared = platform::Desktop::Get()->KeptBits() | kNoKeyColor;
    const int64_t right = std::min<int64_t>(picture.size.width, int64_t{at.x} + over.size.width);
    const int64_t bottom = std::min<int64_t>(picture.size.height, int64_t{at.y} + over.size.height);
    // A negative position cuts off the beginning of the upper picture: with at.x at -10, column 0
    // shows its column 10. 64 bits keep the sums above from overflowing.
    for (int64_t y = std::max(at.y, 0); y < bottom; ++y) {
        uint32_t* to = picture.Line(uint32_t(y));
        const uint32_t* from = over.Line(uint32_t(y - at.y));
        for (int64_t x = std::max(at.x, 0); x < right; ++x) {
            const uint32_t pixel = from[x - at.x];
            if (((pixel ^ keyColor) & compared) == 0)
                continue;
            to[x] = add ? sum(to[x], pixel, 0xFF0000) | sum(to[x], pixel, 0xFF00) | sum(to[x], pixel, 0xFF)
                        : pixel;
        }
    }
}
