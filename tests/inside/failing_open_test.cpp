/*
 * Lets each request of a simulated camera's open fail in turn and checks that neither the camera
 * nor a handle stays taken, whether or not that open succeeds.
 */
#include "drivers/sim/sim.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

namespace {

// Opens and closes a camera with every single request of an open failing once.
void FailEachRequest(uint16_t sensorId)
{
    const platform::TimeLapse lapse;
    sim::World world;
    sim::Camera& camera = world.Plug({.sensorId = sensorId});
    uint32_t first = 0;
    ASSERT_EQ(vy_InitCamera(&first, 0), 0);
    vy_ExitCamera(first);
    // The undisturbed round above tells how many failures to try, and `first` is the handle that
    // every later good open must get again.
    const size_t requests = camera.Requests().size();
    ASSERT_GT(requests, 20u);

    for (uint32_t n = 1; n <= requests; ++n) {
        camera.FailRequest(n);
        uint32_t failing = 0;
        if (vy_InitCamera(&failing, 0) == 0)
            vy_ExitCamera(failing);
        camera.FailRequest(0);
        ASSERT_FALSE(camera.InUse()) << n;
        uint32_t again = 0;
        ASSERT_EQ(vy_InitCamera(&again, 0), 0) << n;
        ASSERT_EQ(again, first) << "a handle leaked at request " << n;
        vy_ExitCamera(again);
    }
}

TEST(FailingOpen, ClassicCameraLeavesNothingBehind)
{
    FailEachRequest(7);
}

TEST(FailingOpen, ImxCameraLeavesNothingBehind)
{
    FailEachRequest(550);
}

}
