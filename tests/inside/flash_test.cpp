// When a camera's flash begins and ends, whatever moves the exposure afterwards.
#include "tests/inside/camera_family.h"

#include <functional>

namespace {

constexpr uint16_t kImx249 = 550, kPython1300 = 542, kImx290 = 564;
constexpr uint16_t kMt9m001 = 60, kMt9p001 = 72, kMt9v022 = 18, kEv76c560 = 80, kEv76c570 = 108,
                   kIcx415 = 146;

struct Flash : CameraFamilyTest
{
    int32_t SetFlash(VY_PAIR times) { return Tell(vy_IO, VY_IO_SET_FLASH, times); }

    // Reads what was last sent to the camera and not what the library remembers, so a change that
    // was computed but not sent is noticed.
    CaptureIoBlock Sent() const { return LastSent<CaptureIoBlock>(request::IoBlock); }

    // us from the start of the frame
    int64_t Begin() const
    {
        const CaptureIoBlock sent = Sent();
        // A delay before the exposure is negative but travels as an unsigned number, so it gets
        // its sign back first. The sum has 64 bits so that it can't overflow.
        return int64_t{static_cast<int32_t>(sent.flashDelay)} + sent.flashPeriod;
    }

    // These sensors end their exposure with the frame.
    double ExposureBegin()
    {
        // Length of a frame less the exposure, in us: 20 frames a second and 5 ms give 50000 -
        // 5000 = 45000. Holds only while no trigger starts the frames.
        return 1e6 / SetRate(VY_GET_FRAME_RATE) - 1000 * Ask<double>(vy_Exposure, VY_EXPOSURE_GET);
    }
};

TEST_F(Flash, StaysInTheExposure)
{
    for (const uint16_t sensorId : {kImx249, kPython1300}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        SetRate(20);
        ASSERT_EQ(Expose(40), 0);
        ASSERT_EQ(SetFlash({100, 500}), 0);
        // Made one after the other on the same camera, each on top of the last. SetRate returns
        // the rate it reached, so that is turned into 0 for success like the others.
        const std::pair<const char*, std::function<int32_t()>> changes[]{
            {"exposure", [&] { return Expose(5); }},
            {"frame rate", [&] { return SetRate(10) > 0 ? 0 : -1; }},
            {"pixel clock", [&] { return SetClock(Clocks().front()); }},
        };
        for (const auto& [name, change] : changes) {
            SCOPED_TRACE(name);
            ASSERT_EQ(change(), 0);
            // The begin is worked out anew after each change, because the exposure itself has
            // moved; the flash has to keep its 100 us from there.
            EXPECT_NEAR(Begin(), ExposureBegin() + 100, 2000);
            EXPECT_EQ(Sent().flashDuration, 500u);
        }
    }
}

TEST_F(Flash, BeginsAlikeWhicheverFunctionSetsIt)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = kImx249}));
    SetRate(20);
    ASSERT_EQ(Expose(5), 0);
    uint32_t delay = 0, duration = 0;
    ASSERT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
    const VY_PAIR times{int32_t(delay), int32_t(duration)};
    const std::pair<const char*, std::function<int32_t()>> ways[]{
        {"vy_IO", [&] { return SetFlash(times); }},
        {"vy_SetFlashDelay", [&] { return vy_SetFlashDelay(handle, times.x, times.y); }},
        {"global flash", [&] { return vy_IO(handle, VY_IO_USE_GLOBAL_FLASH, nullptr, 0); }},
    };
    for (const auto& [name, set] : ways) {
        // Takes away the times of the way before, so that a way that does nothing can't pass with
        // them.
        ASSERT_EQ(vy_SetFlashDelay(handle, 0, 0), 0);
        ASSERT_EQ(set(), 0);
        EXPECT_NEAR(Begin(), ExposureBegin() + delay, 2000) << name;
        EXPECT_EQ(Sent().flashDuration, duration) << name;
    }
}

TEST_F(Flash, StaysInALongExposureThatComesLessOften)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = kImx249}));
    ASSERT_EQ(Expose(40), 0);
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
    ASSERT_EQ(SetFlash({100, 500}), 0);
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG_RATE, 5.0), 0);
    // Shows that the lower rate has really moved the exposure; otherwise a flash that stayed where
    // it was would pass the next check.
    EXPECT_GT(ExposureBegin(), 100'000);
    EXPECT_NEAR(Begin(), ExposureBegin() + 100, 2000);
}

TEST_F(Flash, StaysInTheExposureWhenAStandbyEndsTheTrigger)
{
    for (const uint16_t sensorId : {kImx249, kPython1300}) {
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        SetRate(20);
        ASSERT_EQ(Expose(5), 0);
        ASSERT_EQ(SetFlash({100, 500}), 0);
        // With a trigger the exposure starts at once and not at the frame's end, so only the delay
        // is left in Begin.
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
        ASSERT_LT(Begin(), 1000) << "the exposure comes at once";
        // Ends the trigger. The exposure goes back to the end of the frame, about 45000 us in, and
        // the flash must go with it though nobody sets it again.
        SleepAndWake();
        EXPECT_NEAR(Begin(), ExposureBegin() + 100, 2000) << sensorId;
    }
}

TEST_F(Flash, BeginsBeforeTheExposureWhereItCan)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = kImx249}));
    SetRate(20);
    ASSERT_EQ(Expose(5), 0);
    ASSERT_EQ(SetFlash({-1000, 500}), 0);
    // About 44000 us: 45000 for the exposure less the 1000 of the delay.
    const int64_t early = Begin();
    EXPECT_NEAR(early, ExposureBegin() - 1000, 2000);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    EXPECT_EQ(Begin(), 0) << "nobody knows when a trigger comes";
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    // The trigger only held the negative delay back. The time that was set must return without
    // being set again.
    EXPECT_EQ(Begin(), early);
}

TEST_F(Flash, FollowsAllThatMovesTheExposure)
{
    struct Change
    {
        const char* name;
        std::function<int32_t()> make;
    };
    // The order counts, as every sensor goes through the list from the top and keeps what it took.
    // Merging comes before its height, the shutter changes while the trigger is on, and later
    // entries undo earlier ones.
    const Change changes[]{
        {"merging", [&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 1); }},
        {"higher bands", [&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 20); }},
        {"no merging", [&] { return Feature(VY_DEVICE_FEATURE_SET_MERGE, 0); }},
        {"exposure", [&] { return Expose(60); }},
        {"frame rate", [&] { return SetRate(8) > 0 ? 0 : -1; }},
        {"lower clock",
         [&] {
             uint32_t range[3]{};
             EXPECT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_RANGE, range, sizeof range), 0);
             // Halfway between the lowest clock and the present one, which is lower than now
             // unless the clock is at its lowest already.
             return SetClock((range[0] + Clock()) / 2);
         }},
        {"area",
         [&] {
             return SetArea({0, 0, 320, 240});
         }},
        {"binning", [&] { return vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2); }},
        {"no binning", [&] { return vy_SetBinning(handle, VY_BINNING_OFF); }},
        {"subsampling", [&] { return vy_SetSubSampling(handle, VY_BINNING_X2 | VY_BINNING_Y2); }},
        {"trigger", [&] { return vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE); }},
        {"global start", [&] { return Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_GLOBAL_START); }},
        {"rolling start", [&] { return Feature(VY_DEVICE_FEATURE_SET_SHUTTER, VY_FEATURE_ROLLING_SHUTTER); }},
        {"no trigger", [&] { return vy_SetExternalTrigger(handle, VY_TRIGGER_OFF); }},
        {"no subsampling", [&] { return vy_SetSubSampling(handle, VY_BINNING_OFF); }},
        {"gain boost", [&] { return vy_SetGainBoost(handle, 1); }},
        {"defects as they are", [&] { return vy_HotPixel(handle, VY_HOT_PIXEL_SENSOR_OFF, nullptr, 0); }},
        {"bit depth", [&] { return Feature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 4); }},
        {"hdr", [&] { return vy_EnableHdr(handle, 1); }},
    };
    for (const uint16_t sensorId :
         {kImx249, kPython1300, kImx290, kMt9m001, kMt9p001, kMt9v022, kEv76c560, kEv76c570, kIcx415}) {
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        ASSERT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_AUTO, 1u), 0);
        // Counts the changes the sensor accepted. Without the check at the end, a sensor that
        // refuses nearly everything would pass untested.
        int followed = 0;
        for (const Change& change : changes) {
            SCOPED_TRACE(testing::Message() << "sensor " << sensorId << ", " << change.name);
            uint32_t delay = 0, duration = 0;
            // A change the sensor doesn't have is no failure here; it is left out and the next one
            // is tried.
            if (change.make() != 0 || vy_GetGlobalFlashDelays(handle, &delay, &duration) != 0)
                continue;
            ++followed;
            // The flash is automatic, so the times last sent must be those the library works out
            // now. A difference means that the change moved the exposure and the flash was not
            // sent again.
            EXPECT_EQ(Sent().flashDelay, delay);
            EXPECT_EQ(Sent().flashDuration, duration);
            // Without a trigger the flash must be over when the frame ends, give or take 2 ms.
            // With one there is no frame rate to measure against.
            if (vy_SetExternalTrigger(handle, VY_GET_TRIGGER) == VY_TRIGGER_OFF)
                EXPECT_LE(Begin() + duration, 1e6 / SetRate(VY_GET_FRAME_RATE) + 2000) << "the frame's end";
        }
        EXPECT_GT(followed, 4) << sensorId;
    }
}

TEST_F(Flash, FollowsTheExposureWhenARequestGetsLost)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = kImx249}));
    ASSERT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_AUTO, 1u), 0);
    ForEachFailingRequest([&] { return Expose(12); },
                          [&](int32_t result) {
                              // If the exposure reports success, the automatic flash must last as
                              // long, 12 ms. If it reports an error the flash is not checked.
                              if (result == 0)
                                  EXPECT_NEAR(Ask<VY_PAIR>(vy_IO, VY_IO_GET_FLASH).y, 12'000, 100);
                              // Sets another exposure, so that 12 ms is a change again in the next
                              // round, and shows that the camera still obeys after the loss.
                              EXPECT_EQ(Expose(5), 0);
                          });
}

TEST_F(Flash, KeepsTheTimesThatWereSetOverAReplug)
{
    for (const uint16_t sensorId : {kImx249, kMt9p001, kIcx415}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
        ASSERT_EQ(Expose(11), 0);
        ASSERT_EQ(Tell(vy_IO, VY_IO_SET_FLASH_AUTO, 1u), 0);
        // Set after the automatic flash was switched on, so these times have to win. If the
        // automatic came back with the replug, the duration would follow the exposure of 11 ms and
        // not be 2000.
        ASSERT_EQ(SetFlash({100, 2000}), 0);
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_EQ(vy_SetFlashDelay(handle, VY_GET_FLASH_DELAY, 0), 100);
        EXPECT_EQ(vy_SetFlashDelay(handle, VY_GET_FLASH_DURATION, 0), 2000);
    }
}

}
