// Cameras that another host controls and that this one watches: the receiver and its virtual devices.
#pragma once

#include "devicedriver/multicast/adapters.h"
#include "devicedriver/multicast/capture_engine.h"
#include "devicedriver/multicast/config.h"
#include "devicedriver/multicast/reassembly.h"
#include "devicedriver/multicast/receive_state.h"
#include "devicedriver/user_space/remote_event.h"

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace multicast {

// One watched camera.
class CVirtualMCDevice
{
public:
    // Numbered from 1, as the technology's drivers know it.
    CVirtualMCDevice(const VirtualMCDeviceConfig& config, uint32_t slot, ReceiverHost& host);
    ~CVirtualMCDevice();

    NtStatus Start();
    NtStatus Stop(); // kStatusBusy: somebody has it open

    NtStatus OnMessagePacket(const oslib::Datagram& datagram, const platform::Adapter& adapter);
    NtStatus OnStreamPackets(DatagramBatch batch);

    const VirtualMCDeviceConfig config;
    const uint32_t slot;
    devicedriver::DeviceEvents events;
    PMCDeviceState state;
    CPMCCaptureEngine engine;

private:
    CStreamChannelWorker m_worker;
    std::atomic<bool> m_running{false};
};

using DevicePtr = std::shared_ptr<CVirtualMCDevice>;

class PassiveMulticastManager : private DatagramSink, private ReceiverHost
{
public:
    static constexpr uint32_t kFirstDeviceId = 1501, kMostDevices = 254;

    NtStatus Start(); // on the adapters that are there now
    NtStatus Stop();  // kStatusBusy: a camera is open
    void End();       // also then
    bool IsStarted() const { return m_listeners.IsStarted(); }

    NtStatus AddVirtualDevice(const VirtualMCDeviceConfig& config);
    NtStatus RemoveVirtualDevice(uint32_t cameraAddress);
    NtStatus RemoveAllVirtualDevices();
    NtStatus LoadVirtualDevices(); // those that the settings keep
    NtStatus StoreVirtualDevices();

    // For the drivers
    NtStatus OpenDevice(uint32_t slot, DevicePtr* device);
    void CloseDevice(const DevicePtr& device);

    // Null: there is none.
    DevicePtr FindDevice(uint32_t cameraAddress) const;
    DevicePtr FindDeviceByIndex(uint32_t slot) const;
    DevicePtr FindDeviceById(uint32_t deviceId) const
    {
        return FindDeviceByIndex(deviceId - kFirstDeviceId + 1);
    }
    std::vector<DevicePtr> GetDevices() const; // by camera address

private:
    void OnMessage(const oslib::Datagram& datagram, const platform::Adapter& adapter) override;
    void OnStream(DatagramBatch batch) override;
    NtStatus JoinMulticastGroup(uint32_t group, uint32_t cameraAddress) override;
    NtStatus LeaveMulticastGroup(uint32_t group, uint32_t cameraAddress) override;
    void NotifyDeviceChange() override;

    uint32_t FreeSlot() const; // 0: none
    NtStatus Remove(const DevicePtr& device);
    void StopReceiver();

    Listeners m_listeners{*this};
    std::recursive_mutex m_configMutex;      // of all that changes the receiver or its devices
    mutable std::mutex m_tableMutex;         // held for single look-ups; listeners use it for each batch
    std::map<uint32_t, DevicePtr> m_devices; // by camera address
};

PassiveMulticastManager& GetPassiveMulticastManager(); // made at the first call

}
