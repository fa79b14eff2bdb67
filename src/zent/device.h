// A camera as the SDK lists and opens it.
#pragma once

#include "zent/data_stream.h"
#include "zent/transport.h"

namespace zent::core {

enum class DeviceAccessStatus : int32_t
{
    Unknown,
    ReadWrite,
    ReadOnly,
    NoAccess, // for example outside the subnet of its interface
    Busy,
    OpenReadWrite, // by this process, like the next
    OpenReadOnly,
};

enum class DeviceAccessType : int32_t
{
    ReadOnly = 2,
    Control = 3,
};

enum class DeviceInformationRole : int32_t; // what has changed, in the SDK's numbers

// The camera itself; its first node map has the camera's features.
class RemoteDevice : public Module<ZENT_REMOTE_DEVICE>
{
public:
    explicit RemoteDevice(std::shared_ptr<ZENT_REMOTE_DEVICE> handle) : Module(std::move(handle)) {}
};

// The computer's side of an open camera, which stays open for as long as anything lives that came from it.
class Device : public Module<ZENT_DEVICE>
{
public:
    explicit Device(std::shared_ptr<ZENT_DEVICE> handle);

    const std::string& Key() const { return m_key; }
    std::string DisplayName() const;
    std::string ModelName() const;
    std::string SerialNumber() const;
    std::string TLType() const;
    std::string UserDefinedName() const;

    core::RemoteDevice RemoteDevice() const;
    std::vector<DataStreamDescriptor> DataStreams() const;

    std::weak_ptr<const void> Lifetime() const { return m_handle; } // expires when the camera is closed

private:
    std::string m_key;
};

class DeviceDescriptor : public ModuleDescriptor<ZENT_DEVICE_DESCRIPTOR>
{
public:
    using InformationCallback = std::function<void(const std::vector<DeviceInformationRole>&)>;

    DeviceDescriptor(const Interface& parent, ZENT_DEVICE_DESCRIPTOR* handle);

    const Interface& ParentInterface() const { return m_parent; }
    DeviceAccessStatus AccessStatus() const;
    std::string ModelName() const;
    std::string SerialNumber() const;
    std::string TLType() const; // "GEV" or "U3V"
    std::string UserDefinedName() const;
    std::string VendorName() const;

    Device OpenDevice(DeviceAccessType access) const;

    CallbackRegistration RegisterInformationChangedCallback(InformationCallback callback) const;
    CallbackList<Device>& DeviceOpenedCallbacks() const { return *m_deviceOpened; } // of all copies

private:
    Interface m_parent;
    std::shared_ptr<CallbackList<Device>> m_deviceOpened = std::make_shared<CallbackList<Device>>();
};

}
