// What every exported function with a camera handle does around its own work.
#pragma once

#include "base/errors.h"
#include "core/library.h"
#include "platform/cancellation.h"

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <source_location>

class CDevice;

// A status, or a value that answers a question and is handed on as it is.
struct Answer
{
    Answer(int32_t status) : code(status) {}
    Answer(int32_t result, bool value) : code(result), isValue(value) {}

    int32_t code;
    bool isValue = false;
};

inline Answer Value(int32_t value)
{
    return {value, true};
}

// The answer of an old export, also when the value can't be read.
Answer ValueOr(int32_t failed, auto question)
{
    uint32_t value = 0;
    return Value(question(value) == kSuccess ? static_cast<int32_t>(value) : failed);
}

// The parts of the frame that don't depend on the work.
int32_t RefuseHandle(const char* name);
int32_t BeginCall(uint32_t handle, std::shared_ptr<CDevice>* device); // locks the camera, unless it fails
int32_t FinishCall(const char* name, uint32_t handle, std::shared_ptr<CDevice> device, Answer answer);
int32_t ReportResult(const char* name, Answer answer); // logs, error box, code of the C interface

// Runs work(CDevice&) -> Answer on the locked camera. A failure becomes its last error.
//     int32_t vy_SetGainBoost(uint32_t camera, int32_t mode)
//     {
//         return Call("vy_SetGainBoost", camera, [&](CDevice& device) -> Answer { return ...; });
//     }
int32_t Call(const char* name, uint32_t handle, auto work,
             std::source_location where = std::source_location::current())
{
    const platform::Uncancelled thisCall;
    std::shared_ptr<CDevice> device;
    if (const int32_t code = BeginCall(handle, &device))
        return ReportResult(name, code);
    Answer answer = kFailure;
    try {
        answer = work(*device);
    } catch (...) {
        answer = ErrorCodeFromCurrentException(where);
    }
    return FinishCall(name, handle, std::move(device), answer);
}

// For functions without that frame: work() answers a code of the C interface, and so do its exceptions.
int32_t WithoutFrame(auto work, std::source_location where = std::source_location::current())
{
    const platform::Uncancelled thisCall;
    try {
        return work();
    } catch (...) {
        return TranslateReturnCode(ErrorCodeFromCurrentException(where));
    }
}

// A camera between calls of such a function: locked as in a call, but without logs and last error. Throws
// when it is closed.
class LockedCamera
{
public:
    explicit LockedCamera(uint32_t handle);
    ~LockedCamera();
    LockedCamera(const LockedCamera&) = delete;

    CDevice& operator*() const { return *m_device; }
    CDevice* operator->() const { return m_device.get(); }

private:
    const uint32_t m_handle;
    std::shared_ptr<CDevice> m_device;
};

// Waits until the application's function that now runs for this camera has returned. Only between calls: it
// may need the camera's lock.
void AwaitCallback(uint32_t handle);

// Some functions write arguments to the log of calls, a line for each.
void LogNumbers(std::initializer_list<int32_t> numbers);
void LogAddress(uintptr_t address);

// For functions that don't exist on any camera of today: refuses with the code.
int32_t CallUnsupported(const char* name, uint32_t handle, int32_t code);
