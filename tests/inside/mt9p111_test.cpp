// What only the module with the MT9P111 has, through the C interface and seen in its images.
#include "tests/eventually.h"
#include "tests/inside/module_camera.h"
#include "tests/process_counts.h"
#include "tests/settings_folder.h"

#include <fstream>
#include <regex>
#include <sstream>

namespace {

// Drives a camera module that has its own processor for exposure, color, compression and focus,
// and checks it through the C interface, through the registers of that processor and by the
// pictures it delivers. SetUp opens the sensor with id 523; tests about another id or board open a
// second one over it. Because the module regulates itself, tests first switch off the automatic
// that would hide the effect, or take an image to let it settle. Most settings are checked again
// after Replug, which needs them restored in a module that starts over.
constexpr uint8_t kBus = 60;

class Mt9p111Module : public ModuleCameraTest
{
protected:
    void SetUp() override { ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 523})); }

    uint32_t Register(uint32_t address) { return camera->Register(kBus, address); }
    // The two bytes lie at consecutive addresses, the high one first.
    uint32_t Word(uint32_t address) { return Register(address) << 8 | Register(address + 1); }

    Picture Compressed() { return Take(sim::Tiles, VY_CM_BGR8_PACKED, 24); } // grey images are not

    double AutomaticBrightness()
    {
        // The first image is thrown away: the automatic is still on its way while it is taken, and
        // only the second shows where it ends.
        Brightness(100); // until it has arrived
        return Brightness(100);
    }

    // By value and as a double because the interface takes the address of a double, for a switch
    // as well.
    void SwitchAutoExposure(double on)
    {
        ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_SENSOR_BOTH, &on, nullptr), 0);
    }
};

// ---- Images

TEST_F(Mt9p111Module, SendsEachFormThatItsColourModesNeed)
{
    // The expected bytes all describe one color, red 200, green 80, blue 20. As luminance that is
    // 109, between the color differences 77 and 194. In 565 it is the word 0xCA82, low byte first:
    // 25, 20 and 2, which are 200 / 8, 80 / 4 and 20 / 8 rounded down. Forms return later in the
    // list so that the change back is tried too.
    const struct
    {
        int32_t mode, bits, converter;
        uint32_t compression, format, pixelOrder; // in its registers
        std::vector<int> first;                   // bytes
    } cases[]{
        {VY_CM_BGR8_PACKED, 24, VY_CONVERTER_JPEG, 21, 0, 0, {20, 80, 200}},
        {VY_CM_BGR8_PACKED, 24, VY_CONVERTER_MONO, 4, 0, 0, {20, 80, 200}},
        {VY_CM_CBYCRY_PACKED, 16, VY_CONVERTER_JPEG, 21, 0, 0, {77, 109, 194, 109}},
        {VY_CM_BGR565_PACKED, 16, VY_CONVERTER_CAMERA, 4, 4, 34, {0x82, 0xCA}},
        {VY_CM_BGR5_PACKED, 16, VY_CONVERTER_CAMERA, 4, 8, 162, {0x42, 0x65}},
        {VY_CM_SENSOR_RAW8, 8, VY_CONVERTER_CAMERA, 4, 32, 576, {}},
        {VY_CM_BGRA8_PACKED, 32, VY_CONVERTER_JPEG, 21, 0, 0, {20, 80, 200}},
        {VY_CM_SENSOR_RAW8, 8, VY_CONVERTER_CAMERA, 4, 32, 576, {}},
        {VY_CM_BGR8_PACKED, 24, VY_CONVERTER_MONO, 4, 0, 0, {20, 80, 200}},
    };
    for (const auto& [mode, bits, converter, compression, format, pixelOrder, first] : cases) {
        SCOPED_TRACE(testing::Message() << "mode " << mode << ", converter " << converter);
        ASSERT_EQ(vy_SetColorConverter(handle, mode, converter), 0);
        const Picture picture = Take(sim::Flat(200, 80, 20), mode, bits);
        // Raw images have no bytes listed, so for them this loop does nothing. The bounds-checked
        // access turns a picture that is too short into a failure.
        for (size_t n = 0; n < first.size(); ++n)
            EXPECT_NEAR(picture.bytes.at(n), first[n], 6) << n;
        ASSERT_NO_FATAL_FAILURE(Replug());
        // A replugged module has to be given the form again, and the picture must match in every
        // byte.
        EXPECT_EQ(Take(sim::Flat(200, 80, 20), mode, bits), picture);
        EXPECT_EQ(Word(0xC8B8), compression);
        // Format and pixel order count for uncompressed images only; the zeros in the compressed
        // rows are placeholders.
        if (compression == 4) {
            EXPECT_EQ(Word(0xC8AE), format);
            EXPECT_EQ(Word(0x332E), pixelOrder);
        }
    }
}

TEST_F(Mt9p111Module, IsAsFastAsBeforeAfterAColourModeThatItLacks)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 523, .board = sim::Board{0x60}}));
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGR8_PACKED), 0);
    const double rate = Rate();
    ASSERT_NE(vy_SetColorMode(handle, VY_CM_MONO8), 0) << "which would be slower";
    // Refusing the mode is not enough: a timing already slowed down for it has to be undone, in
    // what is reported as well as in what the camera does.
    EXPECT_NEAR(Rate(), rate, 0.01);
    EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / rate, 0.1);
}

TEST_F(Mt9p111Module, CompressesAsMuchAsItIsTold)
{
    ExpectStrongerCompressionAtLowerLevels();
}

TEST_F(Mt9p111Module, ShowsAllOfTheSensorInEachOfItsSizes)
{
    ExpectTheMiddleInEachSize();
}

TEST_F(Mt9p111Module, IsFasterWithHalfOfItsPixels)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    ASSERT_EQ(Use(kVga), 0);
    const double slow = HighestRate();
    ASSERT_EQ(Use(kFastVga), 0);
    EXPECT_GT(HighestRate(), 1.8 * slow);
    EXPECT_EQ(vy_SetBinning(handle, VY_GET_BINNING), 3);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));

    // Saved while the fast size is in use. The slow one is then chosen so that loading has
    // something to change.
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    ASSERT_EQ(Use(kVga), 0);
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    EXPECT_GT(HighestRate(), 1.8 * slow);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_GT(HighestRate(), 1.8 * slow);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
}

TEST_F(Mt9p111Module, TakesOverASecondForAllItsPixelsAtItsLowestClock)
{
    Prepare(VY_CM_BGR8_PACKED, 24);
    ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, VY_CONVERTER_MONO), 0);
    // Image size and converter come before the clock, because both decide how long a frame takes
    // at it.
    ASSERT_EQ(Use(k5M), 0);
    ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 9u), 0);
    double shortest = 0, longest = 0;
    ASSERT_EQ(vy_GetFrameTimeRange(handle, &shortest, &longest, nullptr), 0);
    // Seconds here, milliseconds in the line that asks the camera: 1.1719 s are 1171.9 ms.
    EXPECT_NEAR(shortest, 1.1719, 1e-4);
    // A limit for the longest time has to give way when the shortest one is already above it.
    EXPECT_GE(longest, shortest);
    EXPECT_NEAR(camera->Programmed()->periodMs, 1000 * shortest, 0.1);
}

TEST_F(Mt9p111Module, ZoomsIntoCompressedImages)
{
    for (const uint32_t format : {kHd, kVga}) {
        ASSERT_EQ(Use(format), 0);
        const auto range = Ask<VY_RANGE_D>(vy_Zoom, VY_ZOOM_RANGE);
        // Zooming cuts a smaller part out of the sensor and ends where one sensor pixel is left
        // for each image pixel. A wider image therefore has less zoom.
        EXPECT_NEAR(range.max, sensorWidth / Area().width, 0.01);
        for (const double factor : {1.5, range.max}) {
            ASSERT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, factor), 0);
            EXPECT_TRUE(ShowsTheMiddle(Compressed(), factor)) << factor;
        }
        EXPECT_NE(Tell(vy_Zoom, VY_ZOOM_SET, range.max + 0.1), 0);
    }
    // Below the largest factor of this size, so that a module restored with the largest or with
    // none would be noticed.
    ASSERT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, 2.0), 0);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_TRUE(ShowsTheMiddle(Compressed(), 2));
    ASSERT_EQ(Use(k5M), 0); // which has no room for it
    ASSERT_EQ(Use(kVga), 0);
    // The full size forced the zoom back to 1, and the former 2 must not reappear when there is
    // room again.
    EXPECT_EQ(Ask<double>(vy_Zoom, VY_ZOOM_GET), 1);
    EXPECT_TRUE(ShowsTheMiddle(Compressed()));

    // This converter gets uncompressed images, for which zoom is refused. The picture has to show
    // the usual middle all the same.
    ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, VY_CONVERTER_MONO), 0);
    EXPECT_TRUE(ShowsTheMiddle(Compressed()));
    EXPECT_EQ(Ask<double>(vy_Zoom, VY_ZOOM_GET), 1);
    EXPECT_NE(Tell(vy_Zoom, VY_ZOOM_SET, 1.5), 0);
}

TEST_F(Mt9p111Module, IsResetToWhatItStartsWith)
{
    for (const uint16_t id : {522, 523}) {
        SCOPED_TRACE(id);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = id}));
        // The brightness is part of the comparison because registers alone would not show an
        // automatic that stayed off or aims elsewhere.
        const auto settings = [&] {
            double exposes = 0, reference = 0;
            EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_SENSOR_BOTH, &exposes, nullptr), 0);
            EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_REFERENCE, &reference, nullptr), 0);
            return std::array{double(Area().width), exposes, reference, AutomaticBrightness()};
        };
        const auto before = settings();
        constexpr uint32_t kRegion[]{0xB854, 0xB856, 0xB00E}; // where it shall be sharp
        const auto region = [&] { return std::array{Word(kRegion[0]), Word(kRegion[1]), Word(kRegion[2])}; };
        // Read before the window and the zones are changed, since both ids may start with values
        // of their own.
        const auto usual = region();
        ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_WINDOW, VY_RECT{10, 20, 100, 50}), 0);
        ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_ZONES, std::array<uint32_t, 25>{0x42}), 0);
        // Size, focus region and automatic exposure are all moved away from their start, so that a
        // reset which forgets one of them fails below.
        ASSERT_EQ(Use(k5M), 0);
        SwitchAutoExposure(0);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        EXPECT_EQ(settings(), before);
        EXPECT_EQ(region(), usual);
    }
}

TEST_F(Mt9p111Module, TakesTheSettingsOfOneWithTheOtherId)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    // The file stays from round to round: the first finds none, then 522 loads what 523 saved, and
    // 523 what 522 saved.
    for (const uint16_t id : {523, 522, 523}) {
        SCOPED_TRACE(id);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = id}));
        VY_SENSOR_INFO info{};
        ASSERT_EQ(vy_GetSensorInfo(handle, &info), 0);
        EXPECT_TRUE(std::string_view(info.model).ends_with("-C")) << info.model;
        if (std::filesystem::exists(file))
            EXPECT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        const std::string saved = folder.Read("camera.ini");
        // Rewrites the sensor name to end in M, as if the file came from a sensor with that name.
        // It has to load all the same.
        folder.Write("former.ini", std::regex_replace(saved, std::regex("(Sensor=VY\\w+)-C"), "$1-M"));
        EXPECT_EQ(vy_LoadParameters(handle, (folder.Path() / "former.ini").c_str()), 0);
    }
}

// ---- Its own processing

TEST_F(Mt9p111Module, HoldsTheBrightnessThatItIsToldTo)
{
    const double usual = AutomaticBrightness();
    EXPECT_NEAR(usual, 128, 30);
    // A low target makes the picture clearly darker than usual, so that later checks can tell this
    // brightness from the one it starts with.
    double reference = 16;
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_REFERENCE, &reference, nullptr), 0);
    const double dark = AutomaticBrightness();
    EXPECT_LT(dark, usual * 0.6);

    // While the automatic is on, the wanted 1 ms is not used; the variable returns with the
    // exposure that is really in force.
    double ms = 1;
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &ms, sizeof ms), 0);
    EXPECT_NEAR(ms, camera->Programmed()->exposureMs, 0.1) << "it exposes by itself";

    // By hand it goes on from there.
    SwitchAutoExposure(0);
    EXPECT_NEAR(Brightness(100), dark, 6);
    // Another size may change the length of a row, so exposure and gain have to be carried over to
    // keep the brightness.
    ASSERT_EQ(Use(kVga), 0);
    EXPECT_NEAR(Brightness(100), dark, 6);
}

TEST_F(Mt9p111Module, ExposesAsLongAsItsFramesAre)
{
    // The wall is so dark that the automatic is at its longest exposure. Slower frames leave room
    // for a longer one, which more than doubles the brightness.
    const double dark = Brightness(4);
    ASSERT_EQ(vy_SetFrameRate(handle, 3, nullptr), 0);
    EXPECT_GT(Brightness(4), 2 * dark);
}

TEST_F(Mt9p111Module, TakesLimitsOfItsAutomaticExposure)
{
    // Sets both limits together, the gain on the scale of 0 to 100 and the exposure in
    // milliseconds.
    const auto set = [&](double gain, double ms) {
        EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_GAIN_MAX, &gain, nullptr), 0);
        EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_EXPOSURE_MAX, &ms, nullptr), 0);
    };
    set(50, 10);
    EXPECT_EQ(Word(0xA820), 292u);
    const uint32_t lines = Word(0xA81A);
    SwitchAutoExposure(0);
    set(100, 20);
    // While the automatic is off, new limits are only remembered; switching it on has to deliver
    // them.
    EXPECT_EQ(Word(0xA820), 292u) << "it has no use for it";
    SwitchAutoExposure(1);
    EXPECT_EQ(Word(0xA820), 508u);
    // 20 ms are twice the 10 ms of before, so the lines double, give or take one for rounding.
    EXPECT_NEAR(Word(0xA81A), 2 * lines, 1);
}

TEST_F(Mt9p111Module, KeepsItsGammaAndDigitalGain)
{
    const SettingsFolder folder;
    // With the automatic on, the exposure would make up for gamma and gain, and no difference
    // would be left to measure.
    SwitchAutoExposure(0);
    double ms = 10;
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, ms), 0);
    const double withGamma = Brightness(100);
    // Without gamma the brightness is proportional to the gain, so doubling the gain below can be
    // expected to double the picture.
    ASSERT_EQ(vy_SetHardwareGamma(handle, 0), 0);
    const double before = Brightness(100);
    EXPECT_LT(before, 0.6 * withGamma);
    const std::string file = folder.Path() / "camera.ini";
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    std::ostringstream text;
    text << std::ifstream(file).rdbuf();
    // The digital gain is changed through the file: 256 in place of 128 is twice the gain.
    const std::regex setting("(Sensor digital gain\\s*=\\s*)128");
    // The group is written with two digits, $01, because the digits of 256 follow directly; $1256
    // could be read as group 12.
    folder.Write("camera.ini", std::regex_replace(text.str(), setting, "$01256"));
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    EXPECT_NEAR(Brightness(100), 2 * before, 4);
    ASSERT_EQ(Use(kVga), 0) << "which makes it start over";
    EXPECT_NEAR(Brightness(100), 2 * before, 4);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_NEAR(Brightness(100), 2 * before, 4);
}

TEST_F(Mt9p111Module, BalancesWhiteByHand)
{
    // Red over blue on a grey wall, channels 2 and 0 in BGR order, so balanced white gives 1.
    const auto redness = [&] {
        const Picture picture = Take(sim::Wall(60, 60, 60), VY_CM_BGR8_PACKED, 24);
        return picture.Mean(2) / picture.Mean(0);
    };
    EXPECT_NEAR(redness(), 1, 0.1);
    double off = 0, red = 121, blue = 34;
    EXPECT_NE(vy_SetAutoParameter(handle, VY_AUTO_SET_WB_OFFSETS, &red, &blue), 0) << "it does that itself";
    // Offsets are accepted only after the automatic balance is off; the order of these two calls
    // matters.
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_SENSOR_WB, &off, nullptr), 0);
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_WB_OFFSETS, &red, &blue), 0);
    EXPECT_GT(redness(), 1.5);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_GT(redness(), 1.5);
}

TEST_F(Mt9p111Module, TellsItsProcessorWhatTheControlsMean)
{
    // Each row gives a value and the two bytes it must leave. Saturation is shifted by 100, so 155
    // becomes 255 or 0xFF in the high byte, while the 0x1E next to it has to stay. Focus runs the
    // other way: 256 - 176 = 80, moved up by 6 bits.
    const struct
    {
        const char* name;
        int32_t (*function)(uint32_t, uint32_t, void*, uint32_t);
        uint32_t set, get;
        int32_t value;
        uint32_t address, expected; // two bytes
    } cases[]{
        {"softer", vy_Sharpness, VY_SHARPNESS_SET, VY_SHARPNESS_GET, -2, 0xBC6A, 0},
        {"sharper", vy_Sharpness, VY_SHARPNESS_SET, VY_SHARPNESS_GET, 6, 0xBC6A, 0x0900},
        {"paler", vy_Saturation, VY_SATURATION_SET, VY_SATURATION_GET, -100, 0xBC56, 0x001E},
        {"more colours", vy_Saturation, VY_SATURATION_SET, VY_SATURATION_GET, 155, 0xBC56, 0xFF1E},
        {"noise", vy_DeviceFeature, VY_DEVICE_FEATURE_SET_NOISE, VY_DEVICE_FEATURE_GET_NOISE, 0, 0xBCBA, 0},
        {"sepia", vy_DeviceFeature, VY_DEVICE_FEATURE_SET_EFFECT, VY_DEVICE_FEATURE_GET_EFFECT, 1, 0x3348, 2},
        {"daylight", vy_ColorTemperature, VY_COLOR_TEMPERATURE_SET_PRESET, VY_COLOR_TEMPERATURE_GET_PRESET, 4,
         0x3644, 0x70F1},
        {"focus", vy_Focus, VY_FOCUS_SET, VY_FOCUS_GET, 176, 0x0620, 80 << 6},
    };
    for (const auto& [name, function, set, get, value, address, expected] : cases) {
        SCOPED_TRACE(name);
        ASSERT_EQ(Tell(function, set, value), 0);
        EXPECT_EQ(Ask<int32_t>(function, get), value);
        EXPECT_EQ(Word(address), expected);
        // 1000 is far outside the range of these controls, and the register has to keep the value
        // from before.
        Tell(function, set, 1000);
        EXPECT_EQ(Word(address), expected);
    }
    ASSERT_NO_FATAL_FAILURE(Replug());
    // Where a control was set twice above, the later value counts.
    EXPECT_EQ(Word(0xBC6A), 0x0900u);
    EXPECT_EQ(Word(0xBC56), 0xFF1Eu);
    EXPECT_EQ(Word(0xBCBA), 0u);
    EXPECT_EQ(Word(0x3348), 2u);
    EXPECT_EQ(Word(0x3644), 0x70F1u);
    EXPECT_EQ(Focus(VY_FOCUS_GET), 176u);
    EXPECT_NEAR(Ask<double>(vy_DeviceFeature, VY_DEVICE_FEATURE_TEMPERATURE), 25, 0.5);
}

TEST_F(Mt9p111Module, TakesItsShadingFromAFile)
{
    const SettingsFolder folder;
    // Only the second entry is valid, with a comment and a carriage return behind it. The first
    // has its keyword in lower case and the third one number too many, so both must be passed over
    // without ending the reading.
    folder.Write("light.txt",
                 "reg= 0x3640, 0x1111\nREG= 0x3642, 0x2222 // P0\r\nREG= 0x3644, 0x3333, 0x4444\n");
    const uint32_t before = Word(0x3640);
    ASSERT_EQ(LoadPreset(folder, "light.txt"), 0);
    EXPECT_EQ(Word(0x3640), before);
    EXPECT_EQ(Word(0x3642), 0x2222u);
    EXPECT_NE(Word(0x3644), 0x3333u);
    folder.Write("other.txt", "[Sensor]\nSensor=X\n");
    // A file that opens but holds no such entry gives a different error from one that cannot be
    // opened.
    EXPECT_EQ(LoadPreset(folder, "other.txt"), VY_ERROR_PARAMETER);
    EXPECT_EQ(LoadPreset(folder, "missing.txt"), VY_ERROR_FILE_OPEN);
}

// ---- The lens

TEST_F(Mt9p111Module, FindsTheSharpestPosition)
{
    // Otherwise the continuous focus could find the position before the single search is asked to.
    ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    Prepare();
    for (const double sharpest : {0.15, 0.6, 0.9}) {
        SCOPED_TRACE(sharpest);
        camera->SharpestAt(sharpest);
        ASSERT_NO_FATAL_FAILURE(FocusOnce());
        EXPECT_NEAR(camera->LensPosition(), sharpest, 0.01);
        EXPECT_EQ(Focus(VY_FOCUS_ONCE_STATE), 2u);
        // The scale runs against the lens: 0.15 is about 221 and 0.9 about 125.
        EXPECT_NEAR(Focus(VY_FOCUS_GET), 240 - 128 * sharpest, 1);
    }
}

TEST_F(Mt9p111Module, KeepsTheImageSharp)
{
    ASSERT_EQ(Focus(VY_FOCUS_GET_AUTO), 1u);
    camera->SharpestAt(0.3);
    // The lens only moves while images are taken, so this picture is what gives the automatic its
    // chance.
    Take(sim::Tiles);
    EXPECT_NEAR(camera->LensPosition(), 0.3, 0.01);

    // A region of one's own leaves it on.
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_WINDOW, VY_RECT{10, 20, 100, 50}), 0);
    // Each of the four numbers takes one byte: 10 and 20 are 0x0A14, 100 and 50 are 0x6432. In a
    // range of 255 a window 100 wide can start at 155 at most.
    EXPECT_EQ(Word(0xB854), 0x0A14u);
    EXPECT_EQ(Word(0xB856), 0x6432u);
    EXPECT_EQ(Ask<VY_PAIR>(vy_Focus, VY_FOCUS_WINDOW_POS_MAX).x, 155);
    std::array<uint32_t, 25> zones{0x42, 0x22, 0x21};
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_ZONES, zones), 0);
    EXPECT_EQ(Word(0xB00E), 0x13u);
    // Set with 0x22, the second zone reads back as 0, while its neighbours keep what they were
    // given.
    zones[1] = 0; // there is no such weight
    EXPECT_EQ((Ask<std::array<uint32_t, 25>>(vy_Focus, VY_FOCUS_GET_ZONES)), zones);
    camera->SharpestAt(0.7);
    Take(sim::Tiles);
    EXPECT_NEAR(camera->LensPosition(), 0.7, 0.01);

    // A position of one's own ends it.
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET, 200u), 0);
    Take(sim::Tiles);
    // Had the automatic stayed on, the image just taken would have moved the lens back to 0.7.
    EXPECT_EQ(Focus(VY_FOCUS_GET), 200u);
    EXPECT_EQ(Focus(VY_FOCUS_GET_AUTO), 0u);
    // 240 is the end of the scale, the value for lens position 0.
    EXPECT_NE(Tell(vy_Focus, VY_FOCUS_SET, 241u), 0);
}

TEST_F(Mt9p111Module, LoadsItsFocusWindow)
{
    ExpectItsFocusWindowToComeBackFromAFile();
    EXPECT_EQ(Word(0xB854), 50u << 8 | 20);
}

TEST_F(Mt9p111Module, GivesUpASearchWithoutEnd)
{
    ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    camera->SetRegister(kBus, 0xB001, 0);
    // Registered before the search starts, so that its end cannot be missed. The event also has to
    // come when nothing was found, or a waiting application would never go on.
    RegisteredEvent done(handle, VY_EV_FOCUS_DONE);
    ASSERT_EQ(TellFocus(VY_FOCUS_ONCE), 0);
    EXPECT_EQ(done.Take(kPatienceMs), 1u);
    // A search that succeeds ends with 2 in this state.
    EXPECT_EQ(Focus(VY_FOCUS_ONCE_STATE), 8u);
}

// ---- Faults

TEST_F(Mt9p111Module, AnswersWhenTheProcessorDoesNot)
{
    camera->SetRegister(kBus, 0x8404, 1); // always busy
    // The wait for the processor has to end with an error, both here and while opening.
    EXPECT_NE(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    Close();
    uint32_t opened = 0;
    EXPECT_NE(vy_InitCamera(&opened, 0), 0);
}

TEST_F(Mt9p111Module, GivesAnErrorOrImagesWhateverFails)
{
    // These helpers return a function that runs later, so it must copy its argument; a reference
    // would point to a parameter that is gone by then.
    const auto useMode = [&](int32_t mode) { return [=, this] { return vy_SetColorMode(handle, mode); }; };
    const auto useConverter = [&](int32_t converter) {
        return [=, this] { return vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, converter); };
    };
    const auto use = [&](uint32_t format) { return [=, this] { return Use(format); }; };
    const struct
    {
        const char* name;
        std::function<int32_t()> change, back;
    } cases[]{
        {"size", use(kVga), use(kHd)},
        {"binned size", use(kFastVga), use(kVga)},
        {"converter", useConverter(VY_CONVERTER_MONO), useConverter(VY_CONVERTER_JPEG)},
        {"other converter", useConverter(VY_CONVERTER_JPEG), useConverter(VY_CONVERTER_MONO)},
        {"raw", useMode(VY_CM_SENSOR_RAW8), useMode(VY_CM_BGR8_PACKED)},
        {"colours", useMode(VY_CM_BGR8_PACKED), useMode(VY_CM_SENSOR_RAW8)},
    };
    for (const uint32_t inARow : {1, 2}) { // a read is tried twice
        camera->FailInARow(inARow);
        for (const auto& [name, change, back] : cases) {
            SCOPED_TRACE(testing::Message() << name << ", " << inARow << " in a row");
            Prepare(VY_CM_BGR8_PACKED, 24);
            // Puts the module into the state that the change starts from, since the case before
            // may have ended elsewhere.
            ASSERT_EQ(back(), 0);
            // After a failure either the old or the new mode may be in force, so the module is
            // asked which it is, and the picture has to fit that answer.
            const auto check = [&](int32_t) {
                const int32_t mode = vy_SetColorMode(handle, VY_GET_COLOR_MODE);
                EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles, mode, mode == VY_CM_BGR8_PACKED ? 24 : 8)));
                // The next failing request needs the same starting point again.
                EXPECT_EQ(back(), 0);
            };
            ForEachFailingRequest(change, check, 11);
        }
    }
    ExpectOpenToFailCleanly(97, false);
}

TEST_F(Mt9p111Module, ComesBackThoughItsExposureGotLost)
{
    // Two failures in a row also defeat the second attempt at a read, so the exposure is unknown
    // to the caller.
    camera->FailInARow(2);
    camera->FailRequest(1);
    double ms = 0;
    EXPECT_NE(vy_Exposure(handle, VY_EXPOSURE_GET, &ms, sizeof ms), 0);
    // Whichever request of the new frame rate fails, the module must still come back after a
    // replug and deliver a correct picture.
    const auto check = [&](int32_t) {
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_TRUE(ShowsTheMiddle(Compressed()));
    };
    ForEachFailingRequest([&] { return vy_SetFrameRate(handle, 10, nullptr); }, check, 2);
}

TEST_F(Mt9p111Module, LeavesNoThreadBehind)
{
    const size_t threads = CountThreads();
    for (int n = 0; n < 3; ++n) {
        // Repeated in each round, because a module that was opened again starts with the
        // continuous focus on.
        ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
        ASSERT_EQ(TellFocus(VY_FOCUS_ONCE), 0);
        Close(); // in the middle of it
        Open(*camera);
    }
    // A thread may need a moment to end after closing, so the count is given time to fall.
    EXPECT_TRUE(Eventually([&] { return CountThreads() <= threads; }));
}

}
