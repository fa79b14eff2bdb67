// Images in the formats of the simulated SDK's cameras, as light and back.
#pragma once

#include "drivers/zent_sdk/camera/formats.h"

#include <cstdint>
#include <span>
#include <vector>

namespace ipl_sim {

using zent_sim::Format;
using zent_sim::Light;

constexpr int kMostLight = 4095;

// Of a line, 12 bits each: one for each pixel of a mosaic, else all those of a pixel one after the other.
std::vector<uint16_t> ReadSamples(const Format& format, const uint8_t* line, int width);

// All pixels, line by line. A cell of a mosaic gives its colors to its four pixels.
std::vector<Light> ReadImage(const Format& format, const uint8_t* bytes, int width, int height);
void WriteImage(const Format& format, std::span<const Light> pixels, int width, uint8_t* bytes);

}
