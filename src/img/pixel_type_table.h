// The table of pixel_types.h: color_modes.cpp compares its own with it.
#pragma once

#include <algorithm>
#include <cstdint>

namespace img {

// One format of the library. A row's place in kPixelTypes is its number in img::PixelType, so a
// row put in between would shift the later ones away from their enumerators. Row 0 is no format:
// its sizes and its bit are 0, and searches that find nothing answer with it.
struct PixelTypeRow
{
    const char* name;
    // Not unique: 33 stands in the rows of Raw10, BayerRG10 and their two p32 forms, so a search
    // by mode has to choose among them.
    uint16_t colorMode;
    // Counts unused bits too: Mono10 has 16.
    uint8_t bits;          // of one pixel in memory; 0 for packed formats
    uint8_t memoryBytes;   // where a pixel takes more room than its data, else 0
    // Together with the next field this gives the size of packed data: 5 and 4 for Mono10p mean 4
    // pixels of 10 bits in 5 bytes.
    uint8_t unitBytes;     // of one pixel, or of several that are packed together
    uint8_t pixelsPerUnit; // 0: no image has this format
    // Rows 1 to 33 have a bit each. The rows from 34 on share bit 63, so a mask admits or refuses
    // them together.
    uint64_t bit;          // the format in pixel-type masks

    // False for row 0 as well as for packed formats, so both are refused where the size of one
    // pixel is wanted.
    bool IsPlain() const { return pixelsPerUnit == 1; }
    // Meaningful for plain formats only, as a packed one would give its whole unit. RGB8a32 has 3
    // bytes of data but gives 4.
    uint8_t PixelBytes() const { return memoryBytes ? memoryBytes : unitBytes; }
};

// Cannot be 0, which is the mode of BGR8a32. Searches by mode have to rule this value out, as many
// rows carry it.
inline constexpr uint16_t kNoColorMode = 0xFFFF;

// clang-format off
inline constexpr PixelTypeRow kPixelTypes[] = {
    {"Pixeltype_Invalid", kNoColorMode, 0, 0, 0, 0, 0},
    {"Pixeltype_Mono8", 6, 8, 0, 1, 1, 1ull << 0},
    {"Pixeltype_Mono10", 34, 16, 0, 2, 1, 1ull << 2},
    {"Pixeltype_Mono12", 26, 16, 0, 2, 1, 1ull << 4},
    {"Pixeltype_Mono16", 28, 16, 0, 2, 1, 1ull << 6},
    {"Pixeltype_BayerRG8", 11, 8, 0, 1, 1, 1ull << 8},
    {"Pixeltype_BayerRG10", 33, 16, 0, 2, 1, 1ull << 12},
    {"Pixeltype_BayerRG12", 27, 16, 0, 2, 1, 1ull << 16},
    {"Pixeltype_RGB8", 129, 24, 0, 3, 1, 1ull << 19},
    {"Pixeltype_BGR8", 1, 24, 0, 3, 1, 1ull << 20},
    {"Pixeltype_RGB8a32", 128, 32, 4, 3, 1, 1ull << 21},
    {"Pixeltype_BGR8a32", 0, 32, 4, 3, 1, 1ull << 22},
    {"Pixeltype_RGB10", 163, 48, 0, 6, 1, 1ull << 23},
    {"Pixeltype_BGR10", 35, 48, 0, 6, 1, 1ull << 24},
    {"Pixeltype_RGB12", 158, 48, 0, 6, 1, 1ull << 25},
    {"Pixeltype_BGR12", 30, 48, 0, 6, 1, 1ull << 26},
    {"Pixeltype_BGR10p32", 25, 32, 0, 4, 1, 1ull << 28},
    {"Pixeltype_YUV422_8", 12, 16, 0, 2, 1, 1ull << 30},
    {"Pixeltype_RGB8Planar", 8321, 24, 0, 3, 1, 1ull << 32},
    {"Pixeltype_RGB12a64", 159, 64, 8, 6, 1, 1ull << 36},
    {"Pixeltype_BGR12a64", 31, 64, 8, 6, 1, 1ull << 37},
    {"Pixeltype_JPEG", 32, 24, 0, 3, 1, 1ull << 38},
    {"Pixeltype_Raw10p32", 33, 0, 0, 4, 3, 1ull << 49},
    {"Pixeltype_BayerRG10p32", 33, 0, 0, 4, 3, 1ull << 50},
    {"Pixeltype_Raw16", 29, 16, 0, 2, 1, 1ull << 51},
    {"Pixeltype_BayerRG16", 29, 16, 0, 2, 1, 1ull << 52},
    {"Pixeltype_RGBY8", 152, 32, 0, 4, 1, 1ull << 53},
    {"Pixeltype_BGRY8", 24, 32, 0, 4, 1, 1ull << 54},
    {"Pixeltype_Raw8", 11, 8, 0, 1, 1, 1ull << 55},
    {"Pixeltype_Raw10", 33, 16, 0, 2, 1, 1ull << 56},
    {"Pixeltype_Raw12", 27, 16, 0, 2, 1, 1ull << 57},
    {"Pixeltype_RGB10p32", 153, 32, 0, 4, 1, 1ull << 59},
    {"Pixeltype_YCbCr422_8", 23, 16, 0, 2, 1, 1ull << 60},
    {"Pixeltype_BGR555p16", 3, 16, 0, 2, 1, 1ull << 61},
    {"Pixeltype_BGR565p", 2, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerRG10p", kNoColorMode, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerRG12p", kNoColorMode, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_Mono10p", kNoColorMode, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_Mono12p", kNoColorMode, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_RGBa10", kNoColorMode, 64, 0, 8, 1, 1ull << 63},
    {"Pixeltype_RGBa12", kNoColorMode, 64, 0, 8, 1, 1ull << 63},
    {"Pixeltype_BGRa10", kNoColorMode, 64, 0, 8, 1, 1ull << 63},
    {"Pixeltype_BGRa12", kNoColorMode, 64, 0, 8, 1, 1ull << 63},
    {"Pixeltype_BayerBG10p", kNoColorMode, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerBG12p", kNoColorMode, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerGB10p", kNoColorMode, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerGB12p", kNoColorMode, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerGR10p", kNoColorMode, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerGR12p", kNoColorMode, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerGR8", kNoColorMode, 8, 0, 1, 1, 1ull << 63},
    {"Pixeltype_BayerGR10", kNoColorMode, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerGR12", kNoColorMode, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerGB8", kNoColorMode, 8, 0, 1, 1, 1ull << 63},
    {"Pixeltype_BayerGB10", kNoColorMode, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerGB12", kNoColorMode, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerBG8", kNoColorMode, 8, 0, 1, 1, 1ull << 63},
    {"Pixeltype_BayerBG10", kNoColorMode, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerBG12", kNoColorMode, 16, 0, 2, 1, 1ull << 63},
    {"Pixeltype_BayerRG10g40ORX", kNoColorMode, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerGB10g40ORX", kNoColorMode, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerGR10g40ORX", kNoColorMode, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerBG10g40ORX", kNoColorMode, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_BayerRG12g24ORX", kNoColorMode, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerGB12g24ORX", kNoColorMode, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerGR12g24ORX", kNoColorMode, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_BayerBG12g24ORX", kNoColorMode, 0, 0, 3, 2, 1ull << 63},
    {"Pixeltype_Mono10g40ORX", kNoColorMode, 0, 0, 5, 4, 1ull << 63},
    {"Pixeltype_Mono12g24ORX", kNoColorMode, 0, 0, 3, 2, 1ull << 63},
};
// clang-format on

// Of the modes that images have, whatever the order of their colors. Tables with a row for each mode ask
// this, so that the compiler names those that a new mode has been forgotten in.
constexpr bool IsTrueForEachColorMode(auto condition)
{
    // Goes over the whole table, so condition can be asked about the same mode several times.
    return std::ranges::all_of(kPixelTypes, [&](const PixelTypeRow& row) {
        // Rows without a mode pass before condition is asked, or it would get 0x7F. The mask drops
        // the order bit and those above it: RGB8 with 129 and RGB8Planar with 8321 both ask about
        // 1, the mode of BGR8.
        return row.colorMode == kNoColorMode || condition(row.colorMode & 0x7F);
    });
}

}
