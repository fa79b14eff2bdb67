#include "tests/api/camera_fixture.h"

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
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_CAPS, &features, 2), VY_ERROR_PARAMETER);
}

TEST_F(DeviceFeature, MemorySwitchCannotChangeWhileTheCameraIsOpen)
{
    Open(world.Plug({.sensorId = 550, .boardType = 0x60}));
    uint32_t on = 1;
    EXPECT_NE(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_SET_MEMORY_SWITCH, &on, sizeof on), 0);
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_MEMORY_SWITCH_CAPS, &on, sizeof on), 0);
}

}
