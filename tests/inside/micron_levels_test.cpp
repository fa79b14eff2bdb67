// Gains, black level and test images of Micron's smaller sensors, seen in images and registers.
#include "devicedriver/requests.h"
#include "tests/inside/micron_camera.h"

#include <array>

namespace {

using namespace micron;

// Sets gain, gain boost, black level and test images through the C interface and compares both the
// registers and the brightness of the images that follow. Most tests walk through a table or list
// of sensors and call Start() for each, as the same setting lands in different registers. Images
// are compared with one taken earlier from the same sensor, so a test first makes sure that a
// setting shows at all. Test images get special care, since they cover the levels that are set
// beneath them.
class MicronLevels : public Micron
{
};

TEST_F(MicronLevels, GainBoostMakesTheImageBrighterOrIsRefused)
{
    const struct
    {
        uint16_t id;
        Registers off, on;
    } cases[]{
        {kM001, {{0x42, 3}, {0x43, 3}}, {{0x42, 7}, {0x43, 0}}},
        {kT001, {{0x42, 3}, {0x43, 3}}, {{0x42, 7}, {0x43, 0}}},
        {kD131Color, {{0x2C, 53}, {0x2D, 48}}, {{0x2C, 0x400 | 53}, {0x2D, 0x400 | 48}}},
        {kM131Color, {{0x2C, 63}, {0x2D, 53}}, {{0x2C, 0x400 | 63}, {0x2D, 0x400 | 53}}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.id);
        ASSERT_NO_FATAL_FAILURE(Start(one.id));
        ExpectRegisters(one.off);
        UseSmallArea();
        const double usual = Brightness();
        ASSERT_EQ(vy_SetGainBoost(handle, 1), 0);
        ExpectRegisters(one.on);
        EXPECT_GT(Brightness(), usual * 1.2);
        ASSERT_EQ(vy_SetGainBoost(handle, 0), 0);
        ExpectRegisters(one.off);
    }
    // The mono versions kD131 and kM131 have no boost although their color versions do. The query
    // answers 0 for them, and switching it on fails.
    for (const uint16_t id : {kV403, kD131, kM131}) {
        ASSERT_NO_FATAL_FAILURE(Start(id));
        EXPECT_EQ(vy_SetGainBoost(handle, VY_GET_GAIN_BOOST_CAPS), 0);
        EXPECT_NE(vy_SetGainBoost(handle, 1), 0);
    }
}

TEST_F(MicronLevels, GainFactorsAreThoseOfTheRegisters)
{
    const struct
    {
        uint16_t id;
        int32_t gain;
        int32_t percent;
    } cases[]{
        {kV403, 0, 100},   {kV403, 50, 500},   {kV403, 100, 900}, {kM001, 52, 620}, {kM001, 53, 660},
        {kM001, 99, 1220}, {kM001, 100, 1300}, {60, 52, 660},     {kT001, 0, 100},  {kT001, 100, 1211},
        {kD131, 36, 186},  {kD131, 72, 352},   {kD131, 100, 580}, {kM131, 45, 190}, {kM131, 100, 427},
    };
    uint16_t open = 0;
    for (const auto& one : cases) {
        // Opens a camera only when the sensor differs from the row before, so rows of one sensor
        // belong together. The 0 at the start matches no row and makes the first one open.
        if (std::exchange(open, one.id) != one.id)
            ASSERT_NO_FATAL_FAILURE(Start(one.id));
        EXPECT_EQ(vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_OF, one.gain), one.percent)
            << one.id << " at " << one.gain;
    }
}

// All pixels of a mono sensor are alike, although the chip has a gain for each color.
TEST_F(MicronLevels, MonoSensorHasOneGain)
{
    ASSERT_NO_FATAL_FAILURE(Start(kT001));
    for (const uint32_t gain : {0, 30}) {
        ASSERT_EQ(vy_SetHardwareGain(handle, int32_t(gain), VY_KEEP, VY_KEEP, VY_KEEP), 0);
        // Gain 30 becomes 31 << 8 | 7 = 0x1F07 and gain 0 becomes 0x107, the same in all four
        // registers.
        const uint32_t value = (gain + 1) << 8 | 7;
        ExpectRegisters({{0x2B, value}, {0x2C, value}, {0x2D, value}, {0x2E, value}});
    }
}

TEST_F(MicronLevels, BlackLevelLiftsDarkPixels)
{
    const struct
    {
        uint16_t id;
        bool byHand;
        Registers least, most; // with the offsets 0 and 255
    } cases[]{
        {kV403, false, {{0x17, 0x4F}}, {{0x17, 0x0F}}},
        {kM001, true, {{0x60, 6}, {0x63, 0}}, {{0x60, 48}, {0x63, 48}}},
        {kM001Color, true, {{0x60, 0}, {0x63, 0}}, {{0x60, 42}, {0x64, 42}}},
        {kT001, false, {{0x49, 0}}, {{0x49, 255}}},
        {kD131, false, {{0x30, 0x40C}}, {{0x30, 0x48B}}},
        {kM131, false, {{0x30, 0x40A}}, {{0x30, 0x489}}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.id);
        ASSERT_NO_FATAL_FAILURE(Start(one.id));
        // These sensors start with the automatic black level, which is switched off before an
        // offset is set.
        if (one.byHand) {
            EXPECT_EQ(Ask<uint32_t>(vy_Blacklevel, VY_BLACKLEVEL_GET_MODE), 1u);
            ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 0u), 0);
        }
        ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 255u), 0);
        ExpectRegisters(one.most);
        const double lifted = Dark();
        ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 0u), 0);
        ExpectRegisters(one.least);
        EXPECT_GT(lifted, Dark() + 10);
    }
}

TEST_F(MicronLevels, BlackLevelOutlivesTestImagesAndReplugs)
{
    for (const uint16_t id : {kV403, kM001, kM001Color, kT001, kD001, kD131, kM131}) {
        SCOPED_TRACE(id);
        ASSERT_NO_FATAL_FAILURE(Start(id));
        UseSmallArea();
        if (id == kM001 || id == kM001Color)
            ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 0u), 0);
        ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 255u), 0);
        const double lifted = Dark();
        // The level has to show in the dark image first. Two images that are both black would
        // agree below even if the level had been lost.
        EXPECT_GT(lifted, 5);
        if (id != kV403) {
            ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
            ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
            EXPECT_NEAR(Dark(), lifted, 1);
        }
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_NEAR(Dark(), lifted, 1);
    }
}

TEST_F(MicronLevels, CalibratedBlackLevelFollowsTheGain)
{
    constexpr uint32_t kAddress = 0x1000;
    // Each value of the first two tables has its highest bit turned over.
    const std::array<uint8_t, 40> block{'N',  'F', '1',  0, 8,    0, 0,    0, 0,    '4', 'N',
                                        0,    5,   0xA8, 0, 0x10, 0, 0x11, 0, 0x12, 0,   0x13, //
                                        0xA8, 0,   0x44, 0, 0x45, 0, 0x46, 0, 0x47,            //
                                        0xA8, 0,   51,   0, 51,   0, 51,   0, 51};
    ASSERT_NO_FATAL_FAILURE(Start(kM001, kGigE));
    Close();
    // The block is written while the camera is closed, so that the next opening finds it.
    camera->WriteMemory(FactoryBlocks, kAddress, block);
    Open(*camera);
    EXPECT_EQ(Ask<uint32_t>(vy_Blacklevel, VY_BLACKLEVEL_MODE_DEFAULT), 0u);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 0u), 0);
    ExpectRegisters({{0x4E, 5}, {0x60, 0x10}, {0x61, 0x11}, {0x63, 0x12}, {0x64, 0x13}});
    ASSERT_EQ(vy_SetHardwareGain(handle, 26, VY_KEEP, VY_KEEP, VY_KEEP), 0);
    // The gain is added to each calibrated offset: 0x10 + 26 = 42 and 0x13 + 26 = 45.
    ExpectRegisters({{0x60, 0x10 + 26}, {0x64, 0x13 + 26}});
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 255u), 0);
    // The offset of 255 adds 51 + 85 to the 42 from before, 178 in all.
    ExpectRegisters({{0x60, 0x10 + 26 + 51 + 85}});
}

TEST_F(MicronLevels, TestImagesReplaceTheSceneAndGoAgain)
{
    constexpr uint32_t kGrey = 0x10000;
    for (const uint16_t id : {kM001, kM001Color, kT001, kT001Color, kD131Color, kM131, kM131Color}) {
        SCOPED_TRACE(id);
        ASSERT_NO_FATAL_FAILURE(Start(id));
        UseSmallArea();
        const double scene = Brightness();
        uint32_t images = 0, lowest = 0, highest = 0;
        ASSERT_EQ(vy_GetSupportedTestImages(handle, &images), 0);
        ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
        EXPECT_GT(Brightness(), 250);
        ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_BLACK, 0), 0);
        EXPECT_LT(Brightness(), 5);
        // Only some of the sensors offer this image. Its value has 12 bits and the picture 8, so
        // 2048 shows as 2048 / 16 = 128, and 4096 is one too many.
        if (images & kGrey) {
            ASSERT_EQ(vy_GetTestImageValueRange(handle, kGrey, &lowest, &highest), 0);
            EXPECT_EQ(highest, 4095u);
            ASSERT_EQ(vy_SetSensorTestImage(handle, kGrey, 2048), 0);
            EXPECT_NEAR(Brightness(), 128, 3);
            EXPECT_NE(vy_SetSensorTestImage(handle, kGrey, 4096), 0);
        }
        ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
        EXPECT_NEAR(Brightness(), scene, 1);
    }
}

TEST_F(MicronLevels, TestImageHidesWhatIsSetMeanwhile)
{
    for (const uint16_t id : {kD131, kD131Color, kM131, kM131Color}) {
        SCOPED_TRACE(id);
        ASSERT_NO_FATAL_FAILURE(Start(id));
        UseSmallArea();
        ASSERT_EQ(vy_SetFrameRate(handle, 20, nullptr), 0);
        ASSERT_EQ(SetExposure(0), 0);
        const auto setLevels = [&](uint32_t level) {
            EXPECT_EQ(vy_SetHardwareGain(handle, int32_t(level), VY_KEEP, VY_KEEP, VY_KEEP), 0);
            EXPECT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, level), 0);
        };
        setLevels(60);
        const double bright = Brightness();
        setLevels(0);
        // Shows that the levels 60 and 0 can be told apart. Without that, the last comparison
        // could not prove that the 60 set under the test image took effect.
        EXPECT_LT(Brightness(), bright - 20);
        ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
        setLevels(60);
        // The scene is black here, so the white can only come from the test image.
        EXPECT_GT(Brightness(0), 250);
        ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
        EXPECT_NEAR(Brightness(), bright, 1);
    }
}

TEST_F(MicronLevels, AutomaticGainRestsOnlyWhileThereIsATestImage)
{
    ASSERT_NO_FATAL_FAILURE(Start(kM131Color));
    UseSmallArea();
    const auto isAutomatic = [&] {
        double on = 0;
        EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_GAIN, &on, nullptr), 0);
        return on == 1;
    };
    ASSERT_EQ(vy_SetHardwareGain(handle, VY_AUTO_GAIN, VY_KEEP, VY_KEEP, VY_KEEP), 0);
    // A test image that is refused must not stop the automatic gain.
    EXPECT_NE(vy_SetSensorTestImage(handle, 3, 0), 0);
    EXPECT_TRUE(isAutomatic());
    // The first round ends the test image by switching it off, the second by a replug. The
    // automatic gain must come back either way.
    for (const bool isReplugged : {false, true}) {
        ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
        EXPECT_FALSE(isAutomatic());
        if (isReplugged)
            ASSERT_NO_FATAL_FAILURE(Replug());
        else
            ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
        EXPECT_TRUE(isAutomatic());
    }
}

// The memory for them is on the sensor's bus.
TEST_F(MicronLevels, ListOfHotPixelsIsWrittenWhileTheSensorIsOff)
{
    ASSERT_NO_FATAL_FAILURE(Start(kV403));
    UseSmallArea();
    const Picture before = Take(sim::Tiles);
    // Three values go in, and the same three must stand at the head of the larger array that is
    // read back.
    uint16_t list[]{1, 100, 50}, stored[8]{};
    ASSERT_EQ(vy_SetBadPixelEEPROMList(handle, VY_BAD_PIXELS_SET, list), 0);
    ASSERT_EQ(vy_SetBadPixelEEPROMList(handle, VY_BAD_PIXELS_GET, stored), 0);
    EXPECT_EQ(std::vector(stored, stored + 3), std::vector(list, list + 3));
    // Writing interrupts the sensor, so an equal picture shows that it came back with its former
    // settings.
    EXPECT_EQ(Take(sim::Tiles), before);
}

}
