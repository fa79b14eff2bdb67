// Cameras of the Zent SDK behind the C interface: settings become features, and the images show them.
#include "tests/inside/camera_steps.h"
#include "tests/inside/zent_camera.h"

#include <array>

using zent_sim::Model;
using zent_sim::Transport;

namespace {

// ---- What every camera can do

const sim::Model kZentModel{.name = "zent", .width = 640, .height = 480, .exposureMs = 10};

// Runs the shared camera steps once for each model given below. The parameter also decides the
// constructor's flag for colour. Both overrides read the simulated camera's own state and not the
// C interface, so what the library reports can be compared with what the camera really does.
struct EveryZentCamera : ZentCameraTest<CameraSteps>, testing::WithParamInterface<Model>
{
    EveryZentCamera() : ZentCameraTest({kZentModel, GetParam() == Model::Color, true}) {}

    // Converts the features to milliseconds. The rate is in frames per second and ExposureTime in
    // microseconds, so a rate of 25 gives a period of 40 and an ExposureTime of 10000 gives 10.
    std::optional<sim::Output> Programmed() override
    {
        return sim::Output{.periodMs = 1000 / zent->Float("AcquisitionFrameRate"),
                           .exposureMs = zent->Float("ExposureTime") / 1000};
    }
    uint64_t Delivered() override { return zent->Exposed(); }
};

TEST_P(EveryZentCamera, Works)
{
    const bool isColor = GetParam() == Model::Color;
    // OpenZent returns nothing, so a fatal failure inside it would end only that function. The
    // macro ends the test as well, before RunAll works on a camera that did not open.
    ASSERT_NO_FATAL_FAILURE(
        OpenZent({.model = GetParam(), .transport = isColor ? Transport::Usb : Transport::GigE}));
    RunAll();
    Close();
    // Asked of the simulated camera, so closing must have released the device itself and not just
    // the library's handle.
    EXPECT_FALSE(zent->IsOpen());
}

// The names repeat the pairing of model and transport that Works chooses. Change both together, or
// the test names will lie.
INSTANTIATE_TEST_SUITE_P(, EveryZentCamera, testing::Values(Model::Color, Model::Mono),
                         [](auto& info) { return info.param == Model::Color ? "color_usb" : "mono_gige"; });

// ---- Settings

struct ZentSensor : ZentCameraTest<>
{
    // Each test below begins with a camera of default options already open. Tests that need
    // another model unplug this one before they call OpenZent again.
    void SetUp() override { ASSERT_NO_FATAL_FAILURE(OpenZent()); }

    // The result is in hundredths: 100 means that the image is not amplified, 1600 means
    // sixteenfold.
    int32_t GainFactor(int32_t gain) { return vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_OF, gain); }

    // Returns the means as red, green, blue. The picture is BGR in memory, so channel 2 is red and
    // the order has to be turned round here.
    std::array<double, 3> Color()
    {
        const Picture picture = Take(sim::Wall(100, 60, 30), VY_CM_BGR8_PACKED, 24);
        return {picture.Mean(2), picture.Mean(1), picture.Mean(0)};
    }
    // Takes a single picture and compares all three channels with it. The tolerance of 1.5 grey
    // levels leaves room for rounding in gains and matrices.
    void ExpectColor(double red, double green, double blue)
    {
        const std::array<double, 3> is = Color();
        EXPECT_NEAR(is[0], red, 1.5);
        EXPECT_NEAR(is[1], green, 1.5);
        EXPECT_NEAR(is[2], blue, 1.5);
    }

    using Writes = std::vector<std::string>;
};

TEST_F(ZentSensor, CountsLikeTheInterface)
{
    // Minimum and maximum are equal because the clock is fixed. Even the neighbouring value 73
    // must therefore be refused.
    const auto clocks = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE);
    EXPECT_EQ(clocks.min, 74u);
    EXPECT_EQ(clocks.max, 74u);
    EXPECT_NE(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 73), 0);

    // The rate has to be set first, as the longest exposure follows from it: 25 frames per second
    // leave 40 ms each, and 0.02 ms of that cannot be used.
    ASSERT_EQ(vy_SetFrameRate(handle, 25, nullptr), 0);
    EXPECT_DOUBLE_EQ(Ask<double>(vy_Exposure, VY_EXPOSURE_MIN), 0.02);
    EXPECT_NEAR(Ask<double>(vy_Exposure, VY_EXPOSURE_MAX), 39.98, 0.005);

    // Gain runs linearly from 1 at 0 to 16 at 100. So 50 gives 1 + 15 * 0.5 = 8.5, and 33 gives 1
    // + 15 * 0.33 = 5.95, which GainFactor returns as 595.
    ASSERT_EQ(vy_SetHardwareGain(handle, 50, VY_KEEP, VY_KEEP, VY_KEEP), 0);
    EXPECT_DOUBLE_EQ(zent->Float("Gain", "AnalogAll"), 8.5);
    EXPECT_EQ(GainFactor(0), 100);
    EXPECT_EQ(GainFactor(33), 595);
    EXPECT_EQ(GainFactor(100), 1600);

    // The camera's step of 6 is not passed on as it is but comes out as 12. The vertical limits
    // are left alone, and y keeps its step of 2.
    zent->SetLimits("OffsetX", 0, 600, 6);
    const auto steps = Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_INC);
    EXPECT_EQ(steps.x, 12);
    EXPECT_EQ(steps.y, 2);
}

TEST_F(ZentSensor, LevelsActOnTheImage)
{
    const double plain = Brightness();
    // On an 8-bit image this offset is 255 * 255 / 4095 = 15.9 grey levels, hence the 16 below.
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 255), 0); // of the sensor's 4095
    EXPECT_NEAR(Brightness(), plain + 16, 1);
    // The offset set before is still in force and decides which automatic mode the camera gets:
    // with 255 it is the one with offset, and once the level is 0 the plain one.
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 1), 0);
    EXPECT_EQ(zent->Text("BlackLevelAuto"), "ContinuousWithOffset");
    ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 0), 0);
    EXPECT_EQ(zent->Text("BlackLevelAuto"), "Continuous");
    EXPECT_NEAR(Brightness(), plain, 1);

    // With the matrix off no channel leaks into another, so each gain can be checked on its own
    // colour.
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
    ExpectColor(100, 60, 30);
    // Colour gains reach only fourfold: red at 33 is 1 + 3 * 0.33 = 1.99 and turns 100 into 199,
    // blue at 100 turns 30 into 120. Green is kept at 60.
    ASSERT_EQ(vy_SetHardwareGain(handle, VY_KEEP, 33, VY_KEEP, 100), 0);
    ExpectColor(199, 60, 120);
}

TEST_F(ZentSensor, ProposesItsColorMatrices)
{
    // Only the lowest three bits are compared, so the camera may report further abilities without
    // breaking the test.
    EXPECT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_CAPS, nullptr) & 7, 7);
    // All sets have one form: a channel gains push times the sum of its differences to the other
    // two. For red that is (100 - 60) + (100 - 30) = 110, for green -10 and for blue -100. With
    // 0.125 the wall becomes 113.75, 58.75, 17.5.
    const std::pair<int32_t, double> sets[] = {{VY_COLOR_CORRECTION_SET_1, 0.125},
                                               {VY_COLOR_CORRECTION_SET_2, 0.1875},
                                               {VY_COLOR_CORRECTION_SET_3, 0.25}};
    for (const auto& [set, push] : sets) {
        ASSERT_EQ(vy_SetColorCorrection(handle, set, nullptr), 0);
        ExpectColor(100 + push * 110, 60 - push * 10, 30 - push * 100);
    }
}

TEST_F(ZentSensor, AppliesToneCurvesItself)
{
    // The preset only names the curve. It is turned into one in this structure, then handed over,
    // then switched on, each by a call of its own.
    VY_LUT_PRESET negative{};
    negative.preset = VY_LUT_PRESET_NEGATIVE;
    ASSERT_EQ(vy_LUT(handle, VY_LUT_MAKE_PRESET, &negative, sizeof negative), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET, negative), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 1), 0);
    // Read from the camera, to show that the curve is applied there and not by the library. The
    // negative of 60 is 255 - 60 = 195.
    EXPECT_TRUE(zent->Integer("LUTEnable"));
    EXPECT_NEAR(Brightness(60), 195, 2);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 0), 0);
    EXPECT_NEAR(Brightness(60), 60, 1);
}

TEST_F(ZentSensor, ShowsItsTestImages)
{
    constexpr uint32_t kChessboard = 0x80000000;
    uint32_t images = 0;
    ASSERT_EQ(vy_GetSupportedTestImages(handle, &images), 0);
    EXPECT_EQ(images, 0xC0001CCB);
    ASSERT_EQ(vy_SetSensorTestImage(handle, kChessboard, 0), 0);
    // The wall is an even 60, so the black and white squares can only come from the test image.
    // Columns 4 and 12 lie in neighbouring squares.
    const Picture board = Take(sim::Wall(60, 60, 60));
    EXPECT_EQ(board.At(4, 4), 0u);
    EXPECT_EQ(board.At(12, 4), 255u);
    ASSERT_EQ(vy_SetSensorTestImage(handle, VY_TEST_IMAGE_OFF, 0), 0);
    EXPECT_NEAR(Brightness(60), 60, 1);
}

TEST_F(ZentSensor, HasItsWrongPixelsRepairedHoweverItMirrors)
{
    // Interpolating an even grey may round up by one level. Anything brighter than that must be
    // the hot pixel.
    constexpr uint8_t grey = 100, rounded = grey + 1;
    for (const Model model : {Model::Mono, Model::Color}) {
        Close();
        zent->Unplug();
        ASSERT_NO_FATAL_FAILURE(OpenZent({.model = model}));
        // The area spans columns 240 to 367, so the pixel at 300 lies 60 from its left edge but 67
        // from its right. Mirrored, it lands in another column, and a repair that ignores
        // mirroring would miss it.
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{240, 200, 128, 64}), 0);
        // The list starts with the number of entries, followed by x and y of each. The same sensor
        // coordinates go to the simulated camera.
        uint16_t list[]{1, 300, 230}; // seen from either side
        zent->AddHotPixel(list[1], list[2]);
        ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
        // Nothing switches the first mirror off again before the second is set.
        for (const int32_t mirror : {VY_MIRROR_LEFT_RIGHT, VY_MIRROR_UP_DOWN}) {
            ASSERT_EQ(vy_SetRopEffect(handle, mirror, 1, 0), 0);
            const auto brightest = [&] {
                const Picture picture = Take(sim::Flat(grey, grey, grey));
                return *std::ranges::max_element(picture.bytes);
            };
            // The defect has to be seen without repair first. Otherwise the check with the list
            // would pass even if there were no hot pixel in the picture.
            ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_OFF, nullptr, 0), 0);
            EXPECT_GT(brightest(), rounded);
            ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SOFTWARE_LIST, nullptr, 0), 0);
            EXPECT_LE(brightest(), rounded) << "mirror " << mirror;
        }
    }
}

TEST_F(ZentSensor, SendsTheFormatThatTheColorModeNeeds)
{
    // White is the largest value at each depth. The wall of 102 is 0.4 of 255, so every mode must
    // give a mean of 0.4 of its own white, whether the library passes the mosaic on or converts
    // it.
    const struct
    {
        int32_t mode, bits;
        const char* format;
        double white;
    } cases[] = {
        {VY_CM_SENSOR_RAW8, 8, "BayerRG8", 255},     {VY_CM_SENSOR_RAW10, 16, "BayerRG10", 1023},
        {VY_CM_SENSOR_RAW12, 16, "BayerRG12", 4095}, {VY_CM_MONO12, 16, "BayerRG12", 4095},
        {VY_CM_BGR8_PACKED, 24, "BayerRG8", 255},
    };
    for (const auto& [mode, bits, format, white] : cases) {
        SCOPED_TRACE(format);
        const Picture picture = Take(sim::Wall(102, 102, 102), mode, bits);
        EXPECT_EQ(zent->Text("PixelFormat"), format);
        EXPECT_NEAR(picture.Mean() / white, 0.4, 0.01);
    }
}

TEST_F(ZentSensor, MayConvertTheColorsItself)
{
    const struct
    {
        int32_t mode, bits;
        const char* format;
        // The RGB10 bytes form the little-endian word 0x0783C190. Its lowest ten bits are 0x190 =
        // 4 * 100, the next ten 0xF0 = 4 * 60, and then comes 0x78 = 4 * 30. The 12-bit grey 1098
        // is 68.6 * 16, so it keeps the fraction that the 8-bit 68 drops.
        std::vector<uint32_t> pixel; // its bytes, or a word of more than 8 bits
    } cases[] = {
        {VY_CM_BGR8_PACKED, 24, "BGR8", {30, 60, 100}},
        {VY_CM_RGB8_PACKED, 24, "RGB8", {100, 60, 30}},
        {VY_CM_RGB10_PACKED, 32, "RGB10p32", {0x90, 0xC1, 0x83, 0x07}},
        {VY_CM_MONO8, 8, "Mono8", {68}},
        {VY_CM_MONO12, 16, "Mono12", {1098}},
    };
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
    for (const auto& [mode, bits, format, pixel] : cases) {
        SCOPED_TRACE(format);
        // The converter is chosen for each colour mode separately. With it the camera sends the
        // finished format, where the test before this one found a Bayer format.
        ASSERT_EQ(vy_SetColorConverter(handle, mode, VY_CONVERTER_CAMERA), 0);
        const Picture picture = Take(sim::Wall(100, 60, 30), mode, bits);
        EXPECT_EQ(zent->Text("PixelFormat"), format);
        for (size_t i = 0; i < pixel.size(); ++i)
            EXPECT_EQ(picture.At(9, 9, int(i)), pixel[i]);
    }
}

TEST_F(ZentSensor, CorrectsTheColorsThatItConverts)
{
    // The strongest set turns the wall into 127.5, 57.5, 5. These numbers must come out the same
    // whoever converts, so correcting twice or not at all would show.
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_SET_3, nullptr), 0);
    ExpectColor(127.5, 57.5, 5);
    ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, VY_CONVERTER_CAMERA), 0);
    ExpectColor(127.5, 57.5, 5);
    // The camera corrects just when it also converts. Once the library interpolates again, the
    // camera's matrix has to go back to Off, or the image would be corrected in both places.
    EXPECT_EQ(zent->Text("ColorCorrectionMode"), "Auto");
    ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, VY_CONVERTER_BAYER_BEST), 0);
    ExpectColor(127.5, 57.5, 5);
    EXPECT_EQ(zent->Text("ColorCorrectionMode"), "Off");
}

// As other cameras without colours, though these name their formats otherwise.
TEST_F(ZentSensor, MeasuresAndColorsGreyImages)
{
    // The switch is a double passed by address, so the by-value parameter serves as its storage.
    const auto regulate = [&](double on) {
        double none = 0;
        EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_EXPOSURE, &on, &none), 0);
    };
    for (const auto& [model, colorMode, size] : {std::tuple(Model::Mono, VY_CM_BGRA12_UNPACKED, 64),
                                                 {Model::PackedMono, VY_CM_BGR12_UNPACKED, 48}}) {
        zent->Unplug();
        OpenZent({.model = model});
        UseSmallArea();
        // At 12 bits the wall's 100 becomes 1600 = 0x640, stored low byte first. Byte 5 is the
        // high byte of the third channel, so the test also covers the last colour.
        const Picture colors = Take(sim::Wall(100, 100, 100), colorMode, size);
        EXPECT_EQ(colors.At(9, 9), 0x40u) << "of 0x640";
        EXPECT_EQ(colors.At(9, 9, 5), 6u);

        // A slow rate leaves room for exposures of almost 100 ms, which the regulation may need
        // for a dark wall.
        ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
        for (const auto& [mode, bits, grey] : {std::tuple(VY_CM_MONO8, 8, 128), {VY_CM_MONO12, 16, 2048}}) {
            SCOPED_TRACE(zent->Text("PixelFormat"));
            Prepare(mode, bits);
            Show(sim::Wall(60, 60, 60));
            regulate(1);
            // A hundred images give the regulation time to settle near half of the range. The
            // tolerance is an integer tenth: 12 for 128 and 204 for 2048.
            for (int images = 0; images < 100; ++images)
                ASSERT_EQ(vy_FreezeVideo(handle, patience), 0);
            EXPECT_NEAR(InMemory().Mean(), grey, grey / 10);
            regulate(0);
        }
    }
}

TEST_F(ZentSensor, RegulatesExposureAndWhiteBalance)
{
    const auto tell = [&](int32_t command, double value) {
        double none = 0;
        EXPECT_EQ(vy_SetAutoParameter(handle, command, &value, &none), 0);
    };
    UseSmallArea();
    ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
    for (const int32_t command : {VY_AUTO_SET_SKIP, VY_AUTO_SET_WB_SKIP})
        tell(command, 0);
    for (const int32_t command : {VY_AUTO_SET_EXPOSURE, VY_AUTO_SET_WB})
        tell(command, 1);

    const std::pair<int32_t, sim::Pattern> cases[] = {
        {VY_CONVERTER_BAYER_SIMPLE, sim::Wall(60, 80, 50)}, // what is grey to a colour sensor
        {VY_CONVERTER_CAMERA, sim::Wall(50, 40, 40)},
    };
    // Regulation stays on between the cases, so the second wall has to be balanced starting from
    // what the first one left behind.
    for (const auto& [converter, wall] : cases) {
        SCOPED_TRACE(converter);
        ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, converter), 0);
        Prepare(VY_CM_BGR8_PACKED, 24);
        Show(wall);
        int settled = 0;
        // Counts images in a row: a single one that is off sets the count back to 0, so brightness
        // that only passes through the target does not count. After 300 images the loop gives up,
        // and the check below fails.
        for (int images = 0; images < 300 && settled < 20; ++images) {
            ASSERT_EQ(vy_FreezeVideo(handle, patience), 0);
            const Picture picture = InMemory();
            const bool isGrey = std::ranges::all_of(
                std::array{0, 1, 2}, [&](int color) { return std::abs(picture.Mean(color) - 128) < 5; });
            settled = isGrey ? settled + 1 : 0;
        }
        EXPECT_EQ(settled, 20);
    }
}

// ---- While images come

TEST_F(ZentSensor, ChangesWhileImagesCome)
{
    const VY_RECT area = UseSmallArea();
    Prepare();
    // Registered before the capture starts, so that the first image is not missed.
    RegisteredEvent images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // Makes a change between two images and returns what it wrote to the camera. Waiting for an
    // image first makes sure that the stream is running, and the old writes are dropped just
    // before the change.
    const auto writesOf = [&](const std::function<int32_t()>& change) {
        EXPECT_NE(images.Take(kPatienceMs), 0u);
        zent->ForgetWrites();
        EXPECT_EQ(change(), 0);
        Writes writes = zent->Writes();
        // The inputs' levels go with each image that arrives meanwhile.
        std::erase_if(writes, [](const std::string& write) { return write.starts_with("LineSelector="); });
        // Takes what was signalled up to now, so that the next wait needs an image that came after
        // the change.
        images.Take();
        EXPECT_NE(images.Take(kPatienceMs), 0u);
        EXPECT_EQ(zent->Integer("TLParamsLocked"), 1);
        return writes;
    };

    const VY_PAIR place{area.x + 16, area.y + 8};
    // Moving the area needs only the two offsets. There must be no stop among the writes, as the
    // size of the image stays the same.
    EXPECT_EQ(writesOf([&] { return Tell(vy_AOI, VY_AOI_MOVE, place); }),
              Writes({"OffsetX=" + std::to_string(place.x), "OffsetY=" + std::to_string(place.y)}));
    // This mode can't be written while parameters are locked. The order matters: stop, unlock,
    // write, lock, start.
    EXPECT_EQ(writesOf([&] { return Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 1); }),
              Writes({"BlackLevel=0", "AcquisitionStop", "TLParamsLocked=0", "BlackLevelAuto=Continuous",
                      "AcquisitionMode=Continuous", "TLParamsLocked=1", "AcquisitionStart"}));
    writesOf([&] { return vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2); });
    EXPECT_EQ(zent->Integer("BinningVertical"), 2);
}

// Each call to the SDK fails once.
TEST_F(ZentSensor, AsksAgainWhenARequestGetsLost)
{
    const VY_RECT area = UseSmallArea();
    // The first, undisturbed change shows which functions binning calls and how often. The loop
    // then disturbs them one after the other.
    sdk.ForgetCalls();
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    for (const auto& [function, calls] : sdk.Calls()) {
        SCOPED_TRACE(function);
        // Takes binning and area back to the start, so that each round makes the same change as
        // the counted one.
        ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_OFF), 0);
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);
        // The division aims at the middle of the calls, not just at the first: 5 calls give 2, a
        // single call gives 0.
        sdk.Fail(function, {.after = static_cast<uint32_t>(calls / 2)});
        ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
        sdk.StopFailing();
        EXPECT_TRUE(
            ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y, .factorX = 2, .factorY = 2}));
    }
}

TEST_F(ZentSensor, ReportsWhatTheCameraRefuses)
{
    UseSmallArea();
    // Kept for the last line: after all refusals and successful settings the image must be byte
    // for byte the same.
    const Picture before = Take(sim::Tiles);
    zent->Refuse("PixelFormat");
    EXPECT_NE(vy_SetColorMode(handle, VY_CM_SENSOR_RAW12), 0);
    // A refused format must not linger in the library, which has to go on reporting the mode that
    // is really in use.
    EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), VY_CM_MONO8);
    zent->Refuse("PixelFormat", false);
    zent->Refuse("LUTValue");
    EXPECT_NE(vy_SetGamma(handle, 200), 0);
    zent->Refuse("LUTValue", false);
    EXPECT_EQ(vy_SetGamma(handle, 200), 0);
    // Gamma 100 means no curve, so the switch is what the camera must accept here. If it refuses,
    // the old curve still acts on the image, and the call must not claim success.
    zent->Refuse("LUTEnable");
    EXPECT_NE(vy_SetGamma(handle, 100), 0) << "it keeps the curve";
    zent->Refuse("LUTEnable", false);
    EXPECT_EQ(vy_SetGamma(handle, 100), 0);
    EXPECT_EQ(Take(sim::Tiles), before);
}

// ---- Other cameras

TEST_F(ZentSensor, LacksWhatTheCameraLacks)
{
    for (const char* name : {"ReverseY", "BinningHorizontal", "BinningVertical", "BlackLevelSelector",
                             "TestPattern", "LUTSelector", "AcquisitionFrameRate", "DeviceClockFrequency"})
        zent->Remove(name);
    // Opened anew, so that the library meets the camera without these features from the start.
    Reopen();

    EXPECT_EQ(vy_SetBinning(handle, VY_GET_BINNING_CAPS), 0);
    EXPECT_NE(vy_SetBinning(handle, VY_BINNING_X2), 0);
    EXPECT_EQ(Ask<uint32_t>(vy_Blacklevel, VY_BLACKLEVEL_CAPS), 0u);
    // Begins at 1, so the 0 below proves that the call has written its answer.
    uint32_t images = 1;
    EXPECT_EQ(vy_GetSupportedTestImages(handle, &images), 0);
    EXPECT_EQ(images, 0u);
    EXPECT_NE(vy_SetFrameRate(handle, 20, nullptr), 0);

    UseSmallArea();
    const VY_RECT area = Area();
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y, .upDown = true}))
        << "the library mirrors";
}

TEST_F(ZentSensor, MaySendPackedFormatsInstead)
{
    zent->Unplug();
    OpenZent({.model = Model::PackedColor});
    UseSmallArea();
    // The packed format carries the same 10 bits, and the library has to spread them over 16-bit
    // pixels: 0.4 * 1023 is about 409.
    const Picture picture = Take(sim::Wall(102, 102, 102), VY_CM_SENSOR_RAW10, 16);
    EXPECT_EQ(zent->Text("PixelFormat"), "BayerRG10g40ORX");
    EXPECT_NEAR(picture.Mean(), 0.4 * 1023, 2);
}

TEST_F(ZentSensor, MayLackTheUsualFormats)
{
    // Each list is all that the camera offers, and its first entry is expected to be chosen. The
    // grey of 68 must come out even where the mosaic starts with another colour or no 8-bit format
    // exists.
    const std::pair<Model, std::vector<std::string>> cameras[] = {
        {Model::Color, {"BayerGB8", "BayerGB10"}}, // its mosaic begins elsewhere
        {Model::Color, {"BayerRG10", "BayerRG12"}},
        {Model::Color, {"BayerGR12"}},
        {Model::Mono, {"Mono10", "Mono12"}},
    };
    for (const auto& [model, formats] : cameras) {
        SCOPED_TRACE(formats[0]);
        zent->Unplug();
        OpenZent({.model = model, .formats = formats});
        UseSmallArea();
        EXPECT_NEAR(Take(sim::Wall(100, 60, 30)).Mean(), 68, 1);
        EXPECT_EQ(zent->Text("PixelFormat"), formats[0]);
    }
}

TEST_F(ZentSensor, MayBinBothWaysAtOnce)
{
    zent->Unplug();
    OpenZent({.coupledBinning = true});
    const int32_t both = VY_BINNING_X2 | VY_BINNING_Y2;
    // Whichever direction is asked for, both are binned and reported. The explicit int32_t gives
    // the list's elements one type, which the loop needs.
    for (const int32_t wanted : {int32_t{VY_BINNING_X2}, int32_t{VY_BINNING_Y2}, both}) {
        ASSERT_EQ(vy_SetBinning(handle, wanted), 0);
        // Asking a second time finds the camera already binned both ways and must change nothing.
        ASSERT_EQ(vy_SetBinning(handle, wanted), 0);
        EXPECT_EQ(vy_SetBinning(handle, VY_GET_BINNING), both);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.factorX = 2, .factorY = 2, .tolerance = 6}));
        ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_OFF), 0);
        EXPECT_EQ(Area().height, 480);
    }
}

TEST_F(ZentSensor, MayHaveAnotherFilterBeforeIt)
{
    // Set directly on the camera, so the library can learn of it only when it opens the camera
    // again.
    zent->Set("DeviceOpticalFilterType", "Normal");
    Reopen();
    EXPECT_NEAR(Brightness(60), 60, 1);
}

}
