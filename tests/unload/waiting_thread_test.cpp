// The library is let go while a thread of the application is still inside one of its functions.
#include "drivers/sim/sim.h"
#include "tests/capture_started.h"
#include "tests/eventually.h"
#include "tests/settings_folder.h"
#include "tests/slow_file.h"
#include "tests/unload/loaded_library.h"

#include <future>

namespace {

// Each test starts one library call on a second thread, makes sure that it is under way and then
// calls dlclose. A wait for an image must be broken off with an error, whereas a save must run to
// its end before dlclose returns.
struct UnloadDuringACall : testing::Test
{
    void SetUp() override
    {
        ASSERT_EQ(CALL(vy_InitCamera)(&handle, 0), 0);
        CALL(vy_SetColorMode)(handle, VY_CM_MONO8);
        CALL(vy_AllocImageMem)(handle, 1600, 1200, 8, &memory, &id);
        CALL(vy_SetImageMem)(handle, memory, id);
    }

    sim::World world;
    sim::Camera& camera = world.Plug({.sensorId = 7});
    void* const library = LoadVyra();
    uint32_t handle = 0;
    char* memory = nullptr;
    int32_t id = 0;
};

TEST_F(UnloadDuringACall, EndsItsWait)
{
    camera.Silent(true);
    auto waiting = std::async(std::launch::async, CALL(vy_FreezeVideo), handle, VY_WAIT);
    // Without this, dlclose could come before the call has started the camera, and no wait would
    // be interrupted.
    EXPECT_TRUE(Eventually([&] { return WasStarted(camera); }));

    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(dlclose(library), 0);
    EXPECT_NE(waiting.get(), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
    EXPECT_FALSE(IsVyraLoaded());
    EXPECT_FALSE(camera.InUse());
}

TEST_F(UnloadDuringACall, LetsItFinishAFile)
{
    const SettingsFolder folder;
    const SlowFile file(folder.Path() / "slow");
    auto saving = std::async(std::launch::async, CALL(vy_SaveImageMem), handle, file.Name(), memory, id);
    EXPECT_TRUE(file.HasBegun());
    auto unloading = std::async(std::launch::async, dlclose, library);
    // The save can't end before ReadAll below takes the rest of the file, so dlclose must still be
    // blocked here.
    EXPECT_EQ(unloading.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    // Mono8 has one byte per pixel: 1600 x 1200 makes 1920000, and the file's own format adds
    // some.
    EXPECT_GT(file.ReadAll(), 1600u * 1200);
    EXPECT_EQ(saving.get(), 0);
    EXPECT_EQ(unloading.get(), 0);
}

}
