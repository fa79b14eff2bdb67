// A device with a simulated camera behind it: opened, closed, unplugged and set, without the C interface.
#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/digital_io.h"
#include "device/sensor/sensor_base.h"
#include "device/sequencer/control.h"
#include "drivers/sim/sim.h"
#include "link/features/records.h"
#include "pictures/image_memory.h"
#include "platform/system.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <optional>
#include <sstream>

namespace {

// Keeps a simulated world with one camera in it and, once Open has run, a CDevice on that camera.
// Tests call Open when an open device is enough and Start when its sensor has to be programmed
// too; then they drive the device directly and compare its answers with what the camera noted.
// Board type and sensor number are fixed at construction, so the same object can open again after
// a failure or a reset of the device.
struct OpenDevice
{
    // A board type in the options wins; if it is 0, a network camera counts as 0x80 and a USB
    // camera as 0x60. It is worked out here because Open hands it to CDevice itself.
    explicit OpenDevice(const sim::CameraOptions& options, bool gige = false)
        : camera(gige ? world.PlugGigE(options) : world.Plug(options)),
          boardType(options.boardType ? options.boardType
                    : gige            ? 0x80
                                      : 0x60),
          sensorId(options.sensorId)
    {
    }

    // The record tells nothing that the device needs.
    int Open()
    {
        // emplace destroys a device left from an earlier call before it builds the new one, so
        // Open may be called again and again.
        device.emplace(boardType, sensorId);
        // The bit 0x8000 goes along with the number on opening, but GetDeviceId returns the number
        // without it: camera 1 is opened as 0x8001 and reported as 1.
        uint32_t id = camera.DeviceId() | 0x8000;
        return device->InitDevice(id, {});
    }

    // Opens the device, programs its sensor with the defaults and then empties the camera's log,
    // so that a test finds just the requests it caused itself. A failure is noted but does not end
    // the test. The reference points into device and is void after the next Open or reset.
    CDevice& Start()
    {
        EXPECT_EQ(Open(), kSuccess);
        EXPECT_EQ(device->sensor.SensorBaseReinit(StartWith::Defaults, FitToLink::Yes), kSuccess);
        camera.ForgetRequests();
        return *device;
    }

    // Stands first, so it exists before the camera and the device and is destroyed after both.
    platform::TimeLapse noWaiting;
    // Has to stand before camera, which is bound to something that world creates: members are
    // initialised in the order of their declaration, not in that of the initialiser list.
    sim::World world;
    sim::Camera& camera;
    uint8_t boardType;
    uint16_t sensorId;
    // Stands last, so the device is destroyed while its camera and world still exist.
    std::optional<CDevice> device;
};

// Opening has to mark the camera as in use, on USB as on the network. Closing has to take the mark
// away and set the device number back to 0.
TEST(Device, TellsTheDriverThatItIsOpen)
{
    for (bool gige : {false, true}) {
        SCOPED_TRACE(gige);
        OpenDevice open({.sensorId = 550}, gige);
        ASSERT_EQ(open.Open(), kSuccess);
        EXPECT_EQ(open.device->GetDeviceId(), open.camera.DeviceId());
        EXPECT_EQ(open.device->GetSensorId(), 550);
        EXPECT_TRUE(open.camera.InUse());
        open.device->CloseDevice(0);
        EXPECT_EQ(open.device->GetDeviceId(), 0u);
        EXPECT_FALSE(open.camera.InUse());
    }
}

// Whatever request fails: nothing is left behind, and the next try works.
TEST(Device, SurvivesEveryFailureWhileItOpens)
{
    OpenDevice open({.sensorId = 550});
    // Start has emptied the log, so after this second programming it holds the requests of one
    // SensorBaseReinit, which are counted next.
    ASSERT_EQ(open.Start().sensor.SensorBaseReinit(StartWith::Defaults, FitToLink::Yes), kSuccess);
    const size_t requests = open.camera.Requests().size() + 40; // those of the open itself
    int failures = 0;
    // Each round lets another request fail. If the log held 100 requests, n would run from 1 to
    // 139, through the opening and on into the programming of the sensor.
    for (uint32_t n = 1; n < requests; ++n) {
        SCOPED_TRACE(n);
        open.camera.FailRequest(n);
        int result = open.Open();
        // The sensor is programmed only if the opening went well. A round may also succeed as a
        // whole, when n is beyond the last request or hits one that can be done without, so
        // successes are no error here.
        if (result == kSuccess)
            result = open.device->sensor.SensorBaseReinit(StartWith::Defaults, FitToLink::Yes);
        failures += result != kSuccess;
        // Switched off before the device is destroyed, so that closing works undisturbed and InUse
        // tells whether the failed opening left something behind.
        open.camera.FailRequest(0);
        open.device.reset();
        EXPECT_FALSE(open.camera.InUse());
    }
    // Guards the test itself: with fewer than six failed rounds, the failing requests would hardly
    // have reached the code under test.
    EXPECT_GT(failures, 5);
    EXPECT_EQ(open.Open(), kSuccess);
}

// The same CDevice lives through the unplugging. Area and exposure have to come back from what it
// kept, as nobody sets them again after ReopenDevice.
TEST(Device, ComesBackWithItsSettings)
{
    OpenDevice open({.sensorId = 550});
    CDevice& device = open.Start();
    EXPECT_EQ(device.ApplyImageAoi(16, 8, 640, 480, 0), kSuccess);
    // Keeps the exposure that the call returns, which need not be exactly the 5 asked for, as the
    // value to compare with later.
    const double exposure = device.sensor.ApplyExposureAndTrigger(5, 0);

    open.camera.Unplug();
    // The device hears of the removal first, is closed next, and is opened again only when the
    // camera is back.
    device.OnDeviceRemoved();
    device.CloseDevice(1);
    open.camera.Replug();
    EXPECT_EQ(device.ReopenDevice(open.camera.DeviceId() | 0x8000, {}), kSuccess);
    EXPECT_FALSE(device.removed);
    EXPECT_EQ(device.sensor.geometry.image.width(), 640u);
    EXPECT_EQ(device.sensor.geometry.image.x0, 16u);
    EXPECT_NEAR(device.sensor.GetCurrentExposure(), exposure, 0.1);
}

// A width of 15, a negative start and a width of 5000 are refused, and a proper area still works
// afterwards. The second half looks into the camera's log to see whether a call reached the camera
// at all.
TEST(ImageArea, RefusedOnesChangeNothing)
{
    OpenDevice open({.sensorId = 550});
    CDevice& device = open.Start();
    EXPECT_EQ(device.ApplyImageAoi(0, 0, 15, 100, 0), kInvalidParameter);
    EXPECT_EQ(device.ApplyImageAoi(-4, 0, 640, 480, 0), kInvalidParameter);
    EXPECT_EQ(device.ApplyImageAoi(0, 0, 5000, 480, 0), kInvalidParameter);
    EXPECT_EQ(device.ApplyImageAoi(0, 0, 640, 480, 0), kSuccess);
    // With 1 as the last argument the width of 320 is refused. The 640 from before stay in force,
    // which is why the next call finds nothing to change.
    EXPECT_EQ(device.ApplyImageAoi(0, 0, 320, 480, 1), kInvalidParameter);

    // Setting the area that is already in force must cost no request at all.
    open.camera.ForgetRequests();
    EXPECT_EQ(device.ApplyImageAoi(0, 0, 640, 480, 0), kSuccess);
    EXPECT_TRUE(open.camera.Requests().empty());
    // The flag overrides that shortcut: the same numbers are sent to the camera once more.
    device.reapplyAoi = true;
    EXPECT_EQ(device.ApplyImageAoi(0, 0, 640, 480, 0), kSuccess);
    EXPECT_FALSE(open.camera.Requests().empty());
}

// While video runs, a change of the colour mode is refused, but a new area and a new mirror
// setting succeed and leave the video running. The block at the end uses PausedLive by hand, as
// such a change needs it: stop, change, resume.
TEST(LiveImages, PauseForAChangeOfTheirGeometry)
{
    OpenDevice open({.sensorId = 550});
    CDevice& device = open.Start();
    ImageMemoryDescriptor memory;
    memory.memoryType = kLibraryMemory;
    // As large as the sensor allows, with 32 bits per pixel, so the smaller area set during the
    // video fits as well.
    memory.width = static_cast<int32_t>(device.sensor.geometry.maxWidth);
    memory.height = static_cast<int32_t>(device.sensor.geometry.maxHeight);
    memory.bitsPerPixel = 32;
    ASSERT_EQ(device.memory.AllocateMemory(memory), kSuccess);
    ASSERT_EQ(device.sequence.AddImage(memory.memoryId), kSuccess);
    ASSERT_EQ(device.capture.CaptureVideo(0, true), kSuccess);

    // Both the return value and the number written have to be nonzero, so a query that fails
    // counts as not live.
    const auto isLive = [&] {
        uint32_t live = 0;
        return device.link.IsLiveEndless(&live) && live;
    };
    EXPECT_TRUE(isLive());
    EXPECT_EQ(device.SetColorMode(6, 0), kCaptureRunning);
    EXPECT_EQ(device.ApplyImageAoi(0, 0, 640, 480, 0), kSuccess);
    EXPECT_TRUE(isLive());
    EXPECT_EQ(device.SetRopEffect(0x8), kSuccess);
    EXPECT_TRUE(isLive());
    {
        PausedLive paused(&device);
        EXPECT_EQ(paused.Stop(), kSuccess);
        EXPECT_FALSE(isLive());
        // The move hands over the duty to resume. The emptied object refuses Resume and starts
        // nothing; the video returns when later is destroyed at the end of the block.
        const PausedLive later(std::move(paused));
        EXPECT_EQ(paused.Resume(), kInvalidParameter);
        EXPECT_FALSE(isLive());
    }
    EXPECT_TRUE(isLive());
    EXPECT_EQ(device.link.StopLive(VY_STOP_NOW), kSuccess);
}

// SetColorMode also answers queries: 0x8000 and 0x9000 are no modes but make it return the present
// mode and its bits per pixel in place of a result code.
TEST(ColorMode, ChangesWithWhatBelongsToIt)
{
    for (uint16_t sensorId : {550, 551}) {
        SCOPED_TRACE(sensorId);
        OpenDevice open({.sensorId = sensorId});
        CDevice& device = open.Start();
        constexpr int32_t kGetMode = 0x8000, kGetBits = 0x9000;
        // Pairs of mode and bits per pixel. 27 has to stay last, since the check after the loop
        // expects it to be still in force.
        for (auto [mode, bits] : {std::pair{6, 8}, {1, 24}, {0, 32}, {11, 8}, {27, 16}}) {
            EXPECT_EQ(device.SetColorMode(mode, 0), kSuccess) << mode;
            EXPECT_EQ(device.SetColorMode(kGetMode, 0), mode);
            EXPECT_EQ(device.SetColorMode(kGetBits, 0), bits);
        }
        EXPECT_EQ(device.SetColorMode(5, 1), kInvalidParameter);
        EXPECT_EQ(device.SetColorMode(kGetMode, 0), 27);
        EXPECT_EQ(device.InitColorCorrection(), kSuccess);
    }
}

// The device is built but not opened, so these settings have to work on what the object holds,
// without a camera. Refused values must leave the defaults, mode 0 and level 3, as they were.
TEST(HotPixels, AdaptiveSettingsFitTogetherOrStay)
{
    CDevice device(0x60, 550);
    // 5 is accepted further down though 4, 6 and 7 are refused, so a check of the range alone
    // would not do for the mode.
    for (uint32_t refused : {4u, 6u, 7u, 8u})
        EXPECT_EQ(device.SetAdaptiveHotPixelMode(refused), kNotSupported) << refused;
    EXPECT_EQ(device.SetAdaptiveHotPixelLevel(0), kNotSupported);
    EXPECT_EQ(device.SetAdaptiveHotPixelLevel(6), kNotSupported);
    EXPECT_EQ(device.SetAdaptiveHotPixelEnable(2), kNotSupported);
    EXPECT_EQ(device.GetAdaptiveHotPixelMode(), 0u);
    EXPECT_EQ(device.GetAdaptiveHotPixelLevel(), 3u);
    EXPECT_EQ(device.SetAdaptiveHotPixelMode(5), kSuccess);
    EXPECT_EQ(device.GetAdaptiveHotPixelMode(), 5u);
}

// Setting an effect shares it out between sensor and conversion. link.mirror holds what the
// conversion has to do, but GetRopEffect must return the whole effect as it was asked for. Sensor
// 105 shows that the share depends on the combination: 0x40 leaves 0x88 to the conversion, 0x48
// leaves 0x80.
TEST(Mirror, ClassicSensorsDoItThemselvesOrLeaveIt)
{
    struct Case
    {
        uint16_t sensorId;
        uint32_t effect;
        uint32_t kept; // for the conversion: 0x80 is left-right
    };
    for (const Case& item : {Case{7, 0x48, 0x88}, {105, 0x40, 0x88}, {105, 0x48, 0x80}, {8, 0x48, 0x08}}) {
        SCOPED_TRACE(item.sensorId);
        OpenDevice open({.sensorId = item.sensorId});
        ASSERT_EQ(open.Open(), kSuccess);
        CDevice& device = *open.device;
        // Open alone does not program the sensor, so the sensor is selected by hand before the
        // effect is set.
        device.sensor.SelectSensor(item.sensorId);
        EXPECT_EQ(device.SetRopEffect(item.effect), kSuccess);
        EXPECT_EQ(device.link.mirror, item.kept);
        uint32_t effect = 0;
        EXPECT_EQ(device.GetRopEffect(&effect), kSuccess);
        EXPECT_EQ(effect, item.effect);
    }
}

// One bit for each pin in every byte. The message handlers write here and the test reads; seenHigh
// only gathers bits until the test clears it.
struct Pins
{
    uint8_t states = 0, directions = 0;
    uint8_t seenHigh = 0; // outputs, if only for a moment
};

// Gives the camera pins that remember direction and state.
std::shared_ptr<Pins> AddPins(sim::Camera& camera)
{
    // Shared, because the handlers stay with the camera after this function has returned, while
    // the test looks at the same pins.
    const auto pins = std::make_shared<Pins>();
    camera.Answer(request::SendMessage, [pins](std::span<uint8_t> buffer) {
        const auto message = buffer.subspan(offsetof(CameraMessageRequest, message));
        // message[3] tells which pins are meant, message[4] their new states. With states 1, mask
        // 2 and values 3 the result is 3: pin 2 is set and pin 1 keeps what it had.
        if (message[1] == 0x0F)
            pins->states = (pins->states & ~message[3]) | (message[4] & message[3]);
        if (message[1] == 0x2F)
            pins->directions = message[3];
        // Done after every message, so a pin that becomes an output while its state is still high
        // is caught even if the next message lowers it.
        pins->seenHigh |= pins->states & pins->directions;
        return 0;
    });
    camera.Answer(request::ExchangeMessage, [pins](std::span<uint8_t> buffer) {
        const auto message = buffer.subspan(offsetof(CameraMessageRequest, message));
        message[4] = message[1] == 0x0E ? pins->states : message[1] == 0x2E ? pins->directions : 0;
        return 0;
    });
    return pins;
}

// Pin 1 goes through its uses one after the other, on two board types. Each new use has to replace
// the last one completely, since the query must return exactly the use just set.
TEST(Gpio, OneUseAtATime)
{
    OpenDevice open({.sensorId = 550, .capabilities = sim::capability::Usual | capability::BusDevice});
    // Stands in for the camera's own record to give the board the pins 1 and 2, as the mask 3. Pin
    // 64 then does not exist, and asking for it throws.
    open.camera.Answer(request::BoardInformation, [](std::span<uint8_t> buffer) {
        BoardInformationRecord board{};
        board.boardType = 0x60;
        board.sensorId = 550;
        board.gpioInputs = board.gpioOutputs = 3;
        std::memcpy(buffer.data(), &board, sizeof board);
        return 0;
    });
    CDevice& device = open.Start();
    const auto pins = AddPins(open.camera);
    VY_GPIO pin{64, 0, 0, 0, {}};
    EXPECT_THROW(device.GetGpioConfig(&pin), VYIErrorException);

    const auto configure = [&](uint32_t gpio, uint32_t use) {
        VY_GPIO wanted{gpio, 0, use, 1, {}};
        // SetGpioConfig reports trouble by its result or by an exception, as the end of this test
        // shows; Guarded and Check bring both into the one value compared here.
        EXPECT_EQ(Guarded([&] { Check(device.SetGpioConfig(&wanted)); }), kSuccess) << gpio << " as " << use;
        VY_GPIO now{gpio, 0, 0, 0, {}};
        EXPECT_EQ(device.GetGpioConfig(&now), kSuccess);
        EXPECT_TRUE(now.caps & use);
        return now.config;
    };
    constexpr uint32_t kInput = 1, kOutput = 2, kPwm = 8, kExchanged = 32, kIoMode = 0x80, kWord = 0x100;
    for (uint32_t use : {kOutput, kPwm, kWord, kExchanged, kIoMode, kInput})
        EXPECT_EQ(configure(1, use), use);
    // Changes the type held by the link alone; the camera and its pins stay the same.
    device.link.SetBoardType(0x80);
    for (uint32_t use : {kExchanged, kOutput})
        EXPECT_EQ(configure(1, use), use);

    EXPECT_EQ(configure(1, kInput), kInput);
    // From here on seenHigh shows this one change. The pin was set high before, so its state has
    // to be lowered before its direction is turned to output; the other way round it would be high
    // for a moment.
    pins->seenHigh = 0;
    pin = {1, 0, kOutput, 0, {}};
    EXPECT_EQ(device.SetGpioConfig(&pin), kSuccess);
    EXPECT_EQ(pins->seenHigh, 0) << "a light would have flashed";

    // In this merge mode an output is refused by an exception, while an input can still be chosen.
    device.link.mergeMode = 3;
    EXPECT_THROW(std::ignore = device.SetGpioConfig(&pin), VYIErrorException);
    pin.config = kInput;
    EXPECT_EQ(device.SetGpioConfig(&pin), kSuccess);
}

// Profile 6 is refused by an exception. Whether there is power delivery at all follows from the
// board type: 0x60 has it, 0x61 does not.
TEST(PowerDelivery, TakesOneProfile)
{
    OpenDevice open({.sensorId = 550});
    ASSERT_EQ(open.Open(), kSuccess);
    EXPECT_TRUE(open.device->IsPowerDeliverySupported());
    EXPECT_THROW(std::ignore = open.device->SetPowerDeliveryProfile(6), VYIErrorException);
    open.device->link.SetBoardType(0x61);
    EXPECT_FALSE(open.device->IsPowerDeliverySupported());
}

TEST(UserEeprom, NetworkCamerasKeepItToo)
{
    for (bool gige : {false, true}) {
        SCOPED_TRACE(gige);
        OpenDevice open({.sensorId = 550}, gige);
        ASSERT_EQ(open.Open(), kSuccess);
        CDevice& device = *open.device;
        uint8_t bytes[8]{1, 2, 3, 4};
        // The memory for users ends at 64. Four bytes from 60 just fit, five would reach 65 and
        // are refused, and three from 61 fit again; the first of these is the second byte written,
        // 2.
        EXPECT_EQ(device.WriteEeprom(60, bytes, 4), kSuccess);
        EXPECT_EQ(device.ReadEeprom(60, bytes, 5), kInvalidParameter);
        EXPECT_EQ(device.ReadEeprom(61, bytes, 3), kSuccess);
        EXPECT_EQ(bytes[0], 2);
        EXPECT_EQ(device.SetCameraId(device.GetDeviceId(), 77), kSuccess);
        EXPECT_EQ(device.RefreshEepromImage(), kSuccess);
        BoardEepromRecord record{};
        EXPECT_EQ(device.CopyBoardInfo(&record), kSuccess);
        EXPECT_EQ(record.cameraId, 77);
    }
}

// ---- the camera's own sequencer

struct SequencerDevice : OpenDevice
{
    // The answer has to be in place before the device opens, hence in the constructor. It is the
    // same for every feature that is asked for, and the buffer needs room for its 16 bytes.
    SequencerDevice() : OpenDevice({.sensorId = 550})
    {
        camera.Answer(request::GetFeature, [](std::span<uint8_t> buffer) {
            const uint32_t answer[]{0, 1, 12, 0x281802};
            std::memcpy(buffer.data(), answer, sizeof answer);
            return 0;
        });
    }

    // Editing needs a trigger, so most sequencer tests would be refused without this one. The log
    // is emptied again because setting the trigger sends requests too. A failed ASSERT leaves this
    // function but not the test.
    void StartWithTrigger()
    {
        Start();
        ASSERT_EQ(device->link.ApplyTriggerMode(7, false), 0);
        camera.ForgetRequests();
    }

    // The type of the value decides the size that is passed on: 4 bytes for uint32_t, 8 for double
    // and uint64_t. What a query returns lands in value.
    template <class Value>
    int Command(uint32_t command, Value& value)
    {
        return sequencer::SequencerCommand(*device, command, &value, sizeof value);
    }

    // Works on a copy, so an answer written by the command is lost; queries go through Command.
    int Set(uint32_t command, uint32_t value = 0) { return Command(command, value); }

    // The firmware's commands since the last call, as "command:value".
    std::string Commands()
    {
        std::string text;
        for (const sim::Request& request : camera.Requests()) {
            FeatureHeader header;
            DevFeatureSequencer order;
            // Requests of another code or length are skipped before anything is copied, so both
            // copies below stay within the bytes.
            if (request.code != request::SetFeature || request.bytes.size() != sizeof header + sizeof order)
                continue;
            std::memcpy(&header, request.bytes.data(), sizeof header);
            std::memcpy(&order, request.bytes.data() + sizeof header, sizeof order);
            if (header.group == capability::Sequencer)
                text += std::to_string(order.command) + ":" + std::to_string(order.value) + " ";
        }
        // Makes the next call begin after this one. Tests also call Commands just to throw away
        // what came before.
        camera.ForgetRequests();
        return text;
    }
};

// The capabilities can be asked for anyway and are 0. Size and pointer are checked before the
// support: the wrong size 8 and the null pointer get errors of their own though the camera has no
// sequencer.
TEST(Sequencer, CamerasWithoutOneSaySo)
{
    OpenDevice open({.sensorId = 550});
    ASSERT_EQ(open.Open(), kSuccess);
    uint32_t word = 9;
    using sequencer::SequencerCommand;
    EXPECT_EQ(SequencerCommand(*open.device, VY_SEQUENCER_CAPS, &word, 4), kSuccess);
    EXPECT_EQ(word, 0u);
    EXPECT_EQ(SequencerCommand(*open.device, VY_SEQUENCER_GET, &word, 4), kNotSupported);
    EXPECT_EQ(SequencerCommand(*open.device, VY_SEQUENCER_GET, &word, 8), kInvalidParameter);
    EXPECT_EQ(SequencerCommand(*open.device, VY_SEQUENCER_GET, nullptr, 4), kNullPointer);
    EXPECT_EQ(SequencerCommand(*open.device, VY_SEQUENCER_LOAD, nullptr, 0), kInvalidParameter);
    for (uint32_t unknown : {0u, 9u, 18u, 26u, 32u})
        EXPECT_EQ(SequencerCommand(*open.device, unknown, &word, 4), kInvalidParameter) << unknown;
}

TEST(Sequencer, EditsOnlyInItsOwnMode)
{
    SequencerDevice open;
    open.Start();
    EXPECT_EQ(open.Set(VY_SEQUENCER_SET_EDIT, 1), kNotSupported); // needs a trigger
    ASSERT_EQ(open.device->link.ApplyTriggerMode(7, false), 0);
    VY_PATH path{1, 4, 2, 3};
    EXPECT_EQ(open.Command(VY_SEQUENCER_SET_PATH, path), kNotSupported);
    EXPECT_EQ(open.Set(VY_SEQUENCER_SELECT, 31), kSuccess);
    EXPECT_EQ(open.Set(VY_SEQUENCER_SELECT, 32), kInvalidParameter);

    EXPECT_EQ(open.Set(VY_SEQUENCER_SET_EDIT, 1), kSuccess);
    EXPECT_EQ(open.Set(VY_SEQUENCER_SET, 1), kNotSupported);
    open.Commands();
    EXPECT_EQ(open.Command(VY_SEQUENCER_SET_PATH, path), kSuccess);
    // The number of the path goes out first and the next set last: {1, 4, 2, 3} becomes 10:1, then
    // 2 and 3 under 12 and 13, then 11:4.
    EXPECT_EQ(open.Commands(), "10:1 12:2 13:3 11:4 ");
    path = {1, 0, 0, 0};
    EXPECT_EQ(open.Command(VY_SEQUENCER_GET_PATH, path), kSuccess);
    EXPECT_EQ(path.next, 4u);
    path.next = 32;
    EXPECT_EQ(open.Command(VY_SEQUENCER_SET_PATH, path), kInvalidParameter);
    EXPECT_EQ(open.Set(VY_SEQUENCER_SET_START, 32), kInvalidParameter);
    // Sets are numbered 0 to 31. Both refusals have to come before the first command is sent, or
    // the firmware would be left with half a path.
    EXPECT_EQ(open.Commands(), "") << "there is no such set";
    path.source = 0;
    EXPECT_EQ(open.Command(VY_SEQUENCER_SET_PATH, path), kSuccess) << "this way is never taken";
    path = {2, 0, 0, 0};
    EXPECT_EQ(open.Command(VY_SEQUENCER_SET_PATH, path), kNotSupported);
    EXPECT_EQ(open.Command(VY_SEQUENCER_GET_PATH, path), kInvalidParameter);
}

// Two sets get the exposures 2 and 7. expectSets then reads them back after storing, after saving
// and loading, and after the restoring that follows a reconnection.
TEST(Sequencer, SetsSurviveFileAndReconnection)
{
    SequencerDevice open;
    open.StartWithTrigger();
    EXPECT_EQ(open.Set(VY_SEQUENCER_SET_EDIT, 1), kSuccess);
    // 64 bits wide, since Command takes the size from the type.
    uint64_t feature = sequencer::Exposure;
    EXPECT_EQ(open.Command(VY_SEQUENCER_SELECT_FEATURE, feature), kSuccess);
    EXPECT_EQ(open.Set(VY_SEQUENCER_SET_FEATURE, 1), kSuccess);
    double exposure = 0;
    EXPECT_EQ(open.Command(VY_SEQUENCER_VALUE, exposure), kNotSupported); // never stored
    const double wanted[]{2, 7};
    for (uint32_t set : {0u, 1u}) {
        EXPECT_EQ(open.Set(VY_SEQUENCER_SELECT, set), kSuccess);
        open.device->sensor.ApplyExposureAndTrigger(wanted[set], 0);
        // Stores what the device has at this moment into the selected set, so selecting and
        // exposing have to come first.
        EXPECT_EQ(sequencer::SequencerCommand(*open.device, VY_SEQUENCER_STORE, nullptr, 0), kSuccess);
    }
    const auto expectSets = [&] {
        for (uint32_t set : {0u, 1u}) {
            EXPECT_EQ(open.Set(VY_SEQUENCER_SELECT, set), kSuccess);
            EXPECT_EQ(open.Command(VY_SEQUENCER_VALUE, exposure), kSuccess);
            EXPECT_NEAR(exposure, wanted[set], 0.1);
        }
    };
    expectSets();

    const std::wstring file = L"vyra_sequencer_test.xml";
    // File commands take the wide name through the pointer, with 0 as the size.
    const auto fileCommand = [&](uint32_t command) {
        return sequencer::SequencerCommand(*open.device, command, const_cast<wchar_t*>(file.c_str()), 0);
    };
    EXPECT_EQ(fileCommand(VY_SEQUENCER_SAVE), kSuccess);
    EXPECT_EQ(fileCommand(VY_SEQUENCER_LOAD), kSuccess);
    EXPECT_EQ(open.Command(VY_SEQUENCER_SELECT_FEATURE, feature), kSuccess);
    expectSets();

    open.Commands();
    open.device->GetSequencerControl()->RestoreToCamera();
    // 5:0 and 5:1 begin the two sets. In each, 10:0 and 10:1 introduce the two paths with their
    // 11, 13 and 12, and 6:0 follows. The final 5:1 selects set 1 again, where expectSets had
    // stopped.
    EXPECT_EQ(open.Commands(), "0:1 2:1 3:1 4:1 5:0 10:0 11:0 13:0 12:0 10:1 11:0 13:0 12:0 6:0 "
                               "5:1 10:0 11:0 13:0 12:0 10:1 11:0 13:0 12:0 6:0 9:0 5:1 ");
    expectSets();

    // Well-formed, but of version 2, which is refused. Once the file is gone, loading gives 50
    // instead, so the two cases can be told apart.
    std::ofstream("vyra_sequencer_test.xml") << "<Sequencer><Version>2</Version></Sequencer>";
    EXPECT_EQ(fileCommand(VY_SEQUENCER_LOAD), kInvalidParameter);
    std::remove("vyra_sequencer_test.xml");
    EXPECT_EQ(fileCommand(VY_SEQUENCER_LOAD), 50);
}

}
