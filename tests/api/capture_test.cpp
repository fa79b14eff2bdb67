// Images from simulated cameras into the application's memory.
#include "tests/api/camera_fixture.h"

#include <gtest/gtest.h>

namespace {

struct Format
{
    const char* name;
    uint16_t sensorId;
    bool gige;
    int32_t colorMode, bits;
    bool fastLink = false;
};

struct WholeImage : CameraTest, testing::WithParamInterface<Format>
{
};

TEST_P(WholeImage, HasEveryPixelTwiceInARow)
{
    const Format& format = GetParam();
    const sim::CameraOptions options{.sensorId = format.sensorId, .fastLink = format.fastLink};
    Open(format.gige ? world.PlugGigE(options) : world.Plug(options));
    camera->Pattern(sim::Ramp);
    ASSERT_EQ(vy_SetColorMode(handle, format.colorMode), 0);
    const Memory memory = Allocate(format.bits);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    for (int image = 0; image < 2; ++image) {
        memory.Fill(0xEE);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0) << image;
        EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "") << image;
    }
}

INSTANTIATE_TEST_SUITE_P(Capture, WholeImage,
                         testing::Values(Format{"Imx249Mono8", 550, false, VY_CM_MONO8, 8},
                                         Format{"Imx249Mono10", 550, false, VY_CM_MONO10, 10},
                                         Format{"Imx249Mono12", 550, false, VY_CM_MONO12, 12},
                                         Format{"Imx249FastLink", 550, false, VY_CM_MONO8, 8, true},
                                         Format{"Mt9d001Mono8", 7, false, VY_CM_MONO8, 8},
                                         Format{"Mt9d001Gige8", 7, true, VY_CM_MONO8, 8}),
                         [](const auto& info) { return info.param.name; });

}
