// Exposure, frame rate and pixel clock.
#include "tests/api/camera_fixture.h"

#include <chrono>
#include <thread>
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
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    auto brightness = [&] {
        uint64_t sum = 0;
        for (int32_t y = 0; y < height; ++y)
            for (int32_t x = 0; x < width; ++x)
                sum += memory.At(x, y);
        return double(sum) / (int64_t(width) * height);
    };
    ASSERT_EQ(vy_SetExposureTime(handle, 1, nullptr), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_LT(brightness(), 50);

    camera->FramePeriod(std::chrono::milliseconds(15));
    ASSERT_EQ(vy_SetExposureTime(handle, VY_AUTO_EXPOSURE, nullptr), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    std::this_thread::sleep_for(std::chrono::seconds(2));
    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    EXPECT_NEAR(brightness(), 128, 15);
}

}
