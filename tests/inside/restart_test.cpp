// A sensor that starts anew, as after a replug, is set as it was before.
#include "core/library.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "devicedriver/requests.h"
#include "platform/system.h"
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/settings_folder.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <functional>
#include <map>

namespace {

// Limit in milliseconds that Replug gives to each of its two waits for an event.
constexpr int kLongMs = 30000;
// State reads this one register whatever sensor is plugged in. BlackLevelReturnsAfterATestImage
// also expects a certain number there; elsewhere the value is just compared with its own earlier
// reading.
constexpr uint32_t kMt9d001Bus = 0x5D, kBlackLevelRegister = 0x49;
constexpr sim::Board kReducingBoard =
    sim::FastBoard(0x60).With(sim::capability::Binning | sim::capability::Subsampling);

// Gives the library's code, where 0 means accepted, so calls can be joined with || and stop at the
// first refusal. The value is a copy of the caller's, so what a command writes into it is lost:
// this helper is for setting, not for asking.
int Feature(uint32_t camera, uint32_t command, uint32_t value)
{
    return vy_DeviceFeature(camera, command, &value, sizeof value);
}

int SetClock(uint32_t camera, uint32_t clock)
{
    return vy_PixelClock(camera, VY_PIXEL_CLOCK_SET, &clock, sizeof clock);
}

int SetLongExposure(uint32_t camera)
{
    uint32_t on = 1;
    return vy_Exposure(camera, VY_EXPOSURE_SET_LONG, &on, sizeof on);
}

int SetBlackLevel(uint32_t camera, uint32_t offset)
{
    return vy_Blacklevel(camera, VY_BLACKLEVEL_SET, &offset, sizeof offset);
}

// The course of most tests here: open a simulated camera, change settings, take State(), let the
// sensor start anew and compare State() with the first one. A start comes about by Replug(), as
// with a real cable, or by RestartSensor() on the device itself.
struct Restart : CameraTest
{
    // What the library tells, and what the chip does by its registers.
    std::map<std::string, double> State()
    {
        // A query that is refused gives -1, which no uint32_t can be. So one that worked before
        // the restart and fails after it shows up as a difference, while one that the camera
        // refuses both times compares as equal.
        const auto word = [&](auto function, uint32_t command) {
            uint32_t value = 0;
            return function(handle, command, &value, sizeof value) == 0 ? value : -1.0;
        };
        // Whole microseconds let two states be compared with ==, although the times are computed
        // as doubles: 33.3334 ms becomes 33333.
        const auto microseconds = [](double ms) { return std::round(ms * 1000); };
        VY_RECT area{};
        double exposure = 0;
        vy_AOI(handle, VY_AOI_GET, &area, sizeof area);
        vy_Exposure(handle, VY_EXPOSURE_GET, &exposure, sizeof exposure);
        // When nothing is programmed a default Output takes its place, so State() can be called at
        // any time without looking into an empty optional.
        const sim::Output chip = camera->Programmed().value_or(sim::Output{});
        // The names let a failed comparison print which setting differs. The frame rate has no
        // entry of its own and is judged by the chip's period; a trigger has none either, so the
        // settings that switch one on are judged by what it does to the others.
        return {
            {"x", area.x},
            {"y", area.y},
            {"width", area.width},
            {"height", area.height},
            {"binning", vy_SetBinning(handle, VY_GET_BINNING)},
            {"subsampling", vy_SetSubSampling(handle, VY_GET_BINNING)},
            {"mirror", vy_SetRopEffect(handle, VY_GET_MIRROR, 0, 0)},
            {"clock", word(vy_PixelClock, VY_PIXEL_CLOCK_GET)},
            {"exposure", microseconds(exposure)},
            {"long exposure", word(vy_Exposure, VY_EXPOSURE_GET_LONG)},
            {"depth", word(vy_DeviceFeature, VY_DEVICE_FEATURE_GET_BIT_DEPTH)},
            {"merge", word(vy_DeviceFeature, VY_DEVICE_FEATURE_GET_MERGE)},
            {"chip's exposure", microseconds(chip.exposureMs)},
            {"chip's period", microseconds(chip.periodMs)},
            {"chip's black level", camera->Register(kMt9d001Bus, kBlackLevelRegister)},
        };
    }

    // Leaves the camera connected again, with Requests() holding what was sent from just before
    // the cable came back. The number of the failing request counts from 1, and 0 lets none fail.
    // A failed ASSERT ends just this method, so a caller that must stop then wraps the call in
    // ASSERT_NO_FATAL_FAILURE.
    void Replug(uint32_t failingRequest = 0)
    {
        // Both are registered before the cable is out, so that neither event can come too early to
        // be counted. The removal is awaited before the camera returns; otherwise the library
        // might not notice that it was away.
        RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
        camera->Unplug();
        ASSERT_EQ(removed.Take(kLongMs), 1u);
        camera->ForgetRequests();
        camera->FailRequest(failingRequest);
        camera->Replug();
        ASSERT_EQ(again.Take(kLongMs), 1u);
    }

    // Counts in what is recorded since the last ForgetRequests, so a test calls that first to
    // count the requests of one step.
    size_t Count(uint32_t code) const
    {
        return std::ranges::count(camera->Requests(), code, &sim::Request::code);
    }

    // Takes width and height from the area as it is now, so whatever changes the size, such as
    // binning, has to be set before. It uses EXPECT because ASSERT can't stand in a function that
    // returns a value.
    Memory PrepareImages()
    {
        VY_RECT area{};
        EXPECT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
        EXPECT_EQ(vy_AOI(handle, VY_AOI_GET, &area, sizeof area), 0);
        width = area.width;
        height = area.height;
        const Memory memory = Allocate(8);
        EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        return memory;
    }

    platform::TimeLapse noWaits;
};

// One parameter of RestartWith: the camera to plug in and what is done to it before its state is
// taken.
struct Setting
{
    const char* name;
    sim::CameraOptions options;
    std::function<int(uint32_t camera)> set; // 0: all of it was accepted

    // GoogleTest prints the parameter of a failed test by this operator; without it the output
    // would be the bytes of the struct.
    friend std::ostream& operator<<(std::ostream& out, const Setting& setting) { return out << setting.name; }
};

// The order of the calls within an entry is often the very case: a later setting changes the
// conditions under which an earlier one was taken. Joined by ||, a refusal gives 1 and leaves out
// the calls after it, so the result tells that something was refused but not the library's code.
const Setting kSettings[]{
    {"AreaAndDepth",
     {.sensorId = 550},
     [](uint32_t camera) {
         return vy_SetImageAOI(camera, 160, 80, 320, 240) ||
                Feature(camera, VY_DEVICE_FEATURE_SET_BIT_DEPTH, 4) || SetLongExposure(camera);
     }},
    {"ClassicAreaAndSubsampling",
     {.sensorId = 7},
     [](uint32_t camera) {
         return vy_SetSubSampling(camera, 3) || vy_SetImageAOI(camera, 160, 80, 320, 240);
     }},
    {"ClockOfLongExposures",
     {.sensorId = 550, .board = sim::FastBoard(0x60)},
     [](uint32_t camera) { return SetLongExposure(camera) || SetClock(camera, 80); }},
    {"AreaBetweenTheSensorsSteps",
     {.sensorId = 550, .board = kReducingBoard},
     [](uint32_t camera) { return vy_SetSubSampling(camera, 0x30); }},
    {"MergeUnderATriggerThatCameLater",
     {.sensorId = 550},
     [](uint32_t camera) {
         // Merging begins while no trigger is on, and the trigger comes after it. The restart has
         // to reach the same exposure and period from that order.
         return Feature(camera, VY_DEVICE_FEATURE_SET_MERGE, 1) ||
                vy_SetExternalTrigger(camera, VY_TRIGGER_SOFTWARE);
     }},
    {"ExposureThatMergingLeft",
     {.sensorId = 550},
     [](uint32_t camera) {
         // Merging is off again at the end, so its own entry in State() is 0 as at first. What
         // counts are the exposure and period that switching it on and off has left.
         return Feature(camera, VY_DEVICE_FEATURE_SET_MERGE, 1) ||
                Feature(camera, VY_DEVICE_FEATURE_SET_MERGE, 0);
     }},
    {"FrameRate",
     {.sensorId = 550},
     [](uint32_t camera) {
         // At 5 frames a second the period is 1000 / 5 = 200 ms, so State() holds about 200000 for
         // the chip. The rate that is reported back in now isn't needed.
         double now = 0;
         return vy_SetFrameRate(camera, 5, &now);
     }},
    {"BlackLevel", {.sensorId = 7}, [](uint32_t camera) { return SetBlackLevel(camera, 100); }},
    {"SmallestAreaOfASubsampledImage",
     {.sensorId = 567},
     [](uint32_t camera) {
         // The least size is asked after subsampling is on, since it's the limit of the reduced
         // image that is wanted here.
         VY_PAIR least{};
         return vy_SetSubSampling(camera, 0x30) || vy_AOI(camera, VY_AOI_SIZE_MIN, &least, sizeof least) ||
                vy_SetImageAOI(camera, 64, 64, least.x, least.y) || vy_SetExposureTime(camera, 1, nullptr);
     }},
    {"WidthBetweenTheStepsOfTheMirror",
     {.sensorId = 64},
     [](uint32_t camera) {
         // The width is accepted while the image isn't mirrored, and after the mirror is on just
         // the position changes. So the width that has to come back was never set under the
         // mirror.
         return vy_SetImageAOI(camera, 80, 60, 1004, 480) ||
                vy_SetRopEffect(camera, VY_MIRROR_LEFT_RIGHT, 1, 0) || vy_SetImagePos(camera, 160, 120);
     }},
    {"TwoRowsOfARawMode",
     {.sensorId = 577},
     [](uint32_t camera) {
         // The two rows are set in the raw mode and stay when the color mode changes. A restart
         // finds the converted mode together with an area that was accepted under another one.
         return vy_SetColorMode(camera, VY_CM_SENSOR_RAW8) || vy_SetImageAOI(camera, 160, 80, 320, 2) ||
                vy_SetColorMode(camera, VY_CM_BGR8_PACKED);
     }},
    {"TwoRowsOfARawModeOnCmosis",
     {.sensorId = 105},
     [](uint32_t camera) {
         return vy_SetColorMode(camera, VY_CM_SENSOR_RAW8) || vy_SetImageAOI(camera, 160, 80, 320, 2) ||
                vy_SetColorMode(camera, VY_CM_BGR8_PACKED);
     }},
    {"TriggerAtASizeOfLiveImages",
     {.sensorId = 541},
     [](uint32_t camera) {
         // The size is chosen without a trigger, and the trigger comes afterwards, so the restart
         // must keep a size that was not chosen under it.
         return vy_SetImageAOI(camera, 0, 0, 1024, 768) || vy_SetExternalTrigger(camera, VY_TRIGGER_SOFTWARE);
     }},
    {"MirrorWithBinningOnTheBoard",
     {.sensorId = 551, .board = kReducingBoard},
     [](uint32_t camera) {
         return vy_SetBinning(camera, 3) || vy_SetRopEffect(camera, VY_MIRROR_LEFT_RIGHT, 1, 0);
     }},
};

struct RestartWith : Restart, testing::WithParamInterface<Setting>
{
    void SetUp() override
    {
        Open(world.Plug(GetParam().options));
        // A fatal failure in SetUp keeps the body from running, so a refused setting is reported
        // here and not as a state that got lost.
        ASSERT_EQ(GetParam().set(handle), 0);
    }
};

// Runs each TEST_P of RestartWith once for each entry, so a new entry in the table is tested in
// both ways without further code.
INSTANTIATE_TEST_SUITE_P(Settings, RestartWith, testing::ValuesIn(kSettings));

// Two rounds: the first start is undisturbed and shows which request switches the power on, the
// second loses just that one. This relies on both starts sending the same requests up to there.
TEST_P(RestartWith, KeepsThemAlsoWhenTheFirstAttemptFails)
{
    const auto before = State();
    Replug();
    EXPECT_EQ(State(), before);

    // The sensor gets its power early in the start, when all settings have been taken from it.
    constexpr uint16_t kPower = 0x0740;
    // A copy, since the next Replug forgets the camera's own list while the position found in this
    // one is still needed.
    const auto requests = camera->Requests();
    // The code is compared first, so the bytes are read as a CameraMessageRequest just where they
    // are one. Then two bytes at the place of the message are compared with kPower.
    const auto power = std::ranges::find_if(requests, [&](const sim::Request& sent) {
        return sent.code == request::SendMessage &&
               std::memcmp(&sent.bytes[offsetof(CameraMessageRequest, message)], &kPower, sizeof kPower) == 0;
    });
    ASSERT_NE(power, requests.end());
    // Positions count from 0 and failing requests from 1: the power at index 41 is request 42.
    Replug(uint32_t(power - requests.begin()) + 1);
    EXPECT_GT(camera->Requests().size(), requests.size()) << "it took two attempts";
    EXPECT_EQ(State(), before);
}

// Calls RestartSensor directly in place of pulling the cable, which gives the code of each attempt
// and control over when the next one begins.
TEST_P(RestartWith, KeepsThemWhereverAStartFails)
{
    const auto before = State();
    const auto device = GetLibrary().GetDevice(handle);
    camera->ForgetRequests();
    // An undisturbed restart tells how many requests there are to lose.
    ASSERT_EQ(device->RestartSensor(FitToLink::Yes), 0);
    const auto count = uint32_t(camera->Requests().size());
    // Spreads about a dozen failures over the whole start: with 240 requests the step is 20, and
    // requests 1, 21, 41 up to 221 get lost, one for each round.
    for (uint32_t n = 1; n < count; n += count / 12) {
        camera->FailRequest(n);
        // The code is just noted for the message, since either result is allowed here. What must
        // hold is that the next restart, with nothing lost, succeeds and gives the first state: a
        // start that broke off must not have replaced the kept settings by half of them.
        const int code = device->RestartSensor(FitToLink::Yes);
        camera->FailRequest(0);
        ASSERT_EQ(device->RestartSensor(FitToLink::Yes), 0);
        ASSERT_EQ(State(), before) << "request " << n << " of " << count << " failed with " << code;
    }
}

struct RestartWithSlowFrames : Restart, testing::WithParamInterface<uint16_t>
{
    // What the library waits for, without the time that this machine takes.
    double WaitedSeconds(auto work)
    {
        using Clock = std::chrono::steady_clock;
        // The library's clock may run ahead of the real one, and the difference is what was waited
        // for. If TickMs advances by 3500 while the steady clock shows 0.4 s, the result is 3.5 -
        // 0.4 = 3.1 s.
        const auto begin = Clock::now();
        const uint64_t tick = platform::TickMs();
        work();
        const std::chrono::duration<double> taken = Clock::now() - begin;
        return (platform::TickMs() - tick) / 1000.0 - taken.count();
    }
};

constexpr uint16_t kNational9648 = 3, kMt9t001 = 9, kEv76c560 = 80, kEv76c570 = 108, kMt9p111 = 522;
INSTANTIATE_TEST_SUITE_P(Sensors, RestartWithSlowFrames,
                         testing::Values(kNational9648, kMt9t001, kEv76c560, kEv76c570, kMt9p111));

TEST_P(RestartWithSlowFrames, WaitsForAFew)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    double shortest = 0, longest = 0, step = 0, rate = 0;
    Open(world.Plug({.sensorId = GetParam()}));
    // The first of the three words is the lowest clock. It is set before the frame times are asked
    // for, because their range is wanted at that clock.
    uint32_t slowestClock[3]{};
    ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_RANGE, slowestClock, sizeof slowestClock), 0);
    ASSERT_EQ(SetClock(handle, slowestClock[0]), 0);
    ASSERT_EQ(vy_GetFrameTimeRange(handle, &shortest, &longest, &step), 0);
    // Chooses the longest frame that the sensor can make, but none over 2 s: a longest time of 0.5
    // s asks for 2 frames a second, one of 10 s for 0.5. The limit below uses the rate that was
    // really set.
    ASSERT_EQ(vy_SetFrameRate(handle, 1 / std::min(longest, 2.0), &rate), 0);
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);

    constexpr double kWithoutFrames = 2;
    // Time for three frames and 2 s for all else: at 0.5 frames a second that is 3 / 0.5 + 2 = 8
    // s.
    const double limit = 3 / rate + kWithoutFrames;
    EXPECT_LT(WaitedSeconds([&] { Replug(); }), limit);
    EXPECT_LT(WaitedSeconds([&] { EXPECT_EQ(vy_LoadParameters(handle, file.c_str()), 0); }), limit);
}

TEST_F(Restart, SettingThatIsAlwaysRefusedDoesNotKeepTheCameraAway)
{
    Open(world.Plug({.sensorId = 7}));
    const double clock = State()["clock"];
    // Written straight into the kept settings, past the functions that would refuse it, so that
    // the next start meets a clock which fails at every attempt.
    GetLibrary().GetDevice(handle)->sensor.settings.pixelClock = 1; // MHz: below all that the sensor takes
    ASSERT_NO_FATAL_FAILURE(Replug());
    // The clock was read right after opening, so the camera has to come back with that one and
    // still deliver an image, not stay away over one setting.
    EXPECT_EQ(State()["clock"], clock);
    PrepareImages();
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
}

TEST_F(Restart, BlackLevelReturnsAfterATestImage)
{
    Open(world.Plug({.sensorId = 7}));
    ASSERT_EQ(SetBlackLevel(handle, 100), 0);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
    // The offset of 100 stands in the register as 25, a quarter of it. Reading the register shows
    // that the chip has it again, not just that the library remembers it.
    EXPECT_EQ(camera->Register(kMt9d001Bus, kBlackLevelRegister), 25u);
}

TEST_F(Restart, ImageStaysMirroredWhenTheBoardBeginsToBin)
{
    Open(world.Plug({.sensorId = 551, .board = kReducingBoard}));
    camera->Pattern(sim::Tiles);
    ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, 640, 128), 0);
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    // Binning begins after the mirror is on, which is the order under test. PrepareImages comes
    // after it, so that the memory has the size of the binned image.
    ASSERT_EQ(vy_SetBinning(handle, 3), 0);
    const Memory memory = PrepareImages();
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    // Walks over sensor columns from the middle of one tile to that of the next, away from their
    // edges. Binning halves the position and the mirror turns it round: with a width of 320,
    // sensor column 40 becomes 20 and is found at 320 - 1 - 20 = 299. Sensor row 8 is image row 4
    // likewise.
    for (int column = sim::kTileSize / 2; column < 2 * width; column += sim::kTileSize) {
        const bool bright = sim::TileValue(column, 8) == sim::kBrightTile;
        EXPECT_EQ(memory.At(width - 1 - column / 2, 4) > 120, bright) << column;
    }
}

TEST_F(Restart, EverySubsamplingThatIsTakenIsOffered)
{
    Open(world.Plug({.sensorId = 550, .board = kReducingBoard}));
    const int offered = vy_SetSubSampling(handle, VY_GET_BINNING_CAPS);
    EXPECT_NE(offered, 0);
    // Compares both ways: a mode that is taken but not offered fails as well as one that is
    // offered but refused. Both of its bits must be offered; for 0x30, having 0x10 alone is not
    // enough.
    for (const int mode : {0x3, 0x30, 0xC, 0xC0})
        EXPECT_EQ(vy_SetSubSampling(handle, mode) == 0, (offered & mode) == mode) << mode;
}

TEST_F(Restart, DriverIsSetUpAnewWhenMergingBeginsOrEnds)
{
    Open(world.PlugGigE({.sensorId = 550}));
    ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, 320, 120), 0);
    PrepareImages();
    // One image before the change lets the driver be set up for the plain readout, so the requests
    // counted below belong to the change of the mode.
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    for (const uint32_t mode : {1u, 0u}) {
        // Forgets what the previous mode has sent, or its configuration would be counted for this
        // one too.
        camera->ForgetRequests();
        ASSERT_EQ(Feature(handle, VY_DEVICE_FEATURE_SET_MERGE, mode), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_GE(Count(request::CaptureConfiguration), 1u) << mode;
    }
}

TEST_F(Restart, OpenFailsWhenTheBoardCannotBeAskedAgain)
{
    Open(world.Plug({.sensorId = 550}));
    // What opening the camera has sent serves as the plan for the second opening, in which one of
    // these requests is to fail.
    const auto requests = camera->Requests();
    // Leaves 0 in the fixture's handle, so nothing uses the closed camera by it afterwards.
    ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
    uint32_t asked = 0, second = 0;
    // Stops one past the second question for the board, which is just its number counted from 1:
    // with questions at indexes 0 and 7 it ends at 8. The bound ends the loop if there are fewer
    // than two, which the next check reports.
    while (second < requests.size() && asked < 2)
        asked += requests[second++].code == request::BoardInformation;
    ASSERT_EQ(asked, 2u);

    camera->FailRequest(second);
    uint32_t failed = 0;
    EXPECT_NE(vy_InitCamera(&failed, 0), 0);
    // An opening that fails must also let go of the camera.
    EXPECT_FALSE(camera->InUse());
}

}
