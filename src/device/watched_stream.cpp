#include "device/watched_stream.h"

#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "img/pixel_types.h"

int FollowStream(CDevice& device)
{
    CDrvQueueMgr& link = device.link;
    if (!link.board.IsMulticast())
        return kSuccess;
    return Guarded([&] {
        SensorInfoRecord info;
        uint64_t pixelType = 0;
        uint32_t width = 0, height = 0;
        Check(device.sensor.GetSensorInfo(&info));
        Check(device.sensor.GetPixelTypes(&pixelType));
        link.GetCaptureSize(&width, &height, false, false); // stay 0 when the last attempt has failed
        const bool isOldType = pixelType == PixelTypeOfIndex(link.GetPixelTypeIndex());
        if (isOldType && width == info.width && height == info.height)
            return;

        if (link.IsRunningOrThrow())
            Check(link.StopLive(VY_STOP_NOW));
        link.SetFormatMask(pixelType);
        Check(link.InitSensorGeometry(info, 0, 0, isOldType, link.LookupEntries()));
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
    if (code != kSuccess || !device.link.board.IsMulticast())
        return code;
    return device.link.SetColorMode(device.link.colorMode);
}
