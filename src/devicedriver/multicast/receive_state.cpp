/*
 * Remembers what one camera's packets have told and derives from it whether the camera can be
 * opened and whether this host stays in its group. Begin joins; the first image info ends the
 * membership unless the camera is in use, and SetInUse takes it up again. The fields are guarded
 * by m_mutex, which Available and UpdateMembership expect their caller to hold. The host is asked
 * to join or leave with the lock held, so it must not call back into the same state from there.
 */
#include "devicedriver/multicast/receive_state.h"

#include "base/board_types.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace multicast {
namespace {

// Bits of a camera's status word
constexpr uint32_t kMaster = 0x100, kStreams = 0x400; // a change of either is news

// What watchers report in its place, and as a code of their own
constexpr uint32_t kStatusInUse = 0x400, kStatusAvailable = 0x100, kStatusUnavailable = 0x200;
constexpr uint32_t kStatusUnknown = 0x480;
constexpr uint32_t kCodeInUse = 4096, kCodeAvailable = 1, kCodeUnavailable = 256;

#pragma pack(push, 1)

// The network driver's record of a camera, as far as a watcher can fill it.
struct WatchedDeviceRecord
{
    DeviceInfo device;
    uint8_t reserved248[4];
    uint32_t code;
    uint8_t reserved256[144];
    uint32_t adapterIndex;
    uint8_t reserved404[4];
    uint32_t adapterAddress, adapterNetmask;
    uint8_t reserved416[4];
    uint8_t adapterMac[6];
    uint8_t reserved426[138];
    uint32_t word564;
    uint8_t reserved568[4];
    uint32_t driverVersion;
    uint8_t reserved576[64];
};
// GetDeviceRecord copies one type over the other as bytes, so both need the same 640. The name of
// a reserved field gives its offset.
static_assert(sizeof(WatchedDeviceRecord) == sizeof(DeviceInformationRecord));
static_assert(offsetof(WatchedDeviceRecord, code) == 252 &&
              offsetof(WatchedDeviceRecord, adapterIndex) == 400);
static_assert(offsetof(WatchedDeviceRecord, adapterMac) == 420);
static_assert(offsetof(WatchedDeviceRecord, driverVersion) == 572);

#pragma pack(pop)

}

PMCDeviceState::~PMCDeviceState()
{
    const std::lock_guard lock(m_mutex);
    UpdateMembership(true);
}

NtStatus PMCDeviceState::Begin()
{
    const std::lock_guard lock(m_mutex);
    // Leaves first, while m_joined still tells whether there is a group to leave; below it is
    // cleared even if that failed. As the image is then unknown, the last call joins.
    UpdateMembership(true);
    m_device.reset();
    m_image.reset();
    m_adapter.reset();
    m_lost = m_inUse = m_joined = false;
    return UpdateMembership();
}

NtStatus PMCDeviceState::HandleMessagePacket(std::span<const uint8_t> datagram)
{
    const ParsedMessage message = ParseMessage(datagram);
    return message.deviceInfo ? OnDeviceInfo(*message.deviceInfo) : message.status;
}

NtStatus PMCDeviceState::OnDeviceInfo(const DeviceInfo& info)
{
    const std::lock_guard lock(m_mutex);
    // Once another camera has answered, nothing more is taken in until Begin.
    if (m_lost)
        return kStatusSuccess;
    const bool another =
        m_device && (m_device->deviceId != info.deviceId || m_device->sensorId != info.sensorId);
    // Has to be worked out before m_device changes. From status 0x500 to 0x100 the difference is
    // 0x400, which is news; from 0x500 to 0x501 it is 1, which is stored without a notice.
    const bool news = !m_device || another || (m_device->status ^ info.status) & (kMaster | kStreams);
    m_lost = another;
    if (another)
        m_device.reset();
    else
        m_device = info;
    if (news)
        m_host.NotifyDeviceChange();
    return kStatusSuccess;
}

void PMCDeviceState::SetAdapter(const platform::Adapter& adapter)
{
    const std::lock_guard lock(m_mutex);
    if (!m_adapter || m_adapter->index != adapter.index)
        m_adapter = adapter;
}

void PMCDeviceState::SetImageInfo(const ImageInfo& info)
{
    const std::lock_guard lock(m_mutex);
    // The first format can make a known camera available. The notice goes out before m_image is
    // set, but other threads that ask have to wait for the lock until it is.
    if (!m_image && m_device)
        m_host.NotifyDeviceChange();
    if (!m_image || !m_image->HasFormatOf(info))
        m_image = info;
    UpdateMembership();
}

NtStatus PMCDeviceState::SetInUse(bool inUse)
{
    std::unique_lock lock(m_mutex);
    // Of two callers that want the camera, the second gets kStatusFailed here. If joining or
    // leaving fails below, m_inUse stays changed all the same.
    if (m_inUse == inUse)
        return kStatusFailed;
    m_inUse = inUse;
    const NtStatus status = UpdateMembership();
    // Unlocked first, so that the host may ask this state while it handles the notice.
    lock.unlock();
    m_host.NotifyDeviceChange();
    return status;
}

// A camera's stream is wanted until its format is known, and again while somebody uses it.
NtStatus PMCDeviceState::UpdateMembership(bool leave)
{
    const bool wanted = !leave && (!m_image || m_inUse);
    if (wanted == m_joined)
        return kStatusSuccess;
    const NtStatus status =
        wanted ? m_host.JoinMulticastGroup(m_config.multicastAddress, m_config.cameraAddress)
               : m_host.LeaveMulticastGroup(m_config.multicastAddress, m_config.cameraAddress);
    // After a failure m_joined stays as it was, and the next call tries again.
    if (status == kStatusSuccess)
        m_joined = wanted;
    return status;
}

bool PMCDeviceState::Available() const
{
    return m_device && m_image && !m_inUse && m_device->status & kStreams;
}

bool PMCDeviceState::IsInUse() const
{
    const std::lock_guard lock(m_mutex);
    return m_inUse;
}

bool PMCDeviceState::IsLost() const
{
    const std::lock_guard lock(m_mutex);
    return m_lost;
}

bool PMCDeviceState::IsAvailable() const
{
    const std::lock_guard lock(m_mutex);
    return Available();
}

std::optional<DeviceInfo> PMCDeviceState::GetDeviceInfo() const
{
    const std::lock_guard lock(m_mutex);
    return m_device;
}

std::optional<ImageInfo> PMCDeviceState::GetImageInfo() const
{
    const std::lock_guard lock(m_mutex);
    return m_image;
}

uint64_t PMCDeviceState::GetPixelType() const
{
    const std::lock_guard lock(m_mutex);
    return m_image ? m_image->pixelType : 0;
}

void PMCDeviceState::FillCameraListEntry(CameraInfoRecord& entry) const
{
    const std::lock_guard lock(m_mutex);
    if (!m_device)
        return;
    entry.boardType = board::kWatched;
    entry.listedSensorId = entry.sensorId = m_device->sensorId;
    std::memset(entry.serial, 0, sizeof entry.serial);
    // The last byte isn't taken over, so a serial number that fills its field still ends in a zero
    // of the cleared entry.
    std::copy_n(m_device->serial, sizeof m_device->serial - 1, entry.serial);
}

DeviceInformationRecord PMCDeviceState::GetDeviceRecord() const
{
    const std::lock_guard lock(m_mutex);
    WatchedDeviceRecord record{};
    if (m_device) {
        record.device = *m_device;
        record.device.deviceType = board::kWatched;
        record.device.word46 = 0;
        // In use is asked first, because Available is false then too and would make the camera
        // unavailable.
        record.device.status = m_inUse ? kStatusInUse : Available() ? kStatusAvailable : kStatusUnavailable;
        record.code = m_inUse ? kCodeInUse : Available() ? kCodeAvailable : kCodeUnavailable;
    } else {
        // Before the camera has told anything, or once it is lost, only the configured addresses
        // identify it.
        record.device.status = kStatusUnknown;
        record.device.group = m_config.multicastAddress;
        record.device.cameraAddress = m_config.cameraAddress;
        record.code = kCodeInUse;
    }
    if (m_adapter) {
        record.adapterIndex = m_adapter->index;
        record.adapterAddress = m_adapter->address;
        record.adapterNetmask = m_adapter->netmask;
        std::ranges::copy(m_adapter->mac, record.adapterMac);
    }
    record.word564 = 0xFFFFFFFF;
    record.driverVersion = VYRA_VERSION;

    DeviceInformationRecord answer;
    std::memcpy(&answer, &record, sizeof answer);
    return answer;
}

}
