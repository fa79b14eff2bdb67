// Several areas in one image, for sensors that read a grid: some bands of columns and some bands of rows, and
// every place where two of them cross. The image is the bands put side by side.
#pragma once

#include <vyra/vyra.h>

#include <cstdint>
#include <span>
#include <vector>

namespace camera {

struct Band
{
    uint32_t start = 0, size = 0;
};

struct WindowGrid
{
    std::vector<Band> columns, rows; // rising

    uint32_t Width() const;
    uint32_t Height() const;
};

uint32_t HeightOf(const VY_AOI_ROWS& bands); // of the image, for sensors that read whole rows

// What a sensor asks of its bands in one direction, in pixels.
struct BandLimits
{
    uint32_t sensorSize;
    uint32_t minSize;      // of one band
    uint32_t minImageSize; // of all together
    uint32_t sizeStep;
    uint32_t startStep = 1;
};

struct GridLimits
{
    uint32_t bands; // the most in each direction
    BandLimits columns, rows;
};

// The entries of a caller's list. Throws kInvalidParameter unless it has so many.
std::span<VY_AOI_AREA> AreasOf(const VY_AOI_LIST* list, uint32_t count);

// The bands in which the areas lie; those that are too many, or start outside the sensor, are left out.
WindowGrid GridOf(std::span<const VY_AOI_AREA> areas, const GridLimits& limits);

// Gives each area its status, and says whether the sensor can read them all. If so, free entries become the
// crossings that nobody asked for. GridOf then tells the size of the image.
bool CheckAndCompleteGrid(std::span<VY_AOI_AREA> areas, const GridLimits& limits);

// The example that the C interface hands out: two areas on the diagonal, and the two that complete their
// grid. Each is a fifth of the sensor, rounded down to the steps. Throws kNotSupported when there is no room
// for four.
void FillDefaultGrid(std::span<VY_AOI_AREA> areas, uint32_t sensorWidth, uint32_t sensorHeight,
                     uint32_t stepX, uint32_t stepY);

}
