#include "api/frame.h"

#include "api/command.h"
#include "device/board.h"
#include "device/device.h"
#include "devicedriver/system_drivers.h"
#include "platform/system.h"

#include <vyra/vyra.h>

int32_t ReportResult(const char* name, Answer answer)
{
    CLibrary& library = GetLibrary();
    if (answer.code != kSuccess) {
        if (!answer.isValue)
            ReportApiError(name, answer.code);
        library.errorLog.Printf("T=0x%08X f()=%s (code=%i)\n", platform::ThreadId(), name, answer.code);
    }
    library.apiLog.Printf(" -> Error = %i\n", answer.code);
    return answer.isValue ? answer.code : TranslateReturnCode(answer.code);
}

int32_t RefuseHandle(const char* name)
{
    return ReportResult(name, kInvalidHandle);
}

std::shared_ptr<CDevice> BeginCall(uint32_t handle)
{
    std::shared_ptr<CDevice> device = GetLibrary().LockDevice(handle);
    if (device)
        device->board.settingsLock.lock();
    return device;
}

int32_t FinishCall(const char* name, uint32_t handle, std::shared_ptr<CDevice> device, Answer answer)
{
    if (device) {
        device->board.settingsLock.unlock();
        if (answer.code != kSuccess && !answer.isValue)
            device->lastError = answer.code;
    }
    const int32_t result = ReportResult(name, answer);
    device.reset(); // before others get the camera: it may have been closed by this very call
    GetLibrary().UnlockDevice(handle);
    return result;
}

int32_t CallUnsupported(const char* name, uint32_t handle, int32_t code)
{
    return Call(name, handle, [&](CDevice&) -> Answer { return code; });
}

NtStatus AskDriver(uint32_t technology, uint32_t request, void* buffer, uint32_t size)
{
    devicedriver::SystemDriverMap& drivers = devicedriver::SystemDrivers();
    drivers.OpenDrivers(technology);
    const auto driver = drivers.GetDriver(technology);
    const NtStatus status =
        driver ? driver->IoControl(request, buffer, size, nullptr, nullptr) : NtStatus{kStatusNoSuchDevice};
    drivers.CloseDrivers(technology);
    return status;
}

void Awake(CDevice& device)
{
    if (device.queue.GetStandbyState() != 0)
        throw VYIErrorException(kStandby);
}

bool IsFeatureOn(CDevice& device, uint32_t capability, uint32_t getFeature)
{
    uint32_t capabilities = 0, on = 0;
    const int code = Guarded([&] {
        Check(device.DeviceFeatureCommand(VY_DEVICE_FEATURE_CAPS, &capabilities, sizeof capabilities));
        if (capabilities & capability)
            Check(device.DeviceFeatureCommand(getFeature, &on, sizeof on));
    });
    return code == kSuccess && on != 0;
}

bool IsMultiExposureOn(CDevice& device)
{
    constexpr uint32_t kHasMultiExposure = 0x80000;
    return IsFeatureOn(device, kHasMultiExposure, VY_DEVICE_FEATURE_GET_MULTI_EXPOSURE);
}
