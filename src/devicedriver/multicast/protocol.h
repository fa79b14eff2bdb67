// What network cameras send to everybody who listens: a message channel, and images cut into packets. Numbers
// are little-endian, addresses as they travel.
#pragma once

#include "oslib/nt_status.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace multicast {

constexpr uint16_t kMessagePort = 50002, kStreamPort = 50003;

#pragma pack(push, 1)

// The camera's description of itself. It is handed on as it came, so that all 248 bytes matter.
struct DeviceInfo
{
    char serial[12]; // shorter text ends with 0
    uint8_t deviceType, deviceId;
    uint16_t sensorId;
    uint8_t reserved16[12];
    uint32_t status; // kMulticastEnabled, and bits that others watch
    uint8_t reserved32[14];
    uint16_t word46;
    uint8_t reserved48[12];
    uint32_t cameraAddress;
    uint8_t reserved64[8];
    uint8_t hostMac[6]; // of the host that controls the camera, as the next
    uint8_t reserved78[2];
    uint32_t hostAddress;
    uint8_t reserved84[108];
    uint32_t group;
    uint8_t reserved196[52];
};
static_assert(sizeof(DeviceInfo) == 248 && offsetof(DeviceInfo, status) == 28);
static_assert(offsetof(DeviceInfo, cameraAddress) == 60 && offsetof(DeviceInfo, hostAddress) == 80);
static_assert(offsetof(DeviceInfo, group) == 192);

// Travels before and behind each image. Its bytes also end the trailer of the delivered image.
struct ImageInfo
{
    uint32_t reserved0;
    uint32_t flags; // bits 24 to 31 go into the image's completion record
    uint32_t word8;
    uint8_t reserved12[20];
    uint32_t width, height; // pixels
    uint32_t pitch;         // bytes a line
    uint64_t pixelType;     // bit of the table of pixel types
    uint64_t timeStamp;     // 100 ns; grows from image to image
    uint32_t word60;
    uint8_t reserved64[8];
    uint32_t word72, word76;
    uint8_t reserved80[32];

    uint64_t ImageSize() const { return uint64_t{height} * pitch; }
    bool IsPossible() const; // as the format of an image
    bool HasFormatOf(const ImageInfo& other) const
    {
        return width == other.width && height == other.height && pitch == other.pitch &&
               pixelType == other.pixelType;
    }
};
static_assert(sizeof(ImageInfo) == 112 && offsetof(ImageInfo, width) == 32);
static_assert(offsetof(ImageInfo, timeStamp) == 52 && offsetof(ImageInfo, word72) == 72);

#pragma pack(pop)

enum class PacketKind : uint8_t
{
    Payload = 4,
    Leader = 8,
    Trailer = 10,
};

// One image of a camera, for as long as its packets are on their way.
struct ImageKey
{
    uint8_t block = 0;
    bool bit30 = false;

    bool operator==(const ImageKey&) const = default;
};

struct StreamPacket
{
    PacketKind kind;
    ImageKey key;
    uint32_t id; // leader 0, payloads from 1, then the trailer
    bool startsNoImage;
    std::span<const uint8_t> data;

    ImageInfo GetImageInfo() const; // of a leader or trailer
};

// Refuses what is wrong in itself. Nothing with status 0 for datagrams that carry nothing for the receiver.
struct ParsedPacket
{
    NtStatus status;
    std::optional<StreamPacket> packet;
};
ParsedPacket ParseStreamPacket(std::span<const uint8_t> datagram);
bool IsLeader(std::span<const uint8_t> datagram);

struct ParsedMessage
{
    NtStatus status;
    std::optional<DeviceInfo> deviceInfo;
};
ParsedMessage ParseMessage(std::span<const uint8_t> datagram);

}
