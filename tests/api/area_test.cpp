// The part of the sensor that is read, and the areas of the automatic functions.
#include "tests/api/camera_fixture.h"

#include <ostream>

// GoogleTest finds this and the output operator by the namespace of their argument, so they stand
// outside the unnamed namespace below.
bool operator==(const VY_RECT& a, const VY_RECT& b)
{
    return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}

std::ostream& operator<<(std::ostream& out, const VY_RECT& area)
{
    return out << area.x << ", " << area.y << " " << area.width << " x " << area.height;
}

namespace {

// Each TEST_P below runs once for each sensor id in the list of INSTANTIATE_TEST_SUITE_P.
// CameraTest is a test class already, so only the interface for the parameter is added to it.
struct Area : CameraTest, testing::WithParamInterface<uint16_t>
{
    void SetUp() override
    {
        Open(world.Plug({.sensorId = GetParam()}));
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
        // The ramp gives the raw pixels values that are known for their place, so an image from
        // the wrong part of the sensor is noticed.
        camera->Pattern(sim::Ramp);
    }

    VY_RECT Image() { return Ask<VY_RECT>(vy_AOI, VY_AOI_GET); }
};

INSTANTIATE_TEST_SUITE_P(Sensors, Area, testing::Values(550, 7));

TEST_P(Area, ComesInTheImage)
{
    const VY_RECT part{160, 80, 320, 240};
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, part), 0);
    EXPECT_EQ(Image(), part);
    EXPECT_EQ(vy_SetImageSize(handle, VY_GET_WIDTH, 0), 320);
    EXPECT_EQ(vy_SetImagePos(handle, VY_GET_Y, 0), 80);
    // Set before Allocate, so that the memory and the comparison with the ramp have the size of
    // the part and not that of the sensor.
    width = part.width;
    height = part.height;
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "");
}

TEST_P(Area, ChangesInPartsWhileImagesGoOn)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // The size comes first: while the whole sensor is read, there is no room to move to 32, 16.
    // Each later step changes either the size or the place, and the other half must stay as it
    // was.
    EXPECT_EQ(vy_SetImageSize(handle, 640, 480), 0);
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, VY_PAIR{32, 16}), 0);
    EXPECT_EQ(Image(), (VY_RECT{32, 16, 640, 480}));
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_SIZE, VY_PAIR{320, 240}), 0);
    EXPECT_EQ(vy_SetImagePos(handle, 64, 32), 0);
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{96, 48}), 0);
    EXPECT_EQ(Image(), (VY_RECT{96, 48, 320, 240}));
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1);

    // Forgets what the changes above have sent, so the loop sees only what the two calls with
    // unchanged values cause.
    camera->ForgetRequests();
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, VY_PAIR{96, 48}), 0);
    EXPECT_EQ(vy_SetImageSize(handle, 320, 240), 0);
    for (const sim::Request& request : camera->Requests())
        EXPECT_NE(request.code, 0x2221D4u) << "images were interrupted for the same area";
}

TEST_P(Area, RefusesWhatTheSensorCantDoAndKeepsTheOldOne)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{160, 80, 320, 240}), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // Each of these breaks one rule: too wide by 4, too narrow with 15, too high by 64, or too far
    // to the right, where a width of 320 doesn't fit into the last 64 columns. Where the exact
    // code isn't the point, anything but 0 will do.
    EXPECT_NE(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, width + 4, height}), 0);
    EXPECT_NE(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, 15, 100}), 0);
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_SIZE, VY_PAIR{15, 100}), VY_ERROR_PARAMETER);
    EXPECT_NE(Tell(vy_AOI, VY_AOI_SET_SIZE, VY_PAIR{width + 64, 240}), 0);
    EXPECT_NE(vy_SetImageSize(handle, 320, height + 64), 0);
    EXPECT_NE(vy_SetImagePos(handle, width - 64, 0), 0);
    EXPECT_EQ(vy_SetImagePos(handle, -1, 0), VY_ERROR_PARAMETER);
    // After all refusals the area set before the capture must still be there, whole and not mixed
    // from old and new values.
    EXPECT_EQ(Image(), (VY_RECT{160, 80, 320, 240}));
    EXPECT_EQ(Ask<VY_RECT>(vy_AOI, VY_AOI_GET_ORIGINAL), Image());
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1) << "images go on";
}

TEST_P(Area, LimitsCanBeReached)
{
    const auto least = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MIN), step = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_INC);
    const auto most = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX);
    EXPECT_EQ(most.x, width);
    EXPECT_EQ(least.x, vy_SetImageSize(handle, VY_GET_WIDTH_MIN, 0));
    // The smallest size must be accepted as it was told, and so must the one that is a single
    // increment larger. That shows that minimum and increment fit together.
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, least.x, least.y}), 0);
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, least.x + step.x, least.y + step.y}), 0);
    // Asked only now, because the farthest position depends on the size just set: the smaller the
    // area, the farther it can go.
    const auto farthest = Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_MAX), move = Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_INC);
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, farthest), 0);
    // One increment back from the end must be a valid position too, so the maximum lies on the
    // grid of the increments.
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, VY_PAIR{farthest.x - move.x, farthest.y - move.y}), 0);
}

TEST_P(Area, PositionsCanHoldInMemoryToo)
{
    // A small area leaves room to move in both directions.
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, 320, 240}), 0);
    // The flag is a bit within the coordinate: 0x8000 | 96 is 0x8060. Only x carries it here, so
    // the two questions that follow must answer differently.
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, VY_PAIR{VY_AOI_ABSOLUTE | 96, 48}), 0);
    EXPECT_EQ(Ask(vy_AOI, VY_AOI_X_ABSOLUTE), uint32_t{VY_AOI_ABSOLUTE});
    EXPECT_EQ(Ask(vy_AOI, VY_AOI_Y_ABSOLUTE), 0u);
    EXPECT_EQ(vy_SetImagePos(handle, VY_GET_X_ABSOLUTE, 0), 0x8000);
    // Now y has the flag and x has not, so both answers must turn round.
    EXPECT_EQ(vy_SetImagePos(handle, 64, 0x8000 | 48), 0);
    EXPECT_EQ(Ask(vy_AOI, VY_AOI_X_ABSOLUTE), 0u);
    EXPECT_EQ(Ask(vy_AOI, VY_AOI_Y_ABSOLUTE), uint32_t{VY_AOI_ABSOLUTE});
    // 0x7000 is 28672, far beyond the sensor. The flag for x comes with a refused position and so
    // must not be kept.
    EXPECT_NE(vy_SetImagePos(handle, VY_AOI_ABSOLUTE | 0x7000, 0), 0);
    EXPECT_EQ(Ask(vy_AOI, VY_AOI_X_ABSOLUTE), 0u) << "as before what was refused";
    EXPECT_EQ(Ask(vy_AOI, VY_AOI_Y_ABSOLUTE), uint32_t{VY_AOI_ABSOLUTE});
    EXPECT_EQ(vy_SetImagePos(handle, 0xC00A, 0), 0);
}

TEST_P(Area, AutomaticFunctionsHaveTheirOwn)
{
    const VY_RECT part{160, 80, 320, 240};
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_BRIGHTNESS, part), 0);
    EXPECT_EQ(Ask<VY_RECT>(vy_AOI, VY_AOI_GET_BRIGHTNESS), part);
    // An area without width is refused.
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_BRIGHTNESS, VY_RECT{0, 0, 0, 10}), VY_ERROR_PARAMETER);
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_WB, part), -1) << "raw images are not balanced";
    VY_RECT read{};
    EXPECT_EQ(vy_SetAOI(handle, VY_AREA_GET_BRIGHTNESS, &read.x, &read.y, &read.width, &read.height), 0);
    EXPECT_EQ(read, part);
    // Each of the four pointers is needed; a single null one is enough for a refusal.
    EXPECT_EQ(vy_SetAOI(handle, VY_AREA_GET_IMAGE, nullptr, &read.y, &read.width, &read.height),
              VY_ERROR_PARAMETER);
    // The brightness area was at 160, 80 and would still fit partly, but a new image area replaces
    // it.
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, 320, 240}), 0);
    EXPECT_EQ(Ask<VY_RECT>(vy_AOI, VY_AOI_GET_BRIGHTNESS), (VY_RECT{0, 0, 320, 240}))
        << "the whole new image";
}

TEST_F(CameraTest, SeveralAreasStayWhateverSetsASingleOne)
{
    for (const uint16_t sensorId : {560, 554, 104}) { // IMX250, PYTHON 500, CMV2000
        SCOPED_TRACE(sensorId);
        Open(world.Plug({.sensorId = sensorId}));
        // The camera tells how many areas it has, and the list only points into this vector, which
        // must therefore keep its size as long as the list is used.
        std::vector<VY_AOI_AREA> areas(Ask(vy_AOI, VY_AOI_MULTI_COUNT));
        const VY_AOI_LIST list{uint32_t(areas.size()), areas.data()};
        // Fills the areas with the defaults, which are then set unchanged, so the test needs no
        // valid layout of its own for each sensor.
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_MULTI_DEFAULT, list), 0);
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_MULTI, list), 0);
        const auto before = Ask<VY_RECT>(vy_AOI, VY_AOI_GET);
        width = before.width;
        height = before.height;

        // Not const, because vy_SetAOI takes the addresses of its members.
        VY_RECT area{64, 0, 256, 64};
        EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET, area), VY_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{64, 0}), VY_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(vy_SetAOI(handle, VY_AREA_SET_IMAGE, &area.x, &area.y, &area.width, &area.height),
                  VY_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(vy_SetImageAOI(handle, 64, 0, 256, 64), VY_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(vy_SetImageSize(handle, 256, 64), VY_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(vy_SetImagePos(handle, 64, 0), VY_ERROR_NOT_SUPPORTED);

        EXPECT_EQ(Ask<VY_RECT>(vy_AOI, VY_AOI_GET), before);
        // The refused calls must not have spoiled the capture either: an image of the several
        // areas still has to arrive.
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
        const Memory memory = Allocate(8);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        // The handle becomes 0 as it is closed, so the closed one isn't used again before the next
        // round opens its own camera.
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        camera->Unplug();
    }
}

TEST_P(Area, SeveralAtOnceNeedASensorForIt)
{
    uint32_t areas[5 * 8]{};
    VY_AOI_LIST list{1, reinterpret_cast<VY_AOI_AREA*>(areas)};
    for (uint32_t command : {VY_AOI_SET_MULTI, VY_AOI_CHECK_MULTI, VY_AOI_GET_MULTI, VY_AOI_MULTI_DEFAULT})
        EXPECT_NE(vy_AOI(handle, command, &list, sizeof list), 0) << command;
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_GRID, VY_AOI_GRID{}), VY_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_ROWS, VY_AOI_ROWS{}), VY_ERROR_NOT_SUPPORTED);
    EXPECT_NE(vy_AOI(handle, VY_AOI_RESET_MULTI, nullptr, 0), 0);
    // None of the refused commands may have changed the single area, which still is the whole
    // sensor.
    EXPECT_EQ(Image(), (VY_RECT{0, 0, width, height}));
}

}
