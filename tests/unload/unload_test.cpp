// An application that loads the library while it runs, and lets it go again with a camera still live.
#include "drivers/sim/sim.h"
#include "tests/eventually.h"
#include "tests/process_counts.h"
#include "tests/test_window.h"
#include "tests/unload/loaded_library.h"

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
    uint32_t off = 0; // OpenMP keeps its threads
    CALL(vy_Configuration)(VY_CONFIGURATION_SET_OPENMP, &off, sizeof off);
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

}
