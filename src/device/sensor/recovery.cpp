#include "device/sensor/recovery.h"

#include "device/board.h"
#include "device/device.h"
#include "device/sensor/kept_settings.h"
#include "link/control.h"

#include <cstdint>
#include <mutex>

void RecoverLater(CDevice& device)
{
    CapEng::CaptureControl* const control = device.queue.Control();
    const bool isNeverHalfWay = device.queue.board.IsZent(); // its features are set one by one
    if (!control || !control->IsOpen() || isNeverHalfWay)
        return;
    control->SetSensorUnsure(true);
    Rect area;
    if (device.queue.GetSensorGeometry(&area) == kSuccess && area.isZero()) // half of one was written
        device.queue.SetCaptureAoiSize(device.sensor.geometry.image);       // by the next image it is whole
    uint32_t live = 0;
    if (device.queue.IsLiveEndless(&live) && live)
        control->StartLiveLater();
}

int RecoverSensor(CDevice& device)
{
    CapEng::CaptureControl* const control = device.queue.Control();
    uint32_t running = 0;
    if (!control || !control->IsSensorUnsure() || (device.queue.IsCapturing(&running) && running))
        return kSuccess;
    const std::lock_guard settings(device.board.settingsLock);
    const int code = device.sensor.SensorBaseReinit(1, 0);
    if (code != kSuccess && !IsRefusal(code))
        return code;
    control->SetSensorUnsure(false); // what it refuses now it would refuse again
    return kSuccess;
}
