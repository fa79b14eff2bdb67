// What the sensor core makes of its settings, on open simulated cameras.
#include "camera/sensor_base.h"
#include "core/library.h"
#include "device/device.h"
#include "device/errors.h"
#include "drivers/sim/sim.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

namespace {

class SensorCoreTest : public testing::Test
{
protected:
    CSensorBase& Open(const sim::CameraOptions& options)
    {
        camera = &world.Plug(options);
        EXPECT_EQ(vy_InitCamera(&handle, 0), 0);
        device = GetLibrary().GetDevice(handle);
        return device->sensor;
    }

    void TearDown() override
    {
        device.reset();
        EXPECT_EQ(vy_ExitCamera(handle), 0);
    }

    sim::World world;
    sim::Camera* camera = nullptr;
    uint32_t handle = 0;
    std::shared_ptr<CDevice> device;
};

constexpr double kRowMs = 1924 / 21e3; // MT9D001, whole width at 21 MHz

TEST_F(SensorCoreTest, Mt9d001StartsWithItsDefaults)
{
    CSensorBase& sensor = Open({.sensorId = 7});
    EXPECT_EQ(sensor.geometry.image, (Rect{0, 0, 1599, 1199}));
    EXPECT_EQ(sensor.settings.pixelClock, 21u);
    EXPECT_DOUBLE_EQ(sensor.GetFrameRate(), 1000 / (1235 * kRowMs)) << "10 a second are too many";
    EXPECT_DOUBLE_EQ(sensor.GetCurrentExposure(), 1232 * kRowMs) << "the longest";
    EXPECT_EQ(sensor.settings.gains, (std::array<uint32_t, 4>{0, 0, 0, 0}));
    EXPECT_EQ(device->queue.GetPixelClock(), 21u);

    double minimum = 0, maximum = 0, step = 0;
    EXPECT_EQ(sensor.GetFrameTimeRange(&minimum, &maximum, &step), 0);
    EXPECT_DOUBLE_EQ(minimum, 1235 * kRowMs / 1000);
    EXPECT_DOUBLE_EQ(maximum, 3248 * kRowMs / 1000);
}

TEST_F(SensorCoreTest, TimingFollowsClockAndArea)
{
    CSensorBase& sensor = Open({.sensorId = 7});
    EXPECT_NEAR(sensor.ApplyExposureAndTrigger(20, 0), 20, kRowMs);
    EXPECT_NEAR(sensor.ApplyTiming(5), 5, 0.01);
    EXPECT_NEAR(sensor.settings.exposure, 20, kRowMs) << "a slower rate leaves it";

    EXPECT_EQ(sensor.SetPixelClock(44, 0), kInvalidParameter);
    EXPECT_EQ(sensor.SetPixelClock(42, 0), 0);
    EXPECT_NEAR(sensor.settings.frameRate, 10, 0.02) << "the same rows take half the time";
    EXPECT_NEAR(sensor.settings.exposure, 10, kRowMs);

    EXPECT_EQ(sensor.ApplyAoi({100, 50, 739, 529}, 0), 0);
    EXPECT_NEAR(sensor.settings.exposure, 10, kRowMs) << "set again for the shorter rows";
    EXPECT_EQ(sensor.GetAoiWidthMax(), 1500u);
    EXPECT_EQ(sensor.GetAoiPosXMax(), 960u);
    EXPECT_EQ(sensor.GetAoiHeightMin(0, 0), 4u);
    EXPECT_EQ(sensor.ApplyAoi({0, 0, 641, 479}, 0), 515) << "no multiple of 4";
    EXPECT_EQ(sensor.ApplyAoi({0, 0, 1603, 479}, 0), kInvalidParameter);
    EXPECT_EQ(sensor.geometry.image, (Rect{100, 50, 739, 529}));
}

TEST_F(SensorCoreTest, SubsamplingKeepsThePartOfTheSensor)
{
    CSensorBase& sensor = Open({.sensorId = 7});
    EXPECT_EQ(sensor.ApplyAoi({200, 100, 999, 699}, 0), 0);
    EXPECT_EQ(sensor.ApplySubsampling(0x3, 0), 0);
    EXPECT_EQ(sensor.geometry.image, (Rect{100, 50, 499, 349}));
    EXPECT_EQ(sensor.geometry.maxWidth, 800u);
    EXPECT_EQ(sensor.ApplySubsampling(0x40, 0), kNotSupportedByCamera);
    EXPECT_EQ(sensor.ApplyBinning(0x3, 0), kNotSupportedByCamera);
    EXPECT_EQ(sensor.GetSubsamplingMode(), 3u);
    EXPECT_EQ(sensor.ApplySubsampling(0, 0), 0);
    EXPECT_EQ(sensor.geometry.image, (Rect{200, 100, 999, 699}));
}

struct KeptSettings : SensorCoreTest, testing::WithParamInterface<uint16_t>
{
};

TEST_P(KeptSettings, SurviveANewStartOfTheSensor)
{
    CSensorBase& sensor = Open({.sensorId = GetParam()});
    const Rect area{200, 100, 839, 579};
    EXPECT_EQ(sensor.ApplyAoi(area, 0), 0);
    EXPECT_GT(sensor.ApplyTiming(4), 0.0);
    const double exposure = sensor.ApplyExposureAndTrigger(15, 0);
    EXPECT_EQ(sensor.SetHardwareGain(30, ~0u, ~0u, ~0u), 0);
    const double rate = sensor.GetFrameRate();
    const uint32_t clock = sensor.settings.pixelClock;

    EXPECT_EQ(sensor.SensorBaseReinit(1, 1), 0);
    EXPECT_EQ(sensor.geometry.image, area);
    EXPECT_EQ(sensor.settings.pixelClock, clock);
    EXPECT_NEAR(sensor.GetFrameRate(), rate, 0.01);
    EXPECT_NEAR(sensor.GetCurrentExposure(), exposure, 0.1);
    EXPECT_EQ(sensor.settings.gains[0], 30u);
}

INSTANTIATE_TEST_SUITE_P(Models, KeptSettings, testing::Values(7, 550, 551));

struct FailedRequest : testing::TestWithParam<uint16_t>
{
};

TEST_P(FailedRequest, LeavesTheCameraClosedOrUsable)
{
    const platform::TimeLapse noWaits;
    sim::World world;
    sim::Camera& camera = world.Plug({.sensorId = GetParam()});
    size_t requests = 0;
    for (uint32_t n = 1; n <= requests + 1; ++n) {
        camera.ForgetRequests();
        camera.FailRequest(n);
        uint32_t handle = 0;
        const int code = vy_InitCamera(&handle, 0);
        requests = std::max(requests, camera.Requests().size());
        camera.FailRequest(0);
        if (code == 0)
            EXPECT_EQ(vy_ExitCamera(handle), 0) << n;
        EXPECT_FALSE(camera.InUse()) << n;
    }
    EXPECT_GT(requests, 50u);
}

INSTANTIATE_TEST_SUITE_P(Models, FailedRequest, testing::Values(7, 551));

}
