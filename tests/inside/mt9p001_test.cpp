// What only the MT9P001 has, seen in its images and registers.
#include "devicedriver/requests.h"
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

#include <array>

namespace {

// Drives a simulated camera with this sensor through the C interface and compares registers,
// reported times and measured brightness with each other. Start opens a sensor on a board, and a
// later Start within a test replaces it. The tests of gain, boost and black level fix area and
// exposure first, because only then does a change of brightness come from the setting under test.
// Where a setting has to outlast a lost connection, Replug stands between setting it and checking
// it.
constexpr uint8_t kBus = 0x48;
constexpr uint16_t kMono = 11, kColor = 12, kNewerColor = 91, kFixedClock = 73;
constexpr sim::Board kUsb2{0x40}, kUsb3 = sim::FastBoard(0x60);

class Mt9p001 : public SimulatedCameraTest
{
protected:
    void Start(uint16_t id, sim::Board board = kUsb3) { OpenSensor({.sensorId = id, .board = board}); }
    // One address holds a whole register here, so nothing has to be put together from bytes.
    uint32_t Register(uint32_t address) { return camera->Register(kBus, address); }
    int32_t SetClock(uint32_t clock) { return Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock); }
    int32_t SetArea(VY_RECT area) { return Tell(vy_AOI, VY_AOI_SET, area); }
    int32_t SetExposure(double ms) { return Tell(vy_Exposure, VY_EXPOSURE_SET, ms); }

    // A member and not a local, so that the folder lasts while cameras are closed and opened
    // within a test.
    const SettingsFolder settings;
};

TEST_F(Mt9p001, CountsItsExposuresInRowsOfTheWholeWidth)
{
    Start(kColor);
    ASSERT_EQ(SetClock(96), 0);
    // 3464 clocks at 96 MHz. The shortest exposure is about 232 clocks less than one step, so it
    // is no multiple of the step.
    EXPECT_NEAR(Ask<double>(vy_Exposure, VY_EXPOSURE_INC), 0.0360833, 1e-6);
    EXPECT_NEAR(Ask<double>(vy_Exposure, VY_EXPOSURE_MIN), 0.0336671, 1e-6);
    // Less than the shortest exposure is accepted and raised; the register then holds 2 rows.
    ASSERT_EQ(SetExposure(0.01), 0);
    EXPECT_EQ(Register(0x09), 2u);

    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    // The window is written in sensor pixels, so subsampling by two leaves 1918 and 2562 there and
    // not half of them.
    const std::array<uint32_t, 4> window{Register(1), Register(2), Register(3), Register(4)};
    EXPECT_EQ(window, (std::array<uint32_t, 4>{64, 32, 1918, 2562}));
}

TEST_F(Mt9p001, TakesTheClocksThatItsBoardCarries)
{
    // Most refused clocks lie just above the range, but 51 and 107 lie within it: these boards
    // have gaps, so checking the two ends alone is not enough.
    const struct
    {
        uint16_t id;
        sim::Board board;
        uint32_t lowest, highest, highestBinned, refused;
    } cases[]{
        {kColor, kUsb2, 5, 43, 56, 57},        {kMono, sim::FastBoard(0x62), 25, 104, 104, 51},
        {kColor, {0x80}, 4, 103, 123, 124},    {kColor, {0x8B}, 5, 104, 113, 107},
        {kFixedClock, {0x40}, 24, 24, 24, 25},
    };
    for (const auto& one : cases) {
        // The conversion makes the trace show a number; a plain byte would be printed as a
        // character.
        SCOPED_TRACE(int{one.board.type});
        Start(one.id, one.board);
        const auto range = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE);
        EXPECT_EQ(range.min, one.lowest);
        EXPECT_EQ(range.max, one.highest);
        ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
        EXPECT_EQ(Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE).max, one.highestBinned);
        EXPECT_EQ(SetClock(one.highestBinned), 0);
        EXPECT_EQ(SetClock(one.refused), VY_ERROR_PARAMETER);
        ASSERT_NO_FATAL_FAILURE(Replug());
        // Also shows that the refused clock above changed nothing.
        EXPECT_EQ(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET), one.highestBinned);
        // The clock is still the highest for a binned image, such as 56 where the full image takes
        // 43 at most, so it has to come down by itself.
        ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_OFF), 0);
        EXPECT_LE(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET), one.highest) << "the clock follows";
    }
}

// While it is closed, the board has a slower one.
TEST_F(Mt9p001, HasItsFixedClockAgainWhenItIsOpenedAgain)
{
    Start(kFixedClock);
    const double bright = Brightness(250);
    Close();
    // The same camera is opened again, so it comes with the clock that closing left. Staying at
    // that one would change the brightness.
    Open(*camera);
    EXPECT_NEAR(Brightness(250), bright, 1);
}

TEST_F(Mt9p001, HasTwoGenerationsOfAmplifiers)
{
    Start(kNewerColor);
    ASSERT_EQ(vy_SetHardwareGain(handle, 20, 30, 0, 0), 0);
    EXPECT_EQ(Register(0x2D), 0x0659u);
    // Only red is changed, from 30 to 0. The master gain of 20 is kept and must still show in the
    // word, although the call does not name it.
    ASSERT_EQ(vy_SetHardwareGain(handle, VY_KEEP, 0, VY_KEEP, VY_KEEP), 0);
    EXPECT_EQ(Register(0x2D), 0x064Au) << "still doubled";

    Start(kMono);
    // The low byte grows up to 0x3F at 49. Beyond that the high byte takes over, so 100 differs
    // from 49 only there.
    for (const auto& [gain, word] : {std::pair{48, 0x013Eu}, {49, 0x013Fu}, {100, 0x343Fu}}) {
        ASSERT_EQ(vy_SetHardwareGain(handle, gain, VY_KEEP, VY_KEEP, VY_KEEP), 0);
        EXPECT_EQ(Register(0x35), word);
    }
    // What the application is told is what the image shows.
    UseSmallArea();
    // 10 frames a second leave 100 ms for each, so the exposure of 20 ms fits and stays the same
    // for both gains.
    ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
    ASSERT_EQ(SetExposure(20), 0);
    // EXPECT_EQ and not ASSERT_EQ, because the lambda returns a value. The wall is dim so that the
    // amplified image does not reach white, which would flatten the ratio.
    const auto brightnessAt = [&](int32_t gain) {
        EXPECT_EQ(vy_SetHardwareGain(handle, gain, VY_KEEP, VY_KEEP, VY_KEEP), 0);
        return Brightness(40);
    };
    const double plain = brightnessAt(0);
    // The factor is told in percent, hence the division by 100.
    EXPECT_NEAR(brightnessAt(55) / plain, vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_OF, 55) / 100.0, 0.2);
}

TEST_F(Mt9p001, BoostsTheGainOfColorsOnly)
{
    Start(kMono);
    // A sensor without boost says so in its capabilities and also refuses the call.
    EXPECT_EQ(vy_SetGainBoost(handle, VY_GET_GAIN_BOOST_CAPS), 0);
    EXPECT_NE(vy_SetGainBoost(handle, 1), 0);

    Start(kColor);
    UseSmallArea();
    ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
    ASSERT_EQ(SetExposure(50), 0);
    const double plain = Brightness(40);
    ASSERT_EQ(vy_SetGainBoost(handle, 1), 0);
    EXPECT_GT(Brightness(40), plain * 1.3);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_GT(Brightness(40), plain * 1.3);
    ASSERT_EQ(vy_SetGainBoost(handle, 0), 0);
    EXPECT_NEAR(Brightness(40), plain, 1);
}

TEST_F(Mt9p001, OpensAllRowsAtOnceAfterATrigger)
{
    Start(kColor);
    ASSERT_EQ(SetArea({0, 0, 640, 480}), 0);
    ASSERT_EQ(vy_SetFrameRate(handle, 5, nullptr), 0);
    ASSERT_EQ(SetExposure(60), 0);
    const double row = Ask<double>(vy_Exposure, VY_EXPOSURE_INC);
    // Read before the trigger replaces it by 8, to be compared at the end.
    const uint32_t blankRows = Register(0x06);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    EXPECT_EQ(Register(0x1E) & 0x180, 0x100u);
    EXPECT_EQ(Register(0x06), 8u);
    uint32_t delay = 0, duration = 0;
    ASSERT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
    // Rows open one after another, so the flash has to wait until the last of the 480 is open, and
    // what remains of the 60 ms is the time they share. With rows of 0.05 ms that would be a delay
    // of 24000 and a duration of 36000 microseconds.
    EXPECT_NEAR(delay, 480 * row * 1000, 2);
    EXPECT_NEAR(duration, 60000 - 480 * row * 1000, 100);

    ASSERT_EQ(vy_SetGlobalShutter(handle, 1), 0);
    EXPECT_EQ(Register(0x1E) & 0x180, 0x180u);
    EXPECT_EQ(Register(0x30), 1u);
    ASSERT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
    // With all rows opening together there is nothing to wait for, and the whole exposure can be
    // lit.
    EXPECT_EQ(delay, 0u);
    EXPECT_NEAR(duration, 60000, 100);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(0x1E) & 0x180, 0x180u);

    ASSERT_EQ(vy_SetGlobalShutter(handle, 0), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    EXPECT_EQ(Register(0x1E) & 0x180, 0u);
    // Leaving the trigger mode has to restore the rows of the free-running rate, not keep the 8.
    EXPECT_EQ(Register(0x06), blankRows);
}

TEST_F(Mt9p001, TellsTheDriverHowLongAllRowsTakeToOpen)
{
    Start(kColor, kUsb2);
    UseSmallArea();
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    ASSERT_EQ(vy_SetGlobalShutter(handle, 1), 0);
    for (const uint32_t clock : {5u, 40u}) {
        ASSERT_EQ(SetClock(clock), 0);
        // The driver gets its configuration with a capture, so an image has to be taken after each
        // change of the clock before the last request is looked at.
        Take(sim::Tiles);
        // 64128 clocks divided by the clock in MHz are microseconds, rounded down: 12825 at 5 and
        // 1603 at 40.
        EXPECT_EQ(LastSent<CaptureConfigRecord>(request::CaptureConfiguration).trigger.globalResetTime,
                  64128 / clock);
    }
}

TEST_F(Mt9p001, ExposesForLongerWhereTheMachineAllowsIt)
{
    Start(kColor);
    EXPECT_NE(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
    Close();
    // Written while the camera is closed, so that the next opening finds the permission.
    settings.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nMtp001LongExpSupport = 1\n");
    Start(kColor);
    // Taken before long exposures are switched on; the setting only allows them and does not start
    // them.
    const double longest = Ask<double>(vy_Exposure, VY_EXPOSURE_MAX);
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
    EXPECT_EQ(Register(0x05), 0x0FFFu);
    EXPECT_GT(Ask<double>(vy_Exposure, VY_EXPOSURE_MAX), 2.5 * longest);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(0x05), 0x0FFFu);
}

TEST_F(Mt9p001, HasBlackLevelAndTestImages)
{
    Start(kColor);
    UseSmallArea();
    // With next to no exposure and a dark wall, the brightness measured below is the black level
    // alone.
    ASSERT_EQ(SetExposure(0.01), 0);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 0u), 0);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 10u), 0);
    EXPECT_EQ(Register(0x60), 449u);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 255u), 0);
    EXPECT_NEAR(Brightness(0), 32, 3);

    // 2048 of 4095 is half of the range, hence 127 of 255.
    const struct
    {
        uint32_t image;
        int32_t value;
        double brightness;
    } images[]{{VY_TEST_IMAGE_WHITE, 0, 255}, {VY_TEST_IMAGE_BLACK, 0, 0}, {0x10000, 2048, 127}};
    for (const auto& [image, value, brightness] : images) {
        ASSERT_EQ(vy_SetSensorTestImage(handle, image, value), 0);
        EXPECT_NEAR(Brightness(100), brightness, 2);
    }
    // 5000 is above the 12 bits of a pixel value, and 3 is no single image.
    EXPECT_EQ(vy_SetSensorTestImage(handle, 0x40000, 5000), VY_ERROR_PARAMETER);
    EXPECT_NE(vy_SetSensorTestImage(handle, 3, 0), 0);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
    // The black level set before the test images is in force again.
    EXPECT_NEAR(Brightness(0), 32, 3);
}

TEST_F(Mt9p001, OpensOrSaysWhyNot)
{
    Start(kColor);
    ExpectOpenToFailCleanly();
}

TEST_F(Mt9p001, GoesOnAfterAFailedChange)
{
    Start(kColor);
    const VY_RECT area = UseSmallArea();
    // The small area and the clock of 24 are where each failed attempt has to be able to return
    // to.
    ExpectChangeToFailCleanly([&] { return SetArea({0, 0, 64, 32}); }, [&] { return SetArea(area); });
    ExpectChangeToFailCleanly([&] { return SetClock(10); }, [&] { return SetClock(24); });
    ExpectChangeToFailCleanly([&] { return vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2); },
                              [&] { return vy_SetBinning(handle, VY_BINNING_OFF); });
}

}
