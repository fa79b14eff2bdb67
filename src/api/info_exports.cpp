// What a camera tells of itself: identity, revisions, load and states.
#include "api/command.h"
#include "api/frame.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/functions/functions.h"
#include "device/sensor/sensor_base.h"
#include "device/standby.h"
#include "pictures/image_memory.h"
#include "platform/desktop.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <cstring>
#include <tuple>

namespace {

constexpr uint32_t kCcdSensor = 0x2000; // in the first word of the board information
constexpr uint32_t kUsb2Controller = 0x0C0320;
constexpr uint32_t kShortestDriverTimeout = 40, kLongestDriverTimeout = 0x80000000;

int32_t ColorModeOfDepth(int bitsPerPixel, int32_t other)
{
    switch (bitsPerPixel) {
    case 32:
        return VY_SET_CM_RGB32;
    case 24:
        return VY_SET_CM_RGB24;
    case 16:
        return VY_SET_CM_RGB16;
    case 15:
        return VY_SET_CM_RGB15;
    case 8:
        return VY_SET_CM_Y8;
    default:
        return other;
    }
}

int SetDriverTimeout(CDevice& device, uint32_t ms)
{
    if (ms < kShortestDriverTimeout || ms > kLongestDriverTimeout)
        return kInvalidParameter;
    Check(device.driver.DeviceIoRequest(request::DriverTimeout, &ms, sizeof ms));
    return device.link.UpdateCaptureTimeout(0);
}

// One at a time: on the network, missed triggers count anew after each reading.
Answer Triggers(CDevice& device)
{
    uint32_t count = 0;
    const int code = device.functions.GetEventCounters(&count, nullptr);
    return Value(code == kSuccess ? static_cast<int32_t>(count) : code);
}

Answer MissedTriggers(CDevice& device)
{
    uint32_t count = 0;
    const int code = device.functions.GetEventCounters(nullptr, &count);
    return Value(code == kSuccess ? static_cast<int32_t>(count) : -1);
}

// Numbers without a name are questions of old programs, most of which have one answer for all cameras.
Answer QueryStatus(CDevice& device, int32_t info, const ActiveImageState& image)
{
    switch (info) {
    case VY_STATUS_TRIGGERS:
        return Triggers(device);
    case 1:
    case 11:
        return Value(static_cast<int32_t>(image.reserved28));
    case VY_STATUS_IMAGES:
        return Value(static_cast<int32_t>(image.received));
    case 3:
        return Value(32);
    case VY_STATUS_SEQUENCE:
        return Value(static_cast<int32_t>(device.sequence.GetLength()));
    case 5:
        return Value(1);
    case 7:
        return Value(0);
    case VY_STATUS_TIMEOUT: {
        uint32_t ms = 0;
        const int result = device.functions.ReadBoardStatus(&ms);
        return Value(result == kSuccess ? static_cast<int32_t>(ms) : kInvalidParameter);
    }
    case VY_STATUS_MISSED_TRIGGERS:
        return MissedTriggers(device);
    case VY_STATUS_LAST_ERROR:
        return Value(TranslateReturnCode(image.lastResult));
    case VY_STATUS_PARAMETER_SET_1:
        return Value(device.functions.HasEepromBlock(ParameterBlock::ParameterSet1));
    case VY_STATUS_PARAMETER_SET_2:
        return Value(device.functions.HasEepromBlock(ParameterBlock::ParameterSet2));
    case VY_STATUS_STANDBY:
        return Value(static_cast<int32_t>(device.link.GetStandbyState()));
    case VY_STATUS_STANDBY_CAPS: {
        uint32_t modes = 0;
        return Value(device.sensor.GetStandbyModes(&modes) == kSuccess);
    }
    case VY_STATUS_EXTENDED_BLOCK:
        return Value(device.functions.HasEepromBlock(ParameterBlock::ParameterExtension));
    default:
        return Value(VY_ERROR_PARAMETER);
    }
}

int SwitchStandby(CDevice& device, bool on)
{
    if (on && device.link.GetStandbyState() != 0)
        return kSuccess;
    uint32_t modes = 0;
    Check(device.sensor.GetStandbyModes(&modes)); // else images and trigger would end for nothing
    const int code = StopLiveAndForwardSwitch(&device, on);
    // Half asleep it would give no images, and nobody would wake it up. A lost request gets another try.
    if (code != kSuccess && on && device.sensor.PrepareCapture(0) != kSuccess)
        std::ignore = device.sensor.PrepareCapture(0); // the first failure counts
    return code;
}

int SetStatus(CDevice& device, int32_t info, uint32_t value, const ActiveImageState& image)
{
    switch (info) {
    case VY_STATUS_TRIGGERS:
        return device.functions.ResetEventCounters();
    case 7:
        return kSuccess;
    case VY_STATUS_TIMEOUT:
        return SetDriverTimeout(device, value);
    case VY_STATUS_LAST_ERROR:
        return image.lastResult;
    case VY_STATUS_STANDBY:
    case VY_STATUS_STANDBY_CAPS:
        return SwitchStandby(device, value == 1);
    case VY_STATUS_MISSED_TRIGGERS:
    case VY_STATUS_PARAMETER_SET_1:
    case VY_STATUS_PARAMETER_SET_2:
    case VY_STATUS_EXTENDED_BLOCK:
        return kFailure;
    default:
        return kInvalidParameter;
    }
}

}

int32_t vy_GetBoardInfo(uint32_t camera, VY_BOARD_INFO* info)
{
    return Call("vy_GetBoardInfo", camera, [&](CDevice& device) -> Answer {
        if (!info)
            return kSuccess;
        std::ignore = device.RefreshEepromImage(); // the record that was read at the opening still holds
        device.CopyBoardInfo(reinterpret_cast<BoardEepromRecord*>(info));
        return kSuccess;
    });
}

int32_t vy_GetCameraInfo(uint32_t camera, VY_BOARD_INFO* info)
{
    return Call("vy_GetCameraInfo", camera, [&](CDevice& device) -> Answer {
        if (info)
            device.CopyBoardInfo(reinterpret_cast<BoardEepromRecord*>(info));
        return kSuccess;
    });
}

int32_t vy_GetBoardType(uint32_t camera)
{
    return Call("vy_GetBoardType", camera, [](CDevice& device) { return Value(device.link.board.type); });
}

int32_t vy_GetCameraType(uint32_t camera)
{
    return vy_GetBoardType(camera);
}

int32_t vy_GetColorDepth(uint32_t camera, int32_t* bits, int32_t* mode)
{
    return Call("vy_GetColorDepth", camera, [&](CDevice&) -> Answer {
        const int depth = platform::Desktop::Get()->BitsPerPixel();
        if (depth == 0)
            return kInvalidParameter;
        Store(bits, depth);
        if (mode)
            *mode = ColorModeOfDepth(depth, *mode);
        return kSuccess;
    });
}

int32_t vy_IsCCDSensor(uint32_t camera, uint8_t* ccd)
{
    return Call("vy_IsCCDSensor", camera, [&](CDevice& device) -> Answer {
        if (!ccd)
            return kInvalidParameter;
        uint32_t flags = 0;
        std::memcpy(&flags, &device.link.board.information, sizeof flags);
        *ccd = (flags & kCcdSensor) != 0;
        return kSuccess;
    });
}

int32_t vy_GetDeviceID(uint32_t camera, int32_t* id)
{
    return Call("vy_GetDeviceID", camera, [&](CDevice& device) -> Answer {
        if (!id)
            return kInvalidParameter;
        *id = static_cast<int32_t>(device.GetDeviceId());
        return kSuccess;
    });
}

int32_t vy_GetRevisionInfo(uint32_t camera, VY_REVISION_INFO* info)
{
    return Call("vy_GetRevisionInfo", camera, [&](CDevice& device) -> Answer {
        if (!info)
            return kInvalidParameter;
        return device.functions.GetRevisionInfo(info, true, device.GetDeviceId());
    });
}

int32_t vy_GetBusSpeed(uint32_t camera)
{
    const platform::Uncancelled thisCall;
    if (camera == 0)
        return platform::HasPciClass(kUsb2Controller) ? 0 : -1;
    return Call("vy_GetBusSpeed", camera,
                [](CDevice& device) { return Value(static_cast<int32_t>(device.busSpeed)); });
}

int32_t vy_GetUsedBandwidth(uint32_t camera)
{
    return Call("vy_GetUsedBandwidth", camera, [](CDevice& device) {
        return Value(static_cast<int32_t>(device.functions.GetUsedBandwidth()));
    });
}

int32_t vy_BoardStatus(uint32_t camera, int32_t info, uint32_t value)
{
    return Call("vy_BoardStatus", camera, [&](CDevice& device) -> Answer {
        ActiveImageState image;
        Check(device.capture.GetActiveImageState(image));
        return value == VY_GET_STATUS ? QueryStatus(device, info, image)
                                      : SetStatus(device, info, value, image);
    });
}

int32_t vy_CameraStatus(uint32_t camera, int32_t info, uint32_t value)
{
    return vy_BoardStatus(camera, info, value);
}
