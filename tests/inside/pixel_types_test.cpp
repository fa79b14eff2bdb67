/*
 * Pins down the table of pixel types: bytes per pixel, image sizes with padding, matching against
 * masks, and names. The expected numbers are written out, so a changed row shows up here.
 */
#include "img/pixel_types.h"

#include <gtest/gtest.h>

#include <string>

namespace {

TEST(PixelTypes, BytesOfAColorMode)
{
    const struct
    {
        uint16_t colorMode;
        uint8_t bytes; // 0: refused
    } rows[] = {{6, 1},   {11, 1}, {34, 2},  {26, 2},  {27, 2}, {29, 2},    {33, 2}, {1, 3},
                {129, 3}, {0, 4},  {152, 4}, {153, 4}, {35, 6}, {158, 6},   {31, 8}, {13, 2},
                {14, 2},  {15, 2}, {19, 3},  {22, 4},  {99, 0}, {0xFFFF, 0}};
    for (const auto& row : rows) {
        // No row expects 9, so a refused mode passes only if the function itself writes 0.
        uint8_t bytes = 9;
        EXPECT_EQ(BytesPerPixelOfColorMode(row.colorMode, &bytes), row.bytes != 0) << row.colorMode;
        EXPECT_EQ(bytes, row.bytes) << row.colorMode;
    }
}

TEST(PixelTypes, SizeOfAnImage)
{
    PixelTypeSize size{1, 2, 3};
    EXPECT_FALSE(PixelTypeImageSize(1280, 1024, 68, 0, 0, 1, &size));
    // A refused mode leaves the caller's size as it was.
    EXPECT_EQ(size.size, 1u);
    EXPECT_TRUE(PixelTypeImageSize(1280, 1024, 11, 8, 2, 3, &size));
    // Padding is added before multiplying: (1280 + 8) * 4 = 5152 bytes per line, times 1024 + 2
    // lines. A block is three such lines, 15456 bytes.
    EXPECT_EQ(size.size, 1288u * 4 * 1026);
    EXPECT_EQ(size.pitch, 5152u);
    EXPECT_EQ(size.block, 15456u);
    EXPECT_TRUE(PixelTypeImageSize(1280, 1024, 22, 0, 0, 1, &size));
    // Three pixels share 4 bytes, rounded up over the whole image and not per line: 1310720 pixels
    // make 436907 groups, or 1747628 bytes.
    EXPECT_EQ(size.size, 1747628u);
    EXPECT_TRUE(PixelTypeImageSize(1280, 1024, 35, 0, 0, 1, &size));
    // Ten bits per pixel here, although the same mode counts as 6 bytes per pixel above.
    EXPECT_EQ(size.size, 1280u * 1024 * 10 / 8);
}

TEST(PixelTypes, MasksAndNames)
{
    EXPECT_TRUE(ColorModeMatchesPixelTypeMask(11, true, 1ull << 8));
    EXPECT_FALSE(ColorModeMatchesPixelTypeMask(11, false, 1ull << 8));
    EXPECT_FALSE(ColorModeMatchesPixelTypeMask(99, false, ~0ull));
    uint32_t row = 0;
    // The result is a row of the table, not the number of the bit: bit 63 is in row 34.
    EXPECT_TRUE(FindPixelTypeIndex(1ull << 63, &row));
    EXPECT_EQ(row, 34u);
    EXPECT_EQ(PixelTypeName(1), std::string("Pixeltype_Mono8"));
    EXPECT_EQ(PixelTypeName(0), std::string("Error: Unknown pixeltype!"));
}

}
