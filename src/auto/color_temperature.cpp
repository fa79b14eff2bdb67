/*
 * Converts between colour temperatures and colour gains, and steers the sensor's temperature by
 * the means of images. ComputeGains goes from kelvin to gains, EstimateTemperature from means to
 * kelvin, both by the selected colour model. AwbTemperatureModel runs the estimate for each image
 * and approaches it in steps. Computing gains needs a device set beforehand; estimating doesn't.
 */
#include "auto/color_temperature.h"

#include "auto/light_color.h"
#include "base/errors.h"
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

}

bool IsColorModel(uint32_t model)
{
    // Exactly one known bit: 0 and combinations of models are refused.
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
    // Blue starts at the maximum, so that a failing ComputeGains counts as too warm.
    uint32_t red = 0, green = 0, blue = UINT32_MAX;
    // Warm light has little blue and needs much blue gain, so this holds for the low steps and
    // then no more, as the binary search below requires.
    const auto isTooWarm = [&](uint32_t step) {
        ComputeGains(kLowestMinimum + step * kIncrement, &red, &green, &blue);
        return blue >= strongest;
    };
    // 780 steps of 10 kelvin; if all are too warm, the result is kMaximum.
    const std::ranges::iota_view steps(0u, (kMaximum - kLowestMinimum) / kIncrement);
    *kelvin = kLowestMinimum + kIncrement * *std::ranges::partition_point(steps, isTooWarm);
    return kSuccess;
}

int ColorTemperatureCtrl::ComputeGains(uint32_t kelvin, uint32_t* red, uint32_t* green, uint32_t* blue) const
{
    uint32_t master = 0;
    std::array<uint32_t, 3> gains{};
    int code = m_device->GetDefaultHardwareGains(&master, &gains[0], &gains[1], &gains[2]);
    std::array<uint32_t, 3> factors{};
    // Relies on the red, green and blue query codes being consecutive. The first failure ends the
    // loop, before any output is written.
    for (uint32_t i = 0; i < 3 && code == kSuccess; ++i)
        code = m_device->sensor.GetGainFactorTable(VY_GAIN_FACTOR_GET_RED + i, gains[i], &factors[i]);
    if (code != kSuccess)
        return code;

    *red = *green = *blue = 0;
    // A temperature without a light colour still returns success, with all three gains 0.
    const auto light = TemperatureToRgb(kelvin, ColorModel(m_colorModel));
    if (!light)
        return kSuccess;
    // Green is the reference: light with twice as much red as green halves the red factor.
    const std::array wanted{factors[0] * light->green / light->red, double(factors[1]),
                            factors[2] * light->green / light->blue};
    // Dividing by the smallest makes it 100: factors of 150, 100 and 250 stay as they are, while
    // 300, 200 and 500 become the same.
    const double least = std::ranges::min(wanted);
    if (!(least > 0))
        return kSuccess;
    *red = uint32_t(wanted[0] / least * 100);
    *green = uint32_t(wanted[1] / least * 100);
    *blue = uint32_t(wanted[2] / least * 100);
    return kSuccess;
}

int ColorTemperatureCtrl::EstimateTemperature(int32_t red, int32_t green, int32_t blue,
                                              uint32_t* kelvin) const
{
    // At least 1, so a black image counts as neutral grey and the division below has no zero.
    const double r = std::max(red, 1), g = std::max(green, 1), b = std::max(blue, 1);
    const double brightest = std::max({r, g, b});
    const auto found =
        RgbToTemperature({r / brightest, g / brightest, b / brightest}, ColorModel(m_colorModel));
    if (!found)
        return kFailure;
    *kelvin = *found;
    return kSuccess;
}

void AwbTemperatureModel::Step(int32_t red, int32_t green, int32_t blue)
{
    constexpr int32_t kCloseEnough = 100; // kelvin
    const auto set = [&](uint32_t kelvin) {
        m_device.sensor.ColorTemperatureCommand(VY_COLOR_TEMPERATURE_SET, &kelvin, sizeof kelvin);
    };
    uint32_t estimate = 0;
    if (estimator.EstimateTemperature(red, green, blue, &estimate) != kSuccess) {
        set(ColorTemperatureCtrl::kDefault);
        return;
    }
    // Subtracted as signed numbers, since the estimate may lie below the current temperature.
    const int32_t difference = int32_t(estimate) - int32_t(m_temperature);
    m_isSettled = std::abs(difference) < kCloseEnough;
    if (m_isSettled)
        return;
    // A quarter of the way damps the control: from 5500 towards 4500 the first step leads to 5250.
    m_temperature += difference / 4;
    set(m_temperature);
}
