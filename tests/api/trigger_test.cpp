// Triggered images.
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "tests/api/camera_fixture.h"
#include "tests/eventually.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <future>
#include <sys/eventfd.h>
#include <thread>
#include <vector>

namespace {

// Checks how a simulated camera waits for a trigger, takes one or several images on it, and keeps
// its mode through errors and changes of settings. Tests on this fixture run twice, over USB and
// over GigE, and GetParam() picks the expected answer where the two differ. The usual course is
// memory, trigger mode, capture and then the trigger, which comes from the library with
// vy_ForceTrigger or from outside with camera->Trigger(). HasImage() is polled for the result,
// since the image arrives in another thread.
struct Trigger : CameraTest, testing::WithParamInterface<bool>
{
    void SetUp() override
    {
        Open(GetParam() ? world.PlugGigE({.sensorId = 550}) : world.Plug({.sensorId = 550}));
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    }

    // As the driver does it: an entry in its list of events, and the library is woken to read it.
    void AskForRestart()
    {
        // Must be in place before the library is woken below, as that makes it read the list. The
        // header is read first and written back with a new count only, so its other fields stay as
        // they were.
        camera->Answer(request::CaptureEvents, [this](std::span<uint8_t> list) {
            CaptureEventHeader header;
            std::memcpy(&header, list.data(), sizeof header);
            header.count = 1;
            CaptureEventEntry restart{};
            restart.type = 2;
            restart.code = 1;
            std::memcpy(list.data(), &header, sizeof header);
            std::memcpy(list.data() + sizeof header, &restart, sizeof restart);
            // Withdrawn after one reading, or the library would find the same wish for a restart
            // each time it looks.
            camera->Answer(request::CaptureEvents, nullptr);
            return kStatusSuccess;
        });
        // The event to signal is found among the recorded requests, where the library registered
        // it. A test that calls ForgetRequests after opening would leave nothing to find here, and
        // nobody would be woken.
        for (const sim::Request& request : camera->Requests()) {
            RemoteEventDescriptor event{};
            if (request.code != request::RegisterEvent)
                continue;
            std::memcpy(&event, request.bytes.data(), sizeof event);
            if (event.identifier == CaptureEventsWaiting)
                EXPECT_EQ(eventfd_write(int(event.handle), 1), 0);
        }
    }

    int32_t HasImage()
    {
        // The answer is 0 while the image is still awaited and 1 when it is there.
        int32_t answer = 0;
        EXPECT_EQ(vy_IsVideoFinish(handle, &answer), 0);
        return answer;
    }
};

// The generator puts the link into the name of each test, so a failure tells at once whether it
// was USB or GigE.
INSTANTIATE_TEST_SUITE_P(Links, Trigger, testing::Bool(),
                         [](const auto& info) { return info.param ? "GigE" : "Usb"; });

// This sensor waits for its triggers itself.
TEST_F(CameraTest, AnswersNoMoreWhileItsTriggerIsSetAndStillSendsImages)
{
    // Waiting times of the library are in units of 10 ms.
    constexpr int32_t kTenSeconds = 1000;
    Open(world.Plug({.sensorId = 7}));
    PrepareSmallImages();
    camera->ForgetRequests();
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    // One undisturbed run tells how many requests the setting takes. The loop then breaks it off
    // at each of them in turn: with 3 requests, everything fails from the first, the second and
    // the third on.
    const auto requests = uint32_t(camera->Requests().size());
    camera->FailInARow(~0u);
    for (uint32_t first = 1; first <= requests; ++first) {
        // Each round starts without a trigger, so that the setting below has something to send
        // again.
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
        camera->FailRequest(first);
        const int32_t code = vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE);
        camera->FailRequest(0); // it answers again
        // Only a setting that failed is of interest. The camera must then still send an image,
        // however far the setting had come.
        if (code != 0)
            ASSERT_EQ(vy_FreezeVideo(handle, kTenSeconds), 0) << "from request " << first;
    }
}

TEST_P(Trigger, StartsTheImage)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    EXPECT_TRUE(vy_SetExternalTrigger(handle, VY_GET_TRIGGER_CAPS) & VY_TRIGGER_RISING);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER), VY_TRIGGER_RISING);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
    // Nothing has triggered yet, so an image within these 200 ms would mean that the camera runs
    // freely.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(HasImage(), 0);

    EXPECT_EQ(vy_ForceTrigger(handle), 0);
    EXPECT_TRUE(Eventually([&] { return HasImage() == 1; }));
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
}

TEST_P(Trigger, BySoftwareGivesLiveImagesOnlyWhenAllowed)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    // The mode alone is not enough for live images. It has to be set together with the flag that
    // allows them, as the next line does.
    EXPECT_EQ(vy_CaptureVideo(handle, VY_WAIT), VY_ERROR_TRIGGER_ON);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
    EXPECT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
}

TEST_P(Trigger, CanBeForcedWhileAnotherThreadWaits)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_FALLING), 0);
    constexpr int32_t kHalfAMinute = 3000; // in 10 ms
    // The call blocks until its image is there, so it needs a thread of its own while this one
    // forces triggers every 100 ms.
    auto code = std::async(std::launch::async, vy_FreezeVideo, handle, kHalfAMinute);
    // A trigger that comes before the capture has started is lost.
    while (code.wait_for(std::chrono::milliseconds(100)) != std::future_status::ready)
        vy_ForceTrigger(handle);
    EXPECT_EQ(code.get(), 0);
    EXPECT_EQ(vy_ForceTrigger(100), 1);
}

TEST_P(Trigger, CanBeForcedAsSoonAsAnImageIsThere)
{
    PrepareSmallImages();
    ASSERT_EQ(vy_InitImageQueue(handle, 0), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // There is no pause between giving an image back and the next trigger, which is the moment
    // when a camera might not be ready yet. A lost trigger would let the wait below run out after
    // 300 s.
    for (int image = 0; image < 50; ++image) {
        char* address = nullptr;
        ASSERT_EQ(vy_ForceTrigger(handle), 0) << image;
        ASSERT_EQ(vy_WaitForNextImage(handle, 30000, &address, nullptr), 0) << image;
        ASSERT_EQ(vy_UnlockSeqBuf(handle, 0, address), 0);
    }
}

TEST_P(Trigger, IsAwaitedThroughChangesOfSettings)
{
    const Memory memory = PrepareSmallImages(), other = Allocate(8);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    // The changes add up, so their order counts. The area is made 32 narrower first, and the
    // position then moves it to 32, where it still ends at the old width. The sequence is extended
    // when the other memory is already active.
    const struct
    {
        const char* name;
        std::function<int32_t()> change;
    } changes[] = {
        {"area", [&] { return vy_SetImageAOI(handle, 16, 8, width - 32, height - 20); }},
        {"position", [&] { return vy_SetImagePos(handle, 32, 16); }},
        {"mirror", [&] { return vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0); }},
        {"memory", [&] { return vy_SetImageMem(handle, other.address, other.id); }},
        {"sequence", [&] { return vy_AddToSequence(handle, memory.address, memory.id); }},
    };
    for (const auto& [name, change] : changes) {
        SCOPED_TRACE(name);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
        EXPECT_EQ(change(), 0);
        EXPECT_EQ(HasImage(), 0);
        // A change may stop the capture and start it again. It must come back as the single image
        // it was and not as live images.
        EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 0);
        camera->Trigger();
        EXPECT_TRUE(Eventually([&] { return HasImage() == 1; }));
    }
}

// Some drivers ask for a new start of the capture, after an error of the bus for example.
TEST_P(Trigger, IsStillForOneImageWhenTheDriverWantsANewStart)
{
    PrepareSmallImages();
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
    // Only requests after this one are searched, or the start by vy_FreezeVideo above would be
    // taken for the new one.
    const size_t requests = camera->Requests().size();
    AskForRestart();
    const auto isStartedAnew = [&] {
        // The search needs its begin and its end from one and the same list, so the requests are
        // kept in a variable first.
        const std::vector<sim::Request> all = camera->Requests();
        return std::any_of(all.begin() + requests, all.end(), [](const sim::Request& request) {
            return request.code == request::CaptureState && request.bytes[0] == uint8_t(CaptureCode::Run);
        });
    };
    EXPECT_TRUE(Eventually(isStartedAnew));
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 0);
    camera->Trigger();
    EXPECT_TRUE(Eventually([&] { return HasImage() == 1; }));
}

TEST_P(Trigger, IsAwaitedOnlyAsLongAsTheApplicationLikes)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(vy_SetTimeout(handle, 0, 10), 0); // 100 ms
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), VY_ERROR_TIMEOUT);
    VY_CAPTURE_STATUS status{};
    ASSERT_EQ(vy_GetCaptureErrorInfo(handle, &status, sizeof status), 0);
    // The wait that ran out is counted as one lost image, under its own cause.
    EXPECT_EQ(status.by_cause[VY_LOST_TIMEOUT], 1u);

    EXPECT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0) << "live images go on";
    // The start of live images is no failure although no trigger came within 100 ms. Nothing has
    // been delivered up to here, so the trigger below accounts for the single image.
    EXPECT_EQ(camera->Delivered(), 0u);
    camera->Trigger();
    EXPECT_TRUE(Eventually([&] { return camera->Delivered() == 1; }));
}

TEST_P(Trigger, ModesThatTheCameraLacksAreRefused)
{
    // The list needs one type for all its elements, which is why the constant is converted.
    for (int32_t mode : {3, 4, 0x40, 0x80, int32_t{VY_TRIGGER_SYNC_RISING}})
        EXPECT_EQ(vy_SetExternalTrigger(handle, mode), -1) << mode;
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // A refused mode must be turned down before the running capture is touched; the next line
    // checks that it still runs.
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SYNC_RISING), -1);
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1) << "images go on";
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_FREERUN_FALLING), GetParam() ? 0 : -1);
    // The additional bit is kept with the mode and comes back with it.
    ASSERT_EQ(vy_SetExternalTrigger(handle, 0x1000 | VY_TRIGGER_RISING), 0);
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER), 0x1000 | VY_TRIGGER_RISING);
}

TEST_P(Trigger, StartsSeveralImages)
{
    VY_STEPS range{};
    EXPECT_EQ(vy_Trigger(handle, VY_TRIGGER_BURST_RANGE, &range, sizeof range), 0);
    EXPECT_EQ(range.max, 1023u);
    EXPECT_EQ(Tell(vy_Trigger, VY_TRIGGER_SET_BURST, 3), 0);
    EXPECT_EQ(Ask(vy_Trigger, VY_TRIGGER_GET_BURST), 3u);
    // The range ends at 1023, so this is the first number that must be refused.
    EXPECT_EQ(Tell(vy_Trigger, VY_TRIGGER_SET_BURST, 1024), VY_ERROR_PARAMETER);
    EXPECT_EQ(Ask(vy_Trigger, VY_TRIGGER_FRAME_PRESCALER_CAPS), 0u);
    EXPECT_EQ(Tell(vy_Trigger, VY_TRIGGER_SET_FRAME_PRESCALER, 2), VY_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(Tell(vy_Trigger, 13, 0), VY_ERROR_PARAMETER);
    // These commands want exactly 4 bytes and a place to put them, so a null pointer is refused,
    // and so is a size of 8.
    EXPECT_EQ(vy_Trigger(handle, VY_TRIGGER_CAPS, nullptr, 4), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_Trigger(handle, VY_TRIGGER_CAPS, &range, 8), VY_ERROR_PARAMETER);
}

TEST_P(Trigger, CanBeDelayed)
{
    const int32_t least = vy_SetTriggerDelay(handle, VY_GET_TRIGGER_DELAY_MIN);
    EXPECT_EQ(least, GetParam() ? 1 : 15);
    EXPECT_EQ(vy_SetTriggerDelay(handle, VY_GET_TRIGGER_DELAY_MAX), 4000000);
    EXPECT_EQ(vy_SetTriggerDelay(handle, 4000001), VY_ERROR_PARAMETER);
    // Over GigE the least delay is 1, so this asks for 0, which means no delay and is allowed.
    // Over USB it asks for 14, which is below the least of 15 and not 0.
    EXPECT_EQ(vy_SetTriggerDelay(handle, least - 1), GetParam() ? 0 : VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_SetTriggerDelay(handle, 500), 0);
    EXPECT_EQ(vy_SetTriggerDelay(handle, VY_GET_TRIGGER_DELAY), 500);
    // Zero turns the delay off on both links, although it lies below the least delay.
    EXPECT_EQ(vy_SetTriggerDelay(handle, 0), 0);
    EXPECT_EQ(vy_SetTriggerDelay(handle, VY_GET_TRIGGER_DELAY), 0);
}

TEST_P(Trigger, ShortPulsesCanBeIgnored)
{
    EXPECT_EQ(Ask(vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_DELAY_MAX), 16000u);
    EXPECT_EQ(Tell(vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_SET_DELAY, 16001), VY_ERROR_PARAMETER);
    EXPECT_EQ(Tell(vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_SET_DELAY, 100), 0);
    EXPECT_EQ(Ask(vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_GET_DELAY), 100u);
    EXPECT_EQ(Tell(vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_SET_MODE, 3), VY_ERROR_PARAMETER);
}

TEST_P(Trigger, IsCountedByUsbCameras)
{
    // Counted without a trigger mode and without a capture. A USB camera tells 1 afterwards, a
    // GigE camera has no counter and tells 0.
    EXPECT_EQ(vy_ForceTrigger(handle), 0);
    EXPECT_EQ(vy_SetTriggerCounter(handle, VY_GET_TRIGGER_COUNTER), GetParam() ? 0 : 1);
    // The number is not taken over: where the call succeeds, the counter starts again at 0, as the
    // next line shows, and not at 5.
    EXPECT_EQ(vy_SetTriggerCounter(handle, 5), GetParam() ? VY_ERROR_NOT_SUPPORTED : 0);
    EXPECT_EQ(vy_SetTriggerCounter(handle, VY_GET_TRIGGER_COUNTER), 0);
}

TEST_F(CameraTest, ChosenNumberOfImagesOutlastsAnotherEdge)
{
    Open(world.PlugGigE({.sensorId = 550}));
    PrepareSmallImages();
    uint32_t images = 5;
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_FREERUN_RISING), 0);
    ASSERT_EQ(vy_Trigger(handle, VY_TRIGGER_SET_BURST, &images, sizeof images), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_FREERUN_FALLING), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // Looks at what the camera was sent last and not at what the library remembers. A number lost
    // with the change of the edge would show here.
    EXPECT_EQ(LastSent<CaptureConfigRecord>(request::CaptureConfiguration).trigger.count, 5u);
}

TEST_F(CameraTest, EdgesForTheTransferMayStartNoImageWithEachShutter)
{
    Open(world.PlugGigE({.sensorId = 72}));
    PrepareSmallImages();
    // Zero images must be accepted with either shutter setting, so a mode that is set after the
    // shutter may not bring back a higher least number.
    for (const int32_t startsTogether : {0, 1}) {
        ASSERT_EQ(vy_SetGlobalShutter(handle, startsTogether), 0);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_FREERUN_RISING), 0);
        EXPECT_EQ(Tell(vy_Trigger, VY_TRIGGER_SET_BURST, 0u), 0) << startsTogether;
        EXPECT_EQ(Ask(vy_Trigger, VY_TRIGGER_GET_BURST), 0u) << startsTogether;
    }
}

TEST_F(CameraTest, TriggerThatTheCameraRefusesStaysOff)
{
    Open(world.Plug({.sensorId = 550}));
    PrepareSmallImages();
    // Both requests are refused, so the setting fails whichever of them it uses first.
    const uint32_t codes[]{request::CommandBuffer, request::CaptureTiming};
    for (uint32_t code : codes)
        camera->Answer(code, [](auto) { return kStatusIoError; });
    ASSERT_NE(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    for (uint32_t code : codes)
        camera->Answer(code, nullptr);
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER), VY_TRIGGER_OFF);
    // A camera left half in its trigger mode would wait here for an edge until the 30 s are over.
    EXPECT_EQ(vy_CaptureVideo(handle, 3000), 0);
}

// Such a sensor refuses it.
TEST_F(CameraTest, StandbyThatASensorLacksLeavesImagesAndTriggerOn)
{
    constexpr int32_t kTrigger = VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE;
    constexpr std::pair<const char*, int32_t> kCameras[]{
        {"mt9v403-mono", kTrigger}, {"national9628-mono", kTrigger}, {"fcbma130-color", VY_TRIGGER_OFF}};
    for (const auto& [name, trigger] : kCameras) {
        SCOPED_TRACE(name);
        // Each model gets a world of its own, which ends with the round. The handle is therefore
        // closed at the end of the loop, while its camera still exists.
        sim::World own;
        own.PlugAll(name);
        Open(own[0]);
        const Memory memory = Allocate(32);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        ASSERT_EQ(vy_SetExternalTrigger(handle, trigger), 0);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        EXPECT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY_CAPS, VY_GET_STATUS), 0);
        EXPECT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY, 1), VY_ERROR_NOT_SUPPORTED);
        // The refusal has to come before anything is stopped: live images and the trigger mode are
        // the same as before the call.
        EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1);
        EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER), trigger);
        EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
    }
}

}
