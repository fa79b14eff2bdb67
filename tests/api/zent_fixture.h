// A simulated camera of the Zent SDK, opened as applications do it.
#pragma once

#include "drivers/zent_sdk/simulation.h"
#include "tests/api/camera_fixture.h"

#include <vector>

class OpenZentCamera : public CameraTest
{
protected:
    void SetUp() override
    {
        uint32_t on = 1;
        ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_ZENT_ONCE, &on, sizeof on), 0);
        Plug();
    }

    virtual void Plug() { Open({}); }

    void Open(const zent_sim::CameraOptions& options)
    {
        zent = &sdk.Plug(options);
        OpenFirst();
    }

    void Close()
    {
        ASSERT_EQ(vy_ExitCamera(handle), 0);
        handle = 0;
    }

    void TearDown() override
    {
        CameraTest::TearDown();
        EXPECT_EQ(sdk.Leftovers(), std::vector<std::string>());
    }

    zent_sim::World sdk;
    zent_sim::Camera* zent = nullptr;
};
