/*
 * Turns gain settings into multiplication factors, along straight lines between given points or on
 * an exponential curve. Change works on a copy of the factors and hands it back, so the caller's
 * own set stays as it was when the board check throws.
 */
#include "camera/gain_curve.h"

#include "camera/camera.h"
#include "camera/truncate.h"

#include <cmath>

namespace camera {

namespace {

constexpr uint32_t kHighestGain = 100;

}

double GainCurve::Factor(uint32_t gain) const
{
    if (m_exponential)
        return std::pow(m_points[1].factor, double(gain) / kHighestGain);

    size_t end = 1;
    // Ends at the segment that holds the gain, or at the last one. With points at 0, 50 and 100
    // and factors 1, 2 and 4, gain 75 falls in the second and gives (2 * 50 + 2 * 25) / 50 = 3.
    while (end + 1 < m_count && gain >= m_points[end].gain)
        ++end;
    const Point& from = m_points[end - 1];
    const Point& to = m_points[end];
    // One division, and that last: a factor such as 1.32 then compares equal with its literal.
    const double span = to.gain - from.gain;
    return (from.factor * span + (to.factor - from.factor) * (gain - from.gain)) / span;
}

uint32_t GainCurve::Hundredths(uint32_t gain) const
{
    return ToU32(100 * Factor(gain) + 0.5);
}

GainFactors GainCurves::Change(GainFactors factors, CDrvQueueMgr& link, bool isColor, uint32_t masterGain,
                               uint32_t* red, uint32_t* green, uint32_t* blue) const
{
    // Comes before the mono test below, so a mono camera's color gains need the capability too.
    if (*red != kKeep || *green != kKeep || *blue != kKeep)
        Require(link.board.Has(capability::ColourGains), kNotSupported);
    if (masterGain <= kHighestGain)
        factors.master = master.Factor(masterGain);

    const auto change = [&](double& factor, uint32_t* gain) {
        if (!isColor)
            *gain = 0;
        else if (*gain != kKeep)
            factor = color.Factor(*gain);
    };
    change(factors.red, red);
    change(factors.green, green);
    change(factors.blue, blue);
    return factors;
}

int GainCurves::Tell(uint32_t gain, bool isColor, uint32_t* masterFactor, uint32_t* red, uint32_t* green,
                     uint32_t* blue) const
{
    *masterFactor = master.Hundredths(gain);
    *red = *green = *blue = isColor ? color.Hundredths(gain) : 100;
    return kSuccess;
}

}
