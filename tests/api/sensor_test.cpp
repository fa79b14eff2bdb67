// The sensor of an open camera, as applications set and ask it.
#include "tests/api/camera_fixture.h"

#include <gtest/gtest.h>

namespace {

struct Model
{
    const char* name;
    uint16_t sensorId;
    bool gige;
    bool fastLink = false;
};

struct SensorStart : CameraTest, testing::WithParamInterface<Model>
{
};

TEST_P(SensorStart, OpensTwice)
{
    const Model& model = GetParam();
    // The fast link goes to either kind of plug, so the table alone decides which camera a name
    // stands for.
    const sim::CameraOptions options{.sensorId = model.sensorId, .fastLink = model.fastLink};
    sim::Camera& plugged = model.gige ? world.PlugGigE(options) : world.Plug(options);
    // The second round shows that closing leaves the camera in a state from which it opens again.
    for (int i = 0; i < 2; ++i) {
        Open(plugged);
        EXPECT_EQ(width, model.sensorId == 7 ? 1600 : 1936);
        EXPECT_EQ(vy_ExitCamera(handle), 0);
        handle = 0;
    }
}

INSTANTIATE_TEST_SUITE_P(Models, SensorStart,
                         testing::Values(Model{"Mt9d001", 7, false}, Model{"Mt9d001Gige", 7, true},
                                         Model{"Imx249", 550, false}, Model{"Imx249Color", 551, false},
                                         Model{"Imx249Gige", 551, true},
                                         Model{"Imx249Fast", 551, false, true}),
                         [](const auto& info) { return info.param.name; });

// 1924 periods of the pixel clock make a row of the MT9D001, 1235 rows its shortest frame.
TEST_F(CameraTest, TimingOfTheMt9d001FollowsFromItsRows)
{
    Open(world.Plug({.sensorId = 7}));
    // The type of the value sets the size that the library is told, so 0u and 0.0 aren't
    // interchangeable. The same variable carries the request in and the answer out.
    const auto ask = [&]<class T>(auto function, uint32_t command, T value) {
        EXPECT_EQ(function(handle, command, &value, sizeof value), 0) << command;
        return value;
    };
    EXPECT_EQ(ask(vy_PixelClock, VY_PIXEL_CLOCK_GET, 0u), 21u);
    EXPECT_EQ(ask(vy_PixelClock, VY_PIXEL_CLOCK_SET, 40u), 40u);
    // 40 MHz is 40e3 periods per ms, so a row takes 0.0481 ms.
    const double row = 1924 / 40e3; // ms
    double fps = 0;
    // 100 fps is out of reach: 1235 rows take 59.4035 ms, which allows about 16.83 fps.
    EXPECT_EQ(vy_SetFrameRate(handle, 100, &fps), 0);
    EXPECT_NEAR(fps, 1000 / (1235 * row), 1e-6);
    // 10 ms are 207.9 rows. The exposure is cut to whole rows, not rounded: 207 rows or 9.9567 ms.
    EXPECT_DOUBLE_EQ(ask(vy_Exposure, VY_EXPOSURE_SET, 10.0), 207 * row);
    EXPECT_DOUBLE_EQ(ask(vy_Exposure, VY_EXPOSURE_GET, 0.0), 207 * row);
    EXPECT_DOUBLE_EQ(ask(vy_Exposure, VY_EXPOSURE_MAX, 0.0), 1232 * row);
}

}
