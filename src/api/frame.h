// What every exported function with a camera handle does around its own work.
#pragma once

#include "api/return_codes.h"
#include "core/library.h"
#include "device/errors.h"

#include <cstdint>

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

int32_t Refuse(const char* name, int32_t code);
int32_t Finish(const char* name, uint32_t handle, CDevice* device, Answer answer);

int32_t Call(const char* name, uint32_t handle, auto work)
{
    CLibrary& library = GetLibrary();
    if (int32_t code = library.CheckCameraHandle(handle))
        return Refuse(name, code);
    auto device = library.LockDevice(handle);
    Answer answer = kInvalidHandle;
    try {
        if (device)
            answer = work(*device);
    } catch (...) {
        answer = ErrorCodeFromCurrentException();
    }
    return Finish(name, handle, device.get(), answer);
}

int32_t CallUnsupported(const char* name, uint32_t handle, int32_t code);
