// What simulated cameras look at: a test chart with colours, edges, text and a gradient.
#pragma once

#include <algorithm>
#include <cstdint>
#include <mutex>
#include <vector>

namespace sim {

enum Filter : uint8_t // before a pixel
{
    Red,
    Green,
    Blue,
    Clear,
};
constexpr size_t kFilters = 4;

struct Colour
{
    uint8_t red, green, blue;

    uint8_t Through(Filter filter) const;
};

// Lines are painted when they are first looked at. The largest sensors see each point of it with several
// pixels, and all see its edge again and again beyond their own.
class Chart
{
public:
    static const Chart& OfSize(int width, int height); // of a sensor

    const uint8_t* Line(int row, Filter filter) const;
    int Place(int column) const { return std::clamp(column >> m_shift, 0, m_width - 1); } // in a line

private:
    Chart(int width, int height);

    struct Painted
    {
        std::once_flag once;
        std::vector<uint8_t> points; // a line for each filter
    };

    const int m_shift, m_width;
    mutable std::vector<Painted> m_lines;
};

// What moves before the chart.
struct Ball
{
    Ball(int width, int height, double seconds);

    int left, top, size;
    bool Covers(int x, int y) const;
    Colour At(int x, int y) const;
};

}
