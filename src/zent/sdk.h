// The C interface of the Zent SDK, which is loaded at run time. Only this folder and the simulated SDK see
// it.
//
// Every function answers a ZENT_RETURN_CODE. Sizes and lengths of texts count the final zero; a null buffer
// asks for the size. Time-outs are milliseconds. Callbacks come on any thread and get their context last.
#pragma once

#include "zent/handles.h"

#include <cstddef>
#include <cstdint>

enum ZENT_RETURN_CODE : int32_t
{
    ZENT_RETURN_CODE_SUCCESS,
    ZENT_RETURN_CODE_ERROR,
    ZENT_RETURN_CODE_NOT_INITIALIZED,
    ZENT_RETURN_CODE_ABORTED,
    ZENT_RETURN_CODE_BAD_ACCESS,
    ZENT_RETURN_CODE_BAD_ALLOC,
    ZENT_RETURN_CODE_BUFFER_TOO_SMALL,
    ZENT_RETURN_CODE_INVALID_ADDRESS,
    ZENT_RETURN_CODE_INVALID_ARGUMENT,
    ZENT_RETURN_CODE_INVALID_CAST,
    ZENT_RETURN_CODE_INVALID_HANDLE,
    ZENT_RETURN_CODE_NOT_FOUND,
    ZENT_RETURN_CODE_OUT_OF_RANGE,
    ZENT_RETURN_CODE_TIMEOUT,
    ZENT_RETURN_CODE_NOT_AVAILABLE,
    ZENT_RETURN_CODE_NOT_IMPLEMENTED,
    ZENT_RETURN_CODE_CTI_LOADING_ERROR,
    ZENT_RETURN_CODE_IO,
};

enum ZENT_NODE_TYPE : int32_t
{
    ZENT_NODE_TYPE_INTEGER,
    ZENT_NODE_TYPE_BOOLEAN,
    ZENT_NODE_TYPE_COMMAND,
    ZENT_NODE_TYPE_FLOAT,
    ZENT_NODE_TYPE_STRING,
    ZENT_NODE_TYPE_REGISTER,
    ZENT_NODE_TYPE_CATEGORY,
    ZENT_NODE_TYPE_ENUMERATION,
    ZENT_NODE_TYPE_ENUMERATION_ENTRY,
};

// Of the policies and modes, the ones that are used.
inline constexpr uint32_t ZENT_READ_POLICY_DEFAULT = 0;
inline constexpr uint32_t ZENT_START_MODE_DEFAULT = 0;
inline constexpr uint32_t ZENT_STOP_MODE_DEFAULT = 0;
inline constexpr uint32_t ZENT_FLUSH_MODE_DISCARD_ALL = 4;

struct ZENT_DEVICE_RECONNECT_INFORMATION
{
    uint8_t flags[2];
    uint8_t padding[6];
    uint32_t value;
    uint32_t reserved[5];
};
static_assert(sizeof(ZENT_DEVICE_RECONNECT_INFORMATION) == 32);

extern "C" {

using ZENT_INTERFACE_FOUND = void (*)(ZENT_INTERFACE_DESCRIPTOR*, void* context);
using ZENT_DEVICE_FOUND = void (*)(ZENT_DEVICE_DESCRIPTOR*, void* context);
using ZENT_DEVICE_RECONNECTED = void (*)(ZENT_DEVICE_DESCRIPTOR*, ZENT_DEVICE_RECONNECT_INFORMATION, void*);
using ZENT_LOST = void (*)(const char* id, uint32_t size, void* context);
using ZENT_LIST_CHANGED = void (*)(void* context);
using ZENT_INFORMATION_CHANGED = void (*)(const int32_t* roles, uint32_t count, void* context);
using ZENT_NODE_CHANGED = void (*)(ZENT_NODE*, void* context);
using ZENT_BUFFER_REVOKED = void (*)(void* memory, void* user, void* context);

#define ZENT_FUNCTION(name, arguments) [[gnu::visibility("default")]] int32_t ZENT_##name arguments;
#define ZENT_UNUSED(name) ZENT_FUNCTION(name, ())
#include "zent/sdk_functions.inc"
}
