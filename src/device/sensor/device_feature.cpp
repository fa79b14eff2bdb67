// Device features: what vy_DeviceFeature reaches and no other operation serves. A command is answered here,
// or goes to the sensor with live images stopped where it needs that.
#include "base/board_types.h"
#include "device/sensor/kept_settings.h"

#include "base/command_buffer.h"
#include "base/errors.h"
#include "camera/feature_bits.h"
#include "camera/line_scan.h"
#include "device/automatic/auto_white_balance.h"
#include "device/capture/engine.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/device_support.h"
#include "device/sensor/shown_part.h"
#include "device/sensor/trigger_capability.h"
#include "link/control.h"
#include "oslib/one_of.h"

#include <tuple>

namespace feature = camera::feature;

namespace {

// Commands without a name in the interface.
enum Command : uint32_t
{
    // Callers pass these numbers as the command, next to the named ones and through the same
    // switch, so they must stay as they are and differ from all named cases there.
    GetMode40000 = 53,
    SetMode40000 = 54,
    GetFullRange = 100,
    SetFullRange = 101,
};

// Settings that stop live images, but only when they change, and where to read them.
struct Setting
{
    uint32_t set, get;
};
// PrepareFeature walks this table. A setting added here is skipped when its value is in force
// already, provided that its get command answers with one 32-bit word.
constexpr Setting kSettings[]{
    {VY_DEVICE_FEATURE_SET_MERGE_POS, VY_DEVICE_FEATURE_GET_MERGE_POS},
    {VY_DEVICE_FEATURE_SET_SECOND_POS, VY_DEVICE_FEATURE_GET_SECOND_POS},
    {VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER, VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER},
};

// Lies in the caller's buffer exactly like this: three 32-bit fields, 12 bytes. A single 64-bit
// field for the mode could add padding and change the size.
struct Mode40000
{
    uint32_t low, high;
    int32_t option;
};

// The camera object has cut its window when merging ended; the image has to be as high.
int FollowCutWindow(CSensorBase& sensor, CDevice* device)
{
    // WithoutMerging gets the first row and height of the image and tells which rows are left of
    // it. Equal values mean that the image fits already and nothing is set.
    const Rect image = sensor.geometry.image;
    const auto [top, height] = camera::WithoutMerging({image.y0, image.height()}, sensor.geometry.maxHeight,
                                                      sensor.GetAoiHeightMin(0, 0));
    if (top == image.y0 && height == image.height())
        return kSuccess;
    // The last row belongs to the area: top 100 and height 50 give rows 100 to 149.
    const Rect rest{image.x0, top, image.x1, top + height - 1};
    const int code = MakeSurely([&] { return sensor.SetImageArea(rest, 0); });
    return code != kSuccess || !device ? code : FollowImageSize(*device);
}

}

// A command passes up to three stages: AnswerFeature serves it without the camera object,
// PrepareFeature checks it and stops live images, then the camera object gets it and FinishFeature
// brings the other settings in line. All paths end in ResumeLiveCapture, failures included, so
// images stopped on the way are not forgotten.
int CSensorBase::DeviceFeatureCommand(uint32_t command, void* data, uint32_t size)
{
    const CommandBuffer buffer{data, size};
    // PrepareMerge announces the new mode before the sensor has agreed to it. This value is put
    // back if the sensor or the steps after it fail.
    const uint32_t oldMerge = m_base.link.mergeMode;
    bool answered = false;
    // PrepareFeature runs only if AnswerFeature has not ended the command. If one of them fails,
    // answered stays false, and the code keeps the camera from being asked.
    int code = Guarded([&] { answered = AnswerFeature(command, buffer) || PrepareFeature(command, buffer); });
    if (code == kSuccess && !answered) {
        code = Guarded([&] { Check(camera->DeviceFeature(command, data, size)); });
        // FinishFeature gets the camera's code even if it is an error, because some commands can
        // still be answered here, such as the kind of shutter.
        code = Guarded([&] { Check(FinishFeature(command, buffer, code)); });
        if (code != kSuccess && command == VY_DEVICE_FEATURE_SET_MERGE)
            AnnounceMerge(oldMerge);
        // Done after a failure too: RenewRowReadout reads back what the camera has now and does
        // not rely on the value that was sent.
        if (IsOneOf(command, {VY_DEVICE_FEATURE_SET_LINE_SCAN, VY_DEVICE_FEATURE_SET_LINE_SCAN_ROW,
                              VY_DEVICE_FEATURE_SET_MERGE, VY_DEVICE_FEATURE_SET_MERGE_HEIGHT,
                              VY_DEVICE_FEATURE_SET_MERGE_POS, VY_DEVICE_FEATURE_SET_SECOND_POS})) {
            RenewRowReadout();
            MoveHotPixels(m_device);
        }
        if (IsOneOf(command, {VY_DEVICE_FEATURE_SET_BIT_DEPTH, VY_DEVICE_FEATURE_SET_LINE_SCAN,
                              VY_DEVICE_FEATURE_SET_MERGE, VY_DEVICE_FEATURE_SET_MERGE_HEIGHT,
                              VY_DEVICE_FEATURE_SET_SHUTTER, VY_DEVICE_FEATURE_SET_SHUTTER_MODE,
                              VY_DEVICE_FEATURE_SET_WIDE_CLOCK}))
            FollowExposureWithFlash();
    }
    return ResumeLiveCapture(code);
}

void CSensorBase::RenewRowReadout()
{
    // Asks the camera directly, past DeviceFeatureCommand, so that a mere question does not reach
    // ResumeLiveCapture. A failure gives an empty optional, which secondBlock keeps apart from
    // position 0.
    const auto ask = [&](uint32_t command) {
        uint32_t answer = 0;
        const int code = Guarded([&] { Check(camera->DeviceFeature(command, &answer, sizeof answer)); });
        return code == kSuccess ? std::optional(answer) : std::nullopt;
    };
    RowReadout readout;
    // For sensors that read from above the record keeps its initial values and the camera is not
    // asked.
    if (Traits().rowOrder != RowOrder::FromAbove) {
        readout.merge = ask(VY_DEVICE_FEATURE_GET_MERGE).value_or(0);
        readout.rowsPerBlock = ask(VY_DEVICE_FEATURE_GET_MERGE_HEIGHT).value_or(0);
        readout.secondBlock = ask(VY_DEVICE_FEATURE_GET_SECOND_POS);
        readout.hasTwoBlocks = ask(VY_DEVICE_FEATURE_CAPS).value_or(0) & feature::Merge;
        uint32_t percent = 100;
        if (camera->GetDualExposure(&percent) == kSuccess)
            readout.secondExposure = percent;
    }
    // Taken only after the camera has answered everything, so GetRowReadout waits for a short copy
    // and not for the questions.
    const std::lock_guard lock(m_rowReadoutLock);
    m_rowReadout = readout;
}

// Hands out a copy made under the lock, so the fields a caller sees belong together even if the
// record is renewed meanwhile.
RowReadout CSensorBase::GetRowReadout() const
{
    const std::lock_guard lock(m_rowReadoutLock);
    return m_rowReadout;
}

// True: the command ends here.
bool CSensorBase::AnswerFeature(uint32_t command, const CommandBuffer& buffer)
{
    CDrvQueueMgr& link = m_base.link;
    switch (command) {
    case VY_DEVICE_FEATURE_GET_RAW_LUT:
        buffer.Put(settings.lutOnRawImages);
        return true;
    case VY_DEVICE_FEATURE_SET_RAW_LUT:
        settings.lutOnRawImages = buffer.In();
        m_lut->Apply();
        return true;
    case GetMode40000: {
        uint64_t mode = 0;
        // Read although this is a question, since the caller's option goes into GetFeature40000
        // and comes back from it.
        Mode40000 record = buffer.In<Mode40000>();
        Require(link.board.Has(capability::SpecialCapture), kNotSupported);
        Check(link.GetFeature40000(&mode, &record.option));
        record.low = static_cast<uint32_t>(mode);
        record.high = static_cast<uint32_t>(mode >> 32);
        buffer.PutRecord(record);
        return true;
    }
    case SetMode40000: {
        const auto record = buffer.In<Mode40000>();
        Require(link.board.Has(capability::SpecialCapture), kNotSupported);
        // The cast has to come before the shift, as shifting a 32-bit value by 32 is undefined.
        // High 1 and low 2 make 0x100000002.
        Check(link.SetFeature40000(static_cast<uint64_t>(record.high) << 32 | record.low, record.option));
        return true;
    }
    case VY_DEVICE_FEATURE_MERGE_CAPS:
        buffer.Put(GetMergeCapability());
        return true;
    case VY_DEVICE_FEATURE_TEMPERATURE_LEVEL: {
        // The same memory again, but with kNullPointer as the code for a bad buffer. It is tested
        // before m_device, so the buffer's error is told first.
        CommandBuffer{buffer.data, buffer.size, kNullPointer}.Expect();
        Require(m_device, kNotSupported);
        uint32_t level = 0;
        Check(m_device->GetTemperatureValue(&level));
        buffer.Put(level);
        return true;
    }
    case GetFullRange:
        Require(m_device, kNotSupported);
        buffer.Put(m_device->autoWhiteBalance.GetFullRange());
        return true;
    case SetFullRange:
        Require(m_device, kNotSupported);
        Check(m_device->autoWhiteBalance.SetFullRange(buffer.In()));
        return true;
    case VY_DEVICE_FEATURE_GET_MEMORY_MODE:
    case VY_DEVICE_FEATURE_MEMORY_MODE_DEFAULT:
        buffer.Expect();
        Require(link.board.Has(capability::MemoryModes), kNotSupported);
        // The default is the constant 0, yet it is told only on boards that have memory modes.
        buffer.Put(command == VY_DEVICE_FEATURE_GET_MEMORY_MODE ? link.GetMemoryMode() : 0u);
        return true;
    case VY_DEVICE_FEATURE_SET_MEMORY_MODE: {
        uint32_t live = 0;
        const auto mode = buffer.In();
        Require(link.board.Has(capability::MemoryModes), kNotSupported);
        // Refused while live images run, and also if the link cannot tell whether they do. Live
        // images are not stopped for this setting.
        Require(link.IsCapturing(&live) && !live, kNotSupported);
        Check(link.SetMemoryMode(mode));
        return true;
    }
    default:
        return false;
    }
}

// Before the sensor gets the command. True: nothing would change.
bool CSensorBase::PrepareFeature(uint32_t command, const CommandBuffer& buffer)
{
    for (const Setting& setting : kSettings) {
        if (command != setting.set)
            continue;
        uint32_t old = 0;
        const auto wanted = buffer.In();
        // This question passes through DeviceFeatureCommand and so through ResumeLiveCapture at
        // its end. It has to come before SuspendLiveCapture, as does IsLevelTriggerPossible, which
        // asks in the same way.
        Check(DeviceFeatureCommand(setting.get, &old, sizeof old));
        if (old == wanted)
            return true;
        // Only switching on has conditions. Value 0 passes, so the level trigger can be left in
        // whatever trigger mode.
        if (command == VY_DEVICE_FEATURE_SET_LEVEL_TRIGGER && wanted == 1)
            Require(IsLevelTriggerPossible(), kNotSupported);
        SuspendLiveCapture();
        return false;
    }
    switch (command) {
    case VY_DEVICE_FEATURE_SET_MERGE:
        return PrepareMerge(buffer);
    // These are not in kSettings, so live images stop for them even if the value stays the same.
    case VY_DEVICE_FEATURE_SET_BLACK_REFERENCE:
    case VY_DEVICE_FEATURE_SET_BIT_DEPTH:
    case VY_DEVICE_FEATURE_SET_MERGE_HEIGHT:
        SuspendLiveCapture();
        return false;
    case feature::kSetSensorHalves:
    case VY_DEVICE_FEATURE_SET_SENSOR_HALF:
        SelectSensorHalf(command, buffer);
        return false;
    case VY_DEVICE_FEATURE_SET_BLACK_OFFSETS:
        Require(m_base.link.board.Is(board::kRobotic), kNotSupported);
        buffer.Expect();
        return false;
    default:
        return false;
    }
}

// The driver has to know as well, unless the sensor refuses.
void CSensorBase::SelectSensorHalf(uint32_t command, const CommandBuffer& buffer)
{
    // For other boards the driver has no part in this and the command takes the usual way to the
    // camera object.
    if (!m_base.link.board.Is(board::kRobotic))
        return;
    // The value belongs in the third of eight words. The ones after it are zero through the
    // initialization.
    uint32_t record[8]{0, 0, buffer.In()};
    Check(camera->DeviceFeature(command, buffer.data, buffer.size));
    const uint32_t code =
        command == feature::kSetSensorHalves ? request::SensorFeatureSet : request::SensorFeatureGet;
    Check(m_base.driver.DeviceIoRequest(code, record, sizeof record));
}

// After the sensor has answered with a code, which may still change.
int CSensorBase::FinishFeature(uint32_t command, const CommandBuffer& buffer, int code)
{
    const bool newReadout =
        command == VY_DEVICE_FEATURE_SET_LINE_SCAN || command == VY_DEVICE_FEATURE_SET_SHUTTER;
    if (code == kSuccess && newReadout && Traits().blackLevelFollowsShutter) {
        // Only there to take the camera's first answer. What counts is the offset, which replaces
        // the stored one; the stored mode stays.
        uint32_t automatic = 0;
        camera->GetBlackLevelMode(&automatic, &settings.blackLevelOffset);
        if (m_base.link.board.Is(board::kRobotic)) // whose sensors need different levels for the same
            Check(SetBlackLevel(settings.blackLevelMode, settings.blackLevelOffset));
    }
    // If the shutter can be switched, both shutter commands are served by the global shutter
    // setting and the camera's code for them is not used.
    const bool switchable = GetGlobalShutterSupport() == 1;
    switch (command) {
    case VY_DEVICE_FEATURE_CAPS:
        if (code == kSuccess)
            buffer.Put(buffer.In() | GetAddedCapabilities());
        return code;
    case VY_DEVICE_FEATURE_SET_SHUTTER:
        return switchable ? SwitchShutter(buffer.In()) : code;
    case VY_DEVICE_FEATURE_GET_SHUTTER:
        // A switchable shutter tells its present state. Otherwise the camera's answer stands, and
        // only if it does not know the command does the sensor record decide.
        if (switchable)
            buffer.Put(GetGlobalShutterState() == 1 ? feature::GlobalStart : feature::RollingShutter);
        else if (code == kNotSupported)
            buffer.Put(GetShutterKind());
        else
            return code;
        return kSuccess;
    case VY_DEVICE_FEATURE_SET_MERGE:
        return code == kSuccess ? FinishMerge() : code;
    case VY_DEVICE_FEATURE_SET_MERGE_HEIGHT:
        return code == kSuccess ? FollowMergedTiming() : code;
    case VY_DEVICE_FEATURE_SET_BIT_DEPTH:
        return code == kSuccess ? FollowDeviceClock() : code;
    case VY_DEVICE_FEATURE_SET_EFFECT:
        m_lut->Apply();
        return code;
    case VY_DEVICE_FEATURE_GET_SHUTTER_MODE:
        buffer.Put(GetShutterMode());
        return kSuccess;
    case VY_DEVICE_FEATURE_SET_SHUTTER_MODE:
        // Merging and a shutter mode exclude each other: merging that is on blocks the mode here,
        // and PrepareMerge gives way to a mode that is set.
        return m_base.link.mergeMode ? kNotSupported : SetShutterMode(buffer.In());
    case VY_DEVICE_FEATURE_SET_BLACK_OFFSETS:
        return code == kSuccess ? SetBlackLevel(settings.blackLevelMode, settings.blackLevelOffset) : code;
    case VY_DEVICE_FEATURE_SET_WIDE_CLOCK:
        // The clock is taken over from the camera first, so that the limit afterwards is applied
        // to the clock in force.
        if (code == kSuccess)
            code = FollowDeviceClock();
        return code == kSuccess ? LimitPixelClock() : code;
    default:
        return code;
    }
}

// ---- Shutter

uint32_t CSensorBase::GetShutterKind()
{
    // A sensor whose record cannot be read counts as one with a rolling shutter.
    SensorInfoRecord info{};
    return GetSensorInfo(&info) == kSuccess && info.globalShutter ? feature::GlobalShutter
                                                                  : feature::RollingShutter;
}

uint32_t CSensorBase::GetAddedCapabilities()
{
    uint32_t added = GetShutterKind();
    if (GetGlobalShutterSupport() == 1)
        added |= feature::GlobalStart;
    if (m_base.link.board.Has(capability::MemoryModes))
        added |= feature::MemoryModes;
    if (m_base.link.board.hasCameraMemory)
        added |= feature::MemorySwitch;
    return added;
}

int CSensorBase::SwitchShutter(uint32_t kind)
{
    // Comes before the kind is looked at, so in standby an unknown kind gives kStandby too.
    // GlobalShutter, which GetShutterKind may report, cannot be chosen and ends in the default
    // branch.
    if (m_base.link.GetStandbyState())
        return kStandby;
    switch (kind) {
    case feature::GlobalStart:
        return SetGlobalShutter(1);
    case feature::RollingShutter:
        return SetGlobalShutter(0);
    default:
        return kNotSupported;
    }
}

// A sensor leaves a clock by itself that another setting has taken away.
int CSensorBase::FollowDeviceClock()
{
    uint32_t clock = 0;
    // Sensors with choosesClock are not asked. An unreadable or unchanged clock is a success
    // without any action, so this can follow each change that might have moved the clock.
    const bool isKnown = !Traits().choosesClock && camera->GetDeviceClockFrequency(&clock) == kSuccess;
    return isKnown && clock != settings.pixelClock ? SetPixelClock(clock) : kSuccess;
}

// ---- Merging: several triggers or lines make one image

// Some cameras have it without telling the capability.
bool CSensorBase::IsLevelTriggered()
{
    uint32_t on = 0;
    return camera->DeviceFeature(VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER, &on, sizeof on) == kSuccess && on;
}

bool CSensorBase::IsLevelTriggerPossible()
{
    constexpr uint32_t kAnySource = 0x1000;
    uint32_t merge = 0, frames = 0, lines = 0;
    // The mask makes the software trigger count with and without the extra bit. Level triggering
    // needs a signal, which a software trigger does not have.
    if ((GetDeviceTriggerMode() & ~kAnySource) == VY_TRIGGER_SOFTWARE)
        return false;
    if (DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_MERGE, &merge, sizeof merge) == kSuccess && merge)
        return false;
    // Prescalers that cannot be read do not stand in the way. If they can, both have to be 0 or 1.
    return m_base.link.ReadTriggerPrescalers(&frames, &lines) != kSuccess || (frames <= 1 && lines <= 1);
}

uint32_t CSensorBase::GetDeviceTriggerMode()
{
    return m_device ? m_device->capture.GetTriggerMode() : 0;
}

uint32_t CSensorBase::TriggerCapabilityNow()
{
    const TriggerCapability all = GetTriggerCapability(m_base.link.board.type, m_sensorId);
    switch (GetDeviceTriggerMode()) {
    case VY_TRIGGER_OFF:
        return all.freeRun;
    // Here the extra bit has to be set. The same triggers without it fall to the default, which
    // offers no merging.
    case VY_TRIGGER_SOFTWARE | 0x1000:
    case VY_TRIGGER_FALLING | 0x1000:
    case VY_TRIGGER_RISING | 0x1000:
        return all.triggered;
    default:
        return 0;
    }
}

uint32_t CSensorBase::GetMergeCapability()
{
    // The answer depends on the settings of the moment and not on the sensor alone: whatever rules
    // merging out gives 0, and so does an images-per-trigger count that cannot be read.
    uint32_t images = 0, longExposure = 0;
    if (GetAoiModeFlag() == 1 || GetSubsamplingMode() || GetBinningMode() || GetShutterMode())
        return 0;
    if (IsInputDebounced() || m_base.link.GetImagesPerTrigger(&images) != kSuccess || images != 1)
        return 0;
    if ((camera->GetLongExposure(&longExposure) == kSuccess && longExposure) || IsLevelTriggered())
        return 0;
    return TriggerCapabilityNow();
}

bool CSensorBase::IsInputDebounced()
{
    uint32_t mode = 0;
    return m_base.link.TriggerDebounce(VY_TRIGGER_DEBOUNCE_GET_MODE, &mode, sizeof mode) == kSuccess && mode;
}

// True: the mode is set already, or the shutter mode takes its place.
bool CSensorBase::PrepareMerge(const CommandBuffer& buffer)
{
    const uint32_t mode = buffer.In();
    // Mode 0 skips all checks, so merging can be switched off in whatever state the sensor is.
    if (mode != 0) {
        uint32_t old = 0;
        // Asked before live images are stopped, because the nested command ends in
        // ResumeLiveCapture.
        Check(DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_MERGE, &old, sizeof old));
        if (old == mode)
            return true;
        Require(GetAoiModeFlag() != 1 && !GetBinningMode(), kNotSupported);
        if (GetShutterMode()) {
            // The caller finds 0 in its buffer along with success, and the sensor never gets the
            // command.
            buffer.Put(0);
            return true;
        }
        CheckMergePossible(mode);
    }
    SuspendLiveCapture();
    AnnounceMerge(mode);
    return false;
}

void CSensorBase::AnnounceMerge(uint32_t mode)
{
    constexpr uint32_t kMsPerLine = 1; // of the slowest triggers that an image waits for
    CDrvQueueMgr& link = m_base.link;
    if (mode != 0) {
        // Has to come first, as the timeout is worked out from the number of lines it sets: 2000
        // lines add up to 2000 ms.
        SetMostMergedLines();
        link.SetTimeoutParameter(static_cast<uint32_t>(settings.mostMergedLines) * kMsPerLine);
    } else if (link.mergeMode != 0) {
        // Reset only if merging was on, so announcing 0 twice leaves the timeout alone. The test
        // needs the old mode, which is why mergeMode is written last.
        link.SetTimeoutParameter(0);
    }
    link.mergeMode = mode;
}

// Without the checks of a new mode: trigger and inputs may have changed since it was accepted.
void CSensorBase::RestoreMerge(uint32_t mode)
{
    AnnounceMerge(mode);
    // Goes straight to the camera and so past PrepareMerge. FinishMerge, which
    // DeviceFeatureCommand would reach by itself, is therefore called here.
    const int code = camera->DeviceFeature(VY_DEVICE_FEATURE_SET_MERGE, &mode, sizeof mode);
    // A refusal leaves merging announced as off, not as the mode before. The failing Check then
    // passes the code on, so callers have to expect that.
    if (code != kSuccess)
        AnnounceMerge(0);
    Check(code);
    Check(FinishMerge());
}

// Mode 1 runs freely, 2 follows the software trigger, 3 to 6 an input.
void CSensorBase::CheckMergePossible(uint32_t mode)
{
    CDrvQueueMgr& link = m_base.link;
    const bool simpleBoard = link.board.IsGigE() && !link.board.IsNewGigE();
    const bool mergesThere = Traits().merging.gigEKG >= MergeStart::Software;
    // Mode 1 needs no trigger and passes on each board. The other modes need a sensor that merges
    // on at least a software trigger if the board is an older GigE one.
    Require(mode == 1 || !simpleBoard || mergesThere, kNotSupported);

    uint32_t sequence = 0, images = 0;
    std::ignore = AoiSequenceCommandE2v(VY_AOI_GET_SEQUENCE, &sequence, sizeof sequence); // most have none
    Require(!sequence && !GetSubsamplingMode() && !IsInputDebounced(), kNotSupported);
    // Unlike in GetMergeCapability, a count that cannot be read is no obstacle here.
    Require(link.GetImagesPerTrigger(&images) != kSuccess || images == 1, kNotSupported);
    Require(GetDeviceTriggerMode() != VY_TRIGGER_OFF || mode <= 2, kNotSupported);
    Require(Value(&camera::CCamera::GetScaling, 0) == 0, kNotSupported);
    Require(!IsLiveEndless(), kCaptureRunning);
    Require(!IsLevelTriggered(), kNotSupported);
    // Modes 1 and 2 are their own capability bits, while 3 to 6 share bit 4. With a capability of
    // 3, mode 2 passes (3 & 2 = 2) and mode 5 does not (3 & 4 = 0).
    Require(TriggerCapabilityNow() & (mode <= 2 ? mode : 4), kNotSupported);
}

int CSensorBase::LeaveHighImages()
{
    uint32_t width = 0, height = 0;
    camera->GetSensorArraySize(&width, &height);
    // Without merging an image cannot have more lines than the sensor has rows, so the limit
    // returns to its height.
    settings.mostMergedLines = static_cast<int32_t>(height);
    const int clocked = LimitPixelClock();
    // Rows count from 0 and y1 is the last one used: at a height of 1000, 999 still fits and 1000
    // does not. This step runs even if the clock has failed, whose code then goes first.
    const int shown = geometry.image.y1 >= geometry.maxHeight ? ShowWholeSensorAgain() : kSuccess;
    return clocked != kSuccess ? clocked : shown;
}

// An image takes more readings, or fewer. The exposure that was wished comes back with the next area.
int CSensorBase::FollowMergedTiming()
{
    // A rate of 0 or NaN is not stored and the old one stays. The timeouts are renewed in both
    // cases.
    if (const double fps = GetFrameRate(); fps > 0)
        settings.frameRate = fps;
    return UpdateTimeouts();
}

int CSensorBase::FinishMerge()
{
    // The sensor has switched already, so all steps run even if one fails. The first failure is
    // told at the end, in the order of area, trigger and timing.
    UpdateMaxImageSize();
    int left = kSuccess;
    if (m_base.link.mergeMode == 0 && !camera->keepSettings)
        left = Traits().mergesBeyondItself ? LeaveHighImages() : FollowCutWindow(*this, m_device);
    if (const auto control = m_base.link.Control())
        control->ForceConfigPush();
    int triggered = kSuccess;
    if (m_device) {
        uint32_t mode = 0;
        m_device->capture.GetExternalTrigger(&mode);
        // Sets the trigger mode that is in force once more, now under the new merge mode. The
        // camera is told only whether there is an external trigger, and its failure outranks the
        // one from here.
        triggered = m_device->capture.SetExternalTrigger(m_device->capture.GetTriggerMode());
        const int told = camera->SetTriggerMode(mode != 0);
        triggered = told != kSuccess ? told : triggered;
    }
    RenewExposure(*this); // the sensor counts its time in another way now
    const int timed = FollowMergedTiming();
    return left != kSuccess ? left : triggered != kSuccess ? triggered : timed;
}

// Bands that are lower than the sensor can read lie side by side with what the board leaves out: setting the
// second one moves the first to an odd row, which it can only be given while there are two.
int CSensorBase::SetMergedBands(const MergedBands& bands)
{
    // Clears the lowest bit: position 7 is first set as 6 and given as 7 in the last step, once
    // the second band is in place. An even position is the same in both steps.
    const auto evenPosition = bands.position ? std::optional(*bands.position & ~1u) : std::nullopt;
    const std::pair<uint32_t, std::optional<uint32_t>> steps[]{
        {VY_DEVICE_FEATURE_SET_MERGE_POS, evenPosition},
        {VY_DEVICE_FEATURE_SET_MERGE_HEIGHT, bands.height},
        {VY_DEVICE_FEATURE_SET_SECOND_POS, bands.secondPosition},
        {VY_DEVICE_FEATURE_SET_MERGE_POS, bands.position},
    };
    int result = kSuccess;
    // Each step is copied out of the constant table, since DeviceFeatureCommand takes a pointer
    // that is not const.
    for (auto [command, value] : steps) {
        const int code = value ? DeviceFeatureCommand(command, &*value, sizeof *value) : kSuccess;
        // Later steps run even after a failure and the first one is kept. The two codes for a
        // missing feature do not count, so a sensor without a second band can still succeed.
        if (result == kSuccess && code != kNotSupported && code != kNotSupportedByCamera)
            result = code;
    }
    return result;
}
