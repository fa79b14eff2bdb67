// Automatic exposure, gain and white balance on what a simulated camera sees.
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;

constexpr int32_t kNotSupported = 155, kInvalidParameter = 125, kBadPointer = 123;

struct Automatic : CameraTest
{
    static constexpr uint32_t kSkip = 12; // images that are under way when a setting changes
    const int32_t columns = 320, lines = 240;
    Memory memory;

    void SetUp() override
    {
        Open(world.Plug({.sensorId = 551}));
        ASSERT_EQ(vy_SetColorMode(handle, VY_SET_CM_RGB24), 0);
        Set(VY_AUTO_SET_SKIP, kSkip);
        Set(VY_AUTO_SET_WB_SKIP, kSkip);
    }

    void Watch(sim::Pattern pattern)
    {
        camera->FramePeriod(5ms);
        camera->Pattern(pattern);
        VY_RECT area{0, 0, columns, lines};
        ASSERT_EQ(vy_AOI(handle, VY_AOI_SET, &area, sizeof area), 0);
        width = columns;
        height = lines;
        ASSERT_EQ(vy_SetFrameRate(handle, 10, nullptr), 0); // leaves room for the exposure
        memory = Allocate(24);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    }

    int32_t Tell(int32_t command, double value, double other = 0)
    {
        return vy_SetAutoParameter(handle, command, &value, &other);
    }

    void Set(int32_t command, double value, double other = 0)
    {
        EXPECT_EQ(Tell(command, value, other), 0) << std::hex << command;
    }

    double Get(int32_t command)
    {
        double value = -99, other = -99;
        EXPECT_EQ(vy_SetAutoParameter(handle, command, &value, &other), 0) << std::hex << command;
        return value;
    }

    VY_AUTO_INFO Info()
    {
        VY_AUTO_INFO info{};
        vy_GetAutoInfo(handle, &info); // the camera has no functions of its own to tell
        return info;
    }

    bool Becomes(auto condition)
    {
        const auto end = std::chrono::steady_clock::now() + 20s;
        while (!condition()) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            std::this_thread::sleep_for(2ms);
        }
        return true;
    }

    int32_t Gain() { return vy_SetHardwareGain(handle, VY_GET_GAIN, 0, 0, 0); }

    double Exposure()
    {
        double ms = 0;
        EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_GET, &ms, sizeof ms), 0);
        return ms;
    }
};

TEST_F(Automatic, ExposureReachesTheReferenceAndSwitchesOffOnce)
{
    RegisteredEvent done(handle, VY_EV_BRIGHTNESS_DONE);
    Watch(sim::Wall(120, 120, 120));
    double bright = 60; // ms
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &bright, sizeof bright), 0);
    Set(VY_AUTO_SET_ONCE, 1);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    EXPECT_EQ(Get(VY_AUTO_GET_EXPOSURE), 1);
    ASSERT_TRUE(Becomes([&] { return Get(VY_AUTO_GET_EXPOSURE) == 0; }));
    EXPECT_NEAR(Info().brightness, 128, 2);
    EXPECT_EQ(Info().status, 4u) << "off";
    EXPECT_LT(Exposure(), 45);
    EXPECT_EQ(Gain(), 0);
    EXPECT_EQ(done.TakeAll(1), 1u);
}

TEST_F(Automatic, InTheDarkTheLongestExposureComesBeforeTheGain)
{
    Watch(sim::Wall(3, 3, 3));
    double longest = 0;
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_MAX, &longest, sizeof longest), 0);
    Set(VY_AUTO_SET_EXPOSURE, 1);
    Set(VY_AUTO_SET_GAIN, 1);
    bool isGainEarly = false;
    ASSERT_TRUE(Becomes([&] {
        const int32_t gain = Gain();
        isGainEarly |= gain > 0 && Exposure() < longest - 0.1;
        return gain > 0 && Info().status == 2;
    }));
    EXPECT_FALSE(isGainEarly);

    camera->Pattern(sim::Wall(200, 200, 200));
    EXPECT_TRUE(Becomes([&] { return Gain() == 0 && std::abs(int(Info().brightness) - 128) <= 2; }));
    EXPECT_LT(Exposure(), longest);
}

TEST_F(Automatic, WhiteBalanceMakesGreyOfGrey)
{
    RegisteredEvent done(handle, VY_EV_WB_DONE);
    Watch(sim::Wall(110, 100, 70));
    Set(VY_AUTO_SET_WB_ONCE, 1);
    Set(VY_AUTO_SET_WB, 1);
    ASSERT_TRUE(Becomes([&] { return Get(VY_AUTO_GET_WB) == 0; }));
    EXPECT_EQ(done.TakeAll(1), 1u);

    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    const auto* pixel = reinterpret_cast<uint8_t*>(memory.address) + 100 * memory.pitch + 300;
    EXPECT_NEAR(pixel[0], pixel[1], 6) << "blue";
    EXPECT_NEAR(pixel[2], pixel[1], 6) << "red";
}

TEST_F(Automatic, WhiteLevelKeepsAShareOfWhitePixels)
{
    Watch(sim::Scene);
    VY_PEAK_WHITE configuration{
        .version = 1, .skip_frames = kSkip, .tolerance = 10, .target = 20, .channel = 7};
    ASSERT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG, &configuration,
                               sizeof configuration),
              0);
    uint32_t mode = 2;
    ASSERT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_SET_PEAK_WHITE, &mode, sizeof mode), 0);
    const auto isOff = [&] {
        EXPECT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_GET_PEAK_WHITE, &mode, sizeof mode), 0);
        return mode == 0;
    };
    ASSERT_TRUE(Becomes(isOff));
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    int white = 0;
    for (int32_t y = 0; y < lines; ++y)
        for (int32_t x = 0; x < columns; ++x) {
            const char* pixel = memory.address + y * memory.pitch + 3 * x;
            white += std::all_of(pixel, pixel + 3, [](char value) { return uint8_t(value) == 255; });
        }
    EXPECT_NEAR(100.0 * white / (columns * lines), 20, 6) << "%";
}

TEST_F(Automatic, SettingsAreKeptWithinTheirLimits)
{
    struct Case
    {
        int32_t set, get;
        double value, kept;
    };
    for (const Case& c : std::vector<Case>{{VY_AUTO_SET_REFERENCE, VY_AUTO_GET_REFERENCE, 90, 90},
                                           {VY_AUTO_SET_HYSTERESIS, VY_AUTO_GET_HYSTERESIS, 11, 10},
                                           {VY_AUTO_SET_WB_HYSTERESIS, VY_AUTO_GET_WB_HYSTERESIS, -1, 10},
                                           {VY_AUTO_SET_WB_OFFSETS, VY_AUTO_GET_WB_OFFSETS, -80, -50},
                                           {VY_AUTO_SET_WB_GAINS, VY_AUTO_GET_WB_GAINS, 7, 7},
                                           {VY_AUTO_SET_SPEED, VY_AUTO_GET_SPEED, 100, 100},
                                           {VY_AUTO_SET_GAIN_MAX, VY_AUTO_GET_GAIN_MAX, 101, 100}}) {
        Set(c.set, c.value, 80);
        EXPECT_EQ(Get(c.get), c.kept) << std::hex << c.set;
    }
    EXPECT_EQ(Get(VY_AUTO_REFERENCE_DEFAULT), 128);
}

TEST_F(Automatic, WrongCommandsAreRefused)
{
    for (int32_t command : {0x7FFF, 0x802A, 0x880A, 0x8818})
        EXPECT_EQ(Tell(command, 1), kInvalidParameter) << std::hex << command;
    EXPECT_EQ(vy_SetAutoParameter(handle, VY_AUTO_SET_REFERENCE, nullptr, nullptr), kInvalidParameter);
    EXPECT_EQ(Tell(VY_AUTO_SET_WB_GAINS, std::nan("")), kInvalidParameter);
    EXPECT_EQ(Tell(VY_AUTO_SET_SPEED, 101), -1);
    EXPECT_EQ(Tell(VY_AUTO_SET_WB_SPEED, -1), -1);
    EXPECT_EQ(Tell(VY_AUTO_SET_RATE, 1), -1) << "the exposure isn't automatic";
    EXPECT_EQ(Tell(VY_AUTO_SET_FACES, 1), kNotSupported);

    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    EXPECT_EQ(Tell(VY_AUTO_SET_WB, 1), -1);
    EXPECT_EQ(vy_SetWhiteBalance(handle), -1);
}

TEST_F(Automatic, WhiteBalanceHasKindsAndModels)
{
    const auto ask = [&](uint32_t command, uint32_t value = 0) {
        EXPECT_EQ(vy_AutoParameter(handle, command, &value, sizeof value), 0) << command;
        return value;
    };
    const auto tell = [&](uint32_t command, uint32_t value) {
        return vy_AutoParameter(handle, command, &value, sizeof value);
    };
    EXPECT_EQ(ask(VY_AUTO_PARAMETER_WB_KINDS), 3u);
    EXPECT_EQ(ask(VY_AUTO_PARAMETER_WB_VALUE, 1), 0u);
    EXPECT_EQ(ask(VY_AUTO_PARAMETER_WB_VALUE, 2), 31u);
    EXPECT_EQ(tell(VY_AUTO_PARAMETER_SET_WB_MODEL, 4), 0);
    EXPECT_EQ(ask(VY_AUTO_PARAMETER_GET_WB_MODEL), 4u);
    EXPECT_EQ(tell(VY_AUTO_PARAMETER_SET_WB_MODEL, 3), kInvalidParameter);
    EXPECT_EQ(tell(VY_AUTO_PARAMETER_SET_WB_KIND, 3), kInvalidParameter);
    EXPECT_EQ(tell(VY_AUTO_PARAMETER_SET_WB_KIND, 1), 0);
    EXPECT_EQ(tell(VY_AUTO_PARAMETER_SET_WB_MODEL, 4), kNotSupported);
    EXPECT_EQ(tell(12, 0), kNotSupported);
    uint32_t value = 0;
    EXPECT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_WB_KINDS, &value, 8), kInvalidParameter);
    EXPECT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_WB_KINDS, nullptr, 4), kBadPointer);
}

TEST_F(Automatic, WhiteLevelConfigurationIsTakenWholeOrNotAtAll)
{
    const auto call = [&](uint32_t command, VY_PEAK_WHITE& record) {
        return vy_AutoParameter(handle, command, &record, sizeof record);
    };
    VY_PEAK_WHITE standard{.version = 1}, read{.version = 1};
    ASSERT_EQ(call(VY_AUTO_PARAMETER_PEAK_WHITE_CONFIG_DEFAULT, standard), 0);
    EXPECT_EQ(standard.target, 20u);

    VY_PEAK_WHITE wanted = standard;
    wanted.granularity = 1;
    wanted.target = 155; // 15.5 %
    wanted.exposure_min = 2;
    EXPECT_EQ(call(VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG, wanted), 0);
    VY_PEAK_WHITE wrong = standard;
    wrong.area = {0, 0, width + 1, height};
    EXPECT_EQ(call(VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG, wrong), kInvalidParameter);
    ASSERT_EQ(call(VY_AUTO_PARAMETER_GET_PEAK_WHITE_CONFIG, read), 0);
    EXPECT_EQ(read.target, 155u);
    EXPECT_EQ(read.exposure_min, 2);

    VY_PEAK_WHITE_RANGES ranges{.version = 1};
    EXPECT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_PEAK_WHITE_RANGES, &ranges, sizeof ranges), 0);
    EXPECT_EQ(ranges.target.max, 200u);
    uint8_t old[87]{1};
    EXPECT_EQ(vy_AutoParameter(handle, VY_AUTO_PARAMETER_GET_PEAK_WHITE_CONFIG, old, sizeof old),
              kInvalidParameter)
        << "the older record can't tell the granularity";
}

TEST_F(Automatic, ColorTemperatureSetsTheGains)
{
    const auto ask = [&](uint32_t command) {
        uint32_t value = 0;
        EXPECT_EQ(vy_ColorTemperature(handle, command, &value, sizeof value), 0) << command;
        return value;
    };
    const auto set = [&](uint32_t kelvin) {
        return vy_ColorTemperature(handle, VY_COLOR_TEMPERATURE_SET, &kelvin, sizeof kelvin);
    };
    EXPECT_EQ(ask(VY_COLOR_TEMPERATURE_MODELS), 31u);
    EXPECT_EQ(ask(VY_COLOR_TEMPERATURE_MAX), 10000u);
    EXPECT_EQ(ask(VY_COLOR_TEMPERATURE_GET), 5000u);
    EXPECT_EQ(set(10001), kInvalidParameter);
    EXPECT_EQ(set(ask(VY_COLOR_TEMPERATURE_MIN) - 10), kInvalidParameter);

    EXPECT_EQ(set(3000), 0);
    const int32_t blueForWarmLight = vy_SetHardwareGain(handle, VY_GET_BLUE_GAIN, 0, 0, 0);
    EXPECT_EQ(set(9000), 0);
    EXPECT_GT(blueForWarmLight, vy_SetHardwareGain(handle, VY_GET_BLUE_GAIN, 0, 0, 0));
    EXPECT_EQ(ask(VY_COLOR_TEMPERATURE_GET), 9000u);
}

TEST_F(CameraTest, WithoutColorsThereIsNoColorTemperature)
{
    Open(world.Plug({.sensorId = 550}));
    uint32_t value = 0;
    EXPECT_EQ(vy_ColorTemperature(handle, VY_COLOR_TEMPERATURE_MAX, &value, sizeof value), kNotSupported);
}

}
