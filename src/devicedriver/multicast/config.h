// Which cameras of other hosts the user wants to watch, as told and as kept in the settings.
#pragma once

#include "devicedriver/multicast/capture_engine.h"
#include "oslib/nt_status.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace multicast {

struct VirtualMCDeviceConfig
{
    uint32_t multicastAddress = 0; // addresses as they travel
    uint32_t cameraAddress = 0;    // tells the cameras apart
    uint32_t cameraId = 0;
    uint32_t receiveMode = 0; // 1 to 4

    bool IsValid() const;
    IncompleteFrames GetIncompleteFrames() const { return static_cast<IncompleteFrames>(receiveMode - 1); }
    bool operator==(const VirtualMCDeviceConfig&) const = default;
};

// "7,192.168.0.20,239.1.1.1,1": camera id, camera, group, mode.
std::optional<VirtualMCDeviceConfig> ParseVirtualDeviceConfig(const std::string& text);
std::string FormatVirtualDeviceConfig(const VirtualMCDeviceConfig& config);

// The user's settings
NtStatus ReadPmcEnabled(bool* enabled);
NtStatus WritePmcEnabled(bool enabled);
NtStatus ReadVirtualDeviceConfigs(std::vector<VirtualMCDeviceConfig>* configs);
NtStatus WriteVirtualDeviceConfigs(const std::vector<VirtualMCDeviceConfig>& configs);

}
