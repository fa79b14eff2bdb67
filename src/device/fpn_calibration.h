// Measures the fixed pattern of a sensor from images of an evenly lit scene at several exposures.
#pragma once

#include <cstdint>
#include <vector>

class CDevice;

// One gain and one offset for each column of the image. The colour mode is VY_CM_SENSOR_RAW8 or _RAW10; the
// camera sets itself up for the pass. Colour mode, exposure and area stay as the measurement needs them.
// Throws an internal return code on any failure.
void CalibrateFpnSoftware(CDevice& device, uint32_t colorMode, uint32_t frameCount, uint32_t levelCount,
                          uint32_t pass, std::vector<double>& gains, std::vector<double>& offsets);

// How the brightness of an image fits a level: too many pixels beyond a limit spoil the measurement.
struct CalibrationLimits
{
    float dark, bright;

    static CalibrationLimits Of(uint32_t level, uint32_t fullScale); // throws kInvalidParameter
};

struct CalibrationVerdict
{
    bool isTooDark = false, isTooBright = false;
};

// Of color sensors only the green pixels count.
CalibrationVerdict JudgeCalibrationFrame(const std::vector<float>& frame, uint32_t width, bool isColor,
                                         CalibrationLimits limits);
void FillWithGreen(std::vector<float>& frame, uint32_t width);
