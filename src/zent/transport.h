// The way to the cameras of one transport: a producer file has a system, which reports interfaces (network
// adapters, buses), which report devices.
#pragma once

#include "zent/module.h"

namespace zent::core {

// A declaration is enough for the signatures below, which take it by reference; code that builds
// one needs the full type.
class DeviceDescriptor;

// The SDK's own words on a camera that is back; they are only passed on.
struct DeviceReconnectInformation
{
    bool flags[2];
    uint32_t value;
};

using LostCallback = std::function<void(const std::string& id)>;

class Interface : public Module<ZENT_INTERFACE>
{
public:
    using DeviceCallback = std::function<void(const DeviceDescriptor&)>;
    using ReconnectedCallback =
        std::function<void(const DeviceDescriptor&, const DeviceReconnectInformation&)>;

    // Takes over a handle that is already open and asks for its key at once, so it must not be
    // null.
    explicit Interface(std::shared_ptr<ZENT_INTERFACE> handle);

    const std::string& Key() const { return m_key; }
    std::string ID() const;

    void UpdateDevices(uint64_t timeoutMs) const; // what has changed goes to the callbacks

    // Keep the result of these functions: the link in it unregisters the callback when it is
    // destroyed, and holds the interface open until then. Callbacks may come on any thread.
    CallbackRegistration RegisterDeviceFoundCallback(DeviceCallback callback) const;
    // Gets only the ID, so the receiver has to remember which device it belongs to.
    CallbackRegistration RegisterDeviceLostCallback(LostCallback callback) const;
    CallbackRegistration RegisterDeviceDisconnectedCallback(DeviceCallback callback) const;
    CallbackRegistration RegisterDeviceReconnectedCallback(ReconnectedCallback callback) const;
    CallbackRegistration RegisterDeviceListChangedCallback(std::function<void()> callback) const;

private:
    friend class DeviceDescriptor;

    // Turns a callback for descriptors into one for the SDK's raw handles; used for found and
    // disconnected devices.
    std::function<void(ZENT_DEVICE_DESCRIPTOR*)> WithDescriptor(DeviceCallback callback) const;

    // Read once on construction, so Key() can return a reference without calling the SDK.
    std::string m_key;
};

class InterfaceDescriptor : public ModuleDescriptor<ZENT_INTERFACE_DESCRIPTOR>
{
public:
    explicit InterfaceDescriptor(std::shared_ptr<ZENT_INTERFACE_DESCRIPTOR> handle)
        : ModuleDescriptor(std::move(handle))
    {
    }

    // Each call asks the SDK to open the interface; to share one that is open, copy the Interface
    // instead.
    Interface OpenInterface() const;
};

class System : public Module<ZENT_SYSTEM>
{
public:
    using InterfaceCallback = std::function<void(const InterfaceDescriptor&)>;

    explicit System(std::shared_ptr<ZENT_SYSTEM> handle);

    const std::string& Key() const { return m_key; }

    void UpdateInterfaces(uint64_t timeoutMs) const; // what has changed goes to the callbacks

    CallbackRegistration RegisterInterfaceFoundCallback(InterfaceCallback callback) const;
    CallbackRegistration RegisterInterfaceLostCallback(LostCallback callback) const;

private:
    std::string m_key;
};

class SystemDescriptor : public ModuleDescriptor<ZENT_SYSTEM_DESCRIPTOR>
{
public:
    explicit SystemDescriptor(std::shared_ptr<ZENT_SYSTEM_DESCRIPTOR> handle)
        : ModuleDescriptor(std::move(handle))
    {
    }

    std::string VendorName() const;
    std::string CTIFileName() const;
    std::string CTIFullPath() const;

    System OpenSystem() const;
};

class ProducerLibrary
{
public:
    explicit ProducerLibrary(const std::string& ctiPath);

    const std::string& Key() const { return m_key; }
    // Inside this class the name System means this function, so the type has to be written
    // core::System.
    const SystemDescriptor& System() const { return m_system; }

private:
    // Has to stay the first member: the key and the system's descriptor are initialised from it,
    // in the order of declaration.
    std::shared_ptr<ZENT_PRODUCER_LIBRARY> m_handle;
    std::string m_key;
    SystemDescriptor m_system;
};

}
