// A single request that gets lost on the way to the camera is sent again. One that never arrives is told.
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/api/zent_fixture.h"
#include "tests/settings_folder.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace {

// The number of a message to the camera's processor, behind the lengths.
uint16_t MessageOf(std::span<const uint8_t> request)
{
    // Copied and not cast, because the bytes needn't be aligned for it. The request has to be at
    // least 14 bytes long.
    uint16_t number = 0;
    std::memcpy(&number, request.data() + 12, sizeof number);
    return number;
}

// Opens a camera and lets chosen requests to it fail, so that a test sees what the library makes
// of that. Lose takes the next ones of a single kind, LoseIf applies a rule to all kinds that go
// to the camera, and LoseTwo and LoseOfCapture are such rules. A handler stays until another one
// or nullptr takes its place, so one that refers to a test's local variables must go before they
// do.
struct LostRequest : CameraTest
{
    void Start(sim::Camera& plugged)
    {
        Open(plugged);
        plugged.FramePeriod(std::chrono::milliseconds(5));
        PrepareSmallImages();
    }

    void Lose(uint32_t code, int requests = 1) // the next of that kind
    {
        // The counter is shared, so that copies of the handler count together. After the last loss
        // the handler removes itself, and the repetition gets through.
        camera->Answer(code, [this, code, left = std::make_shared<int>(requests)](std::span<uint8_t>) {
            if (--*left == 0)
                camera->Answer(code, nullptr);
            return kStatusIoError;
        });
    }

    // Of all that has to reach the camera itself.
    void LoseIf(std::function<bool(uint32_t code, std::span<uint8_t> bytes)> isLost)
    {
        using namespace request;
        // All ten kinds share one rule and one lock. A rule that counts therefore sees a single
        // row of requests, whatever their kind, and never runs twice at the same time.
        const auto turns = std::make_shared<std::mutex>();
        const auto rule = std::make_shared<decltype(isLost)>(std::move(isLost));
        for (const uint32_t code : {BusRegister, CommandBuffer, ExchangeMessage, SendMessage, RegisterList,
                                    CaptureState, CaptureTiming, CaptureConfiguration, IoBlock, SetFeature})
            camera->Answer(code, [=](std::span<uint8_t> bytes) -> uint32_t {
                const std::lock_guard lock(*turns);
                // kStatusPending leaves the request to the simulated camera, which then handles it
                // as usual.
                return (*rule)(code, bytes) ? kStatusIoError : kStatusPending;
            });
    }

    // The n-th, and then the next one, or the next that says the same.
    void LoseTwo(size_t n, bool isRepeat)
    {
        LoseIf([=, number = size_t{0}, first = std::vector<uint8_t>()](uint32_t,
                                                                       std::span<uint8_t> bytes) mutable {
            // Counts from 1. With n = 3, requests 3 and 4 are lost, or with isRepeat 3 and the
            // next one with the very same bytes.
            if (++number == n) {
                first.assign(bytes.begin(), bytes.end());
                return true;
            }
            const bool isSecond = isRepeat ? std::ranges::equal(bytes, first) : number == n + 1;
            // Emptied after the second loss, since no request equals zero bytes and thus nothing
            // more gets lost.
            if (isSecond)
                first.clear();
            return isSecond;
        });
    }

    // The n-th that starts, holds or stops a capture, or only its answer. Counts the starts that are heard.
    void LoseOfCapture(int n, bool onlyAnswer)
    {
        starts = 0;
        LoseIf([=, this, left = n](uint32_t code, std::span<uint8_t> bytes) mutable {
            // Other kinds pass without being counted.
            if (code != request::CaptureState)
                return false;
            const bool isLost = --left == 0;
            // The request itself goes through, so the camera acts on it, but the library doesn't
            // learn that it did.
            if (isLost && onlyAnswer)
                camera->LoseAnswer(1);
            // Counts the starts that the camera hears: one whose answer is lost counts, one that
            // is lost itself doesn't.
            starts += CaptureCode{bytes[0]} == CaptureCode::Run && (!isLost || onlyAnswer);
            return isLost && !onlyAnswer;
        });
    }

    bool IsLive() { return vy_CaptureVideo(handle, VY_GET_LIVE) == 1; }

    // Enough to outlast all repetitions, so that in effect each request of the kind is lost.
    static constexpr int kEach = 1000;

    // Atomic, as the handlers needn't run on the thread of the test.
    std::atomic<int> starts = 0;
    const SettingsFolder settings;
};

TEST_F(LostRequest, ToStopLeavesTheSequenceToLiveImages)
{
    Start(world.Plug({.sensorId = 550}));
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // No attempt to stop gets through. The sequence is still in use by live images then, so
    // clearing it must fail and leave them running.
    Lose(request::CaptureState, kEach);
    EXPECT_NE(vy_ClearSequence(handle), 0);
    EXPECT_TRUE(IsLive());
    camera->Answer(request::CaptureState, nullptr);
    EXPECT_EQ(vy_ClearSequence(handle), 0);
    EXPECT_FALSE(IsLive());
}

TEST_F(LostRequest, ToStopDoesNotMakeASingleImageOneOfTheLiveOnes)
{
    Start(world.Plug({.sensorId = 550}));
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // One loss, so the repeated stop succeeds. The single image is under way by the next line and
    // must not be told as a live one.
    Lose(request::CaptureState);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
    EXPECT_FALSE(IsLive());
}

// Nor does its answer. A second start would be a second image.
TEST_F(LostRequest, OfACaptureCostsNoImage)
{
    constexpr int kLongMs = 30000;
    Start(world.Plug({.sensorId = 11}));
    // Rate and position change with every call, 6, 7, 8 and so on. A value that is already set
    // might need no request at all.
    double rate = 5;
    int32_t top = 0;
    const struct
    {
        const char* name;
        bool isLive;
        std::function<int32_t()> call;
    } captures[]{
        {"still", false, [&] { return vy_FreezeVideo(handle, VY_WAIT); }},
        {"held", true, [&] { return vy_SetFrameRate(handle, ++rate, nullptr); }},
        {"stopped", true, [&] { return vy_SetImageAOI(handle, 0, top += 4, width, height); }},
    };
    RegisteredEvent images(handle, VY_EV_IMAGE);
    for (const auto& [name, isLive, call] : captures) {
        if (isLive && !IsLive())
            ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        // The first and the second request about a capture, each lost as a whole or with only its
        // answer: four cases for each of the three captures.
        for (const auto [n, onlyAnswer] : {std::pair{1, false}, {1, true}, {2, false}, {2, true}}) {
            SCOPED_TRACE(testing::Message() << name << (onlyAnswer ? ", answer " : ", request ") << n);
            LoseOfCapture(n, onlyAnswer);
            EXPECT_EQ(call(), 0);
            // Replaces the rule by one that loses nothing, before the outcome is looked at.
            LoseIf([](auto...) { return false; });
            // Throws away the events up to now. A live capture then has to bring another image,
            // while a still must have been started exactly once.
            images.Take();
            if (isLive)
                EXPECT_NE(images.Take(kLongMs), 0u);
            else
                EXPECT_EQ(starts, 1);
        }
    }
}

// The driver has lost it by itself, and says so.
TEST_F(LostRequest, ToStopIsMadeAgainWhenTheDriverTellsThatItFailed)
{
    Start(world.Plug({.sensorId = 550}));
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // The request as such succeeds. The failure stands in the reply inside it, so whoever looks at
    // the status alone takes the capture for stopped. The handler then removes itself, and the
    // second attempt gets through.
    camera->Answer(request::CaptureState, [this](std::span<uint8_t> bytes) -> uint32_t {
        const uint32_t failed = CaptureStateRequest::kDone;
        std::memcpy(&bytes[offsetof(CaptureStateRequest, reply)], &failed, sizeof failed);
        camera->Answer(request::CaptureState, nullptr);
        return kStatusSuccess;
    });
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_FALSE(IsLive());
}

TEST_F(LostRequest, AboutTheFlashLeavesNoneThatWaitsForTriggers)
{
    Start(world.Plug({.sensorId = 550}));
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    // The flash is set for triggers, and then the trigger goes away. The start of live images has
    // to change the mode, and that is the request that gets lost. Without a repetition the flash
    // would wait for triggers that don't come.
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_TRIGGERED_HIGH), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    Lose(request::IoBlock);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    EXPECT_EQ(vy_SetFlashStrobe(handle, VY_GET_FLASH), VY_FLASH_LIVE_HIGH);
}

TEST_F(LostRequest, LeavesImagesToACameraWithAnotherRangeOfClocks)
{
    // Written before the camera is opened, so that the setting is there from the start.
    settings.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nExtendedPixelClockE2V = 1\n");
    Start(world.Plug({.sensorId = 80}));
    Lose(request::RegisterEvent);
    EXPECT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 1), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
}

// Some boards tell them anew with each colour mode, more than once.
TEST_F(LostRequest, AboutAbilitiesLeavesThemToTheCamera)
{
    constexpr uint32_t kAbilities = sim::capability::Usual | sim::capability::Prescalers;
    Start(world.Plug({.sensorId = 104, .capabilities = kAbilities}));
    // The first question about the abilities is lost in one round, the second in the other.
    for (int lost = 1; lost <= 2; ++lost) {
        SCOPED_TRACE(lost);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
        const auto answer = [this, lost, asked = std::make_shared<int>(0)](std::span<uint8_t> bytes) {
            // Answers like the camera until the question that is to be lost. Then it removes
            // itself, so the repetition goes to the simulated camera.
            if (++*asked == lost) {
                camera->Answer(request::GetFeature, nullptr);
                return kStatusIoError;
            }
            constexpr uint32_t isValid = 1;
            const std::array words{kCapabilityGroup, isValid, 12u, kAbilities};
            std::memcpy(bytes.data(), words.data(), sizeof words);
            return kStatusSuccess;
        };
        camera->Answer(request::GetFeature, answer);
        EXPECT_EQ(vy_SetColorMode(handle, VY_CM_MONO12), 0);
        // Works only if the library still knows that the camera has prescalers. Abilities taken as
        // none after the loss would make this fail.
        EXPECT_EQ(Tell(vy_Trigger, VY_TRIGGER_SET_FRAME_PRESCALER, 3), 0);
    }
}

TEST_F(LostRequest, OfAnAreaThatMovesReachesTheDriver)
{
    Start(world.PlugGigE({.sensorId = 550, .boardType = 0x84}));
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    bool isLost = true;
    uint32_t lastRow = 0;
    camera->Answer(request::Geometry, [&](std::span<uint8_t> bytes) {
        // The first record is lost and its last row not noted, so lastRow stays 0 unless the
        // request is repeated.
        if (std::exchange(isLost, false))
            return kStatusIoError;
        CaptureGeometryRecord heard;
        std::memcpy(&heard, bytes.data(), sizeof heard);
        lastRow = heard.memoryArea[2];
        return kStatusSuccess;
    });
    EXPECT_EQ(vy_SetImageAOI(handle, 32, 64, width, height), 0);
    // The last row belongs to the area: from row 64 on, a height of 100 would end at 163.
    EXPECT_EQ(lastRow, uint32_t(64 + height - 1));
    // Goes before the local variables that it refers to.
    camera->Answer(request::Geometry, nullptr);
}

TEST_F(LostRequest, OfAFileIsSentAgainOrTold)
{
    constexpr uint32_t kAbilities = sim::capability::Usual | sim::capability::Prescalers;
    Start(world.PlugGigE({.sensorId = 551, .boardType = 0x84, .capabilities = kAbilities}));
    const std::string file = settings.Path() / "camera.ini";
    const auto interval = [&] { return Ask(vy_Transfer, VY_TRANSFER_GET_INTERVAL); };
    // These settings give the file something to restore through the kinds of request that are lost
    // below.
    ASSERT_EQ(Tell(vy_Transfer, VY_TRANSFER_SET_INTERVAL, 40), 0);
    ASSERT_EQ(Tell(vy_Trigger, VY_TRIGGER_SET_FRAME_PRESCALER, 3), 0);
    ASSERT_EQ(Tell(vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_SET_MODE, 2), 0);
    ASSERT_EQ(vy_SetFlashDelay(handle, 100, 1000), 0);
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);

    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    // Makes sure that the reset took the 40 away, or finding it after the load would prove
    // nothing.
    ASSERT_NE(interval(), 40u);
    Lose(request::TransferParameters);
    EXPECT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(interval(), 40u);
    for (const uint32_t code :
         {request::TransferParameters, request::SetFeature, request::SendMessage, request::IoBlock}) {
        SCOPED_TRACE(code);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        // Now the repetitions are lost too. A file that couldn't be applied must be told as an
        // error, whichever kind of request it was.
        Lose(code, kEach);
        EXPECT_NE(vy_LoadParameters(handle, file.c_str()), 0);
        camera->Answer(code, nullptr);
    }
}

TEST_F(LostRequest, IsMadeUpForWhateverItWas)
{
    Start(world.Plug({.sensorId = 105}));
    const std::function<int32_t()> calls[]{
        [&] { return vy_AutoOffsetAdjustment(handle); },
        [&] { return Tell(vy_Trigger, VY_TRIGGER_SET_BURST, 3); },
    };
    for (const auto& call : calls) {
        // A first run without losses tells how many requests the call makes. Then it is run again
        // for each of them: with 5 requests, five runs that lose the first, the second and so on.
        camera->ForgetRequests();
        ASSERT_EQ(call(), 0);
        const size_t requests = camera->Requests().size();
        ASSERT_GT(requests, 0u);
        for (uint32_t lost = 1; lost <= requests; ++lost) {
            camera->FailRequest(lost);
            EXPECT_EQ(call(), 0) << &call - calls << ", request " << lost;
            // 0 switches the failure off again.
            camera->FailRequest(0);
        }
    }
}

// Second attempts and the way back get lost as well then. Half programmed, a sensor sends nothing.
TEST_F(LostRequest, LeavesLiveImagesAlsoWhenAnotherGetsLost)
{
    constexpr uint16_t imx249 = 551, python1300 = 543, cmv2000 = 105, ev76c570 = 109;
    constexpr int kLongMs = 30000, kParts = 4;
    for (const uint16_t sensorId : {imx249, python1300, cmv2000, ev76c570}) {
        Start(world.Plug({.sensorId = sensorId}));
        VY_RANGE clocks{};
        ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_RANGE, &clocks, sizeof clocks), 0);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        // Starts from the lowest clock, here and in each round below, so that the step up is
        // always the same and takes the requests that were counted.
        ASSERT_EQ(vy_SetPixelClock(handle, int32_t(clocks.min)), 0);
        camera->ForgetRequests();
        ASSERT_EQ(vy_SetPixelClock(handle, int32_t(clocks.max)), 0);
        const size_t requests = camera->Requests().size();
        RegisteredEvent images(handle, VY_EV_IMAGE);
        for (const bool isRepeat : {false, true}) {
            // Three places within the change: with 40 requests the losses begin at 10, 20 and 30.
            for (int part = 1; part < kParts; ++part) {
                ASSERT_EQ(vy_SetPixelClock(handle, int32_t(clocks.min)), 0);
                LoseTwo(requests * part / kParts, isRepeat);
                // The result doesn't matter here, as the change may fail after two losses. What
                // counts is that images keep coming.
                vy_SetPixelClock(handle, int32_t(clocks.max));
                LoseIf([](auto...) { return false; });
                images.Take();
                ASSERT_NE(images.Take(kLongMs), 0u)
                    << sensorId << (isRepeat ? ", repeat of " : ", ") << part << "/" << kParts;
            }
        }
        // The handle is set to 0 as it is closed, so that nobody closes it a second time and the
        // next sensor starts afresh.
        EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        camera->Unplug();
    }
}

// It tells by itself, and only once, that an image is there or a capture has another state.
TEST_F(LostRequest, ToTheDriverAloneIsSentUntilThereIsAnAnswer)
{
    // The wait is given in steps of 10 ms, so 1000 of them are ten seconds.
    constexpr int32_t kTenSeconds = 1000;
    Start(world.Plug({.sensorId = 550}));
    // Even 1000 losses in a row must not use up the attempts, because the image is there and
    // nobody else would tell of it.
    for (const auto& [code, lost] :
         {std::pair{request::Completions, 20}, {request::Completions, 1000}, {request::CaptureEvents, 20}}) {
        Lose(code, lost);
        EXPECT_EQ(vy_FreezeVideo(handle, kTenSeconds), 0) << code << ", " << lost;
    }
}

// Live images were to start again by themselves, which must not disturb whoever wants another one now.
TEST_F(LostRequest, LeavesTimeToTheNextImage)
{
    constexpr int kRounds = 8;
    Start(world.PlugGigE({.sensorId = 550}));
    for (int round = 1; round <= kRounds; ++round) {
        camera->FramePeriod(std::chrono::milliseconds(5));
        ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        // The frames get slow after the live images have begun, so a restart that comes in between
        // would hold up the single image for long.
        camera->FramePeriod(std::chrono::milliseconds(400));
        std::atomic<bool> answers = false;
        // Loses nothing until the first timing request, and from then on all until answers is set.
        // The move thus breaks off midway and can't be undone at once.
        LoseIf([&, isOut = false](uint32_t code, auto) mutable {
            isOut |= code == request::CaptureTiming;
            return isOut && !answers;
        });
        EXPECT_NE(vy_SetImagePos(handle, 32 * round, 64), 0);
        // From 15 ms in the first round to 120 ms in the eighth, so the still comes at different
        // moments of the attempts to start again.
        std::this_thread::sleep_for(std::chrono::milliseconds(15 * round)); // the first attempt fails
        answers = true;
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        // The rule refers to answers, which ends with the round.
        LoseIf([](auto...) { return false; });
    }
}

// The sensor starts anew with each clock, and only then gets the rate.
TEST_F(LostRequest, LeavesTheFasterRateToAFasterClock)
{
    Start(world.Plug({.sensorId = 105}));
    const int32_t fast = vy_SetPixelClock(handle, VY_GET_PIXEL_CLOCK);
    VY_RANGE clocks{};
    ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_RANGE, &clocks, sizeof clocks), 0);
    int writes = 0;
    // Goes down to the lowest clock first, so that the way up is a real change, and loses one of
    // its writes. It gives back the rate that the camera ends up with, and leaves the number of
    // writes in writes.
    const auto rateOfFast = [&](int lost) { // which of the writes; 0: none
        EXPECT_EQ(vy_SetPixelClock(handle, static_cast<int32_t>(clocks.min)), 0);
        writes = 0;
        camera->Answer(request::CommandBuffer, [&](std::span<uint8_t>) {
            return ++writes == lost ? kStatusIoError : kStatusSuccess;
        });
        EXPECT_EQ(vy_SetPixelClock(handle, fast), 0);
        camera->Answer(request::CommandBuffer, nullptr);
        double fps = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &fps), 0);
        return fps;
    };
    // The run without a loss gives the rate to compare with and the number of writes that the loop
    // starts from.
    const double expected = rateOfFast(0);
    constexpr int kAfterStart = 2; // rate and exposure
    // Covers the start of the sensor and the two writes after it: with 12 writes these are 10, 11
    // and 12. The total is kept in last because each run counts writes anew.
    for (int lost = writes - kAfterStart, last = writes; lost <= last; ++lost)
        EXPECT_NEAR(rateOfFast(lost), expected, 0.01) << "write " << lost << " of " << last;
}

TEST_F(LostRequest, AboutTimeoutsLeavesTheTriggerOfAFile)
{
    Start(world.Plug({.sensorId = 105}));
    const std::string file = settings.Path() / "camera.ini";
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    // Goes on for as long as there is a request to lose. The first run that sends fewer than lost
    // has met no failure and ends the loop, so the number needn't be known beforehand.
    for (int lost = 1, sent = lost; sent >= lost; ++lost) {
        SCOPED_TRACE(lost);
        // Takes the trigger away, so that it can come back from the file alone.
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        sent = 0;
        camera->Answer(request::CaptureTiming,
                       [&](std::span<uint8_t>) { return ++sent == lost ? kStatusIoError : kStatusSuccess; });
        EXPECT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        camera->Answer(request::CaptureTiming, nullptr);
        // The flag for live images may be set beside the trigger and is left out of the
        // comparison.
        EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER) & ~VY_TRIGGER_ALLOW_LIVE,
                  VY_TRIGGER_SOFTWARE);
    }
}

TEST_F(LostRequest, AboutOutputsLeavesThemAsTheyWere)
{
    constexpr int32_t kBoth = 3, kSecondHigh = 2, kLongMs = 30000;
    constexpr uint16_t kLevels = 0x0F40, kDirections = 0x2F40, kPulses = 0x3440;
    Start(world.Plug({.sensorId = 550}));
    ASSERT_EQ(vy_SetIOMask(handle, kBoth), 0);
    // Different levels on the two pins, so that a mix-up or a lost level shows.
    ASSERT_EQ(vy_SetIO(handle, kSecondHigh), 0);
    const std::string file = settings.Path() / "camera.ini";
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);

    // Two ways in which the library has to bring the outputs back by itself: after a replug and
    // from a file. prepare takes them away, and set is the step during which messages get lost.
    const struct
    {
        const char* name;
        std::function<void()> prepare, set;
    } ways[]{{"cable",
              [&] {
                  camera->Unplug();
                  ASSERT_EQ(removed.Take(kLongMs), 1u);
              },
              [&] {
                  camera->Replug();
                  ASSERT_EQ(again.Take(kLongMs), 1u);
              }},
             {"file", [&] { ASSERT_EQ(vy_SetIO(handle, 0) + vy_SetIOMask(handle, 0), 0); },
              [&] { EXPECT_EQ(vy_LoadParameters(handle, file.c_str()), 0); }}};
    for (const auto& way : ways) {
        SCOPED_TRACE(way.name);
        // Gives back the messages about outputs in the order they were sent. lost counts from 1,
        // and 0 loses none.
        const auto run = [&](size_t lost) { // that one of these messages, and its repetition
            way.prepare();
            std::vector<uint16_t> messages;
            camera->Answer(request::SendMessage, [&](std::span<uint8_t> bytes) -> uint32_t {
                const uint16_t message = MessageOf(bytes);
                // Others go to the camera without being counted, or they would shift the numbers.
                if (message != kLevels && message != kDirections && message != kPulses)
                    return kStatusPending;
                messages.push_back(message);
                // The repetition follows right behind, so with lost = 3 messages 3 and 4 fail and
                // the first write is really gone.
                const bool isLost = lost > 0 && (messages.size() == lost || messages.size() == lost + 1);
                return isLost ? kStatusIoError : kStatusPending;
            });
            way.set();
            camera->Answer(request::SendMessage, nullptr);
            return messages;
        };
        run(0); // the first may find another state than the others
        // This row is the measure for the runs with losses: each of its messages is lost once.
        const std::vector<uint16_t> sent = run(0);
        EXPECT_FALSE(sent.empty());
        for (size_t i = 0; i < sent.size(); ++i) {
            SCOPED_TRACE(testing::Message() << "message " << std::hex << sent[i]);
            const std::vector<uint16_t> sentAgain = run(i + 1);
            // Whatever was lost, both pins are outputs again and the second one is high.
            EXPECT_EQ(vy_SetIOMask(handle, VY_GET_IO_MASK), kBoth);
            EXPECT_EQ(vy_SetIO(handle, VY_GET_IO), kSecondHigh);
            // Two more than without a loss: the message and its repetition both fail, and a third
            // one gets through.
            if (sent[i] == kPulses)
                EXPECT_EQ(std::ranges::count(sentAgain, kPulses), std::ranges::count(sent, kPulses) + 2)
                    << "the repetition, and once more";
        }
    }
}

// Settings that live images refuse would be told as loaded.
TEST_F(LostRequest, ToStopLeavesNoSettingOfAFileBehind)
{
    Start(world.Plug({.sensorId = 551}));
    const std::string file = settings.Path() / "camera.ini";
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // Live images can't be stopped at all now, so the load has to fail as a whole.
    Lose(request::CaptureState, kEach);
    EXPECT_EQ(vy_LoadParameters(handle, file.c_str()), VY_ERROR_IO);
    // Replaces the handler from above and loses one request. Now the load succeeds, brings the
    // colour mode of the file and lets the live images go on.
    Lose(request::CaptureState);
    EXPECT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), VY_CM_SENSOR_RAW8);
    EXPECT_TRUE(IsLive());
}

TEST_F(LostRequest, OfAnOpenIsSentAgain)
{
    // Set by hand, because the handlers are needed before there is an open camera.
    camera = &world.PlugGigE({.sensorId = 550, .serial = "4711"});
    Lose(request::InUse);
    // Asked of the world and not of the camera. It fails once and then takes itself away.
    world.Answer(request::DeviceConfiguration, [this](std::span<uint8_t>) {
        world.Answer(request::DeviceConfiguration, nullptr);
        return kStatusIoError;
    });
    OpenFirst();
    EXPECT_TRUE(camera->InUse()) << "others would take it for free";
    VY_BOARD_INFO info{};
    ASSERT_EQ(vy_GetCameraInfo(handle, &info), 0);
    // The serial number shows that the lost configuration was read after all.
    EXPECT_STREQ(info.serial, "4711");
}

TEST_F(LostRequest, ForTheDriversOwnEventIsSentAgainAtTheReturn)
{
    constexpr uint32_t kDriverEvent = 20;
    constexpr int32_t kLongMs = 30000;
    Start(world.Plug({.sensorId = 550}));
    ASSERT_EQ(vy_EnableEvent(handle, kDriverEvent), 0);
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
    camera->Unplug();
    ASSERT_EQ(removed.Take(kLongMs), 1u);
    std::atomic<int> sent = 0;
    // Installed while the camera is away, so that it meets the first request after the return.
    camera->Answer(request::EventConfiguration,
                   [&](std::span<uint8_t>) { return ++sent == 1 ? kStatusIoError : kStatusSuccess; });
    camera->Replug();
    ASSERT_EQ(again.Take(kLongMs), 1u);
    // One lost and one repeated. More would mean that the event is configured again without need.
    EXPECT_EQ(sent, 2);
    camera->Answer(request::EventConfiguration, nullptr);
}

using LostZentRequest = OpenZentCamera;

TEST_F(LostZentRequest, LeavesTriggerAndFlashToTheCamera)
{
    const auto debounces = [&] { return Ask(vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_MODES); };
    // The modes of an undisturbed open are what the second one is compared with. If there were
    // none, equality would say nothing.
    const uint32_t all = debounces();
    ASSERT_NE(all, 0u);
    // Closed, so that the next open asks the camera for its abilities anew, this time with one
    // failing call.
    Close();
    sdk.Fail("EnumerationNode_GetCurrentEntry");
    OpenFirst();
    // Shows that the failure did strike. Otherwise the test would pass without having tested
    // anything.
    EXPECT_EQ(sdk.Failures(), 1u);
    EXPECT_EQ(debounces(), all);
}

TEST_F(LostZentRequest, LeavesTheStill)
{
    uint32_t lost = 0;
    for (const char* const function : {"CommandNode_Execute", "BooleanNode_SetValue"}) { // start and settings
        SCOPED_TRACE(function);
        // The width is 64 in the first round and 128 in the second, so there are new settings to
        // write before each image.
        ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, lost == 0 ? 64 : 128, 64), 0);
        sdk.Fail(function);
        EXPECT_EQ(TakeImage(), 0);
        // The count goes on over both rounds, 1 and then 2, which shows that each function was
        // called and failed once.
        EXPECT_EQ(sdk.Failures(), ++lost);
    }
}

}
