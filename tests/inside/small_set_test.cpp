// What a camera does again with the smaller of the sets in its memory, "/cam/set2", which lacks some values
// that a file has.
#include "tests/eventually.h"
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

namespace {

constexpr uint16_t kImx174 = 538, kImx253 = 578, kCmv2000 = 104, kPython2000 = 556;

// A test sets up the camera, calls Save(), and then brings the camera back in each of the two ways
// to look for the same state. The ways work on the handle and camera of the fixture.
class SmallSet : public SimulatedCameraTest
{
protected:
    void Save() { ASSERT_EQ(vy_SaveParameters(handle, "/cam/set2"), 0); }

    const SettingsFolder settings;
    // By a call, and as each camera does it that opens once the user has chosen the set.
    const std::pair<const char*, std::function<void()>> ways[2]{
        {"loaded",
         [this] {
             // Without the reset, a value that the set lacks would still be there from before, and
             // the test could not tell.
             ASSERT_EQ(vy_ResetToDefault(handle), 0);
             ASSERT_EQ(vy_LoadParameters(handle, "/cam/set2"), 0);
         }},
        {"opened",
         [this] {
             Close();
             uint32_t set = 2;
             // The choice is made without a handle, for the whole library. So it stands before the
             // camera opens and goes back to 0 right after, or later tests would open with the
             // set.
             ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_INITIAL_PARAMETERS, &set, sizeof set), 0);
             Open(*camera);
             set = 0;
             ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_INITIAL_PARAMETERS, &set, sizeof set), 0);
         }},
    };
};

TEST_F(SmallSet, HoldsDepthAndClockOfTheSensor)
{
    const auto useTwelveBits = [&] { return vy_SetColorMode(handle, VY_CM_SENSOR_RAW12); };
    const auto useFastestClock = [&] {
        // Comes before the question for the range, so that the maximum is the one with the wide
        // clock on.
        EXPECT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 1u), 0);
        const auto clocks = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE);
        return vy_SetPixelClock(handle, int32_t(clocks.max));
    };
    const std::pair<uint16_t, std::function<int32_t()>> cases[]{
        {kImx174, useTwelveBits},   {kImx253, useTwelveBits},       {kCmv2000, useTwelveBits},
        {kImx174, useFastestClock}, {kPython2000, useFastestClock},
    };
    for (const auto& [sensorId, prepare] : cases) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        ASSERT_EQ(vy_ResetToDefault(handle), 0); // some gains begin with another value
        ASSERT_EQ(prepare(), 0);
        const auto registers = camera->Registers();
        Save();
        for (const auto& [way, comeBack] : ways) {
            SCOPED_TRACE(way);
            // A failed assertion in a way leaves just that function, so the test has to ask for it
            // here.
            ASSERT_NO_FATAL_FAILURE(comeBack());
            // Each register from before the saving must be there with its value; more registers
            // may have come. Both sides are in order of their addresses, as std::ranges::includes
            // needs.
            EXPECT_TRUE(std::ranges::includes(camera->Registers(), registers));
        }
    }
}

TEST_F(SmallSet, HoldsExposureByWhitePixels)
{
    constexpr double kLongestMs = 5;
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = kImx174}));
    UseSmallArea();
    // Frames of 50 ms leave room for the limit of 5 ms, so the limit is what stops the exposure
    // and not the frame.
    ASSERT_EQ(vy_SetFrameRate(handle, 20, nullptr), 0);
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 1.0), 0);
    const VY_PEAK_WHITE configuration{
        .version = 1, .tolerance = 1, .target = 10, .channel = 7, .exposure_max = kLongestMs};
    ASSERT_EQ(Tell(vy_AutoParameter, VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG, configuration), 0);
    ASSERT_EQ(Tell(vy_AutoParameter, VY_AUTO_PARAMETER_SET_PEAK_WHITE, 1u), 0);
    Save();
    for (const auto& [way, comeBack] : ways) {
        SCOPED_TRACE(way);
        ASSERT_NO_FATAL_FAILURE(comeBack());
        Prepare();
        // The wall is so dark that the control goes up to its limit. Reaching 5 ms from 1 ms shows
        // that the control is on and that its limit came back.
        Show(sim::Wall(1, 1, 1));
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        EXPECT_TRUE(
            Eventually([&] { return std::abs(camera->Programmed()->exposureMs - kLongestMs) < 0.1; }));
        // Ends the live images before the next way resets or closes the camera.
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    }
}

}
