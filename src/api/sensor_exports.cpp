// What a sensor tells of itself, and what only some sensors have: HDR, test images, a scaler.
#include "api/command.h"
#include "api/frame.h"
#include "device/device.h"
#include "device/device_support.h"
#include "device/sensor/sensor_base.h"
#include "device/sensor/test_image.h"

#include <vyra/vyra.h>

namespace {

// A record of the size that the caller names.
void CheckRecord(const void* record, uint32_t size, size_t wanted)
{
    // CommandBuffer takes a pointer to non-const data, so the cast lets read-only records share
    // this check; nothing is written through it here. A refusal for a missing record uses
    // kNullPointer.
    CommandBuffer{const_cast<void*>(record), size, kNullPointer}.Check(wanted);
}

}

int32_t vy_GetSensorInfo(uint32_t camera, VY_SENSOR_INFO* info)
{
    return Call("vy_GetSensorInfo", camera, [&](CDevice& device) -> Answer {
        Require(info);
        // The record is completed in a local copy and reaches the caller only at the end, so an
        // error on the way leaves the caller's structure untouched.
        SensorInfoRecord record = SensorInfo(device);
        record.sensorId = device.GetSensorId();
        // Comes after the sensor id is set, so the function that adjusts the name sees the
        // complete record.
        FixupSensorInfoName(device, record);
        // The bytes are copied as they are, so both structures need the same layout. This catches
        // a difference in size but not swapped fields of equal size.
        static_assert(sizeof record == sizeof *info);
        std::memcpy(info, &record, sizeof record);
        return kSuccess;
    });
}

int32_t vy_EnableHdr(uint32_t camera, uint32_t on)
{
    return Call("vy_EnableHdr", camera,
                [&](CDevice& device) -> Answer { return device.sensor.EnableHdr(OnOrOff(on)); });
}

int32_t vy_GetHdrMode(uint32_t camera, uint32_t* mode)
{
    return Call("vy_GetHdrMode", camera, [&](CDevice& device) -> Answer {
        // The target is cleared after this check, so a sensor that fails without writing leaves 0
        // and not a random value.
        Require(mode);
        *mode = 0;
        return device.sensor->GetHdrMode(mode);
    });
}

int32_t vy_GetHdrKneepoints(uint32_t camera, VY_KNEEPOINTS* points, uint32_t size)
{
    return Call("vy_GetHdrKneepoints", camera, [&](CDevice& device) -> Answer {
        // The size must be checked before the next line, which already overwrites the whole
        // structure; a smaller buffer would be overrun.
        CheckRecord(points, size, sizeof *points);
        *points = {};
        return device.sensor->GetHdrKneepoints(points);
    });
}

int32_t vy_GetHdrKneepointInfo(uint32_t camera, VY_KNEEPOINT_INFO* info, uint32_t size)
{
    return Call("vy_GetHdrKneepointInfo", camera, [&](CDevice& device) -> Answer {
        CheckRecord(info, size, sizeof *info);
        *info = {};
        return device.sensor->GetHdrKneepointInfo(info);
    });
}

int32_t vy_SetHdrKneepoints(uint32_t camera, const VY_KNEEPOINTS* points, uint32_t size)
{
    return Call("vy_SetHdrKneepoints", camera, [&](CDevice& device) -> Answer {
        // Checked before the record is dereferenced below, which would otherwise read past a short
        // buffer or through a null pointer.
        CheckRecord(points, size, sizeof *points);
        return device.sensor.SetHdrKneepoints(*points);
    });
}

int32_t vy_GetSupportedTestImages(uint32_t camera, uint32_t* mask)
{
    return Call("vy_GetSupportedTestImages", camera, [&](CDevice& device) -> Answer {
        Require(mask);
        *mask = 0;
        return device.sensor.GetSupportedTestImages(mask);
    });
}

int32_t vy_GetTestImageValueRange(uint32_t camera, uint32_t image, uint32_t* minimum, uint32_t* maximum)
{
    return Call("vy_GetTestImageValueRange", camera, [&](CDevice& device) -> Answer {
        Require(minimum && maximum);
        return device.sensor.GetTestImageValueRange(image, minimum, maximum);
    });
}

int32_t vy_SetSensorTestImage(uint32_t camera, uint32_t image, int32_t value)
{
    return Call("vy_SetSensorTestImage", camera, [&](CDevice& device) -> Answer {
        // The image is switched inside WhilePaused, and the code of ShowTestImage is what the
        // lambda hands back.
        return WhilePaused(device, [&] { return ShowTestImage(device, image, value); });
    });
}

int32_t vy_SetTestImage(uint32_t camera, int32_t value)
{
    return Call("vy_SetTestImage", camera, [&](CDevice&) -> Answer {
        // The camera isn't touched: the value is logged and the answer is kNoMemoryBoard for each
        // value.
        LogNumbers({value});
        return kNoMemoryBoard;
    });
}

int32_t vy_GetSensorScalerInfo(uint32_t camera, VY_SENSOR_SCALER* scaler, uint32_t size)
{
    return Call("vy_GetSensorScalerInfo", camera, [&](CDevice& device) -> Answer {
        CommandBuffer{scaler, size}.Check(sizeof *scaler);
        return device.sensor.GetSensorScalerInfo(scaler, size);
    });
}

int32_t vy_SetSensorScaler(uint32_t camera, uint32_t mode, double factor)
{
    return Call("vy_SetSensorScaler", camera, [&](CDevice& device) -> Answer {
        // Tested before the pause, so a refused call doesn't interrupt a running capture.
        RequireSingleArea(device);
        return WhilePaused(device, [&] {
            const int code = device.sensor.SetSensorScaler(mode, factor);
            // The scaler changes the size of the images, so the rest of the device has to follow
            // before capture goes on; both steps therefore share one pause. If the scaler refuses,
            // the size is left alone and its code is returned.
            return code == kSuccess ? FollowImageSize(device) : code;
        });
    });
}
