// Open cameras that go away and come back.
#include "devicedriver/requests.h"
#include "tests/api/camera_models.h"
#include "tests/api/registered_event.h"
#include "tests/eventually.h"
#include "tests/test_window.h"

#include <atomic>
#include <future>

namespace {

using namespace std::chrono_literals;

constexpr int kLongMs = 30000;

struct Unplugged : EachCameraTest
{
    static constexpr VY_RECT kArea{160, 80, 320, 240};

    void SetUp() override
    {
        EachCameraTest::SetUp();
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
        VY_RECT area = kArea;
        ASSERT_EQ(vy_AOI(handle, VY_AOI_SET, &area, sizeof area), 0);
        width = area.width;
        height = area.height;
        memory = Allocate(8);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    }

    // A simulated camera forgets its registers when it is unplugged.
    uint32_t BrightnessOfAWall()
    {
        camera->Pattern(sim::Wall(60, 60, 60));
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        return memory.At(width / 2, height / 2);
    }

    Memory memory;
};

INSTANTIATE_TEST_SUITE_P(Cameras, Unplugged, testing::ValuesIn(kCameraModels));

TEST_P(Unplugged, GoesOnLiveWithItsSettings)
{
    const uint32_t atFirst = BrightnessOfAWall();
    double exposure = 3;
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &exposure, sizeof exposure), 0);
    ASSERT_EQ(vy_SetHardwareGain(handle, 20, VY_KEEP, VY_KEEP, VY_KEEP), 0);
    const uint32_t brightness = BrightnessOfAWall();
    ASSERT_NE(brightness, atFirst);

    TestWindow window;
    ASSERT_EQ(vy_EnableMessage(handle, VY_MSG_REMOVED, window.Id()), 0);
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN),
        images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    camera->Unplug();
    ASSERT_EQ(removed.Take(kLongMs), 1u);
    EXPECT_NE(vy_FreezeVideo(handle, VY_WAIT), 0) << "the handle stays, the camera is away";

    camera->Replug();
    ASSERT_EQ(again.Take(kLongMs), 1u);
    images.Take();
    EXPECT_NE(images.Take(kLongMs), 0u) << "live again";
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    EXPECT_TRUE(camera->InUse());

    VY_RECT area{};
    double exposureNow = 0;
    EXPECT_EQ(vy_AOI(handle, VY_AOI_GET, &area, sizeof area), 0);
    EXPECT_EQ(std::memcmp(&area, &kArea, sizeof area), 0);
    EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_GET, &exposureNow, sizeof exposureNow), 0);
    EXPECT_DOUBLE_EQ(exposureNow, exposure);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, VY_KEEP, VY_KEEP, VY_KEEP), 20);
    EXPECT_EQ(BrightnessOfAWall(), brightness) << "the camera has them too";
    camera->Pattern(sim::Ramp);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "");

    EXPECT_EQ(removed.Take() + again.Take(), 0u) << "each is told once";
    const auto message = window.NextMessage(kLongMs);
    ASSERT_TRUE(message);
    EXPECT_EQ(message->words[1], uint32_t{VY_MSG_REMOVED});
    EXPECT_EQ(message->words[2], handle);
    EXPECT_FALSE(window.NextMessage(20));
}

TEST_P(Unplugged, IsConnectedOnceWhileCallsWait)
{
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
    camera->Unplug();
    ASSERT_EQ(removed.Take(kLongMs), 1u);

    // The last step of connecting is held up here.
    struct Gate
    {
        std::atomic<int> opens = 0;
        std::atomic<bool> mayGoOn = false;
    };
    const auto gate = std::make_shared<Gate>();
    camera->Answer(request::InUse, [gate](std::span<uint8_t> inUse) {
        gate->opens += inUse[0];
        Eventually([&] { return gate->mayGoOn.load(); });
        return 0;
    });
    camera->Replug();
    ASSERT_TRUE(Eventually([&] { return gate->opens > 0; }));

    auto call = std::async(std::launch::async, [&] { return vy_FreezeVideo(handle, VY_WAIT); });
    world.Plug({.sensorId = 7}); // the library looks at all cameras again
    EXPECT_EQ(call.wait_for(50ms), std::future_status::timeout);
    gate->mayGoOn = true;
    EXPECT_EQ(call.get(), 0);
    EXPECT_EQ(again.TakeAll(1), 1u);
    EXPECT_EQ(gate->opens, 1);
}

// Each bus has a thread of its own that looks for changes, and either may be the one that closes.
TEST(AutoExit, ClosesCamerasOfBothBusesAtOnce)
{
    sim::World world;
    sim::Camera* cameras[] = {&world.Plug({.sensorId = 7}), &world.PlugGigE({.sensorId = 7})};
    for (int round = 0; round < 3; ++round) {
        uint32_t handles[2]{};
        for (size_t i = 0; i < 2; ++i) {
            handles[i] = VY_BY_DEVICE | cameras[i]->DeviceId();
            ASSERT_EQ(vy_InitCamera(&handles[i], 0), 0);
            ASSERT_EQ(vy_EnableAutoExit(handles[i], 1), 0);
        }
        for (sim::Camera* camera : cameras)
            camera->Unplug();
        int32_t finished = 0;
        for (uint32_t handle : handles)
            ASSERT_TRUE(Eventually([&] { return vy_IsVideoFinish(handle, &finished) == VY_ERROR_HANDLE; }));
        for (sim::Camera* camera : cameras)
            camera->Replug();
    }
}

}
