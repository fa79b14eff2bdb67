// Every single request of an open, or of the start of a live capture, fails once.
#include "platform/system.h"
#include "tests/api/camera_models.h"
#include "tests/api/registered_event.h"
#include "tests/eventually.h"
#include "tests/inside/simulated_camera.h"
#include "tests/process_counts.h"

namespace {

struct FailingRequest : EachCameraTest
{
    const platform::TimeLapse noWaiting;
};

INSTANTIATE_TEST_SUITE_P(Cameras, FailingRequest, testing::ValuesIn(kCameraModels));

TEST_P(FailingRequest, OfAnOpenLeavesNothingBehind)
{
    // The camera is closed here, so the member must not keep a number that later opens hand out
    // again.
    const uint32_t first = std::exchange(handle, 0);
    ASSERT_EQ(vy_ExitCamera(first), 0);
    const size_t requests = camera->Requests().size();
    ASSERT_GT(requests, 20u);
    // Taken while the camera is closed, as the state to come back to.
    const size_t files = CountOpenFiles(), threads = CountThreads();

    for (uint32_t n = 1; n <= requests; ++n) {
        camera->FailRequest(n);
        uint32_t failing = 0;
        // An open may get over a failed request, and the count also covers requests made after the
        // open, so success is allowed here.
        if (vy_InitCamera(&failing, 0) == 0) {
            EXPECT_TRUE(camera->InUse()) << n << ": others would take it for free";
            vy_ExitCamera(failing);
        }
        // Takes back a failure that may not have struck yet; the next open has to run undisturbed.
        camera->FailRequest(0);
        ASSERT_FALSE(camera->InUse()) << n;
        uint32_t again = 0;
        ASSERT_EQ(vy_InitCamera(&again, 0), 0) << n;
        ASSERT_EQ(again, first) << "a handle leaked at request " << n;
        vy_ExitCamera(again);
    }
    EXPECT_EQ(CountOpenFiles(), files);
    // A thread may end a little after the close, so this count gets time to fall.
    EXPECT_TRUE(Eventually([&] { return CountThreads() <= threads; }));
}

TEST_P(FailingRequest, OfALiveStartDoesNotHarmTheNext)
{
    camera->Pattern(sim::Ramp);
    camera->FramePeriod(std::chrono::milliseconds(2));
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    RegisteredEvent images(handle, VY_EV_IMAGE);

    int refused = 0;
    for (uint32_t n = 1;; ++n) {
        SCOPED_TRACE(n);
        // With a new area the start has to send all that it ever sends.
        ASSERT_EQ(vy_SetImageSize(handle, 320 + 32 * (n % 2), 240), 0);
        // Empties the list so that its size afterwards tells whether the start got as far as
        // request n.
        camera->ForgetRequests();
        camera->FailRequest(n);
        const int32_t started = vy_CaptureVideo(handle, VY_DONT_WAIT);
        camera->FailRequest(0);
        const bool wasReached = camera->Requests().size() >= n;
        refused += started != 0;
        // The live state has to agree with the answer: a refused start must not leave the capture
        // running.
        EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), started == 0);
        if (started != 0)
            ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        // Uses up events that have already come, so that the next Take needs a further image.
        images.Take();
        EXPECT_NE(images.Take(30000), 0u);
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        // Ends once a start sends fewer than n requests, so each of them has failed once, or after
        // 50 rounds.
        if (!wasReached || n == 50)
            break;
    }
    // If no failure had ever refused a start, the rounds would have shown little.
    EXPECT_GT(refused, 0);
}

struct FailingSensorRequest : SimulatedCameraTest
{
};

TEST_F(FailingSensorRequest, GivesAnErrorOrImages)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 7}));
    const VY_RECT area = UseSmallArea(), other{0, 0, 64, 32};
    // The first call is the change that is to fail, the second sets the area in use before.
    ExpectChangeToFailCleanly([&] { return Tell(vy_AOI, VY_AOI_SET, other); },
                              [&] { return Tell(vy_AOI, VY_AOI_SET, area); });
    ExpectOpenToFailCleanly();
}

}
