// From the gains of the C interface, 0 to 100, to the factors by which the light is multiplied.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

class CDrvQueueMgr;

namespace camera {

class GainCurve
{
public:
    struct Point
    {
        uint32_t gain;
        double factor;
    };

    // Straight lines between two to five points, the first at gain 0. The last line goes on beyond its end.
    constexpr GainCurve(std::initializer_list<Point> points) : m_count(points.size())
    {
        std::ranges::copy(points, m_points.begin());
    }

    // Equal steps in decibels, from factor 1 to this one at gain 100.
    static constexpr GainCurve Exponential(double highest)
    {
        GainCurve curve{{0, 1}, {100, highest}};
        curve.m_exponential = true;
        return curve;
    }

    double Factor(uint32_t gain) const;
    uint32_t Hundredths(uint32_t gain) const; // of the factor, rounded

private:
    std::array<Point, 5> m_points{};
    size_t m_count;
    bool m_exponential = false;
};

// Curves that several families have.
inline constexpr GainCurve kFourfoldMasterGain{{0, 1}, {50, 2}, {100, 4}};
inline constexpr GainCurve kFourfoldColorGain{{0, 1}, {50, 2}, {80, 3}, {100, 4}};

struct GainFactors
{
    double master = 1, red = 1, green = 1, blue = 1;
};

// The two gain operations of a camera whose board multiplies the colors.
struct GainCurves
{
    GainCurve master, color;

    // The factors after a call of SetHardwareGain. kKeep, and a master gain above 100, leave theirs as it is;
    // a mono camera keeps its color factors and answers the color gains with 0. Throws kNotSupported when
    // color gains are given and the board can't apply them.
    GainFactors Change(GainFactors factors, CDrvQueueMgr& link, bool isColor, uint32_t masterGain,
                       uint32_t* red, uint32_t* green, uint32_t* blue) const;

    // The answer of GetHardwareGain.
    int Tell(uint32_t gain, bool isColor, uint32_t* masterFactor, uint32_t* red, uint32_t* green,
             uint32_t* blue) const;
};

}
