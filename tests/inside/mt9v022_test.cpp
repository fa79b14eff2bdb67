// What only the MT9V022 has: knee points, and control of exposure and gain by the sensor itself.
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

namespace {

constexpr uint8_t kBus = 0x48;
// Sensor ids that Start hands to the simulated camera. The last one stands for a sensor with a
// shorter list of clocks: it refuses 20 and takes 12.
constexpr uint16_t kMono = 18, kColor = 19, kSlowClock = 83;

// SetUp opens the mono sensor, and a test that needs another one calls Start again. The tests look
// from two sides: Register reads what has arrived in the simulated sensor, while Ask, Auto and
// Knees read what the driver believes. Both must agree, also after Replug, when the sensor has to
// be given its settings again.
class Mt9v022 : public SimulatedCameraTest
{
protected:
    void SetUp() override { Start(kMono); }
    void Start(uint16_t id, sim::Board board = {0x40}) { OpenSensor({.sensorId = id, .board = board}); }
    // At 10 frames per second a frame lasts 100 ms, which leaves room for the exposures of 60 and
    // 90 ms that the tests ask for. A failure is only noted, because a function that returns a
    // value can't use ASSERT.
    VY_RECT UseSlowSmallArea()
    {
        const VY_RECT area = UseSmallArea();
        EXPECT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
        return area;
    }
    uint32_t Register(uint32_t address) { return camera->Register(kBus, address); }
    int32_t SetClock(uint32_t clock) { return Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock); }
    int32_t SetArea(VY_RECT area) { return Tell(vy_AOI, VY_AOI_SET, area); }
    int32_t SetExposure(double ms) { return Tell(vy_Exposure, VY_EXPOSURE_SET, ms); }
    double ExposureMs() { return Ask<double>(vy_Exposure, VY_EXPOSURE_GET); }

    // The same call sets and reads, so the value goes in by its address even when nothing is to
    // come back.
    int32_t SetAuto(int32_t command, double value)
    {
        return vy_SetAutoParameter(handle, command, &value, nullptr);
    }
    // Stays at 0 if the call fails without writing, so a caller that expects 0 relies on the check
    // in here to notice that.
    double Auto(int32_t command)
    {
        double value = 0;
        EXPECT_EQ(vy_SetAutoParameter(handle, command, &value, nullptr), 0);
        return value;
    }

    // Copies without a check of the length, so the list must not be longer than the array in
    // VY_KNEEPOINTS. Points that aren't given stay zero.
    int32_t SetKnees(std::initializer_list<VY_POINT> knees)
    {
        VY_KNEEPOINTS points{};
        points.count = static_cast<uint32_t>(knees.size());
        std::ranges::copy(knees, points.points);
        return vy_SetHdrKneepoints(handle, &points, sizeof points);
    }
    VY_KNEEPOINTS Knees()
    {
        VY_KNEEPOINTS points{};
        EXPECT_EQ(vy_GetHdrKneepoints(handle, &points, sizeof points), 0);
        return points;
    }
};

// ---- Knee points

TEST_F(Mt9v022, ShowsWhatIsTooBrightOnceThereAreKneePoints)
{
    UseSlowSmallArea();
    ASSERT_EQ(SetExposure(60), 0);
    // Taken before there are knee points, as the measure for what they must leave alone.
    const double dark = Brightness(50);
    // At 60 ms a wall comes out about twice as bright as its value, so 160 and 240 would be 320
    // and 480 and are both cut off at 255.
    EXPECT_EQ(Brightness(160), 255);
    EXPECT_EQ(Brightness(240), 255);

    ASSERT_EQ(SetKnees({{90, 60}}), 0);
    ASSERT_EQ(vy_EnableHdr(handle, 1), 0);
    // Read back instead of taken as 60, since the sensor may only come near the wanted height. It
    // is a percentage: 60 * 2.55 = 153.
    const double knee = Knees().points[0].y * 2.55;
    EXPECT_NEAR(knee, 0.6 * 255, 8);
    const auto expectKnee = [&] {
        // 50 reaches about 0.9 * 2 * 50 = 90 in the first part of the exposure, which is below the
        // knee at 153, so nothing is held back.
        EXPECT_NEAR(Brightness(50), dark, 1);
        // No more than that after 90 % of the exposure, and then the rest of the light.
        EXPECT_NEAR(Brightness(160), knee + 0.1 * 2 * 160, 3);
        // With the knee at 153 the last tenth adds 0.1 * 2 * 240 = 48, which gives 201, against
        // 185 for the wall of 160. The two can be told apart again.
        EXPECT_NEAR(Brightness(240), knee + 0.1 * 2 * 240, 3);
    };
    expectKnee();
    // The knee is a share of the exposure, so its place in the sensor has to move with each
    // change. There and back must end at the same picture.
    ASSERT_EQ(SetExposure(30), 0);
    ASSERT_EQ(SetExposure(60), 0);
    expectKnee();
    ASSERT_NO_FATAL_FAILURE(Replug());
    expectKnee();
    ASSERT_EQ(vy_EnableHdr(handle, 0), 0);
    EXPECT_EQ(Brightness(160), 255);
}

TEST_F(Mt9v022, KeepsKneePointsWithinWhatTheSensorCanDo)
{
    // Values out of range are moved to the nearest possible ones and not refused: 120 becomes 100,
    // and 40 becomes 57.
    ASSERT_EQ(SetKnees({{120, 40}}), 0);
    VY_KNEEPOINTS points = Knees();
    EXPECT_EQ(points.count, 1u);
    EXPECT_EQ(points.points[0].x, 100);
    EXPECT_EQ(points.points[0].y, 57);
    ASSERT_EQ(SetKnees({{80, 63}, {95, 80}}), 0);
    points = Knees();
    EXPECT_EQ(points.count, 2u);
    EXPECT_NEAR(points.points[0].x, 80, 0.5);
    EXPECT_NEAR(points.points[1].y, 80, 3);
    // Two points are the most. A third is an error and isn't dropped silently.
    EXPECT_NE(SetKnees({{80, 63}, {90, 70}, {95, 80}}), 0);

    // While the sensor reads an image it can't hold the next one back.
    const double longest = Ask<double>(vy_Exposure, VY_EXPOSURE_MAX);
    // Returns the earliest knee, in percent, that the driver allows at this exposure. It depends
    // on the exposure, so that must be set first.
    const auto lowestKnee = [&](double ms) {
        EXPECT_EQ(SetExposure(ms), 0);
        VY_KNEEPOINT_INFO info{};
        EXPECT_EQ(vy_GetHdrKneepointInfo(handle, &info, sizeof info), 0);
        EXPECT_EQ(info.count, 2u);
        return info.x_min;
    };
    EXPECT_EQ(lowestKnee(1), 57);
    const double rows = Register(0x06) + 480 - 2;
    // The register cancels out above the line, which leaves 488 * 100 / rows. With 45 in the
    // register, rows is 523 and the limit 93.3 %. From 857 rows on, the general minimum of 57
    // takes over.
    EXPECT_NEAR(lowestKnee(longest), std::max((rows - Register(0x06) + 10) * 100 / rows, 57.0), 0.1);
}

// The exposure of a camera that is reset allows later ones only.
TEST_F(Mt9v022, AFileBringsBackAnEarlyKneePoint)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "early.ini";
    ASSERT_EQ(SetExposure(5), 0);
    ASSERT_EQ(SetKnees({{58, 60}}), 0);
    // The file must keep the knee point in both cases, also when it was saved while knee points
    // were switched off.
    for (const uint32_t on : {1, 0}) {
        SCOPED_TRACE(on);
        ASSERT_EQ(vy_EnableHdr(handle, on), 0);
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        // Without the reset the camera would still have the old knee point, and the test would
        // pass even if the file held none.
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_EnableHdr(handle, 1), 0);
        // Compares the share and not a fixed number: if 0x0B holds 200, 0x08 must be 116, give or
        // take one. A knee that was fitted to the exposure after the reset would lie later.
        EXPECT_NEAR(Register(0x08), 0.58 * Register(0x0B), 1);
    }
}

// It then has no image by which it could take them over.
TEST_F(Mt9v022, KneePointsFollowAnExposureThatIsSetBetweenTriggers)
{
    UseSlowSmallArea();
    ASSERT_EQ(SetKnees({{90, 60}}), 0);
    ASSERT_EQ(vy_EnableHdr(handle, 1), 0);
    // No trigger is ever sent here, so the sensor takes no image during the changes.
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    for (const double ms : {60, 20}) {
        // Makes the count below cover this one change of the exposure. A driver that kept asking
        // for an image that never comes would go beyond the limit of 50.
        camera->ForgetRequests();
        ASSERT_EQ(SetExposure(ms), 0);
        EXPECT_LT(camera->Requests().size(), 50u);
        EXPECT_NEAR(Register(0x08), 0.9 * Register(0x0B), 1);
    }
}

// ---- Automatic control

TEST_F(Mt9v022, ChoosesItsExposureAndKeepsItWhenItIsSwitchedOff)
{
    UseSlowSmallArea();
    ASSERT_EQ(SetExposure(5), 0);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 1), 0);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_REFERENCE, 160), 0);
    // 90 ms still fits into the frame of 100 ms.
    ASSERT_EQ(SetAuto(VY_AUTO_SET_EXPOSURE_MAX, 90), 0);
    // The register holds a quarter of the reference: 160 / 4 = 40.
    EXPECT_EQ(Register(0xA5), 40u);
    // One wall is twice as bright as the other, yet both must come out near 160, which a fixed
    // exposure can't do.
    for (const uint8_t wall : {80, 160}) {
        Brightness(wall); // the sensor sees the scene
        EXPECT_NEAR(Brightness(wall), 160, 8);
    }
    // The exposure reached for the wall of 160, kept to compare with once the control is off.
    const double bright = ExposureMs();
    ASSERT_NO_FATAL_FAILURE(Replug());
    // The sensor has lost its registers by the replug, so a 1 in here means that the driver has
    // switched the control on again.
    EXPECT_EQ(Register(0xAF), 1u);
    EXPECT_EQ(Auto(VY_AUTO_GET_SENSOR_EXPOSURE), 1);
    Brightness(160);
    EXPECT_NEAR(Brightness(160), 160, 8);

    EXPECT_NE(vy_SetExposureTime(handle, VY_AUTO_EXPOSURE, nullptr), 0) << "not both at once";

    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 0), 0);
    EXPECT_EQ(Register(0xAF), 0u);
    EXPECT_NEAR(ExposureMs(), bright, 0.5);
    // The exposure was found for a wall of 160, so one of 80 now gives about 80. If the control
    // still ran, it would be lifted towards 160.
    EXPECT_LT(Brightness(80), 100) << "it stays as it was";
}

TEST_F(Mt9v022, ChoosesItsGain)
{
    UseSlowSmallArea();
    // The exposure is fixed and short: a quarter of the 60 ms at which a wall shows about twice
    // its value. The 160 would give about 80, so more than 200 can only come from gain.
    ASSERT_EQ(SetExposure(15), 0);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_GAIN, 1), 0);
    Brightness(160);
    // The first picture lets the control react, and only the second shows the result.
    const double reached = Brightness(160);
    EXPECT_GT(reached, 200);
    const int32_t gain = vy_SetHardwareGain(handle, VY_GET_GAIN, VY_KEEP, VY_KEEP, VY_KEEP);
    EXPECT_GT(gain, 30);
    // Lies below the gain of more than 30 that was reached, so the control has to step back and
    // the picture gets darker.
    ASSERT_EQ(SetAuto(VY_AUTO_SET_GAIN_MAX, 20), 0);
    Brightness(160);
    EXPECT_LT(Brightness(160), reached - 30);
    // The old limit and one more picture let the gain climb back before it is frozen. Switched off
    // any earlier, it would stay near 20.
    ASSERT_EQ(SetAuto(VY_AUTO_SET_GAIN_MAX, 100), 0);
    Brightness(160);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_GAIN, 0), 0);
    EXPECT_NEAR(vy_SetHardwareGain(handle, VY_GET_GAIN, VY_KEEP, VY_KEEP, VY_KEEP), gain, 2);
    EXPECT_NEAR(Brightness(160), reached, 8);
}

TEST_F(Mt9v022, RestsAtSpeedZeroAndMeasuresTheImage)
{
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 1), 0);
    // Speed zero stops the control in the sensor, but the driver goes on reporting it as switched
    // on. So the wish and the register are two things, and a later speed brings it back.
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SPEED, 0), 0);
    EXPECT_EQ(Register(0xAF), 0u);
    EXPECT_EQ(Auto(VY_AUTO_GET_SENSOR_EXPOSURE), 1);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SPEED, 50), 0);
    EXPECT_EQ(Register(0xAF), 1u);
    EXPECT_EQ(Register(0xA8), 1u);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SKIP, 200), 0);
    // The wanted 200 is cut to the highest value in use, 15, without an error.
    EXPECT_EQ(Register(0xA6), 15u);

    ASSERT_EQ(SetArea({32, 16, 320, 240}), 0);
    // The measured window is counted from the corner of the area and not of the sensor: it starts
    // at 0 despite the offset of 32, and ends at 320 - 1 and 240 - 1.
    EXPECT_EQ(Register(0x99), 0u);
    EXPECT_EQ(Register(0x9A), 319u);
    EXPECT_EQ(Register(0xA0), 239u);
    // 12 % of the pixels of the area: 9216 of 76800.
    EXPECT_EQ(Register(0xB0), 320u * 240 * 12 / 100);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(0xA8), 1u);
    EXPECT_EQ(Register(0xA6), 15u);
    EXPECT_EQ(Register(0xA0), 239u);
}

TEST_F(Mt9v022, LetsADarkSceneTakeLongerThanTheFrame)
{
    UseSlowSmallArea();
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 1), 0);
    Brightness(10);
    // The longest exposure that a dark wall gets as long as the frame rate is kept.
    const double longest = ExposureMs();
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_RATE, 1), 0);
    // The limit for the exposure is raised beyond the frame, and the frames may become longer with
    // it.
    EXPECT_EQ(Register(0xBD), 2047u);
    Brightness(10);
    Brightness(10);
    EXPECT_GT(ExposureMs(), longest * 1.5);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_RATE, 0), 0);
    EXPECT_LT(Register(0xBD), 2047u);
}

TEST_F(Mt9v022, ExposureAndGainAreTheTwoThatItControlsAsOne)
{
    constexpr uint32_t kExposureRuns = 1, kGainRuns = 2;
    // Checks the register against all three answers of the driver. Both together count as on only
    // if both bits are set, so 1 or 2 alone gives 0.
    const auto expect = [&](uint32_t running) {
        EXPECT_EQ(Register(0xAF), running);
        EXPECT_EQ(Auto(VY_AUTO_GET_SENSOR_EXPOSURE), running & kExposureRuns ? 1 : 0);
        EXPECT_EQ(Auto(VY_AUTO_GET_SENSOR_GAIN), running & kGainRuns ? 1 : 0);
        EXPECT_EQ(Auto(VY_AUTO_GET_SENSOR_BOTH), running == (kExposureRuns | kGainRuns) ? 1 : 0);
    };
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_BOTH, 1), 0);
    expect(kExposureRuns | kGainRuns);
    // Takes one of two away: 3 becomes 2, and the gain must go on.
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 0), 0);
    expect(kGainRuns);
    EXPECT_NE(SetAuto(VY_AUTO_SET_GAIN, 1), 0) << "the sensor does it";
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 1), 0);
    expect(kExposureRuns | kGainRuns);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_BOTH, 0), 0);
    expect(0);
}

// Also by a new area, for which the exposure is set again.
TEST_F(Mt9v022, KeepsTheExposureThatItsControlHasReached)
{
    ASSERT_EQ(SetExposure(2), 0);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_BOTH, 1), 0);
    for (int settles = 0; settles < 3; ++settles)
        Brightness(60);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_BOTH, 0), 0);
    const double reached = ExposureMs();
    // Far enough from the 2 ms at the start: if the new area brought those back, the last check
    // would miss by more than 4, with 2 allowed.
    ASSERT_GT(reached, 6);
    ASSERT_EQ(SetArea({0, 0, 752, 400}), 0);
    EXPECT_NEAR(ExposureMs(), reached, 2);
}

TEST_F(Mt9v022, GoesOnWithAllItsAutomaticFunctionsAfterAReplug)
{
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_BOTH, 1), 0);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_RATE, 1), 0);
    // The same checks before and after the replug, so the first round proves that the settings had
    // arrived at all.
    for (const bool again : {false, true}) {
        if (again)
            ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_EQ(Auto(VY_AUTO_GET_SENSOR_BOTH), 1);
        EXPECT_EQ(Auto(VY_AUTO_GET_SENSOR_RATE), 1);
        EXPECT_EQ(Register(0xAF), 3u);
        EXPECT_EQ(Register(0xBD), 2047u);
    }
}

TEST_F(Mt9v022, ExposesAsLongByItselfAfterAReplug)
{
    UseSmallArea(); // whose frames are shorter than the usual limit
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 1), 0);
    // Read and not written down as a number, since it follows from the small area. After the
    // replug it must be worked out from that area again.
    const uint32_t longest = Register(0xBD);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(0xBD), longest);
}

// ---- Clock, colours and test images

TEST_F(Mt9v022, NeedsAClockForItsBinningAndFillsNarrowRows)
{
    ASSERT_EQ(SetArea({0, 0, 636, 480}), 0);
    EXPECT_EQ(Register(0x05), 47u);
    ASSERT_EQ(SetArea({0, 0, 640, 480}), 0);
    EXPECT_EQ(Register(0x05), 113u);
    // Binning needs a clock of at least 8, and this is held from both sides: at 5 binning is
    // refused, and once it is on, a clock of 7 is.
    ASSERT_EQ(SetClock(5), 0);
    EXPECT_NE(vy_SetBinning(handle, VY_BINNING_X2), 0);
    ASSERT_EQ(SetClock(8), 0);
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2), 0);
    EXPECT_EQ(Register(0x0D) & 0xF, 4u);
    EXPECT_EQ(SetClock(7), VY_ERROR_PARAMETER);

    Start(kSlowClock);
    EXPECT_NE(SetClock(20), 0);
    EXPECT_EQ(SetClock(12), 0);
    EXPECT_EQ(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_COUNT), 2u);
}

TEST_F(Mt9v022, ShowsTestImagesWithoutItsColorGains)
{
    Start(kColor);
    UseSlowSmallArea();
    // Red and blue get 60 and green none, so a grey picture would show at once if the gains still
    // worked on it.
    ASSERT_EQ(vy_SetHardwareGain(handle, 0, 60, 0, 60), 0);
    ASSERT_EQ(vy_SetSensorTestImage(handle, 0x20000, 512), 0);
    const Picture grey = Take(sim::Tiles, VY_CM_BGR8_PACKED, 24);
    EXPECT_NEAR(grey.Mean(0), grey.Mean(1), 3);
    // 512 is half of the range, which ends below 1024, and so is 128 in 8 bits.
    EXPECT_NEAR(grey.Mean(2), 128, 4);
    EXPECT_EQ(vy_SetSensorTestImage(handle, 0x20000, 1024), VY_ERROR_PARAMETER);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
    const auto redGain = [this] {
        return vy_SetHardwareGain(handle, VY_GET_RED_GAIN, VY_KEEP, VY_KEEP, VY_KEEP);
    };
    EXPECT_EQ(redGain(), 60);
    ASSERT_EQ(vy_SetSensorTestImage(handle, 0x20000, 512), 0);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(redGain(), 60) << "a new start ends the test image";

    const auto scene = [&] { return Take(sim::Wall(40, 40, 40), VY_CM_BGR8_PACKED, 24); };
    // The picture with the gains at work. Later ones are compared with it as a whole, so a gain
    // that is only nearly back is noticed.
    const Picture red = scene();
    // A refused test image must not have suspended the gains on its way to the error.
    EXPECT_NE(vy_SetSensorTestImage(handle, 3, 0), 0);
    EXPECT_EQ(scene(), red) << "without a test image there are gains";
    ASSERT_EQ(vy_SetSensorTestImage(handle, 0x20000, 512), 0);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(scene(), red);

    const double plain = Brightness(40);
    ASSERT_EQ(vy_SetHardwareGamma(handle, 1), 0);
    EXPECT_GT(Brightness(40), plain * 1.5);
}

// ---- Failing requests

TEST_F(Mt9v022, GetsTheColorGainsBackThatATestImageHasSuspendedOrSaysWhyNot)
{
    ASSERT_NO_FATAL_FAILURE(Start(kColor));
    uint32_t images = 0;
    ASSERT_EQ(vy_GetSupportedTestImages(handle, &images), 0);
    const auto show = [&](uint32_t image) { return vy_SetSensorTestImage(handle, image, 0); };
    ASSERT_EQ(vy_SetHardwareGain(handle, 10, 30, 20, 10), 0);
    // Picks the lowest bit that is set, so any supported image will do: 6 & -6 is 2.
    ASSERT_EQ(show(images & -images), 0);
    ForEachFailingRequest([&] { return show(VY_TEST_IMAGE_OFF); },
                          [&](int32_t result) {
                              // After a failure a second try must succeed. Either way the red gain
                              // must then be 30 again, however far the first try got.
                              EXPECT_EQ(result == 0 ? 0 : show(VY_TEST_IMAGE_OFF), 0);
                              EXPECT_EQ(
                                  vy_SetHardwareGain(handle, VY_GET_RED_GAIN, VY_KEEP, VY_KEEP, VY_KEEP), 30);
                              // Puts the test image back, so that the next round has suspended
                              // gains to restore.
                              EXPECT_EQ(show(images & -images), 0);
                          });
}

TEST_F(Mt9v022, OpensOrSaysWhyNot)
{
    ExpectOpenToFailCleanly();
}

TEST_F(Mt9v022, GoesOnAfterAFailedChange)
{
    const VY_RECT area = UseSmallArea();
    // The second function of each pair undoes the first, so the next pair starts from the small
    // area, the clock of 20 and no binning.
    ExpectChangeToFailCleanly([&] { return SetArea({0, 0, 64, 32}); }, [&] { return SetArea(area); });
    ExpectChangeToFailCleanly([&] { return SetClock(10); }, [&] { return SetClock(20); });
    ExpectChangeToFailCleanly([&] { return vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2); },
                              [&] { return vy_SetBinning(handle, VY_BINNING_OFF); });
}

}
