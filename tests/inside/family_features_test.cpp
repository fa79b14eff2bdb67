// What vy_DeviceFeature does for single sensor families, around a sensor that accepts everything.
#include "core/library.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "drivers/sim/sim.h"
#include "platform/system.h"
#include "tests/inside/stand_in_sensors.h"
#include "tests/settings_folder.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <map>
#include <numeric>
#include <set>
#include <utility>
#include <vector>

namespace {

constexpr uint16_t kEv76c560 = 80, kEv76c570 = 108, kCmosis = 104;

// The features of a sensor; they outlive its camera objects.
struct Features
{
    // Looks in `answers` first and writes the value found into the buffer. Otherwise an accepted
    // command has its value noted in `told`, and the rest are refused. The buffer must hold a
    // uint32_t in either case. Setting a value doesn't change what the matching question answers,
    // so tests put that into `answers` themselves.
    int Command(uint32_t command, void* buffer)
    {
        auto& word = *static_cast<uint32_t*>(buffer);
        if (const auto answer = answers.find(command); answer != answers.end())
            word = answer->second;
        else if (accepted.contains(command))
            told[command] = word;
        else
            return kNotSupported;
        return kSuccess;
    }

    std::map<uint32_t, uint32_t> answers{{VY_DEVICE_FEATURE_CAPS, 0},
                                         {VY_DEVICE_FEATURE_GET_SHUTTER, VY_FEATURE_GLOBAL_SHUTTER},
                                         {VY_DEVICE_FEATURE_GET_MERGE, 0}},
        told;
    const std::set<uint32_t> accepted{
        VY_DEVICE_FEATURE_SET_SHUTTER,        VY_DEVICE_FEATURE_SET_WIDE_CLOCK,
        VY_DEVICE_FEATURE_SET_I2C_RESTART,    VY_DEVICE_FEATURE_SET_SENSOR_HALF,
        VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE, VY_DEVICE_FEATURE_SET_MULTI_EXPOSURES,
        VY_DEVICE_FEATURE_SET_MERGE};
};

struct E2v : stand_in::Classic
{
    E2v(uint16_t id, CDriverBase& device, stand_in::Calls& log, Features& own)
        : Classic(id, device, log), features(own)
    {
    }

    int DeviceFeature(uint32_t command, void* buffer, uint32_t) override
    {
        return features.Command(command, buffer);
    }
    int GetPixelClockRange(uint32_t* minimum, uint32_t* maximum) override
    {
        *minimum = 7;
        return Give(maximum, 86);
    }
    // Counts a start and notes whether it fell between BeginClockRange and EndClockRange. With
    // restlessStarts at 2 the starts leave 1, 0 and -1, so HasSettled is true only after the
    // third.
    int InitSensor(uint32_t keep) override
    {
        --restlessStarts;
        wasChangingClocks = isChangingClocks;
        return Classic::InitSensor(keep);
    }
    bool HasSettled() const override { return restlessStarts < 0; }
    void BeginClockRange(bool extended) override
    {
        startsWide = extended;
        isChangingClocks = true;
    }
    void EndClockRange() override { isChangingClocks = false; }

    Features& features;
    int restlessStarts = 0;
    bool startsWide = false, isChangingClocks = false, wasChangingClocks = false; // the last: at its start
};

// Has its own switch for the pattern correction. It lives in the sensor object, unlike the
// features, and so begins at 0 with each new one.
struct Cmosis : stand_in::Cmosis
{
    Cmosis(uint16_t id, CDriverBase& device, stand_in::Calls& log, Features& own)
        : stand_in::Cmosis(id, device, log), features(own)
    {
    }

    int DeviceFeature(uint32_t command, void* buffer, uint32_t) override
    {
        return features.Command(command, buffer);
    }
    int GetSensorArraySize(uint32_t* width, uint32_t* height) override
    {
        *width = 640;
        return Give(height, 480);
    }
    bool CanCorrectFpn() override { return true; }
    int IsFpnCorrectionActive() override { return isCorrecting; }
    int SetFpnCorrection(uint32_t on) override { return Give(&isCorrecting, on); }

    Features& features;
    uint32_t isCorrecting = 0;
};

class FamilyFeatures : public testing::Test
{
protected:
    void Open(uint16_t sensorId, uint8_t boardType)
    {
        world.Plug({.sensorId = sensorId, .boardType = boardType, .fastLink = boardType == 0x60});
        handle = VY_NO_SENSOR;
        ASSERT_EQ(vy_InitCamera(&handle, 0), 0);
        device = GetLibrary().GetDevice(handle);
        // Cmosis gets a factory, which can make a new object whenever one is needed. The others
        // get a single object, to which a test may keep a reference while the sensor starts anew.
        if (sensorId == kCmosis) {
            device->sensor.makeCamera = [this](uint16_t id, CDriverBase& base, const camera::CCamera*) {
                return std::make_unique<Cmosis>(id, base, calls, features);
            };
        } else {
            device->sensor.camera = std::make_unique<E2v>(sensorId, device->base, calls, features);
        }
        ASSERT_EQ(device->sensor.SensorBaseReinit(StartWith::Defaults, FitToLink::Yes), 0);
        // Drops the starts made while opening, so that Starts() tells only what the test itself
        // caused.
        calls.clear();
    }

    // Since the last question.
    stand_in::Calls Starts()
    {
        // Keeps the starts and throws away other calls, then hands over the log and leaves it
        // empty.
        std::erase_if(calls, [](const std::string& call) { return !call.starts_with("start"); });
        return std::exchange(calls, {});
    }

    void TearDown() override
    {
        // The sensor objects refer to `calls` and `features`, which are declared after `device`
        // and so destroyed before it. Giving up this share first also keeps the device from
        // outliving the close.
        device.reset();
        EXPECT_EQ(vy_ExitCamera(handle), 0);
    }

    int32_t Tell(uint32_t command, uint32_t value)
    {
        return vy_DeviceFeature(handle, command, &value, sizeof value);
    }

    uint32_t Ask(uint32_t command)
    {
        // No test expects 77, so an answer that was never written shows up.
        uint32_t value = 77;
        EXPECT_EQ(vy_DeviceFeature(handle, command, &value, sizeof value), 0) << command;
        return value;
    }

    const SettingsFolder folder;
    platform::TimeLapse noWaits;
    sim::World world;
    uint32_t handle = 0;
    std::shared_ptr<CDevice> device;
    stand_in::Calls calls;
    Features features;
};

TEST_F(FamilyFeatures, Ev76c560StartsAnewForAWideClockUntilItSettles)
{
    Open(kEv76c560, 0x40);
    auto& sensor = static_cast<E2v&>(*device->sensor.camera);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 1), VY_ERROR_NOT_SUPPORTED) << "nobody allowed it";
    EXPECT_EQ(Starts().size(), 0u);

    // Written after the camera was opened, and the very next call already obeys it.
    folder.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nExtendedPixelClockE2V = 1\n");
    sensor.restlessStarts = 2;
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 1), 0);
    // Two restless starts and the one that settles. All of them belong to one change of the clock
    // range, which is over by the time the call returns.
    EXPECT_EQ(Starts().size(), 3u);
    EXPECT_TRUE(sensor.startsWide);
    EXPECT_EQ(features.told[VY_DEVICE_FEATURE_SET_WIDE_CLOCK], 1u);
    EXPECT_TRUE(sensor.wasChangingClocks);
    EXPECT_FALSE(sensor.isChangingClocks);

    // More than will ever be tried: the device gives up after five starts and still reports
    // success.
    sensor.restlessStarts = 100;
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_WIDE_CLOCK, 0), 0);
    EXPECT_EQ(Starts().size(), 5u);
    EXPECT_FALSE(sensor.startsWide);
}

TEST_F(FamilyFeatures, Ev76c560HasSomeOnOneBoardOnly)
{
    Open(kEv76c560, 0x42);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_SENSOR_HALF, 1), VY_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_SET_I2C_RESTART, nullptr, 4), VY_ERROR_PARAMETER);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_I2C_RESTART, 1), 0);
    // Comparing the whole map also shows that the two refused calls left nothing with the sensor.
    EXPECT_EQ(features.told, (std::map<uint32_t, uint32_t>{{VY_DEVICE_FEATURE_SET_I2C_RESTART, 1}}));
}

TEST_F(FamilyFeatures, Ev76c570ExposesSeveralTimesOnlyUnderATrigger)
{
    Open(kEv76c570, 0x40);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE, 1), VY_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_MULTI_EXPOSURES, 1), VY_ERROR_NOT_SUPPORTED);
    // The same command that was refused above is taken once a trigger is set. The mask of 3 makes
    // both pins outputs, and the command clears the second bit, which leaves 1.
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    ASSERT_EQ(vy_SetIOMask(handle, 3), 0);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE, 3), 0);
    EXPECT_EQ(features.told[VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE], 3u);
    EXPECT_EQ(vy_SetIOMask(handle, VY_GET_IO_MASK), 1) << "GPIO 2 has become an input";
}

TEST_F(FamilyFeatures, CmosisTellsDepthZeroWhileTheColorModeChooses)
{
    Open(kCmosis, 0x60);
    // The sensor would answer 2 and 4, but until a depth is set the device says 0 to both
    // questions.
    features.answers[VY_DEVICE_FEATURE_BIT_DEPTH_DEFAULT] = 2;
    features.answers[VY_DEVICE_FEATURE_GET_BIT_DEPTH] = 4;
    EXPECT_EQ(Ask(VY_DEVICE_FEATURE_BIT_DEPTH_DEFAULT), 0u);
    EXPECT_EQ(Ask(VY_DEVICE_FEATURE_GET_BIT_DEPTH), 0u);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 1), VY_ERROR_PARAMETER);

    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 4), 0);
    EXPECT_EQ(Starts(), stand_in::Calls{"start 50 mode 4"});
    EXPECT_EQ(Ask(VY_DEVICE_FEATURE_GET_BIT_DEPTH), 4u);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_BIT_DEPTH, 0), 0);
    EXPECT_EQ(Starts(), stand_in::Calls{"start 50 mode 2"});
    EXPECT_EQ(Ask(VY_DEVICE_FEATURE_GET_BIT_DEPTH), 0u);
}

TEST_F(FamilyFeatures, CmosisMergesByLinesOnlyUnderATrigger)
{
    Open(kCmosis, 0x60);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_MERGE, 2), VY_ERROR_NOT_SUPPORTED);
    // GET_MERGE answers 0 from the beginning, so switching it off changes nothing: no start, and
    // no command to the sensor.
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_MERGE, 0), 0) << "it is off already";
    EXPECT_EQ(Starts().size(), 0u);
    EXPECT_TRUE(features.told.empty());
}

TEST_F(FamilyFeatures, CmosisStartsAnewToMergeAndComesBackWhole)
{
    Open(kCmosis, 0x60);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_MERGE, 1), 0);
    EXPECT_FALSE(Starts().empty());
    EXPECT_EQ(features.told[VY_DEVICE_FEATURE_SET_MERGE], 1u);
    EXPECT_EQ(device->link.mergeMode, 1u);

    features.answers[VY_DEVICE_FEATURE_GET_MERGE] = 1;
    ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, 320, 240), 0);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_MERGE, 0), 0);
    EXPECT_EQ(Starts().size(), 1u);
    // The small area set above is gone. The edges are inclusive, so the 640x480 of
    // GetSensorArraySize end at 639 and 479.
    EXPECT_EQ(device->sensor.geometry.image, (Rect{0, 0, 639, 479}));
}

TEST_F(FamilyFeatures, CmosisKeepsItsFixedPatternInTheCamera)
{
    Open(kCmosis, 0x60);
    EXPECT_EQ(Ask(VY_DEVICE_FEATURE_FPN_CAPS), 1u);
    EXPECT_EQ(Ask(VY_DEVICE_FEATURE_GET_FPN), 0u);
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_FPN, 1), 0);
    EXPECT_EQ(Ask(VY_DEVICE_FEATURE_GET_FPN), 1u);

    constexpr uint32_t kBytes = 200;
    std::vector<uint8_t> pattern(kBytes), read(kBytes + 1);
    std::iota(pattern.begin(), pattern.end(), 0);
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_WRITE_FPN, pattern.data(), kBytes), 0);
    // One byte more than was written is refused. The buffer is then cut to size and zeroed, so the
    // comparison can only succeed with bytes that were really read.
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_READ_FPN, read.data(), kBytes + 1), -1);
    read.assign(kBytes, 0);
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_READ_FPN, read.data(), kBytes), 0);
    EXPECT_EQ(read, pattern);
    EXPECT_EQ(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_ERASE_FPN, nullptr, 0), 0);
    // After the erase there is no pattern left to read, even with the right size.
    EXPECT_NE(vy_DeviceFeature(handle, VY_DEVICE_FEATURE_READ_FPN, read.data(), kBytes), 0);
}

// Whatever the family, a pin that gives the lines is nothing else.
TEST_F(FamilyFeatures, MergingByAPinFreesIt)
{
    Open(kEv76c570, 0x40);
    ASSERT_EQ(vy_SetIOMask(handle, 3), 0);
    ASSERT_EQ(vy_SetFlashStrobe(handle, VY_FLASH_HIGH | VY_FLASH_GPIO_1 | VY_FLASH_GPIO_2), 0);
    // Both pins are outputs and both give the flash before the change. Merging with 5 takes the
    // second one out of each: the mask goes from 3 to 1, and the flash keeps its polarity and GPIO
    // 1.
    features.answers[VY_DEVICE_FEATURE_GET_MERGE] = 5;
    EXPECT_EQ(Tell(VY_DEVICE_FEATURE_SET_MERGE, 5), 0);
    EXPECT_EQ(vy_SetIOMask(handle, VY_GET_IO_MASK), 1);
    EXPECT_EQ(vy_SetFlashStrobe(handle, VY_GET_FLASH), VY_FLASH_HIGH | VY_FLASH_GPIO_1);
}

}
