// Tone curves and their files, and edge enhancement.
#include "devicedriver/requests.h"
#include "tests/api/camera_fixture.h"

#include <array>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {

// These tests drive the library's tone curves through its C calls, on a simulated camera whose
// picture the test chooses. The usual path makes a curve, hands it over with VY_LUT_SET, switches
// it on with VY_LUT_SET_ON, and then looks either at the place that VY_LUT_GET_INFO reports or at
// grey values in a frozen image. Memory has to be allocated and set before an image is frozen into
// it. Tests that need a camera with a table of its own plug it themselves and use the plain
// CameraTest fixture.
constexpr int32_t kNotSupported = 155, kInvalidParameter = 125;

struct ToneCurves : CameraTest
{
    void SetUp() override
    {
        Open(world.Plug({.sensorId = 551}));
        std::filesystem::remove(file);
    }

    // Only makes the curve and returns it; callers hand it to VY_LUT_SET themselves. A failed call
    // is reported by EXPECT, because ASSERT can't be used in a function that returns a value.
    VY_LUT Preset(uint32_t id)
    {
        VY_LUT_PRESET preset{.preset = id};
        EXPECT_EQ(vy_LUT(handle, VY_LUT_MAKE_PRESET, &preset, sizeof preset), 0) << id;
        return preset.lut;
    }

    VY_LUT Current(uint32_t command = VY_LUT_GET)
    {
        VY_LUT lut{};
        EXPECT_EQ(vy_LUT(handle, command, &lut, sizeof lut), 0);
        return lut;
    }

    VY_LUT_INFO Info()
    {
        VY_LUT_INFO info{};
        EXPECT_EQ(vy_LUT(handle, VY_LUT_GET_INFO, &info, sizeof info), 0);
        return info;
    }

    // The name is a wide string passed with size 0. The cast is needed because c_str() is const
    // and the parameter isn't, and the local string keeps the characters alive during the call.
    int32_t File(uint32_t command)
    {
        const std::wstring name = file.wstring();
        return vy_LUT(handle, command, const_cast<wchar_t*>(name.c_str()), 0);
    }

    // The process id keeps test programs that run at the same time from sharing a file.
    std::filesystem::path file =
        std::filesystem::temp_directory_path() / ("vyra-lut-" + std::to_string(getpid()) + ".xml");
};

// A curve has 32 pieces per channel, and a point holds the output at the start (x) and at the end
// (y) of its piece. The straight preset 0 therefore has 7/32 and 8/32 in piece 7, and the negative
// preset 1 starts with 1 and 31/32.
TEST_F(ToneCurves, PresetsHaveTheirShapes)
{
    struct Case
    {
        uint32_t preset, channel, piece;
        double from, to;
    };
    // The values are compared exactly, so sums such as 1 / 32.0 + 0.118 are written out instead of
    // being rounded by hand. Pieces 15 and 16 of preset 7 show its jump in the middle: channel 0
    // is still 0 at the end of piece 15 and begins at 0.275 in piece 16.
    for (const Case& c : std::vector<Case>{{0, 1, 7, 7 / 32.0, 8 / 32.0},
                                           {1, 2, 0, 1, 31 / 32.0},
                                           {2, 0, 9, 0.9, 1},
                                           {2, 2, 31, 0.9, 1},
                                           {3, 2, 16, 0.0625, 0},
                                           {4, 0, 31, 0.794, 0.765},
                                           {5, 1, 31, 0.8, 1},
                                           {6, 1, 31, 0.6, 0.8},
                                           {7, 0, 15, 0, 0},
                                           {7, 0, 16, 0.275, 0.366},
                                           {7, 2, 15, 0.366, 0.275},
                                           {7, 2, 16, 0, 0},
                                           {7, 2, 31, 0.652, 0.745},
                                           {8, 0, 0, 0.118, 1 / 32.0 + 0.118},
                                           {11, 0, 31, 0, 0},
                                           {14, 0, 3, 0.75, 1}}) {
        const VY_POINT point = Preset(c.preset).points[c.channel][c.piece];
        EXPECT_EQ(point.x, c.from) << c.preset << ", piece " << c.piece;
        EXPECT_EQ(point.y, c.to) << c.preset << ", piece " << c.piece;
    }
    VY_LUT_PRESET unknown{.preset = 15};
    EXPECT_EQ(vy_LUT(handle, VY_LUT_MAKE_PRESET, &unknown, sizeof unknown), kInvalidParameter);
}

TEST_F(ToneCurves, FilesKeepEveryDigit)
{
    VY_LUT lut = Preset(7);
    // The double nearest to 0.1 needs 17 digits to come back unchanged. The y of piece 3 is number
    // 3 * 2 + 1 = 7 in the file, hence Value_7 below.
    lut.points[1][3].y = 0.1;
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &lut, sizeof lut), 0);
    ASSERT_EQ(File(VY_LUT_SAVE), 0);
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    EXPECT_NE(text.str().find("<Value_7>0.10000000000000001</Value_7>"), std::string::npos) << text.str();

    // Another curve is set between saving and loading, so the comparison can't succeed just
    // because the saved curve was still in use.
    VY_LUT straight = Preset(0);
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &straight, sizeof straight), 0);
    ASSERT_EQ(File(VY_LUT_LOAD), 0);
    EXPECT_EQ(std::memcmp(Current().points, lut.points, sizeof lut.points), 0);
    std::filesystem::remove(file);
    EXPECT_NE(File(VY_LUT_LOAD), 0);
    // On Linux this device can be opened but refuses every write as if the disk were full, which
    // tests a failure after opening. The next name uses the device as a folder, so opening itself
    // fails, and that has to give a different error.
    file = "/dev/full";
    EXPECT_EQ(File(VY_LUT_SAVE), kInvalidParameter);
    file = "/dev/full/no folder";
    EXPECT_NE(File(VY_LUT_SAVE), kInvalidParameter);
}

TEST_F(ToneCurves, PiecesHoldOutputsAsTheHeaderTells)
{
    // With equal set, only channel 0 is filled in.
    VY_LUT negative{.equal = 1};
    for (int k = 0; k < 32; ++k)
        negative.points[0][k] = {1 - k / 32.0, 1 - (k + 1) / 32.0};
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &negative, sizeof negative), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 1), 0);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    // The members change together with the image size because Allocate is told only the bits per
    // pixel.
    ASSERT_EQ(vy_SetImageSize(handle, width = 96, height = 16), 0);
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    // A piece spans 256 / 32 = 8 greys, so 3 and 7 lie in the first piece, while 8 and 200 begin
    // the second and the 26th. For 200 the output is 1 - 25/32 = 0.219, or about 56 of 255, within
    // 2 of the expected 55.
    for (const uint8_t grey : {3, 7, 8, 200}) {
        camera->Pattern(sim::Flat(grey, grey, grey));
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_NEAR(memory.At(8, 8), 255 - grey, 2);
    }
}

TEST_F(ToneCurves, ActOnlyWhenTheyAreOnAndChangeSomething)
{
    EXPECT_EQ(Info().place, 0u);
    VY_LUT lut = Preset(1);
    lut.points[0][0].x = 1.5; // is cut off
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &lut, sizeof lut), 0);
    EXPECT_EQ(Info().place, 0u);
    EXPECT_EQ(Tell(vy_LUT, VY_LUT_SET_MODE, 2), 0);
    EXPECT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 1), 0);
    EXPECT_EQ(Info().place, 0x220u) << "in the conversion";
    EXPECT_EQ(Current().points[0][0].x, 1);
    uint32_t gamma = 200;
    ASSERT_EQ(vy_Gamma(handle, VY_GAMMA_SET, &gamma, sizeof gamma), 0);
    // Gamma adds 0x100 to the place that the curve alone had.
    EXPECT_EQ(Info().place, 0x320u);
    // Gamma works on the output of the curve. The negative curve ends piece 15 at 1 - 16/32 = 0.5,
    // and gamma 200 makes that 0.5 to the power of 100/200, about 0.707. Gamma before the curve
    // would give about 0.293.
    EXPECT_NEAR(Current(VY_LUT_GET_WITH_GAMMA).points[0][15].y, std::sqrt(0.5), 1e-12);
    EXPECT_EQ(Tell(vy_LUT, VY_LUT_SET_MODE, 3), kInvalidParameter);
    EXPECT_EQ(Tell(vy_LUT, 3, 0), kInvalidParameter);

    // Too large a number is cut off, as 1.5 was above, but NaN is refused: it compares false with
    // both limits, so a plain clamp would let it through.
    lut.points[0][4].x = std::nan("");
    EXPECT_EQ(vy_LUT(handle, VY_LUT_SET, &lut, sizeof lut), kInvalidParameter);
}

TEST_F(ToneCurves, CanBeSwitchedOffWhereTheyDoNotAct)
{
    const VY_LUT negative = Preset(1);
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, const_cast<VY_LUT*>(&negative), sizeof negative), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 1), 0);
    // Makes sure that the curve did act, otherwise the 0 at the end would prove nothing.
    ASSERT_NE(Info().place, 0u);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
    EXPECT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 0), 0);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    EXPECT_EQ(Info().place, 0u);
}

TEST_F(ToneCurves, SwitchedOnWhereTheyCannotActWaitForAnotherColorMode)
{
    camera->Pattern(sim::Flat(200, 200, 200));
    VY_LUT negative = Preset(1);
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &negative, sizeof negative), 0);
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 1), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(memory.At(50, 50), 200u);
    // The curve isn't switched on again here: the earlier request has to take effect with the new
    // mode and turn 200 into 255 - 200 = 55. Both modes use 8 bits, so the same memory serves.
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_NEAR(memory.At(50, 50), 55, 1);
}

TEST_F(ToneCurves, ActOnRawImagesThatAreConvertedLater)
{
    camera->Pattern(sim::Flat(200, 200, 200));
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
    const Memory raw = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, raw.address, raw.id), 0);
    // The raw image is taken before there is a curve, so the memory holds 200 and any change below
    // comes from the conversion.
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    VY_LUT negative = Preset(1);
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &negative, sizeof negative), 0);
    ASSERT_EQ(vy_SetConvertParam(handle, 0, VY_BAYER_SIMPLE, VY_CM_MONO8, 100, nullptr), 0);
    Memory picture = Allocate(8);
    const auto convert = [&] {
        EXPECT_EQ(vy_ConvertImage(handle, raw.address, raw.id, &picture.address, &picture.id, nullptr), 0);
        return int(picture.At(50, 50));
    };
    // The conversion follows the switch whatever mode the camera is in at that moment. Each round
    // ends with the curve off, so the next one starts from the same state.
    for (const int32_t mode : {VY_CM_SENSOR_RAW8, VY_CM_MONO8}) {
        SCOPED_TRACE(mode);
        ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
        ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 1), 0);
        EXPECT_NEAR(convert(), 55, 1);
        ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 0), 0);
        EXPECT_EQ(convert(), 200);
    }
}

TEST_F(CameraTest, AMonoCamerasTableActsOnceOnGreyImagesThatAreConvertedLater)
{
    Open(world.Plug({.sensorId = 550, .board = sim::FastBoard(0x60).With(sim::capability::LookupTable)}));
    camera->Pattern(sim::Flat(200, 200, 200));
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    VY_LUT_PRESET negative{.preset = VY_LUT_PRESET_NEGATIVE};
    ASSERT_EQ(vy_LUT(handle, VY_LUT_MAKE_PRESET, &negative, sizeof negative), 0);
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &negative.lut, sizeof negative.lut), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 1), 0);
    const Memory grey = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, grey.address, grey.id), 0);
    for (const uint32_t place : {1, 2, 0}) { // in the camera, in the library, in the camera again
        ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_MODE, place), 0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        ASSERT_NEAR(grey.At(50, 50), 55, 1) << "place " << place;
    }

    ASSERT_EQ(vy_SetConvertParam(handle, 0, VY_BAYER_SIMPLE, VY_CM_MONO8, 100, nullptr), 0);
    Memory picture = Allocate(8);
    // The last image was already turned from 200 to 55. Applying the negative curve again would
    // bring back 200, which is why this curve shows a second use.
    ASSERT_EQ(vy_ConvertImage(handle, grey.address, grey.id, &picture.address, &picture.id, nullptr), 0);
    EXPECT_NEAR(picture.At(50, 50), 55, 1);
}

TEST_F(ToneCurves, NegativeCurveTurnsTheImageRound)
{
    camera->Pattern(sim::Wall(255, 255, 255));
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    double exposure = 40;
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &exposure, sizeof exposure), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    // The bright image without the curve shows that the dark one below is the work of the curve
    // and not of a dark scene.
    EXPECT_GT(memory.At(50, 50), 250u);
    VY_LUT lut = Preset(1);
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &lut, sizeof lut), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_MODE, 2), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 1), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_LT(memory.At(50, 50), 5u);
}

TEST_F(ToneCurves, EdgeEnhancementHasTenLevels)
{
    VY_RANGE range{};
    EXPECT_EQ(vy_EdgeEnhancement(handle, VY_EDGE_ENHANCEMENT_RANGE, &range, sizeof range), 0);
    EXPECT_EQ(range.max, 9u);
    uint32_t level = 7;
    EXPECT_EQ(vy_EdgeEnhancement(handle, VY_EDGE_ENHANCEMENT_SET, &level, sizeof level), 0);
    level = 10;
    EXPECT_EQ(vy_EdgeEnhancement(handle, VY_EDGE_ENHANCEMENT_SET, &level, sizeof level), kInvalidParameter);
    // The variable holds the refused 10 at this point, so reading 7 proves that the old level was
    // kept.
    EXPECT_EQ(vy_EdgeEnhancement(handle, VY_EDGE_ENHANCEMENT_GET, &level, sizeof level), 0);
    EXPECT_EQ(level, 7u);
    EXPECT_EQ(vy_EdgeEnhancement(handle, 5, &level, sizeof level), kNotSupported);
    EXPECT_EQ(vy_SetEdgeEnhancement(handle, 2), 0);
    EXPECT_EQ(vy_SetEdgeEnhancement(handle, 3), kInvalidParameter);
    // With this constant the function returns the level itself instead of an error code; the
    // refused 3 has left 2 in place.
    EXPECT_EQ(vy_SetEdgeEnhancement(handle, VY_GET_EDGE_ENHANCEMENT), 2);
}

TEST_F(ToneCurves, GoOnInTheLibraryWhereTheCameraHasNoTable)
{
    VY_LUT lut = Preset(1);
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &lut, sizeof lut), 0);
    ASSERT_EQ(Tell(vy_LUT, VY_LUT_SET_ON, 1), 0);
    double red[64]{}, green[64]{}, blue[64]{};
    // Without a table in the camera, setting one directly is refused for both sizes, while the
    // curve reports the same place as in mode 2, in the library.
    for (const uint32_t entries : {64, 32})
        EXPECT_EQ(vy_SetCameraLUT(handle, VY_CAMERA_LUT_SET, entries, red, green, blue), kNotSupported);
    EXPECT_EQ(Info().place, 0x220u);
}

TEST_F(CameraTest, ACameraWithATableOfItsOwnGetsTheCurveInTwoHalves)
{
    constexpr uint32_t kTable = 4, kEnable = 0x10, kUsualCapabilities = 0x81802;
    sim::Camera& plugged =
        world.Plug({.sensorId = 551, .boardType = 0x64, .capabilities = kUsualCapabilities | kTable});
    std::vector<std::array<uint32_t, 5>> records; // feature, enable, size, command, the first two of red
    plugged.Answer(request::SetFeature, [&](std::span<uint8_t> buffer) {
        // Keeps just the records for the table: 12 bytes of feature, enable and size, followed by
        // 388 bytes of data. Five words are copied from the start of each.
        if (buffer.size() == 400 && buffer[0] == kTable)
            std::memcpy(&records.emplace_back(), buffer.data(), sizeof records[0]);
        return 0;
    });
    Open(plugged);
    VY_LUT_PRESET negative{.preset = VY_LUT_PRESET_NEGATIVE};
    uint32_t on = 1;
    ASSERT_EQ(vy_LUT(handle, VY_LUT_MAKE_PRESET, &negative, sizeof negative), 0);
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET, &negative, sizeof negative), 0);
    // Drops what opening the camera and setting the curve may have sent, so that only the effect
    // of switching on is compared.
    records.clear();
    ASSERT_EQ(vy_LUT(handle, VY_LUT_SET_ON, &on, sizeof on), 0);
    // Each last word packs two 16 bit entries, the first in the lower half. The falling curve
    // starts at 4095, the largest 12 bit number, and the second record goes on at 2048, half way
    // down, with 64 less per entry.
    EXPECT_EQ(records, (decltype(records){{kTable, kEnable, 388, 0x2D, 4095 | 4032 << 16},
                                          {kTable, kEnable, 388, 0x31, 2048 | 1984 << 16}}));

    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
    EXPECT_EQ(records.back(), (std::array<uint32_t, 5>{kTable, 0, 388, 0, 0})) << "off for raw images";
    // The answer above refers to the local records, so the camera is closed while they still
    // exist.
    EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
}

}
