/*
 * Turns tiny images of one line into window pictures and compares the resulting 32-bit pixels.
 * PictureOf builds the descriptor and calls MakePicture, so a case needs only its bytes, bits per
 * pixel and format. The cases cover byte order, depth, shared chroma and the choice of a single
 * plane.
 */
#include "display/pixels.h"

#include <gtest/gtest.h>

#include <vyra/vyra.h>

namespace {

WindowPicture PictureOf(std::vector<uint8_t> bytes, int32_t bits, uint32_t pixelFormat, int32_t width = 1,
                        uint32_t planes = 0)
{
    ImageMemoryDescriptor image;
    image.width = width;
    image.height = 1;
    image.bitsPerPixel = bits;
    image.pixelFormat = pixelFormat;
    image.pitch = uint32_t(bytes.size());
    // The descriptor only points to the bytes, which are gone when this function returns; the
    // picture has to hold pixels of its own by then.
    image.address = bytes.data();
    WindowPicture picture;
    EXPECT_EQ(MakePicture(image, Placement::Whole({uint32_t(width), 1}), planes, picture), 0);
    return picture;
}

TEST(Pixels, OfEveryFormat)
{
    const struct
    {
        const char* name;
        std::vector<uint8_t> bytes;
        int32_t bits;
        // The pixel is 0xRRGGBB whatever the order in memory. Deeper values keep their upper 8
        // bits: the 12-bit grey 0x0AC0 becomes 0xAC, and the 10-bit 0x0C becomes 3. Format 2
        // depends on the bits as well: 0x7C1F in 15 bits is full red and blue.
        uint32_t pixelFormat, pixel;
    } cases[]{
        {"grey", {0x7F}, 8, 5, 0x7F7F7F},
        {"BGR 5-5-5", {0x1F, 0x7C}, 15, 2, 0xFF00FF},
        {"BGR 5-6-5", {0xE0, 0x07}, 16, 2, 0x00FF00},
        {"BGR", {1, 2, 3}, 24, 2, 0x030201},
        {"RGB", {1, 2, 3}, 24, 1, 0x010203},
        {"BGRA", {1, 2, 3, 4}, 32, 2, 0x030201},
        {"RGBA", {1, 2, 3, 4}, 32, 1, 0x010203},
        {"RGB of 10 bits, packed", {0xFF, 0x03, 0, 0}, 32, 9, 0xFF0000},
        {"grey of 12 bits", {0xC0, 0x0A}, 16, 11, 0xACACAC},
        {"RGB of 12 bits", {0x10, 0, 0x20, 0, 0x30, 0}, 48, 16, 0x010203},
        {"BGRA of 12 bits", {0x10, 0, 0x20, 0, 0x30, 0, 0, 0}, 64, 19, 0x030201},
        {"BGR of 10 bits", {0x04, 0, 0x08, 0, 0x0C, 0}, 48, 23, 0x030201},
        {"RGB in planes", {1, 2, 3}, 24, 20, 0x010203},
    };
    for (const auto& format : cases)
        EXPECT_EQ(PictureOf(format.bytes, format.bits, format.pixelFormat).pixels[0], format.pixel)
            << format.name;
}

TEST(Pixels, NeighboursShareChroma)
{
    // Each pair is chroma, luma, chroma, luma. With both chromas at 128 there is no colour; luma
    // 16 is black already, and 255 is clamped to white.
    EXPECT_EQ(PictureOf({128, 16, 128, 255}, 16, 3, 2).pixels, (std::vector<uint32_t>{0x000000, 0xFFFFFF}));
    const uint32_t red = PictureOf({85, 86, 255, 86}, 16, 3, 2).pixels[1]; // as the converter makes it
    EXPECT_GT(red >> 16, 0xF8u);
    EXPECT_LT(red & 0xFFFF, 0x0404u);
}

TEST(Pixels, OnePlaneAlone)
{
    // A plane chosen with its colour stays in that colour's place, while one chosen without is
    // shown as grey in all three.
    EXPECT_EQ(PictureOf({1, 2, 3}, 24, 20, 1, VY_RENDER_PLANE_2_GREEN).pixels[0], 0x000200u);
    EXPECT_EQ(PictureOf({1, 2, 3}, 24, 20, 1, VY_RENDER_PLANE_3).pixels[0], 0x030303u);
}

}
