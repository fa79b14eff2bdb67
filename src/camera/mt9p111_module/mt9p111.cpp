// Starting the module, talking to its processor, standby, and what the module tells of itself.
#include "camera/mt9p111_module/mt9p111.h"

#include "base/command_buffer.h"
#include "camera/feature_bits.h"
#include "camera/formats.h"
#include "camera/mt9p111_module/color_presets.h"
#include "camera/mt9p111_module/start_program.h"
#include "link/control.h"
#include "link/event_record.h"
#include "platform/system.h"

#include <optional>

using namespace mt9p111;

namespace {

constexpr uint16_t kReportedId = 523; // also by a module with the other id
constexpr uint32_t kWidth = 2592, kHeight = 1944;

constexpr uint32_t kBinned = 3;
constexpr uint32_t kCaptureModes = 3;
// The order here gives the positions 0 to 9, which the constructor assigns.
constexpr ImageFormatRecord kFormats[]{
    {.id = 4},  {.id = 5},
    {.id = 6},  {.id = 20},
    {.id = 8},  {.id = 9},
    {.id = 12}, {.id = 32, .modeB = kBinned},
    {.id = 13}, {.id = 31, .modeB = kBinned},
};

constexpr uint32_t kHoldsOutput = 0x0400;                             // of OutputHold and OutputEnable
// EndStandby wants 0x4000 clear and 0x2000 set at once: 0x2008 passes, 0x400C does not.
constexpr uint32_t kStop = 0x0001, kStopped = 0x4000, kRuns = 0x2000; // of Standby
constexpr uint32_t kStandbyMs = 5000;
// Cleared on the way into standby and set on the way out.
constexpr uint32_t kLensAsleep = 0x8000; // of Lens

// Written just before ChangeMode is sent. The 2 in 0x8437 does not last until Start, since
// LoadAutofocus sets it to 0 in between.
constexpr Chip::Step kStates[]{
    Byte(0x8436, 2), Byte(0x8437, 2),    Byte(0x8438, 2), Byte(0x843A, 0),
    Byte(0x843B, 0), Byte(0xC400, 0x88), Byte(0x8411, 0), Byte(reg::FocusModePreview, 4),
};

}

// The lens gets a reference to m_registers, which has to be declared before it, and a callback
// that signals a finished focus as an event. The event object is captured by reference and must
// outlive the lens.
MT9P111::MT9P111(uint16_t sensorId, CDriverBase& device)
    : ClassicSensor(sensorId, device),
      m_registers(device.bus),
      m_thermometer(device.bus),
      m_lens(m_registers, [&events = device.link.Events()] { events.Signal(VY_MSG_FOCUS_DONE); })
{
    int32_t position = 0;
    for (ImageFormatRecord format : kFormats) {
        format.modeA = kCaptureModes;
        format.position = position++;
        m_formats->AddFormat(format);
    }
}

int MT9P111::InitSensor(uint32_t keep)
{
    return Guarded([&] { Program(keep); });
}

// Runs the start in a fixed order: clock, patch and processing, the states with ChangeMode, the
// autofocus data, then Start. With keep at 0 the settings return to their defaults, and backlight,
// pixel clock, autofocus and automatic exposure are applied afterwards. A failing step throws, and
// the steps after it do not run.
void MT9P111::Program(uint32_t keep)
{
    if (!keep)
        m_set = {};
    // Even kept settings lose these two: they tell what the module has been told, and a restarted
    // one has been told nothing.
    m_set.size = nullptr;
    m_focusing = false;

    Configure();
    platform::SleepMs(510);
    m_registers.Run(kStates);
    SendCommand(Command::ChangeMode);
    platform::SleepMs(110);
    ProgramFocusWindow();
    ProgramFocusZones();
    LoadAutofocus(m_registers);
    m_lens.Move(m_lens.Position());
    SendCommand(Command::Start);
    m_registers.Run({Byte(0x843C, 1), {reg::OutputEnable, 0x0447}});

    if (!keep) {
        // Public operations return their code, so Check has to make an exception of a failure
        // again.
        Check(SetBacklight(m_set.backlight));
        Check(ApplyPixelClock(m_set.pixelClock, 0));
    }
    Check(m_thermometer.Start());
    m_registers.Run({{0x3076, 0}, {0x3072, 0}, {0x3078, 0}, {0x3074, 0}}); // colours of a test image
    if (!keep) {
        // Both are off in the settings that were reset above, so the commands up to here ran with
        // manual exposure.
        SwitchAutofocus(true);
        SwitchAutoExposure(true);
    }
    // Comes last, because the thread uses the same registers as the steps above.
    m_lens.StartThread();
}

void MT9P111::Configure()
{
    constexpr uint32_t kShading = 0x0008; // of Processing
    Check(m_device.SetSwitchState(true));
    platform::SleepMs(30);
    Check(m_device.SetSwitchState(false));
    StartProcessor(m_registers);
    // The preset's list is loaded only if the shading bit is clear. LoadProcessing sets other bits
    // of this register and leaves that one as it is.
    if (!(m_registers.Read(reg::Processing) & kShading))
        ApplyRegisterList(ColorPreset(m_set.colorPreset));
    LoadProcessing(m_registers);
}

int MT9P111::GetSensorInfo(SensorInfoRecord* info)
{
    FillSensorInfo(info, {.model = Name(), .width = kWidth, .height = kHeight, .pixelSize = facts.pixelSize});
    // Set after the fill, so that this id stands whichever one the object was built with.
    info->sensorId = kReportedId;
    return kSuccess;
}

// ---- Commands

// Images come while the processor is busy, but wrong ones.
void MT9P111::SendCommand(Command command)
{
    // Lives until the method is left, so the timed command below is still sent under the hold.
    std::optional<CaptureHold> hold;
    if (m_set.output != Output::Converted)
        hold.emplace(m_device.link);
    // The result is kept and not thrown yet, because the output has to be released and the timed
    // command sent first.
    const int result = Guarded([&] { TellProcessor(command); });
    // TellProcessor clears OutputHold as its last step and misses that when it throws. A second
    // failure here is dropped, so that the first one is reported.
    if (result != kSuccess && m_set.output == Output::Jpeg)
        Guarded([&] { m_registers.Modify(reg::OutputHold, kHoldsOutput, 0); });
    if (hold) {
        // A period of 66 ms gives the arguments 66, 132 and 132.
        const auto period = static_cast<uint16_t>(m_device.link.GetFramePeriodMs());
        m_device.messages.SendTimedCommand(1, period, static_cast<uint16_t>(2 * period), 2u * period);
    }
    Check(result);
}

void MT9P111::TellProcessor(Command command)
{
    using Step = Chip::Step;
    constexpr uint32_t kPatienceMs = 8000;
    // Read before the command, because the processor replaces the gain; RestoreManualExposure
    // writes this value back.
    m_set.digitalGain = m_registers.Read(reg::DigitalGain);
    if (m_set.output == Output::Jpeg)
        m_registers.Modify(reg::OutputHold, 0, kHoldsOutput);
    m_registers.Run({{reg::VariableAddress, 0x1000}, Byte(reg::Command, static_cast<uint32_t>(command))});
    // What follows must wait for this, or the processor could still put its own values over it.
    m_registers.AwaitTaken(reg::Command, kPatienceMs);

    if (!m_set.autoExposure)
        RestoreManualExposure();
    ProgramEffect(m_set.effect);
    if (m_set.output == Output::Raw)
        m_registers.Run({
            {reg::PixelOrder, m_set.colors.pixelOrder},
            Step::Modify(reg::OutputMode, 0x0007, 0),
            Step::Wait(110),
            Step::Modify(reg::OutputMode, 0x0007, 1),
        });
    // OutputHold was set before the command and is cleared last, when format, buffer and level are
    // in place.
    if (m_set.output == Output::Jpeg) {
        m_registers.Run({Step::Modify(reg::OutputFormat, 0, 0x0100), {reg::OutputBuffer, 0x0500}});
        ProgramJpegLevel(m_set.jpegLevel);
        m_registers.Run({
            Step::Modify(reg::OutputEnable, 0, kHoldsOutput),
            Step::Modify(reg::OutputHold, kHoldsOutput, 0),
        });
    }
}

// The processor puts its own values in their place.
void MT9P111::RestoreManualExposure()
{
    // 0 lines is the state before an exposure has been set; there is nothing to restore then.
    if (m_set.exposureLines != 0)
        ProgramExposure(ExposureMs());
    m_registers.Write(reg::ManualGain, GainCode(m_set.gain));
    ProgramDigitalGain(m_set.digitalGain);
}

// ---- Standby

int MT9P111::BeginStandby()
{
    // The stop is requested last, and success is answered only once Standby shows 0x4000, within 5
    // seconds.
    return Guarded([&] {
        m_registers.Run({
            Chip::Step::Modify(reg::Lens, kLensAsleep, 0),
            Chip::Step::Modify(reg::Power, 0x0001, 0),
            Chip::Step::Modify(reg::Standby, 0, kStop | 0x0002),
        });
        m_registers.Await(reg::Standby, kStopped, kStopped, kStandbyMs);
    });
}

int MT9P111::EndStandby()
{
    return Guarded([&] {
        m_registers.Modify(reg::Standby, kStop, 0);
        m_registers.Await(reg::Standby, kStopped | kRuns, kRuns, kStandbyMs);
        platform::SleepMs(2010);
        m_registers.Run({
            Chip::Step::Modify(reg::OutputFormat, 0, 0x0100),
            {reg::OutputBuffer, 0x0500},
            Chip::Step::Modify(reg::Lens, 0, kLensAsleep),
        });
        ProgramExposure(ReadExposure());
        Check(WaitForBoard());
    });
}

void MT9P111::StopWorkers()
{
    m_lens.StopThread();
}

// ---- Device features

int MT9P111::DeviceFeature(uint32_t command, void* buffer, uint32_t size)
{
    return Guarded([&] { FeatureCommand(command, {buffer, size, kNullPointer}); });
}

void MT9P111::FeatureCommand(uint32_t command, const CommandBuffer& buffer)
{
    namespace feature = camera::feature;
    constexpr uint32_t kFeatures = feature::RawTemperature | feature::Jpeg | feature::Noise | feature::Effect;
    constexpr uint32_t kLeast = 1, kMost = 9;
    switch (command) {
    case VY_DEVICE_FEATURE_CAPS:
        // Built anew without kNullPointer, so that CommandBuffer's own default applies; the
        // temperature below does the same.
        return CommandBuffer{buffer.data, buffer.size}.Put(kFeatures);
    case VY_DEVICE_FEATURE_TEMPERATURE:
        return Check(CommandBuffer{buffer.data, buffer.size}.Out<double>(
            [&](double& celsius) { return m_thermometer.Read(&celsius); }));

    case VY_DEVICE_FEATURE_GET_JPEG:
        return buffer.Put(m_set.jpegLevel);
    case VY_DEVICE_FEATURE_SET_JPEG: {
        const auto level = buffer.In();
        // Checked first and stored last: levels such as 0 or 10 are refused before the module is
        // touched, and a failed write leaves the old level in m_set.
        CheckRange(level, kLeast, kMost, 1);
        ProgramJpegLevel(level);
        m_set.jpegLevel = level;
        return;
    }
    case VY_DEVICE_FEATURE_JPEG_DEFAULT:
        return buffer.Put(kUsualJpegLevel);
    case VY_DEVICE_FEATURE_JPEG_RANGE:
        return buffer.PutRecord(VY_RANGE{kLeast, kMost, 1});

    case VY_DEVICE_FEATURE_GET_NOISE:
        return buffer.Put(m_set.noiseReduction);
    case VY_DEVICE_FEATURE_SET_NOISE:
        // Values above 1 are ignored and still answered with success. The 9 is also what the start
        // program loads, which fits the default of 1.
        if (const uint32_t on = buffer.In(); on <= 1) {
            m_registers.Write(reg::NoiseReduction, on ? 9 : 0);
            m_set.noiseReduction = on;
        }
        return;
    case VY_DEVICE_FEATURE_NOISE_DEFAULT:
        return buffer.Put(1);

    case VY_DEVICE_FEATURE_GET_EFFECT:
        return buffer.Put(m_set.effect);
    case VY_DEVICE_FEATURE_SET_EFFECT:
        return ProgramEffect(buffer.In());
    case VY_DEVICE_FEATURE_EFFECT_DEFAULT:
        return buffer.Put(0);
    default:
        // Guarded in DeviceFeature turns this into the return code.
        throw VYIErrorException(kNotSupportedByCamera);
    }
}
