// Each setting reaches the image or the camera, and is there again after the cable was pulled.
#include "devicedriver/requests.h"
#include "oslib/one_of.h"
#include "tests/inside/simulated_camera.h"
#include "tests/settings_folder.h"

#include <array>
#include <set>

namespace {

using Sent = std::set<std::pair<uint32_t, std::vector<uint8_t>>>;

// One row of the tables below. The function has to return 0 when the setting was accepted, and the
// options describe the camera that the setting needs.
struct Setter
{
    const char* name;
    int32_t (*set)(uint32_t camera);
    sim::CameraOptions options = {.sensorId = 551};
    bool isSaved = true; // in files; asked of those that images show

    // PrintToStringParamName makes the names of the tests from this text, so a name must be unique
    // within its table and hold only letters, digits and underscores.
    friend void PrintTo(const Setter& setter, std::ostream* out) { *out << setter.name; }
};

// The size passed on follows from the type of the argument: a plain 1 goes as one int,
// std::array{1, 2, 1} as three. A caller must therefore write the value in the very type that the
// command expects.
int32_t Set(auto function, uint32_t camera, uint32_t command, auto value)
{
    return function(camera, command, &value, sizeof value);
}

int32_t LoadProcessing(uint32_t camera, const std::string& line)
{
    // The folder object lives until the load has returned, so the file is there while it is read.
    const SettingsFolder folder;
    folder.Write("camera.ini",
                 "[Sensor]\nSensor=#\n[Ini File Settings]\nSettings replacement method=1\n[Processing]\n" +
                     line);
    return vy_LoadParameters(camera, (folder.Path() / "camera.ini").c_str());
}

int32_t SetCurve(uint32_t camera)
{
    VY_LUT_PRESET negative{};
    negative.preset = VY_LUT_PRESET_NEGATIVE;
    // The curve is switched on only if it was accepted. The || turns an error code into 1, which
    // is enough for callers that compare with 0.
    return Set(vy_LUT, camera, VY_LUT_SET, negative) || Set(vy_LUT, camera, VY_LUT_SET_ON, 1);
}

constexpr sim::CameraOptions With(uint32_t capability)
{
    return {.sensorId = 551, .capabilities = sim::capability::Usual | capability};
}

struct Setters : SimulatedCameraTest, testing::WithParamInterface<Setter>
{
    void SetUp() override
    {
        ASSERT_NO_FATAL_FAILURE(OpenSensor(GetParam().options));
        UseSmallArea();
    }

    // One with colours that follow the light, and one with edges.
    std::pair<Picture, Picture> Images()
    {
        // Braces are evaluated from left to right, so the two pictures are taken in the same order
        // each time.
        return {Take(sim::Wall(70, 50, 30), VY_CM_BGR8_PACKED, 24), Take(sim::Tiles, VY_CM_BGR8_PACKED, 24)};
    }

    // Since the last time, up to the start of a capture; without those that move the images.
    Sent Requests()
    {
        EXPECT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        // A set forgets order and repetition: two requests are the same if their code and all
        // their bytes agree. The camera's record is emptied afterwards, so the next call sees only
        // what came later.
        Sent sent;
        for (const auto& [code, bytes] : camera->Requests())
            if (!IsOneOf(code, {request::CaptureState, request::Completions, request::RegisterBuffers,
                                request::UnregisterBuffers}))
                sent.emplace(code, bytes);
        camera->ForgetRequests();
        return sent;
    }
};

// The effect of each row must show in the pictures of Images(), which is why the converter is set
// for the colour mode they are taken in. vy_SetHWGainFactor answers with a factor instead of an
// error code, so its row turns a negative answer into 1 and others into 0.
const Setter kOfTheImage[] = {
    {"Exposure", [](uint32_t camera) { return vy_SetExposureTime(camera, 5, nullptr); }},
    {"Gain", [](uint32_t camera) { return vy_SetHardwareGain(camera, 20, VY_KEEP, VY_KEEP, VY_KEEP); }},
    {"RedGain", [](uint32_t camera) { return vy_SetHardwareGain(camera, VY_KEEP, 60, VY_KEEP, VY_KEEP); }},
    {"GainFactor",
     [](uint32_t camera) { return int32_t{vy_SetHWGainFactor(camera, VY_GAIN_FACTOR_SET, 200) < 0}; }},
    {"ColorTemperature",
     [](uint32_t camera) { return Set(vy_ColorTemperature, camera, VY_COLOR_TEMPERATURE_SET, 3000); }},
    {"Gamma", [](uint32_t camera) { return Set(vy_Gamma, camera, VY_GAMMA_SET, 180); }},
    {"OlderGamma", [](uint32_t camera) { return vy_SetGamma(camera, 180); }},
    {.name = "Curve", .set = SetCurve, .isSaved = false}, // vyra.h says so
    {"Saturation", [](uint32_t camera) { return vy_SetSaturation(camera, 30, 30); }},
    {"ColorCorrection",
     [](uint32_t camera) { return vy_SetColorCorrection(camera, VY_COLOR_CORRECTION_OFF, nullptr); }},
    {"CorrectionFactorOfAFile",
     [](uint32_t camera) { return LoadProcessing(camera, "Color_correction_factor=0.2"); }},
    {"Edges", [](uint32_t camera) { return Set(vy_EdgeEnhancement, camera, VY_EDGE_ENHANCEMENT_SET, 5); }},
    {"OlderEdges", [](uint32_t camera) { return vy_SetEdgeEnhancement(camera, 1); }},
    {"BayerConversion", [](uint32_t camera) { return vy_SetBayerConversion(camera, VY_BAYER_BEST); }},
    {"Converter",
     [](uint32_t camera) {
         return vy_SetColorConverter(camera, VY_CM_BGR8_PACKED, VY_CONVERTER_BAYER_BEST);
     }},
    {"Position", [](uint32_t camera) { return vy_SetImagePos(camera, 32, 32); }},
};

// Options given in a row replace the default ones as a whole. That is why the row with the board
// type names the sensor 551 again, and why With() adds its capability to the usual ones instead of
// setting it alone.
const Setter kOfTheCamera[] = {
    {"BlackLevel", [](uint32_t camera) { return Set(vy_Blacklevel, camera, VY_BLACKLEVEL_SET, 77); }},
    {"GainBoost", [](uint32_t camera) { return vy_SetGainBoost(camera, 1); }, {.sensorId = 7}},
    {"Trigger", [](uint32_t camera) { return vy_SetExternalTrigger(camera, VY_TRIGGER_RISING); }},
    {"TriggerDelay", [](uint32_t camera) { return vy_SetTriggerDelay(camera, 300); }},
    {"Burst", [](uint32_t camera) { return Set(vy_Trigger, camera, VY_TRIGGER_SET_BURST, 3); }},
    {"Prescaler", [](uint32_t camera) { return Set(vy_Trigger, camera, VY_TRIGGER_SET_FRAME_PRESCALER, 3); },
     With(sim::capability::Prescalers)},
    {"Debounce",
     [](uint32_t camera) { return Set(vy_TriggerDebounce, camera, VY_TRIGGER_DEBOUNCE_SET_MODE, 2); }},
    {"DebounceDelay",
     [](uint32_t camera) { return Set(vy_TriggerDebounce, camera, VY_TRIGGER_DEBOUNCE_SET_DELAY, 90); }},
    {"Flash", [](uint32_t camera) { return vy_SetFlashStrobe(camera, VY_FLASH_LIVE_HIGH); }},
    {"FlashDelay", [](uint32_t camera) { return vy_SetFlashDelay(camera, 100, 1000); }},
    {"Pulses",
     [](uint32_t camera) {
         return Set(vy_IO, camera, VY_IO_SET_PWM, VY_POINT{100, 0.25});
     }},
    {"PinsOfPulses", [](uint32_t camera) { return Set(vy_IO, camera, VY_IO_SET_PWM_GPIOS, 1); }},
    {"Outputs", [](uint32_t camera) { return Set(vy_IO, camera, VY_IO_SET_DIRECTION, 1); }},
    {"PacketInterval",
     [](uint32_t camera) { return Set(vy_Transfer, camera, VY_TRANSFER_SET_INTERVAL, 40); },
     {.sensorId = 551, .boardType = 0x84}},
    {"SpecialCapture",
     [](uint32_t camera) {
         return Set(vy_DeviceFeature, camera, 54, std::array{1, 2, 1});
     },
     With(sim::capability::SpecialCapture)},
    {"BusDevice",
     [](uint32_t camera) {
         // The bytes not listed are zero, but all 22 are passed on.
         return Set(vy_DeviceFeature, camera, VY_DEVICE_FEATURE_SET_BUS_DEVICE,
                    std::array<uint8_t, 22>{1, 0, 0x66});
     }},
};

// A type of its own ties one test to one table. If both tests belonged to Setters, each row would
// run through both of them.
struct ImageSetters : Setters
{
};

TEST_P(ImageSetters, ChangeItForGood)
{
    const auto before = Images();
    ASSERT_EQ(GetParam().set(handle), 0);
    const auto changed = Images();
    EXPECT_NE(changed, before);
    Replug();
    EXPECT_EQ(Images(), changed);

    const SettingsFolder folder;
    const std::string file = folder.Path() / "camera.ini";
    ASSERT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
    // The reset must bring back the first pictures; otherwise the load below could seem to work
    // without doing anything. The small area is chosen again so that the pictures can be compared.
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    UseSmallArea();
    EXPECT_EQ(Images(), before) << "after a reset";
    ASSERT_EQ(vy_LoadParameters(handle, file.c_str()), 0);
    // Equality is compared with isSaved, so a setting that isn't saved must be missing after the
    // load; it is not just left unchecked.
    EXPECT_EQ(Images() == changed, GetParam().isSaved) << "from a file";
}

struct CameraSetters : Setters
{
};

TEST_P(CameraSetters, TellItAlsoWhenItComesBack)
{
    Prepare();
    Replug();
    // What the camera is told after coming back even without the setting. It has to be collected
    // before the setting is made, or the setting would count as usual.
    const Sent usual = Requests();
    // Finds a request of the later set that is also in the earlier one but not usual. If the
    // setter caused A and B, and B is usual, then A must come again after the cable was pulled,
    // with the same bytes. Passing the same set twice asks whether the setter caused anything
    // unusual at all.
    const auto hasNews = [&](const Sent& earlier, const Sent& later) {
        return std::ranges::any_of(
            later, [&](auto& sent) { return earlier.contains(sent) && !usual.contains(sent); });
    };
    ASSERT_EQ(GetParam().set(handle), 0);
    const Sent told = Requests();
    EXPECT_TRUE(hasNews(told, told));
    Replug();
    EXPECT_TRUE(hasNews(told, Requests()));
}

INSTANTIATE_TEST_SUITE_P(, ImageSetters, testing::ValuesIn(kOfTheImage), testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(, CameraSetters, testing::ValuesIn(kOfTheCamera), testing::PrintToStringParamName());

struct Converters : SimulatedCameraTest
{
    void SetUp() override
    {
        ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 551}));
        UseSmallArea();
    }

    Picture Colors() { return Take(sim::Ramp, VY_CM_BGR8_PACKED, 24); }
};

TEST_F(Converters, BelongToTheirColorMode)
{
    const Picture grey = Take(sim::Ramp), simple = Colors();
    ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_BGR8_PACKED, VY_CONVERTER_BAYER_BEST), 0);
    const Picture best = Colors();
    ASSERT_NE(best, simple);
    // Neither a converter chosen for another colour mode nor a picture taken in between without
    // colours may disturb the one chosen for BGR8.
    ASSERT_EQ(vy_SetColorConverter(handle, VY_CM_MONO8, VY_CONVERTER_BAYER_SIMPLE), 0);
    EXPECT_EQ(Colors(), best);
    EXPECT_EQ(Take(sim::Ramp), grey);
    EXPECT_EQ(Colors(), best);
}

TEST_F(Converters, OfAFileThatNoneHasLeaveTheImages)
{
    const Picture before = Colors();
    // The load itself must succeed: the entry is passed over without an error, and the converter
    // in use stays.
    ASSERT_EQ(LoadProcessing(handle, "Bayer Conversion=3"), 0);
    EXPECT_EQ(Colors(), before);
}

TEST_F(SimulatedCameraTest, RefusedChangesLeaveWhatTheyWouldHaveChanged)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 551}));
    double on = 1;
    ASSERT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_WB, &on, nullptr), 0);
    Prepare(VY_CM_BGR8_PACKED, 24);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // The refusal must come before anything is switched off for the raw mode. The variable is then
    // set to 0, so a 1 can only come from the library.
    EXPECT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), VY_ERROR_LIVE);
    on = 0;
    EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_GET_WB, &on, nullptr), 0);
    EXPECT_EQ(on, 1) << "white balance, which raw images can't have";

    constexpr int32_t kFlash = VY_FLASH_HIGH | VY_FLASH_GPIO_1;
    ASSERT_EQ(vy_SetFlashStrobe(handle, kFlash), 0);
    // The request for pulses is turned down while the flash uses its pin, and the flash must read
    // back just as it was set.
    EXPECT_NE(Tell(vy_IO, VY_IO_SET_PWM_GPIOS, 0x20u), 0);
    EXPECT_EQ(vy_SetFlashStrobe(handle, VY_GET_FLASH), kFlash);
}

TEST_F(SimulatedCameraTest, ResetWakesACameraToReachIt)
{
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = 7}));
    // This gives the reset something to undo. The camera is then put into standby, so the reset
    // succeeds only if it can reach a sleeping camera, and the tiles must appear as without any
    // setting.
    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    ASSERT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY, 1), 0);
    EXPECT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_TRUE(ShowsTiles(Take(sim::Tiles), {}));
}

}
