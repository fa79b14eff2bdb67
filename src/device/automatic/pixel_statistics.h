// What automatic controls and applications want to know of an image's pixels: means and histograms.
#pragma once

#include "device/automatic/software_control.h"
#include "img/captured_image.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

struct ImageMemoryDescriptor;

// All measure the whole image where it shows nothing of the area, or none is set.

// Mean of sampled pixels, 0 to 255 at every depth. None for colour modes that can't be measured.
std::optional<int32_t> MeasureBrightness(const CapturedImage& image, const ControlArea& area);

struct ColorMeans
{
    int32_t red = 0, green = 0, blue = 0;
};

// The same by colour; zeros for modes without red, green and blue.
ColorMeans MeasureColors(const CapturedImage& image, const ControlArea& area);

// How often each value occurs in an area, every pixel counted, with 8 bits at most.
struct ValueCounts
{
    std::array<std::vector<uint32_t>, 3> channels; // red, green, blue; only the first for grey and raw images
    std::vector<uint32_t> mean;                    // of the three
    uint64_t pixels = 0;

    bool IsGrey() const { return mean.empty(); }
};

bool CanCountValues(uint32_t colorMode);
ValueCounts CountValues(const CapturedImage& image, const ControlArea& area,
                        bool parallel); // else throws kNotSupported

// For vy_GetImageHistogram: 256 counters each for blue, green and red, or only the first for 8-bit grey.
void ComputeImageHistogram(const ImageMemoryDescriptor& image, uint32_t colorMode, uint32_t* histogram,
                           bool parallel);
