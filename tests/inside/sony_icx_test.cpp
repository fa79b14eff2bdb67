// What only the classic CCD cameras have, through the C interface and in their images.
#include "camera/legacy_ccd/ad9895.h"
#include "core/library.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "tests/eventually.h"
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

namespace {

// Ids of the mono sensors. The tests get the colour one by adding 1, as with kIcx424 + 1 = 131.
constexpr uint16_t kIcx204 = 128, kIcx424 = 130, kIcx414 = 136, kIcx098 = 144, kIcx415 = 146, kIcx205 = 150,
                   kIcx274 = 152; // mono

// A message to the front end that begins so, from its kind on.
bool Carries(const sim::Request& request, std::vector<int> bytes)
{
    // The callers leave out the two bytes with which these messages start. What follows the given
    // bytes in the request is not compared.
    bytes.insert(bytes.begin(), {0x40, 0x1C});
    // The code is checked first, because the bytes of other requests need not be laid out as a
    // CameraMessageRequest.
    return request.code == request::SendMessage &&
           std::equal(bytes.begin(), bytes.end(), &request.bytes[offsetof(CameraMessageRequest, message)]);
}

class SonyIcx : public SimulatedCameraTest
{
protected:
    SonyIcx() { failingStatus = kStatusTimeout; } // after an I/O error, cells are just sent again

    // Takes the name of a register, as in Cell("DOUTPHASE"), from which TgRegister gives the
    // address. The value is what the simulated chip holds, not what the library remembers.
    uint32_t Cell(legacy_ccd::TgRegister reg)
    {
        return camera->Register(sim::Camera::OwnDevices, reg.address);
    }
    double ExposureMs() { return Ask<double>(vy_Exposure, VY_EXPOSURE_GET); }

    // Compares what the interface tells with what the simulated camera was programmed to do. A
    // rate of 25 needs a period of 40 ms, give or take 0.1 ms; the exposures must agree to a
    // nanosecond.
    void ExpectTimingAsTold()
    {
        double rate = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
        const sim::Output output = camera->Programmed().value();
        EXPECT_NEAR(output.periodMs, 1000 / rate, 0.1);
        EXPECT_NEAR(output.exposureMs, ExposureMs(), 1e-6);
    }

    // To the pixel.
    testing::AssertionResult Shows(int left, int top, int factorY = 1)
    {
        // With a tolerance of 0 the pixels at the edges of the tiles count too, so a shift by one
        // shows. With a factor of 3, row 10 of the image should show row top + 30 of the sensor.
        return ShowsTiles(Take(sim::Tiles),
                          {.left = left, .top = top, .factorY = double(factorY), .tolerance = 0});
    }

    // Hands back the code instead of failing the test, for openings that should fail. The handle
    // stays 0 then, so that Close() has nothing to exit.
    int32_t Reopen()
    {
        Close();
        uint32_t opened = 0;
        const int32_t result = vy_InitCamera(&opened, 0);
        handle = result == 0 ? opened : 0;
        return result;
    }

    // Reads the record, lets `change` edit it and writes it back. The checksum is left to
    // `change`: it has to compute a new one after its edits if the record should still pass.
    void ChangeCalibration(const std::function<void(CcdRecord&)>& change)
    {
        CcdRecord record;
        std::memcpy(&record, camera->ReadMemory(FactoryBlocks, 131, sizeof record).data(), sizeof record);
        change(record);
        camera->WriteMemory(FactoryBlocks, 131, {reinterpret_cast<uint8_t*>(&record), sizeof record});
    }
};

struct EachSonyIcx : SonyIcx, testing::WithParamInterface<uint16_t>
{
    void SetUp() override { OpenSensor({.sensorId = GetParam()}); }
};

INSTANTIATE_TEST_SUITE_P(, EachSonyIcx,
                         testing::Values(kIcx098, kIcx204, kIcx205, kIcx274, kIcx414, kIcx415, kIcx424),
                         testing::PrintToStringParamName());

TEST_P(EachSonyIcx, ShowsAnyAreaToThePixel)
{
    const VY_RECT whole = Area();
    const auto least = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MIN);
    const int wide = std::max(least.x, 48), high = least.y + 1;
    // Two opposite corners and an odd place between them. If the whole were 640 x 480 and the
    // least height 120, the second area would begin at 592, 359.
    for (const VY_RECT area : {VY_RECT{0, 0, wide, high},
                               {whole.width - wide, whole.height - high, wide, high},
                               {37, 3, wide, high}}) {
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);
        EXPECT_TRUE(Shows(area.x, area.y));
        ExpectTimingAsTold();
    }
}

TEST_P(EachSonyIcx, BinningAddsRowsAndSubsamplingLeavesThemOut)
{
    const VY_RECT whole = Area();
    for (const auto reduce : {vy_SetBinning, vy_SetSubSampling})
        for (const auto& [mode, factor] :
             {std::pair{VY_BINNING_Y2, 2}, {VY_BINNING_Y3, 3}, {VY_BINNING_Y4, 4}}) {
            // Modes that the sensor does not offer are passed over, separately for binning and
            // subsampling.
            if (!(reduce(handle, VY_GET_BINNING_CAPS) & mode))
                continue;
            SCOPED_TRACE(factor);
            ASSERT_EQ(reduce(handle, mode), 0);
            EXPECT_TRUE(Shows(0, 0, factor));
            // Rows that are added make the image brighter by their number, so the gain seen is the
            // factor. Rows that are left out change no brightness, so it stays 1.
            EXPECT_DOUBLE_EQ(camera->Programmed()->gains.green, reduce == vy_SetBinning ? factor : 1);
            ExpectTimingAsTold();
            ASSERT_EQ(reduce(handle, VY_BINNING_OFF), 0);
            // Switching the reduction off need not bring the old area back, and the next mode
            // should start from the whole.
            ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, whole), 0);
        }
}

TEST_P(EachSonyIcx, RefusesToBinAnAreaThatWouldGetTooLow)
{
    const VY_RECT whole = Area();
    for (const auto& [mode, next] :
         {std::pair{VY_BINNING_Y2, VY_BINNING_Y3}, {VY_BINNING_Y3, VY_BINNING_Y4}}) {
        ASSERT_EQ(vy_SetBinning(handle, mode), 0);
        const auto least = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MIN),
                   most = Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX);
        // The lowest area that the present binning allows, at the bottom edge. The next factor
        // would make fewer rows of the same part of the sensor, which is below the minimum.
        const VY_RECT lowest{0, most.y - least.y, most.x, least.y};
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, lowest), 0);
        EXPECT_EQ(vy_SetBinning(handle, next), VY_ERROR_PARAMETER);
        // A refusal must change nothing: the mode, the image and the height are checked to be
        // those from before.
        EXPECT_EQ(vy_SetBinning(handle, VY_GET_BINNING), mode);
        const int factor = vy_SetBinning(handle, VY_GET_BINNING_Y);
        // The position counts rows of the binned image. With a factor of 2, row 120 of the area
        // lies at row 240 of the sensor.
        EXPECT_TRUE(Shows(0, lowest.y * factor, factor));
        EXPECT_EQ(Area().height, least.y);
        ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_OFF), 0);
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, whole), 0);
    }
}

TEST_F(SonyIcx, SubsampledRowsKeepTheRateThatTheyWereTold)
{
    // The board is given with the capability for subsampling, which the test needs for
    // VY_BINNING_Y4.
    constexpr sim::Board kBoard = sim::Board{0x80}.With(sim::capability::Subsampling);
    constexpr double kLineMs = 0.12;
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = kIcx205, .board = kBoard}));
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_Y4), 0);
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 136, 320, 120}), 0);
    // The period in force with the small subsampled area. After the cable was out, the camera must
    // get the same one, to a tenth of a line.
    const double shortest = camera->Programmed()->periodMs;
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_NEAR(camera->Programmed()->periodMs, shortest, kLineMs / 10);
    ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
    // Ten images a second are 100 ms, and the period may miss that by one line at most.
    EXPECT_NEAR(camera->Programmed()->periodMs, 100, kLineMs);
}

// The firmware makes another frame for a trigger than it does running free.
TEST_P(EachSonyIcx, TriggeredImagesGetTheirExposure)
{
    UseSmallArea();
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    Take(sim::Tiles);
    // The step of the exposure serves as the length of a line in the tolerances below.
    const double line = Ask<double>(vy_Exposure, VY_EXPOSURE_INC);
    // Short exposures grow by half a line, to come between the lines as well, and long ones by a
    // tenth, to reach 4 s in few steps. The change comes at 5 lines: with lines of 0.04 ms, at 0.2
    // ms.
    for (double ms = Ask<double>(vy_Exposure, VY_EXPOSURE_MIN); ms < 4000;
         ms = std::max(ms + line / 2, ms * 1.1)) {
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, ms), 0);
        ASSERT_NEAR(ExposureMs(), ms, 2 * line);
        // Stricter than the check above: the exposure told may be off the wish by two lines, but
        // what the camera does may be off the exposure told by hardly more than one.
        ASSERT_NEAR(camera->Programmed()->exposureMs, ExposureMs(), 1.01 * line) << ms;
    }
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 150000.0),
              0); // more clocks than a register of 32 bits holds
    EXPECT_NEAR(ExposureMs(), 150000, 2 * line);
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 3900.0), 0);
    const double longExposure = ExposureMs();
    // A camera that comes back has lost its registers, so the long exposure has to be programmed
    // anew.
    ASSERT_NO_FATAL_FAILURE(Replug());
    Take(sim::Tiles);
    EXPECT_NEAR(camera->Programmed()->exposureMs, longExposure, line);

    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    Take(sim::Tiles);
    // The long exposure was set under the trigger. Running free, the exposure has to fit into the
    // frame again, whichever of the two was changed for that.
    EXPECT_LT(camera->Programmed()->exposureMs, camera->Programmed()->periodMs);
}

// The last frame of an exposure ends it, so it begins in the first, as late as it is short of whole frames.
TEST_P(EachSonyIcx, FlashesFromTheFirstFrameOfALongExposureOn)
{
    double fps = 5;
    ASSERT_EQ(vy_SetFrameRate(handle, fps, &fps), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    ASSERT_EQ(vy_SetFlashDelay(handle, 0, 1000), 0);
    // Uses the rate that was reached, which the call above wrote back to `fps`.
    const double frame = 1000 / fps;
    // With frames of 200 ms these are 200.01, 300 and 600.01 ms, which take 2, 2 and 4 frames. The
    // exposure of 300 ms ends at 400 ms, so the flash should begin at about 100 ms.
    for (const double ms : {frame + 0.01, 1.5 * frame, 3 * frame + 0.01}) {
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, ms), 0);
        const double begin = LastSent<CaptureIoBlock>(request::IoBlock).flashPeriod / 1000.0;
        EXPECT_NEAR(begin + ExposureMs(), std::ceil(ms / frame) * frame, 1);
    }
}

TEST_F(SonyIcx, IsACcdWithItsFormats)
{
    // The colour sensor on a GigE board, so this covers the other connection as well.
    OpenSensor({.sensorId = kIcx415 + 1}, true);
    uint8_t ccd = 0;
    EXPECT_EQ(vy_IsCCDSensor(handle, &ccd), 0);
    EXPECT_EQ(ccd, 1);
    VY_SENSOR_INFO info{};
    ASSERT_EQ(vy_GetSensorInfo(handle, &info), 0);
    EXPECT_STREQ(info.model, "VY675KD-C");
    EXPECT_EQ(Ask<uint32_t>(vy_ImageFormat, VY_IMAGE_FORMAT_COUNT), 8u);
    ASSERT_EQ(Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, uint32_t{18}), 0);
    EXPECT_EQ(Area().width, 320);
    // The format chose the area, so the image is compared with the place that the camera now
    // tells.
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = Area().x, .top = Area().y}));
}

TEST_F(SonyIcx, EachColorHasItsGain)
{
    OpenSensor({.sensorId = kIcx424 + 1});
    UseSmallArea();
    ASSERT_EQ(vy_SetHardwareGain(handle, 0, 0, 0, 0), 0);
    // Raw images, because a conversion would mix the colours of neighbouring pixels. A wall of 50
    // leaves room for the gain: 50 * 3.9 = 195 is still below 255.
    const Picture plain = Take(sim::Wall(50, 50, 50), VY_CM_SENSOR_RAW8);
    // The 100 should act on the pixel at 0, 0 and the 50 on the one at 1, 1. The pixel between
    // them belongs to a gain that is kept, so it must not change at all.
    ASSERT_EQ(vy_SetHardwareGain(handle, VY_KEEP, 100, VY_KEEP, 50), 0);
    const Picture gained = Take(sim::Wall(50, 50, 50), VY_CM_SENSOR_RAW8);
    EXPECT_NEAR(gained.At(0, 0), plain.At(0, 0) * 3.9, 4);
    EXPECT_EQ(gained.At(1, 0), plain.At(1, 0));
    EXPECT_NEAR(gained.At(1, 1), plain.At(1, 1) * 2.04, 3);
    EXPECT_EQ(vy_SetGainBoost(handle, 1), VY_ERROR_NOT_SUPPORTED);
}

TEST_F(SonyIcx, FactorsOfAGainAreSeenOrRefused)
{
    OpenSensor({.sensorId = kIcx424});
    // Factors are in hundredths, and the call answers with the one that it reached: 200 is twice
    // the signal. Channel 0 is for all colours, channel 1 for red.
    const auto set = [&](int channel, int factor) {
        return vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_SET + channel, factor);
    };
    EXPECT_NEAR(set(0, 200), 200, 3);
    EXPECT_NEAR(camera->Programmed()->gains.green, 2, 0.03);
    EXPECT_EQ(set(1, 150), -1) << "a mono sensor";
    OpenSensor({.sensorId = kIcx424 + 1});
    // Red starts at its lowest gain, so that the ratio below comes from the factor alone.
    ASSERT_EQ(vy_SetHardwareGain(handle, VY_KEEP, 0, VY_KEEP, VY_KEEP), 0);
    const double red = camera->Programmed()->gains.red;
    EXPECT_NEAR(set(1, 150), 150, 3);
    EXPECT_NEAR(camera->Programmed()->gains.red / red, 1.5, 0.03);
}

TEST_F(SonyIcx, BoostBlackLevelAndTestImagesChangeThePixels)
{
    OpenSensor({.sensorId = kIcx424});
    UseSmallArea();
    const double plain = Brightness();
    ASSERT_EQ(vy_SetGainBoost(handle, 1), 0);
    // A mean of 60 would become 117. The same is expected after the cable was out, so the boost
    // has to be set again then.
    EXPECT_NEAR(Brightness(), plain * 1.95, 2);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_NEAR(Brightness(), plain * 1.95, 2);
    ASSERT_EQ(vy_SetGainBoost(handle, 0), 0);

    // The 0 comes last and switches the test images off, so the check of the black level below
    // sees the wall again.
    for (const auto& [image, level] : {std::pair{1, 255.0}, {2, 0.0}, {0, plain}}) {
        ASSERT_EQ(vy_SetSensorTestImage(handle, image, 0), 0);
        EXPECT_EQ(Brightness(), level);
        // The sensor must come out of standby with the test image that it had.
        ASSERT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY, 1), 0);
        ASSERT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY, 0), 0);
        EXPECT_EQ(Brightness(), level);
    }
    // Two test images at once are refused, though the sensor has each of them.
    EXPECT_NE(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_WHITE | VY_TEST_IMAGE_BLACK, 0), 0);
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 255u), 0);
    // The highest black level lifts the image by 16 grey levels, so a mean of 60 would become 76.
    EXPECT_NEAR(Brightness(), plain + 16, 1);
}

TEST_F(SonyIcx, FlashCoversTheExposure)
{
    OpenSensor({.sensorId = kIcx098});
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 10.0), 0);
    const sim::Output output = camera->Programmed().value();
    uint32_t delay = 0, duration = 0;
    ASSERT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
    EXPECT_NEAR(duration, output.exposureMs * 1000, 1);
    // Running free, the exposure lies at the end of the frame, so the flash waits for the rest of
    // the period. With 20 clocks a microsecond, the last term takes off (3120 - 506) / 20 = 130.7
    // us. The tolerance of 40 us is just over one line of 780 clocks, or 39 us.
    EXPECT_NEAR(delay, (output.periodMs - output.exposureMs) * 1000 - (4 * 780 - 506) / 20.0, 40);

    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    ASSERT_EQ(vy_GetGlobalFlashDelays(handle, &delay, &duration), 0);
    // Under a trigger there is no rest of a frame to wait for, and the duration stays that of the
    // exposure.
    EXPECT_EQ(delay, 0u);
    EXPECT_NEAR(duration, output.exposureMs * 1000, 1);
}

// The window that a trigger opens is at least 150 us long, and a short exposure lies at its end.
TEST_F(SonyIcx, TriggeredFlashWaitsForTheLastSubstratePulse)
{
    OpenSensor({.sensorId = kIcx098});
    // The offset is asked from the sensor itself, past the C interface.
    CSensorBase& sensor = GetLibrary().GetDevice(handle)->sensor;
    const auto flashStart = [&](double ms) {
        uint32_t us = 0;
        EXPECT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, ms), 0);
        EXPECT_EQ(sensor.GetFlashOffset(&us), 0);
        return us;
    };
    EXPECT_EQ(flashStart(10), 0u);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    // Whole microseconds, cut by the division of integers: 1663 / 20 gives 83 here, and 4003 / 20
    // gives 200 for the short exposure below.
    EXPECT_EQ(flashStart(10), (2 * 780 + 103) / 20u);
    EXPECT_EQ(flashStart(0.06), (5 * 780 + 103) / 20u);
}

TEST_F(SonyIcx, PlainExposureOfTheFrontEndReachesTheFirmware)
{
    OpenSensor({.sensorId = kIcx098});
    auto device = GetLibrary().GetDevice(handle);
    legacy_ccd::CAD9895 frontEnd(device->base);
    // This front end was made by hand beside the one of the open camera, so it gets its timing
    // here before it can compute an exposure.
    frontEnd.timing = {.hdLength = 780, .subEnd = 103, .sgStart = 506};
    frontEnd.timing.SetVdLen(510);
    const double reached = frontEnd.SetExposure(5, 20, false);
    // One line is 780 clocks at 20 MHz, or 0.039 ms. The exposure goes in such steps, so what was
    // reached may be off by one, but the camera must do exactly what was answered.
    EXPECT_NEAR(reached, 5, 0.039);
    EXPECT_NEAR(camera->Programmed()->exposureMs, reached, 1e-6);
    EXPECT_TRUE(
        Carries(camera->Requests().back(), {8, 0, 0, 0, 1, 127, 0, 129, 1, 127, 1, 254, 1, 127, 1, 254, 1}));
}

TEST_F(SonyIcx, StoppingLiveImagesHoldsTheSync)
{
    OpenSensor({.sensorId = kIcx414});
    UseSmallArea();
    Prepare();
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // Starting may send the same message, so just the requests of the stop are counted.
    camera->ForgetRequests();
    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(std::ranges::count_if(camera->Requests(),
                                    [](auto& request) {
                                        return Carries(request, {1, 3});
                                    }),
              1);
}

// ---- Calibration

TEST_F(SonyIcx, PhasesFollowTheClockWithinTheCalibratedRange)
{
    OpenSensor({.sensorId = kIcx098});
    EXPECT_EQ(Cell("H1HBLKRETIME"), 1u);
    EXPECT_EQ(Cell("SHPPOSLOC"), 24u);
    ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 30u), 0);
    EXPECT_EQ(Cell("DOUTPHASE"), 45u);
    // With the record as it came, 30 is the fastest clock.
    EXPECT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 31u), VY_ERROR_PARAMETER);

    ChangeCalibration([](CcdRecord& record) {
        record.revision = 3;
        record.lowestClock = 12;
        // Comes last, as it covers the values above. With the old checksum the camera would not
        // open.
        record.crc = record.ComputeCrc();
    });
    // The changed record is expected to count from the next opening on, with other phases and a
    // lowest clock of 12.
    ASSERT_EQ(Reopen(), 0);
    EXPECT_EQ(Cell("H1HBLKRETIME"), 0u);
    EXPECT_EQ(Cell("SHPPOSLOC"), 22u);
    EXPECT_EQ(Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE).min, 12u);
    EXPECT_TRUE(Shows(0, 0));
}

TEST_F(SonyIcx, UnlockedClocksEndWithTheCalibration)
{
    const SettingsFolder settings;
    // Written before the camera opens, so that the setting is there when it is read.
    settings.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nUnlockMaxPclk = 1\n");
    OpenSensor({.sensorId = kIcx098});
    CSensorBase& sensor = GetLibrary().GetDevice(handle)->sensor;
    EXPECT_EQ(sensor.SetPixelClock(41), 0);
    // Unlocking goes beyond the 30 of the test above, but ends at 41. The sensor is called
    // directly, so the code is the internal one and not VY_ERROR_PARAMETER.
    EXPECT_EQ(sensor.SetPixelClock(42), kInvalidParameter);
    EXPECT_EQ(Cell("DOUTPHASE"), 50u);
}

TEST_F(SonyIcx, DamagedCalibrationIsTold)
{
    const SettingsFolder settings;
    const struct
    {
        uint32_t at; // from the tag on
        std::vector<uint8_t> bytes;
        // If false, the checksum in the record is set to 0 first. The last case then gets past the
        // check that stops the second one, and is refused for its value.
        bool keepsCrc;
        int32_t code;
        // Whether the camera opens after all once OpenUncalibratedCameras is set. If not, the code
        // stays the same.
        bool tolerable;
    } cases[]{
        {0, {'X'}, true, VY_ERROR_NOT_CALIBRATED, true},        // no tag
        {3 + 100, {63}, true, VY_ERROR_CRC, true},              // a value
        {3, {0xFF, 0xFF}, true, VY_ERROR_STRUCT_SIZE, false},   // too long
        {3, {100, 0}, true, VY_ERROR_STRUCT_SIZE, true},        // cut
        {3 + 716, {200}, false, VY_ERROR_NOT_CALIBRATED, true}, // a lowest clock that there isn't
    };
    for (const auto& [at, bytes, keepsCrc, code, tolerable] : cases) {
        SCOPED_TRACE(at);
        // Takes back the permission that the round before has written. The camera plugged in next
        // is a new one, with its memory undamaged.
        settings.Write("machine.ini", "");
        OpenSensor({.sensorId = kIcx414});
        if (!keepsCrc)
            ChangeCalibration([](CcdRecord& record) { record.crc = 0; });
        camera->WriteMemory(FactoryBlocks, CcdRecord::kAddress + at, bytes);
        // Taken after the damage, to show at the end that neither attempt to open has written to
        // the factory's memory.
        const auto memory = camera->ReadMemory(FactoryBlocks, 0, 1024);
        EXPECT_EQ(Reopen(), code);
        EXPECT_FALSE(camera->InUse());

        settings.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nOpenUncalibratedCameras = 1\n");
        EXPECT_EQ(Reopen(), tolerable ? 0 : code);
        if (tolerable)
            EXPECT_TRUE(Shows(0, 0));
        EXPECT_EQ(camera->ReadMemory(FactoryBlocks, 0, 1024), memory);
    }
}

// ---- Moving the image

TEST_F(SonyIcx, TimingRegistersReachTheChipOrShiftTheImage)
{
    OpenSensor({.sensorId = kIcx415});
    const VY_RECT area = UseSmallArea();
    ASSERT_EQ(vy_WriteTimingRegister(handle, 17, 29, 1), 0);
    EXPECT_EQ(Cell("DOUTPHASE"), 17u);
    ASSERT_EQ(vy_WriteTimingRegister(handle, 3, 4097, 0), 0);
    EXPECT_TRUE(Shows(area.x + 3, area.y));
    // Replaces the shift above and does not add to it: the image is then 2 columns to the left of
    // the area, not 1 to the right.
    ASSERT_EQ(vy_WriteTimingRegister(handle, 2, 4096, 0), 0);
    EXPECT_TRUE(Shows(area.x - 2, area.y));
}

TEST_F(SonyIcx, OffsetFileMovesTheImageAndItsHotPixels)
{
    const SettingsFolder folder;
    const auto before = std::filesystem::current_path();
    // The offset file is looked for in the current directory. The checks in the loop let the test
    // go on when they fail, so that it gets to the last line, which puts the directory back.
    std::filesystem::current_path(folder.Path());
    OpenSensor({.sensorId = kIcx205});
    camera->WriteMemory(FactoryBlocks, 32, std::vector<uint8_t>{'B', 'A', 'D', 1, 0, 100, 0, 50, 0});
    for (const int offset : {0, 21}) {
        folder.Write("vyra_sony_icx_205.ini", "[ROI]\nHorizontalOffset=" + std::to_string(offset));
        // The file has changed, and the camera is opened anew to take its offset.
        EXPECT_EQ(Reopen(), 0);
        const VY_RECT area = UseSmallArea();
        EXPECT_TRUE(Shows(area.x + offset, area.y));
        uint16_t list[3]{};
        EXPECT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_GET_FACTORY, list, sizeof list), 0);
        // The image begins further right by the offset, so a hot pixel moves left in it: 156
        // without an offset, and 156 - 21 = 135 with one.
        EXPECT_EQ(list[1], 100 + 56 - offset);
    }
    std::filesystem::current_path(before);
}

// ---- Failing requests

TEST_F(SonyIcx, OpensOrTellsWhicheverRequestFails)
{
    OpenSensor({.sensorId = kIcx424});
    // Every eleventh request stands for all of them, beginning with 1, 12 and 23.
    ExpectOpenToFailCleanly(11);
}

TEST_F(SonyIcx, DoesNotOpenWithItsTimingCoreLeftInReset)
{
    OpenSensor({.sensorId = kIcx205});
    const std::vector<sim::Request> requests = camera->Requests();
    // Searches from the end, for the last message that takes the timing core out of its reset.
    const auto last = std::find_if(requests.rbegin(), requests.rend(), [](const sim::Request& request) {
        return Carries(request, {6, 1, legacy_ccd::TgRegister("TGCORE_RSTB").address, 0, 1});
    });
    // The capture thread asks the driver, too, so another request may have that number.
    EXPECT_TRUE(Eventually([&] {
        Close();
        // The distance to rend() is the number of the request counted from 1, as FailRequest()
        // wants it: the seventh of ten requests gives 7.
        camera->FailRequest(requests.rend() - last, failingStatus);
        // The opening comes first, and the cell is read after it.
        const bool isOpen = Reopen() == 0, isInReset = Cell("TGCORE_RSTB") == 0;
        EXPECT_FALSE(isOpen && isInReset);
        // The rounds go on until the failure has hit the right message and the core is in reset.
        // In each of them, a camera that opened must have its core running.
        return isInReset;
    }));
}

TEST_F(SonyIcx, ChangesAreDoneOrToldWhicheverRequestFails)
{
    OpenSensor({.sensorId = kIcx414});
    const VY_RECT area = UseSmallArea(), other{20, 30, 64, 130};
    const auto check = [&](int32_t result) {
        // Done or not, the image must show the area that the camera tells. The timing is compared
        // just after a success, and then both settings go back for the next round.
        EXPECT_TRUE(Shows(Area().x, Area().y));
        if (result == 0)
            ExpectTimingAsTold();
        EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);
        EXPECT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 20u), 0);
    };
    ForEachFailingRequest([&] { return Tell(vy_AOI, VY_AOI_SET, other); }, check);
    ForEachFailingRequest([&] { return Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 28u); }, check);
    ForEachFailingRequest([&] { return vy_SetFrameRate(handle, 12, nullptr); },
                          [&](int32_t result) {
                              ExpectTimingAsTold();
                              // A rate of 12 needs 83.3 ms and the 30 from before 33.3 ms. So a
                              // period above 80 ms shows that the change was made, which must be
                              // so exactly when the call reports success.
                              EXPECT_EQ(result == 0, camera->Programmed()->periodMs > 80);
                              EXPECT_EQ(vy_SetFrameRate(handle, 30, nullptr), 0);
                          });
}

}
