// Which lists of areas a sensor can read as a grid.
#include "camera/window_grid.h"

#include "base/errors.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using namespace camera;

// At most two separate ranges fit on each axis, so a grid here has up to 2 x 2 areas. The cases
// below rest on these numbers: a start or size counts as outside when it is off its step, under
// the minimum or past the sensor.
constexpr GridLimits kLimits{
    .bands = 2,
    .columns = {.sensorSize = 1000, .minSize = 8, .minImageSize = 32, .sizeStep = 8},
    .rows = {.sensorSize = 600, .minSize = 4, .minImageSize = 4, .sizeStep = 2, .startStep = 2},
};

constexpr uint32_t kUsed = VY_AOI_AREA_USED;
constexpr uint32_t kTaken = kUsed | VY_AOI_AREA_ACCEPTED;
constexpr uint32_t kAdded = VY_AOI_AREA_ADDED | VY_AOI_AREA_ACCEPTED;
constexpr uint32_t kOverlaps = kUsed | VY_AOI_AREA_OVERLAPS;
constexpr uint32_t kOutside = kUsed | VY_AOI_AREA_OUTSIDE;
constexpr uint32_t kFree = VY_AOI_AREA_FREE;

TEST(WindowGrid, EachAreaIsToldWhatIsWrongWithIt)
{
    // Worked numbers: rows 0 to 4 and 4 to 12 touch but do not overlap, whereas 2 to 6 and 0 to 4
    // do. A start of 598 plus 4 rows ends at 602, past 600. 16 + 0xFFFFFFF8 comes to 8 in 32 bits,
    // which would look as if it were inside. Widths 8 and 16 add up to 24, less than the 32 that
    // an image needs.
    const struct
    {
        const char* name;
        std::vector<VY_AOI_AREA> areas;
        std::vector<uint32_t> statuses;
        // Cases that leave this out are lists that must be refused.
        bool valid = false;
    } cases[]{
        {"one column", {{8, 0, 32, 4, kUsed}, {8, 4, 32, 8, kUsed}}, {kTaken, kTaken}, true},
        {"unused and empty",
         {{0, 0, 32, 4, kUsed}, {0, 0, 32, 4, 0}, {8, 8, 0, 4, kUsed}},
         {kTaken, kFree, kFree},
         true},
        {"nothing", {{0, 0, 32, 4, 0}}, {kFree}},
        {"the same twice", {{8, 0, 32, 4, kUsed}, {8, 0, 32, 4, kUsed}}, {kOverlaps, kOverlaps}},
        {"two widths", {{8, 0, 32, 4, kUsed}, {8, 40, 40, 4, kUsed}}, {kOverlaps, kOverlaps}},
        {"rows partly shared", {{0, 2, 32, 4, kUsed}, {80, 0, 32, 4, kUsed}}, {kOverlaps, kOverlaps}},
        {"a row too many",
         {{0, 40, 32, 4, kUsed}, {0, 0, 32, 4, kUsed}, {0, 20, 32, 4, kUsed}},
         {kOutside, kTaken, kTaken}},
        {"over the edge", {{0, 598, 32, 4, kUsed}}, {kOutside}},
        {"an end that wraps", {{16, 0, 0xFFFFFFF8, 4, kUsed}}, {kOutside}},
        {"too low", {{0, 0, 32, 2, kUsed}, {0, 8, 32, 4, kUsed}}, {kOutside, kTaken}},
        {"width off the step", {{0, 0, 36, 4, kUsed}}, {kOutside}},
        {"start off the step", {{0, 1, 32, 4, kUsed}}, {kOutside}},
        {"image too narrow", {{0, 0, 8, 4, kUsed}, {80, 0, 16, 4, kUsed}}, {kOutside, kOutside}},
    };
    // Taken by value, because the check writes the statuses into the areas and the cases are
    // const.
    for (auto [name, areas, statuses, valid] : cases) {
        SCOPED_TRACE(name);
        EXPECT_EQ(CheckAndCompleteGrid(areas, kLimits), valid);
        for (size_t i = 0; i < areas.size(); ++i)
            EXPECT_EQ(areas[i].status, statuses[i]) << i;
    }
}

TEST(WindowGrid, AreasOnADiagonalGetTheCrossingsThatTheSensorReadsWithThem)
{
    // The columns are 8 (32 wide) and 400 (16 wide), the rows 20 (10 high) and 300 (4 high). Two
    // of the four crossings are missing, and they go into the first free entries, wherever those
    // stand.
    std::vector<VY_AOI_AREA> areas{{400, 20, 16, 10, kUsed}, {}, {8, 300, 32, 4, kUsed}, {}, {}};
    ASSERT_TRUE(CheckAndCompleteGrid(areas, kLimits));

    const auto words = [](const VY_AOI_AREA& a) {
        return std::vector{a.x, a.y, a.width, a.height, a.status};
    };
    EXPECT_EQ(words(areas[1]), (std::vector<uint32_t>{8, 20, 32, 10, kAdded}));
    EXPECT_EQ(words(areas[3]), (std::vector<uint32_t>{400, 300, 16, 4, kAdded}));
    EXPECT_EQ(areas[4].status, kFree);
    // Gaps between the areas do not count: 32 + 16 columns and 10 + 4 rows.
    EXPECT_EQ(GridOf(areas, kLimits).Width(), 48u);
    EXPECT_EQ(GridOf(areas, kLimits).Height(), 14u);
}

TEST(WindowGrid, TheExampleIsAcceptedAndNeedsRoomForFour)
{
    std::vector<VY_AOI_AREA> areas(5);
    FillDefaultGrid(areas, 1000, 600, 16, 2);
    EXPECT_EQ(areas[1].x, 3 * 192u);
    EXPECT_TRUE(CheckAndCompleteGrid(areas, kLimits));
    // Three entries are too few for the example, which is refused instead of being cut short.
    EXPECT_EQ(Guarded([&] { FillDefaultGrid(std::span(areas).first(3), 1000, 600, 16, 2); }), kNotSupported);

    // The list's own count decides: it says four, so five are refused although the vector behind
    // it holds that many.
    const VY_AOI_LIST list{4, areas.data()};
    EXPECT_EQ(Guarded([&] { AreasOf(&list, 5); }), kInvalidParameter);
}

}
