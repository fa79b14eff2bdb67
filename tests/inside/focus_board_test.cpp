// A camera with a liquid lens before its sensor.
#include "camera/focus_board/lens_model.h"
#include "devicedriver/requests.h"
#include "tests/eventually.h"
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

#include <array>

namespace {

using focus::Action;

// The simulated lens reports its position from 0 to 1, where 1 is VY_FOCUS_MAX, and SharpestAt
// chooses the position that gives the sharpest image. Run and LookAtTheMiddle return the driver's
// answer instead of asserting, so that tests can expect errors too.
struct FocusBoard : SimulatedCameraTest
{
    static constexpr uint32_t kSensor = 7; // any will do
    static constexpr auto kWithLens = sim::capability::Usual | sim::capability::LiquidLens;

    void SetUp() override
    {
        SimulatedCameraTest::SetUp();
        OpenWithTiles({.sensorId = kSensor, .capabilities = kWithLens});
    }

    void OpenOnNetwork()
    {
        OpenWithTiles({.sensorId = kSensor, .board = sim::Board{0x80}, .capabilities = kWithLens});
    }

    void OpenWithTiles(const sim::CameraOptions& options)
    {
        ASSERT_NO_FATAL_FAILURE(OpenSensor(options));
        UseSmallArea();
        Prepare();
        camera->Pattern(sim::Tiles);
    }

    template <class Value = uint32_t>
    Value Focus(uint32_t command)
    {
        return Ask<Value>(vy_Focus, command);
    }
    int32_t Run(uint32_t command) { return vy_Focus(handle, command, nullptr, 0); }
    int32_t LookAtTheMiddle() { return Tell(vy_Focus, VY_FOCUS_SET_AREA_PRESET, uint32_t{1}); }

    // Gives a predicate instead of an answer, since Eventually has to ask again while the lens
    // moves. After a finished search it is called at once, as in IsSharpAt(0.3)(). For 0.3 a lens
    // at 0.26 passes and one at 0.24 does not.
    auto IsSharpAt(double place)
    {
        return [this, place] { return std::abs(camera->LensPosition() - place) < 0.05; };
    }

    // Needs an area to look at, or VY_FOCUS_ONCE is refused. The event is registered before the
    // search begins, so that even a quick end is not missed, and capture starts first because the
    // search lives on images. Capture is still running on return.
    void FocusOnce()
    {
        RegisteredEvent done(handle, VY_EV_FOCUS_DONE);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        ASSERT_EQ(Run(VY_FOCUS_ONCE), 0);
        ASSERT_EQ(done.Take(kPatienceMs), 1u);
    }

    void KeepFocusing()
    {
        ASSERT_EQ(LookAtTheMiddle(), 0);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        camera->SharpestAt(0.7);
        ASSERT_EQ(Run(VY_FOCUS_AUTO_ON), 0);
        EXPECT_TRUE(Eventually(IsSharpAt(0.7))) << camera->LensPosition();
    }
};

TEST_F(FocusBoard, MovesTheLens)
{
    EXPECT_EQ(Focus(VY_FOCUS_CAPS), 0x1FC3u);
    const uint32_t least = Focus(VY_FOCUS_MIN), most = Focus(VY_FOCUS_MAX);
    camera->SharpestAt(0.25);
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET, least + (most - least) / 4), 0);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = Area().x, .top = Area().y}));
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET, most), 0);
    EXPECT_EQ(Focus(VY_FOCUS_GET), most);
    EXPECT_EQ(camera->LensPosition(), 1.0);
    // The lens is now 0.75 away from the sharpest place. That the tiles can't be recognised here
    // shows that the check before did depend on the lens.
    EXPECT_FALSE(ShowsTiles(Take(sim::Tiles), {.left = Area().x, .top = Area().y}));
}

TEST_F(FocusBoard, FindsWhereTheImageIsSharpest)
{
    const platform::TimeLapse noWaiting;
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_AREA, VY_FOCUS_AREA{.weight = 66}), 0);
    EXPECT_EQ(Run(VY_FOCUS_ONCE), VY_ERROR_IMAGE_AREA) << "it doesn't know where to look";
    ASSERT_EQ(LookAtTheMiddle(), 0);

    // The callback is a lambda without captures that gets the counter through its context pointer.
    // It is still registered when the test's body ends, so the counter must not lie on the stack;
    // being static, it has to be reset for repeated runs.
    static uint32_t steps;
    steps = 0;
    const VY_SHARPNESS_CALLBACK count{
        [](uint32_t, int32_t, void* context) { ++*static_cast<uint32_t*>(context); }, &steps};
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_CALLBACK, count), 0);
    RegisteredEvent done(handle, VY_EV_FOCUS_DONE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    for (const uint32_t search : {1, 2, 4, 8}) {
        // The places are 0.25, 0.35, 0.55 and 0.95. They lie further apart than the tolerance of
        // 0.05, so a search that leaves the lens where the last one ended fails.
        const double place = 0.15 + 0.1 * search;
        SCOPED_TRACE("search " + std::to_string(search));
        camera->SharpestAt(place);
        if (search == 8) // each position takes an image
            ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_LIMITS, VY_PAIR{1000, 1060}), 0);
        ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_SEARCH, search), 0);
        ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_MEASURE, search == 8 ? 1 : search), 0);
        ASSERT_EQ(Run(VY_FOCUS_ONCE), 0);
        EXPECT_EQ(Run(VY_FOCUS_ONCE), VY_ERROR_NOT_SUPPORTED) << "one at a time";
        ASSERT_EQ(done.Take(kPatienceMs), 1u);
        // 2 is the state after a search that found its peak; a search whose area has left the
        // image ends with 16.
        EXPECT_EQ(Focus(VY_FOCUS_ONCE_STATE), 2u);
        EXPECT_TRUE(IsSharpAt(place)()) << camera->LensPosition();
    }
    EXPECT_GT(steps, 10u);
}

TEST_F(FocusBoard, LooksAtImagesWhereTheyLieInMemory)
{
    const VY_RECT area = Area();
    // With VY_AOI_ABSOLUTE the image lies in memory at its place on the sensor, not at the start
    // of the buffer. Therefore the buffer has to include the offset: an image of 100 pixels at x =
    // 40 needs rows of 140. What lies before the image stays zero and shows no peak to a search
    // that looks there.
    ASSERT_EQ(
        vy_SetImageAOI(handle, area.x | VY_AOI_ABSOLUTE, area.y | VY_AOI_ABSOLUTE, area.width, area.height),
        0);
    width = area.x + area.width;
    height = area.y + area.height;
    memory = Allocate(8);
    memory.Fill(0);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(LookAtTheMiddle(), 0);
    camera->SharpestAt(0.3);
    const platform::TimeLapse noWaiting;
    ASSERT_NO_FATAL_FAILURE(FocusOnce());
    EXPECT_TRUE(IsSharpAt(0.3)()) << camera->LensPosition();
}

TEST_F(FocusBoard, KeepsTheImageSharpAlsoInANewAreaAndAfterAReplug)
{
    const platform::TimeLapse noWaiting;
    ASSERT_NO_FATAL_FAILURE(KeepFocusing());
    camera->SharpestAt(0.3);
    EXPECT_TRUE(Eventually(IsSharpAt(0.3))) << camera->LensPosition();

    VY_RECT area = Area();
    area.width -= 32;
    // Focusing is not turned on again after the new area or the replug, so the lens reaches 0.6
    // only if the driver carries it over both.
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);
    EXPECT_EQ(Focus(VY_FOCUS_GET_AUTO), 1u);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Focus(VY_FOCUS_GET_AUTO), 1u);
    camera->SharpestAt(0.6);
    EXPECT_TRUE(Eventually(IsSharpAt(0.6))) << camera->LensPosition();

    ASSERT_EQ(Run(VY_FOCUS_AUTO_OFF), 0);
    EXPECT_EQ(Focus(VY_FOCUS_GET_AUTO), 0u);
}

TEST_F(FocusBoard, KeepsTheImageSharpAlsoByASingleEdge)
{
    // So far into the area, the edges of tiles lie between the pixels of a grid of three.
    constexpr int32_t beforeEdge = 9, size = 20;
    // Rounds down to the start of a tile, goes two tiles on and 9 pixels back. With tiles of size
    // T and first = 0 the area begins at 2T - 9, so the edge at 2T lies 9 pixels inside its 20.
    const auto start = [](int32_t first) {
        return uint32_t((first / sim::kTileSize + 2) * sim::kTileSize - beforeEdge);
    };
    const VY_RECT image = Area();
    const VY_FOCUS_AREA area{0, start(image.x), start(image.y), size, size, 66};
    const int bottom = int(area.y) + size;
    ASSERT_NE(sim::TileValue(area.x, bottom), sim::TileValue(area.x + size, bottom)) << "there is no edge";
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_AREA, area), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    ASSERT_EQ(Run(VY_FOCUS_AUTO_ON), 0);
    const platform::TimeLapse noWaiting;
    for (const double place : {0.7, 0.3, 0.6}) {
        camera->SharpestAt(place);
        EXPECT_TRUE(Eventually(IsSharpAt(place))) << camera->LensPosition();
    }
}

TEST_F(FocusBoard, TellsTheEndOfASearchWhenItIsUnplugged)
{
    ASSERT_EQ(LookAtTheMiddle(), 0);
    RegisteredEvent done(handle, VY_EV_FOCUS_DONE);
    ASSERT_EQ(Run(VY_FOCUS_ONCE), 0); // without images it would go on for ever
    // Only the unplugging can end this search; a program that waits for the event would hang
    // without it.
    camera->Unplug();
    EXPECT_EQ(done.Take(kPatienceMs), 1u);
}

TEST_F(FocusBoard, GoesOnWhenDaylightSavingTimeEnds)
{
    const platform::TimeLapse noWaiting;
    ASSERT_NO_FATAL_FAILURE(KeepFocusing());
    // POSIX counts offsets west of Greenwich as positive, so +1 sets local time an hour behind
    // UTC: in a process that ran on UTC, 12:00 becomes 11:00. Waiting by local time would then
    // last an hour too long.
    setenv("TZ", "EARLIER+1", 1);
    tzset();
    camera->SharpestAt(0.3);
    EXPECT_TRUE(Eventually(IsSharpAt(0.3))) << camera->LensPosition();
    // The check before is an EXPECT, which does not leave the test, so the zone is put back for
    // later tests even when the lens fails to follow.
    unsetenv("TZ");
    tzset();
}

TEST_F(FocusBoard, RestsWhileALiveImageShowsAnotherPlace)
{
    const platform::TimeLapse noWaiting;
    const VY_RECT area = Area();
    // Waiting for more than 100 further images makes sure that the lens rests although images keep
    // coming, and not for lack of them.
    const auto seeImages = [this] {
        const uint32_t before = camera->Delivered();
        EXPECT_TRUE(Eventually([&] { return camera->Delivered() > before + 100; }));
    };
    ASSERT_EQ(LookAtTheMiddle(), 0);
    camera->SharpestAt(0.6);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    ASSERT_EQ(Run(VY_FOCUS_AUTO_ON), 0);
    ASSERT_TRUE(Eventually(IsSharpAt(0.6))) << camera->LensPosition();

    ASSERT_EQ(Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{0, 0}), 0);
    // Each try notes the position, lets images pass and compares exactly. A step under way makes
    // only this try fail, and Eventually tries again.
    EXPECT_TRUE(Eventually([&] { // the last steps may be under way
        const double place = camera->LensPosition();
        seeImages();
        return camera->LensPosition() == place;
    }));

    ASSERT_EQ(Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{area.x, area.y}), 0);
    camera->SharpestAt(0.3);
    EXPECT_TRUE(Eventually(IsSharpAt(0.3))) << camera->LensPosition();
}

TEST_F(FocusBoard, EndsASearchWhoseAreaIsMovedOutOfTheImage)
{
    ASSERT_EQ(LookAtTheMiddle(), 0);
    RegisteredEvent done(handle, VY_EV_FOCUS_DONE);
    ASSERT_EQ(Run(VY_FOCUS_ONCE), 0);
    // The image is moved before capture starts. The other way round, the search could find its
    // peak in the first images and end normally.
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{0, 0}), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    ASSERT_EQ(done.Take(kPatienceMs), 1u);
    EXPECT_EQ(Focus(VY_FOCUS_ONCE_STATE), 16u);
}

TEST_F(FocusBoard, LooksAtTheMiddleAlsoOfReducedImages)
{
    constexpr uint16_t ev76c560 = 80;
    constexpr int32_t half = VY_BINNING_X2 | VY_BINNING_Y2;
    const struct
    {
        const char* name;
        uint16_t sensorId;
        std::function<int32_t()> reduce;
    } cases[]{{"binned", ev76c560, [&] { return vy_SetBinning(handle, half); }},
              {"subsampled", kSensor, [&] { return vy_SetSubSampling(handle, half); }},
              {"scaled", ev76c560, [&] { return vy_SetSensorScaler(handle, 1, 2.0); }}};
    const platform::TimeLapse noWaiting;
    for (const auto& [name, sensorId, reduce] : cases) {
        SCOPED_TRACE(name);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId, .capabilities = kWithLens}));
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{320, 160, 320, 160}), 0);
        // The area is chosen before the image is reduced, so the search has to find the same place
        // again in an image of fewer pixels.
        ASSERT_EQ(LookAtTheMiddle(), 0);
        ASSERT_EQ(reduce(), 0);
        Prepare();
        camera->Pattern(sim::Tiles);
        camera->SharpestAt(0.3);
        ASSERT_NO_FATAL_FAILURE(FocusOnce());
        EXPECT_TRUE(IsSharpAt(0.3)()) << camera->LensPosition();
    }
}

TEST_F(FocusBoard, FocusesOnTheNetworkToo)
{
    ASSERT_NO_FATAL_FAILURE(OpenOnNetwork());
    camera->SharpestAt(0.4);
    ASSERT_EQ(LookAtTheMiddle(), 0);
    ASSERT_NO_FATAL_FAILURE(FocusOnce());
    EXPECT_TRUE(IsSharpAt(0.4)()) << camera->LensPosition();
}

TEST_F(FocusBoard, LosesItsAreaInASmallImageButNotTheCamera)
{
    ASSERT_EQ(LookAtTheMiddle(), 0);
    ASSERT_EQ(Run(VY_FOCUS_AUTO_ON), 0);
    VY_RECT area = Area();
    // In 16 rows the chosen area is lost, so a single search is refused. The replug then meets a
    // camera whose continuous focus was turned on but has no place to look at, and this must not
    // keep it from giving images.
    area.height = 16;
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);
    EXPECT_EQ(Run(VY_FOCUS_ONCE), VY_ERROR_IMAGE_AREA);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Area().height, 16);
    Take(sim::Tiles);
}

TEST_F(FocusBoard, ComesBackFromAFile)
{
    const VY_RECT image = Area();
    const VY_FOCUS_AREA area{0, uint32_t(image.x) + 4, uint32_t(image.y) + 6, 24, 22, 66};
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_AREA, area), 0);
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_SEARCH, 4u), 0);
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_MEASURE, 2u), 0);
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_LIMITS, VY_PAIR{300, 700}), 0);
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_LENS_MS, uint16_t{55}), 0);
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_HYSTERESIS, uint8_t{3}), 0);
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET, 444u), 0);
    const SettingsFolder folder;
    const std::string file = folder.Path() / "lens.ini";
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    // Search 1 instead of 4 shows that the reset took effect. Without this check the values below
    // could have survived in the driver instead of coming from the file.
    EXPECT_EQ(Focus(VY_FOCUS_GET_SEARCH), 1u);
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(Focus<VY_FOCUS_AREA>(VY_FOCUS_GET_AREA).width, area.width);
    EXPECT_EQ(Focus<VY_FOCUS_AREA>(VY_FOCUS_GET_AREA).y, area.y);
    EXPECT_EQ(Focus(VY_FOCUS_GET_SEARCH), 4u);
    EXPECT_EQ(Focus(VY_FOCUS_GET_MEASURE), 2u);
    EXPECT_EQ(Focus<VY_PAIR>(VY_FOCUS_GET_LIMITS).x, 300);
    EXPECT_EQ(Focus<uint16_t>(VY_FOCUS_GET_LENS_MS), 55);
    EXPECT_EQ(Focus<uint8_t>(VY_FOCUS_GET_HYSTERESIS), 3);
    EXPECT_EQ(Focus(VY_FOCUS_GET), 444u);
}

TEST_F(FocusBoard, RefusesWhatCannotBe)
{
    const VY_RECT image = Area();
    const VY_FOCUS_AREA good{0, uint32_t(image.x), uint32_t(image.y), 20, 20, 66};
    // Changes one field of an area that is accepted, so that a refusal can only come from that
    // field.
    const auto set = [&](uint32_t VY_FOCUS_AREA::*field, uint32_t value) {
        VY_FOCUS_AREA area = good;
        area.*field = value;
        return Tell(vy_Focus, VY_FOCUS_SET_AREA, area);
    };
    EXPECT_EQ(set(&VY_FOCUS_AREA::width, 20), 0);
    EXPECT_EQ(set(&VY_FOCUS_AREA::width, 19), VY_ERROR_PARAMETER);
    // In 32 bits x + ~0u wraps round to x - 1, so a plain comparison of the right edge with the
    // image's would let this width pass.
    EXPECT_EQ(set(&VY_FOCUS_AREA::width, ~0u), VY_ERROR_PARAMETER);
    EXPECT_EQ(set(&VY_FOCUS_AREA::weight, 65), VY_ERROR_PARAMETER);
    EXPECT_EQ(set(&VY_FOCUS_AREA::number, 1), VY_ERROR_PARAMETER);
    EXPECT_EQ(Focus<VY_FOCUS_AREA>(VY_FOCUS_GET_AREA).width, 20u);

    EXPECT_EQ(Tell(vy_Focus, VY_FOCUS_SET_LIMITS, VY_PAIR{-1, -1}), 0);
    EXPECT_EQ(Tell(vy_Focus, VY_FOCUS_SET_LIMITS, VY_PAIR{500, 500}), VY_ERROR_PARAMETER);
    EXPECT_EQ(Tell(vy_Focus, VY_FOCUS_SET_LIMITS, VY_PAIR{-2, 500}), VY_ERROR_PARAMETER);
    EXPECT_EQ(Tell(vy_Focus, VY_FOCUS_SET_MEASURE, uint32_t{3}), VY_ERROR_PARAMETER);
    EXPECT_EQ(Tell(vy_Focus, VY_FOCUS_SET, uint16_t{500}), VY_ERROR_PARAMETER);
    EXPECT_EQ(Run(100), VY_ERROR_NOT_SUPPORTED);
}

TEST_F(FocusBoard, LooksAtTheMiddleOfTheImage)
{
    constexpr uint32_t mt9m001 = 40; // 1280 x 1024
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = mt9m001, .capabilities = kWithLens}));
    ASSERT_EQ(Area().width, 1280);
    ASSERT_EQ(LookAtTheMiddle(), 0);
    const auto area = Focus<VY_FOCUS_AREA>(VY_FOCUS_GET_AREA);
    // The sides are a fifteenth of the image, rounded down: 1280 / 15 = 85 and 1024 / 15 = 68.
    // Seven such fields lie before the area, 7 * 85 = 595 and 7 * 68 = 476, so it is the eighth of
    // fifteen each way.
    EXPECT_EQ((std::array{area.x, area.y, area.width, area.height, area.weight}),
              (std::array{595u, 476u, 85u, 68u, 66u}));
}

TEST_F(FocusBoard, DrivesOnlyLensesThatItKnows)
{
    constexpr uint32_t lensMemory = 22, placeOfType = 8;
    for (const auto& [type, answer] : {std::pair{uint8_t{3}, 0}, {uint8_t{4}, VY_ERROR_NOT_SUPPORTED}}) {
        SCOPED_TRACE(int{type});
        // The camera is opened again after the write, so that the driver meets the new type from
        // the start. Choosing an area works with type 4 too; only the search is refused.
        camera->WriteMemory(lensMemory, placeOfType, std::array{type});
        Close();
        Open(*camera);
        Prepare();
        ASSERT_EQ(LookAtTheMiddle(), 0);
        EXPECT_EQ(Run(VY_FOCUS_ONCE), answer);
    }
}

TEST_F(FocusBoard, MovesByTheTemperatureOfTheMoment)
{
    ASSERT_NO_FATAL_FAILURE(OpenOnNetwork());
    static std::atomic<uint32_t> readings;
    readings = 0;
    world.Answer(request::DeviceInformation, [](std::span<uint8_t> buffer) {
        reinterpret_cast<VY_DEVICE_INFO*>(buffer.data())->temperature = int16_t(40 * 16 + ++readings);
        return 0;
    });
    ASSERT_EQ(LookAtTheMiddle(), 0);
    camera->SharpestAt(0.3);
    ASSERT_NO_FATAL_FAILURE(FocusOnce());
    // More than five readings in one search show that the temperature is asked for again on the
    // way, not just once at the beginning.
    EXPECT_GT(readings, 5u);
}

// Without a fixture that lets time pass at once.
TEST_F(CameraTest, FocusBoardStopsAtOnceAlsoWhileItsLensIsHeld)
{
    world.Answer(request::DeviceInformation, [](std::span<uint8_t> buffer) {
        reinterpret_cast<VY_DEVICE_INFO*>(buffer.data())->temperature = 500 * 16; // it would be held for 1 s
        return 0;
    });
    Open(world.PlugGigE({.sensorId = FocusBoard::kSensor, .capabilities = FocusBoard::kWithLens}));
    uint32_t middle = 1, rest = 600;
    ASSERT_EQ(vy_Focus(handle, VY_FOCUS_SET_AREA_PRESET, &middle, sizeof middle), 0);
    const auto begin = std::chrono::steady_clock::now();
    constexpr int runs = 5;
    // Each run starts from 600 again and stops the search right after its first move, while the
    // lens is held. If a search were still running, the next VY_FOCUS_ONCE would be refused.
    for (int run = 0; run < runs; ++run) {
        ASSERT_EQ(vy_Focus(handle, VY_FOCUS_SET, &rest, sizeof rest), 0);
        const double before = camera->LensPosition();
        ASSERT_EQ(vy_Focus(handle, VY_FOCUS_ONCE, nullptr, 0), 0);
        ASSERT_TRUE(Eventually([&] { return camera->LensPosition() != before; }));
        ASSERT_EQ(vy_Focus(handle, VY_FOCUS_AUTO_OFF, nullptr, 0), 0);
    }
    // Stops that waited out the hold of 1 s would need about 5 s for the five runs; the limit is 4
    // s.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(runs - 1));
}

TEST_F(FocusBoard, TellsThatItsLensIsGone)
{
    ASSERT_EQ(Focus(VY_FOCUS_GET_SEARCH), 1u);
    camera->Answer(request::GetFeature, [](std::span<uint8_t>) { return 0xC00000E9; });
    uint32_t search = 0;
    // The driver has to report an error here rather than an old value, while the capabilities
    // still answer without the lens.
    EXPECT_NE(vy_Focus(handle, VY_FOCUS_GET_SEARCH, &search, sizeof search), 0);
    EXPECT_EQ(Focus(VY_FOCUS_CAPS), 0x1FC3u);
}

TEST(LiquidLens, IsDrivenPastItsTargetFirst)
{
    const focus::LensRange range{0, 1023, 1};
    const auto drive = [&](uint8_t type, Action action, uint32_t current, uint32_t target) {
        const focus::Drive drive = focus::FindLensModel(type)->drive(action, range, current, target, 40);
        return std::pair(drive.value, drive.holdMs);
    };
    // From 400 to 500 the lens is sent to 531, 31 past its target, and held there for 30 ms; from
    // 400 to 666 it goes 84 too far. Both are a little under a third of the way.
    EXPECT_EQ(drive(0, Action::SingleRun, 400, 500), std::pair(531u, 30u));
    EXPECT_EQ(drive(0, Action::SingleRun, 400, 666), std::pair(750u, 18u));
    EXPECT_EQ(drive(0, Action::Continuous, 500, 400), std::pair(368u, 5u));
    // Going past 0 would leave the range, so the value stops at its lower end. The hold is
    // compared with itself, so only the value is checked here.
    EXPECT_EQ(drive(1, Action::SingleRun, 10, 0), std::pair(0u, drive(1, Action::SingleRun, 10, 0).second));
    EXPECT_EQ(drive(2, Action::SingleRun, 400, 500), std::pair(500u, 0u));
    EXPECT_EQ(drive(3, Action::SingleRun, 400, 500), std::pair(500u, 25u));
    EXPECT_EQ(focus::FindLensModel(4), nullptr);
}

}
