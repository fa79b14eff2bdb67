// Which columns, or which rows, a sensor sends, in the order of sending.
#pragma once

#include "drivers/vyra_driver.h"

#include <cstddef>
#include <span>
#include <vector>

namespace sim {

// Places count from the top left pixel of the upright, whole image: a chip takes its dark margin off the
// values in its registers. Places outside the sensor show what its edge shows.
//
//     Axis(x, width).Reduced(2, kInPairs).Mirrored(flip)   a window, every other pair of it, backwards
//     Axis(y1, height1) + Axis(y2, height2)                two windows
//     Axis(y, 2).RepeatedTo(height)                        line scan
class VYRA_DRIVER_API Axis
{
public:
    Axis() = default;
    Axis(int first, int count); // a count that no sensor has gives no places

    // Binning and subsampling: `together` neighbours stay, of `factor` times as many. Binned pixels show
    // what the first of them sees; a chip that adds their charges tells so in its gains.
    Axis Reduced(int factor, int together) const;
    Axis Scaled(int count, int together) const; // a scaler: that many places, spread evenly over these
    Axis Mirrored(bool mirrored = true) const;
    Axis Cut(int skipped, int count) const; // at most count
    Axis RepeatedTo(int count) const;
    Axis operator+(const Axis& following) const;

    int Count() const { return static_cast<int>(m_places.size()); }
    int operator[](int n) const { return m_places[n]; }
    std::span<const int> Places() const { return m_places; }
    bool operator==(const Axis&) const = default;

private:
    std::vector<int> m_places;
};

constexpr int kSingly = 1, kInPairs = 2; // pairs keep the colours of a Bayer pattern

}
