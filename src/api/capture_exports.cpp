// Starting, stopping and watching the capture of images.
#include "api/command.h"
#include "api/frame.h"
#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/memory/camera_memory.h"
#include "device/sensor/sensor_base.h"

#include <vyra/vyra.h>

#include <initializer_list>

namespace {

void WakeUp(CDevice& device)
{
    if (device.removed)
        throw VYIErrorException(kCameraRemoved);
    Check(device.LeaveStandby());
    Check(device.Recover());
}

// Several exposures for each trigger, and the sequencer, need certain triggers.
void CheckTrigger(CDevice& device, std::initializer_list<int> modesForMultiExposure)
{
    constexpr uint32_t software = VY_TRIGGER_ALLOW_LIVE | VY_TRIGGER_SOFTWARE,
                       falling = VY_TRIGGER_ALLOW_LIVE | VY_TRIGGER_FALLING,
                       rising = VY_TRIGGER_ALLOW_LIVE | VY_TRIGGER_RISING;
    if (IsMultiExposureOn(device) && !IsOneOf(device.capture.GetTriggerMode(), modesForMultiExposure))
        throw VYIErrorException(kNotSupported);
    if (IsSequencerActive(device) && !IsOneOf(device.capture.GetTriggerMode(), {software, falling, rising}))
        throw VYIErrorException(kNotSupported);
}

}

int32_t vy_FreezeVideo(uint32_t camera, int32_t wait)
{
    return Call("vy_FreezeVideo", camera, [&](CDevice& device) -> Answer {
        LogNumbers({wait});
        WakeUp(device);
        const bool isSlow = device.sensor.Traits().startsSlowly;
        if (isSlow && wait == 0)
            return kNotSupported;
        if (isSlow && wait >= 2 && wait < 200)
            return kInvalidParameter;
        if (device.capture.GetCameraMemoryMode() == VY_TRANSFER_ON_REQUEST)
            return kNotSupported;
        CheckTrigger(device, {VY_TRIGGER_ALLOW_LIVE | VY_TRIGGER_SOFTWARE, VY_TRIGGER_ALLOW_LIVE});

        const bool takesStills = device.sensor.settings.triggerMode != 0; // else the next image will do
        int code = takesStills ? device.sensor->FreezeBegin() : kSuccess;
        if (code == kSuccess && device.busSpeed == VY_BUS_USB_1 && !device.allowNonHighSpeed)
            code = kNotHighSpeed;
        else if (code == kSuccess)
            code = device.capture.FreezeVideo(wait);
        const int endCode = takesStills ? device.sensor->FreezeEnd() : kSuccess;
        return code != kSuccess ? code : endCode;
    });
}

int32_t vy_CaptureVideo(uint32_t camera, int32_t wait)
{
    return Call("vy_CaptureVideo", camera, [&](CDevice& device) -> Answer {
        LogNumbers({wait});
        if (wait == VY_GET_LIVE) {
            uint32_t live = 0;
            device.link.IsLiveEndless(&live);
            return Value(live != 0);
        }
        WakeUp(device);
        CheckTrigger(device,
                     {VY_TRIGGER_ALLOW_LIVE | VY_TRIGGER_SOFTWARE, VY_TRIGGER_ALLOW_LIVE | VY_TRIGGER_FALLING,
                      VY_TRIGGER_ALLOW_LIVE | VY_TRIGGER_RISING});
        if (device.capture.GetCameraMemoryMode() == VY_TRANSFER_ON_REQUEST &&
            !IsOneOf(device.capture.GetTriggerMode(),
                     {VY_TRIGGER_ALLOW_LIVE | VY_TRIGGER_FALLING, VY_TRIGGER_ALLOW_LIVE | VY_TRIGGER_RISING,
                      VY_TRIGGER_FREERUN_FALLING, VY_TRIGGER_FREERUN_RISING}))
            return kNotSupported;
        uint32_t triggered = 0;
        if (!device.link.IsTriggerActive(&triggered))
            return kFailure;
        if (triggered && !device.sensor.IsStreamingSensor())
            return kNotWithTrigger;
        return device.capture.CaptureVideo(wait, true);
    });
}

int32_t vy_StopLiveVideo(uint32_t camera, int32_t wait)
{
    const platform::Uncancelled thisCall;
    std::shared_ptr<CDevice> stopped;
    const int32_t result = Call("vy_StopLiveVideo", camera, [&](CDevice& device) -> Answer {
        LogNumbers({wait});
        if (device.removed)
            return kCameraRemoved;
        if (!IsOneOf(wait, {VY_DONT_WAIT, VY_WAIT, VY_STOP_NOW}))
            return kInvalidParameter;
        const int code = device.link.StopLive(VY_DONT_WAIT);
        device.sensor.StopLiveVideo();
        if (auto memory = device.capture.GetCameraMemory())
            memory->Reset();
        if (wait == VY_WAIT && code == kSuccess)
            stopped = GetLibrary().GetDevice(camera);
        return code;
    });
    if (stopped) // without the camera's lock: the application's function for the last image may need it
        stopped->link.turns.AwaitArrived();
    return result;
}

int32_t vy_IsVideoFinish(uint32_t camera, int32_t* answer)
{
    return Call("vy_IsVideoFinish", camera, [&](CDevice& device) -> Answer {
        if (!answer)
            return kInvalidParameter;
        *answer = *answer == VY_FINISH_ARRIVED ? device.capture.IsVideoFinishEvent()
                                               : device.capture.IsVideoFinish(*answer == VY_FINISH_FAILED);
        return kSuccess;
    });
}

int32_t vy_HasVideoStarted(uint32_t camera, int32_t* answer)
{
    return Call("vy_HasVideoStarted", camera, [&](CDevice& device) -> Answer {
        if (!answer)
            return kFailure;
        uint32_t live = 0;
        device.link.IsCapturing(&live);
        *answer = live != 0;
        return kSuccess;
    });
}

int32_t vy_SetCaptureMode(uint32_t camera, int32_t mode)
{
    return Call("vy_SetCaptureMode", camera, [&](CDevice&) -> Answer {
        constexpr int32_t kOnlyMode = 4;
        if (mode == VY_GET_CAPTURE_MODE)
            return Value(kOnlyMode);
        return mode == kOnlyMode ? kSuccess : kInvalidParameter;
    });
}

int32_t vy_GetTimeout(uint32_t camera, uint32_t type, uint32_t* timeout)
{
    return Call("vy_GetTimeout", camera, [&](CDevice& device) -> Answer {
        if (!timeout)
            return kInvalidParameter;
        if (type != 0)
            return kNotSupported;
        uint32_t ms = 0;
        const int code = device.link.GetUserTimeout(&ms);
        if (code == kSuccess)
            *timeout = ms / 10;
        return code;
    });
}

int32_t vy_SetTimeout(uint32_t camera, uint32_t type, uint32_t timeout)
{
    return Call("vy_SetTimeout", camera, [&](CDevice& device) -> Answer {
        if (type != 0)
            return kNotSupported;
        return device.link.SetUserTimeout(timeout >= UINT32_MAX / 10 ? UINT32_MAX : timeout * 10);
    });
}

int32_t vy_Transfer(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_Transfer", camera, [&](CDevice& device) -> Answer {
        if (command < VY_TRANSFER_SET_MODE || command > VY_TRANSFER_MODES)
            return device.link.Transfer(command, parameter, size);
        CaptureTransferModeCommand(device, command, parameter, size);
        return kSuccess;
    });
}

int32_t vy_PrepareStealVideo(uint32_t camera, int32_t mode)
{
    return Call("vy_PrepareStealVideo", camera, [&](CDevice& device) -> Answer {
        if (mode & (VY_STEAL_AND_SHOW | VY_STEAL_ONLY))
            device.capture.SetStealMode(!(mode & VY_STEAL_ONLY));
        return kSuccess;
    });
}

int32_t vy_StealVideo(uint32_t camera, int32_t wait)
{
    return Call("vy_StealVideo", camera, [&](CDevice& device) -> Answer { return device.StealVideo(wait); });
}

int32_t vy_GetVsyncCount(uint32_t camera, int32_t* images, int32_t* again)
{
    return Call("vy_GetVsyncCount", camera, [&](CDevice& device) -> Answer {
        ActiveImageState state;
        if (int code = device.capture.GetActiveImageState(state))
            return code;
        Store(images, int32_t(state.received));
        Store(again, int32_t(state.received));
        return kSuccess;
    });
}
