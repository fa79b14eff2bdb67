// Makes random settings, and tells which of them a camera loses when its cable is pulled, when it loads them
// from a file, or when the next program does. Run by hand; each run has a number, which stands for its camera
// and settings:
//
//     comes_back --gtest_brief=1                  all runs, 100 of them with cameras of the Zent SDK
//     comes_back --gtest_filter='Sensors/*/17'    one again
//     comes_back --gtest_random_seed=5            other settings
#include "tests/inside/zent_camera.h"
#include "tests/settings_folder.h"

#include <cmath>
#include <random>

namespace {

using Dice = std::mt19937;
using Values = std::vector<int32_t>;
using Command = int32_t(uint32_t camera, uint32_t command, void* parameter, uint32_t size);

struct Setting
{
    const char* name;
    std::function<int32_t(uint32_t camera, Dice& dice)> set;
    std::function<double(uint32_t camera)> get = {}; // of those that no image shows
};

int32_t OneOf(const Values& values, Dice& dice)
{
    return values[dice() % values.size()];
}

template <class Value = int32_t>
Value Ask(uint32_t camera, Command* function, uint32_t command)
{
    Value value{};
    function(camera, command, &value, sizeof value);
    return value;
}

// Of a function that answers the value when it gets `get` in its place.
Setting Plain(const char* name, auto function, int32_t get, const Values& values)
{
    return {name, [=](uint32_t camera, Dice& dice) { return function(camera, OneOf(values, dice)); },
            [=](uint32_t camera) { return function(camera, get); }};
}

Setting Word(const char* name, Command* function, uint32_t set, uint32_t get, const Values& values)
{
    const auto tell = [=](uint32_t camera, Dice& dice) {
        int32_t value = OneOf(values, dice);
        return function(camera, set, &value, sizeof value);
    };
    return {name, tell, [=](uint32_t camera) { return Ask(camera, function, get); }};
}

int32_t Automatic(uint32_t camera, uint32_t command, void* parameter, uint32_t)
{
    int32_t& value = *static_cast<int32_t*>(parameter);
    double number = value;
    const int32_t code = vy_SetAutoParameter(camera, int32_t(command), &number, nullptr);
    value = int32_t(number);
    return code;
}

int32_t SetArea(uint32_t camera, Dice& dice)
{
    const auto set = [&](uint32_t least, uint32_t most, uint32_t step, uint32_t command) {
        const auto min = Ask<VY_PAIR>(camera, vy_AOI, least), max = Ask<VY_PAIR>(camera, vy_AOI, most);
        const auto inc = Ask<VY_PAIR>(camera, vy_AOI, step);
        const auto choose = [&](int32_t from, int32_t to, int32_t by) { // often a limit
            const int32_t steps = by ? std::max((to - from) / by, 0) : 0;
            return from + by * OneOf({0, steps, int32_t(dice() % uint32_t(steps + 1))}, dice);
        };
        VY_PAIR wanted{choose(min.x, max.x, inc.x), choose(min.y, max.y, inc.y)};
        return vy_AOI(camera, command, &wanted, sizeof wanted);
    };
    const int32_t code = set(VY_AOI_SIZE_MIN, VY_AOI_SIZE_MAX, VY_AOI_SIZE_INC, VY_AOI_SET_SIZE);
    return code ? code : set(VY_AOI_POS_MIN, VY_AOI_POS_MAX, VY_AOI_POS_INC, VY_AOI_SET_POS);
}

int32_t SetClock(uint32_t camera, Dice& dice)
{
    std::vector<uint32_t> clocks(Ask<uint32_t>(camera, vy_PixelClock, VY_PIXEL_CLOCK_COUNT));
    vy_PixelClock(camera, VY_PIXEL_CLOCK_LIST, clocks.data(), uint32_t(4 * clocks.size()));
    return clocks.empty() ? 1 : vy_SetPixelClock(camera, clocks[dice() % clocks.size()]);
}

int32_t Trigger(uint32_t camera, int32_t mode) // a file always allows live images with it
{
    return vy_SetExternalTrigger(camera, mode) & ~VY_TRIGGER_ALLOW_LIVE;
}

double Rate(uint32_t camera)
{
    double rate = 0;
    vy_SetFrameRate(camera, VY_GET_FRAME_RATE, &rate);
    return std::round(rate * 20) / 20; // a file has some digits only
}

// Few cameras have them. The shutter mode is left out, for which a file has no place, and so is the shutter,
// which shares its place with line scan.
#define FEATURE(name, ...)                                                                                   \
    Word(#name, vy_DeviceFeature, VY_DEVICE_FEATURE_SET_##name, VY_DEVICE_FEATURE_GET_##name, {__VA_ARGS__})

constexpr size_t kBasicSettings = 11; // the first ones, on which many others depend
const Setting kSettings[]{
    {"area", SetArea},
    {"clock", SetClock, [](uint32_t camera) { return Ask(camera, vy_PixelClock, VY_PIXEL_CLOCK_GET); }},
    {"rate",
     [](uint32_t camera, Dice& dice) { return vy_SetFrameRate(camera, 3 + dice() % 999 / 9.0, nullptr); },
     Rate},
    {"exposure", [](uint32_t camera,
                    Dice& dice) { return vy_SetExposureTime(camera, dice() % 999 / 9.0 + 0.01, nullptr); }},
    {"knee points", [](uint32_t camera, Dice&) { return vy_EnableHdr(camera, 1); }},
    Plain("binning", vy_SetBinning, VY_GET_BINNING, {1, 2, 3, 12, 0x30}),
    Plain("subsampling", vy_SetSubSampling, VY_GET_BINNING, {1, 2, 3, 12, 0x30}),
    Plain("mirror", [](uint32_t camera, int32_t mirror) { return vy_SetRopEffect(camera, mirror, 1, 0); },
          VY_GET_MIRROR, {VY_MIRROR_UP_DOWN, VY_MIRROR_LEFT_RIGHT}),
    Plain("colour mode", vy_SetColorMode, VY_GET_COLOR_MODE,
          {VY_CM_SENSOR_RAW8, VY_CM_SENSOR_RAW10, VY_CM_SENSOR_RAW12, VY_CM_MONO8, VY_CM_MONO12, VY_CM_MONO16,
           VY_CM_BGR12_UNPACKED, VY_CM_RGB12_UNPACKED, VY_CM_RGBA12_UNPACKED, VY_CM_BGR10_PACKED,
           VY_CM_RGB8_PACKED}),
    Plain("global shutter", vy_SetGlobalShutter, VY_GET_GLOBAL_SHUTTER, {1}),
    Plain("trigger", Trigger, VY_GET_TRIGGER,
          {VY_TRIGGER_SOFTWARE, VY_TRIGGER_RISING, VY_TRIGGER_SOFTWARE | VY_TRIGGER_ALLOW_LIVE}),

    {"gains",
     [](uint32_t camera, Dice& dice) {
         const int32_t master = OneOf({0, 35, 100}, dice);
         return vy_SetHardwareGain(camera, master, OneOf({0, 40, 100}, dice), 20, 60);
     },
     [](uint32_t camera) { return vy_SetHardwareGain(camera, VY_GET_GAIN, 0, 0, 0); }},
    Plain("saturation", [](uint32_t camera, int32_t u) { return vy_SetSaturation(camera, u, 130); },
          VY_GET_SATURATION_U, {0, 70, 200}),
    {"colour correction",
     [](uint32_t camera, Dice& dice) {
         double factor = dice() % 101 / 100.0;
         return vy_SetColorCorrection(
             camera, VY_COLOR_CORRECTION_SENSORS_OWN | VY_COLOR_CORRECTION_WITH_FACTOR, &factor);
     }},
    Plain("gamma", vy_SetGamma, VY_GET_GAMMA, {40, 90, 160, 240}),
    Plain("hardware gamma", vy_SetHardwareGamma, VY_GET_HARDWARE_GAMMA, {1}),
    Plain("gain boost", vy_SetGainBoost, VY_GET_GAIN_BOOST, {1}),
    Plain("trigger delay", vy_SetTriggerDelay, VY_GET_TRIGGER_DELAY, {20, 777, 30000}),
    Plain("flash", vy_SetFlashStrobe, VY_GET_FLASH,
          {1, 2, 3, 4, 5, 6, 6 | VY_FLASH_GPIO_1, 5 | VY_FLASH_GPIO_2}),
    Plain("flash delay", [](uint32_t camera, int32_t us) { return vy_SetFlashDelay(camera, us, 300); },
          VY_GET_FLASH_DELAY, {0, 90, 4900}),
    Plain("flash duration", [](uint32_t camera, int32_t us) { return vy_SetFlashDelay(camera, us, us); },
          VY_GET_FLASH_DURATION, {20, 5000}),
    Word("burst", vy_Trigger, VY_TRIGGER_SET_BURST, VY_TRIGGER_GET_BURST, {2, 20}),
    Word("debounce", vy_TriggerDebounce, VY_TRIGGER_DEBOUNCE_SET_DELAY, VY_TRIGGER_DEBOUNCE_GET_DELAY,
         {1, 90, 16000}),
    Word("outputs", vy_IO, VY_IO_SET_DIRECTION, VY_IO_GET_DIRECTION, {1, 2, 3}),
    Word("black level", vy_Blacklevel, VY_BLACKLEVEL_SET, VY_BLACKLEVEL_GET, {0, 77, 255}),
    Word("black level mode", vy_Blacklevel, VY_BLACKLEVEL_SET_MODE, VY_BLACKLEVEL_GET_MODE, {0, 1}),
    Word("edges", vy_EdgeEnhancement, VY_EDGE_ENHANCEMENT_SET, VY_EDGE_ENHANCEMENT_GET, {1, 5, 9}),
    Word("reference", Automatic, VY_AUTO_SET_REFERENCE, VY_AUTO_GET_REFERENCE, {0, 60, 255}),
    Word("gain limit", Automatic, VY_AUTO_SET_GAIN_MAX, VY_AUTO_GET_GAIN_MAX, {0, 40, 100}),
    Word("speed", Automatic, VY_AUTO_SET_SPEED, VY_AUTO_GET_SPEED, {0, 33, 100}),

    FEATURE(LOG_MODE, 1, 2),
    FEATURE(SOURCE_GAIN, 2),
    FEATURE(BLACK_REFERENCE, 1),
    FEATURE(LEVEL_TRIGGER, 1),
    FEATURE(WIDE_CLOCK, 1),
    FEATURE(MERGE, 1, 2),
    FEATURE(LINE_SCAN, VY_FEATURE_LINE_SCAN),
    FEATURE(NOISE, 1),
    FEATURE(EFFECT, 1),
    FEATURE(WIDE_RANGE, 1),
    FEATURE(JPEG, 5),
    FEATURE(RAW_LUT, 1),
};

struct State
{
    std::vector<double> values; // of the settings, as the camera tells them
    Picture tiles, wall;        // which part of the sensor is shown, and how bright
};

class ComesBack : public SimulatedCameraTest, public testing::WithParamInterface<uint32_t>
{
protected:
    virtual void Plug()
    {
        const sim::Sensor& sensor = sim::Sensors()[GetParam() % sim::Sensors().size()];
        const auto& boards = sensor.model->boards;
        OpenSensor({.sensorId = sensor.id, .board = boards[GetParam() % boards.size()]});
        camera->FramePeriod({}); // as it is set
    }
    virtual void GiveEdge() { camera->Trigger(); }

    // Cuts a run that loses something down to the settings that it takes.
    void TryAll()
    {
        uint32_t mask = kAll;
        std::string lost = Run(mask);
        for (uint32_t bit = 1; !lost.empty() && bit < kAll; bit *= 2)
            if (const std::string less = Run(mask & ~bit); !less.empty()) {
                mask &= ~bit;
                lost = less;
            }
        EXPECT_EQ(lost, "");
    }

private:
    static constexpr uint32_t kAll = (1 << 10) - 1;

    // What was set, and what came back otherwise; empty when nothing did.
    std::string Run(uint32_t mask)
    {
        Plug();
        for (const int32_t control :
             {VY_AUTO_SET_SENSOR_BOTH, VY_AUTO_SET_SENSOR_EXPOSURE, VY_AUTO_SET_SENSOR_GAIN}) {
            double off = 0; // else the sensor may choose other values each time
            vy_SetAutoParameter(handle, control, &off, nullptr);
        }
        std::string settings;
        Dice dice(GetParam() + 1000 * uint32_t(GTEST_FLAG_GET(random_seed)));
        for (uint32_t bit = 1; bit < kAll; bit *= 2)
            if (Dice own(dice()); mask & bit)
                settings += Change(own) + ", ";
        const State before = Now();
        const std::string file = folder.Path() / "camera.ini";
        EXPECT_EQ(vy_SaveParameters(handle, file.c_str()), 0);
        const auto load = [&] { EXPECT_EQ(vy_LoadParameters(handle, file.c_str()), 0); };
        const std::pair<const char*, std::function<void()>> ways[]{
            {"asked again: ", [] {}},
            {"cable: ", [&] { PullTheCable(); }},
            {"file: ",
             [&] {
                 vy_ResetToDefault(handle);
                 load();
             }},
            {"next program: ",
             [&] {
                 Close();
                 OpenFirst();
                 load();
             }},
        };
        for (const auto& [name, go] : ways) {
            go();
            if (const std::string difference = Difference(before, Now()); !difference.empty())
                return settings + name + difference;
        }
        return "";
    }

    // What the camera refuses makes way for the next setting.
    std::string Change(Dice dice)
    {
        size_t i = dice() % (dice() % 2 ? kBasicSettings : std::size(kSettings));
        while (kSettings[i].set(handle, dice) != 0)
            i = (i + 1) % std::size(kSettings);
        return kSettings[i].name +
               (kSettings[i].get ? " " + std::to_string(int(kSettings[i].get(handle))) : "");
    }

    // Every other time during live images; not under a trigger, as they would change the mode of its flash.
    void PullTheCable()
    {
        const bool isLive = GetParam() % 2 &&
                            vy_SetExternalTrigger(handle, VY_GET_TRIGGER) == VY_TRIGGER_OFF &&
                            vy_CaptureVideo(handle, VY_DONT_WAIT) == 0;
        Replug();
        if (isLive) {
            EXPECT_GT(RegisteredEvent(handle, VY_EV_IMAGE).Take(kPatienceMs), 0u)
                << "no live images any more";
        }
        vy_StopLiveVideo(handle, VY_WAIT);
    }

    State Now()
    {
        State state;
        for (const Setting& setting : kSettings)
            state.values.push_back(setting.get ? setting.get(handle) : 0);
        state.tiles = Image(sim::Tiles);
        state.wall = Image(sim::Wall(60, 80, 50));
        return state;
    }

    // Empty when none comes, as with some settings.
    Picture Image(sim::Pattern pattern)
    {
        Prepare(vy_SetColorMode(handle, VY_GET_COLOR_MODE), vy_SetColorMode(handle, VY_GET_BITS_PER_PIXEL));
        Show(pattern);
        const bool waits = vy_SetExternalTrigger(handle, VY_GET_TRIGGER) & VY_TRIGGER_RISING;
        RegisteredEvent image(handle, VY_EV_IMAGE);
        int32_t code = vy_FreezeVideo(handle, waits ? VY_DONT_WAIT : patience);
        if (code != 0 && !waits) // some cameras have no single images
            code = vy_CaptureVideo(handle, patience);
        for (int edges = 0; waits && code == 0; ++edges) {
            GiveEdge();
            if (image.Take(500) != 0)
                break;
            code = edges == 10;
        }
        vy_StopLiveVideo(handle, VY_WAIT);
        return code == 0 ? InMemory() : Picture{};
    }

    static std::string Difference(const State& before, const State& after)
    {
        std::ostringstream text;
        for (size_t i = 0; i < before.values.size(); ++i)
            if (before.values[i] != after.values[i])
                text << kSettings[i].name << ' ' << before.values[i] << " -> " << after.values[i] << "; ";
        if (before.tiles != after.tiles)
            text << "another part of the sensor; ";
        if (before.wall != after.wall)
            text << "brightness " << before.wall.Mean() << " -> " << after.wall.Mean();
        return text.str();
    }

    const SettingsFolder folder;
};

TEST_P(ComesBack, OnEveryWay)
{
    TryAll();
}

struct ComesBackOfSdk : ZentCameraTest<ComesBack>
{
    void Plug() override
    {
        if (zent)
            zent->Unplug();
        OpenZent(
            {.model = zent_sim::Model(GetParam() % 4), .transport = zent_sim::Transport(GetParam() / 4 % 2)});
    }
    void GiveEdge() override { zent->Trigger(); }
};

TEST_P(ComesBackOfSdk, OnEveryWay)
{
    TryAll();
}

INSTANTIATE_TEST_SUITE_P(Sensors, ComesBack, testing::Range(0u, 300u));
INSTANTIATE_TEST_SUITE_P(Sdk, ComesBackOfSdk, testing::Range(0u, 100u));

}
