/*
 * Implements modules and their descriptors once for all levels, from system down to buffer. Level
 * maps a handle type to the C functions of that level; the templates use them to convert the
 * handle to the SDK's general module or descriptor type, on which the shared functions work. The
 * instantiations between the definitions fix the handle types for which this code exists.
 */
#include "zent/module.h"

#include "zent/sdk_table.h"

namespace zent::core {
namespace {

// The SDK's functions for a level, by its handle.
template <class Handle>
struct Level;

// The name is pasted into the function names: for ZENT_DEVICE and Device, kToModule is
// &Sdk::Device_ToModule.
#define ZENT_MODULE_LEVEL(Handle, Name)                                                                      \
    template <>                                                                                              \
    struct Level<Handle>                                                                                     \
    {                                                                                                        \
        static constexpr auto kToModule = &Sdk::Name##_ToModule;                                             \
        static constexpr auto kToEventSupportingModule = &Sdk::Name##_ToEventSupportingModule;               \
    }

#define ZENT_DESCRIPTOR_LEVEL(Handle, Name)                                                                  \
    template <>                                                                                              \
    struct Level<Handle>                                                                                     \
    {                                                                                                        \
        static constexpr auto kGetKey = &Sdk::Name##_GetKey;                                                 \
        static constexpr auto kToModuleDescriptor = &Sdk::Name##_ToModuleDescriptor;                         \
    }

ZENT_MODULE_LEVEL(ZENT_SYSTEM, System);
ZENT_MODULE_LEVEL(ZENT_INTERFACE, Interface);
ZENT_MODULE_LEVEL(ZENT_DEVICE, Device);
ZENT_MODULE_LEVEL(ZENT_DATA_STREAM, DataStream);
ZENT_MODULE_LEVEL(ZENT_BUFFER, Buffer);
ZENT_DESCRIPTOR_LEVEL(ZENT_SYSTEM_DESCRIPTOR, SystemDescriptor);
ZENT_DESCRIPTOR_LEVEL(ZENT_INTERFACE_DESCRIPTOR, InterfaceDescriptor);
ZENT_DESCRIPTOR_LEVEL(ZENT_DEVICE_DESCRIPTOR, DeviceDescriptor);
ZENT_DESCRIPTOR_LEVEL(ZENT_DATA_STREAM_DESCRIPTOR, DataStreamDescriptor);

// Written by hand because it has no conversion to an event-supporting module. The requires clause
// on ToEventSupportingModule keeps that member out of the instantiation for this handle, which
// would not compile with it.
template <>
struct Level<ZENT_REMOTE_DEVICE>
{
    static constexpr auto kToModule = &Sdk::RemoteDevice_ToModule;
};

}

std::vector<ZENT_PORT_URL*> Port::URLs() const
{
    return GetAll<&Sdk::Port_GetNumURLs, &Sdk::Port_GetURL>(m_handle.get(), [](auto* url) { return url; });
}

template <class Handle>
std::vector<NodeMap> Module<Handle>::NodeMaps() const
{
    return GetAll<&Sdk::Module_GetNumNodeMaps, &Sdk::Module_GetNodeMap>(
        Get<Level<Handle>::kToModule>(m_handle.get()), [&](ZENT_NODE_MAP* map) {
            // Each node map receives the module's handle along with its own pointer, unlike the
            // bare pointers that URLs() returns.
            return NodeMap({m_handle, map});
        });
}

template <class Handle>
NodeMap Module<Handle>::FirstNodeMap() const
{
    const std::vector<NodeMap> maps = NodeMaps();
    // Calling front() on an empty vector is undefined, so a module without node maps ends in an
    // exception.
    if (maps.empty())
        throw std::out_of_range("invalid vector subscript");
    return maps.front();
}

template <class Handle>
Port Module<Handle>::Port() const
{
    // Qualified, because inside the class the plain name Port means this method.
    return core::Port({m_handle, Get<&Sdk::Module_GetPort>(Get<Level<Handle>::kToModule>(m_handle.get()))});
}

template <class Handle>
ZENT_EVENT_SUPPORTING_MODULE* Module<Handle>::ToEventSupportingModule() const
    requires(!std::is_same_v<Handle, ZENT_REMOTE_DEVICE>)
{
    return Get<Level<Handle>::kToEventSupportingModule>(m_handle.get());
}

// The template bodies are visible in this source file alone, so other files can link just the
// handles listed here. A new level needs a Level specialisation and a line like these.
template class Module<ZENT_SYSTEM>;
template class Module<ZENT_INTERFACE>;
template class Module<ZENT_DEVICE>;
template class Module<ZENT_REMOTE_DEVICE>;
template class Module<ZENT_DATA_STREAM>;
template class Module<ZENT_BUFFER>;

// The key is read once, here, so a failing query throws from the constructor, while ID() asks the
// SDK at each call. The query uses the member m_handle, as the parameter has been moved from;
// m_handle must therefore be declared before m_key.
template <class Handle>
ModuleDescriptor<Handle>::ModuleDescriptor(std::shared_ptr<Handle> handle)
    : m_handle(std::move(handle)), m_key(QueryText<Level<Handle>::kGetKey>(m_handle.get()))
{
}

template <class Handle>
std::string ModuleDescriptor<Handle>::ID() const
{
    return QueryText<&Sdk::ModuleDescriptor_GetID>(Get<Level<Handle>::kToModuleDescriptor>(m_handle.get()));
}

template class ModuleDescriptor<ZENT_SYSTEM_DESCRIPTOR>;
template class ModuleDescriptor<ZENT_INTERFACE_DESCRIPTOR>;
template class ModuleDescriptor<ZENT_DEVICE_DESCRIPTOR>;
template class ModuleDescriptor<ZENT_DATA_STREAM_DESCRIPTOR>;

}
