/*
 * Checks what a camera tells about itself through the vy_ calls, such as its id, board texts,
 * sensor name, bus load and boot record. The tests with a camera plug simulated ones into the
 * fixture's world and reach them through the fixture's handle. Those that go through several close
 * and unplug one before they open the next. The last test has no fixture and passes plain numbers
 * as handles.
 */
#include "tests/api/camera_fixture.h"

#include <utility>

namespace {

using Identity = CameraTest;

TEST_F(Identity, ACameraIsFoundByTheIdThatItWasGiven)
{
    // The list is built before the first pass, so both cameras are plugged in while the first is
    // tested, and the second is then alone.
    for (sim::Camera* plugged : {&world.Plug({.sensorId = 550}), &world.PlugGigE({.sensorId = 550})}) {
        Open(*plugged);
        ASSERT_EQ(vy_SetCameraID(handle, 17), 0);
        EXPECT_EQ(vy_SetCameraID(handle, VY_GET_CAMERA_ID), 17);
        EXPECT_EQ(vy_SetCameraID(handle, 255), VY_ERROR_PARAMETER);
        VY_BOARD_INFO board{};
        ASSERT_EQ(vy_GetBoardInfo(handle, &board), 0);
        EXPECT_EQ(board.camera_id, 17);
        ASSERT_EQ(vy_ExitCamera(handle), 0);

        // The handle's value on entry picks the camera, so this opens it only if the id has
        // outlasted the exit.
        handle = 17;
        ASSERT_EQ(vy_InitCamera(&handle, 0), 0);
        EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        plugged->Unplug();
    }
}

TEST_F(Identity, TextsEndWhateverTheCamerasMemoryHolds)
{
    constexpr int32_t kBoardRecord = -2;
    for (sim::Camera* plugged : {&world.Plug({.sensorId = 550}), &world.PlugGigE({.sensorId = 550})}) {
        Open(*plugged);
        VY_BOARD_INFO full;
        // No byte of the record is zero, so the end of each text has to come from the library.
        std::memset(&full, 'x', sizeof full);
        ASSERT_EQ(vy_WriteEEPROM(handle, 0, &full, kBoardRecord), 0);
        for (const char* when : {"at once", "after the next opening"}) {
            VY_BOARD_INFO board{};
            ASSERT_EQ(vy_GetCameraInfo(handle, &board), 0);
            // strnlen stops at the size of the field, so a text without an end would give that
            // size instead of running on into the next field.
            EXPECT_EQ(strnlen(board.maker, sizeof board.maker), 19u) << when;
            EXPECT_EQ(strnlen(board.version, sizeof board.version), 9u) << when;
            EXPECT_EQ(strnlen(board.date, sizeof board.date), 11u) << when;
            ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
            OpenFirst();
        }
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        plugged->Unplug();
    }
}

TEST_F(Identity, ANetworkCameraGetsItsIdWithoutBeingOpened)
{
    world.PlugGigE({.sensorId = 550});
    ASSERT_EQ(vy_SetCameraID_Eth(VY_BY_DEVICE | 1001, 18), 0);
    handle = 18;
    EXPECT_EQ(vy_InitCamera(&handle, 0), 0);
}

TEST_F(Identity, OnlyOneBoardChangesTheNameOfTheModuleWith8Megapixels)
{
    // The sensor id stays 77, so the board type alone decides about the name: 0x40 and 0x60 share
    // one, the other three have their own.
    constexpr std::pair<uint8_t, const char*> kNames[]{{0x40, "VY188KA-C"},
                                                       {0x60, "VY188KA-C"},
                                                       {0x62, "VY388KB-C"},
                                                       {0x64, "VY188KG-C"},
                                                       {0x65, "VY188KE-C"}};
    for (const auto& [boardType, name] : kNames) {
        sim::Camera& plugged = world.Plug({.sensorId = 77, .boardType = boardType});
        Open(plugged);
        VY_SENSOR_INFO sensor{};
        EXPECT_EQ(vy_GetSensorInfo(handle, &sensor), 0);
        EXPECT_STREQ(sensor.model, name);
        EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        plugged.Unplug();
    }
}

TEST_F(Identity, TheLoadOnTheBusIsKnownFromTheStart)
{
    for (const uint16_t sensor : {550, 542, 7}) {
        sim::Camera& plugged = world.Plug({.sensorId = sensor});
        Open(plugged);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW10), 0);
        // Raw pixels of 10 bits take two bytes each, so a clock of 30 has to give a load of 60,
        // before any image is captured.
        EXPECT_EQ(vy_GetUsedBandwidth(handle), 2 * vy_SetPixelClock(handle, VY_GET_PIXEL_CLOCK)) << sensor;
        EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        plugged.Unplug();
    }
}

TEST_F(Identity, SensorIdAndBootRecordComeBack)
{
    Open(world.Plug({.sensorId = 550}));
    uint32_t value = 551;
    ASSERT_EQ(vy_SetSensorID(handle, VY_SENSOR_ID_SET, &value), 0);
    value = 0;
    ASSERT_EQ(vy_SetSensorID(handle, VY_SENSOR_ID_GET, &value), 0);
    EXPECT_EQ(value, 551u);

    ASSERT_EQ(vy_SetUSBBoardID(handle, VY_USB_BOARD_ID_ERASE, nullptr), 0);
    // value still holds 551 here, and 0 before the second check, so both expected answers have to
    // be written by the call.
    ASSERT_EQ(vy_SetUSBBoardID(handle, VY_USB_BOARD_ID_CHECK, &value), 0);
    EXPECT_EQ(value, 0u);
    ASSERT_EQ(vy_SetUSBBoardID(handle, VY_USB_BOARD_ID_SET, nullptr), 0);
    ASSERT_EQ(vy_SetUSBBoardID(handle, VY_USB_BOARD_ID_CHECK, &value), 0);
    EXPECT_EQ(value, 1u);
    EXPECT_NE(vy_SetUSBBoardID(handle, VY_USB_BOARD_ID_SET_MULTI_IO, nullptr), 0);
}

TEST(WithoutCamera, RequestsAreCheckedBeforeTheyGoOut)
{
    constexpr int32_t kNotAvailable = 155, kNotSupported = 155;
    uint8_t port[16]{}, data[8]{5};
    // Starts at neither 0 nor 1, so the 1 below has to come from the refused call.
    uint32_t status = 7;
    EXPECT_EQ(vy_Renumerate(VY_BY_DEVICE | 1600, 0), kNotAvailable);
    EXPECT_EQ(vy_SetStarterFirmware(5, data, 8), kNotAvailable);
    EXPECT_EQ(vy_SetStarterFirmware(VY_BY_DEVICE | 999, data, 8), kNotAvailable);
    EXPECT_EQ(vy_BootBoost(0, 0x10100005, data, 8), VY_ERROR_PARAMETER); // 5 bytes and their count in 8
    EXPECT_EQ(vy_ComportWrite(300, port, 1, data, 4, &status), kNotSupported);
    EXPECT_EQ(status, 1u);
    EXPECT_EQ(vy_ComportWrite(1, port, 1, data, 5, &status), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_SetComportConfig(1, port, 1, data, 79, nullptr), VY_ERROR_PARAMETER);
}

}
