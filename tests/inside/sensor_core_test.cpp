// What the sensor core makes of its settings, on open simulated cameras.
#include "base/errors.h"
#include "core/library.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "drivers/sim/sim.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <cstring>

namespace {

// Opens a simulated camera through vy_InitCamera, as a program would, and hands the test the
// sensor core inside the device, so that a test can mix public calls on `handle` with direct calls
// on the core.
class SensorCoreTest : public testing::Test
{
protected:
    CSensorBase& Open(const sim::CameraOptions& options) { return Open(world.Plug(options)); }

    // The returned reference belongs to the device, which the fixture's shared pointer holds until
    // TearDown. A test that has to prepare its camera plugs it in itself and passes it here.
    CSensorBase& Open(sim::Camera& plugged)
    {
        camera = &plugged;
        EXPECT_EQ(vy_InitCamera(&handle, 0), 0);
        device = GetLibrary().GetDevice(handle);
        return device->sensor;
    }

    void TearDown() override
    {
        // The fixture lets go of its share first, so that it isn't what keeps the device alive
        // beyond vy_ExitCamera.
        device.reset();
        EXPECT_EQ(vy_ExitCamera(handle), 0);
    }

    // Built before the world and destroyed after it, so it covers the world's whole life. The
    // device comes last and is released before the world it talks to.
    platform::TimeLapse noWaits;
    sim::World world;
    sim::Camera* camera = nullptr;
    uint32_t handle = 0;
    std::shared_ptr<CDevice> device;
};

// 1924 clocks at 21,000 a millisecond are about 0.0916 ms a row.
constexpr double kRowMs = 1924 / 21e3; // MT9D001, whole width at 21 MHz

TEST_F(SensorCoreTest, Mt9d001StartsWithItsDefaults)
{
    CSensorBase& sensor = Open({.sensorId = 7});
    EXPECT_EQ(sensor.geometry.image, (Rect{0, 0, 1599, 1199}));
    EXPECT_EQ(sensor.settings.pixelClock, 21u);
    // The shortest frame has 1235 rows, about 113.1 ms, so the rate ends at about 8.84 instead of
    // 10. The exposure may take all but three of these rows.
    EXPECT_DOUBLE_EQ(sensor.GetFrameRate(), 1000 / (1235 * kRowMs)) << "10 a second are too many";
    EXPECT_DOUBLE_EQ(sensor.GetCurrentExposure(), 1232 * kRowMs) << "the longest";
    EXPECT_EQ(sensor.settings.gains, (std::array<uint32_t, 4>{0, 0, 0, 0}));
    EXPECT_EQ(device->link.GetPixelClock(), 21u);

    double minimum = 0, maximum = 0, step = 0;
    // The range is in seconds, hence the division by 1000: about 0.113 to 0.298.
    EXPECT_EQ(sensor.GetFrameTimeRange(&minimum, &maximum, &step), 0);
    EXPECT_DOUBLE_EQ(minimum, 1235 * kRowMs / 1000);
    EXPECT_DOUBLE_EQ(maximum, 3248 * kRowMs / 1000);
}

TEST_F(SensorCoreTest, TimingFollowsClockAndArea)
{
    CSensorBase& sensor = Open({.sensorId = 7});
    // 20 ms are about 218.3 rows, so the result need only come within one row of it.
    EXPECT_NEAR(sensor.ApplyExposureAndTrigger(20, 0), 20, kRowMs);
    EXPECT_NEAR(sensor.ApplyTiming(5), 5, 0.01);
    EXPECT_NEAR(sensor.settings.exposure, 20, kRowMs) << "a slower rate leaves it";

    EXPECT_EQ(sensor.SetPixelClock(44), kInvalidParameter);
    // Twice the clock halves the time of a row while the number of rows stays, so 5 images a
    // second become 10 and 20 ms become 10.
    EXPECT_EQ(sensor.SetPixelClock(42), 0);
    EXPECT_NEAR(sensor.settings.frameRate, 10, 0.02) << "the same rows take half the time";
    EXPECT_NEAR(sensor.settings.exposure, 10, kRowMs);

    // A Rect includes both corners, so this one is 739 - 100 + 1 = 640 wide. From column 100 at
    // most 1600 - 100 = 1500 columns are left, and 640 columns can start no later than at 1600 -
    // 640 = 960.
    EXPECT_EQ(sensor.ApplyAoi({100, 50, 739, 529}, 0), 0);
    EXPECT_NEAR(sensor.settings.exposure, 10, kRowMs) << "set again for the shorter rows";
    EXPECT_EQ(sensor.GetAoiWidthMax(), 1500u);
    EXPECT_EQ(sensor.GetAoiPosXMax(), 960u);
    EXPECT_EQ(sensor.GetAoiHeightMin(0, 0), 4u);
    EXPECT_EQ(sensor.ApplyAoi({0, 0, 641, 479}, 0), 515) << "no multiple of 4";
    // 1604 is a multiple of 4 but wider than the 1600 of the sensor. Neither refusal may touch the
    // area that was set before.
    EXPECT_EQ(sensor.ApplyAoi({0, 0, 1603, 479}, 0), kInvalidParameter);
    EXPECT_EQ(sensor.geometry.image, (Rect{100, 50, 739, 529}));
}

TEST_F(SensorCoreTest, SubsamplingKeepsThePartOfTheSensor)
{
    CSensorBase& sensor = Open({.sensorId = 7});
    EXPECT_EQ(sensor.ApplyAoi({200, 100, 999, 699}, 0), 0);
    // The area is counted in reduced pixels: 800 by 600 at (200, 100) becomes 400 by 300 at (100,
    // 50), which is the same part of the sensor.
    EXPECT_EQ(sensor.ApplySubsampling(0x3, 0), 0);
    EXPECT_EQ(sensor.geometry.image, (Rect{100, 50, 499, 349}));
    EXPECT_EQ(sensor.geometry.maxWidth, 800u);
    // Refused modes must leave the working one in force, which the question for mode 3 shows.
    EXPECT_EQ(sensor.ApplySubsampling(0x40, 0), kNotSupportedByCamera);
    EXPECT_EQ(sensor.ApplyBinning(0x3, 0), kNotSupportedByCamera);
    EXPECT_EQ(sensor.GetSubsamplingMode(), 3u);
    EXPECT_EQ(sensor.ApplySubsampling(0, 0), 0);
    EXPECT_EQ(sensor.geometry.image, (Rect{200, 100, 999, 699}));
}

// A board that bins and subsamples by 2 and by 4.
uint32_t AnswerWithFactors(std::span<uint8_t> record)
{
    FeatureHeader header;
    // The header is copied out and back because a span of bytes promises no alignment for it.
    std::memcpy(&header, record.data(), sizeof header);
    const uint32_t answer = header.group == 0 ? 0x818F2 : 0xA;
    header.id |= 1;
    std::memcpy(record.data(), &header, sizeof header);
    // The answer follows the header and is cut to the size the header names, so a shorter field
    // isn't overrun.
    std::memcpy(record.data() + sizeof header, &answer, std::min<size_t>(sizeof answer, header.size));
    return 0;
}

TEST_F(SensorCoreTest, BoardReducesTheImageOfAnImx249)
{
    sim::Camera& plugged = world.Plug({.sensorId = 550});
    // Set before the camera opens, so that the start of the sensor already meets these answers.
    plugged.Answer(request::GetFeature, AnswerWithFactors);
    CSensorBase& sensor = Open(plugged);
    // The second pass begins with subsampling still on, so binning has to replace it and not add
    // to it: otherwise the image would be a quarter as wide, not half.
    for (const auto apply : {&CSensorBase::ApplySubsampling, &CSensorBase::ApplyBinning}) {
        EXPECT_EQ((sensor.*apply)(0x3, 0), 0);
        EXPECT_EQ(sensor.geometry.image, (Rect{0, 0, 967, 607}));
        EXPECT_EQ(sensor.geometry.sensor, (Rect{0, 0, 1935, 1215}));
        EXPECT_EQ(sensor.GetAoiWidthMax(), 968u);
        EXPECT_EQ(sensor.GetAoiHeightMax(), 608u);
        EXPECT_EQ(sensor.GetAoiWidthInc(), 4u);

        // 320 by 240 at (648, 368) ends exactly at 968 by 608, the last place that fits. The new
        // start has to accept it under the same reduction.
        EXPECT_EQ(sensor.ApplyAoi({648, 368, 967, 607}, 0), 0) << "in the far corner";
        EXPECT_EQ(sensor.GetAoiPosXMax(), 648u);
        EXPECT_EQ(sensor.GetAoiPosYMax(), 368u);
        EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes), 0);
        EXPECT_EQ(sensor.geometry.image, (Rect{648, 368, 967, 607}));
        // The next pass expects the whole image again, so the small area must not stay.
        EXPECT_EQ(sensor.ApplyAoi({0, 0, 967, 607}, 0), 0);
    }
    EXPECT_EQ(sensor.GetSubsamplingMode(), 0u) << "binning took its place";
}

TEST_F(SensorCoreTest, MergedImageHigherThanTheSensorSurvivesANewStart)
{
    CSensorBase& sensor = Open({.sensorId = 550});
    // Serves both ways: a setting is sent from `value`, and a question returns what the call wrote
    // into it.
    const auto feature = [&](uint32_t command, uint32_t value = 0) {
        EXPECT_EQ(vy_DeviceFeature(handle, command, &value, sizeof value), 0) << command;
        return value;
    };
    // Merging comes first, because 3000 rows are more than the 1216 of this sensor.
    feature(VY_DEVICE_FEATURE_SET_MERGE, 1);
    ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, 640, 3000), 0);
    feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 10);
    feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 600);

    EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes), 0);
    EXPECT_EQ(sensor.geometry.image, (Rect{0, 0, 639, 2999}));
    EXPECT_EQ(feature(VY_DEVICE_FEATURE_GET_MERGE), 1u);
    EXPECT_EQ(feature(VY_DEVICE_FEATURE_GET_MERGE_HEIGHT), 10u);
    EXPECT_EQ(feature(VY_DEVICE_FEATURE_GET_MERGE_POS), 600u);

    char* memory = nullptr;
    int32_t id = 0;
    camera->FramePeriod(std::chrono::milliseconds(10));
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    ASSERT_EQ(vy_AllocImageMem(handle, 640, 3000, 8, &memory, &id), 0);
    ASSERT_EQ(vy_SetImageMem(handle, memory, id), 0);
    // A whole merged image has to arrive, which shows that the settings work after the new start
    // and aren't just reported.
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
}

TEST_F(SensorCoreTest, FeaturesOfAnImx249SurviveANewStart)
{
    CSensorBase& sensor = Open({.sensorId = 550});
    const struct
    {
        uint32_t set, get, value;
    } features[]{
        {VY_DEVICE_FEATURE_SET_WIDE_CLOCK, VY_DEVICE_FEATURE_GET_WIDE_CLOCK, 1},
        {VY_DEVICE_FEATURE_SET_BIT_DEPTH, VY_DEVICE_FEATURE_GET_BIT_DEPTH, 4},
        {VY_DEVICE_FEATURE_SET_BLACK_REFERENCE, VY_DEVICE_FEATURE_GET_BLACK_REFERENCE, 2},
        {VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER, VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER, 1},
    };
    // Taken by copy, since the command wants a pointer to data that isn't const.
    for (auto [set, get, value] : features)
        EXPECT_EQ(sensor.DeviceFeatureCommand(set, &value, sizeof value), 0) << set;
    EXPECT_EQ(sensor.SetGainBoost(1), 0);
    EXPECT_EQ(sensor.SetLongExposure(1), 0);
    EXPECT_NEAR(sensor.ApplyExposureAndTrigger(2500, 0), 2500, 1);

    EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes), 0);
    for (const auto& [set, get, value] : features) {
        // Starts at 0, which is none of the values set above, so a question that writes nothing
        // can't pass.
        uint32_t now = 0;
        EXPECT_EQ(sensor.DeviceFeatureCommand(get, &now, sizeof now), 0);
        EXPECT_EQ(now, value) << get;
    }
    EXPECT_EQ(sensor.GetGainBoost(), 1u);
    EXPECT_NEAR(sensor.GetCurrentExposure(), 2500, 1);
}

TEST_F(SensorCoreTest, RefusedExposureAndGainAreReportedAndLeaveTheOldOnes)
{
    CSensorBase& sensor = Open({.sensorId = 550});
    const double exposure = sensor.GetCurrentExposure();
    // The failure begins after Open, so the sensor starts normally and has an exposure to fall
    // back on.
    camera->Answer(request::CommandBuffer, [](std::span<uint8_t>) { return 0xC00000E9; });
    EXPECT_EQ(sensor.ApplyExposureAndTrigger(10, 0), -1.0);
    // Both the value the sensor core reports and the one it would use for a new start have to
    // stay.
    EXPECT_EQ(sensor.GetCurrentExposure(), exposure);
    EXPECT_EQ(sensor.settings.exposure, exposure);
    EXPECT_EQ(sensor.SetHwGainFactor(0x8004, 200, 1), -1);
    EXPECT_EQ(sensor.settings.gains[0], 0u);
}

TEST_F(SensorCoreTest, Imx249HasOneAreaAndGoesBackToAllOfIt)
{
    CSensorBase& sensor = Open({.sensorId = 550});
    // Starts at 1, so that the expected 0 must really have been written.
    uint32_t count = 1, smallest[2]{};
    EXPECT_EQ(vy_AOI(handle, VY_AOI_MULTI_COUNT, &count, sizeof count), 0);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(vy_AOI(handle, VY_AOI_MULTI_MIN, smallest, sizeof smallest), 0);
    EXPECT_EQ(smallest[1], 8u);
    EXPECT_EQ(sensor.ApplyAoi({8, 8, 647, 487}, 0), 0);
    EXPECT_EQ(vy_AOI(handle, VY_AOI_RESET_GRID, nullptr, 0), 0);
    EXPECT_EQ(sensor.geometry.image, (Rect{0, 0, 1935, 1215}));
}

TEST_F(SensorCoreTest, CameraObjectHearsOfANewColorMode)
{
    // Takes the place of the real camera object and remembers the color mode it is told.
    struct Listener : camera::CCamera
    {
        using CCamera::CCamera;
        int FollowColorMode(uint32_t colorMode, uint32_t) override { return Give(&mode, colorMode); }
        uint32_t mode = 0;
    };
    CSensorBase& sensor = Open({.sensorId = 551});
    // The former camera object lives on in `imx` until the end of the test body instead of being
    // destroyed here.
    const auto imx = std::exchange(sensor.camera, std::make_unique<Listener>(551, device->base));
    EXPECT_EQ(device->SetColorMode(VY_CM_SENSOR_RAW8, 0), 0);
    EXPECT_EQ(static_cast<Listener&>(*sensor.camera).mode, uint32_t{VY_CM_SENSOR_RAW8});
}

TEST_F(SensorCoreTest, MultiIoBoardOpensLikeACamera)
{
    Open({.sensorId = 0x800, .boardType = 0x40});
    uint32_t level = 200;
    EXPECT_EQ(vy_IO(handle, VY_IO_SET_LEVEL, &level, sizeof level), 0);
    level = 256;
    EXPECT_EQ(vy_IO(handle, VY_IO_SET_LEVEL, &level, sizeof level), VY_ERROR_PARAMETER);
    // `level` still holds the refused 256, so reading 200 shows both that the answer was written
    // and that the refusal changed nothing.
    EXPECT_EQ(vy_IO(handle, VY_IO_GET_LEVEL, &level, sizeof level), 0);
    EXPECT_EQ(level, 200u);
}

TEST_F(SensorCoreTest, GammaWaitsWhileTheCameraCorrectsColors)
{
    Open({.sensorId = 8});
    uint32_t gamma = 160, asked = 0;
    // While this correction is on, a new gamma is remembered and reported, but the table stays at
    // 1.0.
    ASSERT_EQ(device->SetColorCorrection(VY_COLOR_CORRECTION_SECOND_ORDER, nullptr), 0);
    EXPECT_EQ(vy_Gamma(handle, VY_GAMMA_SET, &gamma, sizeof gamma), 0);
    EXPECT_EQ(vy_Gamma(handle, VY_GAMMA_GET, &asked, sizeof asked), 0);
    EXPECT_EQ(asked, 160u);
    EXPECT_EQ(vy_SetGamma(handle, VY_GET_GAMMA), 160);
    EXPECT_EQ(device->sensor.GetLut()->GetGamma(), 1.0);
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
    EXPECT_EQ(vy_SetGamma(handle, VY_GET_GAMMA), 160);
}

// Runs one test for several sensors, with the sensor id as its parameter.
struct KeptSettings : SensorCoreTest, testing::WithParamInterface<uint16_t>
{
};

TEST_P(KeptSettings, SurviveANewStartOfTheSensor)
{
    CSensorBase& sensor = Open({.sensorId = GetParam()});
    const Rect area{200, 100, 839, 579};
    EXPECT_EQ(sensor.ApplyAoi(area, 0), 0);
    EXPECT_GT(sensor.ApplyTiming(4), 0.0);
    // Later checks compare with what the sensor made of 15 ms, as it may round the wish.
    const double exposure = sensor.ApplyExposureAndTrigger(15, 0);
    EXPECT_EQ(sensor.SetHardwareGain(30, ~0u, ~0u, ~0u), 0);
    const double rate = sensor.GetFrameRate();
    const uint32_t clock = sensor.settings.pixelClock;

    EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes), 0);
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

// Opens the camera again and again and loses one request each time, first the first, then the
// second and so on. The opening may fail or succeed, but afterwards the camera must not be in use.
TEST_P(FailedRequest, LeavesTheCameraClosedOrUsable)
{
    const platform::TimeLapse noWaits;
    sim::World world;
    sim::Camera& camera = world.Plug({.sensorId = GetParam()});
    size_t requests = 0;
    // The limit grows with the loop, since an opening that gets further sends more requests. The
    // last round asks to lose one more than any opening has sent so far.
    for (uint32_t n = 1; n <= requests + 1; ++n) {
        camera.ForgetRequests();
        camera.LoseRequest(n);
        uint32_t handle = 0;
        const int code = vy_InitCamera(&handle, 0);
        // Counted before the camera is closed, so that the requests of closing don't add to the
        // rounds.
        requests = std::max(requests, camera.Requests().size());
        // Requests count from 1, so 0 ends the loss and closing isn't disturbed.
        camera.LoseRequest(0);
        if (code == 0)
            EXPECT_EQ(vy_ExitCamera(handle), 0) << n;
        EXPECT_FALSE(camera.InUse()) << n;
    }
    // Guards against a loop that ends after a few rounds and so tests next to nothing.
    EXPECT_GT(requests, 50u);
}

INSTANTIATE_TEST_SUITE_P(Models, FailedRequest, testing::Values(7, 551));

}
