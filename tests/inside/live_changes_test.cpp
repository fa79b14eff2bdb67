// Areas of the sensor, and settings that change while images come.
#include "api/frame.h"
#include "device/device.h"
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "platform/system.h"
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/eventually.h"

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

namespace {

struct LiveChanges : CameraTest
{
    void SetUp() override
    {
        Open(world.Plug({.sensorId = 550}));
        // The ramp makes each pixel predictable, so FirstDifferenceFromRamp can find a shifted or
        // torn image.
        camera->Pattern(sim::Ramp);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    }

    int SetArea(VY_RECT area) { return vy_AOI(handle, VY_AOI_SET, &area, sizeof area); }
    // Passes a position only, so the size of the area stays.
    int Move(VY_PAIR to) { return vy_AOI(handle, VY_AOI_MOVE, &to, sizeof to); }
};

TEST_F(LiveChanges, PartsOfTheSensorComeWhole)
{
    // Includes the whole sensor and an area in its last corner: 1600 + 336 = 1936 and 1200 + 16 =
    // 1216.
    const VY_RECT areas[] = {
        {16, 2, 640, 480}, {400, 302, 336, 122}, {0, 0, 1936, 1216}, {1600, 1200, 336, 16}};
    for (const VY_RECT& area : areas) {
        ASSERT_EQ(SetArea(area), 0) << area.x;
        // The fixture's size has to follow the area before Allocate, so that memory and comparison
        // match the image.
        width = area.width;
        height = area.height;
        const Memory memory = Allocate(8);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0) << area.x;
        EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "") << area.x;
    }
}

TEST_F(LiveChanges, EndWithTheStopThatIsWaitedFor)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    camera->FramePeriod(std::chrono::milliseconds(1)); // faster than they are handled
    RegisteredEvent images(handle, VY_EV_IMAGE);
    // Repeated because a late image depends on the moment at which the stop arrives.
    for (int n = 0; n < 10; ++n) {
        ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        // Discards the events from before the stop. Any event or changed pixel after this point
        // would come from an image that outlived it.
        images.Take();
        memory.Fill(0x55);
        EXPECT_EQ(images.Take(20), 0u);
        EXPECT_EQ(memory.At(width / 2, height / 2), 0x55u);
    }
}

TEST_F(LiveChanges, GoOnWhenTheDriverMissesTheirEnd)
{
    PrepareSmallImages();
    camera->FramePeriod(std::chrono::milliseconds(1));
    RegisteredEvent images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    {
        // The block gives the camera lock back before the wait for images below.
        const LockedCamera device(handle);
        ASSERT_EQ(device->link.EnterCaptureHold(), 0);
        // The driver's error makes ReleaseCaptureHold fail, so the end of the hold isn't
        // confirmed; nullptr then restores the normal answer.
        camera->Answer(request::CaptureState, [](auto) { return kStatusIoError; });
        EXPECT_NE(device->link.ReleaseCaptureHold(), 0);
        camera->Answer(request::CaptureState, nullptr);
        // Throws away the images reported so far, so the wait below proves that new ones come.
        images.TakeAll(0);
    }
    EXPECT_NE(images.Take(30000), 0u);
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
}

TEST_F(LiveChanges, NeverHoldUpOtherCalls)
{
    using Clock = std::chrono::steady_clock;
    constexpr auto kLongest = std::chrono::seconds(5); // as the library waits for a driver that is silent
    const platform::TimeLapse noWaiting;               // the sensor asks for long pauses
    // Allocated for 12 bits and the full sensor, so both color modes and all the smaller areas set
    // below fit into it.
    const Memory memory = Allocate(12);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(SetArea({0, 0, 640, 480}), 0);
    camera->FramePeriod(std::chrono::milliseconds(4));
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);

    // Each call has to succeed and also return within the limit, whichever thread makes it.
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
    std::mutex oneRestart;
    const auto changeColorMode = [&](int32_t mode) {
        // Without the lock, the other thread could stop the video between the capture and the
        // expected VY_ERROR_LIVE, or start it again before the mode is set.
        const std::lock_guard lock(oneRestart);
        EXPECT_EQ(vy_SetColorMode(handle, mode), VY_ERROR_LIVE);
        timed([&] { return vy_StopLiveVideo(handle, VY_WAIT); });
        timed([&] { return vy_SetColorMode(handle, mode); });
        timed([&] { return vy_CaptureVideo(handle, VY_DONT_WAIT); });
    };
    const auto change = [&](int first) {
        // The remainder by five picks the call. Positions stay multiples of 16 and 2: i = 3 moves
        // to {48, 6}, i = 4 sets a width of 608.
        for (int i = first; i < first + 250; ++i) {
            if (i % 5 == 0)
                timed([&] { return vy_SetTimeout(handle, 0, 100 + i); });
            else if (i % 5 == 1)
                timed([&] { return vy_SetExposureTime(handle, 1 + i % 7, nullptr); });
            else if (i % 5 == 2)
                changeColorMode(i % 2 ? VY_CM_MONO8 : VY_CM_MONO12);
            else if (i % 5 == 3)
                timed([&] { return Move({16 * (i % 7), 2 * (i % 9)}); });
            else
                timed([&] { return SetArea({16 * (i % 7), 2 * (i % 9), 640 - 32 * (i % 3), 480}); });
        }
    };
    // 253 leaves remainder 3 where the first thread begins with 0, so the two start with different
    // calls.
    std::thread second(change, 253);
    change(0);
    second.join();
    // Set only after both changing threads are done, so the queries run beside all the changes.
    ending = true;
    other.join();
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1);
    // A live flag alone would not show that images still flow, so the count has to rise too.
    const uint32_t delivered = camera->Delivered();
    EXPECT_TRUE(Eventually([&] { return camera->Delivered() > delivered; }));
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);

    // Back to the format that the memory was allocated for; a single image then shows whether the
    // changes left a wrong setting behind.
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO12), 0);
    ASSERT_EQ(SetArea({0, 0, width, height}), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "");
}

}
