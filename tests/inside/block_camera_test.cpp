// What only the block camera has, through the C interface and seen in its images or in what its module got.
#include "tests/eventually.h"
#include "tests/inside/module_camera.h"
#include "tests/process_counts.h"

#include <cmath>

namespace {

// Where the simulated module keeps its registers, and the parameter of each command.
constexpr uint32_t kRegisters = 0x1F, kCommands = sim::Camera::OwnDevices;
// Tests overwrite these two to fake trouble: a code of 0 makes the module seem silent, and state 1
// with code 0xF6 looks like a focus run that is still going.
constexpr uint32_t kReportState = 0x0004, kReportCode = 0x0005;

// k13M, 4192 pixels wide, is refused for live images, so tests switch to the software trigger
// before they use it. kUxga is used the other way round, as a size of live images only.
constexpr uint32_t k13M = 33, kUxga = 20; // further formats

// Every test here starts with sensor 541 freshly opened. Checks look at two sides: what the C
// interface answers, and what reached the registers of the simulated module.
class BlockCamera : public ModuleCameraTest
{
protected:
    BlockCamera() : ModuleCameraTest(4192, 3104) {}

    // A fatal failure in here keeps the test body from running, so no test works with a handle
    // that was not opened.
    void SetUp() override { ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 541})); }

    // Registers and command parameters live under different devices, so the same number given to
    // Register and to Sent means two different values.
    uint32_t Register(uint32_t address) { return camera->Register(kRegisters, address); }
    uint32_t Sent(uint32_t command) { return camera->Register(kCommands, command); }

    int32_t Trigger(int32_t mode) { return vy_SetExternalTrigger(handle, mode); }
    // The call gets the address of a local copy, so anything that it writes back is lost. Use
    // GetAuto to read a value.
    int32_t SetAuto(int32_t function, double value)
    {
        return vy_SetAutoParameter(handle, function, &value, nullptr);
    }
    // The value starts at -1, so a call that succeeds without writing anything does not pass for
    // an answer of 0 or 1. A function that returns a value cannot use ASSERT_EQ, hence EXPECT_EQ.
    double GetAuto(int32_t function)
    {
        double value = -1;
        EXPECT_EQ(vy_SetAutoParameter(handle, function, &value, nullptr), 0);
        return value;
    }
};

TEST_F(BlockCamera, HasSizesForLiveImagesAndForStills)
{
    const std::vector<VY_IMAGE_FORMAT> formats = ImageFormats();
    EXPECT_EQ(formats.size(), 11u);
    // Each trigger mode goes with the bit that a format has in its modes if it can be used in that
    // mode.
    for (const auto& [mode, bit] : {std::pair{VY_TRIGGER_OFF, 0x01u}, {VY_TRIGGER_SOFTWARE, 0x10u}}) {
        // HD comes first because it works in both modes. From a size that is only for stills, the
        // change to live images would be refused.
        ASSERT_EQ(Use(kHd), 0);
        ASSERT_EQ(Trigger(mode), 0);
        for (const VY_IMAGE_FORMAT& format : formats) {
            SCOPED_TRACE(testing::Message() << "trigger " << mode << ", format " << format.id);
            // A refused format must leave the area as it was, so its width is kept for the
            // comparison, and an image is taken after refusals too.
            const VY_RECT before = Area();
            const bool isPossible = format.modes & bit;
            EXPECT_EQ(Use(format.id) == 0, isPossible);
            EXPECT_EQ(uint32_t(Area().width), isPossible ? format.width : uint32_t(before.width));
            EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
        }
    }
    // The loop ended with the software trigger, which is why this large format is accepted here.
    ASSERT_EQ(Use(k13M), 0);
    EXPECT_NE(Trigger(VY_TRIGGER_OFF), 0) << "too large for live images";
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    // After the camera comes back it must still have the large size and the trigger mode that
    // allows it. Only the reset below returns to live images of 1280 pixels.
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Area().width, 4192);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(Trigger(VY_GET_TRIGGER), VY_TRIGGER_OFF);
    EXPECT_EQ(Area().width, 1280);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
}

TEST_F(BlockCamera, ExposesForTheTimesThatItsModuleHas)
{
    auto range = Ask<VY_RANGE_D>(vy_Exposure, VY_EXPOSURE_RANGE);
    EXPECT_DOUBLE_EQ(range.min, 0.2);
    EXPECT_DOUBLE_EQ(range.max, 1000.0 / 30);
    // With the automatic on, the module would choose times of its own and the programmed ones
    // could not be compared.
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 0), 0);
    // The nearest step in milliseconds wins. Between 0.25 and 0.3333 the middle is 0.2917, so 0.3
    // goes up and 0.29 goes down. 5000 ends at the longest time for 30 images a second.
    for (const auto& [wanted, reached] :
         {std::pair{0.3, 1000.0 / 3000}, {0.29, 0.25}, {5000.0, 1000.0 / 30}}) {
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, wanted), 0);
        EXPECT_DOUBLE_EQ(Ask<double>(vy_Exposure, VY_EXPOSURE_GET), reached);
        EXPECT_NEAR(camera->Programmed()->exposureMs, reached, 1e-6);
    }
    // Rates are held between 1 and 30, and 29.9 falls to 29.5 instead of rising to 30. The last
    // pair has to stay last: it leaves one image a second, from which the range below gets its
    // 1000 ms.
    for (const auto& [wanted, reached] : {std::pair{0.2, 1.0}, {29.9, 29.5}, {45.0, 30.0}, {1.0, 1.0}}) {
        double fps = 0;
        ASSERT_EQ(vy_SetFrameRate(handle, wanted, &fps), 0);
        EXPECT_DOUBLE_EQ(fps, reached);
        EXPECT_NEAR(camera->Programmed()->periodMs, 1000 / reached, 0.1);
    }
    EXPECT_DOUBLE_EQ(Ask<VY_RANGE_D>(vy_Exposure, VY_EXPOSURE_RANGE).max, 1000);
}

TEST_F(BlockCamera, ControlsItsExposureUntilItIsToldNotTo)
{
    // The first image gives the automatic a chance to adapt to the new wall, and only the second
    // one is measured.
    const auto settled = [&](uint8_t wall) {
        Brightness(wall);
        return Brightness(wall);
    };
    EXPECT_EQ(GetAuto(VY_AUTO_GET_SENSOR_EXPOSURE), 1);
    EXPECT_EQ(GetAuto(VY_AUTO_GET_SENSOR_GAIN), 1);
    const double usual = settled(100);
    // A wall of 180 instead of 100 must come out about equally bright, which shows that the
    // exposure follows the scene.
    EXPECT_NEAR(settled(180), usual, 12);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_CORRECTION, -1), 0);
    // A correction of -1 is sent as three steps down: -3 in one byte is 256 - 3 = 253, or 0xFD.
    EXPECT_EQ(Sent(0x06), 0xFDu);
    EXPECT_LT(settled(180), usual * 0.7);
    EXPECT_NE(SetAuto(VY_AUTO_SET_BACKLIGHT, 1), 0) << "not with a correction";
    // Back to no correction, so that the brightness taken next is that of the plain automatic.
    ASSERT_EQ(SetAuto(VY_AUTO_SET_CORRECTION, 0), 0);

    // By hand it goes on from there.
    const double before = settled(180);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 0), 0);
    EXPECT_EQ(Sent(0x02), 3u);
    EXPECT_NEAR(settled(180), before, before * 0.25);
    // With the time now fixed, half the light has to give a darker image. The automatic would have
    // made up for it.
    EXPECT_LT(settled(90), before * 0.8);
    // Stabilisation and exposure by hand exclude each other. The test of stabilisation checks the
    // opposite order.
    EXPECT_NE(vy_ImageStabilization(handle, VY_IMAGE_STABILIZATION_ON, nullptr, 0), 0);
}

TEST_F(BlockCamera, LoadsStillsAndLiveImages)
{
    ExpectStillsAndLiveImagesToComeBackFromFiles(k13M);
}

TEST_F(BlockCamera, KeepsTheExposureThatItHadChosen)
{
    ExpectItsLastExposureToStay();
}

TEST_F(BlockCamera, TakesStillsFromASizeThatOnlyLiveImagesHave)
{
    // This size is chosen while images are live. The change to stills must then succeed although
    // stills do not have it, and so must the way back.
    ASSERT_EQ(Use(kUxga), 0);
    ASSERT_EQ(Trigger(VY_TRIGGER_SOFTWARE), 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    ASSERT_EQ(Trigger(VY_TRIGGER_OFF), 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
}

// Files hold six digits, and what they round up is no longer the same step.
TEST_F(BlockCamera, ZoomsAndExposesTheSameHoweverOftenAFileIsLoaded)
{
    constexpr uint32_t kZoom = 0x61, kLongestExposure = 0x090A;
    const SettingsFolder folder;
    const std::string file = folder.Path() / "set.ini";
    // Two images a second leave 500 ms for each, so the limit of 66.7 ms set below fits. At 30 a
    // second it would be cut to 33.3 ms.
    ASSERT_EQ(vy_SetFrameRate(handle, 2, nullptr), 0);
    // Zoom has fifteen steps to a doubling, so this is exactly step 5, about 1.259921.
    ASSERT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, std::pow(2, 5 / 15.0)), 0);
    ASSERT_EQ(SetAuto(VY_AUTO_SET_EXPOSURE_MAX, 1000 / 15.0), 0);
    // Both values are read once before the loop. Comparing each load with them, and not with the
    // load before, also shows a slow drift.
    const uint32_t zoom = Sent(kZoom), longest = Register(kLongestExposure);
    // The module counts down from 64, so step 5 is sent as 59.
    EXPECT_EQ(zoom, 64u - 5);
    for (int loads = 0; loads < 3; ++loads) {
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_EQ(Sent(kZoom), zoom);
        EXPECT_EQ(Register(kLongestExposure), longest);
    }
}

TEST_F(BlockCamera, ExposesDarkScenesAsLongAsEverAfterAReset)
{
    ASSERT_EQ(SetAuto(VY_AUTO_SET_EXPOSURE_MAX, 10), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    // At 5 images a second an exposure may last up to 200 ms. At 30 it could not pass 33.3 ms, and
    // the check for more than 100 would fail even with the old limit of 10 ms gone.
    ASSERT_EQ(vy_SetFrameRate(handle, 5, nullptr), 0);
    Brightness(10);
    Brightness(10);
    EXPECT_GT(camera->Programmed()->exposureMs, 100);
}

TEST_F(BlockCamera, ExposesStillsForAsLongAsItsFrameRateAllows)
{
    const auto settled = [&] {
        Brightness(10);
        return Brightness(10);
    };
    ASSERT_EQ(vy_SetFrameRate(handle, 5, nullptr), 0);
    ASSERT_EQ(Trigger(VY_TRIGGER_SOFTWARE), 0);
    const double atFive = settled();
    // The rate of 5 has to survive this. If it were lost, the dark wall would come out darker than
    // before.
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_NEAR(settled(), atFive, 2);
    // The longest time drops from 200 ms to 33.3 ms, a sixth, so less than half the brightness is
    // a wide margin.
    ASSERT_EQ(vy_SetFrameRate(handle, 30, nullptr), 0);
    EXPECT_LT(settled(), atFive / 2);
}

TEST_F(BlockCamera, StabilisesLiveImagesAndStills)
{
    ASSERT_EQ(vy_ImageStabilization(handle, VY_IMAGE_STABILIZATION_ON, nullptr, 0), 0);
    EXPECT_EQ(Register(0x040A), 19u);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    // While stabilisation is on, the automatic exposure cannot be switched off.
    EXPECT_NE(SetAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 0), 0);
    ASSERT_EQ(Trigger(VY_TRIGGER_SOFTWARE), 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    // Stills get a different value than live images, 17 instead of 19, so the change of the
    // trigger has to write this register again, and so does a replug.
    EXPECT_EQ(Register(0x040A), 17u);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Register(0x040A), 17u);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
}

TEST_F(BlockCamera, Zooms)
{
    ASSERT_EQ(Ask<uint32_t>(vy_Zoom, VY_ZOOM_COUNT), 61u);
    double factors[61]{};
    ASSERT_EQ(vy_Zoom(handle, VY_ZOOM_LIST, factors, sizeof factors), 0);
    EXPECT_DOUBLE_EQ(factors[60], 16);
    // The list needs 61 doubles, 488 bytes. A buffer that is one double short is refused as a
    // whole.
    EXPECT_NE(vy_Zoom(handle, VY_ZOOM_LIST, factors, sizeof factors - 8), 0);
    // 1.03 is not a step. It lies nearer to step 1, about 1.047, than to 1.0, so 64 - 1 = 63 is
    // sent and the reached factor is read back.
    ASSERT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, 1.03), 0);
    EXPECT_EQ(Sent(0x61), 63u);
    EXPECT_DOUBLE_EQ(Ask<double>(vy_Zoom, VY_ZOOM_GET), factors[1]);
    ASSERT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, 2.0), 0);
    // Beyond 16 the call fails and leaves the zoom alone, as the image below still shows a factor
    // of 2.
    EXPECT_NE(Tell(vy_Zoom, VY_ZOOM_SET, 16.5), 0);
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles), 2));
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles), 2));
}

TEST_F(BlockCamera, TellsTheModuleWhatItsControlsMean)
{
    // Each row holds one control, the value that goes in through the C interface, and what the
    // module must then hold. Negative values are kept as one byte, so -8 becomes 256 - 8 = 0xF8,
    // and an angle of 270 becomes 9.
    const struct
    {
        const char* name;
        int32_t (*function)(uint32_t, uint32_t, void*, uint32_t);
        uint32_t set, get;
        int32_t value;
        uint32_t device, address, expected;
    } cases[]{
        {"softer", vy_Sharpness, VY_SHARPNESS_SET, VY_SHARPNESS_GET, -8, kCommands, 0x56, 0xF8},
        {"more colours", vy_Saturation, VY_SATURATION_SET, VY_SATURATION_GET, 32, kCommands, 0x58, 32},
        {"less noise", vy_DeviceFeature, VY_DEVICE_FEATURE_SET_NOISE, VY_DEVICE_FEATURE_GET_NOISE, 1,
         kRegisters, 0x120A, 1},
        {"wide range", vy_DeviceFeature, VY_DEVICE_FEATURE_SET_WIDE_RANGE, VY_DEVICE_FEATURE_GET_WIDE_RANGE,
         1, kCommands, 0x0A, 1},
        {"face angle", vy_FaceDetection, VY_FACE_DETECTION_SET_ANGLE, VY_FACE_DETECTION_GET_ANGLE, 270,
         kRegisters, 0x0F0B, 9},
        {"face marks", vy_FaceDetection, VY_FACE_DETECTION_SET_MARKS, VY_FACE_DETECTION_GET_MARKS, 3,
         kRegisters, 0x0F0A, 3},
        {"line width", vy_FaceDetection, VY_FACE_DETECTION_SET_LINE_WIDTH, VY_FACE_DETECTION_GET_LINE_WIDTH,
         30, kRegisters, 0x0FB8, 0xFF},
    };
    // It runs after all controls were set, so it also shows a setter that disturbs another one,
    // and runs again after the replug to show that all were restored.
    const auto expectAll = [&] {
        for (const auto& [name, function, set, get, value, device, address, expected] : cases) {
            EXPECT_EQ(Ask<int32_t>(function, get), value) << name;
            EXPECT_EQ(camera->Register(device, address), expected) << name;
        }
    };
    for (const auto& [name, function, set, get, value, device, address, expected] : cases) {
        ASSERT_EQ(Tell(function, set, value), 0) << name;
        // 1000 is out of range for every row. The refused call must not alter the value set just
        // before, which expectAll checks later.
        EXPECT_NE(Tell(function, set, 1000), 0) << name;
    }
    expectAll();
    ASSERT_NO_FATAL_FAILURE(Replug());
    expectAll();

    // The text has 18 characters and needs a 19th byte for its end, so a buffer of 18 is refused.
    char stamp[19]{};
    EXPECT_NE(vy_DeviceFeature(handle, 0x8006, stamp, sizeof stamp - 1), 0);
    ASSERT_EQ(vy_DeviceFeature(handle, 0x8006, stamp, sizeof stamp), 0);
    EXPECT_STREQ(stamp, "2A-20151214-093059");
}

TEST_F(BlockCamera, FindsFacesInLiveImages)
{
    // The caller fills in the size of one face and the room for them before it asks.
    VY_FACES list{.face_size = sizeof(VY_FACE), .count = 0, .room = 8, .r = {}, .faces = {}};
    const auto find = [&] { return vy_FaceDetection(handle, VY_FACE_DETECTION_LIST, &list, sizeof list); };
    EXPECT_NE(find(), 0) << "it is off";
    ASSERT_EQ(vy_FaceDetection(handle, VY_FACE_DETECTION_ON, nullptr, 0), 0);
    EXPECT_EQ(Sent(0x81), 0x80u);

    const uint8_t third[]{0x2C, 0x01, 100, 0, 40, 0, 0x94};
    // Entries are 16 bytes apart from 0x0F20 on, so the third one starts at 0x0F40.
    for (uint32_t n = 0; n < sizeof third; ++n)
        camera->SetRegister(kRegisters, 0x0F20 + 2 * 16 + n, third[n]);
    // A count of 200 is cut to 8. The count query gives 8 as well although it gets no list, so the
    // cut does not depend on the room of the list alone.
    for (const auto& [told, found] : {std::pair{5u, 5u}, {200u, 8u}, {0u, 0u}}) {
        camera->SetRegister(kRegisters, 0x0F10, told);
        // Longer than the half second for which an earlier answer is used again. Without the wait
        // the old count would come back, as the step after this loop shows.
        platform::SleepMs(600);
        ASSERT_EQ(find(), 0);
        EXPECT_EQ(list.count, found);
        EXPECT_EQ(Ask<uint32_t>(vy_FaceDetection, VY_FACE_DETECTION_COUNT), found);
    }
    camera->SetRegister(kRegisters, 0x0F10, 3);
    ASSERT_EQ(find(), 0);
    EXPECT_EQ(list.count, 0u) << "it is asked at most twice a second";
    platform::SleepMs(600);
    ASSERT_EQ(find(), 0);
    // Index 2 is filled only since the module now tells of three faces.
    const VY_FACE& face = list.faces[2];
    EXPECT_EQ(face.x, 300);
    EXPECT_EQ(face.y, 100);
    EXPECT_EQ(face.height, 40);
    EXPECT_EQ(face.angle, 270);
    EXPECT_EQ(face.attribute, 5u);
    EXPECT_GT(face.time[0], 2000);
    ASSERT_EQ(Trigger(VY_TRIGGER_SOFTWARE), 0);
    EXPECT_NE(find(), 0) << "not before stills";
}

// ---- The lens

TEST_F(BlockCamera, FindsTheSharpestPosition)
{
    // Otherwise the lens would follow the scene by itself, and the single run would have nothing
    // left to prove.
    ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    for (const double sharpest : {0.15, 0.6, 0.9}) {
        SCOPED_TRACE(sharpest);
        camera->SharpestAt(sharpest);
        // Registered before the run starts, so that its end cannot be missed.
        RegisteredEvent done(handle, VY_EV_FOCUS_DONE);
        ASSERT_EQ(TellFocus(VY_FOCUS_ONCE), 0);
        ASSERT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, 1.0), 0) << "which waits for its end";
        EXPECT_EQ(done.Take(kPatienceMs), 1u);
        EXPECT_EQ(Focus(VY_FOCUS_ONCE_STATE), 2u);
        EXPECT_EQ(Focus(VY_FOCUS_GET_AUTO), 0u);
        EXPECT_NEAR(camera->LensPosition(), sharpest, 0.01);
        // Positions 1 to 120 cover the way of the lens from 0 to 1. At 0.6 it stands near 0.6 *
        // 119 + 1 = 72.4.
        EXPECT_NEAR((Focus(VY_FOCUS_GET) - 1) / 119.0, sharpest, 0.01);
    }
}

TEST_F(BlockCamera, KeepsTheImageSharp)
{
    ASSERT_EQ(Focus(VY_FOCUS_GET_AUTO), 1u);
    for (const double sharpest : {0.3, 0.8}) {
        camera->SharpestAt(sharpest);
        Take(sim::Tiles);
        EXPECT_NEAR(camera->LensPosition(), sharpest, 0.01);
    }
    // By hand it goes where it is told, and stays there.
    for (const uint32_t position : {60u, 120u, 1u}) {
        // The sharpest place is still 0.8, near position 96. If setting a position left the
        // automatic on, the next image would draw the lens there.
        ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET, position), 0);
        Take(sim::Tiles);
        EXPECT_NEAR(camera->LensPosition() * 119 + 1, position, 1e-6);
        EXPECT_EQ(Focus(VY_FOCUS_GET), position);
    }
    EXPECT_NE(Tell(vy_Focus, VY_FOCUS_SET, 121u), 0);
    // The steps build on each other and on position 1 from the loop above: 1 + 10 = 11, then 11 -
    // 20 is held at 1, then 1 + 63 = 64.
    for (const auto& [way, reached] : {std::pair{10, 11u}, {-20, 1u}, {63, 64u}}) {
        ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_STEP, way), 0);
        EXPECT_EQ(Focus(VY_FOCUS_GET), reached);
    }
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(Focus(VY_FOCUS_GET), 64u);
    EXPECT_NEAR(camera->LensPosition() * 119 + 1, 64, 1e-6);
}

// The lens moves by steps, so the module must not get any twice.
TEST_F(BlockCamera, MovesItsLensOnceWhenAnAnswerGetsLost)
{
    constexpr uint32_t kFrom = 20;
    constexpr int kStep = 10;
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET, kFrom), 0);
    // One undisturbed step is counted first. The loop then loses the answer to each of its
    // requests in turn.
    camera->ForgetRequests();
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_STEP, kStep), 0);
    const size_t requests = camera->Requests().size();
    for (uint32_t n = 1; n <= requests; ++n) {
        SCOPED_TRACE(n);
        // Each round starts from 20 again, since the round before may have moved the lens or not.
        ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET, kFrom), 0);
        camera->LoseAnswer(n);
        const bool isTold = Tell(vy_Focus, VY_FOCUS_STEP, kStep) != 0;
        // Losses end here, so that they cannot reach the call that sets the lens back.
        camera->LoseAnswer(0);
        const long position = std::lround(camera->LensPosition() * 119 + 1);
        // An error may leave the lens anywhere, but success must mean 30. Success at 40 would be a
        // step sent twice.
        EXPECT_TRUE(isTold || position == kFrom + kStep) << position;
    }
}

TEST_F(BlockCamera, LoadsItsFocusWindow)
{
    ExpectItsFocusWindowToComeBackFromAFile();
    ASSERT_EQ(Trigger(VY_TRIGGER_SOFTWARE), 0);
    // The window from the file takes effect with stills: 50 - 115 = -65, which is 191 as a byte.
    EXPECT_EQ(Register(0x0115), uint8_t(50 - 0x73));
}

TEST_F(BlockCamera, MeasuresSharpnessOfStillsInAWindow)
{
    const VY_RECT window{50, 20, 27, 27};
    EXPECT_NE(Tell(vy_Focus, VY_FOCUS_SET_WINDOW, window), 0) << "not switched on";
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_WINDOW_ON, 1u), 0);
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_WINDOW, window), 0);
    EXPECT_EQ(Register(0x010C), 1u) << "live images use the centre";
    ASSERT_EQ(Trigger(VY_TRIGGER_SOFTWARE), 0);
    // Now the window itself counts, and its place is sent as a signed distance in one byte.
    // Mirroring the image changes the horizontal distance to 87 - 50 = 37, while the vertical one
    // is still taken from 20.
    EXPECT_EQ(Register(0x010C), 0u);
    EXPECT_EQ(Register(0x0115), uint8_t(50 - 0x73));
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    EXPECT_EQ(Register(0x0115), uint8_t(0x57 - 50));
    EXPECT_EQ(Register(0x0116), uint8_t(20 - 0x4A));
    EXPECT_NE(Tell(vy_Focus, VY_FOCUS_SET_PRESET, 3u), 0);
    // Preset 0 brings back the centre even for stills, whereas an unknown preset is refused.
    ASSERT_EQ(Tell(vy_Focus, VY_FOCUS_SET_PRESET, 0u), 0);
    EXPECT_EQ(Register(0x010C), 1u);
}

TEST_F(BlockCamera, GivesUpAFocusRunThatDoesNotEnd)
{
    ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    camera->SetRegister(kRegisters, kReportState, 1); // it still runs
    camera->SetRegister(kRegisters, kReportCode, 0xF6);
    RegisteredEvent done(handle, VY_EV_FOCUS_DONE);
    ASSERT_EQ(TellFocus(VY_FOCUS_ONCE), 0);
    // Giving up still raises the event once, so nobody waits forever. Only the state tells the
    // difference: 8 here, 2 after a run that succeeded.
    EXPECT_EQ(done.Take(kPatienceMs), 1u);
    EXPECT_EQ(Focus(VY_FOCUS_ONCE_STATE), 8u);
}

// ---- Faults

TEST_F(BlockCamera, AnswersWhenTheModuleDoesNot)
{
    camera->SetRegister(kRegisters, kReportCode, 0);
    EXPECT_EQ(Tell(vy_Zoom, VY_ZOOM_SET, 2.0), VY_ERROR_TIMEOUT);
    // A zoom that the module did not confirm must not be reported as reached.
    EXPECT_EQ(Ask<double>(vy_Zoom, VY_ZOOM_GET), 1);
    Close();
    uint32_t opened = 0;
    EXPECT_NE(vy_InitCamera(&opened, 0), 0);
}

TEST_F(BlockCamera, LeavesNoThreadBehind)
{
    ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    // Counted with the camera open and its automatic off, the same state in which each round below
    // ends.
    const size_t threads = CountThreads();
    for (int n = 0; n < 3; ++n) {
        camera->SetRegister(kRegisters, kReportCode, 0); // a run without an end
        ASSERT_EQ(TellFocus(VY_FOCUS_ONCE), 0);
        // The run is still going when the camera is closed, so closing has to end whatever waits
        // for it.
        Close();
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 541}));
        ASSERT_EQ(TellFocus(VY_FOCUS_AUTO_OFF), 0);
    }
    // Threads may take a moment to disappear after the close, so the count is repeated until it
    // fits.
    EXPECT_TRUE(Eventually([&] { return CountThreads() <= threads; }));
}

TEST_F(BlockCamera, GivesAnErrorOrImagesWhateverFails)
{
    // The first function makes the change under test, and the second one takes it back.
    ExpectChangeToFailCleanly([&] { return Use(kVga); }, [&] { return Use(kHd); });
    ExpectChangeToFailCleanly([&] { return Trigger(VY_TRIGGER_SOFTWARE); },
                              [&] { return Trigger(VY_TRIGGER_OFF); }, 2);
    ExpectChangeToFailCleanly([&] { return Tell(vy_Zoom, VY_ZOOM_SET, 2.0); },
                              [&] { return Tell(vy_Zoom, VY_ZOOM_SET, 1.0); });
    ExpectOpenToFailCleanly(7, false);
}

}
