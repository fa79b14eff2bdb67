// Images that a camera keeps in a memory of its own and sends when asked.
#pragma once

#include "devicedriver/requests.h"

#include <cstdint>
#include <functional>
#include <memory>

class CDevice;
class CDriver;

// Failures are VYIErrorExceptions; cameras without such a memory throw kNotSupportedByCamera.
class ICameraMemoryAccessProvider
{
public:
    struct Part
    {
        uint32_t imageId, number;
    };
    struct Range
    {
        uint32_t first, last;
    };

    virtual ~ICameraMemoryAccessProvider() = default;

    virtual void Activate() {}
    virtual void OnTransferCompleted(const CompletionRecord&) {}
    virtual void Reset() {}
    virtual Range GetImageRange();                 // first and last complete image
    virtual Range GetImageParts(uint32_t imageId); // first and last part of one
    virtual void RequestPart(Part part);
    virtual void ReleaseImage(uint32_t imageId); // and all before it
    virtual void ReleasePart(Part part);
    virtual void ReleaseAll();
};

// Mode 2 switches the memory off. The notification tells that a new image is complete in the camera.
std::shared_ptr<ICameraMemoryAccessProvider>
CreateCameraMemoryAccess(bool supported, uint32_t mode, CDriver& driver, std::function<void()> notification);

// Commands of vy_ImageBuffer and the transfer mode (5000 to 5002). Both throw.
void CameraMemoryCommand(CDevice& device, uint32_t command, void* buffer, uint32_t size);
void CaptureTransferModeCommand(CDevice& device, uint32_t command, void* buffer, uint32_t size);
