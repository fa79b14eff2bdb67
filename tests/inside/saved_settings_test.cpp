// What a camera does again once it has loaded the file that it was saved to, seen in its images.
#include "tests/eventually.h"
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

#include <array>
#include <cmath>
#include <regex>

namespace {

constexpr uint16_t kEv76c560 = 80, kEv76c570 = 110, kMt9v022 = 18, kMt9p111 = 523, kOv5640 = 119,
                   kPython500 = 554, kPython500Color = 555;

// Most tests take the same way: change a setting, measure what it does in an image or a register,
// save, reset, load, and measure again. Looking at the camera and not just at the library's
// answers shows whether a loaded value has really reached the sensor.
class SavedSettings : public SimulatedCameraTest
{
protected:
    // Opens a new camera, so that rounds of a loop don't inherit settings from each other. Its
    // ASSERT ends just this helper, which is why callers wrap it in ASSERT_NO_FATAL_FAILURE.
    void Start(uint16_t sensorId) { ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId})); }

    void Save() { ASSERT_EQ(vy_SaveParameters(handle, File().c_str()), 0); }
    void Load() { ASSERT_EQ(vy_LoadParameters(handle, File().c_str()), 0); }
    // The reset in between makes the file the source of what is found afterwards; without it a
    // setting that was never saved would seem to be held. Tests that call Load() alone want to see
    // what it does to settings that are still there.
    void SaveResetAndLoad()
    {
        Save();
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        Load();
    }
    // One name for the whole test: each Save() replaces the file before, so a test that needs an
    // earlier one has to copy its text first.
    std::string File() const { return settings.Path() / "set.ini"; }

    // The value isn't just a switch: the same call sets quantities such as a speed of 100 or a
    // limit of 50.
    void SwitchAuto(int32_t command, double on)
    {
        ASSERT_EQ(vy_SetAutoParameter(handle, command, &on, nullptr), 0);
    }

    const SettingsFolder settings;
};

TEST_F(SavedSettings, HoldKneePoints)
{
    // A file rounds the level that the first one tells down, and the second one's up.
    constexpr std::pair<uint16_t, double> cases[]{{kMt9v022, 60}, {kMt9v022, 58}, {kPython500, 60}};
    for (const auto& [sensorId, level] : cases) {
        SCOPED_TRACE(sensorId);
        SCOPED_TRACE(level);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        UseSmallArea();
        // At 10 frames a second a frame has 100 ms, which leaves room for the 60 ms of exposure
        // that follow. So the rate has to be set first.
        ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 60.0), 0);
        const VY_KNEEPOINTS knees{1, 0, {{90, level}}};
        ASSERT_EQ(vy_SetHdrKneepoints(handle, &knees, sizeof knees), 0);
        const double plain = Brightness(200);
        ASSERT_EQ(vy_EnableHdr(handle, 1), 0);
        const double held = Brightness(200);
        // The knee point must darken the image by more than 20, or the last comparison, which
        // allows 1, could not tell whether it was loaded.
        ASSERT_LT(held, plain - 20);
        ASSERT_NO_FATAL_FAILURE(SaveResetAndLoad());
        EXPECT_NEAR(Brightness(200), held, 1);
    }
}

// They are switched on in a raw mode, and stay on in others.
TEST_F(SavedSettings, HoldKneePointsInAConvertedColorMode)
{
    ASSERT_NO_FATAL_FAILURE(Start(kPython500Color));
    UseSmallArea();
    ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0);
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 60.0), 0);
    ASSERT_EQ(vy_SetHardwareGain(handle, 50, VY_KEEP, VY_KEEP, VY_KEEP), 0);
    const VY_KNEEPOINTS knees{1, 0, {{90, 60}}};
    ASSERT_EQ(vy_SetHdrKneepoints(handle, &knees, sizeof knees), 0);
    // Takes its image in a raw mode, so the mean isn't changed by the conversion or the white
    // balance. Hence the converted mode is set after the two measurements.
    const auto brightness = [&] { return Take(sim::Wall(200, 200, 200), VY_CM_SENSOR_RAW8).Mean(); };
    const double plain = brightness();
    ASSERT_EQ(vy_EnableHdr(handle, 1), 0);
    const double held = brightness();
    ASSERT_LT(held, plain - 20);
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGR12_UNPACKED), 0);
    SwitchAuto(VY_AUTO_SET_WB, 1);
    ASSERT_NO_FATAL_FAILURE(SaveResetAndLoad());
    // Asked before brightness() is called again, since that one works in the raw mode.
    EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), VY_CM_BGR12_UNPACKED);
    double isBalanced = 0;
    EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_WB, &isBalanced, nullptr), 0);
    EXPECT_EQ(isBalanced, 1);
    EXPECT_NEAR(brightness(), held, 1);
}

// Line scan and knee points come after the times in a file, and change them.
TEST_F(SavedSettings, HoldTheTimesOfSpecialReadouts)
{
    // The way into each readout is a function, because each sensor needs other calls. The area is
    // set after it, and the times are noted last, when all that changes them is done.
    const struct
    {
        uint16_t sensorId;
        VY_RECT area;
        std::function<int32_t()> begin;
    } cases[]{
        {80,
         {0, 0, 1280, 1024},
         [&] { return Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_LINE_SCAN, VY_FEATURE_LINE_SCAN); }},
        {kPython500, {680, 268, 120, 2}, [&] { return vy_EnableHdr(handle, 1); }},
        {560,
         {0, 0, 256, 256},
         [&] {
             // Gives the first code that isn't 0, so the rate is set just when long exposures were
             // accepted.
             const int32_t code = Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1);
             return code ? code : Tell(vy_Exposure, VY_EXPOSURE_SET_LONG_RATE, 4.0);
         }},
    };
    for (const auto& [sensorId, area, begin] : cases) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        ASSERT_EQ(begin(), 0);
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, area), 0);
        const auto exposure = [&] { return Ask<double>(vy_Exposure, VY_EXPOSURE_GET); };
        const double before = exposure(), period = camera->Programmed()->periodMs;
        // The second round saves what the first one loaded. A small error of rounding could pass
        // once, but one that grows with each file would add up.
        for (int loads = 0; loads < 2; ++loads) {
            ASSERT_NO_FATAL_FAILURE(SaveResetAndLoad());
            EXPECT_NEAR(exposure(), before, before * 0.001);
            // Allows 0.05 ms at a period of 100 ms, ten times less than a frame rate rounded to
            // half a percent would need.
            EXPECT_NEAR(camera->Programmed()->periodMs, period, period * 0.0005);
        }
    }
}

// Of this sensor they keep the rate that there was when they were switched on.
TEST_F(SavedSettings, HoldTheRateOfLongExposuresWithoutALimit)
{
    constexpr double kPeriodMs = 240;
    for (const bool gigE : {false, true}) {
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = kEv76c570}, gigE));
        // 1000 / 240 is about 4.17 frames a second. It's set before long exposures are switched
        // on, as their rate is the one from that moment.
        ASSERT_EQ(vy_SetFrameRate(handle, 1000 / kPeriodMs, nullptr), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 40.0), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1), 0);
        // Three ways on which the settings come back: a file, the camera's own memory and the
        // cable. Nothing is set again between them, so each begins with what the one before has
        // restored.
        const std::pair<const char*, std::function<void()>> ways[]{
            {"file", [&] { SaveResetAndLoad(); }},
            {"camera",
             [&] {
                 ASSERT_EQ(vy_SaveParameters(handle, "/cam/set1"), 0);
                 ASSERT_EQ(vy_ResetToDefault(handle), 0);
                 ASSERT_EQ(vy_LoadParameters(handle, "/cam/set1"), 0);
             }},
            {"cable", [&] { Replug(); }},
        };
        for (const auto& [name, comeBack] : ways) {
            SCOPED_TRACE(name);
            ASSERT_NO_FATAL_FAILURE(comeBack());
            EXPECT_NEAR(camera->Programmed()->periodMs, kPeriodMs, 1);
            EXPECT_NEAR(camera->Programmed()->exposureMs, 40, 0.1);
            EXPECT_EQ(Ask(vy_Exposure, VY_EXPOSURE_GET_LONG), 1u);
        }
    }
}

// The limit of their rate ends with the next file, also with one that leaves what it doesn't name.
TEST_F(SavedSettings, OfSlowLongExposuresDontSlowLaterOnes)
{
    ASSERT_NO_FATAL_FAILURE(Start(560));
    UseSmallArea();
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1), 0);
    // The period of long exposures without a limit, to which the last step has to return.
    const double period = camera->Programmed()->periodMs;
    ASSERT_NO_FATAL_FAILURE(Save());
    // Copies the text now, since SaveResetAndLoad writes set.ini again below. The section that is
    // added makes the loading keep what the file doesn't name.
    settings.Write("fast.ini",
                   settings.Read("set.ini") + "\n[Ini File Settings]\nSettings replacement method=1\n");
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG_RATE, 4.0), 0);
    ASSERT_NO_FATAL_FAILURE(SaveResetAndLoad());
    // A limit of 4 frames a second gives 1000 / 4 = 250 ms. It shows that the limit is at work
    // before the other file has to end it.
    ASSERT_NEAR(camera->Programmed()->periodMs, 250, 1);
    // There is no reset before this, so the limit is still there and loading itself has to take it
    // away.
    ASSERT_EQ(vy_LoadParameters(handle, (settings.Path() / "fast.ini").c_str()), 0);
    EXPECT_NEAR(camera->Programmed()->periodMs, period, period * 0.0005);
}

TEST_F(SavedSettings, HoldAnAreaThatOnlyRawModesAllow)
{
    // The first case stays in the raw mode and serves as a comparison; the others switch to a
    // converted one, in which the area is to survive.
    constexpr std::pair<uint16_t, int32_t> cases[]{{577, VY_CM_SENSOR_RAW8},
                                                   {577, VY_CM_BGR8_PACKED},
                                                   {559, VY_CM_BGR8_PACKED},
                                                   {105, VY_CM_BGR8_PACKED}};
    for (const auto& [sensorId, laterMode] : cases) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
        // The two rows are set while the raw mode is on, and the later mode comes after them.
        // Loading has to find a way to both, whatever order the file has.
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{128, 64, 256, 2}), 0);
        ASSERT_EQ(vy_SetColorMode(handle, laterMode), 0);
        ASSERT_NO_FATAL_FAILURE(SaveResetAndLoad());
        EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), laterMode);
        EXPECT_EQ(Area().height, 2);
        // With a tolerance of 0 the tiles must match exactly, so an area that has the right size
        // but moved would be noticed.
        EXPECT_TRUE(
            ShowsTiles(Take(sim::Tiles, VY_CM_SENSOR_RAW8), {.left = 128, .top = 64, .tolerance = 0}));
    }
}

// There is no place for them in a file; one area of their size would show something else.
TEST_F(SavedSettings, ShowTheWholeSensorInPlaceOfSeveralAreas)
{
    ASSERT_NO_FATAL_FAILURE(Start(kPython500));
    const VY_RECT whole = Area();
    uint32_t count = Ask<uint32_t>(vy_AOI, VY_AOI_MULTI_COUNT);
    // The vector begins with zeros, so the areas after the first two don't carry the flag of a
    // used one. The list that is passed just points into it, so it must live until the call is
    // over.
    std::vector<VY_AOI_AREA> areas(count);
    areas[0] = {64, 32, 96, 48, VY_AOI_AREA_USED};
    areas[1] = {320, 32, 96, 48, VY_AOI_AREA_USED};
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_MULTI, VY_AOI_LIST{count, areas.data()}), 0);
    // Two areas of 96 columns side by side make an image of 2 x 96 = 192, which proves that they
    // were on before the file was written.
    ASSERT_EQ(Area().width, 192);
    ASSERT_NO_FATAL_FAILURE(SaveResetAndLoad());
    EXPECT_EQ(Area().width, whole.width);
    EXPECT_EQ(Area().height, whole.height);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
}

TEST_F(SavedSettings, HoldTheBrightnessThatTheSensorAimsAt)
{
    for (const uint16_t sensorId : {kMt9v022, kMt9p111, kOv5640}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        double on = 1;
        // A sensor that refuses to control both gets its exposure alone controlled; a sensor that
        // refuses this too fails the test.
        if (vy_SetAutoParameter(handle, VY_AUTO_SET_SENSOR_BOTH, &on, nullptr) != 0)
            ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_SENSOR_EXPOSURE, &on, nullptr), 0);
        // Five images are thrown away so that the sensor's control can settle, and the sixth
        // counts. The same course before and after makes the two results comparable.
        const auto settled = [&] {
            for (int settles = 0; settles < 5; ++settles)
                Brightness(120); // no limit of the exposure matters
            return Brightness(120);
        };
        const double before = settled();
        ASSERT_NO_FATAL_FAILURE(SaveResetAndLoad());
        EXPECT_NEAR(settled(), before, 3);
    }
}

TEST_F(SavedSettings, SwitchTheSensorsOwnControlOnAndOff)
{
    constexpr uint32_t kBus = 0x48, kControls = 0xAF;
    ASSERT_NO_FATAL_FAILURE(Start(kMt9v022));
    const auto controls = [&] { return camera->Register(kBus, kControls); };
    const auto exposure = [&] { return Ask<double>(vy_Exposure, VY_EXPOSURE_GET); };
    ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 5.0), 0);
    // Read back and not taken as 5, since the sensor may be able to set just something near it.
    const double byHand = exposure();
    Save();
    // Now the control runs in a dark scene and lengthens the exposure to more than twice that by
    // hand, about 10 ms. So there is something for the file to undo.
    SwitchAuto(VY_AUTO_SET_SENSOR_BOTH, 1);
    for (int settles = 0; settles < 3; ++settles)
        Brightness(40);
    ASSERT_GT(exposure(), byHand * 2);
    // Loaded without a reset, while the control still runs: the file, saved without it, has to
    // switch it off and bring back the exposure by hand.
    Load();
    EXPECT_EQ(controls(), 0u);
    EXPECT_NEAR(exposure(), byHand, 0.05);

    // The other direction: saved while the control is on, it must be on again after a reset and
    // loading, and the register shows 3.
    SwitchAuto(VY_AUTO_SET_SENSOR_BOTH, 1);
    SaveResetAndLoad();
    EXPECT_EQ(controls(), 3u);
    SwitchAuto(VY_AUTO_SET_SENSOR_BOTH, 0);
    EXPECT_EQ(controls(), 0u);
}

TEST_F(SavedSettings, EndTheFramesThatTheSensorHasMadeLonger)
{
    ASSERT_NO_FATAL_FAILURE(Start(kMt9v022));
    // Whole milliseconds let the pairs be compared with ==, since an exact match of the computed
    // times doesn't matter here.
    const auto state = [&] {
        const auto now = camera->Programmed();
        return std::pair(std::round(now->periodMs), std::round(now->exposureMs));
    };
    const auto usual = state();
    Save();
    // Loading and resetting are tried in turn on the same camera. Each must end the long frames,
    // so the second round also starts from the usual state.
    const std::function<void()> ways[]{[&] { Load(); }, [&] { ASSERT_EQ(vy_ResetToDefault(handle), 0); }};
    for (const auto& goBack : ways) {
        SwitchAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 1);
        SwitchAuto(VY_AUTO_SET_SENSOR_RATE, 1);
        // A few dark images make the sensor lengthen its frames. The check below wants more than a
        // fifth: from 16 ms to over 19.2 ms.
        for (int settles = 0; settles < 3; ++settles)
            Brightness(20);
        ASSERT_GT(state().first, usual.first * 1.2);
        goBack();
        EXPECT_EQ(state(), usual);
    }
}

// A limit beyond the frame rate is possible only while the sensor makes frames longer.
TEST_F(SavedSettings, HoldTheLongestExposureThatTheSensorMayChoose)
{
    constexpr uint32_t kBus = 0x48, kLongestRows = 0xBD;
    ASSERT_NO_FATAL_FAILURE(Start(kMt9v022));
    SwitchAuto(VY_AUTO_SET_SENSOR_BOTH, 1);
    // Has to come before the limit, and the return and the file have to keep this order too.
    SwitchAuto(VY_AUTO_SET_SENSOR_RATE, 1);
    const uint32_t unlimited = camera->Register(kBus, kLongestRows);
    SwitchAuto(VY_AUTO_SET_EXPOSURE_MAX, 50);
    const uint32_t limit = camera->Register(kBus, kLongestRows);
    // The register must have changed by the limit, or the comparisons below would hold even if it
    // was lost.
    ASSERT_LT(limit, unlimited);
    ASSERT_NO_FATAL_FAILURE(Replug());
    EXPECT_EQ(camera->Register(kBus, kLongestRows), limit);
    ASSERT_NO_FATAL_FAILURE(SaveResetAndLoad());
    EXPECT_EQ(camera->Register(kBus, kLongestRows), limit);
}

TEST_F(SavedSettings, HoldHowManyImagesTheSensorLeavesOut)
{
    constexpr uint32_t kBus = 0x48, kSkipped = 0xA6, kWanted = 3;
    ASSERT_NO_FATAL_FAILURE(Start(kMt9v022));
    // The sensor must not begin with the wanted number, or finding it at the end would say nothing
    // about the file.
    ASSERT_NE(camera->Register(kBus, kSkipped), kWanted);
    SwitchAuto(VY_AUTO_SET_SENSOR_BOTH, 1);
    SwitchAuto(VY_AUTO_SET_SKIP, kWanted);
    SaveResetAndLoad();
    EXPECT_EQ(camera->Register(kBus, kSkipped), kWanted);
}

// They work with other values, for which a file has but one place.
TEST_F(SavedSettings, LeaveTheSensorsOwnControlAsItWas)
{
    constexpr uint32_t kBus = 0x48;
    ASSERT_NO_FATAL_FAILURE(Start(kMt9v022));
    // Registers of the sensor's own control, read before and after so that no value has to be
    // known here. It's enough that they are the same.
    const auto values = [&] {
        std::vector<uint32_t> registers;
        for (const uint32_t address : {0xA5, 0xA6, 0xA8, 0x36, 0xBD})
            registers.push_back(camera->Register(kBus, address));
        return registers;
    };
    const auto reference = [&] {
        double value = 0;
        EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_REFERENCE, &value, nullptr), 0);
        return value;
    };
    const auto fresh = values();
    const double ofLibrary = reference();
    // Saved once while the sensor's control is off and once while it's on. In both cases loading
    // must not write into these registers what belongs to the library's control.
    for (const bool runs : {false, true}) {
        SCOPED_TRACE(runs);
        SwitchAuto(VY_AUTO_SET_SENSOR_BOTH, runs);
        SaveResetAndLoad();
        EXPECT_EQ(values(), fresh);
        // Switched off before the question, as the library's own reference is wanted and not the
        // one of the running control.
        SwitchAuto(VY_AUTO_SET_SENSOR_BOTH, 0);
        EXPECT_EQ(reference(), ofLibrary);
    }
    // Sets the very value that is there already, so the number can't make a difference: just the
    // fact that it was set does. Then the file has to hold it even though the sensor's control was
    // on when it was saved.
    double wanted = ofLibrary;
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_REFERENCE, &wanted, nullptr), 0);
    SwitchAuto(VY_AUTO_SET_SENSOR_EXPOSURE, 1);
    SaveResetAndLoad();
    EXPECT_EQ(reference(), wanted) << "somebody has set it";
}

TEST_F(SavedSettings, HoldTheDepthOfTheSensorInEachColorMode)
{
    constexpr uint32_t kTwelveBits = 4, kDataFormat = 0x0112;
    for (const int32_t mode : {VY_CM_SENSOR_RAW12, VY_CM_MONO8}) {
        SCOPED_TRACE(mode);
        ASSERT_NO_FATAL_FAILURE(Start(547));
        UseSmallArea();
        // The depth is set after the color mode, so that it's the last word on what the sensor
        // delivers.
        ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
        ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_BIT_DEPTH, kTwelveBits), 0);
        Save();
        // Closes and opens the same camera in place of a reset, so the file meets a sensor that
        // has been started anew.
        Close();
        Open(*camera);
        Load();
        // Both bytes are 0x0C, which is 12, the wanted number of bits.
        EXPECT_EQ(camera->Register(0x37, kDataFormat), 0x0C0Cu);
    }
}

TEST_F(SavedSettings, LeaveTheShutterModeForWhichTheyHaveNoPlace)
{
    ASSERT_NO_FATAL_FAILURE(Start(566));
    Save();
    // Changed after saving. A file that says nothing of the mode must leave the later one, so
    // there is no reset here, which would hide it.
    ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_SHUTTER_MODE, 1u), 0);
    Load();
    EXPECT_EQ(Ask<uint32_t>(vy_DeviceFeature, VY_DEVICE_FEATURE_GET_SHUTTER_MODE), 1u);
}

TEST_F(SavedSettings, ShowTheSameImageWhicheverRequestGetsLost)
{
    constexpr uint32_t kStep = 9;
    const struct
    {
        uint16_t sensorId;
        int32_t binning;
        View view;
    } cases[]{{98, 0, {.upDown = true}}, {565, VY_BINNING_Y2, {.factorY = 2}}};
    for (const auto& [sensorId, binning, view] : cases) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        ASSERT_EQ(vy_SetBinning(handle, binning), 0);
        ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, view.upDown, 0), 0);
        ASSERT_TRUE(ShowsTiles(Take(sim::Tiles), view));
        Save();
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        const auto load = [&] { return vy_LoadParameters(handle, File().c_str()); };
        // A loading that reports a failure may leave any image, but one that reports success must
        // show the right one. The reset then gives the next round the same start, without the
        // mirror or binning that this one may have set.
        const auto check = [&](int32_t result) {
            if (result == 0)
                EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), view));
            EXPECT_EQ(vy_ResetToDefault(handle), 0);
        };
        ForEachFailingRequest(load, check, kStep);
    }
}

TEST_F(SavedSettings, AreInTheFileWhicheverRequestGetsLost)
{
    for (const uint16_t sensorId : {kMt9v022, kOv5640, kPython500}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        const auto save = [&] { return vy_SaveParameters(handle, File().c_str()); };
        // A file that was written undisturbed is the measure for all later ones.
        ASSERT_EQ(save(), 0);
        const std::string saved = settings.Read("set.ini");
        const auto check = [&](int32_t result) {
            // Saving may fail when a request gets lost, but it must not report success with
            // another text, such as one that has a default in place of an answer that didn't come.
            if (result == 0)
                EXPECT_EQ(settings.Read("set.ini"), saved);
        };
        ForEachFailingRequest(save, check);
    }
}

TEST_F(SavedSettings, AreThereOrLoadingFailsWhicheverRequestGetsLost)
{
    constexpr uint32_t kStep = 3;
    constexpr int32_t kTrigger = VY_TRIGGER_SOFTWARE;
    // The type is spelled out for 45 because all members of the list must have the same one; a
    // plain 45 would be an int.
    for (const uint16_t sensorId : {uint16_t{45}, kPython500}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        ASSERT_EQ(Tell(vy_Blacklevel, VY_BLACKLEVEL_SET, 200u), 0);
        ASSERT_EQ(vy_SetExternalTrigger(handle, kTrigger), 0);
        Save();
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        const auto check = [&](int32_t result) {
            if (result == 0) {
                EXPECT_EQ(Ask(vy_Blacklevel, VY_BLACKLEVEL_GET), 200u);
                // The flag that allows live images is masked out, as it may come along with the
                // trigger and isn't part of what was saved here.
                EXPECT_EQ(vy_SetExternalTrigger(handle, VY_GET_TRIGGER) & ~VY_TRIGGER_ALLOW_LIVE, kTrigger);
            }
            EXPECT_EQ(vy_ResetToDefault(handle), 0);
        };
        ForEachFailingRequest([&] { return vy_LoadParameters(handle, File().c_str()); }, check, kStep);
    }
}

// Modules of this kind answer a lost request like any failure. All settings together take hundreds of them:
// only some of these get lost here, but each of the mirror's own.
TEST_F(SavedSettings, MirrorAModuleWhicheverRequestGetsLost)
{
    constexpr uint32_t kStep = 15;
    ASSERT_NO_FATAL_FAILURE(Start(kMt9p111));
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
    Save();
    // Names the mirror and nothing else, so that loading takes few requests and each of them can
    // get lost in turn. RopEffect=8 has to give VY_MIRROR_UP_DOWN, as the check shows.
    settings.Write("mirror.ini", "[Sensor]\nSensor=#\n[Ini File Settings]\nSettings replacement method=1\n"
                                 "[Processing]\nRopEffect=8\n");
    const std::string mirrorAlone = settings.Path() / "mirror.ini";
    const auto unmirror = [&] { EXPECT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 0, 0), 0); };
    const auto check = [&](int32_t result) {
        if (result == 0)
            EXPECT_EQ(vy_SetRopEffect(handle, VY_GET_MIRROR, 0, 0), VY_MIRROR_UP_DOWN);
        unmirror();
    };
    // The module is still mirrored from saving. Without this the first round would find the mirror
    // on even if loading did nothing; later rounds get the same start from the check.
    unmirror();
    ForEachFailingRequest([&] { return vy_LoadParameters(handle, mirrorAlone.c_str()); }, check);
    ForEachFailingRequest([&] { return vy_LoadParameters(handle, File().c_str()); }, check, kStep);
}

TEST_F(SavedSettings, HoldDeviceFeaturesOrLoadingFailsWhicheverRequestGetsLost)
{
    constexpr uint32_t kNegative = 3, kStep = 2;
    ASSERT_NO_FATAL_FAILURE(Start(kOv5640));
    ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_EFFECT, kNegative), 0);
    Save();
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    const auto check = [&](int32_t result) {
        if (result == 0)
            EXPECT_EQ(Ask(vy_DeviceFeature, VY_DEVICE_FEATURE_GET_EFFECT), kNegative);
        EXPECT_EQ(vy_ResetToDefault(handle), 0);
    };
    ForEachFailingRequest([&] { return vy_LoadParameters(handle, File().c_str()); }, check, kStep);
}

TEST_F(SavedSettings, LeaveOutWhatNoCameraTakes)
{
    ASSERT_NO_FATAL_FAILURE(Start(551));
    UseSmallArea();
    const std::string file = settings.Path() / "wrong.ini";
    // The files built on this name a single value, and the replacement method keeps everything
    // else as it is, so the brightness can change by that one value alone.
    const std::string start = "[Sensor]\nSensor=#\n[Ini File Settings]\nSettings replacement method=1\n";
    const double plain = Brightness();
    for (const char* wrong :
         {"[Parameters]\nGamma=0", "[Parameters]\nGamma=-1", "[Parameters]\nGamma=1e300",
          "[Parameters]\nBlacklevel Offset=70000", "[Gain]\nMaster=300", "[Gain]\nGreen=-1"}) {
        SCOPED_TRACE(wrong);
        settings.Write("wrong.ini", start + wrong + "\n");
        // A value out of range doesn't make the loading fail; it's passed over. The brightness
        // then shows that it wasn't cut to the nearest limit either: a gain of 300 would make the
        // image brighter.
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_NEAR(Brightness(), plain, 1);
    }
}

// Without one the file holds the longest exposure that there was, which knee points and the like change.
TEST_F(SavedSettings, LeaveTheAutomaticExposureWithoutALimit)
{
    // Each function switches something on or off that changes the longest possible exposure. It's
    // on while the file is written and off when the automatic exposure is tried.
    const std::pair<uint16_t, std::function<int32_t(bool)>> cases[]{
        {kPython500, [&](bool on) { return vy_EnableHdr(handle, on); }},
        {kEv76c560,
         [&](bool on) {
             return Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_LINE_SCAN, on ? VY_FEATURE_LINE_SCAN : 0);
         }},
        {kMt9v022,
         [&](bool on) {
             double word = on;
             return vy_SetAutoParameter(handle, VY_AUTO_SET_SENSOR_RATE, &word, nullptr);
         }},
    };
    for (const auto& [sensorId, change] : cases) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        // Frames of 1000 / 20 = 50 ms bound the exposure while the file is written. Later the rate
        // is 5, which gives 200 ms, so an exposure above 150 ms is reached just if the file has
        // left no limit of about 50 ms behind.
        ASSERT_EQ(vy_SetFrameRate(handle, 20, nullptr), 0);
        ASSERT_EQ(change(true), 0);
        ASSERT_NO_FATAL_FAILURE(SaveResetAndLoad());
        ASSERT_EQ(change(false), 0);
        ASSERT_EQ(vy_SetFrameRate(handle, 5, nullptr), 0);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 10.0), 0);
        SwitchAuto(VY_AUTO_SET_SPEED, 100);
        SwitchAuto(VY_AUTO_SET_EXPOSURE, 1);
        Prepare();
        // An almost black scene drives the automatic exposure up from 10 ms as far as it may go.
        Show(sim::Wall(1, 1, 1));
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        EXPECT_TRUE(Eventually([&] { return camera->Programmed()->exposureMs > 150; }));
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    }
}

TEST_F(SavedSettings, HoldTheAreaInWhichWhitePixelsCount)
{
    for (const uint16_t sensorId : {kEv76c560, kEv76c570}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        const VY_RECT image = UseSmallArea(), part{image.x, image.y, 16, 16};
        std::vector<sim::Pixel> white; // all of the part, little of the image
        // Fills the part row by row: with a width of 16, pixel 17 lies at column 17 % 16 = 1 and
        // row 17 / 16 = 1, counted from its corner.
        for (int pixel = 0; pixel < part.width * part.height; ++pixel)
            white.push_back({part.x + pixel % part.width, part.y + pixel / part.width});
        camera->HotPixels(white);
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 5.0), 0);
        const VY_PEAK_WHITE configuration{
            .version = 1, .area = part, .tolerance = 1, .target = 20, .channel = 7};
        ASSERT_EQ(Tell(vy_AutoParameter, VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG, configuration), 0);
        ASSERT_EQ(Tell(vy_AutoParameter, VY_AUTO_PARAMETER_SET_PEAK_WHITE, 1u), 0);
        ASSERT_NO_FATAL_FAILURE(SaveResetAndLoad());
        Prepare();
        // The scene is nearly black, so just the white pixels can shorten the exposure from 5 ms
        // to below 1. They fill the part but hardly matter in the whole image, so this happens
        // when the loaded area is the part.
        Show(sim::Wall(1, 1, 1));
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        EXPECT_TRUE(Eventually([&] { return camera->Programmed()->exposureMs < 1; }));
        ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    }
}

// Beside pins that have one of the rarer uses: a pin that an application's chip drives, and two that change
// places.
TEST_F(SavedSettings, HoldFlashAndPulsesOnTheirPin)
{
    constexpr uint32_t kByBusDevice = 0x100, kBySecondPin = 0x20;
    ASSERT_NO_FATAL_FAILURE(
        OpenSensor({.sensorId = 551, .capabilities = sim::capability::Usual | capability::BusDevice}));
    const auto use = [&](uint32_t gpio, uint32_t use) {
        return Tell(vy_IO, VY_IO_SET_GPIO, VY_GPIO{gpio, 0, use, 0, {}});
    };
    const std::function<int32_t()> cases[]{
        [&] { return vy_SetFlashStrobe(handle, VY_FLASH_HIGH | VY_FLASH_GPIO_2); },
        [&] {
            const int32_t code = Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 2u);
            return code ? code : Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{100, 1});
        },
    };
    for (const auto& makeHigh : cases) {
        // Both ways of making the pin high are tried beside both uses of the other pin, four cases
        // in all.
        for (const uint32_t other : {kByBusDevice, kBySecondPin}) {
            SCOPED_TRACE(other);
            // Frees both pins from the case before, whose flash or pulses would otherwise still be
            // on them.
            ASSERT_EQ(vy_ResetToDefault(handle), 0);
            ASSERT_EQ(use(2, VY_GPIO_OUTPUT), 0);
            ASSERT_EQ(use(1, other), 0);
            ASSERT_EQ(makeHigh(), 0);
            // The answer has one bit for each pin: 2 is binary 10, the second pin high and the
            // first one low. It's checked before saving, so that the same answer afterwards means
            // that it was restored.
            ASSERT_EQ(Ask(vy_IO, VY_IO_GET), 2u);
            ASSERT_NO_FATAL_FAILURE(SaveResetAndLoad());
            EXPECT_EQ(Ask(vy_IO, VY_IO_GET), 2u);
        }
    }
}

TEST_F(SavedSettings, HoldALogarithmicResponseBelowZero)
{
    constexpr uint32_t kManual = 2, kResponse = 7;
    ASSERT_NO_FATAL_FAILURE(Start(kEv76c560));
    // Sets a value and tells what the sensor makes of it, so the test needs no knowledge of how
    // the register is coded.
    const auto use = [&](int32_t value) {
        EXPECT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_LOG_VALUE, value), 0);
        return camera->Register(sim::Camera::Spi, kResponse);
    };
    ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_LOG_MODE, kManual), 0);
    const uint32_t response = use(-2);
    Save();
    const std::string saved = settings.Read("set.ini");
    // 254 is -2 as an unsigned byte, 256 - 2, and must be understood as the same value. The
    // pattern has to match the line as it is saved; otherwise both rounds would load the same
    // text.
    const std::string old = std::regex_replace(saved, std::regex("Manual value=-2"), "Manual value=254");
    for (const std::string& text : {saved, old}) {
        settings.Write("set.ini", text);
        // Moves the response away from the saved one, so that Load() has to bring it back in each
        // round.
        ASSERT_NE(use(3), response);
        Load();
        EXPECT_EQ(camera->Register(sim::Camera::Spi, kResponse), response);
    }
}

// Areas that take turns lie where the main one does, until somebody places them, also while they are off.
TEST_F(SavedSettings, PlaceOnlyAreasOfTheSequenceThatHadAPlace)
{
    constexpr uint32_t kAll = 7;
    for (const uint16_t sensorId : {kEv76c560, kEv76c570}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        UseSmallArea();
        // Switches all three areas on to ask for their places and off again at the end. The mask 7
        // is 1 + 2 + 4, the ids that the loop goes through, so index 1 of the answer is area 2.
        const auto places = [&] {
            std::vector<std::pair<int32_t, int32_t>> answer;
            EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE, kAll), 0);
            for (const uint32_t id : {1, 2, 4}) {
                VY_SEQUENCE_AOI area{.area = id};
                EXPECT_EQ(vy_AOI(handle, VY_AOI_GET_SEQUENCE_AREA, &area, sizeof area), 0);
                answer.emplace_back(area.x, area.y);
            }
            EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE, 0u), 0);
            return answer;
        };
        // Placed while the sequence is off, and just this one; areas 1 and 4 go on following the
        // main area.
        const VY_SEQUENCE_AOI placed{.area = 2, .cycles = 1, .x = 64, .y = 32, .exposure = 1};
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE_AREA, placed), 0);
        Save();
        const auto before = places();
        ASSERT_EQ(before[1], std::pair(64, 32));
        // An area that nobody placed must tell the place of the main one, both here and after
        // loading.
        ASSERT_EQ(before[0], std::pair(Area().x, Area().y));
        Load();
        EXPECT_EQ(places(), before);

        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE, kAll), 0);
        ASSERT_NO_FATAL_FAILURE(Replug());
        // The main area moves after the cable was out. If the return had written down a place for
        // area 1, that one would stay behind; it has to be at 16, 16 too.
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, VY_PAIR{16, 16}), 0);
        EXPECT_EQ(places()[0], std::pair(16, 16)) << "after the cable was out";
    }
}

// Areas that follow the main one have its gain, also after the next change of the clock. Others keep their
// own exposure and gain while the sequence is off, although their place ends.
TEST_F(SavedSettings, HoldExposureAndGainOfAreasThatNobodyHasPlaced)
{
    constexpr uint32_t kAll = 7;
    constexpr std::array kExposureRows{0x1B, 0x24, 0x2D}, kGains{0x1E, 0x27, 0x30};
    for (const uint16_t sensorId : {kEv76c560, kEv76c570}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        UseSmallArea();
        // A new clock makes the rows of an exposure come out differently, so the registers are
        // read after the library had to work them out anew. The lowest clock is a value that can
        // be set again after loading to compare like with like.
        const auto withSlowClock = [&] {
            const auto clocks = Ask<VY_RANGE>(vy_PixelClock, VY_PIXEL_CLOCK_RANGE);
            EXPECT_EQ(vy_SetPixelClock(handle, int32_t(clocks.min)), 0);
            std::vector<uint32_t> registers;
            for (const auto& addresses : {kExposureRows, kGains})
                for (const int address : addresses)
                    registers.push_back(camera->Register(sim::Camera::Spi, address));
            return registers;
        };
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET, 5.0), 0);
        ASSERT_EQ(vy_SetHardwareGain(handle, 50, VY_KEEP, VY_KEEP, VY_KEEP), 0);
        // Area 2 has its own exposure and gain but no place, while the others share those of the
        // main area set above. So the registers tell whether loading keeps the two kinds apart.
        const VY_SEQUENCE_AOI own{.area = 2, .cycles = 2, .exposure = 1, .gain = 10, .own = 1};
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE_AREA, own), 0);
        // On, off and on again: the values of area 2 have to outlast the time in which the
        // sequence is off, and it's on when the file is written.
        for (const uint32_t areas : {kAll, 0u, kAll})
            ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SEQUENCE, areas), 0);
        Save();
        const auto before = withSlowClock();
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        Load();
        EXPECT_EQ(withSlowClock(), before);
    }
}

TEST_F(SavedSettings, ThatNameNoColorModeLeaveItWhenTheyKeepTheOthers)
{
    // Written once for both sensors, under the name that Load() reads. It has a mirror but no
    // color mode, and its replacement method keeps what isn't named.
    settings.Write("set.ini", "[Sensor]\nSensor=#\n[Ini File Settings]\nSettings replacement method=1\n"
                              "[Processing]\nRopEffect=8\n");
    for (const auto& [sensorId, mode] : {std::pair(kMt9p111, VY_CM_MONO8), {kOv5640, VY_CM_BGRA8_PACKED}}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(Start(sensorId));
        ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
        // No reset comes before this, as the mode that was just set is what loading must leave
        // alone.
        Load();
        EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), mode);
    }
}

}
