#include "devicedriver/multicast/protocol.h"

#include "img/pixel_types.h"

#include <cstring>

namespace multicast {
namespace {

template <class Value>
Value Load(std::span<const uint8_t> bytes, size_t offset = 0)
{
    Value value;
    std::memcpy(&value, bytes.data() + offset, sizeof value);
    return value;
}

bool IsHarmlessControlPacket(uint32_t word)
{
    return (word & 0x0E) == 0x0C && (word & 0x7FF0) == 0;
}

bool IsSound(const StreamPacket& packet)
{
    if ((packet.id == 0) != (packet.kind == PacketKind::Leader))
        return false;
    if (packet.kind == PacketKind::Payload)
        return !packet.data.empty();
    return packet.data.size() >= sizeof(ImageInfo) && packet.GetImageInfo().IsPossible();
}

}

// A pixel takes a byte at least, and no image memory is larger than 2 GiB.
bool ImageInfo::IsPossible() const
{
    return width > 0 && width <= pitch && height > 0 && ImageSize() <= INT32_MAX;
}

// Grey is what a sensor without colours has measured.
ImageInfo StreamPacket::GetImageInfo() const
{
    constexpr img::PixelType greyAndRaw[][2]{
        {img::Mono8, img::Raw8}, {img::Mono10, img::Raw10}, {img::Mono12, img::Raw12}};
    auto info = Load<ImageInfo>(data);
    for (const auto& [grey, raw] : greyAndRaw) {
        if (info.pixelType == PixelTypeOfIndex(grey))
            info.pixelType = PixelTypeOfIndex(raw);
    }
    return info;
}

ParsedPacket ParseStreamPacket(std::span<const uint8_t> datagram)
{
    constexpr uint32_t control = 1, version1 = 0x10, reserved = 0x1FFFFF00;
    constexpr uint32_t startsNoImage = 1u << 29, keyBit = 1u << 30;
    constexpr size_t headerSize = 8;
    if (datagram.size() < sizeof(uint32_t))
        return {kStatusInvalidParameter, {}};
    const auto word = Load<uint32_t>(datagram);
    if (word & control)
        return {IsHarmlessControlPacket(word) ? kStatusSuccess : kStatusInvalidParameter, {}};

    const auto kind = static_cast<PacketKind>(word & 0x0E);
    const bool known =
        kind == PacketKind::Payload || kind == PacketKind::Leader || kind == PacketKind::Trailer;
    if (!known || (word & 0xF0) != version1 || word & reserved ||
        (word & startsNoImage && kind != PacketKind::Trailer))
        return {kStatusInvalidParameter, {}};
    if (datagram.size() < headerSize)
        return {kStatusSuccess, {}};
    const auto place = Load<uint32_t>(datagram, 4);
    const StreamPacket packet{.kind = kind,
                              .key = {static_cast<uint8_t>(place >> 24), (word & keyBit) != 0},
                              .id = place & 0xFFFFFF,
                              .startsNoImage = (word & startsNoImage) != 0,
                              .data = datagram.subspan(headerSize)};
    if (!IsSound(packet))
        return {kStatusInvalidParameter, {}};
    return {kStatusSuccess, packet};
}

bool IsLeader(std::span<const uint8_t> datagram)
{
    const ParsedPacket parsed = ParseStreamPacket(datagram);
    return parsed.packet && parsed.packet->kind == PacketKind::Leader;
}

ParsedMessage ParseMessage(std::span<const uint8_t> datagram)
{
    constexpr size_t headerSize = 8;
    constexpr uint8_t magic = 0x71;
    constexpr uint16_t deviceInformation = 0xE0, ignored1 = 0xE1, ignored2 = 0xE2;
    if (datagram.size() < headerSize || datagram[0] != magic)
        return {kStatusInvalidParameter, {}};
    const auto type = Load<uint16_t>(datagram, 2);
    if (type == ignored1 || type == ignored2)
        return {kStatusSuccess, {}};
    const auto length = Load<uint16_t>(datagram, 6);
    if (type != deviceInformation || length != sizeof(DeviceInfo) ||
        datagram.size() != headerSize + sizeof(DeviceInfo))
        return {kStatusInvalidParameter, {}};
    return {kStatusSuccess, Load<DeviceInfo>(datagram, headerSize)};
}

}
