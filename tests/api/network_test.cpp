// Network cameras without opening them: information, configuration, groups.
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "tests/api/camera_fixture.h"
#include "tests/eventually.h"
#include "tests/settings_folder.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <functional>
#include <future>
#include <iterator>
#include <thread>
#include <utility>
#include <vector>

namespace {

// These tests reach network cameras mostly by device id, marked with VY_BY_DEVICE, and partly by
// the handle of an open camera, while a simulated driver records and answers the requests. Many
// follow the multicast group: it is stored by device id, switched on or off, and this machine must
// be a member just as long as the camera streams to it. Membership is read from the real system,
// not from the simulation. Answers replaced by a test make requests fail or let something else
// happen in the middle of one.
constexpr uint32_t kByDevice = VY_BY_DEVICE;

class NetworkTest : public CameraTest
{
protected:
    // The value travels both ways: it is the argument of a setting command and receives the answer
    // of a reading one. The error code goes to result, which each call overwrites, so it has to be
    // checked before the next call.
    uint32_t Multicast(uint32_t id, uint32_t command, uint32_t value = 0)
    {
        result = vy_Multicast(id, command, &value, sizeof value);
        return value;
    }

    SettingsFolder settings;
    int32_t result = 0;
};

TEST_F(NetworkTest, ArgumentsAreCheckedBeforeAnythingIsSent)
{
    world.PlugGigE();
    uint8_t data[1451]{};
    const VY_MAC mac{};
    VY_DEVICE_INFO info{};
    // The calls run while the array is built; the loop below only compares. Several lengths miss
    // by one, such as 383 for 384 and 639 for 640, and data is as long as the largest length
    // passed with it.
    const std::pair<int32_t, int32_t> cases[] = {
        {vy_AccessAdapterCfg(0, 2, 4, data, 384), 125},
        {vy_AccessAdapterCfg(0, 0, 4, data, 383), 125},
        {vy_AccessAdapterCfg(0, 1, 3, std::vector<uint32_t>{3}.data(), 4), 125},
        {vy_AccessAdapterCfg(0, 1, 2, std::vector<uint32_t>{10}.data(), 4), 125},
        {vy_AccessAdapterCfg(0, 0, 7, data, 4), 155},
        {vy_AccessAdapterCfg(0, 0, 0x10000, data, 1451), 125},
        {vy_AccessAdapterCfgByMAC(nullptr, 0, 4, data, 384), 125},
        {vy_AccessDeviceCfg(999 | kByDevice, 0, 0, data, 640), 155},
        {vy_DeviceInfo(kByDevice, VY_DEVICE_INFO_GET, &info, sizeof info), 212},
        {vy_DeviceInfo(1001 | kByDevice, VY_DEVICE_INFO_GET, &info, 639), 125},
        {vy_GetEthDeviceInfo(1001, &info, sizeof info), 155},
        {vy_SetCameraID_Eth(1001 | kByDevice, 0), 125},
        {vy_SetPacketFilter(0, 3), 125},
        {vy_IpConfig(5, mac, 0x1010000, data, 12), 155},
        {vy_Multicast(0, 0, nullptr, 0), 0},
        {vy_Multicast(0, 0x200A, nullptr, 0), 125},
    };
    for (size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(cases[i].first, cases[i].second) << i;
    // Just these two requests may reach the driver; any other would mean that a wrong argument got
    // through.
    EXPECT_TRUE(std::ranges::none_of(world.Requests(), [](const sim::Request& request) {
        return request.code != 0x2221C8 && request.code != 0x222788;
    }));
}

TEST_F(NetworkTest, CamerasTellAboutThemselves)
{
    world.PlugGigE({.serial = "4002000007"});
    // The count goes in as the room in the list and comes back as the number of cameras found.
    VY_CAMERA_LIST list{.count = 127, .cameras = {}};
    ASSERT_EQ(vy_GetCameraList(&list), 0);
    ASSERT_EQ(list.count, 1u);
    EXPECT_EQ(list.cameras[0].device_id, 1001u);
    VY_DEVICE_INFO info{};
    ASSERT_EQ(vy_DeviceInfo(1001 | kByDevice, VY_DEVICE_INFO_GET, &info, sizeof info), 0);
    // The length is given, so the text needs no zero at its end.
    EXPECT_EQ(std::string(info.serial, 10), "4002000007");
    EXPECT_EQ(info.device_id, 1001u);
    EXPECT_EQ(info.link, 1000);
}

TEST_F(NetworkTest, GroupsAreSetWhileTheCameraIsClosed)
{
    world.PlugGigE();
    constexpr uint32_t id = 1001 | kByDevice;
    // The first part of an address is in the lowest byte. Groups start with 224 to 239, so 192 is
    // refused.
    constexpr uint32_t group = 239 | 1 << 24, notAGroup = 192 | 168 << 8 | 1 << 24;
    Multicast(id, VY_MULTICAST_SET, 1);
    EXPECT_EQ(result, 125); // without a group
    Multicast(id, VY_MULTICAST_SET_GROUP, notAGroup);
    EXPECT_EQ(result, 125);
    Multicast(id, VY_MULTICAST_SET_GROUP, group);
    EXPECT_EQ(result, 0);
    EXPECT_EQ(Multicast(id, VY_MULTICAST_GET_GROUP), group);
    EXPECT_EQ(Multicast(id, VY_MULTICAST_GET), 0u);

    Open(world[0]);
    // An open camera takes the group only by its device id; by its handle it can just be switched
    // on and off.
    Multicast(handle, VY_MULTICAST_SET_GROUP, group);
    EXPECT_EQ(result, 155);
    Multicast(handle, VY_MULTICAST_SET, 1);
    EXPECT_EQ(result, 0);
    EXPECT_EQ(Multicast(handle, VY_MULTICAST_GET), 1u);
    Multicast(handle, VY_MULTICAST_SET, 0);
    EXPECT_EQ(Multicast(id, VY_MULTICAST_GET), 0u);
}

// The system lists the groups of all adapters, by their addresses as they travel.
bool IsInGroup(uint32_t group)
{
    std::ifstream file("/proc/net/igmp");
    const std::string groups(std::istreambuf_iterator<char>(file), {});
    char address[9];
    std::snprintf(address, sizeof address, "%08X", group);
    return groups.find(address) != groups.npos;
}

TEST_F(NetworkTest, ThisMachineIsInTheGroupWhileTheCameraStreamsToIt)
{
    constexpr uint32_t group = 239 | 87 << 8 | 5 << 16 | 1 << 24;
    // Switches the group, on request with a camera that fails to take the message, and tells
    // whether this machine is a member afterwards. The normal answer is restored before returning,
    // so a failure never reaches the next step.
    const auto switchTo = [&](uint32_t on, bool works) {
        if (!works)
            camera->Answer(request::SendMessage, [](auto) { return kStatusIoError; });
        Multicast(handle, VY_MULTICAST_SET, on);
        camera->Answer(request::SendMessage, nullptr);
        EXPECT_EQ(result == 0, works);
        return IsInGroup(group);
    };
    sim::Camera& plugged = world.PlugGigE();
    // Has to come before switching on, and by device id, since a handle can't set the group.
    Multicast(plugged.DeviceId() | kByDevice, VY_MULTICAST_SET_GROUP, group);
    Open(plugged);
    EXPECT_FALSE(switchTo(1, false));
    EXPECT_TRUE(switchTo(1, true));
    // The camera didn't get the command and goes on sending, so leaving the group now would lose
    // its images.
    EXPECT_TRUE(switchTo(0, false)) << "it still streams";
    EXPECT_FALSE(switchTo(0, true));

    EXPECT_TRUE(switchTo(1, true));
    camera->Unplug();
    // The camera can't be told to stop any more, yet closing it must still leave the group.
    EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
    EXPECT_FALSE(IsInGroup(group));

    camera->Replug();
    Open(plugged);
    EXPECT_TRUE(switchTo(1, true));
    EXPECT_EQ(vy_EnableAutoExit(handle, 1), 0);
    camera->Unplug();
    int32_t finished = 0;
    // With automatic exit on, the library closes the unplugged camera by itself, some time later.
    // The handle turning invalid is the sign that this has happened.
    EXPECT_TRUE(Eventually([&] { return vy_IsVideoFinish(handle, &finished) == VY_ERROR_HANDLE; }));
    handle = 0;
    Open(world.Plug({.sensorId = 7}));
    EXPECT_FALSE(IsInGroup(group)) << "another camera has the handle";
}

TEST_F(NetworkTest, GroupIsNotJoinedForACameraThatIsClosedMeanwhile)
{
    VY_DEVICE_INFO info{};
    info.flags = 0x80; // it streams to the group
    info.group = 239 | 87 << 8 | 7 << 16 | 1 << 24;
    info.adapter_ip = 127 | 1 << 24;
    sim::Camera& plugged = world.PlugGigE();
    const auto number = int32_t(plugged.DeviceId());
    uint8_t record[8]{};
    const std::function<void()> switches[] = {
        [&] { vy_IpConfig(number, {}, VY_IP_CONFIG_SET_MULTICAST, record, sizeof record); },
        [&] { Multicast(handle, VY_MULTICAST_SET, 1); },
    };
    for (const auto& switchGroup : switches) {
        Open(plugged);
        // Closes the camera in the middle of the request, on another thread, and waits until that
        // is done before reporting that the camera streams to the group. Exchanging the handle
        // with 0 makes this happen once, even if the driver is asked again.
        world.Answer(request::DeviceInformation, [&](std::span<uint8_t> buffer) {
            if (const uint32_t open = std::exchange(handle, 0))
                std::thread([=] { EXPECT_EQ(vy_ExitCamera(open), 0); }).join();
            std::memcpy(buffer.data(), &info, sizeof info);
            return kStatusSuccess;
        });
        switchGroup();
        world.Answer(request::DeviceInformation, nullptr);
        EXPECT_EQ(handle, 0u);
        // The answer named the group, but its camera is gone, and nobody would leave the group
        // later. The pointer difference is the number of the switch.
        EXPECT_FALSE(IsInGroup(info.group)) << &switchGroup - switches;
    }
}

TEST_F(NetworkTest, OtherCamerasOpenWhileTheDriverIsSlowToTellAGroup)
{
    Open(world.PlugGigE());
    uint32_t other = world.Plug().DeviceId() | kByDevice;
    std::future<int32_t> opened;
    // Starts opening the other camera while this request is still unanswered, and doesn't return
    // until that has finished. If the library held a lock that opening needs, the wait would run
    // out after 20 seconds and fail the test.
    world.Answer(request::DeviceInformation, [&](auto) {
        if (!opened.valid())
            opened = std::async(std::launch::async, vy_InitCamera, &other, 0);
        EXPECT_EQ(opened.wait_for(std::chrono::seconds(20)), std::future_status::ready);
        return kStatusPending;
    });
    uint8_t record[8]{};
    vy_IpConfig(int32_t(camera->DeviceId()), {}, VY_IP_CONFIG_SET_MULTICAST, record, sizeof record);
    // Shows that the driver was really asked; without a started task, get() would be undefined.
    ASSERT_TRUE(opened.valid());
    EXPECT_EQ(opened.get(), 0);
    EXPECT_EQ(vy_ExitCamera(other), 0);
}

TEST_F(NetworkTest, GroupIsFollowedWhileTheCameraIsOpen)
{
    constexpr uint32_t first = 239 | 87 << 8 | 6 << 16 | 1 << 24, second = 239 | 87 << 8 | 6 << 16 | 2 << 24;
    Open(world.PlugGigE());
    const uint32_t id = camera->DeviceId() | kByDevice;
    Multicast(id, VY_MULTICAST_SET_GROUP, first);
    Multicast(id, VY_MULTICAST_SET, 1);
    EXPECT_TRUE(IsInGroup(first));
    uint8_t record[8]{0, 0, 0, 0, 1, 1};
    // Overwrites the first four bytes with the new group and leaves the two ones behind them.
    // Changing the group this way must move the membership, not add a second one.
    std::memcpy(record, &second, sizeof second);
    EXPECT_EQ(vy_IpConfig(int32_t(camera->DeviceId()), {}, VY_IP_CONFIG_SET_MULTICAST, record, sizeof record),
              0);
    EXPECT_FALSE(IsInGroup(first));
    EXPECT_TRUE(IsInGroup(second));

    // A function that it calls can't close it.
    Multicast(handle, VY_MULTICAST_SET, 1);
    // Carries the handle into the callback and the error code out of it. The result is atomic
    // because the callback may run on another thread.
    struct Closing
    {
        uint32_t camera;
        std::atomic<int32_t> result = 0;
    } closing{handle};
    VY_CALLBACK callback{.kind = 1,
                         .function = [](void* context, const void*, void*) -> uint32_t {
                             auto& [camera, result] = *static_cast<Closing*>(context);
                             result = vy_ExitCamera(camera);
                             return 0;
                         },
                         .context = &closing,
                         .id = 0};
    PrepareSmallImages();
    ASSERT_EQ(vy_Callback(handle, VY_CALLBACK_ADD, &callback, sizeof callback), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    // Closing from within the callback is refused, and the refused attempt must not have left the
    // group either.
    EXPECT_EQ(closing.result, VY_ERROR_ACCESS);
    EXPECT_TRUE(IsInGroup(second));
    Multicast(id, VY_MULTICAST_SET, 0);
    EXPECT_FALSE(IsInGroup(second));
}

TEST_F(NetworkTest, TheReceiverStartsWhenItIsAllowed)
{
    // Starting is refused until the receiver has been allowed by the next command.
    Multicast(0, VY_MULTICAST_START);
    EXPECT_EQ(result, 155);
    Multicast(0, VY_MULTICAST_SET_RECEIVER, 1);
    EXPECT_EQ(result, 0);
    EXPECT_EQ(Multicast(0, VY_MULTICAST_GET_RECEIVER), 1u);
    Multicast(0, VY_MULTICAST_START);
    ASSERT_EQ(result, 0);

    VY_MULTICAST_DEVICE device{.camera = 10 | 7 << 24, .group = 239 | 1 << 24, .id = 9, .mode = 5};
    EXPECT_EQ(vy_Multicast(0, VY_MULTICAST_ADD, &device, sizeof device), 125);
    device.mode = 1;
    // A structure that is too short gives -1, unlike the wrong mode before it.
    EXPECT_EQ(vy_Multicast(0, VY_MULTICAST_ADD, &device, 12), -1);
    ASSERT_EQ(vy_Multicast(0, VY_MULTICAST_ADD, &device, sizeof device), 0);
    int32_t count = 0;
    vy_GetNumberOfCameras(&count);
    // No camera is plugged in, so the one counted is the device just added.
    EXPECT_EQ(count, 1);
    Multicast(0, VY_MULTICAST_STORE);
    // Clearing before loading makes sure that the count below comes from what was stored.
    Multicast(0, VY_MULTICAST_CLEAR);
    Multicast(0, VY_MULTICAST_LOAD);
    EXPECT_EQ(result, 0);
    vy_GetNumberOfCameras(&count);
    EXPECT_EQ(count, 1);
    Multicast(0, VY_MULTICAST_STOP);
    EXPECT_EQ(result, 0);
    Multicast(0, VY_MULTICAST_SET_RECEIVER, 0);
}

TEST_F(NetworkTest, FirmwareGoesOutBehindItsGuard)
{
    const uint32_t id = world.PlugGigE().DeviceId() | kByDevice;
    const uint8_t firmware[]{7, 8};
    vy_SetStarterFirmware(id, firmware, sizeof firmware);
    const std::vector<sim::Request> requests = world.Requests();
    // Only the bytes sent matter here, so the result of the call above isn't looked at.
    const auto sent = std::ranges::find(requests, 0x2227ACu, &sim::Request::code);
    ASSERT_NE(sent, requests.end());
    // The 6 is the length of what follows it: four bytes of guard, 0x5C 0x3F 0x3F 0x5C, and the
    // two bytes of firmware.
    EXPECT_EQ(sent->bytes, (std::vector<uint8_t>{1, 0, 0, 0,    0,    0,    0,    0, 0, 0, 0, 0, 6,
                                                 0, 0, 0, 0x5C, 0x3F, 0x3F, 0x5C, 7, 8, 0, 0, 0}));
}

TEST_F(NetworkTest, ConfigurationModeIsAskedByADisguisedHandle)
{
    constexpr uint32_t kMode = 0x10001;
    Open(world.Plug({.sensorId = 7}));
    uint32_t mode = 99;
    EXPECT_EQ(vy_AccessDeviceCfg(handle, 0, kMode, &mode, sizeof mode), VY_ERROR_NOT_SUPPORTED);
    // Handle 1, for example, becomes 0xC000 | 1001 = 0xC3E9. The plain handle isn't accepted for
    // this command, and a wrong size must leave the variable at 99.
    EXPECT_EQ(vy_AccessDeviceCfg(0xC000 | (1000 + handle), 0, kMode, &mode, 1), VY_ERROR_PARAMETER);
    EXPECT_EQ(mode, 99u);
    EXPECT_EQ(vy_AccessDeviceCfg(0xC000 | (1000 + handle), 0, kMode, &mode, sizeof mode), 0);
    EXPECT_LT(mode, 8u);
}

TEST_F(NetworkTest, ConfigurationModeIsSentAgainAfterItGotLost)
{
    constexpr uint32_t kMode = 0x10001;
    Open(world.Plug({.sensorId = 7}));
    const auto access = [&](uint32_t write, uint32_t& mode) {
        return vy_AccessDeviceCfg(0xC000 | (1000 + handle), write, kMode, &mode, sizeof mode);
    };
    uint32_t before = 0, now = 0;
    ASSERT_EQ(access(0, before), 0);
    // Flips one of the three bits per round and keeps the result, so a start at 0 would go through
    // 1, 3 and 7.
    for (const uint32_t bit : {1u, 2u, 4u}) {
        SCOPED_TRACE(bit);
        uint32_t wanted = before ^ bit;
        camera->FailRequest(1);
        EXPECT_NE(access(1, wanted), 0);
        ASSERT_EQ(access(0, now), 0);
        // The failed write must not be remembered as the current mode.
        EXPECT_EQ(now, before);
        camera->ForgetRequests();
        EXPECT_EQ(access(1, wanted), 0);
        // A library that took the lost value for set would skip the repeated write and send
        // nothing.
        EXPECT_FALSE(camera->Requests().empty());
        before = wanted;
    }
}

TEST_F(NetworkTest, BootBoostHandsOnTheDriversAnswer)
{
    constexpr uint32_t kBootBoost = 0x2221D0, kAskingCommand = 0x20010001;
    world.Answer(kBootBoost, [](std::span<uint8_t> request) {
        // The end of the request buffer comes back as the end of the caller's four bytes.
        request.back() = 7;
        return 0;
    });
    uint8_t answer[4]{};
    EXPECT_EQ(vy_BootBoost(0, kAskingCommand, answer, sizeof answer), 0);
    EXPECT_EQ(answer[3], 7);
}

TEST_F(CameraTest, ByItsHandleAUsbCameraTakesNoMulticastCommand)
{
    Open(world.Plug({}));
    // Starts at 7 so that the 0 read by device id must have been written by the call.
    uint32_t bits = 7;
    EXPECT_EQ(vy_Multicast(handle, VY_MULTICAST_CAPS, &bits, sizeof bits), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_Multicast(VY_BY_DEVICE | camera->DeviceId(), VY_MULTICAST_CAPS, &bits, sizeof bits), 0);
    EXPECT_EQ(bits, 0u);
}

}
