/*
 * Turns light temperatures into colour gains and back, and uses both to track the scene's light.
 * ColorTemperatureCtrl scales the sensor's default gain factors by the colour of the light.
 * AwbTemperatureModel takes the means of an image, divides out the gains in force, estimates the
 * temperature and moves the sensor a quarter of the way there. Its Start has to come before the
 * first Step of a new run; from then on the state carries over from image to image.
 */
#include "device/automatic/color_temperature.h"

#include "base/errors.h"
#include "device/automatic/light_color.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <ranges>

using namespace ColorTemperature;

namespace {

constexpr uint32_t kLowestMinimum = 2200; // kelvin
constexpr uint32_t kHighestGain = 100;

using Factors = std::array<uint32_t, 3>; // of red, green and blue

// Relies on the codes for red, green and blue following one another. The first failure ends the
// loop and leaves the later factors as the caller set them.
int GetFactors(CDevice& device, const std::array<uint32_t, 3>& gains, Factors& factors)
{
    int code = kSuccess;
    for (uint32_t i = 0; i < 3 && code == kSuccess; ++i)
        code = device.sensor.GetGainFactorTable(VY_GAIN_FACTOR_GET_RED + i, gains[i], &factors[i]);
    return code;
}

// Those that show the light's own color.
int GetDefaultFactors(CDevice& device, Factors& factors)
{
    uint32_t master = 0;
    std::array<uint32_t, 3> gains{};
    const int code = device.GetDefaultHardwareGains(&master, &gains[0], &gains[1], &gains[2]);
    return code == kSuccess ? GetFactors(device, gains, factors) : code;
}

int GetCurrentFactors(CDevice& device, Factors& factors)
{
    // The master gain acts on the three colours alike, so it is read and dropped.
    uint32_t master = 0;
    std::array<uint32_t, 3> gains{};
    device.sensor.GetCurrentGains(&master, &gains[0], &gains[1], &gains[2]);
    return GetFactors(device, gains, factors);
}

}

bool IsColorModel(uint32_t model)
{
    // A single bit is asked for because a mask names several models: 4 passes, 3 does not, 32 lies
    // outside the mask and 0 has no bit.
    return std::has_single_bit(model) && (model & AllColorModels);
}

int ColorTemperatureCtrl::SetColorModel(uint32_t model)
{
    if (!IsColorModel(model))
        return kNotSupported;
    m_colorModel = model;
    return kSuccess;
}

// The warmest light for which the sensor's blue gain is strong enough.
int ColorTemperatureCtrl::GetMinimumTemperature(uint32_t* kelvin) const
{
    uint32_t strongest = 0;
    if (int code = m_device->sensor.GetGainFactorTable(VY_GAIN_FACTOR_GET_BLUE, kHighestGain, &strongest);
        code != kSuccess)
        return code;
    // Blue starts at the highest value so that a ComputeGains that fails, and writes nothing,
    // counts as too warm.
    uint32_t red = 0, green = 0, blue = UINT32_MAX;
    const auto isTooWarm = [&](uint32_t step) {
        ComputeGains(kLowestMinimum + step * kIncrement, &red, &green, &blue);
        return blue >= strongest;
    };
    // A binary search, which needs the blue gain to fall as the temperature rises. When no step is
    // cool enough it yields the end, 780, and thereby 2200 + 10 * 780 = 10000 K.
    const std::ranges::iota_view steps(0u, (kMaximum - kLowestMinimum) / kIncrement);
    *kelvin = kLowestMinimum + kIncrement * *std::ranges::partition_point(steps, isTooWarm);
    return kSuccess;
}

int ColorTemperatureCtrl::ComputeGains(uint32_t kelvin, uint32_t* red, uint32_t* green, uint32_t* blue) const
{
    std::array<uint32_t, 3> factors{};
    if (int code = GetDefaultFactors(*m_device, factors); code != kSuccess)
        return code;

    *red = *green = *blue = 0;
    // Light outside the table's limits leaves three zeros and still reports success, so callers
    // have to look at the gains too.
    const auto light = TemperatureToRgb(kelvin, ColorModel(m_colorModel));
    if (!light)
        return kSuccess;
    // Green is the reference. With factors of 100 and light of 1, 0.5 and 0.25 the wanted gains
    // are 50, 100 and 200; divided by the least they become 100, 200 and 400.
    const std::array wanted{factors[0] * light->green / light->red, double(factors[1]),
                            factors[2] * light->green / light->blue};
    const double least = std::ranges::min(wanted);
    if (!(least > 0))
        return kSuccess;
    *red = uint32_t(wanted[0] / least * 100);
    *green = uint32_t(wanted[1] / least * 100);
    *blue = uint32_t(wanted[2] / least * 100);
    return kSuccess;
}

int ColorTemperatureCtrl::EstimateTemperature(double red, double green, double blue, uint32_t* kelvin) const
{
    // Black gives 0 / 0 here; the search finds no temperature for that and the result is kFailure.
    const double brightest = std::max({red, green, blue});
    const auto found =
        RgbToTemperature({red / brightest, green / brightest, blue / brightest}, ColorModel(m_colorModel));
    if (!found)
        return kFailure;
    *kelvin = *found;
    return kSuccess;
}

void AwbTemperatureModel::Start()
{
    // m_temperature stays, so tracking resumes from the last value. Clearing m_isSet makes the
    // next successful Step send it even when it is close already.
    m_isSet = m_isSettled = false;
    m_lastDifference = m_jumps = 0;
}

void AwbTemperatureModel::Step(int32_t red, int32_t green, int32_t blue)
{
    constexpr int32_t kCloseEnough = 100; // kelvin
    constexpr int32_t kMostJumps = 4;
    const auto command = [&](uint32_t code, uint32_t& kelvin) {
        return m_device.sensor.ColorTemperatureCommand(code, &kelvin, sizeof kelvin);
    };
    uint32_t estimate = 0, nextLevel = 0, warmest = 0;
    if (EstimateLight({red, green, blue}, &estimate) != kSuccess ||
        command(VY_COLOR_TEMPERATURE_MIN, warmest) != kSuccess) {
        // Without an estimate the sensor gets the default, while m_temperature keeps the tracked
        // value for the next image.
        m_isSettled = false;
        uint32_t standard = ColorTemperatureCtrl::kDefault;
        command(VY_COLOR_TEMPERATURE_SET, standard);
        return;
    }
    // Dark images and blue light have more than that between one level and the next.
    int32_t tolerance = kCloseEnough;
    if (EstimateLight({red + 1, green, blue - 1}, &nextLevel) == kSuccess)
        tolerance = std::max(tolerance, std::abs(int32_t(nextLevel) - int32_t(estimate)));
    // Light warmer than the sensor can balance counts as its warmest, or the difference would
    // never close.
    const int32_t difference = int32_t(std::max(estimate, warmest)) - int32_t(m_temperature);
    // Evaluated anew at each call, as m_jumps changes in between: a tolerance of 100 K grows to
    // 1600 K after four jumps.
    const auto isClose = [&] { return std::abs(difference) < tolerance << m_jumps; };
    if (m_isSettled && !isClose()) // another light
        m_jumps = 0;
    else if (!m_isSettled && int64_t{difference} * m_lastDifference < 0)
        m_jumps = std::min(m_jumps + 1, kMostJumps);
    m_isSettled = m_isSet && isClose();
    if (m_isSettled)
        return;
    // The sign of this difference tells the next Step whether it has jumped over the target.
    // Moving by a quarter damps the approach: from 5500 K towards 6500 K it goes to 5750 K first.
    m_lastDifference = difference;
    m_temperature += difference / 4;
    command(VY_COLOR_TEMPERATURE_SET, m_temperature);
    m_isSet = true;
}

// The image is balanced already: its color is that of the light only without the gains that do it.
int AwbTemperatureModel::EstimateLight(const std::array<int32_t, 3>& means, uint32_t* kelvin) const
{
    Factors neutral{}, current{};
    int code = GetDefaultFactors(m_device, neutral);
    if (code == kSuccess)
        code = GetCurrentFactors(m_device, current);
    if (code != kSuccess)
        return code;
    // A mean of 120 under a factor of 150, where 100 is neutral, stands for light of 80. The lower
    // bounds of 1 keep dark means and zero factors out of the ratios.
    std::array<double, 3> light{};
    for (size_t i = 0; i < light.size(); ++i)
        light[i] = double(std::max(means[i], 1)) * neutral[i] / std::max(current[i], 1u);
    const auto [red, green, blue] = light;
    if (estimator.EstimateTemperature(red, green, blue, kelvin) != kSuccess) {
        // Strongly coloured light has no entry in the table, but the order of its colours still
        // tells the side. The 0 for warm light is raised by Step to the sensor's minimum.
        const bool isWarm = red > green && green > blue, isCold = blue > green && green > red;
        if (!isWarm && !isCold)
            return kFailure;
        *kelvin = isWarm ? 0 : ColorTemperatureCtrl::kMaximum; // beyond the table
    }
    *kelvin = std::min(*kelvin, ColorTemperatureCtrl::kMaximum);
    return kSuccess;
}
