#include "device/watched_stream.h"

#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "img/pixel_types.h"

int FollowStream(CDevice& device)
{
    CDrvQueueMgr& queue = device.queue;
    if (!queue.board.IsMulticast())
        return kSuccess;
    return Guarded([&] {
        SensorInfoRecord info;
        uint64_t pixelType = 0;
        uint32_t width = 0, height = 0;
        Check(device.sensor.GetSensorInfo(&info));
        Check(device.sensor.GetPixelTypes(&pixelType));
        queue.GetCaptureSize(&width, &height, false, false); // stay 0 when the last attempt has failed
        const bool isOldType = pixelType == PixelTypeOfIndex(queue.GetPixelTypeIndex());
        if (isOldType && width == info.width && height == info.height)
            return;

        if (queue.IsRunningOrThrow())
            Check(queue.StopLive(VY_STOP_NOW));
        queue.SetFormatMask(pixelType);
        Check(queue.InitSensorGeometry(info, 0, 0, isOldType, queue.LookupEntries()));
        device.capture.MarkSequenceChanged();
        device.sensor.geometry.maxWidth = info.width;
        device.sensor.geometry.maxHeight = info.height;
        device.sensor.SetImageAoiScaled(0, 0, info.width, info.height);
        Check(device.sensor.ApplyAoi({0, 0, info.width - 1, info.height - 1}, 0));
    });
}

int FollowStreamForCapture(CDevice& device)
{
    const int code = FollowStream(device);
    if (code != kSuccess || !device.queue.board.IsMulticast())
        return code;
    return device.queue.SetColorMode(device.queue.colorMode);
}
