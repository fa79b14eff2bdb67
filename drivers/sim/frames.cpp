#include "drivers/sim/frames.h"

#include "drivers/sim/scene.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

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

// The samples of one kind of site for each of the chart's 256 levels.
using Levels = std::array<uint16_t, 256>;

Levels LevelsFor(double light, int bits)
{
    const double full = (1 << bits) - 1;
    Levels levels;
    for (size_t i = 0; i < levels.size(); ++i)
        levels[i] = static_cast<uint16_t>(std::min(i / 255.0 * light, 1.0) * full + 0.5);
    return levels;
}

// One line of samples at a time.
class Lines
{
public:
    Lines(const Frame& frame, const Format& format, const VyraImageLayout& layout)
        : m_frame(frame),
          m_format(format),
          m_layout(layout),
          m_samples(layout.right - layout.left + 1),
          m_chart(frame.pattern.kind == Pattern::Kind::Scene
                      ? Chart::OfSize(frame.sensor.width, frame.sensor.height)
                      : nullptr),
          m_ball(frame.sensor.width, frame.sensor.height, frame.seconds),
          m_red(LevelsFor(frame.light.red, format.bits)),
          m_green(LevelsFor(frame.light.green, format.bits)),
          m_blue(LevelsFor(frame.light.blue, format.bits))
    {
    }

    const std::vector<uint16_t>& Line(uint32_t y)
    {
        switch (m_frame.pattern.kind) {
        case Pattern::Kind::Ramp:
            for (uint32_t x = 0; x < m_samples.size(); ++x)
                m_samples[x] = static_cast<uint16_t>(RampValue(x, y, m_frame.number, m_format.bits));
            break;
        case Pattern::Kind::Flat:
        case Pattern::Kind::Wall:
            EvenLine(static_cast<int>(y) + m_layout.top);
            break;
        case Pattern::Kind::Scene:
            SceneLine(static_cast<int>(y) + m_layout.top);
            break;
        }
        return m_samples;
    }

private:
    void EvenLine(int y)
    {
        const bool isLit = m_frame.pattern.kind == Pattern::Kind::Wall;
        const Colour colour{m_frame.pattern.red, m_frame.pattern.green, m_frame.pattern.blue};
        for (size_t i = 0; i < m_samples.size(); ++i) {
            const int x = m_layout.left + static_cast<int>(i);
            const uint8_t seen = SeenAt(colour, x, y, m_format.bayer);
            m_samples[i] = isLit ? LevelsOf(x, y)[seen] : static_cast<uint16_t>(seen << (m_format.bits - 8));
        }
    }

    // An image larger than the sensor shows the chart's edge again and again.
    void SceneLine(int y)
    {
        const uint8_t* const chart = m_chart->Line(std::min(y, m_chart->Height() - 1), m_format.bayer);
        const Levels* const levels[2] = {&LevelsOf(0, y), &LevelsOf(1, y)};
        const int right = m_chart->Width() - 2;
        for (size_t i = 0; i < m_samples.size(); ++i) {
            const int x = m_layout.left + static_cast<int>(i);
            m_samples[i] = (*levels[x & 1])[chart[x < right ? x : right + (x & 1)]];
        }
        DrawBall(y);
    }

    void DrawBall(int y)
    {
        const int first = std::max(m_ball.left, m_layout.left);
        const int last = std::min(m_ball.left + m_ball.size, m_layout.right);
        for (int x = first; x <= last; ++x) {
            if (m_ball.Covers(x, y))
                m_samples[x - m_layout.left] = LevelsOf(x, y)[SeenAt(m_ball.At(x, y), x, y, m_format.bayer)];
        }
    }

    const Levels& LevelsOf(int x, int y) const
    {
        if (!m_format.bayer || (x ^ y) & 1)
            return m_green;
        return y & 1 ? m_blue : m_red;
    }

    const Frame& m_frame;
    const Format& m_format;
    const VyraImageLayout& m_layout;
    std::vector<uint16_t> m_samples;
    const std::shared_ptr<const Chart> m_chart;
    const Ball m_ball;
    const Levels m_red, m_green, m_blue;
};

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

void PaintPacked(Lines& lines, const VyraImageLayout& layout, uint32_t height)
{
    Packer packer(layout.firstLine);
    for (uint32_t y = 0; y < height; ++y) {
        for (const uint16_t sample : lines.Line(y))
            packer.Put(sample);
    }
}

void PaintPlain(Lines& lines, const VyraImageLayout& layout, uint32_t height, Storage storage,
                bool linesRepeat)
{
    for (uint32_t y = 0; y < height; ++y) {
        uint8_t* target = layout.firstLine + static_cast<size_t>(y) * layout.pitch;
        if (linesRepeat && y >= 2) {
            std::memcpy(target, target - 2 * layout.pitch, layout.pitch);
            continue;
        }
        const auto& samples = lines.Line(y);
        if (storage == Storage::Bytes)
            std::copy_n(samples.data(), samples.size(), target);
        else
            std::memcpy(target, samples.data(), samples.size() * sizeof samples[0]);
    }
}

}

FrameSize Paint(const Frame& frame, const VyraImageLayout& layout, size_t room)
{
    const Format* format = FindFormat(layout.pixelType);
    if (!format || layout.right < layout.left || layout.bottom < layout.top || layout.left < 0 ||
        layout.top < 0)
        return {};
    const uint32_t width = layout.right - layout.left + 1;
    const uint32_t height = layout.bottom - layout.top + 1;
    Lines lines(frame, *format, layout);

    if (format->storage == Storage::Packed10) {
        const size_t words = (static_cast<size_t>(width) * height + 2) / 3;
        if (words * 4 > room)
            return {};
        PaintPacked(lines, layout, height);
        return {height, width * 4 / 3};
    }
    const uint32_t lineBytes = width * (format->storage == Storage::Bytes ? 1 : 2);
    if (layout.pitch < lineBytes || static_cast<size_t>(height - 1) * layout.pitch + lineBytes > room)
        return {};
    // An even image costs next to nothing, for those who measure what the library costs.
    const bool linesRepeat = frame.pattern.kind == Pattern::Kind::Flat && layout.pitch == lineBytes;
    PaintPlain(lines, layout, height, format->storage, linesRepeat);
    return {height, layout.pitch};
}

}
