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

    // A line as the sensor's pixels see it, behind its colour filter or without.
    const uint8_t* Line(int y, bool bayer) const
    {
        return (bayer ? m_filtered : m_grey).data() + static_cast<size_t>(y) * m_width;
    }

private:
    Chart(int width, int height);

    int m_width, m_height;
    std::vector<uint8_t> m_filtered, m_grey;
};

// What the pixel at x, y sees of a colour. The sensor begins with a red pixel, which has green ones beside
// and below it.
uint8_t SeenAt(const Colour& colour, int x, int y, bool bayer);

// What moves before the chart.
struct Ball
{
    Ball(int width, int height, double seconds);

    int left, top, size;
    bool Covers(int x, int y) const;
    Colour At(int x, int y) const;
};

}
