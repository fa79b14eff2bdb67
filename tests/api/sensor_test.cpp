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
    const sim::CameraOptions options{.sensorId = model.sensorId, .fastLink = model.fastLink};
    sim::Camera& plugged = model.gige ? world.PlugGigE(options) : world.Plug(options);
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

}
