// What only the Sony IMX cameras have, through the C interface and seen in their images.
#include "camera/imx/generation1.h"
#include "camera/imx/generation2.h"
#include "core/library.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "tests/inside/camera_family.h"
#include "tests/settings_folder.h"

#include <cmath>
#include <functional>
#include <optional>

namespace {

// Mono sensors; the color model has the next id.
enum : uint16_t
{
    // Tests add 1 to reach the color model, as in k178 + 1, so a new entry has to be the id of the
    // mono one.
    k174 = 538,
    k249 = 550,
    k250 = 560,
    k264 = 562,
    k290 = 564,
    k178 = 566,
    k265 = 568,
    k252 = 570,
    k267 = 574,
    k255 = 576,
    k253 = 578,
    k304 = 580,
    k273 = 582,
    k287 = 592,
};
// Four sensors that differ in how they are driven. The tests below treat k178 and k290 as rolling
// shutters; k174 and k273 are driven by two different classes, which the test of the sensors' own
// long exposure casts to.
constexpr uint16_t kOneOfEachDesign[]{k174, k273, k178, k290};

// What a board can do to an image by itself. kCompact has neither of the two, so whatever is
// reduced there has to be reduced in the sensor.
constexpr uint32_t kReduces = sim::capability::Binning | sim::capability::Subsampling;
// Of the three boards this is the only one with a sequencer. It is also the default of Use(),
// which is why the sequencer's test names no board.
constexpr sim::Board kFast = sim::FastBoard(0x60).With(kReduces | sim::capability::Sequencer);
constexpr sim::Board kGige = sim::Board{0x8B}.With(kReduces);
constexpr sim::Board kCompact{.type = 0x62, .blockStatus = 2, .fastLink = true};

class ImxCamera : public CameraFamilyTest
{
protected:
    void Use(uint16_t id, const sim::Board& board = kFast) { CameraFamilyTest::Use(id, board); }
    // Reads what has arrived in the simulated sensor, not what the library believes to have sent.
    uint32_t Byte(uint32_t address) { return camera->Register(sim::Camera::SensorChip, address); }
};

// ---- Opening

TEST_F(ImxCamera, StartsWithTheClockOfItsBoard)
{
    // The same sensor gets another clock on another board: k253 starts with 118 MHz on the first
    // two and with 474 on the fast one, while k273 has 118 on all three.
    const struct
    {
        uint16_t id;
        uint32_t slow, gige, fast;
    } cases[]{
        {k174, 30, 30, 237},   {k249, 30, 118, 118},  {k250, 118, 118, 237}, {k252, 118, 118, 237},
        {k253, 118, 118, 474}, {k255, 118, 118, 237}, {k264, 99, 99, 197},   {k265, 99, 99, 197},
        {k267, 99, 99, 395},   {k304, 99, 99, 395},   {k273, 118, 118, 118}, {k287, 118, 118, 118},
        {k178, 118, 118, 237}, {k290, 118, 118, 118},
    };
    // Opens 14 models on three boards, 42 cameras in all. The first pair names its type, so that
    // the others can be written as mere braces.
    for (const auto& [id, slow, gige, fast] : cases)
        for (const auto& [board, clock] :
             {std::pair(sim::SlowBoard(0x60), slow), {kGige, gige}, {kFast, fast}}) {
            ASSERT_NO_FATAL_FAILURE(Use(id, board));
            EXPECT_EQ(Clock(), clock);
        }
}

TEST_F(ImxCamera, EveryModelGivesImagesOnEveryTypeOfBoard)
{
    for (const sim::Sensor& sensor : sim::Sensors()) {
        if (!sensor.FullName().starts_with("imx"))
            continue;
        for (const uint8_t type : {0x60, 0x62, 0x64, 0x84, 0x8A, 0x8B, 0x8C}) {
            // Compares bit 1 of the board's type with bit 0 of the id. 0x60 shifted is even and
            // goes with the even ids, the mono sensors; 0x62 shifted is odd and goes with the
            // color models.
            if ((type >> 1 ^ sensor.id) & 1) // half of them are for the color model
                continue;
            ASSERT_NO_FATAL_FAILURE(Use(sensor.id, {type}));
            const VY_RECT area = UseSmallArea();
            // Shows() gets two functions that lead from a column and a row of the image to those
            // of the sensor. From(n) is the plain case, an image that begins at n.
            EXPECT_TRUE(Shows(From(area.x), From(area.y)));
        }
    }
}

TEST_F(ImxCamera, AnotherSensorThanItsBoardTellsIsRefused)
{
    // What the chip says about itself, next to the id that the board tells. Between a mono and a
    // color sensor the high byte differs in the bit 0x80, as the first and the third row show.
    const struct
    {
        uint16_t id;
        uint32_t low, high;
        int32_t result;
    } cases[]{
        {k265, 0x40, 0xC2, VY_OK},
        {k265 + 1, 0x40, 0xC2, VY_ERROR_SENSOR_INIT}, // a mono sensor
        {k265, 0x40, 0x42, VY_ERROR_SENSOR_INIT},     // a color sensor
        {k264, 0x40, 0xC2, VY_ERROR_SENSOR_INIT},     // an IMX265
        {k264, 0x20, 0xC2, VY_OK},                    // another revision
        {k252, 0x20, 0xBF, VY_ERROR_SENSOR_INIT},     // of which this one has none
    };
    for (const auto& [id, low, high, result] : cases) {
        sim::Camera& plugged = world.Plug({.sensorId = id});
        // Written before the camera is opened, since the opening is what compares the chip with
        // the id.
        plugged.SetRegister(sim::Camera::SensorChip, 0x348, low);
        plugged.SetRegister(sim::Camera::SensorChip, 0x349, high);
        uint32_t opened = 0;
        EXPECT_EQ(vy_InitCamera(&opened, 0), result) << id << ", " << low;
        if (result == VY_OK)
            vy_ExitCamera(opened);
        // Leaves the world empty for the next case, so that the opening there can't meet this
        // camera.
        plugged.Unplug();
    }
}

TEST_F(ImxCamera, EveryImageFormatShowsTheMiddleOfTheSensor)
{
    constexpr sim::Board kReducesNothing{0x60};
    for (const auto& [id, board] :
         {std::pair(k273, kFast), {k273, kCompact}, {k287, kFast}, {k290, kFast}, {k249, kReducesNothing}}) {
        ASSERT_NO_FATAL_FAILURE(Use(id, board));
        const int sensorWidth = width, sensorHeight = height;
        for (const VY_IMAGE_FORMAT& format : ImageFormats()) {
            SCOPED_TRACE(format.caption);
            ASSERT_EQ(Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, format.id), 0);
            // The format holds a code and not the factor: 0 stands for 1, 3 for 2, and what else
            // occurs is taken for 4.
            const int factor = format.subsampling == 0 ? 1 : format.subsampling == 3 ? 2 : 4;
            // Twice the left edge plus the width is the width of the sensor if the format lies in
            // the middle: 2 * 400 + 640 = 1440. Edges move in steps, and a step of a reduced image
            // is worth factor times as many pixels, so the tolerance grows with it.
            EXPECT_NEAR((2 * format.x + format.width) * factor, sensorWidth, 8 * factor);
            EXPECT_NEAR((2 * format.y + format.height) * factor, sensorHeight, 4 * factor);
            EXPECT_TRUE(ShowsTiles(Take(sim::Tiles),
                                   {format.x * factor, format.y * factor, double(factor), double(factor)}));
        }
    }
}

// ---- Clocks and bit depth

TEST_F(ImxCamera, EveryClockOfBothDepthsGivesImages)
{
    for (const uint16_t id : {k174, k250, k267, k273, k287, k178, k290})
        for (const sim::Board& board : {kFast, kGige}) {
            ASSERT_NO_FATAL_FAILURE(Use(id, board));
            const VY_RECT area = UseSmallArea();
            ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0); // brings some more
            for (const uint32_t depth : {4, 2}) {
                // k267 refuses both depths. Its clocks are then tried twice at the depth it has,
                // which does no harm.
                EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, depth),
                          id == k267 ? VY_ERROR_NOT_SUPPORTED : 0);
                for (const uint32_t clock : Clocks()) {
                    ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock), 0) << clock;
                    // Programmed() gives nothing when the settings of the sensor and those of the
                    // board don't match, so this is checked after every single clock and not just
                    // at the end.
                    ASSERT_TRUE(camera->Programmed()) << clock << " MHz: sensor and receiver disagree";
                }
                const auto standard = Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_DEFAULT);
                EXPECT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, standard), 0) << standard;
                // With this argument the call returns the clock itself and no status, hence the
                // comparison with the default and not with 0.
                EXPECT_EQ(vy_SetPixelClock(handle, VY_GET_PIXEL_CLOCK_DEFAULT), int32_t(standard));
                EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {area.x, area.y}));
            }
        }
}

TEST_F(ImxCamera, OnGigeDeepColorModesStillHaveAClock)
{
    ASSERT_NO_FATAL_FAILURE(Use(k250, kGige));
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 2), 0);
    UseSmallArea();
    // The scene has 8 bits and the image has 10, so 200 becomes 200 * 4 = 800.
    EXPECT_EQ(Take(sim::Flat(200, 200, 200), VY_CM_SENSOR_RAW10, 16).Mean(), 200 << 2);
    // The deep mode leaves a single clock in the list, which must also be the one in use.
    EXPECT_EQ(Clocks(), Words{90});
    EXPECT_EQ(Clock(), 90u);
}

TEST_F(ImxCamera, ADeepColorModeHasADeepSensorOrFails)
{
    OpenSensor({.sensorId = k178 + 1});
    UseSmallArea();
    // Runs the change again and again, with another request failing in each round. The second
    // function judges the result and puts things back.
    ForEachFailingRequest([&] { return vy_SetColorMode(handle, VY_CM_SENSOR_RAW12); },
                          [&](int32_t result) {
                              // A success is believed only if the sensor has the depth that twelve
                              // bits need. After an error nothing is asked of the depth.
                              if (result == 0)
                                  EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_BIT_DEPTH), 4u);
                              // Back to 8 bits, or the next round would find its change already
                              // done.
                              EXPECT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
                          },
                          3);
}

TEST_F(ImxCamera, TheAdditionalClockTakesTheSensorToTwelveBitsAndBack)
{
    const SettingsFolder folder;
    ASSERT_NO_FATAL_FAILURE(Use(k250));
    // The list without the setting. It is compared as a whole, so an additional clock that showed
    // up uninvited would be noticed here.
    EXPECT_EQ(Clocks(), (Words{118, 237, 474}));
    folder.Write("machine.ini",
                 "[Software\\Orx\\vyra\\Parameters]\nSonyAdditional10BitPixelclockSupported = 1\n");
    // Opened again after the file was written: the additional clock appears in the list of this
    // second opening.
    ASSERT_NO_FATAL_FAILURE(Use(k250));
    UseSmallArea();
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 2), 0);
    EXPECT_EQ(Clocks(), (Words{118, 237, 395, 474}));

    // 474 is allowed until an image with ten bits is asked for. Taking that image has to lower the
    // clock by itself, to 395, the next one in the list.
    ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 474u), 0);
    EXPECT_TRUE(Take(sim::Tiles, VY_CM_SENSOR_RAW10, 16)) << "for which 474 MHz are too many";
    EXPECT_EQ(Clock(), 395u);
    // Register 0x20C goes along with the clock: 1 at 395 MHz and 0 again at 237. A usual clock
    // therefore has to undo what the additional one has written.
    EXPECT_EQ(Byte(0x20C), 1u);
    ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 237u), 0);
    EXPECT_EQ(Byte(0x20C), 0u);
    EXPECT_TRUE(Take(sim::Tiles));
}

TEST_F(ImxCamera, ComesBackWithTheClockThatItHadChosenItself)
{
    const struct
    {
        uint16_t id;
        // The lambdas look up the handle when they are called, so they act on the camera that is
        // opened in the loop, long after this table was made.
        std::function<void()> use, end; // of settings that bring a clock
        uint32_t clock, next;
    } cases[]{
        {k174, [&] { Feature(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 1); },
         [&] { Feature(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 0); }, 480, 474},
        {k174, [&] { Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u); },
         [&] { Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 0u); }, 80, 59},
        {k273, [] {}, [&] { vy_SetColorMode(handle, VY_CM_SENSOR_RAW10); }, 474, 237},
        {k264, [&] { Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u); }, [] {}, 80, 80},
    };
    for (const auto& [id, use, end, clock, next] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        use();
        ASSERT_EQ(SetClock(clock), 0);
        end();
        Replug();
        EXPECT_EQ(Clock(), next);
    }
}

TEST_F(ImxCamera, TheFrameRateStaysOnRequestAsFarAsItsLimitsAllow)
{
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(SetArea({0, 0, 512, 64}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_KEEP_RATE, 1), 0);
        const double rate = SetRate(100);
        // Checks the rate twice, as it is told and as the sensor runs. The second has a far
        // smaller tolerance, 0.01 ms, as both must come from the same numbers.
        const auto expectRate = [&](double fps) {
            double told = 0;
            vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &told);
            EXPECT_NEAR(told, fps, fps * 0.01);
            EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / told, 0.01);
        };
        // Twice the rows at the same rate. Without the request to keep it, the change of the area
        // would be free to change the rate as well.
        ASSERT_EQ(SetArea({0, 0, 512, 128}), 0);
        expectRate(rate);
        Replug();
        ASSERT_EQ(SetClock(Clocks().back()), 0);
        expectRate(rate);

        // Far more than possible, so this returns the limit for 128 rows.
        const double highest = SetRate(1e6);
        ASSERT_EQ(SetArea({0, 0, 512, 900}), 0);
        double shortest = 0;
        ASSERT_EQ(vy_GetFrameTimeRange(handle, &shortest, nullptr, nullptr), 0);
        // Makes sure that 900 rows really can't be read at the old rate, or the check below would
        // prove nothing. The time is in seconds, so its inverse is a rate. The rate has to fall to
        // the new limit and no further.
        EXPECT_LT(1 / shortest, highest / 2);
        expectRate(1 / shortest);
    }
}

TEST_F(ImxCamera, TheTriggersLevelControlsTheExposureUntilAReset)
{
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ExpectLevelTriggerUntilAReset(4);
    }
}

// ---- Areas, binning, mirror

TEST_F(ImxCamera, SeveralAreasAreJoinedToOneImage)
{
    for (const uint16_t id : {k174, k250, k273}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        // Three on a diagonal, of which the IMX273 has no room to list all crossings. The first entry is
        // free.
        ASSERT_EQ(SetAreas({{}, {904, 40, 96, 24, 1}, {40, 700, 160, 16, 1}, {400, 300, 48, 40, 1}}), 0);
        // The areas are joined in the order of their places and not of the list: widths 160 + 48 +
        // 96 = 304 and heights 24 + 40 + 16 = 80. Column 170 of the image is the eleventh of the
        // middle area, 400 + 170 - 160 = 410.
        const auto column = [](int x) { return x < 160 ? 40 + x : x < 208 ? 400 + x - 160 : 904 + x - 208; };
        const auto row = [](int y) { return y < 24 ? 40 + y : y < 64 ? 300 + y - 24 : 700 + y - 64; };
        EXPECT_EQ(Area().width, 304);
        EXPECT_EQ(Area().height, 80);
        EXPECT_TRUE(Shows(column, row));

        SleepAndWake();
        EXPECT_TRUE(Shows(column, row)) << "after standby";
        Replug();
        EXPECT_TRUE(Shows(column, row)) << "after a replug";
        // Columns 40 to 295 and 48 to 303 overlap without being the same. The whole list is
        // refused, and the areas from before must still be in use.
        EXPECT_EQ(SetAreas({{40, 40, 256, 24, 1}, {48, 100, 256, 24, 1}}), VY_ERROR_PARAMETER);
        EXPECT_TRUE(Shows(column, row)) << "after areas that clash";

        // The single area comes after the end of the several ones, and must show no trace of them.
        ASSERT_EQ(vy_AOI(handle, VY_AOI_RESET_MULTI, nullptr, 0), 0);
        const VY_RECT area = UseSmallArea();
        EXPECT_TRUE(Shows(From(area.x), From(area.y)));
    }
}

TEST_F(ImxCamera, OnlySomeModelsReadSeveralAreas)
{
    // The count is that of the areas a model can read at once, with 0 for those that read just
    // one.
    const std::tuple<uint16_t, sim::Board, uint32_t> cases[]{
        {k174, kFast, 16}, {k249, kFast, 0},    {k252, kFast, 64},
        {k264, kFast, 0},  {k273, kCompact, 0}, {k290, kFast, 0},
    };
    for (const auto& [id, board, count] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(id, board));
        EXPECT_EQ(Ask<uint32_t>(vy_AOI, VY_AOI_MULTI_COUNT), count);
        // One entry more than the list admits to. Its status must stay 0, which shows that the
        // library keeps to the count; it also gives back() something to read when the count is 0.
        std::vector<VY_AOI_AREA> areas(count + 1);
        const VY_AOI_LIST list{count, areas.data()};
        EXPECT_EQ(Tell(vy_AOI, VY_AOI_MULTI_DEFAULT, list), count ? VY_OK : VY_ERROR_NOT_SUPPORTED);
        // A model without several areas must refuse even an empty list.
        EXPECT_EQ(Tell(vy_AOI, VY_AOI_CHECK_MULTI, list) == VY_OK, count != 0);
        EXPECT_EQ(areas.back().status, 0u) << "written beyond the list";
    }
}

// In a memory as large as the sensor, each image lies where the sensor has seen it, and hides its hot pixel.
TEST_F(ImxCamera, NoImageIsMisplacedWhileTheAreaMoves)
{
    constexpr int kWidth = 256, kHeight = 64, kMoves = 12, kHotColumn = 5;
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        Prepare();
        // Place 5, for example, is at column 5 % 4 * 80 + 16 = 96 and row 5 * 64 + 16 = 336. The
        // places share no row, so in the large memory no image covers that of another place.
        const auto place = [](int n) { return VY_PAIR{n % 4 * 80 + 16, n * kHeight + 16}; };
        std::vector<sim::Pixel> hot;
        std::vector<uint16_t> list{kMoves};
        for (int n = 0; n < kMoves; ++n) {
            // The row within the place differs with n, which stays below the 64 rows of an image.
            // A correction that still used the list of another place would miss its pixel.
            hot.push_back({place(n).x + kHotColumn, place(n).y + n});
            list.insert(list.end(), {uint16_t(hot[n].column), uint16_t(hot[n].row)});
        }
        camera->HotPixels(hot);
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list.data(), uint32_t(list.size() * 2)), 0);
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);

        const auto [x, y] = place(0);
        // With this flag an image goes to the place in memory that its area has on the sensor, and
        // the comparison at the end relies on that. Each move below has to repeat it.
        ASSERT_EQ(SetArea({x | VY_AOI_ABSOLUTE, y | VY_AOI_ABSOLUTE, kWidth, kHeight}), 0);
        camera->Pattern(sim::Tiles);
        // Clears what earlier images have left, so that a place to which no image came can't pass
        // by chance.
        memory.Fill(0);
        RegisteredEvent images(handle, VY_EV_IMAGE);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
        for (int n = 1; n < kMoves; ++n) {
            const VY_PAIR to{place(n).x | VY_AOI_ABSOLUTE, place(n).y | VY_AOI_ABSOLUTE};
            ASSERT_EQ(Tell(vy_AOI, VY_AOI_MOVE, to), 0);
            // The first call uses up an event from before the move; the second waits for an image
            // that came later. So at least one image is awaited at each place before the area
            // moves on.
            images.Take();
            ASSERT_NE(images.Take(kPatienceMs), 0u);
        }
        // The camera must have stopped writing before the memory is compared.
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        for (int n = 0; n < kMoves; ++n)
            for (int row = place(n).y; row < place(n).y + kHeight; ++row)
                for (int column = place(n).x; column < place(n).x + kWidth; ++column)
                    ASSERT_EQ(memory.At(column, row), sim::TileValue(column, row))
                        << "place " << n << ", column " << column << ", row " << row;
    }
}

TEST_F(ImxCamera, TheSensorBinsAndSubsamplesUpToItsFarthestCorner)
{
    const struct
    {
        // Who reduces the image shows in the width that the sensor puts out. For 256 columns it
        // sends 2 * (256 + 8) = 528 when it bins, 520 when the board drops the columns, 512 on the
        // compact board, and 2 * (512 + 8) = 1040 when the board bins on its own.
        uint16_t id;
        sim::Board board;
        decltype(&vy_SetBinning) reduce;
        uint32_t readoutMode, outputWidth; // in the sensor's registers
    } cases[]{
        {k273, kFast, vy_SetBinning, 0x22, 2 * (256 + 8)},
        {k273, kFast, vy_SetSubSampling, 0x01, 2 * 256 + 8}, // columns on the board
        {k273, kCompact, vy_SetSubSampling, 0x11, 2 * 256},
        {k287, kFast, vy_SetBinning, 0x00, 2 * (2 * 256 + 8)}, // all on the board
    };
    for (const auto& [id, board, reduce, readoutMode, outputWidth] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(id, board));
        ASSERT_EQ(reduce(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
        ASSERT_EQ(SetArea({0, 0, 256, 32}), 0);
        // Asked after the size was set, as the farthest position depends on it.
        const auto corner = Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_MAX);
        ASSERT_EQ(SetArea({corner.x, corner.y, 256, 32}), 0);
        // The registers read below must also be right after standby, when the sensor had to be set
        // up once more.
        SleepAndWake();
        EXPECT_TRUE(
            Shows([&](int x) { return 2 * (corner.x + x); }, [&](int y) { return 2 * (corner.y + y); }));
        EXPECT_EQ(Byte(0x20D), readoutMode);
        // The width is spread over two registers, the low byte first.
        EXPECT_EQ(Byte(0x474) | Byte(0x475) << 8, outputWidth);
    }
}

// The board leaves out pixels, and wants more columns than make up whole steps of the sensor.
TEST_F(ImxCamera, SubsamplingByOddFactorsReachesEveryColumnThatIsOffered)
{
    for (const uint16_t id : {k174, k250, k273, k178, k290})
        for (const auto& [mode, factor] : {std::pair(VY_BINNING_X3, 3), {VY_BINNING_X5, 5}}) {
            ASSERT_NO_FATAL_FAILURE(Use(id));
            ASSERT_EQ(vy_SetSubSampling(handle, mode), 0);
            const auto most = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX),
                       step = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_INC);
            // The widest image and the one a step below it, then a narrow one and the one a step
            // above. The neighbours are there because a step of the image and a step of the sensor
            // don't coincide with odd factors.
            for (const int columns : {most.x, most.x - step.x, 128, 128 + step.x}) {
                ASSERT_EQ(SetArea({0, 0, columns, 32}), 0) << columns;
                const auto [x, y] = Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_MAX);
                for (const int left : {0, x}) {
                    EXPECT_EQ(SetArea({left, y, columns, 32}), 0) << columns << " at " << left;
                    // Only columns are left out, so rows are counted one by one: with a factor of
                    // 3, column 10 of an image at 0 is column 30 of the sensor.
                    EXPECT_TRUE(Shows([&](int column) { return factor * (left + column); }, From(y)))
                        << columns << " at " << left << ", factor " << factor;
                }
            }
        }
}

TEST_F(ImxCamera, TheFarthestCornerCanBeBinnedThoughColumnsAreLeftOver)
{
    ASSERT_NO_FATAL_FAILURE(Use(k265, kGige)); // 2056 columns are 512 of four, and two more
    // The right lower corner: the columns end at 1032 + 1024 = 2056. In steps of four the left
    // edge would be 258, and 258 + 256 = 514 is beyond the 512 that can be binned, so the image
    // has to move to 256.
    ASSERT_EQ(SetArea({1032, 772, 1024, 770}), 0);
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X4), 0);
    EXPECT_EQ(Area().width, 256);
    EXPECT_TRUE(Shows([](int x) { return 4 * (256 + x); }, [](int y) { return 772 + y; }));
}

// A quarter of its 720 columns is less than the sensor itself can read.
TEST_F(ImxCamera, TheNarrowestIsBinnedByFourAtOnceAndComesBackSo)
{
    ASSERT_NO_FATAL_FAILURE(Use(k287));
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X4 | VY_BINNING_Y4), 0);
    // The reference. Both images are compared byte by byte, so the area, its place and the binning
    // must all return.
    const Picture before = Take(sim::Tiles);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Take(sim::Tiles), before);
}

TEST_F(ImxCamera, TellsTheRowsThatBinningHasLeft)
{
    ASSERT_NO_FATAL_FAILURE(Use(k250));
    ASSERT_EQ(Area().height, 2054);
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_Y2), 0);
    // Tells the area in the sensor's rows, thus 2054 while the image has half as many. After the
    // binning ends the image has 2052, and the answer has to follow it instead of repeating the
    // height from before.
    EXPECT_EQ(Ask<VY_RECT>(vy_AOI, VY_AOI_GET_ORIGINAL).height, 2054);
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_OFF), 0);
    EXPECT_EQ(Area().height, 2052);
    EXPECT_EQ(Ask<VY_RECT>(vy_AOI, VY_AOI_GET_ORIGINAL).height, 2052);
}

TEST_F(ImxCamera, TellsTheSensorsPartOfAnImageThatHadToBecomeWider)
{
    ASSERT_NO_FATAL_FAILURE(Use(k290));
    // The smallest image that is tried here, in the farthest corner. A quarter of its 32 columns
    // is less than an image can have, so it grows to 64 columns of the sensor, and to 8 rows. It
    // also has to move, as there is no room to the right.
    ASSERT_EQ(SetArea({width - 32, height - 2, 32, 2}), 0);
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_X4 | VY_BINNING_Y4), 0);
    const VY_RECT image = Area(), original = Ask<VY_RECT>(vy_AOI, VY_AOI_GET_ORIGINAL);
    EXPECT_EQ(original.width, 64);
    EXPECT_EQ(original.height, 8);
    // The place is compared with the image's own, since the test doesn't know how far the image
    // had to move.
    EXPECT_EQ(original.x, 4 * image.x);
    EXPECT_EQ(original.y, 4 * image.y);
}

TEST_F(ImxCamera, BinningNeedsTheEndOfTheSubsampling)
{
    ASSERT_NO_FATAL_FAILURE(Use(k249, kGige));
    // The state from which each round starts. Binning goes off first, as the two exclude each
    // other.
    const auto subsample = [&] {
        EXPECT_EQ(vy_SetBinning(handle, VY_BINNING_OFF), 0);
        EXPECT_EQ(vy_SetSubSampling(handle, VY_BINNING_Y2), 0);
    };
    subsample();
    ForEachFailingRequest([&] { return vy_SetBinning(handle, VY_BINNING_X2); },
                          [&](int32_t) {
                              // Asked this way the calls return the current mode. Whichever
                              // request was lost, one of the two must be off; which one is left
                              // open.
                              EXPECT_TRUE(vy_SetBinning(handle, VY_GET_BINNING) == 0 ||
                                          vy_SetSubSampling(handle, VY_GET_BINNING) == 0);
                              subsample();
                          });
}

TEST_F(ImxCamera, WhileTheBoardBinsColorsTheMirrorMovesOutOfTheSensor)
{
    for (const sim::Board& board : {kFast, kGige}) {
        ASSERT_NO_FATAL_FAILURE(Use(k273 + 1, board));
        ASSERT_EQ(SetArea({320, 160, 512, 128}), 0);
        ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
        // Goes into binning and out again, since the mirror has to find its way back into the
        // sensor.
        for (const int factor : {1, 2, 1}) {
            ASSERT_EQ(vy_SetBinning(handle, factor == 2 ? VY_BINNING_X2 | VY_BINNING_Y2 : 0), 0);
            EXPECT_EQ(vy_SetRopEffect(handle, VY_GET_MIRROR, 0, 0), VY_MIRROR_LEFT_RIGHT);
            // 2 while the sensor mirrors and 0 while it doesn't. The call above still has to tell
            // the mirror in both cases, as the user doesn't see who does it.
            EXPECT_EQ(Byte(0x20E), factor == 2 ? 0u : 2u);
            EXPECT_TRUE(
                ShowsTiles(Take(sim::Tiles), {320, 160, double(factor), double(factor), true, false, 6}));
            // A mirror can shift the color filter by one column, and then another color is taken
            // for red. Red is 200 in this scene, green 80 and blue 20, so a mean above 150 rules
            // that out. In a BGR image red is the third channel, index 2.
            EXPECT_GT(Take(sim::Flat(200, 80, 20), VY_CM_BGR8_PACKED, 24).Mean(2), 150) << "red";
        }
    }
}

// ---- Line scan

TEST_F(ImxCamera, LineScanStacksOneBandToAnImageTallerThanTheSensor)
{
    for (const uint16_t id : {k249, k287, k178, k290}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        // The next multiple of 40 above the height of the sensor: 540 rows give (13 + 1) * 40 =
        // 560. It is higher even if the height itself is a multiple, and it can be filled with
        // whole bands of 40 or of one line.
        const int rowsOfSensor = height, tall = (height / 40 + 1) * 40;
        // A normal area of 40 rows first. The tall one would be refused here and is set only after
        // line scan has begun.
        ASSERT_EQ(SetArea({64, 0, 256, 40}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        ASSERT_EQ(SetArea({64, 0, 256, tall}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 300), 0);
        // k178 puts the band two rows lower than asked for.
        const int top = id == k178 ? 302 : 300;
        for (const int lines : {1, 40}) {
            ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, lines), 0);
            // The image repeats the band from top to bottom: with 40 lines, row 45 of the image
            // shows row 45 % 40 = 5 of the band.
            EXPECT_TRUE(Shows(From(64), [&](int y) { return top + y % lines; })) << lines;
            double rate = 0;
            vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate);
            // An image takes as many frames as it has bands, so 560 rows in bands of 40 take 14
            // periods of the sensor. The rate that is told is that of whole images.
            EXPECT_NEAR(camera->Programmed()->periodMs * tall / lines, 1000 / rate, 0.01);
        }
        Replug();
        EXPECT_TRUE(Shows(From(64), [&](int y) { return top + y % 40; })) << "after a replug";
        // With a single band there is no second one to be placed.
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_SECOND_POS, 400), VY_ERROR_NOT_SUPPORTED);

        const auto tallest = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX);
        EXPECT_GT(tallest.y, rowsOfSensor);
        ASSERT_EQ(SetArea({0, 0, tallest.x, tallest.y}), 0) << "more than the sensor has pixels";
        EXPECT_TRUE(Shows(From(0), [&](int y) { return top + y % 40; }));

        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
        // The end of line scan brings the full height back, without the caller having to set it.
        EXPECT_EQ(Area().height, rowsOfSensor);
        EXPECT_TRUE(Shows(From(0), From(0)));
        ASSERT_EQ(SetArea({64, 8, 256, 40}), 0);
        EXPECT_TRUE(Shows(From(64), From(8)));
        SetRate(1e6);
        // Stacked images take long, and the time to wait for them grows with that. It has to
        // shrink again with the normal images.
        EXPECT_LT(GetLibrary().GetDevice(handle)->link.GetWantedTimeout(), 2000u)
            << "a lost image is told as soon as before";
    }
}

TEST_F(ImxCamera, LineScanFillsAnImageOfAnyHeight)
{
    for (const uint16_t id : {k249, k250, k290}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        ASSERT_EQ(SetArea({64, 0, 256, 1000}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 250), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 300), 0);
        // Bands of 250 rows don't fill 602 rows evenly. The height of the band then falls back to
        // two, which does, so the image is accepted and has no unfilled rest.
        ASSERT_EQ(SetArea({64, 0, 256, 602}), 0);
        EXPECT_TRUE(Shows(From(64), [](int y) { return 300 + y % 2; }));
    }
}

TEST_F(ImxCamera, AFrameRateThatIsKeptComesBackAfterLineScan)
{
    for (const uint16_t id : {k249, k178}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_KEEP_RATE, 1), 0);
        // The rate that was reached, which can differ a little from the 7 asked for, is what has
        // to come back.
        const double rate = SetRate(7);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
        EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / rate, 0.1);
    }
}

TEST_F(ImxCamera, ABandThatMovesWaitsForNoStackedImage)
{
    constexpr uint64_t kFarLessThanAnImageMs = 6'000;
    ASSERT_NO_FATAL_FAILURE(Use(k249));
    // The clocks are sorted upwards, so the first is the slowest. It makes the stacked image last
    // as long as possible.
    ASSERT_EQ(SetClock(Clocks().front()), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
    // In bands of two rows this image takes 4000 frames. A change of the band that waited for its
    // end would take longer than the limit.
    ASSERT_EQ(SetArea({64, 0, 256, 8000}), 0);
    const uint64_t before = platform::TickMs();
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 300), 0);
    EXPECT_LT(platform::TickMs() - before, kFarLessThanAnImageMs);
    EXPECT_TRUE(Shows(From(64), [](int y) { return 300 + y % 2; }));
}

TEST_F(ImxCamera, LineScanComesBackAtASlowPort)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    for (const uint16_t id : {k250, k264, k273}) {
        ASSERT_NO_FATAL_FAILURE(Use(id, sim::SlowBoard(0x60)));
        ASSERT_EQ(SetArea({64, 0, 256, 64}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 300), 0);
        // Bands have two rows here, as no other height was set.
        const auto rows = [](int y) { return 300 + y % 2; };
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        // Line scan must be gone before the file is loaded, which the normal image below proves.
        // Otherwise the band afterwards could be the old one that was never switched off.
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        ASSERT_EQ(SetArea({64, 0, 256, 64}), 0);
        EXPECT_TRUE(Shows(From(64), From(0)));
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_TRUE(Shows(From(64), rows));
        // A second way back: here the settings come from what the library remembers and not from
        // the file.
        Replug();
        EXPECT_TRUE(Shows(From(64), rows));
    }
}

TEST_F(ImxCamera, LineScanHasNoLongExposure)
{
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(SetArea({64, 0, 256, 64}), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
        // Longer than a band can be exposed. Starting line scan has to cut it down, and the
        // exposure that is told must be the one in the sensor.
        ASSERT_EQ(Expose(2000), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        EXPECT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), VY_ERROR_NOT_SUPPORTED);
        EXPECT_NEAR(Ask<double>(vy_Exposure, VY_EXPOSURE_GET), camera->Programmed()->exposureMs, 0.05);
    }
}

// With converted colors the board has to cut the band, which is lower than the sensor can read.
TEST_F(ImxCamera, LineScanThatCouldNotStartLeavesNothingBehind)
{
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id + 1, id == k174 ? kFast : kGige));
        const VY_RECT area = UseSmallArea();
        // Runs after each attempt, successful or not. If line scan isn't on, the image must be the
        // normal one; then line scan, area and color mode go back, so that the next attempt starts
        // like the first.
        const auto afterwards = [&](int32_t) {
            if (Feature(VY_DEVICE_FEATURE_GET_MERGE) == 0)
                EXPECT_TRUE(Shows(From(area.x), From(area.y)));
            EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
            EXPECT_EQ(SetArea(area), 0);
            EXPECT_EQ(vy_SetColorMode(handle, VY_CM_BGR8_PACKED), 0);
        };
        // Called once before the attempts to set up the converted colors, with which the first
        // attempt has to begin, too.
        afterwards(0);
        ForEachFailingRequest([&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 1); }, afterwards);
    }
}

// The library sorts the lines, so that each band has its half of the image.
TEST_F(ImxCamera, LineScanReadsTwoBandsOnASoftwareTrigger)
{
    for (const uint16_t id : {k174, k250}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(SetArea({64, 0, 256, 64}), 0);
        // Two bands are read with one trigger, so the trigger has to be set before the mode with
        // two bands.
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 2), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 94), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SECOND_POS, 700), 0);
        // The image has 64 rows and each band gets half of them. With a line each, the first 32
        // rows repeat one row of the sensor and the others repeat row 700.
        EXPECT_TRUE(Shows(From(64), [](int y) { return y < 32 ? 95 : 700; })) << "a line of each";
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SECOND_POS, 0), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 8), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SECOND_POS, 702), 0);
        // The 8 lines are those of both bands together, so each has four: row 5 of the image shows
        // row 94 + 5 % 4 = 95, row 37 shows 702 + 1 = 703.
        EXPECT_TRUE(Shows(From(64), [](int y) { return y % 4 + (y < 32 ? 94 : 702); }));
    }
}

TEST_F(ImxCamera, SettingsThatExcludeEachOtherAreRefused)
{
    ASSERT_NO_FATAL_FAILURE(Use(k250));
    // On this sensor the mirror is stronger: line scan is refused, whereas k273 below takes it and
    // drops its mirror.
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), VY_ERROR_NOT_SUPPORTED);

    ASSERT_NO_FATAL_FAILURE(Use(k273));
    ASSERT_EQ(SetArea({64, 0, 256, 64}), 0);
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0) << "this one gives up its mirror";
    // The columns run upwards from 64, so the mirror is really gone and not just told to be.
    EXPECT_TRUE(Shows(From(64), [](int y) { return y % 2; }));
    EXPECT_NE(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_BLACK_REFERENCE, 2), VY_ERROR_NOT_SUPPORTED);

    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
    // For this sensor 1 is no valid choice and 2 is, so the error differs from that of a setting
    // which merely can't be had at the moment.
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_BLACK_REFERENCE, 1), VY_ERROR_PARAMETER);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_BLACK_REFERENCE, 2), 0);
    // The reverse of the case above: what was switched on first keeps the other one out, in either
    // order.
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), VY_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(SetAreas({{40, 40, 256, 24, 1}}), VY_ERROR_NOT_SUPPORTED);
    // None of the refusals may have touched the area.
    EXPECT_TRUE(Shows(From(64), From(0)));
}

// ---- Exposure, gain, test images

TEST_F(ImxCamera, LongExposureLengthensTheFrame)
{
    for (const uint16_t id : kOneOfEachDesign)
        for (const int32_t trigger : {VY_TRIGGER_OFF, VY_TRIGGER_SOFTWARE}) {
            ASSERT_NO_FATAL_FAILURE(Use(id));
            UseSmallArea();
            ASSERT_EQ(vy_SetExternalTrigger(handle, trigger), 0);
            ASSERT_EQ(Expose(2000), 0);
            // Without long exposures the call takes 2000 ms and succeeds, but the sensor gets
            // about a second at most.
            EXPECT_LE(camera->Programmed()->exposureMs, 1001);

            ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
            ASSERT_EQ(Expose(2000), 0);
            // Twice the time must give twice the light. This checks that the sensor really exposes
            // longer, and not only that the numbers say so. The scene is dim, so that the image
            // doesn't saturate.
            const double dim = Brightness(1);
            ASSERT_EQ(Expose(4000), 0);
            EXPECT_NEAR(Brightness(1), 2 * dim, 3);
            // An image can just have missed the start of a frame and then takes two of them, so
            // the wait must be longer than 8000 ms.
            EXPECT_GT(GetLibrary().GetDevice(handle)->link.GetWantedTimeout(), 2 * 4000u)
                << "the image may begin with the next frame";
            Replug();
            EXPECT_NEAR(camera->Programmed()->exposureMs, 4000, 1);
            EXPECT_NEAR(Brightness(1), 2 * dim, 3) << "after a replug";

            // A short exposure is set before the end of the mode, so that the frame which the long
            // exposure had stretched has no reason to stay long.
            ASSERT_EQ(Expose(46), 0);
            ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 0u), 0);
            EXPECT_LE(camera->Programmed()->periodMs, 1001.1);
            EXPECT_NEAR(camera->Programmed()->exposureMs, Ask<double>(vy_Exposure, VY_EXPOSURE_GET), 0.07);
        }
}

TEST_F(ImxCamera, LongExposureLeavesTheRateAndLightThatItHasFound)
{
    for (const uint16_t id : kOneOfEachDesign)
        for (const bool unplugs : {false, true}) {
            ASSERT_NO_FATAL_FAILURE(Use(id));
            UseSmallArea();
            SetRate(20);
            ASSERT_EQ(Expose(0.5), 0); // some have no long exposure as short
            // Switches long exposures on and off and compares what the sensor runs with before. It
            // is called three times: as the camera comes, with the rate kept, and with a source
            // gain.
            const auto expectToLeaveIt = [&] {
                // A copy, which the changes below can't alter.
                const sim::Output before = *camera->Programmed();
                ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
                // The settings from before have to survive a replug in the middle, as they are
                // needed only after it.
                if (unplugs)
                    Replug();
                ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 0u), 0);
                EXPECT_EQ(camera->Programmed()->gains.green, before.gains.green);
                EXPECT_NEAR(camera->Programmed()->exposureMs, before.exposureMs, 0.03);
                EXPECT_NEAR(camera->Programmed()->periodMs, before.periodMs, 0.03);
            };
            expectToLeaveIt();
            ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_KEEP_RATE, 1), 0);
            expectToLeaveIt();
            if (id == k174) // has no source gain to be set
                continue;
            ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, 20), 0);
            expectToLeaveIt();
            EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_SOURCE_GAIN), 20u);
        }
}

// Their triggered frames take longer.
TEST_F(ImxCamera, RollingShuttersGetTheirRateBackWhenATriggerChangesMeanwhile)
{
    using Step = std::function<int32_t()>;
    const Step trigger = [&] {
        return vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE);
    };
    const Step runFreely = [&] { return vy_SetExternalTrigger(handle, VY_TRIGGER_OFF); };
    const Step exposeLong = [&] { return Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u); };
    const Step exposeAsUsual = [&] { return Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 0u); };
    const Step merge = [&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 1); };
    const Step separate = [&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 0); };
    // In every order the trigger and the mode are both off at the end, so the rate has to be the
    // first one. The first two orders interlock: the trigger changes while exposures are long, and
    // a rate remembered for triggered frames must not come back for free ones.
    const std::vector<Step> orders[]{
        {trigger, exposeLong, runFreely, exposeAsUsual},
        {exposeLong, trigger, exposeAsUsual, runFreely},
        {trigger, merge, separate, runFreely},
    };
    for (const uint16_t id : {k178, k290})
        for (const std::vector<Step>& steps : orders) {
            ASSERT_NO_FATAL_FAILURE(Use(id));
            UseSmallArea();
            const double rate = SetRate(12);
            for (const Step& step : steps)
                ASSERT_EQ(step(), 0);
            // At 12 images per second that is about 83.3 ms.
            EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / rate, 0.1);
        }
}

TEST_F(ImxCamera, LongExposuresKeepToTheirHighestRateUntilItIsLifted)
{
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        UseSmallArea();
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
        ASSERT_EQ(Expose(100), 0);
        Prepare();
        // The rate is set while images run, because the camera then has to be told a new time to
        // wait for them.
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG_RATE, 2.0), 0);
        // Two images per second are 500 ms apart. With a shorter wait the camera would give up
        // before the image is there.
        EXPECT_GT(LastSent<CaptureTimingRecord>(request::CaptureTiming).timeoutA, 500u);
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        EXPECT_NEAR(camera->Programmed()->periodMs, 500, 1);
        // The limit stretches only the pause between the images, the exposure stays at 100 ms.
        EXPECT_NEAR(camera->Programmed()->exposureMs, 100, 1);
        Replug();
        EXPECT_NEAR(camera->Programmed()->periodMs, 500, 1);
        EXPECT_NEAR(camera->Programmed()->exposureMs, 100, 1);
        // 0 lifts the limit, and the frame is as short again as its exposure allows: 100 ms.
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG_RATE, 0.0), 0);
        EXPECT_NEAR(camera->Programmed()->periodMs, 100, 1);
        EXPECT_NEAR(camera->Programmed()->exposureMs, 100, 1);

        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 0u), 0);
        const double period = camera->Programmed()->periodMs;
        // Set while long exposures are off, so nothing changes yet. The value is kept, also
        // through a replug, and shows when they are switched on: 1000 / 3 = 333.3 ms.
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG_RATE, 3.0), 0);
        EXPECT_EQ(camera->Programmed()->periodMs, period) << "other images keep their rate";
        Replug();
        EXPECT_NEAR(camera->Programmed()->periodMs, period, period * 0.01);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
        EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / 3.0, 1);
    }
}

// After a pulse at the input the exposure starts as early as the last frame's readout allows.
TEST_F(ImxCamera, TheTimerWaitsLongerForTheSoftwareTriggerThanForAnInput)
{
    // By how many lines the end of the exposure must follow the rows that are read, for each of
    // the sensors.
    constexpr std::pair<uint16_t, uint32_t> kLinesAfterReadout[]{
        {k174, 38}, {k250, 82 + 25}, {k178, 27 + 16}};
    for (const auto& [id, pause] : kLinesAfterReadout) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_KEEP_RATE, 1), 0);
        ASSERT_EQ(SetArea({0, 0, 256, 400}), 0);
        SetRate(25);
        ASSERT_EQ(Expose(1), 0);
        const auto word = [&](uint32_t n) { return camera->Register(sim::Camera::TimerWords, n); };
        // In lines from the start of the frame, put together from two words of the board's timer.
        // The frame itself has word(0) + 1 lines.
        const auto exposureEnd = [&] { return word(3) + word(2) - 1; };
        const uint32_t period = word(0) + 1;
        // Goes to and fro, as each change of the trigger has to work out the timer anew.
        for (const bool byInput : {false, true, false, true}) {
            ASSERT_EQ(vy_SetExternalTrigger(handle, byInput ? VY_TRIGGER_RISING : VY_TRIGGER_SOFTWARE), 0);
            EXPECT_NEAR(exposureEnd(), byInput ? 400 + pause : period, 2) << byInput;
        }
        // The input is still selected from the last round. With half the rows the end moves
        // forward, to 238 for k174, although the frame is as long as before.
        ASSERT_EQ(SetArea({0, 0, 256, 200}), 0);
        EXPECT_EQ(exposureEnd(), 200 + pause) << "at the same rate";
    }
}

TEST_F(ImxCamera, ATriggeredRollingShutterHasFramesAsLongAsTheirExposure)
{
    for (const uint16_t id : {k178, k290}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        UseSmallArea();
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
        // Asks for frames of 100 ms, which the triggered frames below don't keep to.
        ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
        for (const double ms : {0.5, 60.0}) {
            ASSERT_EQ(Expose(ms), 0);
            EXPECT_NEAR(camera->Programmed()->exposureMs, ms, 0.07);
            // An exposure of 0.5 ms is shorter than the readout, so the frame stays at about 1.3
            // ms; with 60 ms it is as long as the exposure.
            EXPECT_NEAR(camera->Programmed()->periodMs, std::max(ms, 1.3), 0.6) << "or as their readout";
        }
    }
}

TEST_F(ImxCamera, RollingShuttersKeepAnExposureThatFitsIntoTheFrame)
{
    const auto trigger = [&](int32_t mode) { return vy_SetExternalTrigger(handle, mode); };
    const auto merge = [&](uint32_t mode) { return Feature(VY_DEVICE_FEATURE_SET_MERGE, mode); };
    const auto exposeLong = [&](uint32_t on) { return Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, on); };
    // Some changes pass through a state that allows less exposure. The results of two steps are
    // combined with |, so that 0 means that neither has failed.
    const struct
    {
        const char* name;
        std::function<int32_t()> prepare, change;
    } cases[]{
        {"a second trigger", [&] { return trigger(VY_TRIGGER_SOFTWARE) | trigger(VY_TRIGGER_OFF); },
         [&] { return trigger(VY_TRIGGER_SOFTWARE); }},
        {"a trigger after line scan", [&] { return merge(1) | merge(0); },
         [&] { return trigger(VY_TRIGGER_SOFTWARE); }},
        {"long exposures with a triggered global start",
         [&] { return trigger(VY_TRIGGER_SOFTWARE) | vy_SetGlobalShutter(handle, 1); },
         [&] { return exposeLong(1) | exposeLong(0); }},
        {"a faster clock at the same rate",
         [&] { return Feature(VY_DEVICE_FEATURE_SET_KEEP_RATE, 1) | SetClock(Clocks().front()); },
         [&] { return SetClock(Clocks().back()); }},
    };
    for (const uint16_t id : {k178, k290})
        for (const auto& [name, prepare, change] : cases) {
            ASSERT_NO_FATAL_FAILURE(Use(id));
            SCOPED_TRACE(name);
            ASSERT_EQ(prepare(), 0);
            // Frames of 200 ms, into which the 150 ms below fit. No change in the table may
            // therefore shorten the exposure.
            SetRate(5);
            ASSERT_EQ(Expose(150), 0);
            const double light = Brightness(20);
            ASSERT_EQ(change(), 0);
            // Measured in the image as well as told by the library, since the sensor could have
            // been given less than the library says.
            EXPECT_NEAR(Brightness(20), light, 1);
            EXPECT_NEAR(Ask<double>(vy_Exposure, VY_EXPOSURE_GET), 150, 0.1);
        }
}

TEST_F(ImxCamera, AFasterClockShortensTheLongestTriggeredExposure)
{
    for (const uint16_t id : {k178, k290}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        // Asked anew with each use, as the range changes with the clock.
        const auto longest = [&] { return Ask<VY_RANGE_D>(vy_Exposure, VY_EXPOSURE_RANGE).max; };
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
        ASSERT_EQ(Expose(longest()), 0);
        const double before = camera->Programmed()->exposureMs;
        ASSERT_EQ(SetClock(Clocks().back()), 0);
        // The new maximum is below the old exposure, so the exposure can't stay. It has to be cut
        // to exactly this maximum.
        EXPECT_LT(longest(), before);
        EXPECT_NEAR(camera->Programmed()->exposureMs, longest(), 1);
    }
}

TEST_F(ImxCamera, GainBoostAndSourceGainMultiply)
{
    const struct
    {
        uint16_t id;
        double highest, boost;
        uint32_t mostSourceGain;
    } cases[]{{k273, 24, 4, 50}, {k178, 14.5, 2, 30}, {k290, 20, 2, 50}};
    // The highest gain, the boost and the source gain in percent are factors of one product. For
    // k273 it is 24 * 4 * 1.5 = 144.
    for (const auto& [id, highest, boost, most] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        const auto gain = [&] { return camera->Programmed()->gains.green; };
        // Starts from none, so that the first measurement has the normal gain alone.
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, 0), 0);
        ASSERT_EQ(SetGain(100), 0);
        EXPECT_NEAR(gain() / highest, 1, 0.04);
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, most + 1), VY_ERROR_PARAMETER);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, most), 0);
        ASSERT_EQ(vy_SetGainBoost(handle, 1), 0);
        // Before the gain is measured, so that all three parts have to come back.
        Replug();
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_SOURCE_GAIN), most);
        EXPECT_NEAR(gain() / highest / boost / (1 + most / 100.0), 1, 0.04);
    }
}

TEST_F(ImxCamera, ParametersBringBackSourceGainAndLineScan)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    for (const uint16_t id : {k273, k290}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(SetArea({64, 0, 256, 40}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SOURCE_GAIN, 45), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 20), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 300), 0);
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        // What the sensor has, not the setting. Small rounding on the way through the file would
        // show, as it is compared exactly.
        const double gain = camera->Programmed()->gains.green;

        // A fresh camera, so that everything found below has come from the file.
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_TRUE(Shows(From(64), [](int y) { return 300 + y % 20; }));
        EXPECT_EQ(camera->Programmed()->gains.green, gain);
    }
}

TEST_F(ImxCamera, TestImagesAreAsBrightAtBothDepths)
{
    constexpr uint32_t kGrey = 0x20000, kRow = 0x100000, kColumn = 0x200000;
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        UseSmallArea();
        // Takes the same test image at two depths and wants the same bytes. The sensor makes its
        // pattern before the depth is reduced, so the library has to scale the value to fit.
        const auto show = [&](uint32_t image, int32_t value) {
            EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 2), 0);
            EXPECT_EQ(vy_SetSensorTestImage(handle, image, value), 0);
            const Picture picture = Take(sim::Tiles, VY_CM_SENSOR_RAW8);
            EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 4), 0);
            EXPECT_EQ(Take(sim::Tiles, VY_CM_SENSOR_RAW8), picture) << image;
            return picture;
        };
        EXPECT_EQ(show(VY_TEST_IMAGE_WHITE, 0).Mean(), 255);
        EXPECT_EQ(show(VY_TEST_IMAGE_BLACK, 0).Mean(), 0);
        // 400 shows as 400 / 4 = 100 in an image of 8 bits.
        EXPECT_EQ(show(kGrey, 400).Mean(), 100);
        const Picture row = show(kRow, 20), column = show(kColumn, 30);
        // The row pattern leaves row 19 dark and begins at 20, the column pattern leaves column 29
        // dark and begins at 30. So the value is the exact start and not one beside it.
        EXPECT_EQ((Words{row.At(5, 19), row.At(5, 20), column.At(29, 5), column.At(30, 5)}),
                  (Words{0, 255, 0, 255}));
        const VY_RECT area = Area();
        // The end of the test images must bring back the real scene, at the place where the area
        // was.
        EXPECT_TRUE(ShowsTiles(show(VY_TEST_IMAGE_OFF, 0), {area.x, area.y}));
    }
}

TEST_F(ImxCamera, ServiceSwitchesLiftLimitsAndTellTheSensorItsTiming)
{
    const SettingsFolder folder;
    // Has to be written before the camera is used, for the calls with registers below to be
    // allowed.
    folder.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nWriteFPGARegisterAllowed = 1179666241\n");
    constexpr uint32_t kSensorsLogic = 10, kSwitches = 1, kUsual = 0x1F, kPulseStandby = 0x80;
    const struct
    {
        uint16_t id;
        uint32_t blackLevel, lineLength, frameLength;
    } cases[]{{k174, 0x458, 0x21A, 0x217}, {k250, 0x454, 0x214, 0x210}, {k290, 0x20A, 0x21C, 0x218}};
    for (const auto& [id, blackLevel, lineLength, frameLength] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        const auto word = [&](uint32_t address) { return Byte(address) | Byte(address + 1) << 8; };
        // Writes 0x1F with 0x80 on top. The second bit starts a pulse and clears itself, so
        // reading gives 0x1F again.
        uint32_t switches = kUsual | kPulseStandby;
        ASSERT_EQ(vy_WriteFPGARegister(handle, kSensorsLogic, kSwitches, &switches, nullptr, 4), 0);
        ASSERT_EQ(vy_ReadFPGARegister(handle, kSensorsLogic, kSwitches, &switches, 4), 0);
        EXPECT_EQ(switches, kUsual) << "the pulse is over";

        ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 255u), 0);
        EXPECT_EQ(word(blackLevel), 0xFFFu);
        ASSERT_EQ(SetClock(Clocks().back()), 0);
        // A hundred seconds per frame, far more than fits into the 20 bits of the frame's length.
        // The sensor must get the highest value, 0xFFFFF, and not one that has run over.
        ASSERT_EQ(vy_SetFrameRate(handle, 0.01, nullptr), 0);
        // Sensor and board count the same line differently, here by 12.
        EXPECT_EQ(word(lineLength), camera->Register(sim::Camera::TimerWords, 1) + 12);
        EXPECT_EQ(word(frameLength) | Byte(frameLength + 2) << 16, 0xFFFFFu) << "the longest frame";
        EXPECT_GT(Ask<double>(vy_Exposure, VY_EXPOSURE_MAX), 2000);
    }
}

// ---- Shutter modes

TEST_F(ImxCamera, AGlobalStartLeavesTheWholeExposureToTheFlash)
{
    const struct
    {
        uint16_t id;
        uint32_t device, address, value;
    } cases[]{{k178, 0x1A, 0x3061, 0x12}, {k290, sim::Camera::SensorChip, 0x24B, 0xC0}};
    for (const auto& [id, device, address, value] : cases) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(Expose(5), 0);
        uint32_t delay = 0, duration = 0;
        // With a rolling shutter and 5 ms there is no moment at which all rows are exposed, so
        // there are no times to be told for a flash.
        EXPECT_NE(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0) << "the readout takes longer";

        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_GLOBAL_START), 0);
        // The register loses its value in standby and has to be written again; the same goes for
        // the replug below.
        SleepAndWake();
        EXPECT_EQ(camera->Register(device, address), value);
        Replug();
        EXPECT_EQ(camera->Register(device, address), value);
        EXPECT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
        // In microseconds: the flash has the whole 5 ms.
        EXPECT_NEAR(duration, 5000, 30);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_ROLLING_SHUTTER), 0);
        EXPECT_EQ(camera->Register(device, address), 0u);
    }
}

TEST_F(ImxCamera, ATriggeredGlobalStartKeepsToItsExposuresAndComesBackWithThem)
{
    for (const uint16_t id : {k178, k290}) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_GLOBAL_START), 0);
        const auto exposure = [&] { return Ask<double>(vy_Exposure, VY_EXPOSURE_GET); };
        // The exposure isn't set by this test. The trigger and the global start may have cut it,
        // and whatever came of that has to return.
        const double before = exposure(), light = Brightness();
        EXPECT_LE(before, Ask<VY_RANGE_D>(vy_Exposure, VY_EXPOSURE_RANGE).max + 0.001);
        Replug();
        EXPECT_NEAR(exposure(), before, 0.001);
        EXPECT_NEAR(Brightness(), light, 1);
    }
}

TEST_F(ImxCamera, LineScanAndTheTriggersLevelExcludeEachOther)
{
    ASSERT_NO_FATAL_FAILURE(Use(k290));
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER, 1), 0);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), VY_ERROR_NOT_SUPPORTED);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER, 0), 0);
    // The same exclusion from the other side.
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER, 1), VY_ERROR_NOT_SUPPORTED);
}

TEST_F(ImxCamera, TheOtherShutterModeArmsTheTriggerAnewWithEachExposure)
{
    ASSERT_NO_FATAL_FAILURE(Use(k178));
    const VY_RECT area = UseSmallArea();
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    // Counts the requests that carry the address 0x300C, high byte first, which is the register
    // read below. The earlier ones are forgotten so that only those of the exposure count.
    const auto triggerWrites = [&](double ms) {
        camera->ForgetRequests();
        EXPECT_EQ(Expose(ms), 0);
        constexpr uint8_t kAddress[]{0x30, 0x0C};
        return std::ranges::count_if(camera->Requests(), [&](const sim::Request& request) {
            return !std::ranges::search(request.bytes, kAddress).empty();
        });
    };
    EXPECT_EQ(triggerWrites(0.5), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SHUTTER_MODE, 1), 0);
    // The exposure differs from the one before, so there is something to send. In this mode the
    // register is written twice and must be 1 afterwards, or the sensor would wait for no trigger.
    EXPECT_EQ(triggerWrites(0.8), 2);
    EXPECT_EQ(camera->Register(0x1A, 0x300C), 1u);

    // It takes the sensor through a whole new start.
    ExpectChangeToFailCleanly([&] { return Feature(VY_DEVICE_FEATURE_SET_SHUTTER_MODE, 0); },
                              [&] { return Feature(VY_DEVICE_FEATURE_SET_SHUTTER_MODE, 1); }, 7);
    EXPECT_TRUE(Shows(From(area.x), From(area.y)));
}

// ---- Sequencer

TEST_F(ImxCamera, TheSequencerChangesPlaceExposureAndGainFromImageToImage)
{
    // The second place lies far from the others, and the third differs from the first in its gain
    // and its rows, so no two sets give the same image.
    const struct
    {
        int32_t x, y;
        double ms;
        int32_t gain;
    } sets[]{{16, 40, 3, 0}, {808, 600, 1, 0}, {16, 300, 3, 30}};
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        ASSERT_EQ(SetArea({0, 0, 256, 256}), 0);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
        ASSERT_EQ(vy_SetFrameRate(handle, 25, nullptr), 0);
        Prepare(VY_CM_SENSOR_RAW8);
        // With this exposure the image has the brightness of the scene; the other exposures are
        // measured against it.
        const double normalMs = id == k174 ? 20 : 40; // shows the wall as it is
        std::vector<double> brightness;
        Sequence({VY_SEQUENCED_EXPOSURE, VY_SEQUENCED_GAIN, VY_SEQUENCED_X, VY_SEQUENCED_Y}, std::size(sets),
                 [&](uint32_t n) {
                     const auto& [x, y, ms, gain] = sets[n];
                     ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, VY_PAIR{x, y}), 0);
                     ASSERT_EQ(Expose(ms), 0);
                     ASSERT_EQ(SetGain(gain), 0);
                     const sim::Output output = *camera->Programmed();
                     // Works out what the wall of 250 will give from what the sensor was told: 3
                     // ms at a normal time of 40 ms and a gain of 1 make 18.75, plus the black
                     // level.
                     brightness.push_back(250 * output.exposureMs / normalMs * output.gains.green +
                                          255 * output.black);
                 });

        for (const bool replugged : {false, true}) {
            if (replugged)
                Replug();
            // One image for each set brings the sequence back to its start, so the brightness loop
            // that follows begins with the first set again.
            for (const auto& set : sets)
                EXPECT_TRUE(Shows(From(set.x), From(set.y))) << set.y << ", replugged " << replugged;
            for (const double expected : brightness)
                EXPECT_NEAR(Take(sim::Wall(250, 250, 250), VY_CM_SENSOR_RAW8).Mean(), expected, 1);
        }
    }
}

// ---- Failures

TEST_F(ImxCamera, LiveImagesGoOnAfterRefusalsAndChanges)
{
    for (const uint16_t id : kOneOfEachDesign) {
        ASSERT_NO_FATAL_FAILURE(Use(id));
        UseSmallArea();
        Prepare();
        RegisteredEvent images(handle, VY_EV_IMAGE);
        // Drops an old event, then waits for two images. One could have been under way before the
        // change, the second shows that the camera really runs on.
        const auto goOn = [&] {
            images.Take(0);
            return images.Take(kPatienceMs) != 0 && images.Take(kPatienceMs) != 0;
        };
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        // Values that are refused. A refusal may have stopped the images to try, and must have
        // started them again.
        EXPECT_NE(Feature(VY_DEVICE_FEATURE_SET_MERGE, 7), 0);
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 3), VY_ERROR_PARAMETER);
        EXPECT_TRUE(goOn());
        EXPECT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
        EXPECT_TRUE(goOn()) << "long exposure";
        // The results are not looked at: what counts is that images come, whether the sensor has
        // such a mode or not.
        Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_GLOBAL_START);
        Feature(VY_DEVICE_FEATURE_SET_SHUTTER_MODE, 1);
        EXPECT_TRUE(goOn()) << "shutter modes";
    }
}

TEST_F(ImxCamera, SensorsHaveALongExposureModeOfTheirOwn)
{
    using namespace camera::imx;
    // Looks the object up with each call, as Use() opens another camera further down.
    const auto sensor = [&] { return GetLibrary().GetDevice(handle)->sensor.camera.get(); };

    ASSERT_NO_FATAL_FAILURE(Use(k174));
    // Checked with a pointer first, so that another class ends the test with a message. The cast
    // to a reference would throw.
    ASSERT_NE(dynamic_cast<CCameraSonyImx_GS_Gen1*>(sensor()), nullptr);
    auto& first = dynamic_cast<CCameraSonyImx_GS_Gen1&>(*sensor());
    // Succeeds without effect, as the sensor runs at a usual clock. Only at the wide clock of 480
    // below does the same call switch the bit on.
    ASSERT_EQ(first.SetLongExposureMode(true), 0);
    EXPECT_EQ(Byte(0x22A) & 1, 0u) << "not at a usual clock";
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 1), 0);
    ASSERT_EQ(SetClock(480), 0);
    ASSERT_EQ(first.SetLongExposureMode(true), 0);
    EXPECT_EQ((Words{Byte(0x22A) & 1, Byte(0x2A0) & 15, Byte(0x25C)}), (Words{1, 6, 255}));
    ASSERT_EQ(Expose(1), 0); // sends the lines, too
    const uint32_t end = 57 + Area().height - 18,
                   frame = camera->Register(sim::Camera::TimerWords, 0) + 1 - 18;
    EXPECT_EQ((Words{Byte(0x244) | Byte(0x245) << 8 | Byte(0x246) << 16,
                     Byte(0x247) | Byte(0x248) << 8 | Byte(0x249) << 16}),
              (Words{end, frame}));

    ASSERT_NO_FATAL_FAILURE(Use(k273));
    ASSERT_NE(dynamic_cast<CCameraSonyImx_GS_Gen2*>(sensor()), nullptr);
    auto& second = dynamic_cast<CCameraSonyImx_GS_Gen2&>(*sensor());
    // Off comes after on, so that the second round shows the registers being put back and not just
    // left alone.
    for (const bool on : {true, false}) {
        ASSERT_EQ(second.SetLongExposureMode(on), 0);
        EXPECT_EQ((Words{Byte(0x224) & 1, Byte(0x29C), Byte(0x12B3)}),
                  on ? (Words{1, 44, 255}) : (Words{0, 4, 0}));
        EXPECT_EQ(Byte(0x200) & 1, 0u) << "it runs";
    }
    EXPECT_EQ((Words{Byte(0x12B5), Byte(0x12B6) & 15u}), (Words{Byte(0x12BA), Byte(0x12BB) & 15u}));
}

// Runs its tests once for each of the ids at the end, so that a failure is told for its sensor
// alone.
class ImxDesign : public ImxCamera, public testing::WithParamInterface<uint16_t>
{
};

TEST_P(ImxDesign, OpensOrSaysThatItCannotWhicheverRequestFails)
{
    ASSERT_NO_FATAL_FAILURE(Use(GetParam()));
    ExpectOpenToFailCleanly();
}

TEST_P(ImxDesign, KeepsItsImagesWhicheverRequestOfAChangeFails)
{
    ASSERT_NO_FATAL_FAILURE(Use(GetParam()));
    const VY_RECT area = UseSmallArea();
    // Fails each request of a switch in turn. set(1) is the change and set(0) the way back;
    // afterwards the image must show the same small area as at the start, so a new switch has to
    // end there, too.
    const auto trySwitch = [&](const char* name, auto set) {
        SCOPED_TRACE(name);
        ExpectChangeToFailCleanly([&] { return set(1); }, [&] { return set(0); });
        EXPECT_TRUE(Shows(From(area.x), From(area.y)));
    };
    trySwitch("area", [&](int on) { return SetArea(on ? VY_RECT{312, 300, 320, 40} : area); });
    // The way back is the other depth and not "off", which doesn't exist here.
    trySwitch("depth", [&](int on) { return Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, on ? 4 : 2); });
    trySwitch("long exposure", [&](uint32_t on) { return Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, on); });
    trySwitch("line scan", [&](int on) { return Feature(VY_DEVICE_FEATURE_SET_MERGE, on); });
    trySwitch("trigger", [&](int on) { return vy_SetExternalTrigger(handle, on ? VY_TRIGGER_SOFTWARE : 0); });
    trySwitch("mirror", [&](int on) { return vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, on, 0); });
}

// A sensor that is driven in another way gets its tests of failing requests by adding its id here.
INSTANTIATE_TEST_SUITE_P(, ImxDesign, testing::Values(k287, k178, k290));

}
