// What surrounds one image: the sensor's preparations for it, and its time.
#include "api/frame.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "platform/system.h"
#include "tests/api/camera_fixture.h"
#include "tests/inside/stand_in_sensors.h"

#include <chrono>
#include <thread>

namespace {

// Like the camera modules, it can prepare a still only in its trigger mode.
struct TakesStills : stand_in::StandIn<camera::CCamera>
{
    using StandIn::StandIn;

    // Keeps the value that FreezeBegin() looks at, so the order of the trigger call and the
    // capture decides how a still begins.
    int SetTriggerMode(uint32_t on) override { return Give(&triggered, on); }
    // Notes the call even when it refuses it, so a capture that asks without a trigger shows up in
    // the list of calls as well.
    int FreezeBegin() override { return Note("begin", triggered ? kSuccess : kFailure); }
    int FreezeEnd() override { return Note("end"); }

    uint32_t triggered = 0;
};

TEST_F(CameraTest, StillsArePreparedOnlyUnderATrigger)
{
    const platform::TimeLapse noWaiting;
    static stand_in::Calls calls; // the sensor outlives this function
    Open(world.Plug({.sensorId = 550}));
    PrepareSmallImages();
    {
        // The block ends before the next call through the C interface, so that `device` is gone by
        // then.
        const LockedCamera device(handle);
        device->sensor.camera = std::make_unique<TakesStills>(550, device->base, calls);
    }
    calls.clear();
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(calls, stand_in::Calls{});

    // Setting the trigger may leave notes too, so the list is cleared after it and holds the calls
    // of the capture alone.
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    calls.clear();
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(calls, (stand_in::Calls{"begin", "end"}));
}

TEST_F(CameraTest, FrameRateLeavesOutThePauseBetweenCaptures)
{
    Open(world.Plug({.sensorId = 550}));
    PrepareSmallImages();
    // Frames of 10 ms make 100 a second. Were the pause of 100 ms counted as a frame's time, the
    // rate would come out below 10.
    camera->FramePeriod(std::chrono::milliseconds(10));
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    double rate = 0;
    EXPECT_EQ(vy_GetFramesPerSecond(handle, &rate), 0);
    EXPECT_NEAR(rate, 100, 1);
}

// The stamp of 3 ticks at 1000 Hz is 3 ms, or 30'000 units of 100 ns. The correction of 500 ns
// adds or takes 5 units: 1'000'000 + 30'000 + 5 = 1'030'005. The device's time stays without it.
TEST(ImageTime, IsCorrectedInBothDirections)
{
    ImageTrailer trailer{};
    trailer.systemTime = 1'000'000;
    trailer.timeStamp = 3;
    trailer.timeStampFrequency = 1000;
    trailer.correctionFrequency = 1'000'000'000;
    for (const auto& [nanoseconds, expected] : {std::pair(500, 1'030'005u), {-500, 1'029'995u}}) {
        trailer.correction = nanoseconds;
        ImageInformation information;
        StoreTimes(trailer, information);
        EXPECT_EQ(information.deviceTime, 30'000u);
        EXPECT_EQ(information.systemTime, expected);
    }
}

}
