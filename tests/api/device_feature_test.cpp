/*
 * Opens simulated cameras and checks which codes and values vy_DeviceFeature and related functions
 * answer for them. The sensor id and the board given when a camera is plugged in decide what is
 * expected. Tests that go through several cameras close the handle and unplug the camera before
 * the next one is opened, and set the handle to 0 so that it isn't closed twice. Some also work on
 * the camera's side, where they answer or fail a request or read a register, to tell what was sent
 * from what the library reports.
 */
#include "tests/api/camera_fixture.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>

namespace {

constexpr uint32_t kExtendedBoard = 0x2000000;

class DeviceFeature : public CameraTest
{
protected:
    uint32_t Capabilities()
    {
        uint32_t features = 0;
        EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_CAPS, &features, sizeof features), 0);
        return features;
    }
};

TEST_F(DeviceFeature, BoardAddsToWhatTheSensorCanDo)
{
    Open(world.Plug({.sensorId = 550, .boardType = 0x60}));
    EXPECT_TRUE(Capabilities() & kExtendedBoard);
    uint32_t features = 0;
    // The capabilities are four bytes, so a buffer of two is refused.
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_CAPS, &features, 2), VY_ERROR_PARAMETER);
}

TEST_F(DeviceFeature, MemorySwitchCannotChangeWhileTheCameraIsOpen)
{
    Open(world.Plug({.sensorId = 550, .boardType = 0x60, .board = sim::FastBoard(0x60)}));
    EXPECT_TRUE(Capabilities() & VY_FEATURE_MEMORY_SWITCH);
    uint32_t on = 1;
    EXPECT_NE(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_SET_MEMORY_SWITCH, &on, sizeof on), 0);
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_MEMORY_SWITCH_CAPS, &on, sizeof on), 0);
}

TEST_F(DeviceFeature, NetworkCameraHasAThermometerButNoMemorySwitch)
{
    Open(world.PlugGigE({.sensorId = 550}));
    uint32_t level = 0;
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_TEMPERATURE_LEVEL, &level, sizeof level), 0);
    EXPECT_FALSE(Capabilities() & VY_FEATURE_MEMORY_SWITCH);
    // A missing switch is told by a successful answer of 0, not by an error. The variable still
    // holds the level from above, so the call has to write the 0 itself.
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_MEMORY_SWITCH_CAPS, &level, sizeof level), 0);
    EXPECT_EQ(level, 0u);
}

// A program that trusts VY_OK reads what the camera never wrote.
TEST_F(DeviceFeature, ModulesRefuseWhatTheyLack)
{
    constexpr uint16_t kOv5640 = 119, kMcb1172 = 77, kBlockCamera = 541;
    struct Question
    {
        uint16_t sensorId;
        decltype(&vy_DeviceFeature) function;
        uint32_t command;
    };
    constexpr Question kQuestions[]{
        {kOv5640, vy_FaceDetection, VY_FACE_DETECTION_GET},
        {kOv5640, vy_ScenePreset, VY_SCENE_PRESET_GET},
        {kOv5640, vy_ImageStabilization, VY_IMAGE_STABILIZATION_GET},
        {kOv5640, vy_DeviceFeature, VY_DEVICE_FEATURE_GET_NOISE},
        {kOv5640, vy_DeviceFeature, VY_DEVICE_FEATURE_GET_WIDE_RANGE},
        {kMcb1172, vy_FaceDetection, 8},
        {kMcb1172, vy_DeviceFeature, VY_DEVICE_FEATURE_GET_NOISE},
        {kBlockCamera, vy_DeviceFeature, VY_DEVICE_FEATURE_GET_JPEG},
    };
    // Questions on one sensor stand together, because a new camera is plugged in whenever the id
    // differs from the one before.
    for (uint16_t open = 0; const auto& [sensorId, function, command] : kQuestions) {
        SCOPED_TRACE(testing::Message() << "sensor " << sensorId << ", command " << command);
        // The exchange gives back the previous id and notes the new one. On the first pass no
        // handle is open, so there is nothing to close.
        if (sensorId != std::exchange(open, sensorId)) {
            if (handle != 0) {
                ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
                camera->Unplug();
            }
            Open(world.Plug({.sensorId = sensorId}));
        }
        uint32_t value = 0;
        EXPECT_EQ(function(handle, command, &value, sizeof value), VY_ERROR_NOT_SUPPORTED);
    }
}

using BusDevice = std::array<uint8_t, 22>;

TEST_F(DeviceFeature, BusDeviceIsSentAndKept)
{
    constexpr uint32_t kSetFeature = 0x222210;
    Open(world.Plug({.sensorId = 550, .boardType = 0x60}));
    const auto set = [&](BusDevice record) {
        return vy_DeviceFeature(handle, VY_DEVICE_FEATURE_SET_BUS_DEVICE, &record, sizeof record);
    };
    BusDevice record, sent{}, kept{};
    std::iota(record.begin(), record.end(), 1);
    // The record is the last 22 bytes of the request. What stands before it is not looked at.
    camera->Answer(kSetFeature, [&](std::span<uint8_t> request) {
        std::ranges::copy(request.last(sent.size()), sent.begin());
        return 0;
    });
    EXPECT_EQ(set(record), 0);
    // The handler writes into locals of this test and has done its work, so it is taken out before
    // further requests.
    camera->Answer(kSetFeature, nullptr);
    // The bytes 8 to 18 go out as zeros, while the record that is read back at the end is
    // complete. What is sent and what is kept therefore differ.
    EXPECT_EQ(sent, (BusDevice{1, 2, 3, 4, 5, 6, 7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 19, 20, 21, 22}));

    EXPECT_EQ(set({0, 0, 0x50 << 1}), VY_ERROR_PARAMETER) << "the address of the camera's own memory";
    // The set that fails at the camera must leave the earlier record in place, which the last
    // comparison shows.
    camera->FailRequest(1);
    EXPECT_NE(set({9, 9, 2}), 0);
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_GET_BUS_DEVICE, &kept, 21), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_GET_BUS_DEVICE, &kept, sizeof kept), 0);
    EXPECT_EQ(kept, record);
}

TEST_F(DeviceFeature, OlderBoardsHaveNoBusDevice)
{
    Open(world.Plug({.sensorId = 7}));
    BusDevice record{0, 0, 2};
    for (uint32_t command : {VY_DEVICE_FEATURE_GET_BUS_DEVICE, VY_DEVICE_FEATURE_SET_BUS_DEVICE})
        EXPECT_EQ(vy_DeviceFeature(handle, command, &record, sizeof record), VY_ERROR_NOT_SUPPORTED);
}

TEST_F(DeviceFeature, FewSensorsHaveAnotherShutterMode)
{
    for (const uint16_t id : {7, 80, 550}) {
        Open(world.Plug({.sensorId = id}));
        uint32_t on = 1;
        EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_SET_SHUTTER_MODE, &on, sizeof on),
                  VY_ERROR_NOT_SUPPORTED)
            << id;
        EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        camera->Unplug();
    }
}

TEST_F(DeviceFeature, BitDepthOfTheCameraWith18MegapixelsIsChosenByHand)
{
    constexpr uint32_t kSensor = 0x37, kDataFormat = 0x0112, kFast = 384;
    Open(world.Plug({.sensorId = 547}));
    for (const int32_t mode : {VY_CM_SENSOR_RAW12, VY_CM_MONO12}) {
        // Each pass starts again from 8 bits and the fast clock. Otherwise the second would begin
        // in the 12-bit mode that the first has left.
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
        ASSERT_EQ(vy_SetPixelClock(handle, kFast), 0);
        ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
        EXPECT_EQ(vy_SetPixelClock(handle, VY_GET_PIXEL_CLOCK), int32_t(kFast)) << mode;
        EXPECT_EQ(camera->Register(kSensor, kDataFormat), 0x0A0Au) << mode;
    }
}

TEST_F(DeviceFeature, BitDepthFollowsTheColorMode)
{
    Open(world.Plug({.sensorId = 550}));
    const auto depthFor = [&](int32_t colorMode) {
        uint32_t depth = 0;
        EXPECT_EQ(vy_SetColorMode(handle, colorMode), 0);
        EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_GET_BIT_DEPTH, &depth, sizeof depth), 0);
        return depth;
    };
    // The answers are codes and not numbers of bits: 4 belongs to the 12-bit mode, 2 to the 8-bit
    // mode.
    EXPECT_EQ(depthFor(VY_CM_MONO12), 4u);
    EXPECT_EQ(depthFor(VY_CM_MONO8), 2u);
}

}
