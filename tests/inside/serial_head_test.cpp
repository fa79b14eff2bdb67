// The camera heads kl4 and NSC1003, which choose their exposure themselves.
#include "tests/inside/simulated_camera.h"

namespace {

struct Head
{
    uint16_t id;
    uint32_t shift; // of the registers for levels
    uint32_t clock;
    // Frames per second at the clock above, met within 0.01.
    double highestRate;

    friend void PrintTo(const Head& head, std::ostream* out) { *out << head.id; }
};

class SerialHeads : public SimulatedCameraTest, public testing::WithParamInterface<Head>
{
protected:
    void SetUp() override { OpenSensor({.sensorId = GetParam().id}); }
    uint32_t Register(uint32_t address) { return camera->Register(sim::Camera::Spi, address); }
    // The head 518 has these registers two addresses higher: Level(11) reads 13 there, and 11 on
    // the head 74.
    uint32_t Level(uint32_t address) { return Register(address + GetParam().shift); }
    int32_t SetClock(uint32_t clock) { return Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock); }
    int32_t SetGain(int32_t gain) { return vy_SetHardwareGain(handle, gain, VY_KEEP, VY_KEEP, VY_KEEP); }
    int32_t SetAutoGain(double on)
    {
        return vy_SetAutoParameter(handle, VY_AUTO_SET_SENSOR_GAIN, &on, nullptr);
    }
};

INSTANTIATE_TEST_SUITE_P(, SerialHeads, testing::Values(Head{74, 0, 15, 27.13}, Head{518, 2, 10, 18.91}));

TEST_P(SerialHeads, TellWhatRateTheirClockAllows)
{
    ASSERT_EQ(SetClock(GetParam().clock), 0);
    double shortest = 0, longest = 0, step = 0, rate = 0;
    ASSERT_EQ(vy_GetFrameTimeRange(handle, &shortest, &longest, &step), 0);
    EXPECT_NEAR(1 / shortest, GetParam().highestRate, 0.01);
    // The fastest, a middling and the slowest rate must not only be reported but also reach the
    // camera. Its period is in milliseconds, so a wanted rate of 5 means a period of 200, give or
    // take 0.2 percent.
    for (const double wanted : {1 / shortest, 5.0, 1 / longest}) {
        ASSERT_EQ(vy_SetFrameRate(handle, wanted, &rate), 0);
        EXPECT_NEAR(rate, wanted, wanted * 0.002);
        EXPECT_NEAR(1000 / camera->Programmed()->periodMs, wanted, wanted * 0.002);
    }
    const auto range = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE);
    EXPECT_EQ(SetClock(range.min - 1), VY_ERROR_PARAMETER);
    EXPECT_EQ(SetClock(range.max + 1), VY_ERROR_PARAMETER);
}

TEST_P(SerialHeads, LeaveNoExposureToTheLibrary)
{
    double on = 1;
    EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_EXPOSURE, &on, nullptr), VY_ERROR_NOT_SUPPORTED);
}

TEST_P(SerialHeads, LeaveTheGreatestGainToTheLibrary)
{
    double most = 50;
    EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_GAIN_MAX, &most, nullptr), 0);
    ASSERT_EQ(SetAutoGain(0), 0);
    // The value is cleared within the call, so a query that writes nothing would fail the next
    // check.
    EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_GAIN_MAX, &(most = 0), nullptr), 0);
    EXPECT_EQ(most, 50);
}

TEST_P(SerialHeads, KeepTheGainThatTheyHaveChosen)
{
    const double reached = Brightness(32);
    EXPECT_NEAR(reached, 128, 3);
    // Switching the automatic off keeps the gain that the head had reached, read back as 39. From
    // then on half the light gives half the brightness, about 64 instead of 128.
    ASSERT_EQ(SetAutoGain(0), 0);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, VY_KEEP, VY_KEEP, VY_KEEP), 39);
    EXPECT_NEAR(Brightness(32), reached, 1);
    EXPECT_NEAR(Brightness(16), reached / 2, 2) << "now it stays";

    // The register holds twice the code: 0x10000, 0x20000 and 0x200000. Gain 20 thus doubles the
    // lowest code, and gain 100 is 32 times as much.
    for (const auto& [gain, code] : {std::pair{0, 0x8000u}, {20, 0x10000u}, {100, 0x100000u}}) {
        ASSERT_EQ(SetGain(gain), 0);
        EXPECT_EQ(Level(11), code * 2);
    }
    EXPECT_EQ(vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_OF, 1), 105);
    EXPECT_EQ(vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_OF, 99), 3120);
    ASSERT_EQ(SetGain(20), 0);
    ASSERT_EQ(vy_SetGainBoost(handle, 1), 0);
    EXPECT_NEAR(Brightness(32), 128, 2);
    // The gain and the boost set by hand must be back after the cable was pulled. Only when the
    // automatic is on again does half the light reach 128.
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_NEAR(Brightness(32), 128, 2);
    ASSERT_EQ(SetAutoGain(1), 0);
    EXPECT_NEAR(Brightness(16), 128, 3);
}

TEST_P(SerialHeads, KeepTestImageAndBlackLevelWhenTheirClockChanges)
{
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 0u), 0);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 200u), 0);
    EXPECT_EQ(Level(2) >> 18 & 0xFF, 55u);
    for (const auto& [image, brightness] : {std::pair{VY_TEST_IMAGE_WHITE, 255}, {VY_TEST_IMAGE_BLACK, 0}}) {
        ASSERT_EQ(vy_SetSensorTestImage(handle, image, 0), 0);
        // With two clocks per image the clock changes while the image is on, and the image must
        // survive that. The black level, 55 in the bits 18 to 25, is compared once more after all
        // the changes.
        for (const uint32_t clock : {12u, 20u}) {
            ASSERT_EQ(SetClock(clock), 0);
            EXPECT_EQ(Brightness(), brightness);
        }
    }
    EXPECT_EQ(Level(2) >> 18 & 0xFF, 55u);
}

TEST_P(SerialHeads, GiveUpOnAHeadThatNeverGetsReady)
{
    const struct
    {
        uint32_t address, value;
    } stuck[]{{0xC00, 0x0C000000}, {0xC00, 0x08000001}, {1, 0x08000000}};
    for (const auto& [address, value] : stuck) {
        OpenSensor({.sensorId = GetParam().id});
        Close();
        // The value is set after a good opening and a close, so it is the next opening that meets
        // it. These addresses are the same for both heads and don't go through the shift.
        camera->SetRegister(sim::Camera::Spi, address, value);
        uint32_t opened = 0;
        EXPECT_NE(vy_InitCamera(&opened, 0), 0) << address;
    }
}

TEST_P(SerialHeads, OpenOrSayWhyNot)
{
    ExpectOpenToFailCleanly(1, false);
}

TEST_P(SerialHeads, GoOnAfterAFailedChange)
{
    // 20 is the clock of neither head (15 and 10), so the first call is a real change and the
    // second one leads back.
    ExpectChangeToFailCleanly([&] { return SetClock(20); }, [&] { return SetClock(GetParam().clock); });
}

}
