// What the functions that switch and tune the automatic controls share.
#pragma once

#include "auto/auto_contrast.h"
#include "auto/auto_image_controller.h"

#include <cstdint>

class CDevice;

inline constexpr uint32_t kGain = CAutoContrastCtrl::Gain, kExposure = CAutoContrastCtrl::Exposure,
                          kFrameRate = CAutoContrastCtrl::FrameRate;

using enum AutoImageControl::Evaluation;

enum SensorFunction : uint32_t // which the sensor has, and which of them run
{
    SensorExposure = 0x80,
    SensorGain = 0x100,
    SensorBoth = 0x200,
    SensorFrameRate = 0x400,
    SensorWhiteBalance = 0x800,
    SensorReference = 0x1000,
    SensorSpeed = 0x2000,
    SensorCorrection = 0x10000,
    SensorFaces = 0x20000,
    SensorBacklight = 0x40000,
};

// What a sensor with a white balance of its own calls by number.
enum SensorWbCommand : uint32_t
{
    SwitchWb = 2,
    AskWb = 3,
    AskFunctions = 4,
    SetRedOffset = 5,
    SetBlueOffset = 6,
    RedOffset = 7,
    BlueOffset = 8,
    RedOffsetDefault = 9,
    BlueOffsetDefault = 10,
    RedOffsetMin = 11,
    RedOffsetMax = 12,
    BlueOffsetMin = 13,
    BlueOffsetMax = 14,
};

uint32_t SensorFunctions(CDevice& device);
uint32_t RunningSensorFunctions(CDevice& device);
AutoImageControl::AutoImageController& ImageController(CDevice& device);

void CheckWhiteBalancePreconditions(CDevice& device); // throws 532 or 546
int DisableSensorWhiteBalance(CDevice& device);
void UpdateEngineAutoStatistics(CDevice& device); // the conversion measures what the controls need
