// What the sensor core does for single families of sensors, shown with stand-ins that only keep their
// settings.
#include "base/command_buffer.h"
#include "camera/feature_bits.h"
#include "device/sensor/sensor_base.h"
#include "platform/system.h"
#include "tests/inside/board_of.h"
#include "tests/inside/capture_fixture.h"
#include "tests/inside/stand_in_sensors.h"

#include <map>
#include <set>
#include <string>

namespace {

using namespace stand_in;

// Focuses by hand, at position 40, and looks for faces at a fixed angle.
struct BlockCamera : StandIn<camera::CCamera>
{
    using StandIn::StandIn;

    // Questions found in `answers` get their fixed value and leave no trace. Other commands are
    // noted by name and number, with the value if there is data: "focus 7 = 40", but "faces 6"
    // without any.
    int Command(const std::string& name, const std::map<uint32_t, uint32_t>& answers, uint32_t command,
                const CommandBuffer& buffer)
    {
        if (!answers.contains(command))
            return Note(name + " " + std::to_string(command) +
                        (buffer.data ? " = " + std::to_string(buffer.In()) : ""));
        buffer.Put(answers.at(command));
        return kSuccess;
    }
    int Focus(uint32_t command, void* data, uint32_t size) override
    {
        // Automatic focus answers 0, so a new start has a position to bring back, the 40.
        return Command("focus", {{VY_FOCUS_CAPS, 3}, {VY_FOCUS_GET_AUTO, 0}, {VY_FOCUS_GET, 40}}, command,
                       {data, size});
    }
    int FaceDetection(uint32_t command, void* data, uint32_t size) override
    {
        const std::map<uint32_t, uint32_t> answers{
            {VY_FACE_DETECTION_CAPS, 2},
            {VY_FACE_DETECTION_GET_ANGLE, 90},
            {VY_FACE_DETECTION_GET_ANGLE_ON, 0},
            {VY_FACE_DETECTION_GET, 1},
        };
        return Command("faces", answers, command, {data, size});
    }
    int ScenePreset(uint32_t command, void* data, uint32_t size) override
    {
        return Command("scene", {{VY_SCENE_PRESET_CAPS, 7}, {VY_SCENE_PRESET_GET, 4}}, command, {data, size});
    }
};

// Answers the questions in `features` and notes what it is told.
struct E2v : Classic
{
    using Classic::Classic;

    // Reports whatever `blackLevel` holds at the moment, so a test can change it after the start
    // and see when the sensor core asks again.
    int GetBlackLevelMode(uint32_t* automatic, uint32_t* offset) override
    {
        *automatic = 1;
        return Give(offset, blackLevel);
    }
    int DeviceFeature(uint32_t command, void* data, uint32_t size) override
    {
        // The two commands with larger data come first, because the branches after them treat the
        // data as a single number. Asking for the exposure table succeeds without filling it in,
        // and unknown commands are not supported.
        const CommandBuffer buffer{data, size};
        if (command == VY_DEVICE_FEATURE_MULTI_EXPOSURE_LIMITS)
            static_cast<uint32_t*>(data)[23] = 3;
        else if (command == VY_DEVICE_FEATURE_SET_MULTI_EXPOSURES)
            Note("table of " + std::to_string(size));
        else if (features.contains(command))
            buffer.Put(features[command]);
        else if (settings.contains(command))
            Note(std::to_string(command) + " = " + std::to_string(buffer.In()));
        else if (command != VY_DEVICE_FEATURE_GET_MULTI_EXPOSURES)
            return kNotSupported;
        return kSuccess;
    }

    // Without further features by default. A test that wants some replaces the whole map,
    // including the answer for the capabilities.
    std::map<uint32_t, uint32_t> features{{VY_DEVICE_FEATURE_CAPS, 0}};
    std::set<uint32_t> settings{VY_DEVICE_FEATURE_SET_SHUTTER, VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE,
                                VY_DEVICE_FEATURE_SET_SENSOR_HALF};
    uint32_t blackLevel = 90;
};

struct Mt9p001 : Classic
{
    using Classic::Classic;

    int WriteRestart(uint32_t bits) override { return Note("restart " + std::to_string(bits)); }
};

// Its automatic exposure is off, and has left a digital gain behind.
struct Mt9p111 : Classic
{
    using Classic::Classic;

    // Each start sets the gain to 128, so a gain set before is lost unless the sensor core reads
    // it first and writes it back.
    int InitSensor(uint32_t) override { return Give(&gain, 128); }
    int SetHardwareGamma(uint32_t) override { return kSuccess; }
    int GetSensorAutoSupport(uint32_t* functions) override
    {
        return Give(functions, VY_AUTO_CAN_SENSOR_BOTH);
    }
    int SwitchAutomatic(uint32_t, uint32_t, const Now&, uint32_t*, double*) override { return kSuccess; }
    int GetDigitalGain(uint32_t* value, bool) override { return Give(value, gain); }
    int SetDigitalGain(uint32_t value) override { return Give(&gain, value); }
    bool CanZoom() override { return canZoom; }
    int Zoom(uint32_t command, void* data, uint32_t size) override
    {
        if (command == VY_ZOOM_CAPS)
            CommandBuffer{data, size}.Put(1u);
        // Only the setting is noted; questions about the zoom succeed silently and don't count in
        // the test.
        return command == VY_ZOOM_SET ? Note("zoom") : kSuccess;
    }

    uint32_t gain = 0;
    bool canZoom = false;
};

// A sensor whose halves are set one after the other, and whose black level can be made to fail for
// one half.
struct TwoHalves : E2v
{
    using E2v::E2v;

    // Depends on the board type of the moment, so the halves appear when a test changes the type
    // after the start.
    bool HasTwoHalves() const override { return m_device.link.board.Is(board::kRobotic); }
    // The half that counts as selected, to which the sensor core has to return after it has set
    // both.
    uint32_t GetSensorHalf() override { return 2; }
    int SetBlackLevelHalf(uint32_t, uint32_t, uint32_t, uint32_t half) override
    {
        return Note("black " + std::to_string(half), half == failingHalf ? kIoFailed : kSuccess);
    }

    // 0 is neither half, so nothing fails until a test chooses one.
    uint32_t failingHalf = 0;
};

class SensorFamilies : public testing::Test
{
protected:
    void SetUp() override
    {
        // The board is described before the capture starts, and an ASSERT here keeps the test body
        // from running without it.
        device.link.SetBoardType(0x60);
        BoardOf(device.link).extended = BoardOf(device.link).fastLink = true;
        ASSERT_TRUE(device.link.InitCapture());
    }

    void TearDown() override { device.link.CloseCapture(); }

    template <class Camera>
    int StartCamera(uint16_t sensorId)
    {
        host.id = sensorId;
        sensor.makeCamera = [this](uint16_t id, CDriverBase& base, const camera::CCamera*) {
            return std::make_unique<Camera>(id, base, calls);
        };
        return sensor.SensorBaseReinit(StartWith::Defaults, FitToLink::Yes);
    }

    template <class Sensor = Classic>
    Sensor& StartClassic(uint16_t id)
    {
        host.id = id;
        sensor.SelectSensor(id);
        sensor.camera = std::make_unique<Sensor>(id, device, calls);
        EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Defaults, FitToLink::Yes), 0);
        return static_cast<Sensor&>(*sensor.camera);
    }

    // Filters by prefix and keeps the order, so it suits checks of one kind of call among others.
    Calls CallsLike(const std::string& start) const
    {
        Calls found;
        std::ranges::copy_if(calls, std::back_inserter(found),
                             [&](auto& call) { return call.starts_with(start); });
        return found;
    }

    // Gives fewer calls if there aren't as many, as the count is limited to the length of the
    // list.
    Calls LastCalls(size_t count) const { return {calls.end() - std::min(count, calls.size()), calls.end()}; }

    struct Host : DeviceHost
    {
        uint16_t ReportedSensorId() override { return id; }
        uint16_t id = 0;
    } host;
    platform::TimeLapse noWaits;
    sim::World world;
    sim::Camera& board = world.Plug({.sensorId = 550, .boardType = 0x60});
    CEventHandler events;
    // Its driver opens a device by name, so the board must be plugged in before this member is
    // built. It also refers to the host and the events above.
    CDriverBase device{host, events, std::make_unique<ModuleDriver>("vyra_usb-1")};
    Calls calls;
    // Last, so that it is destroyed first: its camera object refers to `calls` and `device`.
    CSensorBase sensor{device};
};

TEST_F(SensorFamilies, StartFailsWithoutWhatDrivesTheSensor)
{
    constexpr uint16_t kWithoutClass = 5, kCcdOfOtherBoards = 386;
    const std::pair<uint16_t, int> cases[]{{kWithoutClass, kInvalidParameter},
                                           {kCcdOfOtherBoards, kNotSupported}};
    // `makeCamera` is left alone here, so the sensor core's own choice of a camera object is what
    // fails.
    for (const auto& [id, code] : cases) {
        host.id = id;
        EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Defaults, FitToLink::Yes), code) << id;
    }
}

TEST_F(SensorFamilies, NewClockKeepsACmosisExposuresShareOfTheFrame)
{
    ASSERT_EQ(StartCamera<Cmosis>(104), 0);
    // 10 ms are a quarter of the 40 ms frame at clock 50. At clock 100 the frame takes 20 ms, and
    // a quarter of it is 5.
    EXPECT_EQ(sensor.ApplyExposureAndTrigger(10, 0), 10);
    EXPECT_EQ(sensor.SetGainBoost(1), 0);
    EXPECT_EQ(sensor.SetDualExposure(30), 0);

    EXPECT_EQ(sensor.SetPixelClock(100), 0);
    // The new clock comes with a new start of the sensor, so the gain boost and the dual exposure
    // have to be brought back too, which the checks below show.
    EXPECT_EQ(CallsLike("start"), (Calls{"start 50 mode 2", "start 100 mode 2"}));
    EXPECT_DOUBLE_EQ(sensor.GetFrameRate(), 50) << "half of what is possible, as before";
    constexpr double kHalfStep = 0.05; // which this sensor doesn't round off
    EXPECT_DOUBLE_EQ(sensor.GetCurrentExposure(), 5 + kHalfStep) << "a quarter of the frame, as before";
    EXPECT_EQ(device.link.GetPixelClock(), 100u);
    EXPECT_EQ(sensor.GetGainBoost(), 1u);
    uint32_t percent = 0;
    EXPECT_EQ(sensor->GetDualExposure(&percent), 0);
    EXPECT_EQ(percent, 30u);

    // A refused clock must not leave its number in the settings.
    EXPECT_EQ(sensor.SetPixelClock(120), kInvalidParameter);
    EXPECT_EQ(sensor.settings.pixelClock, 100u);
}

TEST_F(SensorFamilies, CmosisFallsBackToTheClockOfItsMode)
{
    ASSERT_EQ(StartCamera<Cmosis>(104), 0);
    calls.clear();
    // The start at 70 fails and is followed by one at 80 in the same mode. The caller gets
    // success, and the link is told the clock that works.
    EXPECT_EQ(sensor.SetPixelClock(Cmosis::kClockThatFails), 0);
    EXPECT_EQ(device.link.GetPixelClock(), 80u);
    // Changing the mode alone is enough: the next start takes 40, the clock for mode 4, and not
    // the 80 from before.
    sensor.settings.outputMode = 4;
    EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes), 0);
    EXPECT_EQ(CallsLike("start"), (Calls{"start 70 mode 2", "start 80 mode 2", "start 40 mode 4"}));
}

TEST_F(SensorFamilies, CmosisOnASlowLinkStartsSlowlyUnlessAModeIsAskedFor)
{
    BoardOf(device.link).fastLink = false;
    // The request holds the first start at clock 50 in mode 2 in spite of the slow link. The
    // second start doesn't fit itself to the link and repeats this; the third does, and goes down
    // to 33 in mode 4.
    sensor.SetCmosisModeRequest(1);
    ASSERT_EQ(StartCamera<Cmosis>(104), 0);
    EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Settings, FitToLink::No), 0);
    EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes), 0);
    EXPECT_EQ(CallsLike("start"), (Calls{"start 50 mode 2", "start 50 mode 2", "start 33 mode 4 slow"}));
    EXPECT_FALSE(sensor.settings.outputModeAutomatic);
}

TEST_F(SensorFamilies, CmosisWakesByANewStart)
{
    ASSERT_EQ(StartCamera<Cmosis>(104), 0);
    calls.clear();
    EXPECT_EQ(sensor.PrepareCapture(1), 0);
    EXPECT_EQ(calls, (Calls{"sleep", "asleep"}));
    // Waking takes exactly one full start, as the cleared list shows.
    EXPECT_EQ(sensor.PrepareCapture(0), 0);
    EXPECT_EQ(CallsLike("start").size(), 1u);
}

TEST_F(SensorFamilies, BlockCameraGetsItsSceneBeforeItsAreaAndItsFocusAfterIt)
{
    ASSERT_EQ(StartCamera<BlockCamera>(540), 0);
    EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes), 0);
    EXPECT_EQ(LastCalls(7), (Calls{"mirror 0", "scene 2 = 4", "area to 639", "focus 7 = 40", "faces 3 = 90",
                                   "faces 6", "faces 2"}));
}

TEST_F(SensorFamilies, OnlySomeSensorsAreToldAClockThatIsSetAgain)
{
    for (const auto& [id, told] : {std::pair{40, true}, {60, false}, {521, false}}) {
        StartClassic(id);
        calls.clear();
        EXPECT_EQ(sensor.ReapplyPixelClock(), 0);
        // `told` counts as 1 or 0: sensor 40 hears exactly one call, the others none.
        EXPECT_EQ(calls.size(), told) << id;
    }
}

TEST_F(SensorFamilies, ClockGridLeavesOutHighClocks)
{
    StartClassic(40);
    BoardOf(device.link).blockStatus = true;
    BoardOf(device.link).extended = BoardOf(device.link).fastLink = false;
    // A clock between two steps goes down to the lower one, 103 to 100 and 99 to 98, while 49 is a
    // step itself. The call succeeds, and the settings hold the clock reached.
    for (const auto& [wanted, reached] : {std::pair{103u, 100u}, {99u, 98u}, {49u, 49u}}) {
        EXPECT_EQ(sensor.SetPixelClock(wanted), 0);
        EXPECT_EQ(sensor.settings.pixelClock, reached);
    }
}

TEST_F(SensorFamilies, CcdGetsItsClockAgainAfterStandbyAndTakesOddHeights)
{
    StartClassic(130);
    EXPECT_EQ(sensor.PrepareCapture(1), 0);
    EXPECT_EQ(sensor.PrepareCapture(0), 0);
    EXPECT_EQ(LastCalls(2), (Calls{"sleep", "clock 50"}));
    // Rows 0 to 200 are 201, an odd height that must not be refused.
    EXPECT_EQ(sensor.ApplyAoi({0, 0, 319, 200}, 0), 0);
}

TEST_F(SensorFamilies, Mcb1172GetsTriggerAndAreaLastAndWaitsForFifteenImages)
{
    StartClassic(76);
    EXPECT_EQ(calls, (Calls{"start", "trigger", "area to 1279"}));
    EXPECT_EQ(sensor.ApplyTiming(1), 1);
    // At one image a second, fifteen images take 15,000 ms, the least the link may wait.
    EXPECT_GE(device.link.GetWantedTimeout(), 15000u);
}

TEST_F(SensorFamilies, E2vGetsMirrorShutterAndExposureTableBack)
{
    E2v& chip = StartClassic<E2v>(108);
    chip.features = {
        {VY_DEVICE_FEATURE_CAPS, camera::feature::MultiExposure},
        {VY_DEVICE_FEATURE_GET_SHUTTER, camera::feature::RollingShutter},
        {VY_DEVICE_FEATURE_GET_MULTI_EXPOSURE, 1},
    };
    EXPECT_EQ(sensor.SetMirror(8), 0);
    // Forgets the first start and the mirror call, so the single "mirror 8" below comes from the
    // new start.
    calls.clear();
    EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes), 0);
    EXPECT_EQ(CallsLike("mirror"), Calls{"mirror 8"});
    // Commands 6 and 76 come twice, the second time with the values to be kept, and the exposure
    // table follows once these are in force.
    EXPECT_EQ(LastCalls(5), (Calls{"6 = 1", "76 = 0", "6 = 2", "76 = 1", "table of 48"}));
}

TEST_F(SensorFamilies, E2vBlackLevelFollowsItsShutter)
{
    // Changed after the start, so the settings still hold the 90 read then. Setting the shutter
    // makes the sensor core read the level again.
    StartClassic<E2v>(108).blackLevel = 132;
    EXPECT_EQ(sensor.settings.blackLevelOffset, 90u);
    uint32_t shutter = camera::feature::RollingShutter;
    EXPECT_EQ(sensor.DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_SHUTTER, &shutter, sizeof shutter), 0);
    EXPECT_EQ(sensor.settings.blackLevelOffset, 132u);
}

TEST_F(SensorFamilies, Mt9p001BeginsANewFrameAfterItsStart)
{
    StartClassic<Mt9p001>(11);
    // The restart has to be the last call of the start, after the other settings have gone out.
    EXPECT_EQ(calls.back(), "restart 1");
}

TEST_F(SensorFamilies, Mt9p111GetsItsDigitalGainBackAndItsZoomWhereItHasOne)
{
    Mt9p111& module = StartClassic<Mt9p111>(523);
    for (const bool canZoom : {false, true}) {
        // The start puts the gain at 128 in InitSensor, so finding 300 afterwards means it was
        // read before and written back.
        module.gain = 300;
        module.canZoom = canZoom;
        EXPECT_EQ(sensor.SensorBaseReinit(StartWith::Settings, FitToLink::Yes), 0);
        EXPECT_EQ(module.gain, 300u);
        // The list isn't cleared between the rounds: no zoom call in the first, exactly one by the
        // end of the second.
        EXPECT_EQ(CallsLike("zoom").size(), canZoom);
    }
}

TEST_F(SensorFamilies, BothHalvesOfARoboticBoardGetTheBlackLevel)
{
    TwoHalves& chip = StartClassic<TwoHalves>(80);
    // The type changes after the start, so the calls of the start itself don't deal with halves.
    device.link.SetBoardType(board::kRobotic);
    board.Answer(request::SensorFeatureGet, [](std::span<uint8_t>) { return 0; });
    const auto steps = [&] { // the sensor hears of each selection twice
        // Merges equal neighbours and empties the list for the next check. "103 = 2" stays twice
        // in the first result because "black 2" stands between.
        calls.erase(std::ranges::unique(calls).begin(), calls.end());
        return std::exchange(calls, {});
    };
    calls.clear();
    EXPECT_EQ(sensor.SetBlackLevel(0, 50), 0);
    EXPECT_EQ(steps(), (Calls{"103 = 1", "black 1", "103 = 2", "black 2", "103 = 2"}));
    // When the first half fails, the second isn't tried. The selection goes back to half 2, and
    // the same steps run once more with the former level, which fails too; the caller gets the
    // error.
    chip.failingHalf = 1;
    EXPECT_EQ(sensor.SetBlackLevel(0, 60), kIoFailed);
    const Calls attempt{"103 = 1", "black 1", "103 = 2"};
    Calls both = attempt; // the new level, then the former one
    both.insert(both.end(), attempt.begin(), attempt.end());
    EXPECT_EQ(steps(), both);
}

TEST_F(SensorFamilies, DriverOfARoboticBoardHearsOfTheSensorHalf)
{
    StartClassic<E2v>(80);
    device.link.SetBoardType(board::kRobotic);
    board.Answer(request::SensorFeatureGet, [](std::span<uint8_t>) { return 0; });
    uint32_t half = 2;
    EXPECT_EQ(sensor.DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_SENSOR_HALF, &half, sizeof half), 0);
    const sim::Request told = board.Requests().back();
    EXPECT_EQ(told.code, 0x222BBCu);
    // Checked with ASSERT, since the next line reads a byte that must exist.
    ASSERT_EQ(told.bytes.size(), 32u);
    EXPECT_EQ(told.bytes[8], 2);
}

}
