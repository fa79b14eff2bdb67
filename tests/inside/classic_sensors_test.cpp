// What several classic sensors share: image formats, and the board's sequencer.
#include "tests/inside/simulated_camera.h"

namespace {

// The alias below uses this fixture a second time, under another suite name and with its own list
// of sensors.
class ClassicFormats : public SimulatedCameraTest, public testing::WithParamInterface<uint16_t>
{
};

TEST_P(ClassicFormats, ShowTheirPartOfTheSensor)
{
    OpenSensor({.sensorId = GetParam(), .board = sim::Board{0x40}});
    for (const VY_IMAGE_FORMAT& format : ImageFormats()) {
        SCOPED_TRACE(format.caption);
        // Setting a format may change the area as well as binning and subsampling, so all of them
        // are read again afterwards.
        ASSERT_EQ(Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, format.id), 0);
        const VY_RECT area = Area();
        EXPECT_EQ(area.width, int32_t(format.width));
        EXPECT_EQ(area.height, int32_t(format.height));
        const double factor =
            std::max(format.factor, 1.0) * std::max({1, vy_SetBinning(handle, VY_GET_BINNING_X),
                                                     vy_SetSubSampling(handle, VY_GET_BINNING_X)});
        // Only the comparison of the picture is left out; the size has been checked by then.
        if (factor > 6) // the tiles get too small
            continue;
        // Positions of the area count reduced pixels, so they are multiplied by the factor to get
        // places on the sensor.
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = int(area.x * factor),
                                                  .top = int(area.y * factor),
                                                  .factorX = factor,
                                                  .factorY = factor,
                                                  .tolerance = 6}));
    }
}

constexpr uint16_t kEv76c560 = 80, kEv76c570 = 108;
constexpr uint16_t kMt9p001 = 11, kMt9p001Color = 12, kMt9v022 = 18, kMt9j001Color = 63;
INSTANTIATE_TEST_SUITE_P(, ClassicFormats, testing::Values(kMt9p001, kMt9p001Color, kMt9v022, kMt9j001Color));

// ---- The sequencer repeats the register writes by which the library has set the exposure

using SequencedSensor = ClassicFormats;

TEST_P(SequencedSensor, ChangesItsExposureFromImageToImage)
{
    // The sequencer belongs to the board here, which must be given that capability.
    OpenSensor({.sensorId = GetParam(), .board = sim::FastBoard(0x60).With(sim::capability::Sequencer)});
    UseSmallArea();
    // 10 fps leaves 100 ms for each frame, enough for the longer exposure of 40 ms.
    ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
    Prepare();
    // Sets can only be filled between this call and the one that ends editing. The feature is
    // selected before it is enabled, since the enabling call names none.
    ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 1u), 0);
    ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT_FEATURE, uint64_t{VY_SEQUENCED_EXPOSURE}), 0);
    ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_FEATURE, 1u), 0);
    // Each set is selected, given its exposure and its successor, and then stored. Set 0 takes 40
    // ms and set 1 takes 10 ms.
    for (const uint32_t set : {0u, 1u}) {
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT, set), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, set ? 10.0 : 40.0), 0);
        // The successor is 1 - set, so 0 leads to 1 and 1 back to 0, and the images alternate.
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_PATH, VY_PATH{0, 1 - set, 1, 0}), 0);
        ASSERT_EQ(vy_Sequencer(handle, VY_SEQUENCER_STORE, nullptr, 0), 0);
    }
    // Editing ends before the sequencer starts.
    ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 0u), 0);
    ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET, 1u), 0);
    // The first image comes from set 0. The next has 10 of 40 ms, so a quarter of the brightness,
    // if the first isn't saturated.
    const double first = Brightness(150);
    EXPECT_NEAR(Brightness(150), first / 4, 3);
}

// This list differs from that of the formats: two more sensors, and without kMt9j001Color.
INSTANTIATE_TEST_SUITE_P(, SequencedSensor,
                         testing::Values(kEv76c560, kEv76c570, kMt9p001, kMt9p001Color, kMt9v022));

}
