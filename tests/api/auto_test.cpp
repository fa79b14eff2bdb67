// Automatic exposure, gain and white balance on what a simulated camera sees.
#include "drivers/zent_sdk/simulation.h"
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/eventually.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <semaphore>
#include <utility>
#include <vector>

namespace {

using namespace std::chrono_literals;

constexpr int32_t kNotSupported = 155, kInvalidParameter = 125, kBadPointer = 123;
constexpr uint32_t kReached = 2, kOff = 4; // what VY_AUTO_INFO tells as status

// Images are taken one by one, so each shows all that the one before has changed, however slow the machine.
struct Automatic : CameraTest
{
    // A test that needs wider images sets this before Watch, which takes the area and the memory
    // from it.
    int32_t columns = 320; // some sensors have no image as narrow
    const int32_t lines = 240;
    Memory memory;

    // ChangeCamera uses the overload with an id, so a camera plugged in later starts with the same
    // settings as the first.
    void SetUp() override { SetUp(551); }
    void SetUp(uint16_t sensorId)
    {
        Open(world.Plug({.sensorId = sensorId}));
        camera->Noise(0.6 / 100); // as real sensors have it
        ASSERT_EQ(vy_SetColorMode(handle, VY_SET_CM_RGB24), 0);
        // With nothing skipped, each image counts for the control, which keeps the number of
        // images in the tests small and exact.
        Set(VY_AUTO_SET_SKIP, 0);
        Set(VY_AUTO_SET_WB_SKIP, 0);
    }

    // Closes the handle before the camera is unplugged. The settings of the old camera are gone
    // afterwards, so a test has to call Watch again before it takes images.
    void ChangeCamera(uint16_t sensorId)
    {
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        camera->Unplug();
        SetUp(sensorId);
    }

    void Watch(sim::Pattern pattern)
    {
        camera->FramePeriod(100us);
        camera->Pattern(pattern);
        Prepare();
    }

    // Sets the area, the frame rate and a fresh memory. It leaves the pattern alone, so the test
    // with another kind of camera can use it too.
    void Prepare()
    {
        VY_RECT area{0, 0, columns, lines};
        ASSERT_EQ(vy_AOI(handle, VY_AOI_SET, &area, sizeof area), 0);
        // These belong to the fixture and must have the new size before Allocate is called.
        width = columns;
        height = lines;
        // At 10 images per second an exposure can grow to almost 100 ms.
        ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0); // leaves room for the exposure
        memory = Allocate(24);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    }

    void TakeImages(int count = 1)
    {
        // The library counts this time in steps of 10 ms, so 3000 are 30 seconds.
        constexpr int32_t kHalfAMinute = 3000; // in 10 ms
        for (int i = 0; i < count; ++i)
            ASSERT_EQ(vy_FreezeVideo(handle, kHalfAMinute), 0);
    }

    // How many images it takes until the condition holds; -1 when it doesn't come true.
    int ImagesUntil(auto condition)
    {
        // Asks before the first image, so a condition that already holds gives 0. A failed
        // expectation ends the loop as well, since 300 more images would only take time.
        for (int images = 0; images < 300 && !HasFailure(); ++images) {
            if (condition())
                return images;
            TakeImages();
        }
        return -1;
    }

    bool Becomes(auto condition) { return ImagesUntil(condition) >= 0; }

    // The control is switched on before its helper, because the frame rate is refused as long as
    // the exposure isn't automatic. Where a test passes the same command for both, the second call
    // repeats the first.
    void ControlOnce(uint8_t light, int32_t control, int32_t helper)
    {
        camera->Pattern(sim::Wall(light, light, light));
        Set(VY_AUTO_SET_ONCE, 1);
        Set(control, 1);
        Set(helper, 1);
        // Run once, the control switches itself off at the end, and the status tells it.
        ASSERT_TRUE(Becomes([&] { return Info().status == kOff; }));
        // The last change shows only in an image taken after it.
        TakeImages();
    }

    // By the gains, until it ends.
    void BalanceOnce(double tolerance)
    {
        // Chosen before the balance is switched on, so that it ends by itself; its mode then reads
        // 0.
        Set(VY_AUTO_SET_WB_ONCE, 1);
        Set(VY_AUTO_SET_WB, VY_WB_KIND_GAINS);
        ASSERT_TRUE(Becomes([&] { return Get(VY_AUTO_GET_WB) == 0; }));
        const auto [blue, green, red] = Color();
        EXPECT_NEAR(blue, green, tolerance);
        EXPECT_NEAR(red, green, tolerance);
    }

    // From room to room at once. The pictures end at the reference or at a limit, get there without a flash
    // of black or white, and rest.
    void PlayRooms(const std::vector<uint8_t>& lights, auto shine)
    {
        const auto brightness = [&] { return Color()[1]; };
        for (const uint8_t light : lights) {
            SCOPED_TRACE(testing::Message() << "light " << int(light));
            shine(light);
            bool wasNear = false;
            for (int images = 0; images < 35; ++images) {
                TakeImages();
                // Black and white are allowed until a picture has come within 30 of the reference,
                // that is 98 to 158. The flag is updated after the check, so the first pictures in
                // a new room, still made for the old one, do no harm.
                EXPECT_FALSE(wasNear && (brightness() < 15 || brightness() > 240)) << "image " << images;
                wasNear = wasNear || std::abs(brightness() - 128) < 30;
            }
            const int last = brightness();
            const double exposure = Exposure();
            // A control that rests at its limit also tells that it has reached its end, so this
            // holds in the darkest rooms too.
            EXPECT_EQ(Info().status, kReached);
            // In weaker light the limits may lie below the reference, and only the rest afterwards
            // is checked.
            if (light >= 20)
                EXPECT_NEAR(last, 128, 5);
            TakeImages(4);
            EXPECT_NEAR(brightness(), last, 1);
            // The exposure must be exactly the same, while the brightness may differ by 1 for the
            // noise.
            EXPECT_EQ(Exposure(), exposure);
        }
    }

    // Blue, green and red in the middle of the last image; the mean of some pixels has no noise.
    std::array<int, 3> Color() const
    {
        constexpr int kSide = 16;
        std::array<int, 3> color{};
        for (int i = 0; i < kSide * kSide; ++i) {
            const int x = columns / 2 + i % kSide, y = lines / 2 + i / kSide;
            // A char may be signed, so 200 would count as -56 without the conversion.
            for (int c = 0; c < 3; ++c)
                color[c] += uint8_t(memory.address[y * memory.pitch + 3 * x + c]);
        }
        for (int& sum : color)
            sum /= kSide * kSide;
        return color;
    }

    // Hides the Tell of CameraTest, which is why tests that need that one name its class. The
    // library takes both values by address; what it may write there is dropped.
    int32_t Tell(int32_t command, double value, double other = 0)
    {
        return vy_SetAutoParameter(handle, command, &value, &other);
    }

    void Set(int32_t command, double value, double other = 0)
    {
        EXPECT_EQ(Tell(command, value, other), 0) << std::hex << command;
    }

    double Get(int32_t command)
    {
        // Neither 0 nor 1, so a call that writes nothing isn't taken for a switch that is off or
        // on.
        double value = -99, other = -99;
        EXPECT_EQ(vy_SetAutoParameter(handle, command, &value, &other), 0) << std::hex << command;
        return value;
    }

    VY_AUTO_INFO Info()
    {
        VY_AUTO_INFO info{};
        vy_GetAutoInfo(handle, &info); // the camera has no functions of its own to tell
        return info;
    }

    int32_t Gain() { return vy_SetHardwareGain(handle, VY_GET_GAIN, 0, 0, 0); }

    double Exposure()
    {
        double ms = 0;
        EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_GET, &ms, sizeof ms), 0);
        return ms;
    }

    void Expose(double ms) { EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &ms, sizeof ms), 0); }

    // The status alone is also reached at a limit, so the deviation has to be small as well.
    bool IsAtReference() { return Info().status == kReached && std::abs(Info().deviation) <= 2; }
};

TEST_F(Automatic, ExposureReachesTheReference)
{
    Watch(sim::Wall(120, 120, 120));
    // Far too long for this wall, so the control has to come down, and a result below 45 ms shows
    // that it did.
    Expose(60);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    ASSERT_TRUE(Becomes([&] { return IsAtReference(); }));
    EXPECT_NEAR(Color()[1], 128, 3);
    EXPECT_LT(Exposure(), 45);
    EXPECT_EQ(Gain(), 0);

    Set(VY_AUTO_SET_REFERENCE, 60);
    // Until an image has been judged by the new reference, the status still speaks of the old one
    // and the wait would end at once.
    TakeImages();
    ASSERT_TRUE(Becomes([&] { return IsAtReference(); }));
    EXPECT_NEAR(Color()[1], 60, 3);
}

// Both reach the same sensor: one from the capture thread, one from its own. ThreadSanitizer sees most here.
TEST_F(Automatic, ControlsWorkBesideAProgramThatNeverPauses)
{
    Watch(sim::Flat(90, 90, 90)); // stays too dark: the exposure grows step by step
    Expose(1);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // A limit in real time, because live images come at their own pace and can't be counted as in
    // the other tests.
    const auto end = std::chrono::steady_clock::now() + 60s;
    // Goes on until the control has brought the exposure from 1 to 50 ms, while this thread
    // changes the red gain between 0 and 1 with each new image.
    for (int32_t seen = 0, images = 0; Exposure() < 50; seen = images) {
        ASSERT_LT(std::chrono::steady_clock::now(), end);
        ASSERT_EQ(vy_GetVsyncCount(handle, &images, nullptr), 0);
        if (images != seen) // not more often: a change may cost the image that is on its way
            ASSERT_EQ(vy_SetHardwareGain(handle, VY_KEEP, images % 2, VY_KEEP, VY_KEEP), 0);
    }
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
}

TEST_F(Automatic, ExposureOnceEndsAfterFourGoodImages)
{
    // Registered before the control starts, so an early event would be counted too.
    RegisteredEvent done(handle, VY_EV_BRIGHTNESS_DONE);
    Watch(sim::Flat(128, 128, 128));
    Set(VY_AUTO_SET_ONCE, 1);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    // The picture is at the reference from the start, so exactly four images are taken before the
    // control ends.
    EXPECT_EQ(ImagesUntil([&] { return Get(VY_AUTO_GET_EXPOSURE) == 0; }), 4);
    EXPECT_EQ(Info().status, kOff);
    EXPECT_EQ(Info().regulated, 2u) << "no longer the exposure";
    EXPECT_EQ(Get(VY_AUTO_GET_ONCE), 0);
    TakeImages(5);
    // Five more images have passed since the end, and the event must still have come only once.
    EXPECT_EQ(done.TakeAll(1), 1u);
}

TEST_F(Automatic, SkippedImagesChangeNothing)
{
    Watch(sim::Wall(120, 120, 120));
    Expose(10);
    Set(VY_AUTO_SET_SKIP, 4);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    // Four images are skipped and the fifth changes the exposure. The exposure before is taken
    // anew in each round, so the second one counts from the change that ended the first.
    for (int round = 0; round < 2; ++round)
        EXPECT_EQ(ImagesUntil([&, before = Exposure()] { return Exposure() != before; }), 5);

    // At speed 0 the control may stay on but moves nothing.
    Set(VY_AUTO_SET_SPEED, 0);
    const double held = Exposure();
    TakeImages(6);
    EXPECT_EQ(Exposure(), held);
}

TEST_F(Automatic, InTheDarkTheLongestExposureComesBeforeTheGain)
{
    Watch(sim::Wall(12, 12, 12));
    double longest = 0;
    // The longest exposure depends on the frame rate that Watch has set, so it is asked and not
    // written down.
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_MAX, &longest, sizeof longest), 0);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    Set(VY_AUTO_SET_GAIN, 1);
    // Checked before each image, not just at the end: a gain above 0 is allowed only with the
    // exposure within 0.1 ms of its longest.
    const auto isSettledInOrder = [&] {
        EXPECT_TRUE(Gain() == 0 || Exposure() > longest - 0.1) << Gain() << " at " << Exposure() << " ms";
        return IsAtReference();
    };
    ASSERT_TRUE(Becomes(isSettledInOrder));
    EXPECT_GT(Gain(), 0);

    camera->Pattern(sim::Wall(200, 200, 200));
    // One image in the new light, since the status before it still belongs to the dark.
    TakeImages();
    ASSERT_TRUE(Becomes(isSettledInOrder));
    // Back in bright light the order is reversed: first the gain goes down to 0, then the exposure
    // gets shorter.
    EXPECT_EQ(Gain(), 0);
    EXPECT_LT(Exposure(), longest);
}

TEST_F(Automatic, ExposureAndGainStayBelowTheirLimits)
{
    Watch(sim::Wall(3, 3, 3));
    // The limits come before the switches, because the limit of the exposure is refused while the
    // control runs, as the attempt with 60 shows.
    Set(VY_AUTO_SET_EXPOSURE_MAX, 50);
    Set(VY_AUTO_SET_GAIN_MAX, 20);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    Set(VY_AUTO_SET_GAIN, 1);
    EXPECT_EQ(Tell(VY_AUTO_SET_EXPOSURE_MAX, 60), -1) << "not while it runs";
    // This wall is too dark for both limits together, so the status means the end at the limits
    // and not the reference.
    ASSERT_TRUE(Becomes([&] { return Info().status == kReached; }));
    TakeImages(10);
    EXPECT_NEAR(Exposure(), 50, 0.1);
    EXPECT_EQ(Gain(), 20);
}

TEST_F(Automatic, EveryRoomIsReachedWithoutAFlash)
{
    for (const int32_t helper : {VY_AUTO_SET_GAIN, VY_AUTO_SET_RATE}) {
        SCOPED_TRACE(helper == VY_AUTO_SET_GAIN ? "with gain" : "with frame rate");
        Watch(sim::Wall(120, 120, 120));
        Set(VY_AUTO_SET_EXPOSURE, 1);
        Set(helper, 1);
        // The jumps go both ways and through complete darkness, where no setting helps, so the
        // control has to come back from its farthest limits.
        PlayRooms({120, 3, 120, 0, 250, 20, 250},
                  [&](uint8_t light) { camera->Pattern(sim::Wall(light, light, light)); });
        // Only the helper is switched off, so the next one finds the exposure running and can be
        // switched on beside it.
        Set(helper, 0);
    }
}

TEST_F(Automatic, EveryRoomIsReachedByGenicamCameras)
{
    // SetUp has opened a camera that isn't wanted here. It has to go before OpenFirst, so that
    // only the other kind is left to be found.
    ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
    camera->Unplug();
    zent_sim::World sdk;
    uint32_t on = 1;
    // Set before the camera is plugged in and opened.
    ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_ZENT_ONCE, &on, sizeof on), 0);
    zent_sim::Camera& zent = sdk.Plug({});
    zent.FramePeriod(100us);
    OpenFirst();
    ASSERT_EQ(vy_SetColorMode(handle, VY_SET_CM_RGB24), 0);
    Prepare();
    // SetUp has done this for the camera that is gone; the new one starts with its own value.
    Set(VY_AUTO_SET_SKIP, 0);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    Set(VY_AUTO_SET_RATE, 1);
    PlayRooms({120, 20, 250}, [&](uint8_t light) { zent.Show(zent_sim::Wall(light, light, light)); });
    // Closed by hand, because the simulated world is a local variable and would be gone before the
    // fixture cleans up.
    EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
}

TEST_F(Automatic, OnceEndsAtTheReferenceOrAsNearAsTheStepsAllow)
{
    struct Case
    {
        const char* what;
        int32_t control, helper;
        uint8_t before, light; // of the run before, and of this one
    };
    for (const Case& c : {Case{"frame rate", VY_AUTO_SET_EXPOSURE, VY_AUTO_SET_RATE, 120, 250},
                          Case{"frame rate in the dark", VY_AUTO_SET_EXPOSURE, VY_AUTO_SET_RATE, 250, 20},
                          Case{"gain after the dark", VY_AUTO_SET_GAIN, VY_AUTO_SET_GAIN, 2, 116},
                          Case{"gain without a close step", VY_AUTO_SET_GAIN, VY_AUTO_SET_GAIN, 140, 136}}) {
        SCOPED_TRACE(c.what);
        Watch(sim::Scene);
        // With the gain alone in control, the exposure is fixed so that both lights of the case
        // can be balanced by the gain.
        if (c.control == VY_AUTO_SET_GAIN)
            Expose(8.8);
        // The first run only sets the starting point. The second begins where it ended, so that a
        // control which keeps something from the run before shows it.
        for (const uint8_t light : {c.before, c.light})
            ControlOnce(light, c.control, c.helper);
        EXPECT_NEAR(Color()[1], 128, 8);
    }
}

TEST_F(Automatic, OnceWithTheFrameRateKeepsWhatItHasReached)
{
    constexpr uint8_t kDark = 2;
    constexpr double kMaximum = 30; // ms; doesn't count while the frame rate follows
    Watch(sim::Scene);
    Set(VY_AUTO_SET_EXPOSURE_MAX, kMaximum);
    ControlOnce(kDark, VY_AUTO_SET_EXPOSURE, VY_AUTO_SET_RATE);
    // More than 300 ms although the maximum is 30: the frame rate has made room, and the end of
    // the run must not take this back.
    EXPECT_GT(Exposure(), 10 * kMaximum);
}

TEST_F(Automatic, OnceComesAsCloseAtALowSpeed)
{
    constexpr uint16_t mt9d001 = 7;
    ChangeCamera(mt9d001);
    Watch(sim::Scene);
    Expose(8.3);
    // At speed 1 each image brings only a small part of the way, so the control must not stop
    // because a single change is small.
    Set(VY_AUTO_SET_SPEED, 1);
    for (const uint8_t light : {150, 137, 120}) {
        // The gain is the control and its own helper here, as the fixed exposure leaves nothing
        // else to move.
        ControlOnce(light, VY_AUTO_SET_GAIN, VY_AUTO_SET_GAIN);
        EXPECT_NEAR(Color()[1], 128, 8);
    }
}

// Their gains have steps of up to 16 %, and several have the same factor.
TEST_F(Automatic, GainWithCoarseStepsRests)
{
    constexpr uint16_t mt9m131 = 21, mt9d131 = 23, mt9v022 = 19;
    for (const uint16_t sensorId : {mt9m131, mt9d131, mt9v022}) {
        SCOPED_TRACE(testing::Message() << "sensor " << sensorId);
        ChangeCamera(sensorId);
        Watch(sim::Wall(120, 120, 120));
        Expose(30);
        Set(VY_AUTO_SET_GAIN, 1);
        for (const uint8_t light : {105, 178, 116, 51, 131, 98, 198, 91, 165, 111, 185}) {
            SCOPED_TRACE(testing::Message() << "light " << int(light));
            camera->Pattern(sim::Wall(light, light, light));
            TakeImages(40);
            const int brightness = Color()[1], gain = Gain();
            // At 0 or 100 the gain has come to its end, and the brightness says nothing about the
            // choice of the step. In between, a step of 16 % is about 20 at a brightness of 128,
            // so the nearer of two lies within about 10.
            if (gain > 0 && gain < 100)
                EXPECT_NEAR(brightness, 128, 11);
            for (int image = 0; image < 6; ++image) {
                TakeImages();
                // The same setting is wanted, not only the same brightness: a change between two
                // settings with equal factors would not be rest.
                EXPECT_EQ(Gain(), gain);
            }
        }
    }
}

TEST_F(Automatic, GainRestsInTheDarkAtEachLimit)
{
    constexpr uint16_t mt9m131 = 21, mt9v022 = 19, imx249 = 551;
    for (const uint16_t sensorId : {mt9m131, mt9v022, imx249}) {
        ChangeCamera(sensorId);
        Watch(sim::Wall(1, 1, 1));
        // Settings with the same factor are equally good in the dark. So the factor is compared
        // with that of the limit, and the setting itself must only not be above it.
        const auto factor = [&](int32_t gain) { return vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_OF, gain); };
        for (const int limit : {47, 23, 58, 99, 100}) {
            SCOPED_TRACE(testing::Message() << "sensor " << sensorId << ", limit " << limit);
            // The run before has ended by itself, so the new limit is set while the control is
            // off. After 47 comes 23, which also asks the gain to come down.
            Set(VY_AUTO_SET_GAIN_MAX, limit);
            Set(VY_AUTO_SET_ONCE, 1);
            Set(VY_AUTO_SET_GAIN, 1);
            EXPECT_TRUE(Becomes([&] { return Info().status == kOff; }));
            EXPECT_EQ(factor(Gain()), factor(limit));
            EXPECT_LE(Gain(), limit);
        }
    }
}

// What its steps came to in one light tells nothing of the next. They are up to 23 % apart.
TEST_F(Automatic, GainRestsAtTheNearestStepInEachLight)
{
    constexpr uint16_t mt9j001 = 62;
    ChangeCamera(mt9j001);
    columns = 448;
    Watch(sim::Wall(120, 120, 120));
    Expose(70);
    Set(VY_AUTO_SET_GAIN, 1);
    uint32_t random = 7;
    for (int change = 0; change < 100; ++change) {
        // A simple generator with a fixed start, so each run of the test sees the same lights.
        // Unsigned numbers wrap without harm.
        random = random * 1103515245 + 12345;
        // The upper bits give 0 to 179, so lights range from 60 to 239. The first is 192: the
        // shifted number is 52332, which leaves 132 when divided by 180.
        const auto light = uint8_t(60 + (random >> 16) % 180);
        camera->Pattern(sim::Wall(light, light, light));
        TakeImages(40);
        // Steps of 23 % are about 29 apart at 128, so the nearest one is at most some 15 away. At
        // the ends of the range there may be no nearer step.
        if (const int gain = Gain(); gain > 0 && gain < 100)
            EXPECT_NEAR(Color()[1], 128, 16) << "light " << int(light);
    }
}

// Neither white pictures nor dark ones tell that the next step is no better.
TEST_F(Automatic, GainComesDownAfterALampHasFlickeredAsItCameOn)
{
    constexpr uint16_t mt9j001 = 62;
    ChangeCamera(mt9j001);
    columns = 448;
    Watch(sim::Wall(0, 0, 0));
    Expose(70);
    Set(VY_AUTO_SET_GAIN, 1);
    // In complete darkness the gain grows, which makes the first pictures under the lamp too
    // bright.
    TakeImages(20);
    // The lamp shows for two images, is dark for one and then stays. The single dark image must
    // not keep the gain from coming down in the forty that follow.
    for (const auto& [light, images] : {std::pair{60, 2}, {0, 1}, {60, 40}}) {
        camera->Pattern(sim::Wall(light, light, light));
        TakeImages(images);
    }
    EXPECT_NEAR(Color()[1], 128, 16);
    EXPECT_EQ(Info().status, kReached);
}

TEST_F(Automatic, TheGainTakesOverWhenANewPixelClockShortensTheExposure)
{
    Watch(sim::Wall(30, 30, 30));
    Set(VY_AUTO_SET_EXPOSURE, 1);
    Set(VY_AUTO_SET_GAIN, 1);
    ASSERT_TRUE(Becomes([&] { return IsAtReference(); }));
    uint32_t mhz = 118;
    double longest = 0;
    ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_SET, &mhz, sizeof mhz), 0);
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_MAX, &longest, sizeof longest), 0);
    // Makes sure that the new clock really leaves less time than before, for otherwise the gain
    // would have nothing to take over.
    ASSERT_LT(longest, 50);
    TakeImages();
    // The exposure can't give the brightness any more, so only a higher gain brings the picture
    // back near 128.
    EXPECT_TRUE(Becomes([&] { return Color()[1] > 120; }));
    // The control's own limit follows the clock although nobody has set it.
    EXPECT_EQ(Get(VY_AUTO_GET_EXPOSURE_MAX), longest);
}

TEST_F(Automatic, PlanesAreMeasuredWhereTheyLieAlsoWithAbsolutePositions)
{
    Watch(sim::Wall(120, 120, 120));
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_RGB8_PLANAR), 0);
    // The flags place the image at 400, 300 in the memory, while the part to be measured is told
    // in sensor coordinates. Within the image it begins at 20, 20.
    VY_RECT area{400 | VY_AOI_ABSOLUTE, 300 | VY_AOI_ABSOLUTE, columns, lines}, part{420, 320, 100, 100};
    // With absolute positions the memory has to reach to the far corner of the area: 720 x 540
    // here.
    width = 400 + columns;
    height = 300 + lines;
    memory = Allocate(24);
    memory.Fill(0);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_AOI(handle, VY_AOI_SET, &area, sizeof area), 0);
    ASSERT_EQ(vy_AOI(handle, VY_AOI_SET_BRIGHTNESS, &part, sizeof part), 0);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    ASSERT_TRUE(Becomes([&] { return IsAtReference(); }));
    // The planes follow each other from the start of the memory, each 320 * 240 = 76800 bytes, in
    // spite of the absolute position. So this byte is in the second plane, 15 lines down.
    EXPECT_NEAR(uint8_t(memory.address[columns * lines + 5000]), 128, 12) << "in the green plane";

    memory.Fill(0);
    for (int plane = 0; plane < 3; ++plane) // bright down to the middle of that part
        std::memset(memory.address + plane * columns * lines, 254, 70 * columns);
    uint32_t contrast = 4;
    VY_MEASURE measure{.area = 0, .value = 0, .rect = part};
    ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SET_ALGORITHM, &contrast, sizeof contrast), 0);
    ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SET_AREA, &measure, sizeof measure), 0);
    ASSERT_EQ(vy_Measure(handle, VY_MEASURE_SHARPNESS, &measure, sizeof measure), 0);
    EXPECT_NEAR(measure.value, 127, 3);
}

TEST_F(Automatic, FrameRateFollowsTheExposure)
{
    const auto rate = [&] {
        double fps = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &fps), 0);
        return fps;
    };
    Watch(sim::Wall(120, 120, 120));
    Set(VY_AUTO_SET_EXPOSURE, 1);
    Set(VY_AUTO_SET_RATE, 1);
    for (const uint8_t light : {120, 20}) {
        camera->Pattern(sim::Wall(light, light, light));
        // Takes one image in the new light before asking, as the status would otherwise still be
        // that of the light before.
        TakeImages();
        ASSERT_TRUE(Becomes([&] { return IsAtReference(); }));
        // A frame lasts 1000 / rate milliseconds, which should be just as long as the exposure
        // needs.
        EXPECT_NEAR(1000 / rate(), Exposure(), 2) << "ms";
    }
    // In the weak light the rate has fallen below the 10 that Prepare has set, so it isn't only
    // ever raised.
    EXPECT_LT(rate(), 10);
}

// These sensors hold the capture while their rate changes, here on the thread that brings the images.
TEST_F(Automatic, LiveImagesGoOnWhileTheFrameRateFollowsTheExposure)
{
    constexpr int kLongMs = 5000;
    constexpr uint16_t mt9p001 = 12, mt9v022 = 19, mt9m001 = 41, national9628 = 2;
    for (const uint16_t sensorId : {mt9p001, mt9v022, mt9m001, national9628}) {
        SCOPED_TRACE(testing::Message() << "sensor " << sensorId);
        ChangeCamera(sensorId);
        Watch(sim::Wall(250, 250, 250)); // far from the slowest rate
        Set(VY_AUTO_SET_EXPOSURE, 1);
        Set(VY_AUTO_SET_RATE, 1);
        RegisteredEvent images(handle, VY_EV_IMAGE);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        // Flash and trigger delay are set while images come, so the change of the rate has more to
        // keep in order.
        ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_HIGH), 0);
        ASSERT_EQ(vy_SetTriggerDelay(handle, 200), 0);

        const auto rate = [&] {
            double fps = 0;
            EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &fps), 0);
            return fps;
        };
        const double before = rate();
        camera->Pattern(sim::Wall(5, 5, 5));
        // Each wait must bring an image until the rate changes; a capture that stands still ends
        // the test after five seconds.
        while (rate() == before)
            ASSERT_NE(images.Take(kLongMs), 0u);
        // Takes the events that are there already, so the next one must come from an image after
        // the change.
        images.Take();
        EXPECT_NE(images.Take(kLongMs), 0u);
    }
}

// Each change of this sensor's exposure takes some images' time, and they still show the exposure before.
TEST_F(Automatic, LiveImagesFromBeforeAChangeDontCount)
{
    constexpr uint16_t national9628 = 2;
    constexpr int kToRest = 30;
    ChangeCamera(national9628);
    Watch(sim::Wall(250, 250, 250));
    camera->FramePeriod(10ms);
    // At 50 images per second an exposure can last up to about 20 ms.
    ASSERT_EQ(vy_SetFrameRate(handle, 50, nullptr), 0);
    Expose(1);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    RegisteredEvent images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    double exposure = 0;
    // Counts the images since the last change or the last wrong brightness. Thirty in a row mean
    // rest, and 3000 altogether are the limit for a control that swings to and fro.
    for (int sinceChange = 0, all = 0; sinceChange < kToRest; ++sinceChange, ++all) {
        ASSERT_LT(all, 3000) << "it rests";
        ASSERT_NE(images.Take(30000), 0u);
        const double now = Exposure();
        // The exchange stands first, so the latest exposure is kept in any case, also when the
        // brightness isn't looked at.
        if (std::exchange(exposure, now) != now || std::abs(Color()[1] - 128) > 5)
            sinceChange = 0;
    }
}

// Its images wait for it, and it handles them one by one.
class SlowProgram
{
public:
    // The library is given the address of this object as the context of its calls, so the object
    // can't be copied and has to outlive the registration.
    explicit SlowProgram(uint32_t camera) : m_camera(camera)
    {
        EXPECT_EQ(vy_Callback(camera, VY_CALLBACK_ADD, &m_callback, sizeof m_callback), 0);
    }
    ~SlowProgram()
    {
        // The flag comes first: an image released before it could be followed by another that
        // waits again, and the stop would then wait for that one. Only when the capture has ended
        // is the function removed, so nobody calls into a destroyed object.
        m_isSlow = false;
        m_next.release();
        EXPECT_EQ(vy_StopLiveVideo(m_camera, VY_WAIT), 0);
        EXPECT_EQ(vy_Callback(m_camera, VY_CALLBACK_REMOVE, &m_callback.id, sizeof m_callback.id), 0);
    }
    SlowProgram(const SlowProgram&) = delete;

    // Returns while the first image is held in Handle, before the library goes on with it.
    void WaitForFirst() { m_arrived.acquire(); }

    void HandleOne() // and all that the library does with it
    {
        // Lets the held image go and waits until the next one is held. As images are handled one
        // after the other, the library has finished with the first by then.
        m_next.release();
        m_arrived.acquire();
    }

private:
    static uint32_t Handle(void* context, const void*, void*)
    {
        auto& self = *static_cast<SlowProgram*>(context);
        if (self.m_isSlow) {
            // On the library's thread: tells that an image is here and then holds it until the
            // test asks for it.
            self.m_arrived.release();
            self.m_next.acquire();
        }
        return 0;
    }

    const uint32_t m_camera;
    // Atomic, as the destructor clears it while the library's thread may be reading it.
    std::atomic<bool> m_isSlow = true;
    std::counting_semaphore<> m_arrived{0}, m_next{0};
    VY_CALLBACK m_callback{1, &Handle, this, 0};
};

TEST_F(Automatic, OnlyAChangeLeavesTheImagesOutThatWait)
{
    constexpr int kSkipped = 4, kWaiting = 8;
    Watch(sim::Wall(120, 120, 120));
    Expose(10);
    Set(VY_AUTO_SET_SKIP, kSkipped);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    SlowProgram program(handle);
    const uint32_t before = camera->Delivered();
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    program.WaitForFirst();

    // Hands images on one at a time until the exposure differs, and stops after 300 if it never
    // does. The result includes the image that made the change.
    const auto imagesToNextChange = [&] {
        const double exposure = Exposure();
        int images = 0;
        while (Exposure() == exposure && images < 300) {
            program.HandleOne();
            ++images;
        }
        return images;
    };
    // More than 4 + 1 + 8 = 13 images have to be delivered first, so that eight still wait behind
    // the one that makes the first change.
    ASSERT_TRUE(Eventually([&] { return camera->Delivered() > before + kSkipped + 1 + kWaiting; }));
    // The waiting alone costs nothing: four images are skipped, and the fifth changes the exposure
    // although it is an old one.
    EXPECT_EQ(imagesToNextChange(), kSkipped + 1);
    // After a change the eight that were waiting were taken too early. They are left out, and only
    // then do the four skipped ones and the deciding one count: at least 13.
    EXPECT_GE(imagesToNextChange(), kSkipped + 1 + kWaiting) << "they show the exposure before";
}

TEST_F(Automatic, OnlyTheControlAreaCounts)
{
    Watch(sim::Scene);
    // The centre that Color reads lies within this patch, so its mean can be compared with the
    // reference for the patch.
    VY_RECT redPatch{100, 100, 120, 120};
    ASSERT_EQ(vy_AOI(handle, VY_AOI_SET_BRIGHTNESS, &redPatch, sizeof redPatch), 0);
    Set(VY_AUTO_SET_REFERENCE, 80);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    ASSERT_TRUE(Becomes([&] { return IsAtReference(); }));
    const auto [blue, green, red] = Color();
    // The reference holds for the brightness of the three colours together, as a red surface has
    // no single one that would show it.
    EXPECT_NEAR((blue + green + red) / 3, 80, 3);
}

TEST_F(Automatic, WhatIsSwitchedOffIsTheApplicationsAtOnce)
{
    Watch(sim::Wall(12, 12, 12));
    Set(VY_AUTO_SET_EXPOSURE, 1);
    Set(VY_AUTO_SET_GAIN, 1);
    // The gain has to be in use first, or taking it away from the control would prove nothing.
    ASSERT_TRUE(Becomes([&] { return Gain() > 0 && IsAtReference(); }));
    Set(VY_AUTO_SET_GAIN, 0);
    ASSERT_EQ(vy_SetHardwareGain(handle, 5, VY_KEEP, VY_KEEP, VY_KEEP), 0);
    TakeImages(2);
    // Two images later the control, which still runs for the exposure, must not have touched the
    // gain set by hand.
    EXPECT_EQ(Gain(), 5);

    camera->Pattern(sim::Wall(120, 120, 120));
    Set(VY_AUTO_SET_GAIN, 1);
    TakeImages();
    // The gain is automatic again, and in this light it goes down from 5 to 0 before the exposure
    // has to get shorter.
    ASSERT_TRUE(Becomes([&] { return Gain() == 0 && IsAtReference(); }));
    Set(VY_AUTO_SET_EXPOSURE, 0);
    Expose(20);
    TakeImages(2);
    EXPECT_NEAR(Exposure(), 20, 0.1);
}

TEST_F(Automatic, TheWholeImageCountsWhenItHasLeftAnArea)
{
    // The image moves to 400, 300 and so has no pixel in common with this corner. A control that
    // still looked there would find nothing to measure.
    VY_RECT corner{10, 10, 50, 50};
    VY_PAIR elsewhere{400, 300};
    const auto leave = [&] { ASSERT_EQ(vy_AOI(handle, VY_AOI_MOVE, &elsewhere, sizeof elsewhere), 0); };
    Watch(sim::Wall(120, 120, 120));
    ASSERT_EQ(vy_AOI(handle, VY_AOI_SET_BRIGHTNESS, &corner, sizeof corner), 0);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    ASSERT_TRUE(Becomes([&] { return IsAtReference(); }));
    leave();
    TakeImages(5);
    EXPECT_NEAR(Color()[1], 128, 3);
    // Another light shows that the control really works on the new area and hasn't just kept a
    // value that was right.
    camera->Pattern(sim::Wall(60, 60, 60));
    TakeImages(20);
    EXPECT_NEAR(Color()[1], 128, 3);
    Set(VY_AUTO_SET_EXPOSURE, 0);

    // Watch puts the image back to the origin, where the corner lies within it, so it can be
    // chosen and left once more for the white balance.
    Watch(sim::Wall(110, 100, 70));
    ASSERT_EQ(vy_AOI(handle, VY_AOI_SET_WB, &corner, sizeof corner), 0);
    leave();
    TakeImages();
    Set(VY_AUTO_SET_WB, VY_WB_KIND_GAINS);
    EXPECT_TRUE(Becomes([&] { return std::abs(Color()[0] - Color()[1]) < 4; }));
    Set(VY_AUTO_SET_WB, 0);

    Watch(sim::Wall(120, 120, 120));
    Expose(5);
    const VY_PEAK_WHITE configuration{.version = 1, .area = corner, .target = 20, .channel = 7};
    // The configuration, with its area, is set before the control is switched on.
    ASSERT_EQ(CameraTest::Tell(vy_AutoParameter, VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG, configuration), 0);
    ASSERT_EQ(CameraTest::Tell(vy_AutoParameter, VY_AUTO_PARAMETER_SET_PEAK_WHITE, 1u), 0);
    leave();
    EXPECT_TRUE(Becomes([&] { return Color()[1] > 235; }));
}

// The others that an e2v sensor reads in turn with it are as bright as their own exposures make them.
TEST_F(Automatic, OnlyTheMainAreaOfASequenceCounts)
{
    constexpr uint16_t ev76c560 = 81;
    ChangeCamera(ev76c560);
    Watch(sim::Wall(120, 120, 120));
    Expose(40);
    ASSERT_EQ(CameraTest::Tell(vy_AOI, VY_AOI_SET_SEQUENCE, 1u), 0);
    // The second area has a short exposure of its own. Its images are much darker than those of
    // the main one and would drive the exposure up if they counted.
    VY_SEQUENCE_AOI dark{};
    dark.area = 1;
    dark.cycles = 3;
    dark.exposure = 2;
    dark.gain = uint32_t(VY_KEEP);
    dark.own = 1;
    ASSERT_EQ(CameraTest::Tell(vy_AOI, VY_AOI_SET_SEQUENCE_AREA, dark), 0);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    TakeImages(80);
    // Both kinds of image arrive in the same memory, so the test goes on until the last one is
    // from the main area before it looks at the brightness.
    const auto isMain = [&] {
        VY_IMAGE_INFO info{};
        EXPECT_EQ(vy_GetImageInfo(handle, memory.id, &info, sizeof info), 0);
        return info.embedded_kind == 0;
    };
    ASSERT_TRUE(Becomes(isMain));
    EXPECT_NEAR(Color()[1], 128, 5);
}

TEST_F(Automatic, WhiteBalanceMakesGreyOfGrey)
{
    Watch(sim::Wall(110, 100, 70));
    BalanceOnce(3);
}

// The lowest gains and the colour correction leave no blue at all at first.
TEST_F(Automatic, WhiteBalanceFindsTheBlueInLampLight)
{
    constexpr uint16_t mt9t001 = 10, python500 = 555, imx290 = 565;
    for (const uint16_t sensorId : {mt9t001, python500, imx290}) {
        SCOPED_TRACE(testing::Message() << "sensor " << sensorId);
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        camera->Unplug();
        SetUp(sensorId);
        Watch(sim::Wall(190, 110, 50));
        Expose(50);
        TakeImages();
        // Makes sure that the hard case is there: with no blue to measure, a plain ratio of the
        // colours would give no gain.
        ASSERT_LT(Color()[0], 5);
        Set(VY_AUTO_SET_WB, VY_WB_KIND_GAINS);
        EXPECT_TRUE(Becomes([&] {
            const auto [blue, green, red] = Color();
            // Within a quarter of green is enough, as it is about finding the way out and not
            // about precision. With green at 0 the comparison fails, so a black image doesn't
            // pass.
            return std::abs(blue - green) < green / 4 && std::abs(red - green) < green / 4;
        }));
    }
}

// Gains that were at the end of their range come back from there.
TEST_F(Automatic, WhiteBalanceOnceMakesGreyOfLampLightWithoutGainsBefore)
{
    constexpr uint16_t mt9m131 = 21;
    ChangeCamera(mt9m131);
    Watch(sim::Wall(240, 200, 120));
    Expose(30);
    // Sets the three colours to their lowest gains, the end of the range from which they have to
    // come back; the common gain stays.
    ASSERT_EQ(vy_SetHardwareGain(handle, VY_KEEP, 0, 0, 0), 0);
    BalanceOnce(5);
}

// Red is as far below green in the second light, but now the next gain makes them equal.
TEST_F(Automatic, WhiteBalanceLeavesACoarseStepWhenTheLightGetsDim)
{
    constexpr uint16_t mt9v403 = 17;
    ChangeCamera(mt9v403);
    // Red lacks 22 here and 22 in the second light, 48 against 70. But as a factor that is 1.24
    // here and 1.46 there, so a step that was too much before is right afterwards.
    Watch(sim::Wall(91, 113, 103));
    Expose(60);
    Set(VY_AUTO_SET_WB, VY_WB_KIND_GAINS);
    TakeImages(60);
    camera->Pattern(sim::Wall(48, 70, 60));
    TakeImages(60);
    const auto [blue, green, red] = Color();
    EXPECT_NEAR(red, green, 6);
}

// Their steps change a colour by more than the tolerance, those of the second one as much as another light.
TEST_F(Automatic, WhiteBalanceRestsBetweenCoarseStepsAndOnceEndsThere)
{
    constexpr uint16_t mt9t001 = 10, mt9v403 = 17;
    const std::vector<std::array<uint8_t, 3>> lights{{110, 100, 60}, {110, 100, 72},  {110, 100, 84},
                                                     {110, 100, 96}, {110, 100, 108}, {79, 97, 115},
                                                     {130, 118, 96}, {58, 72, 82}};
    for (const uint16_t sensorId : {mt9t001, mt9v403}) {
        ChangeCamera(sensorId);
        Watch(sim::Wall(120, 120, 120));
        Expose(60);
        Set(VY_AUTO_SET_WB, VY_WB_KIND_GAINS);
        for (const auto& [red, green, blue] : lights) {
            SCOPED_TRACE(testing::Message() << "sensor " << sensorId << ", light " << int(red) << ' '
                                            << int(green) << ' ' << int(blue));
            camera->Pattern(sim::Wall(red, green, blue));
            TakeImages(60);
            // Red and blue are compared as settings, so even a change that hardly shows in the
            // picture counts as unrest.
            const auto gains = [&] {
                return std::pair{vy_SetHardwareGain(handle, VY_GET_RED_GAIN, 0, 0, 0),
                                 vy_SetHardwareGain(handle, VY_GET_BLUE_GAIN, 0, 0, 0)};
            };
            const auto last = gains();
            for (int image = 0; image < 12; ++image) {
                TakeImages();
                EXPECT_EQ(gains(), last);
            }
            // The control already runs and rests between two steps, where the colours never become
            // quite equal. It must still end and not wait for a better match.
            Set(VY_AUTO_SET_WB_ONCE, 1);
            EXPECT_TRUE(Becomes([&] { return Get(VY_AUTO_GET_WB) == 0; }));
            // It has switched itself off, and the next light needs it running again.
            Set(VY_AUTO_SET_WB, VY_WB_KIND_GAINS);
        }
    }
}

// A part of the way is then less than a step, and doesn't count as reached.
TEST_F(Automatic, WhiteBalanceOnceComesAsCloseAtALowSpeed)
{
    constexpr uint16_t mt9m001 = 41;
    constexpr int kAStep = 8; // of its blue
    ChangeCamera(mt9m001);
    Watch(sim::Wall(100, 100, 100));
    Expose(50);
    // A low speed makes the change wanted for one image smaller than the sensor's next step, so
    // rounding alone would leave the gain where it is.
    Set(VY_AUTO_SET_WB_SPEED, 5);
    // Three close values in a row and then a far one, each starting from the gains of the run
    // before.
    for (const uint8_t blue : {124, 132, 140, 60}) {
        SCOPED_TRACE(testing::Message() << "blue " << int(blue));
        camera->Pattern(sim::Wall(110, 100, blue));
        Set(VY_AUTO_SET_WB_ONCE, 1);
        Set(VY_AUTO_SET_WB, VY_WB_KIND_GAINS);
        EXPECT_TRUE(Becomes([&] { return Get(VY_AUTO_GET_WB) == 0; }));
        EXPECT_NEAR(Color()[0], Color()[1], kAStep);
    }
}

TEST_F(Automatic, WhiteBalanceOnceEndsAfterTwelveGoodImages)
{
    RegisteredEvent done(handle, VY_EV_WB_DONE);
    Watch(sim::Flat(128, 128, 128));
    Set(VY_AUTO_SET_WB, VY_WB_KIND_GAINS);
    // The balance runs and has settled before it is told to end, so the twelve images count from a
    // known state.
    ASSERT_TRUE(Becomes([&] { return Info().green.status == kReached; })) << "it comes last";
    Set(VY_AUTO_SET_WB_ONCE, 1);
    EXPECT_EQ(ImagesUntil([&] { return Get(VY_AUTO_GET_WB) == 0; }), 12);
    TakeImages(13);
    // Thirteen images after the end would be enough for a second round, and there must be no
    // second event.
    EXPECT_EQ(done.TakeAll(1), 1u);
}

TEST_F(Automatic, WhiteBalanceThatWasToEndOnceGoesOnWhenItIsSwitchedOnAnew)
{
    Watch(sim::Flat(128, 128, 128));
    const auto tell = [&](uint32_t command, uint32_t value) {
        ASSERT_EQ(vy_AutoParameter(handle, command, &value, sizeof value), 0);
    };
    tell(VY_AUTO_PARAMETER_SET_WB_KIND, VY_WB_KIND_GAINS);
    for (const std::vector<uint32_t>& modes :
         {std::vector<uint32_t>{VY_WB_ONCE, VY_WB_OFF, VY_WB_ON}, {VY_WB_ONCE, VY_WB_ON}}) {
        for (const uint32_t mode : modes)
            tell(VY_AUTO_PARAMETER_SET_WB, mode);
        TakeImages(20); // sixteen would do
        EXPECT_EQ(Get(VY_AUTO_GET_WB), 1) << modes.size() << " modes";
    }
}

TEST_F(Automatic, NewLimitsOfTheWhiteBalanceDontDependOnThoseBefore)
{
    // The second range lies below the first and the third above the second. If a new limit were
    // held against the old other one, 30 would collide with 50 and 70 with 30.
    for (const auto& [lowest, highest] : {std::pair{50., 60.}, {0., 30.}, {70., 80.}}) {
        Set(VY_AUTO_SET_WB_GAINS, lowest, highest);
        double minimum = -1, maximum = -1;
        ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_WB_GAINS, &minimum, &maximum), 0);
        EXPECT_EQ(minimum, lowest);
        EXPECT_EQ(maximum, highest);
    }
}

TEST_F(Automatic, ColorTemperatureFollowsTheLight)
{
    // Gives the control twenty images in the new light before the temperature is read.
    const auto settleIn = [&](sim::Pattern light) {
        camera->Pattern(light);
        TakeImages(20);
        uint32_t kelvin = 0;
        EXPECT_EQ(vy_ColorTemperature(handle, VY_COLOR_TEMPERATURE_GET, &kelvin, sizeof kelvin), 0);
        return kelvin;
    };
    Watch(sim::Scene);
    Set(VY_AUTO_SET_WB, VY_WB_KIND_COLOR_TEMPERATURE);
    // Walls are given as red, green and blue. The first has more red than blue, like a lamp with
    // its low temperature, and the second the reverse.
    EXPECT_LT(settleIn(sim::Wall(130, 100, 70)), 4500u);
    EXPECT_GT(settleIn(sim::Wall(80, 100, 130)), 5500u);
}

TEST_F(Automatic, ColorTemperatureMakesGreyOfGrey)
{
    const sim::Pattern lamp = sim::Wall(250, 179, 111), daylight = sim::Wall(176, 198, 250);
    const sim::Pattern candle = sim::Wall(230, 102, 20); // out of the sensor's reach
    struct Case
    {
        const char* sensor;
        uint16_t id;
        double exposure;
    };
    for (const Case& c :
         {Case{"IMX249", 551, 30}, {"EV76C560", 81, 60}, {"MT9P001, with coarse gains", 12, 60}}) {
        SCOPED_TRACE(c.sensor);
        ChangeCamera(c.id);
        Watch(sim::Scene);
        Expose(c.exposure);
        Set(VY_AUTO_SET_WB, VY_WB_KIND_COLOR_TEMPERATURE);
        // The tolerance of 255 accepts any colour under the candle, where only the rest is
        // checked. The lamp after it shows that the control comes back from there.
        for (const auto& [light, tolerance] :
             {std::pair{lamp, 20}, {daylight, 20}, {candle, 255}, {lamp, 20}}) {
            camera->Pattern(light);
            TakeImages(30);
            const auto [blue, green, red] = Color();
            EXPECT_NEAR(blue, green, tolerance);
            EXPECT_NEAR(red, green, tolerance);
            const int32_t blueGain = vy_SetHardwareGain(handle, VY_GET_BLUE_GAIN, 0, 0, 0);
            for (int image = 0; image < 5; ++image) {
                TakeImages();
                // The blue gain must not move at all, while the colours may stay within their
                // tolerance.
                EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_BLUE_GAIN, 0, 0, 0), blueGain) << "it rests";
            }
        }
    }
}

TEST_F(Automatic, ColorTemperatureOnceGoesOnWhileItFindsNone)
{
    Watch(sim::Scene);
    Expose(30);
    const auto imagesFor = [&](sim::Pattern light) {
        camera->Pattern(light);
        const uint32_t kind = VY_WB_KIND_COLOR_TEMPERATURE, once = VY_WB_ONCE;
        EXPECT_EQ(CameraTest::Tell(vy_AutoParameter, VY_AUTO_PARAMETER_SET_WB_KIND, kind), 0);
        EXPECT_EQ(CameraTest::Tell(vy_AutoParameter, VY_AUTO_PARAMETER_SET_WB, once), 0);
        // The number of images until the control has switched itself off, or -1 if it never does.
        return ImagesUntil([&] { return Get(VY_AUTO_GET_WB) == 0; });
    };
    EXPECT_LT(imagesFor(sim::Wall(180, 174, 180)), 12) << "settled";
    // It looks for a temperature through all twelve images before it gives up, while a light it
    // can name ends it sooner.
    EXPECT_EQ(imagesFor(sim::Wall(204, 51, 217)), 12) << "no light is purple";
}

TEST_F(Automatic, ColorTemperatureKeepsGreyWithAnOwnColorMatrix)
{
    Watch(sim::Wall(120, 120, 120));
    Expose(40);
    // This matrix leaves the colours as the sensor gives them, so grey has to come from the gains
    // alone.
    double identity[9]{1, 0, 0, 0, 1, 0, 0, 0, 1};
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_LOAD, identity), 0);
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_LOADED, identity), 0);
    ASSERT_EQ(CameraTest::Tell(vy_ColorTemperature, VY_COLOR_TEMPERATURE_SET, 5000u), 0);
    TakeImages();
    const auto [blue, green, red] = Color();
    EXPECT_NEAR(blue, green, 10);
    EXPECT_NEAR(red, green, 10);
}

TEST_F(Automatic, WhiteLevelKeepsAShareOfWhitePixels)
{
    Watch(sim::Scene);
    VY_PEAK_WHITE configuration{.version = 1, .tolerance = 10, .target = 20, .channel = 7};
    ASSERT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG, &configuration,
                               sizeof configuration),
              0);
    uint32_t mode = 2;
    // Mode 2 runs once, and the mode reads 0 when it is done.
    ASSERT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_SET_PEAK_WHITE, &mode, sizeof mode), 0);
    const auto isOff = [&] {
        EXPECT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_GET_PEAK_WHITE, &mode, sizeof mode), 0);
        return mode == 0;
    };
    ASSERT_TRUE(Becomes(isOff));
    int white = 0;
    for (int32_t y = 0; y < lines; ++y)
        for (int32_t x = 0; x < columns; ++x) {
            const char* pixel = memory.address + y * memory.pitch + 3 * x;
            // A pixel counts only if all its three colours are at 255, so a bright spot of one
            // colour isn't white.
            white += std::all_of(pixel, pixel + 3, [](char value) { return uint8_t(value) == 255; });
        }
    // Of 320 * 240 = 76800 pixels, 20 % are 15360. The result may be 6 percent points off, which
    // is within the tolerance of 10 that the control was given.
    EXPECT_NEAR(100.0 * white / (columns * lines), 20, 6) << "%";
}

// Tests of the control that keeps a share of the pixels white. LookAt prepares the scene, Control
// or OnceEnds starts it, and Rests tells whether it settles.
struct WhiteLevel : Automatic
{
    void LookAt(sim::Pattern pattern)
    {
        Watch(pattern);
        // Two images per second allow exposures up to almost 500 ms. The rate is set after Watch,
        // which would put it back to 10.
        ASSERT_EQ(vy_SetFrameRate(handle, 2, nullptr), 0); // leaves room for white
    }

    static constexpr VY_PEAK_WHITE kUsual{.version = 1, .tolerance = 1, .target = 5, .channel = 7};

    void Control(uint32_t mode, const VY_PEAK_WHITE& configuration = kUsual) // 1 on, 2 once
    {
        const auto tell = [&](auto... what) { ASSERT_EQ(CameraTest::Tell(vy_AutoParameter, what...), 0); };
        // The configuration goes first, so the control never runs an image with the limits of the
        // case before.
        tell(VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG, configuration);
        tell(VY_AUTO_PARAMETER_SET_PEAK_WHITE, mode);
    }

    bool Rests()
    {
        constexpr int kStill = 6; // images
        double exposure = 0;
        int still = 0;
        return Becomes([&] {
            // The first question compares with 0 and so never counts as rest. After that six
            // images in a row must leave the exposure as it was; one change starts the count anew.
            const double before = std::exchange(exposure, Exposure());
            still = exposure == before ? still + 1 : 0;
            return still == kStill;
        });
    }

    bool OnceEnds(const VY_PEAK_WHITE& configuration = kUsual)
    {
        Control(2, configuration);
        return Becomes([&] { return Ask(vy_AutoParameter, VY_AUTO_PARAMETER_GET_PEAK_WHITE) == 0; });
    }
};

// None or all of its pixels are white, whatever the exposure.
TEST_F(WhiteLevel, RestsJustBelowWhiteOnAnEvenWall)
{
    LookAt(sim::Scene);
    for (const int32_t gamma : {60, 100, 220}) {
        ASSERT_EQ(vy_SetGamma(handle, gamma), 0);
        Control(1);
        for (const uint8_t light : {120, 40, 200}) {
            SCOPED_TRACE(testing::Message() << "gamma " << gamma << ", light " << int(light));
            camera->Pattern(sim::Wall(light, light, light));
            EXPECT_TRUE(Rests());
            // Above 235 and below 255 for the darkest of the three colours: as bright as possible
            // without the whole wall turning white at once.
            EXPECT_GT(std::ranges::min(Color()), 235);
            EXPECT_LT(std::ranges::min(Color()), 255);
        }
        EXPECT_TRUE(OnceEnds()) << "gamma " << gamma;
    }
}

// Once the other colours are white, the darkest one grows faster than the exposure.
TEST_F(WhiteLevel, RestsOnAColoredWallWhenItsDarkestColorCounts)
{
    LookAt(sim::Wall(200, 120, 60));
    Expose(10);
    VY_PEAK_WHITE blue = kUsual;
    // One bit for each colour: 4 is blue, and the usual 7 stands for all three.
    blue.channel = 4;
    Control(1, blue);
    EXPECT_TRUE(Rests());
    EXPECT_GT(Color()[0], 235);
    EXPECT_LT(Color()[0], 255);
}

// Before a chart the share of white pixels is right, before a wall there is none.
TEST_F(WhiteLevel, KeepsToNewLimitsAlsoWhereItRests)
{
    constexpr VY_PEAK_WHITE kWide{.version = 1, .tolerance = 10, .target = 20, .channel = 7};
    for (const sim::Pattern& pattern : {sim::Wall(120, 120, 120), sim::Scene}) {
        LookAt(pattern);
        Control(1, kWide);
        ASSERT_TRUE(Rests());
        VY_PEAK_WHITE limited = kWide;
        // Half of what the control has just settled on, so the limit surely makes a difference.
        limited.exposure_max = Exposure() / 2;
        // The control runs on while it gets the new limit. Though nothing in the picture calls for
        // a change, the next image must bring the exposure below it.
        Control(1, limited);
        TakeImages();
        EXPECT_NEAR(Exposure(), limited.exposure_max, 0.1);
    }
}

// The sensor rounds it.
TEST_F(WhiteLevel, SetsALimitBetweenTwoExposuresOnlyOnce)
{
    constexpr uint16_t icx098 = 145;
    ChangeCamera(icx098);
    LookAt(sim::Scene);
    const auto requestsOfTenImages = [&] {
        // The first ten images let things settle, and only the requests of the next ten are
        // counted.
        TakeImages(10);
        camera->ForgetRequests();
        TakeImages(10);
        return camera->Requests().size();
    };
    const size_t without = requestsOfTenImages();
    VY_PEAK_WHITE limited = kUsual;
    // An odd fraction, so the limit is unlikely to be an exposure that the sensor can take
    // exactly.
    limited.exposure_max = 0.777 * Exposure();
    Control(1, limited);
    // Less than one request more for each image: a control that compared the rounded exposure with
    // the limit and set it each time would send at least ten.
    EXPECT_LT(requestsOfTenImages(), without + 10);
}

TEST_F(WhiteLevel, RestsBeforeAChartWhenTheColorsCountTogether)
{
    constexpr uint16_t icx098 = 145;
    ChangeCamera(icx098);
    LookAt(sim::Scene);
    for (const uint32_t target : {10, 18}) {
        Expose(30);
        Control(1, {.version = 1, .tolerance = 4, .target = target, .channel = 7, .channel_mode = 2});
        EXPECT_TRUE(Rests()) << target << " %";
    }
}

// It keeps the paper close to white itself, and leaves it there when it ends.
TEST_F(WhiteLevel, WhiteBalanceOnceEndsBeforeWhitePaper)
{
    constexpr uint16_t aptina18m = 546;
    constexpr uint32_t kOn = 1, kOnce = 2;
    ChangeCamera(aptina18m);
    LookAt(sim::Scene);
    for (const uint32_t mode : {kOn, kOnce}) {
        for (uint8_t light = 100; light < 200; light += 10) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", light " << int(light));
            camera->Pattern(sim::Wall(light, light, light));
            // Puts the colour gains back to the lowest, so that each round has a balance to find
            // and doesn't begin with the result of the last.
            ASSERT_EQ(vy_SetHardwareGain(handle, VY_KEEP, 0, 0, 0), 0);
            Control(mode);
            // The control of the exposure has settled before the balance starts and then stays
            // beside it, so both have to work on the same bright pictures.
            EXPECT_TRUE(Rests());
            Set(VY_AUTO_SET_WB_ONCE, 1);
            Set(VY_AUTO_SET_WB, VY_WB_KIND_GAINS);
            EXPECT_TRUE(Becomes([&] { return Get(VY_AUTO_GET_WB) == 0; }));
        }
    }
}

// The next image is on its way when the exposure changes.
TEST_F(WhiteLevel, RestsOnLiveImagesThatAllCount)
{
    constexpr uint16_t mt9j001 = 62;
    constexpr int kToRest = 40;
    ChangeCamera(mt9j001);
    // Set after the change of the camera and before LookAt, which makes the area and the memory
    // from it.
    columns = 3840; // it takes a while to read them
    LookAt(sim::Scene);
    camera->FramePeriod(1ms);
    Expose(5);
    Control(1);
    RegisteredEvent images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    double exposure = 0;
    // Forty images without a change mean rest. The counter goes back to 0 with each change, so the
    // second counter ends the test if the exposure swings for 1500 images.
    for (int still = 0, all = 0; still < kToRest; ++still, ++all) {
        ASSERT_LT(all, 1500) << "it rests";
        ASSERT_NE(images.Take(30000), 0u);
        const double now = Exposure();
        if (std::exchange(exposure, now) != now)
            still = 0;
    }
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
}

// Where exposures are that short, one increment shows.
TEST_F(WhiteLevel, ReachesALimitThatIsOneIncrementAway)
{
    LookAt(sim::Wall(2, 2, 2));
    double increment = 0;
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_INC, &increment, sizeof increment), 0);
    VY_PEAK_WHITE limited = kUsual;
    for (const int increments : {4, 5, 6}) {
        limited.exposure_max = increments * increment;
        Control(0); // the new limits must fit to those before
        Control(1, limited);
        // Two images are enough for a way of a few increments, so a control that stops just short
        // of its limit is noticed.
        TakeImages(2);
        // The next increment on either side is a whole one away and so fails, while the sensor's
        // rounding is allowed for.
        EXPECT_NEAR(Exposure(), limited.exposure_max, 0.6 * increment);
    }
}

TEST_F(WhiteLevel, ComesBackAfterAMomentOfBrighterLight)
{
    LookAt(sim::Wall(60, 60, 60));
    Control(1);
    // The bright light lasts for one to five images, so it ends at different points of the
    // control's way down.
    for (const int images : {1, 2, 3, 5}) {
        SCOPED_TRACE(images);
        ASSERT_TRUE(Rests());
        camera->Pattern(sim::Wall(180, 180, 180));
        TakeImages(images);
        camera->Pattern(sim::Wall(60, 60, 60));
        // One image in the old light, so the control doesn't begin its rest with the picture of
        // the bright moment.
        TakeImages();
        EXPECT_TRUE(Rests());
        EXPECT_GT(std::ranges::min(Color()), 235);
    }
}

TEST_F(WhiteLevel, KeepsStillUnderALampThatRipples)
{
    LookAt(sim::Wall(200, 200, 200));
    Control(1);
    ASSERT_TRUE(Rests());
    for (int image = 0; image < 30; ++image) {
        // The light goes 202, 198, 198 and so on, 1 % to either side. Each image is checked, as a
        // control that follows the ripple would sometimes turn the wall white.
        const uint8_t light = image % 3 == 0 ? 202 : 198;
        camera->Pattern(sim::Wall(light, light, light));
        TakeImages();
        ASSERT_GT(std::ranges::min(Color()), 235) << "image " << image;
        ASSERT_LT(std::ranges::min(Color()), 255) << "image " << image;
    }
}

// What was too dark or too bright in one light says nothing of another.
TEST_F(WhiteLevel, EndsAlikeBeforeAChartWhateverTheLightWasBefore)
{
    constexpr uint16_t mt9v022 = 19;
    ChangeCamera(mt9v022);
    LookAt(sim::Scene);
    ASSERT_EQ(vy_SetGamma(handle, 160), 0);
    Control(1);
    ASSERT_TRUE(Rests());
    // What the chart alone leads to is the measure for all later returns to it.
    const double exposure = Exposure();
    for (int light = 90; light <= 250; light += 5) {
        SCOPED_TRACE(testing::Message() << "after light " << light);
        camera->Pattern(sim::Wall(light, light, light));
        EXPECT_TRUE(Rests());
        camera->Pattern(sim::Scene);
        EXPECT_TRUE(Rests());
        // Each light leaves the control at another exposure, and it has to find back to the same
        // one from above and from below, within 10 %.
        EXPECT_NEAR(Exposure(), exposure, 0.1 * exposure);
    }
}

TEST_F(WhiteLevel, OnceEndsWhereNoExposureHasTheWantedShare)
{
    LookAt(sim::Scene);
    for (const int32_t gamma : {60, 100, 220}) {
        ASSERT_EQ(vy_SetGamma(handle, gamma), 0);
        // Each gamma starts from the same long exposure, not from where the run before has ended.
        Expose(200);
        EXPECT_TRUE(OnceEnds()) << "gamma " << gamma;
    }
}

// Not every sensor reaches the highest value of its images: here white is 4080 of 4095.
TEST_F(WhiteLevel, ShortensTheExposureOfWhiteImagesAtEveryDepth)
{
    LookAt(sim::Flat(255, 255, 255));
    for (const int32_t mode : {VY_CM_MONO8, VY_CM_MONO10, VY_CM_MONO12, VY_CM_MONO16, VY_CM_SENSOR_RAW12,
                               VY_CM_BGR10_PACKED, VY_CM_BGR12_UNPACKED}) {
        SCOPED_TRACE(testing::Message() << "color mode " << mode);
        ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
        // The size of a pixel changes with the mode, so each one gets a memory of its own.
        const Memory image = Allocate(vy_SetColorMode(handle, VY_GET_BITS_PER_PIXEL));
        ASSERT_EQ(vy_SetImageMem(handle, image.address, image.id), 0);
        Expose(10);
        Control(1);
        TakeImages(3);
        // Started at 10 ms, so less than 9 shows that the control has recognised the image as
        // white.
        EXPECT_LT(Exposure(), 9);
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0); // before the mode changes
    }
}

TEST_F(WhiteLevel, OnceEndsAtTheLimitsOfTheExposure)
{
    constexpr uint16_t mt9v022 = 19, imx249 = 551; // takes the next shorter exposure, the nearest one
    constexpr uint8_t kDark = 2, kBright = 250;
    struct Case
    {
        uint8_t light;
        double minimum, maximum, reached; // ms
    };
    for (const uint16_t sensorId : {mt9v022, imx249}) {
        ChangeCamera(sensorId);
        LookAt(sim::Scene);
        double longest = 0;
        ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_MAX, &longest, sizeof longest), 0);
        // A limit of 0 means none. In the dark the exposure ends at its maximum, or at the longest
        // possible one even if the minimum asks for twice as much; in bright light it ends at the
        // minimum. The pairs 0.02 ms apart fall differently between the sensor's own exposures.
        for (const Case& c : {Case{kDark, 0, 0, longest},
                              {kDark, 2 * longest, 0, longest},
                              {kDark, 0, 40.01, 40.01},
                              {kDark, 0, 40.03, 40.03},
                              {kBright, 80.01, 0, 80.01},
                              {kBright, 80.03, 0, 80.03}}) {
            SCOPED_TRACE(testing::Message()
                         << "sensor " << sensorId << ", " << c.minimum << " to " << c.maximum);
            camera->Pattern(sim::Wall(c.light, c.light, c.light));
            Control(0); // without limits: the new ones must fit to those before
            VY_PEAK_WHITE limited = kUsual;
            limited.exposure_min = c.minimum;
            limited.exposure_max = c.maximum;
            EXPECT_TRUE(OnceEnds(limited));
            EXPECT_NEAR(Exposure(), c.reached, 0.1);
        }
    }
}

// The values of one grey spread, so those that the wanted share and too large a one reach differ a little.
TEST_F(WhiteLevel, RestsBeforeAChartDespiteTheNoise)
{
    constexpr uint16_t imx249Mono = 550;
    ChangeCamera(imx249Mono);
    LookAt(sim::Scene);
    ASSERT_EQ(vy_SetGamma(handle, 60), 0);
    // The share of white goes from 8 to 20 % in single steps, so some targets fall on the edge of
    // a grey field, where a small change of the exposure moves many pixels.
    for (uint32_t target = 8; target <= 20; ++target) {
        Expose(30);
        // This sensor has no colours, so only the first channel counts.
        Control(1, {.version = 1, .tolerance = 8, .target = target, .channel = 1});
        EXPECT_TRUE(Rests()) << target << " %";
    }
}

TEST_F(Automatic, WhiteLevelForgetsItsAreaWithANewImageArea)
{
    // The area fits the whole sensor but lies outside the 320 x 240 that Watch sets afterwards.
    VY_PEAK_WHITE configuration{.version = 1, .area = {600, 500, 100, 80}, .target = 20, .channel = 7};
    ASSERT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG, &configuration,
                               sizeof configuration),
              0);
    Watch(sim::Wall(20, 20, 20));
    Expose(5);
    uint32_t on = 1;
    ASSERT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_SET_PEAK_WHITE, &on, sizeof on), 0);
    TakeImages(3);
    // The exposure has grown from 5 ms, so the control measures the image and not the area that is
    // no longer in it.
    EXPECT_GT(Exposure(), 10);
    Expose(5);
    TakeImages(3);
    EXPECT_NEAR(Exposure(), 5, 0.1) << "set by hand, it stays";
}

TEST_F(Automatic, OnlyOneControlHasTheExposure)
{
    uint32_t mode = 1;
    ASSERT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_SET_PEAK_WHITE, &mode, sizeof mode), 0);
    // The gain can't become automatic while the white level controls the exposure.
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_AUTO_GAIN, VY_KEEP, VY_KEEP, VY_KEEP), kNotSupported);
    // The automatic exposure is accepted instead and takes over: the mode asked next is 0.
    EXPECT_EQ(vy_SetExposureTime(handle, VY_AUTO_EXPOSURE, nullptr), 0);
    EXPECT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_GET_PEAK_WHITE, &mode, sizeof mode), 0);
    EXPECT_EQ(mode, 0u);
}

TEST_F(Automatic, SettingsAreKeptWithinTheirLimits)
{
    struct Case
    {
        int32_t set, get;
        double value, kept;
    };
    // Values beyond a limit are accepted and cut: 11 becomes 10, and -80 becomes -50. For the
    // hysteresis of the white balance -1 ends at 10 and not at 0. The second value is 80 in each
    // case, and only the first is read back.
    for (const Case& c : std::vector<Case>{{VY_AUTO_SET_REFERENCE, VY_AUTO_GET_REFERENCE, 90, 90},
                                           {VY_AUTO_SET_HYSTERESIS, VY_AUTO_GET_HYSTERESIS, 11, 10},
                                           {VY_AUTO_SET_WB_HYSTERESIS, VY_AUTO_GET_WB_HYSTERESIS, -1, 10},
                                           {VY_AUTO_SET_WB_OFFSETS, VY_AUTO_GET_WB_OFFSETS, -80, -50},
                                           {VY_AUTO_SET_WB_GAINS, VY_AUTO_GET_WB_GAINS, 7, 7},
                                           {VY_AUTO_SET_SPEED, VY_AUTO_GET_SPEED, 100, 100},
                                           {VY_AUTO_SET_GAIN_MAX, VY_AUTO_GET_GAIN_MAX, 101, 100}}) {
        Set(c.set, c.value, 80);
        EXPECT_EQ(Get(c.get), c.kept) << std::hex << c.set;
    }
    EXPECT_EQ(Get(VY_AUTO_REFERENCE_DEFAULT), 128);
}

TEST_F(Automatic, WrongCommandsAreRefused)
{
    for (int32_t command : {0x7FFF, 0x802A, 0x880A, 0x8818})
        EXPECT_EQ(Tell(command, 1), kInvalidParameter) << std::hex << command;
    EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_REFERENCE, nullptr, nullptr), kInvalidParameter);
    EXPECT_EQ(Tell(VY_AUTO_SET_WB_GAINS, std::nan("")), kInvalidParameter);
    EXPECT_EQ(Tell(VY_AUTO_SET_EXPOSURE, std::nan("")), 0) << "a switch that isn't on";
    EXPECT_EQ(Tell(VY_AUTO_SET_WB, std::nan("")), 0) << "the same";
    // Unlike the values in the test before, a speed outside its range is refused and not cut.
    EXPECT_EQ(Tell(VY_AUTO_SET_SPEED, 101), -1);
    EXPECT_EQ(Tell(VY_AUTO_SET_WB_SPEED, -1), -1);
    EXPECT_EQ(Tell(VY_AUTO_SET_RATE, 1), -1) << "the exposure isn't automatic";
    EXPECT_EQ(Tell(VY_AUTO_SET_FACES, 1), kNotSupported);

    // Without colours there is nothing to balance, so both ways to switch it on are refused.
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    EXPECT_EQ(Tell(VY_AUTO_SET_WB, 1), -1);
    EXPECT_EQ(vy_SetWhiteBalance(handle), -1);
}

TEST_F(Automatic, WhiteBalanceHasKindsAndModels)
{
    const auto ask = [&](uint32_t command, uint32_t value = 0) {
        EXPECT_EQ(vy_AutoParameter(handle, command, &value, sizeof value), 0) << command;
        return value;
    };
    const auto tell = [&](uint32_t command, uint32_t value) {
        return vy_AutoParameter(handle, command, &value, sizeof value);
    };
    // The answer is a set of bits: 3 stands for the kinds 1 and 2, while 3 itself is refused as a
    // kind below.
    EXPECT_EQ(ask(VY_AUTO_PARAMETER_WB_KINDS), 3u);
    EXPECT_EQ(ask(VY_AUTO_PARAMETER_WB_MODELS, 1), 0u);
    // Only the second kind has models, 31 being five bits. One of them, 4, can be chosen; 3 would
    // be two at once.
    EXPECT_EQ(ask(VY_AUTO_PARAMETER_WB_MODELS, 2), 31u);
    EXPECT_EQ(tell(VY_AUTO_PARAMETER_SET_WB_MODEL, 4), 0);
    EXPECT_EQ(ask(VY_AUTO_PARAMETER_GET_WB_MODEL), 4u);
    EXPECT_EQ(tell(VY_AUTO_PARAMETER_SET_WB_MODEL, 3), kInvalidParameter);
    EXPECT_EQ(tell(VY_AUTO_PARAMETER_SET_WB_KIND, 3), kInvalidParameter);
    EXPECT_EQ(tell(VY_AUTO_PARAMETER_SET_WB_KIND, 1), 0);
    // The kind chosen just before has no models, so the one that was accepted earlier is refused
    // now.
    EXPECT_EQ(tell(VY_AUTO_PARAMETER_SET_WB_MODEL, 4), kNotSupported);
    EXPECT_EQ(tell(12, 0), kNotSupported);
    uint32_t value = 0;
    // The size has to be that of the value, 4 bytes. A null pointer with the right size gives
    // another code.
    EXPECT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_WB_KINDS, &value, 8), kInvalidParameter);
    EXPECT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_WB_KINDS, nullptr, 4), kBadPointer);
}

TEST_F(Automatic, WhiteLevelConfigurationIsTakenWholeOrNotAtAll)
{
    const auto call = [&](uint32_t command, VY_PEAK_WHITE& record) {
        return vy_AutoParameter(handle, command, &record, sizeof record);
    };
    VY_PEAK_WHITE standard{.version = 1}, read{.version = 1};
    ASSERT_EQ(call(VY_AUTO_PARAMETER_PEAK_WHITE_CONFIG_DEFAULT, standard), 0);
    EXPECT_EQ(standard.target, 20u);

    VY_PEAK_WHITE wanted = standard;
    // Changes the unit of the target from whole percents to tenths.
    wanted.granularity = 1;
    wanted.target = 155; // 15.5 %
    wanted.exposure_min = 2;
    EXPECT_EQ(call(VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG, wanted), 0);
    VY_PEAK_WHITE wrong = standard;
    // One column wider than the sensor. The rest of this record is valid, so a call that took it
    // piece by piece would leave its target of 20 behind instead of 155.
    wrong.area = {0, 0, width + 1, height};
    EXPECT_EQ(call(VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG, wrong), kInvalidParameter);
    ASSERT_EQ(call(VY_AUTO_PARAMETER_GET_PEAK_WHITE_CONFIG, read), 0);
    EXPECT_EQ(read.target, 155u);
    EXPECT_EQ(double{read.exposure_min}, 2); // packed: no reference to it

    VY_PEAK_WHITE_RANGES ranges{.version = 1};
    EXPECT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_PEAK_WHITE_RANGES, &ranges, sizeof ranges), 0);
    EXPECT_EQ(ranges.target.max, 200u);
    // Its first byte is the version. A record of this size has no field for the granularity, and
    // the target of 155 would be read as percent.
    uint8_t old[87]{1};
    EXPECT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_GET_PEAK_WHITE_CONFIG, old, sizeof old),
              kInvalidParameter)
        << "the older record can't tell the granularity";
}

TEST_F(Automatic, ColorTemperatureSetsTheGains)
{
    const auto ask = [&](uint32_t command) {
        uint32_t value = 0;
        EXPECT_EQ(vy_ColorTemperature(handle, command, &value, sizeof value), 0) << command;
        return value;
    };
    const auto set = [&](uint32_t kelvin) {
        return vy_ColorTemperature(handle, VY_COLOR_TEMPERATURE_SET, &kelvin, sizeof kelvin);
    };
    EXPECT_EQ(ask(VY_COLOR_TEMPERATURE_MODELS), 31u);
    EXPECT_EQ(ask(VY_COLOR_TEMPERATURE_MAX), 10000u);
    EXPECT_EQ(ask(VY_COLOR_TEMPERATURE_GET), 5000u);
    EXPECT_EQ(set(10001), kInvalidParameter);
    // One below and one above the range, so both ends are checked, the lower one as the camera
    // tells it.
    EXPECT_EQ(set(ask(VY_COLOR_TEMPERATURE_MIN) - 10), kInvalidParameter);

    EXPECT_EQ(set(3000), 0);
    // Warm light has little blue, so its gain must be higher for 3000 K than for 9000 K.
    const int32_t blueForWarmLight = vy_SetHardwareGain(handle, VY_GET_BLUE_GAIN, 0, 0, 0);
    EXPECT_EQ(set(9000), 0);
    EXPECT_GT(blueForWarmLight, vy_SetHardwareGain(handle, VY_GET_BLUE_GAIN, 0, 0, 0));
    EXPECT_EQ(ask(VY_COLOR_TEMPERATURE_GET), 9000u);
}

TEST_F(CameraTest, WhiteBalanceEndsOnlyWithBinningThatEndsTheColors)
{
    constexpr uint16_t kWithoutBinning = 551, kBinsColors = 81, kBinsBrightness = 385;
    // For each sensor the code that binning returns and the state of the white balance afterwards.
    // It stays on where binning is refused and where the colours survive it, and goes off only
    // where they are lost.
    for (const auto& [id, code, left] : {std::tuple{kWithoutBinning, VY_ERROR_NOT_SUPPORTED, 1.0},
                                         {kBinsColors, VY_OK, 1.0},
                                         {kBinsBrightness, VY_OK, 0.0}}) {
        SCOPED_TRACE(id);
        sim::Camera& plugged = world.Plug({.sensorId = id});
        Open(plugged);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGR8_PACKED), 0);
        double on = VY_WB_KIND_GAINS, second = 0;
        ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_WB, &on, &second), 0);
        EXPECT_EQ(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), code);
        ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_WB, &on, &second), 0);
        EXPECT_EQ(on, left);
        EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        plugged.Unplug();
    }
}

TEST_F(CameraTest, WithoutColorsThereIsNoColorTemperature)
{
    // The sensor with this id is monochrome, so the question itself isn't supported, even for a
    // limit.
    Open(world.Plug({.sensorId = 550}));
    uint32_t value = 0;
    EXPECT_EQ(vy_ColorTemperature(handle, VY_COLOR_TEMPERATURE_MAX, &value, sizeof value), kNotSupported);
}

}
