#include "drivers/sim/frames.h"

#include <algorithm>
#include <cstring>

namespace sim {
namespace {

enum class Storage
{
    Bytes,
    Words,
    Packed10, // three samples in four bytes
};

struct Format
{
    int bits;
    Storage storage;
    bool bayer;
};

// Rows of the library's table of pixel types that cameras send.
const Format* FindFormat(uint32_t pixelType)
{
    struct Row
    {
        uint32_t pixelType;
        Format format;
    };
    static constexpr Row rows[] = {
        {1, {8, Storage::Bytes, false}},      {28, {8, Storage::Bytes, false}},
        {2, {10, Storage::Words, false}},     {29, {10, Storage::Words, false}},
        {3, {12, Storage::Words, false}},     {30, {12, Storage::Words, false}},
        {4, {16, Storage::Words, false}},     {24, {16, Storage::Words, false}},
        {5, {8, Storage::Bytes, true}},       {6, {10, Storage::Words, true}},
        {7, {12, Storage::Words, true}},      {25, {16, Storage::Words, true}},
        {22, {10, Storage::Packed10, false}}, {23, {10, Storage::Packed10, true}},
    };
    const auto row = std::ranges::find(rows, pixelType, &Row::pixelType);
    return row == std::end(rows) ? nullptr : &row->format;
}

// Packs samples without regard to the ends of lines.
class Packer
{
public:
    explicit Packer(uint8_t* target) : m_target(target) {}
    ~Packer()
    {
        if (m_count)
            Flush();
    }

    void Put(uint16_t sample)
    {
        m_word |= static_cast<uint32_t>(sample) << (10 * m_count);
        if (++m_count == 3)
            Flush();
    }

private:
    void Flush()
    {
        std::memcpy(m_target, &m_word, sizeof m_word);
        m_target += sizeof m_word;
        m_word = 0;
        m_count = 0;
    }

    uint8_t* m_target;
    uint32_t m_word = 0;
    int m_count = 0;
};

void PaintPacked(Samples& samples, const VyraImageLayout& layout, int height)
{
    Packer packer(layout.firstLine);
    for (int y = 0; y < height; ++y) {
        for (const uint16_t sample : samples.Line(y))
            packer.Put(sample);
    }
}

void PaintPlain(Samples& samples, const VyraImageLayout& layout, int height, Storage storage)
{
    for (int y = 0; y < height; ++y) {
        uint8_t* target = layout.firstLine + static_cast<size_t>(y) * layout.pitch;
        if (samples.RepeatsLineBeforeLast(y))
            std::memcpy(target, target - 2 * layout.pitch, layout.pitch);
        else if (const auto line = samples.Line(y); storage == Storage::Bytes)
            std::ranges::copy(line, target);
        else
            std::memcpy(target, line.data(), line.size_bytes());
    }
}

}

FrameSize Paint(const Frame& frame, const VyraImageLayout& layout, size_t room)
{
    const Format* format = FindFormat(layout.pixelType);
    const int width = layout.right - layout.left + 1, height = layout.bottom - layout.top + 1;
    if (!format || width <= 0 || height <= 0 || layout.left < 0 || layout.top < 0)
        return {};
    const auto filter = format->bayer ? std::nullopt : std::optional(Clear);
    const auto lines = static_cast<uint32_t>(height);

    if (format->storage == Storage::Packed10) {
        const size_t words = (static_cast<size_t>(width) * height + 2) / 3;
        if (words * 4 > room)
            return {};
        Samples samples(frame, width, height, format->bits, filter);
        PaintPacked(samples, layout, height);
        return {lines, static_cast<uint32_t>(width * 4 / 3)};
    }
    // Some sensors send more columns than the image has, and the buffer has room for them.
    const auto columns = static_cast<int>(layout.pitch / (format->storage == Storage::Bytes ? 1 : 2));
    if (columns < width || size_t{lines} * layout.pitch > room)
        return {};
    Samples samples(frame, columns, height, format->bits, filter);
    PaintPlain(samples, layout, height, format->storage);
    return {lines, layout.pitch};
}

}
