#include "devicedriver/multicast/config.h"

#include "platform/network.h"
#include "platform/registry.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <sstream>

namespace multicast {
namespace {

constexpr const char* kParameters = "Parameters";
constexpr const char* kCount = "PmcNumVirtualDevices";
constexpr const char* kEnabled = "PmcEnabled";
constexpr uint32_t kNoAddress = 0xFFFFFFFF;
constexpr NtStatus kSettingOutOfReach = kStatusBusy; // in its other meaning: access denied

platform::RegistryKey Settings()
{
    return {platform::Root::User, platform::kLibraryKey};
}

std::string EntryName(uint32_t index)
{
    return "PmcVirtualDevice" + std::to_string(index);
}

uint32_t ToNumber(const std::string& digits)
{
    return std::min<unsigned long>(std::strtoul(digits.c_str(), nullptr, 10), UINT32_MAX);
}

}

bool VirtualMCDeviceConfig::IsValid() const
{
    return multicastAddress != kNoAddress && cameraAddress != kNoAddress && cameraId != UINT32_MAX &&
           receiveMode >= 1 && receiveMode <= 4;
}

std::optional<VirtualMCDeviceConfig> ParseVirtualDeviceConfig(const std::string& text)
{
    std::istringstream stream(text);
    std::array<std::string, 4> fields;
    for (size_t i = 0; i < fields.size(); ++i) {
        if (!std::getline(stream, fields[i], i + 1 < fields.size() ? ',' : '\0'))
            return std::nullopt;
    }
    const VirtualMCDeviceConfig config{.multicastAddress = platform::ParseAddress(fields[2]),
                                       .cameraAddress = platform::ParseAddress(fields[1]),
                                       .cameraId = ToNumber(fields[0]),
                                       .receiveMode = ToNumber(fields[3])};
    return config.IsValid() ? std::optional(config) : std::nullopt;
}

std::string FormatVirtualDeviceConfig(const VirtualMCDeviceConfig& config)
{
    return std::to_string(config.cameraId) + "," + platform::FormatAddress(config.cameraAddress) + "," +
           platform::FormatAddress(config.multicastAddress) + "," + std::to_string(config.receiveMode);
}

NtStatus ReadPmcEnabled(bool* enabled)
{
    uint32_t value = 0;
    if (Settings().ReadDword(kParameters, kEnabled, &value) != 0)
        return kSettingOutOfReach;
    *enabled = value != 0;
    return kStatusSuccess;
}

NtStatus WritePmcEnabled(bool enabled)
{
    return Settings().WriteDword(kParameters, kEnabled, enabled) == 0 ? kStatusSuccess : kSettingOutOfReach;
}

NtStatus ReadVirtualDeviceConfigs(std::vector<VirtualMCDeviceConfig>* configs)
{
    configs->clear();
    const platform::RegistryKey settings = Settings();
    uint32_t count = 0;
    if (settings.ReadDword(kParameters, kCount, &count) != 0)
        return kSettingOutOfReach;
    for (uint32_t i = 0; i < count; ++i) {
        std::string text;
        if (settings.ReadString(kParameters, EntryName(i), &text) != 0)
            return kSettingOutOfReach;
        const auto config = ParseVirtualDeviceConfig(text);
        if (!config)
            return kStatusInvalidParameter;
        configs->push_back(*config);
    }
    return kStatusSuccess;
}

NtStatus WriteVirtualDeviceConfigs(const std::vector<VirtualMCDeviceConfig>& configs)
{
    platform::RegistryKey settings = Settings();
    uint32_t old = 0;
    settings.ReadDword(kParameters, kCount, &old);
    // Ends at the first entry that is not there: the count may be wrong.
    for (uint32_t i = 0; i < old && settings.DeleteValue(kParameters, EntryName(i)) == 0; ++i) {
    }

    uint32_t written = 0;
    while (written < configs.size() && settings.WriteString(kParameters, EntryName(written),
                                                            FormatVirtualDeviceConfig(configs[written])) == 0)
        ++written;
    const bool counted = settings.WriteDword(kParameters, kCount, written) == 0;
    return counted && written == configs.size() ? kStatusSuccess : kSettingOutOfReach;
}

}
