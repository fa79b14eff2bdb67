// Exposure, frame rate and pixel clock.
#include "tests/api/camera_fixture.h"

#include <chrono>
#include <cmath>
#include <vector>

namespace {

struct Timing : CameraTest
{
    void SetUp() override { Open(world.Plug({.sensorId = 550})); }

    VY_RANGE_D ExposureRange()
    {
        VY_RANGE_D range{};
        EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_RANGE, &range, sizeof range), 0);
        return range;
    }
};

TEST_F(Timing, ExposureAnswersWhatItReached)
{
    const VY_RANGE_D range = ExposureRange();
    EXPECT_GT(range.max, range.min);
    double ms = 10;
    EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &ms, sizeof ms), 0);
    EXPECT_NEAR(ms, 10, range.inc);
    double now = 0;
    EXPECT_EQ(vy_SetExposureTime(handle, VY_GET_EXPOSURE, &now), 0);
    EXPECT_EQ(now, ms);
    ms = -0.5;
    EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &ms, sizeof ms), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_GET, nullptr, 4), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_Exposure(handle, 25, &ms, sizeof ms), VY_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(vy_Exposure(handle, 25, &ms, 4), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_SetExposureTime(handle, VY_GET_EXPOSURE, nullptr), -1);
}

TEST_F(Timing, FasterClocksAllowMoreImages)
{
    uint32_t count = 0;
    ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_COUNT, &count, sizeof count), 0);
    std::vector<uint32_t> clocks(count);
    ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_LIST, clocks.data(), count * 4), 0);
    EXPECT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_LIST, clocks.data(), count * 4 - 4), VY_ERROR_PARAMETER);
    ASSERT_GT(count, 1u);
    double fastest = 0;
    for (uint32_t mhz : {clocks.front(), clocks.back()}) {
        ASSERT_EQ(vy_SetPixelClock(handle, mhz), 0) << mhz;
        EXPECT_EQ(vy_SetPixelClock(handle, VY_GET_PIXEL_CLOCK), int32_t(mhz));
        double shortest = 0, rate = 0;
        ASSERT_EQ(vy_GetFrameTimeRange(handle, &shortest, nullptr, nullptr), 0);
        EXPECT_GT(1 / shortest, fastest);
        fastest = 1 / shortest;
        EXPECT_EQ(vy_SetFrameRate(handle, fastest, &rate), 0);
        EXPECT_NEAR(rate, fastest, fastest / 100);
    }
    EXPECT_EQ(vy_SetFrameRate(handle, 0, nullptr), VY_ERROR_PARAMETER);
}

TEST_F(Timing, AutomaticExposureFindsTheMiddle)
{
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    const Memory memories[] = {Allocate(8), Allocate(8)};
    for (const Memory& memory : memories)
        ASSERT_EQ(vy_AddToSequence(handle, memory.address, memory.id), 0);
    auto brightness = [&](const char* image) {
        uint64_t sum = 0;
        for (int32_t i = 0; i < width * height; ++i)
            sum += uint8_t(image[i]);
        return double(sum) / (width * height);
    };
    ASSERT_EQ(vy_SetExposureTime(handle, 1, nullptr), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_LT(brightness(memories[0].address), 50);

    camera->FramePeriod(std::chrono::milliseconds(15));
    ASSERT_EQ(vy_SetExposureTime(handle, VY_AUTO_EXPOSURE, nullptr), 0);
    ASSERT_EQ(vy_InitImageQueue(handle, 0), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    double reached = 0;
    for (int i = 0; i < 500 && std::abs(reached - 128) > 10; ++i) {
        char* image = nullptr;
        ASSERT_EQ(vy_WaitForNextImage(handle, 5000, &image, nullptr), 0);
        reached = brightness(image);
        ASSERT_EQ(vy_UnlockSeqBuf(handle, 0, image), 0);
    }
    EXPECT_NEAR(reached, 128, 10);
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
}

}
