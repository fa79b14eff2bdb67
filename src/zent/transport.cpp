/*
 * Opens the levels from a producer file down to its interfaces and turns the SDK's events into C++
 * callbacks. A ProducerLibrary holds the descriptor that opens a System; the system's found
 * callback delivers the descriptors that open Interfaces, and these report devices in the same
 * way. Each opened handle is shared with its descriptor as parent, so the levels above outlive it.
 * Callbacks have to be registered before an update whose findings they should get, since the
 * update calls return nothing.
 */
#include "zent/transport.h"

#include "zent/device.h"
#include "zent/sdk_event.h"

namespace zent::core {
namespace {

// The SDK's size counts the final zero: "eth0" comes with 5 and gives 4 characters. A size of 0
// gives an empty text, where subtracting 1 would wrap round to a huge length.
std::function<void(const char*, uint32_t)> WithText(LostCallback callback)
{
    return [=](const char* id, uint32_t size) { callback(std::string(id, size ? size - 1 : 0)); };
}

}

// The system's descriptor is not destructed on its own: its pointer shares ownership with the
// library's handle, so a copy of the descriptor is enough to keep the library.
ProducerLibrary::ProducerLibrary(const std::string& ctiPath)
    : m_handle(Share<&Sdk::ProducerLibrary_Destruct>(
          Get<&Sdk::ProducerLibrary_Construct>(ctiPath.c_str(), ctiPath.size() + 1), nullptr)),
      m_key(QueryText<&Sdk::ProducerLibrary_GetKey>(m_handle.get())),
      m_system({m_handle, Get<&Sdk::ProducerLibrary_GetSystem>(m_handle.get())})
{
}

std::string SystemDescriptor::VendorName() const
{
    return QueryText<&Sdk::SystemDescriptor_GetVendorName>(m_handle.get());
}

std::string SystemDescriptor::CTIFileName() const
{
    return QueryText<&Sdk::SystemDescriptor_GetCTIFileName>(m_handle.get());
}

std::string SystemDescriptor::CTIFullPath() const
{
    return QueryText<&Sdk::SystemDescriptor_GetCTIFullPath>(m_handle.get());
}

System SystemDescriptor::OpenSystem() const
{
    ZENT_SYSTEM* system = Get<&Sdk::SystemDescriptor_OpenSystem>(m_handle.get());
    // With the descriptor's handle as parent, System_Destruct runs before the levels above can be
    // released.
    return System(Share<&Sdk::System_Destruct>(system, m_handle));
}

// The key is read through the base's m_handle, which is set by then; the parameter has been moved
// from.
System::System(std::shared_ptr<ZENT_SYSTEM> handle)
    : Module(std::move(handle)), m_key(QueryText<&Sdk::System_GetKey>(m_handle.get()))
{
}

void System::UpdateInterfaces(uint64_t timeoutMs) const
{
    Call<&Sdk::System_UpdateInterfaces>(m_handle.get(), timeoutMs);
}

CallbackRegistration System::RegisterInterfaceFoundCallback(InterfaceCallback callback) const
{
    // The captured handle goes into each descriptor, so one that the callback copies keeps the
    // system open after the callback has returned.
    const auto found = [callback, system = m_handle](ZENT_INTERFACE_DESCRIPTOR* descriptor) {
        callback(InterfaceDescriptor({system, descriptor}));
    };
    // Wrapped in a std::function because Subscribe deduces the callback's arguments from that
    // type, which it can't do from a lambda.
    return Subscribe<&Sdk::System_RegisterInterfaceFoundCallback,
                     &Sdk::System_UnregisterInterfaceFoundCallback>(m_handle, std::function(found));
}

CallbackRegistration System::RegisterInterfaceLostCallback(LostCallback callback) const
{
    return Subscribe<&Sdk::System_RegisterInterfaceLostCallback,
                     &Sdk::System_UnregisterInterfaceLostCallback>(m_handle, WithText(callback));
}

Interface InterfaceDescriptor::OpenInterface() const
{
    ZENT_INTERFACE* interface = Get<&Sdk::InterfaceDescriptor_OpenInterface>(m_handle.get());
    return Interface(Share<&Sdk::Interface_Destruct>(interface, m_handle));
}

Interface::Interface(std::shared_ptr<ZENT_INTERFACE> handle)
    : Module(std::move(handle)), m_key(QueryText<&Sdk::Interface_GetKey>(m_handle.get()))
{
}

std::string Interface::ID() const
{
    return QueryText<&Sdk::Interface_GetID>(m_handle.get());
}

void Interface::UpdateDevices(uint64_t timeoutMs) const
{
    Call<&Sdk::Interface_UpdateDevices>(m_handle.get(), timeoutMs);
}

// Captures a copy of the interface, not this, so the callback still works when the object it was
// registered on is gone.
std::function<void(ZENT_DEVICE_DESCRIPTOR*)> Interface::WithDescriptor(DeviceCallback callback) const
{
    return [callback, self = *this](ZENT_DEVICE_DESCRIPTOR* handle) { callback({self, handle}); };
}

CallbackRegistration Interface::RegisterDeviceFoundCallback(DeviceCallback callback) const
{
    return Subscribe<&Sdk::Interface_RegisterDeviceFoundCallback,
                     &Sdk::Interface_UnregisterDeviceFoundCallback>(m_handle, WithDescriptor(callback));
}

CallbackRegistration Interface::RegisterDeviceLostCallback(LostCallback callback) const
{
    return Subscribe<&Sdk::Interface_RegisterDeviceLostCallback,
                     &Sdk::Interface_UnregisterDeviceLostCallback>(m_handle, WithText(callback));
}

CallbackRegistration Interface::RegisterDeviceDisconnectedCallback(DeviceCallback callback) const
{
    return Subscribe<&Sdk::Interface_RegisterDeviceDisconnectedCallback,
                     &Sdk::Interface_UnregisterDeviceDisconnectedCallback>(m_handle,
                                                                           WithDescriptor(callback));
}

CallbackRegistration Interface::RegisterDeviceReconnectedCallback(ReconnectedCallback callback) const
{
    const auto reconnected = [callback, self = *this](ZENT_DEVICE_DESCRIPTOR* handle,
                                                      ZENT_DEVICE_RECONNECT_INFORMATION record) {
        // Any flag byte other than zero becomes true, and the padding and reserved fields are left
        // behind: flags 1 and 0 with value 7 arrive as {true, false} and 7.
        callback({self, handle}, {{record.flags[0] != 0, record.flags[1] != 0}, record.value});
    };
    return Subscribe<&Sdk::Interface_RegisterDeviceReconnectedCallback,
                     &Sdk::Interface_UnregisterDeviceReconnectedCallback>(m_handle,
                                                                          std::function(reconnected));
}

CallbackRegistration Interface::RegisterDeviceListChangedCallback(std::function<void()> callback) const
{
    return Subscribe<&Sdk::Interface_RegisterDeviceListChangedCallback,
                     &Sdk::Interface_UnregisterDeviceListChangedCallback>(m_handle, callback);
}

}
