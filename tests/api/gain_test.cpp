// Gains, black level, gamma, test images and the like on simulated cameras.
#include "tests/api/camera_fixture.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

namespace {

// Written as numbers, so a changed value in the library's header makes these tests fail instead of
// passing unnoticed.
constexpr int32_t kNotSupported = 155;
constexpr int32_t kInvalidParameter = 125;
constexpr int32_t kBadPointer = 123;

// Opens a camera with sensor 551 before each test. Tests of other sensors in this file use
// CameraTest and open their own.
struct Levels : CameraTest
{
    void SetUp() override { Open(world.Plug({.sensorId = 551})); }
};

TEST_F(Levels, GainsAreSetEachOrKept)
{
    EXPECT_EQ(vy_SetHardwareGain(handle, 30, 20, VY_KEEP, 40), 0);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_KEEP, VY_KEEP, 10, VY_KEEP), 0);
    // One gain out of range refuses the whole call: the queries below still find 30 and not 50,
    // and neither do the zeros for green and blue arrive.
    EXPECT_EQ(vy_SetHardwareGain(handle, 50, 101, 0, 0), kInvalidParameter);
    // With a query in the first place the call returns the gain itself, not a status, and ignores
    // the rest.
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, 0, 0, 0), 30);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_RED_GAIN, 0, 0, 0), 20);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GREEN_GAIN, 0, 0, 0), 10);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_BLUE_GAIN, 0, 0, 0), 40);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_RED_GAIN_DEFAULT, 0, 0, 0), 34);
}

TEST_F(Levels, GainFactorsTakeTheNearestStep)
{
    // Factors are in hundredths, so the full gain of 100 multiplies by 24.
    EXPECT_EQ(vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_OF, 100), 2400);
    EXPECT_EQ(vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_OF, 101), -1);
    // Turns the automatic on first, to show that setting a factor ends it. isAutomatic starts at
    // 1, so the 0 must come from the query.
    ASSERT_EQ(vy_SetHardwareGain(handle, VY_AUTO_GAIN, VY_KEEP, VY_KEEP, VY_KEEP), 0);
    // 201 isn't a step of this sensor; the call answers with the 200 that it took, which belongs
    // to gain 25.
    EXPECT_EQ(vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_SET, 201), 200);
    double isAutomatic = 1;
    EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_GAIN, &isAutomatic, nullptr), 0);
    EXPECT_EQ(isAutomatic, 0);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, 0, 0, 0), 25);
    EXPECT_EQ(vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_GET, 0), 200);
    EXPECT_EQ(vy_SetHWGainFactor(handle, 0x8010, 0), -1);
}

TEST_F(Levels, BlackLevelHasAnOffset)
{
    EXPECT_EQ(Ask(vy_Blacklevel, VY_BLACKLEVEL_CAPS), 2u);
    EXPECT_EQ(Ask(vy_Blacklevel, VY_BLACKLEVEL_DEFAULT), 4u);
    VY_RANGE range{};
    EXPECT_EQ(vy_Blacklevel(handle, VY_BLACKLEVEL_RANGE, &range, sizeof range), 0);
    EXPECT_EQ(range.max, 255u);
    EXPECT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 256), kInvalidParameter);
    EXPECT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 255), 0);
    EXPECT_EQ(vy_SetBlCompensation(handle, VY_GET_BLACK_LEVEL, 0), 255);
    // The register holds half the level, rounded down: 255 arrives as 127.
    EXPECT_EQ(camera->Register(sim::Camera::SensorChip, 0x458), 127u);
    EXPECT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 1), kNotSupported);
    EXPECT_EQ(Tell(vy_Blacklevel, 9, 0), kNotSupported);

    // Cleared so that the empty record proves that keeping both values doesn't reach the camera at
    // all.
    camera->ForgetRequests();
    EXPECT_EQ(vy_SetBlCompensation(handle, VY_KEEP, VY_KEEP), 0);
    EXPECT_TRUE(camera->Requests().empty());
    // The offset is checked even when the mode is to be kept.
    EXPECT_EQ(vy_SetBlCompensation(handle, VY_KEEP, 256), kInvalidParameter);
    EXPECT_EQ(vy_SetBlCompensation(handle, VY_KEEP, 0), 0);
    EXPECT_EQ(Ask(vy_Blacklevel, VY_BLACKLEVEL_GET), 0u);
    EXPECT_EQ(vy_AutoOffsetAdjustment(handle), 0);
    EXPECT_EQ(Ask(vy_Blacklevel, VY_BLACKLEVEL_GET_MODE), 0u) << "this sensor can't regulate it";
}

// Each switch is tried on a sensor that has it. It must accept 1 and 0 but refuse 3, rather than
// take any other number for on.
TEST_F(CameraTest, SwitchesAreOnOrOff)
{
    // Gives the command of vy_Exposure the same signature as the plain functions, so it fits into
    // the table.
    const auto setLong = [](uint32_t camera, uint32_t on) {
        return vy_Exposure(camera, VY_EXPOSURE_SET_LONG, &on, sizeof on);
    };
    const struct
    {
        uint16_t sensorId;
        int32_t (*set)(uint32_t camera, uint32_t on);
    } cases[]{{7, vy_SetGainBoost},
              {18, vy_SetHardwareGamma},
              {18, vy_EnableHdr},
              {11, vy_SetGlobalShutter},
              {551, setLong}};
    for (const auto& [sensorId, set] : cases) {
        SCOPED_TRACE(sensorId);
        Open(world.Plug({.sensorId = sensorId}));
        EXPECT_EQ(set(handle, 1), 0);
        EXPECT_EQ(set(handle, 3), kInvalidParameter);
        EXPECT_EQ(set(handle, 0), 0);
        // Hands over the handle and leaves 0 in its place, so the closed one isn't used again
        // before the next Open.
        EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        camera->Unplug();
    }
}

TEST_F(Levels, GammaIsKeptInHundredths)
{
    EXPECT_EQ(Tell(vy_Gamma, VY_GAMMA_SET, 160), 0);
    EXPECT_EQ(Ask(vy_Gamma, VY_GAMMA_GET), 160u);
    EXPECT_EQ(Tell(vy_Gamma, VY_GAMMA_SET, 1001), kInvalidParameter);
    EXPECT_EQ(vy_SetGamma(handle, VY_KEEP), 0);
    // The two interfaces keep values of their own: vy_Gamma has 160 by now, and vy_SetGamma still
    // reports 100.
    EXPECT_EQ(vy_SetGamma(handle, VY_GET_GAMMA), 100);
    EXPECT_EQ(vy_SetGamma(handle, 115), 0);
    // As a double, 1.15 * 100 lies just below 115, so cutting off instead of rounding would give
    // 114.
    EXPECT_EQ(vy_SetGamma(handle, VY_GET_GAMMA), 115) << "1.15 * 100 is less";
}

TEST_F(Levels, RecordsNeedTheirSizeAndABuffer)
{
    VY_KNEEPOINTS points{};
    // The size is checked first, then the pointer, and only a call that passes both learns that
    // the sensor lacks the feature. Not all functions tell a null pointer in the same way, as the
    // calls below show.
    EXPECT_EQ(vy_GetHdrKneepoints(handle, &points, sizeof points - 1), kInvalidParameter);
    EXPECT_EQ(vy_GetHdrKneepoints(handle, nullptr, sizeof points), kBadPointer);
    EXPECT_EQ(vy_GetHdrKneepoints(handle, &points, sizeof points), kNotSupported);
    VY_SENSOR_SCALER scaler{};
    EXPECT_EQ(vy_GetSensorScalerInfo(handle, &scaler, sizeof scaler), kNotSupported);
    EXPECT_EQ(vy_ImageFormat(handle, VY_IMAGE_FORMAT_SET, nullptr, 4), kInvalidParameter);
    EXPECT_EQ(vy_GetSensorInfo(handle, nullptr), kInvalidParameter);
    EXPECT_EQ(vy_SetBrightness(handle, 1), kNotSupported);
    EXPECT_EQ(vy_SetTestImage(handle, 1), 143);
}

TEST_F(Levels, TestImageIsSetWhileImagesArrive)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    uint32_t images = 0;
    EXPECT_EQ(vy_GetSupportedTestImages(handle, &images), 0);
    EXPECT_TRUE(images & 0x20000);
    EXPECT_EQ(vy_SetSensorTestImage(handle, 0x20000, 0x3FF), 0);
    // The register has the low byte of 1022, which is 0xFE: the largest value allowed, 0x3FF,
    // arrives one lower. 0x400 is already refused.
    EXPECT_EQ(camera->Register(sim::Camera::SensorChip, 0x447), 1022u & 0xFF);
    EXPECT_EQ(vy_SetSensorTestImage(handle, 0x20000, 0x400), kInvalidParameter);
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1) << "images go on, also after a failure";
}

TEST_F(Levels, ImageFormatsChangeTheArea)
{
    const uint32_t count = Ask(vy_ImageFormat, VY_IMAGE_FORMAT_COUNT);
    EXPECT_EQ(count, 12u);
    EXPECT_EQ(Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, 6), 0) << "full HD";
    // Four numbers with the low byte first: 8, 68, then 0x0780 = 1920 and 0x0438 = 1080. They are
    // read from eight registers in a row, starting at 0x301.
    const std::vector<uint32_t> window{8, 0, 68, 0, 0x80, 0x07, 0x38, 0x04};
    for (uint32_t i = 0; i < window.size(); ++i)
        EXPECT_EQ(camera->Register(sim::Camera::SensorChip, 0x301 + i), window[i]) << i;
}

// Wrong size, missing buffer and unknown command each have their error, even on a sensor without a
// sequencer. Command 5 still succeeds and answers 0.
TEST_F(Levels, SequencerIsRefusedWhereThereIsNone)
{
    uint32_t value = 0;
    EXPECT_EQ(vy_Sequencer(handle, 2, &value, 8), kInvalidParameter);
    EXPECT_EQ(vy_Sequencer(handle, 2, nullptr, 4), kBadPointer);
    EXPECT_EQ(vy_Sequencer(handle, 9, &value, 4), kInvalidParameter);
    EXPECT_EQ(vy_Sequencer(handle, 5, &value, 4), 0);
    EXPECT_EQ(value, 0u);
}

}
