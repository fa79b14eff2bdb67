#include "zent/device.h"

#include "zent/sdk_event.h"

namespace zent::core {

DeviceDescriptor::DeviceDescriptor(const Interface& parent, ZENT_DEVICE_DESCRIPTOR* handle)
    : ModuleDescriptor({parent.m_handle, handle}), m_parent(parent)
{
}

DeviceAccessStatus DeviceDescriptor::AccessStatus() const
{
    return DeviceAccessStatus{Get<&Sdk::DeviceDescriptor_GetAccessStatus>(m_handle.get())};
}

std::string DeviceDescriptor::ModelName() const
{
    return QueryText<&Sdk::DeviceDescriptor_GetModelName>(m_handle.get());
}

std::string DeviceDescriptor::SerialNumber() const
{
    return QueryText<&Sdk::DeviceDescriptor_GetSerialNumber>(m_handle.get());
}

std::string DeviceDescriptor::TLType() const
{
    return QueryText<&Sdk::DeviceDescriptor_GetTLType>(m_handle.get());
}

std::string DeviceDescriptor::UserDefinedName() const
{
    return QueryText<&Sdk::DeviceDescriptor_GetUserDefinedName>(m_handle.get());
}

std::string DeviceDescriptor::VendorName() const
{
    return QueryText<&Sdk::DeviceDescriptor_GetVendorName>(m_handle.get());
}

Device DeviceDescriptor::OpenDevice(DeviceAccessType access) const
{
    ZENT_DEVICE* handle =
        Get<&Sdk::DeviceDescriptor_OpenDevice>(m_handle.get(), static_cast<int32_t>(access));
    Device device(Share<&Sdk::Device_Destruct>(handle, m_handle));
    m_deviceOpened->Invoke(device);
    return device;
}

CallbackRegistration DeviceDescriptor::RegisterInformationChangedCallback(InformationCallback callback) const
{
    const auto changed = [callback](const int32_t* numbers, uint32_t count) {
        std::vector<DeviceInformationRole> roles;
        for (const int32_t number : std::span(numbers, count))
            roles.push_back(DeviceInformationRole{number});
        callback(roles);
    };
    return Subscribe<&Sdk::DeviceDescriptor_RegisterInformationChangedCallback,
                     &Sdk::DeviceDescriptor_UnregisterInformationChangedCallback>(m_handle,
                                                                                  std::function(changed));
}

Device::Device(std::shared_ptr<ZENT_DEVICE> handle)
    : Module(std::move(handle)), m_key(QueryText<&Sdk::Device_GetKey>(m_handle.get()))
{
}

std::string Device::DisplayName() const
{
    return QueryText<&Sdk::Device_GetDisplayName>(m_handle.get());
}

std::string Device::ModelName() const
{
    return QueryText<&Sdk::Device_GetModelName>(m_handle.get());
}

std::string Device::SerialNumber() const
{
    return QueryText<&Sdk::Device_GetSerialNumber>(m_handle.get());
}

std::string Device::TLType() const
{
    return QueryText<&Sdk::Device_GetTLType>(m_handle.get());
}

std::string Device::UserDefinedName() const
{
    return QueryText<&Sdk::Device_GetUserDefinedName>(m_handle.get());
}

RemoteDevice Device::RemoteDevice() const
{
    return core::RemoteDevice({m_handle, Get<&Sdk::Device_GetRemoteDevice>(m_handle.get())});
}

std::vector<DataStreamDescriptor> Device::DataStreams() const
{
    return GetAll<&Sdk::Device_GetNumDataStreams, &Sdk::Device_GetDataStream>(
        m_handle.get(), [&](auto* descriptor) {
            return DataStreamDescriptor({m_handle, descriptor});
        });
}

}
