// Changes of a classic sensor that fail half way: sensor, board and answers have to agree afterwards.
#include "core/library.h"
#include "device/device.h"
#include "tests/inside/board_of.h"
#include "tests/inside/simulated_camera.h"

namespace {

using Reduce = int32_t (*)(uint32_t camera, int32_t mode);

// Opens the sensor given as parameter and lets its changes fail. ForEachFailingRequest() makes the
// change with a failing request and passes its result to a check, which compares an image or the
// programmed times with what the library tells. The check then has to bring back the starting
// state, as the next attempt begins from there.
struct ClassicChanges : SimulatedCameraTest, testing::WithParamInterface<uint16_t>
{
    // The part of the sensor that the camera says it shows.
    void ExpectImageAsTold()
    {
        // Asks for both kinds of reduction and takes the larger answer. The 1 keeps the factor
        // usable when neither is on.
        const auto factor = [this](int32_t question) {
            return std::max({vy_SetBinning(handle, question), vy_SetSubSampling(handle, question), 1});
        };
        const int x = factor(VY_GET_BINNING_X), y = factor(VY_GET_BINNING_Y);
        const VY_RECT area = Area();
        // The area is told in reduced pixels, but the tiles are located on the sensor, so its
        // corner is multiplied: 64 at factor 2 lies at 128.
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x * x,
                                                  .top = area.y * y,
                                                  .factorX = double(x),
                                                  .factorY = double(y),
                                                  .tolerance = 7}));
    }

    // With binning and with subsampling, as far as the sensor can halve its image so.
    void ForEachWayToHalve(const std::function<void(Reduce reduce, int32_t mode)>& test)
    {
        for (const Reduce reduce : {vy_SetBinning, vy_SetSubSampling}) {
            SCOPED_TRACE(reduce == vy_SetBinning ? "binning" : "subsampling");
            // The mode may halve in one direction only, if the sensor can do no more. Without
            // either bit the test is not called at all.
            if (const int32_t mode = reduce(handle, VY_GET_BINNING_CAPS) & (VY_BINNING_X2 | VY_BINNING_Y2))
                test(reduce, mode);
        }
    }

    // A failed ASSERT leaves only this function, so callers wrap it in ASSERT_NO_FATAL_FAILURE.
    void StartAtRate(double rate)
    {
        patience = 500; // 5 s
        OpenSensor({.sensorId = GetParam()});
        UseSmallArea();
        ASSERT_EQ(vy_SetFrameRate(handle, rate, nullptr), 0);
    }

    void ExpectTimesAsTold()
    {
        Take(sim::Tiles);
        const auto output = camera->Programmed();
        ASSERT_TRUE(output);
        double rate = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
        // The tolerance is 2 % of the period: at 40 images per second 0.5 ms of 25 ms.
        EXPECT_NEAR(output->periodMs, 1000 / rate, 20 / rate);
        // The exposure may be off by 1 % and 0.1 ms, which is 0.15 ms for one of 5 ms.
        const auto exposure = Ask<double>(vy_Exposure, VY_EXPOSURE_GET);
        EXPECT_NEAR(output->exposureMs, exposure, exposure * 0.01 + 0.1);
    }

    // The way back is checked as well, since it starts from whatever the failed change left
    // behind. It has to succeed whether or not the change took effect.
    void ExpectToAgree(const std::function<int32_t()>& change, const std::function<int32_t()>& back)
    {
        ForEachFailingRequest(change, [&](int32_t) {
            ExpectImageAsTold();
            EXPECT_EQ(back(), 0);
            ExpectImageAsTold();
        });
    }
};

TEST_P(ClassicChanges, AreaIsTheOneThatIsTold)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = GetParam()}));
    // The other area differs in position and height, so an area that was taken over in part shows
    // up in the image.
    const VY_RECT area = UseSmallArea(), other{area.x + 64, area.y + 32, area.width, area.height + 8};
    ExpectToAgree([&] { return Tell(vy_AOI, VY_AOI_SET, other); },
                  [&] { return Tell(vy_AOI, VY_AOI_SET, area); });
}

TEST_P(ClassicChanges, FactorIsTheOneThatIsTold)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = GetParam()}));
    auto least = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MIN);
    least = {std::max(least.x, 64), std::max(least.y, 64)};
    for (const Reduce reduce : {vy_SetBinning, vy_SetSubSampling}) {
        constexpr int32_t kHalves = VY_BINNING_X2 | VY_BINNING_Y2, kMixed = VY_BINNING_X4 | VY_BINNING_Y2;
        const int32_t caps = reduce(handle, VY_GET_BINNING_CAPS);
        // Unlike factors are preferred, as they would reveal an exchange of the two directions.
        // They need both bits of kMixed; a sensor that lacks one gets what it has of the halves.
        const int32_t mode = (caps & kMixed) == kMixed ? kMixed : caps & kHalves;
        if (mode == 0)
            continue;
        SCOPED_TRACE(reduce == vy_SetBinning ? "binning" : "subsampling");
        // Four times and twice the least size, so that the image is still large enough after the
        // strongest mode: 256 x 128 becomes 64 x 64 with X4 and Y2.
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{128, 64, 4 * least.x, 2 * least.y}), 0);
        ExpectToAgree([&] { return reduce(handle, mode); }, [&] { return reduce(handle, VY_BINNING_OFF); });
    }
}

TEST_P(ClassicChanges, FailedFactorLeavesTheOneThatItShouldReplace)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = GetParam()}));
    constexpr int32_t kHalves = VY_BINNING_X2 | VY_BINNING_Y2;
    const auto halves = [this](Reduce reduce) { return reduce(handle, VY_GET_BINNING_CAPS) & kHalves; };
    for (const Reduce now : {vy_SetBinning, vy_SetSubSampling}) {
        const Reduce wanted = now == vy_SetBinning ? vy_SetSubSampling : vy_SetBinning;
        // A sensor needs both kinds of reduction for one to replace the other.
        if (!halves(now) || !halves(wanted))
            continue;
        SCOPED_TRACE(now == vy_SetBinning ? "binning" : "subsampling");
        ASSERT_EQ(now(handle, halves(now)), 0);
        // Chosen after the factor is set, so its size is in reduced pixels, as is that of Area()
        // below.
        const VY_RECT area = UseSmallArea();
        const auto change = [&] { return wanted(handle, halves(wanted)); };
        ForEachFailingRequest(change, [&](int32_t result) {
            ExpectImageAsTold();
            // Only a failed change has to leave the old factor and size. After a successful one
            // the other kind is in use, and comparing the image is enough.
            if (result != 0) {
                EXPECT_EQ(now(handle, VY_GET_BINNING), halves(now));
                EXPECT_EQ(Area().width, area.width);
                EXPECT_EQ(Area().height, area.height);
            }
            // Needed after success and failure alike, so that the next attempt again replaces this
            // factor.
            EXPECT_EQ(now(handle, halves(now)), 0);
        });
        // The next pass begins with the other kind, so this one must be off first.
        ASSERT_EQ(now(handle, VY_BINNING_OFF), 0);
    }
}

TEST_P(ClassicChanges, FactorOutlivesAReplugAndGoesWithAReset)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = GetParam()}));
    ForEachWayToHalve([this](Reduce reduce, int32_t mode) {
        ASSERT_EQ(reduce(handle, mode), 0);
        UseSmallArea();
        const VY_RECT area = Area();
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_EQ(reduce(handle, VY_GET_BINNING), mode);
        EXPECT_EQ(Area().x, area.x);
        EXPECT_EQ(Area().width, area.width);
        ExpectImageAsTold();
        // The reset also gives the next kind of reduction a sensor without a factor to start from.
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        EXPECT_EQ(reduce(handle, VY_GET_BINNING), 0);
        ExpectImageAsTold();
    });
}

TEST_P(ClassicChanges, TimesAreThoseThatAreTold)
{
    ASSERT_NO_FATAL_FAILURE(StartAtRate(40));
    const auto clock = Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET);
    const auto slowest = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE).min;
    const auto setClock = [this](uint32_t mhz) { return Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, mhz); };
    const auto setRate = [this](double rate) { return vy_SetFrameRate(handle, rate, nullptr); };
    const auto setExposure = [this](double ms) { return Tell(vy_Exposure, VY_EXPOSURE_SET, ms); };
    // Each change is paired with the call that undoes it, so that the next failing attempt starts
    // from the same times.
    const struct
    {
        const char* name;
        std::function<int32_t()> change, back;
    } changes[]{
        {"clock", [&] { return setClock(slowest); }, [&] { return setClock(clock); }},
        {"rate", [&] { return setRate(60); }, [&] { return setRate(40); }},
        {"exposure", [&] { return setExposure(5); }, [&] { return setExposure(0); }},
    };
    for (const auto& one : changes) {
        SCOPED_TRACE(one.name);
        ForEachFailingRequest(one.change, [&](int32_t) {
            ExpectTimesAsTold();
            EXPECT_EQ(one.back(), 0);
        });
    }
}

TEST_P(ClassicChanges, SensorRunsFreeAgainAfterATriggerThatFailed)
{
    ASSERT_NO_FATAL_FAILURE(StartAtRate(40));
    Take(sim::Tiles);
    // Two calls count as one change. The image is asked for only if the trigger mode was accepted,
    // and the first error is the result.
    const auto trigger = [this] {
        const int32_t code = vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE);
        return code == 0 ? vy_FreezeVideo(handle, patience) : code;
    };
    ForEachFailingRequest(trigger, [&](int32_t) {
        // Switching the trigger off has to work wherever the attempt failed, and the sensor must
        // then run at the told rate again.
        EXPECT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
        ExpectTimesAsTold();
    });
}

TEST_P(ClassicChanges, SensorWakesUpRunningFree)
{
    ASSERT_NO_FATAL_FAILURE(StartAtRate(40));
    const auto trigger = [this] { return vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE); };
    const auto standby = [this](uint32_t on) { return vy_CameraStatus(handle, VY_STATUS_STANDBY, on); };
    if (trigger() != 0 || standby(1) != 0)
        return; // it has none
    ASSERT_EQ(standby(0), 0);
    // The trigger is set anew after waking up, because the sensor runs free from then on.
    ASSERT_EQ(trigger(), 0);
    ForEachFailingRequest([&] { return standby(1); },
                          [&](int32_t result) {
                              // Only a standby that succeeded needs to be ended.
                              EXPECT_EQ(result == 0 ? standby(0) : 0, 0);
                              // This image comes without a trigger, which shows that the sensor
                              // runs free.
                              if (result == 0)
                                  Take(sim::Tiles);
                              EXPECT_EQ(trigger(), 0);
                          });
}

// One of each class.
INSTANTIATE_TEST_SUITE_P(, ClassicChanges,
                         testing::Values(16, 48, 9, 7, 1, 3, 18, 11, 20, 22, 62, 80, 108, 128, 130, 136, 144,
                                         146, 150, 152));

// The camera goes while it gets another factor, so that taking it back fails, too.
using LostFactor = ClassicChanges;

TEST_P(LostFactor, IsForgottenInAReplug)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = GetParam()}));
    ForEachWayToHalve([this](Reduce reduce, int32_t mode) {
        ForEachFailingRequest(
            [&] {
                constexpr uint32_t kAll = 1000000;
                // From the first failure on, so many requests fail in a row that the library
                // cannot take its change back either.
                camera->FailInARow(kAll);
                const int32_t result = reduce(handle, mode);
                // Set back to single failures, so that the replug and the checks that follow are
                // not hit by the long row.
                camera->FailInARow(1);
                return result;
            },
            [&](int32_t) {
                ASSERT_NO_FATAL_FAILURE(Replug());
                // The replug has to bring sensor and answers together again, although nobody could
                // know what the sensor had taken over before.
                ExpectImageAsTold();
                ExpectTimesAsTold();
                EXPECT_EQ(reduce(handle, VY_BINNING_OFF), 0);
            });
    });
}

// The second name for the same fixture gives this test a sensor list of its own.
INSTANTIATE_TEST_SUITE_P(, LostFactor, testing::Values(48, 9, 7, 1, 3, 18, 20, 22));

// A setting that the camera refuses on its return makes it start with its defaults.
using RefusedClock = ClassicChanges;

TEST_P(RefusedClock, EndsBinningAndSubsamplingToo)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = GetParam(), .board = sim::Board{0x80}}));
    // Binning if the sensor has any, otherwise subsampling.
    const Reduce reduce = vy_SetBinning(handle, VY_GET_BINNING_CAPS) ? vy_SetBinning : vy_SetSubSampling;
    ASSERT_EQ(reduce(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    // Lifting the limit for a moment lets the library accept and remember a clock that lies 4
    // above the range.
    bool& unlocked = BoardOf(GetLibrary().GetDevice(handle)->link).unlockMaxPixelClock;
    unlocked = true;
    const uint32_t tooFast = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE).max + 4;
    ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, tooFast), 0);
    // The limit has to be back before the replug, so that the remembered clock is refused when the
    // camera returns.
    unlocked = false;
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_NE(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET), tooFast);
    // The factor set above must be gone from the sensor as well as from the answers, or the image
    // would not match the area.
    ExpectImageAsTold();
    UseSmallArea();
    ExpectImageAsTold();
}

INSTANTIATE_TEST_SUITE_P(, RefusedClock, testing::Values(48, 9, 7, 12, 18, 22, 20));

// Each area has rows of another length, of which an exposure lasts a whole number.
TEST_F(SimulatedCameraTest, ExposureOutlivesManyAreas)
{
    for (const uint16_t sensorId : {7, 18}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        const VY_RECT area = UseSmallArea();
        const int32_t width = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX).x;
        // Ten images per second leave 100 ms for each, so the exposure of 8.34 ms is not cut short
        // by the frame time.
        ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 8.34), 0);
        const auto before = Ask<double>(vy_Exposure, VY_EXPOSURE_GET);
        // Twelve changes between the full and the small width. If each rounded the result of the
        // last to whole rows, the errors would add up and exceed the narrow tolerance.
        for (int change = 0; change < 6; ++change)
            for (const VY_RECT& next : {VY_RECT{0, area.y, width, area.height}, area})
                ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, next), 0);
        EXPECT_NEAR(Ask<double>(vy_Exposure, VY_EXPOSURE_GET), before, 1e-6);
    }
}

// Once the sensor no longer exposes by itself, the exposure that it had chosen counts, and not the one
// before.
TEST_F(SimulatedCameraTest, HeldExposureOutlivesANewSize)
{
    // Each case names the automatic control that the sensor has and the size it changes to at the
    // end.
    const struct
    {
        uint16_t sensorId;
        int32_t control;
        VY_PAIR next;
    } cases[]{{18, VY_AUTO_SET_SENSOR_BOTH, {752, 480}},
              {119, VY_AUTO_SET_SENSOR_BOTH, {1280, 720}},
              {523, VY_AUTO_SET_SENSOR_BOTH, {1280, 720}},
              {541, VY_AUTO_SET_SENSOR_EXPOSURE, {1280, 720}}};
    for (const auto& [sensorId, control, next] : cases) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        // The value is a copy, so that its address can be handed to the library.
        const auto exposeByItself = [&](double on) {
            return vy_SetAutoParameter(handle, control, &on, nullptr);
        };
        const auto use = [this](VY_PAIR size) {
            return Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, size.x, size.y});
        };
        ASSERT_EQ(exposeByItself(1), 0);
        // A few images of medium brightness let the sensor choose an exposure of its own.
        for (int image = 0; image < 4; ++image)
            Brightness(127);
        ASSERT_EQ(use({640, 480}), 0);
        ASSERT_EQ(exposeByItself(0), 0);
        // Read after the control is off, so this is the value that has to survive the next size.
        const double held = camera->Programmed()->exposureMs;
        ASSERT_EQ(use(next), 0);
        EXPECT_NEAR(camera->Programmed()->exposureMs, held, held * 0.02);
    }
}

// The image is too small for the factor that is asked for. The attempt ends the one that there is, and the
// sensor reads more or fewer rows for a while.
TEST_F(SimulatedCameraTest, RefusedFactorLeavesLightAndRate)
{
    // Each case has a factor in use, one of the other kind that has to be refused, and an area in
    // reduced pixels. In the first case halving the rows would leave two of four.
    const struct
    {
        uint16_t sensorId;
        Reduce now;
        int32_t mode;
        Reduce wanted;
        int32_t refused;
        VY_RECT area;
        double rate, exposure;
    } cases[]{
        {63, vy_SetBinning, VY_BINNING_X2, vy_SetSubSampling, VY_BINNING_Y2, {1472, 2744, 448, 4}, 20, 31},
        {23,
         vy_SetBinning,
         VY_BINNING_X2 | VY_BINNING_Y2,
         vy_SetSubSampling,
         VY_BINNING_Y4,
         {768, 596, 32, 4},
         20,
         31},
        {556, vy_SetSubSampling, VY_BINNING_Y2, vy_SetBinning, VY_BINNING_X2, {1792, 300, 128, 300}, 8, 60},
        {546, vy_SetBinning, VY_BINNING_OFF, vy_SetSubSampling, VY_BINNING_Y2, {4592, 3444, 320, 240}, 90, 5},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.sensorId);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = one.sensorId}));
        ASSERT_EQ(one.now(handle, one.mode), 0);
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, one.area), 0);
        // The rate comes before the exposure, because the period limits it: at 20 images per
        // second 31 ms fit into 50 ms.
        ASSERT_EQ(vy_SetFrameRate(handle, one.rate, nullptr), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, one.exposure), 0);
        // A copy, to be compared with what is programmed after the refusal.
        const sim::Output before = *camera->Programmed();
        ASSERT_NE(one.wanted(handle, one.refused), 0);
        const sim::Output after = *camera->Programmed();
        // The tolerance is a thousandth, 0.05 ms of a 50 ms period, so a rate that was worked out
        // for another number of rows does not pass.
        EXPECT_NEAR(after.periodMs, before.periodMs, before.periodMs * 0.001);
        EXPECT_NEAR(after.exposureMs, before.exposureMs, before.exposureMs * 0.001);
        // The last case has no factor in use and expects that none is left behind.
        EXPECT_EQ(one.now(handle, VY_GET_BINNING), one.mode);
    }
}

}
