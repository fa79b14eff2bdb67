// What a watched camera has told about itself, and what follows: whether it can be opened, and whether this
// host takes part in its group.
#pragma once

#include "devicedriver/multicast/config.h"
#include "devicedriver/multicast/protocol.h"
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "platform/network.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <span>

namespace multicast {

// What receive states ask of the receiver.
struct ReceiverHost
{
    virtual ~ReceiverHost() = default;
    virtual NtStatus JoinMulticastGroup(uint32_t group, uint32_t cameraAddress) = 0;
    virtual NtStatus LeaveMulticastGroup(uint32_t group, uint32_t cameraAddress) = 0;
    virtual void NotifyDeviceChange() = 0; // the list of cameras
};

class PMCDeviceState
{
public:
    PMCDeviceState(const VirtualMCDeviceConfig& config, ReceiverHost& host) : m_config(config), m_host(host)
    {
    }
    ~PMCDeviceState();

    NtStatus Begin(); // forgets everything and joins the group
    NtStatus HandleMessagePacket(std::span<const uint8_t> datagram);
    void SetAdapter(const platform::Adapter& adapter); // on which the camera was heard
    void SetImageInfo(const ImageInfo& info);
    NtStatus SetInUse(bool inUse); // kStatusFailed: it is so already

    bool IsInUse() const;
    bool IsLost() const; // another camera answers at its address
    bool IsAvailable() const;
    std::optional<DeviceInfo> GetDeviceInfo() const;
    std::optional<ImageInfo> GetImageInfo() const;
    uint64_t GetPixelType() const; // 0: not known yet

    // Leave alone what the camera has not told.
    void FillCameraListEntry(CameraInfoRecord& entry) const;
    DeviceInformationRecord GetDeviceRecord() const;

private:
    bool Available() const;
    NtStatus OnDeviceInfo(const DeviceInfo& info);
    NtStatus UpdateMembership(bool leave = false);

    const VirtualMCDeviceConfig& m_config;
    ReceiverHost& m_host;

    mutable std::mutex m_mutex;
    std::optional<DeviceInfo> m_device;
    std::optional<ImageInfo> m_image;
    std::optional<platform::Adapter> m_adapter;
    bool m_lost = false, m_inUse = false, m_joined = false;
};

}
