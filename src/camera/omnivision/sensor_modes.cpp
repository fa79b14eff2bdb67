/*
 * Holds the tables that turn an image format and a pixel clock into settings of the sensor, and
 * looks them up. One table has the timing, with a row for each combination of format, JPEG on or
 * off, and the clocks 35, 30, 18 and 9. The other has a row for each format, with its windows on
 * the sensor and its list of analog registers. The format id ties them together, so a new format
 * needs a row in the second table and eight in the first. Lookups hand out references into these
 * constant tables, which stay valid as long as the program runs.
 */
#include "camera/omnivision/sensor_modes.h"

#include "base/errors.h"
#include "camera/table_checksum.h"

#include <algorithm>

namespace camera::omnivision {

namespace {

// clang-format off
constexpr SensorModeTiming kModes[]{
    { 4, false, 35, {0x18, 0xD1, 0x6A, 0x03}, 1, 2844, 1977,  6745, 0x00},
    { 4, false, 30, {0x1A, 0xA1, 0x62, 0x03}, 1, 2844, 1976,  6486, 0x00},
    { 4, false, 18, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2391,  4136, 0x00},
    { 4, false,  9, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 4136,  4136, 0x00},
    { 5, false, 35, {0x18, 0xD1, 0x6A, 0x03}, 1, 2844, 1977,  6745, 0x00},
    { 5, false, 30, {0x18, 0xD1, 0x6A, 0x03}, 1, 2844, 1977,  6745, 0x00},
    { 5, false, 18, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2391,  4136, 0x00},
    { 5, false,  9, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2585,  4136, 0x00},
    { 6, false, 35, {0x1A, 0xC1, 0x7B, 0x04}, 1, 2844, 1491,  5088, 0x00},
    { 6, false, 30, {0x1A, 0xC1, 0x7B, 0x04}, 1, 2844, 1491,  5088, 0x00},
    { 6, false, 18, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2391,  4136, 0x00},
    { 6, false,  9, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2391,  4136, 0x00},
    {20, false, 35, {0x18, 0xD1, 0x6A, 0x03}, 1, 2844, 1977,  6745, 0x00},
    {20, false, 30, {0x18, 0xD1, 0x6A, 0x03}, 1, 2844, 1977,  6745, 0x00},
    {20, false, 18, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2391,  4136, 0x00},
    {20, false,  9, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2391,  4136, 0x00},
    { 8, false, 35, {0x18, 0xD1, 0x6A, 0x03}, 1, 2844, 1977,  6745, 0x00},
    { 8, false, 30, {0x18, 0xD1, 0x6A, 0x03}, 1, 2844, 1977,  6745, 0x00},
    { 8, false, 18, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2391,  4136, 0x00},
    { 8, false,  9, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2585,  4136, 0x00},
    { 9, false, 35, {0x18, 0xD1, 0x6A, 0x03}, 1, 2844, 1977,  6745, 0x00},
    { 9, false, 30, {0x18, 0xD1, 0x6A, 0x03}, 1, 2844, 1977,  6745, 0x00},
    { 9, false, 18, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2391,  4136, 0x00},
    { 9, false,  9, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2585,  4136, 0x00},
    {12, false, 35, {0x18, 0xD1, 0x6A, 0x03}, 1, 2844, 1977,  6745, 0x00},
    {12, false, 30, {0x1A, 0xA1, 0x62, 0x03}, 1, 2844, 1976,  6486, 0x00},
    {12, false, 18, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 2391,  4136, 0x00},
    {12, false,  9, {0x1A, 0xC1, 0x19, 0x01}, 1, 2844, 4136,  4136, 0x00},
    {32, false, 35, {0x1A, 0x41, 0x5E, 0x07}, 2, 1892,  795, 28056, 0x00},
    {32, false, 30, {0x18, 0x31, 0x15, 0x01}, 2, 1892,  796, 26116, 0x00},
    {32, false, 18, {0x1A, 0x71, 0x57, 0x07}, 2, 1892,  795, 14838, 0x00},
    {32, false,  9, {0x18, 0x81, 0x43, 0x12}, 2, 1892,  794,  7811, 0x00},
    {13, false, 35, {0x18, 0x21, 0x71, 0x04}, 4, 2844, 1976, 35058, 0x00},
    {13, false, 30, {0x18, 0x21, 0x71, 0x04}, 4, 2844, 1976, 35058, 0x00},
    {13, false, 18, {0x1A, 0x21, 0x17, 0x01}, 4, 2844, 1980, 22834, 0x00},
    {13, false,  9, {0x1A, 0x71, 0x49, 0x02}, 4, 2844, 1977, 10353, 0x00},
    {31, false, 35, {0x1A, 0x21, 0x58, 0x07}, 4, 2844,  990, 34946, 0x00},
    {31, false, 30, {0x1A, 0x21, 0x58, 0x07}, 4, 2844,  990, 34946, 0x00},
    {31, false, 18, {0x18, 0x31, 0x37, 0x02}, 4, 2844,  987, 22751, 0x00},
    {31, false,  9, {0x18, 0x91, 0x26, 0x01}, 4, 2844,  988, 10479, 0x00},
    { 4, true , 35, {0x1A, 0x21, 0x58, 0x07}, 4, 2844, 1980, 34946, 0x20},
    { 4, true , 30, {0x1A, 0x21, 0x58, 0x07}, 4, 2844, 1980, 34946, 0x20},
    { 4, true , 18, {0x1A, 0x51, 0x29, 0x01}, 4, 2844, 1977, 16281, 0x20},
    { 4, true ,  9, {0x1A, 0x91, 0x76, 0x03}, 4, 2844, 1977,  8677, 0x20},
    { 5, true , 35, {0x1A, 0x21, 0x58, 0x07}, 4, 2844, 1980, 34946, 0x24},
    { 5, true , 30, {0x1A, 0x21, 0x58, 0x07}, 4, 2844, 1980, 34946, 0x24},
    { 5, true , 18, {0x1A, 0x31, 0x29, 0x01}, 4, 2844, 1976, 27136, 0x24},
    { 5, true ,  9, {0x18, 0x61, 0x1C, 0x01}, 4, 2844, 1976, 11582, 0x24},
    { 6, true , 35, {0x1A, 0x21, 0x35, 0x02}, 4, 2844, 1491, 26309, 0x20},
    { 6, true , 30, {0x1A, 0x21, 0x35, 0x02}, 4, 2844, 1491, 26309, 0x20},
    { 6, true , 18, {0x18, 0x41, 0x21, 0x01}, 4, 2844, 1491, 20476, 0x20},
    { 6, true ,  9, {0x1A, 0x51, 0x1D, 0x01}, 4, 2844, 1492, 11516, 0x20},
    {20, true , 35, {0x1A, 0x21, 0x58, 0x07}, 4, 2844, 1980, 34946, 0x28},
    {20, true , 30, {0x1A, 0x21, 0x58, 0x07}, 4, 2844, 1980, 34946, 0x28},
    {20, true , 18, {0x1A, 0x21, 0x58, 0x07}, 4, 2844, 1980, 34946, 0x28},
    {20, true ,  9, {0x1A, 0x31, 0x47, 0x07}, 4, 2844, 1977, 18797, 0x28},
    { 8, true , 35, {0x1A, 0x21, 0x58, 0x07}, 4, 2844, 1980, 34946, 0x24},
    { 8, true , 30, {0x1A, 0x21, 0x58, 0x07}, 4, 2844, 1980, 34946, 0x24},
    { 8, true , 18, {0x1A, 0x31, 0x29, 0x01}, 4, 2844, 1976, 27136, 0x24},
    { 8, true ,  9, {0x18, 0x61, 0x1C, 0x01}, 4, 2844, 1976, 11582, 0x24},
    { 9, true , 35, {0x1A, 0x21, 0x58, 0x07}, 4, 2844, 1980, 34946, 0x24},
    { 9, true , 30, {0x1A, 0x21, 0x58, 0x07}, 4, 2844, 1980, 34946, 0x24},
    { 9, true , 18, {0x1A, 0x31, 0x29, 0x01}, 4, 2844, 1976, 27136, 0x24},
    { 9, true ,  9, {0x18, 0x61, 0x1C, 0x01}, 4, 2844, 1976, 11582, 0x24},
    {12, true , 35, {0x18, 0x21, 0x1C, 0x01}, 8, 2844, 1969, 34748, 0x1E},
    {12, true , 30, {0x18, 0x21, 0x1C, 0x01}, 8, 2844, 1969, 34748, 0x1E},
    {12, true , 18, {0x18, 0x21, 0x1C, 0x01}, 8, 2844, 1969, 34748, 0x1E},
    {12, true ,  9, {0x18, 0x21, 0x1C, 0x01}, 8, 2844, 1969, 34748, 0x1E},
    {32, true , 35, {0x1A, 0x41, 0x5E, 0x07}, 4, 1892,  795, 28056, 0x1A},
    {32, true , 30, {0x1A, 0x41, 0x5E, 0x07}, 4, 1892,  795, 28056, 0x1A},
    {32, true , 18, {0x1A, 0x41, 0x5E, 0x07}, 4, 1892,  795, 28056, 0x1A},
    {32, true ,  9, {0x1A, 0x41, 0x5E, 0x07}, 4, 1892,  795, 28056, 0x1A},
    {13, true , 35, {0x1A, 0x21, 0x58, 0x07}, 8, 2844, 1980, 34946, 0x1E},
    {13, true , 30, {0x1A, 0x21, 0x58, 0x07}, 8, 2844, 1980, 34946, 0x1E},
    {13, true , 18, {0x1A, 0x21, 0x58, 0x07}, 8, 2844, 1980, 34946, 0x1E},
    {13, true ,  9, {0x1A, 0x21, 0x58, 0x07}, 8, 2844, 1980, 34946, 0x1E},
    {31, true , 35, {0x18, 0x41, 0x4B, 0x02}, 4, 1892,  991, 34976, 0x20},
    {31, true , 30, {0x18, 0x41, 0x4B, 0x02}, 4, 1892,  991, 34976, 0x20},
    {31, true , 18, {0x18, 0x41, 0x4B, 0x02}, 4, 1892,  991, 34976, 0x20},
    {31, true ,  9, {0x18, 0x41, 0x4B, 0x02}, 4, 1892,  991, 34976, 0x20},
};
// clang-format on
static_assert([] {
    // Takes in every column of every row, so that a slip in these many numbers stops the build.
    // Whoever changes a row on purpose has to renew the sum below as well.
    RunningChecksum sum;
    for (const SensorModeTiming& mode : kModes)
        sum.Add(mode.formatId, mode.jpeg, mode.pixelClock, mode.pll[0], mode.pll[1], mode.pll[2], mode.pll[3],
                mode.pixelDivider, mode.lineLength, mode.frameLengthMin, mode.frameLengthLimit,
                mode.jpegBlankingMin);
    return sum.Value();
}() == 0x200C62B8);

// Of the sensor's analog part. The manufacturer doesn't tell what they do.
constexpr RegValue kFullReadout[]{
    {0x3618, 0x04}, {0x3612, 0x2B}, {0x3708, 0x63}, {0x3709, 0x12}, {0x370C, 0x00}};
// Differs from kFullReadout in 0x3612 alone, 0x3B instead of 0x2B. All four lists name the same
// five registers, so that each format replaces whatever the one before it has set; a register
// added to one list has to be added to the others.
constexpr RegValue kScaledReadout[]{
    {0x3618, 0x04}, {0x3612, 0x3B}, {0x3708, 0x63}, {0x3709, 0x12}, {0x370C, 0x00}};
// For the halved format with the cropped height, id 32. Against the two lists above, four of the
// five values change; only 0x3709 stays at 0x12.
constexpr RegValue kHalvedWideReadout[]{
    {0x3618, 0x00}, {0x3612, 0x29}, {0x3708, 0x66}, {0x3709, 0x12}, {0x370C, 0x03}};
// The same as kHalvedWideReadout but for 0x3709, where 0x52 has one bit more than 0x12.
constexpr RegValue kHalvedReadout[]{
    {0x3618, 0x00}, {0x3612, 0x29}, {0x3708, 0x66}, {0x3709, 0x52}, {0x370C, 0x03}};

// The numbers include a margin around the image. Columns 0 to 2623 are 2624, and 16 less on either
// side leaves 2592. With JPEG, rows 2 to 1953 are 1952, and 4 less at top and bottom leaves 1944.
constexpr SensorWindow kWhole{2623, 0, 1955, 16, 4}, kWholeJpeg{2623, 2, 1953, 16, 4};
// Here the margins count in halved pixels: 2624 columns become 1312, less 8 on either side 1296,
// which is half of 2592. Rows 0 to 1955 become 978, less 3 at top and bottom 972, half of 1944.
constexpr SensorWindow kHalvedWhole{2623, 0, 1955, 8, 3};

// In each row the first window is for images without JPEG, the second for those with it. The flag
// after the id marks formats read out at half the resolution, which the camera offers as binning
// in both directions. The order is that of the camera's list of formats, as its constructor
// numbers them from 0. Formats of other proportions use fewer rows: for 1920 x 1080 with JPEG,
// rows 244 to 1709 are 1466, less 4 at either end 1458, and 2592 to 1458 is 16 to 9.
const SensorFormat kFormats[]{
    {4, false, kWhole, kWholeJpeg, kFullReadout},                                    // 2592 x 1944
    {5, false, kWhole, kWholeJpeg, kFullReadout},                                    // 2048 x 1536
    {6, false, {2623, 242, 1713, 16, 4}, {2623, 244, 1709, 16, 4}, kFullReadout},    // 1920 x 1080
    {20, false, kWhole, kWholeJpeg, kFullReadout},                                   // 1600 x 1200
    {8, false, {2592, 12, 1943, 16, 6}, kWholeJpeg, kScaledReadout},                 // 1280 x 960
    {9, false, {2623, 248, 1707, 16, 6}, {2623, 244, 1709, 16, 4}, kScaledReadout},  // 1280 x 720
    {12, false, {2623, 200, 1755, 16, 4}, {2623, 196, 1759, 16, 4}, kScaledReadout}, // 800 x 480
    {32, true, {2623, 200, 1755, 16, 4}, {2623, 200, 1753, 8, 0}, kHalvedWideReadout},
    {13, false, kWhole, kWholeJpeg, kScaledReadout}, // 640 x 480
    {31, true, kHalvedWhole, kHalvedWhole, kHalvedReadout},
};

}

// The clock is only a key here, compared for equality and never rounded to the nearest, so 31
// finds nothing. Different clocks may lead to the same timing: format 12 with JPEG has equal
// values for all four. For format 9 with JPEG at clock 30 it is the row with a line length of 2844
// and frame lengths from 1980 to 34946.
const SensorModeTiming& LookupSensorMode(uint32_t formatId, uint32_t pixelClock, bool jpeg)
{
    const auto found = std::ranges::find_if(kModes, [&](const SensorModeTiming& mode) {
        return mode.formatId == formatId && mode.pixelClock == pixelClock && mode.jpeg == jpeg;
    });
    // Throws if there is no such row; the end of the table must not be dereferenced below.
    Require(found != std::end(kModes));
    return *found;
}

std::span<const SensorFormat> SensorFormats()
{
    // A view of the table itself, not a copy, so it may be kept.
    return kFormats;
}

const SensorFormat& FindFormat(uint32_t id)
{
    // Compares ids, not positions: id 20 stands fourth in the table. An unknown id throws
    // kInvalidImageSize instead of falling back to some other format.
    const auto found = std::ranges::find(kFormats, id, &SensorFormat::id);
    Require(found != std::end(kFormats), kInvalidImageSize);
    return *found;
}

}
