// What a camera that is initialised again gets back, apart from the SensorSettings.
#pragma once

#include "base/errors.h"
#include "device/sensor/sensor_base.h"

#include <array>
#include <atomic>
#include <optional>
#include <vector>

// Of the OV5640's sizes, the only one that can be binned or subsampled.
constexpr Rect kSizeToHalve{0, 0, 1279, 959};

struct CSensorBase::Kept
{
    Rect image;  // as the application set it
    Rect sensor; // the same at full resolution, for the sensor's start; zero: the whole sensor
    double frameRate = 0, exposure = 0;
    uint32_t binning = 0, subsampling = 0;
    uint32_t mirror = 0; // of a camera object, whichever of sensor and library does it

    uint32_t features = 0; // answer of VY_DEVICE_FEATURE_CAPS
    struct Feature
    {
        uint32_t set, value;
    };
    std::vector<Feature> values;       // each has to come back
    std::vector<Feature> cameraValues; // go straight to the sensor, which may refuse them
    uint32_t wideClock = 0, bitDepth = 0;
    uint32_t merge = 0; // with the area and the values that go with it
    Rect mergeArea;
    MergedBands mergedBands;
    uint32_t multiExposure = 0;
    std::vector<uint8_t> exposureTable;

    uint32_t gainBoost = 0;
    std::optional<uint32_t> dualExposure, digitalGain, testImage;
    bool longExposureSupported = false;
    uint32_t longExposure = 0;
    double longExposureRate = 0; // the highest, 0: no limit
    double usualRate = 0;        // after long exposures or merging, 0: none or known to the sensor
    bool keepsRate = false;      // when its limits move
    double lineScanRate = 0;     // 0: no line scan
    VY_SENSOR_SCALER scaler{};
    std::optional<double> zoom;         // ends with a new area
    std::array<uint32_t, 4> autoArea{}; // x, y, width, height of the sensor's automatic functions
    uint32_t lineAreas = 0;             // bytes in use
    VY_AOI_ROWS lineList{};
    bool setAsAreas = false; // several areas, in place of windows of rows and columns
    uint32_t sequenceMask = 0;
    std::array<VY_SEQUENCE_AOI, 3> sequence{};
    std::vector<VY_AOI_AREA> areas;
};

// The capture thread may ask for them at any moment. camera::kKeep: as it is.
inline void KeepGains(SensorSettings& settings, const std::array<uint32_t, 4>& gains)
{
    for (size_t channel = 0; channel < gains.size(); ++channel)
        if (gains[channel] != camera::kKeep)
            std::atomic_ref(settings.gains[channel]) = gains[channel];
}

inline constexpr double kSurelyFaster = 1.01; // than a frame rate that has only been rounded

// A sensor that can't be asked, as when it is away, keeps the exposure that was known.
inline void RenewExposure(CSensorBase& sensor)
{
    if (const double exposure = sensor.GetCurrentExposure(); exposure >= 0)
        sensor.settings.exposure = exposure;
}

// The same, with the frame rate.
inline void RenewTiming(CSensorBase& sensor)
{
    if (const double fps = sensor.GetFrameRate(); fps > 0)
        sensor.settings.frameRate = fps;
    RenewExposure(sensor);
}

// The flash gets the times of the exposure, or keeps its own. Both count from the start of the exposure,
// which the camera is told.
void RenewFlash(CSensorBase& sensor, const CDrvQueueMgr& link, bool fromExposure);

// Line scan takes no exposure, but keeps the former one, which may be longer than its shorter frames. The
// rate has to be set after it.
inline void ExposeForLineScan(CSensorBase& sensor, double ms)
{
    constexpr double kRoom = 1.1;
    sensor.ApplyTiming(1000 / (ms * kRoom));
    sensor.ApplyExposureAndTrigger(ms, 0);
}

// The camera has heard of the setting and doesn't take it; another attempt would end the same way.
inline bool IsRefusal(int code)
{
    return code == kNotSupported || code == kNotSupportedByCamera || code == kInvalidParameter ||
           code == kInvalidImageSize || code == kInvalidPixelClock || code == kWrongCaptureMode;
}

// Some sensors have no trigger. Others keep it as long as their image is too large to come without one, which
// is a failure.
inline int SwitchSensorTriggerOff(CSensorBase& sensor)
{
    const int code = sensor.SetTriggerMode(0, 0);
    return IsRefusal(code) && code != kWrongCaptureMode ? kSuccess : code;
}

// Makes a setting once more that got lost on the way.
int MakeSurely(auto set)
{
    const int code = set();
    return code == kSuccess || IsRefusal(code) ? code : set();
}

// What a camera refuses it can do without; what gets lost on the way is sent once more, and then told.
void Insist(auto set)
{
    Require(MakeSurely(set) != kIoFailed, kIoFailed);
}

// For a setting that a start does without when it is refused, but not when it got lost on the way.
inline void CheckHeard(int code, std::source_location where = std::source_location::current())
{
    if (!IsRefusal(code))
        Check(code, where);
}
