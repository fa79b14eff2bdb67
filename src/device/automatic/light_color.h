// The colour of glowing light at a temperature, and the temperature of a colour.
#pragma once

#include <cstdint>
#include <optional>

namespace ColorTemperature {

// Colour spaces, as a mask and one by one.
enum ColorModel : uint32_t
{
    SrgbD50 = 1, // adapted to a white of 5000 K
    Srgb = 2,
    CieRgb = 4,
    EciRgb = 8,
    AdobeRgb = 16,
    AllColorModels = 31,
};

struct Rgb // with the colour space's gamma
{
    double red, green, blue;
};

constexpr uint32_t kLowestTemperature = 2000, kHighestTemperature = 19999; // kelvin

// The linear parts add up to 1. None outside the limits above.
std::optional<Rgb> TemperatureToRgb(uint32_t kelvin, ColorModel model);
std::optional<uint32_t> RgbToTemperature(const Rgb& color,
                                         ColorModel model); // none for colours far from light

}
