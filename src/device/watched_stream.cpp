/*
 * Compares the size and pixel type that the sensor object reports with those the link is set up
 * for, and rebuilds the link's geometry, colour mode and image area when they differ. FollowStream
 * does this work; the variant for a capture then sets the colour mode once more, and the idle one
 * holds back while images run. For cameras that aren't multicast, these three change nothing.
 */
#include "device/watched_stream.h"

#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "devicedriver/multicast/manager.h"
#include "img/pixel_types.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <array>
#include <tuple>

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
        if (!isOldType) {
            // The mode chosen before the first change is remembered and tried first at later ones.
            // If RGB8 had to give way to RGB10, a stream that allows 8 bits again brings RGB8
            // back.
            const uint32_t chosen = device.displacedColorMode.value_or(link.colorMode);
            ChooseColorModeOfStream(link, chosen);
            device.displacedColorMode = chosen;
        }
        device.capture.MarkSequenceChanged();
        device.sensor.geometry.maxWidth = info.width;
        device.sensor.geometry.maxHeight = info.height;
        device.sensor.SetImageAoiScaled(0, 0, info.width, info.height);
        // The last two numbers are the last column and row, not sizes: a width of 1280 gives 0 to
        // 1279.
        Check(device.sensor.ApplyAoi({0, 0, info.width - 1, info.height - 1}, 0));
    });
}

int FollowStreamForCapture(CDevice& device)
{
    const int code = FollowStream(device);
    if (code != kSuccess || !device.link.board.IsMulticast())
        return code;
    // Set again even if nothing has changed, so that a mode that isn't possible ends the start
    // here with its code.
    return device.link.SetColorMode(device.link.colorMode);
}

void FollowStreamWhileIdle(CDevice& device)
{
    uint32_t running = 0;
    if (!device.link.board.IsMulticast() || !device.link.IsCapturing(&running) || running)
        return;
    if (!device.link.turns.IsCaptureThread()) // else the application's function still reads an image
        std::ignore = FollowStream(device);
}

uint16_t ShownSensorId(CDevice& device)
{
    const uint16_t own = device.GetSensorId();
    if (!device.link.board.IsMulticast())
        return own;
    const multicast::DevicePtr camera =
        multicast::GetPassiveMulticastManager().FindDeviceByIndex(device.driver.GetDeviceIndex());
    const auto info = camera ? camera->state.GetDeviceInfo() : std::nullopt;
    return info ? info->sensorId : own;
}

void ChooseColorModeOfStream(CDrvQueueMgr& link, uint32_t wanted)
{
    using Depths = std::array<uint32_t, 3>; // the same image with 8, 10 and 12 bits
    constexpr Depths colours{VY_CM_BGR8_PACKED, VY_CM_BGR10_UNPACKED, VY_CM_BGR12_UNPACKED};
    constexpr Depths kinds[]{{VY_CM_SENSOR_RAW8, VY_CM_SENSOR_RAW10, VY_CM_SENSOR_RAW12},
                             {VY_CM_MONO8, VY_CM_MONO10, VY_CM_MONO12},
                             {VY_CM_RGB8_PACKED, VY_CM_RGB10_UNPACKED, VY_CM_RGB12_UNPACKED}};
    if (link.SetColorMode(wanted) == kSuccess)
        return;
    const auto isWanted = [&](const Depths& kind) { return std::ranges::count(kind, wanted) > 0; };
    const auto kind = std::ranges::find_if(kinds, isWanted);
    // Goes from 8 bits upwards and stops at the first mode the link accepts. A refused MONO12
    // leads to MONO8, then MONO10. BGR modes are in none of the kinds and so take the colours. If
    // nothing is accepted, no error is reported.
    std::ignore = std::ranges::any_of(kind == std::end(kinds) ? colours : *kind,
                                      [&](uint32_t mode) { return link.SetColorMode(mode) == kSuccess; });
}
