// What starts an image, and how often.
#include "api/command.h"
#include "api/frame.h"
#include "api/settings_gate.h"
#include "base/errors.h"
#include "device/automatic/auto_controls.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/digital_io.h"
#include "device/functions/functions.h"
#include "device/sensor/kept_settings.h"
#include "link/control.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <tuple>

namespace {

constexpr int32_t kMaxTriggerDelay = 4000000;

// The steps of a change of trigger answer kFailure, whatever their own code.
void Demand(bool succeeded)
{
    Require(succeeded, kFailure);
}

bool IsKnownMode(uint32_t mode)
{
    return mode == VY_TRIGGER_FREERUN_FALLING || mode == VY_TRIGGER_FREERUN_RISING ||
           IsOneOf(mode & ~VY_TRIGGER_ALLOW_LIVE,
                   {VY_TRIGGER_OFF, VY_TRIGGER_FALLING, VY_TRIGGER_RISING, VY_TRIGGER_SOFTWARE,
                    VY_TRIGGER_SYNC_FALLING, VY_TRIGGER_SYNC_RISING});
}

uint32_t SupportedModes(CDevice& device)
{
    return device.GetSupportedTriggerModes() |
           (device.sensor.IsStreamingSensor() ? VY_TRIGGER_ALLOW_LIVE : 0);
}

bool IsLevelTriggerOn(CDevice& device) // some have it without telling its capability
{
    uint32_t on = 0;
    return device.DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_LEVEL_TRIGGER, &on, sizeof on) == kSuccess && on;
}

// Some readouts only work with a trigger.
void CheckTriggerMayGoOff(CDevice& device)
{
    CSensorBase& sensor = device.sensor;
    uint32_t merge = 0, flash = 0;
    const bool needsTrigger =
        sensor.Traits().mergesOnlyTriggered &&
        device.DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_MERGE, &merge, sizeof merge) == kSuccess &&
        merge >= 2 && merge <= 6;
    Require(!needsTrigger && !IsSequencerActive(device), kNotSupported);

    if (sensor.Family() == SensorFamily::Aptina && device.link.board.lacksTrigger &&
        sensor.GetIoModeBits(&flash) == kSuccess) {
        const uint32_t flashMode = flash >> 16;
        if (flashMode == VY_FLASH_TRIGGERED_LOW || flashMode == VY_FLASH_TRIGGERED_HIGH)
            Demand(sensor.SetIoMode(VY_FLASH_OFF) == kSuccess);
    }
}

void StopForNewMode(CDevice& device, uint32_t mode)
{
    uint32_t current = 0;
    Demand(device.capture.GetExternalTrigger(&current) == kSuccess);
    if ((current & ~VY_TRIGGER_ALLOW_LIVE) != (mode & ~VY_TRIGGER_ALLOW_LIVE))
        Demand(device.link.StopLive(VY_STOP_NOW) == kSuccess);
}

void SetFlashTimerAgain(CDevice& device)
{
    const CapEng::FlashTimes wanted = device.link.Control()->GetWantedFlash();
    uint32_t offset = 0;
    const auto set = [&] { return device.sensor.SetTimer(wanted.delay, wanted.duration, offset); };
    if (device.sensor.GetFlashOffset(&offset) == kSuccess && set() != kSuccess)
        std::ignore = set(); // the mode doesn't fail for it
}

// The trigger then lasts as long as the exposure, which nobody else may change.
void PrepareSynchronousTrigger(CDevice& device)
{
    uint32_t synchronous = 0;
    Demand(device.link.TestTriggerBits(kSynchronousTrigger, &synchronous));
    if (!synchronous)
        return;
    Demand(device.autoContrast.Enable(CAutoContrastCtrl::Exposure, false) == kSuccess);
    if (const uint32_t frameMs = device.link.GetFramePeriodMs())
        platform::SleepMs(2 * frameMs + 10);
}

// Driver and sensor. Throws.
void ApplyTriggerMode(CDevice& device, uint32_t mode)
{
    Demand(device.capture.SetExternalTrigger(mode) == kSuccess);
    SetFlashTimerAgain(device);
    PrepareSynchronousTrigger(device);
    uint32_t active = 0;
    Demand(device.link.IsTriggerActive(&active));
    const bool isTriggered =
        IsOneOf(mode & ~VY_TRIGGER_ALLOW_LIVE, {VY_TRIGGER_FALLING, VY_TRIGGER_RISING, VY_TRIGGER_SOFTWARE});
    Demand(device.autoContrast.SetExternalTrigger(isTriggered, active) == kSuccess);
    SetFlashTimerAgain(device);
}

int SetTriggerMode(CDevice& device, uint32_t mode)
{
    const uint32_t base = mode & ~VY_TRIGGER_ALLOW_LIVE;
    if (base != VY_TRIGGER_OFF)
        RequireSensorSettings(device);
    Demand(base == VY_TRIGGER_OFF || device.GetSupportedTriggerModes() & base); // before live images end
    if (device.link.GetStandbyState() != 0) {
        Demand(device.LeaveStandby() == kSuccess);
    } else {
        if (base == VY_TRIGGER_OFF)
            CheckTriggerMayGoOff(device);
        Require(mode == device.capture.GetTriggerMode() || !IsMultiExposureOn(device), kNotSupported);
        Require(base != VY_TRIGGER_SOFTWARE || !IsLevelTriggerOn(device), kNotSupported);
        StopForNewMode(device, mode);
    }

    if (base == VY_TRIGGER_OFF)
        Require(device.sensor.SetExternalTriggerMcb1172() == kSuccess, kWrongCaptureMode);

    const uint32_t before = device.capture.GetTriggerMode(), ofSensor = device.sensor.settings.triggerMode;
    const int code = Guarded([&] { ApplyTriggerMode(device, mode); });
    // The driver must not wait for triggers that the sensor knows nothing of, nor the other way round.
    if (code != kSuccess && Guarded([&] { ApplyTriggerMode(device, before); }) != kSuccess)
        device.sensor.settings.triggerMode = ofSensor;
    return code;
}

// ---- Images for each trigger, and triggers for each image

struct Prescalers
{
    uint32_t frames = 1, lines = 1;
};

int GetPrescalers(CDevice& device, Prescalers& prescalers)
{
    return device.link.ReadTriggerPrescalers(&prescalers.frames, &prescalers.lines);
}

template <int (CDrvQueueMgr::*query)(ValueRange*)>
int GetRange(CDevice& device, const CommandBuffer& parameter)
{
    return parameter.Out<VY_STEPS>([&](VY_STEPS& steps) {
        ValueRange range{};
        const int code = (device.link.*query)(&range);
        steps = {range.minimum, range.maximum, range.increment, range.standard, range.reserved};
        return code;
    });
}

int SetBurst(CDevice& device, uint32_t images)
{
    CSensorBase& sensor = device.sensor;
    Require(!sensor.AreAreasMerged(), kNotSupported);
    const int code = MakeSurely([&] { return device.link.SetImagesPerTrigger(images); });
    const int triggered = MakeSurely([&] { return sensor.SetTriggerMode(sensor.settings.triggerMode, 1); });
    return code != kSuccess || IsRefusal(triggered) ? code : triggered;
}

int SetFramePrescaler(CDevice& device, uint32_t frames)
{
    Prescalers now;
    Check(GetPrescalers(device, now));
    Demand(frames < 2 || !IsLevelTriggerOn(device));
    return device.link.SetTriggerPrescalers(frames, now.lines);
}

int SetLinePrescaler(CDevice& device, uint32_t lines)
{
    Prescalers now;
    Check(GetPrescalers(device, now));
    return device.link.SetTriggerPrescalers(now.frames, lines);
}

bool HasLinePrescaler(CDevice& device)
{
    uint32_t supported = 0;
    return device.sensor.TriggerCommand(&supported) == kSuccess && supported == 1;
}

int TriggerCommand(CDevice& device, uint32_t command, const CommandBuffer& p)
{
    CDrvQueueMgr& link = device.link;
    if (command >= VY_TRIGGER_LINE_PRESCALER_RANGE && command <= VY_TRIGGER_SET_LINE_PRESCALER) {
        p.Check(command == VY_TRIGGER_LINE_PRESCALER_RANGE ? sizeof(VY_STEPS) : sizeof(uint32_t));
        Require(HasLinePrescaler(device), kNotSupported);
    }
    switch (command) {
    case VY_TRIGGER_CAPS:
        return p.Out<uint32_t>([&](uint32_t& has) { return link.HasTrigger(&has); });
    case VY_TRIGGER_BURST_RANGE:
        return GetRange<&CDrvQueueMgr::GetImagesPerTriggerRange>(device, p);
    case VY_TRIGGER_GET_BURST:
        return p.Out<uint32_t>([&](uint32_t& images) { return link.GetImagesPerTrigger(&images); });
    case VY_TRIGGER_SET_BURST:
        return SetBurst(device, p.In<uint32_t>());
    case VY_TRIGGER_FRAME_PRESCALER_CAPS:
        return p.Out<uint32_t>([&] { return link.board.Has(capability::Prescalers); });
    case VY_TRIGGER_LINE_PRESCALER_CAPS:
        return p.Out<uint32_t>([&] { return HasLinePrescaler(device); });
    case VY_TRIGGER_FRAME_PRESCALER_RANGE:
    case VY_TRIGGER_LINE_PRESCALER_RANGE:
        return GetRange<&CDrvQueueMgr::GetTriggerPrescalerRange>(device, p);
    case VY_TRIGGER_GET_FRAME_PRESCALER:
    case VY_TRIGGER_GET_LINE_PRESCALER:
        return p.Out<uint32_t>([&](uint32_t& value) {
            Prescalers now;
            const int code = GetPrescalers(device, now);
            value = command == VY_TRIGGER_GET_FRAME_PRESCALER ? now.frames : now.lines;
            return code;
        });
    case VY_TRIGGER_SET_FRAME_PRESCALER:
        return SetFramePrescaler(device, p.In<uint32_t>());
    case VY_TRIGGER_SET_LINE_PRESCALER:
        return SetLinePrescaler(device, p.In<uint32_t>());
    default:
        return kInvalidParameter;
    }
}

}

int32_t vy_SetExternalTrigger(uint32_t camera, int32_t mode)
{
    return Call("vy_SetExternalTrigger", camera, [&](CDevice& device) -> Answer {
        LogNumbers({mode});
        uint32_t value = 0;
        switch (static_cast<uint32_t>(mode) & ~VY_TRIGGER_ALLOW_LIVE) {
        case VY_GET_TRIGGER:
            return Value(static_cast<int32_t>(device.capture.GetTriggerMode()));
        case VY_GET_TRIGGER_INPUT:
            return Value(device.io.GetTriggerInputState(&value) == kSuccess ? int32_t(value) : -1);
        case VY_GET_TRIGGER_CAPS:
            return Value(static_cast<int32_t>(SupportedModes(device)));
        }
        return IsKnownMode(mode) ? SetTriggerMode(device, mode) : kFailure;
    });
}

int32_t vy_Trigger(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_Trigger", camera, [&](CDevice& device) -> Answer {
        Require(parameter);
        return TriggerCommand(device, command, {parameter, size});
    });
}

int32_t vy_SetTriggerDelay(uint32_t camera, int32_t us)
{
    return Call("vy_SetTriggerDelay", camera, [&](CDevice& device) -> Answer {
        const auto least = static_cast<int32_t>(device.link.GetMinTriggerDelay());
        switch (us) {
        case VY_GET_TRIGGER_DELAY:
            return Value(static_cast<int32_t>(device.link.GetTriggerDelayValue()));
        case VY_GET_TRIGGER_DELAY_MIN:
            return Value(least);
        case VY_GET_TRIGGER_DELAY_MAX:
            return Value(kMaxTriggerDelay);
        case VY_GET_TRIGGER_DELAY_INC:
            return Value(1);
        }
        Require(device.sensor.IsTriggerDelaySupported(), kNotSupported);
        Require(us == 0 || (us >= least && us <= kMaxTriggerDelay));
        const int code = device.link.SetTriggerDelay(us);
        if (TraitsOf(device.GetSensorId()).exposureFollowsTriggerDelay)
            device.sensor.ApplyExposureAndTrigger(device.sensor.GetCurrentExposure(), 0);
        return code;
    });
}

int32_t vy_SetTriggerCounter(uint32_t camera, int32_t value)
{
    return Call("vy_SetTriggerCounter", camera, [&](CDevice& device) -> Answer {
        if (value != VY_GET_TRIGGER_COUNTER)
            return device.functions.ResetEventCounters();
        uint32_t count = 0;
        const int code = device.functions.GetEventCounters(&count, nullptr);
        return Value(code == kSuccess ? static_cast<int32_t>(count) : -1);
    });
}

int32_t vy_TriggerDebounce(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_TriggerDebounce", camera, [&](CDevice& device) -> Answer {
        const bool isSetting =
            command == VY_TRIGGER_DEBOUNCE_SET_MODE || command == VY_TRIGGER_DEBOUNCE_SET_DELAY;
        Require(!isSetting || !device.sensor.AreAreasMerged(), kNotSupported);
        return device.link.TriggerDebounce(command, parameter, size);
    });
}

// Takes no lock: another thread may be waiting for the image that this trigger starts.
int32_t vy_ForceTrigger(uint32_t camera)
{
    const platform::Uncancelled thisCall;
    const int32_t code = GetLibrary().CheckCameraHandle(camera);
    if (code != kSuccess)
        return code;
    const std::shared_ptr<CDevice> device = GetLibrary().GetDevice(camera);
    int32_t result = kException;
    Guarded([&] { result = device ? device->capture.ForceTrigger() : kInvalidHandle; });
    return TranslateReturnCode(result);
}
