// How the PYTHON cameras turn light into pixels: exposure, gain, black level, knee points, test images and
// the correction of their fixed pattern.
#include "tests/inside/python_camera.h"

namespace {

// ---- Light

TEST_F(PythonCamera, LongExposuresTakeTheFrameAlong)
{
    for (const uint16_t id : kOneOfEachDesign)
        for (const int32_t trigger : {VY_TRIGGER_OFF, VY_TRIGGER_SOFTWARE}) {
            ASSERT_NO_FATAL_FAILURE(Use(id));
            ASSERT_EQ(vy_SetExternalTrigger(handle, trigger), 0);
            ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
            // The limit is part of the design: the k2000 ends at one second, the others at five.
            EXPECT_NEAR(Ask<double>(vy_Exposure, VY_EXPOSURE_MAX), id == k2000 ? 1000 : 5000, 2);
            ASSERT_EQ(Expose(800), 0);
            // The area and the clock are changed after the exposure was set. Both alter the length
            // of a line, so the number of lines has to be computed anew to keep the 800 ms.
            ASSERT_EQ(SetArea({64, 8, 256, 32}), 0);
            ASSERT_EQ(SetClock(Clocks().front()), 0);
            EXPECT_NEAR(camera->Programmed()->exposureMs, 800, 4);
            // An exposure this long does not fit into the usual frame, so the period grows along
            // with it and is about the same.
            EXPECT_NEAR(camera->Programmed()->periodMs, 800, 4);
            // The light for each unit of the pattern: 20 * 1.25 = 25 for the k2000, 50 for the
            // k500 and 60 for the k480 with its basic gain. The pattern value 2 is so low that
            // even the last one gives 120 and does not clip.
            const double light = (id == k2000 ? 20 : 40) * 1.25 * (id == k480 ? 1.2 : 1);
            EXPECT_NEAR(Brightness(2), 2 * light, 3);

            ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 0u), 0);
            // After the end of long exposures the highest possible rate must be free again. A
            // frame that stayed long would show here, as would an exposure above 5 ms.
            const double fastest = SetRate(10000);
            EXPECT_NEAR(1000 / camera->Programmed()->periodMs, fastest, fastest * 0.05);
            EXPECT_LT(camera->Programmed()->exposureMs, 5);
        }
}

TEST_F(PythonCamera, LongExposuresLeaveRateAndLightAsTheyWere)
{
    const auto endLongExposures = [&] { return Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 0u); };
    // Three ways to leave long exposures: at once, after another exposure was set, and after the
    // camera was plugged in again. The sum in the second is 0 when both calls succeed.
    const std::vector<std::function<int32_t()>> ways{
        endLongExposures,
        [&] { return Expose(800) + endLongExposures(); },
        [&] {
            Replug();
            return endLongExposures();
        },
    };
    for (const uint16_t id : kOneOfEachDesign)
        for (size_t way = 0; way < ways.size(); ++way) {
            SCOPED_TRACE(testing::Message() << id << ", way " << way);
            ASSERT_NO_FATAL_FAILURE(Use(id));
            SetRate(20);
            ASSERT_EQ(Expose(5), 0);
            // A copy, because the state of the camera changes with the next calls. At 20 images a
            // second it has a period of 50 ms and an exposure of 5 ms.
            const sim::Output before = *camera->Programmed();
            ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
            // Switching on alone already makes the exposure long. Without this check the test
            // would also pass if nothing had happened.
            ASSERT_GT(camera->Programmed()->exposureMs, 400);
            ASSERT_EQ(ways[way](), 0);
            EXPECT_NEAR(camera->Programmed()->exposureMs, before.exposureMs, 0.1);
            EXPECT_NEAR(camera->Programmed()->periodMs, before.periodMs, 0.1);
        }
}

TEST_F(PythonCamera, EachStepOfGainGivesItsFactor)
{
    for (const uint16_t id : {k2000, k500}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        // The source gain of 30 multiplies everything below by 1.3 and is the highest value
        // allowed.
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, 30), 0);
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, 31), VY_ERROR_PARAMETER);
        for (int gain = 0; gain <= 100; ++gain) {
            ASSERT_EQ(SetGain(gain), 0);
            // The factor rises from 1 to 2 in the lower half and from 2 to 4 in the upper one, and
            // both formulas give 2 at 50. A gain of 25 stands for 1.5 and one of 75 for 3, each
            // times 1.3.
            const double factor = 1.3 * (gain < 50 ? 1 + gain / 50.0 : gain / 25.0);
            EXPECT_NEAR(camera->Programmed()->gains.green, factor, factor * 0.04) << gain;
        }
    }
}

TEST_F(PythonCamera, TheBlackLevelIsATargetOrAnOffset)
{
    ASSERT_NO_FATAL_FAILURE(Use(k500));
    UseSmallArea();
    const double plain = Brightness(250);
    // The shifts count in 10 bits. As an offset, a value v moves the image by 2 * v - 255, so 128
    // gives 1 and 120 gives -15. In automatic mode 255 is a target of about half that, 127.
    const std::tuple<uint32_t, uint32_t, double> cases[]{
        {1, 255, 127}, {0, 255, 255}, {0, 128, 1}, {0, 120, -15}};
    for (const auto& [automatic, offset, shift] : cases) {
        ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, automatic), 0);
        ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, offset), 0);
        SleepAndWake();
        // The image has 8 bits, so a shift counts a quarter: 255 makes it brighter by about 64.
        // The camera has been in standby before, so the values must have survived that too.
        EXPECT_NEAR(Brightness(250), plain + shift / 4, 1) << offset;
    }
    // The last case left the automatic black level off, and the correction is refused then. The
    // calibration test below shows the other direction: with the correction on, the automatic
    // cannot be switched off.
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_FPN, 1), VY_ERROR_NOT_SUPPORTED);
}

TEST_F(PythonCamera, KneePointsHoldBackWhatIsBright)
{
    for (const int32_t trigger : {VY_TRIGGER_OFF, VY_TRIGGER_SOFTWARE}) {
        ASSERT_NO_FATAL_FAILURE(Use(k500));
        Bench(sim::python::LampFactor, 4);
        UseSmallArea();
        SetRate(40);
        ASSERT_EQ(vy_SetExternalTrigger(handle, trigger), 0);
        ASSERT_EQ(Expose(20), 0);
        // In this light a pattern value counts four times. 127 would give 508 and is cut to 255,
        // while 10 gives 40 and stays below all knee points used here.
        ASSERT_EQ(Brightness(127), 255) << "twice as much as white";

        ASSERT_EQ(SetKnees({{80, 40}}), 0);
        ASSERT_EQ(vy_EnableHdr(handle, 1), 0);
        EXPECT_NEAR(Brightness(10), 40, 2) << "dark parts stay as they are";
        const double oneKnee = Brightness(127);
        // With the point {80, 40} a bright pixel is held at about 40 percent until 80 percent of
        // the exposure are over. In the remaining 20 percent it collects light at twice the rate
        // for white, so 0.42 + 0.4 = 0.82 of 255, about 209.
        EXPECT_NEAR(oneKnee, 255 * (0.42 + 0.2 * 2), 10);
        SleepAndWake();
        EXPECT_NEAR(Brightness(127), oneKnee, 1) << "after standby";

        // A later point must not lie lower than an earlier one. The next line gives valid points
        // in reverse order, which is allowed.
        EXPECT_EQ(SetKnees({{80, 60}, {95, 50}}), VY_ERROR_PARAMETER);
        ASSERT_EQ(SetKnees({{95, 52}, {80, 40}}), 0);
        const double twoKnees = Brightness(127);
        // The second point holds the pixel at about 52 percent until 95 percent of the time. Only
        // 5 percent are left, which adds 0.1 and gives about 158.
        EXPECT_NEAR(twoKnees, 255 * (0.52 + 0.05 * 2), 10);
        Replug();
        EXPECT_NEAR(Brightness(127), twoKnees, 1) << "after a replug";
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), VY_ERROR_NOT_SUPPORTED);

        ASSERT_EQ(vy_EnableHdr(handle, 0), 0);
        EXPECT_EQ(Brightness(127), 255);
    }
    for (const uint16_t id : {k2000, k480}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        EXPECT_EQ(vy_EnableHdr(handle, 1), VY_ERROR_NOT_SUPPORTED);
    }
}

TEST_F(PythonCamera, KneePointsComeBackAfterAnExposureOrAClockThatLimitsThem)
{
    ASSERT_NO_FATAL_FAILURE(Use(k500));
    Bench(sim::python::LampFactor, 4);
    UseSmallArea();
    SetRate(40);
    ASSERT_EQ(SetKnees({{80, 20}, {95, 50}}), 0);
    ASSERT_EQ(vy_EnableHdr(handle, 1), 0);
    // Returns the level of the first point and the time of the last, the two values that the
    // limits below move. They are what the camera really uses, not what was asked for.
    const auto told = [&] {
        VY_KNEEPOINTS points{};
        EXPECT_EQ(vy_GetHdrKneepoints(handle, &points, sizeof points), 0);
        return std::pair{points.points[0].y, points.points[1].x};
    };
    const uint32_t clock = Clock();
    ASSERT_EQ(Expose(20), 0);
    const double before = Brightness(127);
    const auto [lowest, last] = told();

    // In an exposure this short the last point cannot come as late as wished, so it moves forward.
    // At the highest clock the first level cannot be as low as 20 and is raised.
    ASSERT_EQ(Expose(0.1), 0);
    EXPECT_LT(told().second, last);
    ASSERT_EQ(SetClock(Clocks().back()), 0);
    EXPECT_GT(told().first, lowest);
    ASSERT_EQ(SetClock(clock), 0);
    ASSERT_EQ(Expose(20), 0);
    // Both limits are gone, so the points must be the old ones again. This only works if the
    // wished points are kept apart from the limited ones.
    EXPECT_EQ(told(), std::pair(lowest, last));
    EXPECT_NEAR(Brightness(127), before, 1);
}

TEST_F(PythonCamera, KneePointsComeBackWithAColorModeThatIsNotRaw)
{
    for (const uint16_t id : {k500 + 1, k1300 + 1}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        Bench(sim::python::LampFactor, 4);
        UseSmallArea();
        SetRate(40);
        const auto brightness = [&] { return Take(sim::Wall(127, 127, 127), VY_CM_SENSOR_RAW8).Mean(); };
        // The result is not needed. The call sets the raw color mode before the knee points are
        // switched on.
        brightness();
        ASSERT_EQ(Expose(20), 0);
        ASSERT_EQ(SetKnees({{80, 40}}), 0);
        ASSERT_EQ(vy_EnableHdr(handle, 1), 0);
        const double before = brightness();
        // Without knee points the image would be at 255, so this shows that they work before they
        // are compared.
        ASSERT_LT(before, 250);
        // The camera is plugged in again while it has a color mode that is not raw. The next image
        // asks for the raw mode, and the points have to be active in it as before.
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGR8_PACKED), 0);
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_NEAR(brightness(), before, 1);
    }
}

TEST_F(PythonCamera, KneePointsAreTheSameFromASetInTheCamera)
{
    constexpr const char* kSet = "/cam/set1";
    const auto knees = [&] {
        VY_KNEEPOINTS points{};
        EXPECT_EQ(vy_GetHdrKneepoints(handle, &points, sizeof points), 0);
        return points;
    };
    ASSERT_NO_FATAL_FAILURE(Use(k500));
    Bench(sim::python::LampFactor, 4);
    UseSmallArea();
    SetRate(40);
    ASSERT_EQ(Expose(20), 0);
    // This set is saved with the knee points off, so loading it must not switch them on.
    ASSERT_EQ(vy_SaveParameters(handle, kSet), 0);
    ASSERT_EQ(vy_LoadParameters(handle, kSet), 0);
    EXPECT_EQ(Brightness(127), 255) << "they are off, as before";

    ASSERT_EQ(vy_EnableHdr(handle, 1), 0);
    // Nobody has set points yet, so these two are what the camera begins with. After SetKnees with
    // a single point the count must fall to 1.
    EXPECT_EQ(knees().count, 2u);
    ASSERT_EQ(SetKnees({{80, 40}}), 0);
    EXPECT_EQ(knees().count, 1u);
    const double oneKnee = Brightness(127);
    ASSERT_EQ(vy_SaveParameters(handle, kSet), 0);
    // They are switched off before loading, so that the points and their effect can only come from
    // the set.
    ASSERT_EQ(vy_EnableHdr(handle, 0), 0);
    ASSERT_EQ(vy_LoadParameters(handle, kSet), 0);
    EXPECT_EQ(knees().count, 1u);
    EXPECT_NEAR(Brightness(127), oneKnee, 1);
}

TEST_F(PythonCamera, ShowsItsTestImages)
{
    // The first eight pixels of the steps. The k2000 rises by 0x91 with each pixel until the last
    // is full white; the k500 has four steps of 0x144 and then begins again. The empty list of the
    // k480 skips this image.
    const std::pair<uint16_t, Words> cases[]{
        {k2000, {0, 0x91, 0x122, 0x1B3, 0x244, 0x2D5, 0x366, 0x3FF}},
        {k500, {0, 0x144, 0x288, 0x3FF, 0, 0x144, 0x288, 0x3FF}},
        {k480, {}},
    };
    const auto firstPixels = [&] {
        const Picture picture = Take(sim::Tiles, VY_CM_SENSOR_RAW10, 16);
        Words pixels;
        for (int x = 0; x < std::min(8, picture.width); ++x)
            pixels.push_back(picture.At(x, 0));
        return pixels;
    };
    for (const auto& [id, steps] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        const VY_RECT area = UseSmallArea();
        ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
        EXPECT_EQ(firstPixels(), Words(8, 0x3FF));
        ASSERT_EQ(vy_SetSensorTestImage(handle, kGreyImage, 0x2A5), 0);
        // 0x400 is one more than 10 bits can hold. Neither this refusal nor the next may disturb
        // the grey image, which must still be there after standby.
        EXPECT_NE(vy_SetSensorTestImage(handle, kGreyImage, 0x400), 0);
        EXPECT_NE(vy_SetSensorTestImage(handle, kCalibrationImage, 1), 0);
        uint32_t offered = 0;
        EXPECT_EQ(vy_GetSupportedTestImages(handle, &offered), 0);
        // The grey image has to be offered and the calibration image must not be, so the mask
        // leaves just the bit of the first.
        EXPECT_EQ(offered & (kGreyImage | kCalibrationImage), kGreyImage);
        SleepAndWake();
        EXPECT_EQ(firstPixels(), Words(8, 0x2A5));
        if (!steps.empty()) {
            ASSERT_EQ(vy_SetSensorTestImage(handle, kStepsImage, 0), 0);
            EXPECT_EQ(firstPixels(), steps);
        }
        ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {area.x, area.y}));
    }
}

// ---- Fixed pattern

TEST_F(PythonCamera, ACalibrationFlattensEachColumnAtTheHighClocks)
{
    ASSERT_NO_FATAL_FAILURE(Use(k500));
    Bench(sim::python::LampFactor, 4);
    camera->ColumnPattern(0.04);
    EXPECT_GT(Roughness(), 5);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_FPN_DATA), 0u);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_FPN, 1), VY_ERROR_NOT_CALIBRATED);

    // Roughness has just set the rate and the exposure, so this brightness belongs to the same
    // exposure as the one compared later.
    const double usual = Brightness();
    ASSERT_EQ(Calibrate(), 0);
    // The calibration may use other clocks while it runs, but the clock and the list of the k500
    // must be as before. It does not switch the correction on by itself.
    EXPECT_EQ(Clock(), 160u);
    EXPECT_EQ(Clocks().size(), 22u);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_FPN), 0u);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_FPN, 1), 0);
    ASSERT_EQ(SetClock(288), 0);
    EXPECT_LE(Roughness(), 2);
    EXPECT_NEAR(Brightness(), usual, usual * 0.2) << "hardly brighter or darker";

    ASSERT_NO_FATAL_FAILURE(Reopen());
    // The correction was on when the camera was closed and is not switched on again here, so it
    // must come back with the opening.
    ASSERT_EQ(SetClock(280), 0);
    // From here on the image columns no longer match the sensor columns of the calibration one to
    // one. Each shift, binning or joining of areas needs the values of the columns really shown.
    ASSERT_EQ(SetArea({72, 8, 256, 32}), 0);
    EXPECT_LE(Roughness(), 2);
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{328, 8}), 0);
    EXPECT_LE(Roughness(), 2) << "after a move";
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2), 0);
    EXPECT_LE(Roughness(), 2) << "binned";
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_OFF), 0);
    ASSERT_EQ(SetAreas({{608, 40, 96, 24, 1}, {48, 500, 160, 16, 1}}), 0);
    EXPECT_LE(Roughness(), 2) << "several areas";
    ASSERT_EQ(vy_AOI(handle, VY_AOI_RESET_MULTI, nullptr, 0), 0);
    EXPECT_NE(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 0u), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_FPN, 0), 0);
    // Without the correction the pattern must be back, which shows that the flat images before
    // were not just a sensor without pattern.
    EXPECT_GT(Roughness(), 5);
}

TEST_F(PythonCamera, OnGigeACalibrationFlattensWhatRepeats)
{
    ASSERT_NO_FATAL_FAILURE(Use(k500, kGige));
    Bench(sim::python::PatternPercent, 4);
    Bench(sim::python::LampFactor, 3); // a little too dark, so that it has to expose longer
    // The key is given with this run and locks the result: the same call without it is refused
    // afterwards.
    ASSERT_EQ(Calibrate(VY_EEPROM_KEY), 0);
    EXPECT_EQ(Calibrate(), VY_ERROR_NOT_SUPPORTED) << "locked";

    ASSERT_NO_FATAL_FAILURE(Reopen());
    ASSERT_EQ(SetArea({72, 8, 256, 32}), 0);
    for (const uint32_t clock : {120, 152}) { // the second is beyond those of the calibration
        ASSERT_EQ(SetClock(clock), 0);
        EXPECT_LE(Roughness(), 2) << clock;
    }

    // The stored data is told not to be used, and that must still hold after opening. To get flat
    // images again, the data has to be allowed first and then the correction switched on.
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_FPN_STORED, 0), 0);
    ASSERT_NO_FATAL_FAILURE(Reopen());
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_FPN_STORED), 0u);
    EXPECT_GT(Roughness(), 5);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_FPN_STORED, 1), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_FPN, 1), 0);
    EXPECT_LE(Roughness(), 2);

    // Erasing needs no key here, although a new run without one was refused. Afterwards the camera
    // behaves as if it had never been calibrated.
    ASSERT_EQ(vy_CalibrateFPN(handle, VY_CALIBRATE_FPN_ERASE, nullptr, 0), 0);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_FPN, 1), VY_ERROR_NOT_CALIBRATED);
    EXPECT_GT(Roughness(), 5);
}

TEST_F(PythonCamera, ACalibrationOfAnotherKindIsAsGoodAsNone)
{
    ASSERT_NO_FATAL_FAILURE(Use(k500));
    constexpr uint8_t kVersion2[]{'F', 'P', 'N', 2};
    // The data is replaced before the camera is opened again, since it is read then. It must count
    // as missing, and a new calibration has to be able to take its place.
    camera->WriteMemory(2, 0x1B10, kVersion2);
    ASSERT_NO_FATAL_FAILURE(Reopen());
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_FPN_DATA), 0u);
    Bench(sim::python::LampFactor, 4);
    ASSERT_EQ(Calibrate(), 0);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_FPN_DATA), 1u);
}

TEST_F(PythonCamera, ACalibrationThatFailsLeavesAWorkingCamera)
{
    ASSERT_NO_FATAL_FAILURE(Use(k500));
    // So much light makes the images useless for a calibration, so it has to give up. The clock,
    // the list and the images are then checked, because it must undo its own settings on this way
    // out too.
    Bench(sim::python::LampFactor, 1000);
    EXPECT_NE(Calibrate(), 0);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_FPN_DATA), 0u);
    EXPECT_EQ(Clock(), 160u);
    EXPECT_EQ(Clocks().size(), 22u);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
}

}
