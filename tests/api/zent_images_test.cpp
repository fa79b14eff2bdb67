// Images of the Zent SDK's cameras.
#include "tests/api/registered_event.h"
#include "tests/api/zent_fixture.h"
#include "tests/eventually.h"
#include "tests/image_date.h"
#include "tests/settings_folder.h"

#include <algorithm>
#include <chrono>
#include <tuple>

namespace {

using namespace std::chrono_literals;

// Takes images from simulated cameras through the library's calls and compares pixels, times,
// frame numbers and errors with what the simulation was told to show or do. Tests of
// FreshZentCamera and ZentColors begin without a camera, so that formats, limits and access can be
// chosen before the library opens one; those of ZentImages find a mono camera open, in MONO8 and
// in front of a ramp. The pointer zent works on the camera from behind, while handle is the
// library's view of the same camera. A test that goes through several cameras closes and unplugs
// one before it plugs in the next.
struct FreshZentCamera : OpenZentCamera
{
    // SetUp of the base still runs and calls this, but no camera appears. Until a test calls Open,
    // or sdk.Plug and then OpenFirst, zent is null and there is nothing to take images from.
    void Plug() override {}

    // The machine may be busy, so the library expects the image later than the camera sends it.
    Memory Take(const zent_sim::Scene& scene, int32_t bits)
    {
        zent->Show(scene);
        const Memory memory = Allocate(bits);
        EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        // Half an image per second lets the library reckon with 2 s for each, while the simulated
        // camera is told 20 ms below.
        EXPECT_EQ(vy_SetFrameRate(handle, 0.5, nullptr), 0);
        zent->FramePeriod(20ms);
        double exposure = 10;
        EXPECT_EQ(vy_SetExposureTime(handle, exposure, &exposure), 0);
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        // The memory stays set and allocated, unlike in TakeImage, so that the caller can still
        // read its pixels.
        return memory;
    }

    // The wall is evenly grey, so one pixel stands for the whole image; it must merely not be
    // black.
    void ExpectAnImage() { EXPECT_NE(Take(zent_sim::Wall(100, 100, 100), 24).At(9, 9), 0u); }

    // As a member it exists before SetUp runs and until after TearDown, and each test gets its
    // own.
    SettingsFolder folder;
};

TEST_F(FreshZentCamera, MayStartWithAnyFormat)
{
    for (const char* format : {"BayerRG10", "BGR8", "Mono12"}) {
        SCOPED_TRACE(format);
        // The format under test comes first in the camera's list, with the plain BayerRG8 behind
        // it.
        Open({.formats = {format, "BayerRG8"}});
        ExpectAnImage();
        Close();
        // Open plugs in one more camera in each round. Without this the old one would stay beside
        // it, while zent points to the new one.
        zent->Unplug();
    }
}

TEST_F(FreshZentCamera, MayWantManyBuffersForLargeImages)
{
    // That is about 20 million pixels, or 60 MB for an image of 24 bits, from a camera that wants
    // at least 20 buffers.
    Open({.width = 5472, .height = 3648, .fewestBuffers = 20});
    ExpectAnImage();
}

TEST_F(FreshZentCamera, MayTellLittleOfItself)
{
    for (const char* feature :
         {"AcquisitionMode", "BlackLevel", "CounterDuration", "CounterReset", "LUTEnable", "LineMode",
          "LineSelector", "PixelColorFilter", "SensorHeight", "SensorWidth", "TLParamsLocked"}) {
        SCOPED_TRACE(feature);
        zent = &sdk.Plug({});
        // This must happen between Plug and OpenFirst, so that the library misses the feature from
        // the moment it opens the camera.
        zent->SetAccess(feature, zent_sim::Access::NotAvailable);
        OpenFirst();
        ExpectAnImage();
        EXPECT_EQ(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
        // TakeImage asks for the present area first, so its memory fits whatever size the binning
        // has left.
        EXPECT_EQ(TakeImage(), 0);
        Close();
        zent->Unplug();
    }
    zent = &sdk.Plug({});
    // The greatest index lies below the least, so this range is empty: there is no entry at all to
    // write.
    zent->SetLimits("LUTIndex", 0, -1);
    // Here the range has a single value, so the image cannot be moved sideways.
    zent->SetLimits("OffsetX", 0, 0);
    OpenFirst();
    ExpectAnImage();
}

TEST_F(FreshZentCamera, ComesBackWhateverItRefuses)
{
    zent = &sdk.Plug({});
    for (const char* feature : {"BinningHorizontal", "BinningVertical", "DecimationHorizontal",
                                "DecimationVertical", "ReverseX", "ReverseY"})
        zent->SetAccess(feature, zent_sim::Access::ReadOnly);
    OpenFirst();
    // The camera's features are read-only now, and the library must pass the refusal on instead of
    // reporting success.
    EXPECT_NE(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    EXPECT_NE(vy_SetSubSampling(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    EXPECT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0) << "the library mirrors";
    // The camera comes back with the same features refused, so restoring the settings must not
    // fail because of them. The mirroring that the library does itself has to be there again
    // afterwards.
    Replug();
    EXPECT_EQ(TakeImage(), 0);
    EXPECT_EQ(vy_SetRopEffect(handle, VY_GET_MIRROR, 0, 0), VY_MIRROR_LEFT_RIGHT);
}

TEST_F(FreshZentCamera, KeepsItsExposureAlsoWithoutAFrameRate)
{
    zent = &sdk.Plug({});
    zent->SetAccess("AcquisitionFrameRate", zent_sim::Access::NotAvailable);
    OpenFirst();
    double exposure = 5;
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &exposure, sizeof exposure), 0);
    // A new area makes the library set up its timing again, here without a frame rate to go by;
    // the exposure from above has to survive that.
    ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, 320, 240), 0);
    // The library counts in milliseconds and the camera in microseconds, so 5 becomes 5000.
    EXPECT_EQ(zent->Float("ExposureTime"), 5000);
}

// The camera slows down for it.
TEST_F(FreshZentCamera, KeepsAnExposureThatIsLongerThanItsFrames)
{
    Open({});
    // 25 images per second leave 40 ms for each, a fifth of the 200 ms that the next line asks
    // for.
    ASSERT_EQ(vy_SetFrameRate(handle, 25, nullptr), 0);
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 200.0), 0);
    // The changes run one after the other on the same camera, so each starts from what the one
    // before has left: the area is moved, moved back, binned, unbinned and at last subsampled.
    const std::function<int32_t()> changes[]{
        [&] { return vy_SetImageAOI(handle, 64, 32, 320, 240); },
        [&] {
            return Tell(vy_AOI, VY_AOI_SET_POS, VY_PAIR{0, 0});
        },
        [&] { return vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2); },
        [&] { return vy_SetBinning(handle, VY_BINNING_OFF); },
        [&] { return vy_SetSubSampling(handle, VY_BINNING_X2 | VY_BINNING_Y2); },
    };
    for (const auto& change : changes) {
        EXPECT_EQ(change(), 0);
        // 200 ms are 200'000 microseconds in the camera. The pointer difference gives the index of
        // the change that failed.
        EXPECT_EQ(zent->Float("ExposureTime"), 200'000) << &change - changes;
    }
}

TEST_F(FreshZentCamera, KeepsItsAreaWhenTheNextReachesOverTheEdge)
{
    Open({});
    const VY_RECT area{64, 32, 320, 240};
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);
    // The numbers fit a sensor of 640 by 480: 400 + 320 is 720, 300 + 240 is 540, 64 + 608 is 672
    // and 2 + 480 is 482. The last area begins where the sensor has already ended.
    for (const VY_RECT& refused : {VY_RECT{400, 32, 320, 240},
                                   {64, 300, 320, 240},
                                   {64, 32, 608, 240},
                                   {0, 2, 640, 480},
                                   {640, 480, 16, 2}}) {
        SCOPED_TRACE(testing::Message() << refused.x << ", " << refused.y << " " << refused.width);
        EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET, refused), VY_ERROR_PARAMETER);
        // A refusal must be complete: neither the library's own record nor the camera may keep a
        // part of the refused area, such as its offset without its size.
        const auto now = Ask<VY_RECT>(vy_AOI, VY_AOI_GET);
        EXPECT_EQ(std::tie(now.x, now.y, now.width, now.height),
                  std::tie(area.x, area.y, area.width, area.height));
        EXPECT_EQ(zent->Integer("OffsetX"), area.x);
        EXPECT_EQ(zent->Integer("Height"), area.height);
        // An area that was half applied could also show in an image that no longer comes.
        EXPECT_EQ(TakeImage(), 0);
    }
}

// A third of 1936 columns is 645, which no width reaches, as widths have steps of 8.
TEST_F(FreshZentCamera, ShowsAlsoTheLastColumnsOfBinnedImages)
{
    Open({.width = 1936, .height = 1216});
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X3 | VY_BINNING_Y3), 0);
    ASSERT_EQ(vy_SetImageAOI(handle, 12, 50, 16, 2), 0);
    // The greatest width is asked for once the area begins at column 12, and the height stays at
    // 2. The next call sets the size alone, so the offset must not be moved to make room.
    const VY_PAIR widest{Ask<VY_PAIR>(vy_AOI, VY_AOI_SIZE_MAX).x, 2};
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SIZE, widest), 0);
    EXPECT_EQ(zent->Integer("OffsetX"), 12);
    EXPECT_EQ(zent->Integer("Width"), widest.x);
    EXPECT_EQ(TakeImage(), 0);
    Replug();
    // The camera has to be given the offset and the width anew, and in such a way that the offset
    // is not cut down.
    EXPECT_EQ(zent->Integer("OffsetX"), 12);
    EXPECT_EQ(TakeImage(), 0);
}

TEST_F(FreshZentCamera, RefusesColorModesThatGiveNoImage)
{
    // The camera offers nothing but packed formats of 10 and 12 bits, from which these two modes
    // cannot be had.
    Open({.model = zent_sim::Model::PackedColor, .formats = {"BayerRG10g40ORX", "BayerRG12g24ORX"}});
    for (const int32_t mode : {VY_SET_CM_UYVY_MONO, VY_SET_CM_UYVY_BAYER})
        EXPECT_NE(vy_SetColorMode(handle, mode), 0);
    // The refused modes must leave the camera as it was, ready for an ordinary image.
    ExpectAnImage();
}

TEST_F(FreshZentCamera, GoesOnWithItsColorCorrectionAfterASetWithoutOne)
{
    Open({});
    constexpr int32_t mode = VY_CM_BGR8_PACKED;
    // This set is saved while no color correction has been chosen yet; loading it further down
    // must not take away the one chosen meanwhile.
    ASSERT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_SAVE, nullptr, 0), 0);
    ASSERT_EQ(vy_SetColorConverter(handle, mode, VY_CONVERTER_CAMERA), 0);
    ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
    const auto take = [&] {
        const Memory memory = Take(zent_sim::Wall(160, 100, 40), 24);
        // The first pixel is copied as three bytes, blue, green and red. The parentheses matter:
        // with braces this would become a vector of two pointers.
        return std::vector(memory.address, memory.address + 3);
    };
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
    const auto pale = take();
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_SET_1, nullptr), 0);
    const auto colored = take();
    // If the correction did not change this color, the comparison at the end would prove nothing.
    ASSERT_NE(colored, pale);
    ASSERT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_LOAD, nullptr, 0), 0);
    // The set was saved before the mode was chosen, so loading it may have brought back another
    // one. The images can only be compared in the same mode.
    ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
    EXPECT_EQ(take(), colored);
}

TEST_F(FreshZentCamera, HasTheSameGreyWhereverItsMosaicBegins)
{
    // The grey of the first format, which the other three are measured against; 0 means that there
    // is none yet.
    int32_t usual = 0;
    for (const char* format : {"BayerRG8", "BayerGR8", "BayerGB8", "BayerBG8"}) {
        SCOPED_TRACE(format);
        Open({.formats = {format}});
        ASSERT_EQ(vy_SetColorMode(handle, VY_SET_CM_UYVY_MONO), 0);
        // In UYVY each pair of bytes holds a color part and then the brightness, so the brightness
        // is the upper byte of the 16 bits.
        const int32_t luma = Take(zent_sim::Wall(200, 100, 20), 16).At(9, 9) >> 8;
        if (usual == 0)
            usual = luma;
        EXPECT_NEAR(luma, usual, 1);
        Close();
        zent->Unplug();
    }
    // Four black images would agree with one another as well, hence this last check.
    EXPECT_GT(usual, 0);
}

// Greys and colors of a scene in which no pixel is like the next.
struct ZentColors : FreshZentCamera
{
    // How an image is laid out and compared: bits is the size of a whole pixel, raw the mode from
    // which vy_Convert can make the same image, depth the bits of one channel. The channels are
    // those compared with the scene, so BGRA has 3 of them although its pixels take four bytes.
    struct Mode
    {
        int32_t mode, bits, raw;
        int depth, channels;
    };
    static constexpr Mode kModes[] = {
        {VY_CM_MONO8, 8, VY_CM_SENSOR_RAW8, 8, 1},
        {VY_CM_BGR8_PACKED, 24, VY_CM_SENSOR_RAW8, 8, 3},
        {VY_CM_BGRA8_PACKED, 32, VY_CM_SENSOR_RAW8, 8, 3},
        {VY_CM_MONO10, 16, VY_CM_SENSOR_RAW10, 10, 1},
        {VY_CM_BGR10_UNPACKED, 48, VY_CM_SENSOR_RAW10, 10, 3},
        {VY_CM_MONO12, 16, VY_CM_SENSOR_RAW12, 12, 1},
        {VY_CM_BGR12_UNPACKED, 48, VY_CM_SENSOR_RAW12, 12, 3},
    };

    static zent_sim::Light Steps(int x, int y) // grey
    {
        // Neighbours differ by 1237 sideways and 2311 downwards, wrapped into 12 bits: columns 3
        // and 4 of the first line have 3711 and 852. A sample from the wrong place therefore shows
        // at once.
        const auto level = static_cast<uint16_t>((1237 * x + 2311 * y) % 4096);
        return {level, level, level};
    }

    static zent_sim::Light Slopes(int x, int y) // as steep as a mosaic can show them
    {
        // Within 128 by 64 pixels the three stay inside 12 bits: red ends at 3548, green at 556
        // and blue at 3728. A larger area would leave that range, and green would wrap around once
        // it fell below zero.
        return {uint16_t(500 + 24 * x), uint16_t(3600 - 20 * x - 8 * y), uint16_t(700 + 4 * x + 40 * y)};
    }

    void OpenModel(zent_sim::Model model)
    {
        // This chooses the scene here and the comparison in FirstDifference, so both go by the
        // same model.
        isGrey = model == zent_sim::Model::Mono || model == zent_sim::Model::PackedMono;
        Open({.model = model});
        // FirstDifference walks over this width and height, so they must be those of the area set
        // below.
        width = 128;
        height = 64;
        ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, width, height), 0);
        // A correction would mix the channels, and the image could no longer be compared with the
        // scene.
        if (!isGrey)
            ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
        zent->Show(isGrey ? Steps : Slopes);
        zent->FramePeriod(5ms);
        ASSERT_EQ(vy_SetFrameRate(handle, 0.5, nullptr), 0); // the machine may be busy
        double exposure = 10;
        ASSERT_EQ(vy_SetExposureTime(handle, exposure, &exposure), 0);
    }

    // The way to take the image is a parameter: vy_FreezeVideo and vy_CaptureVideo have the same
    // signature. The caller must give the bits that belong to the mode, since the memory is made
    // from them.
    Memory Capture(int32_t mode, int32_t bits, int32_t (*capture)(uint32_t, int32_t) = vy_FreezeVideo)
    {
        EXPECT_EQ(vy_SetColorMode(handle, mode), 0);
        const Memory memory = Allocate(bits);
        EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        EXPECT_EQ(capture(handle, VY_WAIT), 0);
        // After vy_CaptureVideo the camera would go on writing into the memory while it is
        // compared. After a single image there is nothing to stop, and the call must still
        // succeed.
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        return memory;
    }

    Memory ConvertedFromRaw(const Mode& mode)
    {
        // Raw samples of 10 or 12 bits take two bytes each. The raw image is a new one, which
        // works because the scene stands still.
        const Memory raw = Capture(mode.raw, mode.depth == 8 ? 8 : 16), converted = Allocate(mode.bits);
        VY_CONVERT job{.from = raw.address, .to = converted.address, .mode = mode.mode, .gamma = 100};
        job.u_factor = job.v_factor = 100;
        EXPECT_EQ(vy_Convert(handle, VY_CONVERT_IMAGE, &job, sizeof job), 0);
        return converted;
    }

    // Empty when the image is like the scene; of a mosaic as far as cells of two by two pixels allow.
    std::string FirstDifference(const Memory& memory, const Mode& mode) const
    {
        // The scene has 12 bits, so images of 8, 10 and 12 bits lose 4, 2 and 0 of them. The
        // tolerance is on the scale of the scene too: for colors 60 becomes 3, 15 and 60, while
        // grey must be exact.
        const int surplus = 12 - mode.depth, tolerance = isGrey ? 0 : 60;
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const auto [red, green, blue] = isGrey ? Steps(x, y) : Slopes(x, y);
                // The weights add up to 256, so a pixel with three equal channels keeps its level
                // exactly.
                const int grey = (77 * red + 150 * green + 29 * blue) >> 8;
                // The order is that of the bytes in memory, blue first. With one channel just the
                // first entry is used.
                const int scene[] = {mode.channels == 1 ? grey : blue, green, red};
                // Lines are pitch bytes apart, which may be more than their pixels need; column 3
                // of a 24-bit image begins at byte 9.
                const char* sample = memory.address + size_t(y) * memory.pitch + x * mode.bits / 8;
                for (int channel = 0; channel < mode.channels; ++channel) {
                    uint16_t shown = 0;
                    const int bytes = mode.depth > 8 ? 2 : 1;
                    // Copying works at any address and keeps a char from being taken as negative.
                    // A single byte fills the lower half of shown, and the upper one stays zero.
                    std::memcpy(&shown, sample + channel * bytes, bytes);
                    const int wanted = scene[channel] >> surplus;
                    if (std::abs(shown - wanted) > tolerance >> surplus)
                        return testing::PrintToString(std::tuple(x, y, channel, int{shown}, wanted));
                }
            }
        }
        return "";
    }

    bool isGrey = false;
};

TEST_F(ZentColors, AreAlikeInLiveSingleAndConvertedImages)
{
    using enum zent_sim::Model;
    for (const zent_sim::Model model : {Mono, PackedMono, Color, PackedColor}) {
        OpenModel(model);
        for (const bool corrected : {false, true}) { // hot pixels, of which this area has none
            // Neither 500 nor 400 lies within the area of 128 by 64, so turning the correction on
            // must not change a single pixel.
            uint16_t list[]{1, 500, 400};
            ASSERT_EQ(vy_HotPixel(handle, VY_HOT_PIXEL_SET_SOFTWARE, list, sizeof list), 0);
            ASSERT_EQ(
                vy_HotPixel(handle, corrected ? VY_HOT_PIXEL_SOFTWARE_LIST : VY_HOT_PIXEL_OFF, nullptr, 0),
                0);
            for (const Mode& mode : kModes) {
                SCOPED_TRACE(testing::Message()
                             << "model " << int(model) << ", mode " << mode.mode << ", " << corrected);
                const Memory single = Capture(mode.mode, mode.bits);
                EXPECT_EQ(FirstDifference(single, mode), "");
                // Whole lines are compared byte by byte, so the fourth byte of BGRA counts here,
                // which FirstDifference passes over.
                const auto isLikeIt = [&](const Memory& other) {
                    return std::memcmp(other.address, single.address, size_t(single.pitch) * height) == 0;
                };
                EXPECT_TRUE(isLikeIt(Capture(mode.mode, mode.bits, vy_CaptureVideo)));
                EXPECT_TRUE(isLikeIt(ConvertedFromRaw(mode)));
            }
        }
        Close();
        zent->Unplug();
    }
}

TEST_F(ZentColors, HaveTheDepthOfTheLoadedSet)
{
    for (const zent_sim::Model model : {zent_sim::Model::PackedMono, zent_sim::Model::PackedColor}) {
        OpenModel(model);
        for (const Mode& mode : kModes) {
            // This leaves MONO10 and MONO12 for the mono model and the two unpacked BGR modes for
            // the color model.
            if (mode.depth == 8 || isGrey != (mode.channels == 1))
                continue;
            SCOPED_TRACE(mode.mode);
            ASSERT_EQ(vy_SetColorMode(handle, mode.mode), 0);
            ASSERT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_SAVE, nullptr, 0), 0);
            // Going to 8 bits in between gives the load something to bring back.
            ASSERT_EQ(vy_SetColorMode(handle, isGrey ? VY_CM_MONO8 : VY_CM_BGR8_PACKED), 0);
            ASSERT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_LOAD, nullptr, 0), 0);
            EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), mode.mode);
            // Take does not set the color mode, as Capture would, so the image shows the depth
            // that the loaded set has really brought.
            EXPECT_EQ(FirstDifference(Take(isGrey ? Steps : Slopes, mode.bits), mode), "");
        }
        Close();
        zent->Unplug();
    }
}

TEST_F(ZentColors, StayWhenHotPixelsAreLookedFor)
{
    for (const zent_sim::Model model : {zent_sim::Model::Color, zent_sim::Model::PackedColor}) {
        OpenModel(model);
        // The correction now looks for hot pixels by itself. The scene rises and falls evenly, so
        // it should find none that stands out and the colors must stay within the usual tolerance.
        ASSERT_EQ(Tell(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE, 1), 0);
        for (const Mode& mode : kModes) {
            SCOPED_TRACE(testing::Message() << "model " << int(model) << ", mode " << mode.mode);
            EXPECT_EQ(FirstDifference(Capture(mode.mode, mode.bits), mode), "");
        }
        Close();
        zent->Unplug();
    }
}

TEST_F(FreshZentCamera, MayHaveControlledItself)
{
    constexpr std::pair<const char*, const char*> kControls[] = {
        {"SequencerMode", "On"},
        {"ExposureMode", "TriggerControlled"},
        {"ExposureAuto", "Continuous"},
        {"GainAuto", "Continuous"},
    };
    uint32_t fromCamera = 1;
    // This is set before the first camera is opened, as it concerns what the library starts from
    // when it opens one.
    ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_INITIAL_PARAMETERS, &fromCamera, sizeof fromCamera), 0);
    for (const auto& [control, on] : kControls) {
        SCOPED_TRACE(control);
        Open({});
        zent->SetAccess(control, zent_sim::Access::ReadWrite);
        // Turns the control on behind the library's back and saves it into the camera's set, so
        // that the set itself holds a camera that controls itself.
        const auto store = [&] {
            zent->Set(control, on);
            EXPECT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_SAVE, nullptr, 0), 0);
        };
        store();
        Close();
        // The camera starts from its own stored set here, with the control on, and must give an
        // image all the same.
        OpenFirst();
        ExpectAnImage();
        // Once more with the set loaded by hand while the camera is open, which is a second way
        // for the control to come in.
        store();
        EXPECT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_LOAD, nullptr, 0), 0);
        ExpectAnImage();
        Close();
        zent->Unplug();
    }
}

struct ZentImages : OpenZentCamera
{
    void SetUp() override
    {
        // The base plugs in and opens the camera through Plug, so handle can be used only after
        // this call.
        OpenZentCamera::SetUp();
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
        zent->Show(zent_sim::Ramp);
    }

    void Plug() override { Open({.model = zent_sim::Model::Mono}); }

    void ExpectRamp(const Memory& memory)
    {
        // The expected line is made once and kept for later calls, so a test must not change the
        // size of its images in between.
        if (line.empty()) {
            // The last line begins at 3 * (height - 1) and needs width values from there, which
            // this length covers. The shift by 4 takes the scene from 12 bits to 8.
            for (int x = 0; x < width + 3 * height; ++x)
                line.push_back(static_cast<char>(zent_sim::Ramp(x, 0).green >> 4));
        }
        for (int y = 0; y < height; ++y) // each line is the one above, moved by three pixels
            ASSERT_EQ(std::memcmp(memory.address + y * memory.pitch, &line[3 * y], width), 0) << y;
    }

    // The camera is given more time for an image than it needs, because the machine may be busy.
    void StartLive()
    {
        // The library reckons with 500 ms for an image, the camera with 20.
        ASSERT_EQ(vy_SetFrameRate(handle, 2, nullptr), 0);
        zent->FramePeriod(20ms);
        // At 20 ms an image, 32 buffers hold 640 ms, so a test may fall behind that long before
        // one is missing. The index i is right as long as memories starts out empty, so this can
        // be called once in a test.
        for (int i = 0; i < 32; ++i) {
            memories.push_back(Allocate(8));
            ASSERT_EQ(vy_AddToSequence(handle, memories[i].address, memories[i].id), 0);
        }
        // The queue on which Next waits has to be there before the first image can arrive.
        ASSERT_EQ(vy_InitImageQueue(handle, 0), 0);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    }

    // Gives the image back at once.
    int32_t Next(VY_IMAGE_INFO& info)
    {
        char* address = nullptr;
        int32_t id = 0;
        const int32_t code = vy_WaitForNextImage(handle, 10'000, &address, &id);
        // Errors go to the caller unchanged, and info keeps its old content then.
        if (code)
            return code;
        EXPECT_EQ(vy_GetImageInfo(handle, id, &info, sizeof info), 0);
        // The id must be that of a memory from StartLive, as the result of the search is used
        // without a check. The image is compared before it is unlocked, because the camera may
        // write into it afterwards.
        ExpectRamp(*std::ranges::find(memories, id, &Memory::id));
        return vy_UnlockSeqBuf(handle, 0, address);
    }

    uint32_t Lost(uint8_t cause)
    {
        VY_CAPTURE_STATUS status{};
        EXPECT_EQ(vy_GetCaptureErrorInfo(handle, &status, sizeof status), 0);
        return status.by_cause[cause];
    }

    std::vector<Memory> memories;
    std::vector<char> line; // of the scene, long enough for the last one
};

TEST_F(ZentImages, ShowWhatTheSensorSees)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    double exposure = 10;
    ASSERT_EQ(vy_SetExposureTime(handle, exposure, &exposure), 0);
    for (int i = 0; i < 3; ++i) {
        // Otherwise the image of the round before could pass for a new one.
        memory.Fill(0xEE);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        ExpectRamp(memory);
    }
    zent->Show(zent_sim::Wall(100, 100, 100));
    ASSERT_EQ(vy_SetExposureTime(handle, 5, &exposure), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    // Half the exposure, 5 ms instead of 10, makes 50 of the wall's 100.
    EXPECT_NEAR(memory.At(9, 9), 50, 1);
    EXPECT_FALSE(zent->IsAcquiring());
}

TEST_F(ZentImages, BringTheirTimeAlongInChunks)
{
    zent->Set("ChunkModeActive", 1);
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    uint64_t last = 0;
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        VY_IMAGE_INFO info{};
        ASSERT_EQ(vy_GetImageInfo(handle, memory.id, &info, sizeof info), 0);
        // The chunk counts nanoseconds and the library steps of 100 ns, hence the division.
        EXPECT_EQ(info.device_time, static_cast<uint64_t>(zent->Integer("ChunkTimestamp")) / 100);
        // std::exchange hands over the time of the round before and keeps the present one for the
        // next; the first round compares with 0.
        EXPECT_GT(info.device_time, std::exchange(last, info.device_time));
        ExpectRamp(memory);
    }
}

TEST_F(ZentImages, FollowOneAnotherWhenLive)
{
    StartLive();
    VY_IMAGE_INFO first{}, info{};
    ASSERT_EQ(Next(first), 0);
    for (int i = 1; i <= 50; ++i) {
        ASSERT_EQ(Next(info), 0);
        // The numbers must follow without a gap, so a single lost image fails the test.
        ASSERT_EQ(info.frame_number, first.frame_number + i);
    }
    // The time of the device has ten million steps in a second. 50 images at 20 ms make one
    // second, less a little for rounding.
    const double seconds = double(info.device_time - first.device_time) / 1e7;
    EXPECT_GE(seconds, 0.999);
    EXPECT_LE(SecondsApart(info), 5);

    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    EXPECT_FALSE(zent->IsAcquiring());
    // The camera's parameters must be unlocked again after the stop, or later settings would be
    // refused.
    EXPECT_EQ(zent->Integer("TLParamsLocked"), 0);
}

TEST_F(ZentImages, HaveTheDateOfTheirTime)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    // In such names a plus means west of Greenwich, so local time goes from UTC to five hours
    // earlier and then to three hours later, all with the same open camera.
    for (const char* zone : {"UTC", "EARLIER+5", "LATER-3"}) { // as when daylight saving time ends
        const TimeZone here(zone);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        VY_IMAGE_INFO info{};
        ASSERT_EQ(vy_GetImageInfo(handle, memory.id, &info, sizeof info), 0);
        EXPECT_LE(SecondsApart(info), 5) << zone;
    }
}

TEST_F(ZentImages, NeverHaveAnEarlierDateThanTheLast)
{
    StartLive();
    zent->FramePeriod(5ms);
    // A clock that is 5 % too fast gains 150 ms in 3 s. If the date were simply set right by the
    // computer's clock, it would jump back.
    zent->ClockRate(1.05); // far more than that of any camera, so that a few seconds are enough
    const auto msOfDay = [](const VY_IMAGE_INFO& info) {
        return ((info.hour * 60 + info.minute) * 60 + info.second) * 1000 + info.ms;
    };
    VY_IMAGE_INFO info{};
    ASSERT_EQ(Next(info), 0);
    const uint64_t first = info.device_time;
    // In steps of 100 ns these are 3 s, or some 600 images at 5 ms.
    while (info.device_time - first < 30'000'000) {
        const int before = msOfDay(info);
        ASSERT_EQ(Next(info), 0);
        const int passed = msOfDay(info) - before;
        // At midnight the value falls by nearly 86'400'000, far beyond this bound, whereas a date
        // that steps back by a little lies between the two conditions and fails.
        ASSERT_TRUE(passed >= 0 || passed < -80'000'000) << passed << " ms"; // or it is midnight
    }
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
}

TEST_F(ZentImages, AreReportedWhenTheyAreLost)
{
    // Each entry pairs a cause with the way to provoke it. The lambdas capture nothing, so they
    // fit a plain function pointer and the table can be constexpr. The delay of 2 s is four times
    // what the library expects at 2 images per second.
    constexpr struct
    {
        uint8_t cause;
        void (*lose)(zent_sim::Camera&);
    } kLosses[] = {
        {0xC7, [](zent_sim::Camera& camera) { camera.IncompleteNext(1); }},
        {0xE4, [](zent_sim::Camera& camera) { camera.DropNext(1); }},
        {VY_LOST_NO_BUFFER, [](zent_sim::Camera& camera) { camera.UnderrunNext(1); }},
        {VY_LOST_TIMEOUT, [](zent_sim::Camera& camera) { camera.DelayNext(2s); }},
    };
    StartLive();
    zent->FramePeriod(200ms); // so that none is lost because the machine is busy
    VY_IMAGE_INFO info{};
    for (const auto& [cause, lose] : kLosses) {
        SCOPED_TRACE(int{cause});
        ASSERT_EQ(Next(info), 0);
        // The count starts from zero after a good image, so that exactly one loss can be expected
        // below.
        ASSERT_EQ(vy_ResetCaptureErrorInfo(handle), 0);
        lose(*zent);
        int32_t code = 0;
        // Images that were finished before the loss may still be in the queue and come first.
        while ((code = Next(info)) == 0)
            ;
        EXPECT_EQ(code, VY_ERROR_OPEN);
        // The wait gives the same code for all these losses; the cause shows only in the count,
        // which may follow a little later.
        EXPECT_TRUE(Eventually([&] { return Lost(cause) == 1; })) << Lost(cause);
        // More than one wait may fail before images come again, and the next round needs a running
        // stream.
        while ((code = Next(info)) == VY_ERROR_OPEN)
            ;
        EXPECT_EQ(code, 0);
    }
}

TEST_F(ZentImages, WaitForTriggers)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    // No trigger is given, so this call must give up by itself.
    EXPECT_EQ(vy_FreezeVideo(handle, 20), VY_ERROR_TIMEOUT);
    EXPECT_EQ(zent->Text("TriggerSource"), "Line0");
    const uint64_t before = zent->Exposed();
    for (int i = 1; i <= 3; ++i) {
        memory.Fill(0xEE);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
        // A trigger that comes before the camera is acquiring would be lost, and the test would
        // wait in vain.
        ASSERT_TRUE(Eventually([&] { return zent->IsAcquiring(); }));
        // One trigger is missed and one is taken in each round, so both counts end at i, and the
        // missed one must not add an image.
        zent->MissTrigger();
        zent->Trigger();
        int32_t done = 0;
        // The inner assignment clears done before each question, so an old answer cannot count as
        // the new one.
        ASSERT_TRUE(Eventually([&] { return vy_IsVideoFinish(handle, &(done = 0)) == 0 && done == 1; }));
        ExpectRamp(memory);
        EXPECT_EQ(zent->Exposed(), before + i);
        EXPECT_EQ(vy_CameraStatus(handle, VY_STATUS_MISSED_TRIGGERS, VY_GET_STATUS), i);
    }
    EXPECT_EQ(vy_ForceTrigger(handle), VY_ERROR_NOT_SUPPORTED);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
}

TEST_F(ZentImages, GoOnAfterTheCameraDidNotStartForAMomentInTheMiddleOfASetting)
{
    StartLive();
    RegisteredEvent images(handle, VY_EV_IMAGE);
    // The next five starts of the stream fail. The setting below has to stop and restart the
    // running camera, and so runs into them.
    sdk.Fail("DataStream_StartAcquisition", {.times = 5});
    EXPECT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, 1), 0);
    EXPECT_TRUE(Eventually([&] { return sdk.Failures() == 5; }));
    // This takes away the images counted so far, so that the next wait is met by one that came
    // after the failures.
    images.Take();
    EXPECT_NE(images.Take(30'000), 0u);
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
}

TEST_F(ZentImages, GoOnWhenTheCameraIsBack)
{
    constexpr int kLongMs = 30'000;
    StartLive();
    VY_IMAGE_INFO info{};
    ASSERT_EQ(Next(info), 0);
    // Both events are registered before the cable is pulled, or a quick one could be missed.
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
    zent->Unplug();
    ASSERT_EQ(removed.Take(kLongMs), 1u);
    zent->Replug();
    ASSERT_EQ(again.Take(kLongMs), 1u);
    zent->FramePeriod(10ms);
    // The first waits may still report errors. Live video was not started again by the test, so
    // the library has to resume it with the same memories.
    EXPECT_TRUE(Eventually([&] { return Next(info) == 0; }));
    EXPECT_LT(info.frame_number, 100u) << "the camera has begun anew";
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
}

}
