// Cameras of the Zent SDK, found and set up as applications do it.
#include "drivers/sim/sim.h"
#include "drivers/zent_sdk/simulation.h"
#include "tests/api/registered_event.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <span>
#include <string>
#include <vector>

namespace {

using zent_sim::Transport;
using Texts = std::vector<std::string>;

void UseSdk(bool on)
{
    uint32_t value = on;
    ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_ZENT_ONCE, &value, sizeof value), 0);
}

std::vector<VY_CAMERA_INFO> List()
{
    // The count goes in as the room in the array, 127 cameras, and comes back as the number of
    // entries filled.
    VY_CAMERA_LIST list{.count = 127, .cameras = {}};
    EXPECT_EQ(vy_GetCameraList(&list), 0);
    return {list.cameras, list.cameras + list.count};
}

// Gives one text for each camera, such as "2001 1" for device 2001 with serial 1, so a single
// comparison checks numbers, serials and order.
Texts Listed()
{
    Texts texts;
    for (const VY_CAMERA_INFO& camera : List())
        texts.push_back(std::to_string(camera.device_id) + " " + camera.serial);
    return texts;
}

// Each test starts with the SDK switched on and must have given back whatever it took from it by
// TearDown, so cameras have to be closed and events disabled before a test ends.
class ZentCameraTest : public testing::Test
{
protected:
    void SetUp() override { UseSdk(true); }
    void TearDown() override { EXPECT_EQ(sdk.Leftovers(), Texts()); }

    sim::World world; // no other cameras
    zent_sim::World sdk;
};

TEST_F(ZentCameraTest, IsGoneOnceNobodyUsesTheSdkThatWasSwitchedOff)
{
    sdk.Plug({});
    // The enabled event keeps the SDK in use, so switching it off takes effect only when the event
    // is disabled below.
    EXPECT_EQ(vy_EnableEvent(0, VY_EV_NEW), 0);
    UseSdk(false);
    EXPECT_EQ(Listed().size(), 1U) << "an SDK in use stays";
    EXPECT_EQ(vy_DisableEvent(0, VY_EV_NEW), 0);
    EXPECT_EQ(Listed(), Texts());
}

TEST_F(ZentCameraTest, AppearsWhenTheSdkIsSwitchedOn)
{
    UseSdk(false);
    world.Plug(); // without one the library looks for cameras again and again
    sdk.Plug({});
    RegisteredEvent came(0, VY_EV_NEW);
    // The camera is plugged in but must stay unannounced while the SDK is off; the next wait shows
    // that switching on is enough to announce it.
    EXPECT_EQ(came.Take(100), 0U);
    UseSdk(true);
    EXPECT_EQ(came.Take(30000), 1U);
    sdk.Plug({});
    EXPECT_EQ(came.Take(30000), 1U);
    EXPECT_EQ(vy_DisableEvent(0, VY_EV_NEW), 0);
}

TEST_F(ZentCameraTest, CanBeOpenedOnce)
{
    for (const Transport transport : {Transport::Usb, Transport::GigE}) {
        zent_sim::Camera& camera = sdk.Plug({.transport = transport, .userName = "7"});
        uint32_t opened = 0;
        ASSERT_EQ(vy_InitCamera(&opened, 0), 0);
        // Asks for the open camera in three ways: any camera, the number 7 from its user name, and
        // its device number.
        for (const uint32_t wanted : {0u, 7u, VY_BY_DEVICE | List().front().device_id}) {
            // The call gets a pointer to the handle, so each attempt works on a copy.
            uint32_t again = wanted;
            EXPECT_EQ(vy_InitCamera(&again, 0), VY_ERROR_IN_USE) << wanted;
        }
        EXPECT_EQ(vy_ExitCamera(opened), 0);
        // Leaves the next transport's camera as the only one, so that opening with 0 finds it.
        camera.Unplug();
    }
}

TEST_F(ZentCameraTest, IsListedWithTheOthers)
{
    sdk.Plug({.transport = Transport::GigE, .serial = "4100000017", .modelName = "XN-5040 with a long name"});
    sdk.Plug({.transport = Transport::Usb, .serial = "4100000018", .userName = "42"});
    // A camera of another vendor is left out, which is why four are plugged in and three are
    // listed.
    sdk.Plug({.vendor = "Somebody else"});
    world.Plug({.serial = "4002000001"});

    const auto cameras = List();
    ASSERT_EQ(cameras.size(), 3U);
    EXPECT_STREQ(cameras[0].serial, "4002000001");
    // SDK cameras come after the others and are numbered from 2001, here in the order in which
    // they were plugged in.
    EXPECT_EQ(cameras[1].device_id, 2001U);
    EXPECT_EQ(cameras[1].board_type, 0xE2);
    // Without a user name the number is 255; the name "42" of the next camera becomes its number.
    EXPECT_EQ(cameras[1].camera_id, 255U);
    EXPECT_EQ(cameras[1].sensor_id, 0xE00U);
    EXPECT_STREQ(cameras[1].serial, "4100000017");
    // The short field takes 15 characters and the closing zero, so the name is cut after "a ";
    // full_model holds all of it.
    EXPECT_STREQ(cameras[1].model, "XN-5040 with a ");
    EXPECT_STREQ(cameras[1].full_model, "XN-5040 with a long name");
    EXPECT_EQ(cameras[2].device_id, 2002U);
    EXPECT_EQ(cameras[2].board_type, 0xE1);
    EXPECT_EQ(cameras[2].camera_id, 42U);
    EXPECT_NE(std::to_array(cameras[1].key), std::to_array(cameras[2].key));

    int32_t count = 0;
    EXPECT_EQ(vy_GetNumberOfCameras(&count), 0);
    EXPECT_EQ(count, 3);
}

TEST_F(ZentCameraTest, LeavesTheSdkAloneUnlessItIsWanted)
{
    UseSdk(false);
    sdk.Plug();
    world.Plug();
    int32_t count = 0;
    EXPECT_EQ(vy_GetNumberOfCameras(&count), 0);
    EXPECT_EQ(count, 1);
    // Stricter than a missing entry in the list: the SDK must not be called at all.
    EXPECT_TRUE(sdk.Calls().empty());
}

TEST_F(ZentCameraTest, NeedsVersionOneTwoOfTheSdk)
{
    sdk.Plug();
    // The minor number must be at least 2 whatever the major one is: 2.0 is refused although it is
    // higher than 1.2. The version changes between the lists, so an earlier answer must not be
    // kept.
    for (const auto& [major, minor, count] : {std::tuple(1, 1, 0), {2, 0, 0}, {1, 2, 1}, {2, 3, 1}}) {
        sdk.SetVersion(uint32_t(major), uint32_t(minor), 0);
        EXPECT_EQ(List().size(), size_t(count)) << major << '.' << minor;
    }
}

TEST_F(ZentCameraTest, GivesTheNumberOfACameraThatIsGoneToTheNext)
{
    sdk.Plug({.transport = Transport::GigE, .serial = "1"});
    sdk.Plug({.serial = "2"});
    RegisteredEvent came(0, VY_EV_NEW), gone(0, VY_EV_GONE);
    ASSERT_EQ(Listed(), Texts({"2001 1", "2002 2"}));

    // Frees number 2001 while the other camera keeps 2002; the newcomer then gets 2001 and is
    // listed first although it came last.
    sdk[0].Unplug();
    EXPECT_EQ(gone.TakeAll(1), 1U);
    EXPECT_EQ(Listed(), Texts({"2002 2"}));
    sdk.Plug({.serial = "3"});
    EXPECT_EQ(came.TakeAll(1), 1U);
    EXPECT_EQ(Listed(), Texts({"2001 3", "2002 2"}));
}

TEST_F(ZentCameraTest, OffersTheMakersProducersOnly)
{
    // Two USB producers remain beside the ones to be passed over, yet the USB camera must be
    // listed once. One file name is partly in capitals, so case must not matter.
    sdk.SetProducers({{"/a/other_gevgentl.cti", Transport::GigE, "Somebody else"},
                      {"/b/broken.cti", Transport::GigE, "ORX GmbH", false},
                      {"/c/orx_gevgentlk.cti", Transport::GigE},
                      {"/d/ORX_u3vgentl.cti", Transport::Usb},
                      {"/e/orx_u3vgentlk.cti", Transport::Usb}});
    sdk.Plug({.transport = Transport::GigE, .serial = "1"});
    sdk.Plug({.transport = Transport::Usb, .serial = "2"});
    EXPECT_EQ(Listed(), Texts({"2001 1", "2002 2"}));
}

// ---- addresses

uint32_t Address(std::array<uint8_t, 4> bytes)
{
    return std::bit_cast<uint32_t>(bytes);
}

using Addresses = std::array<uint32_t, 3>; // address, mask, gateway

// The same three values are input when setting and output when getting; the empty MAC address
// leaves the choice of the camera to the id.
int32_t IpConfig(uint32_t id, uint32_t command, Addresses& addresses)
{
    return vy_IpConfig(int32_t(id), {}, command, addresses.data(), sizeof addresses);
}

TEST_F(ZentCameraTest, KeepsTheAddressThatItIsGiven)
{
    const auto& camera = sdk.Plug({.transport = Transport::GigE});
    Addresses set{Address({192, 168, 0, 10}), Address({255, 255, 255, 0}), Address({192, 168, 0, 1})}, read{};
    ASSERT_EQ(IpConfig(2001, VY_IP_CONFIG_SET, set), 0);
    EXPECT_EQ(camera.Integer("GevPersistentIPAddress"), 0xC0A8000A);
    EXPECT_EQ(camera.Integer("GevCurrentIPConfigurationPersistentIP"), 1);
    EXPECT_EQ(IpConfig(2001, VY_IP_CONFIG_GET, read), 0);
    EXPECT_EQ(read, set);

    VY_DEVICE_INFO info{};
    ASSERT_EQ(vy_DeviceInfo(VY_BY_DEVICE | 2001, VY_DEVICE_INFO_GET, &info, sizeof info), 0);
    EXPECT_EQ(info.ip, set[0]) << "it has started with it";
    EXPECT_EQ(info.own_ip, set[0]);

    uint32_t dhcp = 0;
    EXPECT_EQ(vy_IpConfig(2001, {}, VY_IP_CONFIG_SET_DHCP, &dhcp, sizeof dhcp), 0);
    EXPECT_EQ(camera.Integer("GevCurrentIPConfigurationDHCP"), 0);
    // Set to 1 first, so the 0 expected below must come from the library and not from the line
    // that switched DHCP off.
    dhcp = 1;
    EXPECT_EQ(vy_IpConfig(2001, {}, VY_IP_CONFIG_GET_DHCP, &dhcp, sizeof dhcp), 0);
    EXPECT_EQ(dhcp, 0U);
}

TEST_F(ZentCameraTest, IsFoundByItsMacAddress)
{
    const auto& camera = sdk.Plug({.transport = Transport::GigE});
    VY_DEVICE_INFO info{};
    ASSERT_EQ(vy_GetEthDeviceInfo(VY_BY_DEVICE | 2001, &info, sizeof info), 0);
    EXPECT_EQ(info.serial, camera.Serial());
    VY_MAC mac{};
    std::ranges::copy(info.mac, mac.bytes);
    Addresses set{Address({192, 168, 0, 12}), Address({255, 255, 255, 0}), 0};
    // With -1 as the id the MAC address alone picks the camera; a gateway of 0 is accepted.
    EXPECT_EQ(vy_IpConfig(-1, mac, VY_IP_CONFIG_SET, set.data(), sizeof set), 0);
    EXPECT_EQ(camera.Integer("GevPersistentIPAddress"), 0xC0A8000C);
    // Flips one bit, which gives an address that differs from the camera's.
    mac.bytes[5] ^= 1;
    EXPECT_NE(vy_IpConfig(-1, mac, VY_IP_CONFIG_SET, set.data(), sizeof set), 0) << "no such camera";
}

TEST_F(ZentCameraTest, IsReachedInAnotherSubnet)
{
    auto& camera = sdk.Plug({.transport = Transport::GigE});
    camera.SetIpAddress(0x0A000005);
    ASSERT_EQ(List().at(0).status, 8U);
    EXPECT_EQ(List()[0].in_use, 0U);
    uint32_t handle = 0;
    // The camera is listed but cannot be opened from here, while its address can still be read and
    // set; that is the way to get it back.
    EXPECT_EQ(vy_InitCamera(&handle, 0), VY_ERROR_SUBNET);
    Addresses read{}, set{Address({192, 168, 0, 11}), Address({255, 255, 255, 0}), 0};
    EXPECT_EQ(IpConfig(2001, VY_IP_CONFIG_GET, read), 0);
    EXPECT_EQ(read[0], Address({10, 0, 0, 5}));

    EXPECT_EQ(IpConfig(2001, VY_IP_CONFIG_SET, set), 0);
    // A suitable address takes effect at once: the status falls from 8 to 0 without plugging the
    // camera in again.
    EXPECT_EQ(List().at(0).status, 0U);
    EXPECT_EQ(camera.Integer("GevPersistentIPAddress"), 0xC0A8000B);
}

TEST_F(ZentCameraTest, HasAddressesOnlyOnANetwork)
{
    sdk.Plug();
    Addresses addresses{1, 2, 3};
    // Starts with bits set, so that the 0 below shows that the library has written its answer: no
    // kind of address setting for this camera.
    uint32_t kinds = 7;
    EXPECT_EQ(vy_IpConfig(2001, {}, 0, &kinds, sizeof kinds), 0);
    EXPECT_EQ(kinds, 0U);
    EXPECT_NE(IpConfig(2001, VY_IP_CONFIG_SET, addresses), 0);
    EXPECT_NE(IpConfig(2002, VY_IP_CONFIG_GET, addresses), 0) << "no such camera";
}

}
