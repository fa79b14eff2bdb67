/*
 * Carries out multicast commands on two paths, chosen by bits of the command: one reads and
 * changes the group and the switch of cameras that this host controls, the other runs the receiver
 * for cameras of other hosts. Beside them, a single HostGroups object keeps this host in the
 * groups that its open cameras stream to, with one mutex over its socket, memberships and map of
 * cameras. A change of configuration ends in FollowGroups, which reads each open camera again and
 * joins or leaves to match.
 */
#include "api/multicast_commands.h"

#include "api/frame.h"
#include "base/board_types.h"
#include "base/errors.h"
#include "core/library.h"
#include "device/device.h"
#include "devicedriver/camera_list.h"
#include "devicedriver/multicast/manager.h"
#include "devicedriver/network_requests.h"
#include "devicedriver/system_drivers.h"
#include "oslib/group_memberships.h"
#include "oslib/udp_socket.h"
#include "platform/network.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

namespace multicast {
namespace {

using devicedriver::NetworkTarget;

constexpr uint32_t kMulticastEnabled = 0x80; // flag of a device information
constexpr uint32_t kNoAddress = 0xFFFFFFFF;

// Addresses are kept as they travel: the first number is the low byte.
bool IsGroup(uint32_t address)
{
    const uint32_t first = address & 0xFF;
    return address != kNoAddress && first >= 224 && first <= 239;
}

// The driver writes straight into the public structure, so VY_DEVICE_INFO and
// DeviceInformationRecord must keep the same layout.
int32_t ReadInfo(uint32_t deviceId, VY_DEVICE_INFO& info)
{
    if (!camera_list::IsGigEDeviceId(deviceId))
        return kInvalidParameter;
    return NtStatusToErrorCode(
        devicedriver::ReadDeviceInformation(deviceId, reinterpret_cast<DeviceInformationRecord*>(&info)));
}

// ---- Groups of this host's own cameras

class HostGroups
{
public:
    static HostGroups& Instance()
    {
        // Never deleted, so no destructor takes the mutex or the socket away from a thread that is
        // still running when the process ends.
        static HostGroups& groups = *new HostGroups;
        return groups;
    }

    // The camera sends its images to that group now.
    int32_t Join(uint32_t handle, uint32_t group, uint32_t adapter)
    {
        const std::lock_guard lock(m_mutex);
        // The handle is tested with the mutex held. A Leave for a camera being closed either came
        // before, and then the test fails, or waits and removes what is entered here.
        if (GetLibrary().CheckCameraHandle(handle) != kSuccess)
            return kInvalidHandle; // closed in the meantime: it has left already
        // The socket exists only while a camera needs it. One that was opened but could not be
        // bound is closed again, so the next Join starts from the beginning.
        if (!m_socket.IsOpen()) {
            if (const NtStatus status = Open()) {
                m_socket.Close();
                return NtStatusToErrorCode(status);
            }
        }
        const Membership wanted{group, adapter};
        // A camera is in one group at a time: the old one is given up before the new one is
        // joined.
        if (const auto known = m_cameras.find(handle); known != m_cameras.end() && known->second != wanted)
            Forget(known);
        // A group is joined once for each adapter, however many cameras stream to it. If cameras 1
        // and 2 share one, the second only adds an entry, and when camera 1 leaves, the entry of
        // camera 2 keeps the membership.
        const NtStatus status = IsWanted(wanted) ? kStatusSuccess : m_groups.Join(group, adapter);
        if (!status)
            m_cameras[handle] = wanted;
        // Needed here too: if the first join fails, the map is still empty and the socket just
        // opened must not stay.
        CloseIfUnused();
        return NtStatusToErrorCode(status);
    }

    void Leave(uint32_t handle)
    {
        const std::lock_guard lock(m_mutex);
        if (const auto known = m_cameras.find(handle); known != m_cameras.end())
            Forget(known);
        CloseIfUnused();
    }

private:
    // The adapter is part of the comparison, since the same group on two adapters means two
    // memberships.
    struct Membership
    {
        uint32_t group, adapter;
        bool operator==(const Membership&) const = default;
    };
    using Cameras = std::map<uint32_t, Membership>; // by handle

    NtStatus Open()
    {
        constexpr uint16_t port = 50000;
        NtStatus status = m_socket.Open();
        // Sharing the port has to be allowed before Bind, where it takes effect. The address 0
        // stands for all adapters.
        if (!status)
            status = m_socket.SetReuseAddress(true);
        return status ? status : m_socket.Bind({0, port});
    }

    bool IsWanted(const Membership& membership) const
    {
        return std::ranges::any_of(m_cameras,
                                   [&](const auto& camera) { return camera.second == membership; });
    }

    void Forget(Cameras::iterator camera)
    {
        // The copy is needed because erasing ends the life of the entry. The entry has to be gone
        // before IsWanted is asked, or the camera would count as its own reason to stay.
        const Membership left = camera->second;
        m_cameras.erase(camera);
        if (!IsWanted(left))
            m_groups.Leave(left.group, left.adapter);
    }

    // The library may be unloaded next.
    void CloseIfUnused()
    {
        if (!m_cameras.empty())
            return;
        // An empty object takes the place of the old memberships before the socket is closed, so
        // the next Join begins with neither.
        m_groups = {};
        m_socket.Close();
    }

    // Guards the three members below. The private functions expect it to be held already and must
    // not lock it themselves, as it is not recursive.
    std::mutex m_mutex;
    oslib::UdpSocket m_socket;
    oslib::GroupMemberships m_groups;
    Cameras m_cameras;
};

// Of network boards, the oldest streams to one host only, and watched cameras belong to another host.
bool CanStreamToGroup(uint8_t boardType)
{
    return boardType & 0x80 && boardType < board::kWatched && boardType != board::kGigEKD;
}

// Answers 0 when no device is behind the handle. In the case of an invalid handle the flag is not
// written, so callers have to start it as false.
uint32_t DeviceIdOf(uint32_t handle, bool& canStreamToGroup)
{
    CLibrary& library = GetLibrary();
    if (library.CheckCameraHandle(handle) != kSuccess)
        return 0;
    const std::shared_ptr<CDevice> device = library.GetDevice(handle);
    canStreamToGroup = device && CanStreamToGroup(device->link.board.type);
    return device ? device->GetDeviceId() : 0;
}

// ---- Cameras that this host controls

int32_t Configure(uint32_t deviceId, uint32_t group, bool enabled)
{
    // Group 0 removes the group and is accepted only while multicast is off; any other value has
    // to be a real group, even when it is off.
    if (group ? !IsGroup(group) : enabled)
        return kInvalidParameter;
    const uint8_t anyMac[6]{};
    uint8_t record[8]{0, 0, 0, 0, 1, enabled};
    std::memcpy(record, &group, sizeof group);
    const NtStatus status =
        devicedriver::ConfigureIp(static_cast<int32_t>(deviceId), anyMac, VY_IP_CONFIG_SET_MULTICAST, record);
    FollowGroups(); // the camera may be open
    return NtStatusToErrorCode(status);
}

// An open camera is told by a message. This host is in the group for as long as images go there.
int32_t SwitchOpenCamera(uint32_t handle, uint32_t deviceId, bool canStreamToGroup, bool enable)
{
    VY_DEVICE_INFO info{};
    if (const int32_t code = ReadInfo(deviceId, info))
        return code;
    if (enable && !IsGroup(info.group))
        return kInvalidParameter;
    HostGroups& groups = HostGroups::Instance();
    // The group is joined before the camera is told, so that its first images already find this
    // host there. If joining fails, the camera is left as it is.
    if (enable && canStreamToGroup) {
        if (const int32_t code = groups.Join(handle, info.group, info.adapter_ip))
            return code;
    }
    // This value remains if Call never gets to run the function below.
    int32_t code = kInvalidHandle; // closed in the meantime
    // So it is called in the logs.
    Call("AMCAPIInterface::SetMCEnabledPaired", handle, [&](CDevice& device) -> Answer {
        constexpr uint16_t number = 0xA740;
        CameraMessage message{number, {0, enable}};
        code = device.messages.Send(&message, 6);
        return code;
    });
    // If the message failed, the camera goes on as it was read above. A failed attempt to switch
    // on a camera that was off thus also takes back the join made a moment ago.
    const bool streamsToGroup = code == kSuccess ? enable : (info.flags & kMulticastEnabled) != 0;
    if (!streamsToGroup)
        groups.Leave(handle);
    return code;
}

// What a camera can do: bit 0 streams to a group, bit 1 can be switched while it is open.
int32_t GetCapabilities(uint32_t deviceId, uint32_t& bits)
{
    constexpr uint32_t firmwareAt = 20, switchesWhileOpen = 0x01040021;
    // A camera of another kind has no capabilities, which is an answer and not an error.
    bits = 0;
    if (!camera_list::IsGigEDeviceId(deviceId))
        return kSuccess;
    VY_DEVICE_INFO info{};
    if (const int32_t code = ReadInfo(deviceId, info))
        return code;
    // Some devices report type 0; the camera list then supplies the type. If it knows none either,
    // 0 remains and the camera counts as able to stream to a group.
    CameraInfoRecord camera{};
    const uint8_t type =
        info.type == 0 && devicedriver::SystemDrivers().FindCameraListEntry(deviceId, &camera) == kSuccess
            ? camera.boardType
            : info.type;
    if (type == board::kGigEKD)
        return kSuccess;
    uint32_t firmware = 0;
    std::memcpy(&firmware, reinterpret_cast<const uint8_t*>(&info) + firmwareAt, sizeof firmware);
    // The version is compared as one number: 0x01040020 gives 1, 0x01040021 gives 3.
    bits = firmware >= switchesWhileOpen ? 3 : 1;
    return kSuccess;
}

int32_t ControlledCameraCommand(uint32_t id, uint32_t command, void* parameter, uint32_t size)
{
    const bool byDevice = id & VY_BY_DEVICE;
    // Each of these commands uses a parameter of exactly four bytes, for the question, the answer
    // or both.
    if (command < VY_MULTICAST_SET_GROUP || command > VY_MULTICAST_CAPS || size != sizeof(uint32_t) ||
        !parameter)
        return kInvalidParameter;
    bool canStreamToGroup = false;
    const uint32_t deviceId = byDevice ? id & ~uint32_t{VY_BY_DEVICE} : DeviceIdOf(id, canStreamToGroup);
    if (!byDevice && deviceId == 0)
        return kInvalidHandle;
    // An open camera may be of another kind, such as USB. Device identifiers are tested later, in
    // ReadInfo or GetCapabilities.
    if (!byDevice && !camera_list::IsGigEDeviceId(deviceId))
        return kInvalidParameter;

    uint32_t value = 0;
    std::memcpy(&value, parameter, sizeof value);
    VY_DEVICE_INFO info{};
    int32_t code = kSuccess;
    // For an open camera, setting the group is refused and switching is done by message, so only
    // device identifiers get as far as Configure. Capabilities leave info zeroed, as nothing below
    // needs it for them.
    if (command == VY_MULTICAST_CAPS)
        code = GetCapabilities(deviceId, value);
    else if (!byDevice && command == VY_MULTICAST_SET_GROUP)
        return kNotSupported;
    else if (!byDevice && command == VY_MULTICAST_SET)
        return SwitchOpenCamera(id, deviceId, canStreamToGroup, value != 0);
    else
        code = ReadInfo(deviceId, info);
    if (code)
        return code;

    const bool enabled = info.flags & kMulticastEnabled;
    // Configure writes group and switch together, so the half that the command does not name is
    // taken from what was just read.
    if (command == VY_MULTICAST_SET_GROUP)
        return Configure(deviceId, value, enabled);
    if (command == VY_MULTICAST_SET)
        return Configure(deviceId, info.group, value != 0);
    if (command != VY_MULTICAST_CAPS)
        value = command == VY_MULTICAST_GET_GROUP ? info.group : enabled;
    std::memcpy(parameter, &value, sizeof value);
    return kSuccess;
}

// ---- Cameras that another host controls

// The network driver lets the streams of such cameras through. Without one, or for adapters that are not its
// own, there is nothing to switch.
int32_t SwitchAdapters(bool on)
{
    const uint8_t value = on;
    for (const platform::Adapter& adapter : platform::EthernetAdapters()) {
        const NtStatus status = devicedriver::SendConfiguration(
            request::AdapterSwitch, NetworkTarget(adapter.mac.data()), {&value, 1});
        // Such an adapter is passed over and the loop goes on. Any other failure ends it at once,
        // and adapters handled before stay switched.
        const bool nothingToSwitch = status == kStatusNoSuchDevice || status == kStatusNoResource ||
                                     status == kStatusNotImplemented || status == kStatusIoError;
        if (status && !nothingToSwitch)
            return NtStatusToErrorCode(status);
    }
    return kSuccess;
}

int32_t StartReceiver()
{
    bool enabled = false;
    if (ReadPmcEnabled(&enabled) || !enabled)
        return kNotSupported;
    const int32_t code = NtStatusToErrorCode(GetPassiveMulticastManager().Start());
    // The receiver already runs, so the result for the adapters does not change the answer.
    if (code == kSuccess)
        SwitchAdapters(true);
    return code;
}

// The setting is written only after the adapters have followed. It does not start the receiver,
// but StartReceiver refuses to work without it.
int32_t SetReceiver(bool on)
{
    const int32_t code = SwitchAdapters(on);
    return code ? code : NtStatusToErrorCode(WritePmcEnabled(on));
}

int32_t WatchedCameraCommand(uint32_t command, void* parameter, uint32_t size)
{
    PassiveMulticastManager& manager = GetPassiveMulticastManager();
    // Copies the parameter only if it is there and has exactly the size of the value; otherwise
    // the value keeps its zeros and the command is refused.
    const auto parameterOf = [&](auto& value) {
        const bool fits = parameter && size == sizeof value;
        if (fits)
            std::memcpy(&value, parameter, sizeof value);
        return fits;
    };
    VY_MULTICAST_DEVICE device{};
    uint32_t value = 0;
    switch (command) {
    case VY_MULTICAST_START:
        return StartReceiver();
    case VY_MULTICAST_STOP:
        return NtStatusToErrorCode(manager.Stop());
    case VY_MULTICAST_ADD: {
        if (!parameterOf(device))
            return kFailure;
        const VirtualMCDeviceConfig config{device.group, device.camera, device.id, device.mode};
        return config.IsValid() ? NtStatusToErrorCode(manager.AddVirtualDevice(config)) : kInvalidParameter;
    }
    case VY_MULTICAST_REMOVE:
        if (!parameterOf(device))
            return kFailure;
        return device.camera == kNoAddress ? kInvalidParameter
                                           : NtStatusToErrorCode(manager.RemoveVirtualDevice(device.camera));
    case VY_MULTICAST_STORE:
        return NtStatusToErrorCode(manager.StoreVirtualDevices());
    case VY_MULTICAST_LOAD:
        return NtStatusToErrorCode(manager.LoadVirtualDevices());
    case VY_MULTICAST_CLEAR:
        return NtStatusToErrorCode(manager.RemoveAllVirtualDevices());
    case VY_MULTICAST_SET_RECEIVER:
        return parameterOf(value) ? SetReceiver(value != 0) : kInvalidParameter;
    case VY_MULTICAST_GET_RECEIVER: {
        bool enabled = false;
        // The value read is not used; the test makes sure that there is room for the answer.
        if (!parameterOf(value))
            return kInvalidParameter;
        ReadPmcEnabled(&enabled);
        value = enabled;
        std::memcpy(parameter, &value, sizeof value);
        return kSuccess;
    }
    default:
        return kInvalidParameter;
    }
}

}

int32_t MulticastCommand(uint32_t id, uint32_t command, void* parameter, uint32_t size)
{
    constexpr uint32_t watched = 0x2000, controlled = 0x1000;
    int32_t code = kSuccess;
    // The two bits are independent. A command with both runs the watched part first and the
    // controlled part only if that succeeded.
    if (command & watched)
        code = WatchedCameraCommand(command, parameter, size);
    if (code == kSuccess && command & controlled)
        code = ControlledCameraCommand(id, command, parameter, size);
    return code;
}

void FollowGroupOfCamera(uint32_t handle)
{
    // One for each camera, so that none waits for another's driver. It comes after the camera's own, which is
    // locked while it is opened.
    static std::mutex mutexes[CLibrary::kMaxHandle + 1];
    const std::lock_guard inTurn(mutexes[handle]); // what was read last is joined last
    bool canStreamToGroup = false;
    VY_DEVICE_INFO info{};
    const uint32_t deviceId = DeviceIdOf(handle, canStreamToGroup);
    // If the camera can't be read, the membership stays as it is, since nothing shows that the
    // group has changed.
    if (canStreamToGroup && ReadInfo(deviceId, info) != kSuccess)
        return;
    if (canStreamToGroup && info.flags & kMulticastEnabled && info.group != 0)
        HostGroups::Instance().Join(handle, info.group, info.adapter_ip);
    else
        HostGroups::Instance().Leave(handle); // an earlier camera may have closed itself
}

void FollowGroups()
{
    for (uint32_t handle = 1; handle <= CLibrary::kMaxHandle; ++handle) {
        if (GetLibrary().CheckCameraHandle(handle) == kSuccess)
            FollowGroupOfCamera(handle);
    }
}

void LeaveGroupOfCamera(uint32_t handle)
{
    HostGroups::Instance().Leave(handle);
}

}
