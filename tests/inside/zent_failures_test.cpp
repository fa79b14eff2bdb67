// Each function of the Zent SDK fails once while cameras are listed, opened and closed.
#include "drivers/sim/sim.h"
#include "drivers/zent_sdk/simulation.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

int32_t OpenAndClose()
{
    uint32_t camera = VY_BY_DEVICE | 2001;
    const int32_t code = vy_InitCamera(&camera, 0);
    if (code == 0)
        vy_ExitCamera(camera);
    return code;
}

void ListAndOpen()
{
    int32_t cameras = 0;
    vy_GetNumberOfCameras(&cameras);
    OpenAndClose();
}

TEST(ZentFailures, LeaveNothingBehind)
{
    const platform::TimeLapse noWaiting;
    const sim::World world;
    zent_sim::World sdk;
    sdk.Plug({.transport = zent_sim::Transport::GigE, .width = 64, .height = 64});
    uint32_t on = 1;
    ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_ZENT_ONCE, &on, sizeof on), 0);

    ListAndOpen();
    sdk.ForgetCalls();
    ListAndOpen();
    for (const auto& [function, count] : sdk.Calls()) {
        for (const uint64_t after : {uint64_t{0}, count / 2}) {
            SCOPED_TRACE(function + " after " + std::to_string(after) + " calls");
            sdk.Fail(function, {.after = static_cast<uint32_t>(after)});
            ListAndOpen();
            sdk.StopFailing();
            ASSERT_EQ(sdk.Leftovers(), std::vector<std::string>());
        }
    }
    EXPECT_EQ(OpenAndClose(), 0);
}

}
