// What only the PYTHON cameras have, through the C interface and seen in their images.
#include "tests/inside/python_camera.h"

#include <filesystem>
#include <fstream>
#include <regex>

namespace {

// ---- Opening

TEST_F(PythonCamera, HasTheClocksOfItsBoard)
{
    // The usual clock is the one found right after opening. The other three numbers describe the
    // list of clocks that the camera offers.
    const struct
    {
        uint16_t id;
        sim::Board board;
        uint32_t usual, lowest, highest, count;
    } cases[]{
        {k2000, kFast, 200, 120, 400, 14}, {k2000, kSlow, 120, 120, 400, 14},
        {k2000, kGige, 120, 120, 160, 2},  {k500, kFast, 160, 120, 288, 22},
        {k500, kSlow, 160, 120, 288, 22},  {k500, kGige, 120, 120, 152, 5},
        {k480, kFast, 40, 30, 70, 21},     {k480, kSlow, 30, 30, 30, 1},
        {k480, kGige, 40, 30, 70, 21},
    };
    for (const auto& [id, board, usual, lowest, highest, count] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(id, board));
        const Words clocks = Clocks();
        // Taking the ends of the list as lowest and highest also expects it to be sorted. The k480
        // on the slow board has a single clock, so its 30 is both.
        EXPECT_EQ((Words{Clock(), clocks.front(), clocks.back(), uint32_t(clocks.size())}),
                  (Words{usual, lowest, highest, count}));
    }
}

TEST_F(PythonCamera, AnotherSensorThanItsBoardTellsIsRefused)
{
    const std::tuple<uint16_t, uint32_t, int32_t> cases[]{
        {k2000, 0x000, -1}, {k2000, 0x300, -1}, {k5000, 0x100, -1}, {k1300, 0x200, -1},
        {k500, 0x000, -1},  {k500, 0x201, 0},   {k480, 0x100, 0},
    };
    for (const auto& [id, variant, result] : cases) {
        sim::Camera& plugged = world.Plug({.sensorId = id});
        // Register 1 is changed before the camera is opened, since the check happens in
        // vy_InitCamera. For the k500, 0x000 is refused while 0x201 is accepted.
        plugged.SetRegister(sim::Camera::SensorChip, 1, variant);
        uint32_t opened = 0;
        EXPECT_EQ(vy_InitCamera(&opened, 0), result) << id << ", " << variant;
        // Only a camera that was opened has a handle to give back, and that has to happen before
        // it is unplugged.
        if (result == VY_OK)
            vy_ExitCamera(opened);
        plugged.Unplug();
    }
}

TEST_F(PythonCamera, TheSecondSensorBoardGetsItsBiasAndMoreGain)
{
    ASSERT_NO_FATAL_FAILURE(Use(k500));
    UseSmallArea();
    ASSERT_EQ(Expose(2), 0);
    // The dimmer value is taken first, as the reference for the factor below. It has to stay under
    // about 209, because 209 * 1.22 reaches 255 and a clipped image would hide the gain.
    const double usual = Brightness(250);
    EXPECT_EQ(Word(66), 0x5367u);

    const std::string note = "SBNVYS-0202";
    // The text goes to the memory without a terminating zero. It has no effect on the open camera,
    // so the test replugs it before it reads word 66 again.
    camera->WriteMemory(2, 0x1BD0, {reinterpret_cast<const uint8_t*>(note.data()), note.size()});
    Replug();
    EXPECT_EQ(Word(66), 0x53C8u);
    EXPECT_NEAR(Brightness(250), usual * 1.22, 1.5);
}

TEST_F(PythonCamera, ImageFormatsShowTheMiddleAndAreBinnedWhereTheSensorCan)
{
    // Positions are given in pixels of the reduced image. For the k1300 an x of 160 with a width
    // of 320 covers the sensor columns 320 to 959, which leaves 320 columns free on both sides.
    // Its color model shows the same window, but with the values for binning and subsampling
    // swapped.
    const struct
    {
        uint16_t id;
        VY_IMAGE_FORMAT format;
    } cases[]{
        {k5000, {29, 800, 600, 240, 212, 0x333, 0, 3, {}, 0, {}}},
        {k1300, {18, 320, 240, 160, 136, 0x333, 3, 0, {}, 0, {}}},
        {k1300 + 1, {18, 320, 240, 160, 136, 0x333, 0, 3, {}, 0, {}}},
        {k480, {16, 352, 288, 24, 8, 0x333, 0, 3, {}, 0, {}}},
    };
    for (const auto& [id, wanted] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, wanted.id), 0);
        EXPECT_EQ(vy_SetBinning(handle, VY_GET_BINNING), int32_t(wanted.binning));
        EXPECT_EQ(vy_SetSubSampling(handle, VY_GET_BINNING), int32_t(wanted.subsampling));
        // Both ways of reducing take every second position, so the tiles begin at twice x and y
        // and advance by 2. For the k5000 that is column 480 and row 424.
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles, VY_CM_SENSOR_RAW8), {2 * wanted.x, 2 * wanted.y, 2, 2}));
    }
}

TEST_F(PythonCamera, TakesTheLimitsThatItTells)
{
    ASSERT_NO_FATAL_FAILURE(Use(k480));
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    // The largest size is asked for after subsampling is on, as it is this reduced size that has
    // to be accepted again.
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_SIZE, Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX)), 0);

    ASSERT_NO_FATAL_FAILURE(Use(k500));
    ASSERT_EQ(SetArea({0, 0, 120, 16}), 0); // has the shortest lines
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
    const auto exposures = Ask<VY_RANGE_D>(vy_Exposure, VY_EXPOSURE_RANGE);
    // The end of the told range must itself be a valid value. Reading it back may differ by one
    // increment, because the exposure is made of whole steps.
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, exposures.max), 0);
    EXPECT_NEAR(Ask<double>(vy_Exposure, VY_EXPOSURE_GET), exposures.max, exposures.inc);
}

// ---- Clocks

TEST_F(PythonCamera, LineAndGainRegistersAtTheHighestRegularClock)
{
    ASSERT_NO_FATAL_FAILURE(Use(k2000));
    ASSERT_EQ(SetClock(400), 0);
    // The line length in word 199 and the exposure increment belong together: 162 counts in
    // 0.00648 ms are 25 counts in a microsecond, a sixteenth of the 400 MHz clock.
    EXPECT_EQ((Words{Word(199), Word(204), Word(205)}), (Words{162, 0x21E3, 128}));
    EXPECT_DOUBLE_EQ(Ask<double>(vy_Exposure, VY_EXPOSURE_INC), 0.00648);
    ASSERT_EQ(SetGain(50), 0);
    EXPECT_EQ((Words{Word(204), Word(205)}), (Words{0x21E1, 129}));
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
    // Long exposures stretch the line by 64, as 162 * 64 = 10368. The same count of lines then
    // lasts 64 times as long.
    EXPECT_EQ(Word(199), 10368u);
}

TEST_F(PythonCamera, EveryClockOfTheExtendedRangeGivesImagesAndGoesWithIt)
{
    // The top clock exists only in the extended range, and regular is the clock that the camera
    // falls back to when the range is switched off. The line delay is what word 193 must hold at
    // the top clock.
    const struct
    {
        uint16_t id;
        bool overclocks;
        uint32_t count, top, lineDelay, regular;
    } cases[]{
        {k2000, false, 19, 480, 0, 400},
        {k500, false, 27, 316, 0x2400, 288},
        {k1300, true, 27, 316, 0x2F00, 288},
        {k480, false, 26, 80, 0, 70},
    };
    for (const auto& [id, overclocks, count, top, lineDelay, regular] : cases) {
        // The settings have to be written before each Use, and they differ between the cases: only
        // the k1300 is tried with overclocking.
        OfferExtendedRange(overclocks);
        ASSERT_NO_FATAL_FAILURE(Use(id));
        const VY_RECT area = UseSmallArea();
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 1), 0);
        EXPECT_EQ(Clocks().size(), count);
        for (const uint32_t clock : Clocks()) {
            ASSERT_EQ(SetClock(clock), 0) << clock;
            // Programmed gives nothing when the sensor and the receiver do not fit together, so
            // this must be an ASSERT: the next line dereferences the result.
            ASSERT_TRUE(camera->Programmed()) << clock << " MHz: sensor and receiver disagree";
            // A clock may need other register values for the gain, but the brightness must not
            // change with it. The k480 has a basic factor of 1.2 where the others have 1.
            EXPECT_NEAR(camera->Programmed()->gains.green, id == k480 ? 1.2 : 1, 0.01) << clock;
        }
        ASSERT_EQ(SetClock(top), 0);
        EXPECT_EQ(Word(193), lineDelay);
        // The camera is still at its top clock here. There it offers no binning and refuses knee
        // points.
        EXPECT_EQ(vy_SetBinning(handle, VY_GET_BINNING_CAPS), 0);
        EXPECT_NE(vy_EnableHdr(handle, 1), 0);
        // The delay is read once more after standby, since the sensor has to be programmed again
        // with the same value.
        SleepAndWake();
        EXPECT_EQ(Word(193), lineDelay);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {area.x, area.y}));

        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 0), 0);
        // Without the range its top clock is refused, and the camera must already have moved to
        // the highest regular clock. For the k2000 that is from 480 to 400.
        EXPECT_NE(SetClock(top), 0);
        EXPECT_EQ(Clock(), regular);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {area.x, area.y}));
    }
}

TEST_F(PythonCamera, ADeepColorModeOnGigeLowersTheClock)
{
    ASSERT_NO_FATAL_FAILURE(Use(k500, kGige));
    UseSmallArea();
    ASSERT_EQ(SetClock(152), 0);
    // The flat 200 is an 8 bit value, so in 10 bits it arrives as 200 * 4 = 800. Asking for this
    // color mode is also what lowers the clock: 152 is the highest for 8 bits on this board, and
    // 136 is left for 10.
    EXPECT_EQ(Take(sim::Flat(200, 200, 200), VY_CM_SENSOR_RAW10, 16).Mean(), 200 << 2);
    EXPECT_EQ(Clock(), 136u);
}

// ---- Areas

TEST_F(PythonCamera, SeveralAreasAreJoinedToOneImage)
{
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        // The last of the list is used, so that free entries may stay before it.
        std::vector<VY_AOI_AREA> areas(Ask<uint32_t>(vy_AOI, VY_AOI_MULTI_COUNT));
        areas.front() = {608, 40, 96, 24, 1};
        // The entries between the first and the last stay zero and are not in use. The lower right
        // corner of the list order does not matter either: the area further left on the sensor
        // stands last here.
        areas.back() = {48, 500, 160, 16, 1};
        ASSERT_EQ(SetAreas(areas), 0);
        // The image is made of the crossings of all columns and rows in use, sorted by their place
        // on the sensor. The columns 48 to 207 come first and 608 to 703 follow, so x = 160 shows
        // column 608 and the width is 160 + 96 = 256. In the same way y = 24 shows row 500.
        const auto column = [](int x) { return x < 160 ? 48 + x : 608 + x - 160; };
        const auto row = [](int y) { return y < 24 ? 40 + y : 500 + y - 24; };
        EXPECT_EQ(Area().width, 256);
        EXPECT_TRUE(Shows(column, row));
        SleepAndWake();
        EXPECT_TRUE(Shows(column, row)) << "after standby";
        Replug();
        EXPECT_TRUE(Shows(column, row)) << "after a replug";

        // Three areas that share neither columns nor rows cross in 3 * 3 = 9 places, although only
        // three of them were asked for. The k2000 can read that many, the other two designs
        // refuse.
        const int32_t nine = SetAreas({{0, 0, 48, 8, 1}, {64, 16, 48, 8, 1}, {128, 32, 48, 8, 1}});
        EXPECT_EQ(nine, id == k2000 ? VY_OK : VY_ERROR_PARAMETER) << "more crossings than windows";

        // The list has to be given up before a single area is set, and the single area must then
        // show nothing of the old crossings.
        ASSERT_EQ(vy_AOI(handle, VY_AOI_RESET_MULTI, nullptr, 0), 0);
        ASSERT_EQ(SetArea({64, 8, 128, 32}), 0);
        EXPECT_TRUE(Shows(From(64), From(8)));

        ASSERT_EQ(SetAreas(areas), 0);
        // The reset happens while several areas are active, so it has to end them as well and go
        // back to the first row and column.
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        EXPECT_TRUE(Shows(From(0), From(0)));
    }
}

// It counts them in fours.
TEST_F(PythonCamera, The480BeginsAreasOnlyAtSomeRows)
{
    ASSERT_NO_FATAL_FAILURE(Use(k480));
    ASSERT_EQ(SetArea({64, 10, 128, 30}), 0);
    // Row 10 is no multiple of four, so the area begins at 8 and the camera must also tell that it
    // does.
    EXPECT_EQ(Area().y, 8);
    EXPECT_TRUE(Shows(From(64), From(8)));
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_Y2), 0);
    ASSERT_EQ(SetArea({64, 10, 128, 30}), 0);
    // With subsampling, 10 counts in image rows and means sensor row 20. That is a multiple of
    // four, so nothing is rounded, and the next image row shows row 22.
    EXPECT_TRUE(Shows(From(64), [](int y) { return 20 + 2 * y; }));
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_OFF), 0);
    // In a list such a value is an error instead of being rounded: the first height, 30, is no
    // multiple of four. The single area above was accepted with the same height.
    EXPECT_EQ(SetAreas({{64, 8, 128, 30, 1}, {256, 100, 128, 32, 1}}), VY_ERROR_PARAMETER);
}

TEST_F(PythonCamera, AMovedAreaStaysWhereItWasMovedTo)
{
    ASSERT_NO_FATAL_FAILURE(Use(k500));
    ASSERT_EQ(SetArea({64, 8, 128, 32}), 0);
    // A move takes another way than setting an area. After standby the sensor must get the new
    // position and not the one that SetArea had set before.
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{320, 200}), 0);
    EXPECT_TRUE(Shows(From(320), From(200)));
    SleepAndWake();
    EXPECT_TRUE(Shows(From(320), From(200)));
}

TEST_F(PythonCamera, LineScanStacksOneOrTwoBands)
{
    for (const uint16_t id : {k2000, k500}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        // This is higher than the sensor. It is only possible because a line scan image is stacked
        // from many readings of a low band, so line scan has to be on before the height is set.
        const int tall = height + 40;
        ASSERT_EQ(SetArea({64, 0, 128, 40}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        ASSERT_EQ(SetArea({64, 0, 128, tall}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 302), 0);
        for (const int lines : {1, 40}) {
            ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, lines), 0);
            // The band starts at row 302 and repeats every so many lines. With 40 lines, image row
            // 41 shows sensor row 303; with 1 line, each image row shows row 302.
            EXPECT_TRUE(Shows(From(64), [&](int y) { return 302 + y % lines; })) << lines;
            const double rate = SetRate(1);
            // The period of the sensor is that of one band, while the rate counts whole images. A
            // height of 1240 with bands of 40 lines would take 31 readings, and these together
            // must last as long as one image.
            EXPECT_NEAR(camera->Programmed()->periodMs * tall / lines * rate, 1000, 50);
        }
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SECOND_POS, 500), 0);
        // The 40 lines of the band are now shared by two bands of 20. The readings of the first
        // fill the upper half of the image and those of the second the lower half, so image row 20
        // shows row 302 again.
        const auto twoBands = [&](int y) { return (y < tall / 2 ? 302 : 500) + y % 20; }; // sorted
        EXPECT_TRUE(Shows(From(64), twoBands));
        SleepAndWake();
        EXPECT_TRUE(Shows(From(64), twoBands)) << "after standby";
        Replug();
        EXPECT_TRUE(Shows(From(64), twoBands)) << "after a replug";
        // Line scan and this black reference exclude each other, and line scan was on first.
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_BLACK_REFERENCE, 2), VY_ERROR_NOT_SUPPORTED);

        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
        ASSERT_EQ(SetArea({64, 8, 128, 40}), 0);
        EXPECT_TRUE(Shows(From(64), From(8)));
    }
    ASSERT_NO_FATAL_FAILURE(Use(k480));
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), VY_ERROR_NOT_SUPPORTED);
}

TEST_F(PythonCamera, LineScanBeginsWithTheAreaThatIsSet)
{
    for (const uint16_t id : {k2000, k500}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        const auto expectReadings = [&](int readings) {
            double fps = 0;
            vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &fps);
            // The time of an image divided by the period of the sensor gives the number of bands
            // in an image, whatever rate the camera has chosen.
            EXPECT_NEAR(1000 / (fps * camera->Programmed()->periodMs), readings, readings * 0.05);
        };
        ASSERT_EQ(SetArea({64, 0, 256, 64}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        // Line scan starts with bands of two rows at the top of the area. The 64 rows of the image
        // thus need 32 readings, and with bands of 16 rows only 4.
        EXPECT_TRUE(Shows(From(64), [](int y) { return y % 2; }));
        expectReadings(32);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 16), 0);
        expectReadings(4);

        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
        // The image is now lower than the 16 rows of the last band. Switching line scan on must
        // not fail for that reason but go back to bands of two rows, which gives 8 / 2 = 4
        // readings.
        ASSERT_EQ(SetArea({64, 0, 256, 8}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0) << "the old band is too high";
        expectReadings(4);
    }
}

TEST_F(PythonCamera, LineScanFillsAnImageOfAnyHeight)
{
    const auto singleBands = [](int y) { return 302 + y % 2; };
    for (const uint16_t id : {k2000, k500}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        // An ASSERT that fails in here leaves only the lambda, so the test itself would go on with
        // the next step.
        const auto stackHighBands = [&] {
            ASSERT_EQ(SetArea({64, 0, 128, 400}), 0);
            ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 200), 0);
            ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 302), 0);
        };
        stackHighBands();
        // 602 rows cannot be filled with bands of 200, so the camera falls back to bands of two
        // rows, 301 of them. The position 302 is kept.
        ASSERT_EQ(SetArea({64, 0, 128, 602}), 0);
        EXPECT_TRUE(Shows(From(64), singleBands));

        stackHighBands();
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
        // This height does not fit the bands of 200 either, but no line scan is on to notice it.
        // The check has to come when line scan is switched on again.
        ASSERT_EQ(SetArea({64, 0, 128, 302}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        EXPECT_TRUE(Shows(From(64), singleBands)) << "set while it was off";
    }
}

TEST_F(PythonCamera, LineScanHasNoLongExposureNotEvenFromAFile)
{
    for (const uint16_t id : {k2000, k500}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(SetArea({64, 0, 256, 64}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        // This is the exposure with line scan on. Neither the refused call nor the changed file
        // below may alter it.
        const double ms = camera->Programmed()->exposureMs;
        EXPECT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), VY_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(camera->Programmed()->exposureMs, ms);

        const std::string file = m_folder.Path() / "camera.ini";
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        std::string text = m_folder.Read("camera.ini");
        // The patterns must match the keys just as vy_SaveParameters writes them. If nothing
        // matches, the text stays as it is and the file asks for nothing unusual.
        text = std::regex_replace(text, std::regex("Long exposure=0"), "Long exposure=1");
        // The line break before the key makes sure that a whole key is met, and the dot stops at
        // the end of the line. At 2 images a second there would be room for an exposure of up to
        // 500 ms.
        text = std::regex_replace(text, std::regex("\nFramerate=.*"), "\nFramerate=2.0");
        m_folder.Write("camera.ini", text);
        // After the reset line scan is off, so the image with bands at the end can only come from
        // the file.
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        EXPECT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_NEAR(camera->Programmed()->exposureMs, ms, 0.01);
        EXPECT_TRUE(Shows(From(64), [](int y) { return y % 2; }));
    }
}

TEST_F(PythonCamera, TheEndOfLineScanWaitsForNoStackedImage)
{
    constexpr uint64_t kFarLessThanAnImageMs = 20'000;
    for (const uint16_t id : {k5000, k500}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        // The lowest clock, the long exposures and the 8000 rows together make a stacked image
        // last as long as possible. If switching off waited for it, the time limit would show
        // that.
        ASSERT_EQ(SetClock(Clocks().front()), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        ASSERT_EQ(SetArea({64, 0, 256, 8000}), 0);
        const uint64_t before = platform::TickMs();
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
        EXPECT_LT(platform::TickMs() - before, kFarLessThanAnImageMs);
        // The stacked height of 8000 has no meaning without line scan, so the camera returns to
        // the height of its sensor. The left edge at column 64 stays.
        EXPECT_EQ(Area().height, height);
        EXPECT_TRUE(Shows(From(64), From(0)));
    }
}

TEST_F(PythonCamera, ImageFormatsKeepTheirFrameRate)
{
    for (const uint16_t id : {k1300, k500, k2000}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        const std::vector<VY_IMAGE_FORMAT> formats = ImageFormats();
        // Selects a format and returns the rate that belongs to it then, without asking for
        // another one.
        const auto rateOf = [&](const VY_IMAGE_FORMAT& format) {
            EXPECT_EQ(Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, format.id), 0);
            return SetRate(VY_GET_FRAME_RATE);
        };
        rateOf(formats.back()); // binning may lower the highest rate once
        // Each format must find its own rate again after the other one was shown, within half a
        // percent. Taking the first as reference only now keeps the one-time change out of the
        // comparison.
        const double whole = rateOf(formats.front()), small = rateOf(formats.back());
        EXPECT_EQ(rateOf(formats.back()), small) << "it is shown already";
        EXPECT_NEAR(rateOf(formats.front()) / whole, 1, 0.005);
        EXPECT_NEAR(rateOf(formats.back()) / small, 1, 0.005);
    }
}

TEST_F(PythonCamera, TheTriggersLevelControlsTheExposureUntilAReset)
{
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ExpectLevelTriggerUntilAReset(8);
    }
}

TEST_F(PythonCamera, AFileWithLineScanEndsTheLevelTriggerThatRefusesIt)
{
    const std::string file = m_folder.Path() / "camera.ini";
    for (const uint16_t id : {k2000, k500}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(SetArea({64, 0, 128, 40}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        // The reset ends line scan, because otherwise the level trigger could not be switched on.
        // The file still asks for line scan.
        ASSERT_EQ(vy_ResetToDefault(handle), 0);

        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER, 1), 0);
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), VY_ERROR_NOT_SUPPORTED);
        // The direct call is refused while the level trigger is on, but a file describes the
        // complete state. Loading it has to end the trigger first and then start line scan.
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_TRUE(Shows(From(64), [](int y) { return y % 2; }));
    }
}

// ---- Service

TEST_F(PythonCamera, ServiceRegistersChangeLinesAndClocksAndDumpTheSensor)
{
    const auto write = [&](uint32_t address, uint32_t value) {
        constexpr uint32_t kBySensor = 10;
        return vy_WriteFPGARegister(handle, kBySensor, address, &value, nullptr, sizeof value);
    };
    // The permission must be in the file before the camera is opened, as in the tests of the
    // extended range.
    m_folder.Write("machine.ini",
                   "[Software\\Orx\\vyra\\Parameters]\nWriteFPGARegisterAllowed = 1179666241\n");
    ASSERT_NO_FATAL_FAILURE(Use(k2000));
    const VY_RECT area = UseSmallArea();
    ASSERT_EQ(write(0x1002, 500), 0);
    // The service value 500 appears in word 199 as 50. With the switches below the same word
    // becomes 250, and the clock changes to 240.
    EXPECT_EQ(Word(199), 50u);
    ASSERT_EQ(write(kSwitches, 0x08 | 0x40 | 0x80), 0);
    EXPECT_EQ(Word(199), 250u);
    EXPECT_EQ(Clock(), 240u);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 1), 0);
    // 440 lies above 400, the highest regular clock of the k2000, so the wide range has to be on
    // first.
    ASSERT_EQ(SetClock(440), 0);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {area.x, area.y})) << "with 8 bits on the link";

    const auto before = std::filesystem::current_path();
    // The dump goes to the current directory, so the test stands in its own folder just for this
    // one write. The check in between is an EXPECT, since a failing ASSERT would leave the test
    // before the old directory is restored.
    std::filesystem::current_path(m_folder.Path());
    EXPECT_EQ(write(0x1099, 1), 0);
    std::filesystem::current_path(before);
    std::ifstream file(m_folder.Path() / "RegisterMap.txt");
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);)
        lines.push_back(line);
    // Three lines of heading and one for each of 512 registers. Register 199 is therefore found at
    // 3 + 199; its address is c7 in hexadecimal and its value fa, the 250 from above.
    ASSERT_EQ(lines.size(), 515u);
    EXPECT_EQ(lines[3 + 199], "c7  | fa");
}

// ---- Failures

TEST_F(PythonCamera, LiveImagesGoOnOverChangesAndRefusals)
{
    ASSERT_NO_FATAL_FAILURE(Use(k500));
    UseSmallArea();
    Prepare();
    // The event is registered before the live images start, so that none of them is missed.
    RegisteredEvent images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // Each change comes with whether it is to succeed. The order matters, as each one finds the
    // state that the earlier ones left: knee points are switched off again before the black
    // reference is tried.
    const std::pair<std::function<int32_t()>, bool> changes[]{
        {[&] { return SetClock(200); }, true},
        {[&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 7); }, false},
        {[&] { return vy_EnableHdr(handle, 1); }, true},
        {[&] { return vy_EnableHdr(handle, 0); }, true},
        {[&] { return Feature(VY_DEVICE_FEATURE_SET_BLACK_REFERENCE, 1); }, false},
        {[&] { return Feature(VY_DEVICE_FEATURE_SET_BLACK_REFERENCE, 2); }, true},
        {[&] { return camera->FailRequest(60), SetClock(120); }, false},
    };
    for (const auto& [change, succeeds] : changes) {
        EXPECT_EQ(change() == 0, succeeds);
        // The first call takes away what was counted until now, so the second has to wait for an
        // image that came after the change.
        images.Take();
        ASSERT_NE(images.Take(kPatienceMs), 0u);
    }
    EXPECT_EQ(Clock(), 200u);
}

TEST_F(PythonCamera, AFailingRequestGivesAnErrorOrImages)
{
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        const VY_RECT area = UseSmallArea();
        const uint32_t clock = Clock(), other = Clocks().back();
        const uint32_t step = id == k500 ? 1 : 7; // they differ in little but their tables
        ExpectChangeToFailCleanly(
            [&] {
                // The change and the way back are given as a pair. The large area and the highest
                // clock differ from the state at the start, so both really make the sensor get new
                // values.
                return SetArea({0, 0, 256, 32});
            },
            [&] { return SetArea(area); }, step);
        ExpectChangeToFailCleanly([&] { return SetClock(other); }, [&] { return SetClock(clock); }, step);
        ExpectOpenToFailCleanly(step);
    }
}

}
