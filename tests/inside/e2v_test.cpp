// What only the e2v sensors have, seen in their images and registers.
#include "tests/inside/camera_family.h"
#include "tests/settings_folder.h"

#include <array>
#include <map>
#include <regex>
#include <set>

namespace {

// Sensor numbers. Most tests run on kSmaller and kLarger through BothE2v; the colour versions
// serve the test of colours.
constexpr uint16_t kSmaller = 80, kSmallerColor = 81, kLarger = 108, kLargerColor = 109;
// kUsb3 is the board that Start takes unless told otherwise. kTwoSensors carries two sensors whose
// images stand side by side in one.
constexpr sim::Board kUsb2{0x40}, kUsb3 = sim::FastBoard(0x60), kTwoSensors{0x88};

// Copies a rectangle of an 8-bit picture into one of its own, without padding between the lines.
// Nothing is clipped, so the rectangle has to lie within the picture.
Picture Part(const Picture& whole, VY_RECT part)
{
    Picture cut{part.width, part.height, 8, part.width};
    for (int y = 0; y < part.height; ++y)
        for (int x = 0; x < part.width; ++x)
            cut.bytes.push_back(whole.At(part.x + x, part.y + y));
    return cut;
}

// Shorthands on top of the common camera tests. No camera is opened here: BothE2v does it in
// SetUp, while tests of E2v itself have to call Start first.
class E2v : public CameraFamilyTest
{
protected:
    // May be called again within a test, which then goes on with a newly opened camera.
    void Start(uint16_t id, sim::Board board = kUsb3) { OpenSensor({.sensorId = id, .board = board}); }
    // Asks the simulated sensor itself, so a test sees what has arrived there and not what the
    // library remembers.
    uint32_t Register(uint32_t address) { return camera->Register(sim::Camera::Spi, address); }
    int32_t SetExposure(double ms) { return Tell(vy_Exposure, VY_EXPOSURE_SET, ms); }

    // The frame rate goes first, because the exposure has to fit into the frame: 10 images a
    // second leave 100 ms, more than the 20 to 40 ms the tests ask for. Brightness is then
    // proportional to the exposure.
    void Expose(double ms)
    {
        EXPECT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
        EXPECT_EQ(SetExposure(ms), 0);
    }

    // Of the sequence, in the last image; 0 is the main one.
    int ShownArea()
    {
        VY_IMAGE_INFO info{};
        EXPECT_EQ(vy_GetImageInfo(handle, memory.id, &info, sizeof info), 0);
        return info.embedded_kind;
    }

    // Each line of the image has to be one of these rows, in turn.
    void ExpectRows(int first, int count)
    {
        const Picture picture = Take(sim::Tiles);
        ASSERT_TRUE(picture);
        for (const int y : {0, 1, 13, picture.height - 1}) {
            const View view{.left = Area().x, .top = first + y % count, .tolerance = 0};
            EXPECT_TRUE(ShowsTiles(Part(picture, {0, y, picture.width, 1}), view)) << "line " << y;
        }
    }

    const SettingsFolder settings;
};

// What differs between the two sensors in these tests. greatestScale is the last scaler factor
// accepted; an eighth more is refused.
struct Sensor
{
    uint16_t id;
    int width, height;
    double greatestScale;

    // googletest calls this to name the parameter in its messages; otherwise it would print the
    // bytes of the struct.
    friend void PrintTo(const Sensor& sensor, std::ostream* out) { *out << sensor.id; }
};

class BothE2v : public E2v, public testing::WithParamInterface<Sensor>
{
protected:
    // Opens on the USB 3 board. Tests for other boards call Start once more.
    void SetUp() override { Start(GetParam().id); }
};

INSTANTIATE_TEST_SUITE_P(, BothE2v,
                         testing::Values(Sensor{kSmaller, 1280, 1024, 4}, Sensor{kLarger, 1600, 1200, 8}));

// ---- Areas

TEST_P(BothE2v, ScalesTheSensorIntoASmallerImage)
{
    for (const double factor : {1.625, 2.0, 4.0}) {
        SCOPED_TRACE(factor);
        ASSERT_EQ(vy_SetSensorScaler(handle, 1, factor), 0);
        // Rounded down to a multiple of 4: 1280 / 1.625 is 787.69, which becomes 787 and then 784.
        EXPECT_EQ(Area().width, int(GetParam().width / factor) / 4 * 4);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.factorX = factor, .factorY = factor, .tolerance = 6}));
        // The sensor reads two columns more than the image shows, but exactly as many rows.
        EXPECT_EQ(camera->Programmed()->columns.Count(), Area().width + 2);
        EXPECT_EQ(camera->Programmed()->rows.Count(), Area().height);
    }
    ASSERT_EQ(vy_SetSensorScaler(handle, 1, GetParam().greatestScale), 0);
    // Each byte equals (factor - 1) * 8: factor 4 gives 24 = 0x18 and factor 8 gives 56 = 0x38.
    // Switching the scaler off brings the register back to 0.
    EXPECT_EQ(Register(0x1A), GetParam().id == kSmaller ? 0x1818u : 0x3838u);
    EXPECT_NE(vy_SetSensorScaler(handle, 1, GetParam().greatestScale + 0.125), 0);

    const Picture scaled = Take(sim::Tiles);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Take(sim::Tiles), scaled);
    ASSERT_EQ(vy_SetSensorScaler(handle, 0, 1), 0);
    EXPECT_EQ(Register(0x1A), 0u);
}

// The picture has to stay the same, so the register is what proves that the correction is really
// off: it falls from 134 to 130. Opening the camera again must not change the picture either.
TEST_P(BothE2v, ShowsTheSameAreaWithoutItsDefectCorrection)
{
    UseSmallArea();
    const Picture corrected = Take(sim::Tiles);
    EXPECT_EQ(Register(0x15), 128u + 6);
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SENSOR_OFF, nullptr, 0), 0);
    EXPECT_EQ(Register(0x15), 128u + 2);
    EXPECT_EQ(Take(sim::Tiles), corrected);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Take(sim::Tiles), corrected);
}

// Two areas are given, and the library completes them to a grid of their columns and rows: x = 64
// and 640 crossed with y = 32 and 512 makes four. In the image they stand without gaps, so its
// width is 96 + 64 = 160.
TEST_P(BothE2v, PutsAGridOfAreasSideBySide)
{
    std::array<VY_AOI_AREA, 4> areas{
        {{64, 32, 96, 48, VY_AOI_AREA_USED}, {640, 512, 64, 32, VY_AOI_AREA_USED}}};
    // The count of 4 includes two empty entries, which the library fills with the corners it adds.
    const VY_AOI_LIST list{4, areas.data()};
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_MULTI, list), 0);
    EXPECT_EQ(areas[3].status, uint32_t{VY_AOI_AREA_ADDED | VY_AOI_AREA_ACCEPTED});
    const auto expectGrid = [&] {
        const Picture picture = Take(sim::Tiles);
        ASSERT_EQ(picture.width, 160);
        EXPECT_TRUE(ShowsTiles(Part(picture, {0, 0, 96, 48}), {.left = 64, .top = 32}));
        EXPECT_TRUE(ShowsTiles(Part(picture, {96, 0, 64, 48}), {.left = 640, .top = 32}));
        EXPECT_TRUE(ShowsTiles(Part(picture, {96, 48, 64, 32}), {.left = 640, .top = 512}));
    };
    expectGrid();
    // Mirroring is refused as long as there is a grid, and that has to hold after a reconnection
    // too.
    EXPECT_NE(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    ASSERT_NO_FATAL_FAILURE(Replug());
    expectGrid();
    EXPECT_NE(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    ASSERT_EQ(vy_AOI(handle, VY_AOI_RESET_MULTI, nullptr, 0), 0);
    // The list now carries what the library wrote into it, the added areas and their status, and
    // must be accepted in this form as well.
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_MULTI, list), 0);

    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_GRID, VY_AOI_GRID{{{320, 384}}, {{0, 32}, {256, 288}}}), 0);
    EXPECT_TRUE(ShowsTiles(Part(Take(sim::Tiles), {0, 32, 64, 32}), {.left = 320, .top = 256}));
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_GET_MULTI, list), 0);
    // The second row stands in areas[2]; areas[3] is free, since the grid has a single column.
    EXPECT_EQ(areas[2].y, 256u);
    EXPECT_EQ(areas[3].status, uint32_t{VY_AOI_AREA_FREE});

    ASSERT_EQ(vy_AOI(handle, VY_AOI_RESET_GRID, nullptr, 0), 0);
    const VY_RECT area = UseSmallArea();
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y}));
}

// Every case puts up a grid, has two calls refused and then leaves the grid in its own way. The
// image must show the one area expected afterwards, and the grid must be gone.
TEST_P(BothE2v, GoesFromAGridBackToOneArea)
{
    const VY_RECT whole{0, 0, GetParam().width, GetParam().height}, part{64, 32, 192, 96};
    // small adds up to 128 + 128 = 256 by 96 + 64 = 160, and fromAll to the whole sensor. Cases
    // that ask for just that size check that the grid is given up even when the size does not
    // change.
    const VY_AOI_GRID small{{{64, 192}, {256, 384}}, {{64, 160}, {192, 256}}},
        fromAll{{{0, 640}, {640, uint32_t(whole.width)}}, {{0, 512}, {512, uint32_t(whole.height)}}};
    const struct
    {
        const char* way;
        VY_AOI_GRID grid;
        std::function<int32_t()> go;
        VY_RECT area;
    } cases[]{
        {"all at once", small, [&] { return vy_SetImageAOI(handle, 64, 32, 192, 96); }, part},
        {"one of three areas", small,
         [&] {
             // The call takes pointers, so it gets a copy of the constant area.
             VY_RECT to = part;
             return vy_SetAOI(handle, VY_AREA_SET_IMAGE, &to.x, &to.y, &to.width, &to.height);
         },
         part},
        {"size", small, [&] { return vy_SetImageSize(handle, 192, 96); }, {0, 0, 192, 96}},
        {"size of the grid", small, [&] { return vy_SetImageSize(handle, 256, 160); }, {0, 0, 256, 160}},
        {"place", small, [&] { return vy_SetImagePos(handle, 64, 32); }, {64, 32, 256, 160}},
        {"place of the grid", small, [&] { return vy_SetImagePos(handle, 0, 0); }, {0, 0, 256, 160}},
        {"reset", small, [&] { return vy_AOI(handle, VY_AOI_RESET_MULTI, nullptr, 0); }, whole},
        {"reset of as much", fromAll, [&] { return vy_AOI(handle, VY_AOI_RESET_MULTI, nullptr, 0); }, whole},
    };
    for (const auto& [way, grid, go, area] : cases) {
        SCOPED_TRACE(way);
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_GRID, grid), 0);
        EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET, part), VY_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(vy_SetImageSize(handle, 8, 8), VY_ERROR_PARAMETER);
        // Checked after the refusals, because a call that gave up the grid first and refused
        // afterwards would leave the camera changed.
        EXPECT_EQ(Ask(vy_AOI, VY_AOI_IS_MULTI), 1u) << "what is refused changes nothing";
        ASSERT_EQ(go(), 0);
        EXPECT_EQ(Ask(vy_AOI, VY_AOI_IS_MULTI), 0u);
        const Picture picture = Take(sim::Tiles);
        EXPECT_EQ(std::pair(picture.width, picture.height), std::pair(area.width, area.height));
        EXPECT_TRUE(ShowsTiles(picture, {.left = area.x, .top = area.y}));
    }
}

// A round has four images: the main area once with 40 ms, area 1 twice with 20 ms and area 2 once
// with 10 ms. It has to be the same after a reconnection and after saving, resetting and loading,
// on both boards.
TEST_P(BothE2v, ReadsASequenceOfAreasWithTheirOwnPlacesAndExposures)
{
    for (const sim::Board& board : {kUsb3, kUsb2}) {
        SCOPED_TRACE(int{board.type});
        Start(GetParam().id, board);
        ASSERT_EQ(SetArea({32, 16, 128, 64}), 0);
        Expose(40);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
        // A mask of the additional areas: 3 means areas 1 and 2 beside the main one.
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE, 3u), 0);
        const auto place = [&](uint32_t which, uint32_t cycles, uint32_t x, uint32_t y, double ms) {
            VY_SEQUENCE_AOI area{};
            area.area = which;
            area.cycles = cycles;
            area.x = x;
            area.y = y;
            area.exposure = ms;
            // The gain stays as it is, so that brightness depends on the exposure alone.
            area.gain = uint32_t(VY_KEEP);
            area.own = 1;
            EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE_AREA, area), 0);
        };
        place(1, 2, 400, 304, 20);
        place(2, 1, 800, 608, 10);
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, VY_PAIR{64, 48}), 0) << "the others stay where they are";

        const std::map<int, View> views{{0, {64, 48}}, {1, {400, 304}}, {2, {800, 608}}};
        const auto expectSequence = [&] {
            std::map<int, int> images;
            std::map<int, double> brightness;
            // Four images are one full round wherever it begins, so the counts do not depend on
            // the area that comes first.
            for (int n = 0; n < 4; ++n) {
                const Picture picture = Take(sim::Tiles);
                // ShownArea tells of the last image, so the picture has to be taken before. An
                // area not in the table throws.
                EXPECT_TRUE(ShowsTiles(picture, views.at(ShownArea())));
                ++images[ShownArea()];
            }
            for (int n = 0; n < 4; ++n) {
                // Kept in a variable to make sure that the image is taken before ShownArea is
                // asked which area it was.
                const double mean = Brightness(200);
                brightness[ShownArea()] = mean;
            }
            EXPECT_EQ(images, (std::map<int, int>{{0, 1}, {1, 2}, {2, 1}}));
            // 20 of 40 ms give half the brightness, 10 of 40 ms a quarter.
            EXPECT_NEAR(brightness[1], brightness[0] / 2, 3);
            EXPECT_NEAR(brightness[2], brightness[0] / 4, 3);
        };
        expectSequence();
        // Binning and a grid are refused while there is a sequence.
        EXPECT_NE(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
        EXPECT_NE(SetAreas({{64, 32, 96, 48, VY_AOI_AREA_USED}}), 0);
        ASSERT_NO_FATAL_FAILURE(Replug());
        expectSequence();
        const std::string file = settings.Path() / "sequence.ini";
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        expectSequence();
    }
}

// The area gets its 10 ms before the sequence is switched on, and something in between changes the
// sensor's settings. The area still has to expose for 10 ms, which shows as half the brightness of
// the main area with 20 ms.
TEST_P(BothE2v, ExposesAnAreaAsToldThatWasSetBeforeItsSequence)
{
    const std::pair<const char*, std::function<void()>> changes[]{
        {"clock", [&] { EXPECT_EQ(SetClock(Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE).min), 0); }},
        {"gain boost", [&] { EXPECT_EQ(vy_SetGainBoost(handle, 1), 0); }},
        {"cable", [&] { Replug(); }},
    };
    for (const auto& [name, change] : changes) {
        SCOPED_TRACE(name);
        Start(GetParam().id);
        ASSERT_EQ(SetArea({32, 16, 128, 64}), 0);
        Expose(20);
        VY_SEQUENCE_AOI area{.area = 1, .cycles = 1, .x = 400, .y = 304, .exposure = 10, .own = 1};
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE_AREA, area), 0);
        change();
        // The main area is set to 20 ms again after the change, so the comparison has a known
        // base. Area 1 is left alone, as it is what the test is about.
        Expose(20);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE, 1u), 0);
        std::map<int, double> brightness;
        // Two images make a full round here, one of each area.
        for (int n = 0; n < 2; ++n) {
            const double mean = Brightness(80);
            brightness[ShownArea()] = mean;
        }
        EXPECT_NEAR(brightness[1], brightness[0] / 2, 2);
    }
}

// A sequence takes additional lines that name the area. They must neither cost the image any
// height nor show up in the heights the library reports, whichever call sets or asks for the size.
TEST_P(BothE2v, HasRoomForTheLinesThatNameAnAreaOfFullSize)
{
    Start(GetParam().id, kUsb2);
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE, 1u), 0);
    EXPECT_EQ(Area().height, GetParam().height);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
    int32_t x = 64, y = 48, width = 128, height = 64;
    // The variables are captured by reference, and the query at the end of the loop writes into
    // them, so a wrong answer would also go into the next way.
    const std::function<int32_t()> ways[]{
        [&] { return vy_SetImageAOI(handle, x, y, width, height); },
        [&] { return vy_SetAOI(handle, VY_AREA_SET_IMAGE, &x, &y, &width, &height); },
        [&] { return vy_SetImageSize(handle, width, height); },
    };
    for (const auto& set : ways) {
        ASSERT_EQ(SetArea({64, 48, 160, 80}), 0);
        ASSERT_EQ(set(), 0);
        EXPECT_EQ(Area().height, 64) << "way " << &set - ways;
        EXPECT_EQ(vy_SetImageSize(handle, VY_GET_HEIGHT, 0), 64);
        EXPECT_EQ(vy_SetAOI(handle, VY_AREA_GET_IMAGE, &x, &y, &width, &height), 0);
        EXPECT_EQ(height, 64);
    }

    // One file is saved with the sequence and one without. Loading them in this order switches the
    // sequence on and then off again, and the height has to be 64 both times.
    const std::string single = settings.Path() / "single.ini", sequence = settings.Path() / "sequence.ini";
    ASSERT_EQ(SetArea({64, 48, 128, 64}), 0);
    ASSERT_EQ(vy_SaveParameters(handle, sequence.c_str()), 0);
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE, 0u), 0);
    ASSERT_EQ(vy_SaveParameters(handle, single.c_str()), 0);
    for (const std::string& file : {sequence, single}) {
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_EQ(Area().height, 64) << file;
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = 64, .top = 48}));
    }
}

TEST_P(BothE2v, KeepsItsPlaceInMemoryWithASequenceAndAFile)
{
    Prepare();
    const VY_RECT area{160, 80, 128, 64};
    // With VY_AOI_ABSOLUTE the area lies in memory where it lies on the sensor. It is therefore
    // looked for at 160, 80 of the picture and not at its upper left corner.
    ASSERT_EQ(SetArea({area.x | VY_AOI_ABSOLUTE, area.y | VY_AOI_ABSOLUTE, area.width, area.height}), 0);
    const std::string file = settings.Path() / "absolute.ini";
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    const auto expectPlace = [&](const char* when) {
        const View view{.left = area.x, .top = area.y};
        // Emptied before each picture, or the one from the last step could pass for a new one.
        memory.Fill(0);
        EXPECT_TRUE(ShowsTiles(Part(TakePrepared(sim::Tiles), area), view)) << when;
    };
    expectPlace("as it was set");
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE, 1u), 0);
    expectPlace("with a sequence");
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE, 0u), 0);
    expectPlace("without it");
    // After the reset the place has to come from the file alone. The colour mode is set again so
    // that the image suits the memory prepared at the start.
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    expectPlace("from a file");
}

// The position of the band counts from the top of the sensor, not of the area. Areas that begin at
// 0 and at 80 must therefore show the same rows, and the same picture when mirrored.
TEST_P(BothE2v, MergesTheBandThatIsNamedWhereverTheAreaWas)
{
    const int last = GetParam().height - 1;
    std::vector<Picture> mirrored;
    for (const int top : {0, 80}) {
        ASSERT_EQ(SetArea({160, top, 128, 64}), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        // The first row, the last one and one in between. 317 stays in force for the mirrored
        // picture below.
        for (const int position : {0, last, 317}) {
            ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, position), 0);
            ExpectRows(position, 1);
        }
        ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
        mirrored.push_back(Take(sim::Tiles));
        ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 0, 0), 0);

        // The greatest position offered while merging has to be one that is also accepted.
        const auto farthest = Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_MAX);
        EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, farthest), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
    }
    EXPECT_EQ(mirrored[0], mirrored[1]);
}

// While merging, the image is put together from repeated readings of a band, so its 2000 lines may
// exceed the 1024 or 1200 rows of the sensor.
TEST_P(BothE2v, MergesABandIntoAnImageHigherThanTheSensor)
{
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
    ASSERT_EQ(SetArea({0, 0, GetParam().width, 2000}), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 317), 0);
    ExpectRows(317, 1);
    // The height must be a multiple of the band: 2000 is none of 3 but holds 100 bands of 20 rows.
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 3), VY_ERROR_PARAMETER);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 20), 0);
    ExpectRows(317, 20);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Area().height, 2000);
    ExpectRows(317, 20);
    // The scaler cannot be switched on while bands are merged.
    EXPECT_NE(vy_SetSensorScaler(handle, 1, 2), 0);
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
    const Picture mirrored = Take(sim::Tiles);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Take(sim::Tiles), mirrored);
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 0, 0), 0);
    ASSERT_EQ(SetArea({0, 0, GetParam().width, 1990}), 0) << "no multiple of the band";
    // 1990 is no multiple of 20, so the band falls back to one row instead of the area being
    // refused.
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_MERGE_HEIGHT), 1u);
    ExpectRows(317, 1);

    // The end of merging has to take the height back to what the sensor has, and the greatest
    // height as well, also after a reconnection.
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
    EXPECT_EQ(Area().height, GetParam().height);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX).y, GetParam().height);
}

// Whatever request fails while merging ends, the whole sensor has to be shown afterwards, if need
// be after a second try.
TEST_P(BothE2v, ShowsItsWholeSensorAgainWhenMergingEnds)
{
    const auto separate = [&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 0); };
    // Merging has to be on first, since 2000 lines are more than the sensor has.
    const auto mergeHigh = [&] {
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        EXPECT_EQ(SetArea({0, 0, GetParam().width, 2000}), 0);
    };
    mergeHigh();
    ForEachFailingRequest(
        separate,
        [&](int32_t result) {
            // A failed attempt is repeated once and then has to succeed. After that the high area
            // is put up again, so the next round starts from the same state.
            EXPECT_EQ(result == 0 ? 0 : separate(), 0);
            EXPECT_EQ(Area().height, GetParam().height);
            mergeHigh();
        },
        3);
}

// At the first clock of the list an image of 4000 single rows takes long. A change must not wait
// for one to be finished, so every step has to stay under 5 s.
TEST_P(BothE2v, WaitsForNoStackedImage)
{
    constexpr uint64_t kFarLessThanAnImageMs = 5'000;
    ASSERT_EQ(SetClock(Clocks().front()), 0);
    // The order counts: the high area needs merging, and moving it needs the high area.
    const std::pair<const char*, std::function<int32_t()>> changes[]{
        {"merging begins", [&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 1); }},
        {"high area",
         [&] {
             return SetArea({0, 0, 800, 4000});
         }},
        {"it moves",
         [&] {
             return SetArea({64, 0, 800, 4000});
         }},
        {"merging ends", [&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 0); }},
    };
    for (const auto& [name, change] : changes) {
        const uint64_t before = platform::TickMs();
        ASSERT_EQ(change(), 0) << name;
        EXPECT_LT(platform::TickMs() - before, kFarLessThanAnImageMs) << name;
    }
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
}

// An image of 4000 lines takes 20 readings with bands of 200 rows but 4000 readings with single
// rows. The time limit given to the driver has to grow along when the bands get lower.
TEST_P(BothE2v, WaitsLongEnoughForImagesOfLowerBands)
{
    ASSERT_EQ(SetClock(Clocks().front()), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
    ASSERT_EQ(SetArea({0, 0, 800, 4000}), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 200), 0);
    ASSERT_EQ(SetArea({64, 0, 800, 4000}), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 1), 0);
    EXPECT_TRUE(Take(sim::Tiles));
    // In ms, like the other side of the comparison: at 0.5 images a second it would have to be
    // more than 2000.
    const uint32_t patienceMs = LastSent<CaptureConfigRecord>(request::CaptureConfiguration).timeoutA;
    EXPECT_GT(patienceMs, 1000 / SetRate(VY_GET_FRAME_RATE));
}

// 3 ms fit into the reading of a band of 100 rows but not into that of a single row. The lower
// band shortens the exposure for a while, and the wish has to be remembered.
TEST_P(BothE2v, ExposesAsWishedAgainAfterLowerBands)
{
    constexpr double kLongerThanARowAllows = 3;
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
    ASSERT_EQ(SetArea({0, 0, 800, 400}), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 100), 0);
    ASSERT_EQ(SetExposure(kLongerThanARowAllows), 0);
    for (const uint32_t lines : {1, 100})
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, lines), 0);
    // Moving the area programs the sensor anew; the 3 ms have to be there again then.
    ASSERT_EQ(SetArea({64, 0, 800, 400}), 0);
    EXPECT_NEAR(camera->Programmed()->exposureMs, kLongerThanARowAllows, 0.1);
}

// The trigger ends while merging is on. If the end of merging brought the old trigger back, Take
// would wait for a signal that does not come.
TEST_P(BothE2v, RunsFreelyAfterMergingWhenItsTriggerEndedMeanwhile)
{
    const std::function<int32_t()> ends[]{
        [&] { return vy_SetExternalTrigger(handle, VY_TRIGGER_OFF); },
        [&] {
            SleepAndWake();
            return 0;
        },
    };
    for (const auto& endTrigger : ends) {
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 3), 0);
        ASSERT_EQ(endTrigger(), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
        EXPECT_TRUE(Take(sim::Tiles));
    }
}

TEST_P(BothE2v, ScansASingleRow)
{
    UseSmallArea();
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LINE_SCAN, VY_FEATURE_LINE_SCAN), 0);
    // Without a choice of its own the scan takes the middle row, 512 or 600, and every line of the
    // image shows it.
    ExpectRows(GetParam().height / 2, 1);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LINE_SCAN_ROW, 512), 0);
    EXPECT_EQ(Register(0x76), 0x0A19u);
    // Off and on again: the row chosen before has to be remembered. The refused row, one past the
    // last, must not replace it.
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LINE_SCAN, 0), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LINE_SCAN, VY_FEATURE_LINE_SCAN), 0);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_LINE_SCAN_ROW, GetParam().height), VY_ERROR_PARAMETER);
    ExpectRows(512, 1);
    EXPECT_NE(Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_ROLLING_SHUTTER), 0);
    const auto blackLevel = [&] { return std::pair{Register(0x07), Register(0x38)}; }; // not automatic
    // Compared before and after the reconnection, as the black level set up for the line scan has
    // to be the same when the sensor is programmed from the start.
    const auto before = blackLevel();
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(blackLevel(), before);
    ExpectRows(512, 1);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LINE_SCAN, 0), 0);
    // After the scan the small area is back, with 64 different rows from its top downwards.
    ExpectRows(Area().y, 64);
}

// The small area shortens the frames below the exposure, which a line scan permits. Opening the
// camera again programs everything in one go and must reach the same two times.
TEST_P(BothE2v, KeepsTheExposureOfALineScanWithShorterFrames)
{
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LINE_SCAN, VY_FEATURE_LINE_SCAN), 0);
    UseSmallArea();
    const sim::Output before = camera->Programmed().value();
    // Makes sure that the case is given at all: an exposure within the frame would prove nothing.
    ASSERT_GT(before.exposureMs, before.periodMs);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_NEAR(camera->Programmed()->exposureMs, before.exposureMs, 0.001);
    EXPECT_NEAR(camera->Programmed()->periodMs, before.periodMs, 0.001);
}

// 36 is refused on this board without binning, while 85 is accepted with it. On the way back the
// binning therefore has to come before the clock, or the clock would be refused.
TEST_P(BothE2v, ComesBackBinnedAtAClockThatOnlyBinningAllows)
{
    Start(GetParam().id, kUsb2);
    EXPECT_EQ(SetClock(36), VY_ERROR_PARAMETER);
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    ASSERT_EQ(SetClock(85), 0);
    ASSERT_EQ(SetArea({40, 24, 128, 64}), 0);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET), 85u);
    // The area is counted in binned pixels, so 40 and 24 lie at 80 and 48 on the sensor.
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = 80, .top = 48, .factorX = 2, .factorY = 2}));
}

// Two reductions at once, 2 by binning and 1.5 by the scaler. Whole pictures are compared, so an
// area computed with just one of them on the way back would show.
TEST_P(BothE2v, ComesBackBinnedAndScaled)
{
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    ASSERT_EQ(vy_SetSensorScaler(handle, 1, 1.5), 0);
    ASSERT_EQ(SetArea({40, 24, 240, 160}), 0);
    const Picture before = Take(sim::Tiles);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Take(sim::Tiles), before);
}

// ---- Levels

TEST_P(BothE2v, HasGainBoostGammaBlackLevelAndTestImages)
{
    UseSmallArea();
    Expose(35);
    // The base of all comparisons below. Each setting is taken back before the next one is tried,
    // so that their effects do not mix.
    const double plain = Brightness();
    ASSERT_EQ(vy_SetHardwareGamma(handle, 1), 0);
    EXPECT_GT(Brightness(), 2 * plain);
    ASSERT_EQ(vy_SetHardwareGamma(handle, 0), 0);
    const auto black = Ask<uint32_t>(vy_Blacklevel, VY_BLACKLEVEL_GET);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, black + 20), 0);
    // A step of the black level is a step of the image: 20 more make every pixel about 20
    // brighter.
    EXPECT_NEAR(Brightness(), plain + 20, 2);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, black), 0);
    ASSERT_EQ(vy_SetGainBoost(handle, 1), 0);
    EXPECT_NEAR(Brightness(), 2 * plain, 4);

    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
    EXPECT_EQ(Brightness(), 255);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_HORIZONTAL_RAMP, 0), 0);
    // The ramp rises by 1 with each column, whatever scene the camera sees, so column 100 has the
    // value 100.
    EXPECT_NEAR(Take(sim::Tiles).At(100, 9), 100, 1);
    // Gain would change the test image and is refused as long as there is one.
    EXPECT_NE(SetGain(10), 0);
    ASSERT_NO_FATAL_FAILURE(Replug());
    // The gain boost from before is still on, hence twice the plain brightness.
    EXPECT_NEAR(Brightness(), 2 * plain, 4) << "a start ends the test image";
}

TEST_P(BothE2v, TellsTheDriverWhenRowsTakeAnotherTime)
{
    // At the lowest clock a row takes longest, so differences between row times are easiest to
    // see.
    ASSERT_EQ(SetClock(Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE).min), 0);
    const auto rowsAsTold = [&] { // in us, eight of them
        // An image has to be taken first, because the driver learns the value with the
        // configuration of a capture.
        Take(sim::Tiles);
        return LastSent<CaptureConfigRecord>(request::CaptureConfiguration).trigger.globalResetTime;
    };
    const auto rows = [&] {
        double seconds = 0;
        EXPECT_EQ(vy_GetFrameTimeRange(handle, nullptr, nullptr, &seconds), 0);
        // The query gives the time of one row in seconds. Eight rows in microseconds are 8e6 times
        // that: a row of 0.00002 s gives 160.
        return 8e6 * seconds;
    };
    const double before = rows();
    EXPECT_NEAR(rowsAsTold(), before, 1);
    ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SENSOR_OFF, nullptr, 0), 0);
    // Makes sure that the setting really changes the row time; otherwise the next check could pass
    // with the old value.
    EXPECT_GT(std::abs(rows() - before), 2);
    EXPECT_NEAR(rowsAsTold(), rows(), 1);
    ASSERT_EQ(vy_SetGainBoost(handle, 1), 0);
    EXPECT_NEAR(rowsAsTold(), rows(), 1);
}

// Each shutter begins with a black level of its own.
TEST_P(BothE2v, KeepsTheBlackLevelThatWasSetForAShutter)
{
    const std::string file = settings.Path() / "camera.ini";
    const auto black = [&] { return camera->Programmed()->black; };
    for (const sim::Board& board : {kUsb3, kUsb2}) {
        for (const uint32_t automatic : {1, 0}) {
            // The larger sensor is left out with the automatic black level switched off.
            if (automatic == 0 && GetParam().id == kLarger)
                continue;
            SCOPED_TRACE(testing::Message() << "board " << int{board.type} << ", automatic " << automatic);
            Start(GetParam().id, board);
            ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, automatic), 0);
            ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_ROLLING_SHUTTER), 0);
            // What the rolling shutter begins with. Everything below is measured from here, so the
            // test needs no fixed number for it.
            const double standard = black();
            EXPECT_LT(standard, 0.02);
            const auto offset = Ask<uint32_t>(vy_Blacklevel, VY_BLACKLEVEL_GET);
            // 51 of 255 steps are 0.2 of the full range, the unit in which the simulated sensor
            // tells its black level.
            ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, offset + 51), 0);
            EXPECT_NEAR(black(), standard + 0.2, 1e-6);
            ASSERT_NO_FATAL_FAILURE(Replug());
            EXPECT_NEAR(black(), standard + 0.2, 1e-6);
            ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
            ASSERT_EQ(vy_ResetToDefault(handle), 0);
            // The reset has to bring back the black level of the default shutter first, so that
            // the file has something to restore.
            EXPECT_EQ(black(), 0);
            ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
            EXPECT_NEAR(black(), standard + 0.2, 1e-6);
        }
    }
}

// Some standards are others as long as a mode is on, and some settings are refused.
TEST_P(BothE2v, GoesBackToItsStandardsFromEachMode)
{
    // Four results of everything programmed: they show whether any setting of a mode was left
    // behind.
    const auto programmed = [&] {
        const sim::Output output = camera->Programmed().value();
        return std::array{output.periodMs, output.exposureMs, output.gains.green, output.black};
    };
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    const auto standard = programmed();
    for (const auto& [feature, value] : {std::pair{VY_DEVICE_FEATURE_SET_SHUTTER, 1},
                                         {VY_DEVICE_FEATURE_SET_LINE_SCAN, 4},
                                         {VY_DEVICE_FEATURE_SET_LOG_MODE, 2},
                                         {VY_DEVICE_FEATURE_SET_MERGE, 1}}) {
        SCOPED_TRACE(int{feature});
        // The gain is changed before the mode, since the manual log mode refuses it later. It also
        // gives the reset something to undo.
        ASSERT_EQ(SetGain(50), 0);
        ASSERT_EQ(Feature(feature, value), 0);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        // Compared exactly: the same settings have to lead to the very same numbers.
        EXPECT_EQ(programmed(), standard);
    }
}

// The manual log mode has a gain of its own and uses the same register, 0x11. The gain of 33 gives
// 0x200 there and has to return when the mode ends, even after a reconnection within the mode.
TEST_P(BothE2v, TakesItsGainFromTheManualLogModeAndGetsItsOwnBack)
{
    ASSERT_EQ(SetGain(33), 0);
    EXPECT_EQ(Register(0x11), 0x200u);
    // The log value can be set in the manual mode only, which is why the same feature works a few
    // lines later.
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_LOG_VALUE, 1), VY_ERROR_NOT_SUPPORTED);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LOG_MODE, 2), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LOG_GAIN, 2), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LOG_VALUE, 8), 0);
    // 13 is too much and leaves the 8 in force. The gain is refused because the mode decides it.
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_LOG_VALUE, 13), VY_ERROR_PARAMETER);
    EXPECT_NE(SetGain(10), 0);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(0x11), 0x100u);
    // The value 8 arrives in the lower four bits as 10 on the smaller sensor and as 14 on the
    // larger one.
    EXPECT_EQ(Register(0x07) & 0xF, GetParam().id == kSmaller ? 10u : 14u);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LOG_MODE, 3), 0);
    EXPECT_EQ(Register(0x11), 0x200u);

    const std::string file = settings.Path() / "camera.ini";
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    // Gain and mode are both moved away from what was saved, so loading has to end the manual mode
    // and bring back 33 rather than 66.
    ASSERT_EQ(SetGain(66), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LOG_MODE, 2), 0);
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(Register(0x11), 0x200u);
}

// Test image and manual log mode both put the gain aside. They are left in the order they were
// entered and then the other way round, and the gain of 33 must survive each time.
TEST_P(BothE2v, GetsItsOwnGainBackAfterATestImageInTheManualLogMode)
{
    ASSERT_EQ(SetGain(33), 0);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LOG_MODE, 2), 0);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LOG_MODE, 3), 0);
    EXPECT_EQ(Register(0x11), 0x200u);

    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LOG_MODE, 2), 0);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LOG_MODE, 3), 0);
    // The log mode is over but the test image is not, so the gain has to wait. It returns when the
    // test image ends.
    EXPECT_EQ(Register(0x11), 0u) << "it would falsify the test image";
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
    EXPECT_EQ(Register(0x11), 0x200u);
}

TEST_P(BothE2v, TellsWhenAllRowsExposeWithEachShutter)
{
    UseSmallArea();
    Expose(20);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    uint32_t delay = 0, duration = 0;
    ASSERT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
    // With the global shutter all rows expose together, so the common time is the whole exposure:
    // 20 ms are 20000 us.
    EXPECT_NEAR(duration, 20000, 100);

    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_ROLLING_SHUTTER), 0);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(0x0B) & 0x30, 0x20u);
    EXPECT_EQ(Register(0x41), GetParam().id == kSmaller ? 0x9703u : 0xB315u);
    ASSERT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
    // With the rolling shutter each row begins one row time after the last, so 64 rows have less
    // time in common. At 0.02 ms a row it would be 20000 - 64 * 20 = 18720 us.
    EXPECT_NEAR(duration, 20000 - 64 * 1000 * Ask<double>(vy_Exposure, VY_EXPOSURE_INC), 100);
}

// ---- Parameter files

TEST_P(BothE2v, GetsItsModesBackFromAFile)
{
    // Each entry sets up one mode and returns 0 if every step succeeded. The chains of || stop at
    // the first step that fails and then return 1.
    const std::map<std::string, std::function<int32_t()>> modes{
        {"scaler", [&] { return vy_SetSensorScaler(handle, 1, 2); }},
        {"grid",
         [&] {
             return Tell(vy_AOI, VY_AOI_SET_GRID, VY_AOI_GRID{{{320, 384}}, {{0, 32}, {256, 288}}});
         }},
        {"merging",
         [&] {
             return Feature(VY_DEVICE_FEATURE_SET_MERGE, 1) || SetArea({64, 0, 128, 1600}) ||
                    Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 32) ||
                    Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 200);
         }},
        {"merging by triggers",
         [&] {
             return vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE) ||
                    Feature(VY_DEVICE_FEATURE_SET_MERGE, 2);
         }},
        {"line scan",
         [&] {
             return Feature(VY_DEVICE_FEATURE_SET_LINE_SCAN, VY_FEATURE_LINE_SCAN) ||
                    Feature(VY_DEVICE_FEATURE_SET_LINE_SCAN_ROW, 300);
         }},
        {"sequence",
         [&] {
             VY_SEQUENCE_AOI area{};
             area.area = area.cycles = 1;
             area.x = area.y = 400;
             return Tell(vy_AOI, VY_AOI_SET_SEQUENCE, 1u) || Tell(vy_AOI, VY_AOI_SET_SEQUENCE_AREA, area);
         }},
    };
    // A set, because a sequence may begin with either of its two areas. For the modes with one
    // picture both images are the same, and the set holds one.
    const auto twoImages = [&] { return std::set{Take(sim::Tiles).bytes, Take(sim::Tiles).bytes}; };
    const std::string file = settings.Path() / "camera.ini";
    for (const auto& [name, choose] : modes) {
        SCOPED_TRACE(name);
        UseSmallArea();
        ASSERT_EQ(choose(), 0);
        const auto images = twoImages();
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        // A newly opened camera knows nothing of the mode, so whatever comes back has come from
        // the file.
        Start(GetParam().id);
        EXPECT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_TRUE(twoImages() == images);

        // A mode from a file has to be left as completely as one set by hand: full height first,
        // then a plain small area at its right place.
        EXPECT_EQ(vy_ResetToDefault(handle), 0);
        EXPECT_EQ(Area().height, GetParam().height);
        const VY_RECT area = UseSmallArea();
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y}));
    }
}

// ---- Failing requests

TEST_P(BothE2v, OpensOrSaysWhyNot)
{
    ExpectOpenToFailCleanly(7);
}

// Every change comes with its way back, so that each try starts from the same state whichever
// request failed in the one before.
TEST_P(BothE2v, GoesOnAfterAFailedChange)
{
    const VY_RECT area = UseSmallArea();
    const auto mirror = [&](int on) { return vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, on, 0); };
    ExpectChangeToFailCleanly([&] { return SetArea({0, 0, 64, 32}); }, [&] { return SetArea(area); });
    ExpectChangeToFailCleanly([&] { return SetClock(10); }, [&] { return SetClock(24); }, 2);
    ExpectChangeToFailCleanly([&] { return mirror(1); }, [&] { return mirror(0); }, 2);
    ExpectChangeToFailCleanly([&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 1); },
                              [&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 0); }, 3);
}

TEST_P(BothE2v, GivesUpOnASensorThatNeverComesToRest)
{
    UseSmallArea();
    // Makes the sensor look busy for good, so the wait before merging runs into its time limit.
    // Merging then has to count as off, and images must still be possible.
    camera->SetRegister(sim::Camera::Spi, 0x3E, 0xC0);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), VY_ERROR_TIMEOUT);
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_MERGE), 0u);
    EXPECT_TRUE(Take(sim::Tiles));
}

// ---- One of them

TEST_F(E2v, NamesItsVariants)
{
    const std::map<uint16_t, std::string> names{{98, "VY371KA-NIR"},
                                                {121, "VY371KA-C-B"},
                                                {110, "VY374KA-MNIR"},
                                                {514, "VY376KA-M"},
                                                {591, "VY374KA-C-B"}};
    for (const auto& [id, name] : names) {
        Start(id);
        VY_SENSOR_INFO info{};
        ASSERT_EQ(vy_GetSensorInfo(handle, &info), 0);
        EXPECT_EQ(info.model, name);
    }
}

// Long exposure and merging exclude each other. Merging has to end a long exposure that is on,
// refuse a new one, and win when a file asks for both.
TEST_F(E2v, MergesNoLongExposuresNotEvenFromAFile)
{
    Start(kLarger);
    const auto exposeLong = [&] { return Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u); };
    const auto expectShortReadings = [&](const char* when) {
        const auto reading = camera->Programmed().value();
        // An exposure within the frame is the sign of a normal reading; the long one lasts as long
        // as the frame or longer.
        EXPECT_LT(reading.exposureMs, reading.periodMs) << when;
        EXPECT_EQ(Ask(vy_Exposure, VY_EXPOSURE_GET_LONG), 0u) << when;
    };
    ASSERT_EQ(exposeLong(), 0);
    ASSERT_EQ(SetExposure(3000), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
    expectShortReadings("from the start");
    EXPECT_EQ(exposeLong(), VY_ERROR_NOT_SUPPORTED);

    const std::string file = settings.Path() / "merged.ini";
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    std::string text = settings.Read("merged.ini");
    // The library does not save both together, so the file is altered by hand. The line break in
    // the second pattern limits it to the line that begins with Exposure, and .* ends with that
    // line.
    text = std::regex_replace(text, std::regex("Long exposure=0"), "Long exposure=1");
    text = std::regex_replace(text, std::regex("\nExposure=.*"), "\nExposure=3000");
    settings.Write("merged.ini", text);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    expectShortReadings("from a file");
    ExpectRows(0, 1);
}

TEST_F(E2v, KeepsColorsWhileScalingAndMerging)
{
    const auto isRed = [&] {
        // Bytes come in the order blue, green, red. The scene has distances of 120 and 60 between
        // its colours; 50 and 20 are asked for, which leaves room for processing but not for
        // swapped colours.
        const Picture picture = Take(sim::Flat(200, 80, 20), VY_CM_BGR8_PACKED, 24);
        return picture.Mean(2) > picture.Mean(1) + 50 && picture.Mean(1) > picture.Mean(0) + 20;
    };
    for (const uint16_t id : {kSmallerColor, kLargerColor}) {
        Start(id);
        ASSERT_EQ(SetArea({64, 0, 192, 96}), 0);
        ASSERT_EQ(vy_SetSensorScaler(handle, 1, 1.5), 0);
        EXPECT_TRUE(isRed());
        ASSERT_EQ(vy_SetSensorScaler(handle, 0, 1), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
        // Row 599 exists on both sensors, but the colour versions refuse it as the start of a
        // band, while the others take the odd row 317.
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 599), VY_ERROR_PARAMETER);
        EXPECT_TRUE(isRed());
    }
}

TEST_F(E2v, SmallerOneHasAWideRangeOfClocksWhereItIsAllowed)
{
    // Written before Start, so that the setting is there when the camera is opened. Without the
    // wide range being switched on, 88 is still refused.
    settings.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nExtendedPixelClockE2V = 1\n");
    Start(kSmaller);
    const VY_RECT area = UseSmallArea();
    EXPECT_TRUE(Feature(VY_DEVICE_FEATURE_CAPS) & VY_FEATURE_WIDE_CLOCK);
    EXPECT_EQ(SetClock(88), VY_ERROR_PARAMETER);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 1), 0);
    // 88 and 128 share one value of the register, 86 has another, and the picture has to be right
    // with each.
    for (const auto& [clock, pll] : {std::pair{86u, 0x634Fu}, {88u, 0x6371u}, {128u, 0x6371u}}) {
        ASSERT_EQ(SetClock(clock), 0);
        EXPECT_EQ(Register(0x09), pll);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y}));
    }
    EXPECT_EQ(SetClock(87), VY_ERROR_PARAMETER) << "not in the list";
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 0), 0);
    // 128 is not allowed without the wide range, so the clock falls to 86. The register then
    // differs from the 0x634F that the same 86 had within the wide range.
    EXPECT_EQ(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET), 86u);
    EXPECT_EQ(Register(0x09), 0x6125u);
    EXPECT_TRUE(Take(sim::Tiles));
}

TEST_F(E2v, TwoSensorsMakeOneImageWithOneBlackLevel)
{
    Start(kSmaller, kTwoSensors);
    // Two sensors of 1280 columns. An area of half that width is refused, so the image always
    // spans both.
    EXPECT_EQ(Area().width, 2560);
    EXPECT_EQ(SetArea({0, 0, 1280, 64}), VY_ERROR_PARAMETER);
    ASSERT_EQ(SetArea({0, 96, 2560, 32}), 0);
    const Picture both = Take(sim::Tiles);
    // Both simulated sensors see the same scene, so each half has to show the same tiles from its
    // own left edge.
    EXPECT_TRUE(ShowsTiles(Part(both, {0, 0, 1280, 32}), {.top = 96}));
    EXPECT_TRUE(ShowsTiles(Part(both, {1280, 0, 1280, 32}), {.top = 96}));

    const auto step = [&] {
        const Picture dark = Take(sim::Wall(0, 0, 0));
        // Column 2000 lies on the right sensor and 600 on the left one. In the dark their
        // difference is that of the black levels.
        return int(dark.At(2000, 8)) - int(dark.At(600, 8));
    };
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 140u), 0);
    EXPECT_EQ(step(), 0);
    // One offset in each half of the number: 10 for the right sensor and 4 for the left. Raising
    // the 10 to 30, 0x1E, makes the right half 20 brighter.
    EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_BLACK_OFFSETS), 0x000A0004u);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_BLACK_OFFSETS, 0x001E0004), 0);
    EXPECT_NEAR(step(), 20, 1);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_NEAR(step(), 20, 1);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_ROLLING_SHUTTER), 0);
    // The upper bytes differ by 30 - 4 = 26, so the offsets reach both sensors with the rolling
    // shutter too.
    EXPECT_EQ((camera->Register(sim::Camera::OwnDevices, 0x38) - Register(0x38)) >> 8, 26u);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_GLOBAL_SHUTTER), 0);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 140u), 0);

    // Spoils the first byte of the stored calibration, which is noticed at the next opening. The
    // 10 and 4 are missing then, and the step is 4 - 10 = -6.
    camera->WriteMemory(2, 0x6800, std::array<uint8_t, 1>{'X'});
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_NEAR(step(), -6, 1) << "without a calibration";
    EXPECT_NE(Feature(VY_DEVICE_FEATURE_GET_BLACK_OFFSETS, 0), 0);
}

TEST_F(E2v, LargerOneExposesSeveralTimesInAnImage)
{
    Start(kLarger);
    UseSmallArea();
    Expose(40);
    const double whole = Brightness(200);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
    using Pulses = std::array<double, 128>;
    // Exposures and pauses in turn; the rest of the array is 0. 0.05 ms is too short for a pulse,
    // and 20 + 5 + 10 + 6 = 41 ms do not fit into the exposure of 40.
    EXPECT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_MULTI_EXPOSURES, Pulses{0.05, 1}),
              VY_ERROR_PARAMETER);
    EXPECT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_MULTI_EXPOSURES, Pulses{20, 5, 10, 6}),
              VY_ERROR_PARAMETER);
    ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_MULTI_EXPOSURES, Pulses{10, 5, 5, 5, 5, 5}), 0);
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE, 1), 0);
    const double pulsed = Brightness(200);
    // The pulses of 10, 5 and 5 ms add up to 20 of the 40 ms, hence half the brightness. The
    // pauses between them add nothing.
    EXPECT_NEAR(pulsed, whole / 2, 3);
    // The pulses need the trigger, so it cannot be switched off as long as they are on.
    EXPECT_NE(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_NEAR(Brightness(200), pulsed, 1);

    ASSERT_EQ(SetExposure(30), 0);
    // Within 30 ms just the pulses of 10 and 5 remain, 15 of the former 20 ms.
    EXPECT_NEAR(Brightness(200), pulsed * 15 / 20, 3) << "the last pulse no longer fits";
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE, 0), 0);
    EXPECT_NEAR(Brightness(200), whole * 30 / 40, 3);
}

TEST_F(E2v, LargerOneExposesForSecondsAndSparesItsAmplifierAtTheHighestClock)
{
    Start(kLarger);
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
    ASSERT_EQ(SetExposure(3000), 0);
    EXPECT_NEAR(camera->Programmed()->exposureMs, 3000, 1);
    // The frame has to grow with the exposure. Once the long exposure is off, the exposure lies
    // within the frame again.
    EXPECT_NEAR(camera->Programmed()->periodMs, 3000, 1);
    // The manual log mode is refused during a long exposure.
    EXPECT_NE(Feature(VY_DEVICE_FEATURE_SET_LOG_MODE, 2), 0);
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 0u), 0);
    EXPECT_LT(camera->Programmed()->exposureMs, camera->Programmed()->periodMs);

    ASSERT_EQ(SetGain(100), 0);
    EXPECT_EQ(Register(0x11), 0x400u);
    ASSERT_EQ(SetClock(128), 0);
    // The same gain of 100 is divided differently at 128: the upper part of the register falls
    // from 4 to 3, and the 30 in the lower part makes up for it.
    EXPECT_EQ(Register(0x11), 0x300u + 30);
}

}
