// An application that loads the library while it runs, and lets it go again with a camera still live.
#include "drivers/sim/sim.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <filesystem>
#include <iterator>

namespace {

constexpr const char* kLibrary = "libvyra.so.4";

auto CountThreads()
{
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

TEST(Unload, LeavesNoThreadOfALiveCamera)
{
    sim::World world;
    sim::Camera& camera = world.Plug({.sensorId = 7});
    const auto threads = CountThreads();
    void* library = dlopen(kLibrary, RTLD_LAZY | RTLD_LOCAL);
    ASSERT_NE(library, nullptr) << dlerror();
#define CALL(name) reinterpret_cast<decltype(&name)>(dlsym(library, #name))
    uint32_t handle = 0;
    VY_SENSOR_INFO sensor{};
    char* memory = nullptr;
    int32_t id = 0;
    ASSERT_EQ(CALL(vy_InitCamera)(&handle, 0), 0);
    CALL(vy_GetSensorInfo)(handle, &sensor);
    CALL(vy_SetColorMode)(handle, VY_CM_MONO8);
    CALL(vy_AllocImageMem)(handle, int32_t(sensor.width), int32_t(sensor.height), 8, &memory, &id);
    CALL(vy_SetImageMem)(handle, memory, id);
    ASSERT_EQ(CALL(vy_CaptureVideo)(handle, VY_WAIT), 0);
#undef CALL

    EXPECT_EQ(dlclose(library), 0);
    EXPECT_EQ(dlopen(kLibrary, RTLD_LAZY | RTLD_NOLOAD), nullptr) << "still loaded";
    EXPECT_EQ(CountThreads(), threads);
    EXPECT_FALSE(camera.InUse());
}

}
