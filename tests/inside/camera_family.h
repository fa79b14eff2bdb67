// What the tests of sensor families share: short ways to the settings that nearly all of them change.
#pragma once

#include "devicedriver/requests.h"
#include "tests/inside/simulated_camera.h"

#include <optional>
#include <string>
#include <vector>

using Words = std::vector<uint32_t>;

class CameraFamilyTest : public SimulatedCameraTest
{
protected:
    void Use(uint16_t id, const sim::Board& board)
    {
        // GoogleTest keeps traces on a stack and a trace that ends pops the newest, so the old one
        // goes before the new one is pushed. For the same reason Use should not be called under a
        // local SCOPED_TRACE, whose end would remove this trace instead of its own.
        m_trace.reset();
        m_trace.emplace(__FILE__, __LINE__,
                        "sensor " + std::to_string(id) + ", board " + std::to_string(board.type));
        OpenSensor({.sensorId = id, .board = board});
    }

    // After being without power.
    void Reopen()
    {
        Close();
        camera->Replug();
        Open(*camera);
    }

    // With a value, the result is the return code of the call; the overload without one returns
    // the answer itself.
    int32_t Feature(uint32_t command, uint32_t value) { return Tell(vy_DeviceFeature, command, value); }
    uint32_t Feature(uint32_t command) { return Ask<uint32_t>(vy_DeviceFeature, command); }
    int32_t SetArea(VY_RECT area) { return Tell(vy_AOI, VY_AOI_SET, area); }
    int32_t SetClock(uint32_t clock) { return Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock); }
    int32_t Expose(double ms) { return Tell(vy_Exposure, VY_EXPOSURE_SET, ms); }
    int32_t SetGain(int32_t gain) { return vy_SetHardwareGain(handle, gain, VY_KEEP, VY_KEEP, VY_KEEP); }
    uint32_t Clock() { return Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET); }

    // The parameter is both the wish and the place for the answer, so callers get the rate that
    // the call wrote back, not necessarily the one they asked for.
    double SetRate(double fps)
    {
        EXPECT_EQ(vy_SetFrameRate(handle, fps, &fps), 0);
        return fps;
    }

    Words Clocks()
    {
        Words clocks(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_COUNT));
        // The size is in bytes, four for each clock: ten clocks make 40.
        EXPECT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_LIST, clocks.data(), clocks.size() * 4), 0);
        return clocks;
    }

    int32_t SetAreas(std::vector<VY_AOI_AREA> areas)
    {
        // The list gets exactly as many entries as the camera names: missing ones are
        // value-initialized, and surplus ones are dropped without an error.
        areas.resize(Ask<uint32_t>(vy_AOI, VY_AOI_MULTI_COUNT));
        return Tell(vy_AOI, VY_AOI_SET_MULTI, VY_AOI_LIST{uint32_t(areas.size()), areas.data()});
    }

    void SleepAndWake()
    {
        ASSERT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY, 1), 0);
        ASSERT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY, 0), 0);
    }

    // The bit of the board that lets the trigger's level control the exposure also comes back after a replug.
    void ExpectLevelTriggerUntilAReset(uint32_t bit)
    {
        // The bit is visible only in the capture configuration, so a capture is started and
        // stopped at once, without waiting for an image. An ASSERT that fails in here leaves only
        // the lambda, not the test.
        const auto expect = [&](bool on) {
            EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER), uint32_t{on});
            Prepare();
            ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
            ASSERT_EQ(vy_StopLiveVideo(handle, VY_STOP_NOW), 0);
            const auto sent = LastSent<CaptureConfigRecord>(request::CaptureConfiguration);
            EXPECT_EQ(sent.aoiMode & bit, on ? bit : 0);
        };
        UseSmallArea();
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER, 1), 0);
        EXPECT_NE(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0) << "has no level";
        Replug();
        expect(true);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        expect(false);
    }

    // Fills sets of the sequencer, which take turns from image to image, and starts it.
    void Sequence(std::initializer_list<uint64_t> features, uint32_t sets, auto choose)
    {
        // Features and sets are filled between switching the edit mode on and off; only then is
        // the sequencer started.
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 1u), 0);
        for (const uint64_t feature : features) {
            ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT_FEATURE, feature), 0);
            ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_FEATURE, 1u), 0);
        }
        for (uint32_t n = 0; n < sets; ++n) {
            ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SELECT, n), 0);
            // Runs between selecting the set and storing it, so that what the caller changes here
            // belongs to set n.
            choose(n);
            // The last set leads back to the first: three sets run 0, 1, 2, 0. A single set
            // follows itself.
            const VY_PATH path{.path = 0, .next = (n + 1) % sets, .source = 1, .activation = 0};
            ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_PATH, path), 0);
            ASSERT_EQ(vy_Sequencer(handle, VY_SEQUENCER_STORE, nullptr, 0), 0);
        }
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET_EDIT, 0u), 0);
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET, 1u), 0);
    }

    // Every pixel of the image shows the place of the sensor that the two functions name.
    testing::AssertionResult Shows(auto columnOf, auto rowOf)
    {
        // Raw values are compared exactly, so no color conversion may come between the sensor and
        // the test. The first wrong pixel ends the search.
        const Picture picture = Take(sim::Tiles, VY_CM_SENSOR_RAW8);
        for (int y = 0; y < picture.height; ++y)
            for (int x = 0; x < picture.width; ++x)
                if (picture.At(x, y) != sim::TileValue(columnOf(x), rowOf(y)))
                    return testing::AssertionFailure() << "at " << x << ", " << y;
        // The shift binds tighter than the conditional, so the text belongs to the failure alone.
        return picture ? testing::AssertionSuccess() : testing::AssertionFailure() << "no image";
    }

    // Makes a function for Shows: From(10) maps pixel 0 to place 10 and pixel 1 to place 11.
    static auto From(int first)
    {
        return [first](int n) { return first + n; };
    }

private:
    // A member, so that failures in the test's body still name the sensor and board after Use has
    // returned.
    std::optional<testing::ScopedTrace> m_trace;
};
