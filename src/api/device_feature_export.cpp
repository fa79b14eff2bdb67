// vy_DeviceFeature: abilities of single camera families. Most commands are the sensor's own; here stands what
// concerns the board, the pins or live images, and what makes a sensor start anew.
#include "api/command.h"
#include "api/frame.h"
#include "api/image_area.h"
#include "base/board_types.h"
#include "camera/feature_bits.h"
#include "camera/line_scan.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/digital_io.h"
#include "device/memory/configurator.h"
#include "device/sensor/sensor_base.h"
#include "link/fpn_eeprom.h"
#include "platform/registry.h"

#include <vyra/vyra.h>

#include <tuple>

namespace {

// Commands without a name in the interface.
constexpr uint32_t kMemorySwitchSupport = 92, kBusDeviceCaps = 97;

// A command on its way to the sensor.
struct Feature
{
    CDevice& device;
    uint32_t command;
    // Refers to the application's own memory, for input and output alike. Copies of a Feature
    // share it, so whatever the sensor writes there is seen by the next Word().
    CommandBuffer parameter;

    // Hands on pointer and size as they came; commands that need a certain size here check it
    // before.
    int Forward() const { return device.DeviceFeatureCommand(command, parameter.data, parameter.size); }
    int ForwardWhilePaused() const
    {
        return WhilePaused(device, [this] { return Forward(); });
    }
    // Reads the buffer anew each time, so after Forward it may give the sensor's answer instead of
    // the application's number.
    uint32_t Word() const { return parameter.In<uint32_t>(); }
    int Answer(uint32_t word) const
    {
        return parameter.Out<uint32_t>([word] { return word; });
    }
};

// ---- Pins that a feature takes as its input; as the board counts them

int MakeInput(CDevice& device, uint32_t pin)
{
    // Reads the directions first so that only this pin changes: outputs 0b11 and pin 0b10 leave
    // 0b01.
    uint32_t outputs = 0;
    Check(device.io.GetGpioDirection(CDigitalIO::kPins, &outputs));
    return device.io.SetGpioDirection(CDigitalIO::kPins, static_cast<uint8_t>(outputs & ~pin));
}

// GPIO 1 or 2 no longer carries the flash, pulses, the trigger or a special mode.
int FreeGpio(CDevice& device, uint32_t gpio)
{
    constexpr uint32_t kUsualTriggerInput = 1;
    // The GPIO's number doubles as its bit, which works for 1 and 2 but not for 3. Only pin is
    // remapped for the board; the trigger input and the GPIO mode below go by the number.
    uint32_t pin = gpio, flash = 0, pulses = 0, triggerInput = 0;
    device.RemapGpioMask(&pin);

    Check(device.sensor.GetIoModeBits(&flash));
    // The flash has its own bits in the sensor's IO mode, which begin at kFirstFlashPin, hence the
    // shift. The other bits are written back unchanged.
    Check(device.sensor.SetIoMode(flash & ~(pin << CDigitalIO::kFirstFlashPin)));
    Check(device.io.GetPwmMode(&pulses));
    Check(device.io.SetPwmMode(pulses & ~pin));
    Check(device.link.GetTriggerInput(&triggerInput));
    // GPIO 1 is trigger input 2 and GPIO 2 is input 3. A trigger on another input stays where it
    // is.
    if (triggerInput == kUsualTriggerInput + gpio)
        Check(device.link.SetTriggerInput(kUsualTriggerInput));
    Check(device.io.SetGpioMode(gpio, 0));
    // Turned into an input last, when nothing drives the pin any more.
    return MakeInput(device, pin);
}

// Modes 3 and 4 take their lines from GPIO 1, 5 and 6 from GPIO 2.
int FreeGpioForMerging(CDevice& device, uint32_t mode)
{
    // Modes 0 to 2 need no pin and succeed at once.
    return mode >= 3 && mode <= 6 ? FreeGpio(device, mode <= 4 ? 1 : 2) : int{kSuccess};
}

// ---- Both e2v sensors

// Merged images may be higher than the sensor, and only a start gives the driver's buffers room for them.
int SetE2vMerge(const Feature& feature)
{
    CDevice& device = feature.device;
    // Noted before Forward, which may change mergeMode. Only the step from 0 to another mode
    // restarts the sensor; going from 1 to 2, or back to 0, does not.
    const bool wasMerging = device.link.mergeMode != 0;
    Check(feature.Forward());
    return wasMerging || device.link.mergeMode == 0 ? int{kSuccess} : device.RestartSensor(FitToLink::No);
}

// ---- EV76C560

// The sensor doesn't always settle at the new clock.
int RestartUntilSettled(CDevice& device)
{
    constexpr int kMostRepeats = 4;
    std::ignore = device.sensor.BeginStandby(); // the start doesn't need it
    // This start and up to four repeats make five at most. A start that fails ends the loop at
    // once.
    int code = device.RestartSensor(FitToLink::No);
    for (int i = 0; i < kMostRepeats && code == kSuccess && !device.sensor->HasSettled(); ++i)
        code = device.RestartSensor(FitToLink::No);
    // Standby ends even after a failed start, but its own code is told only if the starts went
    // well.
    const int awake = device.sensor.EndStandby();
    return code != kSuccess ? code : awake;
}

// The sensor takes its range of clocks when it starts.
int SetClockRange(const Feature& feature)
{
    CDevice& device = feature.device;
    // The machine's settings must allow the wider range with exactly 1; otherwise the command
    // counts as not supported.
    Require(platform::LibrarySetting(platform::Root::Machine, "ExtendedPixelClockE2V") == 1, kNotSupported);
    const bool isWide = feature.Word() == 1;
    return WhilePaused(device, [&] {
        // Must come before the restart, because the sensor picks up the range while starting.
        device.sensor->BeginClockRange(isWide);
        // Guarded turns a throw into a code, so that EndClockRange is reached whatever happens.
        // The command itself is forwarded only after the restart has succeeded.
        const int code = Guarded([&] {
            Check(RestartUntilSettled(device));
            Check(feature.Forward());
        });
        device.sensor->EndClockRange();
        return code;
    });
}

// For commands that only one type of board knows. The board is checked first, so other boards
// answer kNotSupported whatever the parameter looks like.
int ForwardOnBoard(const Feature& feature, uint8_t boardType)
{
    Require(feature.device.link.board.Is(boardType), kNotSupported);
    feature.parameter.Check(sizeof(uint32_t));
    return feature.Forward();
}

// Sorts out the commands that need a restart or a certain board; the rest go to the sensor
// unchanged.
int Ev76c560Command(const Feature& feature)
{
    switch (feature.command) {
    case VY_DEVICE_FEATURE_SET_MERGE:
        return SetE2vMerge(feature);
    case VY_DEVICE_FEATURE_SET_WIDE_CLOCK:
        return SetClockRange(feature);
    case camera::feature::kSetSensorHalves:
    case VY_DEVICE_FEATURE_SET_SENSOR_HALF:
        return ForwardOnBoard(feature, board::kRobotic);
    case VY_DEVICE_FEATURE_SET_I2C_RESTART:
    case VY_DEVICE_FEATURE_GET_I2C_RESTART:
    case VY_DEVICE_FEATURE_I2C_RESTART_DEFAULT:
        return ForwardOnBoard(feature, board::kUsb2Type42);
    default:
        return feature.Forward();
    }
}

// ---- EV76C570

// Modes 2 and 3 are timed by GPIO 1 and 2.
int SetMultiExposure(const Feature& feature)
{
    CDevice& device = feature.device;
    const uint32_t mode = feature.Word();
    if (mode == 2 || mode == 3) {
        // Mode 2 gives pin 1 and mode 3 gives pin 2, which are also the bits in the mask of input
        // lines.
        const uint32_t pin = mode - 1;
        Require(device.sensor.GetInputLines() & pin, kNotSupported);
        // The pin must be an input before the sensor starts to time its exposures by it. The
        // caller has paused the images already.
        Check(MakeInput(device, pin));
    }
    return feature.Forward();
}

// Adds pauses and the need for a trigger to the sensor's commands.
int Ev76c570Command(const Feature& feature)
{
    CDevice& device = feature.device;
    uint32_t isTriggered = 0;
    switch (feature.command) {
    case VY_DEVICE_FEATURE_SET_SHUTTER:
        return feature.ForwardWhilePaused();
    case VY_DEVICE_FEATURE_SET_MERGE:
        return SetE2vMerge(feature);
    case VY_DEVICE_FEATURE_SET_MULTI_EXPOSURES:
        // Tested before the pause, so that a refused command doesn't interrupt live images. A
        // trigger state that can't be read counts as no trigger.
        Require(device.link.IsTriggerActive(&isTriggered) && isTriggered, kNotSupported);
        return feature.ForwardWhilePaused();
    case VY_DEVICE_FEATURE_SET_MULTI_EXPOSURE:
        Require(device.link.IsTriggerActive(&isTriggered) && isTriggered, kNotSupported);
        return WhilePaused(device, [&] { return SetMultiExposure(feature); });
    default:
        return feature.Forward();
    }
}

// ---- CMOSIS

bool IsLive(CDevice& device)
{
    uint32_t live = 0;
    // A question that fails counts as not live.
    return device.link.IsLiveEndless(&live) && live;
}

// 2 or 4 are depths of the sensor's link; 0 lets the colour mode decide.
int SetBitDepth(CDevice& device, uint32_t depth)
{
    SensorSettings& settings = device.sensor.settings;
    Require(IsOneOf(depth, {0, 2, 4}));
    uint32_t isCapturing = 0; // a single image that is under way couldn't be asked for again
    // Passes if nothing is being captured or if live images run endlessly, since those can be
    // paused and resumed.
    Require(device.link.IsCapturing(&isCapturing) && (!isCapturing || IsLive(device)), kFailure);

    return WhilePaused(device, [&] {
        if (depth == 0) {
            const int32_t colorMode = device.GetColorMode();
            // Set before the colour mode is applied again, so that the depth is the colour mode's
            // to choose from now on. vy_SetColorMode reads the same flag.
            settings.outputModeAutomatic = true;
            Check(device.SetColorMode(colorMode, 0));
            return device.SetSensorColorMode(colorMode);
        }
        // Stored before the restart, which brings the sensor up with the new depth.
        settings.outputMode = depth;
        const int code = device.RestartSensor(FitToLink::Yes);
        // Cleared whatever the restart returned; from here on vy_SetColorMode leaves the depth
        // alone.
        settings.outputModeAutomatic = false;
        return code;
    });
}

// The sensor refuses a mode only after the new start for it, which changes the frame rate.
void CheckMergeMode(CDevice& device, uint32_t mode)
{
    constexpr uint32_t kBySoftware = 2, kByInput = 4;
    const Board& board = device.link.board;
    const bool hasLineInputs = !board.IsGigE() || board.IsNewGigEKAOrKG();
    // Modes 1 and 2 are their own capability bits, and higher modes need bit 4. Mode 3 on a board
    // without line inputs gives 0, which matches no bit and is refused below.
    const uint32_t capability = mode <= kBySoftware ? mode : hasLineInputs ? kByInput : 0;
    uint32_t possible = 0;
    Check(device.DeviceFeatureCommand(VY_DEVICE_FEATURE_MERGE_CAPS, &possible, sizeof possible));
    Require(possible & capability && !IsSequencerActive(device), kNotSupported);
    Require(mode <= camera::LineScan::kHighestMode);
}

// Back to images of the whole sensor.
void EndMerging(CDevice& device)
{
    // A word of its own instead of the application's parameter, which still holds the wanted mode
    // when StartMerging calls this to go back.
    uint32_t off = 0;
    Check(device.DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_MERGE, &off, sizeof off));
    Check(device.sensor.ShowWholeSensorAgain());
    // Last, so that the sensor starts with merging off and its whole area in place.
    Check(device.RestartSensor(FitToLink::No));
}

// Starts merging or, if a step fails, puts the sensor back and throws the code of that step.
void StartMerging(const Feature& feature)
{
    CDevice& device = feature.device;
    // Has to be read before the restart, while the present area is still set.
    const VY_RECT area = GetAreaToRestore(device);
    device.sensor.SetMostMergedLines(); // room for higher images
    const int code = Guarded([&] {
        Check(device.RestartSensor(FitToLink::No));
        Check(feature.Forward());
        Check(device.sensor.SetPixelClock(device.sensor.GetDefaultPixelClock()));
    });
    // The way back is guarded too, so that an error in it doesn't replace the first one. Merging
    // ends before the area is set, because EndMerging shows the whole sensor and would overwrite
    // it.
    if (code != kSuccess)
        Guarded([&] {
            EndMerging(device);
            SetImageArea(device, area);
        });
    Check(code);
}

// Switches merging on or off, but never during live images, because both ways restart the sensor.
int SetMergeMode(const Feature& feature)
{
    CDevice& device = feature.device;
    const uint32_t mode = feature.Word();
    uint32_t now = 0;
    // A mode is checked before anything stops or restarts. Switching off what is already off
    // succeeds here, even while live images run.
    if (mode != 0)
        CheckMergeMode(device, mode);
    else if (device.DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_MERGE, &now, sizeof now) == kSuccess &&
             now == 0)
        return kSuccess;

    Require(!IsLive(device), kCaptureRunning);
    if (mode != 0)
        StartMerging(feature);
    else
        EndMerging(device);
    device.link.mergeMode = feature.Word(); // the sensor may have made it 0
    return kSuccess;
}

// Reads, writes or erases the stored correction data. CmosisCommand passes only these three
// commands, so the default case is the erasing one.
int FixedPatternCommand(CDevice& device, uint32_t command, const CommandBuffer& parameter)
{
    const auto memory = device.link.GetFpnCorrectionAccess();
    auto* const data = static_cast<uint8_t*>(parameter.data);
    uint16_t length = 0;
    switch (command) {
    case VY_DEVICE_FEATURE_READ_FPN:
        Check(memory->ReadFpnData(data, parameter.size, &length));
        // Fewer bytes than asked for count as a failure. As the length has 16 bits, a buffer above
        // 65535 bytes can never match.
        return length == parameter.size ? kSuccess : kFailure;
    case VY_DEVICE_FEATURE_WRITE_FPN:
        // Without this limit the cast below would shorten the size: 65536 would become 0.
        Require(parameter.size <= UINT16_MAX);
        return memory->WriteFpnData(data, static_cast<uint16_t>(parameter.size));
    default:
        return memory->EraseAllFpnBlocks();
    }
}

// Handles what touches the depth, merging or the fixed pattern correction, and forwards the rest.
int CmosisCommand(const Feature& feature)
{
    CDevice& device = feature.device;
    CSensorBase& sensor = device.sensor;
    switch (feature.command) {
    case VY_DEVICE_FEATURE_CAPS: // whether the board is an extended one is not the sensor's to say
        feature.parameter.Check(sizeof(uint32_t));
        // A sensor that refuses the question has no abilities, which is an answer of 0 and not an
        // error. FeatureCommand adds the board's bits afterwards.
        return feature.Answer(feature.Forward() == kSuccess ? feature.Word() & ~camera::feature::ExtendedBoard
                                                            : 0);

    case VY_DEVICE_FEATURE_SET_MERGE:
        return SetMergeMode(feature);
    case VY_DEVICE_FEATURE_SET_MERGE_POS:
    case VY_DEVICE_FEATURE_SET_SECOND_POS:
    case VY_DEVICE_FEATURE_SET_MERGE_HEIGHT:
        return feature.ForwardWhilePaused();

    case VY_DEVICE_FEATURE_BIT_DEPTH_DEFAULT:
        // Forwarded for the sensor's checks only; the answer is then replaced by 0, which
        // SetBitDepth takes as automatic.
        Check(feature.Forward());
        return feature.Answer(0);
    case VY_DEVICE_FEATURE_GET_BIT_DEPTH:
        Check(feature.Forward());
        // While the colour mode decides, 0 is told instead of the sensor's depth, so that the
        // answer can be given back to the setting command.
        return feature.Answer(sensor.settings.outputModeAutomatic ? 0 : feature.Word());
    case VY_DEVICE_FEATURE_SET_BIT_DEPTH:
        return SetBitDepth(device, feature.Word());

    case VY_DEVICE_FEATURE_FPN_CAPS:
        return feature.Answer(sensor->CanCorrectFpn());
    case VY_DEVICE_FEATURE_GET_FPN:
        return feature.Answer(sensor->IsFpnCorrectionActive() != 0);
    case VY_DEVICE_FEATURE_SET_FPN:
        return sensor->SetFpnCorrection(feature.Word());
    case VY_DEVICE_FEATURE_READ_FPN:
    case VY_DEVICE_FEATURE_WRITE_FPN:
    case VY_DEVICE_FEATURE_ERASE_FPN:
        return FixedPatternCommand(device, feature.command, feature.parameter);
    default:
        return feature.Forward();
    }
}

// ---- All sensors

// A depth that the application has chosen stays, whatever the colour mode, until it asks for 0.
int SetImxBitDepth(const Feature& feature)
{
    CDevice& device = feature.device;
    uint32_t depths = 0;
    // Only the success of this question counts, not the depths: a sensor that can't answer it
    // throws before a setting has changed.
    Check(device.DeviceFeatureCommand(VY_DEVICE_FEATURE_BIT_DEPTHS, &depths, sizeof depths));
    if (feature.parameter.In<uint32_t>() == 0)
        return SetBitDepth(device, 0);
    Check(feature.Forward());
    device.sensor.settings.outputModeAutomatic = false;
    return kSuccess;
}

// The flag is cleared only after the sensor has accepted the depth; a refused one leaves the
// colour mode in charge.
int SetAptinaBitDepth(const Feature& feature)
{
    const int code = feature.Forward();
    if (code == kSuccess)
        feature.device.sensor.settings.outputModeAutomatic = false;
    return code;
}

// Picks the handler by the sensor's family. Aptina and SonyImx differ from the default only in how
// the depth is set.
int SensorCommand(const Feature& feature)
{
    using enum SensorFamily;
    switch (feature.device.sensor.Family()) {
    case EV76C560:
        return Ev76c560Command(feature);
    case EV76C570:
        return Ev76c570Command(feature);
    case Cmosis:
        return CmosisCommand(feature);
    case Aptina:
        return feature.command == VY_DEVICE_FEATURE_SET_BIT_DEPTH ? SetAptinaBitDepth(feature)
                                                                  : feature.Forward();
    case SonyImx:
        return feature.command == VY_DEVICE_FEATURE_SET_BIT_DEPTH ? SetImxBitDepth(feature)
                                                                  : feature.Forward();
    default:
        return feature.Forward();
    }
}

// What the board adds to the sensor's abilities.
uint32_t BoardCapabilities(const CDrvQueueMgr& link)
{
    uint32_t features = 0;
    if (link.board.IsUsb3() || link.board.IsNewGigEKAOrKG())
        features |= camera::feature::ExtendedBoard;
    if (link.board.Has(capability::SpecialCapture))
        features |= camera::feature::SpecialCapture;
    return features;
}

// A chip of the application's on the camera's bus; it must keep off the addresses of the camera's own.
int SetBusDevice(CDevice& device, const BusDeviceRecord& record)
{
    // On the I2C bus the lowest bit of the address byte tells reading from writing, so the shift
    // leaves the 7-bit address: 0x48 becomes 0x24. The record itself goes on unshifted.
    const uint32_t address = record[2] >> 1;
    Require(device.sensor.CheckI2cAddress(address) == kSuccess);
    Require(device.link.board.IsUsb3(), kNotSupported);
    return device.link.SetBusDevice(record);
}

// The first stop for each command: it handles what belongs to the board or the pins, before or
// after SensorCommand has done the sensor's part.
int FeatureCommand(const Feature& feature)
{
    CDevice& device = feature.device;
    CDrvQueueMgr& link = device.link;
    const CommandBuffer& parameter = feature.parameter;
    switch (feature.command) {
    case VY_DEVICE_FEATURE_CAPS: {
        const int code = SensorCommand(feature);
        // Word() now holds the sensor's answer, and the board's bits are added to it. The sensor's
        // code is returned all the same.
        feature.Answer(feature.Word() | BoardCapabilities(link));
        return code;
    }
    case VY_DEVICE_FEATURE_SET_MERGE:
        // The pins are freed only after the sensor has accepted the mode, so a refusal leaves
        // flash and trigger as they were.
        Check(SensorCommand(feature));
        return FreeGpioForMerging(device, feature.Word());
    case VY_DEVICE_FEATURE_SET_WIDE_CLOCK:
        // Pauses for every family; SetClockRange pauses once more inside, so WhilePaused has to
        // allow nesting.
        return WhilePaused(device, [&] { return SensorCommand(feature); });

    case VY_DEVICE_FEATURE_GET_MEMORY_SWITCH:
    case VY_DEVICE_FEATURE_SET_MEMORY_SWITCH:
    case kMemorySwitchSupport:
    case VY_DEVICE_FEATURE_MEMORY_SWITCH_CAPS:
        ImageMemoryCommand(*MakeImageMemoryConfigurator(device), feature.command, parameter.data,
                           parameter.size);
        return kSuccess;

    case kBusDeviceCaps: {
        parameter.Check(sizeof(uint32_t));
        const int code = SensorCommand(feature);
        // With USB 3 the board itself provides the ability, so bit 0 is set and the sensor's code
        // no longer counts. Other boards return the sensor's answer and code as they are.
        return link.board.IsUsb3() ? feature.Answer(feature.Word() | 1) : code;
    }
    case VY_DEVICE_FEATURE_GET_BUS_DEVICE:
        // The size is checked before the board, so a wrong buffer is reported on any camera.
        parameter.Check(sizeof(BusDeviceRecord));
        Require(link.board.IsUsb3(), kNotSupported);
        return parameter.Out<BusDeviceRecord>([&] { return link.GetBusDevice(); });
    case VY_DEVICE_FEATURE_SET_BUS_DEVICE:
        return SetBusDevice(device, parameter.In<BusDeviceRecord>());
    default:
        return SensorCommand(feature);
    }
}

}

int32_t vy_DeviceFeature(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    // With this flag the number names a device, so no CDevice is handed over and only the image
    // memory configuration can be reached this way.
    if (camera & VY_BY_DEVICE)
        return WithoutFrame([&] {
            return TranslateReturnCode(DeviceFeatureImageMemoryConfig(camera, command, parameter, size));
        });
    return Call("vy_DeviceFeature", camera, [&](CDevice& device) -> Answer {
        return FeatureCommand({device, command, {parameter, size}});
    });
}
