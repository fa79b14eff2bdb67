// White balance by kind, exposure by white level, colour temperatures.
#include "api/command.h"
#include "api/frame.h"
#include "device/automatic/auto_controls.h"
#include "device/automatic/auto_white_balance.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"

#include <vyra/vyra.h>

#include <cstddef>

using AutoImageControl::AutoImageController;

namespace {

// While the camera's images are of this kind, the library can't balance them.
bool IsWhiteBalanceAvailable(CDevice& device)
{
    uint32_t kind = 0;
    return device.link.GetCaptureFormat(&kind) != kSuccess || kind != 1;
}

int SetWhiteBalanceMode(CDevice& device, uint32_t mode)
{
    Require(IsWbEnableMode(mode));
    if (mode != VY_WB_OFF) {
        CheckWhiteBalancePreconditions(device);
        device.autoWhiteBalance.CheckPossible(); // else the sensor's own goes on
        DisableSensorWhiteBalance(device);
    }
    device.autoWhiteBalance.Enable(mode);
    UpdateEngineAutoStatistics(device);
    return kSuccess;
}

int WhiteBalanceParameter(CDevice& device, uint32_t command, const CommandBuffer& parameter)
{
    CAutoWBCtrl& control = device.autoWhiteBalance;
    const bool isAvailable = IsWhiteBalanceAvailable(device);
    if (!isAvailable && (command == VY_AUTO_PARAMETER_WB_KINDS || command == VY_AUTO_PARAMETER_WB_MODELS))
        parameter.Out<uint32_t>([] { return 0; });
    if (!isAvailable)
        return kNotSupported;
    uint32_t checked = 0;
    switch (command) {
    case VY_AUTO_PARAMETER_WB_KINDS:
        return parameter.Out<uint32_t>([] { return kSupportedWbKinds; });
    case VY_AUTO_PARAMETER_GET_WB_KIND:
        return parameter.Out<uint32_t>([&] {
            control.GetKind(&checked);
            return checked;
        });
    case VY_AUTO_PARAMETER_SET_WB_KIND:
        Require(IsWbKind(parameter.In<uint32_t>()));
        control.SetKind(parameter.In<uint32_t>());
        return kSuccess;
    case VY_AUTO_PARAMETER_GET_WB:
        return parameter.Out<uint32_t>([&] {
            control.GetEnabled(&checked);
            return checked;
        });
    case VY_AUTO_PARAMETER_SET_WB:
        return SetWhiteBalanceMode(device, parameter.In<uint32_t>());
    case VY_AUTO_PARAMETER_WB_MODELS:
        checked = parameter.In<uint32_t>();
        Require(IsWbKind(checked));
        return parameter.Out<uint32_t>(
            [&](uint32_t& models) { return control.GetSupportedColorModels(checked, &models); });
    case VY_AUTO_PARAMETER_GET_WB_MODEL:
        return parameter.Out<uint32_t>([&](uint32_t& model) { return control.GetColorModel(&model); });
    default:
        Require(IsColorModel(parameter.In<uint32_t>()));
        return control.SetColorModel(parameter.In<uint32_t>());
    }
}

int SetPeakWhite(CDevice& device, const CommandBuffer& parameter)
{
    if (device.autoContrast.IsEnabled(kGain))
        return kNotSupported;
    const uint32_t running = RunningSensorFunctions(device);
    if (running & (SensorGain | SensorBoth))
        return kNotSupported;
    const auto value = parameter.In<uint32_t>();
    device.autoContrast.Enable(kGain, false);
    device.autoContrast.Enable(kExposure, false);
    if (running & SensorExposure)
        return kFailure;
    const bool isOn = value == 1 || value == 2;
    if (isOn)
        TakeControlFromCamera(device, kSensorBrightness);
    ImageController(device).SelectEvaluation(WhiteLevel);
    ImageController(device).SetSubMode(value == 2);
    ImageController(device).SetMode(isOn);
    return kSuccess;
}

// An older form of the configuration is longer, but has nothing behind the exposure limits.
int PeakWhiteConfiguration(CDevice& device, uint32_t command, const CommandBuffer& parameter)
{
    constexpr uint32_t kOldSize = 87;
    constexpr size_t kCommon = offsetof(VY_PEAK_WHITE, channel_mode);
    AutoImageController& controller = ImageController(device);
    Require(parameter.data);
    Require(parameter.size == sizeof(VY_PEAK_WHITE) || parameter.size == kOldSize);
    const bool isOld = parameter.size == kOldSize;
    VY_PEAK_WHITE record{};
    std::memcpy(&record, parameter.data, isOld ? kCommon : sizeof record);
    if (command == VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG)
        return controller.SetConfiguration(record);
    Require(record.version == AutoImageControl::kVersion);
    record = command == VY_AUTO_PARAMETER_GET_PEAK_WHITE_CONFIG ? controller.GetConfiguration()
                                                                : controller.GetDefaultConfiguration();
    if (isOld && (record.channel_mode || record.granularity))
        return kInvalidParameter;
    std::memcpy(parameter.data, &record, isOld ? kCommon : offsetof(VY_PEAK_WHITE, r));
    return kSuccess;
}

int PeakWhiteRanges(CDevice& device, const CommandBuffer& parameter)
{
    constexpr uint32_t kOldSize = 75;
    Require(parameter.data);
    Require(parameter.size == sizeof(VY_PEAK_WHITE_RANGES) || parameter.size == kOldSize);
    uint32_t version = 0;
    std::memcpy(&version, parameter.data, sizeof version);
    Require(version == AutoImageControl::kVersion);
    const VY_PEAK_WHITE_RANGES ranges = ImageController(device).GetRanges();
    std::memcpy(parameter.data, &ranges, offsetof(VY_PEAK_WHITE_RANGES, r));
    return kSuccess;
}

}

int32_t vy_AutoParameter(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_AutoParameter", camera, [&](CDevice& device) -> Answer {
        const CommandBuffer buffer{parameter, size, kNullPointer};
        AutoImageController& controller = ImageController(device);
        if (command >= VY_AUTO_PARAMETER_WB_KINDS && command <= VY_AUTO_PARAMETER_SET_WB_MODEL)
            return WhiteBalanceParameter(device, command, buffer);
        switch (command) {
        case VY_AUTO_PARAMETER_PEAK_WHITE_CAPS:
            return buffer.Out<uint32_t>([&] { return !(RunningSensorFunctions(device) & SensorExposure); });
        case VY_AUTO_PARAMETER_SET_PEAK_WHITE:
            return SetPeakWhite(device, buffer);
        case VY_AUTO_PARAMETER_GET_PEAK_WHITE:
            return buffer.Out<uint32_t>([&] {
                return controller.GetMode() == 0 ? 0 : controller.GetSubMode() ? 2 : 1;
            });
        case VY_AUTO_PARAMETER_EVALUATION:
            return buffer.Out<uint32_t>([&] { return controller.GetSelectedEvaluation(); });
        case VY_AUTO_PARAMETER_SET_PEAK_WHITE_CONFIG:
        case VY_AUTO_PARAMETER_GET_PEAK_WHITE_CONFIG:
        case VY_AUTO_PARAMETER_PEAK_WHITE_CONFIG_DEFAULT:
            return PeakWhiteConfiguration(device, command, buffer);
        case VY_AUTO_PARAMETER_PEAK_WHITE_RANGES:
            return PeakWhiteRanges(device, buffer);
        default:
            return kNotSupported;
        }
    });
}

int32_t vy_ColorTemperature(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_ColorTemperature", camera, [&](CDevice& device) -> Answer {
        if (command == VY_COLOR_TEMPERATURE_SET || command == VY_COLOR_TEMPERATURE_SET_MODEL)
            TakeControlFromCamera(device, kSensorGains);
        return device.sensor.ColorTemperatureCommand(command, parameter, size);
    });
}

int32_t vy_GetWhiteBalanceMultipliers(uint32_t camera, double* red, double* green, double* blue)
{
    return Call("vy_GetWhiteBalanceMultipliers", camera, [&](CDevice& device) -> Answer {
        const renderer::ColorGains gains = device.conversion.GetWhiteBalanceMultipliers();
        Store(red, gains.red);
        Store(green, gains.green);
        Store(blue, gains.blue);
        return kSuccess;
    });
}

// Gains are set with vy_SetHardwareGain.
int32_t vy_SetWhiteBalance(uint32_t camera, ...)
{
    return CallUnsupported("vy_SetWhiteBalance", camera, kFailure);
}

int32_t vy_SetWhiteBalanceMultipliers(uint32_t camera, ...)
{
    return CallUnsupported("vy_SetWhiteBalanceMultipliers", camera, kFailure);
}
