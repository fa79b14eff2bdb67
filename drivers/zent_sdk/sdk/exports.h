// Most of the SDK's C functions are one row. In a row, `it` is the object behind the first argument.
#pragma once

#include "drivers/zent_sdk/sdk/calls.h"
#include "drivers/zent_sdk/sdk/discovery.h"
#include "drivers/zent_sdk/sdk/stream.h"

#include <tuple>

namespace zent_sim {

#define BEHIND(Handle, Kind)                                                                                 \
    inline Kind& Of(Handle* handle)                                                                          \
    {                                                                                                        \
        return Global<Registry>().Find<Kind>(handle);                                                        \
    }

BEHIND(ZENT_PRODUCER_LIBRARY, Producer)
BEHIND(ZENT_SYSTEM_DESCRIPTOR, SystemDescriptor)
BEHIND(ZENT_SYSTEM, System)
BEHIND(ZENT_INTERFACE_DESCRIPTOR, InterfaceDescriptor)
BEHIND(ZENT_INTERFACE, Interface)
BEHIND(ZENT_DEVICE_DESCRIPTOR, DeviceDescriptor)
BEHIND(ZENT_DEVICE, Device)
BEHIND(ZENT_REMOTE_DEVICE, Module)
BEHIND(ZENT_DATA_STREAM_DESCRIPTOR, StreamDescriptor)
BEHIND(ZENT_DATA_STREAM, Stream)
BEHIND(ZENT_BUFFER, Buffer)
BEHIND(ZENT_MODULE_DESCRIPTOR, Descriptor)
BEHIND(ZENT_MODULE, Module)
BEHIND(ZENT_PORT, Module::Port)
BEHIND(ZENT_NODE_MAP, NodeMap)
BEHIND(ZENT_NODE, Node)

#undef BEHIND

template <class Kind>
Object::Handle Open(const char* name, const auto&... arguments)
{
    return Global<Registry>().HandOut(name, std::make_shared<Kind>(arguments...));
}

template <size_t Index, class... Parameters>
std::tuple_element_t<Index, std::tuple<Parameters...>> ParameterOf(int32_t (*)(Parameters...));

}

#define PARAMETER(name, index) decltype(zent_sim::ParameterOf<index>(ZENT_##name))

// A function of a handle and the parameters that follow the statement.
#define FUNCTION(name, statement, ...)                                                                       \
    int32_t ZENT_##name(PARAMETER(name, 0) handle __VA_OPT__(, ) __VA_ARGS__)                                \
    {                                                                                                        \
        return Answer(#name, [&] {                                                                           \
            [[maybe_unused]] auto& it = Of(handle);                                                          \
            statement;                                                                                       \
        });                                                                                                  \
    }

#define GET(name, result) FUNCTION(name, *out = (result), PARAMETER(name, 1) out)
#define GET_WITH(name, result)                                                                               \
    FUNCTION(name, *out = (result), [[maybe_unused]] PARAMETER(name, 1) given, PARAMETER(name, 2) out)
#define GET_TEXT(name, result) FUNCTION(name, PutText(result, text, size), char* text, size_t* size)
#define DO_WITH(name, statement) FUNCTION(name, statement, [[maybe_unused]] PARAMETER(name, 1) given)
#define VIEW(name) GET(name, it.ToHandle())
#define DESTRUCT(kind) FUNCTION(kind##_Destruct, Global<Registry>().TakeBack(it))

// Here `given` is a text that came with its length.
#define DO_WITH_TEXT(name, statement, ...)                                                                   \
    FUNCTION(name, const std::string given = TakeText(text, length);                                         \
             statement, const char* text, size_t length __VA_OPT__(, ) __VA_ARGS__)
#define GET_WITH_TEXT(name, result) DO_WITH_TEXT(name, *out = (result), PARAMETER(name, 3) out)

#define EVENT(owner, name, event)                                                                            \
    FUNCTION(owner##_Register##name##Callback, *out = it.Register(Event::event, callback, context),          \
             PARAMETER(owner##_Register##name##Callback, 1) callback, void* context, ZENT_CALLBACK** out)    \
    DO_WITH(owner##_Unregister##name##Callback, it.Unregister(Event::event, given))
