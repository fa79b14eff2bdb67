// Which camera the sensor object belongs to, and what that is set to when it starts.
#include "virtual_device/sensor.h"

#include "base/command_buffer.h"
#include "camera/factory.h"
#include "camera/initial_parameter_set.h"
#include "camera/parameter_record.h"
#include "camera/truncate.h"
#include "camera/white_balance_command.h"
#include "img/genicam_formats.h"
#include "virtual_device/acquisition_stop.h"
#include "virtual_device/device.h"
#include "virtual_device/io_settings.h"

#include <algorithm>
#include <cstring>

using camera::ToU32;

// Ties a sensor object to an open camera and carries its settings from one object to the next. The
// object holds the camera weakly and locks it for each access, so a closed one shows up as a
// failure. BeginInit finds the camera and sets m_starting, which makes the next PrepareDevice
// leave out the refresh. RefreshSensorState reads the settings into a parameter record and partly
// into m_state, which the gain, colour and timing code shares. Automatic controls are noted in
// m_state.automatic, from which they can be taken over one by one or resumed.
std::unique_ptr<camera::CCamera> camera::MakeZentCamera(uint16_t id, CDriverBase& device,
                                                        const CCamera* previous)
{
    using virtual_device::zent::Sensor;
    return std::make_unique<Sensor>(id, device, dynamic_cast<const Sensor*>(previous));
}

namespace virtual_device::zent {

// A feature with which the camera changes settings by itself, the entry that stops it, and the
// functions that it gets in the way of.
struct AutomaticControl
{
    const char *feature, *off;
    uint32_t functions; // VY_AUTO_CAN_SENSOR_...
};

namespace {

// All bits set. TakeControl and ResumeAutomaticControl also use it to recognise the sequencer's
// row.
constexpr uint32_t kEverything = ~0u;

// Ties the name of a colour filter to the values that GetSensorInfo hands out for it.
struct ColorFilter
{
    const char* name;
    uint8_t colour;
    int8_t firstPixel;
};
constexpr ColorFilter kColorFilters[] = {
    {"None", VY_SENSOR_MONO, -1},    {"BayerRG", VY_SENSOR_BAYER, 0}, {"BayerGR", VY_SENSOR_BAYER, 1},
    {"BayerGB", VY_SENSOR_BAYER, 1}, {"BayerBG", VY_SENSOR_BAYER, 2},
};

// Exposure has two rows with the same bit, so taking control of it deals with both. Rows must
// outlive m_state.automatic, which points to them; being static, they do.
constexpr AutomaticControl kAutomaticControls[] = {
    // clang-format off
    {"SequencerMode", "Off", kEverything},
    {"ExposureMode", "Timed", VY_AUTO_CAN_SENSOR_EXPOSURE},
    {"ExposureAuto", "Off", VY_AUTO_CAN_SENSOR_EXPOSURE},
    {"GainAuto", "Off", VY_AUTO_CAN_SENSOR_GAIN},
    {"BalanceWhiteAuto", "Off", VY_AUTO_CAN_SENSOR_WB},
    // clang-format on
};

// The trigger modes that a parameter record can express, besides "off".
bool IsEdge(uint32_t triggerMode)
{
    return triggerMode == trigger_mode::Rising || triggerMode == trigger_mode::Falling;
}

}

Sensor::Sensor(uint16_t sensorId, CDriverBase& device, const Sensor* previous) : CCamera(sensorId, device)
{
    // There is no predecessor, or the cast in MakeZentCamera found one of another class. The
    // members then keep their initial values.
    if (!previous)
        return;
    // The formats and gain ranges are not taken over, so the new object asks the camera for them
    // again.
    m_state = previous->m_state;
    m_starting = previous->m_starting;
    m_whiteBalance = previous->m_whiteBalance;
    // Lets BeginInit tell whether it is still dealing with the same open device.
    m_camera = previous->m_camera;
}

Sensor::~Sensor() = default;

// ---- Access to the camera

std::shared_ptr<Device> Sensor::Camera() const
{
    // The returned pointer keeps the device alive while the caller uses it. An expired one becomes
    // null and fails in the next line.
    auto camera = m_camera.lock();
    Require(camera != nullptr, kFailure);
    return camera;
}

NodeMap Sensor::Features() const
{
    return Camera()->NodeMap();
}

bool Sensor::IsAt(const std::string& name, const std::string& entry) const
{
    // A feature that can't be read gives an empty optional, which equals no entry, so the answer
    // is false.
    return ReadIfReadable<EnumerationNode>(Features(), name) == entry;
}

bool Sensor::IsOn(const std::string& name) const
{
    // A missing or unreadable feature counts as "Off", so a camera without a sequencer passes the
    // checks for one.
    return ReadIfReadable<EnumerationNode>(Features(), name).value_or("Off") != "Off";
}

void Sensor::WriteStopped(const Node& node, const std::function<void()>& write)
{
    // The namespace is needed: without it the name would find this member, which takes other
    // arguments.
    zent::WriteStopped(Camera()->Engine(), node, write);
}

// ---- Start

void Sensor::BeginInit()
{
    m_starting = true;
    const auto camera = FindOpenDevice(m_device.driver.GetDeviceId());
    // Compared before m_camera is replaced. An expired or empty m_camera locks to null, so a
    // device that was opened again counts as back, and so does the first one of a new object.
    const bool isBack = camera != m_camera.lock();
    m_camera = camera;
    // With a setting of 0 the camera's values are left as they are.
    if (isBack && ReadInitialParameterSetSetting() != 0)
        EndInitialSettings();
}

// A camera that has come back has the set that the user has chosen for opening. The library then gives it all
// that it knows, but for these where they are off.
void Sensor::EndInitialSettings()
{
    // Runs before the writes below, because a running control could refuse them.
    EndAutomaticControl(); // which may refuse the others
    // Each factor has an Answer of its own, so one that fails doesn't keep the others from being
    // reset.
    for (const char* factor :
         {"BinningHorizontal", "BinningVertical", "DecimationHorizontal", "DecimationVertical"})
        Answer([&] { SetIntegerClamped(Features(), factor, 1); });
    // Comes after the factors, since binning and decimation change how large an area can be.
    ShowWholeSensor();
    Answer([&] { SetFloatClamped(Features(), "FlashDuration", 0); });
}

int Sensor::EndAutomaticControl() const
{
    // Leaves m_state.automatic untouched, so ResumeAutomaticControl can still bring back what was
    // noted there.
    return Answer([&] {
        for (const AutomaticControl& control : kAutomaticControls)
            TrySetEnumerationEntry(Features(), control.feature, control.off);
    });
}

void Sensor::AskForAutomaticControl()
{
    // The list is built anew from what runs at this moment. ExposureAuto at "Continuous" is noted
    // with that entry, at "Off" it is left out.
    m_state.automatic.clear();
    for (const AutomaticControl& control : kAutomaticControls) {
        const auto entry = ReadIfReadable<EnumerationNode>(Features(), control.feature);
        if (entry && entry != control.off)
            m_state.automatic.emplace_back(&control, *entry);
    }
}

int Sensor::TakeControl(uint32_t functions)
{
    const auto isTaken = [&](const auto& running) {
        // Any shared bit is enough: taking the gain stops GainAuto but leaves BalanceWhiteAuto
        // running. The sequencer shares a bit with every function, and the second test catches it
        // when functions is 0 too.
        return running.first->functions & functions || running.first->functions == kEverything;
    };
    return Answer([&] {
        for (const auto& running : m_state.automatic)
            if (isTaken(running))
                TrySetEnumerationEntry(Features(), running.first->feature, running.first->off);
        // Forgets what was switched off, so that ResumeAutomaticControl doesn't start it again. It
        // must follow the loop, which needs the entries.
        std::erase_if(m_state.automatic, isTaken);
    });
}

int Sensor::ResumeAutomaticControl() const
{
    return Answer([&] {
        for (const auto& [control, entry] : m_state.automatic)
            if (control->functions != kEverything) // the sequencer's steps are lost with the power
                TrySetEnumerationEntry(Features(), control->feature, entry);
    });
}

int Sensor::PrepareDevice()
{
    // Read and cleared in one step, before anything can fail, so that just one call after
    // BeginInit counts as the start.
    const bool starting = std::exchange(m_starting, false);
    return Answer([&] {
        m_camera = FindOpenDevice(m_device.driver.GetDeviceId());
        // Serves only as a target for the refresh, which is wanted here for what it leaves in
        // m_state.
        CameraParameterRecord record;
        Check(EndAutomaticControl());
        // The code is kept and checked at the end, so that the camera's colour correction is
        // switched off even if the refresh fails.
        const int refreshed = starting ? kSuccess : RefreshSensorState(record);
        // The library corrects the colours itself.
        if (const auto mode = FindIfPresent<EnumerationNode>(Features(), "ColorCorrectionMode");
            mode && mode->IsWritable())
            mode->SetCurrentEntry("Off");
        Check(refreshed);
    });
}

// ---- What the camera is set to

int Sensor::RefreshSensorState(CameraParameterRecord& record)
{
    // One Answer spans all parts: a failure that isn't caught within a part ends the rest, and the
    // record keeps what it had got by then.
    return Answer([&] {
        record = {};
        std::strcpy(record.SensorName, "#"); // fits every camera
        AskForAutomaticControl();
        AskForFormat(record);
        AskForArea(record);
        AskForTiming(record);
        AskForLevels(record);
        AskForGamma(record);
        AskForTriggerAndFlash(record);
    });
}

void Sensor::AskForFormat(CameraParameterRecord& record)
{
    const auto format = FindIfPresent<EnumerationNode>(Features(), "PixelFormat");
    // Set before the early return, so the state knows about colour even if the camera has no
    // PixelFormat. The gain code depends on it.
    m_state.color = HasColorSensor(Features());
    if (!format)
        return;
    // A format without a matching colour mode leaves the record's field unprovided.
    if (const auto mode = ColorModeOfFormatName(format->Value()))
        Provide(record, &CameraParameterRecord::ColorMode, *mode);
}

void Sensor::AskForArea(CameraParameterRecord& record)
{
    using Record = CameraParameterRecord;
    Rect area;
    // The area, binning, subsampling and mirroring are asked for separately, and what fails is
    // just left out of the record.
    if (GetSensorAoiAbsolute(&area) == kSuccess) {
        Provide(record, &Record::StartX, static_cast<int32_t>(area.x0));
        Provide(record, &Record::StartY, static_cast<int32_t>(area.y0));
        Provide(record, &Record::Width, static_cast<int32_t>(area.width()));
        Provide(record, &Record::Height, static_cast<int32_t>(area.height()));
    }
    uint32_t mode = 0;
    if (GetBinning(&mode) == kSuccess)
        Provide(record, &Record::Binning, static_cast<uint16_t>(mode));
    if (GetSubsampling(&mode) == kSuccess)
        Provide(record, &Record::Subsampling, static_cast<uint16_t>(mode));
    // The state gets the mirroring whether or not the record does.
    if (GetMirror(&m_state.mirror) == kSuccess && IsMirrorX()) // else the library may mirror
        Provide(record, &Record::RopEffect, static_cast<uint16_t>(m_state.mirror));
}

void Sensor::AskForTiming(CameraParameterRecord& record)
{
    using Record = CameraParameterRecord;
    if (const auto hertz = ReadIfReadable<FloatNode>(Features(), "DeviceClockFrequency")) {
        // From hertz to megahertz: 474000000 becomes 474.
        m_state.pixelClock = ToU32(*hertz / 1e6);
        Provide(record, &Record::PixelClock, static_cast<uint16_t>(m_state.pixelClock));
    }
    if (const auto fps = ReadIfReadable<FloatNode>(Features(), "AcquisitionFrameRate"))
        Provide(record, &Record::FrameRate, m_state.frameRate = *fps);
    // From microseconds to the milliseconds that the state and the record use: 20000 becomes 20.
    if (const auto microseconds = ReadIfReadable<FloatNode>(Features(), "ExposureTime"))
        Provide(record, &Record::Exposure, m_state.exposure = *microseconds / 1000);
}

void Sensor::AskForTriggerAndFlash(CameraParameterRecord& record)
{
    using Record = CameraParameterRecord;
    const auto provide = [&](const char* feature, int32_t Record::*member) {
        // The fraction of a microsecond is lost, as the record holds whole numbers.
        if (const auto microseconds = ReadIfReadable<FloatNode>(Features(), feature))
            Provide(record, member, static_cast<int32_t>(ToU32(*microseconds)));
    };
    provide("TriggerDelay", &Record::TriggerDelay);
    provide("FlashStartDelay", &Record::FlashDelay);
    provide("FlashDuration", &Record::FlashDuration);

    const auto trigger = GetTrigger(Features());
    // A trigger in another mode is left out of the record, but it still counts as a trigger in the
    // call of AskForLines below.
    if (trigger && (trigger->mode == trigger_mode::Off || IsEdge(trigger->mode))) {
        Provide(record, &Record::TriggerMode,
                trigger->mode == trigger_mode::Rising    ? VY_TRIGGER_RISING
                : trigger->mode == trigger_mode::Falling ? VY_TRIGGER_FALLING
                                                         : VY_TRIGGER_OFF);
        Provide(record, &Record::TriggerInput, static_cast<uint8_t>(trigger->input));
        Provide(record, &Record::TriggerBurstSize, static_cast<int32_t>(trigger->count));
    }
    std::optional<uint32_t> divider;
    GetTriggerDivider(Features(), divider);
    // The record has one byte for it. A divider above 255 is left out, since cutting it down would
    // give a wrong one: 256 would become 0.
    if (divider && *divider <= UINT8_MAX) {
        Provide(record, &Record::TriggerPrescalerFrame, static_cast<uint8_t>(*divider));
        // The divider is told wholly by the frame prescaler, so the line prescaler is 1.
        Provide(record, &Record::TriggerPrescalerLine, uint8_t{1});
    }
    AskForInputFilter(record);
    AskForLines(record, trigger && trigger->mode != trigger_mode::Off);
}

void Sensor::AskForInputFilter(CameraParameterRecord& record) const
{
    using Record = CameraParameterRecord;
    // The filter's duration belongs to the selected line, so this comes first. The selector stays
    // at Line0.
    if (!TrySetEnumerationEntry(Features(), "LineSelector", "Line0"))
        return;
    const auto filter = FindIfPresent<FloatNode>(Features(), "LineNoiseFilterDuration");
    if (!filter || !filter->IsReadable())
        return;
    const double microseconds = filter->Value();
    // The shortest duration counts as "no filter". With a minimum of 0, a value of 10 tells that
    // it is on, and just then a delay is provided.
    const bool isOn = microseconds > filter->Minimum();
    Provide(record, &Record::TriggerDebounceMode, isOn);
    if (isOn)
        Provide(record, &Record::TriggerDebounceDelayTime, static_cast<int32_t>(ToU32(microseconds)));
}

void Sensor::AskForLines(CameraParameterRecord& record, bool triggered) const
{
    using Record = CameraParameterRecord;
    if (!Features().HasNodes("LineSelector", "LineMode", "LineSource"))
        return;
    const OutputLines::Uses uses = Camera()->Lines().Ask();
    auto mode = static_cast<uint32_t>(uses.flash);
    // Moves both triggered modes by the same distance, which relies on the low and high constants
    // of the two groups lying equally far apart.
    if (!triggered && (mode == VY_FLASH_TRIGGERED_LOW || mode == VY_FLASH_TRIGGERED_HIGH))
        mode += VY_FLASH_LIVE_LOW - VY_FLASH_TRIGGERED_LOW; // the same to the camera
    // The multiplication moves the pins' bits up to where the flag for the first pin lies: pins
    // 0b11 give VY_FLASH_GPIO_1 and twice that.
    Provide(record, &Record::FlashStrobe, static_cast<uint16_t>(mode | uses.flashPins * VY_FLASH_GPIO_1));
    Provide(record, &Record::GpioDirection, static_cast<int32_t>(uses.outputs));
    Provide(record, &Record::GpioState, static_cast<int32_t>(uses.levels));
}

// A camera that doesn't tell it tells how far an area reaches. Reduced images round that, so it stays known
// from those before.
uint32_t Sensor::SensorLength(const LengthFeatures& names)
{
    const auto read = [&](const char* name) { return ReadIfReadable<IntegerNode>(Features(), name); };
    // The camera's own figure has precedence and leaves the remembered length alone.
    if (const auto told = read(names.sensor))
        return ToU32(static_cast<double>(*told));
    // A camera without this kind of reduction has a factor of 1.
    const auto factor = [&](const char* name) { return static_cast<double>(read(name).value_or(1)); };
    const double reduction = factor(names.binning) * factor(names.decimation);
    const auto offset = static_cast<double>(Needed<IntegerNode>(names.offset).Value());
    // The maximum is the room left beyond the current offset, so the two together reach the
    // sensor's edge.
    const auto room = static_cast<double>(Needed<IntegerNode>(names.size).Maximum());
    uint32_t& known = m_state.*names.known;
    // A sensor 2449 pixels wide offers 1224 when binned by 2, which gives back just 2448. So a
    // known length is replaced only by an unreduced reading, and a reduced one serves if there is
    // nothing better. It lives in m_state and so passes on to the next object.
    if (reduction == 1 || known == 0)
        known = ToU32((offset + room) * reduction);
    return known;
}

int Sensor::GetSensorInfo(SensorInfoRecord* info)
{
    return Answer([&] {
        const NodeMap features = Features();
        // Counted in hundredths of a micrometre: 2.5 becomes 250.
        if (const auto micrometres = ReadIfReadable<FloatNode>(features, "SensorPixelHeight"))
            info->pixelSize = static_cast<uint16_t>(*micrometres * 100);
        info->sensorId = GetSensorId();
        info->masterGain = 1;
        info->width = SensorLength(
            {"SensorWidth", "OffsetX", "Width", "BinningHorizontal", "DecimationHorizontal", &State::width});
        info->height = SensorLength(
            {"SensorHeight", "OffsetY", "Height", "BinningVertical", "DecimationVertical", &State::height});

        std::memset(info->model, 0, sizeof info->model);
        // Copies at most one character less than fits. With the clearing before it, that leaves a
        // terminating zero even after a long name.
        Camera()->CoreDevice().ModelName().copy(info->model, sizeof info->model - 1);

        // Where the camera doesn't name its filter, ColorFilterOf supplies it.
        const std::string filter =
            ReadIfReadable<EnumerationNode>(features, "PixelColorFilter").value_or(ColorFilterOf(features));
        // A filter that isn't in the table leaves the colour, first pixel and colour gains as the
        // caller passed them.
        for (const auto& [name, colour, firstPixel] : kColorFilters) {
            if (filter != name)
                continue;
            info->colour = colour;
            info->firstPixel = firstPixel;
            // The comparison gives 1 for a colour sensor and 0 for a monochrome one, for all three
            // gains.
            info->redGain = info->greenGain = info->blueGain = colour != VY_SENSOR_MONO;
        }
        if (features.HasNode("SensorShutterMode"))
            info->globalShutter = IsAt("SensorShutterMode", "Global");
    });
}

// The camera has no white balance of its own, only the switch for one.
int Sensor::SensorAutoCommand(uint32_t command, void* buffer, uint32_t size)
{
    const CommandBuffer word{buffer, size, kNullPointer};
    switch (command) {
    case SwitchWb:
        // Just the lowest byte counts, so 0x100 switches off. The switch is only remembered here,
        // for AskWb and the next sensor object; nothing is sent to the camera.
        m_whiteBalance = (word.In() & 0xFF) != 0;
        return kSuccess;
    case AskWb:
        word.Put(m_whiteBalance);
        return kSuccess;
    case AskFunctions:
        word.Put(VY_WB_ON);
        return kSuccess;
    // Told apart from unknown commands, which get kFailure.
    case RedOffset:
    case BlueOffset:
        return kNotSupported;
    default:
        return kFailure;
    }
}

}
