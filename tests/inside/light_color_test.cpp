// Colour temperatures to colours and back, against published whites.
#include "device/automatic/light_color.h"

#include <gtest/gtest.h>

#include <iterator>

using namespace ColorTemperature;

namespace {

// The order counts: the first test pairs each model with the white at the same index.
constexpr ColorModel kModels[] = {SrgbD50, Srgb, CieRgb, EciRgb, AdobeRgb};

TEST(LightColor, EqualChannelsAreTheWhiteOfTheColorSpace)
{
    constexpr uint32_t whites[] = {5001, 6502, 5454, 5001, 6502};
    for (size_t i = 0; i < std::size(kModels); ++i)
        EXPECT_EQ(RgbToTemperature({0.5, 0.5, 0.5}, kModels[i]), whites[i]) << kModels[i];
}

TEST(LightColor, TemperaturesComeBack)
{
    // The way back isn't exact, 6493 instead of 6500, so the loop allows 0.2 percent, which is 13
    // K here.
    EXPECT_EQ(RgbToTemperature(*TemperatureToRgb(6500, Srgb), Srgb), 6493u);
    for (ColorModel model : kModels)
        for (uint32_t kelvin = 2000; kelvin <= 10000; kelvin += 47) {
            const auto back = RgbToTemperature(TemperatureToRgb(kelvin, model).value(), model);
            EXPECT_NEAR(back.value_or(0), kelvin, 0.002 * kelvin) << model;
        }
    // Temperatures from 2000 to 19999 have a color; both neighbors of that range give nothing.
    EXPECT_FALSE(TemperatureToRgb(1999, Srgb));
    EXPECT_TRUE(TemperatureToRgb(19999, Srgb));
    EXPECT_FALSE(TemperatureToRgb(20000, Srgb));
    // Black has no ratio between its channels and so no temperature.
    EXPECT_FALSE(RgbToTemperature({0, 0, 0}, Srgb));
}

}
