// The image formats of the classic sensors: each shows its part of the sensor in its size.
#include "tests/inside/simulated_camera.h"

#include <span>

namespace {

// The parameter is the sensor's id, so each test body runs once for each id listed in the
// instantiation below.
class ClassicFormats : public SimulatedCameraTest, public testing::WithParamInterface<uint16_t>
{
};

TEST_P(ClassicFormats, ShowTheirPartOfTheSensor)
{
    OpenSensor({.sensorId = GetParam(), .board = sim::Board{0x40}});
    struct
    {
        // The members are initialized in this order. The two lengths and the reserved words take 4
        // + 4 + 16 = 24 bytes ahead of the entries.
        uint32_t entrySize = sizeof(VY_IMAGE_FORMAT), count, reserved[4] = {};
        VY_IMAGE_FORMAT entries[32] = {};
    } list{.count = Ask<uint32_t>(vy_ImageFormat, VY_IMAGE_FORMAT_COUNT)};
    // The size covers the 24 bytes of the header and only the entries in use, not the whole array
    // of 32.
    ASSERT_EQ(vy_ImageFormat(handle, VY_IMAGE_FORMAT_LIST, &list, 24 + list.count * list.entrySize), 0);
    for (const VY_IMAGE_FORMAT& format : std::span(list.entries, list.count)) {
        SCOPED_TRACE(format.caption);
        ASSERT_EQ(Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, format.id), 0);
        const VY_RECT area = Area();
        EXPECT_EQ(area.width, int32_t(format.width));
        EXPECT_EQ(area.height, int32_t(format.height));
        // Query codes given to the setters return the present factor; the 1 covers modes that are
        // off. A format factor of 1.5 with subsampling by 2 gives 3, so an area at x = 100 should
        // begin at sensor column 300.
        const double factor =
            std::max(format.factor, 1.0) * std::max({1, vy_SetBinning(handle, VY_GET_BINNING_X),
                                                     vy_SetSubSampling(handle, VY_GET_BINNING_X)});
        if (factor > 6) // the tiles get too small
            continue;
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = int(area.x * factor),
                                                  .top = int(area.y * factor),
                                                  .factorX = factor,
                                                  .factorY = factor,
                                                  .tolerance = 6}));
    }
}

constexpr uint16_t kMt9p001 = 11, kMt9p001Color = 12, kMt9v022 = 18, kMt9j001Color = 63;
INSTANTIATE_TEST_SUITE_P(, ClassicFormats, testing::Values(kMt9p001, kMt9p001Color, kMt9v022, kMt9j001Color));

}
