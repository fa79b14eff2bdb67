// What collecting, applying, resetting and writing parameters need to know of a camera's abilities.
#pragma once

#include "base/errors.h"
#include "camera/feature_bits.h"
#include "device/automatic/auto_controls.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"

#include <cstdint>

namespace parameters {

namespace feature = camera::feature;

constexpr int32_t kStandardFocusWeight = 66;

enum FocusAbility : uint32_t // answer to VY_FOCUS_CAPS
{
    FocusAutomatic = 0x1,
    FocusWindow = 0x20,
    FocusMeasure = 0x40,
    FocusSearch = 0x80,
    FocusAreas = 0x100,
    FocusLimits = 0x200,
    FocusLensTime = 0x400,
    FocusHysteresis = 0x800,
};

// The answer to VY_DEVICE_FEATURE_CAPS. At a slow port, some cameras have line scan without telling so.
inline uint32_t FeaturesOf(CDevice& device)
{
    uint32_t features = 0;
    if (device.DeviceFeatureCommand(VY_DEVICE_FEATURE_CAPS, &features, sizeof features) != kSuccess)
        features = 0;
    return device.sensor.AreAreasMerged() ? features | feature::Merge : features;
}

// Commands of camera modules: CSensorBase::Focus and the like.
using Function = int (CSensorBase::*)(uint32_t, void*, uint32_t);

// The answer to such a command, or what stands for none.
template <class T = uint32_t>
T AskModule(CSensorBase& sensor, Function function, uint32_t command, T standard = {})
{
    T value = standard;
    const int code = Guarded([&] { Check((sensor.*function)(command, &value, sizeof value)); });
    return code == kSuccess ? value : standard;
}

}
