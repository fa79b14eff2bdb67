#include "base/errors.h"
#include "camera/imx/generation1.h"
#include "platform/system.h"
#include "tests/inside/board_of.h"
#include "tests/inside/capture_fixture.h"

namespace {

using camera::imx::CCameraSonyImx_GS_Gen1;

class Imx249 : public CaptureTest
{
protected:
    void SetUp() override
    {
        Open();
        Board& board = BoardOf(device->link);
        board.blockStatus = board.extended = true; // a camera with a fast link
        imx = std::make_unique<CCameraSonyImx_GS_Gen1>(550, *device, nullptr);
        ASSERT_EQ(imx->InitSensor(0), 0);
        ASSERT_EQ(imx->SetAoi({0, 0, 1935, 1215}, false), 0);
        double reached = 0;
        ASSERT_EQ(imx->SetFrameRate(25, {}, &reached), 0);
        ASSERT_EQ(imx->SetExposure(0, {}, &reached), 0);
    }

    std::vector<uint32_t> Timer() const
    {
        std::vector<uint32_t> words;
        for (uint32_t address = 0; address < 4; ++address)
            words.push_back(camera.Register(sim::Camera::TimerWords, address));
        return words;
    }

    std::vector<uint32_t> Sensor(uint32_t address, uint32_t count) const
    {
        std::vector<uint32_t> values;
        for (uint32_t i = 0; i < count; ++i)
            values.push_back(camera.Register(sim::Camera::SensorChip, address + i));
        return values;
    }

    using Words = std::vector<uint32_t>;
    platform::TimeLapse lapse;
    std::unique_ptr<CCameraSonyImx_GS_Gen1> imx;
    double value = 0;
};

TEST_F(Imx249, IsProgrammedForFullSizeAndLongestExposure)
{
    EXPECT_EQ(Timer(), (Words{2055, 1428, 2046, 14}));
    EXPECT_EQ(Sensor(0x300, 9), (Words{3, 0, 0, 0, 0, 0x90, 0x07, 0xC0, 0x04}));
    EXPECT_EQ(Sensor(0x458, 2), (Words{2, 0}));
    EXPECT_EQ(Sensor(0x402, 4), (Words{0, 0, 0, 0}));
    EXPECT_EQ(Sensor(0x200, 1), (Words{0})) << "out of standby";
    EXPECT_EQ(camera.Register(sim::Camera::Fpga, 0x123), 0x121u);
    imx->GetFrameRate({}, &value);
    EXPECT_NEAR(value, 24.9946, 1e-4);
    imx->GetExposure({}, &value);
    EXPECT_NEAR(value, 39.828, 1e-3);
}

TEST_F(Imx249, OnASlowLinkStartsWithTheHighestRateOfItsFirstArea)
{
    BoardOf(device->link).blockStatus = false;
    imx = std::make_unique<CCameraSonyImx_GS_Gen1>(550, *device, nullptr);
    ASSERT_EQ(imx->InitSensor(0), 0);
    ASSERT_EQ(imx->SetAoi({0, 0, 1935, 1215}, false), 0);
    EXPECT_EQ(device->link.GetFramePeriodMs(), 97u) << "what an open waits for";
    EXPECT_EQ(Timer()[0], 1253u);
    imx->GetFrameRate({}, &value);
    EXPECT_NEAR(value, 10.245, 1e-3);
}

TEST_F(Imx249, ExposesInWholeLines)
{
    EXPECT_EQ(imx->SetExposure(10, {}, &value), 0);
    EXPECT_NEAR(value, 9.99643, 1e-5);
    EXPECT_EQ(Timer(), (Words{2055, 1428, 513, 1544}));
}

TEST_F(Imx249, TheLongestExposureIsTheFrameLessItsFirstLines)
{
    const double lineMs = 1440 / 74e3;
    ASSERT_EQ(imx->SetFrameRate(1000 / (1300 * lineMs), {}, &value), 0);
    double shortest = 0, longest = 0, step = 0;
    imx->GetExposureRangeForTiming(&shortest, &longest, &step, {});
    EXPECT_NEAR(longest, (1300 - 10) * lineMs + 0.01373, 1e-9);
    ASSERT_EQ(imx->SetTriggerMode(1), 0);
    imx->GetExposureRangeForTiming(&shortest, &longest, &step, {});
    EXPECT_NEAR(longest, (1300 - 13) * lineMs + 0.01373, 1e-9);
}

TEST_F(Imx249, OffersTheClocksOfBoardAndBitDepth)
{
    const auto clocks = [&] {
        uint32_t count = 0;
        EXPECT_EQ(imx->GetPixelClockCount(&count), 0);
        Words list(count);
        EXPECT_EQ(imx->GetPixelClockList(list.data()), 0);
        return list;
    };
    const auto set = [&](uint32_t command, uint32_t word) {
        return imx->DeviceFeature(command, &word, sizeof word);
    };
    EXPECT_EQ(clocks(), (Words{30, 59, 118}));
    EXPECT_EQ(imx->ApplyPixelClock(110, 0), kInvalidParameter);
    EXPECT_EQ(set(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 1), 0);
    EXPECT_EQ(clocks(), (Words{30, 59, 118, 140}));
    EXPECT_EQ(imx->SetLongExposure(1), 0);
    EXPECT_EQ(clocks(), (Words{30, 59, 80, 118, 140}));
    EXPECT_EQ(imx->SetLongExposure(0), 0);
    BoardOf(device->link).highPixelClocks = false;
    EXPECT_EQ(clocks().size(), 14u);
    BoardOf(device->link).extended = false;
    EXPECT_EQ(clocks(), (Words{10, 20, 30, 40}));
    BoardOf(device->link).highPixelClocks = BoardOf(device->link).extended = true;

    EXPECT_EQ(set(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 3), kInvalidParameter);
    EXPECT_EQ(set(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 4), 0);
    EXPECT_EQ(clocks(), (Words{25, 49, 99, 120}));
    uint32_t clock = 0;
    imx->GetDeviceClockFrequency(&clock);
    EXPECT_EQ(clock, 120u) << "the nearest to 118";
    EXPECT_EQ(Sensor(0x214, 1), (Words{1}));
    EXPECT_EQ(Sensor(0x21C, 1), (Words{0x41})) << "two lanes, 12 bits";
    EXPECT_EQ(camera.Register(sim::Camera::Fpga, 0x123) & 0x300, 0x200u);
}

TEST_F(Imx249, KeepsItsSettingsThroughStandby)
{
    uint32_t master = 50;
    uint32_t keep = ~0u;
    EXPECT_EQ(imx->SetHardwareGain(&master, &keep, &keep, &keep, 0), 0);
    EXPECT_EQ(imx->SetAoi({100, 50, 739, 529}, false), 0);
    EXPECT_EQ(imx->SetFrameRate(10, {}, &value), 0);
    EXPECT_EQ(imx->SetExposure(5, {}, &value), 0);
    const Words timer = Timer();
    const Words window = Sensor(0x300, 9);
    EXPECT_EQ(window, (Words{3, 96, 0, 50, 0, 0x80, 0x02, 0xE0, 0x01}));

    EXPECT_EQ(imx->BeginStandby(), 0);
    EXPECT_EQ(Sensor(0x200, 1), (Words{1}));
    EXPECT_EQ(imx->EndStandby(), 0);
    EXPECT_EQ(Sensor(0x200, 1), (Words{0}));
    EXPECT_EQ(Timer(), timer);
    EXPECT_EQ(Sensor(0x300, 9), window);
    EXPECT_EQ(Sensor(0x402, 2), (Words{120, 0})) << "4 times, 12 dB";
}

TEST_F(Imx249, SplitsAHighGainIntoAnalogAndDigital)
{
    uint32_t master = 100;
    uint32_t keep = ~0u;
    EXPECT_EQ(imx->SetHardwareGain(&master, &keep, &keep, &keep, 0), 0);
    EXPECT_EQ(Sensor(0x402, 4), (Words{276 & 0xFF, 1, 0, 0}));
    EXPECT_EQ(imx->SetGainBoost(1), 0);
    EXPECT_EQ(Sensor(0x402, 4), (Words{294 & 0xFF, 1, 101, 0}));
}

TEST_F(Imx249, TestImageLeavesTheBlackLevelAsItWas)
{
    EXPECT_EQ(imx->SetBlackLevel(0, 255, 0), 0);
    EXPECT_EQ(Sensor(0x458, 1), (Words{127}));
    EXPECT_EQ(imx->SetTestImage(1, 5), kInvalidParameter);
    EXPECT_EQ(imx->SetTestImage(0x20000, 0x3FF), 0);
    EXPECT_EQ(Sensor(0x447, 2), (Words{1022 & 0xFF, 3}));
    EXPECT_EQ(Sensor(0x458, 1), (Words{0}));
    EXPECT_EQ(imx->SetTestImage(0, 0), 0);
    EXPECT_EQ(Sensor(0x458, 1), (Words{127}));
}

TEST_F(Imx249, RefusesAnAreaOutsideTheSensor)
{
    const Words window = Sensor(0x300, 9);
    EXPECT_EQ(imx->SetAoi({8, 0, 1943, 1215}, false), kInvalidParameter);
    EXPECT_EQ(imx->SetAoi({0, 0, 1935, 1216}, false), kInvalidParameter);
    EXPECT_EQ(imx->SetAoi({10, 0, 5, 100}, false), kInvalidParameter);
    EXPECT_EQ(Sensor(0x300, 9), window);
    uint32_t x = 0;
    imx->GetAoiPosXMax(&x);
    EXPECT_EQ(x, 0u);
}

TEST_F(Imx249, MergesLinesToAnImage)
{
    const auto feature = [&](uint32_t command, uint32_t word) {
        return imx->DeviceFeature(command, &word, sizeof word);
    };
    EXPECT_EQ(feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 10), kNotSupported) << "not while off";
    EXPECT_EQ(feature(VY_DEVICE_FEATURE_SET_MERGE, 7), kInvalidParameter);
    EXPECT_EQ(feature(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
    EXPECT_EQ(feature(VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, 4), 0);
    EXPECT_EQ(feature(VY_DEVICE_FEATURE_SET_MERGE_POS, 600), 0);
    EXPECT_EQ(Sensor(0x300, 9), (Words{3, 0, 0, 0x58, 0x02, 0x90, 0x07, 4, 0}));
    EXPECT_EQ(Timer()[0], 38 + 4 - 1u);
    uint32_t height = 0;
    imx->GetAoiHeightMax(&height);
    EXPECT_EQ(height, 8000u);
    EXPECT_EQ(feature(VY_DEVICE_FEATURE_SET_SECOND_POS, 700), kNotSupported);

    EXPECT_EQ(feature(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
    EXPECT_EQ(Sensor(0x300, 9), (Words{3, 0, 0, 0, 0, 0x90, 0x07, 0xC0, 0x04}));
    imx->GetAoiHeightMax(&height);
    EXPECT_EQ(height, 1216u);
}

TEST_F(Imx249, RunsAsBeforeWhenAChangeFails)
{
    uint32_t twelveBits = 4;
    const std::pair<const char*, std::function<int()>> changes[]{
        {"area",
         [&] {
             return imx->SetAoi({104, 50, 743, 529}, false);
         }},
        {"clock", [&] { return imx->ApplyPixelClock(59, 0); }},
        {"depth", [&] { return imx->DeviceFeature(VY_DEVICE_FEATURE_SET_BIT_DEPTH, &twelveBits, 4); }},
        {"rate", [&] { return imx->SetFrameRate(5, {}, &value); }},
        {"exposure", [&] { return imx->SetExposure(3, {}, &value); }},
        {"trigger", [&] { return imx->SetTriggerMode(1); }},
    };
    const auto state = [&] {
        double fps = 0, ms = 0;
        imx->GetFrameRate({}, &fps);
        imx->GetExposure({}, &ms);
        return std::tuple(Sensor(0x200, 1), Sensor(0x213, 2), Sensor(0x300, 9), Timer(), fps, ms);
    };
    for (const auto& [name, change] : changes) {
        const auto before = state();
        uint32_t request = 1;
        for (; request < 200; ++request) {
            camera.ForgetRequests();
            camera.LoseRequest(request);
            if (change() == kSuccess)
                break;
            ASSERT_EQ(state(), before) << name << ", request " << request;
        }
        camera.LoseRequest(0);
        EXPECT_EQ(camera.Requests().size(), request - 1) << name << ": a failure went unnoticed";
        EXPECT_NE(state(), before) << name;
    }
}

TEST_F(Imx249, TellsItsModel)
{
    SensorInfoRecord info{};
    EXPECT_EQ(imx->GetSensorInfo(&info), 0);
    EXPECT_STREQ(info.model, "VY324KA-M");
    EXPECT_EQ(info.width, 1936u);
    EXPECT_EQ(info.height, 1216u);
    device->link.SetBoardType(0x40);
    EXPECT_EQ(imx->GetSensorInfo(&info), kInvalidParameter);
}

}
