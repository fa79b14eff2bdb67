// An application that loads the library while it runs, and lets it go again with a camera still live.
#include "devicedriver/requests.h"
#include "drivers/sim/sim.h"
#include "drivers/zent_sdk/simulation.h"
#include "oslib/nt_status.h"
#include "tests/eventually.h"
#include "tests/process_counts.h"
#include "tests/test_window.h"
#include "tests/unload/loaded_library.h"

#include <arpa/inet.h>
#include <atomic>
#include <chrono>
#include <thread>

// What the library never destroys, for the sake of threads that come late, has no owner once it is unloaded.
extern "C" const char* __asan_default_options()
{
    return "detect_leaks=0";
}

namespace {

class UnloadLive : public testing::TestWithParam<int32_t> // display mode
{
};

INSTANTIATE_TEST_SUITE_P(Displays, UnloadLive,
                         testing::Values(VY_DISPLAY_BITMAP, VY_DISPLAY_DIRECT_DRAW | VY_DISPLAY_BACK_BUFFER,
                                         VY_DISPLAY_DIRECT_DRAW | VY_DISPLAY_OVERLAY, VY_DISPLAY_DIRECT3D,
                                         VY_DISPLAY_OPENGL));

TEST_P(UnloadLive, LeavesNoThread)
{
    const TestWindow window;
    sim::World world;
    sim::Camera& camera = world.Plug({.sensorId = 7});
    std::thread([] {}).join(); // ThreadSanitizer starts a thread of its own with the first one
    const auto threads = CountThreads();
    void* const library = LoadVyra();
    ASSERT_NE(library, nullptr);
    uint32_t handle = 0;
    VY_SENSOR_INFO sensor{};
    char* memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(CALL(vy_InitCamera)(&handle, 0), 0);
    CALL(vy_GetSensorInfo)(handle, &sensor);
    CALL(vy_SetColorMode)(handle, VY_CM_MONO8);
    CALL(vy_AllocImageMem)(handle, int32_t(sensor.width), int32_t(sensor.height), 8, &memory, &id);
    CALL(vy_SetImageMem)(handle, memory, id);
    CALL(vy_SetHwnd)(handle, window.Id());
    CALL(vy_SetRenderMode)(handle, VY_RENDER_NORMAL);
    ASSERT_EQ(CALL(vy_SetDisplayMode)(handle, GetParam()), 0);
    ASSERT_EQ(CALL(vy_CaptureVideo)(handle, VY_WAIT), 0);
    EXPECT_TRUE(Eventually([&] { return window.PixelAt(50, 50) != 0; }));

    EXPECT_EQ(dlclose(library), 0);
    EXPECT_FALSE(IsVyraLoaded());
    if (GetParam() != VY_DISPLAY_OPENGL) // graphics drivers stay
        EXPECT_EQ(CountThreads(), threads);
    EXPECT_FALSE(camera.InUse());
}

// The library pauses before it tries once more to connect a camera: 900 ms after the fourth time.
TEST(Unload, DoesNotWaitForACameraThatIsBackButSilent)
{
    using namespace std::chrono_literals;
    std::atomic<int> tries = 0;
    sim::World world;
    sim::Camera& camera = world.Plug({.sensorId = 7});
    void* const library = LoadVyra();
    ASSERT_NE(library, nullptr);
    uint32_t handle = 0;
    ASSERT_EQ(CALL(vy_InitCamera)(&handle, 0), 0);
    camera.Unplug();
    camera.Answer(request::BoardInformation, [&](auto) {
        ++tries;
        return kStatusIoError;
    });
    camera.Replug();
    EXPECT_TRUE(Eventually([&] { return tries == 4; }));

    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(dlclose(library), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 700ms);
}

// As a host that loads plug-ins does it, again and again.
TEST(Unload, LeavesNoFile)
{
    sim::World world;
    world.Plug({.sensorId = 7});
    world.PlugGigE();
    zent_sim::World sdk;
    sdk.Plug();
    size_t before = 0;
    for (int round = 0; round < 4; ++round) {
        void* const library = LoadVyra();
        ASSERT_NE(library, nullptr);
        uint32_t on = 1;
        EXPECT_EQ(CALL(vy_Configuration)(VY_CONFIGURATION_SET_ZENT_ONCE, &on, sizeof on), 0);
        EXPECT_EQ(CALL(vy_GetNumberOfDevices)(), 3);
        uint32_t group = inet_addr("239.87.5.2");
        const uint32_t network = VY_BY_DEVICE | 1001;
        EXPECT_EQ(CALL(vy_Multicast)(network, VY_MULTICAST_SET_GROUP, &group, sizeof group), 0);
        EXPECT_EQ(CALL(vy_Multicast)(network, VY_MULTICAST_SET, &on, sizeof on), 0);
        for (const uint32_t camera : {1u, 1001u, 2001u}) {
            uint32_t handle = VY_BY_DEVICE | camera;
            EXPECT_EQ(CALL(vy_InitCamera)(&handle, 0), 0) << camera;
            EXPECT_EQ(CALL(vy_ExitCamera)(handle), 0) << camera;
        }
        EXPECT_EQ(CALL(vy_EnableEvent)(0, VY_EV_NEW), 0);
        EXPECT_EQ(dlclose(library), 0);
        EXPECT_FALSE(IsVyraLoaded());
        if (round == 0)
            before = CountOpenFiles(); // with what others open once
        EXPECT_EQ(CountOpenFiles(), before) << round;
    }
}

}
