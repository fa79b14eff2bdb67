#include "tests/api/camera_fixture.h"

namespace {

class Identity : public CameraTest
{
protected:
    void SetUp() override { Open(world.Plug({.sensorId = 550, .serial = "4100000001"})); }
};

TEST_F(Identity, CameraIdIsKeptAndListed)
{
    ASSERT_EQ(vy_SetCameraID(handle, 17), 0);
    EXPECT_EQ(vy_SetCameraID(handle, 0x8000), 17);
    EXPECT_EQ(vy_SetCameraID(handle, 255), VY_ERROR_PARAMETER);
    VY_BOARD_INFO board{};
    ASSERT_EQ(vy_GetBoardInfo(handle, &board), 0);
    EXPECT_EQ(board.camera_id, 17);
}

TEST_F(Identity, SensorIdAndBootRecordComeBack)
{
    uint32_t value = 551;
    ASSERT_EQ(vy_SetSensorID(handle, VY_SENSOR_ID_SET, &value), 0);
    value = 0;
    ASSERT_EQ(vy_SetSensorID(handle, VY_SENSOR_ID_GET, &value), 0);
    EXPECT_EQ(value, 551u);

    ASSERT_EQ(vy_SetUSBBoardID(handle, VY_USB_BOARD_ID_ERASE, nullptr), 0);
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
