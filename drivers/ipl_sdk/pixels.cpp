#include "drivers/ipl_sdk/pixels.h"

#include <algorithm>

namespace ipl_sim {
namespace {

using enum zent_sim::Packing;

class BitReader
{
public:
    explicit BitReader(const uint8_t* bytes) : m_next(bytes) {}

    uint32_t Take(int bits) // the lowest first
    {
        for (; m_count < bits; m_count += 8)
            m_waiting |= uint32_t{*m_next++} << m_count;
        const uint32_t value = m_waiting & ((1u << bits) - 1);
        m_waiting >>= bits;
        m_count -= bits;
        return value;
    }

private:
    const uint8_t* m_next;
    uint32_t m_waiting = 0;
    int m_count = 0;
};

void TakeGroup(BitReader& reader, int bits, std::span<uint16_t> group)
{
    const int lowBits = bits - 8;
    for (uint16_t& sample : group)
        sample = uint16_t(reader.Take(8) << lowBits);
    for (uint16_t& sample : group)
        sample |= reader.Take(lowBits);
}

void Put(Light& light, char kind, uint16_t sample)
{
    if (kind == 'Y')
        light = {sample, sample, sample};
    else if (kind != 'a')
        (kind == 'R' ? light.red : kind == 'G' ? light.green : light.blue) = sample;
}

}

std::vector<uint16_t> ReadSamples(const Format& format, const uint8_t* line, int width)
{
    std::vector<uint16_t> samples(width * (format.mosaic ? 1 : format.samples.size()));
    BitReader reader(line);
    if (format.packing == Grouped) {
        const size_t size = 8 / (format.bits - 8);
        for (size_t i = 0; i + size <= samples.size(); i += size)
            TakeGroup(reader, format.bits, std::span(samples).subspan(i, size));
    } else {
        const bool isWord = format.packing == Whole && format.bits > 8;
        for (size_t i = 0; i < samples.size(); ++i) {
            samples[i] = uint16_t(reader.Take(isWord ? 16 : format.bits));
            if (format.packing == Word32 && i % 3 == 2)
                reader.Take(2);
        }
    }
    for (uint16_t& sample : samples)
        sample = uint16_t(sample << (12 - format.bits));
    return samples;
}

std::vector<Light> ReadImage(const Format& format, const uint8_t* bytes, int width, int height)
{
    std::vector<Light> pixels(size_t(width) * height);
    const size_t perPixel = format.mosaic ? 1 : format.samples.size();
    for (int y = 0; y < height; ++y) {
        const std::vector<uint16_t> samples = ReadSamples(format, bytes + y * format.LineBytes(width), width);
        for (size_t i = 0; i < samples.size(); ++i) {
            const int x = int(i / perPixel);
            if (!format.mosaic) {
                Put(pixels[size_t(y) * width + x], format.samples[i % perPixel], samples[i]);
                continue;
            }
            const char kind = format.samples[y % 2 * 2 + x % 2];
            for (int row = y & ~1; row < std::min((y & ~1) + 2, height); ++row) {
                for (int column = x & ~1; column < std::min((x & ~1) + 2, width); ++column)
                    Put(pixels[size_t(row) * width + column], kind, samples[i]);
            }
        }
    }
    return pixels;
}

void WriteImage(const Format& format, std::span<const Light> pixels, int width, uint8_t* bytes)
{
    const size_t lineBytes = format.LineBytes(width);
    for (int y = 0; !pixels.empty(); ++y, pixels = pixels.subspan(width))
        format.EncodeLine(pixels.first(width), y, bytes + y * lineBytes);
}

}
