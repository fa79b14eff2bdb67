// All settings of a camera of the Zent SDK saved, reset and loaded, and what else the camera keeps or tells.
#include "tests/api/registered_event.h"
#include "tests/api/zent_fixture.h"
#include "tests/eventually.h"
#include "tests/settings_folder.h"
#include "tests/test_window.h"

#include <array>
#include <cmath>
#include <functional>
#include <sstream>

namespace {

// Empty when both texts are the same.
std::string Differences(const std::string& a, const std::string& b)
{
    // Lines are paired by their position, so the order of the settings counts as well as their
    // values. A pair that differs adds one line such as "Width=320 -> Width=640", which the failed
    // expectation then prints.
    std::istringstream first(a), second(b);
    std::string result, line, other;
    while (std::getline(first, line) && std::getline(second, other))
        if (line != other && !line.starts_with("Exposure=")) // a file makes it half a nanosecond longer
            result += line + " -> " + other + "\n";
    return result;
}

// The tests change settings by the library's functions through the handle, and look at the
// simulated camera through zent. So a value that the library merely remembers does not pass for
// one that has reached the camera.
struct ZentParameters : OpenZentCamera
{
    std::string Settings()
    {
        // The same file serves for each call. The text is returned by value, so an earlier result
        // can still be compared after a later call.
        EXPECT_EQ(vy_SaveParameters(handle, (folder.Path() / "now.ini").c_str()), 0);
        return folder.Read("now.ini");
    }

    int32_t Command(uint32_t command, const char* file = nullptr)
    {
        // The path goes in as a pointer to wide characters, so the string has to live until the
        // call returns. Without a file the pointer is null, as for the commands that concern the
        // sets in the camera.
        std::wstring name = file ? (folder.Path() / file).wstring() : L"";
        return vy_ParameterSet(handle, command, file ? name.data() : nullptr, 0);
    }

    void ChangeSettings()
    {
        // Both variables are passed by address, so the constant exposure needs a copy that isn't
        // const. At 20 images a second there are 50 ms for each, which leaves room for the
        // exposure of 12.5 ms.
        double rate = 0, exposure = kExposure;
        EXPECT_EQ(vy_SetColorMode(handle, VY_CM_BGR10_UNPACKED), 0);
        EXPECT_EQ(vy_SetImageAOI(handle, 64, 32, 320, 240), 0);
        EXPECT_EQ(vy_SetFrameRate(handle, 20, &rate), 0);
        EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &exposure, sizeof exposure), 0);
        EXPECT_EQ(vy_SetHardwareGain(handle, 30, 20, 10, 40), 0);
        EXPECT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
    }

    void ExpectChangedSettings() const
    {
        // These are features of the camera itself, not answers of the library. The colour mode
        // with 10 bits shows as a raw Bayer format of 10 bits, and 12.5 ms show as 12500
        // microseconds.
        EXPECT_EQ(zent->Text("PixelFormat"), "BayerRG10");
        EXPECT_EQ(zent->Integer("Width"), 320);
        EXPECT_EQ(zent->Integer("OffsetY"), 32);
        EXPECT_NEAR(zent->Float("ExposureTime"), 1000 * kExposure, 0.001);
        EXPECT_EQ(zent->Integer("ReverseY"), 1);
    }

    // In milliseconds, as the library takes it; the camera's feature holds a thousand times the
    // number.
    static constexpr double kExposure = 12.5;
    SettingsFolder folder;
};

TEST_F(ZentParameters, ComeBackFromFilesAndFromTheCamera)
{
    // Each row pairs a way to save with the way that loads from the same place, so that one loop
    // can test them all. The functions return the library's result, where 0 is success.
    const struct
    {
        const char* name;
        std::function<int32_t()> save, load;
    } places[] = {
        {"camera", [&] { return Command(VY_PARAMETER_SET_SAVE); },
         [&] { return Command(VY_PARAMETER_SET_LOAD); }},
        {"the SDK's file", [&] { return Command(VY_PARAMETER_SET_SAVE_FILE, "set"); },
         [&] { return Command(VY_PARAMETER_SET_LOAD_FILE, "set"); }},
        {"the library's file", [&] { return vy_SaveParameters(handle, (folder.Path() / "set.ini").c_str()); },
         [&] { return vy_LoadParameters(handle, (folder.Path() / "set.ini").c_str()); }},
    };
    ASSERT_EQ(vy_ResetToDefault(handle), 0); // the camera holds only its own settings
    ChangeSettings();
    // Taken before the first save, as the measure for all the places. A later round saves what the
    // former one has loaded, so a setting lost on the way would show there too.
    const std::string changed = Settings();
    for (const auto& place : places) {
        SCOPED_TRACE(place.name);
        EXPECT_EQ(place.save(), 0);
        EXPECT_EQ(vy_ResetToDefault(handle), 0);
        // The reset must really have undone the changes; otherwise a load that does nothing would
        // pass.
        EXPECT_EQ(zent->Integer("Width"), 640);
        EXPECT_EQ(zent->Integer("ReverseY"), 0);
        EXPECT_EQ(place.load(), 0);
        ExpectChangedSettings();
        // The whole text is compared, since the few features checked above leave out others that
        // were changed, such as gain and frame rate.
        EXPECT_EQ(Differences(changed, Settings()), "");
    }
}

TEST_F(ZentParameters, BinAlsoWhereANarrowAreaAtTheEdgeWasInUse)
{
    const std::string file = folder.Path() / "binned.ini";
    // Reads the area from the camera, in the pixels that remain after binning or subsampling.
    const auto areaIs = [&](VY_RECT area) {
        return zent->Integer("OffsetX") == area.x && zent->Integer("OffsetY") == area.y &&
               zent->Integer("Width") == area.width && zent->Integer("Height") == area.height;
    };
    // Both functions have the same signature and are given the same constants here, so one loop
    // covers them. Each round overwrites the file, which therefore comes from subsampling when the
    // loop ends.
    for (const auto reduce : {vy_SetBinning, vy_SetSubSampling}) {
        ASSERT_EQ(reduce(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
        ASSERT_EQ(vy_SetImageAOI(handle, 32, 16, 160, 120), 0);
        ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(reduce(handle, 0), 0);
        ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, 16, 2), 0);
        // The area now touches the far corner of the full image, as 624 + 16 = 640 and 478 + 2 =
        // 480. With both directions halved only 320 x 240 pixels remain, so this position can't
        // persist while the file's binning is applied.
        ASSERT_EQ(vy_SetImageAOI(handle, 624, 478, 16, 2), 0);
        ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
        EXPECT_EQ(reduce(handle, VY_GET_BINNING), VY_BINNING_X2 | VY_BINNING_Y2);
        EXPECT_TRUE(areaIs({32, 16, 160, 120}));
        EXPECT_EQ(TakeImage(), 0);
        // The next round, and the part after the loop, start with the full image again.
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
    }

    // An area that the camera refuses leaves the former one.
    std::string text = folder.Read("binned.ini");
    // From here to the end of its line the entry is replaced. The assertion comes first because
    // npos as a position would make replace throw.
    const size_t place = text.find("Start X=");
    ASSERT_NE(place, text.npos);
    // 1000 lies beyond the image's width of 640, and all the more beyond the 320 that remain when
    // it is halved.
    text.replace(place, text.find('\n', place) - place, "Start X=1000");
    folder.Write("binned.ini", text);
    ASSERT_EQ(vy_SetImageAOI(handle, 320, 240, 64, 32), 0);
    // The result is dropped on purpose: what counts is the state in which the camera is left.
    std::ignore = vy_LoadParameters(handle, file.c_str());
    // The file's reduction by two has been applied although its area was refused. The former area
    // covers the same part of the sensor in halved numbers: 320, 240, 64, 32 become 160, 120, 32,
    // 16.
    EXPECT_TRUE(areaIs({160, 120, 32, 16}));
    EXPECT_EQ(TakeImage(), 0);
}

TEST_F(ZentParameters, LeaveTheCamerasMirrorAsTheySetIt)
{
    // Saved while no mirror is on, so loading has to switch off the one that is set next.
    ASSERT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
    ASSERT_EQ(vy_SetRopEffect(handle, VY_MIRROR_LEFT_RIGHT, 1, 0), 0);
    ASSERT_EQ(Command(VY_PARAMETER_SET_LOAD), 0);
    EXPECT_EQ(zent->Integer("ReverseX"), 0);
    // After replugging, the library gives the camera its settings again. A mirror still remembered
    // from before the load would come back here.
    Replug();
    EXPECT_EQ(zent->Integer("ReverseX"), 0);
    EXPECT_EQ(vy_SetRopEffect(handle, VY_GET_MIRROR, 0, 0), 0);
}

// The camera tells only its pixel format, which serves many colour modes.
TEST_F(ZentParameters, LeaveTheColorModeThatFitsThem)
{
    for (const int32_t mode : {int32_t{VY_CM_BGRA8_PACKED}, int32_t{VY_CM_MONO8}}) {
        SCOPED_TRACE(mode);
        ASSERT_EQ(vy_SetColorMode(handle, mode), 0);
        // The size comes from the mode just set. The memory stays in use over all the loads below,
        // so a change to another mode would no longer fit it.
        const Memory memory = Allocate(vy_SetColorMode(handle, VY_GET_BITS_PER_PIXEL));
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        EXPECT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
        EXPECT_EQ(Command(VY_PARAMETER_SET_LOAD), 0);
        EXPECT_EQ(Command(VY_PARAMETER_SET_SAVE_FILE, "set"), 0);
        EXPECT_EQ(Command(VY_PARAMETER_SET_LOAD_FILE, "set"), 0);
        EXPECT_EQ(vy_SetColorMode(handle, VY_GET_COLOR_MODE), mode);
        // Waiting for an image shows that mode, memory and camera still agree after both kinds of
        // set were loaded.
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    }
}

TEST_F(ZentParameters, HoldTheDepthThatImagesHaveWithoutADisplay)
{
    const TestWindow window;
    const std::string file = folder.Path() / "set.ini";
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGR10_UNPACKED), 0);
    ASSERT_EQ(vy_SetHwnd(handle, window.Id()), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_DIRECT_DRAW | VY_DISPLAY_BACK_BUFFER), 0);
    // The display brings the camera down to 8 bits although the colour mode asks for 10. The test
    // rests on this difference, hence an assertion.
    ASSERT_EQ(zent->Text("PixelFormat"), "BayerRG8");
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    // Saving must not leave the camera in the format that it has without a display.
    EXPECT_EQ(zent->Text("PixelFormat"), "BayerRG8");
    // The display must no longer limit the depth when the file is loaded, or the format would be 8
    // bits whatever the file holds.
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(zent->Text("PixelFormat"), "BayerRG10");
}

TEST_F(ZentParameters, MayLetTheCameraControlItself)
{
    // Features by which the camera changes its own values. The test sets them directly in the
    // simulated camera, past the library.
    constexpr std::pair<const char*, const char*> kControls[] = {
        {"SequencerMode", "On"}, {"ExposureAuto", "Continuous"}, {"GainAuto", "Continuous"}};
    for (const auto& [control, on] : kControls) {
        zent->SetAccess(control, zent_sim::Access::ReadWrite);
        zent->Set(control, on);
    }
    EXPECT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
    // Without the reset the controls would still be on, and the load would prove nothing.
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(Command(VY_PARAMETER_SET_LOAD), 0);
    for (const auto& [control, on] : kControls)
        EXPECT_EQ(zent->Text(control), on) << control;
    // Unlike a load, replugging can't bring back all: the automatic exposure returns, but the
    // sequencer stays off.
    Replug();
    EXPECT_EQ(zent->Text("ExposureAuto"), "Continuous");
    EXPECT_EQ(zent->Text("SequencerMode"), "Off") << "its steps are lost";
    EXPECT_EQ(TakeImage(), 0);
}

// It refuses to others what it controls itself.
TEST_F(ZentParameters, GiveControlBackToWhoeverSetsTheSame)
{
    // In milliseconds; the camera is expected to hold 3000 microseconds, within 0.001.
    constexpr double kMs = 3;
    const auto expose = [&] { return Tell(vy_Exposure, VY_EXPOSURE_SET, kMs); };
    const auto isExposed = [&] { return std::abs(zent->Float("ExposureTime") - 1000 * kMs) < 0.001; };
    const auto isOff = [&](const char* control) {
        // The returned function runs long after this one has ended, so it takes the name by value.
        // Through this it reads the camera's state at the time of its call, not of its making.
        return [=, this] { return zent->Text(control) == "Off"; };
    };
    // A gain above 1 on the given channel shows that the setting has reached the camera.
    const auto isAmplified = [&](const char* channel) {
        return [=, this] { return zent->Float("Gain", channel) > 1; };
    };
    const auto switchOn = [&](int32_t control) {
        double on = 1;
        return vy_SetAutoParameter(handle, control, &on, nullptr);
    };
    const auto setColorTemperature = [&] {
        return Tell(vy_ColorTemperature, VY_COLOR_TEMPERATURE_SET, 6500u);
    };
    // The exposure is set before the file is written, so that the row which loads this file can
    // expect the same 3 ms.
    ASSERT_EQ(expose(), 0);
    const std::string file = (folder.Path() / "exposed.ini").string();
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    const struct
    {
        // In each row the camera is given control by one feature, then a call of the library must
        // succeed and its effect be seen. Where the library takes over the automatic function, the
        // effect is that the camera's own is off. The gain factor's function returns -1 on failure
        // and other values otherwise, so its row turns them into 0.
        const char *control, *on;
        std::function<int32_t()> set;
        std::function<bool()> acts;
    } rows[] = {
        {"ExposureAuto", "Continuous", expose, isExposed},
        {"ExposureMode", "TriggerControlled", expose, isExposed},
        {"SequencerMode", "On", expose, isExposed},
        {"ExposureAuto", "Continuous", [&] { return vy_LoadParameters(handle, file.c_str()); }, isExposed},
        {"ExposureAuto", "Continuous", [&] { return switchOn(VY_AUTO_SET_EXPOSURE); }, isOff("ExposureAuto")},
        {"ExposureAuto", "Continuous",
         [&] { return Tell(vy_AutoParameter, VY_AUTO_PARAMETER_SET_PEAK_WHITE, 1u); }, isOff("ExposureAuto")},
        {"GainAuto", "Continuous", [&] { return vy_SetHardwareGain(handle, 50, VY_KEEP, VY_KEEP, VY_KEEP); },
         isAmplified("AnalogAll")},
        {"GainAuto", "Continuous",
         [&] { return vy_SetHWGainFactor(handle, VY_GAIN_FACTOR_SET, 300) == -1 ? -1 : 0; },
         isAmplified("AnalogAll")},
        {"GainAuto", "Continuous", setColorTemperature, isAmplified("DigitalRed")},
        {"BalanceWhiteAuto", "Continuous", setColorTemperature, isOff("BalanceWhiteAuto")},
        {"BalanceWhiteAuto", "Continuous", [&] { return switchOn(VY_AUTO_SET_WB); },
         isOff("BalanceWhiteAuto")},
        {"SequencerMode", "On", [&] { return vy_SetBinning(handle, VY_BINNING_Y2); },
         [&] { return zent->Integer("BinningVertical") == 2; }},
    };
    for (const auto& row : rows) {
        // Several rows have the same control, so the index is needed to tell which one failed.
        SCOPED_TRACE(testing::Message() << "row " << &row - rows << ", " << row.control);
        // What a former row has set must not pass for the effect of this one.
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        zent->SetAccess(row.control, zent_sim::Access::ReadWrite);
        zent->Set(row.control, row.on);
        // Saving and loading lets the camera's control arrive by way of a set, as it does for a
        // program. The assertion after it makes sure that the control is still on when the row's
        // call is made.
        ASSERT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
        ASSERT_EQ(Command(VY_PARAMETER_SET_LOAD), 0);
        ASSERT_EQ(zent->Text(row.control), row.on);
        EXPECT_EQ(row.set(), 0);
        EXPECT_TRUE(row.acts());
    }
}

// What the camera gets by its lines, and gives to them; also gamma.
struct ZentSignals : ZentParameters
{
    // The functions of this signature take a value by address together with its size. The size
    // follows from the argument's type, so the suffix in 3u matters: the commands for whole
    // numbers get a uint32_t, while the one for pulses gets a whole VY_POINT.
    template <class Value>
    void Set(decltype(vy_IO) function, uint32_t command, Value value) const
    {
        EXPECT_EQ(function(handle, command, &value, sizeof value), 0) << command;
    }

    void Change() const
    {
        EXPECT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
        EXPECT_EQ(vy_SetGamma(handle, 160), 0);
        Set(vy_Trigger, VY_TRIGGER_SET_BURST, 3u);
        Set(vy_Trigger, VY_TRIGGER_SET_FRAME_PRESCALER, 4u);
        Set(vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_SET_MODE, 1u);
        Set(vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_SET_DELAY, 100u);
        // Frequency and duty cycle: 2000 pulses a second that are on for a quarter of the time.
        Set(vy_IO, VY_IO_SET_PWM, VY_POINT{2000, 0.25});
        // A mask, not a number: its second bit is the second GPIO, the camera's Line3. The flash
        // below takes the first GPIO, Line2, so both can be out at once.
        Set(vy_IO, VY_IO_SET_PWM_GPIOS, 2u);
        EXPECT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_TRIGGERED_LOW | VY_FLASH_GPIO_1), 0);
    }

    std::vector<double> Now() const
    {
        // The state as a list of numbers, which can be compared as a whole. A double holds each
        // 32-bit value exactly, so no rounding hides or feigns a difference.
        uint32_t burst = 0, filter = 0, pulses = 0, outputs = 0;
        VY_POINT pwm{};
        EXPECT_EQ(vy_Trigger(handle, VY_TRIGGER_GET_BURST, &burst, sizeof burst), 0);
        EXPECT_EQ(vy_TriggerDebounce(handle, VY_TRIGGER_DEBOUNCE_GET_DELAY, &filter, sizeof filter), 0);
        EXPECT_EQ(vy_IO(handle, VY_IO_GET_PWM_GPIOS, &pulses, sizeof pulses), 0);
        EXPECT_EQ(vy_IO(handle, VY_IO_GET_PWM, &pwm, sizeof pwm), 0);
        EXPECT_EQ(vy_IO(handle, VY_IO_GET_DIRECTION, &outputs, sizeof outputs), 0);
        // The flag that allows live images is masked out, so that the comparison is about the kind
        // of trigger alone. The order of the list matters to a test that takes the pulses'
        // frequency by its index, 7. The last entry comes from the camera itself and shows the
        // frame prescaler.
        return {double(vy_SetExternalTrigger(handle, VY_GET_TRIGGER) & ~VY_TRIGGER_ALLOW_LIVE),
                double(vy_SetFlashStrobe(handle, VY_GET_FLASH)),
                double(vy_SetGamma(handle, VY_GET_GAMMA)),
                double(burst),
                double(filter),
                double(pulses),
                double(outputs),
                pwm.x,
                pwm.y,
                double(zent->Integer("TriggerDivider"))};
    }
};

TEST_F(ZentSignals, ComeBackFromTheCamera)
{
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    const std::vector<double> standard = Now();
    // The library must tell the frequency that the camera really has after a reset.
    EXPECT_EQ(standard[7], zent->Float("PWMFrequency"));
    Change();
    const std::vector<double> changed = Now();
    EXPECT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    // All values are back at the standard, so the load that follows has to bring each change
    // itself.
    EXPECT_EQ(Now(), standard);
    EXPECT_EQ(Command(VY_PARAMETER_SET_LOAD), 0);
    EXPECT_EQ(Now(), changed);
    // The outputs are checked at the camera too, since the list holds just the library's view of
    // them.
    EXPECT_EQ(zent->Text("LineSource", "Line2"), "FlashActive");
    EXPECT_EQ(zent->Text("LineSource", "Line3"), "PWM0");
    Replug();
    EXPECT_EQ(Now(), changed);
}

TEST_F(ZentSignals, ComeBackAlsoUnderPulsesAndWithoutATrigger)
{
    // Here the second GPIO is an input for a trigger although no trigger mode is set, so a load
    // can't infer its use from the mode.
    Set(vy_IO, VY_IO_SET_GPIO, VY_GPIO{.gpio = 2, .caps = 0, .config = VY_GPIO_TRIGGER, .state = 0, .r = {}});
    Set(vy_IO, VY_IO_SET_PWM_GPIOS, 0x8000u); // the flash output carries them
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_LIVE_LOW | VY_FLASH_GPIO_1), 0);
    const std::vector<double> changed = Now();
    EXPECT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(Command(VY_PARAMETER_SET_LOAD), 0);
    EXPECT_EQ(Now(), changed);
    EXPECT_EQ(zent->Text("LineSource", "Line2"), "FlashActive");
    // The list tells the direction of the pins but not their use, so the pin's configuration is
    // read by itself.
    VY_GPIO pin{.gpio = 2, .caps = 0, .config = 0, .state = 0, .r = {}};
    ASSERT_EQ(vy_IO(handle, VY_IO_GET_GPIO, &pin, sizeof pin), 0);
    EXPECT_EQ(pin.config, VY_GPIO_TRIGGER);
}

TEST_F(ZentSignals, ATriggerThatIsSetAgainReachesTheCameraThatHasGotOtherSettings)
{
    const VY_GPIO first{.gpio = 1, .caps = 0, .config = VY_GPIO_TRIGGER, .state = 0, .r = {}};
    // Sets the same values every time. After a reset or a load the camera no longer has them, so
    // the library must send them again and not skip them as already set. The image isn't waited
    // for, because the test gives no trigger; stopping ends the capture before the next step.
    const auto startTriggered = [&] {
        Set(vy_IO, VY_IO_SET_GPIO, first);
        EXPECT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
        EXPECT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
        EXPECT_EQ(zent->Text("TriggerMode"), "On");
        EXPECT_EQ(zent->Text("TriggerSource"), "Line2");
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_DONT_WAIT), 0);
    };
    const Memory memory = Allocate(32);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    // Both sets are saved before a trigger is set, so loading either takes the trigger from the
    // camera again.
    ASSERT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
    ASSERT_EQ(Command(VY_PARAMETER_SET_SAVE_FILE, "set"), 0);
    startTriggered();
    EXPECT_EQ(vy_ResetToDefault(handle), 0);
    startTriggered();
    EXPECT_EQ(Command(VY_PARAMETER_SET_LOAD), 0);
    startTriggered();
    EXPECT_EQ(Command(VY_PARAMETER_SET_LOAD_FILE, "set"), 0);
    startTriggered();
    // Saving, too, may touch what the camera holds, so the trigger has to arrive after it as well.
    // It is switched off first, so that the saved state has none.
    for (const uint32_t save : {VY_PARAMETER_SET_SAVE, VY_PARAMETER_SET_SAVE_FILE}) {
        EXPECT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
        EXPECT_EQ(Command(save, "untriggered"), 0);
        startTriggered();
    }
}

TEST_F(ZentSignals, MissedTriggersStayCountedWhenASetIsSaved)
{
    const Memory memory = Allocate(32);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // The capture was started without waiting, and the trigger is to be missed by a camera that
    // already acquires.
    ASSERT_TRUE(Eventually([&] { return zent->IsAcquiring(); }));
    zent->MissTrigger();
    EXPECT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
    // Saving a set during live images must not lose the count: the one trigger missed before it is
    // still told.
    EXPECT_EQ(vy_CameraStatus(handle, VY_STATUS_MISSED_TRIGGERS, VY_GET_STATUS), 1);
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
}

TEST_F(ZentSignals, SurviveUnplugging)
{
    // Nothing is saved here, so the values must come back from what the library itself remembers.
    Change();
    const std::vector<double> changed = Now();
    Replug();
    EXPECT_EQ(Now(), changed);
}

TEST_F(ZentSignals, MayBeThoseThatTheCameraStartsWith)
{
    // The configuration takes no handle: it holds for the whole library and takes effect when a
    // camera is opened. It is therefore set before closing and opening, and set back to 0 right
    // after.
    const auto startWith = [](uint32_t set) {
        EXPECT_EQ(vy_Configuration(VY_CONFIGURATION_SET_INITIAL_PARAMETERS, &set, sizeof set), 0);
    };
    Change();
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_BGR10_UNPACKED), 0);
    const std::vector<double> changed = Now();
    EXPECT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
    startWith(1);
    Close();
    OpenFirst();
    startWith(0);
    EXPECT_EQ(Now(), changed);

    // With the trigger still on, the image below would wait for a pulse that nobody gives.
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    const Memory memory = Allocate(24); // as programs do it that leave the colour mode alone
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
}

TEST_F(ZentParameters, SurviveUnplugging)
{
    ChangeSettings();
    Replug();
    ExpectChangedSettings();
}

TEST_F(ZentParameters, SurviveUnpluggingAlsoWhereTheCameraHasStartedWithOthers)
{
    // The value 1 makes the library start with the set stored in the camera instead of the
    // standard settings.
    uint32_t fromCamera = 1;
    ASSERT_EQ(vy_SetImageAOI(handle, 64, 32, 320, 240), 0);
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    ASSERT_EQ(vy_SetFlashDelay(handle, 100, 500), 0);
    zent->Add("Sharpening", 0); // which only the SDK's own programs set
    zent->Set("Sharpening", 3);
    EXPECT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
    ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_INITIAL_PARAMETERS, &fromCamera, sizeof fromCamera), 0);
    Close();
    ASSERT_EQ(vy_InitCamera(&handle, 0), 0);
    // Makes sure that the stored set is in use, otherwise the rest would test nothing.
    EXPECT_EQ(zent->Integer("BinningVertical"), 2);

    // From here the library's settings differ from those stored in the camera. After replugging
    // the newer ones must win, with binning back at 1 and the flash duration at 0, while
    // Sharpening keeps the 3 from the camera's set.
    ASSERT_EQ(vy_SetBinning(handle, VY_BINNING_OFF), 0);
    ASSERT_EQ(vy_SetFlashDelay(handle, 0, 0), 0);
    Replug();
    EXPECT_EQ(zent->Integer("BinningVertical"), 1);
    EXPECT_EQ(zent->Float("FlashDuration"), 0);
    EXPECT_EQ(zent->Integer("Sharpening"), 3);
    EXPECT_EQ(TakeImage(), 0);
}

TEST_F(ZentParameters, LeaveLiveImagesRunning)
{
    const Memory memory = Allocate(32);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    // Started without waiting, so the commands below meet a running capture. Live images must
    // still be on after all three.
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    EXPECT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
    EXPECT_EQ(Command(VY_PARAMETER_SET_LOAD), 0);
    EXPECT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1);
}

TEST_F(ZentParameters, TellWhyTheyCantBeLoaded)
{
    EXPECT_EQ(Command(VY_PARAMETER_SET_LOAD_FILE, "missing"), VY_ERROR_OTHER_SETTING);
    EXPECT_EQ(Command(VY_PARAMETER_SET_ERASE), VY_ERROR_NOT_SUPPORTED);
    // Neither 0 nor 1, so the answer must really have been written by the call.
    uint32_t exists = 7;
    EXPECT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_EXISTS, &exists, sizeof exists), 0);
    EXPECT_EQ(exists, 1U);
    // Without this feature the camera offers no sets, which gives another error than a missing
    // file does.
    zent->Remove("UserSetSelector");
    EXPECT_EQ(Command(VY_PARAMETER_SET_LOAD), VY_ERROR_NO_PARAMETER_SET);
}

TEST_F(ZentParameters, MayBeThoseThatTheCameraStartsWith)
{
    ChangeSettings();
    EXPECT_EQ(Command(VY_PARAMETER_SET_SAVE), 0);
    // The stored set has a width of 320 and the standard is 640, so the width tells which one was
    // used. The round with 0 comes last and shows that the stored set is left alone then; it also
    // leaves the configuration at its standard.
    for (const auto& [set, width] : {std::pair(1U, 320), {0U, 640}}) {
        uint32_t kind = set;
        ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_INITIAL_PARAMETERS, &kind, sizeof kind), 0);
        Close();
        ASSERT_EQ(vy_InitCamera(&handle, 0), 0);
        EXPECT_EQ(zent->Integer("Width"), width);
    }
}

TEST_F(ZentParameters, KeepTheCamerasNumber)
{
    ASSERT_EQ(vy_SetCameraID(handle, 5), 0);
    EXPECT_EQ(zent->Text("DeviceUserID"), "5");
    Close();
    // On opening, the handle is first an input: here it names the camera by its number. The number
    // was stored in the camera as the text "5" and so outlasts the closing.
    handle = 5;
    EXPECT_EQ(vy_InitCamera(&handle, 0), 0);
}

struct ZentInformation : OpenZentCamera
{
    // Plugs in a camera with a network link instead of the fixture's usual one; the speed of 1000
    // that the test expects belongs to it.
    void Plug() override { Open({.transport = zent_sim::Transport::GigE}); }
};

TEST_F(ZentInformation, ComesFromTheCamerasFeatures)
{
    VY_REVISION_INFO revision{};
    ASSERT_EQ(vy_GetRevisionInfo(handle, &revision), 0);
    // The structure starts with zeros, so the size must have been filled in by the library.
    EXPECT_EQ(revision.size, sizeof revision);
    EXPECT_EQ(revision.sensor, 0x21B);
    EXPECT_EQ(revision.logic_board_type, 17U);
    EXPECT_EQ(revision.logic_board_code, 0xD08);
    EXPECT_EQ(revision.filter, 0x400);
    EXPECT_EQ(revision.sensor_board, 5);
    EXPECT_EQ(revision.sensor_board_type, 0x1000008U);
    EXPECT_EQ(vy_GetBusSpeed(handle), 1000);

    VY_BOARD_INFO board{};
    ASSERT_EQ(vy_GetBoardInfo(handle, &board), 0);
    EXPECT_STREQ(board.maker, "Orx GmbH");

    VY_DEVICE_INFO info{};
    ASSERT_EQ(vy_DeviceInfo(handle, VY_DEVICE_INFO_GET, &info, sizeof info), 0);
    // The temperature is told in sixteenths of a degree: 41.5 * 16 = 664.
    EXPECT_EQ(info.temperature, 664) << "41.5 degrees";
    EXPECT_EQ(info.link, 1000);
    // The version is packed into one number: 2 in the highest byte, 11 (0x0B) in the next and 1234
    // (0x04D2) in the lower 16 bits.
    EXPECT_EQ(info.firmware, 0x20B04D2U) << "2.11.1234";
}

}
