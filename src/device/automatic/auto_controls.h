// What the functions that switch and tune the automatic controls share.
#pragma once

#include "camera/white_balance_command.h"
#include "device/automatic/auto_contrast.h"
#include "device/automatic/auto_image_controller.h"

#include <vyra/vyra.h>

#include <cstdint>

class CDevice;

inline constexpr uint32_t kGain = CAutoContrastCtrl::Gain, kExposure = CAutoContrastCtrl::Exposure,
                          kFrameRate = CAutoContrastCtrl::FrameRate;

using enum AutoImageControl::Evaluation;

enum SensorFunction : uint32_t // which the sensor has, and which of them run
{
    SensorExposure = VY_AUTO_CAN_SENSOR_EXPOSURE,
    SensorGain = VY_AUTO_CAN_SENSOR_GAIN,
    SensorBoth = VY_AUTO_CAN_SENSOR_BOTH,
    SensorFrameRate = VY_AUTO_CAN_SENSOR_RATE,
    SensorWhiteBalance = VY_AUTO_CAN_SENSOR_WB,
    SensorReference = VY_AUTO_CAN_SENSOR_REFERENCE,
    SensorSpeed = VY_AUTO_CAN_SENSOR_SPEED,
    SensorCorrection = VY_AUTO_CAN_CORRECTION,
    SensorFaces = VY_AUTO_CAN_FACES,
    SensorBacklight = VY_AUTO_CAN_BACKLIGHT,
};

inline constexpr uint32_t kSensorBrightness = SensorExposure | SensorGain | SensorBoth,
                          kSensorGains = SensorGain | SensorWhiteBalance;

uint32_t SensorFunctions(CDevice& device);
uint32_t RunningSensorFunctions(CDevice& device);
AutoImageControl::AutoImageController& ImageController(CDevice& device);

inline constexpr uint32_t kSynchronousTrigger = 0x10; // for CDrvQueueMgr::TestTriggerBits

// By the library. They end other controls of the brightness, and are refused while the sensor regulates it.
int SwitchGain(CDevice& device, bool on);
int SwitchExposure(CDevice& device, bool on);
void EndExposureControl(CDevice& device); // of all kinds: somebody sets the exposure by hand

// What a camera of the SDK controls itself since it has loaded a set, it refuses to others until they take
// control. `functions` are of SensorFunction; its sequencer, which controls all, ends with any.
void TakeControlFromCamera(CDevice& device, uint32_t functions);

bool DoesBinningKeepColors(CDevice& device);          // also without binning
void CheckWhiteBalancePreconditions(CDevice& device); // throws kNoColorsToBalance or kWrongBinningToBalance
int DisableSensorWhiteBalance(CDevice& device);
void UpdateEngineAutoStatistics(CDevice& device); // the conversion measures what the controls need
