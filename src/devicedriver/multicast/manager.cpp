#include "devicedriver/multicast/manager.h"

#include "devicedriver/system_drivers.h"
#include "platform/network.h"

#include <algorithm>
#include <utility>

namespace multicast {

CVirtualMCDevice::CVirtualMCDevice(const VirtualMCDeviceConfig& wanted, uint32_t number, ReceiverHost& host)
    : config(wanted),
      slot(number),
      state(config, host),
      engine(events),
      m_worker(engine, [this](const ImageInfo& info) { state.SetImageInfo(info); })
{
    engine.onRemoving = [this] { m_worker.Abandon(); };
}

CVirtualMCDevice::~CVirtualMCDevice()
{
    m_worker.Stop();
}

NtStatus CVirtualMCDevice::Start()
{
    if (m_running)
        return kStatusBusy;
    engine.SetIncompleteFrames(config.GetIncompleteFrames());
    NtStatus status = state.Begin();
    if (!status)
        status = m_worker.Start();
    m_running = status == kStatusSuccess;
    return status;
}

NtStatus CVirtualMCDevice::Stop()
{
    if (!m_running)
        return kStatusFailed;
    if (state.IsInUse())
        return kStatusBusy;
    m_running = false;
    return m_worker.Stop();
}

NtStatus CVirtualMCDevice::OnMessagePacket(const oslib::Datagram& datagram, const platform::Adapter& adapter)
{
    if (!m_running)
        return kStatusFailed;
    const NtStatus status = state.HandleMessagePacket(datagram.Bytes());
    if (!status)
        state.SetAdapter(adapter);
    return status;
}

// A camera that nobody has opened still teaches its image format, once.
NtStatus CVirtualMCDevice::OnStreamPackets(DatagramBatch batch)
{
    if (!m_running)
        return kStatusFailed;
    if (state.IsInUse())
        return m_worker.Queue(std::move(batch));
    if (state.GetImageInfo())
        return kStatusCancelled;
    return m_worker.Queue(batch.TakeIf([](const auto& datagram) { return IsLeader(datagram.Bytes()); }));
}

PassiveMulticastManager& GetPassiveMulticastManager()
{
    static PassiveMulticastManager& manager = *new PassiveMulticastManager;
    return manager;
}

NtStatus PassiveMulticastManager::Start()
{
    const std::lock_guard lock(m_configMutex);
    return m_listeners.Start(platform::EthernetAdapters());
}

NtStatus PassiveMulticastManager::Stop()
{
    const std::lock_guard lock(m_configMutex);
    if (!IsStarted())
        return kStatusFailed;
    if (std::ranges::any_of(GetDevices(), [](const auto& device) { return device->state.IsInUse(); }))
        return kStatusBusy;
    StopReceiver();
    return kStatusSuccess;
}

void PassiveMulticastManager::End()
{
    const std::lock_guard lock(m_configMutex);
    StopReceiver();
}

void PassiveMulticastManager::StopReceiver()
{
    m_listeners.Stop();
    std::unique_lock lock(m_tableMutex);
    const auto devices = std::exchange(m_devices, {}); // they end with their last user
    lock.unlock();
    if (!devices.empty())
        NotifyDeviceChange();
}

uint32_t PassiveMulticastManager::FreeSlot() const
{
    for (uint32_t slot = 1; slot <= kMostDevices; ++slot) {
        if (!FindDeviceByIndex(slot))
            return slot;
    }
    return 0;
}

NtStatus PassiveMulticastManager::AddVirtualDevice(const VirtualMCDeviceConfig& config)
{
    const std::lock_guard lock(m_configMutex);
    if (!IsStarted())
        return kStatusNoSuchDevice;
    const uint32_t slot = FreeSlot();
    if (slot == 0 || FindDevice(config.cameraAddress))
        return kStatusFailed;
    const auto device = std::make_shared<CVirtualMCDevice>(config, slot, static_cast<ReceiverHost&>(*this));
    if (const NtStatus status = device->Start())
        return status;
    {
        const std::lock_guard tableLock(m_tableMutex);
        m_devices[config.cameraAddress] = device;
    }
    NotifyDeviceChange();
    return kStatusSuccess;
}

NtStatus PassiveMulticastManager::RemoveVirtualDevice(uint32_t cameraAddress)
{
    const std::lock_guard lock(m_configMutex);
    if (!IsStarted())
        return kStatusNoSuchDevice;
    const DevicePtr device = FindDevice(cameraAddress);
    return device ? Remove(device) : kStatusFailed;
}

NtStatus PassiveMulticastManager::Remove(const DevicePtr& device)
{
    NtStatus status = kStatusNotReady;
    if (!device->state.IsInUse()) {
        std::unique_lock lock(m_tableMutex);
        m_devices.erase(device->config.cameraAddress);
        lock.unlock();
        status = device->Stop();
    }
    NotifyDeviceChange();
    return status;
}

NtStatus PassiveMulticastManager::RemoveAllVirtualDevices()
{
    const std::lock_guard lock(m_configMutex);
    const std::vector<DevicePtr> devices = GetDevices();
    if (std::ranges::any_of(devices, [](const auto& device) { return device->state.IsInUse(); }))
        return kStatusBusy;
    for (const DevicePtr& device : devices) {
        if (const NtStatus status = Remove(device))
            return status;
    }
    return kStatusSuccess;
}

NtStatus PassiveMulticastManager::LoadVirtualDevices()
{
    const std::lock_guard lock(m_configMutex);
    if (!IsStarted())
        return kStatusNoSuchDevice;
    std::vector<VirtualMCDeviceConfig> configs;
    NtStatus status = ReadVirtualDeviceConfigs(&configs);
    for (size_t i = 0; i < configs.size() && !status; ++i)
        status = AddVirtualDevice(configs[i]);
    return status;
}

NtStatus PassiveMulticastManager::StoreVirtualDevices()
{
    const std::lock_guard lock(m_configMutex);
    if (!IsStarted())
        return kStatusNoSuchDevice;
    std::vector<VirtualMCDeviceConfig> configs;
    for (const DevicePtr& device : GetDevices())
        configs.push_back(device->config);
    return WriteVirtualDeviceConfigs(configs);
}

NtStatus PassiveMulticastManager::OpenDevice(uint32_t slot, DevicePtr* device)
{
    const std::lock_guard lock(m_configMutex); // nobody removes it meanwhile
    const DevicePtr found = FindDeviceByIndex(slot);
    if (!found)
        return kStatusInvalidParameter;
    if (found->state.SetInUse(true) == kStatusFailed)
        return kStatusBusy;
    *device = found;
    return kStatusSuccess;
}

void PassiveMulticastManager::CloseDevice(const DevicePtr& device)
{
    device->state.SetInUse(false);
}

DevicePtr PassiveMulticastManager::FindDevice(uint32_t cameraAddress) const
{
    const std::lock_guard lock(m_tableMutex);
    const auto found = m_devices.find(cameraAddress);
    return found == m_devices.end() ? nullptr : found->second;
}

DevicePtr PassiveMulticastManager::FindDeviceByIndex(uint32_t slot) const
{
    const std::lock_guard lock(m_tableMutex);
    const auto found =
        std::ranges::find_if(m_devices, [&](const auto& entry) { return entry.second->slot == slot; });
    return found == m_devices.end() ? nullptr : found->second;
}

std::vector<DevicePtr> PassiveMulticastManager::GetDevices() const
{
    const std::lock_guard lock(m_tableMutex);
    std::vector<DevicePtr> devices;
    for (const auto& [address, device] : m_devices)
        devices.push_back(device);
    return devices;
}

void PassiveMulticastManager::OnMessage(const oslib::Datagram& datagram, const platform::Adapter& adapter)
{
    if (const DevicePtr device = FindDevice(datagram.source.address))
        device->OnMessagePacket(datagram, adapter);
}

void PassiveMulticastManager::OnStream(DatagramBatch batch)
{
    while (!batch.empty()) {
        const uint32_t camera = batch.begin()->source.address;
        DatagramBatch own =
            batch.TakeIf([&](const auto& datagram) { return datagram.source.address == camera; });
        if (const DevicePtr device = FindDevice(camera))
            device->OnStreamPackets(std::move(own));
    }
}

NtStatus PassiveMulticastManager::JoinMulticastGroup(uint32_t group, uint32_t cameraAddress)
{
    return m_listeners.JoinGroup(group, cameraAddress);
}

NtStatus PassiveMulticastManager::LeaveMulticastGroup(uint32_t group, uint32_t cameraAddress)
{
    return m_listeners.LeaveGroup(group, cameraAddress);
}

void PassiveMulticastManager::NotifyDeviceChange()
{
    devicedriver::SystemDrivers().GetPassiveMulticastDriver()->listener.Signal();
}

}
