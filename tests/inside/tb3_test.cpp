// What only the CCD cameras of the Tb3 generation have, seen in their images and in their timing core.
#include "camera/camera.h"
#include "camera/ccd/t3/fields.h"
#include "camera/factory.h"
#include "camera/tb3/calibration.h"
#include "correction/hot_pixel_geometry.h"
#include "tests/inside/recording_driver.h"
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

namespace {

namespace t3 = ccd::t3;

constexpr uint16_t kMono = 384, kColor = 385; // ICX204
constexpr uint16_t kWithLevels = 156;         // ICX655
constexpr uint16_t kWholeOnly = 414;          // ICX692
constexpr uint32_t kBlockAddress = 0x800, kLevelAddress = 0x1B00;

struct Tb3 : SimulatedCameraTest
{
    // The rate must be lowered before the exposure is set, as the exposure has to fit into the
    // frame. A failed ASSERT ends just this function, so callers wrap it in
    // ASSERT_NO_FATAL_FAILURE.
    void OpenSmall(uint16_t id)
    {
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = id}));
        area = UseSmallArea();
        // As long as shows the scene as it is; the small area has shortened the frame.
        ASSERT_EQ(vy_SetFrameRate(handle, 2, nullptr), 0);
        SetExposure(sim::FindSensor(id).model->exposureMs);
    }

    int32_t Reopen()
    {
        Close();
        camera->Replug();
        uint32_t opened = 0;
        // The new handle goes into a local first, so that a refused opening leaves the fixture's
        // handle alone. On success the small area is set again, but not the rate and the exposure
        // of OpenSmall.
        const int32_t result = vy_InitCamera(&opened, 0);
        if (result == 0) {
            handle = opened;
            area = UseSmallArea();
        }
        return result;
    }

    void AllowUncalibrated()
    {
        // The setting matters when a camera is opened, so the tests call Reopen after this.
        settings.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nOpenUncalibratedCameras = 1\n");
    }

    void Store(const calibration::CCalibration& calibration)
    {
        std::vector<uint8_t> block(calibration::kLargestBlock);
        ASSERT_EQ(calibration.BuildBlock(block), 0);
        // The whole buffer is written, not just the used part, so no rest of an earlier block
        // stays behind the new one. The driver sees it after Reopen.
        camera->WriteMemory(FactoryBlocks, kBlockAddress, block);
    }

    // For the clocks from 15 to 30 MHz but 25.
    static calibration::CCalibration Calibration(uint32_t id, uint32_t value)
    {
        calibration::CCalibration calibration(15, 30);
        calibration.Version = 1;
        // Clock 25 gets a value below like the others but no mark, which makes it a gap inside the
        // range.
        for (uint32_t clock = 15; clock <= 30; ++clock)
            calibration.SetClockCalibrated(clock, clock != 25);
        calibration::CCalibData data{id};
        data.SetValueRange(15, 30, value);
        calibration.AddCalibData(data);
        return calibration;
    }

    uint32_t Core(uint32_t number) const { return camera->Register(sim::Camera::Spi, number); }
    int32_t SetClock(uint32_t clock) { return Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock); }
    int32_t SetGain(int32_t master) { return vy_SetHardwareGain(handle, master, VY_KEEP, VY_KEEP, VY_KEEP); }
    double SetExposure(double ms)
    {
        // ASSERT can't be used in a function that returns a value. The result is the exposure that
        // the driver reached, which may differ a little from ms.
        EXPECT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, ms), 0);
        return Ask<double>(vy_Exposure, VY_EXPOSURE_GET);
    }

    const SettingsFolder settings;
    VY_RECT area{};
};

TEST_F(Tb3, ShowsExactlyItsAreaWithEverySensorAndBinning)
{
    for (uint16_t id : {154, 156, 384, 386, 388, 392, 402, 408, 414}) {
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = id}));
        EXPECT_EQ(camera->Programmed()->columns, sim::Axis(0, width)) << id;
        EXPECT_EQ(camera->Programmed()->rows, sim::Axis(0, height)) << id;
        // This sensor has no binning modes, so the rest can't be tried with it.
        if (id == kWholeOnly) {
            EXPECT_EQ(vy_SetBinning(handle, VY_GET_BINNING_CAPS), 0);
            continue;
        }
        ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X3 | VY_BINNING_Y4), 0) << id;
        // Four sensor rows make one image row. 120 rows take 480, all that a sensor of that height
        // has, so top must be 0 there. Otherwise the area begins at row 4 * 3 = 12. The columns
        // begin at 5 * 3 = 15 and number 64 * 3 = 192.
        const int rows = id == 156 || id == 408 ? 240 : 120, top = height > 480 ? 3 : 0;
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{5, top, 64, rows}), 0) << id;
        EXPECT_EQ(camera->Programmed()->columns, sim::Axis(15, 192).Reduced(3, 1)) << id;
        EXPECT_EQ(camera->Programmed()->rows, sim::Axis(4 * top, 4 * rows).Reduced(4, 1)) << id;
        const double ms = SetExposure(3);
        EXPECT_NEAR(camera->Programmed()->exposureMs, ms, 1e-6) << id;
    }
}

TEST_F(Tb3, TakesTheLimitsThatItTells)
{
    for (uint16_t id : {kMono, kColor}) {
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = id}));
        for (int32_t mode :
             {int32_t{VY_BINNING_OFF}, VY_BINNING_X3 | VY_BINNING_Y3, VY_BINNING_X4 | VY_BINNING_Y2}) {
            SCOPED_TRACE(mode);
            ASSERT_EQ(vy_SetBinning(handle, mode), 0);
            ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{4, 2, 64, 120}), 0);
            EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_MAX)), 0);
            // Back from the far corner, because the largest size depends on where the area begins.
            ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{4, 2, 64, 120}), 0);
            EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_SIZE, Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX)), 0);
        }
    }
}

TEST_F(Tb3, KeepsTheImagesPlaceWithBinning)
{
    constexpr VY_RECT kArea{204, 100, 320, 200};
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = kColor}));
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, kArea), 0);
    // Binning is switched on and off again, so the second round also shows that the place survives
    // the way back.
    for (const int factor : {2, 1}) {
        ASSERT_EQ(vy_SetBinning(handle, factor == 2 ? VY_BINNING_X2 | VY_BINNING_Y2 : 0), 0);
        const View view{kArea.x, kArea.y, double(factor), double(factor), false, false, 2};
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles, VY_CM_SENSOR_RAW8), view));
        const auto original = Ask<VY_RECT>(vy_AOI, VY_AOI_GET_ORIGINAL);
        // Binned by 2, 200 rows would make an image of 100. The lowest has 120, so the area grows
        // to 2 * 120 = 240 rows, and it keeps them when binning ends.
        EXPECT_EQ((std::array{original.x, original.y, original.width, original.height}),
                  (std::array{kArea.x, kArea.y, kArea.width, 240}))
            << "the binned image can't be lower";
    }
}

TEST_F(Tb3, ExposesFromMicrosecondsToMinutes)
{
    ASSERT_NO_FATAL_FAILURE(OpenSmall(kMono));
    EXPECT_EQ(Ask<uint32_t>(vy_Exposure, VY_EXPOSURE_CAPS), 7u);
    for (double ms : {0.043, 0.102, 0.106, 0.777}) {
        EXPECT_NEAR(SetExposure(ms), ms, 0.00005);
        EXPECT_NEAR(camera->Programmed()->exposureMs, ms, 0.00005);
    }

    ASSERT_EQ(vy_SetFrameRate(handle, 0.01, nullptr), 0);
    // A rate of 0.01 asks for frames of 100 s, but they end at about 10 s. The slower clock below
    // must not stretch them, so their length in clocks has to be worked out anew.
    EXPECT_NEAR(camera->Programmed()->periodMs, 10000, 50);
    ASSERT_EQ(SetClock(10), 0);
    EXPECT_NEAR(camera->Programmed()->periodMs, 10000, 100) << "not twice as long";

    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
    ASSERT_EQ(SetClock(40), 0);
    EXPECT_EQ(Ask<double>(vy_Exposure, VY_EXPOSURE_LONG_MAX), 120000);
    EXPECT_NEAR(SetExposure(100000), 100000, 0.001);
    EXPECT_NEAR(camera->Programmed()->exposureMs, 100000, 0.001);
    // Switching long exposures on a second time must not start over with another exposure.
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
    EXPECT_NEAR(camera->Programmed()->exposureMs, 100000, 0.001) << "they are on already";
    // With this clock the exposure goes from 100000 to 120000 ms, the longest there is, and
    // plugging the camera in again keeps that.
    ASSERT_EQ(SetClock(10), 0);
    EXPECT_NEAR(camera->Programmed()->exposureMs, 120000, 0.001);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_NEAR(camera->Programmed()->exposureMs, 120000, 0.001);
}

TEST_F(Tb3, HasItsRateBackAfterLongExposures)
{
    for (const bool isUnplugged : {false, true}) {
        ASSERT_NO_FATAL_FAILURE(OpenSmall(kMono));
        ASSERT_EQ(vy_SetFrameRate(handle, 5, nullptr), 0);
        EXPECT_NEAR(SetExposure(7), 7, 0.001);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
        // The rate and the exposure from before the long exposures must outlast a new opening too,
        // not just the switch.
        if (isUnplugged)
            ASSERT_NO_FATAL_FAILURE(Replug());
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 0u), 0);
        EXPECT_NEAR(camera->Programmed()->periodMs, 200, 0.1) << "unplugged " << isUnplugged;
        EXPECT_NEAR(camera->Programmed()->exposureMs, 7, 0.001) << "unplugged " << isUnplugged;
    }
}

TEST_F(Tb3, SendsTwelveBitsAtTheSameRate)
{
    ASSERT_NO_FATAL_FAILURE(OpenSmall(kMono));
    const double period = camera->Programmed()->periodMs;
    const auto expectDeepImage = [&] {
        // A level of 200 in 8 bits is 200 * 16 = 3200 in 12. The clock that the driver tells and
        // the frame's length stay as they were with 8 bits.
        EXPECT_EQ(Take(sim::Flat(200, 200, 200), VY_CM_MONO12, 16).Mean(), 200 * 16);
        EXPECT_EQ(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET), 21u);
        EXPECT_NEAR(camera->Programmed()->periodMs, period, 0.1);
    };
    expectDeepImage();
    ASSERT_NO_FATAL_FAILURE(Replug());
    expectDeepImage();
    // Back to 8 bits, the frame must not keep a length meant for 12.
    EXPECT_EQ(Take(sim::Flat(200, 200, 200)).Mean(), 200);
    EXPECT_NEAR(camera->Programmed()->periodMs, period, 0.1);
}

TEST_F(Tb3, GivesTheSameDeepImagesWhenItIsPluggedInAgain)
{
    ASSERT_NO_FATAL_FAILURE(OpenSmall(kColor));
    for (const auto& [mode, bits] :
         {std::pair{VY_CM_MONO16, 16}, {VY_CM_RGB12_UNPACKED, 48}, {VY_CM_RGBA12_UNPACKED, 64}}) {
        const Picture before = Take(sim::Flat(200, 100, 50), mode, bits);
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_EQ(Take(sim::Flat(200, 100, 50), mode, bits), before) << mode;
    }
}

TEST_F(Tb3, MapsGainsAndBlackLevelToItsFrontEnd)
{
    ASSERT_NO_FATAL_FAILURE(OpenSmall(kMono));
    EXPECT_EQ(Core(0x005), 180u);
    ASSERT_EQ(SetGain(100), 0);
    EXPECT_EQ(Core(0x005), 859u);
    EXPECT_NEAR(Brightness(10), 122, 3);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 128u), 0);
    // A black level of 128 puts 513 into the register, which lifts a dark 8-bit image to about 513
    // / 16 = 32.
    EXPECT_EQ(Core(0x006), 513u);
    EXPECT_NEAR(Brightness(0), 32, 1);
    EXPECT_NE(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 0u), 0);

    ASSERT_NO_FATAL_FAILURE(OpenSmall(kColor));
    const Picture grey = Take(sim::Wall(100, 100, 100), VY_CM_BGR8_PACKED, 24);
    for (int channel = 0; channel < 3; ++channel)
        EXPECT_NEAR(grey.Mean(channel), 100, 3) << "the default gains balance the colors";
    EXPECT_NE(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 10u), 0);
}

TEST_F(Tb3, ShowsTestImagesInColorWithoutTheGains)
{
    ASSERT_NO_FATAL_FAILURE(OpenSmall(kColor));
    // Raw samples, so that no color conversion hides what the camera sends. The wall is taken
    // before any test image and compared again at the end, which shows that switching them off
    // leaves nothing behind.
    const auto take = [&] { return Take(sim::Wall(100, 100, 100), VY_CM_SENSOR_RAW8); };
    const Picture wall = take();
    uint32_t offered = 0;
    ASSERT_EQ(vy_GetSupportedTestImages(handle, &offered), 0);
    EXPECT_EQ(offered, 0xC00143u);
    EXPECT_NE(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_MOVING_RAMP, 0), 0);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_COLOR_STRIPES, 0), 0);
    const Picture stripes = take();
    EXPECT_EQ((std::array{stripes.At(0, 0), stripes.At(1, 1), stripes.At(71, 1)}),
              (std::array{128u, 0u, 128u}));
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE, 0), 0);
    // Exactly 255 in all pixels: gains that balance the colors would make the channels differ.
    EXPECT_EQ(take().Mean(), 255);
    // The white test image is still on while the color mode becomes deeper, so its samples have to
    // follow.
    EXPECT_TRUE(Take(sim::Scene, VY_CM_SENSOR_RAW12, 16));
    EXPECT_TRUE(Core(t3::HPP_470) & 0x100) << "its samples are as large as the image's";
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
    EXPECT_EQ(take(), wall);
}

TEST_F(Tb3, LoadsItsLookupTableBesideTheOneInUse)
{
    ASSERT_NO_FATAL_FAILURE(OpenSmall(kMono));
    // The shift comes before the mask, so this is bits 24 and 25, the number of the table in use.
    const auto bank = [&] { return Core(t3::HPP_470) >> 24 & 3; };
    ASSERT_EQ(Tell(vy_Gamma, VY_GAMMA_SET, 200u), 0);
    // A gamma of 200 is an exponent of 1 / 2: the root of 0.25 is 0.5, so 64 comes out as about
    // 128. With 50 at the end the exponent is 2, and 128 becomes about 64.
    EXPECT_NEAR(camera->Programmed()->response(0.25), 0.5, 0.01);
    EXPECT_NEAR(Brightness(64), 128, 2);
    std::set<uint32_t> banks{bank()};
    for (uint32_t gamma : {150, 50}) {
        ASSERT_EQ(Tell(vy_Gamma, VY_GAMMA_SET, gamma), 0);
        banks.insert(bank());
    }
    // Three tables were set and three banks seen, so a new table didn't overwrite the one that was
    // in use.
    EXPECT_EQ(banks, (std::set{0u, 1u, 2u}));
    EXPECT_NEAR(Brightness(128), 64, 2);
}

TEST_F(Tb3, WaitsForTheTriggerAndLetsItsRegistersBeRead)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = kMono}));
    // The trigger is set before the area and the clock, so both changes have to keep it.
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    UseSmallArea();
    ASSERT_EQ(SetClock(40), 0);
    uint32_t mode = 0;
    ASSERT_EQ(vy_ReadFPGARegister(handle, 8, t3::TRIGGER_MODE, &mode, sizeof mode), 0);
    EXPECT_EQ(mode, 2u);
    EXPECT_EQ(Core(t3::TCMODE), 0x800u);
    EXPECT_NE(vy_ReadFPGARegister(handle, 8, 0x100, &mode, sizeof mode), 0);
}

TEST_F(Tb3, SamplesEachClockAsCalibrated)
{
    ASSERT_NO_FATAL_FAILURE(OpenSmall(kMono));
    for (uint32_t clock : {10, 39, 40}) {
        ASSERT_EQ(SetClock(clock), 0);
        // Rate and exposure are set again because a change of the clock may move them. 40 ms fit
        // well into the 100 ms of a frame, so a difference in brightness comes from the sampling.
        ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
        SetExposure(40);
        EXPECT_NEAR(Brightness(200), 200, 1) << clock;
    }
}

TEST_F(Tb3, TakesOnlyCalibratedClocksAndTheCalibratedGain)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = kMono}));
    Store(Calibration(t3::VGA_GAIN | CRegisterMap::ReadOnly, 220));
    ASSERT_EQ(Reopen(), 0);
    const auto range = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE);
    EXPECT_EQ(std::pair(int(range.min), int(range.max)), std::pair(15, 30));
    const double period = camera->Programmed()->periodMs;
    // 25 lies within the range that was just told but has no mark. It must be refused without
    // touching the timing.
    EXPECT_EQ(SetClock(25), VY_ERROR_PARAMETER);
    EXPECT_EQ(camera->Programmed()->periodMs, period);

    EXPECT_EQ(Core(0x005), 220u);
    // The factor is relative to the gain at 0, where 100 stands for once. It is reckoned from what
    // the simulated camera applies and may differ by 2 percent.
    const double least = camera->Programmed()->gains.green;
    ASSERT_EQ(SetGain(100), 0);
    const double factor = 100 * camera->Programmed()->gains.green / least;
    EXPECT_NEAR(vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_OF, 100), factor, factor * 0.02);
    ASSERT_EQ(SetClock(26), 0);
    // The gain of 100 stays in force with the new clock. Had the change just loaded the calibrated
    // value, this would be 220 again.
    EXPECT_EQ(Core(0x005), 811u);
}

TEST_F(Tb3, OpensWithADamagedCalibrationOnlyWhenAllowed)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = kMono}));
    const std::vector<uint8_t> good = camera->ReadMemory(FactoryBlocks, kBlockAddress, 200);
    // One bit is flipped at a time in a copy of the good block, so the damage doesn't add up.
    for (size_t at : {0, 16, 17, 24, 60}) { // tag, length, number of entries, a value
        std::vector<uint8_t> damaged = good;
        damaged[at] ^= 0x80;
        camera->WriteMemory(FactoryBlocks, kBlockAddress, damaged);
        EXPECT_EQ(Reopen(), VY_ERROR_NOT_CALIBRATED) << at;
        // A refused opening has to let go of the camera and must not repair or rewrite its memory.
        EXPECT_FALSE(camera->InUse());
        EXPECT_EQ(camera->ReadMemory(FactoryBlocks, kBlockAddress, 200), damaged);
    }

    // The block with the last damage is still in the camera, so the registers below are what the
    // driver uses without a calibration.
    AllowUncalibrated();
    ASSERT_EQ(Reopen(), 0);
    ASSERT_EQ(SetClock(30), 0);
    EXPECT_EQ(Core(0x036) & 0xFFF, 3u | 31 << 6);
    EXPECT_EQ(Core(0x035), 0x133033u);
    EXPECT_EQ(Core(0x033) >> 8 & 63, 14u);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y}));

    // Uncalibrated cameras are still allowed here, yet three of these are refused: the permission
    // doesn't extend to a block that is whole but names a wrong field.
    for (uint32_t id : {0x100u, 0xFF008036u, 0x2800'8036u, 0x1D00u}) { // no such field, or not in this camera
        Store(Calibration(id, 67));
        EXPECT_EQ(Reopen() == 0, id == 0xFF008036)
            << std::hex << id; // those of the first core are passed over
    }
}

TEST_F(Tb3, GivesTheIcx655ItsSubstrateVoltage)
{
    ASSERT_NO_FATAL_FAILURE(OpenSmall(kWithLevels));
    EXPECT_NEAR(Brightness(240), 240, 2);

    // The code 53 is one that the level table doesn't know either.
    camera->WriteMemory(FactoryBlocks, kLevelAddress + 3, std::vector<uint8_t>{53});
    EXPECT_NE(Reopen(), 0) << "no such code";
    AllowUncalibrated();
    ASSERT_EQ(Reopen(), 0);
    // 700 * 4 is 2800 or 0x0AF0, the same two bytes that the table sends for a level of 9.65.
    EXPECT_EQ(camera->Register(15, 0), 700u * 4);
    // The camera's memory still holds 53, so the new level after the change of clock comes from
    // this field.
    Store(Calibration(0x1D00, 'W'));
    ASSERT_EQ(Reopen(), 0);
    ASSERT_EQ(SetClock(22), 0);
    EXPECT_EQ(camera->Register(15, 0), 32u * 4);
}

TEST_F(Tb3, TakesEveryImageFormatThatItOffers)
{
    for (const auto& [id, count] : {std::pair(kColor, 12u), {kWholeOnly, 1u}}) {
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = uint16_t(id)}));
        const std::vector<VY_IMAGE_FORMAT> formats = ImageFormats();
        EXPECT_EQ(formats.size(), count);
        for (const VY_IMAGE_FORMAT& format : formats) {
            EXPECT_EQ(Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, format.id), 0) << format.caption;
            const Picture picture = Take(sim::Tiles);
            EXPECT_EQ(std::pair(uint32_t(picture.width), uint32_t(picture.height)),
                      std::pair(format.width, format.height));
            // Area() is asked for each format, as formats may lie at different places. The
            // fixture's own area is not set here, because OpenSmall wasn't called.
            EXPECT_TRUE(ShowsTiles(picture, {.left = Area().x, .top = Area().y})) << format.caption;
        }
    }
}

TEST_F(Tb3, IsNotOnOtherBoards)
{
    world.Plug({.sensorId = 154, .boardType = 0x60});
    EXPECT_NE(vy_InitCamera(&handle, 0), 0);
    // No camera was opened, so the fixture must not be left with a handle.
    handle = 0;
}

TEST(Tb3Description, NeedsNoCamera)
{
    RecordedDevice device;
    const auto camera = camera::MakeDescribingCamera(155, device.base);
    SensorInfoRecord info{};
    std::array<ColorCorrectionSet, 3> sets;
    uint32_t kinds = 0;
    ASSERT_EQ(camera->GetSensorInfo(&info) | camera->GetColorCorrectionMatrix(&kinds, sets), 0);
    EXPECT_EQ(std::pair(info.width, info.height), std::pair(1280u, 960u));
    EXPECT_EQ(kinds, 5u);
    EXPECT_EQ(sets[2].matrix[4], 1.48);
    // The description comes from tables alone; not one request went to the device.
    EXPECT_TRUE(device.log.empty());
}

TEST(Tb3HotPixels, OfTwoSensorsLieOneColumnEarlierWhenBinned)
{
    for (const auto& [id, column] : {std::pair(154, 49), {157, 49}, {384, 50}}) {
        for (bool inCamera : {false, true}) {
            HotPixelGeometry geometry{};
            geometry.sensorId = id;
            geometry.binning = VY_BINNING_X2;
            geometry.correctedInCamera = inCamera;
            // Column 100 halved is 50; sensors 154 and 157 have it at 49, whether or not the
            // camera corrects the pixels itself.
            EXPECT_EQ(MapPixels({{100, 10}}, geometry, ListOwner::Camera).at(0).x, column) << id;
        }
    }
}

// The core's registers are tried three times, so one failure is no test of them.
struct FailingTb3 : Tb3
{
    void SetUp() override
    {
        ASSERT_NO_FATAL_FAILURE(OpenSmall(kMono));
        // This comes after the opening, which would otherwise be the first to run into the
        // failures.
        camera->FailInARow(3);
    }
};

TEST_F(FailingTb3, OpensWithImagesOrNotAtAll)
{
    ExpectOpenToFailCleanly(41);
}

TEST_F(FailingTb3, LeavesAnErrorOrTheNewArea)
{
    const VY_RECT other{300, 400, 64, 120};
    const auto check = [&](int32_t result) {
        // An error may leave either area, so the image is checked here just after a success.
        // Setting the former area must then work in both cases, and it also prepares the next
        // round.
        if (result == 0)
            EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = other.x, .top = other.y}));
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y}));
    };
    ForEachFailingRequest([&] { return Tell(vy_AOI, VY_AOI_SET, other); }, check);
}

TEST_F(FailingTb3, LeavesTheClockThatItTells)
{
    // The result is ignored on purpose: whether the change worked or not, the rate that the driver
    // tells must be the one that the camera runs at. The clock then goes back to 21, where
    // OpenSmall left it.
    const auto check = [&](int32_t) {
        double rate = 0;
        ASSERT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
        ASSERT_TRUE(camera->Programmed());
        EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / rate, 0.01);
        ASSERT_EQ(SetClock(21), 0);
    };
    ForEachFailingRequest([&] { return SetClock(40); }, check);
}

TEST_F(FailingTb3, LeavesTheTimingThatItTells)
{
    // The functions outlive this call, so they capture its parameters by value.
    const auto set = [&](double ms, double rate, uint32_t isLong, int32_t binning) {
        return std::array<std::function<int32_t()>, 4>{
            [=, this] { return Tell(vy_Exposure, VY_EXPOSURE_SET, ms); },
            [=, this] { return vy_SetFrameRate(handle, rate, nullptr); },
            [=, this] { return Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, isLong); },
            [=, this] { return vy_SetBinning(handle, binning); },
        };
    };
    // Both lists have the same order, so back[n] undoes changes[n].
    const auto changes = set(5, 3, 1, VY_BINNING_X2 | VY_BINNING_Y2), back = set(20, 10, 0, VY_BINNING_OFF);
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, 512, 480}), 0);
    for (size_t n = 0; n < changes.size(); ++n) {
        SCOPED_TRACE(n);
        // Exposure and rate are reset for each change, because long exposures or binning may have
        // moved them and back[n] restores one setting only.
        ASSERT_EQ(back[0]() | back[1](), 0);
        const auto check = [&](int32_t) {
            double rate = 0;
            ASSERT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
            ASSERT_TRUE(camera->Programmed());
            EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / rate, 0.01);
            EXPECT_NEAR(camera->Programmed()->exposureMs, Ask<double>(vy_Exposure, VY_EXPOSURE_GET), 0.01);
            ASSERT_EQ(back[n](), 0);
        };
        ForEachFailingRequest(changes[n], check);
    }
}

TEST_F(FailingTb3, GoesOnWithTheFormerTrigger)
{
    patience = 100;
    const auto trigger = [&](int32_t mode) { return vy_SetExternalTrigger(handle, mode); };
    ExpectChangeToFailCleanly([&] { return trigger(VY_TRIGGER_SOFTWARE); },
                              [&] { return trigger(VY_TRIGGER_OFF); });
    // The second half runs the other way, from a waiting camera to a free-running one, so it has
    // to start with the trigger on.
    ASSERT_EQ(trigger(VY_TRIGGER_SOFTWARE), 0);
    ExpectChangeToFailCleanly([&] { return trigger(VY_TRIGGER_OFF); },
                              [&] { return trigger(VY_TRIGGER_SOFTWARE); });
}

TEST_F(FailingTb3, LeavesTheDepthOfItsColorMode)
{
    const double period = camera->Programmed()->periodMs;
    const auto check = [&](int32_t) {
        const bool deep = vy_SetColorMode(handle, VY_GET_COLOR_MODE) == VY_CM_MONO12;
        ASSERT_TRUE(camera->Programmed());
        // The driver's color mode and the depth in the core must agree after a failure. If they
        // didn't, the samples would be read with the wrong size.
        EXPECT_EQ(Core(t3::TCMODE2) >> 2, deep ? 2u : 0u);
        EXPECT_EQ(camera->Programmed()->periodMs, period);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    };
    // The rounds must start from 8 bits, as the check does at its end, or the first change might
    // have nothing to do.
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    ForEachFailingRequest([&] { return vy_SetColorMode(handle, VY_CM_MONO12); }, check);
}

}
