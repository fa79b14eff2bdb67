#include "auto/auto_controls.h"

#include "auto/auto_white_balance.h"
#include "base/errors.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "oslib/one_of.h"
#include "renderer/engine.h"

uint32_t SensorFunctions(CDevice& device)
{
    uint32_t functions = 0;
    device.sensor.GetSensorAutoSupport(&functions);
    return functions;
}

uint32_t RunningSensorFunctions(CDevice& device)
{
    uint32_t functions = 0;
    device.sensor.GetSensorAutoState(&functions);
    return functions;
}

AutoImageControl::AutoImageController& ImageController(CDevice& device)
{
    return device.board.GetAutoImageController();
}

void StopImageController(CDevice& device)
{
    ImageController(device).SelectEvaluation(MeanLevel);
    ImageController(device).SetMode(0);
}

void CheckWhiteBalancePreconditions(CDevice& device)
{
    const bool hasColors = !IsOneOf(device.queue.colorMode.load(),
                                    {VY_CM_MONO8, VY_CM_MONO10, VY_CM_MONO12, VY_CM_MONO16, VY_CM_SENSOR_RAW8,
                                     VY_CM_SENSOR_RAW10, VY_CM_SENSOR_RAW12, VY_CM_SENSOR_RAW16,
                                     VY_SET_CM_UYVY_MONO, VY_SET_CM_UYVY_BAYER}) &&
                           !(device.capture.GetDisplayMode() & (kMonoDisplay | kBayerDisplay));
    Require(hasColors, kNoColorsToBalance);
    Require(device.sensor.GetBinningMode() == 0 || device.sensor.GetBinningFactor() == 1,
            kWrongBinningToBalance);
}

int DisableSensorWhiteBalance(CDevice& device)
{
    uint32_t functions = 0, off = 0;
    const int code = device.sensor.GetSensorAutoSupport(&functions);
    if (code != kSuccess || !(functions & SensorWhiteBalance))
        return code;
    return device.sensor.SensorAutoCommand(SwitchWb, &off, sizeof off);
}

void UpdateEngineAutoStatistics(CDevice& device)
{
    const bool isWhiteBalanceOn = device.autoWhiteBalance.IsEnabled();
    const bool isOn =
        device.autoContrast.IsEnabled(kExposure) || device.autoContrast.IsEnabled(kGain) || isWhiteBalanceOn;
    device.engine.SetAutoBrightnessActive(isOn);
    // The engine's own white balance needs the colours, too.
    if (isWhiteBalanceOn || !isOn)
        device.engine.SetAutoWhiteBalanceActive(isWhiteBalanceOn);
}
