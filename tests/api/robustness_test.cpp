// Many cameras at once, and drivers that fail.
#include "tests/api/camera_fixture.h"
#include "tests/eventually.h"
#include "tests/process_counts.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace {

void InParallel(size_t count, auto work)
{
    std::vector<std::thread> threads;
    for (size_t i = 0; i < count; ++i)
        threads.emplace_back(work, i);
    for (std::thread& thread : threads)
        thread.join();
}

int32_t Open(const sim::Camera& camera, uint32_t* handle)
{
    *handle = 0x8000 | camera.DeviceId();
    return vy_InitCamera(handle, 0);
}

int32_t TakeImage(uint32_t handle)
{
    char* address = nullptr;
    int32_t id = 0;
    vy_SetColorMode(handle, VY_CM_MONO8);
    vy_AllocImageMem(handle, 1600, 1200, 8, &address, &id);
    vy_SetImageMem(handle, address, id);
    constexpr int32_t fiveSeconds = 500;
    return vy_FreezeVideo(handle, fiveSeconds);
}

TEST(Robustness, AsManyCamerasAsThereAreHandles)
{
    constexpr size_t all = 127;
    sim::World world;
    std::vector<sim::Camera*> cameras;
    for (size_t i = 0; i <= all; ++i)
        cameras.push_back(&world.Plug({.sensorId = 7}));
    uint32_t handle = 0; // whatever stays for the process is there after the first
    ASSERT_EQ(Open(*cameras[0], &handle), 0);
    EXPECT_EQ(TakeImage(handle), 0);
    ASSERT_EQ(vy_ExitCamera(handle), 0);
    const size_t files = CountOpenFiles(), threads = CountThreads();

    std::vector<uint32_t> handles(all);
    InParallel(all, [&](size_t i) {
        EXPECT_EQ(Open(*cameras[i], &handles[i]), 0) << i;
        // Small images: all at once would be too much for a busy machine.
        EXPECT_EQ(vy_SetImageSize(handles[i], 160, 120), 0) << i;
        EXPECT_EQ(TakeImage(handles[i]), 0) << i;
    });
    EXPECT_NE(Open(*cameras[all], &handle), 0);
    InParallel(all, [&](size_t i) { EXPECT_EQ(vy_ExitCamera(handles[i]), 0) << i; });

    EXPECT_EQ(CountOpenFiles(), files);
    EXPECT_TRUE(Eventually([&] { return CountThreads() <= threads; })) << CountThreads() << " of " << threads;
}

// Whichever request fails: the call says so or does without it, and afterwards the camera works.
TEST(Robustness, AnyRequestMayFail)
{
    constexpr uint32_t requests = 100; // as many as an open, an image and the end need
    constexpr size_t cameras = 32;
    sim::World world;
    std::vector<sim::Camera*> plugged;
    for (size_t i = 0; i < cameras; ++i)
        plugged.push_back(&world.Plug({.sensorId = 7}));

    InParallel(cameras, [&](size_t i) {
        sim::Camera& camera = *plugged[i];
        camera.Pattern(sim::Flat(1, 2, 3)); // nobody looks
        for (uint32_t n = 1 + i; n <= requests; n += cameras) {
            uint32_t handle;
            camera.FailRequest(n);
            if (Open(camera, &handle) == 0) {
                TakeImage(handle);
                EXPECT_EQ(vy_ExitCamera(handle), 0) << n;
            }
            camera.FailRequest(0);
            ASSERT_EQ(Open(camera, &handle), 0) << "after request " << n;
            EXPECT_EQ(TakeImage(handle), 0) << "after request " << n;
            EXPECT_EQ(vy_ExitCamera(handle), 0);
        }
    });
}

}
