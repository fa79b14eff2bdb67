// vy_DeviceFeature: abilities of single camera families. Most commands are the sensor's own.
#include "api/command.h"
#include "api/frame.h"
#include "camera/sensor_base.h"
#include "device/device.h"
#include "device/memory/configurator.h"

#include <vyra/vyra.h>

namespace {

constexpr uint32_t kExtendedBoard = 0x2000000,
                   kSpecialCapture = 0x10000; // in the answer to VY_DEVICE_FEATURE_CAPS
constexpr uint32_t kSpecialCaptureCapability = 0x40000;
constexpr uint32_t kCommand97 = 97;

bool IsImageMemoryCommand(uint32_t command)
{
    return (command >= 90 && command <= 92) || command == VY_DEVICE_FEATURE_MEMORY_SWITCH_CAPS;
}

// What the board adds to the sensor's abilities.
uint32_t BoardCapabilities(const CDrvQueueMgr& queue)
{
    const bool isExtended =
        queue.IsBoardFamily60() || queue.GetBoardType() == 0x8B || queue.GetBoardType() == 0x8C;
    return (isExtended ? kExtendedBoard : 0) |
           (queue.HasCapabilities(kSpecialCaptureCapability) ? kSpecialCapture : 0);
}

int32_t OrOut(const Parameter& parameter, int32_t result, uint32_t bits)
{
    const uint32_t value = parameter.In<uint32_t>() | bits;
    std::memcpy(parameter.data, &value, sizeof value);
    return result;
}

int32_t Command(CDevice& device, uint32_t command, const Parameter& parameter)
{
    if (IsImageMemoryCommand(command)) {
        ImageMemoryCommand(*MakeImageMemoryConfigurator(device), command, parameter.data, parameter.size);
        return kSuccess;
    }
    const int result = device.DeviceFeatureCommand(command, parameter.data, parameter.size);
    if (command == VY_DEVICE_FEATURE_CAPS)
        return OrOut(parameter, result, BoardCapabilities(device.queue));
    if (command == kCommand97 && device.queue.IsBoardFamily60())
        return OrOut(parameter, kSuccess, 1);
    return result;
}

}

int32_t vy_DeviceFeature(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    if (camera & VY_BY_DEVICE)
        return TranslateReturnCode(DeviceFeatureImageMemoryConfig(camera, command, parameter, size));
    return Call("vy_DeviceFeature", camera, [&](CDevice& device) -> Answer {
        PausedLive paused(&device);
        if (command == VY_DEVICE_FEATURE_SET_WIDE_CLOCK)
            paused.Stop();
        const int32_t result = Command(device, command, {parameter, size});
        const int32_t restarted = paused.Resume();
        return result != kSuccess ? result : restarted;
    });
}
