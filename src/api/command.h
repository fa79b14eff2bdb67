// The buffer of a command function, checked when a command takes it, and the checks that commands share.
#pragma once

#include "device/errors.h"
#include "oslib/one_of.h"

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

class CDevice;
struct SensorInfoRecord;

struct Parameter
{
    void* data;
    uint32_t size;
    int32_t codeForNull = kInvalidParameter;

    void Check(size_t wanted) const
    {
        if (size != wanted)
            throw VYIErrorException(kInvalidParameter);
        if (!data)
            throw VYIErrorException(codeForNull);
    }

    template <class T>
    T In() const
    {
        Check(sizeof(T));
        T value;
        std::memcpy(&value, data, sizeof value);
        return value;
    }

    // The query returns the value, or takes a T& and returns a code: then the buffer is written only after 0.
    template <class T>
    int32_t Out(auto query) const
    {
        Check(sizeof(T));
        T value{};
        int32_t code = kSuccess;
        if constexpr (requires { query(value); })
            code = query(value);
        else
            value = query();
        if (code == kSuccess)
            std::memcpy(data, &value, sizeof value);
        return code;
    }
};

inline void Require(bool condition, int32_t code = kInvalidParameter)
{
    if (!condition)
        throw VYIErrorException(code);
}

// For answers that the application may do without.
template <class T>
void Store(T* target, std::type_identity_t<T> value)
{
    if (target)
        *target = value;
}

void Awake(CDevice& device); // throws kStandby while the camera is in standby

SensorInfoRecord SensorInfo(CDevice& device); // throws what the sensor refuses
void RequireSingleArea(CDevice& device);      // throws kNotSupported while an image is made of several areas

// Whether the camera has a capability and the feature that belongs to it is on, VY_DEVICE_FEATURE_GET_...
bool IsFeatureOn(CDevice& device, uint32_t capability, uint32_t getFeature);
bool IsMultiExposureOn(CDevice& device); // several exposures for each trigger
