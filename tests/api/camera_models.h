// For tests that run with each sensor on each bus.
#pragma once

#include "tests/api/camera_fixture.h"

// Opens each of two sensors on both buses before a test body runs. Tests written with TEST_P on
// EachCameraTest run once they are instantiated with kCameraModels.
struct CameraModel
{
    const char* name;
    uint16_t sensorId;
    bool gige;

    // Lets GoogleTest print a model by name.
    friend std::ostream& operator<<(std::ostream& out, const CameraModel& model) { return out << model.name; }
};

inline constexpr CameraModel kCameraModels[] = {
    {"Mt9d001", 7, false}, {"Mt9d001Gige", 7, true}, {"Imx249", 550, false}, {"Imx249Gige", 550, true}};

struct EachCameraTest : CameraTest, testing::WithParamInterface<CameraModel>
{
    void SetUp() override
    {
        const sim::CameraOptions options{.sensorId = GetParam().sensorId};
        Open(GetParam().gige ? world.PlugGigE(options) : world.Plug(options));
    }
};
