// What a reset, a stopped sequencer and an earlier program leave in a camera.
#include "tests/inside/camera_family.h"
#include "tests/inside/module_camera.h"

namespace {

using Reset = SimulatedCameraTest;

// The state from which most trigger tests start: the sensor waits, so a reset that does not end
// the waiting shows up as missing images.
constexpr uint32_t kTriggered = VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE;

// ---- vy_ResetToDefault

struct ModuleReset : ModuleCameraTest
{
};

// A size chosen before the reset must not narrow what can be chosen after it. The loop then asks
// the same of a reduced size with its own area, after the camera has been plugged in again.
TEST_F(ModuleReset, LeavesAllOfItsSizes)
{
    // The macro ends the test if an assertion inside the helper failed; without it the test would
    // go on without an open camera.
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 119}));
    ASSERT_EQ(Use(k1280x960), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(vy_SetBinning(handle, VY_GET_BINNING), 0);
    EXPECT_EQ(Use(k5M), 0);

    for (const auto reduce : {vy_SetBinning, vy_SetSubSampling}) {
        ASSERT_EQ(Use(k1280x960), 0);
        ASSERT_EQ(reduce(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET, VY_RECT{0, 0, 800, 480}), 0);
        ASSERT_NO_FATAL_FAILURE(Replug());
        EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
        // Without the reduction, the area of 800 x 480 would need a size of 1600 x 960. The call
        // has to fail and leave the area as it was, and the full size must still be selectable
        // afterwards.
        EXPECT_EQ(reduce(handle, VY_BINNING_OFF), 0) << "there is no such size twice as large";
        EXPECT_EQ(Area().width, 800);
        EXPECT_EQ(Use(k5M), 0);
        EXPECT_TRUE(ShowsTheMiddle(Take(sim::Tiles)));
    }
}

// A reset may fail when requests get lost, but it must not return 0 while the sensor still waits
// for a trigger.
TEST_F(Reset, TellsWhenTheSensorStillWaitsForTriggers)
{
    for (const uint16_t sensorId : {543, 550}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        const auto trigger = [&](int32_t) { EXPECT_EQ(vy_SetExternalTrigger(handle, kTriggered), 0); };
        trigger(0);
        // A result other than 0 is accepted as it is, because the caller has been told. Setting
        // the trigger again gives the next attempt the same start.
        const auto check = [&](int32_t result) {
            if (result == 0)
                EXPECT_TRUE(camera->Programmed()) << "no images without a trigger";
            trigger(0);
        };
        camera->FailInARow(4);
        ForEachFailingRequest([&] { return vy_ResetToDefault(handle); }, check, 7);
    }
}

TEST_F(Reset, GivesAllSettingsTheirDefaults)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 551}));
    // Gathers nine settings into one array, so that the states before and after can be compared as
    // a whole. The calls for the converters also return a standard and an offered value, which are
    // not compared.
    const auto state = [&] {
        int32_t converter = 0, planar = 0, standard = 0, offered = 0;
        EXPECT_EQ(vy_GetColorConverter(handle, VY_CM_BGR8_PACKED, &converter, &standard, &offered), 0);
        EXPECT_EQ(vy_GetColorConverter(handle, VY_CM_RGB8_PLANAR, &planar, &standard, &offered), 0);
        return std::array<int64_t, 9>{converter,
                                      planar,
                                      Ask<uint32_t>(vy_AutoParameter, VY_AUTO_PARAMETER_GET_WB_KIND),
                                      Ask<uint32_t>(vy_ColorTemperature, VY_COLOR_TEMPERATURE_GET_MODEL),
                                      Ask<uint32_t>(vy_ColorTemperature, VY_COLOR_TEMPERATURE_GET),
                                      Ask<uint32_t>(vy_DeviceFeature, VY_DEVICE_FEATURE_GET_KEEP_RATE),
                                      Ask<VY_RECT>(vy_AOI, VY_AOI_GET_BRIGHTNESS).width,
                                      Ask<VY_RECT>(vy_AOI, VY_AOI_GET_WB).width,
                                      vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_GET, nullptr)};
    };
    const auto fresh = state();
    constexpr VY_RECT kCorner{0, 0, 64, 64};
    constexpr uint32_t kModel = VY_COLOR_MODEL_ADOBE_RGB;
    ASSERT_EQ(vy_SetTimeout(handle, 0, 77), 0);
    ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, VY_CONVERTER_BAYER_BEST), 0);
    ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_RGB8_PLANAR, VY_CONVERTER_BAYER_BEST), 0);
    ASSERT_EQ(Tell(vy_AutoParameter, VY_AUTO_PARAMETER_SET_WB_MODEL, kModel), 0);
    ASSERT_EQ(Tell(vy_AutoParameter, VY_AUTO_PARAMETER_SET_WB_KIND, uint32_t{VY_WB_KIND_GAINS}), 0);
    ASSERT_EQ(Tell(vy_ColorTemperature, VY_COLOR_TEMPERATURE_SET_MODEL, kModel), 0);
    ASSERT_EQ(Tell(vy_ColorTemperature, VY_COLOR_TEMPERATURE_SET, 3000u), 0);
    ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_KEEP_RATE, 1u), 0);
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_BRIGHTNESS, kCorner), 0);
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_WB, kCorner), 0);
    ASSERT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
    const auto changed = state();
    // Each setting must really have moved away from its default; otherwise the comparison after
    // the reset would prove nothing about it.
    for (size_t n = 0; n < fresh.size(); ++n)
        EXPECT_NE(changed[n], fresh[n]) << n;
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(state(), fresh);
    // The timeout is the exception: it was set to 77 above and has to survive the reset.
    uint32_t timeout = 0;
    EXPECT_EQ(vy_GetTimeout(handle, 0, &timeout), 0);
    EXPECT_EQ(timeout, 77u) << "is how long the application waits";
    EXPECT_EQ(Ask<uint32_t>(vy_AutoParameter, VY_AUTO_PARAMETER_GET_WB_MODEL), VY_COLOR_MODEL_SRGB_D50);
}

// What depends on another setting is that of the other one's default.
TEST_F(Reset, ExposesAgainAsBeforeLongExposures)
{
    for (const uint16_t sensorId : {560, 582}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        // The gain for comparison is read after a reset as well, so both readings follow the same
        // path and differ just in the long exposure between them.
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        const double gain = camera->Programmed()->gains.green;
        ASSERT_EQ(Tell(vy_Exposure, VY_EXPOSURE_SET_LONG, 1u), 0);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        EXPECT_NEAR(camera->Programmed()->gains.green, gain, 0.01);
    }
}

// After the reset, an image must arrive without a trigger and show the tiles at their usual place.
// Had the trigger or the repeated exposure remained, one of the two would fail.
TEST_F(Reset, EndsSeveralExposuresInAnImageWithTheirTrigger)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 108}));
    ASSERT_EQ(vy_SetExternalTrigger(handle, kTriggered), 0);
    ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE, 1u), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
}

TEST_F(Reset, EndsSeveralExposuresOrTellsThatItsRequestGotLost)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 109}));
    const auto trigger = [&] { return vy_SetExternalTrigger(handle, kTriggered); };
    // The starting state of each attempt: waiting for a trigger, with several exposures in an
    // image.
    const auto begin = [&] {
        EXPECT_EQ(trigger(), 0);
        EXPECT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE, 1u), 0);
    };
    begin();
    // When the reset returns 0, the trigger can be set again and several exposures must be off.
    // After either result, a further reset has to succeed before the starting state is set up for
    // the next attempt.
    const auto check = [&](int32_t result) {
        if (result == 0) {
            EXPECT_EQ(trigger(), 0);
            EXPECT_EQ(Ask(vy_DeviceFeature, VY_DEVICE_FEATURE_GET_MULTI_EXPOSURE), 0u);
        }
        EXPECT_EQ(vy_ResetToDefault(handle), 0);
        begin();
    };
    ForEachFailingRequest([&] { return vy_ResetToDefault(handle); }, check);
}

TEST_F(Reset, BendsTheResponseAtTheUsualKneePoints)
{
    for (const uint16_t sensorId : {542, 18}) {
        SCOPED_TRACE(sensorId);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
        // The bent response is measured by its effect: the mean of a picture of an evenly bright
        // wall. The response is switched on again in each call, since the reset before it may have
        // switched it off.
        const auto bright = [&] {
            EXPECT_EQ(vy_EnableHdr(handle, 1), 0);
            return Take(sim::Wall(250, 250, 250)).Mean();
        };
        ASSERT_EQ(vy_ResetToDefault(handle), 0); // a new MT9V022 has points that differ from its defaults
        const double usual = bright();
        const VY_KNEEPOINTS other{.count = 1, .r = 0, .points = {{90, 10}}};
        ASSERT_EQ(vy_SetHdrKneepoints(handle, &other, sizeof other), 0);
        // The other knee point has to change the picture by more than 3, so that coming back to
        // within 1 of the usual mean after the reset means something.
        EXPECT_GT(std::abs(bright() - usual), 3);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        EXPECT_NEAR(bright(), usual, 1);
    }
}

// Which differ from those of the library's control.
TEST_F(Reset, GivesTheSensorsOwnControlTheValuesOfANewCamera)
{
    constexpr uint32_t kBus = 0x48;
    constexpr uint32_t kValues[]{0xA5, 0xA6, 0xA8, 0xA9, 0xAB, 0x36, 0xBD};
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 18}));
    // Reads the registers from the simulated camera itself, not through the library, so a value
    // the library merely remembers cannot pass.
    const auto values = [&] {
        std::vector<uint32_t> registers;
        for (const uint32_t address : kValues)
            registers.push_back(camera->Register(kBus, address));
        return registers;
    };
    const auto set = [&](int32_t command, double value) {
        ASSERT_EQ(vy_SetAutoParameter(handle, command, &value, nullptr), 0) << command;
    };
    const auto fresh = values();
    // Changes enough settings that all seven registers differ from their first values, which the
    // loop checks one by one. It serves both halves of the test: once before a reset and once
    // before closing.
    const auto change = [&] {
        set(VY_AUTO_SET_SENSOR_BOTH, 1);
        set(VY_AUTO_SET_REFERENCE, 100);
        set(VY_AUTO_SET_SPEED, 20);
        set(VY_AUTO_SET_SKIP, 3);
        set(VY_AUTO_SET_GAIN_MAX, 30);
        set(VY_AUTO_SET_EXPOSURE_MAX, 5);
        for (size_t n = 0; n < fresh.size(); ++n)
            EXPECT_NE(values()[n], fresh[n]) << n;
    };
    change();
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(values(), fresh);
    change();
    Close();
    // The same simulated camera is opened again with its changed registers, so the fresh values
    // can come back just through what opening does.
    Open(*camera);
    EXPECT_EQ(values(), fresh);
}

// Checks both the setting that the library reports and the picture, which must show the tiles at
// their usual place again.
TEST_F(Reset, EndsTheOtherShutterMode)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 566}));
    ASSERT_EQ(Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_SHUTTER_MODE, 1u), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(Ask<uint32_t>(vy_DeviceFeature, VY_DEVICE_FEATURE_GET_SHUTTER_MODE), 0u);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
}

// ---- Lost requests: what they asked for can be asked for again

TEST_F(Reset, LeavesDeepImagesPossibleWhenTheirStartGotLost)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 104}));
    UseSmallArea();
    const auto use = [&](int32_t mode) { return vy_SetColorMode(handle, mode); };
    // Requests are lost several times in a row here, so the start of the deep images can be lost
    // for good and not just delayed.
    camera->FailInARow(6);
    // If the change was refused, images in the former mode must still arrive from the current
    // area. After either result the deep mode must work when asked for again, and going back to 8
    // bits prepares the next attempt.
    const auto check = [&](int32_t result) {
        if (result != 0)
            EXPECT_TRUE(ShowsTiles(Take(sim::Tiles, VY_CM_SENSOR_RAW8), {.left = Area().x, .top = Area().y}));
        EXPECT_EQ(use(VY_CM_SENSOR_RAW12), 0);
        EXPECT_TRUE(Take(sim::Tiles, VY_CM_SENSOR_RAW12, 16));
        EXPECT_EQ(use(VY_CM_SENSOR_RAW8), 0);
    };
    EXPECT_EQ(use(VY_CM_SENSOR_RAW8), 0);
    ForEachFailingRequest([&] { return use(VY_CM_SENSOR_RAW12); }, check, 9);
}

TEST_F(Reset, KeepsNoFlashOfACameraThatIsAway)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 550}));
    ASSERT_EQ(vy_SetFlashDelay(handle, 100, 1000), 0);
    // Registered before the camera is unplugged, so the removal cannot be missed. Waiting for it
    // ensures that the library knows of the loss before the delay is set; the call must then fail
    // instead of just storing the value.
    RegisteredEvent removed(handle, VY_EV_REMOVED);
    camera->Unplug();
    ASSERT_EQ(removed.Take(kPatienceMs), 1u);
    EXPECT_NE(vy_SetFlashDelay(handle, 200, 1000), 0);
}

// The setting can be made again, or taken back. Neither may be left out because the library believes that the
// camera has it.
TEST_F(Reset, LeavesNoSettingHalfWayWhenARequestGotLost)
{
    constexpr uint32_t kMt9v022Bus = 0x48, kBlackLevelControl = 0x47;
    // Each entry has two values to switch between, chosen by other, and a preparation that runs
    // once after opening. It makes settings that the switch relies on, such as an exposure that a
    // new area has to renew.
    struct Setting
    {
        const char* name;
        uint16_t sensorId;
        std::function<int32_t(bool other)> set;
        std::function<int32_t()> prepare;
    };
    const auto useMode = [&] { return vy_SetColorMode(handle, VY_CM_MONO8); };
    const auto expose = [&] { return Tell(vy_Exposure, VY_EXPOSURE_SET, 10.0); };
    const auto scanLines = [&] { return Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_MERGE, 1u); };
    // The two values are the ends of the list that the camera offers, so no frequency has to be
    // written down here.
    const auto setClock = [&](bool other) {
        std::vector<uint32_t> clocks(Ask<uint32_t>(vy_PixelClock, VY_PIXEL_CLOCK_COUNT));
        const auto bytes = static_cast<uint32_t>(clocks.size() * sizeof clocks[0]);
        EXPECT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_LIST, clocks.data(), bytes), 0);
        return vy_SetPixelClock(handle, other ? clocks.front() : clocks.back());
    };
    const Setting settings[]{
        {"module's clock", 119, setClock, [] { return 0; }},
        {"black level mode", 18,
         [&](bool other) { return Tell(vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, uint32_t{other}); }, useMode},
        {"band", 80,
         [&](bool other) {
             return Tell(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_MERGE_POS, other ? 200u : 100u);
         },
         scanLines},
        {"area, which renews the exposure", 9,
         [&](bool other) {
             return Tell(vy_AOI, VY_AOI_SET, other ? VY_RECT{64, 32, 320, 480} : VY_RECT{0, 0, 640, 960});
         },
         expose},
        {"module's frame rate", 523,
         [&](bool other) {
             // Both rates are slower than the fastest one. If the shortest frame time is 0.01,
             // they are 50 and 33.3, far enough apart to differ in the rounded period.
             double shortest = 0, longest = 0, step = 0;
             vy_GetFrameTimeRange(handle, &shortest, &longest, &step);
             return vy_SetFrameRate(handle, 1 / (shortest * (other ? 2 : 3)), nullptr);
         },
         useMode},
        {"module's size", 76,
         [&](bool other) {
             return Tell(vy_AOI, VY_AOI_SET, other ? VY_RECT{0, 0, 320, 240} : VY_RECT{0, 0, 640, 480});
         },
         [] { return 0; }},
    };
    // What the camera delivers and how its chip is programmed, not what the library reports.
    // Period and exposure are rounded to whole milliseconds so that small deviations do not count.
    // A chip that is not programmed counts as an empty output.
    const auto state = [&] {
        const Picture picture = Take(sim::Tiles);
        const sim::Output chip = camera->Programmed().value_or(sim::Output{});
        const bool isRegulated = camera->Register(kMt9v022Bus, kBlackLevelControl) == 0;
        return std::tuple(picture, std::lround(chip.periodMs), std::lround(chip.exposureMs), isRegulated);
    };
    for (const Setting& setting : settings) {
        SCOPED_TRACE(setting.name);
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = setting.sensorId}));
        ASSERT_EQ(setting.prepare(), 0);
        const auto stateOf = [&](bool other) {
            EXPECT_EQ(setting.set(other), 0);
            return state();
        };
        // Braces evaluate from left to right, so the setting goes to false first and then to true,
        // and expected[other] finds the matching state.
        const std::array expected{stateOf(false), stateOf(true)};
        // The first round repeats the setting after a request got lost, the second takes it back.
        // Taking back is the case in which the library could think that nothing has to be sent,
        // since the change never succeeded.
        for (const bool other : {true, false}) {
            EXPECT_EQ(setting.set(false), 0);
            // The result does not matter here: whether the change was reported as made or as
            // failed, the next setting must take full effect. The last line returns to false for
            // the next attempt.
            const auto check = [&](int32_t) {
                EXPECT_TRUE(stateOf(other) == expected[other]) << (other ? "made again" : "taken back");
                EXPECT_EQ(setting.set(false), 0);
            };
            ForEachFailingRequest([&] { return setting.set(true); }, check);
        }
    }
}

TEST_F(Reset, TellsThePulsesThatTheCameraHas)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 550}));
    const auto use = [&](double frequency) { return Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{frequency, 0.5}); };
    // The frequency that the library reports must follow the result: 300 after a success, and
    // still 100 after a failure. Setting 100 again restores the start for the next attempt.
    const auto check = [&](int32_t result) {
        EXPECT_NEAR(Ask<VY_POINT>(vy_IO, VY_IO_GET_PWM).x, result == 0 ? 300 : 100, 1);
        EXPECT_EQ(use(100), 0);
    };
    EXPECT_EQ(use(100), 0);
    ForEachFailingRequest([&] { return use(300); }, check);
}

// ---- The next start

TEST_F(Reset, FindsNothingOfAnEarlierProgramInTheSensor)
{
    struct Leftover
    {
        const char* name;
        std::function<int32_t(uint32_t camera)> set;
    };
    const Leftover leftovers[]{
        {"binning", [](uint32_t camera) { return vy_SetBinning(camera, VY_BINNING_X2 | VY_BINNING_Y2); }},
        {"subsampling",
         [](uint32_t camera) { return vy_SetSubSampling(camera, VY_BINNING_X2 | VY_BINNING_Y2); }},
        {"scaler", [](uint32_t camera) { return vy_SetSensorScaler(camera, 1, 2); }},
        {"mirror", [](uint32_t camera) { return vy_SetRopEffect(camera, VY_MIRROR_LEFT_RIGHT, 1, 0); }},
        {"test image", [](uint32_t camera) { return vy_SetSensorTestImage(camera, VY_TEST_IMAGE_WHITE, 0); }},
        {"gamma", [](uint32_t camera) { return vy_SetHardwareGamma(camera, 1); }},
    };
    int tried = 0;
    const std::pair<const char*, uint16_t> sensors[]{{"mt9v022", 18},  {"mt9p001", 11},  {"mt9t001", 9},
                                                     {"mt9m001", 40},  {"mt9d001", 7},   {"mt9j001", 62},
                                                     {"ev76c560", 80}, {"ev76c570", 108}};
    for (const auto& [name, sensorId] : sensors) {
        for (const auto& [setting, set] : leftovers) {
            SCOPED_TRACE(testing::Message() << name << ", " << setting);
            ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = sensorId}));
            const double fresh = Brightness();
            // A sensor that refuses a setting has nothing to leave behind, so the pair is skipped
            // and not counted.
            if (set(handle) != 0)
                continue;
            ++tried;
            Close();
            Open(*camera);
            EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
            EXPECT_NEAR(Brightness(), fresh, 2);
        }
    }
    // Of the 48 pairs, more than 15 must really have been tried; otherwise refusals could let the
    // test pass without checking much.
    EXPECT_GT(tried, 15);
}

// ---- The sequencer

struct StoppedSequencer : CameraFamilyTest
{
};

TEST_F(StoppedSequencer, LeavesTheCameraAsItIsSet)
{
    for (const uint16_t sensorId : {550, 547, 543, 104}) {
        SCOPED_TRACE(sensorId);
        constexpr uint32_t kNeeded = sim::capability::Sequencer | sim::capability::Usual;
        ASSERT_NO_FATAL_FAILURE(
            OpenSensor({.sensorId = sensorId, .board = sim::FastBoard(0x60).With(kNeeded)}));
        const VY_RECT area = UseSmallArea();
        ASSERT_EQ(vy_SetExternalTrigger(handle, kTriggered), 0);
        // Set 0 lies 32 pixels further right and down and has a gain of 100; set 1 has the
        // original position and a gain of 0. The picture therefore tells which of them is in use.
        const auto choose = [&](uint32_t set) {
            const int32_t shift = 32 * int32_t(1 - set);
            ASSERT_EQ(Tell(vy_AOI, VY_AOI_MOVE, VY_PAIR{area.x + shift, area.y + shift}), 0);
            ASSERT_EQ(vy_SetHardwareGain(handle, int32_t(100 * (1 - set)), VY_KEEP, VY_KEEP, VY_KEEP), 0);
        };
        ASSERT_NO_FATAL_FAILURE(Sequence({VY_SEQUENCED_X, VY_SEQUENCED_Y, VY_SEQUENCED_GAIN}, 2, choose));
        // While the sequencer runs, the picture comes from the position of set 0, although set 1
        // is the one at the original area.
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x + 32, .top = area.y + 32}));
        const VY_RECT wider{area.x, area.y, area.width + 64, area.height};
        if (sensorId == 543) {
            EXPECT_NE(Tell(vy_AOI, VY_AOI_SET, wider), 0) << "the sets have the former width";
        }

        // Once stopped, the camera has to follow the ordinary settings again: the original
        // position, a gain near 1 instead of that of set 0, and an area that may be widened on all
        // four sensors.
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET, 0u), 0);
        EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {.left = area.x, .top = area.y}));
        EXPECT_NEAR(camera->Programmed()->gains.green, 1, 0.3);
        EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET, wider), 0);
    }
}

// Here no set is filled. Switching on and off must still be accepted and reported, and the trigger
// can be turned off afterwards.
TEST_F(StoppedSequencer, IsOffAlsoWhereSetsHoldNothing)
{
    constexpr uint16_t kMt9d001 = 7;
    ASSERT_NO_FATAL_FAILURE(
        OpenSensor({.sensorId = kMt9d001, .board = sim::Board{0x40}.With(sim::capability::Sequencer)}));
    ASSERT_EQ(vy_SetExternalTrigger(handle, kTriggered), 0);
    for (const uint32_t on : {1u, 0u}) {
        ASSERT_EQ(Tell(vy_Sequencer, VY_SEQUENCER_SET, on), 0);
        EXPECT_EQ(Ask<uint32_t>(vy_Sequencer, VY_SEQUENCER_GET), on);
    }
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
}

}
