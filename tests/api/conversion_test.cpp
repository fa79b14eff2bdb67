// The colours of images: as they are captured, and converted afterwards.
#include "tests/api/camera_fixture.h"
#include "tests/eventually.h"
#include "tests/settings_folder.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <fstream>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {

// Checks the colours of images from a simulated camera, both those that the library captures in a
// colour mode and those that it converts from a raw image later. The fixture opens a colour camera
// without colour correction, captures into fresh memory and reads the middle pixel; most tests
// send a flat colour or a ramp, change a setting and compare that pixel or the whole memory with
// worked-out values. CaptureAs comes first in such a test, because it makes its memory the active
// one, which NextColor then fills again. Derived fixtures leave the opening to their tests, which
// need other sensors or small images.
struct Conversion : CameraTest
{
    void SetUp() override
    {
        Open(world.Plug({.sensorId = 551}));
        // With the correction off, a flat scene of red 160, green 80, blue 40 arrives as exactly
        // these values, which the expected numbers below rely on.
        ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
    }

    // Sets the mode, allocates memory of the depth that the library reports for it, and captures
    // one image. The memory stays the active one afterwards, until the next call. The checks are
    // EXPECT because ASSERT can't be used in a function that returns a value.
    Memory CaptureAs(int32_t colorMode)
    {
        EXPECT_EQ(vy_SetColorMode(handle, colorMode), 0) << colorMode;
        int32_t bits = 0;
        EXPECT_EQ(vy_RetrievePixelsizeFromColormode_b(handle, colorMode, &bits), 0);
        const Memory memory = Allocate(bits);
        // Bytes that the capture doesn't write keep 0xEE, so tests can tell them from image data.
        memory.Fill(0xEE);
        EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0) << colorMode;
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0); // the mode may change when the capture has ended
        return memory;
    }

    void Free(const Memory& memory) { EXPECT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), 0); }

    // Presets of the white balance and some corrections come from parameter files only.
    void LoadProcessing(const std::string& settings)
    {
        // The process id keeps test programs that run at the same time from overwriting each
        // other's file.
        const auto file =
            std::filesystem::temp_directory_path() / ("vyra-colors-" + std::to_string(getpid()) + ".ini");
        // The stream is a temporary, so the file is written and closed at the end of this
        // statement, before it is loaded. The settings come last and may therefore open a further
        // section of their own.
        std::ofstream(file) << "[Sensor]\nSensor=#\n[Ini File Settings]\nSettings replacement method=1\n"
                            << "[Processing]\n"
                            << settings << "\n";
        EXPECT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        std::filesystem::remove(file);
    }

    // Takes another image with the settings of now. The memory must still be the active one, from
    // the last CaptureAs, or the colour read here is that of an older image. Stopping afterwards
    // lets the caller change settings that are refused while live.
    std::vector<int> NextColor(const Memory& memory)
    {
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        return Color(memory);
    }

    // Blue, green, red in the middle of a 24-bit image.
    std::vector<int> Color(const Memory& memory) const
    {
        const char* pixel = memory.address + size_t(height / 2) * memory.pitch + width / 2 * 3;
        return {uint8_t(pixel[0]), uint8_t(pixel[1]), uint8_t(pixel[2])};
    }
};

// A raw format and the colour modes in which converting it must give the same bytes as capturing
// directly.
struct ModeOfRaw
{
    int32_t raw;
    std::vector<int32_t> modes;
};

TEST_F(Conversion, OfARawImageGivesWhatCapturingGives)
{
    camera->Pattern(sim::Ramp);
    // The depth of the raw image has to suit the target: 8-bit modes are compared with RAW8,
    // 10-bit greys and unpacked colours with RAW10, but packed 10-bit colours with RAW12, like the
    // 12-bit modes.
    const ModeOfRaw sources[] = {
        {VY_CM_SENSOR_RAW8,
         {0, 1, 2, 6, 12, 13, 14, VY_CM_RGBA8_PACKED, VY_CM_RGB8_PACKED, VY_CM_RGB8_PLANAR}},
        {VY_CM_SENSOR_RAW10, {VY_CM_MONO10, VY_CM_BGR10_UNPACKED, VY_CM_RGB10_UNPACKED}},
        {VY_CM_SENSOR_RAW12,
         {VY_CM_BGR10_PACKED, VY_CM_MONO12, VY_CM_BGR12_UNPACKED, VY_CM_BGRA12_UNPACKED,
          VY_CM_RGB12_UNPACKED}},
    };
    for (const ModeOfRaw& source : sources) {
        const Memory raw = CaptureAs(source.raw);
        for (int32_t mode : source.modes) {
            const Memory captured = CaptureAs(mode), converted = Allocate(captured.bits);
            // CaptureAs has filled the other memory with the same value. A byte that neither
            // writes is therefore equal in both, and one that only one of them writes shows up as
            // a difference.
            converted.Fill(0xEE);
            VY_CONVERT job{
                .from = raw.address, .to = converted.address, .mode = mode, .quality = 1, .gamma = 100};
            job.u_factor = job.v_factor = 100;
            EXPECT_EQ(vy_Convert(handle, VY_CONVERT_IMAGE, &job, sizeof job), 0) << mode;
            const size_t size = size_t(captured.pitch) * height;
            // If all bytes agree, a points to the end and the distance is the whole size;
            // otherwise the failure shows the offset of the first wrong byte.
            const auto [a, b] = std::mismatch(captured.address, captured.address + size, converted.address);
            EXPECT_EQ(size_t(a - captured.address), size) << "color mode " << mode;
            Free(captured);
            Free(converted);
        }
        Free(raw);
    }
}

TEST_F(Conversion, OfARawImageFollowsEachJobAndLeavesTheImageAlone)
{
    camera->Pattern(sim::Flat(160, 80, 40));
    const Memory raw = CaptureAs(VY_CM_SENSOR_RAW8), picture = Allocate(24);
    // Every call starts from the same raw image and writes into the same picture, with the gamma
    // as the only difference.
    const auto convert = [&](uint32_t gamma) {
        VY_CONVERT job{.from = raw.address, .to = picture.address, .mode = VY_SET_CM_RGB24, .quality = 1};
        job.gamma = gamma;
        job.u_factor = job.v_factor = 100;
        EXPECT_EQ(vy_Convert(handle, VY_CONVERT_IMAGE, &job, sizeof job), 0);
        return Color(picture);
    };
    EXPECT_EQ(convert(100), (std::vector{40, 80, 160}));
    // Gamma 200 is a square root over the range of 255, cut to whole numbers: the root of 160 *
    // 255 is 201.99, which gives 201. Gamma 50 is the square: 160 * 160 / 255 is 100.4, which
    // gives 100.
    EXPECT_EQ(convert(200), (std::vector{100, 142, 201}));
    EXPECT_EQ(convert(50), (std::vector{6, 25, 100})) << "only the gamma differs";
    // The first job once more: it fails if an earlier job has changed the raw image or left its
    // gamma behind.
    EXPECT_EQ(convert(100), (std::vector{40, 80, 160}));

    // vy_ConvertImage takes pointers to the address and the id, so it gets a copy. Reading the
    // result through picture proves that it went into the memory that was passed.
    Memory converted = picture;
    ASSERT_EQ(vy_SetConvertParam(handle, 0, 1, VY_CM_BGR8_PACKED, 200, nullptr), 0);
    EXPECT_EQ(vy_ConvertImage(handle, raw.address, raw.id, &converted.address, &converted.id, nullptr), 0);
    EXPECT_EQ(Color(picture), (std::vector{100, 142, 201}));
}

TEST_F(Conversion, OfARawImageMayTakeItsPlace)
{
    const Memory raw = CaptureAs(VY_CM_SENSOR_RAW8);
    // inPlace names the raw memory itself. That works for a target of 8 bits, which needs no more
    // room than the raw pixels.
    Memory grey = Allocate(8), inPlace = raw;
    ASSERT_EQ(vy_SetConvertParam(handle, 0, 1, VY_CM_MONO8, 100, nullptr), 0);
    // The conversion to separate memory has to come first, because the next one overwrites the raw
    // pixels that both start from.
    EXPECT_EQ(vy_ConvertImage(handle, raw.address, raw.id, &grey.address, &grey.id, nullptr), 0);
    EXPECT_EQ(vy_ConvertImage(handle, raw.address, raw.id, &inPlace.address, &inPlace.id, nullptr), 0);
    ASSERT_EQ(inPlace.address, raw.address);
    EXPECT_EQ(std::memcmp(raw.address, grey.address, size_t(raw.pitch) * height), 0);
}

// White balance, sharpening and gamma are all set to values that would visibly change a ramp, yet
// the raw capture must equal the ramp that the sensor sent.
TEST_F(Conversion, LeavesRawImagesAsTheSensorSentThem)
{
    camera->Pattern(sim::Ramp);
    LoadProcessing("Whitebalance=1\nWhitebalance Red=1.5\nWhitebalance Green=1.1\nWhitebalance Blue=3");
    ASSERT_EQ(Tell(vy_EdgeEnhancement, VY_EDGE_ENHANCEMENT_SET, 2u), 0);
    ASSERT_EQ(vy_SetGamma(handle, 200), 0);
    EXPECT_EQ(CaptureAs(VY_CM_SENSOR_RAW8).FirstDifferenceFromRamp(0), "");
}

TEST_F(Conversion, ThatIsRefusedLeavesTheGammaOfLiveImages)
{
    camera->Pattern(sim::Flat(160, 80, 40));
    // The live image is captured after the raw one, so its mode and memory are the active ones
    // when NextColor is called below.
    const Memory raw = CaptureAs(VY_CM_SENSOR_RAW8), live = CaptureAs(VY_SET_CM_RGB24), tooFlat = Allocate(8);
    // Memory allocated from here on has half the rows. Color now reads a quarter of the way down
    // the live image, which makes no difference in a flat scene.
    height /= 2;
    const Memory tooLow = Allocate(24);
    for (const Memory& target : {tooFlat, tooLow}) {
        VY_CONVERT job{.from = raw.address, .to = target.address, .mode = VY_SET_CM_RGB24, .gamma = 220};
        job.u_factor = job.v_factor = 100;
        EXPECT_EQ(vy_Convert(handle, VY_CONVERT_IMAGE, &job, sizeof job), 159);
        // The refused job asked for gamma 220. If any of it had stayed, the live image would be
        // brighter than the plain 40, 80, 160.
        EXPECT_EQ(NextColor(live), (std::vector{40, 80, 160}));
    }
}

TEST_F(Conversion, OfARawImageKnowsHowDeepItIs)
{
    camera->Pattern(sim::Flat(160, 80, 40));
    // The expected blue is 40 scaled to the depth of the target, whatever the depth of the raw
    // image: 160 in 10 bits and 640 in 12 bits.
    const struct
    {
        int32_t mode, bits, blue;
    } targets[]{
        {VY_CM_BGR8_PACKED, 24, 40}, {VY_CM_BGR10_UNPACKED, 48, 40 * 4}, {VY_CM_BGR12_UNPACKED, 48, 40 * 16}};
    for (const int32_t mode : {VY_CM_SENSOR_RAW10, VY_CM_SENSOR_RAW12}) {
        const Memory raw = CaptureAs(mode);
        for (const auto& target : targets) {
            const Memory image = Allocate(target.bits);
            VY_CONVERT job{.from = raw.address, .to = image.address, .mode = target.mode, .gamma = 100};
            job.u_factor = job.v_factor = 100;
            EXPECT_EQ(vy_Convert(handle, VY_CONVERT_IMAGE, &job, sizeof job), 0);
            // Has to start at 0, because for 24-bit targets only its low byte is filled.
            uint16_t blue = 0;
            // Reads the first channel of pixel 8 in row 8. target.bits / 8 is the size of a pixel
            // and target.bits / 24 that of a channel: with 48 bits, the offset in the row is 48
            // and 2 bytes are copied.
            std::memcpy(&blue, image.address + 8 * image.pitch + 8 * target.bits / 8, target.bits / 24);
            EXPECT_EQ(blue, target.blue) << mode << " to " << target.mode;
            Free(image);
        }
        Free(raw);
    }
}

TEST_F(CameraTest, ConvertedImagesOfAGreyCameraAreGrey)
{
    Open(world.Plug({.sensorId = 550}));
    camera->Pattern(sim::Ramp);
    const Memory raw = PrepareSmallImages();
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    Memory picture = Allocate(24);
    ASSERT_EQ(vy_SetConvertParam(handle, 0, 1, VY_CM_BGR8_PACKED, 100, nullptr), 0);
    ASSERT_EQ(vy_ConvertImage(handle, raw.address, raw.id, &picture.address, &picture.id, nullptr), 0);
    // Without a colour filter there is nothing to interpolate, so blue, green and red must each be
    // the raw value of the same pixel, even on a ramp.
    for (int channel = 0; channel < 3; ++channel)
        EXPECT_EQ(uint8_t(picture.address[30 * picture.pitch + 50 * 3 + channel]), raw.At(50, 30));
}

// For tests that go through several sensors: SetUp opens nothing, and each round calls OpenSmall
// or Open at its start and Close at its end.
struct AnyColorCamera : Conversion
{
    void SetUp() override {}

    void OpenSmall(const sim::CameraOptions& options)
    {
        Open(world.Plug(options));
        // The assignments inside the call keep the size known to the fixture, which Color and the
        // loops over pixels use, equal to the area set in the camera.
        ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, width = 320, height = 240), 0);
        // The result isn't checked, since grey cameras are opened here too.
        vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr);
    }

    void Close()
    {
        // The handle becomes 0 at once, so the closed camera can't be used by accident. The camera
        // is closed before it is unplugged.
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        camera->Unplug();
    }

    std::vector<int> ColorConvertedFrom(const Memory& raw)
    {
        const Memory picture = Allocate(24);
        VY_CONVERT job{.from = raw.address, .to = picture.address, .mode = VY_SET_CM_RGB24, .gamma = 100};
        job.u_factor = job.v_factor = 100;
        EXPECT_EQ(vy_Convert(handle, VY_CONVERT_IMAGE, &job, sizeof job), 0);
        return Color(picture);
    }
};

// A mirrored image begins with another colour of the sensor's filter pattern, and a conversion
// that assumes the wrong one mixes up the channels. The conversion must get it right in three
// cases: for the captured memory, for a copy of its bytes in memory that was never captured into,
// and for the captured memory after the mirror has been switched off.
TEST_F(AnyColorCamera, ConvertsRawImagesHoweverTheyWereTurned)
{
    const std::vector orange{40, 80, 160};
    for (const uint16_t sensor : {551, 105, 10, 12, 23}) {
        OpenSmall({.sensorId = sensor});
        camera->Pattern(sim::Flat(160, 80, 40));
        for (const int32_t effect : {0, int32_t{VY_MIRROR_UP_DOWN}, int32_t{VY_MIRROR_LEFT_RIGHT}}) {
            SCOPED_TRACE(testing::Message() << "sensor " << sensor << ", mirror " << effect);
            ASSERT_EQ(vy_SetRopEffect(handle, effect, 1, 0), 0);
            const Memory raw = CaptureAs(VY_CM_SENSOR_RAW8);
            EXPECT_EQ(ColorConvertedFrom(raw), orange);
            const Memory loaded = Allocate(8);
            // Only the bytes are copied. The library has captured nothing into this memory, so the
            // mirror that is on at the moment is the one that fits.
            std::copy_n(raw.address, raw.pitch * height, loaded.address);
            EXPECT_EQ(ColorConvertedFrom(loaded), orange) << "put there by the application";

            // This also clears the mirror before the next round, so that up-down and left-right
            // are never on together.
            if (effect)
                ASSERT_EQ(vy_SetRopEffect(handle, effect, 0, 0), 0);
            EXPECT_EQ(ColorConvertedFrom(raw), orange) << "the mirror has changed";
        }
        Close();
    }
}

TEST_F(AnyColorCamera, TakesTenBitsWhereTheSensorHasNoTwelve)
{
    const sim::Board mipi{.type = 0x62, .blockStatus = 2, .fastLink = true};
    OpenSmall({.sensorId = 546, .board = mipi});
    camera->Pattern(sim::Flat(100, 100, 100));
    for (const int32_t mode : {VY_CM_MONO8, VY_CM_BGR10_PACKED, VY_CM_MONO12, VY_CM_SENSOR_RAW12,
                               VY_CM_MONO16, VY_CM_BGR12_UNPACKED, VY_CM_BGRA12_UNPACKED,
                               VY_CM_RGB12_UNPACKED, VY_CM_RGBA12_UNPACKED, VY_CM_BGR8_PACKED}) {
        const Memory memory = CaptureAs(mode);
        // Byte 480 begins a pixel at each pixel size from 1 to 8 bytes that occurs here. A grey of
        // 100 doesn't give 0xEE there, so finding it would mean that no image had arrived. In
        // 8-bit grey the byte may lie in the next row, which is still inside the image.
        EXPECT_NE(uint8_t(memory.address[60 * memory.pitch + 480]), 0xEE) << mode;
        Free(memory);
    }
}

TEST_F(AnyColorCamera, FillsSixteenBitsOfGreyLikeAGreyOne)
{
    for (const uint16_t sensor : {551, 550}) {
        OpenSmall({.sensorId = sensor});
        for (const int32_t effect : {0, int32_t{VY_MIRROR_LEFT_RIGHT}}) {
            SCOPED_TRACE(testing::Message() << "sensor " << sensor << ", mirror " << effect);
            // The last argument but one switches the mirror, so the round with effect 0 turns it
            // off explicitly.
            ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, effect != 0, 0), 0);
            camera->Pattern(sim::Flat(255, 255, 255));
            const Memory memory = CaptureAs(VY_CM_MONO16);
            // White is 255 * 16 = 4080 in 12 bits, and 4080 / 4095 * 65535 rounds to 65295. A
            // plain shift by 4 bits would give 65280.
            EXPECT_EQ(memory.At(100, 60), 65295u) << "of 4080 in 12 bits";
            camera->Pattern(sim::Flat(64, 64, 64));
            NextColor(memory);
            // 64 is 1024 in 12 bits, which scales to about 16388. That is 60 below 64 * 257 =
            // 16448 and so just within the tolerance.
            EXPECT_NEAR(memory.At(100, 60), 64 * 257, 64);
            ASSERT_EQ(vy_SetGamma(handle, 200), 0);
            NextColor(memory);
            // The grey is about a quarter of the range, and gamma 200 takes the square root, which
            // is half of it.
            EXPECT_NEAR(memory.At(100, 60), 32768, 128);
            // The next round expects linear values again.
            ASSERT_EQ(vy_SetGamma(handle, 100), 0);
        }
        Close();
    }
}

// Captures the same ramp in 12 and in 16 bits and pairs the values pixel by pixel. A brighter
// value in 12 bits must be brighter in 16 bits too, so no two greys may merge or change places.
TEST_F(AnyColorCamera, KeepsTheOrderOfAllGreysInSixteenBits)
{
    for (const uint16_t sensor : {551, 550}) {
        Open(world.Plug({.sensorId = sensor})); // large enough for a ramp of 12 bits
        camera->Pattern(sim::Ramp);
        const Memory twelve = CaptureAs(VY_CM_MONO12), sixteen = CaptureAs(VY_CM_MONO16);
        std::vector<std::pair<uint32_t, uint32_t>> greys;
        for (int32_t y = 0; y < height; ++y)
            for (int32_t x = 0; x < width; ++x)
                greys.emplace_back(twelve.At(x, y), sixteen.At(x, y));
        // Pairs are sorted by the 12-bit value and then by the 16-bit one. Where the 12-bit value
        // rises, the brightest result of the darker grey thus stands right before the darkest
        // result of the brighter one, and comparing neighbours is enough. For example, (100, 1600)
        // followed by (101, 1600) would count as lost.
        std::ranges::sort(greys);
        const auto lost = std::ranges::adjacent_find(greys, [](const auto& darker, const auto& brighter) {
            return darker.first < brighter.first && darker.second >= brighter.second;
        });
        if (lost != greys.end())
            ADD_FAILURE() << "sensor " << sensor << ": " << lost[0].first << " is " << lost[0].second << ", "
                          << lost[1].first << " is " << lost[1].second;
        // The order alone would also hold for a squeezed range, so both ends are checked as well.
        EXPECT_LT(greys.front().second, 100u);
        EXPECT_GT(greys.back().second, 65400u);
        Close();
    }
}

// Choosing a mode can involve the timing of the sensor. After a refusal, the pixel clock and the
// frame rate must be exactly the values from before, without any tolerance.
TEST_F(AnyColorCamera, KeepsItsClockWhenAModeIsRefused)
{
    for (const uint16_t sensor : {551, 105}) {
        OpenSmall({.sensorId = sensor});
        const auto timing = [&] {
            uint32_t clock = 0;
            double rate = 0;
            EXPECT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_GET, &clock, sizeof clock), 0);
            EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
            return std::pair(clock, rate);
        };
        const auto before = timing();
        EXPECT_NE(vy_SetColorMode(handle, VY_CM_SENSOR_RAW16), 0);
        EXPECT_EQ(timing(), before) << sensor;
        Close();
    }
}

TEST_F(Conversion, ToPackedTenBitsHasBothOrders)
{
    camera->Pattern(sim::Flat(160, 80, 40));
    const Memory raw = CaptureAs(VY_CM_SENSOR_RAW12), packed = Allocate(32);
    const auto lowestField = [&](int32_t mode) {
        VY_CONVERT job{.from = raw.address, .to = packed.address, .mode = mode, .quality = 1, .gamma = 100};
        job.u_factor = job.v_factor = 100;
        EXPECT_EQ(vy_Convert(handle, VY_CONVERT_IMAGE, &job, sizeof job), 0);
        // The lowest 10 of the 32 bits hold the channel that the mode names first: blue, 4 * 40 =
        // 160, for BGR and red, 4 * 160 = 640, for RGB.
        return packed.At(8, 8) & 1023;
    };
    EXPECT_EQ(lowestField(VY_CM_BGR10_PACKED), 4 * 40u);
    EXPECT_EQ(lowestField(VY_CM_RGB10_PACKED), 4 * 160u);
}

// Compares whole images rather than one pixel. SetUp opens nothing, because the tests choose their
// own sensors.
struct BayerConversion : Conversion
{
    void SetUp() override {}

    // Returns a copy of all bytes of a new image, so that it can be compared after the memory has
    // been filled again. It also ends a running live capture.
    std::vector<char> Image(const Memory& memory)
    {
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        return {memory.address, memory.address + size_t(memory.pitch) * height};
    }
};

TEST_F(BayerConversion, IsChosenInEveryColorMode)
{
    for (uint16_t sensor : {551, 550, 8, 7}) {
        Open(world.Plug({.sensorId = sensor, .capabilities = 0x80802})); // whatever its features
        // There are 4 sensors, 11 modes and 4 qualities, which makes 176 images besides those of
        // CaptureAs, so they have to come quickly.
        camera->FramePeriod(std::chrono::milliseconds(1));
        PrepareSmallImages();
        for (int32_t mode : {0, 1, 2, 3, 6, 11, 12, 14, 30, 35, 8321}) {
            const Memory memory = CaptureAs(mode);
            for (int32_t quality : {VY_BAYER_STANDARD, VY_BAYER_SIMPLE, VY_BAYER_BEST, VY_BAYER_NEAREST}) {
                SCOPED_TRACE(testing::Message() << sensor << ", mode " << mode << ", quality " << quality);
                EXPECT_EQ(vy_SetBayerConversion(handle, quality), 0);
                Image(memory);
            }
        }
        vy_ExitCamera(std::exchange(handle, 0));
        camera->Unplug();
    }
}

TEST_F(BayerConversion, ChangesTheImageUnlessItIsRefused)
{
    Open(world.Plug({.sensorId = 551}));
    // The qualities differ in how they interpolate between neighbours. A flat scene would look the
    // same with all of them.
    camera->Pattern(sim::Ramp);
    PrepareSmallImages();
    const Memory memory = CaptureAs(VY_CM_BGR8_PACKED);
    const std::vector<char> simple = Image(memory);
    EXPECT_EQ(vy_SetBayerConversion(handle, VY_BAYER_MODE_3), -1);
    EXPECT_EQ(vy_SetBayerConversion(handle, 5), VY_ERROR_PARAMETER);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    EXPECT_NE(vy_SetBayerConversion(handle, VY_BAYER_BEST), 0) << "not while live";
    // Neither the two refused values nor the attempt while live may have had an effect. Image also
    // stops the live capture, without which the next call would be refused again.
    EXPECT_TRUE(Image(memory) == simple);
    ASSERT_EQ(vy_SetBayerConversion(handle, VY_BAYER_BEST), 0);
    EXPECT_FALSE(Image(memory) == simple);
}

// For ThreadSanitizer, above all.
TEST_F(Conversion, EdgesChangeWhileImagesAreSharpened)
{
    camera->Pattern(sim::Flat(90, 90, 90));
    camera->FramePeriod(std::chrono::milliseconds(1));
    const Memory memory = PrepareSmallImages();
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    uint32_t level = 0;
    // Each poll sets the next level, 1, 2, 0 and so on, while the library is processing images,
    // until more than 20 have been delivered.
    const auto changeUntilTwentyImages = [&] {
        level = (level + 1) % 3;
        EXPECT_EQ(vy_EdgeEnhancement(handle, VY_EDGE_ENHANCEMENT_SET, &level, sizeof level), 0);
        return camera->Delivered() > 20;
    };
    EXPECT_TRUE(Eventually(changeUntilTwentyImages, std::chrono::milliseconds(1)));
    NextColor(memory);
    // A flat scene has no edges, so whichever level came last, the grey stays at 90 apart from
    // rounding.
    EXPECT_NEAR(memory.At(9, 9), 90, 1);
}

TEST_F(Conversion, SettingsActOnTheNextImage)
{
    camera->Pattern(sim::Flat(160, 80, 40));
    const Memory plain = CaptureAs(VY_SET_CM_RGB24);
    EXPECT_EQ(Color(plain), (std::vector{40, 80, 160}));

    ASSERT_EQ(vy_SetGamma(handle, 200), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(Color(plain), (std::vector{100, 142, 201}));
    // Gamma goes back first, so that the change seen below comes from the colour correction alone.
    ASSERT_EQ(vy_SetGamma(handle, 100), 0);

    double factor = 1.0;
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_SET_1, &factor), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_NE(Color(plain), (std::vector{40, 80, 160}));
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(Color(plain), (std::vector{40, 80, 160}));
}

TEST_F(Conversion, AReplacedFactorOfTheCorrectionIsGoneAlsoFromFiles)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    camera->Pattern(sim::Flat(160, 80, 40));
    const Memory memory = CaptureAs(VY_CM_BGR8_PACKED);
    // The factor is weak enough to give a colour different from that of the whole correction.
    // Setting the correction again without a factor must bring it back to 1, and a file saved
    // afterwards must not restore 0.3.
    double factor = 0.3;
    ASSERT_EQ(
        vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_SET_1 | VY_COLOR_CORRECTION_WITH_FACTOR, &factor),
        0);
    const std::vector<int> weak = NextColor(memory);
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_SET_1, nullptr), 0);
    const std::vector<int> whole = NextColor(memory);
    EXPECT_NE(whole, weak);
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_GET_FACTOR, &factor), 0);
    EXPECT_EQ(factor, 1);
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    // If the file still held the old factor, loading it would bring the weak colours back.
    EXPECT_EQ(NextColor(memory), whole);
}

TEST_F(Conversion, SaturationIsTheSameInUyvy)
{
    camera->Pattern(sim::Flat(200, 100, 50));
    const Memory memory = CaptureAs(VY_CM_UYVY_PACKED);
    const auto chromaAt = [&](int32_t saturation) {
        EXPECT_EQ(vy_SetSaturation(handle, saturation, saturation), 0);
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        // A pixel takes 2 bytes here, so width bytes into the row is its middle. Rounding down to
        // a multiple of 4 finds the start of a pair, with its chroma in bytes 0 and 2.
        const char* pair = memory.address + height / 2 * memory.pitch + width / 4 * 4;
        // Chroma is stored around 128, which stands for no colour. Half the saturation must halve
        // the distance from it.
        return std::array{uint8_t(pair[0]) - 128, uint8_t(pair[2]) - 128};
    };
    const auto full = chromaAt(100), half = chromaAt(50);
    for (int i = 0; i < 2; ++i)
        EXPECT_NEAR(half[i], full[i] / 2, 2);
}

TEST_F(Conversion, WhiteBalancePresetsAndMultipliersAct)
{
    camera->Pattern(sim::Flat(100, 100, 100));
    const Memory memory = CaptureAs(VY_CM_BGR8_PACKED);
    LoadProcessing("Whitebalance=260");
    EXPECT_EQ(NextColor(memory), (std::vector{163, 100, 65}));
    LoadProcessing("Whitebalance=1\nWhitebalance Red=1.5\nWhitebalance Green=1.1\nWhitebalance Blue=3");
    // Colors are listed as blue, green, red: blue is 100 * 3 = 300 and stops at 255, green is 110
    // and red 150.
    EXPECT_EQ(NextColor(memory), (std::vector{255, 110, 150}));
    LoadProcessing("Whitebalance=0");
    EXPECT_EQ(NextColor(memory), (std::vector{100, 100, 100}));

    const Memory raw = CaptureAs(VY_CM_SENSOR_RAW8);
    Memory converted = Allocate(24);
    // These are in the order red, green, blue, the reverse of the pixel: red 100 * 2 = 200, green
    // 100, blue 100 * 0.5 = 50.
    const double multipliers[3] = {2, 1, 0.5};
    ASSERT_EQ(vy_SetConvertParam(handle, 0, 1, VY_CM_BGR8_PACKED, 100, multipliers), 0);
    EXPECT_EQ(vy_ConvertImage(handle, raw.address, raw.id, &converted.address, &converted.id, nullptr), 0);
    EXPECT_EQ(Color(converted), (std::vector{50, 100, 200}));
}

TEST_F(Conversion, SoftwareWhiteBalanceMakesTheSecondImageGrey)
{
    camera->Pattern(sim::Flat(100, 200, 50));
    const Memory memory = CaptureAs(VY_CM_BGR8_PACKED);
    LoadProcessing("Whitebalance=2\n[Auto features]\nAuto WB control=1"); // without it nobody measures
    // The first image is still unbalanced, since its own colours are what gets measured.
    EXPECT_EQ(NextColor(memory), (std::vector{50, 200, 100}));
    // Green is the reference: 200 / 100 gives 2 for red and 200 / 50 gives 4 for blue. The second
    // round shows that the factors hold and aren't measured again from the balanced image, which
    // would pull them to 1.
    for (int image = 0; image < 2; ++image) {
        EXPECT_EQ(NextColor(memory), (std::vector{200, 200, 200}));
        double red = 0, green = 0, blue = 0;
        EXPECT_EQ(vy_GetWhiteBalanceMultipliers(handle, &red, &green, &blue), 0);
        EXPECT_EQ((std::vector{red, green, blue}), (std::vector{2.0, 1.0, 4.0}));
    }
}

TEST_F(Conversion, SecondOrderCorrectionTakesOverTheGamma)
{
    camera->Pattern(sim::Flat(125, 100, 75));
    const Memory memory = CaptureAs(VY_CM_BGR10_PACKED);
    auto next = [&] {
        NextColor(memory);
        uint32_t word = 0;
        std::memcpy(&word, memory.address + height / 2 * memory.pitch + 400, sizeof word);
        // Unpacks red, green and blue from 10 bits each. Red isn't masked, so the two highest bits
        // must be 0 for the values to match.
        return std::vector{word >> 20, word >> 10 & 1023, word & 1023};
    };
    const std::vector<uint32_t> plain = next();
    ASSERT_EQ(plain, (std::vector{500u, 400u, 300u}));
    ASSERT_EQ(vy_SetGamma(handle, 200), 0);
    LoadProcessing("Color correction=64");
    // Gamma 200 on the range of 1023: the root of 589 * 1023 is 776.2, which gives 776; likewise
    // 423 becomes 657 and 247 becomes 502.
    EXPECT_EQ(next(), (std::vector{776u, 657u, 502u})); // 589, 423, 247, then the gamma
    uint32_t linear = 100;
    // The gamma can be changed through vy_Gamma and vy_SetGamma. Both must reach the correction
    // while it is on.
    ASSERT_EQ(vy_Gamma(handle, VY_GAMMA_SET, &linear, sizeof linear), 0);
    EXPECT_EQ(next(), (std::vector{589u, 423u, 247u}));
    ASSERT_EQ(vy_SetGamma(handle, 200), 0);
    EXPECT_EQ(next(), (std::vector{776u, 657u, 502u}));
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
    ASSERT_EQ(vy_SetGamma(handle, 100), 0);
    EXPECT_EQ(next(), plain);
}

// The polynomial is for packed 10-bit pixels without other corrections. All others get the gamma alone.
TEST_F(Conversion, SecondOrderCorrectionLeavesTheGammaWhereItCantRun)
{
    camera->Pattern(sim::Flat(130, 90, 60));
    ASSERT_EQ(vy_SetGamma(handle, 220), 0);
    const auto image = [&](int32_t mode) {
        const Memory memory = CaptureAs(mode);
        const std::vector<char> pixels(memory.address, memory.address + size_t(memory.pitch) * height);
        Free(memory);
        return pixels;
    };
    // Captures each mode with the correction off and then with it selected, and expects the same
    // bytes. The gamma must still be reported as 220, since it goes on acting by itself.
    const auto compare = [&](std::initializer_list<int32_t> modes) {
        for (const int32_t mode : modes) {
            LoadProcessing("Color correction=0");
            const auto plain = image(mode);
            LoadProcessing("Color correction=64");
            EXPECT_EQ(vy_SetGamma(handle, VY_GET_GAMMA), 220);
            EXPECT_TRUE(image(mode) == plain) << "color mode " << mode;
        }
    };
    compare({VY_CM_BGRA8_PACKED, VY_CM_BGR8_PACKED, VY_CM_BGR565_PACKED, VY_CM_MONO8, VY_CM_MONO10,
             VY_CM_MONO12, VY_CM_UYVY_PACKED, VY_CM_SENSOR_RAW8, VY_CM_BGR10_UNPACKED, VY_CM_BGR12_UNPACKED,
             VY_CM_RGB8_PLANAR});
    // Packed 10-bit pixels are the case where the polynomial can run, so something else has to be
    // on to prevent it: first a saturation of 50, then, with the saturation back at 100, a white
    // balance preset. The files loaded in compare don't mention the white balance, so the test
    // counts on the preset staying on.
    ASSERT_EQ(vy_SetSaturation(handle, 50, 50), 0);
    compare({VY_CM_BGR10_PACKED});
    ASSERT_EQ(vy_SetSaturation(handle, 100, 100), 0);
    LoadProcessing("Whitebalance=260");
    compare({VY_CM_BGR10_PACKED});
}

// Beside hard edges the best interpolation estimates values below 0 and above 255.
TEST_F(Conversion, UyvyHasTheBrightnessOfOtherImagesAlsoInTheNegative)
{
    camera->Pattern(sim::Ramp); // from 255 to 0 in one step, again and again
    VY_LUT_PRESET negative{.preset = VY_LUT_PRESET_NEGATIVE};
    ASSERT_EQ(vy_LUT(handle, VY_LUT_MAKE_PRESET, &negative, sizeof negative), 0);
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &negative, sizeof negative), 0);
    constexpr uint32_t kInLibrary = 2;
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_MODE, kInLibrary), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 1u), 0);
    // Has to be set before the captures, as it is refused while live.
    ASSERT_EQ(vy_SetBayerConversion(handle, VY_BAYER_BEST), 0);
    const Memory colors = CaptureAs(VY_CM_BGR8_PACKED), uyvy = CaptureAs(VY_CM_UYVY_PACKED);
    double greatest = 0;
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            const auto* bgr = reinterpret_cast<uint8_t*>(colors.address + size_t(y) * colors.pitch + 3 * x);
            const auto luma = uint8_t(uyvy.address[size_t(y) * uyvy.pitch + 2 * x + 1]);
            const double grey = 0.114 * bgr[0] + 0.587 * bgr[1] + 0.299 * bgr[2];
            // Black is 16 and white 255 in this luma, hence the span of 239: a grey of 100 gives
            // about 109.7. An estimate outside 0 to 255 that one format limits and the other
            // doesn't would give a far greater difference than rounding does.
            greatest = std::max(greatest, std::abs(luma - (16 + grey * 239 / 255)));
        }
    EXPECT_LT(greatest, 3);
}

// The rows give the new red, green and blue. kSwapped exchanges red and blue, so 160, 80, 40
// becomes 40, 80, 160; kHalved halves each channel.
constexpr double kSwapped[9] = {0, 0, 1, 0, 1, 0, 1, 0, 0}, kHalved[9] = {0.5, 0, 0, 0, 0.5, 0, 0, 0, 0.5};

TEST_F(Conversion, AnotherOwnMatrixTakesThePlaceOfTheOneThatIsOn)
{
    camera->Pattern(sim::Flat(160, 80, 40));
    const Memory memory = CaptureAs(VY_CM_BGR8_PACKED);
    const auto load = [&](const double* matrix, int32_t andSelect = 0) {
        const int32_t command = VY_COLOR_CORRECTION_LOAD | andSelect;
        // The parameter is a plain double pointer because other commands, such as reading the
        // factor, write through it.
        EXPECT_EQ(vy_SetColorCorrection(handle, command, const_cast<double*>(matrix)), 0);
    };
    load(kSwapped);
    EXPECT_EQ(NextColor(memory), (std::vector{40, 80, 160})) << "it isn't on yet";
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_LOADED, nullptr), 0);
    EXPECT_EQ(NextColor(memory), (std::vector{160, 80, 40}));
    // The own matrix is already on, so loading another one is enough to change the next image.
    load(kHalved);
    EXPECT_EQ(NextColor(memory), (std::vector{20, 40, 80}));
    load(kSwapped, VY_COLOR_CORRECTION_LOADED);
    EXPECT_EQ(NextColor(memory), (std::vector{160, 80, 40})) << "loaded and selected at once";
    EXPECT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_GET, nullptr), VY_COLOR_CORRECTION_LOADED);

    LoadProcessing("Color correction=64");
    // While another correction is selected, loading a matrix must only store it and leave the
    // selection alone.
    load(kSwapped);
    EXPECT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_GET, nullptr),
              VY_COLOR_CORRECTION_SECOND_ORDER);
}

// Files have no place for it.
TEST_F(Conversion, AFileTakesTheOwnMatrixThatThereIs)
{
    camera->Pattern(sim::Flat(160, 80, 40));
    const SettingsFolder folder;
    const std::string file = folder.Path() / "own.ini";
    double matrix[9];
    std::ranges::copy(kSwapped, matrix);
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_LOAD, matrix), 0);
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_LOADED, nullptr), 0);
    const Memory memory = CaptureAs(VY_CM_BGR8_PACKED);
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    // The reset turns the correction off but must keep the matrix, because the file records only
    // that an own matrix was selected, not its numbers.
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_GET, nullptr), VY_COLOR_CORRECTION_LOADED);
    EXPECT_EQ(NextColor(memory), (std::vector{160, 80, 40}));

    ASSERT_EQ(vy_ExitCamera(handle), 0); // the next program
    handle = 0;
    ASSERT_NO_FATAL_FAILURE(OpenFirst());
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    // The newly opened camera has no own matrix yet, so the selection in the file has nothing to
    // refer to and the correction stays off.
    EXPECT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_GET, nullptr), VY_COLOR_CORRECTION_OFF);
}

}
