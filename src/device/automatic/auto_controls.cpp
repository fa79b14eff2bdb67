/*
 * Decides who controls brightness and white balance: the sensor's own functions, the image
 * controller or the software control in autoContrast. Switching on a software channel stops the
 * image controller, checks for conflicts and takes the function from the sensor before the channel
 * is enabled. SwitchGain and SwitchExposure then bring the conversion engine's statistics into
 * line with what is on.
 */
#include "device/automatic/auto_controls.h"

#include "base/errors.h"
#include "device/automatic/auto_white_balance.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/conversion/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "img/color_mode_groups.h"

#include <tuple>

namespace {

void StopImageController(CDevice& device)
{
    ImageController(device).SelectEvaluation(MeanLevel);
    ImageController(device).SetMode(0);
}

// Shared by gain and exposure. The checks apply to switching off as well, so a channel the sensor
// is running itself gives kFailure either way.
int SwitchBrightness(CDevice& device, uint32_t channel, bool on, uint32_t ofSensor, uint32_t capability)
{
    if (on)
        StopImageController(device);
    if (RunningSensorFunctions(device) & ofSensor)
        return kFailure;
    if (!(device.autoContrast.GetSupportedFeatures() & capability))
        return kNotSupported;
    uint32_t isSynchronous = 0;
    // Only exposure conflicts with a synchronous trigger; for gain the value stays 0 and the test
    // below passes.
    if (channel == kExposure && !device.link.TestTriggerBits(kSynchronousTrigger, &isSynchronous))
        return kFailure;
    if (isSynchronous)
        return kNotWithSyncTrigger;
    // Comes after the checks, so a refused request doesn't take the function from the sensor.
    if (on)
        TakeControlFromCamera(device, ofSensor);
    // Enabling a channel that is on already would reset its regulator and might set the gain to 0.
    if (bool(device.autoContrast.IsEnabled(channel)) != on)
        device.autoContrast.Enable(channel, on);
    return kSuccess;
}

}

uint32_t SensorFunctions(CDevice& device)
{
    uint32_t functions = 0;
    device.sensor->GetSensorAutoSupport(&functions);
    return functions;
}

uint32_t RunningSensorFunctions(CDevice& device)
{
    // Starts at 0, so a sensor that reports nothing counts as running nothing.
    uint32_t functions = 0;
    device.sensor->GetSensorAutoState(&functions);
    return functions;
}

AutoImageControl::AutoImageController& ImageController(CDevice& device)
{
    return device.controls.GetAutoImageController();
}

int SwitchGain(CDevice& device, bool on)
{
    // In mode 1 the image controller holds the gain, so the request is refused before
    // SwitchBrightness could stop it.
    const bool isPeakWhiteOn = ImageController(device).GetMode() == 1;
    const int code = isPeakWhiteOn ? int{kNotSupported}
                                   : SwitchBrightness(device, kGain, on, SensorGain, VY_AUTO_CAN_GAIN);
    UpdateEngineAutoStatistics(device);
    return code;
}

int SwitchExposure(CDevice& device, bool on)
{
    const int code = SwitchBrightness(device, kExposure, on, SensorExposure, VY_AUTO_CAN_EXPOSURE);
    UpdateEngineAutoStatistics(device);
    return code;
}

// Unlike SwitchExposure, this makes no checks and can't be refused: it ends exposure control in
// all three places.
void EndExposureControl(CDevice& device)
{
    device.autoContrast.Enable(kExposure, false);
    if (ImageController(device).GetMode() != 0)
        StopImageController(device);
    TakeControlFromCamera(device, SensorExposure);
}

void TakeControlFromCamera(CDevice& device, uint32_t functions)
{
    std::ignore = device.sensor->TakeControl(functions); // a control that stays on shows in what comes next
}

bool DoesBinningKeepColors(CDevice& device)
{
    constexpr uint32_t kKeepsColors = 1;
    return device.sensor.GetBinningMode() == 0 || device.sensor.GetBinningFactor() == kKeepsColors;
}

// Colours are checked first, so a monochrome image gives kNoColorsToBalance whatever the binning
// is.
void CheckWhiteBalancePreconditions(CDevice& device)
{
    const bool hasColors = img::HasColors(device.link.colorMode) &&
                           !(device.capture.GetDisplayMode() & (kMonoDisplay | kBayerDisplay));
    Require(hasColors, kNoColorsToBalance);
    Require(DoesBinningKeepColors(device), kWrongBinningToBalance);
}

int DisableSensorWhiteBalance(CDevice& device)
{
    TakeControlFromCamera(device, kSensorGains);
    uint32_t functions = 0, off = 0;
    const int code = device.sensor->GetSensorAutoSupport(&functions);
    // A sensor without its own white balance has nothing to switch off, and the successful code is
    // returned.
    if (code != kSuccess || !(functions & SensorWhiteBalance))
        return code;
    return device.sensor.SensorAutoCommand(SwitchWb, &off, sizeof off);
}

// Call this after a channel changes. While only gain or exposure is on, the engine's white balance
// setting is left as it is; with everything off, it is switched off too.
void UpdateEngineAutoStatistics(CDevice& device)
{
    const bool isWhiteBalanceOn = device.autoWhiteBalance.IsEnabled();
    const bool isOn =
        device.autoContrast.IsEnabled(kExposure) || device.autoContrast.IsEnabled(kGain) || isWhiteBalanceOn;
    device.conversion.SetAutoBrightnessActive(isOn);
    // The engine's own white balance needs the colours, too.
    if (isWhiteBalanceOn || !isOn)
        device.conversion.SetAutoWhiteBalanceActive(isWhiteBalanceOn);
}
