/*
 * Runs the locking, logging and error handling around the work of an exported function. BeginCall
 * takes the camera's lock and then its settings lock, the work runs, and FinishCall releases them
 * in reverse and passes the answer to ReportResult. LockedCamera takes the same locks through
 * LockCamera but neither reports nor follows the stream. An outage noted during the work is
 * collected with TakeOutage before the locks go, and leads to a later recovery.
 */
#include "api/frame.h"

#include "api/command.h"
#include "api/error_report.h"
#include "device/board.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "device/watched_stream.h"
#include "link/outage.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <cinttypes>

int32_t ReportResult(const char* name, Answer answer)
{
    CLibrary& library = GetLibrary();
    if (answer.code != kSuccess) {
        // A value skips both the error report here and the translation below, since its number may
        // happen to equal an error code.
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

// On success the caller holds two locks and must release the settings lock first.
static int32_t LockCamera(uint32_t handle, std::shared_ptr<CDevice>* device)
{
    CLibrary& library = GetLibrary();
    if (const int code = library.CheckCameraHandle(handle))
        return code;
    if (const int32_t code = Guarded([&] { *device = library.LockDevice(handle); }))
        return code;
    if (!*device) { // closed in the meantime
        library.UnlockDevice(handle);
        return kInvalidHandle;
    }
    (*device)->controls.settingsLock.lock();
    // Discarded here, so that the next TakeOutage tells only of this call.
    TakeOutage(); // of another camera
    return kSuccess;
}

int32_t BeginCall(uint32_t handle, std::shared_ptr<CDevice>* device)
{
    const int32_t code = LockCamera(handle, device);
    if (code == kSuccess)
        FollowStreamWhileIdle(**device);
    return code;
}

int32_t FinishCall(const char* name, uint32_t handle, std::shared_ptr<CDevice> device, Answer answer)
{
    if (TakeOutage())
        device->RecoverLater();
    device->controls.settingsLock.unlock();
    // Written while the camera's own lock is still held, though the settings lock is gone. Values
    // leave the last error as it was.
    if (answer.code != kSuccess && !answer.isValue)
        device->lastError = answer.code;
    const int32_t result = ReportResult(name, answer);
    device.reset(); // before others get the camera: it may have been closed by this very call
    GetLibrary().UnlockDevice(handle);
    return result;
}

LockedCamera::LockedCamera(uint32_t handle) : m_handle(handle)
{
    // When this throws, the destructor doesn't run, so LockCamera has to release by itself
    // whatever it took.
    Check(LockCamera(handle, &m_device));
}

LockedCamera::~LockedCamera()
{
    if (TakeOutage())
        m_device->RecoverLater();
    m_device->controls.settingsLock.unlock();
    m_device.reset();
    GetLibrary().UnlockDevice(m_handle);
}

void AwaitCallback(uint32_t handle)
{
    const platform::Uncancelled thisCall;
    // The shared pointer keeps the device alive during the wait without locking it. A handle
    // without a device returns at once.
    if (const std::shared_ptr<CDevice> device = GetLibrary().GetDevice(handle))
        GetLibrary().AwaitCallback(*device);
}

void LogNumbers(std::initializer_list<int32_t> numbers)
{
    for (int32_t number : numbers)
        GetLibrary().apiLog.Printf("% i", number);
}

void LogAddress(uintptr_t address)
{
    GetLibrary().apiLog.Printf("0x %08" PRIXPTR, address);
}

int32_t CallUnsupported(const char* name, uint32_t handle, int32_t code)
{
    // Goes through the full frame, so a bad handle is reported as such and otherwise the code
    // becomes the camera's last error.
    return Call(name, handle, [&](CDevice&) -> Answer { return code; });
}

SensorInfoRecord SensorInfo(CDevice& device)
{
    SensorInfoRecord info{};
    Check(device.sensor.GetSensorInfo(&info));
    return info;
}

void RequireSingleArea(CDevice& device)
{
    Require(device.sensor.GetAoiModeFlag() != 1, kNotSupported);
}

bool IsFeatureOn(CDevice& device, uint32_t capability, uint32_t getFeature)
{
    uint32_t capabilities = 0, on = 0;
    // A failed query counts as off. The feature is asked for its state only if the capability bit
    // is set.
    const int code = Guarded([&] {
        Check(device.DeviceFeatureCommand(VY_DEVICE_FEATURE_CAPS, &capabilities, sizeof capabilities));
        if (capabilities & capability)
            Check(device.DeviceFeatureCommand(getFeature, &on, sizeof on));
    });
    return code == kSuccess && on != 0;
}

bool IsMultiExposureOn(CDevice& device)
{
    return IsFeatureOn(device, VY_FEATURE_MULTI_EXPOSURE, VY_DEVICE_FEATURE_GET_MULTI_EXPOSURE);
}
