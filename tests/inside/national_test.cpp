// What only the National sensors have, seen in their images and registers.
#include "core/library.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

#include <cmath>
#include <map>

namespace {

// Bus address at which the simulated sensor answers, as opposed to the registers of the board,
// which are read through sim::Camera::Fpga.
constexpr uint8_t kBus = 0x55;
constexpr uint32_t kSensorClock = 0x10002; // where the simulator keeps it
// Tests that loop over kSmall and kLarge expect the same behaviour of both; the others pin down
// where they differ. The mono ids matter for the gains, where the red gain is left alone.
constexpr uint16_t kSmallMono = 1, kSmall = 2, kLargeMono = 3, kLarge = 4;

class National : public SimulatedCameraTest
{
protected:
    // Called once for each sensor that a test covers. The callers wrap it in
    // ASSERT_NO_FATAL_FAILURE because a failed ASSERT in a helper leaves only the helper, not the
    // test.
    void Start(uint16_t id) { OpenSensor({.sensorId = id}); }
    uint32_t Register(uint32_t address) { return camera->Register(kBus, address); }
    int32_t SetExposure(double ms) { return Tell(vy_Exposure, VY_EXPOSURE_SET, ms); }
    double ExposureMs() { return Ask<double>(vy_Exposure, VY_EXPOSURE_GET); }
    // Asks the library for the rate instead of using the one requested, since the two may differ a
    // little. 12 images per second give 83.3 ms.
    double FrameMs()
    {
        double rate = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
        return 1000 / rate;
    }
};

// The board's clock divided by the low bits of register 0x05 must give the clock asked for: 24 / 4
// = 6, 14 / 2 = 7 and 28 / 2 = 14. Bit 0x80 is set in each of these cases.
TEST_F(National, SlowClocksAreDividedFurther)
{
    ASSERT_NO_FATAL_FAILURE(Start(kSmall));
    for (const auto& [clock, fromBoard, divider] :
         {std::tuple{6u, 24u, 0x84u}, {7u, 14u, 0x82u}, {14u, 28u, 0x82u}}) {
        ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock), 0);
        EXPECT_EQ(camera->Register(sim::Camera::Fpga, kSensorClock), fromBoard);
        EXPECT_EQ(Register(0x05), divider);
    }
    // Subsampling and slow clocks exclude each other in either order: with subsampling on, 9 MHz
    // is refused, and with 9 MHz set, subsampling is refused.
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_X2), 0);
    EXPECT_EQ(Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE).min, 10u);
    EXPECT_NE(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 9u), 0);
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_OFF), 0);
    ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 9u), 0);
    EXPECT_NE(vy_SetSubSampling(handle, VY_BINNING_X2), 0) << "needs 10 MHz";
}

// With no exposure set, each change of the frame time must move the exposure along, both in the
// library's answer and in what the simulated sensor was programmed with.
TEST_F(National, ExposureFollowsTheFrameUntilOneIsSet)
{
    for (const uint16_t id : {kSmall, kLarge}) {
        SCOPED_TRACE(id);
        ASSERT_NO_FATAL_FAILURE(Start(id));
        // Two rates, as one could match by chance: 83.3 ms at 12 and 111.1 ms at 9 images per
        // second.
        for (const double rate : {12.0, 9.0}) {
            ASSERT_EQ(vy_SetFrameRate(handle, rate, nullptr), 0);
            EXPECT_NEAR(ExposureMs(), FrameMs(), 0.1);
            EXPECT_NEAR(camera->Programmed()->exposureMs, FrameMs(), 0.1);
        }
        UseSmallArea();
        EXPECT_NEAR(ExposureMs(), FrameMs(), 0.1);

        // 5 ms fits into the 66.7 ms of a frame at 15 images per second, so the new rate must
        // leave it alone. An exposure of 0 then ties it to the frame again.
        ASSERT_EQ(SetExposure(5), 0);
        ASSERT_EQ(vy_SetFrameRate(handle, 15, nullptr), 0);
        EXPECT_NEAR(camera->Programmed()->exposureMs, 5, 0.1);
        ASSERT_EQ(SetExposure(0), 0);
        EXPECT_NEAR(camera->Programmed()->exposureMs, FrameMs(), 0.1);
    }
}

// Whether an exposure was set is a state of its own. It has to survive a replug and a settings
// file, or the current frame time would come back as a fixed exposure.
TEST_F(National, ExposureThatWasNeverSetStaysSo)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    for (const uint16_t id : {kSmall, kLarge}) {
        SCOPED_TRACE(id);
        const auto expectToFollow = [this] {
            ASSERT_EQ(vy_SetFrameRate(handle, 12, nullptr), 0);
            EXPECT_NEAR(camera->Programmed()->exposureMs, FrameMs(), 0.1);
        };
        ASSERT_NO_FATAL_FAILURE(Start(id));
        UseSmallArea();
        // At 25 images per second the exposure is 40 ms. Were that number taken for a set one
        // later on, 12 images per second would still show 40 ms instead of 83.3.
        ASSERT_EQ(vy_SetFrameRate(handle, 25, nullptr), 0);
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        ASSERT_NO_FATAL_FAILURE(Replug());
        expectToFollow();
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        expectToFollow();
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
        // Now the other way round: loading a file saved without a set exposure must also drop one
        // that was set since.
        ASSERT_EQ(SetExposure(5), 0);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_NEAR(camera->Programmed()->exposureMs, FrameMs(), 0.1);
    }
}

// Trigger and set exposure shut each other out, whichever comes first. Register 0x30 shows whether
// the trigger reached the sensor.
TEST_F(National, LargerOneTakesATriggerOnlyWithoutAnExposure)
{
    ASSERT_NO_FATAL_FAILURE(Start(kLarge));
    UseSmallArea();
    ASSERT_EQ(SetExposure(5), 0);
    EXPECT_NE(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    // The refusal must come before anything is written.
    EXPECT_EQ(Register(0x30), 0u);

    ASSERT_EQ(SetExposure(0), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    EXPECT_TRUE(Take(sim::Tiles));
    EXPECT_EQ(Register(0x30), 0x20u);
    EXPECT_NE(SetExposure(5), 0);
    // The replug has to restore the trigger in the sensor, not just in the library's memory.
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_TRUE(Take(sim::Tiles));
    EXPECT_EQ(Register(0x30), 0x20u);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    EXPECT_EQ(SetExposure(5), 0);
}

// Its areas begin at every fourth column.
TEST_F(National, BinnedAreaBeginsWhereTheSensorCan)
{
    ASSERT_NO_FATAL_FAILURE(Start(kLarge));
    // Halved by binning, column 756 becomes 378, which is no multiple of four, so the area moves
    // down to 376. In the full image that is column 752, while row 514 stays.
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{756, 514, 104, 116}), 0);
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2), 0);
    EXPECT_EQ(Area().x, 376);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = 752, .top = 514, .factorX = 2, .tolerance = 6}));
    // Restoring the area must not round it a second time.
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Area().x, 376);
}

TEST_F(National, FlashWindowCoversAllRows)
{
    const struct
    {
        // A row takes 780 / 12 = 65 µs on kSmall and 311 / 20 = 15.55 µs on kLarge.
        uint16_t id;
        double rowUs; // of 128 columns, with the usual clock
    } cases[]{{kSmall, 780 / 12.0}, {kLarge, 311 / 20.0}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.id);
        ASSERT_NO_FATAL_FAILURE(Start(one.id));
        const double height = UseSmallArea().height;
        ASSERT_EQ(vy_SetFrameRate(handle, 40, nullptr), 0);
        // A frame is a whole number of rows, hence the rounding: 25 ms make about 385 rows of 65
        // µs.
        const double rows = std::round(FrameMs() * 1000 / one.rowUs);
        ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
        Take(sim::Tiles);
        uint32_t delay = 0, duration = 0;
        ASSERT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
        // The flash waits until the last row has begun, two rows of margin included, and the
        // fraction is cut off. With 100 rows of 65 µs the delay would be 6630 µs, and of 385 rows
        // in the frame 288 would remain for the duration, 18720 µs.
        EXPECT_EQ(delay, uint32_t((height + 2) * one.rowUs));
        EXPECT_NEAR(duration, (rows - height + 3) * one.rowUs, 1);
    }
}

TEST_F(National, BlackLevelHasItsRegistersInEachMode)
{
    ASSERT_NO_FATAL_FAILURE(Start(kSmall));
    // The bytes fit a magnitude with its sign in bit 7, centred on 128: offset 0 gives minus 0x7E,
    // 128 gives zero and 255 gives plus 0x7E.
    for (const auto& [offset, value] : {std::pair{0u, 0xFEu}, {128u, 0x00u}, {255u, 0x7Eu}}) {
        ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, offset), 0);
        EXPECT_EQ(Register(0x2B), value) << offset;
    }
    // The last offset, 255, is still in force, so even a black wall has to look grey.
    EXPECT_GT(Take(sim::Wall(0, 0, 0)).Mean(), 40);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 0u), 0);
    EXPECT_EQ(Register(0x02) & 0x10, 0x10u);

    ASSERT_NO_FATAL_FAILURE(Start(kLarge));
    EXPECT_EQ(Register(0x40), 0x05u);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 20u), 0);
    EXPECT_EQ(Register(0x41), 20u);
    // In mode 0 the offset goes to four registers, 0x46 to 0x49, as its distance from 128: 130
    // gives 2. Register 0x41 keeps the 20 of the other mode.
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 0u), 0);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 130u), 0);
    EXPECT_EQ(Register(0x40), 0x08u);
    EXPECT_EQ(Register(0x41), 20u);
    for (uint32_t address = 0x46; address <= 0x49; ++address)
        EXPECT_EQ(Register(address), 0x02u);
}

TEST_F(National, LevelsActAndOutliveAReplug)
{
    for (const uint16_t id : {kSmall, kLarge}) {
        SCOPED_TRACE(id);
        ASSERT_NO_FATAL_FAILURE(Start(id));
        UseSmallArea();
        // Each level is measured on top of the one before, so the last value contains boost and
        // offset together. If the replug lost either, the brightness would fall below it.
        const double usual = Brightness();
        ASSERT_EQ(vy_SetGainBoost(handle, 1), 0);
        const double boosted = Brightness();
        EXPECT_GT(boosted, usual * 1.2);
        ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 0u), 0);
        ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 250u), 0);
        const double lifted = Brightness();
        EXPECT_GT(lifted, boosted + 10);
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_NEAR(Brightness(), lifted, 1);
    }
}

TEST_F(National, GainsHaveTheirRegistersAndFactors)
{
    const struct
    {
        uint16_t id;
        int32_t master, red;
        // Address and value of the registers to check once the gains are set.
        std::map<uint32_t, uint32_t> registers;
        // What the library answers for a master gain of 50, in percent: 304 is a factor of 3.04,
        // and 100 on kLarge means no gain at all.
        int32_t percentOf50;
    } cases[]{
        {kSmallMono, 75, VY_KEEP, {{0x19, 32}, {0x1B, 127}}, 497},
        {kSmall, 50, 100, {{0x19, 32}, {0x1C, 127}}, 304},
        {kLargeMono, 50, VY_KEEP, {{0x42, 64}, {0x43, 0}}, 251},
        {kLarge, VY_KEEP, 100, {{0x42, 0}, {0x43, 127}}, 100},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.id);
        ASSERT_NO_FATAL_FAILURE(Start(one.id));
        ASSERT_EQ(vy_SetHardwareGain(handle, one.master, one.red, VY_KEEP, VY_KEEP), 0);
        for (const auto& [address, value] : one.registers)
            EXPECT_EQ(Register(address), value) << std::hex << address;
        // This only asks for a factor and sets no gain.
        EXPECT_EQ(vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_OF, 50), one.percentOf50);
        ASSERT_EQ(vy_SetGainBoost(handle, 1), 0);
        const bool small = one.id == kSmall || one.id == kSmallMono;
        EXPECT_TRUE(small ? Register(0x06) & 0x10 : Register(0x09) & 0x08);
    }
}

TEST_F(National, SmallerOneCorrectsPixelsItself)
{
    ASSERT_NO_FATAL_FAILURE(Start(kSmall));
    // The 12 bits of 0x0123 are split over two registers: the upper eight, 0x12, go to 0x27 and
    // the lower four to the upper half of 0x28, giving 0x30.
    ASSERT_EQ(vy_SetBadPixelCorrection(handle, 1, 0x0123), 0);
    EXPECT_EQ(Register(0x02) & 0x20, 0x20u);
    EXPECT_EQ(Register(0x27), 0x12u);
    EXPECT_EQ(Register(0x28), 0x30u);
    EXPECT_EQ(vy_AutoOffsetAdjustment(handle), 0);
    ASSERT_NO_FATAL_FAILURE(Start(kLarge));
    EXPECT_NE(vy_SetBadPixelCorrection(handle, 1, 0x0123), 0);
    EXPECT_NE(vy_AutoOffsetAdjustment(handle), 0);
}

TEST_F(National, FailingRequestGivesAnErrorOrImages)
{
    for (const uint16_t id : {kSmall, kLarge}) {
        ASSERT_NO_FATAL_FAILURE(Start(id));
        const VY_RECT area = UseSmallArea(), other{0, 0, 64, 32};
        // The second function undoes the first, so the change can be tried again from the same
        // area.
        ExpectChangeToFailCleanly([&] { return Tell(vy_AOI, VY_AOI_SET, other); },
                                  [&] { return Tell(vy_AOI, VY_AOI_SET, area); });
        ExpectOpenToFailCleanly();
    }
}

// Cameras with these sensors have no standby, but the sensors have one.
TEST_F(National, SensorComesToRestAndGoesOn)
{
    constexpr uint8_t kState = 0x02, kBusy = 0x80;
    ASSERT_NO_FATAL_FAILURE(Start(kSmall));
    // Looks the device up at each call, because Start() opens another one halfway and a kept
    // reference would belong to the first.
    const auto sensor = [this]() -> CSensorBase& { return GetLibrary().GetDevice(handle)->sensor; };
    // Waking a sensor that is not at rest must succeed and leave the images as they were.
    EXPECT_EQ(sensor().EndStandby(), 0);
    EXPECT_TRUE(Take(sim::Tiles));
    // The busy bit now stays set, so waking can only end by giving up, after 30 seconds on the
    // platform's clock.
    camera->SetRegister(kBus, kState, kBusy);
    const uint64_t start = platform::TickMs();
    EXPECT_NE(sensor().EndStandby(), 0);
    EXPECT_GE(platform::TickMs() - start, 30000u);
    EXPECT_EQ(camera->Register(sim::Camera::Fpga, kSensorClock), 24u) << "the usual clock is back";

    ASSERT_NO_FATAL_FAILURE(Start(kLarge));
    EXPECT_EQ(sensor().BeginStandby(), 0);
    EXPECT_FALSE(camera->Programmed());
    EXPECT_EQ(sensor().EndStandby(), 0);
    EXPECT_TRUE(Take(sim::Tiles));
}

}
