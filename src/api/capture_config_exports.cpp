// Memory for capture, counts of what went wrong, and the queue from which the application fetches images.
#include "api/command.h"
#include "api/frame.h"
#include "base/errors.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "pictures/image_memory.h"

#include <vyra/vyra.h>

#include <cstdlib>
#include <cstring>

namespace {

constexpr int32_t kNoImage = 3; // a failure took the image's place, or its checksum was wrong

int32_t Status(bool done)
{
    return done ? kSuccess : kFailure;
}

int32_t CameraStatus(CDevice& device, uint32_t& status)
{
    CameraMessage message{.number = 0xAA40, .data = {}};
    const int code = device.driver.ExchangeMessage(&message, 10, 10, 3);
    std::memcpy(&status, message.data + 4, sizeof status);
    return code;
}

int32_t FindMemory(CDevice& device, int32_t image, char** address)
{
    ImageMemoryDescriptor memory;
    const int code = device.memory.GetDescriptor(static_cast<uint32_t>(std::abs(image)), memory);
    *address = code == kSuccess ? reinterpret_cast<char*>(memory.address) : nullptr;
    return code;
}

}

int32_t vy_CaptureConfiguration(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_CaptureConfiguration", camera, [&](CDevice& device) -> Answer {
        Require(command >= VY_CAPTURE_CONFIGURATION_SET &&
                command <= VY_CAPTURE_CONFIGURATION_BLOCKS_DEFAULT);
        const CommandBuffer buffer{parameter, size, kNullPointer};
        CDrvQueueMgr& link = device.link;
        auto value = buffer.In<uint32_t>();
        switch (command) {
        case VY_CAPTURE_CONFIGURATION_SET:
            device.capture.imageLimit = value;
            return kSuccess;
        case VY_CAPTURE_CONFIGURATION_SET_MIB:
            link.SetImageMemoryTarget(value);
            return kSuccess;
        case VY_CAPTURE_CONFIGURATION_SET_BLOCKS:
            link.SetImageMemoryCount(value);
            return kSuccess;
        case VY_CAPTURE_CONFIGURATION_GET:
            value = device.capture.imageLimit;
            break;
        case VY_CAPTURE_CONFIGURATION_GET_MIB:
            value = link.GetImageMemoryTarget();
            break;
        case VY_CAPTURE_CONFIGURATION_MIB_DEFAULT:
            value = link.GetImageMemoryTargetDefault();
            break;
        case VY_CAPTURE_CONFIGURATION_GET_BLOCKS:
            value = link.GetImageMemoryCount();
            break;
        case VY_CAPTURE_CONFIGURATION_BLOCKS_DEFAULT:
            value = link.GetImageMemoryCountDefault();
            break;
        }
        std::memcpy(parameter, &value, sizeof value);
        return kSuccess;
    });
}

int32_t vy_CaptureStatus(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_CaptureStatus", camera, [&](CDevice& device) -> Answer {
        switch (command) {
        case VY_CAPTURE_STATUS_RESET:
            return Status(device.link.ResetCaptureStatus());
        case VY_CAPTURE_STATUS_GET:
            CommandBuffer{parameter, size}.Check(sizeof(VY_CAPTURE_STATUS));
            return Status(device.link.GetCaptureStatus(parameter, size));
        case VY_CAPTURE_STATUS_CAMERA:
            return CommandBuffer{parameter, size, kNullPointer}.Out<uint32_t>(
                [&](uint32_t& status) { return CameraStatus(device, status); });
        }
        return kInvalidParameter;
    });
}

int32_t vy_GetCaptureErrorInfo(uint32_t camera, VY_CAPTURE_STATUS* status, uint32_t size)
{
    return Call("vy_GetCaptureErrorInfo", camera, [&](CDevice& device) -> Answer {
        return Status(device.link.GetCaptureStatus(status, size));
    });
}

int32_t vy_ResetCaptureErrorInfo(uint32_t camera)
{
    return Call("vy_ResetCaptureErrorInfo", camera,
                [&](CDevice& device) -> Answer { return Status(device.link.ResetCaptureStatus()); });
}

// ---- the image queue

int32_t vy_InitImageQueue(uint32_t camera, int32_t mode)
{
    return Call("vy_InitImageQueue", camera, [&](CDevice& device) -> Answer {
        return mode == 0 ? device.capture.imageQueue.Init() : int{kInvalidParameter};
    });
}

int32_t vy_ExitImageQueue(uint32_t camera)
{
    return Call("vy_ExitImageQueue", camera,
                [&](CDevice& device) -> Answer { return device.capture.imageQueue.Exit(); });
}

int32_t vy_ImageQueue(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    if (command == VY_IMAGE_QUEUE_NEXT) {
        VY_NEXT_IMAGE next;
        if (!parameter || size != sizeof next)
            return TranslateReturnCode(kInvalidParameter);
        std::memcpy(&next, parameter, sizeof next);
        return vy_WaitForNextImage(camera, next.ms, next.memory, next.id);
    }
    return Call("vy_ImageQueue", camera, [&](CDevice& device) -> Answer {
        CImageQueue& queue = device.capture.imageQueue;
        uint32_t* count = WordIn({parameter, size});
        switch (command) {
        case VY_IMAGE_QUEUE_INIT:
            return queue.Init();
        case VY_IMAGE_QUEUE_EXIT:
            return queue.Exit();
        case VY_IMAGE_QUEUE_CANCEL:
            return queue.CancelWait();
        case VY_IMAGE_QUEUE_COUNT:
            return count ? queue.GetCount(count) : int{kNullPointer};
        case VY_IMAGE_QUEUE_FLUSH:
            return queue.Flush();
        case VY_IMAGE_QUEUE_KEEP_NEWEST:
            return count ? queue.KeepNewest(*count) : int{kNullPointer};
        }
        return kInvalidParameter;
    });
}

int32_t vy_WaitForNextImage(uint32_t camera, uint32_t ms, char** memory, int32_t* id)
{
    const platform::Uncancelled thisCall;
    enum Outcome
    {
        Taken,
        TimedOut,
        Cancelled
    };
    int32_t image = 0, outcome = -1;
    // Others may use the camera meanwhile, even close it.
    if (const auto device = GetLibrary().GetDevice(camera))
        outcome = device->capture.imageQueue.WaitForNextImage(ms, &image);

    char* address = nullptr;
    const int32_t result = Call("vy_WaitForNextImage", camera, [&](CDevice& device) -> Answer {
        switch (outcome) {
        case Taken:
            break;
        case TimedOut:
            return kTimeout;
        case Cancelled:
            return kCancelled;
        default:
            return kFailure;
        }
        if (image == 0)
            return Value(kNoImage);
        const int32_t code = FindMemory(device, image, &address);
        if (code != kSuccess || image > 0)
            return code;
        device.memory.UnlockImage(-image); // nobody else will: the application doesn't learn which it is
        return kNoImage;
    });
    Store(memory, result == 0 ? address : nullptr);
    Store(id, result == 0 ? image : 0);
    return result;
}
