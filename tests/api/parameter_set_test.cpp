// All settings of a camera saved, reset and loaded, by file and by the camera's own memory.
#include "tests/api/camera_fixture.h"
#include "tests/settings_folder.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <string>
#include <utility>

namespace {

// Changes a camera's settings, saves them to an ini file or to the camera's own sets, and checks
// that loading brings them back. Settings saves and returns the file's text, Load writes a given
// text to a file and loads it, and Differences compares two such texts. Between saving and
// loading, most round trips put the camera into another state, by OpenAnew, a reset or other
// values, because otherwise a load without effect would pass. ParameterSet opens one kind of
// camera for each test, while ParameterSetOfAnyCamera leaves that to the test. ReadText drops
// carriage returns, so line endings play no part.
std::string ReadText(const std::filesystem::path& file)
{
    std::ifstream stream(file, std::ios::binary);
    std::string text(std::istreambuf_iterator<char>(stream), {});
    std::erase(text, '\r');
    return text;
}

// Empty when both texts are the same.
std::string Differences(const std::string& a, const std::string& b)
{
    std::istringstream first(a), second(b);
    std::string result, line, other;
    while (std::getline(first, line) && std::getline(second, other))
        if (line != other)
            result += line + " -> " + other + "\n";
    return result;
}

struct ParameterSet : CameraTest
{
    void SetUp() override { Open(world.Plug({.sensorId = 551})); }

    void TearDown() override
    {
        CameraTest::TearDown();
        std::filesystem::remove_all(folder);
    }

    std::string Settings()
    {
        EXPECT_EQ(vy_SaveParameters(handle, (folder / "now.ini").c_str()), 0);
        return ReadText(folder / "now.ini");
    }

    int32_t Load(const std::string& text)
    {
        // The stream is a temporary and closes at the end of this statement, so the text is in the
        // file before the library reads it.
        std::ofstream(folder / "made.ini", std::ios::binary) << text;
        return vy_LoadParameters(handle, (folder / "made.ini").c_str());
    }

    template <class Value>
    void Tell(int32_t (*function)(uint32_t, uint32_t, void*, uint32_t), uint32_t command, Value value)
    {
        // The size goes along with the value, so its type matters: 12.5 is sent as a double of 8
        // bytes, and the calls with Tell<uint32_t> send 4 whatever the type of the constant.
        EXPECT_EQ(function(handle, command, &value, sizeof value), 0) << "command " << command;
    }

    uint32_t Ask(uint32_t command)
    {
        // Starts at 7, which no caller expects, so a call that succeeds without writing is
        // noticed.
        uint32_t value = 7;
        EXPECT_EQ(vy_ParameterSet(handle, command, &value, sizeof value), 0);
        return value;
    }

    void TellAutomatic(int32_t command, double first, double second = 0)
    {
        EXPECT_EQ(vy_SetAutoParameter(handle, command, &first, &second), 0) << "command " << command;
    }

    // As the next program does, and after a time without power. A reset would take the same steps as loading,
    // and hide that one is missing.
    void OpenAnew()
    {
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        camera->Unplug();
        camera->Replug();
        OpenFirst();
    }

    void ChangeSettings();

    const std::filesystem::path folder = [] {
        // mkdtemp puts its own letters in place of the six X, in the string itself, and creates
        // the folder. Each test so has files of its own, which TearDown removes.
        std::string name = std::filesystem::temp_directory_path() / "vyra-parameters-XXXXXX";
        return std::filesystem::path(mkdtemp(name.data()));
    }();
};

// The numbers here and the lines of kChangedLines belong together: whoever changes a value or adds
// a setting has to change the text as well. Different numbers for settings of one kind, such as
// the gains 30, 20, 10 and 40, make a mix-up visible.
void ParameterSet::ChangeSettings()
{
    EXPECT_EQ(vy_SetColorMode(handle, VY_CM_BGR565_PACKED), 0);
    // The flag is carried in the position itself. The file has the two apart, as Start X=64 and
    // Start X absolute=1.
    EXPECT_EQ(vy_SetImageAOI(handle, 64 | VY_AOI_ABSOLUTE, 32 | VY_AOI_ABSOLUTE, 1024, 768), 0);
    EXPECT_EQ(vy_SetPixelClock(handle, 59), 0);
    EXPECT_EQ(vy_SetHardwareGain(handle, 30, 20, 10, 40), 0);
    EXPECT_EQ(vy_SetGainBoost(handle, 1), 0);
    EXPECT_EQ(vy_SetGamma(handle, 160), 0);
    EXPECT_EQ(vy_SetBlCompensation(handle, VY_KEEP, 77), 0);
    EXPECT_EQ(vy_SetColorCorrection(handle, VY_COLOR_CORRECTION_OFF, nullptr), 0);
    EXPECT_EQ(vy_SetSaturation(handle, 115, 80), 0);
    EXPECT_EQ(vy_SetColorConverter(handle, VY_CM_BGRA8_PACKED, 4), 0);
    EXPECT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0);
    EXPECT_EQ(vy_SetBadPixelCorrection(handle, 1, 5), 0);
    Tell<uint32_t>(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE_LEVEL, 5);
    Tell<uint32_t>(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE_MODE, 2);
    Tell<uint32_t>(vy_HotPixel, VY_HOT_PIXEL_SET_ADAPTIVE, 1);
    Tell<uint32_t>(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_RAW_LUT, 1);
    Tell<uint32_t>(vy_EdgeEnhancement, VY_EDGE_ENHANCEMENT_SET, 3);

    // Left, top, width and height, lying inside the 1024 x 768 image set above: 80 + 100 = 180 and
    // 40 + 60 = 100.
    Tell(vy_AOI, VY_AOI_SET_BRIGHTNESS, VY_RECT{80, 40, 100, 60});
    Tell(vy_AOI, VY_AOI_SET_WB, VY_RECT{96, 48, 200, 100});
    TellAutomatic(VY_AUTO_SET_REFERENCE, 100);
    TellAutomatic(VY_AUTO_SET_GAIN_MAX, 60);
    TellAutomatic(VY_AUTO_SET_EXPOSURE_MAX, 20);
    TellAutomatic(VY_AUTO_SET_SPEED, 33);
    TellAutomatic(VY_AUTO_SET_HYSTERESIS, 5);
    TellAutomatic(VY_AUTO_SET_SKIP, 7);
    Tell<uint32_t>(vy_AutoParameter, VY_AUTO_PARAMETER_SET_WB_KIND, VY_WB_KIND_GAINS);
    TellAutomatic(VY_AUTO_SET_WB_OFFSETS, -5, 9);
    TellAutomatic(VY_AUTO_SET_WB_GAINS, 10, 90);
    TellAutomatic(VY_AUTO_SET_WB_SPEED, 44);
    TellAutomatic(VY_AUTO_SET_WB_HYSTERESIS, 3);
    TellAutomatic(VY_AUTO_SET_WB_SKIP, 8);

    Tell<uint32_t>(vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_SET_MODE, 2);
    Tell<uint32_t>(vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_SET_DELAY, 90);
    Tell<uint32_t>(vy_Trigger, VY_TRIGGER_SET_BURST, 3);
    EXPECT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    EXPECT_EQ(vy_SetTriggerDelay(handle, 500), 0);
    EXPECT_EQ(vy_SetTimeout(handle, 0, 1234), 0);
    Tell<uint32_t>(vy_IO, VY_IO_SET_FLASH_MODE, VY_FLASH_TRIGGERED_HIGH);
    Tell<uint32_t>(vy_IO, VY_IO_SET_DIRECTION, 1);
    Tell<uint32_t>(vy_IO, VY_IO_SET, 1);
    // Saved as a frequency of 200000 and a duty cycle of 50000, not as 100 and 0.25. The share is
    // still there: 50000 / 200000 = 0.25.
    Tell(vy_IO, VY_IO_SET_PWM, VY_POINT{100, 0.25});
    Tell<uint32_t>(vy_IO, VY_IO_SET_PWM_GPIOS, 2);

    double rate = 0;
    // The camera can't reach each rate and time exactly, so the file has the values reached:
    // 7.999516 for 8, and 12.506703 for the exposure of 12.5 below. Both depend on the pixel clock
    // and the image size, which have been set before.
    EXPECT_EQ(vy_SetFrameRate(handle, 8, &rate), 0);
    Tell(vy_Exposure, VY_EXPOSURE_SET, 12.5);
    Tell<uint32_t>(vy_IO, VY_IO_SET_FLASH_AUTO, 1);
    Tell(vy_IO, VY_IO_SET_FLASH, VY_PAIR{100, 2000});
    for (const int32_t automatic :
         {VY_AUTO_SET_EXPOSURE, VY_AUTO_SET_ONCE, VY_AUTO_SET_WB, VY_AUTO_SET_WB_ONCE})
        TellAutomatic(automatic, 1);
}

// What a file then has in place of a new camera's lines
constexpr const char* kChangedLines = R"(Start X=64
Start Y=32
Start X absolute=1
Start Y absolute=1
Width=1024
Height=768
Pixelclock=59
Framerate=7.999516
Exposure=12.506703
VY_SET_CM_RGB32=4
Colormode=2
Gamma=1.600000
Blacklevel Offset=77
Hotpixel Mode=1
Hotpixel Threshold=5
Adaptive hotpixel correction enable=1
Adaptive hotpixel correction mode=2
Adaptive hotpixel correction sensitivity=5
AllowRawWithLut=1
Master=30
Red=20
Green=10
Blue=40
GainBoost=1
EdgeEnhancementFactor=3
RopEffect=8
Color correction=0
Color_correction_satU=115
Color_correction_satV=80
Brightness exposure control=1
Brightness control once=1
Brightness reference=100
Brightness speed=33
Brightness max gain=60
Brightness max exposure=20.000000
Brightness Aoi Left=80
Brightness Aoi Top=40
Brightness Aoi Width=100
Brightness Aoi Height=60
Brightness Hysteresis=5
Auto WB control=1
Auto WB type=1
Auto WB RGB color model=0
Auto WB offsetR=-5
Auto WB offsetB=9
Auto WB gainMin=10
Auto WB gainMax=90
Auto WB speed=44
Auto WB Aoi Left=96
Auto WB Aoi Top=48
Auto WB Aoi Width=200
Auto WB Aoi Height=100
Auto WB Once=1
Auto WB Hysteresis=3
Brightness Skip Frames Freerun Mode=7
Auto WB Skip Frames Freerun Mode=8
Trigger mode=2
Trigger timeout=1234
Trigger delay=500
Trigger debounce mode=2
Trigger debounce delay time=90
Trigger burst size=3
Flash strobe=131072
Flash delay=100
Flash duration=2000
Flash auto freerun=1
PWM mode=2
PWM frequency=200000
PWM dutycycle=50000
GPIO state=1
GPIO direction=3
GPIO1 Config=2
GPIO2 Config=8
)";

TEST_F(ParameterSet, ComesBackFromAFile)
{
    ChangeSettings();
    const std::string changed = Settings();
    std::istringstream lines(kChangedLines);
    // The line breaks on both sides make sure that a whole line matches: Width=1024 would
    // otherwise also be found in Width=10240.
    for (std::string line; std::getline(lines, line);)
        EXPECT_NE(changed.find('\n' + line + '\n'), changed.npos) << line;
    // The two texts show that the library reports the same settings. The registers show that the
    // camera itself was told the same.
    const auto registers = camera->Registers();
    OpenAnew();
    EXPECT_EQ(Load(changed), 0);
    EXPECT_EQ(Differences(changed, Settings()), "");
    EXPECT_EQ(camera->Registers(), registers);
}

TEST_F(ParameterSet, ComesBackFromTheCamera)
{
    EXPECT_EQ(Ask(VY_PARAMETER_SET_EXISTS), 0u);
    EXPECT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_LOAD, nullptr, 0), VY_ERROR_NO_PARAMETER_SET);
    ChangeSettings();
    const std::string changed = Settings();
    EXPECT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_SAVE, nullptr, 0), 0);
    EXPECT_EQ(Ask(VY_PARAMETER_SET_EXISTS), 1u);
    EXPECT_EQ(Ask(VY_PARAMETER_SET_COUNT), 1u);

    // Both ways to write the slashes name the same set. Each round begins with a camera that was
    // closed and without power, so the settings can only come from its memory.
    for (const char* name : {"/cam/set1", "\\cam\\set1"}) {
        OpenAnew();
        EXPECT_EQ(vy_LoadParameters(handle, name), 0);
        EXPECT_EQ(Differences(changed, Settings()), "");
    }
    EXPECT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_ERASE, nullptr, 0), 0);
    EXPECT_EQ(Ask(VY_PARAMETER_SET_EXISTS), 0u);
}

TEST_F(ParameterSet, TheSecondSetIsAnotherOne)
{
    ASSERT_EQ(vy_SetHardwareGain(handle, 22, 0, 0, 0), 0);
    EXPECT_EQ(vy_SaveParameters(handle, "/cam/set2"), 0);
    ASSERT_EQ(vy_SetHardwareGain(handle, 11, 0, 0, 0), 0);
    EXPECT_EQ(vy_SaveParameters(handle, "/cam/set1"), 0);
    // If both names meant one place, the later save of 11 would have replaced 22 and show up here.
    EXPECT_EQ(vy_LoadParameters(handle, "/cam/set2"), 0);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, 0, 0, 0), 22);
    EXPECT_EQ(vy_LoadParameters(handle, "/cam/set1"), 0);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, 0, 0, 0), 11);
}

TEST_F(ParameterSet, BelongsToSimilarModels)
{
    // The table shows the rule for names. Without a star the letters KA may be missing, but C or M
    // and upper case must agree. A star in front also lets M pass for C and 9 for the first 3,
    // while a different second digit is still refused. A # alone fits.
    const struct
    {
        const char* sensor;
        bool fits;
    } rows[] = {
        {"VY324KA-C", true},  {"VY324-C", true},    {"VY324KA-M", false},  {"vy324ka-c", false},
        {"*VY324KA-M", true}, {"*VY924KA-C", true}, {"*VY334KA-C", false}, {"#", true},
    };
    for (const auto& row : rows)
        EXPECT_EQ(Load("[Sensor]\nSensor=" + std::string(row.sensor) + "\n") == 0, row.fits) << row.sensor;
}

TEST_F(ParameterSet, MayKeepOtherSettings)
{
    ASSERT_EQ(vy_SetHardwareGain(handle, 30, 0, 0, 0), 0);
    const std::string part = "[Sensor]\nSensor=#\n[Parameters]\nGamma=2.2\n";
    const std::string keep = "[Ini File Settings]\nSettings replacement method=1\n";
    // Gamma is the one setting in the text. With replacement method 1 the gain of 30 survives the
    // loading; without it, below, the gain goes back to 0, and the method is no longer in the
    // saved file.
    EXPECT_EQ(Load(part + keep), 0);
    EXPECT_EQ(vy_SetGamma(handle, VY_GET_GAMMA), 220);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, 0, 0, 0), 30);
    EXPECT_NE(Settings().find("Settings replacement method=1"), std::string::npos);
    EXPECT_EQ(Load(part), 0);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, 0, 0, 0), 0);
    EXPECT_EQ(Settings().find("Settings replacement method"), std::string::npos);
}

TEST_F(ParameterSet, RefusesWrongArguments)
{
    uint64_t large = 0;
    EXPECT_EQ(vy_ParameterSet(handle, 8, nullptr, 0), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_EXISTS, &large, sizeof large), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_COUNT, nullptr, 4), 123);
    // A name of 300 characters is refused as an argument, whereas a short name of a missing file
    // gets as far as the attempt to open it.
    EXPECT_EQ(vy_LoadParameters(handle, std::string(300, 'x').c_str()), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_LoadParameters(handle, (folder / "missing.ini").c_str()), VY_ERROR_FILE_OPEN);
    EXPECT_EQ(vy_SaveParameters(handle, (folder / "no" / "folder.ini").c_str()), -1);
}

TEST_F(ParameterSet, WakesTheCameraOnlyWhenItCanBeUsed)
{
    ASSERT_EQ(vy_CameraStatus(handle, VY_STATUS_STANDBY, 1), 0);
    const auto sleeps = [&] { return vy_CameraStatus(handle, VY_STATUS_STANDBY, VY_GET_STATUS); };
    // The order goes from failure to success on one sleeping camera: a missing file and a sensor
    // that doesn't fit must leave it in standby, and only a set that is really loaded wakes it.
    EXPECT_EQ(vy_LoadParameters(handle, (folder / "missing.ini").c_str()), VY_ERROR_FILE_OPEN);
    EXPECT_EQ(sleeps(), 1);
    EXPECT_NE(Load("[Sensor]\nSensor=another\n"), 0);
    EXPECT_EQ(sleeps(), 1);
    EXPECT_EQ(Load("[Sensor]\nSensor=#\n"), 0);
    EXPECT_EQ(sleeps(), 0);
}

TEST_F(ParameterSet, IsNotSavedWhenNobodyNamesAFile)
{
    const char* path = std::getenv("PATH");
    // Copied, because the setenv below may make the pointer from getenv invalid. PATH belongs to
    // the whole process and has to be put back for the tests that follow.
    const std::string before = path ? path : "";
    setenv("PATH", folder.c_str(), 1); // there is no program for dialogs
    EXPECT_EQ(vy_SaveParameters(handle, nullptr), -1);
    EXPECT_EQ(vy_ParameterSet(handle, VY_PARAMETER_SET_SAVE_FILE, nullptr, 0), -1);
    setenv("PATH", before.c_str(), 1);
}

TEST(ParameterSets, ComeBackOnEveryKindOfCamera)
{
    const SettingsFolder settings;
    const std::string first = settings.Path() / "a.ini", second = settings.Path() / "b.ini";
    for (uint16_t sensor : {7, 8, 550}) {
        for (bool network : {false, true}) {
            sim::World world;
            network ? world.PlugGigE({.sensorId = sensor}) : world.Plug({.sensorId = sensor});
            uint32_t handle = 0;
            ASSERT_EQ(vy_InitCamera(&handle, 0), 0);
            // Only factors the camera offers are used. Where it has neither, half is 0 and the
            // round goes on without binning.
            const int32_t half =
                vy_SetSubSampling(handle, VY_GET_BINNING_CAPS) & (VY_BINNING_X2 | VY_BINNING_Y2);
            EXPECT_EQ(vy_SetSubSampling(handle, half), 0);
            EXPECT_EQ(vy_SetImageAOI(handle, 64, 32, 320, 240), 0);
            EXPECT_EQ(vy_SaveParameters(handle, first.c_str()), 0);
            EXPECT_EQ(vy_ResetToDefault(handle), 0);
            EXPECT_EQ(vy_SetSubSampling(handle, VY_GET_BINNING), 0);
            EXPECT_EQ(vy_LoadParameters(handle, first.c_str()), 0);
            EXPECT_EQ(vy_SaveParameters(handle, second.c_str()), 0);
            EXPECT_EQ(Differences(ReadText(first), ReadText(second)), "") << sensor << " network " << network;
            EXPECT_EQ(vy_ExitCamera(handle), 0);
        }
    }
}

// The user can choose a set that every camera loads when it opens.
TEST(InitialParameterSet, IsLoadedWhenTheCameraOpens)
{
    const SettingsFolder settings;
    sim::World world;
    world.Plug({.sensorId = 551});
    uint32_t handle = 0, first = 1, none = 0;
    ASSERT_EQ(vy_InitCamera(&handle, 0), 0);
    ASSERT_EQ(vy_SetHardwareGain(handle, 42, 0, 0, 0), 0);
    ASSERT_EQ(vy_SaveParameters(handle, "/cam/set1"), 0);
    ASSERT_EQ(vy_ExitCamera(handle), 0);
    // 0 comes first, to show that the gain of 42 is not simply left over from the earlier opening.
    // With 1 the camera loads its first set while it opens, so the choice must be made before
    // vy_InitCamera.
    for (uint32_t* set : {&none, &first}) {
        handle = 0;
        ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_INITIAL_PARAMETERS, set, sizeof *set), 0);
        ASSERT_EQ(vy_InitCamera(&handle, 0), 0);
        EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, 0, 0, 0), *set ? 42 : 0);
        EXPECT_EQ(vy_ExitCamera(handle), 0);
    }
}

TEST_F(ParameterSet, KeepsTheDepthThatWasChosen)
{
    const auto depth = [&] {
        uint32_t value = 0;
        EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_GET_BIT_DEPTH, &value, sizeof value), 0);
        return value;
    };
    for (const std::string& place : {(folder / "set.ini").string(), std::string("/cam/set1")}) {
        Tell<uint32_t>(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_BIT_DEPTH, 4);
        ASSERT_EQ(vy_SaveParameters(handle, place.c_str()), 0);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        // The reset must really have changed the depth, or reading 4 after the loading would prove
        // nothing.
        ASSERT_EQ(depth(), 2u);
        ASSERT_EQ(vy_LoadParameters(handle, place.c_str()), 0);
        EXPECT_EQ(depth(), 4u) << place;
    }
    Tell<uint32_t>(vy_DeviceFeature, VY_DEVICE_FEATURE_SET_BIT_DEPTH, 0);
    EXPECT_EQ(depth(), 2u) << "as the colour mode needs";
}

struct ParameterSetOfAnyCamera : ParameterSet
{
    // Left empty so that no camera is opened beforehand. A test has to call Open itself before it
    // uses handle, also through Settings, Load or Model.
    void SetUp() override {}

    std::string Model()
    {
        VY_SENSOR_INFO sensor{};
        EXPECT_EQ(vy_GetSensorInfo(handle, &sensor), 0);
        return sensor.model;
    }
};

TEST_F(ParameterSetOfAnyCamera, IsTakenBackWhateverItsName)
{
    Open(world.Plug({.sensorId = 550}));
    // The camera then reports the name without the first three letters. The text has 13
    // characters; the array of 18 is written whole, with its zeros.
    char tag[18] = "EMNVY32KP PoE";
    ASSERT_EQ(vy_WriteEEPROMEx(handle, 2, 300, tag, sizeof tag, VY_EEPROM_KEY), 0);
    ASSERT_EQ(Model(), "VY32KP PoE");
    ASSERT_EQ(vy_SetHardwareGain(handle, 40, VY_KEEP, VY_KEEP, VY_KEEP), 0);
    const std::string settings = Settings();
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, 0, 0, 0), 0);
    EXPECT_EQ(Load(settings), 0);
    EXPECT_EQ(vy_SetHardwareGain(handle, VY_GET_GAIN, 0, 0, 0), 40);
}

TEST_F(ParameterSetOfAnyCamera, MayComeFromATriggerWithoutABurst)
{
    Open(world.PlugGigE({.sensorId = 550}));
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_FREERUN_RISING), 0);
    const std::string saved = Settings();
    // The file must really hold a burst of 0, since the point is that loading accepts it.
    ASSERT_NE(saved.find("Trigger burst size=0"), std::string::npos);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_OFF), 0);
    EXPECT_EQ(Load(saved), 0);
}

TEST_F(ParameterSetOfAnyCamera, BearsTheListedNameOfSomeProducts)
{
    Open(world.Plug({.sensorId = 550, .model = "Built-in camera", .usbProductId = 2632}));
    EXPECT_EQ(Model(), "Built-in camera");
    EXPECT_NE(Settings().find("Sensor=Built-in camera"), std::string::npos);
}

TEST_F(ParameterSetOfAnyCamera, MayTellTheFormerNameOfTheModuleWith8Megapixels)
{
    Open(world.Plug({.sensorId = 77}));
    EXPECT_EQ(Load("[Sensor]\nSensor=VY388KA-C\n"), 0);
    // One letter differs, and the set is refused: the former name is an exception, not a looser
    // comparison.
    EXPECT_EQ(Load("[Sensor]\nSensor=VY388KB-C\n"), VY_ERROR_CAMERA_TYPE);
}

TEST_F(ParameterSetOfAnyCamera, KeepsTheFrameRateToTheRow)
{
    const auto rate = [&] {
        double value = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &value), 0);
        return value;
    };
    for (const uint16_t sensorId : {7, 12, 129, 147, 550}) {
        Open(world.Plug({.sensorId = sensorId}));
        for (const double wanted : {1.9, 3.358388, 5.0, 7.3, 9.1, 15.0}) {
            double reached = 0;
            ASSERT_EQ(vy_SetFrameRate(handle, wanted, &reached), 0);
            const double before = rate();
            ASSERT_EQ(Load(Settings()), 0);
            // Compared for equality although the file holds six decimals. Loading must therefore
            // find the same frame timing again, not one close to it; the set in the camera has to
            // do the same.
            EXPECT_EQ(rate(), before) << sensorId << " at " << wanted;
            ASSERT_EQ(vy_SaveParameters(handle, "/cam/set1"), 0);
            ASSERT_EQ(vy_LoadParameters(handle, "/cam/set1"), 0);
            EXPECT_EQ(rate(), before) << sensorId << " at " << wanted << ", by the camera";
        }
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        camera->Unplug();
    }
}

TEST_F(ParameterSetOfAnyCamera, IsResetToTheFrameRateOfANewCamera)
{
    const struct
    {
        uint16_t sensorId;
        // The functions below capture by reference, so each uses the handle that is open when it
        // is called, not the one from when the table was made.
        std::function<int32_t()> slowDown;
    } rows[] = {
        {109, [&] { return vy_SetGainBoost(handle, 1); }},
        {522, [&] { return vy_SetColorMode(handle, VY_CM_MONO8); }},
    };
    for (const auto& row : rows) {
        Open(world.Plug({.sensorId = row.sensorId}));
        double before = 0, slower = 0, after = 0;
        ASSERT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &before), 0);
        ASSERT_EQ(row.slowDown(), 0);
        ASSERT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &slower), 0);
        // Without a real slowdown the comparison after the reset would hold even if the reset did
        // nothing.
        EXPECT_LT(slower, before);
        ASSERT_EQ(vy_ResetToDefault(handle), 0);
        ASSERT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &after), 0);
        EXPECT_EQ(after, before) << row.sensorId;
        ASSERT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
        camera->Unplug();
    }
}

TEST_F(ParameterSet, IsNotSavedWithoutTheCamera)
{
    const std::string before = Settings();
    camera->Unplug();
    // Aims at the file that Settings has just written. A failed save must leave its old content
    // alone, neither empty nor half written.
    EXPECT_NE(vy_SaveParameters(handle, (folder / "now.ini").c_str()), 0);
    EXPECT_EQ(ReadText(folder / "now.ini"), before);
}

}
