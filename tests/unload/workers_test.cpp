// The threads that share the work on images end with the library, whatever they are doing.
#include "drivers/sim/sim.h"
#include "tests/process_counts.h"
#include "tests/unload/loaded_library.h"

#include <chrono>
#include <thread>

namespace {

TEST(UnloadWorkers, LeavesNone)
{
    sim::World world;
    sim::Camera& camera = world.Plug({.sensorId = 579}); // 12 megapixels are worth every worker
    camera.Pattern(sim::Flat(90, 120, 100));
    camera.FramePeriod(std::chrono::milliseconds(1));
    std::thread([] {}).join(); // ThreadSanitizer starts a thread of its own with the first one
    const size_t threads = CountThreads();
    for (int i = 0; i < 20; ++i) {
        void* const library = LoadVyra();
        ASSERT_NE(library, nullptr);
        uint32_t handle = 0;
        char* memory = nullptr;
        int32_t id = 0;
        ASSERT_EQ(CALL(vy_InitCamera)(&handle, 0), 0);
        CALL(vy_SetColorMode)(handle, VY_CM_BGR8_PACKED);
        CALL(vy_AllocImageMem)(handle, 4104, 3006, 24, &memory, &id);
        CALL(vy_SetImageMem)(handle, memory, id);
        const bool areAsleep = i % 2;
        ASSERT_EQ((areAsleep ? CALL(vy_FreezeVideo) : CALL(vy_CaptureVideo))(handle, VY_WAIT), 0);
        EXPECT_EQ(dlclose(library), 0);
        EXPECT_FALSE(IsVyraLoaded());
        EXPECT_EQ(CountThreads(), threads);
    }
}

TEST(UnloadWorkers, OfAProgramWithoutCameras)
{
    const sim::World world;
    for (int i = 0; i < 50; ++i) {
        void* const library = LoadVyra();
        ASSERT_NE(library, nullptr);
        int32_t cameras = -1;
        if (i % 2)
            EXPECT_EQ(CALL(vy_GetNumberOfCameras)(&cameras), 0);
        EXPECT_EQ(dlclose(library), 0);
        EXPECT_FALSE(IsVyraLoaded());
    }
}

}
