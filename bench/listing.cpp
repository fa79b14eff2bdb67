// What it costs to ask for cameras while nobody has one open: each question opens all drivers and closes
// them.
#include "bench/color_camera.h"
#include "drivers/zent_sdk/simulation.h"

#include <algorithm>

namespace {

using namespace bench;

// Each of the 300 calls is timed alone, and the fastest counts.
double MillisecondsToCount(uint32_t useSdk, int32_t expected)
{
    constexpr int kCount = 300;
    Must(vy_Configuration(VY_CONFIGURATION_SET_ZENT_ONCE, &useSdk, sizeof useSdk));
    double best = 1;
    for (int i = 0; i < kCount; ++i)
        best = std::min(best, SecondsEach(1, [&](int) {
                            int32_t cameras = 0;
                            Must(vy_GetNumberOfCameras(&cameras));
                            // A wrong count makes this true, thus 1, and ends the program: the
                            // time of a listing that overlooks a camera says nothing.
                            Must(cameras != expected);
                        }));
    return 1e3 * best;
}

}

int main()
{
    constexpr double kMost = 5;
    sim::World world;
    zent_sim::World sdk;
    world.Plug();
    sdk.PlugAll("color:gige,mono");
    // The time without the SDK is taken first. One camera is plugged into world and two into sdk,
    // so 1 and then 3 are expected.
    const double without = MillisecondsToCount(0, 1), with = MillisecondsToCount(1, 3);
    std::printf("vy_GetNumberOfCameras: %.3f ms, with cameras of the Zent SDK %.3f ms (aim: below %.0f ms)\n",
                without, with, kMost);
    return with < kMost ? 0 : 1;
}
