/*
 * Knows the pixel formats by name and id, and packs lines of light into their bytes. EncodeLine
 * has SamplesOf pick and shorten the samples of a line, then stores them as bytes, in groups or
 * through a BitWriter, depending on the packing. LineBytes gives the distance between lines and
 * has to agree with what EncodeLine writes; both take the room of a sample from StoredBits. The
 * lookups share one constant table, so the references and pointers they return stay valid.
 */
#include "drivers/zent_sdk/camera/formats.h"

#include "drivers/zent_sdk/turn.h"

#include <algorithm>

namespace zent_sim {
namespace {

using enum Packing;

// A lookup takes the first match, so names and ids must be unique. The third column gives the
// samples in the order in which they are sent; for a mosaic it is the upper row of the cell, then
// the lower.
constexpr Format kFormats[] = {
    {"Mono8", 0x01080001, "Y", false, 8, Whole},
    {"Mono10", 0x01100003, "Y", false, 10, Whole},
    {"Mono12", 0x01100005, "Y", false, 12, Whole},
    {"Mono10p", 0x010A0046, "Y", false, 10, Stream},
    {"Mono12p", 0x010C0047, "Y", false, 12, Stream},
    {"Mono10g40ORX", 0x4000000F, "Y", false, 10, Grouped},
    {"Mono12g24ORX", 0x4000001F, "Y", false, 12, Grouped},
    {"BayerBG8", 0x0108000B, "BGGR", true, 8, Whole},
    {"BayerBG10", 0x0110000F, "BGGR", true, 10, Whole},
    {"BayerBG12", 0x01100013, "BGGR", true, 12, Whole},
    {"BayerBG10p", 0x010A0052, "BGGR", true, 10, Stream},
    {"BayerBG12p", 0x010C0053, "BGGR", true, 12, Stream},
    {"BayerBG10g40ORX", 0x40000004, "BGGR", true, 10, Grouped},
    {"BayerBG12g24ORX", 0x40000014, "BGGR", true, 12, Grouped},
    {"BayerGB8", 0x0108000A, "GBRG", true, 8, Whole},
    {"BayerGB10", 0x0110000E, "GBRG", true, 10, Whole},
    {"BayerGB12", 0x01100012, "GBRG", true, 12, Whole},
    {"BayerGB10p", 0x010A0054, "GBRG", true, 10, Stream},
    {"BayerGB12p", 0x010C0055, "GBRG", true, 12, Stream},
    {"BayerGB10g40ORX", 0x40000002, "GBRG", true, 10, Grouped},
    {"BayerGB12g24ORX", 0x40000012, "GBRG", true, 12, Grouped},
    {"BayerGR8", 0x01080008, "GRBG", true, 8, Whole},
    {"BayerGR10", 0x0110000C, "GRBG", true, 10, Whole},
    {"BayerGR12", 0x01100010, "GRBG", true, 12, Whole},
    {"BayerGR10p", 0x010A0056, "GRBG", true, 10, Stream},
    {"BayerGR12p", 0x010C0057, "GRBG", true, 12, Stream},
    {"BayerGR10g40ORX", 0x40000003, "GRBG", true, 10, Grouped},
    {"BayerGR12g24ORX", 0x40000013, "GRBG", true, 12, Grouped},
    {"BayerRG8", 0x01080009, "RGGB", true, 8, Whole},
    {"BayerRG10", 0x0110000D, "RGGB", true, 10, Whole},
    {"BayerRG12", 0x01100011, "RGGB", true, 12, Whole},
    {"BayerRG10p", 0x010A0058, "RGGB", true, 10, Stream},
    {"BayerRG12p", 0x010C0059, "RGGB", true, 12, Stream},
    {"BayerRG10g40ORX", 0x40000001, "RGGB", true, 10, Grouped},
    {"BayerRG12g24ORX", 0x40000011, "RGGB", true, 12, Grouped},
    {"BGR8", 0x02180015, "BGR", false, 8, Whole},
    {"BGR10", 0x02300019, "BGR", false, 10, Whole},
    {"BGR12", 0x0230001B, "BGR", false, 12, Whole},
    {"BGR10p32", 0x0220001E, "BGR", false, 10, Word32},
    {"BGRa8", 0x02200017, "BGRa", false, 8, Whole},
    {"BGRa10", 0x0240004C, "BGRa", false, 10, Whole},
    {"BGRa12", 0x0240004E, "BGRa", false, 12, Whole},
    {"RGB8", 0x02180014, "RGB", false, 8, Whole},
    {"RGB10", 0x02300018, "RGB", false, 10, Whole},
    {"RGB12", 0x0230001A, "RGB", false, 12, Whole},
    {"RGB10p32", 0x0220001D, "RGB", false, 10, Word32},
    {"RGBa8", 0x02200016, "RGBa", false, 8, Whole},
    {"RGBa10", 0x0240005F, "RGBa", false, 10, Whole},
    {"RGBa12", 0x02400061, "RGBa", false, 12, Whole},
};

// The depth of Light. A format with more bits would make the shift in SamplesOf negative.
constexpr int kSensorBits = 12;

// The samples of a line. Those of one kind are a period apart.
std::vector<uint16_t> SamplesOf(const Format& format, std::span<const Light> pixels, int y)
{
    // A mosaic line has two kinds: of "RGGB", even lines take "RG" and odd ones "GB". Here y
    // counts from the top of the image.
    const std::string_view kinds = format.mosaic ? format.samples.substr(y % 2 * 2, 2) : format.samples;
    const size_t pixelStep = format.mosaic ? 2 : 1;
    // A mosaic has one sample for each pixel, the others as many as there are kinds: 100 pixels
    // give 100 samples as BayerRG8 and 300 as RGB8.
    std::vector<uint16_t> samples(pixels.size() * kinds.size() / pixelStep);
    for (size_t place = 0; place < kinds.size(); ++place) {
        // Fills in the samples of one kind. For RGB8, green goes to samples 1, 4, 7 from pixels 0,
        // 1, 2; in a "RG" line it goes to samples 1, 3, 5 from the pixels of the same numbers. The
        // shift keeps the upper bits, so 4095 becomes 255 at 8 bits.
        const auto take = [&](auto sampleOf) {
            size_t x = format.mosaic ? place : 0;
            for (size_t i = place; i < samples.size(); i += kinds.size(), x += pixelStep)
                samples[i] = std::invoke(sampleOf, pixels[x]) >> (kSensorBits - format.bits);
        };
        if (kinds[place] == 'Y')
            take([](const Light& light) {
                // The weights add up to 256, so full white stays 4095 after the shift.
                return (77 * light.red + 150 * light.green + 29 * light.blue) >> 8;
            });
        else if (kinds[place] == 'a')
            take([](const Light&) { return (1 << kSensorBits) - 1; });
        else
            take(kinds[place] == 'R' ? &Light::red : kinds[place] == 'G' ? &Light::green : &Light::blue);
    }
    return samples;
}

// Collects bits in a word and writes each byte as soon as it is full. The memory belongs to the
// caller and must have room.
class BitWriter
{
public:
    explicit BitWriter(uint8_t* bytes) : m_next(bytes) {}

    void Put(uint32_t value, int bits) // the lowest first
    {
        // The mask lets callers pass a sample with higher bits still in it, as PutGroups does.
        // Fewer than 8 bits are waiting at this point, so 16 more fit easily.
        m_waiting |= (value & ((1u << bits) - 1)) << m_count;
        // With 10 bits a time, 2, 4 and 6 bits are left over after the first three calls, and the
        // fourth writes two bytes: four samples in five bytes.
        for (m_count += bits; m_count >= 8; m_count -= 8) {
            *m_next++ = static_cast<uint8_t>(m_waiting);
            m_waiting >>= 8;
        }
    }

private:
    uint8_t* m_next;
    uint32_t m_waiting = 0;
    int m_count = 0;
};

// A group that the line's end cuts off is left out.
void PutGroups(std::span<const uint16_t> samples, int bits, BitWriter& writer)
{
    // 10 bits leave 2 low ones and groups of 4, 12 bits leave 4 and groups of 2. At 8 bits this
    // would divide by 0, which is why EncodeLine deals with them before.
    const int lowBits = bits - 8;
    const size_t size = 8 / lowBits;
    for (; samples.size() >= size; samples = samples.subspan(size)) {
        // The 10-bit sample 0x2A5 puts 0xA9 here and its low bits, 1, into the shared byte, where
        // the first sample has the lowest place.
        for (const uint16_t sample : samples.first(size))
            writer.Put(sample >> lowBits, 8);
        for (const uint16_t sample : samples.first(size))
            writer.Put(sample, lowBits);
    }
}

// The room of a sample; those of Word32 share two more bits.
int StoredBits(const Format& format)
{
    return format.packing == Whole && format.bits > 8 ? 16 : format.bits;
}

}

// Rounds up, so that each line begins at a byte: 5 pixels of Mono10p have 50 bits and take 7
// bytes. A mosaic pixel has one sample, whatever the length of `samples`.
size_t Format::LineBytes(int width) const
{
    const size_t pixelBits = packing == Word32 ? 32 : StoredBits(*this) * (mosaic ? 1 : samples.size());
    return (width * pixelBits + 7) / 8;
}

void Format::EncodeLine(std::span<const Light> pixels, int y, uint8_t* line) const
{
    const std::vector<uint16_t> values = SamplesOf(*this, pixels, y);
    BitWriter writer(line);
    // One sample is one byte here, and SamplesOf has already brought it down to 255 at most.
    if (bits == 8) {
        std::ranges::copy(values, line);
    } else if (packing == Grouped) {
        PutGroups(values, bits, writer);
    } else {
        const int room = StoredBits(*this);
        // In a Word32 the third sample gets 12 bits, which makes 10 + 10 + 12 = 32 with the top
        // two 0. Samples with 16 bits of room come out with their low byte first.
        for (size_t i = 0; i < values.size(); ++i)
            writer.Put(values[i], packing == Word32 && i % 3 == 2 ? room + 2 : room);
    }
}

const Format& FormatNamed(std::string_view name)
{
    const Format* format = std::ranges::find(kFormats, name, &Format::name);
    if (format == std::end(kFormats))
        throw Failure(ZENT_RETURN_CODE_NOT_AVAILABLE, "No camera sends " + std::string(name));
    return *format;
}

const Format* FindFormat(uint32_t id)
{
    const Format* format = std::ranges::find(kFormats, id, &Format::id);
    return format == std::end(kFormats) ? nullptr : format;
}

// Each name has to be in kFormats, or FormatNamed throws for it.
std::vector<std::string> FormatsOf(Model model)
{
    switch (model) {
    case Model::Mono:
        return {"Mono8", "Mono10", "Mono12", "Mono10p", "Mono12p"};
    case Model::PackedColor:
        return {"BayerRG8", "BayerRG10g40ORX", "BayerRG12g24ORX"};
    case Model::PackedMono:
        return {"Mono8", "Mono10g40ORX", "Mono12g24ORX"};
    default:
        return {"BayerRG8", "BayerRG10", "BayerRG12", "BayerRG10p", "BayerRG12p", "Mono8",
                "Mono10",   "Mono12",    "RGB8",      "BGR8",       "RGB10p32",   "BGR10p32"};
    }
}

}
