// What only the CMOSIS cameras have, through the C interface and seen in their images.
#include "tests/inside/camera_family.h"
#include "tests/settings_folder.h"

#include <numeric>

namespace {

// An unscoped enum of the id's own type, so the values go into Use and comparisons without a cast.
enum : uint16_t
{
    kMono2000 = 104,
    kColor2000 = 105,
    kMono4000 = 106,
    kColor4000 = 107,
};

// Capabilities that the tests of subsampling in x, of the sequencer and of test images rely on;
// kSlowUsb and kOldUsb go without them.
constexpr uint32_t kBoardDoes =
    sim::capability::TestImages | sim::capability::SubsamplingX | sim::capability::Sequencer;
constexpr sim::Board kUsb = sim::FastBoard(0x60).With(kBoardDoes), kSlowUsb = sim::SlowBoard(0x60);
constexpr sim::Board kOldUsb{.type = 0x60, .fastLink = true}; // without a block of information
constexpr sim::Board kGige{0x84}, kNewerGige{0x8B};

class CmosisCamera : public CameraFamilyTest
{
protected:
    // Hides the function of the base class to give it a default board. Callers wrap it in
    // ASSERT_NO_FATAL_FAILURE, because a fatal failure inside would only end the called function
    // and not the test.
    void Use(uint16_t id, const sim::Board& board = kUsb) { CameraFamilyTest::Use(id, board); }

    // Reads a value that lies low byte first in consecutive registers, starting at the highest
    // address. Register(1, 2) with 0 at address 1 and 2 at address 2 gives 2 << 8 | 0 = 512.
    uint32_t Register(uint32_t address, int bytes = 1)
    {
        uint32_t value = 0;
        while (bytes-- > 0)
            value = value << 8 | camera->Register(sim::Camera::Spi, address + bytes);
        return value;
    }

    // Brightness of single lines of an image of a wall.
    std::vector<double> Lines(const std::vector<int>& places, int32_t mode = VY_CM_MONO8)
    {
        // All places are read from one image, so differences between them can't come from
        // differences between two images.
        const Picture picture = Take(sim::Wall(100, 100, 100), mode);
        std::vector<double> lines;
        for (const int y : places)
            lines.push_back(picture.At(picture.width / 2, y));
        return lines;
    }

    // Sets bands given as first row and the row after the last: {100, 164} has 64 rows. They fill
    // the end of the eight slots, so two bands use slots 6 and 7 and the ones before stay zero.
    // There may be at most eight, or the index wraps around.
    int32_t SetRows(std::vector<std::pair<uint32_t, uint32_t>> bands)
    {
        VY_AOI_ROWS rows{};
        for (size_t n = 0; n < bands.size(); ++n) {
            rows.rows[8 - bands.size() + n][0] = bands[n].first;
            rows.rows[8 - bands.size() + n][1] = bands[n].second;
        }
        return Tell(vy_AOI, VY_AOI_SET_ROWS, rows);
    }

    // The percentage refers to the normal exposure: 50 gives half of it to the second group of
    // rows, 100 makes both equal.
    int32_t SecondExposure(uint32_t percent)
    {
        return Tell(vy_Exposure, VY_EXPOSURE_SET_DUAL_RATIO, percent);
    }
};

// ---- Clocks

TEST_F(CmosisCamera, HasTheClocksOfItsBoardAndDepth)
{
    const struct
    {
        uint16_t id;
        sim::Board board;
        uint32_t usual, lowest, highest, count, deepHighest, deepCount;
    } cases[]{
        {kMono2000, kUsb, 160, 38, 344, 60, 150, 18},    {kMono4000, kGige, 80, 38, 84, 21, 80, 11},
        {kMono4000, kNewerGige, 120, 38, 120, 4, 60, 2}, {kMono2000, kNewerGige, 120, 38, 344, 57, 150, 18},
        {kColor2000, kSlowUsb, 33, 33, 35, 2, 35, 2},
    };
    for (const auto& [id, board, usual, lowest, highest, count, deepHighest, deepCount] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(id, board));
        // The color mode has a say in the depth, so it is fixed before the clocks are compared.
        Prepare(VY_CM_SENSOR_RAW8);
        EXPECT_EQ(Clock(), usual);
        // The list rises, so its ends are the lowest and the highest clock.
        const Words clocks = Clocks();
        EXPECT_EQ((Words{clocks.front(), clocks.back(), uint32_t(clocks.size())}),
                  (Words{lowest, highest, count}));
        // The deeper setting shortens the list, for example from 60 clocks up to 344 to 18 up to
        // 150 for the first case. The slow board has the same two clocks either way.
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 4), 0);
        EXPECT_EQ((Words{Clocks().back(), uint32_t(Clocks().size())}), (Words{deepHighest, deepCount}));
    }
}

TEST_F(CmosisCamera, ShowsImagesAtEveryClock)
{
    for (const sim::Board& board : {kUsb, kNewerGige})
        for (const uint32_t depth : {2, 4}) {
            ASSERT_NO_FATAL_FAILURE(Use(kMono2000, board));
            UseSmallArea();
            ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, depth), 0);
            // The list is asked for after the depth is set, because the depth decides which clocks
            // are possible.
            for (const uint32_t clock : Clocks()) {
                SCOPED_TRACE(std::to_string(clock) + " MHz");
                ASSERT_EQ(SetClock(clock), 0);
                EXPECT_EQ(Clock(), clock);
                const VY_RECT area = Area();
                ASSERT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y}));
                const double told = Ask<double>(vy_Exposure, VY_EXPOSURE_GET);
                // The exposure the library reports has to agree within 2 percent with what the
                // simulated sensor derives from its registers.
                EXPECT_NEAR(camera->Programmed()->exposureMs, told, told * 0.02);
            }
        }
}

// It keeps its share of the frame.
TEST_F(CmosisCamera, ExposesAsLongAsBeforeWhenItsClockComesBack)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMono2000));
    const uint32_t clock = Clocks().back();
    ASSERT_EQ(SetClock(clock), 0);
    ASSERT_EQ(Expose(12.3), 0);
    // The sensor can't hit 12.3 ms exactly, so the exposure it really got is the reference.
    const double exposure = camera->Programmed()->exposureMs;
    // The second round shows that rounding doesn't add up: going to the slowest clock and back
    // must give exactly the same value each time.
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(SetClock(Clocks().front()), 0);
        ASSERT_EQ(SetClock(clock), 0);
        EXPECT_DOUBLE_EQ(camera->Programmed()->exposureMs, exposure);
    }
}

// An old camera, and the only one whose owner asks for it.
TEST_F(CmosisCamera, GoesBeyondItsDeepClocksOnRequest)
{
    const SettingsFolder folder;
    // The file has to exist before the camera is opened.
    folder.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nCMOSIS_KG1_CompatibilityMode = 1\n");
    // Only the old board gets past the usual limit of 150 at this depth; the newer one keeps it in
    // spite of the setting.
    for (const auto& [board, highest] : {std::pair{kOldUsb, 160u}, {kNewerGige, 150u}}) {
        ASSERT_NO_FATAL_FAILURE(Use(kMono2000, board));
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 4), 0);
        EXPECT_EQ(Clocks().back(), highest);
        ASSERT_EQ(SetClock(80), 0);
        EXPECT_TRUE(Take(sim::Tiles));
    }
}

TEST_F(CmosisCamera, SendsTwelveBitsWhereTheColorModeHasThem)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMono4000));
    UseSmallArea();
    // 200 of 255 is about 3212 of 4095, so a value above 3100 can't come from eight bits.
    EXPECT_GT(Take(sim::Flat(200, 200, 200), VY_CM_SENSOR_RAW12, 16).At(5, 5), 3100u);
    EXPECT_EQ(Register(112), 2u);
    EXPECT_EQ(Clock(), 150u) << "the usual one of 12 bits";
    // The default color mode needs eight bits, so taking this image also has to bring register 112
    // back to 0.
    EXPECT_EQ(Take(sim::Flat(200, 200, 200)).At(5, 5), 200u);
    EXPECT_EQ(Register(112), 0u);
}

// ---- Areas

TEST_F(CmosisCamera, ReadsTheRowsOfItsAreaFromBelow)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMono4000));
    ASSERT_EQ(SetArea({0, 100, 2048, 512}), 0);
    // Registers 1 and 2 hold the number of rows, 3 and 4 the first one counted from the lower
    // edge: 2048 - 100 - 512 = 1436.
    EXPECT_EQ((Words{Register(1, 2), Register(3, 2)}), (Words{512, 1436}));
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_Y2), 0);
    // The area is set again because its numbers now count reduced rows. Of 1024, 1024 - 100 - 512
    // = 412 lie below it, which is row 824 of the sensor.
    ASSERT_EQ(SetArea({0, 100, 2048, 512}), 0);
    EXPECT_EQ((Words{Register(1, 2), Register(3, 2)}), (Words{512, 824}));
}

TEST_F(CmosisCamera, LeavesOutRowsAndTheBoardColumns)
{
    for (const uint16_t id : {kMono2000, kColor4000}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        // The color sensor keeps rows and columns in pairs, so that its color pattern survives;
        // the mono sensor keeps single ones.
        const int pair = id == kMono2000 ? 1 : 2;
        constexpr std::tuple<int32_t, int, int> modes[]{{VY_BINNING_Y2, 1, 2},
                                                        {VY_BINNING_X2 | VY_BINNING_Y4, 2, 4},
                                                        {VY_BINNING_X4 | VY_BINNING_Y8, 4, 8}};
        for (const auto& [mode, factorX, factorY] : modes) {
            SCOPED_TRACE(std::to_string(factorX) + " x " + std::to_string(factorY));
            ASSERT_EQ(vy_SetSubSampling(handle, mode), 0);
            // The largest size shrinks with the factor, so it is asked for in each mode. The area
            // then lies in the lower right corner, where a wrong offset or limit shows first.
            const auto most = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX);
            const VY_RECT area{most.x - 64, most.y - 32, 64, 32};
            ASSERT_EQ(SetArea(area), 0);
            EXPECT_EQ(Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_MAX).x, area.x);
            // Of rows the last of their group stays, of columns the first.
            const auto kept = [pair](int place, int factor) {
                // Whole pairs move apart by the factor and the place within a pair stays: with
                // pairs and a factor of 2, place 5 comes from 5 / 2 * 2 * 2 + 1 = 9, while a mono
                // sensor gives 10.
                return place / pair * pair * factor + place % pair;
            };
            const int height = id == kMono2000 ? 1088 : 2048;
            EXPECT_TRUE(Shows([&](int x) { return kept(area.x + x, factorX); },
                              [&](int y) { return height - 1 - kept(most.y - 1 - area.y - y, factorY); }));
        }
        ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_OFF), 0);
    }
}

TEST_F(CmosisCamera, ShowsSeveralBandsOfRows)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMono2000));
    const auto rowOf = [](int y) { return y < 64 ? 100 + y : y < 96 ? 300 + y - 64 : 1000 + y - 96; };
    ASSERT_EQ(SetRows({{100, 164}, {300, 332}, {1000, 1088}}), 0);
    EXPECT_TRUE(Shows(From(0), rowOf));
    EXPECT_EQ(SetRows({{300, 364}, {100, 164}}), VY_ERROR_PARAMETER) << "they have to rise";
    // A refused call must leave the earlier bands in force.
    EXPECT_TRUE(Shows(From(0), rowOf));

    ASSERT_EQ(SetClock(80), 0); // a new start
    EXPECT_TRUE(Shows(From(0), rowOf));
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_Y2), 0);
    EXPECT_TRUE(Shows(From(0), [&](int y) { return rowOf(2 * y) + 1; }));
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_OFF), 0);
    EXPECT_TRUE(Shows(From(0), rowOf));

    // Either reset has to lead back to the full image.
    for (const uint32_t reset : {VY_AOI_RESET_ROWS, VY_AOI_RESET_MULTI}) {
        ASSERT_EQ(SetRows({{100, 164}, {300, 332}}), 0);
        ASSERT_EQ(vy_AOI(handle, reset, nullptr, 0), 0);
        EXPECT_TRUE(Shows(From(0), From(0)));
    }
}

TEST_F(CmosisCamera, ShowsSeveralAreasOfFullWidth)
{
    ASSERT_NO_FATAL_FAILURE(Use(kColor4000));
    // Given in falling order on purpose. The image still shows them from top to bottom, with 40
    // lines from row 20 and then those from row 1800.
    constexpr VY_AOI_AREA below{0, 1800, 2048, 100, VY_AOI_AREA_USED},
        above{0, 20, 2048, 40, VY_AOI_AREA_USED};
    ASSERT_EQ(SetAreas({below, above}), 0);
    EXPECT_TRUE(Shows(From(0), [](int y) { return y < 40 ? 20 + y : 1800 + y - 40; }));
    // Rows 1850 to 1899 would belong to both areas, which is refused. The next call fails because
    // its area doesn't span the width.
    EXPECT_EQ(SetAreas({below, {0, 1850, 2048, 100, VY_AOI_AREA_USED}}), VY_ERROR_PARAMETER);
    EXPECT_EQ(SetAreas({{64, 20, 1024, 40, VY_AOI_AREA_USED}}), VY_ERROR_PARAMETER);

    std::vector<VY_AOI_AREA> areas(8);
    // The list only points into the vector, which therefore must not be resized while the list is
    // in use.
    const VY_AOI_LIST list{8, areas.data()};
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_GET_MULTI, list), 0);
    EXPECT_EQ(areas[0].y, 1800u) << "in the order of the caller";
    // Overwrites the same vector with the library's example, which the next call has to accept as
    // it is.
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_MULTI_DEFAULT, list), 0);
    EXPECT_EQ(SetAreas(areas), 0) << "the example is possible";
    // Switching subsampling on and off must work while several areas are set.
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_Y2), 0);
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_OFF), 0);
    ASSERT_EQ(vy_AOI(handle, VY_AOI_RESET_MULTI, nullptr, 0), 0);
    EXPECT_TRUE(Shows(From(0), From(0)));
}

// ---- Merging

TEST_F(CmosisCamera, StacksABandOfRowsToAnImage)
{
    for (const auto& [id, board] : {std::pair{kMono2000, kUsb}, {kColor4000, kNewerGige}}) {
        ASSERT_NO_FATAL_FAILURE(Use(id, board));
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_MERGE), 1u);
        // With merging on, the height is that of the stacked image: 3200 lines are 100 bands of 32
        // rows.
        ASSERT_EQ(SetArea({0, 0, 2048, 3200}), 0) << "higher than the sensor";
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 32), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 500), 0);
        // 2040 + 32 goes past the last row of either sensor, so the earlier position stays.
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 2040), VY_ERROR_PARAMETER);
        EXPECT_TRUE(Shows(From(0), [](int y) { return 500 + y % 32; }));

        // Two halves: the upper part of the image shows the first, the lower the second.
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SECOND_POS, 800), 0);
        EXPECT_TRUE(Shows(From(0), [](int y) { return (y < 1600 ? 500 : 800) + y % 16; }));
        ASSERT_EQ(SetClock(60), 0); // a new start
        EXPECT_TRUE(Shows(From(0), [](int y) { return (y < 1600 ? 500 : 800) + y % 16; }));

        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
        EXPECT_TRUE(Shows(From(0), From(0)));
        // The height of 3200 is impossible without merging, so the area returns to the sensor's
        // own height.
        EXPECT_EQ(Area().height, id == kMono2000 ? 1088 : 2048);
    }
}

TEST_F(CmosisCamera, StacksTheBandOfEachTrigger)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMono2000));
    // This mode takes one band for each trigger, so it is refused until a trigger is set.
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 2), VY_ERROR_NOT_SUPPORTED) << "without a trigger";
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 2), 0);
    ASSERT_EQ(SetArea({0, 0, 2048, 64}), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 333), 0);
    // The band is a single row here, so all 64 lines show row 333.
    EXPECT_TRUE(Shows(From(0), [](int) { return 333; }));
    // The trigger can't be taken away while this mode needs it. Merging has to end first, as the
    // next two calls do.
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), VY_ERROR_NOT_SUPPORTED);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    EXPECT_TRUE(Take(sim::Tiles));
}

// ---- Exposure

TEST_F(CmosisCamera, KeepsItsAreaWhenItCantMerge)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMono2000));
    ASSERT_EQ(SetArea({160, 80, 320, 64}), 0);
    const double rate = SetRate(10);
    // Unlike in the test before, live images aren't allowed with the trigger, and that makes the
    // merging fail.
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    ASSERT_NE(Feature(VY_DEVICE_FEATURE_SET_MERGE, 2), 0) << "each image has its own trigger";
    // The refused call may have changed settings on its way, so the rate, the size and the
    // position are all compared with those from before. Here the rate is only asked for.
    EXPECT_EQ(SetRate(VY_GET_FRAME_RATE), rate);
    EXPECT_EQ(Area().width, 320);
    EXPECT_TRUE(Shows(From(160), From(80)));
}

TEST_F(CmosisCamera, ExposesEveryOtherRowShorter)
{
    for (const uint16_t id : {kMono2000, kColor2000}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(SetArea({0, 200, 256, 128}), 0);
        // 20 fps leaves 50 ms for a frame, enough to expose for 40 ms.
        SetRate(20);
        ASSERT_EQ(Expose(40), 0);
        // Raw values for the color sensor, since a conversion would mix rows of both exposures.
        const int32_t mode = id == kMono2000 ? VY_CM_MONO8 : VY_CM_SENSOR_RAW8;
        const double usual = Lines({0}, mode)[0];

        // The image then shows the rows of each exposure together.
        ASSERT_EQ(SecondExposure(50), 0);
        const std::vector<double> lines = Lines({0, 62, 64, 126}, mode);
        // Either half may hold the shorter exposure. The names refer to elements of the vector and
        // are valid as long as it is.
        const auto [darker, brighter] = std::minmax(lines[0], lines[2]);
        EXPECT_NEAR(brighter, usual, 3);
        EXPECT_NEAR(darker, usual / 2, 3);
        EXPECT_NEAR(lines[0], lines[1], 1);
        EXPECT_NEAR(lines[2], lines[3], 1);

        EXPECT_EQ(SecondExposure(0), VY_ERROR_PARAMETER);
        // An area of 126 rows is accepted while the second exposure is on, but the percentage
        // can't be changed to 60 there. Setting 100, which ends it, works with any area.
        EXPECT_EQ(SetArea({0, 202, 256, 126}), 0);
        EXPECT_EQ(SecondExposure(60), VY_ERROR_NOT_SUPPORTED);
        ASSERT_EQ(SecondExposure(100), 0);
        // Neighboring rows are equally exposed again. On the color sensor they lie under different
        // filters, hence the wide tolerance.
        EXPECT_NEAR(Lines({1}, mode)[0], Lines({0}, mode)[0], id == kMono2000 ? 1 : 60);
    }
}

// Which is only switched on with areas of whole groups of rows.
TEST_F(CmosisCamera, KeepsItsSecondExposureWithAnyArea)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    ASSERT_NO_FATAL_FAILURE(Use(kMono2000));
    SetRate(20);
    ASSERT_EQ(Expose(40), 0);
    // Must come before the area of 126 rows, with which it would be refused.
    ASSERT_EQ(SecondExposure(50), 0);
    ASSERT_EQ(SetArea({0, 200, 256, 126}), 0);
    const Picture before = Take(sim::Wall(200, 200, 200));
    // The first and the last line belong to different exposures, so a difference proves that the
    // second is still on. Without this check the comparisons below could hold for an evenly
    // exposed image.
    ASSERT_GT(std::abs(int(before.At(9, 0)) - int(before.At(9, 125))), 10);
    ASSERT_NO_FATAL_FAILURE(Replug());
    // Restoring has to get round the same order: the second exposure needs a suitable area before
    // the final one is set. Comparing whole pictures covers both.
    EXPECT_EQ(Take(sim::Wall(200, 200, 200)), before);
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    // The reset makes sure that the next picture gets its settings from the file.
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(Take(sim::Wall(200, 200, 200)), before);
}

TEST_F(CmosisCamera, ChangesItsLevels)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMono2000));
    UseSmallArea();
    SetRate(20);
    ASSERT_EQ(Expose(20), 0);
    const double usual = Brightness(), black = Brightness(0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, 4), 0);
    EXPECT_GT(Brightness(), usual * 1.1);
    // The feature takes an unsigned number, so a negative gain travels as its two's complement.
    // -10 is the lowest that is accepted.
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, uint32_t(-10)), 0);
    EXPECT_LT(Brightness(), usual * 0.7);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, uint32_t(-11)), VY_ERROR_PARAMETER);
    // A new clock starts the sensor again, and the gain must not fall back to its usual value.
    ASSERT_EQ(SetClock(80), 0);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_SOURCE_GAIN), uint32_t(-10)) << "it stays";
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, 0), 0);

    ASSERT_EQ(vy_SetGainBoost(handle, 1), 0);
    EXPECT_GT(Brightness(), usual * 1.5);
    ASSERT_EQ(vy_SetGainBoost(handle, 0), 0);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, uint32_t{200}), 0);
    // Measured in the dark, where the offset shows without any influence of the gains.
    EXPECT_GT(Brightness(0), black + 30);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_RAW_TEMPERATURE), 0x234u);
}

// Offsets that were measured at the factory replace the usual one.
TEST_F(CmosisCamera, TakesItsBlackLevelFromTheFactory)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMono2000));
    EXPECT_NE(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, uint32_t{1}), 0) << "there is none";
    const std::array<uint8_t, 13> block{'B', 'L', 'D', 9, 0, 60, 0, 90, 0, 60, 0, 90, 0};
    camera->WriteMemory(2, 0x6800, block);
    // The block is read when the camera is opened, so writing it into the memory alone has no
    // effect.
    Reopen();
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, uint32_t{1}), 0);
    // The measured offset is subtracted: 16262 + 14 - 60 + 100 = 16316. With the gain boost the
    // block's 90 takes the place of 60, giving 16286, so switching the boost has to write the
    // register again.
    EXPECT_EQ(Register(100, 2), 16262u + 14 - 60 + 100);
    ASSERT_EQ(vy_SetGainBoost(handle, 1), 0);
    EXPECT_EQ(Register(100, 2), 16262u + 14 - 90 + 100);
}

TEST_F(CmosisCamera, TheSequencerChangesPlaceAndExposureFromImageToImage)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMono4000));
    ASSERT_EQ(SetArea({0, 0, 256, 256}), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
    SetRate(20);
    Prepare(VY_CM_SENSOR_RAW8);
    // The function fills the set n: n = 2 places the area at 800, 1400 and exposes for 40 / 3 ms.
    // With 256 x 256 pixels all three places lie within the sensor, and the longest exposure fits
    // into the 50 ms of a frame.
    Sequence({VY_SEQUENCED_EXPOSURE, VY_SEQUENCED_X, VY_SEQUENCED_Y}, 3, [&](int32_t n) {
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, VY_PAIR{400 * n, 700 * n}), 0);
        ASSERT_EQ(Expose(40.0 / (n + 1)), 0);
    });
    for (const int n : {0, 1, 2})
        EXPECT_TRUE(Shows(From(400 * n), From(700 * n))) << n;
    // After three images the sequence begins again, so n counts from 0 once more. The means should
    // be 240, 120 and 80.
    for (const int n : {0, 1, 2})
        EXPECT_NEAR(Take(sim::Wall(240, 240, 240), VY_CM_SENSOR_RAW8).Mean(), 240.0 / (n + 1), 8);
}

// ---- Test images

TEST_F(CmosisCamera, ShowsTheTestImagesOfItsBoard)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMono2000, kGige));
    UseSmallArea();
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
    // The scene isn't white, so a mean of exactly 255 can only come from the test image.
    EXPECT_EQ(Brightness(), 255);
    ASSERT_EQ(SetClock(60), 0);
    EXPECT_EQ(Brightness(), 255) << "another clock doesn't end it";
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_BLACK, 0), 0);
    EXPECT_EQ(Brightness(200), 0);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
    EXPECT_EQ(Take(sim::Flat(200, 200, 200)).Mean(), 200);

    // The newer boards' greys stand still on the sensor.
    ASSERT_NO_FATAL_FAILURE(Use(kMono2000));
    ASSERT_EQ(SetArea({0, 400, 128, 64}), 0);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_VERTICAL_GREYS, 0), 0);
    const uint32_t grey = Take(sim::Flat(0, 0, 0)).At(5, 32);
    ASSERT_EQ(SetArea({0, 416, 128, 64}), 0);
    EXPECT_EQ(Take(sim::Flat(0, 0, 0)).At(5, 16), grey);
    // Two black images would be equal too, so the grey must differ from 0.
    EXPECT_NE(grey, 0u);
}

// ---- Fixed pattern

TEST_F(CmosisCamera, CorrectsTheFixedPatternByItsCalibration)
{
    constexpr double kStrength = 0.2;
    constexpr size_t kColumns = 2048;
    // The boards differ in the bytes they take for each column, so the calibration is built for
    // either size.
    for (const auto& [board, entryBytes] : {std::pair{kOldUsb, size_t{5}}, {kGige, 4}}) {
        ASSERT_NO_FATAL_FAILURE(Use(kMono2000, board));
        camera->ColumnPattern(kStrength);
        // The largest step between neighboring pixels of the first line. The wall is even, so
        // steps come from the columns' pattern.
        const auto roughness = [&] {
            const Picture picture = Take(sim::Wall(60, 60, 60), VY_CM_SENSOR_RAW8);
            int largest = 0;
            for (int x = 1; x < picture.width; ++x)
                largest = std::max(largest, std::abs(int(picture.At(x, 0)) - int(picture.At(x - 1, 0))));
            return largest;
        };
        UseSmallArea();
        EXPECT_GT(roughness(), 30);
        // Without a stored calibration there is nothing to switch on.
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_FPN_CAPS), 0u);

        std::vector<uint8_t> calibration(kColumns * entryBytes);
        for (size_t column = 0; column < kColumns; ++column) {
            // The offset is a fraction of 65536, stored low byte first, and the rest of the entry
            // stays zero. A pattern value of 0.5 gives 0.2 * 0.5 * 65536 = 6553, which is 0x99 and
            // then 0x19. The table covers all columns, whatever area is set.
            const auto offset = uint32_t(kStrength * sim::ColumnPatternValue(int(column)) * 65536);
            calibration[column * entryBytes] = uint8_t(offset);
            calibration[column * entryBytes + 1] = uint8_t(offset >> 8);
        }
        ASSERT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_WRITE_FPN, calibration.data(),
                                   uint32_t(calibration.size())),
                  0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_FPN, 1), 0);
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_FPN_CAPS), 1u);
        EXPECT_LE(roughness(), 2);
        // The correction has to survive the new start that comes with another clock.
        ASSERT_EQ(SetClock(60), 0);
        EXPECT_LE(roughness(), 2);
        Reopen();
        // Opening begins with default settings, so the small area is needed again, while the
        // calibration stays in the camera.
        UseSmallArea();
        EXPECT_LE(roughness(), 2) << "each open switches it on";
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_FPN, 0), 0);
        EXPECT_GT(roughness(), 30);

        // Switched on first, so that the calibration is erased while it is in use. The following
        // change of clock then has to cope with its absence.
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_FPN, 1), 0);
        ASSERT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_ERASE_FPN, nullptr, 0), 0);
        ASSERT_EQ(SetClock(60), 0) << "the camera starts without it";
        EXPECT_GT(roughness(), 30);
    }
}

// ---- The whole

TEST_F(CmosisCamera, KeepsWhatOnlyItHasInAFile)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    ASSERT_NO_FATAL_FAILURE(Use(kMono2000));
    ASSERT_EQ(SetRows({{100, 164}, {300, 332}}), 0);
    ASSERT_EQ(SecondExposure(40), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, 3), 0);
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    // Shows that the reset has really ended the bands; otherwise loading would prove nothing.
    EXPECT_EQ(Ask<uint32_t>(vy_AOI, VY_AOI_IS_MULTI), 0u);
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(Ask<uint32_t>(vy_Exposure, VY_EXPOSURE_GET_DUAL_RATIO), 40u);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_SOURCE_GAIN), 3u);
    // With two exposures the image would group its rows by exposure, so this ends before the order
    // of the rows is compared.
    ASSERT_EQ(SecondExposure(100), 0);
    EXPECT_TRUE(Shows(From(0), [](int y) { return y < 64 ? 100 + y : 300 + y - 64; }));
}

TEST_F(CmosisCamera, GivesAnErrorOrImagesWhenARequestFails)
{
    ASSERT_NO_FATAL_FAILURE(Use(kMono2000));
    // Kept for the functions below that put the area back after a change.
    const VY_RECT area = UseSmallArea();
    const struct
    {
        const char* name;
        // They hold references to the fixture and to the area, so they may only be called within
        // this test. Both return 0 for success.
        std::function<int32_t()> change, back;
        uint32_t step;
    } cases[]{
        {"area",
         [&] {
             return SetArea({64, 200, 256, 32});
         },
         [&] { return SetArea(area); }, 1},
        {"clock", [&] { return SetClock(80); }, [&] { return SetClock(160); }, 5},
        {"depth", [&] { return Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 4); },
         [&] { return Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 2); }, 5},
        {"subsampling", [&] { return vy_SetSubSampling(handle, VY_BINNING_Y2); },
         [&] { return vy_SetSubSampling(handle, VY_BINNING_OFF); }, 2},
        {"rows",
         [&] {
             return SetRows({{100, 164}, {300, 332}});
         },
         [&] {
             // This also has to work after a change that failed, when there may be no bands to
             // reset. The || gives 0 only if both calls succeed, and leaves the area alone if the
             // reset fails.
             const bool isSet = Ask<uint32_t>(vy_AOI, VY_AOI_IS_MULTI);
             return (isSet ? vy_AOI(handle, VY_AOI_RESET_ROWS, nullptr, 0) : 0) || SetArea(area);
         },
         7},
        {"color mode", [&] { return vy_SetColorMode(handle, VY_CM_SENSOR_RAW12); },
         [&] { return vy_SetColorMode(handle, VY_CM_MONO8); }, 7},
        {"merging", [&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 1); },
         [&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 0) || SetArea(area); }, 23},
    };
    for (const auto& [name, change, back, step] : cases) {
        SCOPED_TRACE(name);
        ExpectChangeToFailCleanly(change, back, step);
    }
    // Opening has no settings to put back, so it has a check of its own.
    ExpectOpenToFailCleanly(7);
}

}
