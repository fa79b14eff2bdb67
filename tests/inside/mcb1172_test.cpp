// What only the 8-megapixel module has, through the C interface and seen in its images or at its processor.
#include "core/library.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "drivers/sim/registers.h"
#include "tests/eventually.h"
#include "tests/inside/module_camera.h"
#include "tests/process_counts.h"

#include <array>
#include <atomic>
#include <chrono>
#include <thread>

namespace {

// Drives a simulated camera with sensor 77 through the C interface and checks the outcome in the
// return value, in the image taken and in the registers that the simulated processor then holds.
// The fixture opens a camera anew before each test, so no test builds on another. Many tests
// change a setting, call Replug() and look again, because a module that comes back has to be told
// its settings once more. Several refusals are followed by a check that the earlier state still
// holds. The last test makes requests fail and expects a clean error or working images.
constexpr uint8_t kBus = 0x1F;

// Where the simulated processor keeps what it was told
enum Register : uint32_t
{
    kStillSize = 0x26,
    kState = 0x33,
    kExposureCode = 0x60,
    kRedOffset = 0x65,
    kFaceCount = 0xE6,
    kFirstFace = 0xE7,
    // The entries from here on are numbers added to 0x100, so kZoom is the register 0x161. Those
    // above are addresses as they stand.
    kCommands = 0x100,
    kExposureMode = kCommands + 0x02,
    kCompensation = kCommands + 0x06,
    kBacklight = kCommands + 0x07,
    kMetering = kCommands + 0x08,
    kUseOffsets = kCommands + 0x13,
    kStill = kCommands + 0x31,
    kScene = kCommands + 0x51,
    kGain = kCommands + 0x55,
    kSharpness = kCommands + 0x56,
    kSaturation = kCommands + 0x58,
    kZoom = kCommands + 0x61,
    kFaces = kCommands + 0x81,
};

class Mcb1172 : public ModuleCameraTest
{
protected:
    Mcb1172() : ModuleCameraTest(3264, 2448) {}

    void SetUp() override
    {
        // A fatal assertion inside OpenSensor() leaves only that function. It has to be passed on
        // here, or the test body would run without an open camera.
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 77, .board = sim::Board{0x40}}));
    }

    // Within the class this method hides the enumeration of the same name. Its enumerators are
    // unscoped and still serve as plain addresses.
    uint32_t Register(uint32_t address) { return camera->Register(kBus, address); }
    uint32_t ModuleClock() { return camera->Register(sim::Camera::Fpga, sim::Registers::kBoardClock); }
    // Serves for queries too: with VY_GET_TRIGGER the result is the mode that is set, not a
    // status.
    int32_t Trigger(int32_t mode) { return vy_SetExternalTrigger(handle, mode); }
    // Passes the address of its own copy and null for the second value, so it suits functions with
    // one value. The white balance offsets come as a pair and are set directly.
    int32_t SetAutomatic(int32_t function, double value)
    {
        return vy_SetAutoParameter(handle, function, &value, nullptr);
    }

    // Leaves the processor in exposure mode 2, where it controls neither gain nor exposure. Tests
    // that compare exposure times need this first, as the automatic would otherwise move them. Its
    // assertions return only from here, hence the ASSERT_NO_FATAL_FAILURE around each call.
    void ExposeByHand()
    {
        ASSERT_EQ(SetAutomatic(VY_AUTO_SET_SENSOR_GAIN, 0), 0);
        ASSERT_EQ(SetAutomatic(VY_AUTO_SET_SENSOR_EXPOSURE, 0), 0);
    }
};

// ---- Sizes

TEST_F(Mcb1172, TakesSmallSizesLiveAndLargeOnesAsStills)
{
    const std::vector<VY_IMAGE_FORMAT> formats = ImageFormats();
    ASSERT_EQ(formats.size(), 18u);
    EXPECT_EQ(formats[0].width, 288u) << "the smallest comes first";
    EXPECT_STREQ(formats[17].caption, "3264x2448 (8M)");
    for (const bool triggered : {false, true}) {
        ASSERT_EQ(Trigger(triggered ? VY_TRIGGER_SOFTWARE : VY_TRIGGER_OFF), 0);
        for (const VY_IMAGE_FORMAT& format : formats) {
            SCOPED_TRACE(testing::Message() << format.caption << (triggered ? " triggered" : ""));
            // Without a trigger the limit is 1280 x 720 = 921600 pixels. Larger formats must be
            // refused then, and no image is taken since the size before stays in use.
            if (!triggered && format.width * format.height > 1280 * 720) {
                EXPECT_NE(Use(format.id), 0);
                continue;
            }
            ASSERT_EQ(Use(format.id), 0);
            EXPECT_EQ(uint32_t(Area().width), format.width);
            EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
        }
    }
    // The loop ended with 3264 x 2448 in triggered mode. Live mode has no such size, so the size
    // has to shrink before the trigger can go off.
    EXPECT_NE(Trigger(VY_TRIGGER_OFF), 0) << "it has no such size without a trigger";
    ASSERT_EQ(Use(kVga), 0);
    ASSERT_EQ(Trigger(VY_TRIGGER_OFF), 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    // An area of 500 x 500 is small enough for live images but is not a size that the module has.
    // The refusal must leave the VGA image running.
    EXPECT_NE(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, 500, 500}), 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles))) << "as before";
}

TEST_F(Mcb1172, IsNotAskedForASizeThatItHasRefused)
{
    ASSERT_EQ(Use(kVga), 0);
    // Forgets the requests of opening and of Use(), so that the count below covers the refused
    // call alone.
    camera->ForgetRequests();
    EXPECT_NE(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, 3264, 2448}), 0) << "needs a trigger";
    // No message at all may have gone to the module: the refusal is decided before the camera is
    // asked.
    EXPECT_EQ(std::ranges::count(camera->Requests(), request::ModuleMessage, &sim::Request::code), 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
}

TEST_F(Mcb1172, TellsThatItsImageCannotMove)
{
    ASSERT_EQ(Use(kVga), 0);
    const auto farthest = Ask<VY_PAIR>(vy_AOI, VY_AOI_POS_MAX);
    EXPECT_EQ(farthest.x, 0);
    EXPECT_EQ(farthest.y, 0);
    // Success is reported although nothing moves, so only the area and the image tell that the
    // position stayed at 0.
    EXPECT_EQ(vy_SetImagePos(handle, 32, 32), 0) << "ignored";
    EXPECT_EQ(Area().x, 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
}

TEST_F(Mcb1172, LoadsOlderFilesThatHoldAPosition)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "old.ini";
    ASSERT_EQ(Use(kVga), 0);
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    std::string text = folder.Read("old.ini");
    const std::string plain = "Start X=0";
    // The replacement below needs a position that was found; with npos it would throw.
    ASSERT_NE(text.find(plain), text.npos);
    folder.Write("old.ini", text.replace(text.find(plain), plain.size(), "Start X=32"));
    // The reset makes sure that the width of 640 further down comes out of the file and is not
    // left over.
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(Area().width, 640);
    EXPECT_EQ(Area().x, 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
}

TEST_F(Mcb1172, ShowsAllOfTheSceneInItsColoursAfterAReset)
{
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    // The values after a reset serve as the reference, so the test needs no numbers for them. They
    // are read before anything is changed.
    const uint32_t offsets = Register(kUseOffsets), faces = Register(kFaces), scene = Register(kScene);
    double red = 20, blue = -20;
    ASSERT_EQ(Tell(vy_ScenePreset, VY_SCENE_PRESET_SET, 64u), 0);
    ASSERT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, 2.0), 0);
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_WB_OFFSETS, &red, &blue), 0);
    ASSERT_EQ(vy_FaceDetection(handle, VY_FACE_DETECTION_ON, nullptr, 0), 0);
    ASSERT_EQ(vy_Focus(handle, VY_FOCUS_FACES_ON, nullptr, 0), 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles), 2));
    // These three prove that the settings did reach the processor. Otherwise the comparisons after
    // the second reset would hold even if a reset did nothing.
    EXPECT_NE(Register(kUseOffsets), offsets);
    EXPECT_NE(Register(kFaces), faces);
    EXPECT_NE(Register(kScene), scene);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(Register(kScene), scene);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    // Looked at only after an image was taken, unlike the scene, which must be back as soon as the
    // reset returns.
    EXPECT_EQ(Register(kUseOffsets), offsets);
    EXPECT_EQ(Register(kFaces), faces);
}

TEST_F(Mcb1172, TurnsThePictureByEitherName)
{
    // A second number for the same effect, which has to give the same picture as
    // VY_MIRROR_UP_DOWN.
    constexpr int32_t upDownByModule = 0x100;
    ASSERT_EQ(Use(kVga), 0);
    const Picture upright = Take(sim::Tiles);
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
    const Picture turned = Take(sim::Tiles);
    // The first effect goes off before the second is tried. Left on, it could give the turned
    // picture by itself.
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 0, 0), 0);
    EXPECT_EQ(Take(sim::Tiles), upright);
    ASSERT_EQ(vy_SetRopEffect(handle, upDownByModule, 1, 0), 0);
    EXPECT_EQ(Take(sim::Tiles), turned);
}

TEST_F(Mcb1172, HasOneIdWhicheverTheCameraTells)
{
    for (const uint16_t id : {76, 77}) {
        // Replaces the camera that SetUp() opened. Both numbers have to end as 77 in the sensor
        // information.
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = id, .board = sim::Board{0x40}}));
        SensorInfoRecord info;
        ASSERT_EQ(GetLibrary().GetDevice(handle)->sensor.GetSensorInfo(&info), 0);
        EXPECT_EQ(info.sensorId, 77);
    }
}

// Which refuses most of them.
TEST_F(Mcb1172, LoadsWhatWasSetBeforeATrigger)
{
    const SettingsFolder folder;
    const std::string file = folder.Path() / "set.ini";
    uint32_t position = 40;
    ASSERT_EQ(Use(kVga), 0);
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
    ASSERT_EQ(vy_ImageStabilization(handle, VY_IMAGE_STABILIZATION_ON, nullptr, 0), 0);
    ASSERT_EQ(vy_FaceDetection(handle, VY_FACE_DETECTION_ON, nullptr, 0), 0);
    ASSERT_EQ(vy_Focus(handle, VY_FOCUS_AUTO_OFF, nullptr, 0), 0);
    ASSERT_EQ(vy_Focus(handle, VY_FOCUS_SET, &position, sizeof position), 0);
    // The lens, the picture and the face register are noted before the reset and must all be the
    // same after loading.
    const double lens = camera->LensPosition();
    ASSERT_EQ(Trigger(VY_TRIGGER_SOFTWARE), 0);
    const Picture before = Take(sim::Tiles);
    const uint32_t faces = Register(kFaces);
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    // The reset has to change the picture, or finding it again after loading would prove nothing.
    ASSERT_NE(Take(sim::Tiles), before);

    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    // The flag VY_TRIGGER_ALLOW_LIVE may be set beside the mode and is masked out before
    // comparing.
    EXPECT_EQ(Trigger(VY_GET_TRIGGER) & ~VY_TRIGGER_ALLOW_LIVE, VY_TRIGGER_SOFTWARE);
    EXPECT_EQ(Take(sim::Tiles), before) << "mirrored";
    EXPECT_EQ(camera->LensPosition(), lens);
    EXPECT_EQ(Register(kFaces), faces);
    EXPECT_EQ(Ask<uint32_t>(vy_ImageStabilization, VY_IMAGE_STABILIZATION_GET), 1u);

    // This file names no size, and the width of 640 from before has to stay. It does name
    // RopEffect=0, so the mirroring that the first file brought back has to go.
    folder.Write("upright.ini",
                 "[Sensor]\nSensor=#\n[Processing]\nRopEffect=0\n[Trigger and Flash]\nTrigger mode=8\n"
                 "[Ini File Settings]\nSettings replacement method=1\n");
    ASSERT_EQ(vy_LoadParameters(handle, (folder.Path() / "upright.ini").c_str()), 0);
    EXPECT_EQ(Area().width, 640);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
}

TEST_F(Mcb1172, PreparesStillsByItsAutomaticFunctions)
{
    // Bits in kStill: with both functions automatic it reads 4 | 2 = 6, and 0 once both are off.
    constexpr uint32_t focus = 4, exposure = 2;
    ASSERT_EQ(Trigger(VY_TRIGGER_SOFTWARE), 0);
    ASSERT_EQ(Use(k3M), 0);
    Take(sim::Tiles);
    EXPECT_EQ(Register(kStillSize), 6u);
    EXPECT_EQ(Register(kStill), focus | exposure);
    // With no trigger this register reads 0x10, 0x11 or 0x13, as HoldsStillInEitherRegisterSet
    // shows.
    EXPECT_EQ(Register(kState), 0x20u);
    ASSERT_NO_FATAL_FAILURE(ExposeByHand());
    ASSERT_EQ(vy_Focus(handle, VY_FOCUS_AUTO_OFF, nullptr, 0), 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    EXPECT_EQ(Register(kStill), 0u);
}

// ---- Time

TEST_F(Mcb1172, ExposesAsLongWithEitherClock)
{
    // At the size used after opening there is a single clock, so lowest and highest are equal. The
    // clocks below are therefore tried at VGA.
    const auto usual = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE);
    EXPECT_EQ(usual.min, usual.max) << "at 1280 x 720";
    ASSERT_EQ(Use(kVga), 0);
    ASSERT_NO_FATAL_FAILURE(ExposeByHand());
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 20.0), 0);
    // The module runs at three quarters of the clock that is set: 32 gives 24 and 16 gives 12.
    // Coming back to 32 tests the change in the other direction as well. Exposure and period must
    // stay at 20 ms and 1000 / 15 = 66.7 ms throughout.
    for (const auto& [clock, module] : {std::pair{32u, 24u}, {16u, 12u}, {32u, 24u}}) {
        SCOPED_TRACE(clock);
        ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock), 0);
        EXPECT_EQ(ModuleClock(), module);
        ASSERT_TRUE(camera->Programmed());
        EXPECT_NEAR(camera->Programmed()->exposureMs, 20, 0.1);
        EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / 15.0, 0.1);
    }
    // 24 is what the module runs at, but the interface knows that clock as 32. It is refused as a
    // setting, and the module keeps its 24.
    EXPECT_NE(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 24u), 0);
    EXPECT_EQ(ModuleClock(), 24u);

    // The next one who opens it knows nothing of that.
    Close();
    Open(*camera);
    ASSERT_NO_FATAL_FAILURE(ExposeByHand());
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 10.0), 0);
    EXPECT_NEAR(camera->Programmed()->exposureMs, 10, 0.1);
}

TEST_F(Mcb1172, KeepsItsSizeAndClockWhenItComesBack)
{
    for (const uint8_t board : {0x40, 0x60, 0x80}) {
        SCOPED_TRACE(int{board});
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 77, .board = sim::Board{board}}));
        ASSERT_EQ(Use(kVga), 0);
        ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 32u), 0);
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_EQ(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_GET), 32u);
        EXPECT_EQ(ModuleClock(), 24u);
        EXPECT_EQ(Area().width, 640);
        EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    }
}

TEST_F(Mcb1172, KeepsFrameRateAndMeteringWhenItComesBack)
{
    ASSERT_EQ(vy_SetFrameRate(handle, 6.5, nullptr), 0);
    double metering = 2, told = 0, rate = 0;
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_EXPOSURE_METERING, &metering, nullptr), 0);
    // The interface's metering 2 is 1 in the register, and it must be 1 again after the replug.
    EXPECT_EQ(Register(kMetering), 1u);
    ASSERT_NO_FATAL_FAILURE(Replug());
    // With VY_GET_FRAME_RATE in place of a rate the call changes nothing and writes the current
    // rate to the pointer.
    EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
    EXPECT_EQ(rate, 6.5);
    EXPECT_EQ(Register(kMetering), 1u);
    // Only the exposure's metering was set above, yet the one for the gain reads the same.
    EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_GAIN_METERING, &told, nullptr), 0);
    EXPECT_EQ(told, 2) << "it has one for both";
}

TEST_F(Mcb1172, TakesTheNearestExposureThatItHas)
{
    ASSERT_EQ(Use(kVga), 0);
    ASSERT_EQ(Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, 32u), 0);
    ASSERT_NO_FATAL_FAILURE(ExposeByHand());
    const struct
    {
        double rate, wanted, reached;
        uint32_t code;
    } cases[]{
        {15, 66, 1000 / 15.0, 0x1A}, {10, 75, 250 / 3.0, 0x1B}, {10, 74, 1000 / 15.0, 0x1A},
        {15, 0.2, 0.2, 0x01},        {2, 500, 500, 0x23},
    };
    for (const auto& [rate, wanted, reached, code] : cases) {
        SCOPED_TRACE(wanted);
        // The rate goes before the exposure because it sets the period: 500 ms would not fit into
        // the 100 ms of the cases before.
        ASSERT_EQ(vy_SetFrameRate(handle, rate, nullptr), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, wanted), 0);
        EXPECT_NEAR(Ask<double>(vy_Exposure, VY_EXPOSURE_GET), reached, 1e-6);
        EXPECT_EQ(Register(kExposureCode), code);
        EXPECT_NEAR(camera->Programmed()->exposureMs, reached, 0.01);
    }
}

TEST_F(Mcb1172, GoesOnByHandFromWhereItHadExposed)
{
    // The codes seen in this test: 0 has gain and exposure automatic, 3 only the gain, 4 only the
    // exposure, and 2 neither.
    EXPECT_EQ(Register(kExposureMode), 0u);
    const double dark = Brightness(60);
    EXPECT_NEAR(Brightness(120), dark, dark * 0.1) << "it evens them out";
    // Returns to the first scene, so that the exposure read next belongs to it. It has to be read
    // before the automatic is switched off.
    Brightness(60);
    const double reached = camera->Programmed()->exposureMs;
    ASSERT_EQ(SetAutomatic(VY_AUTO_SET_SENSOR_EXPOSURE, 0), 0);
    EXPECT_EQ(Register(kExposureMode), 3u) << "still with its gain";
    // By hand there are only the steps of TakesTheNearestExposureThatItHas, so the value can shift
    // to a neighbour; hence the 30 percent.
    EXPECT_NEAR(camera->Programmed()->exposureMs, reached, reached * 0.3);
    ASSERT_EQ(SetAutomatic(VY_AUTO_SET_SENSOR_GAIN, 0), 0);
    EXPECT_EQ(Register(kExposureMode), 2u);
    ASSERT_EQ(SetAutomatic(VY_AUTO_SET_SENSOR_EXPOSURE, 1), 0);
    EXPECT_EQ(Register(kExposureMode), 4u);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(kExposureMode), 4u);
}

TEST_F(Mcb1172, LoadsStillsAndLiveImages)
{
    ExpectStillsAndLiveImagesToComeBackFromFiles(k5M);
}

TEST_F(Mcb1172, KeepsTheExposureThatItHadChosen)
{
    ExpectItsLastExposureToStay();
}

TEST_F(Mcb1172, StartsWithoutGainWhenItNoLongerControlsIt)
{
    ASSERT_EQ(SetAutomatic(VY_AUTO_SET_SENSOR_GAIN, 0), 0);
    ASSERT_EQ(vy_SetHardwareGain(handle, 100, -1, -1, -1), 0);
    EXPECT_EQ(Register(kGain), 8u);
    // Passing through automatic drops the gain of 100 set before. When control ends, the gain
    // starts at 0 instead of going back to register value 8.
    ASSERT_EQ(SetAutomatic(VY_AUTO_SET_SENSOR_GAIN, 1), 0);
    ASSERT_EQ(SetAutomatic(VY_AUTO_SET_SENSOR_GAIN, 0), 0);
    EXPECT_EQ(Register(kGain), 0u);
    // Here the result is the gain itself, not a status.
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, -1, -1, -1), 0);
}

// ---- Picture

TEST_F(Mcb1172, ZoomsIntoTheMiddle)
{
    // The list runs against the register: factors[0] belongs to the value 64 and factors[60] to
    // the value 4, so the index is 64 - value.
    const auto factors = Ask<std::array<double, 61>>(vy_Zoom, VY_ZOOM_LIST);
    EXPECT_DOUBLE_EQ(factors[60], 16);
    const struct
    {
        double wanted;
        uint32_t value;
    } cases[]{{0.5, 64}, {1.5, 55}, {2, 49}, {20, 4}, {4, 34}};
    for (const auto& [wanted, value] : cases) {
        SCOPED_TRACE(wanted);
        ASSERT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, wanted), 0);
        EXPECT_EQ(Register(kZoom), value);
        EXPECT_DOUBLE_EQ(Ask<double>(vy_Zoom, VY_ZOOM_GET), factors[64 - value]);
        EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles), factors[64 - value]));
    }
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles), 4));
}

TEST_F(Mcb1172, TellsItsProcessorWhatItsControlsMean)
{
    // The three functions share one signature, so a single loop can call them. Negative values
    // arrive as a byte in two's complement: -8 is 256 - 8 = 0xF8 and -32 is 256 - 32 = 0xE0.
    const struct
    {
        const char* name;
        int32_t (*function)(uint32_t, uint32_t, void*, uint32_t);
        uint32_t set, get;
        int32_t value;
        uint32_t address, expected;
    } cases[]{
        {"softer", vy_Sharpness, VY_SHARPNESS_SET, VY_SHARPNESS_GET, -8, kSharpness, 0xF8},
        {"paler", vy_Saturation, VY_SATURATION_SET, VY_SATURATION_GET, -32, kSaturation, 0xE0},
        {"scene", vy_ScenePreset, VY_SCENE_PRESET_SET, VY_SCENE_PRESET_GET, 64, kScene, 5},
    };
    for (const auto& [name, function, set, get, value, address, expected] : cases) {
        SCOPED_TRACE(name);
        ASSERT_EQ(Tell(function, set, value), 0);
        EXPECT_EQ(Ask<int32_t>(function, get), value);
        EXPECT_EQ(Register(address), expected);
        // 1000 is out of range for all three, and the refusal must not disturb the register.
        EXPECT_NE(Tell(function, set, 1000), 0);
        EXPECT_EQ(Register(address), expected);
    }
    ASSERT_NO_FATAL_FAILURE(Replug());
    for (const auto& tried : cases)
        EXPECT_EQ(Register(tried.address), tried.expected) << tried.name;
}

TEST_F(Mcb1172, ShiftsItsWhiteBalance)
{
    double red = 10, blue = -3;
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_WB_OFFSETS, &red, &blue), 0);
    // The register takes minus two times the offset as a signed byte: 10 becomes -20, which is
    // 0xEC, and -3 becomes 6. The blue value follows the red one.
    EXPECT_EQ(Register(kRedOffset), 0xECu);
    EXPECT_EQ(Register(kRedOffset + 1), 6u);
    EXPECT_EQ(Register(kUseOffsets), 1u);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(kRedOffset), 0xECu);
    EXPECT_EQ(Register(kUseOffsets), 1u);
}

TEST_F(Mcb1172, CompensatesExposureOrBacklight)
{
    ASSERT_EQ(SetAutomatic(VY_AUTO_SET_CORRECTION, -0.5), 0);
    // -0.5 arrives as 0xFE, which is -2 in a signed byte.
    EXPECT_EQ(Register(kCompensation), 0xFEu);
    EXPECT_NE(SetAutomatic(VY_AUTO_SET_CORRECTION, 2.5), 0);
    // Compensation and backlight exclude each other. Each is refused while the other is in use, so
    // the correction has to go back to 0 before the backlight can be switched on.
    EXPECT_NE(SetAutomatic(VY_AUTO_SET_BACKLIGHT, 1), 0);
    EXPECT_EQ(Register(kBacklight), 0u);
    ASSERT_EQ(SetAutomatic(VY_AUTO_SET_CORRECTION, 0), 0);
    ASSERT_EQ(SetAutomatic(VY_AUTO_SET_BACKLIGHT, 1), 0);
    EXPECT_EQ(Register(kBacklight), 1u);
    EXPECT_NE(SetAutomatic(VY_AUTO_SET_CORRECTION, 1), 0);
}

TEST_F(Mcb1172, HoldsStillInEitherRegisterSet)
{
    const auto tell = [&](uint32_t command) { return vy_ImageStabilization(handle, command, nullptr, 0); };
    ASSERT_EQ(tell(VY_IMAGE_STABILIZATION_ON), 0);
    // The bit 0x01 goes with stabilization and the bit 0x02 with the register set: choosing set 0
    // turns 0x13 into 0x11, and switching stabilization off leaves 0x10.
    EXPECT_EQ(Register(kState), 0x13u);
    ASSERT_EQ(Use(kQvga), 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(kState), 0x13u);

    constexpr uint32_t setRegisterSet = 8;
    ASSERT_EQ(Use(kVga), 0);
    ASSERT_EQ(Tell(vy_DeviceFeature, setRegisterSet, 0u), 0);
    EXPECT_EQ(Register(kState), 0x11u);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    ASSERT_EQ(tell(VY_IMAGE_STABILIZATION_OFF), 0);
    EXPECT_EQ(Register(kState), 0x10u);
    // With a trigger, stabilization can no longer be switched on.
    ASSERT_EQ(Trigger(VY_TRIGGER_SOFTWARE), 0);
    EXPECT_NE(tell(VY_IMAGE_STABILIZATION_ON), 0);
}

// ---- The lens

TEST_F(Mcb1172, FocusesByItselfOrByHand)
{
    // Puts the sharpest point of the simulated scene at 0.25. After an image the lens must have
    // gone there by itself.
    camera->SharpestAt(0.25);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    EXPECT_EQ(camera->LensPosition(), 0.25);
    EXPECT_EQ(Ask<uint32_t>(vy_Focus, VY_FOCUS_RANGE), 100u);

    // Setting a position also ends the automatic focus, as the next line checks. The position 65
    // puts the lens at 0.5.
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET, 65u), 0);
    EXPECT_EQ(Ask<uint32_t>(vy_Focus, VY_FOCUS_GET_AUTO), 0u);
    Take(sim::Tiles);
    EXPECT_EQ(camera->LensPosition(), 0.5);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Ask<uint32_t>(vy_Focus, VY_FOCUS_GET), 65u);
    EXPECT_EQ(camera->LensPosition(), 0.5);

    EXPECT_NE(Tell(vy_Focus, VY_FOCUS_SET, 130u), 0);
    // The refused 130 does not leave the 65 in place: the position reads 0 afterwards.
    EXPECT_EQ(Ask<uint32_t>(vy_Focus, VY_FOCUS_GET), 0u);
    ASSERT_EQ(Trigger(VY_TRIGGER_SOFTWARE), 0);
    EXPECT_NE(Tell(vy_Focus, VY_FOCUS_SET, 65u), 0);
}

// ---- Faces

struct Mcb1172Faces : Mcb1172
{
    int32_t TellFaces(uint32_t command) { return vy_FaceDetection(handle, command, nullptr, 0); }

    // Writes straight into the processor's registers, as if it had found these faces. Only the
    // first face gets its four bytes; of the others there is just the count.
    void ShowFaces(uint32_t count, std::array<uint8_t, 4> first)
    {
        camera->SetRegister(kBus, kFaceCount, count);
        for (uint32_t n = 0; n < first.size(); ++n)
            camera->SetRegister(kBus, kFirstFace + n, first[n]);
    }

    // The caller has to fill in the size of one entry and the room. Entries that are not written
    // stay 0, which the tests use to see where the list ends.
    VY_FACES List(uint32_t room = 8)
    {
        VY_FACES faces{.face_size = sizeof(VY_FACE), .count = 0, .room = room, .r = {}, .faces = {}};
        EXPECT_EQ(vy_FaceDetection(handle, VY_FACE_DETECTION_LIST, &faces, sizeof faces), 0);
        return faces;
    }
};

TEST_F(Mcb1172Faces, TellsWhereTheyAre)
{
    // 0xF6 is -10, which gives y = 120 - 10 = 110, and 50 is the height. With the first byte 0x41
    // the 20 counts to the left, so x = 160 - 20 = 140; with a first byte of 0, a 5 gives 160 + 5
    // = 165.
    ShowFaces(6, {0x41, 20, 0xF6, 50});
    VY_FACES none{.face_size = sizeof(VY_FACE), .count = 0, .room = 8, .r = {}, .faces = {}};
    EXPECT_NE(vy_FaceDetection(handle, VY_FACE_DETECTION_LIST, &none, sizeof none), 0) << "not looking";
    ASSERT_EQ(TellFaces(VY_FACE_DETECTION_ON), 0);
    const VY_FACES faces = List();
    EXPECT_EQ(faces.count, 6u);
    EXPECT_EQ(faces.faces[0].x, 140);
    EXPECT_EQ(faces.faces[0].y, 110);
    EXPECT_EQ(faces.faces[0].height, 50);
    EXPECT_EQ(faces.faces[0].angle, 270);
    EXPECT_GT(faces.faces[3].time[0], 2000);
    EXPECT_EQ(faces.faces[4].time[0], 0) << "it tells of four at most";
    // With room for two, the third entry must stay untouched.
    EXPECT_EQ(List(2).faces[2].time[0], 0);

    // Frozen, it stays with these.
    ASSERT_EQ(TellFaces(VY_FACE_DETECTION_HOLD), 0);
    ShowFaces(1, {0, 5, 5, 10});
    EXPECT_EQ(List().count, 6u);
    ASSERT_EQ(TellFaces(VY_FACE_DETECTION_RELEASE), 0);
    // Asked repeatedly, because the new faces arrive only with a later reading.
    EXPECT_TRUE(Eventually([&] { return List().count == 1; }));

    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(kFaces) & 0x80, 0x80u);
    EXPECT_TRUE(Eventually([&] { return List().faces[0].x == 165; }));
    ASSERT_EQ(TellFaces(VY_FACE_DETECTION_OFF), 0);
    EXPECT_EQ(Register(kFaces) & 0x80, 0u);
}

TEST_F(Mcb1172Faces, StayWhenTheyAreHeldWhileTheyAreRead)
{
    std::atomic<bool> isReading = false;
    // Slows each register reading down, so that the hold below can come in the middle of one. The
    // flag is atomic because readings run on another thread than the test.
    camera->Answer(request::BusRegister, [&](auto) {
        isReading = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        return kStatusPending; // the camera answers
    });
    ShowFaces(1, {0, 5, 5, 10});
    ASSERT_EQ(TellFaces(VY_FACE_DETECTION_ON), 0);
    ASSERT_TRUE(Eventually([&] { return isReading.load(); }));
    ASSERT_EQ(TellFaces(VY_FACE_DETECTION_HOLD), 0);
    // A reading that still got through would turn x into 160 + 50 = 210.
    ShowFaces(1, {0, 50, 5, 10});
    EXPECT_EQ(List().faces[0].x, 165);
    // The handler refers to a variable of this test and must be gone before that variable is.
    camera->Answer(request::BusRegister, nullptr);
}

TEST_F(Mcb1172Faces, CountForTheExposureOnceItIsAutomatic)
{
    constexpr uint32_t exposeFaces = 2;
    ASSERT_EQ(TellFaces(VY_FACE_DETECTION_ON), 0);
    ASSERT_NO_FATAL_FAILURE(ExposeByHand());
    // The call fails while gain and exposure are both by hand. The wish is kept all the same:
    // after the replug its bit is in kFaces.
    EXPECT_NE(SetAutomatic(VY_AUTO_SET_FACES, 1), 0);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(kFaces) & exposeFaces, exposeFaces);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
}

TEST_F(Mcb1172Faces, AreNotLookedForOnceTheCameraIsClosed)
{
    Close();
    // Counted with the camera closed. A thread left behind in each round would add three by the
    // end; a finished one may take a moment to go, so the count is polled.
    const size_t threads = CountThreads();
    for (int n = 0; n < 3; ++n) {
        Open(*camera);
        ASSERT_EQ(TellFaces(VY_FACE_DETECTION_ON), 0);
        Close();
    }
    EXPECT_TRUE(Eventually([&] { return CountThreads() <= threads; }));
}

// ---- Faults

TEST_F(Mcb1172, GivesAnErrorOrImagesWhateverFails)
{
    camera->FailInARow(2); // a read is tried twice
    ASSERT_EQ(Use(kQvga), 0);
    // The first function is the change that is made to fail, the second the way back to the state
    // before it.
    ExpectChangeToFailCleanly([&] { return Use(kVga); }, [&] { return Use(kQvga); });
    // At VGA both 32 and 16 are accepted as clocks, so any refusal below comes from the failing
    // requests.
    ASSERT_EQ(Use(kVga), 0);
    const auto useClock = [&](uint32_t clock) { return Tell(vy_PixelClock, VY_PIXEL_CLOCK_SET, clock); };
    ExpectChangeToFailCleanly([&] { return useClock(32); }, [&] { return useClock(16); });
    ExpectChangeToFailCleanly([&] { return Trigger(VY_TRIGGER_SOFTWARE); },
                              [&] { return Trigger(VY_TRIGGER_OFF); });
    ExpectOpenToFailCleanly(3, false);
}

}
