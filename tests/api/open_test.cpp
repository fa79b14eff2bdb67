// Opening and closing cameras, and what the logs tell of it.
#include "devicedriver/requests.h"
#include "drivers/sim/sim.h"
#include "oslib/nt_status.h"
#include "tests/capture_started.h"
#include "tests/eventually.h"
#include "tests/settings_folder.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// Opens and closes simulated cameras through the library's C interface and compares return codes,
// handles and log texts with what is expected. The word given to vy_InitCamera is both wish and
// answer, so Open passes in the wish and returns what the library left there, a handle after
// success. The tests of Process run a function in a child process, whose exit code brings the
// verdict back.
uint32_t Open(uint32_t wanted, int32_t result = 0)
{
    uint32_t camera = wanted;
    EXPECT_EQ(vy_InitCamera(&camera, 0), result) << wanted;
    return camera;
}

TEST(Open, FindsTheCameraThatWasMeant)
{
    sim::World world;
    EXPECT_EQ(Open(0, VY_ERROR_NO_DEVICE), 0u);
    sim::Camera& first = world.Plug({.cameraId = 7});
    sim::Camera& second = world.Plug({.cameraId = 9});

    const uint32_t byCamera = Open(9);
    EXPECT_TRUE(second.InUse());
    EXPECT_FALSE(first.InUse());
    EXPECT_EQ(Open(9, VY_ERROR_IN_USE), 0u);
    EXPECT_EQ(Open(8, VY_ERROR_NO_DEVICE), 0u);
    const uint32_t byDevice = Open(VY_BY_DEVICE | first.DeviceId());
    EXPECT_NE(byCamera, byDevice);
    EXPECT_EQ(Open(0, VY_ERROR_IN_USE), 0u);

    EXPECT_EQ(vy_ExitCamera(byCamera), 0);
    EXPECT_FALSE(second.InUse());
    EXPECT_EQ(vy_ExitCamera(byCamera), VY_ERROR_HANDLE);
    EXPECT_EQ(Open(0), byCamera) << "the handle is free again";
    EXPECT_EQ(vy_ExitCamera(byCamera), 0);
    EXPECT_EQ(vy_ExitCamera(byDevice), 0);
}

// With few files left a camera can't be opened, or it can and has images.
TEST(Open, CameraThatOpensHasImagesHoweverFewFilesAreLeft)
{
    sim::World world;
    world.Plug({.sensorId = 7});
    vy_ExitCamera(Open(0)); // what is read once has been read
    rlimit before{};
    getrlimit(RLIMIT_NOFILE, &before);
    // dup returns the lowest free descriptor, and RLIMIT_NOFILE is one more than the highest
    // number allowed. A limit of next therefore leaves no room for a new file, next + 1 leaves
    // room for one, and so on.
    const int next = dup(0);
    close(next);
    int32_t opened = -1, refused = 0;
    for (rlim_t files = next; opened != 0 && files < before.rlim_cur; ++files) {
        const rlimit few{files, before.rlim_max};
        setrlimit(RLIMIT_NOFILE, &few);
        uint32_t camera = 0;
        opened = vy_InitCamera(&camera, 0);
        // The old limit returns before the image is taken, so a failure below means that the
        // opening reported success with something missing, not that the capture itself ran short
        // of files.
        setrlimit(RLIMIT_NOFILE, &before);
        refused += opened != 0;
        if (opened != 0)
            continue;
        char* memory = nullptr;
        int32_t id = 0;
        EXPECT_EQ(vy_AllocImageMem(camera, 2048, 1536, 32, &memory, &id), 0);
        EXPECT_EQ(vy_SetImageMem(camera, memory, id), 0);
        EXPECT_EQ(vy_FreezeVideo(camera, 3000), 0) << files - next << " files";
        vy_ExitCamera(camera);
    }
    EXPECT_EQ(opened, 0);
    EXPECT_GT(refused, 0);
}

TEST(Open, CameraWithoutFirmwareNeedsLeave)
{
    constexpr uint32_t kMayLoadFirmware = 0x10000;
    sim::World world;
    world.Plug({.cameraId = 3, .status = 0x10});
    EXPECT_EQ(Open(3, VY_ERROR_FIRMWARE), 3u) << "the word stays, to ask again";
    uint32_t camera = 3 | kMayLoadFirmware;
    EXPECT_NE(vy_InitCamera(&camera, 0), VY_ERROR_FIRMWARE);
    vy_ExitCamera(camera);
}

TEST(Open, ManyAtOnceGetDifferentCameras)
{
    constexpr int kCameras = 8;
    sim::World world;
    for (int i = 0; i < kCameras; ++i)
        world.Plug({.sensorId = 7});
    std::vector<uint32_t> handles(kCameras);
    {
        // The jthreads join when this block ends, so every handle is written before the sorting.
        // The vector has its full size beforehand, which keeps the references valid while each
        // thread writes its own element.
        std::vector<std::jthread> openers;
        for (uint32_t& handle : handles)
            openers.emplace_back([&] { handle = Open(0); });
    }
    std::sort(handles.begin(), handles.end());
    EXPECT_EQ(std::unique(handles.begin(), handles.end()), handles.end());
    for (uint32_t handle : handles)
        EXPECT_EQ(vy_ExitCamera(handle), 0);
}

TEST(LastError, StaysUntilTheNextFailure)
{
    sim::World world;
    world.Plug({.sensorId = 7});
    const uint32_t camera = Open(0);
    int32_t error = -7;
    const char* text = nullptr;
    EXPECT_EQ(vy_GetError(camera, &error, &text), 0);
    EXPECT_EQ(error, 0);
    EXPECT_STREQ(text, "No error");
    EXPECT_EQ(vy_SetVideoMode(camera, 0), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_SetVideoMode(camera, 0x8000), 3);
    EXPECT_EQ(vy_SetScaler(camera, 0, 0), 0);
    EXPECT_EQ(vy_SetScaler(camera, 1, 0), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_GetIRQ(camera, 1), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_SetDisplaySize(camera, 1, 2), 0);
    // vy_SetDisplaySize has just succeeded, yet the error of the call before it must still be
    // told: success does not clear it.
    EXPECT_EQ(vy_GetError(camera, &error, &text), 0);
    EXPECT_EQ(error, VY_ERROR_PARAMETER);
    EXPECT_STREQ(text, "An invalid parameter was specified");
    EXPECT_EQ(vy_EnableAutoExit(camera, VY_GET_AUTO_EXIT), 0);
    EXPECT_EQ(vy_EnableAutoExit(camera, 1), 0);
    EXPECT_EQ(vy_EnableAutoExit(camera, VY_GET_AUTO_EXIT), 1);
    EXPECT_EQ(vy_ExitCamera(camera), 0);
}

// Returns a camera ready to capture, with a buffer of the sensor's full size and 8 bits a pixel to
// match VY_CM_MONO8. Results are not checked here, so a failure shows first in the capture that
// follows.
uint32_t OpenWithMemory()
{
    const uint32_t camera = Open(0);
    VY_SENSOR_INFO sensor{};
    char* memory = nullptr;
    int32_t id = 0;
    vy_GetSensorInfo(camera, &sensor);
    vy_SetColorMode(camera, VY_CM_MONO8);
    vy_AllocImageMem(camera, int32_t(sensor.width), int32_t(sensor.height), 8, &memory, &id);
    vy_SetImageMem(camera, memory, id);
    return camera;
}

// The library reads its settings once, so each of these needs a process of its own.
class Process : public testing::Test
{
protected:
    // In this style googletest starts the test program anew for the child instead of going on from
    // a fork, so the library there has read no settings yet.
    Process() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

void CheckLogs()
{
    const SettingsFolder folder;
    folder.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nLogAPI = 1\nLogError = 1\n");
    std::filesystem::current_path(folder.Path());
    sim::World world;
    world.Plug({.sensorId = 7}).Pattern(sim::Flat(1, 2, 3)); // quick to paint, also under sanitizers
    const uint32_t camera = OpenWithMemory();

    size_t before = 0;
    EXPECT_TRUE(Eventually([&] { // on a busy machine an image may come later than this call waits
        // Taken anew in each attempt, so that it marks the end of the log before the attempt that
        // succeeded, and the comparison below sees the text of that call alone.
        before = folder.Read("VIZ2Adozez-Api.log").size();
        return vy_FreezeVideo(camera, 100) == 0;
    }));
    EXPECT_EQ(folder.Read("VIZ2Adozez-Api.log").substr(before), " 100\n -> Error = 0\n\n");
    uint8_t byte = 0;
    EXPECT_EQ(vy_ReadEEPROM(camera, 42, &byte, 1), 0);
    EXPECT_TRUE(folder.Read("VIZ2Adozez-Api.log").ends_with("\n0x 0000002A\n -> Error = 0\n\n"));
    int32_t finished = 0;
    EXPECT_EQ(vy_IsVideoFinish(0, &finished), VY_ERROR_HANDLE);
    const std::string errors = folder.Read("VIZ2Adozez-Error.log");
    EXPECT_NE(errors.find("f()=vy_IsVideoFinish (code=1)\n"), std::string::npos) << errors;

    // A slip of the library's own looks like one of this function, which runs in its midst.
    VY_CALLBACK slip{
        .kind = 1,
        .function = [](void*, const void*, void*) -> uint32_t { throw std::out_of_range("a slip"); },
        .context = nullptr,
        .id = 0};
    EXPECT_EQ(vy_Callback(camera, VY_CALLBACK_ADD, &slip, sizeof slip), 0);
    vy_FreezeVideo(camera, 100);
    EXPECT_TRUE(Eventually([&] {
        const std::string log = folder.Read("VIZ2Adozez-Error.log");
        return log.find("std::out_of_range (a slip) caught at src/device/capture/") != log.npos;
    }));
    vy_ExitCamera(camera);
    std::exit(testing::Test::HasFailure() ? 1 : 0);
}

TEST_F(Process, LogsWhatSomebodySwitchedOnByHand)
{
    EXPECT_EXIT(CheckLogs(), testing::ExitedWithCode(0), "");
}

TEST_F(Process, TellsOnceWhatIsWrongWithItsDriver)
{
    // Each pattern spans the whole error output and allows one line break, at the end, so a
    // message printed twice would fail. The first file can't be loaded; the second loads but has
    // no VyraDriverOpen, which the message then names.
    const std::pair<const char*, const char*> cases[]{
        {"/no/such/driver.so", "^VYRA_DRIVER: /no/such/driver.so: [^\n]*\n$"},
        {"libm.so.6", "^VYRA_DRIVER: [^\n]* VyraDriverOpen\n$"},
    };
    for (const auto& [file, line] : cases) {
        EXPECT_EXIT(
            {
                setenv("VYRA_DRIVER", file, 1);
                uint32_t camera = 0;
                std::exit(vy_InitCamera(&camera, 0));
            },
            testing::ExitedWithCode(VY_ERROR_NO_DEVICE), line);
    }
}

void ExitWhileLive()
{
    static sim::World& world = *new sim::World;
    world.Plug({.sensorId = 7});
    if (vy_CaptureVideo(OpenWithMemory(), VY_WAIT) != 0)
        std::exit(1);
    sim::Camera& silent = world.Plug({.sensorId = 7});
    silent.Silent(true);
    const uint32_t camera = OpenWithMemory();
    // The wait is passed in hundredths of a second: 100 s become 10000. The patience must be
    // shorter than the wait, or the image call could time out and let the process end with 0 after
    // all.
    constexpr uint32_t kWaitS = 100, kPatienceS = 60;
    std::thread([=] { vy_FreezeVideo(camera, 100 * kWaitS); }).detach();
    if (!Eventually([&] { return WasStarted(silent); }))
        std::exit(2);
    alarm(kPatienceS); // ends a process that waits for the image, but not with 0
    std::exit(0);
}

TEST_F(Process, EndsWhileAnotherThreadWaitsForAnImage)
{
    EXPECT_EXIT(ExitWhileLive(), testing::ExitedWithCode(0), "");
}

void ExitWhileACameraComesBack()
{
    static sim::World& world = *new sim::World;
    sim::Camera& camera = world.Plug({.sensorId = 7});
    // After the library's end
    std::atexit([] { _exit(vy_InitCamera(std::make_unique<uint32_t>(0).get(), 0)); });
    // The first library call comes after the atexit above. Handlers run in reverse order, so what
    // the library registers from here on runs before that one, which then opens the camera and
    // ends the process with the result in place of the 2.
    Open(0);
    static std::atomic<bool> isAsked = false;
    // Set after the opening, so isAsked can only come from the library asking again once the
    // camera is back. The error keeps that attempt from succeeding before the process ends.
    camera.Answer(request::BoardInformation, [](auto) {
        isAsked = true;
        return kStatusIoError;
    });
    camera.Unplug();
    camera.Replug();
    if (!Eventually([] { return isAsked.load(); }))
        _exit(1);
    camera.Answer(request::BoardInformation, nullptr);
    std::exit(2);
}

TEST_F(Process, OpensACameraAtItsEndThatWasComingBack)
{
    EXPECT_EXIT(ExitWhileACameraComesBack(), testing::ExitedWithCode(0), "");
}

}
