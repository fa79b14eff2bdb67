// Cables lose a request now and then, or only its answer; nobody can tell which. What may come twice is sent
// again.
#pragma once

#include "devicedriver/requests.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace devicedriver {

// Questions, and what sets a state to the same value again. Not here: what starts, stops or holds the capture
// (the driver counts), hands over buffers or events, takes what waits only once, gives cameras other numbers,
// writes to a serial port, short messages, and programs for a module's processor, which may take an image.
constexpr uint32_t kMayComeTwice[]{
    request::BoardInformation,
    request::LinkState,
    request::DriverRevision,
    request::Capabilities,
    request::DriverValue,
    request::MemoryInformation,
    request::ReadMemory,
    request::WriteMemory,
    request::GetFeature,
    request::SetFeature,
    request::SensorFeatureGet,
    request::SensorFeatureSet,
    request::SendMessage,
    request::ExchangeMessage,
    request::BusRegister,
    request::RegisterList,
    request::CommandBuffer,
    request::CaptureConfiguration,
    request::CaptureTiming,
    request::Geometry,
    request::IoBlock,
    request::TransferParameters,
    request::PixelClock,
    request::DriverTimeout,
    request::EventConfiguration,
    request::InUse,

    request::DeviceList,
    request::DeviceInformation,
    request::DeviceConfiguration,
    request::WriteDeviceConfiguration,
    request::ReadAdapter,
    request::WriteAdapter,
    request::AdapterStatistics,
    request::AdapterLimits,
    request::AdapterByMac,
    request::IpConfiguration,
    request::PersistentIp,
    request::AutomaticIp,
    request::DhcpState,
    request::PacketFilter,
};

struct FeatureOrder
{
    uint32_t group, command; // the command is the first parameter
};

// Features that do more than to set a state.
constexpr FeatureOrder kFeaturesOnce[]{
    {capability::CameraMemory, 1},           // a part of an image arrives for each
    {capability::CameraMemory, 2},           // the part's memory may have another by then
    {capability::FixedPatternCorrection, 3}, // each is for the next column
    {capability::Sequencer, 7},              // the camera's own
};

constexpr uint16_t kMessagesOnce[]{
    0x0A40, // a trigger: an image comes for each
    0x0340, // a byte over SPI: the chip answers with its next one
};
constexpr uint32_t kToggleLed = 0x80100F40; // a message's first bytes

// On the command channel: the block camera moves its lens by steps, and reports each command.
constexpr uint8_t kBlockCamera = 0x1F;

inline bool MayComeTwice(uint32_t code, std::span<const uint8_t> bytes)
{
    const auto isAt = [&](size_t offset, auto value) {
        return bytes.size() >= offset + sizeof value &&
               std::memcmp(&bytes[offset], &value, sizeof value) == 0;
    };
    const auto isFeatureOnce = [&](const FeatureOrder& once) {
        return isAt(offsetof(FeatureHeader, group), once.group) && isAt(sizeof(FeatureHeader), once.command);
    };
    const auto isMessageOnce = [&](uint16_t number) {
        return isAt(offsetof(CameraMessageRequest, message), number);
    };
    if (std::ranges::find(kMayComeTwice, code) == std::end(kMayComeTwice))
        return false;
    if (code == request::SetFeature)
        return std::ranges::none_of(kFeaturesOnce, isFeatureOnce);
    if (code == request::SendMessage || code == request::ExchangeMessage)
        return std::ranges::none_of(kMessagesOnce, isMessageOnce) &&
               !isAt(offsetof(CameraMessageRequest, message), kToggleLed);
    if (code == request::CommandBuffer)
        return !isAt(sizeof(CommandBufferHeader) + offsetof(CommandRecord, command), kBlockCamera);
    return true;
}

}
