#include "devicedriver/multicast/drivers.h"

#include "base/board_types.h"
#include "base/sensor_family.h"
#include "devicedriver/user_space/board_memory.h"
#include "devicedriver/user_space/capture_requests.h"
#include "devicedriver/user_space/records.h"
#include "platform/network.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <span>

namespace multicast {

using devicedriver::Answer;
using devicedriver::SetText;

namespace {

NtStatus ListCameras(std::span<uint8_t> buffer)
{
    uint32_t room = 0;
    if (buffer.size() < sizeof room)
        return kStatusInvalidParameter;
    std::memcpy(&room, buffer.data(), sizeof room);
    const std::vector<DevicePtr> devices = GetPassiveMulticastManager().GetDevices();
    const size_t fits = (buffer.size() - sizeof room) / sizeof(CameraInfoRecord);
    const size_t told = std::min({devices.size(), size_t{room}, fits});
    for (size_t i = 0; i < told; ++i) {
        const CameraInfoRecord entry = CameraListEntry(*devices[i]);
        std::memcpy(buffer.data() + sizeof room + i * sizeof entry, &entry, sizeof entry);
    }
    const auto count = static_cast<uint32_t>(devices.size());
    std::memcpy(buffer.data(), &count, sizeof count);
    return kStatusSuccess;
}

NtStatus DeviceInformation(std::span<uint8_t> buffer)
{
    uint32_t slot = 0;
    if (buffer.size() != sizeof(DeviceInformationRecord))
        return kStatusInvalidParameter;
    std::memcpy(&slot, buffer.data(), sizeof slot);
    const DevicePtr device = GetPassiveMulticastManager().FindDeviceByIndex(slot);
    return device ? Answer(buffer, device->state.GetDeviceRecord()) : kStatusInvalidParameter;
}

// A watched camera has nothing to set.
NtStatus GetFeature(std::span<uint8_t> buffer)
{
    constexpr size_t capabilities = 24, factors = 20;
    if (buffer.size() != capabilities && buffer.size() != factors)
        return kStatusInvalidParameter;
    std::ranges::fill(buffer, uint8_t{0});
    if (buffer.size() == capabilities) {
        const uint32_t valid = 1;
        const uint32_t word = capability::ColourGains | capability::BinningX | capability::BinningY;
        std::memcpy(buffer.data() + offsetof(FeatureHeader, id), &valid, sizeof valid);
        std::memcpy(buffer.data() + sizeof(FeatureHeader), &word, sizeof word);
    }
    return kStatusSuccess;
}

}

CameraInfoRecord CameraListEntry(const CVirtualMCDevice& device)
{
    const VirtualMCDeviceConfig& config = device.config;
    CameraInfoRecord entry{};
    const std::string group = platform::FormatAddress(config.multicastAddress);
    SetText(entry.model, "MULTICAST");
    SetText(entry.fullModelName, "MC:" + platform::FormatAddress(config.cameraAddress) + ";" + group);
    entry.boardType = board::kWatched;
    SetText(entry.serial, group);
    device.state.FillCameraListEntry(entry);
    const bool available = device.state.IsAvailable();
    entry.status = available;
    entry.inUse = !available;
    entry.listedSensorId = entry.sensorId = sensor::kWatched;
    entry.cameraId = config.cameraId;
    entry.deviceId = device.slot;
    // The device's address stays the same as long as the camera is listed.
    char key[sizeof entry.uniqueKey + 1];
    std::snprintf(key, sizeof key, "%p", static_cast<const void*>(&device));
    std::memcpy(entry.uniqueKey, key, std::strlen(key));
    return entry;
}

NtStatus CPassiveMCSystemDriver::Open()
{
    m_open = true;
    return kStatusSuccess;
}

NtStatus CPassiveMCSystemDriver::Close()
{
    m_open = false;
    return kStatusSuccess;
}

void CPassiveMCSystemDriver::Shutdown()
{
    GetPassiveMulticastManager().End();
}

NtStatus CPassiveMCSystemDriver::IoControl(uint32_t code, void* buffer, uint32_t size,
                                           uint32_t* bytesReturned, uint32_t*)
{
    const std::span<uint8_t> bytes(static_cast<uint8_t*>(buffer), buffer ? size : 0);
    NtStatus status = kStatusNotImplemented;
    if (code == request::DeviceList)
        status = ListCameras(bytes);
    else if (code == request::DeviceInformation)
        status = DeviceInformation(bytes);
    else if (code == request::InUse)
        status = kStatusSuccess;
    if (bytesReturned)
        *bytesReturned = status == kStatusSuccess ? size : 0;
    return status;
}

NtStatus CPassiveMCSystemDriver::RegisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t,
                                                     uint32_t eventId, uint32_t resetKind,
                                                     uint32_t initialState)
{
    if (eventId != DevicesChanged || resetKind != AutomaticReset)
        return kStatusInvalidParameter;
    auto event = std::make_shared<devicedriver::VirtualRemoteEvent>(eventId, resetKind, initialState);
    if (event->GetHandle() < 0)
        return kStatusNoResource;
    slot = std::move(event);
    return kStatusSuccess;
}

NtStatus CPassiveMCSystemDriver::UnregisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t)
{
    slot.reset();
    return kStatusSuccess;
}

std::unique_ptr<devicedriver::CDriver> CPassiveMCSystemDriver::CreateDeviceDriver(uint32_t deviceId)
{
    return std::make_unique<CPassiveMCDeviceDriver>(deviceId - m_technology.idOffset);
}

NtStatus CPassiveMCDeviceDriver::Open()
{
    if (m_open)
        return kStatusFailed;
    const NtStatus status = GetPassiveMulticastManager().OpenDevice(m_slot, &m_device);
    m_open = status == kStatusSuccess;
    return status;
}

NtStatus CPassiveMCDeviceDriver::Close()
{
    if (m_open.exchange(false))
        GetPassiveMulticastManager().CloseDevice(m_device);
    return kStatusSuccess;
}

NtStatus CPassiveMCDeviceDriver::Read(uint32_t kind, uint32_t address, uint8_t* buffer, uint32_t size,
                                      uint32_t, uint32_t)
{
    if (!m_device)
        return kStatusFailed;
    const devicedriver::BoardAnswers answers{
        [&] {
            const CameraInfoRecord entry = CameraListEntry(*m_device);
            BoardEepromRecord eeprom{};
            std::copy_n(entry.serial, sizeof eeprom.serial, eeprom.serial);
            eeprom.cameraId = static_cast<uint8_t>(entry.cameraId);
            eeprom.boardType = entry.boardType;
            return eeprom;
        },
        [&] { return static_cast<uint8_t>(m_device->config.cameraId); },
    };
    return answers.Read(kind, address, {buffer, buffer ? size : 0});
}

BoardInformationRecord CPassiveMCDeviceDriver::BoardInformation() const
{
    const CameraInfoRecord entry = CameraListEntry(*m_device);
    BoardInformationRecord record{};
    record.flags = 0x12;
    record.cameraId = static_cast<uint8_t>(m_device->config.cameraId);
    record.boardType = entry.boardType;
    record.sensorId = sensor::kWatched;
    std::copy_n(entry.serial, sizeof record.serial, record.serial);
    record.triggerInputs = 11; // a fixed value: these cameras can't be triggered from here
    return record;
}

// How long an image may be awaited; 0 only asks.
NtStatus CPassiveMCDeviceDriver::ExchangeTimeout(std::span<uint8_t> buffer)
{
    if (buffer.size() != sizeof(uint32_t))
        return kStatusInvalidParameter;
    if (const auto wanted = devicedriver::Load<uint32_t>(buffer); wanted != 0)
        m_timeoutMs = wanted;
    return Answer(buffer, m_timeoutMs.load());
}

NtStatus CPassiveMCDeviceDriver::IoControl(uint32_t code, void* buffer, uint32_t size,
                                           uint32_t* bytesReturned, uint32_t*)
{
    const std::span<uint8_t> bytes(static_cast<uint8_t*>(buffer), buffer ? size : 0);
    const auto answer = [&]() -> NtStatus {
        switch (code) {
        case request::SendMessage: // the camera belongs to another host
        case request::SetFeature:
        case request::PixelClock:
        case request::InUse:
            return kStatusSuccess;
        case request::CaptureTiming:
            if (!m_device || bytes.size() != sizeof(CaptureTimingRecord))
                return m_device ? kStatusInvalidParameter : kStatusFailed;
            m_device->engine.ApplyTiming(devicedriver::Load<CaptureTimingRecord>(bytes));
            return kStatusSuccess;
        case request::DriverTimeout:
            return ExchangeTimeout(bytes);
        case request::GetFeature:
            return GetFeature(bytes);
        case request::IoBlock:
            return Answer(bytes, std::array<uint8_t, sizeof(CaptureIoBlock)>{});
        case request::BoardInformation:
            return m_device ? Answer(bytes, BoardInformation()) : kStatusFailed;
        case request::Capabilities: {
            if (!m_device)
                return kStatusFailed;
            const uint64_t pixelType = m_device->state.GetPixelType();
            return Answer(bytes, CapabilityRecord{pixelType, pixelType});
        }
        default: {
            CPMCCaptureEngine* const engine = m_device ? &m_device->engine : nullptr;
            return devicedriver::AnswerCaptureRequest(engine, code, bytes, kStatusFailed)
                .value_or(kStatusNotImplemented);
        }
        }
    };
    const NtStatus status = answer();
    if (bytesReturned)
        *bytesReturned = status == kStatusSuccess ? size : 0;
    return status;
}

NtStatus CPassiveMCDeviceDriver::RegisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t,
                                                     uint32_t eventId, uint32_t resetKind, uint32_t)
{
    if (resetKind != AutomaticReset)
        return kStatusInvalidParameter;
    if (!m_device)
        return kStatusFailed;
    slot = m_device->events.Find(eventId);
    return slot || eventId == BoardEvent ? kStatusSuccess : kStatusInvalidParameter;
}

NtStatus CPassiveMCDeviceDriver::UnregisterRemoteEvent(devicedriver::RemoteEventPtr& slot, uint32_t)
{
    slot.reset();
    return kStatusSuccess;
}

}
