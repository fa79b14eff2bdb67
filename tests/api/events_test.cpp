// Every way in which an open camera tells the application something.
#include "devicedriver/requests.h"
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/eventually.h"
#include "tests/settings_folder.h"
#include "tests/test_window.h"

#include <atomic>
#include <chrono>
#include <fcntl.h>
#include <thread>
#include <unistd.h>

namespace {

using namespace std::chrono_literals;

// Checks how news from a camera reaches the application: through events, window messages,
// callbacks, and a handle that becomes invalid when an unplugged camera closes itself. Simulated
// cameras cause the news by triggers, unplugging or changed answers, and the tests then count or
// decode what arrives. Much of it comes from other threads, so tests wait with a limit instead of
// looking once. The later tests check that the processor's idle states are off while cameras are
// open and come back afterwards, with the old value kept in user.ini.
class Events : public CameraTest
{
protected:
    void OpenWithMemory()
    {
        Open(world.Plug({.sensorId = 7}));
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
        const Memory memory = Allocate(8);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    }
};

// Runs outside the test's own thread while the test reads the count, which is therefore atomic.
uint32_t CountImage(void* count, const void*, void*)
{
    ++*static_cast<std::atomic<uint32_t>*>(count);
    return 0;
}

TEST_F(Events, EveryWayCountsEveryImage)
{
    constexpr uint32_t kImages = 100;
    OpenWithMemory();
    ASSERT_EQ(vy_SetImageSize(handle, 320, 240), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    camera->FramePeriod(2ms);
    TestWindow window;
    RegisteredEvent event(handle, VY_EV_IMAGE);
    uint32_t managed = VY_EV_EVERY_IMAGE;
    VY_NEW_EVENT create{managed, 0, 0};
    EXPECT_EQ(vy_Event(handle, VY_EVENT_CREATE, &create, sizeof create), 0);
    EXPECT_EQ(vy_Event(handle, VY_EVENT_ENABLE, &managed, sizeof managed), 0);
    EXPECT_EQ(vy_EnableMessage(handle, VY_MSG_IMAGE, window.Id()), 0);
    std::atomic<uint32_t> calls = 0;
    VY_CALLBACK callback{1, CountImage, &calls, 0};
    EXPECT_EQ(vy_Callback(handle, VY_CALLBACK_ADD, &callback, sizeof callback), 0);
    // The same id cannot be added twice. Were it accepted, each image would be counted double.
    EXPECT_EQ(vy_Callback(handle, VY_CALLBACK_ADD, &callback, sizeof callback), VY_ERROR_ACCESS);

    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    for (uint32_t i = 0; i < kImages; ++i) {
        camera->Trigger();
        // Waits for the callback of image i before the next trigger, so that no trigger falls into
        // an image still under way. For i = 0 it waits until calls is 1.
        ASSERT_TRUE(Eventually([&] { return calls > i; })) << i;
    }

    EXPECT_EQ(calls, kImages);
    EXPECT_EQ(vy_Callback(handle, VY_CALLBACK_REMOVE, &callback.id, sizeof callback.id), 0);
    EXPECT_EQ(vy_Callback(handle, VY_CALLBACK_REMOVE, &callback.id, sizeof callback.id), VY_ERROR_NO_DEVICE);
    EXPECT_EQ(event.TakeAll(kImages), kImages);
    uint32_t counted = 0;
    // One wait can report several images at once, so the counts are added up rather than the
    // waits. The check behind the loop finds a sum above 100.
    while (counted < kImages) {
        VY_WAIT_EVENT wait{managed, 30000, 0, 0};
        ASSERT_EQ(vy_Event(handle, VY_EVENT_WAIT, &wait, sizeof wait), 0);
        counted += wait.count;
    }
    EXPECT_EQ(counted, kImages);
    for (uint32_t i = 0; i < kImages; ++i) {
        const auto message = window.NextMessage();
        ASSERT_TRUE(message) << i;
        EXPECT_EQ(message->words[0], uint32_t{VY_WINDOW_MESSAGE});
        EXPECT_EQ(message->words[1], uint32_t{VY_MSG_IMAGE});
        EXPECT_EQ(message->words[2], handle);
    }
    // No message may follow the hundredth.
    EXPECT_FALSE(window.NextMessage(20));
}

// The event and the message share one request to the driver. The first user switches it on and the
// last one off, so four calls give just "+-".
TEST_F(Events, AsksTheDriverForItsOwnEventOnlyWhileNeeded)
{
    constexpr uint32_t kDriverEvent = 20, kDriverMessage = 15, kRequest = 0x222B9C;
    Open(world.Plug({.sensorId = 7}));
    std::string switched;
    // Byte 12 of the request tells on from off.
    camera->Answer(kRequest, [&](std::span<uint8_t> buffer) {
        switched += buffer[12] ? '+' : '-';
        return 0;
    });
    EXPECT_EQ(vy_EnableEvent(handle, kDriverEvent), 0);
    EXPECT_EQ(vy_EnableMessage(handle, kDriverMessage, 1), 0);
    EXPECT_EQ(vy_DisableEvent(handle, kDriverEvent), 0);
    EXPECT_EQ(vy_EnableMessage(handle, kDriverMessage, 0), 0);
    EXPECT_EQ(switched, "+-");

    EXPECT_EQ(vy_EnableEvent(handle, 7), VY_ERROR_NOT_SUPPORTED);
    // Switching off an event that cannot be switched on is no error.
    EXPECT_EQ(vy_DisableEvent(handle, 7), 0);
    EXPECT_EQ(vy_EnableMessage(handle, VY_MSG_CHANGED, 1), VY_ERROR_PARAMETER);
    VY_NEW_EVENT create{7, 0, 0};
    EXPECT_EQ(vy_Event(handle, VY_EVENT_CREATE, &create, sizeof create), VY_ERROR_NOT_SUPPORTED);
}

TEST_F(Events, MessageOfAFailureCarriesCodeAndHandle)
{
    constexpr uint32_t kNoFreeMemory = 0xA2;
    TestWindow window;
    // Two cameras opened first give the tested one handle 3, so a message with a fixed handle of 1
    // would be noticed.
    uint32_t others[2]{};
    for (uint32_t& other : others) {
        world.Plug({.sensorId = 7});
        ASSERT_EQ(vy_InitCamera(&other, 0), 0);
    }
    Open(world.Plug({.sensorId = 7}));
    ASSERT_EQ(handle, 3u);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_AddToSequence(handle, memory.address, memory.id), 0);
    EXPECT_EQ(vy_EnableMessage(handle, VY_MSG_ERROR, window.Id()), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // The sequence has a single memory. Once it is locked, the next image has nowhere to go, and
    // that is the failure to be reported.
    EXPECT_TRUE(Eventually([&] { return vy_LockSeqBuf(handle, 1, nullptr) == 0; }));

    const auto message = window.NextMessage(30000);
    ASSERT_TRUE(message);
    EXPECT_EQ(message->words[1], uint32_t{VY_MSG_ERROR});
    // The code sits in the upper 16 bits and the handle in the lower ones: 0xA20003.
    EXPECT_EQ(message->words[2], kNoFreeMemory << 16 | 3);
    for (uint32_t other : others)
        EXPECT_EQ(vy_ExitCamera(other), 0);
}

TEST_F(Events, CameraTellsThatItIsHot)
{
    constexpr uint16_t kSixteenths = 16;
    Open(world.PlugGigE({.sensorId = 7}));
    camera->Answer(request::DeviceInformation, [](std::span<uint8_t> buffer) {
        // The temperature is given in sixteenths of a degree, so 76 degrees are sent as 1216.
        reinterpret_cast<VY_DEVICE_INFO*>(buffer.data())->temperature = 76 * kSixteenths;
        return 0;
    });
    RegisteredEvent hot(handle, VY_EV_TEMPERATURE);
    EXPECT_EQ(hot.Take(10000), 1u);
    uint32_t level = 0;
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_TEMPERATURE_LEVEL, &level, sizeof level), 0);
    EXPECT_EQ(level, 1u);
}

TEST_F(Events, UnpluggedCameraClosesItselfWhenAsked)
{
    OpenWithMemory();
    EXPECT_EQ(vy_EnableAutoExit(handle, 1), 0);
    camera->Unplug();
    int32_t finished = 0;
    // Asks up to 500 times, 10 ms apart, so it gives up after about 5 seconds. The handle becoming
    // invalid is the sign that the camera has closed.
    for (int i = 0; i < 500 && vy_IsVideoFinish(handle, &finished) != VY_ERROR_HANDLE; ++i)
        std::this_thread::sleep_for(10ms);
    EXPECT_EQ(vy_IsVideoFinish(handle, &finished), VY_ERROR_HANDLE);
    // The camera has closed itself, so there is nothing left to close under this handle.
    handle = 0;
}

// Returns ~0u for a missing entry, which none of the expected values equals. The 3 skips " = ":
// for CpuIdleStatesOldValue, 21 characters long, the number starts 24 behind the start of the
// name.
uint32_t Setting(const char* name, const SettingsFolder& folder)
{
    const std::string text = folder.Read("user.ini");
    const size_t found = text.find(std::string(name) + " = ");
    return found == text.npos ? ~0u : std::stoul(text.substr(found + std::strlen(name) + 3));
}

uint32_t AllowedIdleStates()
{
    // Starts with a value that no test expects, so a call that writes nothing is noticed.
    uint32_t states = ~0u;
    EXPECT_EQ(vy_Configuration(VY_CONFIGURATION_IDLE_STATES, &states, sizeof states), 0);
    return states;
}

void WantIdleStatesOff(uint32_t sources)
{
    EXPECT_EQ(vy_Configuration(VY_CONFIGURATION_SET_IDLE_STATES_OFF, &sources, sizeof sources), 0);
}

class SwitchedIdleStates : public testing::Test
{
protected:
    void SetUp() override
    {
        // Asks with the effective user, whose rights also decide when the device is opened.
        // Skipping in SetUp keeps the test body from running.
        if (faccessat(AT_FDCWD, "/dev/cpu_dma_latency", W_OK, AT_EACCESS) != 0)
            GTEST_SKIP() << "needs the right to write /dev/cpu_dma_latency";
    }
};

TEST_F(SwitchedIdleStates, AreOffWhileUsbCamerasAreOpen)
{
    // Declared before the world, so the settings folder is still there while the simulated cameras
    // are taken down.
    const SettingsFolder folder;
    sim::World world;
    world.Plug({.sensorId = 7});
    world.Plug({.sensorId = 7});
    uint32_t first = 0, second = 0;
    WantIdleStatesOff(3);
    EXPECT_EQ(vy_InitCamera(&first, 0), 0);
    EXPECT_EQ(AllowedIdleStates(), 0u);
    EXPECT_EQ(Setting("CpuIdleStatesOldValue", folder), 0u);
    EXPECT_EQ(Setting("CpuIdleStatesResetRequired", folder), 1u);
    EXPECT_EQ(vy_InitCamera(&second, 0), 0);
    // Closing one of two cameras must not bring the idle states back. Only the last one does, and
    // it clears the mark in the settings, too.
    EXPECT_EQ(vy_ExitCamera(first), 0);
    EXPECT_EQ(AllowedIdleStates(), 0u) << "one is still open";
    EXPECT_EQ(vy_ExitCamera(second), 0);
    EXPECT_EQ(AllowedIdleStates(), 3u);
    EXPECT_EQ(Setting("CpuIdleStatesResetRequired", folder), 0u);
}

TEST_F(SwitchedIdleStates, ComeBackWhenTheLastCameraClosesItself)
{
    const SettingsFolder folder;
    sim::World world;
    sim::Camera& unplugged = world.Plug({.sensorId = 7});
    uint32_t camera = 0;
    WantIdleStatesOff(3);
    ASSERT_EQ(vy_InitCamera(&camera, 0), 0);
    EXPECT_EQ(vy_EnableAutoExit(camera, 1), 0);
    EXPECT_EQ(AllowedIdleStates(), 0u);
    unplugged.Unplug();
    // The camera closes in the background, so both the states and the mark are polled together
    // until they are back.
    EXPECT_TRUE(Eventually(
        [&] { return AllowedIdleStates() == 3 && Setting("CpuIdleStatesResetRequired", folder) == 0; }));
}

TEST_F(SwitchedIdleStates, ComeBackAlsoWhenTheUserNoLongerWantsThemOff)
{
    const SettingsFolder folder;
    sim::World world;
    world.Plug({.sensorId = 7});
    uint32_t camera = 0;
    WantIdleStatesOff(3);
    EXPECT_EQ(vy_InitCamera(&camera, 0), 0);
    WantIdleStatesOff(0);
    // The new wish does not touch the states while the camera is open. Closing it still has to
    // restore what opening it changed.
    EXPECT_EQ(AllowedIdleStates(), 0u);
    EXPECT_EQ(vy_ExitCamera(camera), 0);
    EXPECT_EQ(AllowedIdleStates(), 3u);
}

// Needs no right to the device and so does without the fixture that skips. The file looks as if a
// process had ended with a camera open: the reset is still marked as required. That leaves 2
// allowed, and one open and close brings back 3.
TEST(IdleStates, NextOpenRepairsWhatAKilledProcessLeft)
{
    const SettingsFolder folder;
    folder.Write("user.ini", "[Software\\Orx\\vyra\\Parameters]\nCpuIdleStatesDisable = 1\n"
                             "CpuIdleStatesOldValue = 0\nCpuIdleStatesResetRequired = 1\n"
                             "[Software\\Orx\\vyra\\PowerScheme]\nAC = 1\nDC = 0\n");
    sim::World world;
    world.Plug({.sensorId = 7});
    uint32_t camera = 0;
    EXPECT_EQ(AllowedIdleStates(), 2u);
    EXPECT_EQ(vy_InitCamera(&camera, 0), 0);
    EXPECT_EQ(vy_ExitCamera(camera), 0);
    EXPECT_EQ(AllowedIdleStates(), 3u);
}

}
