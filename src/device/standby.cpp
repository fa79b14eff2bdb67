#include "device/standby.h"

#include "base/errors.h"
#include "base/sensor_traits.h"
#include "device/board.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/kept_settings.h"

#include <tuple>

namespace {

// Else the sensor would wake up waiting for triggers that its driver knows nothing of.
int SwitchTriggerOff(CDevice& device)
{
    if (device.capture.SetExternalTrigger(VY_TRIGGER_OFF) != kSuccess)
        return kSuccess;
    return SwitchSensorTriggerOff(device.sensor);
}

// Nothing here and in the next keeps a camera from being closed or sent to sleep, which ends images in any
// case. Some sensors must run once more before they can be stopped for good.
void StopForGood(CDevice& device)
{
    const Board& board = device.link.board;
    if (TraitsOf(board.sensorId).compactBoardStopsTwice && board.HasIoExtension()) {
        std::ignore = device.link.StopLive(VY_STOP_NOW);
        std::ignore = device.capture.CaptureVideo(VY_DONT_WAIT, false);
    }
    std::ignore = device.link.StopLive(VY_STOP_NOW);
}

void StopMerging(CDevice& device)
{
    std::ignore = device.link.StopLive(VY_STOP_NOW);
    uint32_t off = 0;
    std::ignore = device.DeviceFeatureCommand(VY_DEVICE_FEATURE_SET_MERGE, &off, sizeof off);
    std::ignore = device.capture.CaptureVideo(VY_DONT_WAIT, false); // it, too, runs once more
}

}

void StopAndClose(CDevice& device, bool keepSensor)
{
    // The image in hand is still handled, but no automatic control shall wake the sensor for it.
    const std::lock_guard turn(device.controls.settingsLock);
    device.capture.LeaveImages();
    Guarded([&] {
        if (TraitsOf(device.link.board.sensorId).closesSeparated)
            StopMerging(device);
        StopForGood(device);
        std::ignore = device.capture.SetDisplayMode(VY_DISPLAY_BITMAP);
        device.capture.SetDisplayWindow(0);
        if (!device.removed && !keepSensor) {
            StopLiveAndForwardSwitch(&device, 1);
            std::ignore = device.sensor.PrepareCmosisExit();
        }
    });
    Guarded([&] { device.CloseDevice(0); });
}

int StopLiveAndForwardSwitch(CDevice* device, uint32_t standby)
{
    if (!device)
        return kFailure;
    int triggered = kSuccess;
    if (standby) {
        StopForGood(*device);
        if (SwitchTriggerOff(*device) != kSuccess)
            triggered = SwitchTriggerOff(*device);
    }
    if (int code = device->sensor.PrepareCapture(standby))
        return code;
    const int stopped = device->link.SetCaptureStopMode(standby);
    return triggered != kSuccess ? triggered : stopped;
}
