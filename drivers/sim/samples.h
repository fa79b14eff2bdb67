// The samples of one image: the scene, as the sensor's output has it.
#pragma once

#include "drivers/sim/delivery.h"
#include "drivers/sim/models.h"
#include "drivers/sim/scene.h"
#include "drivers/sim/sim.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace sim {

struct Frame
{
    const Sensor& sensor;
    const Delivery& delivery;
    sim::Pattern pattern;
    double noise;    // at white, as a share of it
    uint32_t number; // since the capture started
    double seconds;  // what moves in the scene goes by this time
};

class Samples
{
public:
    // Without a filter for all pixels, they have those of the Bayer pattern.
    Samples(const Frame& frame, int width, int height, int bits, std::optional<Filter> filter);

    std::span<const uint16_t> Line(int y); // until the next call
    bool RepeatsLineBeforeLast(int y) const;

private:
    using Levels = std::array<uint16_t, 256>; // the samples for each brightness in the scene

    Levels LevelsFor(Filter filter, double gain, double noise) const;
    uint16_t Sample(double level) const;
    std::array<Filter, 2> Filters(int row) const; // of even and odd columns
    void Look(int row, std::span<uint8_t> seen) const;
    void LookAtChart(int row, std::span<uint8_t> seen) const;
    void LookBlurred();
    void Expose(int y);
    void MarkPixels(int row);

    const Frame& m_frame;
    const Output& m_output;
    const int m_bits;
    const std::optional<Filter> m_filter;
    const bool m_isLit;
    const std::span<const int> m_columns, m_rows; // those that the image has room for

    std::vector<std::array<Levels, kFilters>> m_levels; // with noise, for each number of heads
    std::vector<int> m_columnOffsets;                   // in samples; empty: none
    std::vector<uint8_t> m_seen;                        // a line; of a blurred image, all lines
    bool m_isBlurred = false;
    std::vector<uint16_t> m_samples;
};

}
