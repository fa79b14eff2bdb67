/*
 * Switches the image memory of a simulated camera through the device feature call and checks its
 * return codes. Setting the switch is refused until a registry value of the USB driver allows it,
 * while asking for its state works before that too. A camera without the matching board and link
 * has no such switch, which the second test shows along with the checks of the call's arguments.
 */
#include "device/memory/configurator.h"

#include "drivers/sim/sim.h"
#include "platform/registry.h"
#include "tests/settings_folder.h"

#include <gtest/gtest.h>

namespace {

constexpr uint32_t kIsEnabled = 90, kSetEnabled = 91, kIsSupported = 92, kIsAvailable = 102;

struct ImageMemorySwitch : testing::Test
{
    int Command(uint32_t command, uint32_t& value)
    {
        return DeviceFeatureImageMemoryConfig(0x8000 | camera.DeviceId(), command, &value, sizeof value);
    }

    // The settings folder is declared first, so it is there before the simulated world is built
    // and outlives it.
    SettingsFolder settings;
    sim::World world;
    sim::Camera& camera = world.Plug({.sensorId = 550, .boardType = 0x64, .fastLink = true});
    uint32_t value = 7;
};

TEST_F(ImageMemorySwitch, NeedsTheDriversPermission)
{
    EXPECT_EQ(Command(kIsAvailable, value), 0);
    EXPECT_EQ(value, 1u);
    EXPECT_EQ(Command(kIsEnabled, value), 0);
    EXPECT_EQ(value, 1u);
    EXPECT_EQ(Command(kSetEnabled, value), 5);

    platform::RegistryKey key(platform::Root::Machine, platform::kUsbDriverKey);
    ASSERT_EQ(key.WriteDword("Parameters", "ImageMemoryCompatibilityMode", 1), 0);
    EXPECT_EQ(Command(kIsEnabled, value), 0);
    EXPECT_EQ(value, 1u) << "a camera that was never configured";
    value = 0;
    EXPECT_EQ(Command(kSetEnabled, value), 0);
    // The 7 makes sure that the 0 read next comes from the call and not from the line that set it.
    value = 7;
    EXPECT_EQ(Command(kIsEnabled, value), 0);
    EXPECT_EQ(value, 0u);

    uint16_t setting = 1;
    EXPECT_EQ(SetPortSetting(camera.DeviceId(), 115), 0);
    EXPECT_EQ(GetPortSetting(camera.DeviceId(), &setting), 0);
    EXPECT_EQ(setting, 115);
}

TEST_F(ImageMemorySwitch, IsMissingOnMostCameras)
{
    const uint32_t other = 0x8000 | world.Plug({.sensorId = 550}).DeviceId();
    EXPECT_EQ(DeviceFeatureImageMemoryConfig(other, kIsAvailable, &value, sizeof value), 0);
    EXPECT_EQ(value, 0u);
    EXPECT_EQ(DeviceFeatureImageMemoryConfig(other, kIsSupported, &value, sizeof value), 7);
    // A wrong size or a null pointer is reported before missing support, otherwise these would
    // give 7 as well.
    EXPECT_EQ(DeviceFeatureImageMemoryConfig(other, kIsSupported, &value, 8), 32);
    EXPECT_EQ(DeviceFeatureImageMemoryConfig(other, kIsSupported, nullptr, 4), 33);
    // Without the 0x8000 bit the call does not accept the device number.
    EXPECT_EQ(DeviceFeatureImageMemoryConfig(other & 0xFF, kIsAvailable, &value, sizeof value), -1);
}

}
