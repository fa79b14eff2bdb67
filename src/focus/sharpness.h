// How sharp an image is: figures that grow with its sharpness, for focus searches and vy_Measure.
#pragma once

#include <vyra/vyra.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

// To focus on a region, look at all of it: a sharp edge hides between the pixels of a coarser grid, and the
// search would find the place where it is blurred.
struct SharpnessRegion
{
    VY_RECT rect;
    uint32_t weight;
    uint8_t x_step = 1, y_step = 1; // every so many columns and lines; 0 is taken for 1
};

namespace auto_focus::sharpness {

struct Imeasure_sharpness
{
    virtual ~Imeasure_sharpness() = default;
    virtual bool supports_color_mode(uint32_t color_mode) const = 0;

    // Of the regions, by their weights. A region is relative when its place is that in memory; else it stands
    // in the coordinates of the image area. 0 after a cancellation, and for regions with hardly any
    // structure.
    virtual double measure(const void* image, int pitch, uint32_t color_mode, const VY_RECT& image_area,
                           bool region_x_relative, bool region_y_relative, bool parallel) const = 0;
};

}

// Gradients below the threshold don't count; the cancel flag must outlive the measure. Null: no such
// algorithm.
std::unique_ptr<auto_focus::sharpness::Imeasure_sharpness>
CreateSharpnessMeasure(uint8_t algorithm, const std::vector<SharpnessRegion>& regions, uint32_t threshold,
                       const std::atomic<bool>& cancel);
