// Open cameras that go away and come back.
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "tests/api/camera_models.h"
#include "tests/api/registered_event.h"
#include "tests/eventually.h"
#include "tests/settings_folder.h"
#include "tests/test_window.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <functional>
#include <future>
#include <optional>
#include <thread>
#include <tuple>
#include <utility>

namespace {

using namespace std::chrono_literals;

// Pulls simulated cameras off the bus while their handles stay open, plugs them in again, and
// checks that settings, live images and events come back as they should. A test registers its
// events before the cable is pulled, waits for the removal, and then for the new connection.
// Take() without a time empties an event, so that a later Take proves something new. A handler
// given to Answer steps in at one kind of request, in a thread of the library, and nullptr
// withdraws it. Handlers refer to locals of the test, so most are withdrawn before these end.
constexpr int kLongMs = 30000;

// Runs the calls between a removal that the library has told and the replugging, and returns when
// the camera is connected again. A failed ASSERT leaves only this function, so a caller that has
// to stop as well wraps it in ASSERT_NO_FATAL_FAILURE.
void WhileAway(uint32_t handle, sim::Camera& camera, auto calls)
{
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
    camera.Unplug();
    ASSERT_EQ(removed.Take(kLongMs), 1u);
    calls();
    camera.Replug();
    ASSERT_EQ(again.Take(kLongMs), 1u);
}

// The camera has begun to start by then.
void MakeContactForAMoment(sim::Camera& camera)
{
    // Set by a thread of the library and read by this one, therefore atomic.
    std::atomic<bool> isOut = false;
    // The cable is pulled inside the request, so the library loses the camera while it is still
    // programming it, and not before or after.
    camera.Answer(request::CaptureTiming, [&](auto) {
        camera.Unplug();
        isOut = true;
        return kStatusNoSuchDevice;
    });
    camera.Replug();
    ASSERT_TRUE(Eventually([&] { return isOut.load(); }));
    // Withdrawn before isOut goes out of scope, as the handler refers to it. The camera is out
    // again on return, and the caller plugs it in for good.
    camera.Answer(request::CaptureTiming, nullptr);
}

struct Unplugged : EachCameraTest
{
    static constexpr VY_RECT kArea{160, 80, 320, 240};

    void SetUp() override
    {
        // Opens the camera, so it has to come before the first call that uses the handle.
        EachCameraTest::SetUp();
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
        // A copy, because the call takes a pointer it may write through and kArea is constant.
        VY_RECT area = kArea;
        ASSERT_EQ(vy_AOI(handle, VY_AOI_SET, &area, sizeof area), 0);
        // Set before Allocate, which is told nothing but the bits of a pixel.
        width = area.width;
        height = area.height;
        memory = Allocate(8);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    }

    // A simulated camera forgets its registers when it is unplugged.
    uint32_t BrightnessOfAWall()
    {
        // The scene is the same grey everywhere, so the pixel in the middle depends on exposure
        // and gain alone. The same value after replugging shows that the library has written them
        // to the camera again.
        camera->Pattern(sim::Wall(60, 60, 60));
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        return memory.At(width / 2, height / 2);
    }

    Memory memory;
};

INSTANTIATE_TEST_SUITE_P(Cameras, Unplugged, testing::ValuesIn(kCameraModels));

TEST_P(Unplugged, GoesOnLiveWithItsSettings)
{
    const uint32_t atFirst = BrightnessOfAWall();
    double exposure = 3;
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &exposure, sizeof exposure), 0);
    ASSERT_EQ(vy_SetHardwareGain(handle, 20, VY_KEEP, VY_KEEP, VY_KEEP), 0);
    const uint32_t brightness = BrightnessOfAWall();
    // If exposure and gain made no difference to the image, the comparison after replugging would
    // prove nothing.
    ASSERT_NE(brightness, atFirst);

    TestWindow window;
    ASSERT_EQ(vy_EnableMessage(handle, VY_MSG_REMOVED, window.Id()), 0);
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN),
        images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    camera->Unplug();
    ASSERT_EQ(removed.Take(kLongMs), 1u);
    EXPECT_NE(vy_FreezeVideo(handle, VY_WAIT), 0) << "the handle stays, the camera is away";

    camera->Replug();
    ASSERT_EQ(again.Take(kLongMs), 1u);
    // Drops what was counted before, so the next image must be one that came after the new
    // connection.
    images.Take();
    EXPECT_NE(images.Take(kLongMs), 0u) << "live again";
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    EXPECT_TRUE(camera->InUse());

    VY_RECT area{};
    double exposureNow = 0;
    EXPECT_EQ(vy_AOI(handle, VY_AOI_GET, &area, sizeof area), 0);
    EXPECT_EQ(std::memcmp(&area, &kArea, sizeof area), 0);
    EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_GET, &exposureNow, sizeof exposureNow), 0);
    EXPECT_DOUBLE_EQ(exposureNow, exposure);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, VY_KEEP, VY_KEEP, VY_KEEP), 20);
    EXPECT_EQ(BrightnessOfAWall(), brightness) << "the camera has them too";
    // A ramp differs from pixel to pixel, so an area at a wrong place would show, which a plain
    // wall can't tell.
    camera->Pattern(sim::Ramp);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "");

    EXPECT_EQ(removed.Take() + again.Take(), 0u) << "each is told once";
    const auto message = window.NextMessage(kLongMs);
    ASSERT_TRUE(message);
    EXPECT_EQ(message->words[1], uint32_t{VY_MSG_REMOVED});
    EXPECT_EQ(message->words[2], handle);
    // The window gets one message for one removal. Another within 20 ms would be a repetition.
    EXPECT_FALSE(window.NextMessage(20));
}

// Such a setting stops live images, and can't start them again.
TEST_P(Unplugged, InTheMiddleOfASettingGoesOnLive)
{
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN),
        images(handle, VY_EV_IMAGE);
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    // Saved before a trigger is set, so loading the file later means turning the trigger off. That
    // is what the last case needs.
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    constexpr int32_t kRising = VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE;
    // For each case the trigger it runs with, the request during which the cable is pulled, and
    // the call that sends this request.
    const struct
    {
        const char* name;
        int32_t trigger;
        uint32_t lastRequest;
        std::function<void()> set;
    } settings[]{
        {"place", 0, request::CaptureTiming, [&] { EXPECT_NE(vy_SetImagePos(handle, 64, 64), 0); }},
        {"display", 0, request::CaptureTiming, [&] { vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP); }},
        {"place, triggered", kRising, request::CaptureTiming,
         [&] { EXPECT_NE(vy_SetImagePos(handle, 128, 64), 0); }},
        {"file without the trigger", kRising, request::CaptureState,
         [&] { EXPECT_NE(vy_LoadParameters(handle, file.c_str()), 0); }},
    };
    for (const auto& [name, trigger, lastRequest, set] : settings) {
        SCOPED_TRACE(name);
        ASSERT_EQ(vy_SetExternalTrigger(handle, trigger), 0);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        // The camera goes in the middle of the setting, and the request itself fails too, so the
        // call has no chance to start the images again.
        camera->Answer(lastRequest, [&](auto) {
            camera->Unplug();
            return kStatusIoError;
        });
        set();
        ASSERT_EQ(removed.Take(kLongMs), 1u);
        // Must be gone before the camera returns. Connecting sends such requests as well, and the
        // handler would pull the cable once more.
        camera->Answer(lastRequest, nullptr);
        images.Take();
        camera->Replug();
        ASSERT_EQ(again.Take(kLongMs), 1u);
        // Triggers are repeated because one that comes before the capture has started is lost. In
        // the cases without a trigger, images come by themselves.
        EXPECT_TRUE(Eventually([&] {
            camera->Trigger();
            return images.Take(10) != 0;
        }));
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    }
}

// The driver takes its buffers back for a new configuration, and never tells that it is done.
TEST_F(CameraTest, UnpluggedWhileItsDriverHasTheBuffersBackComesAgain)
{
    Open(world.Plug({.sensorId = 7}));
    PrepareSmallImages();
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
    std::atomic<int> readings = 0;
    camera->Answer(request::CaptureEvents, [&](std::span<uint8_t> buffer) {
        CaptureEventHeader header{};
        CaptureEventEntry wantsBuffers{};
        std::memcpy(&header, buffer.data(), sizeof header);
        // The first reading finds one entry and each later one finds none: readings is 0 before
        // the first, which makes the count 1.
        header.count = readings++ == 0;
        wantsBuffers.type = 4;
        wantsBuffers.code = 1;
        std::memcpy(buffer.data(), &header, sizeof header);
        std::memcpy(buffer.data() + sizeof header, &wantsBuffers, sizeof wantsBuffers);
        return kStatusSuccess;
    });
    // The start may block while the library waits for its buffers, so it runs in a thread of its
    // own.
    auto start = std::async(std::launch::async, [&] { return vy_CaptureVideo(handle, VY_DONT_WAIT); });
    EXPECT_TRUE(Eventually([&] { return readings > 0; }));
    // Time for the library to act on the entry it has just read, so that it is waiting when the
    // cable is pulled.
    std::this_thread::sleep_for(100ms);
    camera->Unplug();
    // Less than 4 s and not the usual 30, since a library that waits for the lost images would
    // still tell the removal, only late.
    EXPECT_EQ(removed.Take(kLongMs / 8), 1u) << "the library waited for images that could not come";
    start.get();
    camera->Answer(request::CaptureEvents, nullptr);
    camera->Replug();
    ASSERT_EQ(again.Take(kLongMs / 3), 1u) << "nobody waits for those buffers any more";
    vy_StopLiveVideo(handle, VY_WAIT);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
}

// As a network camera may do it without being unplugged.
TEST_P(Unplugged, GoesOnLiveAfterItDidNotAnswerForAMomentInTheMiddleOfASetting)
{
    RegisteredEvent images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // Moving the area needs the camera and fails. The display mode is a matter of this side and
    // succeeds, but live images must go on after either.
    const std::function<void()> settings[]{
        [&] { EXPECT_NE(vy_SetImagePos(handle, 64, 64), 0); },
        [&] { EXPECT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0); }, // the display has it
    };
    for (const auto& set : settings) {
        // Nothing fails yet: this only says how long a failure lasts. The handler starts it with
        // FailRequest(1), and from then on everything fails until FailRequest(0).
        camera->FailInARow(~0u);
        camera->Answer(request::CaptureTiming, [&](auto) {
            camera->FailRequest(1);
            camera->Answer(request::CaptureTiming, nullptr);
            return kStatusIoError;
        });
        set();
        camera->FailRequest(0); // it answers again
        images.Take();
        EXPECT_NE(images.Take(kLongMs), 0u);
    }
    // After both interruptions the same setting that failed before goes through, and the images
    // were not stopped for good.
    EXPECT_EQ(vy_SetImagePos(handle, 64, 64), 0);
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1);
}

// Half programmed, a sensor sends nothing.
TEST_F(CameraTest, AnswersNoMoreInTheMiddleOfASettingAndStillSendsImages)
{
    constexpr uint16_t imx249 = 551, imx174 = 561, python1300 = 543, icx274 = 393;
    for (const uint16_t sensorId : {imx249, imx174, python1300, icx274}) {
        SCOPED_TRACE(sensorId);
        Open(world.PlugGigE({.sensorId = sensorId}));
        PrepareSmallImages();
        const auto loseItHalfWay = [&] {
            // A known start, so that the move to 64 below really changes something and sends all
            // its requests.
            ASSERT_EQ(vy_SetImagePos(handle, 0, 0), 0);
            camera->ForgetRequests();
            ASSERT_EQ(vy_SetImagePos(handle, 64, 0), 0);
            camera->FailInARow(~0u);
            // The move to 64 was just counted, and the move back is cut off in its middle: with 10
            // requests, it fails from the fifth on.
            camera->FailRequest(uint32_t(camera->Requests().size() / 2));
            EXPECT_NE(vy_SetImagePos(handle, 0, 0), 0);
            camera->FailRequest(0); // it answers again
        };
        loseItHalfWay();
        // Done once for a single image here, and once more below while live images run.
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);

        RegisteredEvent images(handle, VY_EV_IMAGE);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        loseItHalfWay();
        images.Take();
        EXPECT_NE(images.Take(kLongMs), 0u);
        EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        // The closed camera leaves the world, so that the next model starts without it.
        camera->Unplug();
    }
}

TEST_P(Unplugged, IsConnectedOnceWhileCallsWait)
{
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
    camera->Unplug();
    ASSERT_EQ(removed.Take(kLongMs), 1u);

    // The last step of connecting is held up here.
    struct Gate
    {
        std::atomic<int> opens = 0;
        std::atomic<bool> mayGoOn = false;
    };
    // Shared with the handler, which is not withdrawn in this test and may outlive its locals.
    const auto gate = std::make_shared<Gate>();
    camera->Answer(request::InUse, [gate](std::span<uint8_t> inUse) {
        // The byte is 1 when the camera is taken into use and 0 when it is released, so only
        // openings are counted.
        gate->opens += inUse[0];
        Eventually([&] { return gate->mayGoOn.load(); });
        return 0;
    });
    camera->Replug();
    ASSERT_TRUE(Eventually([&] { return gate->opens > 0; }));

    // Started while the connecting is held up. The call must wait for its end and then succeed,
    // not fail because the camera is not ready yet.
    auto call = std::async(std::launch::async, [&] { return vy_FreezeVideo(handle, VY_WAIT); });
    world.Plug({.sensorId = 7}); // the library looks at all cameras again
    // Still waiting after 50 ms, although the other camera has made the library look at its list
    // again.
    EXPECT_EQ(call.wait_for(50ms), std::future_status::timeout);
    gate->mayGoOn = true;
    EXPECT_EQ(call.get(), 0);
    EXPECT_EQ(again.TakeAll(1), 1u);
    // The new look at all cameras must not have opened this one a second time.
    EXPECT_EQ(gate->opens, 1);
}

TEST_P(Unplugged, GoesOnLiveAlthoughItMissesTheFirstStarts)
{
    RegisteredEvent images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    std::atomic<int> missed = 0;
    // The first four requests fail and the fifth is let through, so the library has to try the
    // start more than once.
    const auto missSome = [&](auto) { return ++missed <= 4 ? kStatusIoError : kStatusPending; };
    WhileAway(handle, *camera, [&] {
        // Empties the event while the camera is away, so the image awaited below can't be an old
        // one.
        images.Take();
        camera->Answer(request::CaptureState, missSome);
    });
    EXPECT_NE(images.Take(kLongMs), 0u);
    camera->Answer(request::CaptureState, nullptr);
}

TEST_P(Unplugged, ComesBackAlthoughItDoesNotAnswerAtFirst)
{
    using std::chrono::steady_clock;
    std::optional<steady_clock::time_point> firstAsked;
    WhileAway(handle, *camera, [&] {
        camera->Answer(request::BoardInformation, [&](auto) {
            // Keeps the time of the first question: value_or gives back the earlier value once
            // there is one. The 300 ms count from there and not from the plugging, whose delay is
            // unknown.
            firstAsked = firstAsked.value_or(steady_clock::now());
            return steady_clock::now() < *firstAsked + 300ms ? kStatusIoError : kStatusPending;
        });
    });
    camera->Answer(request::BoardInformation, nullptr);
}

// A plug may make contact for a moment only. The sensor has defaults then.
TEST_P(Unplugged, ThatIsOutAgainBeforeItIsConnectedKeepsItsTiming)
{
    // Exposure and rate together, compared exactly. Taking over the defaults of the sensor during
    // the short contact would change at least one of them.
    const auto timing = [&] {
        double fps = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &fps), 0);
        return std::pair(Ask<double>(vy_Exposure, VY_EXPOSURE_GET), fps);
    };
    ASSERT_EQ(vy_SetFrameRate(handle, 11, nullptr), 0);
    ASSERT_EQ(vy_SetExposureTime(handle, 2, nullptr), 0);
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    const auto before = timing();
    WhileAway(handle, *camera, [&] {
        ASSERT_NO_FATAL_FAILURE(MakeContactForAMoment(*camera));
        uint32_t on = 1;
        EXPECT_NE(vy_SetColorMode(handle, VY_CM_BGR8_PACKED), 0); // waits until the attempt has ended
        EXPECT_NE(vy_SetFrameRate(handle, 9, nullptr), 0);
        EXPECT_NE(vy_Exposure(handle, VY_EXPOSURE_SET_LONG, &on, sizeof on), 0);
        // Unlike the settings above, the mirror is accepted while the camera is away. It must then
        // be in effect with the earlier one when the camera is back.
        EXPECT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
    });
    EXPECT_EQ(timing(), before);
    EXPECT_EQ(vy_SetRopEffect(handle, VY_GET_MIRROR, 0, 0), VY_MIRROR_LEFT_RIGHT | VY_MIRROR_UP_DOWN);
}

// A CCD gets its rate with the exposure.
TEST_F(CameraTest, SlowOneKeepsItsTimingWhenOthersAreRefusedWhileItIsAway)
{
    constexpr uint16_t kIcx274 = 153, kEv76c570 = 108;
    const auto timing = [&] {
        double fps = 0;
        // Stays 0 for a sensor that knows no long exposure, so both readings agree there.
        uint32_t isLong = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &fps), 0);
        vy_Exposure(handle, VY_EXPOSURE_GET_LONG, &isLong, sizeof isLong); // not every sensor can
        return std::tuple(fps, Ask<double>(vy_Exposure, VY_EXPOSURE_GET), isLong);
    };
    for (const uint16_t sensorId : {kIcx274, kEv76c570}) {
        Open(world.Plug({.sensorId = sensorId}));
        ASSERT_EQ(vy_SetFrameRate(handle, 3, nullptr), 0);
        ASSERT_EQ(vy_SetExposureTime(handle, 7, nullptr), 0);
        const auto before = timing();
        // The second round uses the same handle, so the camera must have kept its timing through
        // the first one as well.
        for (const bool makesContact : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << sensorId << (makesContact ? ", after a moment of contact" : ""));
            WhileAway(handle, *camera, [&] {
                if (makesContact)
                    ASSERT_NO_FATAL_FAILURE(MakeContactForAMoment(*camera));
                // Both rates are refused and neither may be remembered, or it would show up after
                // replugging in place of 3.
                for (const double fps : {9, 10})
                    EXPECT_NE(vy_SetFrameRate(handle, fps, nullptr), 0);
                EXPECT_NE(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
            });
            EXPECT_EQ(timing(), before);
        }
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        camera->Unplug();
    }
}

TEST_F(CameraTest, EachPlugIsToldAlsoWhenTheCameraCannotBeConnected)
{
    Open(world.Plug({.sensorId = 7}));
    // The first two are registered without a camera handle and tell of any camera on the bus. Only
    // the third belongs to the open handle.
    RegisteredEvent gone(0, VY_EV_GONE), came(0, VY_EV_NEW), again(handle, VY_EV_CONNECTED_AGAIN);
    // The library can't connect the camera as long as this fails, but each plug and each removal
    // has to be told all the same.
    camera->Answer(request::BoardInformation, [](auto) { return kStatusIoError; });
    for (int i = 0; i < 3; ++i) {
        camera->Unplug();
        EXPECT_EQ(gone.Take(kLongMs), 1u) << i;
        camera->Replug();
        EXPECT_EQ(came.Take(kLongMs), 1u) << i;
    }
    camera->Answer(request::BoardInformation, nullptr);
    // Nothing was plugged in since the last failure, so the library must have tried again by
    // itself.
    EXPECT_EQ(again.Take(kLongMs), 1u);
    EXPECT_EQ(gone.Take() + came.Take(), 0u);
}

// The library pauses before it tries once more to connect a camera, which the application may open meanwhile.
TEST_P(Unplugged, OpenedAnewWhileItWasToBeConnectedIsRemovedOnce)
{
    std::atomic<int> asked = 0;
    camera->Unplug();
    camera->Answer(request::BoardInformation, [&](auto) {
        ++asked;
        return kStatusIoError;
    });
    camera->Replug();
    constexpr int kAttempts = 4;
    // After several failed questions the library is sure to be repeating its attempts, and the
    // handle is closed in the midst of them.
    ASSERT_TRUE(Eventually([&] { return asked >= kAttempts; }));
    ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
    camera->Answer(request::BoardInformation, nullptr);
    OpenFirst();
    PrepareSmallImages();

    RegisteredEvent removed(handle, VY_EV_REMOVED);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    camera->Answer(request::CaptureTiming, [&](auto) {
        // Pulled during a setting on the new handle. The old attempt to connect wakes up in the
        // meantime and must not cause a second removal.
        camera->Unplug();
        std::this_thread::sleep_for(1s); // until that pause is over
        return kStatusIoError;
    });
    vy_SetImagePos(handle, 64, 64);
    // Asks for all events that come, as one too many is the failure looked for here.
    EXPECT_EQ(removed.TakeAll(1), 1u);
    camera->Answer(request::CaptureTiming, nullptr);
}

TEST_P(Unplugged, ComesBackStoppedWhenLiveImagesAreRefused)
{
    RegisteredEvent failed(handle, VY_EV_FAILED);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    WhileAway(handle, *camera, [&] {
        // The removal may already have caused a failure event. It is dropped, so the one below
        // belongs to the refused start.
        failed.Take();
        // WhileAway still expects the new connection: a camera that refuses live images is
        // connected nevertheless, just stopped.
        camera->Answer(request::CaptureState, [](auto) { return kStatusIoError; });
    });
    EXPECT_NE(failed.Take(kLongMs), 0u) << "nobody tells that they don't go on";
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 0);
    camera->Answer(request::CaptureState, nullptr);
    camera->Pattern(sim::Ramp);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "");
}

TEST_P(Unplugged, LosesTheImageThatWaitsForItsTrigger)
{
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    RegisteredEvent failed(handle, VY_EV_FAILED);
    // Doesn't wait, and no trigger is sent, so this image is still pending when the cable is
    // pulled.
    ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
    WhileAway(handle, *camera, [] {});
    int32_t answer = VY_FINISH_FAILED;
    EXPECT_EQ(vy_IsVideoFinish(handle, &answer), 0);
    EXPECT_EQ(answer, VY_FINISH_FAILED);
    // The lost image is told once, and already when the camera is back, so no waiting time is
    // needed.
    EXPECT_EQ(failed.Take(), 1u);
}

TEST_P(Unplugged, TakesNoParametersAndGoesOnUnderItsTrigger)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    constexpr int32_t kTrigger = VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE;
    // The file holds the state without a trigger. Had it been loaded while the camera was away,
    // the trigger mode would be gone afterwards.
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, kTrigger), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    WhileAway(handle, *camera, [&] {
        EXPECT_NE(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_NE(vy_ResetToDefault(handle), 0);
        EXPECT_NE(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    });
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER), kTrigger);
    RegisteredEvent triggered(handle, VY_EV_TRIGGERED_IMAGE);
    // Nobody forces a trigger here: with the software trigger, live images go on by themselves as
    // soon as the camera is back.
    EXPECT_NE(triggered.Take(kLongMs), 0u);
}

TEST_P(Unplugged, GetsTheColorModeBackThatItHadBeforeItsDisplay)
{
    const TestWindow window;
    ASSERT_EQ(vy_SetHwnd(handle, window.Id()), 0);
    for (const int32_t display : {VY_DISPLAY_BACK_BUFFER, VY_DISPLAY_OVERLAY}) {
        ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT_DRAW | display), 0);
        // The change back to the bitmap fails while the camera is away. It has to work afterwards
        // and bring back Mono8, which the fixture had set before the display took over.
        WhileAway(handle, *camera, [&] { EXPECT_NE(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0); });
        EXPECT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
        EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), VY_CM_MONO8);
    }
}

TEST_P(Unplugged, InTheMiddleOfAResetIsAFailure)
{
    // From the first such request on, the board information fails as well, so the reset can't find
    // the camera again and must report it.
    camera->Answer(request::IoBlock, [this](auto) {
        camera->Answer(request::BoardInformation, [](auto) { return kStatusNoSuchDevice; });
        return kStatusNoSuchDevice;
    });
    EXPECT_NE(vy_ResetToDefault(handle), 0);
    camera->Answer(request::IoBlock, nullptr);
}

TEST_P(Unplugged, KeepsTheNumberOfItsBuffers)
{
    uint32_t blocks = 20;
    ASSERT_EQ(vy_CaptureConfiguration(handle, VY_CAPTURE_CONFIGURATION_SET_BLOCKS, &blocks, sizeof blocks),
              0);
    // The number that went to the driver is compared with itself before and after, because the
    // table need not hold exactly the 20 that were asked for.
    const auto before = LastSent<BufferTableHeader>(request::RegisterBuffers);
    WhileAway(handle, *camera, [] {});
    EXPECT_EQ(LastSent<BufferTableHeader>(request::RegisterBuffers).count, before.count);
}

TEST_F(CameraTest, SequencerThatIsOffComesBackAndLeavesTheExposureAlone)
{
    constexpr uint32_t kWithSequencer = 0x281802;
    Open(world.Plug({.sensorId = 550, .capabilities = kWithSequencer}));
    const Memory memory = PrepareSmallImages();
    camera->Pattern(sim::Wall(60, 60, 60));
    // The size follows from the type of the value: a plain 1 is sent with 4 bytes, the uint64_t
    // below with 8.
    const auto tell = [&](uint32_t command, auto value) {
        return vy_Sequencer(handle, command, &value, sizeof value);
    };
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(tell(VY_SEQUENCER_SET_EDIT, 1), 0);
    ASSERT_EQ(tell(VY_SEQUENCER_SELECT_FEATURE, uint64_t{VY_SEQUENCED_EXPOSURE}), 0);
    ASSERT_EQ(tell(VY_SEQUENCER_SET_FEATURE, 1), 0);
    // Stored in the sequencer while editing. The exposure for normal images is set to 3 only after
    // the sequencer is off.
    ASSERT_EQ(vy_SetExposureTime(handle, 1, nullptr), 0);
    ASSERT_EQ(vy_Sequencer(handle, VY_SEQUENCER_STORE, nullptr, 0), 0);
    ASSERT_EQ(tell(VY_SEQUENCER_SET_EDIT, 0), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    ASSERT_EQ(vy_SetExposureTime(handle, 3, nullptr), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    const uint32_t brightness = memory.At(9, 9);

    RegisteredEvent again(handle, VY_EV_CONNECTED_AGAIN);
    camera->Unplug();
    camera->Replug();
    ASSERT_EQ(again.Take(kLongMs), 1u);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    // If the stored exposure of 1 were put into effect on the return, the same wall would be
    // darker than with 3.
    EXPECT_EQ(memory.At(9, 9), brightness);
}

TEST_F(CameraTest, RemovalsAreNoticedAfterTheDriverRefusedToForgetItsEvent)
{
    Open(world.Plug({.sensorId = 7}));
    const auto isAskedFor = [&](uint32_t code) {
        return std::ranges::count(world.Requests(), code, &sim::Request::code) != 0;
    };
    // The event is registered by a thread of the library, maybe after Open has returned, so it is
    // waited for.
    ASSERT_TRUE(Eventually([&] { return isAskedFor(request::RegisterEvent); }));
    world.Answer(request::UnregisterEvent, [](auto) { return kStatusIoError; });
    // With its only camera closed, the library gives up its event and is refused. The driver then
    // still has the old one when the camera is opened again.
    ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
    world.Answer(request::UnregisterEvent, nullptr);

    Open(*camera);
    RegisteredEvent removed(handle, VY_EV_REMOVED);
    camera->Unplug();
    EXPECT_EQ(removed.Take(kLongMs), 1u);
}

TEST_F(CameraTest, IsKnownAgainAlthoughItsCameraIdHasChanged)
{
    Open(world.Plug({.sensorId = 7}));
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
    camera->Unplug();
    ASSERT_EQ(removed.Take(kLongMs), 1u);
    const uint8_t written = 77; // by vy_SetCameraID, just as the cable was pulled
    // Changed while the camera is out, so the library meets another id than the one it remembers
    // and has to recognize the camera by something else.
    camera->WriteMemory(CameraIdByte, 0, {&written, 1});
    camera->Replug();
    EXPECT_EQ(again.Take(kLongMs), 1u);
}

TEST_F(CameraTest, ClosedByTwoThreadsWhileAnotherCameraComes)
{
    Open(world.Plug({.sensorId = 7}));
    const uint32_t closed = std::exchange(handle, 0);
    const auto close = [closed] { return vy_ExitCamera(closed); };
    // Declared out here because the destructor of such a future waits for its thread. Inside the
    // handler it would hold up the first closing until the second is done.
    std::future<int32_t> second;
    // Late in the first closing the second closer takes the list, and then the listener wants it.
    camera->Answer(request::InUse, [&](auto) {
        second = std::async(std::launch::async, close);
        std::this_thread::sleep_for(30ms);
        // Wakes the listener while both closers are busy. Should the three take their locks in
        // different orders, the test would hang here.
        world.Plug({.sensorId = 7});
        std::this_thread::sleep_for(30ms);
        return 0;
    });
    EXPECT_EQ(close(), 0);
    // The answer is left open, since the handle may already be closed by the first. It matters
    // that the call comes back.
    second.get();
    camera->Answer(request::InUse, nullptr);
    Open(*camera);
}

// The library is busy with its last step then, and has already told that the camera is back.
TEST_P(Unplugged, AgainJustAsItIsConnectedIsNoticed)
{
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
    // Once the camera stays out until the removal is told, and once it is back before the library
    // goes on, which is harder to notice.
    for (const bool comesAtOnce : {false, true}) {
        camera->Unplug();
        ASSERT_EQ(removed.Take(kLongMs), 1u);
        std::atomic<bool> isLastStep = false, mayGoOn = false;
        camera->Answer(request::InUse, [&](auto) {
            isLastStep = true;
            // Holds the library at the end of connecting until the camera has been pulled again.
            Eventually([&] { return mayGoOn.load(); });
            return 0;
        });
        camera->Replug();
        ASSERT_TRUE(Eventually([&] { return isLastStep.load(); }));
        // The request that is being held goes on waiting; only the next connection is no longer
        // held up.
        camera->Answer(request::InUse, nullptr);
        // This connection is already told. Its event is taken out, so the one at the end of the
        // round must belong to the next.
        again.Take();
        camera->Unplug();
        if (comesAtOnce)
            camera->Replug();
        std::this_thread::sleep_for(30ms); // for the listener to look
        mayGoOn = true;

        // Also when the camera is already back, the short absence has to be told, for its settings
        // are lost.
        ASSERT_EQ(removed.Take(kLongMs), 1u);
        if (!comesAtOnce)
            camera->Replug();
        ASSERT_EQ(again.Take(kLongMs), 1u);
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    }
}

// Contacts bounce: it may go and come once more before the library has opened it.
TEST_P(Unplugged, StaysOnceItGivesImagesAgain)
{
    RegisteredEvent removed(handle, VY_EV_REMOVED);
    for (int n = 0; n < 6; ++n) {
        camera->Replug();
        // The pause grows from 0 to 1500 microseconds, so the second plugging meets the library at
        // a different point of its work each time.
        std::this_thread::sleep_for(n * 300us);
        camera->Replug();
        ASSERT_TRUE(Eventually([&] { return vy_FreezeVideo(handle, 100) == 0; }));
        removed.Take();
        // Once an image has come, the connection must be the final one. A late reaction to the
        // first bounce would appear here as a removal.
        EXPECT_EQ(removed.Take(10), 0u);
    }
}

TEST_F(CameraTest, CallThatWaitsForTheDriverEndsWhenTheCableIsPulled)
{
    Open(world.Plug({.sensorId = 7}));
    PrepareSmallImages();
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    std::promise<void> asked;
    camera->Answer(request::CaptureState, [&](std::span<uint8_t> bytes) { // promises, and does nothing
        // The reply promises that the capture will stop, but the simulated camera is not told to
        // do so. The library waits for an end that doesn't come.
        const uint32_t reply = CaptureStateRequest::kWillStop;
        std::memcpy(&bytes[offsetof(CaptureStateRequest, reply)], &reply, sizeof reply);
        asked.set_value();
        return 0;
    });
    auto stop = std::async(std::launch::async, vy_StopLiveVideo, handle, VY_WAIT);
    asked.get_future().wait();
    camera->Unplug();
    // The limit lies below the time after which the call would give up by itself, so it must have
    // been the removal that ended it.
    EXPECT_EQ(stop.wait_for(10s), std::future_status::ready) << "its own patience is twelve seconds";
}

TEST_F(CameraTest, UnpluggedJustAsASettingLetsLiveImagesGoOnIsLiveAgain)
{
    constexpr uint32_t kRelease = 16;
    Open(world.Plug({.sensorId = 11})); // holds them for a new frame rate
    PrepareSmallImages();
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN),
        images(handle, VY_EV_IMAGE);
    for (int i = 0; i < 5; ++i) {
        ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        camera->Answer(request::CaptureState, [&](std::span<uint8_t> bytes) {
            // Other requests for the capture state take their normal course. The cable is pulled
            // only at the one that lets held images go on.
            if (bytes[offsetof(CaptureStateRequest, request)] != kRelease)
                return kStatusPending;
            camera->Unplug();
            return kStatusIoError;
        });
        // A new rate in each round, from 5 to 9, so that there is something to change each time.
        vy_SetFrameRate(handle, 5 + i, nullptr);
        ASSERT_EQ(removed.Take(kLongMs), 1u);
        camera->Answer(request::CaptureState, nullptr);
        // Empties what came before the removal. An image after the replugging then means that the
        // camera is live again.
        images.Take();
        camera->Replug();
        ASSERT_EQ(again.Take(kLongMs), 1u);
        EXPECT_NE(images.Take(kLongMs), 0u) << i;
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    }
}

TEST_F(CameraTest, TriggersAreForcedWhileTheCableIsPulled)
{
    Open(world.Plug({.sensorId = 7}));
    RegisteredEvent again(handle, VY_EV_CONNECTED_AGAIN);
    // Declared after the event, so it is destroyed first: its destructor asks the thread to stop
    // and waits for it. The answers are ignored, as many calls meet no camera.
    const std::jthread triggers([this](std::stop_token stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(50us))
            vy_ForceTrigger(handle);
    });
    camera->Unplug();
    camera->Replug();
    EXPECT_EQ(again.Take(kLongMs), 1u);
}

// Each bus has a thread of its own that looks for changes, and either may be the one that closes.
TEST(AutoExit, ClosesCamerasOfBothBusesAtOnce)
{
    sim::World world;
    sim::Camera* cameras[] = {&world.Plug({.sensorId = 7}), &world.PlugGigE({.sensorId = 7})};
    for (int round = 0; round < 3; ++round) {
        uint32_t handles[2]{};
        for (size_t i = 0; i < 2; ++i) {
            // The variable takes the device id in and is given the handle by the next call.
            handles[i] = VY_BY_DEVICE | cameras[i]->DeviceId();
            ASSERT_EQ(vy_InitCamera(&handles[i], 0), 0);
            ASSERT_EQ(vy_EnableAutoExit(handles[i], 1), 0);
        }
        // Both are pulled without waiting in between, so that the two threads close their cameras
        // at about the same time.
        for (sim::Camera* camera : cameras)
            camera->Unplug();
        int32_t finished = 0;
        for (uint32_t handle : handles)
            ASSERT_TRUE(Eventually([&] { return vy_IsVideoFinish(handle, &finished) == VY_ERROR_HANDLE; }));
        for (sim::Camera* camera : cameras)
            camera->Replug();
    }
}

// Some cameras have no serial number of their own, and all of them the same camera id.
TEST(CamerasThatLookAlike, AreNotTakenForEachOther)
{
    sim::World world;
    // Equal in model, serial number and camera id, so nothing but their place on the bus sets the
    // two apart.
    const sim::CameraOptions alike{.sensorId = 7, .serial = "#", .cameraId = 1};
    sim::Camera* const cameras[] = {&world.Plug(alike), &world.Plug(alike)};
    uint32_t handles[2]{};
    // Opened in the opposite order to the plugging, so mixing up the two orders would show.
    for (const int i : {1, 0}) {
        handles[i] = VY_BY_DEVICE | cameras[i]->DeviceId();
        ASSERT_EQ(vy_InitCamera(&handles[i], 0), 0);
    }
    for (const int i : {1, 0})
        ASSERT_NO_FATAL_FAILURE(WhileAway(handles[i], *cameras[i], [] {}));

    ASSERT_EQ(vy_ExitCamera(handles[1]), 0);
    // Camera 1 is now free and plugged in, and looks just like the one that is pulled next. The
    // handle of camera 0 must not take it.
    cameras[1]->Unplug();
    cameras[1]->Replug();
    RegisteredEvent removed(handles[0], VY_EV_REMOVED), again(handles[0], VY_EV_CONNECTED_AGAIN);
    cameras[0]->Unplug();
    EXPECT_EQ(removed.Take(kLongMs), 1u);
    EXPECT_EQ(again.Take(500), 0u) << "by the other camera";
    EXPECT_EQ(vy_ExitCamera(handles[0]), 0);
}

TEST_F(CameraTest, OutputsComeBackWithTheirLevels)
{
    Open(world.Plug({.sensorId = 550}));
    // Both lines are still inputs, so this has no effect. The first round therefore finds 0 once
    // the mask has made them outputs.
    ASSERT_EQ(vy_SetIO(handle, 3), 0); // inputs take none
    ASSERT_EQ(vy_SetIOMask(handle, 3), 0);
    for (const int32_t levels : {0, 2}) {
        ASSERT_EQ(vy_SetIO(handle, VY_GET_IO), levels);
        WhileAway(handle, *camera, [] {});
        EXPECT_EQ(vy_SetIO(handle, VY_GET_IO), levels);
        // Sets the level that the next round expects: first both outputs low, then the second one
        // high, which is bit 1 and reads as 2.
        ASSERT_EQ(vy_SetIO(handle, 2), 0);
    }
}

TEST(CamerasThatLookAlike, KeepTheirPlacesWhenBothWereAway)
{
    sim::World world;
    // Different brightness for each camera, so an image tells which of them filled the memory.
    constexpr uint8_t kLight[]{50, 150};
    sim::Camera* cameras[2]{};
    uint32_t handles[2]{};
    Memory memories[2]{{.width = 320, .height = 240, .bits = 8}, {.width = 320, .height = 240, .bits = 8}};
    for (const int i : {0, 1}) {
        // The serial numbers are alike here, but the camera ids are 1 and 2, and that has to be
        // enough.
        cameras[i] = &world.Plug({.sensorId = 7, .serial = "0000000000", .cameraId = uint32_t(i + 1)});
        cameras[i]->Pattern(sim::Flat(kLight[i], kLight[i], kLight[i]));
        handles[i] = VY_BY_DEVICE | cameras[i]->DeviceId();
        ASSERT_EQ(vy_InitCamera(&handles[i], 0), 0);
        ASSERT_EQ(vy_SetColorMode(handles[i], VY_CM_MONO8), 0);
        ASSERT_EQ(vy_SetImageAOI(handles[i], 0, 0, 320, 240), 0);
        ASSERT_EQ(vy_AllocImageMem(handles[i], 320, 240, 8, &memories[i].address, &memories[i].id), 0);
        ASSERT_EQ(vy_SetImageMem(handles[i], memories[i].address, memories[i].id), 0);
    }
    RegisteredEvent removed[]{{handles[0], VY_EV_REMOVED}, {handles[1], VY_EV_REMOVED}};
    RegisteredEvent again[]{{handles[0], VY_EV_CONNECTED_AGAIN}, {handles[1], VY_EV_CONNECTED_AGAIN}};
    for (const int i : {0, 1}) {
        cameras[i]->Unplug();
        ASSERT_EQ(removed[i].Take(kLongMs), 1u);
    }
    // They return in the opposite order, so a library that gave the first free handle to the first
    // camera would swap them.
    for (const int i : {1, 0}) {
        cameras[i]->Replug();
        ASSERT_EQ(again[i].Take(kLongMs), 1u);
    }
    for (const int i : {0, 1}) {
        EXPECT_EQ(vy_FreezeVideo(handles[i], VY_WAIT), 0);
        EXPECT_EQ(memories[i].At(9, 9), kLight[i]);
    }
}

TEST_F(CameraTest, MultiIoBoardKeepsWhatItSwitches)
{
    constexpr uint32_t kOutputChip = 0x27, kOutputs = 2, kLevelChip = 0x2F, kOfAChannel = 0x10;
    Open(world.Plug({.sensorId = 2048}));
    const auto set = [&](uint32_t command, uint32_t channel, uint32_t value) {
        // Each channel has its own block of commands, 0x10 apart: channel 2 adds 0x20 to the
        // command.
        return vy_IO(handle, command + channel * kOfAChannel, &value, sizeof value);
    };
    // Counts the outputs that are on, whichever bit belongs to which channel.
    const auto outputs = [&] { return std::popcount(camera->Register(kOutputChip, kOutputs)); };
    ASSERT_EQ(set(VY_IO_SET_OUTPUT, 0, 1), 0);
    ASSERT_EQ(set(VY_IO_SET_OUTPUT, 1, 1), 0);
    ASSERT_EQ(vy_ExitCamera(handle), 0);
    Open(*camera);
    // The third output shares its register with the first two. It can be switched only together
    // with them, so the library has to know their state after opening anew.
    ASSERT_EQ(set(VY_IO_SET_OUTPUT, 2, 1), 0);
    EXPECT_EQ(outputs(), 3) << "two were on when the board was opened";
    ASSERT_EQ(set(VY_IO_SET_LEVEL, 3, 200), 0);

    ASSERT_NO_FATAL_FAILURE(WhileAway(handle, *camera, [] {}));
    EXPECT_EQ(outputs(), 3);
    // The board forgets its registers when it is unplugged, so 200 must have been written again.
    EXPECT_EQ(camera->Register(kLevelChip, 3), 200u);

    VY_RECT larger{0, 0, 100, 100};
    EXPECT_NE(vy_AOI(handle, VY_AOI_SET, &larger, sizeof larger), 0) << "it has no images";
}

}
