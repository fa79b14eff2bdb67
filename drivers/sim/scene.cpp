/*
 * Paints what the cameras see: a still chart and a ball that moves before it. ChartAt gives the
 * colour at one point, and Chart::Line stores a row of such points for each filter when it is
 * first needed. Chart::OfSize shares one chart among all callers with the same size. The ball
 * depends on the time, so it is worked out anew for each image and never stored in the chart.
 */
#include "drivers/sim/scene.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <map>
#include <memory>
#include <mutex>
#include <numbers>
#include <string_view>
#include <utility>

namespace sim {
namespace {

constexpr int kMostPoints = 2600; // in a line of the chart

// Letters of 5 by 7 dots, a line a byte, the leftmost dot in bit 4.
struct Glyph
{
    char letter;
    std::array<uint8_t, 7> lines;
};

constexpr Glyph kGlyphs[] = {
    {'A', {0x0E, 0x11, 0x11, 0x1F, 0x11, 0x11, 0x11}},
    {'R', {0x1E, 0x11, 0x11, 0x1E, 0x14, 0x12, 0x11}},
    {'V', {0x11, 0x11, 0x11, 0x11, 0x11, 0x0A, 0x04}},
    {'Y', {0x11, 0x11, 0x0A, 0x04, 0x04, 0x04, 0x04}},
};

// Each letter here needs an entry in kGlyphs, because IsTextDot uses the result of its search
// without a check.
constexpr std::string_view kText = "VYRA";

constexpr Colour kPatches[] = {
    {192, 48, 40},  {222, 120, 32}, {228, 200, 40}, {70, 150, 60},
    {48, 160, 176}, {44, 76, 168},  {140, 68, 150}, {226, 130, 150},
};

Colour Mix(Colour a, Colour b, double share)
{
    const auto mix = [&](uint8_t from, uint8_t to) {
        return static_cast<uint8_t>(from + (to - from) * std::clamp(share, 0.0, 1.0) + 0.5);
    };
    return {mix(a.red, b.red), mix(a.green, b.green), mix(a.blue, b.blue)};
}

// Everything below in parts of the height: x from 0 to width / height, y from 0 to 1.
constexpr Colour kPaper{168, 172, 170};
constexpr Colour kInk{28, 30, 36};

bool IsTextDot(double x, double y, double left, double top, double dot)
{
    // Rounding down, not towards 0, gives points just left of the text column -1, so they are
    // rejected instead of widening the first letter.
    const int column = static_cast<int>(std::floor((x - left) / dot));
    const int line = static_cast<int>(std::floor((y - top) / dot));
    if (column < 0 || line < 0 || line >= 7)
        return false;
    const size_t letter = column / 6;
    if (letter >= kText.size() || column % 6 == 5)
        return false;
    const auto glyph = std::ranges::find(kGlyphs, kText[letter], &Glyph::letter);
    // A letter takes six columns, the last one a gap. Column 13 is dot 1 of letter 2, found in bit
    // 3 of the line.
    return glyph->lines[line] >> (4 - column % 6) & 1;
}

Colour ChartAt(double x, double y, double aspect)
{
    const double margin = 0.06;
    const double right = aspect - margin;
    // Text and star shrink with a narrow image: at 1280 by 1024 the aspect is 1.25 and the unit
    // 0.78.
    const double unit = aspect / 1.6; // of what must fit beside each other

    // Colour patches along the top, a grey wedge and a fine gradient along the bottom.
    if (y > margin && y < 0.30 && x > margin && x < right) {
        const double place = (x - margin) / (right - margin) * std::size(kPatches);
        const double within = place - std::floor(place);
        // Points in the gaps between patches go on to the tests below and end up as background.
        if (within > 0.04 && within < 0.96)
            return kPatches[static_cast<size_t>(place)];
    }
    if (y > 0.78 && y < 0.86 && x > margin && x < right) {
        // Eleven steps, from 16 to 16 + 20 * 10 = 216.
        const auto level = static_cast<uint8_t>(16 + 20 * std::floor((x - margin) / (right - margin) * 11));
        return {level, level, level};
    }
    if (y >= 0.86 && y < 0.94 && x > margin && x < right)
        return Mix({16, 16, 16}, {236, 236, 236}, (x - margin) / (right - margin));

    // A star whose rays show how sharp the image is.
    const double dx = x - 1.3 * unit, dy = y - 0.54;
    const double radius = std::sqrt(dx * dx + dy * dy) / unit;
    if (radius < 0.19 && radius > 0.008)
        return std::sin(std::atan2(dy, dx) * 18) > 0 ? kInk : Colour{232, 232, 228};

    if (IsTextDot(x, y, 0.12 * unit, 0.54 - 0.126 * unit, 0.036 * unit))
        return kInk;
    return Mix(kPaper, {120, 128, 140}, y);
}

}

uint8_t Colour::Through(Filter filter) const
{
    // The weights add up to 256, so the shift divides by their sum and white stays 255.
    if (filter == Clear)
        return (red * 77 + green * 150 + blue * 29) >> 8;
    return filter == Red ? red : filter == Green ? green : blue;
}

// Halves the size until a line has fewer than 2600 points: 1936 stays, 4000 becomes 2000 with a
// shift of 1. The shift is declared first in the class because the other two members are computed
// from it.
Chart::Chart(int width, int height)
    : m_shift(std::bit_width(static_cast<unsigned>(width / kMostPoints))),
      m_width(width >> m_shift),
      m_lines(height >> m_shift)
{
}

const uint8_t* Chart::Line(int row, Filter filter) const
{
    const auto height = static_cast<int>(m_lines.size());
    const int y = std::clamp(row >> m_shift, 0, height - 1);
    Painted& line = m_lines[y];
    // Cameras on several threads share the chart. One of them paints the row while others that
    // want it wait, and later calls only read.
    std::call_once(line.once, [&] {
        const double scale = 1.0 / height;
        line.points.resize(kFilters * m_width);
        for (int x = 0; x < m_width; ++x) {
            const Colour colour = ChartAt((x + 0.5) * scale, (y + 0.5) * scale, m_width * scale);
            for (const Filter each : {Red, Green, Blue, Clear})
                line.points[each * m_width + x] = colour.Through(each);
        }
    });
    return &line.points[filter * m_width];
}

const Chart& Chart::OfSize(int width, int height)
{
    // Mutex and map are never destroyed, so threads that still run at exit can use them. Charts
    // are never removed either, which keeps returned references and lines valid.
    static std::mutex& mutex = *new std::mutex;
    static auto& charts = *new std::map<std::pair<int, int>, std::unique_ptr<const Chart>>;
    const std::lock_guard lock(mutex);
    auto& chart = charts[{width, height}];
    if (!chart)
        chart.reset(new Chart(width, height));
    return *chart;
}

// It swings between text and star.
Ball::Ball(int width, int height, double seconds)
    : left(static_cast<int>(width * 0.613)),
      top(static_cast<int>(height * (0.50 + 0.12 * std::sin(seconds * std::numbers::pi / 2)))),
      size(width / 16)
{
}

bool Ball::Covers(int x, int y) const
{
    // Doubled distances keep the centre exact in whole numbers when the size is odd.
    const int dx = 2 * (x - left) - size, dy = 2 * (y - top) - size;
    return dx * dx + dy * dy < size * size;
}

Colour Ball::At(int x, int y) const
{
    // Shading starts at a bright spot up and left of the centre and is darkest from two thirds of
    // the size away.
    const double dx = (x - left - size * 0.35) / size, dy = (y - top - size * 0.3) / size;
    return Mix({250, 214, 120}, {196, 84, 24}, 1.5 * std::hypot(dx, dy));
}

}
