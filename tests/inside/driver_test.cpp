// Cameras reached through the driver layer alone: listing, events, buffers, images.
#include "devicedriver/camera_list.h"
#include "devicedriver/system_drivers.h"
#include "drivers/sim/sim.h"
#include "platform/registry.h"
#include "tests/inside/capture_client.h"
#include "tests/settings_folder.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <condition_variable>
#include <cstring>
#include <mutex>
#include <thread>
#include <vector>

namespace {

using namespace devicedriver;
using namespace std::chrono_literals;

const sim::CameraOptions kPlain{.plainChip = true}; // has images though nobody programs its sensor

// One USB camera and two network cameras: the count depends on the technologies asked for.
TEST(Drivers, ListCamerasOfAllTechnologies)
{
    sim::World world;
    world.PlugAll("imx249-mono,mt9d001:gige,imx249-color:gige");
    EXPECT_EQ(SystemDrivers().CountCameras(AllTechnologies), 3u);
    EXPECT_EQ(SystemDrivers().CountCameras(GigE), 2u);

    // Has the shape of a CameraListRecord with room for three cameras, whatever count says. The
    // entry after the permitted ones shows whether more was written than allowed.
    struct
    {
        uint32_t count = 0;
        CameraInfoRecord cameras[3]{};
    } list;
    for (const uint32_t room : {1, 2}) {
        // count goes in as the room and comes back as the number of cameras present: 1 goes in, 3
        // comes out, and just cameras[0] is filled.
        list.count = room;
        SystemDrivers().ListCameras(reinterpret_cast<CameraListRecord*>(&list), AllTechnologies);
        EXPECT_EQ(list.count, 3u) << "all, though there was room for " << room;
        EXPECT_EQ(list.cameras[room].deviceId, 0u);
    }
    EXPECT_EQ(list.cameras[0].deviceId, 1u);
    EXPECT_EQ(list.cameras[0].sensorId, 550);
    EXPECT_EQ(list.cameras[1].deviceId, 1001u);
    EXPECT_EQ(list.cameras[1].sensorId, 7);
}

// The cases are the borders of the ranges: 1 to 1000, 1001 to 1500, 1501 to 2000, and from 2001
// on. 0 belongs to no technology.
TEST(Drivers, BelongToRangesOfIdentifiers)
{
    const std::pair<uint32_t, uint32_t> cases[] = {{0, 0},
                                                   {1, Usb},
                                                   {1000, Usb},
                                                   {1001, GigE},
                                                   {1500, GigE},
                                                   {1501, PassiveMulticast},
                                                   {2000, PassiveMulticast},
                                                   {2001, Zent}};
    for (const auto& [deviceId, technology] : cases)
        EXPECT_EQ(TechnologyOfDeviceId(deviceId), technology) << deviceId;
    EXPECT_THROW(SystemDrivers().GetDriver(4), std::out_of_range);
}

// Openings are counted, so two of them need two closings. The third closing is one too many and
// must leave the driver closed. The map is shared by the whole process, so a test has to give back
// what it opened.
TEST(Drivers, StayOpenForTheirLastUser)
{
    sim::World world;
    world.Plug();
    SystemDriverMap& drivers = SystemDrivers();
    drivers.OpenDrivers(Usb);
    drivers.OpenDrivers(Usb);
    drivers.CloseDrivers(Usb);
    EXPECT_TRUE(drivers.GetUsbDriver()->IsOpen());
    drivers.CloseDrivers(Usb);
    EXPECT_FALSE(drivers.GetUsbDriver()->IsOpen());
    drivers.CloseDrivers(Usb);
    EXPECT_FALSE(drivers.GetUsbDriver()->IsOpen());
}

// A driver opened directly on the first camera plays another program. While that is the only
// camera, asking for any free one fails; with a second one plugged in, that one is taken.
TEST(Drivers, AnyFreeCameraIsOneThatNobodyIsOpening)
{
    sim::World world;
    const auto otherProgram = CreateDeviceDriverById(world.Plug({.sensorId = 7}).DeviceId());
    ASSERT_EQ(otherProgram->Open(), kStatusSuccess);
    uint32_t camera = 0;
    EXPECT_EQ(vy_InitCamera(&camera, 0), VY_ERROR_OPEN);
    const sim::Camera& second = world.Plug({.sensorId = 7});
    // 0 asks for any free camera, so it is set anew before each call.
    camera = 0;
    EXPECT_EQ(vy_InitCamera(&camera, 0), 0);
    EXPECT_TRUE(second.InUse());
    EXPECT_EQ(vy_ExitCamera(camera), 0);
    otherProgram->Close();
}

TEST(Drivers, ReadAndWriteCameraMemory)
{
    sim::World world;
    const sim::Camera& camera = world.Plug({.serial = "4100000001"});
    const auto driver = CreateDeviceDriverById(camera.DeviceId());
    // Just the ten characters without a final zero, which is why the string below is built with a
    // length.
    char serial[10];
    auto* const text = reinterpret_cast<uint8_t*>(serial);
    EXPECT_EQ(driver->Read(BoardMemory, kEepromAddress, text, 10, 0, 0), kStatusNoResource);
    ASSERT_EQ(driver->Open(), kStatusSuccess);
    EXPECT_EQ(driver->Read(BoardMemory, kEepromAddress, text, 10, 0, 0), kStatusSuccess);
    EXPECT_EQ(std::string(serial, 10), "4100000001");
    // 500 + 10 = 510 still lies within the memory, while 503 + 10 = 513 is beyond its end and is
    // refused as a whole.
    EXPECT_EQ(driver->Write(UserMemory, 500, text, 10, 0, true), kStatusSuccess);
    EXPECT_EQ(camera.ReadMemory(UserMemory, 500, 10), std::vector<uint8_t>(text, text + 10));
    EXPECT_EQ(driver->Write(UserMemory, 503, text, 10, 0, true), kStatusInvalidParameter);
    driver->Close();
}

// Two single captures in a row, then a failed transfer: buffers, numbers and events agree each time.
TEST(Capture, DeliversEachRequestedImage)
{
    // bytesPerPixel is the room a sample takes in memory and bits the depth its value is computed
    // with: pixel type 6 keeps 10 bits in 2 bytes.
    struct Case
    {
        uint32_t pixelType, bytesPerPixel, bits;
        bool gigE;
    };
    for (const Case& each : {Case{28, 1, 8, false}, Case{6, 2, 10, true}, Case{30, 2, 12, false}}) {
        sim::World world;
        sim::Camera& camera = each.gigE ? world.PlugGigE(kPlain) : world.Plug(kPlain);
        camera.Pattern(sim::Ramp);
        camera.FramePeriod(1ms);
        // With a width of 61 the lines are found by the client's pitch and not by the width, as
        // there may be padding after each line.
        CaptureClient client(camera.DeviceId(), each.pixelType, 61, 40, each.bytesPerPixel);
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(client.Request(CaptureCode::Run, 1), 0x20000001u);
            // One image brings an event with a = 1, its completion, and an event with a = 2. b is
            // the number of images asked for, 1 here and 0 for endless capture. All carry the
            // client's sequence number.
            CaptureEventEntry event = client.NextEvent();
            EXPECT_EQ(std::tuple(event.code, event.a, event.b, event.c),
                      std::tuple(2u, 1u, 1u, client.sequence));
            const CompletionRecord done = client.NextCompletion();
            EXPECT_EQ(done.sequence, client.sequence);
            // The number stands behind the image as well, so event, completion and trailer can be
            // matched for the same capture.
            EXPECT_EQ(client.Trailer(done.tag).sequence, client.sequence);
            event = client.NextEvent();
            EXPECT_EQ(std::tuple(event.code, event.a, event.b, event.c),
                      std::tuple(2u, 2u, 0u, client.sequence));

            const uint8_t* const image = client.images[done.tag].data();
            for (uint32_t y = 0; y < 40; ++y) {
                for (uint32_t x = 0; x < 61; ++x) {
                    // Starts at 0 and gets 1 or 2 low bytes, so both sizes can be compared as one
                    // number.
                    uint32_t sample = 0;
                    std::memcpy(&sample, image + y * client.pitch + x * each.bytesPerPixel,
                                each.bytesPerPixel);
                    // ASSERT stops at the first wrong pixel, where EXPECT could report all 2440.
                    ASSERT_EQ(sample, sim::RampValue(x, y, 0, each.bits)) << x << ", " << y;
                }
            }
        }
        // A failed transfer arrives as a completion too, but its tag carries the top bit and the
        // error in place of a buffer's index, so it must not be used to find an image. The
        // camera's count stays at the two images delivered before.
        camera.FailNext(214);
        client.Request(CaptureCode::Run, 1);
        EXPECT_EQ(client.NextCompletion().tag, 0x80000000u | 214);
        EXPECT_EQ(camera.Delivered(), 2u);
    }
}

// A new configuration during capture has to wait until the client has returned every buffer. One
// is held back on purpose to see the driver wait, then released to see it go on.
TEST(Capture, AsksForItsBuffersBeforeAnotherConfiguration)
{
    sim::World world;
    sim::Camera& camera = world.Plug(kPlain);
    camera.FramePeriod(1ms);
    CaptureClient client(camera.DeviceId(), 5, 64, 48, 1);
    client.Request(CaptureCode::Run, 0);
    EXPECT_EQ(client.NextEvent().b, 0u); // endless
    client.NextCompletion();             // this buffer is never handed back

    CaptureConfigRecord config{};
    EXPECT_EQ(Send(*client.driver, request::CaptureConfiguration, config), kStatusSuccess);
    // Event 1 asks for the buffers. The wait after it has to run out, because the held buffer is
    // still with the client.
    EXPECT_EQ(client.NextEvent().code, 1u);
    const int32_t moment = 20;
    EXPECT_EQ(client.events[1]->Wait(&moment), kStatusTimeout);
    // The buffer is marked as free first and the signal given second, so whoever is woken finds it
    // free. Event 3 then tells that the change is done, and ten more images show that capture goes
    // on.
    client.held.tag = CompletionRecord::Invalid;
    client.events[2]->Set();
    EXPECT_EQ(client.NextEvent().code, 3u);
    for (int i = 0; i < 10; ++i)
        client.NextCompletion();
    EXPECT_EQ(client.Request(CaptureCode::Stop, 1), 0x10000000u);
}

// The capture was for one image and is over. Holding and releasing must say so and must not wake
// it up again.
TEST(Capture, IsNeitherHeldNorGoesOnWhenItHasEnded)
{
    constexpr uint32_t stopped = 0x40000200;
    sim::World world;
    sim::Camera& camera = world.Plug(kPlain);
    camera.FramePeriod(1ms);
    CaptureClient client(camera.DeviceId(), 5, 64, 48, 1);
    client.Request(CaptureCode::Run, 1);
    client.NextCompletion();
    EXPECT_EQ(client.Request(CaptureCode::Hold, 1), stopped);
    EXPECT_EQ(client.Request(CaptureCode::Release, 1), stopped);
    // At one frame each millisecond this is time for about twenty more images, so a count that is
    // still 1 means something.
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(camera.Delivered(), 1u);
}

TEST(Capture, EndsWithThePlugging)
{
    sim::World world;
    sim::Camera& camera = world.Plug(kPlain);
    camera.FramePeriod(100us);
    CaptureClient client(camera.DeviceId(), 5, 640, 480, 1);
    client.Request(CaptureCode::Run, 0);
    client.NextCompletion();
    camera.Unplug();
    // Read after the unplugging, when nothing is delivered any more, so the sum at the end is
    // exact.
    const uint32_t delivered = camera.Delivered();
    CaptureStateRequest request{1, 0, 0, 9, 0};
    EXPECT_EQ(Send(*client.driver, request::CaptureState, request), kStatusNoSuchDevice);
    camera.Replug();
    // The old driver object stays dead though the camera is back; a new client has to open it
    // anew.
    EXPECT_EQ(Send(*client.driver, request::CaptureState, request), kStatusNoSuchDevice);
    CaptureClient another(camera.DeviceId(), 5, 640, 480, 1);
    another.Request(CaptureCode::Run, 2);
    another.NextCompletion();
    another.NextCompletion();
    EXPECT_EQ(camera.Delivered(), delivered + 2);
}

// The library frees them as soon as it hears of it.
TEST(Capture, LeavesTheBuffersAloneOnceTheCameraIsGone)
{
    sim::World world;
    sim::Camera& camera = world.Plug(kPlain);
    camera.FramePeriod(100us);
    // Large images at a short period make it likely that the unplugging falls into the middle of a
    // transfer.
    CaptureClient client(camera.DeviceId(), 5, 1936, 1216, 1);
    client.Request(CaptureCode::Run, 0);
    client.NextCompletion();
    const std::jthread puller([&] { camera.Unplug(); });
    CaptureStateRequest request{static_cast<uint32_t>(CaptureCode::Run), 0, 0, 9, 0};
    // From the first kStatusNoSuchDevice on, the buffers belong to the client again. The plug is
    // pulled by another thread, so the loop asks until that answer comes.
    while (Send(*client.driver, request::CaptureState, request) != kStatusNoSuchDevice) {
    }
    const auto lastLines = [&] {
        std::vector<uint8_t> lines;
        // Takes the last line and the trailer of every buffer, where a transfer finished too late
        // would leave its traces.
        for (const auto& image : client.images)
            lines.insert(lines.end(), image.end() - sizeof(ImageTrailer) - client.pitch, image.end());
        return lines;
    };
    const auto then = lastLines();
    // 200 frame periods, time enough for a late writer to show itself.
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(lastLines(), then);
}

// Looks at the list when listeners ask for it, in place of the library, and keeps what the list told.
struct Observer
{
    // The members below have already installed the callbacks when this body runs. The refresh
    // takes in the cameras that are there from the start, and their events are dropped.
    Observer()
    {
        camera_list::RefreshCameraList();
        events.clear();
    }

    // Both callbacks are global and point to this object, so the former ones have to return before
    // it goes.
    ~Observer()
    {
        SystemDrivers().onDeviceChange = onChangeBefore;
        camera_list::SetDeviceEventHandler(onEventBefore);
    }

    // Waits until the events are exactly the expected ones, in this order, and then empties the
    // list for the next step. A surplus event makes it wait the full 30 s and fail.
    bool Await(const std::vector<std::pair<uint32_t, uint32_t>>& expected)
    {
        std::unique_lock lock(mutex);
        const bool came = changed.wait_for(lock, 30s, [&] { return events == expected; });
        events.clear();
        return came;
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::pair<uint32_t, uint32_t>> events;
    // std::exchange installs the new callback and hands back the old one for the destructor. The
    // mutex, the condition and the events stand above it because the callback uses them.
    const std::function<void()> onChangeBefore = std::exchange(SystemDrivers().onDeviceChange, [this] {
        const std::lock_guard lock(mutex);
        // Refreshing calls the event handler below, which appends to events; the lock taken here
        // covers that as well.
        camera_list::RefreshCameraList();
        changed.notify_all();
    });
    const camera_list::DeviceEventHandler onEventBefore = camera_list::SetDeviceEventHandler(
        [this](uint32_t event, uint32_t device) { events.emplace_back(event, device); });
};

// Each change is told twice, first in general and then for the class of the camera: 0x81 for going
// is followed by 0x85 on USB and by 0x89 on the network.
TEST(CameraList, TellsWhatComesAndGoes)
{
    for (const bool gigE : {false, true}) {
        sim::World world;
        sim::Camera& camera = gigE ? world.PlugGigE() : world.Plug();
        const uint32_t id = camera.DeviceId();
        const uint32_t toClass = gigE ? 8 : 4;
        Observer observer;
        SystemDrivers().StartListeners(gigE ? GigE : Usb);

        camera.Unplug();
        EXPECT_TRUE(observer.Await({{0x81, id}, {0x81 + toClass, id}}));
        camera.Replug();
        EXPECT_TRUE(observer.Await({{0x82, id}, {0x82 + toClass, id}}));
        SystemDrivers().StopListeners(gigE ? GigE : Usb, true);
    }
}

// The digit after # chooses an ENUM entry, counted from 1, and that entry's text after the last
// backslash is written over the placeholder. "#1" becomes the whole first number. "#23456789012"
// has 12 characters, of which 4100000002 covers ten, so the last two, 12, remain.
TEST(CameraList, CompletesPlaceholdersOfSerialNumbers)
{
    const SettingsFolder settings;
    platform::RegistryKey driver(platform::Root::Machine, platform::kUsbDriverKey);
    driver.WriteString("ENUM", "0", "USB\\VID_1409\\004100123456789");
    driver.WriteString("ENUM", "1", "4100000002");
    sim::World world;
    for (const char* serial : {"#1", "#23456789012", "4100000003"})
        world.Plug({.serial = serial});
    camera_list::RefreshCameraList();
    camera_list::StoreLock lock;
    std::vector<std::string> serials;
    // The field may be filled to its end without a final zero, hence the bounded length.
    for (const auto& entry : camera_list::GetCameraListStore(lock))
        serials.emplace_back(entry.record.serial, strnlen(entry.record.serial, sizeof entry.record.serial));
    EXPECT_EQ(serials, (std::vector<std::string>{"004100123456789", "410000000212", "4100000003"}));
}

TEST(CameraList, KeepsOpenCamerasUntilTheyReturn)
{
    sim::World world;
    sim::Camera& camera = world.Plug();
    camera_list::RefreshCameraList();
    auto* const device = reinterpret_cast<CDevice*>(&world); // only its address counts
    camera_list::StoreLock lock;
    camera_list::CameraList& list = camera_list::GetCameraListStore(lock);
    // An entry with a device is in use, so it has to outlast the unplugging, marked as removed and
    // without a device number.
    camera_list::SetEntryDevice(*list.FindDeviceId(1), device, 3);

    camera.Unplug();
    camera_list::RefreshCameraList();
    ASSERT_NE(list.FindDevice(device), nullptr);
    EXPECT_TRUE(list.FindDevice(device)->removed);
    EXPECT_EQ(list.FindDevice(device)->record.deviceId, 0u);
    EXPECT_TRUE(camera_list::FindReattachableCameras().empty());

    camera.Replug();
    camera_list::RefreshCameraList();
    const auto returned = camera_list::FindReattachableCameras();
    ASSERT_EQ(returned.size(), 1u);
    EXPECT_EQ(returned[0].ownerHandle, 3u);
    EXPECT_TRUE(camera_list::FindReattachableCameras().empty()); // one attempt at a time
    // Ends the attempt that FindReattachableCameras began. Until then the camera is not offered
    // again, so two callers cannot both reopen it.
    camera_list::ClearEntryFlags(returned[0], true);
    EXPECT_FALSE(list.FindDevice(device)->removed);
    // The list outlives this test and the address is no real device, so the entry has to let go of
    // it.
    camera_list::SetEntryDevice(*list.FindDevice(device), nullptr, 0);
}

}
