// What only the module with the OV5640 has, through the C interface and seen in its images.
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "tests/eventually.h"
#include "tests/inside/module_camera.h"
#include "tests/process_counts.h"
#include "tests/settings_folder.h"

#include <cmath>
#include <filesystem>

namespace {

constexpr uint8_t kBus = 0x3C;

// Opens the module before each test, so that each starts with a camera just opened. Settings go in
// through the C interface and are checked in three places: the library's own answer, the registers
// or timing of the simulated sensor, and the image. Many tests replug the camera and look again,
// because the library has to write everything into a sensor that has forgotten it.
class OmniVisionModule : public ModuleCameraTest
{
protected:
    void SetUp() override { ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 119})); }

    uint32_t Register(uint32_t address) { return camera->Register(kBus, address); }
    // The sensor keeps 16-bit values in two registers, high byte first: 0x00 and 0xF2 make 242.
    uint32_t Word(uint32_t address) { return Register(address) << 8 | Register(address + 1); }
    int32_t SetStandby(bool on) { return vy_CameraStatus(handle, VY_STATUS_STANDBY, on); }
};

// ---- Images

TEST_F(OmniVisionModule, SavesTheFramesThatItCompresses)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "frame.jpg";
    const Picture frame = Take(sim::Tiles, VY_CM_JPEG, 24);
    VY_IMAGE_INFO info{};
    ASSERT_EQ(vy_GetImageInfo(handle, memory.id, &info, sizeof info), 0);
    ASSERT_EQ(vy_SaveImageEx(handle, file.c_str(), VY_FILE_JPEG, 0), 0);
    // Equal sizes show that the frame was written as it arrived and not compressed again.
    EXPECT_EQ(std::filesystem::file_size(file), info.compressed_size) << "the frame itself";
    EXPECT_EQ(vy_LoadImage(handle, file.c_str()), VY_ERROR_PARAMETER) << "no pixels among compressed images";

    // Loading a picture needs an image memory for pixels, which replaces the compressed one here.
    Prepare(VY_CM_BGR8_PACKED, 24);
    ASSERT_EQ(vy_LoadImage(handle, file.c_str()), 0);
    EXPECT_TRUE(ShowsTheMiddle(InMemory()));
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles, VY_CM_BGRA8_PACKED, 32)));
}

TEST_F(OmniVisionModule, CompressesAsMuchAsItIsTold)
{
    ExpectStrongerCompressionAtLowerLevels();
}

TEST_F(OmniVisionModule, SendsUncompressedImagesToo)
{
    const struct
    {
        int32_t mode, bits, converter;
        // What the flat colour of red 200, green 80 and blue 20 must become. In CbYCrY its
        // brightness is 0.299 * 200 + 0.587 * 80 + 0.114 * 20 = 109, found in the second and
        // fourth byte, with blue difference 77 and red difference 194 around it.
        std::vector<int> first; // bytes
    } cases[]{
        {VY_CM_CBYCRY_PACKED, 16, VY_CONVERTER_CAMERA, {77, 109, 194, 109}},
        {VY_CM_CBYCRY_PACKED, 16, VY_CONVERTER_JPEG, {77, 109, 194, 109}},
        {VY_CM_BGR8_PACKED, 24, VY_CONVERTER_MONO, {20, 80, 200}},
        {VY_CM_BGR8_PACKED, 24, VY_CONVERTER_JPEG, {20, 80, 200}},
        {VY_CM_BGRA8_PACKED, 32, VY_CONVERTER_MONO, {20, 80, 200}},
    };
    for (const auto& [mode, bits, converter, first] : cases) {
        SCOPED_TRACE(testing::Message() << "mode " << mode << ", converter " << converter);
        ASSERT_EQ(vy_SetColorConverter(handle, mode, converter), 0);
        const Picture picture = Take(sim::Flat(200, 80, 20), mode, bits);
        for (size_t n = 0; n < first.size(); ++n)
            EXPECT_NEAR(picture.bytes.at(n), first[n], 6) << n;
        // The pixels look alike whichever way they came, so only this bit tells whether the sensor
        // compressed them on the way.
        EXPECT_EQ((Register(0x3821) & 0x20) != 0, converter == VY_CONVERTER_JPEG);
    }
}

TEST_F(OmniVisionModule, ShowsAllOfTheSensorInEachOfItsSizes)
{
    ExpectTheMiddleInEachSize();
}

TEST_F(OmniVisionModule, IsTwiceAsFastWithHalfOfItsPixels)
{
    ASSERT_EQ(Use(kVga), 0);
    // The rate with all pixels, against which the faster modes below are measured.
    const double slow = HighestRate();
    ASSERT_EQ(Use(kFastVga), 0);
    EXPECT_NEAR(HighestRate(), 2 * slow, slow * 0.2);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));

    ASSERT_EQ(Use(kHd), 0);
    EXPECT_NE(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0) << "there is no such size";
    // The refused size must not linger: binning still reads as off, and the next image is whole.
    EXPECT_EQ(vy_SetBinning(handle, VY_GET_BINNING), 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));

    ASSERT_EQ(Use(k1280x960), 0);
    // Binning and subsampling both have to lead to the fast mode, halving 1280 to 640 columns and
    // reaching nearly twice the rate of kVga.
    for (const auto reduce : {vy_SetBinning, vy_SetSubSampling}) {
        ASSERT_EQ(reduce(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
        EXPECT_EQ(Area().width, 640);
        EXPECT_GT(HighestRate(), 1.8 * slow);
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_EQ(reduce(handle, VY_GET_BINNING), VY_BINNING_X2 | VY_BINNING_Y2);
        EXPECT_GT(HighestRate(), 1.8 * slow);
        EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
        ASSERT_EQ(reduce(handle, VY_BINNING_OFF), 0);
        EXPECT_EQ(Area().width, 1280);
    }
}

TEST_F(OmniVisionModule, IsAsFastWithAFile)
{
    const struct
    {
        const char* name;
        uint32_t format;
        // Halves the size after the format is chosen; null where the format is used as it is.
        int32_t (*reduce)(uint32_t, int32_t);
    } cases[]{
        {"a size of half of the pixels", kFastVga, nullptr},
        {"the other", kFastWvga, nullptr},
        {"binned", k1280x960, vy_SetBinning},
        {"subsampled", k1280x960, vy_SetSubSampling},
        {"all pixels", kVga, nullptr},
    };
    const SettingsFolder folder;
    const std::string file = folder.Path() / "fast.ini";
    for (const auto& [name, format, reduce] : cases) {
        SCOPED_TRACE(name);
        ASSERT_EQ(Use(format), 0);
        if (reduce)
            ASSERT_EQ(reduce(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
        const double rate = HighestRate();
        const int32_t width = Area().width;
        // The highest rate is the strictest test for the file: a fast mode's rate fits only once
        // that mode is back, so loading must not hold it to the limit of the format in use before.
        ASSERT_EQ(vy_SetFrameRate(handle, rate, nullptr), 0);
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        // Changes to a format other than the saved one, so that loading has something to undo.
        ASSERT_EQ(Use(format == kFastVga ? kVga : kFastVga), 0);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_EQ(Area().width, width);
        EXPECT_NEAR(1000 / camera->Programmed()->periodMs, rate, 0.01);
        if (reduce)
            EXPECT_EQ(reduce(handle, VY_GET_BINNING), VY_BINNING_X2 | VY_BINNING_Y2);
        EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    }
}

TEST_F(OmniVisionModule, TellsTheTimingOfEachOfItsModes)
{
    double off = 0;
    // Otherwise the sensor would go on choosing the exposure that is set by hand below.
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_SENSOR_BOTH, &off, nullptr), 0);
    for (const int32_t converter : {VY_CONVERTER_MONO, VY_CONVERTER_JPEG}) {
        ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, converter), 0);
        Take(sim::Tiles, VY_CM_BGR8_PACKED, 24);
        // Ten formats with four clocks and two converters make 80 combinations, each of which has
        // to give the period that the library reports.
        for (const uint32_t format : {4u, 5u, 6u, 20u, 8u, 9u, 12u, 32u, 13u, 31u}) {
            ASSERT_EQ(Use(format), 0);
            for (const uint32_t clock : {9u, 18u, 30u, 35u}) {
                SCOPED_TRACE(testing::Message()
                             << "format " << format << ", " << clock << " MHz, " << converter);
                ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock), 0);
                double rate = 0;
                // No mode here is expected to reach 100, so the library must come down to its
                // highest rate and return it.
                ASSERT_EQ(vy_SetFrameRate(handle, 100, &rate), 0);
                EXPECT_NEAR(rate, HighestRate(), rate * 1e-6);
                // Half of the longest exposure, as a value that differs from the limit and is
                // valid in each mode.
                const double exposure = Ask<double>(vy_Exposure, VY_EXPOSURE_MAX) / 2;
                ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, exposure), 0);
                // Empty while the sensor sends nothing, so it is checked before it is read.
                const auto programmed = camera->Programmed();
                ASSERT_TRUE(programmed) << "the sensor sends nothing";
                EXPECT_NEAR(programmed->periodMs, 1000 / rate, 0.01);
                EXPECT_NEAR(programmed->exposureMs, exposure, exposure * 0.01);
            }
        }
    }
    ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, VY_CONVERTER_MONO), 0);
    ASSERT_EQ(Use(kFullHd), 0);
    // Both ends count, so the window has 1713 - 242 + 1 = 1472 rows.
    EXPECT_EQ(Word(0x3802), 242u) << "first row";
    EXPECT_EQ(Word(0x3806), 1713u) << "last row";
}

TEST_F(OmniVisionModule, ZoomsUntilAPixelIsAPixel)
{
    for (const uint32_t format : {kHd, kVga, kFastVga, kFastWvga}) {
        SCOPED_TRACE(format);
        ASSERT_EQ(Use(format), 0);
        const auto range = Ask<VY_RANGE_D>(vy_Zoom, VY_ZOOM_RANGE);
        // The fast sizes use every second pixel, so a pixel of the image is reached at half the
        // zoom. With 2592 columns and an area of 640 the limit would be 4.05, or 2.025 in a fast
        // size.
        const double part = format == kFastVga || format == kFastWvga ? 2 : 1;
        EXPECT_DOUBLE_EQ(range.max, sensorWidth / part / Area().width);
        // Ends with 1.0 so that the next format starts without zoom.
        for (const double factor : {1.5, range.max, 1.0}) {
            ASSERT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, factor), 0);
            EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles), factor)) << factor;
        }
        EXPECT_NE(Tell(vy_Zoom, VY_ZOOM_SET, range.max + 0.1), 0);
    }
    ASSERT_EQ(Use(kHd), 0);
    ASSERT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, 2.0), 0);
    EXPECT_EQ(Word(0x3810), 664u);
    EXPECT_EQ(Word(0x3812), 368u);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles), 2));
}

// ---- Its own processing

TEST_F(OmniVisionModule, HoldsTheBrightnessThatItIsToldTo)
{
    const auto brightness = [&] { // once it has arrived
        // The first reading only gives the control time to settle; the second one counts.
        Brightness(100);
        return Brightness(100);
    };
    const double usual = brightness();
    double reference = 120;
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_REFERENCE, &reference, nullptr), 0);
    EXPECT_GT(brightness(), usual * 1.5);

    // By hand it goes on from there.
    double off = 0, isOn = 1;
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_SENSOR_BOTH, &off, nullptr), 0);
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_SENSOR_BOTH, &isOn, nullptr), 0);
    EXPECT_EQ(isOn, 0);
    const double held = Brightness(100);
    EXPECT_GT(held, usual * 1.5);
    // A new size changes the timing, yet exposure and gain set by hand must still give the same
    // brightness.
    ASSERT_EQ(Use(kVga), 0);
    EXPECT_NEAR(Brightness(100), held, 6);
}

TEST_F(OmniVisionModule, BalancesWhiteByHand)
{
    // Red divided by blue, as the bytes are in the order blue, green, red. A grey wall in balance
    // gives 1.
    const auto redness = [&] {
        const Picture picture = Take(sim::Wall(60, 60, 60));
        return picture.Mean(2) / picture.Mean(0);
    };
    EXPECT_NEAR(redness(), 1, 0.1);
    double off = 0, red = 121, blue = 34;
    uint32_t on = VY_WB_ON;
    EXPECT_NE(vy_AutoParameter(handle, VY_AUTO_PARAMETER_SET_WB, &on, sizeof on), 0)
        << "the library has no gains";
    EXPECT_NE(vy_SetAutoParameter(handle, VY_AUTO_SET_WB_OFFSETS, &red, &blue), 0) << "it does that itself";
    // Once the sensor stops balancing, the gains it found last must stay, and a replug must bring
    // back those and not some default.
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_SENSOR_WB, &off, nullptr), 0);
    EXPECT_NEAR(redness(), 1, 0.1) << "as the sensor has left it";
    const uint32_t left = Word(0x3400);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Word(0x3400), left);
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_WB_OFFSETS, &red, &blue), 0);
    EXPECT_GT(redness(), 2);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_GT(redness(), 2);
}

TEST_F(OmniVisionModule, TellsTheSensorWhatItsControlsMean)
{
    const struct
    {
        const char* name;
        int32_t (*function)(uint32_t, uint32_t, void*, uint32_t);
        uint32_t set, get;
        int32_t value;
        // The register that shows the effect, the bits of it that count and their value.
        uint32_t address, mask, expected;
    } cases[]{
        {"softer", vy_Sharpness, VY_SHARPNESS_SET, VY_SHARPNESS_GET, -2, 0x5302, 0xFF, 7},
        {"sharper", vy_Sharpness, VY_SHARPNESS_SET, VY_SHARPNESS_GET, 8, 0x5302, 0xFF, 76},
        {"paler", vy_Saturation, VY_SATURATION_SET, VY_SATURATION_GET, -100, 0x5584, 0xFF, 0},
        {"more colours", vy_Saturation, VY_SATURATION_SET, VY_SATURATION_GET, 155, 0x5583, 0xFF, 255},
        {"grey", vy_DeviceFeature, VY_DEVICE_FEATURE_SET_EFFECT, VY_DEVICE_FEATURE_GET_EFFECT, 2, 0x5580,
         0x78, 0x20},
        {"sepia", vy_DeviceFeature, VY_DEVICE_FEATURE_SET_EFFECT, VY_DEVICE_FEATURE_GET_EFFECT, 1, 0x5584,
         0xFF, 0xA0},
        {"no sepia", vy_DeviceFeature, VY_DEVICE_FEATURE_SET_EFFECT, VY_DEVICE_FEATURE_GET_EFFECT, 0, 0x5584,
         0xFF, 255},
        {"light", vy_ColorTemperature, VY_COLOR_TEMPERATURE_SET_PRESET, VY_COLOR_TEMPERATURE_GET_PRESET, 8,
         0x583D, 0xFF, 0xDE},
        {"focus", vy_Focus, VY_FOCUS_SET, VY_FOCUS_GET, 176, 0x3603, 0x3F, 364 >> 4},
    };
    // The order matters, as the cases build on each other: saturation 155 becomes 100 + 155 = 255,
    // sepia puts 0xA0 in its place, and switching sepia off has to bring back the 255 of the
    // earlier case.
    for (const auto& [name, function, set, get, value, address, mask, expected] : cases) {
        SCOPED_TRACE(name);
        ASSERT_EQ(Tell(function, set, value), 0);
        EXPECT_EQ(Ask<int32_t>(function, get), value);
        EXPECT_EQ(Register(address) & mask, expected);
        // 1000 lies outside the range of each control, and the refusal must leave the register as
        // it was.
        EXPECT_NE(Tell(function, set, 1000), 0);
        EXPECT_EQ(Register(address) & mask, expected);
    }
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(0x5302), 76u);
    EXPECT_EQ(Register(0x5583), 255u);
    EXPECT_EQ(Register(0x583D), 0xDEu);
    // The last value of each control has to return, not the first: sharpness 8, for instance, and
    // not -2.
    EXPECT_EQ(Focus(VY_FOCUS_GET), 176u);
}

TEST_F(OmniVisionModule, SepiaKeepsItsColors)
{
    ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_EFFECT, 1), 0);
    // Set during sepia, the saturation must be remembered without touching the register that sepia
    // uses. It arrives there once the effect ends, as 100 + 50 = 150.
    ASSERT_EQ(Tell(vy_Saturation, VY_SATURATION_SET, 50), 0);
    EXPECT_EQ(Register(0x5584), 0xA0u);
    Replug();
    EXPECT_EQ(Register(0x5584), 0xA0u);
    ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_EFFECT, 0), 0);
    EXPECT_EQ(Register(0x5584), 150u);
}

TEST_F(OmniVisionModule, HasItsGammaOnUntilItIsSwitchedOff)
{
    constexpr uint32_t kProcessing = 0x5000, kGamma = 0x20;
    EXPECT_EQ(vy_SetHardwareGamma(handle, VY_GET_HARDWARE_GAMMA), 1);
    EXPECT_TRUE(Register(kProcessing) & kGamma);
    ASSERT_EQ(vy_SetHardwareGamma(handle, 0), 0);
    EXPECT_FALSE(Register(kProcessing) & kGamma);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_FALSE(Register(kProcessing) & kGamma);
}

TEST_F(OmniVisionModule, TakesRegistersFromAFile)
{
    const SettingsFolder folder;
    // Covers a remark, both kinds of line ends, a line without a valid address, which is skipped,
    // and a remark behind the values. The value 0x43 must not end up in a register.
    folder.Write("light.txt",
                 "a remark\nREG= 0x5800, 0x42\r\nREG= nothing, 0x43\nREG= 0x5801, 0x44 ; a remark\n");
    ASSERT_EQ(LoadPreset(folder, "light.txt"), 0);
    EXPECT_EQ(Word(0x5800), 0x4244u);
    EXPECT_EQ(LoadPreset(folder, "missing.txt"), VY_ERROR_FILE_OPEN);
    // This register is not open to files, so loading fails and nothing is written.
    folder.Write("closed.txt", "REG= 0x300A, 0x01\n");
    EXPECT_NE(LoadPreset(folder, "closed.txt"), 0);
    EXPECT_EQ(Register(0x300A), 0u);
}

// ---- The lens

TEST_F(OmniVisionModule, FindsTheSharpestPosition)
{
    // With the automatic focus on, a search of its own could move the lens in between.
    ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    ASSERT_EQ(Use(kVga), 0);
    camera->Pattern(sim::Tiles); // whose contrast comes from the lens alone
    // Sharpness has to be judged both from pixels and from compressed frames.
    for (const int32_t mode : {VY_CM_BGR8_PACKED, VY_CM_JPEG}) {
        Prepare(mode, 24);
        for (const double sharpest : {0.15, 0.6, 0.9}) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", sharpest at " << sharpest);
            camera->SharpestAt(sharpest);
            ASSERT_NO_FATAL_FAILURE(FocusOnce());
            // Positions run from 0 to 1 over 727 steps, so 0.03 allows about 22 of them.
            EXPECT_NEAR(camera->LensPosition(), sharpest, 0.03);
            EXPECT_EQ(Focus(VY_FOCUS_ONCE_STATE), 2u);
        }
    }
}

TEST_F(OmniVisionModule, FindsTheSharpestPositionAlsoByFewEdges)
{
    ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    ASSERT_EQ(Use(kVga), 0);
    // At the highest zoom the tiles are at their largest, and a window of 10 by 10 pixels leaves
    // the search very little contrast to go by.
    ASSERT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, Ask<VY_RANGE_D>(vy_Zoom, VY_ZOOM_RANGE).max), 0);
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_WINDOW, VY_RECT{162, 140, 10, 10}), 0);
    Prepare();
    camera->Pattern(sim::Tiles);
    for (const double sharpest : {0.3, 0.8}) {
        camera->SharpestAt(sharpest);
        ASSERT_NO_FATAL_FAILURE(FocusOnce());
        EXPECT_NEAR(camera->LensPosition(), sharpest, 0.03);
    }
}

TEST_F(OmniVisionModule, FindsTheSharpestPositionAlsoInASizeThatComesMeanwhile)
{
    ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    ASSERT_EQ(Use(k3M), 0);
    // Registered before the search starts, so that its end cannot be missed.
    RegisteredEvent done(handle, VY_EV_FOCUS_DONE);
    // No video runs yet, so the search has no images to work with until the size has changed from
    // k3M to kVga.
    ASSERT_EQ(TellFocus(VY_FOCUS_ONCE), 0);
    ASSERT_EQ(Use(kVga), 0);
    Prepare();
    camera->Pattern(sim::Tiles);
    camera->SharpestAt(0.6);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    ASSERT_EQ(done.Take(kPatienceMs), 1u);
    EXPECT_EQ(Focus(VY_FOCUS_ONCE_STATE), 2u);
    EXPECT_NEAR(camera->LensPosition(), 0.6, 0.03);
}

TEST_F(OmniVisionModule, TellsTheEndOfASearchWhenItIsUnplugged)
{
    ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    RegisteredEvent done(handle, VY_EV_FOCUS_DONE);
    ASSERT_EQ(TellFocus(VY_FOCUS_ONCE), 0); // without images it would go on for ever
    camera->Unplug();
    EXPECT_EQ(done.Take(kPatienceMs), 1u);
}

TEST_F(OmniVisionModule, KeepsTheImageSharp)
{
    ASSERT_EQ(Focus(VY_FOCUS_GET_AUTO), 1u);
    ASSERT_EQ(Use(kVga), 0);
    Prepare();
    camera->Pattern(sim::Tiles);
    camera->SharpestAt(0.3);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    const auto isSharp = [&](double at) {
        // Copies the position, since Eventually() calls the inner function after the outer one has
        // returned.
        return [=, this] {
            return Focus(VY_FOCUS_ONCE_STATE) == 2 && std::abs(camera->LensPosition() - at) < 0.08;
        };
    };
    EXPECT_TRUE(Eventually(isSharp(0.3))) << camera->LensPosition();
    camera->SharpestAt(0.7);
    ASSERT_EQ(TellFocus(VY_FOCUS_ONCE), 0);
    EXPECT_TRUE(Eventually(isSharp(0.7))) << camera->LensPosition();
    ASSERT_NO_FATAL_FAILURE(Replug());
    // This time nobody asks for a search: the automatic focus has to be back after the replug and
    // find the place itself.
    camera->SharpestAt(0.4);
    EXPECT_TRUE(Eventually(isSharp(0.4))) << camera->LensPosition();

    // A position of one's own ends it for good.
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET, 120u), 0);
    EXPECT_EQ(Focus(VY_FOCUS_GET_AUTO), 0u);
    const auto expectToStay = [&](const char* after) {
        const uint32_t before = camera->Delivered();
        // Twelve more images give a search that is still running the chance to move the lens and
        // be noticed.
        EXPECT_TRUE(Eventually([&] { return camera->Delivered() > before + 12; })) << after;
        EXPECT_EQ(Focus(VY_FOCUS_GET), 120u) << after;
    };
    expectToStay("the search");
    ASSERT_NO_FATAL_FAILURE(Replug());
    expectToStay("the cable was out");
    // The memory is replaced for the new size, so the video stops first.
    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    ASSERT_EQ(Use(kHd), 0);
    Prepare();
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    expectToStay("another size");
    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
}

TEST_F(OmniVisionModule, LoadsItsFocusWindow)
{
    ExpectItsFocusWindowToComeBackFromAFile();
}

TEST_F(OmniVisionModule, RestsItsLensInStandby)
{
    ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET, 152u), 0);
    const double before = camera->LensPosition();
    // Focus 152 stands for step 500 of 727, and standby takes the lens back to step 270.
    EXPECT_NEAR(before, 500 / 727.0, 1e-9);
    const uint64_t start = platform::TickMs();
    ASSERT_EQ(SetStandby(true), 0);
    // The way is 500 - 270 = 230 steps, which take 46 ms. Standby must not return before the lens
    // has arrived.
    EXPECT_GE(platform::TickMs() - start, 230 / 5u) << "5 steps of the lens take a millisecond";
    EXPECT_NEAR(camera->LensPosition(), 270 / 727.0, 1e-9);
    EXPECT_FALSE(camera->Programmed());
    // Must neither fail nor take the resting place for the position to return to.
    EXPECT_EQ(SetStandby(true), 0) << "once more";
    ASSERT_EQ(SetStandby(false), 0);
    EXPECT_EQ(camera->LensPosition(), before);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
}

TEST_F(OmniVisionModule, ComesBackFromHalfAStandby)
{
    camera->FailInARow(2); // a read is tried twice
    ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET, 152u), 0);
    const double before = camera->LensPosition();
    const auto checkAwake = [&] {
        EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
        EXPECT_EQ(camera->LensPosition(), before);
    };
    // Gets the result of the attempt. If standby succeeded despite the failing request, the camera
    // has to be woken first; if it gave an error, the camera must already be awake, with the lens
    // where it was.
    const auto awakeAgain = [&](int32_t sleeping) {
        if (sleeping == 0)
            EXPECT_EQ(SetStandby(false), 0);
        checkAwake();
    };
    ForEachFailingRequest([&] { return SetStandby(true); }, awakeAgain);

    // The reverse: after an error a second attempt has to wake the camera. It is then put to sleep
    // again, since each attempt starts from standby.
    const auto asleepAgain = [&](int32_t woken) {
        if (woken != 0)
            EXPECT_EQ(SetStandby(false), 0);
        EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
        EXPECT_EQ(SetStandby(true), 0);
    };
    ASSERT_EQ(SetStandby(true), 0);
    ForEachFailingRequest([&] { return SetStandby(false); }, asleepAgain);
}

// ---- Faults

TEST_F(OmniVisionModule, AnswersWhenTheSensorDoesNot)
{
    camera->SetRegister(kBus, 0x3213, 0x18); // always busy
    EXPECT_NE(Tell(vy_Sharpness, VY_SHARPNESS_SET, 3), 0);
    // The failed change must not show up as the current value.
    EXPECT_EQ(Ask<int32_t>(vy_Sharpness, VY_SHARPNESS_GET), 0);
    // The register still reads busy, so opening has to end with an error too, and not wait for
    // ever.
    Close();
    uint32_t opened = 0;
    EXPECT_NE(vy_InitCamera(&opened, 0), 0);
}

TEST_F(OmniVisionModule, DoesNotWaitForACameraThatIsGone)
{
    constexpr uint16_t groupStatus = 0x3213;
    // Plays a camera that is pulled out in the middle of a change: other registers still work, but
    // the first look at the group status fails, and from then on the board's information does too.
    camera->Answer(request::BusRegister, [this](std::span<uint8_t> buffer) {
        if (reinterpret_cast<const BusRegisterRequest*>(buffer.data())->address != groupStatus)
            return kStatusSuccess;
        camera->Answer(request::BoardInformation, [](auto) { return kStatusNoSuchDevice; });
        return kStatusNoSuchDevice;
    });
    const uint64_t start = platform::TickMs();
    EXPECT_NE(Tell(vy_Sharpness, VY_SHARPNESS_SET, 3), 0);
    // A busy sensor may be worth waiting for, but a missing device must end the wait within a
    // second.
    EXPECT_LT(platform::TickMs() - start, 1000u);
}

TEST_F(OmniVisionModule, OpensWhateverElseItsGammaRegisterHolds)
{
    constexpr uint32_t gammaSwitch = 0x5480; // whose lowest bit is the switch
    Close();
    // 0x23 has the switch on together with two other bits, so the library must not expect the
    // whole byte to be 0 or 1. It is set while the camera is closed, to be found on opening.
    camera->SetRegister(kBus, gammaSwitch, 0x23);
    Open(*camera);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
}

TEST_F(OmniVisionModule, LeavesNoThreadBehind)
{
    // Counted with the camera open, as it is again at the end of each round, so only threads left
    // over can raise the number.
    const size_t threads = CountThreads();
    for (int n = 0; n < 3; ++n) {
        Prepare();
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        ASSERT_EQ(TellFocus(VY_FOCUS_ONCE), 0);
        Close(); // in the middle of it
        Open(*camera);
    }
    // A thread may take a moment to disappear after the camera is closed, hence the patience.
    EXPECT_TRUE(Eventually([&] { return CountThreads() <= threads; }));
}

TEST_F(OmniVisionModule, GivesAnErrorOrImagesWhateverFails)
{
    camera->FailInARow(2); // a read is tried twice
    ASSERT_EQ(Use(kVga), 0);
    // Goes from all pixels to half of them and back, so that a failure can strike amid a change of
    // the sensor's mode.
    ExpectChangeToFailCleanly([&] { return Use(kFastVga); }, [&] { return Use(kVga); });
    const auto useConverter = [&](int32_t converter) {
        return vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, converter);
    };
    ExpectChangeToFailCleanly([&] { return useConverter(VY_CONVERTER_MONO); },
                              [&] { return useConverter(VY_CONVERTER_JPEG); }, 3);
    ExpectOpenToFailCleanly(9, false);
}

}
