// What a sensor puts out, as its registers have it now. The images are made from this alone.
#pragma once

#include "drivers/sim/axis.h"

#include <cstdint>
#include <functional>
#include <span>

namespace sim {

// Factors; 1 leaves the light as it is. A mono sensor uses green.
struct Gains
{
    double red = 1, green = 1, blue = 1;

    Gains operator*(double factor) const { return {red * factor, green * factor, blue * factor}; }
    Gains operator*(const Gains& other) const
    {
        return {red * other.red, green * other.green, blue * other.blue};
    }
};

constexpr Gains AllColours(double factor)
{
    return {factor, factor, factor};
}

// A line of an image that is being made. Of colour images without a Bayer pattern, each colour has its own.
struct Line
{
    std::span<uint16_t> samples;
    int bits;                     // of a sample
    int y;                        // in the image
    int row;                      // of the sensor that it shows
    std::span<const int> columns; // the same for each sample
};

// Levels run from 0, black, to 1, white. A pixel's level is
//
//     response(scene * exposureMs / Model::exposureMs * gain) + black + columnOffset(column)
//
// The functions are called later and from another thread: they must hold copies of what they need.
struct Output
{
    // The board cuts, bins and subsamples these as it was told, and fills the library's buffer from their
    // beginning. What is too much is dropped; what is missing stays black, unless the board waits for it.
    Axis columns = {}, rows = {};
    bool awaitsAllRows = false;    // no image comes that lacks some
    int redColumn = 0, redRow = 0; // of one red pixel of a Bayer sensor
    bool mixesColours = false;     // neighbours are added, whatever their colours

    double periodMs = 40;  // from image to image; a longer exposure makes it longer
    double exposureMs = 0; // 0: not programmed, the scene shows as it is
    Gains gains = {};
    double black = 0;
    double blur = 0;             // radius in pixels of the image, besides that of the lens
    bool hidesHotPixels = false; // the sensor corrects them

    int jpegQuality = 90;
    bool lumaFirst = false; // YCbCr comes as Y Cr Y Cb, not as Cb Y Cr Y

    // Each may be empty.
    std::function<double(double level)> response = {};   // knee points, gamma, a table
    std::function<double(int column)> columnOffset = {}; // a fixed pattern, or its correction
    std::function<double(int x, int y)> testImage = {};  // levels in place of all the above; of the image
    std::function<void(const Line& line)> alter = {};    // has the last word on each line
    std::function<void(std::span<uint8_t> bytes)> header = {}; // behind the image, with a block status
};

}
