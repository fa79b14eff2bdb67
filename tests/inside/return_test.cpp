// What a camera does when its cable was out, as images, registers and the camera's own answers show it.
#include "tests/inside/camera_family.h"
#include "tests/settings_folder.h"

#include <array>

namespace {

constexpr int kLongMs = 30000;

// Adds a choice of the port to the fixture's Replug: the port is kept in m_port, and PutCableBack
// uses it when the camera returns.
class Return : public CameraFamilyTest
{
protected:
    using CameraFamilyTest::Replug;
    // The using above is needed because this overload would hide the one without a port. The port
    // stays chosen, so a later plain Replug() uses it as well.
    void Replug(sim::UsbPort port)
    {
        m_port = port;
        CameraFamilyTest::Replug();
    }
    void PutCableBack() override { m_port ? camera->Replug(*m_port) : camera->Replug(); }

private:
    std::optional<sim::UsbPort> m_port;
};

// ---- Another port

TEST_F(Return, AtAnotherPortOffersAndKeepsWhatThatCarries)
{
    // A sensor of each family whose clocks depend on the link.
    for (const uint16_t id : {538, 570, 566, 564, 572, 104, 105}) {
        // Opens a new camera for each board. The fast one is opened last, so it's the camera that
        // the rest of the round works with.
        const auto clocksAt = [&](const sim::Board& board) {
            Use(id, board);
            return Clocks();
        };
        const Words slow = clocksAt(sim::SlowBoard(0x60)), fast = clocksAt(sim::FastBoard(0x60));
        // The last clock is the highest. If both links carried the same, the round would prove
        // nothing.
        ASSERT_LT(slow.back(), fast.back());
        UseSmallArea();
        // A clock beyond what the slow port carries, so that the return there has to lower it.
        ASSERT_EQ(SetClock(fast.back()), 0);

        RegisteredEvent changed(handle, VY_EV_LINK_CHANGED);
        ASSERT_NO_FATAL_FAILURE(Replug(sim::UsbPort::Slow));
        EXPECT_EQ(changed.Take(kLongMs), 1u);
        EXPECT_EQ(Clocks(), slow);
        EXPECT_LE(Clock(), slow.back());
        EXPECT_TRUE(Take(sim::Tiles));

        // A second return at the slow port is no change, so no event may come; 20 ms are given to
        // one that would be wrong.
        ASSERT_NO_FATAL_FAILURE(Replug(sim::UsbPort::Slow));
        EXPECT_EQ(changed.Take(20), 0u) << "it is the same port";
        ASSERT_NO_FATAL_FAILURE(Replug(sim::UsbPort::Fast));
        EXPECT_EQ(changed.Take(kLongMs), 1u);
        EXPECT_EQ(Clocks(), fast);
        EXPECT_TRUE(Take(sim::Tiles));
    }
}

// ---- Flash

// It follows a new exposure, but not the one that comes back.
TEST_F(Return, AndFilesKeepFlashTimesThatWereSetAfterTheExposure)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "flash.ini";
    for (const uint16_t id : {45, 551}) {
        SCOPED_TRACE(id);
        OpenSensor({.sensorId = id});
        UseSmallArea();
        // With the automatic on, an exposure sets the flash times. The explicit times come after
        // it, so that a return which sets the exposure last would overwrite them.
        ASSERT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_AUTO, 1u), 0);
        ASSERT_EQ(vy_SetFlashDelay(handle, 300, 2000), 0);
        const auto expectTimes = [&] {
            const auto times = Ask<VY_PAIR>(vy_IO, VY_IO_GET_FLASH);
            EXPECT_EQ(times.x, 300);
            EXPECT_EQ(times.y, 2000);
        };
        ASSERT_NO_FATAL_FAILURE(Replug());
        expectTimes();
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        // Takes the times away first, so that they can come from the file alone.
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        expectTimes();
        // A new exposure must still change the duration, which shows that the automatic itself has
        // come back and not just the numbers.
        ASSERT_EQ(Expose(5), 0);
        EXPECT_NE(Ask<VY_PAIR>(vy_IO, VY_IO_GET_FLASH).y, 2000);
    }
}

// ---- A lost request on the way back

TEST_F(Return, KeepsTheOtherShutterModeWhicheverRequestGetsLost)
{
    OpenSensor({.sensorId = 566});
    UseSmallArea();
    ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SHUTTER_MODE, 1), 0);
    camera->ForgetRequests();
    ASSERT_NO_FATAL_FAILURE(Replug());
    const auto requests = uint32_t(camera->Requests().size());
    // Loses requests from the second half of the return, about 20 of them: with 400 requests these
    // are 200, 210 and so on up to 390. The first failure ends the loop.
    for (uint32_t request = requests / 2; request < requests && !HasFailure(); request += requests / 40) {
        SCOPED_TRACE(request);
        camera->FailRequest(request);
        ASSERT_NO_FATAL_FAILURE(Replug());
        // Lets requests through again before the mode is asked for, or the question itself could
        // get lost.
        camera->FailRequest(0);
        EXPECT_EQ(Feature(VY_DEVICE_FEATURE_GET_SHUTTER_MODE), 1u);
    }
}

// ---- Areas

TEST_F(Return, AutomaticFunctionsLookAtTheSameAreas)
{
    constexpr uint32_t kAreas[][2]{{VY_AOI_SET_BRIGHTNESS, VY_AOI_GET_BRIGHTNESS},
                                   {VY_AOI_SET_WB, VY_AOI_GET_WB}};
    for (const uint16_t id : {8, 551, 129}) {
        SCOPED_TRACE(id);
        OpenSensor({.sensorId = id});
        // Two different rectangles, so that a mix-up of the two functions would show. Both lie
        // within the image of 320 x 240 that is set first: the second reaches to 96 + 128 = 224
        // and 64 + 96 = 160.
        std::array<VY_RECT, 2> chosen{{{160, 80, 64, 32}, {96, 64, 128, 96}}};
        ASSERT_EQ(SetArea({64, 48, 320, 240}), 0);
        for (size_t i = 0; i < chosen.size(); ++i)
            ASSERT_EQ(Tell(vy_AOI, kAreas[i][0], chosen[i]), 0);
        ASSERT_NO_FATAL_FAILURE(Replug());
        for (size_t i = 0; i < chosen.size(); ++i) {
            const auto now = Ask<VY_RECT>(vy_AOI, kAreas[i][1]);
            EXPECT_EQ(std::memcmp(&now, &chosen[i], sizeof now), 0) << i;
        }
    }
}

TEST_F(Return, AutomaticFunctionsLookAtTheWholeImageAgainAlsoAfterASecondAttempt)
{
    OpenSensor({.sensorId = 551});
    const VY_RECT area{0, 0, 320, 240};
    ASSERT_EQ(SetArea(area), 0);
    camera->ForgetRequests();
    camera->FailRequest(70); // while the sensor starts
    ASSERT_NO_FATAL_FAILURE(Replug());
    // Makes sure that the start got as far as the request that was to fail; with fewer the test
    // would have seen an undisturbed return.
    ASSERT_GT(camera->Requests().size(), 70u);
    for (const uint32_t command : {VY_AOI_GET_BRIGHTNESS, VY_AOI_GET_WB}) {
        const auto now = Ask<VY_RECT>(vy_AOI, command);
        EXPECT_EQ(std::memcmp(&now, &area, sizeof now), 0) << now.width << " x " << now.height;
    }
}

TEST_F(Return, WhileMergingLeavesTheFrameRateThatComesBackAtItsEnd)
{
    for (const uint16_t id : {550, 554, 556, 104, 80, 108}) // IMX, PYTHON, CMOSIS, e2v
        for (const bool unplugs : {false, true}) {
            // Each round opens the camera anew. The one without unplugging shows that merging
            // alone leaves the rate, so a failure of the other is due to the return.
            Use(id, sim::FastBoard(0x60));
            const VY_RECT area{0, 0, 256, 512};
            ASSERT_EQ(SetArea(area), 0);
            const double rate = SetRate(10);
            ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
            if (unplugs)
                ASSERT_NO_FATAL_FAILURE(Replug());
            ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
            ASSERT_EQ(SetArea(area), 0); // of CMOSIS cameras all is shown
            // VY_GET_FRAME_RATE asks for the rate without setting one. The chip is looked at too:
            // at 10 frames a second its period must be 100 ms, give or take 1.
            EXPECT_NEAR(SetRate(VY_GET_FRAME_RATE), rate, 0.01) << unplugs;
            EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / rate, 1) << unplugs;
        }
}

TEST_F(Return, AndFilesKeepTwoBandsOfLineScan)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "bands.ini";
    for (const uint16_t id : {538, 560}) {
        Use(id, sim::FastBoard(0x60));
        ASSERT_EQ(SetArea({64, 0, 256, 64}), 0);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE, 2), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 94), 0);
        ASSERT_EQ(Feature(VY_DEVICE_FEATURE_SET_SECOND_POS, 700), 0);
        // The image has 64 rows: the upper 32 all show sensor row 95, the lower 32 all show row
        // 700. From(64) matches the left edge of the area set above.
        const auto showsBands = [&] { return Shows(From(64), [](int y) { return y < 32 ? 95 : 700; }); };
        ASSERT_TRUE(showsBands());
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_TRUE(showsBands());

        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_TRUE(showsBands());
    }
}

}
