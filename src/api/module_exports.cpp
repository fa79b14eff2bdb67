// Functions of camera modules with an image processor of their own, ready-made image formats and the
// sequencer.
#include "api/command.h"
#include "api/frame.h"
#include "device/device.h"
#include "device/device_support.h"
#include "device/sensor/sensor_base.h"
#include "device/sequencer/control.h"

#include <vyra/vyra.h>

namespace {

using SensorCommand = int (CSensorBase::*)(uint32_t command, void* buffer, uint32_t size);

// Runs one member function of the device's sensor inside Call, so the exports below differ only in
// the name and the member that they pass. Command, buffer and size go on unchecked; judging them
// is up to the sensor.
int32_t CallSensor(const char* name, uint32_t camera, SensorCommand function, uint32_t command,
                   void* parameter, uint32_t size)
{
    return Call(name, camera, [&](CDevice& device) -> Answer {
        return (device.sensor.*function)(command, parameter, size);
    });
}

}

int32_t vy_Focus(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    const int32_t result = CallSensor("vy_Focus", camera, &CSensorBase::Focus, command, parameter, size);
    // The wait comes after Call has returned, outside the work on the device, and only when the
    // new function was accepted.
    if (command == VY_FOCUS_SET_CALLBACK && result == VY_OK)
        AwaitCallback(camera); // the former function
    return result;
}

// From here to vy_FaceDetection the sensor's answer is the whole result, with no step afterwards
// as in vy_Focus.
int32_t vy_Zoom(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return CallSensor("vy_Zoom", camera, &CSensorBase::Zoom, command, parameter, size);
}

int32_t vy_Sharpness(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return CallSensor("vy_Sharpness", camera, &CSensorBase::Sharpness, command, parameter, size);
}

int32_t vy_Saturation(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return CallSensor("vy_Saturation", camera, &CSensorBase::Saturation, command, parameter, size);
}

int32_t vy_ScenePreset(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return CallSensor("vy_ScenePreset", camera, &CSensorBase::ScenePreset, command, parameter, size);
}

int32_t vy_ImageStabilization(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return CallSensor("vy_ImageStabilization", camera, &CSensorBase::ImageStabilization, command, parameter,
                      size);
}

int32_t vy_FaceDetection(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return CallSensor("vy_FaceDetection", camera, &CSensorBase::FaceDetection, command, parameter, size);
}

// Queries go to the sensor like the other commands. Setting a format concerns more than the
// sensor, so it takes its own way through the device.
int32_t vy_ImageFormat(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    if (command != VY_IMAGE_FORMAT_SET)
        return CallSensor("vy_ImageFormat", camera, &CSensorBase::ImageFormat, command, parameter, size);
    return Call("vy_ImageFormat", camera, [&](CDevice& device) -> Answer {
        // The format is read and the single area required before live is paused, so a call that
        // fails on either does not interrupt the images.
        const auto format = CommandBuffer{parameter, size}.In<uint32_t>();
        RequireSingleArea(device);
        return WhilePaused(device, [&] { return ApplyImageFormat(camera, device, format); });
    });
}

int32_t vy_Sequencer(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    // The command goes to the sequencer with the whole device, not through CallSensor, which
    // reaches members of the sensor only.
    return Call("vy_Sequencer", camera, [&](CDevice& device) -> Answer {
        return sequencer::SequencerCommand(device, command, parameter, size);
    });
}
