// The checks that command functions share.
#pragma once

#include "base/command_buffer.h"
#include "oslib/one_of.h"

#include <cstdint>
#include <type_traits>

class CDevice;
struct SensorInfoRecord;

// For answers that the application may do without.
template <class T>
void Store(T* target, std::type_identity_t<T> value)
{
    if (target)
        *target = value;
}

// For words whose size was never looked at: programs may have left it out (0), or told more.
inline uint32_t* WordIn(const CommandBuffer& parameter)
{
    const bool fits = parameter.size == 0 || parameter.size >= sizeof(uint32_t);
    return fits ? static_cast<uint32_t*>(parameter.data) : nullptr;
}

// For settings that are on (1) or off (0): other numbers would be told back and do nothing.
inline uint32_t OnOrOff(uint32_t on)
{
    Require(on <= 1);
    return on;
}

SensorInfoRecord SensorInfo(CDevice& device); // throws what the sensor refuses
void RequireSingleArea(CDevice& device);      // throws kNotSupported while an image is made of several areas

// Whether the camera has a capability and the feature that belongs to it is on, VY_DEVICE_FEATURE_GET_...
bool IsFeatureOn(CDevice& device, uint32_t capability, uint32_t getFeature);
bool IsMultiExposureOn(CDevice& device); // several exposures for each trigger
