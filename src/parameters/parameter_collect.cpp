// A camera's settings as a parameter record. What a camera lacks stays 0.
#include "parameters/parameter_collect.h"

#include "base/errors.h"
#include "camera/parameter_record.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_image_controller.h"
#include "device/automatic/auto_white_balance.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/conversion/lut.h"
#include "device/device.h"
#include "device/device_support.h"
#include "device/digital_io.h"
#include "device/sensor/sensor_base.h"
#include "img/color_modes.h"
#include "img/pixel_types.h"
#include "link/control.h"
#include "parameters/abilities.h"
#include "parameters/feature_values.h"
#include "parameters/parameter_sets.h"
#include "renderer/color_correction.h"
#include "renderer/edge_enhancement.h"
#include "renderer/edge_levels.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

using namespace parameters;

namespace {

using Record = CameraParameterRecord;

// Several areas have a place in the record only for sensors that read them as rows or as a grid of two by
// two. One area of their size would show another part of the sensor.
Rect AreaToSave(CSensorBase& sensor)
{
    uint32_t kinds = 0;
    sensor->GetLineAoiSupport(&kinds);
    if (sensor.GetAoiModeFlag() != 1 || kinds != 0)
        return sensor.geometry.image;
    return {0, 0, sensor.geometry.maxWidth - 1, sensor.geometry.maxHeight - 1};
}

void CollectGeometry(CDevice& device, Record& r)
{
    CSensorBase& sensor = device.sensor;
    const Rect area = AreaToSave(sensor);
    r.StartX = area.x0;
    r.StartY = area.y0;
    r.Width = area.width();
    r.Height = area.height() - device.link.embeddedLines;
    r.StartXAbsolute = device.conversion.aoiXAbsolute;
    r.StartYAbsolute = device.conversion.aoiYAbsolute;
    r.Binning = GetStoredBinning(sensor);
    r.Subsampling = sensor.GetSubsamplingMode();
    // A size that has half of the pixels without being reduced. Nobody can set both.
    uint32_t halved = 0;
    if (sensor.Traits().hasFixedSizes && r.Binning == 0 && r.Subsampling == 0 &&
        sensor->GetSubsampling(&halved) == kSuccess)
        r.Binning = r.Subsampling = halved;
    VY_SENSOR_SCALER scaler{};
    if (sensor.GetSensorScalerInfo(&scaler, sizeof scaler) == kSuccess) {
        r.ScalerMode = scaler.mode;
        r.ScalerFactor = scaler.factor;
    }
}

void CollectTiming(CDevice& device, Record& r)
{
    CSensorBase& sensor = device.sensor;
    uint32_t clock = 0, supportsLong = 0, longExposure = 0, percent = 0;
    sensor.GetDeviceClockFrequency(&clock);
    r.PixelClock = clock;
    r.FrameRate = sensor.GetFrameRate();
    r.Exposure = sensor.GetCurrentExposure();
    if (sensor->GetLongExposureSupport(&supportsLong) == kSuccess && supportsLong == 1 &&
        sensor->GetLongExposure(&longExposure) == kSuccess)
        r.LongExposure = longExposure;
    if (sensor->GetDualExposure(&percent) == kSuccess)
        r.DualExposureRatio = percent;
}

void CollectSensor(CDevice& device, Record& r)
{
    CSensorBase& sensor = device.sensor;
    const SensorSettings& settings = sensor.settings;
    r.HardwareGamma = settings.hardwareGamma;
    r.BlackLevelMode = settings.blackLevelMode;
    r.BlackLevelOffset = settings.blackLevelOffset;

    std::array<uint32_t, 4> gains{};
    sensor.GetCurrentGains(&gains[0], &gains[1], &gains[2], &gains[3]);
    gains = sensor.testImage.gainsBefore.value_or(gains); // a test image has its own
    r.MasterGain = gains[0];
    r.RedGain = gains[1];
    r.GreenGain = gains[2];
    r.BlueGain = gains[3];
    r.GainBoost = sensor.GetGainBoost();
    const uint32_t shutter = sensor.GetGlobalShutterState(); // or that code
    r.GlobalShutter = shutter == kNotSupportedByCamera ? 0 : shutter;

    uint32_t features = 0, depth = 0;
    if (device.DeviceFeatureCommand(VY_DEVICE_FEATURE_CAPS, &features, sizeof features) != kSuccess)
        features = 0;
    if (features & feature::BitDepth && !settings.outputModeAutomatic &&
        device.DeviceFeatureCommand(VY_DEVICE_FEATURE_GET_BIT_DEPTH, &depth, sizeof depth) == kSuccess)
        r.SensorBitDepth = depth;
    if (features & feature::FpnCorrection)
        r.FpnCorrectionMode = sensor->IsFpnCorrectionActive();
    uint32_t digitalGain = 0;
    if (sensor->GetDigitalGain(&digitalGain, true) == kSuccess)
        r.SensorDigitalGain = digitalGain;
}

void CollectHotPixels(CDevice& device, Record& r)
{
    uint32_t inSensor = 0;
    r.HotPixelMode = device.SetHotPixelCorrection(VY_GET_HOT_PIXEL_MODE, 0, nullptr, 0);
    r.HotPixelThreshold = device.sensor.settings.badPixelThreshold;
    r.SensorHotPixel = device.sensor.GetSensorHotPixelState(&inSensor) == kSuccess && inSensor == 1;
    r.AdaptiveHotPixelEnable = device.GetAdaptiveHotPixelEnable();
    r.AdaptiveHotPixelMode = device.GetAdaptiveHotPixelMode();
    r.AdaptiveHotPixelSensitivity = device.GetAdaptiveHotPixelLevel();
}

void CollectProcessing(CDevice& device, Record& r)
{
    renderer::CEngine& conversion = device.conversion;
    r.ColorMode = device.GetApplicationsColorMode();
    uint32_t brightness = 0, contrast = 0, gamma = 0, mirror = 0;
    device.sensor.GetDefaultProcessingValues(&brightness, &contrast, &gamma);
    r.Brightness = brightness;
    r.Contrast = contrast;
    r.Gamma = device.GetGamma();
    if (const uint32_t kind = conversion.EdgeEnhancement().GetLevel()) {
        r.EdgeEnhancementFactor = EdgeLevelOfFactor(conversion.EdgeEnhancement().GetFactor());
        if (r.EdgeEnhancementFactor == 0) // the weak kind of vy_SetEdgeEnhancement is no such level
            r.EdgeEnhancement = kind;
    }
    device.GetRopEffect(&mirror);
    r.RopEffect = mirror;

    r.WhiteBalance = conversion.GetWhiteBalanceMode();
    const renderer::ColorGains gains = conversion.GetWhiteBalanceMultipliers();
    r.WhiteBalanceRed = gains.red;
    r.WhiteBalanceGreen = gains.green;
    r.WhiteBalanceBlue = gains.blue;

    const CColorCorrection& correction = conversion.ColorCorrection();
    r.ColorCorrection = device.UsesSecondOrderCorrection() ? uint32_t{VY_COLOR_CORRECTION_SECOND_ORDER}
                                                           : correction.GetApiMode();
    r.ColorCorrectionFactor = correction.GetFactor();
    r.ColorCorrectionSatU = std::lround(conversion.GetSaturationU() * 100);
    r.ColorCorrectionSatV = std::lround(conversion.GetSaturationV() * 100);
    r.BayerConversion = conversion.GetBayerConversionMode();
    device.link.ColorModes().StoreSelectedConverters({reinterpret_cast<uint8_t*>(&r), sizeof r});
}

// ---- Automatic functions

// What the sensor's own control of the brightness works with, while it runs.
template <class T>
std::optional<T> OfSensor(CDevice& device, uint32_t functions, int (CSensorBase::*question)(T*))
{
    T value{};
    const bool counts =
        RunningSensorFunctions(device) & kSensorBrightness && SensorFunctions(device) & functions;
    return counts && (device.sensor.*question)(&value) == kSuccess ? std::optional(value) : std::nullopt;
}

void CollectAutomaticExposure(CDevice& device, Record& r)
{
    CAutoContrastCtrl& control = device.autoContrast;
    const auto& images = device.controls.GetAutoImageController();
    r.AutoFrameRate = control.IsEnabled(CAutoContrastCtrl::FrameRate);
    r.AutoImageControlMode = images.GetSelectedEvaluation();
    if (r.AutoImageControlMode == WhiteLevel) { // small sets tell it by a speed and a gain limit of 0
        const VY_PEAK_WHITE c = images.GetConfiguration();
        r.AutoExposure = images.GetMode();
        r.BrightnessControlOnce = images.GetSubMode();
        r.BrightnessReference = c.target;
        r.BrightnessMaxExposure = c.exposure_max;
        r.BrightnessAoiLeft = c.area.x;
        r.BrightnessAoiTop = c.area.y;
        r.BrightnessAoiWidth = c.area.width;
        r.BrightnessAoiHeight = c.area.height;
        r.BrightnessHysteresis = c.tolerance;
        r.BrightnessSkipFramesFreerun = c.skip_frames;
        r.AutoImageControlWhiteChannel = c.channel;
        r.AutoImageControlExposureMinimum = c.exposure_min;
        r.AutoImageControlWhiteGranularity = c.granularity;
        r.AutoImageControlWhiteChannelMode = c.channel_mode;
        return;
    }
    r.AutoExposure = control.IsEnabled(CAutoContrastCtrl::Exposure);
    r.AutoGain = control.IsEnabled(CAutoContrastCtrl::Gain) || device.sensor.testImage.automaticGainBefore;
    r.BrightnessControlOnce = control.GetOnce();
    r.BrightnessReference = OfSensor(device, SensorReference, &CSensorBase::GetSensorAutoReference)
                                .value_or(control.GetReference(CAutoContrastCtrl::Exposure));
    r.BrightnessMaxGain = OfSensor(device, SensorGain | SensorBoth, &CSensorBase::GetSensorAutoGainMax)
                              .value_or(control.GetMaximum(CAutoContrastCtrl::Gain));
    r.BrightnessMaxExposure =
        OfSensor(device, SensorExposure | SensorBoth, &CSensorBase::GetSensorAutoExposureMax)
            .value_or(control.GetMaximum(CAutoContrastCtrl::Exposure));
    r.BrightnessSpeed =
        OfSensor(device, SensorSpeed, &CSensorBase::GetSensorAutoSpeed).value_or(control.GetSpeed());
    const ControlArea area = control.GetAoi();
    r.BrightnessAoiLeft = area.x;
    r.BrightnessAoiTop = area.y;
    r.BrightnessAoiWidth = area.width;
    r.BrightnessAoiHeight = area.height;
    r.BrightnessHysteresis = control.GetHysteresis();
    uint32_t ofSensor = 0;
    r.BrightnessSkipFrames =
        device.sensor.GetSensorAutoSkipFrames(&ofSensor) == kSuccess ? ofSensor : control.GetSkipFrames();
    r.BrightnessSkipFramesTrigger = control.GetSkipCounts().triggered;
    r.BrightnessSkipFramesFreerun = control.GetSkipCounts().freeRunning;
}

void CollectAutomaticWhiteBalance(CDevice& device, Record& r)
{
    const CAutoWBCtrl& control = device.autoWhiteBalance;
    uint32_t mode = 0, kind = 0, model = 0;
    control.GetEnabled(&mode);
    r.AutoWhiteBalance = mode;
    r.AutoWbOnce = control.GetOnce();
    double red = 0, blue = 0, least = 0, most = 0;
    control.GetOffsets(&red, &blue);
    control.GetGainRange(&least, &most);
    r.AutoWbOffsetR = red;
    r.AutoWbOffsetB = blue;
    r.AutoWbGainMin = least;
    r.AutoWbGainMax = most;
    r.AutoWbSpeed = control.GetSpeed();
    const ControlArea area = control.GetAoi();
    r.AutoWbAoiLeft = area.x;
    r.AutoWbAoiTop = area.y;
    r.AutoWbAoiWidth = area.width;
    r.AutoWbAoiHeight = area.height;
    r.AutoWbHysteresis = control.GetHysteresis();
    r.AutoWbSkipFrames = control.GetSkipFrames();
    r.AutoWbSkipFramesTrigger = control.GetSkipCounts().triggered;
    r.AutoWbSkipFramesFreerun = control.GetSkipCounts().freeRunning;

    control.GetKind(&kind);
    r.AutoWbType = kind;
    if (control.GetColorModel(&model) == kSuccess)
        r.AutoWbRgbColorModel = model;
    r.AutoWbRgbColorTemperature =
        AskModule(device.sensor, &CSensorBase::ColorTemperatureCommand, VY_COLOR_TEMPERATURE_GET);
}

void CollectSensorAutomatic(CSensorBase& sensor, Record& r)
{
    uint32_t functions = 0, on = 0, word = 0;
    if (sensor->GetSensorAutoSupport(&functions) != kSuccess)
        functions = 0;
    if (sensor->GetSensorAutoState(&on) != kSuccess)
        on = 0;
    r.SensorAutoFrameRate = (on & SensorFrameRate) != 0;
    r.SensorAutoExposure = (on & (SensorExposure | SensorBoth)) != 0;
    r.SensorAutoGain = (on & (SensorGain | SensorBoth)) != 0;
    r.SensorAutoExposurePhotometry = sensor.settings.shutterPhotometry;
    r.SensorAutoGainPhotometry = sensor.settings.gainPhotometry;

    if (functions & SensorWhiteBalance) {
        r.WhiteBalanceSensorMode = AskModule(sensor, &CSensorBase::SensorAutoCommand, AskWb);
        r.AutoWbSensorOffsetR = AskModule(sensor, &CSensorBase::SensorAutoCommand, RedOffset);
        r.AutoWbSensorOffsetB = AskModule(sensor, &CSensorBase::SensorAutoCommand, BlueOffset);
    }
    double value = 0;
    if (functions & SensorCorrection && sensor.GetExposureCorrection(&value) == kSuccess)
        r.SensorBrightnessCorrection = value;
    if (functions & SensorFaces && sensor->GetFaceMetering(&word) == kSuccess)
        r.SensorBrightnessUseFdtAoi = word != 0;
    if (functions & SensorBacklight && sensor.GetBacklight(&value) == kSuccess)
        r.SensorBacklightCompensation = value + 0.5;
    if (sensor.GetSensorAutoSupportExt() && sensor.GetAntiFlicker(&word) == kSuccess)
        r.AntiFlickerMode = word;
}

// ---- Trigger, flash, pins

void CollectTrigger(CDevice& device, Record& r)
{
    CDrvQueueMgr& link = device.link;
    uint32_t mode = 0, timeout = 0, images = 1, frames = 1, lines = 1, input = 0;
    if (device.capture.GetExternalTrigger(&mode) == kSuccess)
        r.TriggerMode = mode;
    link.GetUserTimeout(&timeout);
    r.TriggerTimeout = std::max<uint32_t>(timeout, device.sensor.Traits().leastTimeoutMs) / 10;
    r.TriggerDelay = link.GetTriggerDelayValue();

    const auto debounce = [&](uint32_t command) {
        uint32_t value = 0;
        return link.TriggerDebounce(command, &value, sizeof value) == kSuccess ? value : 0;
    };
    r.TriggerDebounceMode = debounce(VY_TRIGGER_DEBOUNCE_GET_MODE);
    r.TriggerDebounceDelayTime = debounce(VY_TRIGGER_DEBOUNCE_GET_DELAY);
    if (link.GetImagesPerTrigger(&images) != kSuccess)
        images = 1;
    if (link.ReadTriggerPrescalers(&frames, &lines) != kSuccess)
        frames = lines = 1;
    r.TriggerBurstSize = images;
    r.TriggerPrescalerFrame = frames;
    r.TriggerPrescalerLine = lines;
    if (link.GetTriggerInput(&input) == kSuccess)
        r.TriggerInput = input;
}

void CollectPins(CDevice& device, Record& r)
{
    uint32_t flash = 0;
    if (device.sensor.GetIoModeBits(&flash) == kSuccess)
        r.FlashStrobe = flash >> 16;
    const CapEng::FlashTimes times = device.link.Control()->GetWantedFlash();
    r.FlashDelay = times.delay;
    r.FlashDuration = times.duration;
    r.FlashAutoFreerun = device.sensor.settings.flashFollowsExposure;

    uint32_t pwm = 0, period = 0, highTime = 0, directions = 0, states = 0;
    device.io.GetPwmMode(&pwm);
    device.io.GetPwmTicks(&period, &highTime);
    uint32_t pins = pwm & ~CDigitalIO::kFlashOutput;
    device.RemapGpioMask(&pins);
    r.PwmMode = pins | (pwm & CDigitalIO::kFlashOutput);
    r.PwmFrequency = period;
    r.PwmDutyCycle = highTime;
    if (device.io.GetGpioDirection(CDigitalIO::kPins, &directions) == kSuccess) {
        device.RemapGpioMask(&directions);
        r.GpioDirection = directions;
    }
    if (device.io.GetOwnLevels(&states) == kSuccess) {
        device.RemapGpioMask(&states);
        r.GpioState = states & device.sensor.GetIoLines();
    }
    const auto use = [&](uint32_t gpio) {
        VY_GPIO pin{};
        pin.gpio = gpio;
        const int code = Guarded([&] { Check(device.GetGpioConfig(&pin)); });
        return code == kSuccess ? pin.config : 0;
    };
    r.Gpio1Config = use(1);
    r.Gpio2Config = use(2);
}

void CollectTransfer(CDrvQueueMgr& link, Record& r)
{
    uint32_t delay = 0, interval = 0;
    if (!link.board.HasTransferControl())
        return;
    if (link.Transfer(VY_TRANSFER_GET_DELAY, &delay, sizeof delay) == kSuccess)
        r.ImageDelayUs = delay;
    if (link.Transfer(VY_TRANSFER_GET_INTERVAL, &interval, sizeof interval) == kSuccess)
        r.PacketIntervalUs = interval;
}

}

int CollectCameraParameters(CDevice& device, CameraParameterRecord& record)
{
    record = {};
    SensorInfoRecord info{};
    device.sensor.GetSensorInfo(&info);
    FixupSensorInfoName(device, info);
    std::copy_n(info.model, sizeof record.SensorName - 1, record.SensorName);
    record.RecordStamp = VYRA_VERSION;

    CollectGeometry(device, record);
    CollectTiming(device, record);
    CollectSensor(device, record);
    CollectHotPixels(device, record);
    CollectProcessing(device, record);
    CollectAutomaticExposure(device, record);
    CollectAutomaticWhiteBalance(device, record);
    CollectSensorAutomatic(device.sensor, record);
    CollectTrigger(device, record);
    CollectPins(device, record);
    CollectTransfer(device.link, record);
    CollectFeatures(device, record);
    if (device.link.board.Has(capability::MemoryModes))
        record.CameraMemoryMode = device.link.GetMemoryMode();
    record.SettingsReplacementMethod = device.keepSettingsOnLoad;
    return CollectSpecialFeatures(device, record);
}
