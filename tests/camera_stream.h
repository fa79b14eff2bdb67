// The packets of a network camera that streams to a group, and what can be told of the images made of them.
#pragma once

#include "devicedriver/multicast/protocol.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <vector>

using Packet = std::vector<uint8_t>;

template <class Value>
void Append(Packet& packet, const Value& value)
{
    packet.resize(packet.size() + sizeof value);
    std::memcpy(&packet[packet.size() - sizeof value], &value, sizeof value);
}

// Images are numbered from 1.
struct CameraStream
{
    using ImageInfo = multicast::ImageInfo;
    using PacketKind = multicast::PacketKind;

    static constexpr uint64_t kMono8 = 1, kBayer8 = 1 << 8, kBayer12 = 1 << 16, kRaw8 = uint64_t{1} << 55,
                              kRaw10 = uint64_t{1} << 56, kRaw12 = uint64_t{1} << 57; // pixel types
    static constexpr uint64_t kTicksAnImage = 1000;

    uint32_t width = 64, height = 32;
    uint32_t payload = 300; // seven of them, the last one shorter
    uint64_t pixelType = kRaw8;

    bool IsBayer() const { return pixelType == kBayer8 || pixelType == kBayer12; }
    uint32_t PixelBytes() const
    {
        return pixelType == kBayer12 || pixelType == kRaw10 || pixelType == kRaw12 ? 2 : 1;
    }
    uint32_t Size() const { return width * height * PixelBytes(); }
    uint32_t TrailerId() const { return (Size() + payload - 1) / payload + 1; }

    // Never 0; at any place different from that of the images around it.
    static uint8_t Pixel(uint32_t image, size_t position) { return 1 + (position * 7 + image) % 251; }

    ImageInfo Info(uint32_t image) const
    {
        ImageInfo info{};
        info.width = width;
        info.pitch = width * PixelBytes();
        info.height = height;
        info.pixelType = pixelType;
        info.timeStamp = kTicksAnImage * image;
        return info;
    }

    static Packet Header(PacketKind kind, uint32_t image, uint32_t id)
    {
        Packet packet;
        Append(packet, 0x10 | static_cast<uint32_t>(kind));
        Append(packet, id | image << 24);
        return packet;
    }

    static Packet Leader(uint32_t image, const ImageInfo& info)
    {
        Packet packet = Header(PacketKind::Leader, image, 0);
        Append(packet, info);
        return packet;
    }

    Packet Trailer(uint32_t image, const ImageInfo& info) const
    {
        Packet packet = Header(PacketKind::Trailer, image, TrailerId());
        Append(packet, info);
        return packet;
    }

    std::vector<Packet> Packets(uint32_t image) const // by id
    {
        std::vector<Packet> packets{Leader(image, Info(image))};
        for (uint32_t at = 0; at < Size(); ++at) {
            if (at % payload == 0)
                packets.push_back(Header(PacketKind::Payload, image, at / payload + 1));
            packets.back().push_back(Pixel(image, at));
        }
        packets.push_back(Trailer(image, Info(image)));
        return packets;
    }

    static Packet Description(uint16_t sensorId = 550)
    {
        Packet message{0x71, 0, 0xE0, 0, 0, 0, sizeof(multicast::DeviceInfo), 0};
        multicast::DeviceInfo info{};
        std::strcpy(info.serial, "4002000001");
        info.deviceType = 0x84;
        info.sensorId = sensorId;
        info.status = 0x480;
        Append(message, info);
        return message;
    }

    // "2:2232.22": the image has the time stamp of image 2, its third payload is of image 3, its fifth is
    // empty. "2" is short for "2:2222222". Numbers count from the base.
    std::string Describe(const uint8_t* pixels, uint64_t timeStamp, uint32_t base = 0) const
    {
        const std::string name = std::to_string(int64_t(timeStamp / kTicksAnImage - base));
        std::string payloads;
        for (uint32_t at = 0; at < Size(); at += payload)
            payloads += Origin({pixels + at, std::min(payload, Size() - at)}, at, base);
        return payloads == std::string(payloads.size(), name[0]) ? name : name + ":" + payloads;
    }

private:
    static char Origin(std::span<const uint8_t> pixels, size_t at, uint32_t base)
    {
        for (uint32_t image = 0; image <= 9; ++image) {
            size_t position = at;
            if (std::ranges::all_of(pixels,
                                    [&](uint8_t is) { return is == Pixel(base + image, position++); }))
                return char('0' + image);
        }
        return std::ranges::all_of(pixels, [](uint8_t pixel) { return pixel == 0; }) ? '.' : '?';
    }
};
