// Areas of the sensor, and settings that change while images come.
#include "core/library.h"
#include "device/device.h"
#include "platform/system.h"
#include "tests/api/camera_fixture.h"

#include <atomic>
#include <chrono>
#include <thread>

namespace {

struct LiveChanges : CameraTest
{
    void SetUp() override
    {
        Open(world.Plug({.sensorId = 550}));
        camera->Pattern(sim::Ramp);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    }

    // What the functions of the C interface do around their work.
    int OnCamera(auto work)
    {
        const auto device = GetLibrary().LockDevice(handle);
        const int code = work(*device);
        GetLibrary().UnlockDevice(handle);
        return code;
    }

    int SetArea(int32_t x, int32_t y, int32_t w, int32_t h, bool whileLive = false)
    {
        return OnCamera([&](CDevice& device) { return device.ApplyImageAoi(x, y, w, h, whileLive); });
    }
};

TEST_F(LiveChanges, PartsOfTheSensorComeWhole)
{
    const struct
    {
        int32_t x, y, width, height;
    } areas[] = {{16, 2, 640, 480}, {400, 302, 336, 122}, {0, 0, 1936, 1216}, {1600, 1200, 336, 16}};
    for (const auto& area : areas) {
        ASSERT_EQ(SetArea(area.x, area.y, area.width, area.height), 0) << area.x;
        width = area.width;
        height = area.height;
        const Memory memory = Allocate(8);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0) << area.x;
        EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "") << area.x;
    }
}

TEST_F(LiveChanges, NeverHoldUpOtherCalls)
{
    using Clock = std::chrono::steady_clock;
    constexpr auto kLongest = std::chrono::seconds(1);
    const platform::TimeLapse noWaiting; // the sensor asks for long pauses
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(SetArea(0, 0, 640, 480), 0);
    camera->FramePeriod(std::chrono::milliseconds(4));
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);

    auto timed = [&](auto call) {
        const auto start = Clock::now();
        EXPECT_EQ(call(), 0);
        EXPECT_LT(Clock::now() - start, kLongest);
    };
    std::atomic<bool> ending = false;
    std::thread other([&] {
        while (!ending) {
            int32_t code = 0, answer = 0;
            const char* text = nullptr;
            double rate = 0;
            timed([&] { return vy_GetError(handle, &code, &text); });
            timed([&] { return vy_IsVideoFinish(handle, &answer); });
            timed([&] { return vy_GetFramesPerSecond(handle, &rate); });
        }
    });
    for (int i = 0; i < 500; ++i) {
        if (i % 3 == 0)
            timed([&] { return vy_SetTimeout(handle, 0, 100 + i); });
        else if (i % 3 == 1)
            timed([&] { return vy_SetExposureTime(handle, 1 + i % 7, nullptr); });
        else
            timed([&] { return SetArea(16 * (i % 5), 2 * (i % 9), 640, 480, i % 2); });
    }
    ending = true;
    other.join();
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1);
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
}

}
