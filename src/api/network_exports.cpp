// Cameras and adapters on the network: what needs no open camera. No lock, no log, no error box.
#include "api/frame.h"
#include "api/multicast_commands.h"
#include "base/return_codes.h"
#include "core/library.h"
#include "device/device.h"
#include "devicedriver/network_requests.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

using namespace devicedriver;

// Turns the application's calls about network cameras and adapters into driver requests. Each
// function checks its arguments, names its camera or adapter and sends bytes, either directly
// through Send or by way of the command tables, where Find picks a row and Run checks the size and
// sends. Driver statuses are translated into API codes on the way back. No state is kept here
// between calls. Two paths do depend on an open camera: the configuration mode, and device
// information asked for by handle.
constexpr uint32_t kMostData = 1450; // of a datagram that carries a configuration

// Both parts matter: a plain camera handle lacks the flag, and a flagged number below
// kFirstNetworkId counts as USB in vy_IpConfig.
bool IsNetworkId(uint32_t id)
{
    return id & VY_BY_DEVICE && (id & ~uint32_t{VY_BY_DEVICE}) >= kFirstNetworkId;
}

// Doesn't check the identifier. Callers must have passed it through IsNetworkId first.
NetworkTarget CameraOf(uint32_t id)
{
    return NetworkTarget::Device(id & ~uint32_t{VY_BY_DEVICE});
}

// A view, not a copy: the data must stay alive until the request has been sent.
std::span<const uint8_t> Bytes(const void* data, size_t size)
{
    return {static_cast<const uint8_t*>(data), size};
}

// The type of the value decides how many bytes go out: a uint8_t sends one, an array of three
// uint32_t sends 12.
template <class Value>
int32_t Send(uint32_t code, const NetworkTarget& target, const Value& value)
{
    return WithoutFrame(
        [&] { return NtStatusToApiCode(SendConfiguration(code, target, Bytes(&value, sizeof value))); });
}

// The commands of adapters and cameras. A write takes its first bytes, or all that the caller gives.
struct ConfigurationCommand
{
    // Together the key that Find looks for, so one command may have a row for reading and another
    // for writing.
    uint32_t write, command;
    // Both bounds are inclusive and apply to the size that the caller states, not to what is sent.
    uint32_t least, most; // bytes
    uint32_t request;
    uint32_t taken = 0; // 0: all
    // Runs only after the size check, so it may read as many bytes as the row's lower bound
    // promises.
    bool (*accepts)(const uint8_t* data) = nullptr;
};

// As an upper bound it refuses nothing, since no uint32_t is greater.
constexpr uint32_t kAnySize = UINT32_MAX;

// Copied instead of read through a cast pointer, because the caller's buffer need not be aligned
// for a word.
uint32_t WordOf(const uint8_t* data)
{
    uint32_t word;
    std::memcpy(&word, data, sizeof word);
    return word;
}

// Example: a write of 10 bytes with VY_ADAPTER_SET_LINK passes the size check, its first word must
// be 100 or 1000, and just those 4 bytes are sent. With 3 bytes it is refused before the word is
// read.
constexpr ConfigurationCommand kAdapterCommands[] = {
    {0, 5, 8, 8, request::AdapterLimits},
    {0, VY_ADAPTER_BLOCK, 0, kMostData, request::ReadAdapter},
    {1, VY_ADAPTER_SET_AUTO_IP, 12, kAnySize, request::AutomaticIp, 12},
    {1, VY_ADAPTER_SET_LINK, 4, kAnySize, request::AdapterSpeed, 4,
     [](const uint8_t* data) { return WordOf(data) == 100 || WordOf(data) == 1000; }},
    {1, VY_ADAPTER_SET_FILTER, 4, kAnySize, request::PacketFilter, 4,
     [](const uint8_t* data) { return WordOf(data) < 3; }},
    {1, VY_ADAPTER_BLOCK, 0, kMostData, request::WriteAdapter},
    {1, VY_ADAPTER_SET_DHCP, 4, kAnySize, request::DhcpState, 4},
    {1, 0x10002, 4, kAnySize, request::AdapterOption, 4},
};

// Consulted only when the adapter is told by MAC address, and before the common table.
constexpr ConfigurationCommand kAdapterByMacCommands[] = {
    {1, VY_ADAPTER_SET_MULTICAST, 1, kAnySize, request::AdapterSwitch, 1,
     [](const uint8_t* data) { return *data < 2; }},
};

// Mode, device information and firmware have no row here, as vy_AccessDeviceCfg handles them
// before it searches.
constexpr ConfigurationCommand kCameraCommands[] = {
    {0, VY_DEVICE_CFG_BLOCK, 0, kMostData, request::DeviceConfiguration},
    {1, VY_DEVICE_CFG_SET_IP, 12, kAnySize, request::PersistentIp, 12},
    {1, VY_DEVICE_CFG_SET_CAMERA_ID, 1, kMostData, request::NetworkCameraId},
    {1, VY_DEVICE_CFG_BLOCK, 0, kMostData, request::WriteDeviceConfiguration},
};

// The result points into one of the constant tables, so it stays valid. Null means that no row has
// this pair.
const ConfigurationCommand* Find(std::span<const ConfigurationCommand> commands, uint32_t write,
                                 uint32_t command)
{
    const auto found = std::ranges::find_if(
        commands, [&](const auto& each) { return each.write == write && each.command == command; });
    return found == commands.end() ? nullptr : &*found;
}

int32_t Run(const ConfigurationCommand& command, const NetworkTarget& target, void* data, uint32_t size)
{
    // Must come before the row's own check, which reads the data without asking for its size.
    if (size < command.least || size > command.most)
        return VY_ERROR_PARAMETER;
    auto* const bytes = static_cast<uint8_t*>(data);
    if (command.accepts && !command.accepts(bytes))
        return VY_ERROR_PARAMETER;
    const std::span<uint8_t> whole(bytes, size);
    // A read uses the caller's buffer twice, for the question and for the answer. A write passes
    // an empty answer, so its buffer is left alone.
    return NtStatusToApiCode(SendConfiguration(command.request, target,
                                               whole.first(command.taken ? command.taken : size),
                                               command.write ? std::span<uint8_t>{} : whole));
}

// Null data is allowed with size 0. Whether an empty buffer makes sense is left to the bounds of
// each command.
bool IsAccess(uint32_t write, const void* data, uint32_t size)
{
    return write <= 1 && (size == 0 || data);
}

// What is common to adapters told by number and by MAC address.
int32_t AccessAdapter(const NetworkTarget& target, uint32_t write, uint32_t command, void* data,
                      uint32_t size)
{
    constexpr uint32_t leastStatistics = 384;
    // Apart from the table because it goes through QueryAdapter, which fills the buffer, and not
    // through SendConfiguration.
    if (!write && command == VY_ADAPTER_GET_STATISTICS) {
        if (size < leastStatistics)
            return VY_ERROR_PARAMETER;
        return NtStatusToApiCode(
            QueryAdapter(request::AdapterStatistics, target, {static_cast<uint8_t*>(data), size}));
    }
    const ConfigurationCommand* const found = Find(kAdapterCommands, write, command);
    return found ? Run(*found, target, data, size) : VY_ERROR_NOT_SUPPORTED;
}

// A handle that is disguised as a device identifier: 1000 + handle, with bit 0x4000.
int32_t AccessConfigurationMode(uint32_t id, uint32_t write, void* data, uint32_t size)
{
    constexpr uint32_t isHandle = 0x4000;
    uint32_t handle = id & ~uint32_t{VY_BY_DEVICE};
    // Example: handle 3 arrives as 1003 + 0x4000 = 17387. Less 1000 that is 16387, or 0x4003, and
    // without the bit it is 3 again.
    if (handle & isHandle)
        handle = (handle - kFirstNetworkId) & ~isHandle;
    return Call("vy_AccessDeviceCfg", handle, [&](CDevice& device) -> Answer {
        // The caller's check lets null through when the size is 0, so both are tested again before
        // the word is touched.
        if (!data || size < sizeof(uint32_t))
            return kInvalidParameter;
        if (!write) {
            const uint32_t mode = device.base.GetDeviceCfgMode();
            std::memcpy(data, &mode, sizeof mode);
            return kSuccess;
        }
        return device.base.SetDeviceCfgMode(WordOf(static_cast<uint8_t*>(data)),
                                            static_cast<uint16_t>(device.link.GetPixelClock()));
    });
}

// The driver takes firmware only behind this word.
int32_t WriteStarterFirmware(uint32_t id, const void* data, uint32_t size)
{
    constexpr uint32_t guard = 0x5C3F3F5C, mostFirmware = 64 << 20;
    // Tested before the addition below, which keeps both the sum and the allocation bounded.
    if (size > mostFirmware)
        return VY_ERROR_PARAMETER;
    // Guard word and firmware must go out as one block, hence a new buffer of 4 bytes more than
    // the firmware.
    std::vector<uint8_t> guarded(sizeof guard + size);
    std::memcpy(guarded.data(), &guard, sizeof guard);
    std::ranges::copy(Bytes(data, size), guarded.begin() + sizeof guard);
    return NtStatusToApiCode(SendConfiguration(request::StarterFirmware, CameraOf(id), guarded));
}

}

int32_t vy_GetCameraList(VY_CAMERA_LIST* list)
{
    return WithoutFrame([&]() -> int32_t {
        if (!list)
            return VY_ERROR_PARAMETER;
        // The public structure is filled in place through the internal type, so the two layouts
        // must stay alike.
        return TranslateReturnCode(
            GetLibrary().GetCameraList(reinterpret_cast<CameraListRecord*>(list), AllTechnologies));
    });
}

int32_t vy_DeviceInfo(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return WithoutFrame([&]() -> int32_t {
        if (command != VY_DEVICE_INFO_GET || !parameter || size != sizeof(VY_DEVICE_INFO))
            return VY_ERROR_PARAMETER;
        uint32_t deviceId = camera & ~uint32_t{VY_BY_DEVICE};
        // Without the flag the number is a handle, and the identifier is asked from the camera
        // opened under it.
        if (!(camera & VY_BY_DEVICE)) {
            int32_t opened = 0;
            if (vy_GetDeviceID(camera, &opened) != 0)
                return VY_ERROR_PARAMETER;
            deviceId = static_cast<uint32_t>(opened);
        }
        return NtStatusToApiCode(
            ReadDeviceInformation(deviceId, static_cast<DeviceInformationRecord*>(parameter)));
    });
}

int32_t vy_GetEthDeviceInfo(uint32_t id, VY_DEVICE_INFO* info, uint32_t size)
{
    // The order of these three checks decides which code a caller sees when several things are
    // wrong.
    if (!info)
        return VY_ERROR_PARAMETER;
    if (size != sizeof *info)
        return VY_ERROR_STRUCT_SIZE;
    if (!IsNetworkId(id))
        return VY_ERROR_NOT_SUPPORTED;
    return WithoutFrame([&] {
        const uint32_t deviceId = id & ~uint32_t{VY_BY_DEVICE};
        auto* const record = reinterpret_cast<DeviceInformationRecord*>(info);
        return NtStatusToApiCode(deviceId >= kFirstZentId ? ReadDeviceInformation(deviceId, record)
                                                          : ReadNetworkCamera(CameraOf(id).number, record));
    });
}

int32_t vy_IpConfig(int32_t id, VY_MAC mac, uint32_t command, void* parameter, uint32_t size)
{
    return WithoutFrame([&]() -> int32_t {
        constexpr uint32_t networkOnly = 0xB0100;
        if (id < -1 || !parameter || size == 0)
            return VY_ERROR_PARAMETER;
        // An id of -1 is valid but not USB. It goes on to ConfigureIp together with the MAC
        // address.
        const bool usb = id >= 0 && id < static_cast<int32_t>(kFirstNetworkId);
        if (usb && command == 0) { // which commands there are: none
            if (size != sizeof(uint32_t))
                return VY_ERROR_PARAMETER;
            std::memset(parameter, 0, size);
            return 0;
        }
        // One common bit with the mask is enough for a refusal.
        if (usb && command & networkOnly)
            return VY_ERROR_NOT_SUPPORTED;
        // Kept in a variable so that the groups can be followed before the outcome of ConfigureIp
        // is returned.
        const NtStatus status = ConfigureIp(id, mac.bytes, command, {static_cast<uint8_t*>(parameter), size});
        if (command == VY_IP_CONFIG_SET_MULTICAST)
            multicast::FollowGroups();
        return NtStatusToApiCode(status);
    });
}

int32_t vy_SetPersistentIpCfg(uint32_t id, const void* config, uint32_t size)
{
    if (!config)
        return VY_ERROR_PARAMETER;
    if (size != 12)
        return VY_ERROR_STRUCT_SIZE;
    if (!IsNetworkId(id))
        return VY_ERROR_NOT_SUPPORTED;
    uint32_t addresses[3];
    std::memcpy(addresses, config, sizeof addresses);
    return Send(request::PersistentIp, CameraOf(id), addresses);
}

int32_t vy_SetAutoCfgIpSetup(uint32_t adapter, const void* config, uint32_t size)
{
    if (!config)
        return VY_ERROR_PARAMETER;
    if (size != 12)
        return VY_ERROR_STRUCT_SIZE;
    // Only the first 8 of the 12 bytes come from the caller, and the third word goes out as
    // 0xFFFFFFFF. The same request through vy_AccessAdapterCfg carries the caller's third word.
    uint32_t range[] = {0, 0, 0xFFFFFFFF};
    std::memcpy(range, config, 8);
    return Send(request::AutomaticIp, NetworkTarget(adapter), range);
}

int32_t vy_AccessAdapterCfg(uint32_t adapter, uint32_t write, uint32_t command, void* data, uint32_t size)
{
    return WithoutFrame([&]() -> int32_t {
        return IsAccess(write, data, size) ? AccessAdapter(NetworkTarget(adapter), write, command, data, size)
                                           : VY_ERROR_PARAMETER;
    });
}

int32_t vy_AccessAdapterCfgByMAC(const uint8_t* mac, uint32_t write, uint32_t command, void* data,
                                 uint32_t size)
{
    return WithoutFrame([&]() -> int32_t {
        constexpr uint32_t wholeSize = 160;
        if (!mac || !IsAccess(write, data, size))
            return VY_ERROR_PARAMETER;
        const NetworkTarget target(mac);
        // Exists only for adapters told by MAC address and wants exactly 160 bytes, unlike the
        // table's commands, which have a range.
        if (!write && command == VY_ADAPTER_GET_INFO) {
            return size == wholeSize ? NtStatusToApiCode(QueryAdapter(request::AdapterByMac, target,
                                                                      {static_cast<uint8_t*>(data), size}))
                                     : VY_ERROR_PARAMETER;
        }
        if (const ConfigurationCommand* const found = Find(kAdapterByMacCommands, write, command))
            return Run(*found, target, data, size);
        return AccessAdapter(target, write, command, data, size);
    });
}

int32_t vy_AccessDeviceCfg(uint32_t id, uint32_t write, uint32_t command, void* data, uint32_t size)
{
    return WithoutFrame([&]() -> int32_t {
        if (!IsAccess(write, data, size))
            return VY_ERROR_PARAMETER;
        if (!IsNetworkId(id))
            return VY_ERROR_NOT_SUPPORTED;
        // Follows the identifier check, so a disguised handle must also carry VY_BY_DEVICE and be
        // large enough to look like a network camera.
        if (command == VY_DEVICE_CFG_MODE)
            return AccessConfigurationMode(id, write, data, size);
        if (!write && command == VY_DEVICE_CFG_GET_INFO) {
            // A larger buffer is fine here, but the exact size is passed on because
            // vy_GetEthDeviceInfo refuses any other.
            return size < sizeof(VY_DEVICE_INFO)
                       ? VY_ERROR_PARAMETER
                       : vy_GetEthDeviceInfo(id, static_cast<VY_DEVICE_INFO*>(data), sizeof(VY_DEVICE_INFO));
        }
        if (write && command == VY_DEVICE_CFG_SET_FIRMWARE)
            return WriteStarterFirmware(id, data, size);
        const ConfigurationCommand* const found = Find(kCameraCommands, write, command);
        return found ? Run(*found, CameraOf(id), data, size) : VY_ERROR_NOT_SUPPORTED;
    });
}

int32_t vy_SetStarterFirmware(uint32_t id, const void* firmware, uint32_t count)
{
    return WithoutFrame([&]() -> int32_t {
        if (!firmware || count == 0)
            return VY_ERROR_PARAMETER;
        return IsNetworkId(id) ? WriteStarterFirmware(id, firmware, count) : VY_ERROR_NOT_SUPPORTED;
    });
}

int32_t vy_SetPacketFilter(uint32_t adapter, uint32_t filter)
{
    // The same limit as in the adapter table. The two must change together.
    return filter < 3 ? Send(request::PacketFilter, NetworkTarget(adapter), filter) : VY_ERROR_PARAMETER;
}

int32_t vy_SetDHCP_Status(const uint8_t* mac, uint32_t on)
{
    return mac ? Send(request::DhcpState, NetworkTarget(mac), on) : VY_ERROR_PARAMETER;
}

int32_t vy_SetCameraID_Eth(uint32_t id, uint8_t camera_id)
{
    if (!IsNetworkId(id))
        return VY_ERROR_NOT_SUPPORTED;
    // Leaves 1 to 254.
    if (camera_id == 0 || camera_id == 255)
        return VY_ERROR_PARAMETER;
    return Send(request::NetworkCameraId, CameraOf(id), camera_id);
}

int32_t vy_FetchRegistryValues(void)
{
    return WithoutFrame([] {
        bool heard = false;
        for (const uint32_t technology : {GigE, Usb}) {
            uint32_t nothing = 0;
            // The |= always evaluates its right side, so both drivers are asked even when the
            // first has answered. One success is enough.
            heard |=
                AskDriver(technology, request::FetchRegistry, &nothing, sizeof nothing) == kStatusSuccess;
        }
        return heard ? VY_OK : VY_ERROR_UNSPECIFIED;
    });
}

int32_t vy_FetchTCPIP_Setup(void)
{
    return WithoutFrame([] { return NtStatusToApiCode(AskDriver(GigE, request::FetchIpSetup, nullptr, 0)); });
}

int32_t vy_Multicast(uint32_t id, uint32_t command, void* parameter, uint32_t size)
{
    return WithoutFrame([&]() -> int32_t {
        return TranslateReturnCode(multicast::MulticastCommand(id, command, parameter, size));
    });
}
