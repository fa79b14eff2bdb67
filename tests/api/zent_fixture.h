// A simulated camera of the Zent SDK, opened as applications do it.
#pragma once

#include "drivers/zent_sdk/simulation.h"
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"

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

    // The cable was out for a moment.
    void Replug()
    {
        RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
        zent->Unplug();
        ASSERT_EQ(removed.Take(30'000), 1U);
        zent->Replug();
        ASSERT_EQ(again.Take(30'000), 1U);
    }

    // An image of the present area, in memory for the present colour mode; 0: it came.
    int32_t TakeImage()
    {
        const auto area = Ask<VY_RECT>(vy_AOI, VY_AOI_GET);
        width = area.width;
        height = area.height;
        const Memory memory = Allocate(vy_SetColorMode(handle, VY_GET_BITS_PER_PIXEL));
        EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        const int32_t code = vy_FreezeVideo(handle, VY_WAIT);
        EXPECT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), 0);
        return code;
    }

    void TearDown() override
    {
        CameraTest::TearDown();
        EXPECT_EQ(sdk.Leftovers(), std::vector<std::string>());
    }

    zent_sim::World sdk;
    zent_sim::Camera* zent = nullptr;
};
