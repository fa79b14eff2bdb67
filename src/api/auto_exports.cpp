// vy_SetAutoParameter: automatic exposure, gain and white balance, by the library or by the sensor.
#include "api/command.h"
#include "api/frame.h"
#include "device/automatic/auto_controls.h"
#include "device/automatic/auto_white_balance.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

// The two numbers of vy_SetAutoParameter. What isn't there is refused, and so is an amount that is no number.
struct Numbers
{
    double* first;
    double* second;

    double In() const
    {
        Require(first && !std::isnan(*first));
        return *first;
    }

    uint32_t Word() const // negative numbers as the words that they are
    {
        return uint32_t(int64_t(std::clamp<double>(In(), INT32_MIN, UINT32_MAX)));
    }

    double Switch() const
    {
        Require(first);
        return *first;
    }

    bool IsOn() const { return Switch() > 0; }

    int Out(double value) const
    {
        Require(first);
        *first = value;
        return kSuccess;
    }

    int Out(double value, double other) const
    {
        Require(first && second);
        *first = value;
        *second = other;
        return kSuccess;
    }

    int Ask(CSensorBase& sensor, int (CSensorBase::*question)(uint32_t*)) const
    {
        Require(first);
        uint32_t value = 0;
        const int code = (sensor.*question)(&value);
        return code == kSuccess ? Out(value) : code;
    }

    int Ask(CSensorBase& sensor, int (CSensorBase::*question)(double*)) const
    {
        Require(first);
        return (sensor.*question)(first);
    }

    int Ask(CSensorBase& sensor, int (CSensorBase::*question)(double*, double*)) const
    {
        Require(first && second);
        return (sensor.*question)(first, second);
    }

    void CheckGiven() const // for commands that leave out what isn't there
    {
        Require(!(first && std::isnan(*first)) && !(second && std::isnan(*second)));
    }
};

// Setters of the library's controls tell no reasons.
int OrFailure(int code)
{
    return code == kSuccess ? kSuccess : kFailure;
}

// ---- Brightness. While a function of the sensor runs, most questions go to the sensor.

std::optional<int> BrightnessCommand(CDevice& device, int32_t command, const Numbers& numbers)
{
    CSensorBase& sensor = device.sensor;
    CAutoContrastCtrl& control = device.autoContrast;
    const auto isBySensor = [&] { return RunningSensorFunctions(device) != 0; };
    const auto hasSensor = [&](uint32_t functions) { return (SensorFunctions(device) & functions) != 0; };
    const auto ask = [&](auto question, double ofLibrary) {
        return isBySensor() ? numbers.Ask(sensor, question) : numbers.Out(ofLibrary);
    };
    // The library's control takes a limit also where that of the sensor has none.
    const auto unlessItHasNone = [](int code) { return code == kNotSupported ? int{kSuccess} : code; };
    uint32_t minimum = 0, maximum = 0;
    int32_t lowest = 0, highest = 0;
    int code = kSuccess;
    switch (command) {
    case VY_AUTO_SET_REFERENCE:
        if (hasSensor(SensorReference))
            code = sensor.SetSensorAutoReference(numbers.Word());
        control.SetReference(kGain, numbers.Word());
        control.SetReference(kExposure, numbers.Word());
        return code;
    case VY_AUTO_GET_REFERENCE:
        return ask(&CSensorBase::GetSensorAutoReference, control.GetReference(kGain));
    case VY_AUTO_REFERENCE_DEFAULT:
        return ask(&CSensorBase::GetAutoReferenceDefault, 128);
    case VY_AUTO_SET_GAIN_MAX:
        if (hasSensor(SensorGain | SensorBoth))
            code = unlessItHasNone(sensor.SetSensorAutoGainMax(numbers.Word()));
        return control.SetMaximum(kGain, numbers.In()) == kSuccess ? code : int{kFailure};
    case VY_AUTO_GET_GAIN_MAX:
        return ask(&CSensorBase::GetSensorAutoGainMax, control.GetMaximum(kGain));
    case VY_AUTO_SET_EXPOSURE_MAX:
        if (hasSensor(SensorExposure | SensorBoth))
            code = unlessItHasNone(sensor.SetSensorAutoExposureMax(numbers.In()));
        if (control.IsEnabled(kExposure))
            return kFailure;
        control.SetMaximum(kExposure, numbers.In());
        return code;
    case VY_AUTO_GET_EXPOSURE_MAX:
        return ask(&CSensorBase::GetSensorAutoExposureMax, control.GetMaximum(kExposure));
    case VY_AUTO_SET_SPEED:
        if (hasSensor(SensorSpeed))
            code = sensor.SetSensorAutoSpeed(numbers.Word());
        return control.SetSpeed(numbers.Word()) == kSuccess ? code : int{kFailure};
    case VY_AUTO_GET_SPEED:
        return ask(&CSensorBase::GetSensorAutoSpeed, control.GetSpeed());
    case VY_AUTO_SET_ONCE:
        return control.SetOnce(numbers.IsOn());
    case VY_AUTO_GET_ONCE:
        return numbers.Out(control.GetOnce());
    case VY_AUTO_SET_HYSTERESIS:
    case VY_AUTO_GET_HYSTERESIS:
    case VY_AUTO_HYSTERESIS_RANGE:
        if (isBySensor())
            return kNotSupported;
        if (command == VY_AUTO_GET_HYSTERESIS)
            return numbers.Out(control.GetHysteresis());
        if (command == VY_AUTO_SET_HYSTERESIS) {
            control.SetHysteresis(int32_t(numbers.Word()));
            return kSuccess;
        }
        control.GetHysteresisRange(&lowest, &highest);
        return numbers.Out(lowest, highest);
    case VY_AUTO_SET_SKIP:
        if (isBySensor())
            return sensor.SetSensorAutoSkipFrames(numbers.Word());
        control.SetSkipFrames(numbers.Word());
        return kSuccess;
    case VY_AUTO_GET_SKIP:
        return ask(&CSensorBase::GetSensorAutoSkipFrames, control.GetSkipFrames());
    case VY_AUTO_SKIP_RANGE:
        control.GetSkipFramesRange(&minimum, &maximum);
        if (isBySensor())
            code = sensor.GetSensorAutoSkipFramesRange(&minimum, &maximum);
        return code == kSuccess ? numbers.Out(minimum, maximum) : code;
    default:
        return std::nullopt;
    }
}

// ---- White balance

int SetSensorOffsets(CDevice& device, const Numbers& numbers)
{
    const auto set = [&](uint32_t command, const double* value) {
        int32_t offset = value ? int32_t(std::clamp<double>(*value, INT32_MIN, INT32_MAX)) : 0;
        return value ? device.sensor.SensorAutoCommand(command, &offset, sizeof offset) : int{kSuccess};
    };
    const int code = set(SetRedOffset, numbers.first);
    return code == kSuccess ? set(SetBlueOffset, numbers.second) : code;
}

int AskSensorOffsets(CDevice& device, const Numbers& numbers, uint32_t redCommand, uint32_t blueCommand)
{
    const auto ask = [&](uint32_t command, double* value) {
        int32_t offset = 0;
        const int code =
            value ? device.sensor.SensorAutoCommand(command, &offset, sizeof offset) : int{kSuccess};
        if (value && code == kSuccess)
            *value = offset;
        return code;
    };
    const int code = ask(redCommand, numbers.first);
    return code == kSuccess ? ask(blueCommand, numbers.second) : code;
}

std::optional<int> WhiteBalanceCommand(CDevice& device, int32_t command, const Numbers& numbers)
{
    CAutoWBCtrl& control = device.autoWhiteBalance;
    const auto isBySensor = [&] { return (SensorFunctions(device) & SensorWhiteBalance) != 0; };
    uint32_t minimum = 0, maximum = 0;
    int32_t lowest = 0, highest = 0;
    switch (command) {
    case VY_AUTO_SET_WB_OFFSETS:
        numbers.CheckGiven();
        return isBySensor() ? SetSensorOffsets(device, numbers)
                            : OrFailure(control.SetOffsets(numbers.first, numbers.second));
    case VY_AUTO_GET_WB_OFFSETS:
        return isBySensor() ? AskSensorOffsets(device, numbers, RedOffset, BlueOffset)
                            : control.GetOffsets(numbers.first, numbers.second);
    case VY_AUTO_WB_OFFSETS_DEFAULT:
    case VY_AUTO_WB_OFFSETS_MIN:
    case VY_AUTO_WB_OFFSETS_MAX:
        if (!isBySensor())
            return kNotSupported;
        if (command == VY_AUTO_WB_OFFSETS_DEFAULT)
            return AskSensorOffsets(device, numbers, RedOffsetDefault, BlueOffsetDefault);
        return command == VY_AUTO_WB_OFFSETS_MIN
                   ? AskSensorOffsets(device, numbers, RedOffsetMin, BlueOffsetMin)
                   : AskSensorOffsets(device, numbers, RedOffsetMax, BlueOffsetMax);
    case VY_AUTO_SET_WB_GAINS:
        numbers.CheckGiven();
        return OrFailure(control.SetGainRange(numbers.first, numbers.second));
    case VY_AUTO_GET_WB_GAINS:
        return control.GetGainRange(numbers.first, numbers.second);
    case VY_AUTO_SET_WB_SPEED:
        return OrFailure(control.SetSpeed(numbers.Word()));
    case VY_AUTO_GET_WB_SPEED:
        return numbers.Out(control.GetSpeed());
    case VY_AUTO_SET_WB_ONCE:
        return control.SetOnce(numbers.IsOn());
    case VY_AUTO_GET_WB_ONCE:
        return numbers.Out(control.GetOnce());
    case VY_AUTO_SET_WB_HYSTERESIS:
        control.SetHysteresis(int32_t(numbers.Word()));
        return kSuccess;
    case VY_AUTO_GET_WB_HYSTERESIS:
        return numbers.Out(control.GetHysteresis());
    case VY_AUTO_WB_HYSTERESIS_RANGE:
        control.GetHysteresisRange(&lowest, &highest);
        return numbers.Out(lowest, highest);
    case VY_AUTO_SET_WB_SKIP:
        control.SetSkipFrames(numbers.Word());
        return kSuccess;
    case VY_AUTO_GET_WB_SKIP:
        return numbers.Out(control.GetSkipFrames());
    case VY_AUTO_WB_SKIP_RANGE:
        control.GetSkipFramesRange(&minimum, &maximum);
        return numbers.Out(minimum, maximum);
    default:
        return std::nullopt;
    }
}

// ---- What only sensors do

std::optional<int> SensorCommand(CDevice& device, int32_t command, const Numbers& numbers)
{
    CSensorBase& sensor = device.sensor;
    const auto require = [&](uint32_t function) {
        Require(SensorFunctions(device) & function, kNotSupportedByCamera);
    };
    if (command >= VY_AUTO_SET_CORRECTION && command <= VY_AUTO_CORRECTION_DEFAULT)
        require(SensorCorrection);
    else if (command == VY_AUTO_SET_FACES || command == VY_AUTO_GET_FACES)
        require(SensorFaces);
    else if (command >= VY_AUTO_SET_BACKLIGHT && command <= VY_AUTO_BACKLIGHT_DEFAULT)
        require(SensorBacklight);
    else if (command >= VY_AUTO_SET_ANTI_FLICKER && command <= VY_AUTO_ANTI_FLICKER_DEFAULT)
        Require(sensor.GetSensorAutoSupportExt() != 0, kNotSupportedByCamera);

    switch (command) {
    case VY_AUTO_SET_EXPOSURE_METERING:
        return sensor.SetExposureMetering(numbers.Word());
    case VY_AUTO_SET_GAIN_METERING:
        return sensor.SetGainMetering(numbers.Word());
    case VY_AUTO_GET_EXPOSURE_METERING:
        return numbers.Out(int32_t(sensor.settings.shutterPhotometry));
    case VY_AUTO_GET_GAIN_METERING:
        return numbers.Out(int32_t(sensor.settings.gainPhotometry));
    case VY_AUTO_EXPOSURE_METERING_DEFAULT:
        return numbers.Out(int32_t(sensor.GetExposureMeteringDefault()));
    case VY_AUTO_GAIN_METERING_DEFAULT:
        return numbers.Out(int32_t(sensor.GetGainMeteringDefault()));
    case VY_AUTO_SET_CORRECTION:
        return sensor->SetExposureCorrection(numbers.In());
    case VY_AUTO_GET_CORRECTION:
        return numbers.Ask(sensor, &CSensorBase::GetExposureCorrection);
    case VY_AUTO_CORRECTION_RANGE:
        return numbers.Ask(sensor, &CSensorBase::GetExposureCorrectionRange);
    case VY_AUTO_CORRECTION_INC:
        return numbers.Ask(sensor, &CSensorBase::GetExposureCorrectionStep);
    case VY_AUTO_CORRECTION_DEFAULT:
        return numbers.Ask(sensor, &CSensorBase::GetExposureCorrectionDefault);
    case VY_AUTO_SET_FACES:
        return sensor->SetFaceMetering(numbers.Switch() != 0);
    case VY_AUTO_GET_FACES: {
        uint32_t isOn = 0;
        Require(numbers.first);
        const int code = sensor->GetFaceMetering(&isOn);
        numbers.Out(isOn != 0); // also after a failure
        return code;
    }
    case VY_AUTO_SET_BACKLIGHT:
        numbers.In();
        return sensor.SetBacklight(numbers.first);
    case VY_AUTO_GET_BACKLIGHT:
        return numbers.Ask(sensor, &CSensorBase::GetBacklight);
    case VY_AUTO_BACKLIGHT_RANGE:
        return numbers.Ask(sensor, &CSensorBase::GetBacklightRange);
    case VY_AUTO_BACKLIGHT_INC:
        return numbers.Ask(sensor, &CSensorBase::GetBacklightStep);
    case VY_AUTO_BACKLIGHT_DEFAULT:
        return numbers.Ask(sensor, &CSensorBase::GetBacklightDefault);
    case VY_AUTO_SET_ANTI_FLICKER:
        return sensor->SetAntiFlicker(numbers.Word());
    case VY_AUTO_GET_ANTI_FLICKER:
        return numbers.Ask(sensor, &CSensorBase::GetAntiFlicker);
    case VY_AUTO_ANTI_FLICKER_DEFAULT:
        return numbers.Ask(sensor, &CSensorBase::GetAntiFlickerDefault);
    default:
        return std::nullopt;
    }
}

// ---- Switches. The library and the sensor never regulate the same thing.

bool IsBrightnessByLibrary(CDevice& device)
{
    const auto isOn = [&](uint32_t channel) { return device.autoContrast.IsEnabled(channel); };
    return isOn(kGain) || isOn(kExposure) || isOn(kFrameRate) || ImageController(device).GetMode() != 0;
}

int SwitchWhiteBalance(CDevice& device, double value)
{
    CAutoWBCtrl& control = device.autoWhiteBalance;
    if (!(device.autoContrast.GetSupportedFeatures() & VY_AUTO_CAN_WB))
        return kNotSupported;
    const uint32_t kind = value == 1.0   ? VY_WB_KIND_GAINS
                          : value == 2.0 ? VY_WB_KIND_COLOR_TEMPERATURE
                                         : VY_WB_KIND_OFF;
    if (value > 0) {
        CheckWhiteBalancePreconditions(device);
        if (int code = DisableSensorWhiteBalance(device); code != kSuccess)
            return code;
    }
    uint32_t oldKind = 0;
    control.GetKind(&oldKind);
    if (control.IsEnabled() == (value > 0) && oldKind == kind)
        return kSuccess;
    device.conversion.SetWhiteBalancePreset(0);
    if (kind == VY_WB_KIND_OFF) {
        control.EnableNoThrow(VY_WB_OFF);
        return kSuccess;
    }
    if (kind == VY_WB_KIND_COLOR_TEMPERATURE)
        control.SetColorModel(VY_COLOR_MODEL_SRGB_D50);
    control.SetKind(kind);
    return control.EnableNoThrow(VY_WB_ON);
}

int SwitchFrameRate(CDevice& device, bool on)
{
    CAutoContrastCtrl& control = device.autoContrast;
    if (RunningSensorFunctions(device) & SensorFrameRate)
        return kFailure;
    if (!(control.GetSupportedFeatures() & VY_AUTO_CAN_RATE))
        return kNotSupported;
    if (on && (control.IsEnabled(kGain) || !control.IsEnabled(kExposure)))
        return kFailure;
    return control.Enable(kFrameRate, on);
}

int SwitchSensorWhiteBalance(CDevice& device, const Numbers& numbers)
{
    uint32_t functions = 0;
    if (int code = device.sensor->GetSensorAutoSupport(&functions); code != kSuccess)
        return code;
    if (!(functions & SensorWhiteBalance))
        return kNotSupported;
    uint32_t value = numbers.Word();
    if (numbers.IsOn() && device.sensor.IsNotBlockCamera()) {
        int code = device.conversion.SetWhiteBalancePreset(0);
        if (code == kSuccess)
            code = device.autoWhiteBalance.EnableNoThrow(VY_WB_OFF);
        if (code != kSuccess)
            return code;
    }
    return device.sensor.SensorAutoCommand(SwitchWb, &value, sizeof value);
}

int SwitchSensorFunction(CDevice& device, int32_t command, bool on)
{
    constexpr uint32_t kForFrameRate = SensorFrameRate | SensorExposure;
    const bool changesGain = command == VY_AUTO_SET_SENSOR_GAIN || command == VY_AUTO_SET_SENSOR_BOTH;
    if (changesGain && ImageController(device).GetMode() == 1)
        return kNotSupported;
    if (IsBrightnessByLibrary(device))
        return kFailure;
    if (command == VY_AUTO_SET_SENSOR_RATE && (SensorFunctions(device) & kForFrameRate) != kForFrameRate)
        return kNotSupportedByCamera;
    return device.sensor.SetSensorAutoEnable(uint32_t(command), on);
}

int IsSensorFunctionOn(CDevice& device, const Numbers& numbers, uint32_t functions)
{
    uint32_t running = 0;
    const int code = device.sensor->GetSensorAutoState(&running);
    return code == kSuccess ? numbers.Out((running & functions) != 0) : code;
}

std::optional<int> SwitchCommand(CDevice& device, int32_t command, const Numbers& numbers)
{
    switch (command) {
    case VY_AUTO_SET_GAIN:
        return SwitchGain(device, numbers.IsOn());
    case VY_AUTO_GET_GAIN:
        return numbers.Out(device.autoContrast.IsEnabled(kGain) != 0);
    case VY_AUTO_SET_EXPOSURE:
        return SwitchExposure(device, numbers.IsOn());
    case VY_AUTO_GET_EXPOSURE:
        return numbers.Out(device.autoContrast.IsEnabled(kExposure) != 0);
    case VY_AUTO_SET_WB: {
        const int code = SwitchWhiteBalance(device, numbers.Switch());
        UpdateEngineAutoStatistics(device);
        return code;
    }
    case VY_AUTO_GET_WB:
        return numbers.Out(device.autoWhiteBalance.IsEnabled());
    case VY_AUTO_SET_RATE:
        return SwitchFrameRate(device, numbers.IsOn());
    case VY_AUTO_GET_RATE:
        return numbers.Out(device.autoContrast.IsEnabled(kFrameRate) != 0);
    case VY_AUTO_SET_SENSOR_GAIN:
    case VY_AUTO_SET_SENSOR_EXPOSURE:
    case VY_AUTO_SET_SENSOR_BOTH:
    case VY_AUTO_SET_SENSOR_RATE:
        return SwitchSensorFunction(device, command, numbers.IsOn());
    case VY_AUTO_GET_SENSOR_GAIN:
        return IsSensorFunctionOn(device, numbers, SensorGain | SensorBoth);
    case VY_AUTO_GET_SENSOR_EXPOSURE:
        return IsSensorFunctionOn(device, numbers, SensorExposure | SensorBoth);
    case VY_AUTO_GET_SENSOR_BOTH:
        return IsSensorFunctionOn(device, numbers, SensorBoth);
    case VY_AUTO_GET_SENSOR_RATE:
        return IsSensorFunctionOn(device, numbers, SensorFrameRate);
    case VY_AUTO_SET_SENSOR_WB:
        return SwitchSensorWhiteBalance(device, numbers);
    case VY_AUTO_GET_SENSOR_WB: {
        uint32_t value = 0;
        const int code = device.sensor.SensorAutoCommand(AskWb, &value, sizeof value);
        return code == kSuccess ? numbers.Out(value) : code;
    }
    default:
        return std::nullopt;
    }
}

}

int32_t vy_SetAutoParameter(uint32_t camera, int32_t command, double* value1, double* value2)
{
    return Call("vy_SetAutoParameter", camera, [&](CDevice& device) -> Answer {
        for (auto* group : {BrightnessCommand, WhiteBalanceCommand, SensorCommand, SwitchCommand})
            if (const std::optional<int> code = group(device, command, {value1, value2}))
                return *code;
        return kInvalidParameter;
    });
}

int32_t vy_GetAutoInfo(uint32_t camera, VY_AUTO_INFO* info)
{
    return Call("vy_GetAutoInfo", camera, [&](CDevice& device) -> Answer {
        Require(info);
        const CAutoContrastCtrl& brightness = device.autoContrast;
        const CAutoWBCtrl& whiteBalance = device.autoWhiteBalance;
        CSensorBase& sensor = device.sensor;
        *info = {};
        info->caps = brightness.GetSupportedFeatures() | SensorFunctions(device);
        info->wb_channel = whiteBalance.GetActiveChannel();
        info->exposure_meterings = sensor.GetExposureMeterings();
        info->gain_meterings = sensor.GetGainMeterings();
        info->anti_flicker_modes = sensor.GetSensorAutoSupportExt();
        if (RunningSensorFunctions(device)) {
            uint32_t measured = 0, deviation = 0;
            if (sensor.GetAutoInfoMt9v022(&measured, &deviation) == kSuccess) {
                info->brightness = measured;
                info->deviation = int32_t(deviation);
            }
        } else {
            info->brightness = uint32_t(brightness.GetBrightness());
            info->deviation = brightness.GetError();
            info->regulated = brightness.GetActiveChannel();
            info->status = brightness.GetStatus();
        }
        uint32_t channel = 0;
        for (auto* color : {&info->red, &info->green, &info->blue}) {
            const AutoChannelInfo state = whiteBalance.GetInfo(channel++);
            *color = {uint32_t(state.mean), state.error, state.status};
        }
        return sensor.SensorAutoCommand(AskFunctions, &info->sensor_wb_modes, sizeof info->sensor_wb_modes);
    });
}
