// What a camera that is initialised again gets back, apart from the SensorSettings.
#pragma once

#include "camera/sensor_base.h"

#include <array>
#include <vector>

struct CSensorBase::Kept
{
    Rect image;  // as the application set it
    Rect sensor; // the same at full resolution, for the sensor's start; zero: the whole sensor
    double frameRate = 0, exposure = 0;
    uint32_t binning = 0, subsampling = 0;

    uint32_t features = 0; // answer of VY_DEVICE_FEATURE_CAPS
    struct Feature
    {
        uint32_t set, value;
    };
    std::vector<Feature> values;
    uint32_t wideClock = 0, bitDepth = 0;
    uint32_t merge = 0; // with the three that go with it
    std::vector<Feature> mergeValues;

    bool longExposureSupported = false;
    uint32_t longExposure = 0;
    VY_SENSOR_SCALER scaler{};
    std::array<uint32_t, 4> autoArea{}; // x, y, width, height of the sensor's automatic functions
    uint32_t lineAreas = 0;             // bytes in use
    VY_AOI_ROWS lineList{};
    uint32_t sequenceMask = 0;
    std::array<VY_SEQUENCE_AOI, 3> sequence{};
    std::vector<VY_AOI_AREA> areas;
};
