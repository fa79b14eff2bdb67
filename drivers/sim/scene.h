// What simulated cameras look at: a test chart with colours, edges, text and a gradient.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace sim {

struct Colour
{
    uint8_t red, green, blue;
};

class Chart
{
public:
    // The chart in the size of a sensor; painted once for each size.
    static std::shared_ptr<const Chart> OfSize(int width, int height);

    int Width() const { return m_width; }
    int Height() const { return m_height; }

    // Repeats outside its size.
    Colour At(int x, int y) const
    {
        return m_colours[static_cast<size_t>(y % m_height) * m_width + x % m_width];
    }

private:
    Chart(int width, int height);

    int m_width, m_height;
    std::vector<Colour> m_colours;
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
