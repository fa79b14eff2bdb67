// Sharpness and histograms of images in memory.
#include "tests/api/camera_fixture.h"

#include <vector>

namespace {

// These tests check numbers that the library computes from image memory, which the test fills by
// hand instead of taking pictures. Sharpness takes three steps: choose an algorithm, store an
// area, then measure a memory over the stored area. Histograms need only a memory and a color
// mode, and fill 768 counters, 256 for each of up to three channels. Width and height of the
// fixture decide the size of the next allocated memory, so they are changed before Allocate.
constexpr int32_t kNotSupported = 155, kInvalidParameter = 125;

struct Measurement : CameraTest
{
    void SetUp() override { Open(world.Plug({.sensorId = 551})); }
};

TEST_F(Measurement, SharpnessOfAnAreaInAnyImageMemory)
{
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    const Memory memory = Allocate(8);
    memory.Fill(0);
    // Goes line by line because the pitch may be larger than the width.
    for (int32_t y = 0; y < height; ++y) // the right half is bright
        std::memset(memory.address + size_t(y) * memory.pitch + 100, 254, size_t(width - 100));

    uint32_t contrast = 4;
    ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SET_ALGORITHM, &contrast, sizeof contrast), 0);
    // The area covers columns 50 to 150, of which 50 are dark and 51 bright. With nearly equal
    // shares of 0 and 254 the expected contrast is half of 254, or 127.
    VY_MEASURE_IMAGE image{.area = 1, .value = 0, .rect = {50, 20, 101, 40}, .memory = memory.address};
    ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SET_AREA, &image, sizeof image), 0);
    // Emptied so that the width of 101 found afterwards must come from the stored area.
    image.rect = {};
    ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SHARPNESS, &image, sizeof image), 0);
    EXPECT_NEAR(image.value, 127, 0.5);
    EXPECT_EQ(image.rect.width, 101);

    VY_MEASURE outside{.area = 1, .value = 0, .rect = {0, 0, width + 1, 40}};
    EXPECT_EQ(vy_Measure(handle, VY_MEASURE_SET_AREA, &outside, sizeof outside), kInvalidParameter);
    contrast = 3;
    EXPECT_EQ(vy_Measure(handle, VY_MEASURE_SET_ALGORITHM, &contrast, sizeof contrast), kInvalidParameter);
    EXPECT_EQ(vy_Measure(handle, 5, &contrast, sizeof contrast), kNotSupported);
}

TEST_F(Measurement, SharpnessNeedsAnImageOfTheCamerasSize)
{
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    VY_MEASURE_IMAGE image{.area = 0, .value = 0, .rect = {0, 0, 100, 100}, .memory = nullptr};
    // An area can be stored without naming a memory; the memory matters only when measuring.
    ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SET_AREA, &image, sizeof image), 0);
    // The memory is now half as high as the camera's image, and measuring it must be refused.
    height /= 2;
    image.memory = Allocate(8).address;
    EXPECT_EQ(vy_Measure(handle, VY_MEASURE_SHARPNESS, &image, sizeof image), kInvalidParameter);
}

TEST_F(Measurement, SharpnessInEveryModeWithALuma)
{
    const Memory memory = Allocate(16);
    memory.Fill(0);
    std::memset(memory.address, 254, size_t(memory.pitch) * 40); // the upper half of the region is bright
    uint32_t contrast = 4;
    ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SET_ALGORITHM, &contrast, sizeof contrast), 0);
    for (const int32_t mode :
         std::vector<int32_t>{VY_CM_UYVY_PACKED, VY_SET_CM_UYVY_MONO, VY_SET_CM_UYVY_BAYER}) {
        ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
        VY_MEASURE_IMAGE image{.area = 1, .value = 0, .rect = {50, 20, 100, 41}, .memory = memory.address};
        ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SET_AREA, &image, sizeof image), 0);
        ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SHARPNESS, &image, sizeof image), 0) << mode;
        EXPECT_NEAR(image.value, 127, 1) << mode;
    }
}

TEST_F(Measurement, HistogramsOfAMosaicTakeTheOrderOfTheColors)
{
    width = 4;
    height = 2;
    const Memory memory = Allocate(8);
    memory.Fill(0);
    // One pixel differs from all the others, so its counter shows which channel the first pixel of
    // the mosaic belongs to. It falls into the third block of 256, and with 0x80 added to the mode
    // into the first.
    memory.address[0] = 9;
    uint32_t counts[768];
    ASSERT_EQ(vy_GetImageHistogram(handle, memory.id, VY_CM_SENSOR_RAW8, counts), 0);
    EXPECT_EQ(counts[512 + 9], 1u);
    ASSERT_EQ(vy_GetImageHistogram(handle, memory.id, VY_CM_SENSOR_RAW8 | 0x80, counts), 0);
    EXPECT_EQ(counts[9], 1u);
}

TEST_F(Measurement, HistogramsCountEveryPixelByColor)
{
    struct Case
    {
        int32_t mode, bits;
        std::vector<uint8_t> pixel;
        std::vector<uint32_t> counters;
    };
    width = 6;
    height = 4;
    // The counter is 256 times the channel plus the value: bytes 10, 20, 30 give 10, 256 + 20 =
    // 276 and 512 + 30 = 542, and mode 129, which is 1 with 0x80, swaps the outer channels. Full
    // 16 bit pixels reach 31, 63 and 31 in mode 2 but 31 in each channel in mode 3. In mode 28 the
    // bytes 0x34, 0x12 form 0x1234, of which the upper byte counts.
    for (const Case& c : std::vector<Case>{{1, 24, {10, 20, 30}, {10, 276, 542}},
                                           {129, 24, {10, 20, 30}, {522, 276, 30}},
                                           {2, 16, {0xFF, 0xFF}, {31, 319, 543}},
                                           {3, 16, {0xFF, 0xFF}, {31, 287, 543}},
                                           {28, 16, {0x34, 0x12}, {0x12}},
                                           {25, 32, {0xFF, 0xFF, 0xFF, 0xFF}, {255, 511, 767}},
                                           {6, 8, {9}, {9}}}) {
        const Memory memory = Allocate(c.bits);
        // If the padding were counted too, the 0xEE bytes would show up in counters that must stay
        // 0.
        memory.Fill(0xEE); // also behind the lines
        for (int32_t y = 0; y < height; ++y)
            for (int32_t x = 0; x < width; ++x)
                std::memcpy(memory.address + size_t(y) * memory.pitch + x * c.pixel.size(), c.pixel.data(),
                            c.pixel.size());
        std::vector<uint32_t> counts(768);
        ASSERT_EQ(vy_GetImageHistogram(handle, memory.id, c.mode, counts.data()), 0) << c.mode;
        std::vector<uint32_t> expected(768);
        for (uint32_t counter : c.counters)
            expected[counter] = 24;
        EXPECT_EQ(counts, expected) << c.mode;
        EXPECT_EQ(vy_GetImageHistogram(handle, memory.id, 35, counts.data()), kInvalidParameter);
    }
    uint32_t counts[768];
    EXPECT_EQ(vy_GetImageHistogram(handle, 0, 1, counts), kInvalidParameter);
}

}
