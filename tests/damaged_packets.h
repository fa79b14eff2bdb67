// Everything that can be wrong with a packet of a network camera.
#pragma once

#include "tests/camera_stream.h"

#include <functional>
#include <random>

struct DamagedPacket
{
    std::string name;
    Packet bytes;
};

class DamagedPackets : public std::vector<DamagedPacket>
{
public:
    // Of the stream channel; they claim to belong to this image. Whatever pixels they have are wrong.
    static DamagedPackets OfStream(const CameraStream& stream, uint32_t image)
    {
        std::vector<Packet> good = stream.Packets(image);
        for (uint32_t id = 1; id < stream.TrailerId(); ++id)
            std::fill(good[id].begin() + kHeaderSize, good[id].end(), 0xFF);
        DamagedPackets all;
        for (const uint32_t id : {0u, 2u, stream.TrailerId() - 1, stream.TrailerId()}) {
            all.m_name = "packet " + std::to_string(id);
            all.AddTruncations(good[id]);
            all.AddWrongHeaders(good[id]);
        }
        all.AddWrongIds(good);
        all.AddWrongLengths(good);
        all.AddWrongFormats(stream, image);
        return all;
    }

    // Of the message channel. They describe another camera: if one were believed, the first would be lost.
    static DamagedPackets OfMessages()
    {
        Packet good = CameraStream::Description();
        good[kHeaderSize + offsetof(multicast::DeviceInfo, sensorId)] ^= 1;
        DamagedPackets all;
        all.m_name = "description";
        all.AddTruncations(good);
        for (const size_t size : {257, 500, 501, 1400, 9000})
            all.AddResized(good, size);
        for (const size_t at : {0, 2, 3, 6, 7}) { // magic, type, length
            for (uint32_t value = 0; value <= 0xFF; ++value) {
                if (value != good[at])
                    all.AddWith(good, at, uint8_t(value), "byte " + std::to_string(at));
            }
        }
        return all;
    }

    // Some bytes changed, mostly those that steer, and at times the length. The result may be well-formed.
    static Packet AtRandom(Packet packet, std::mt19937& random)
    {
        for (uint32_t changes = 1 + random() % 4; changes > 0; --changes) {
            const size_t reach = random() % 3 == 0 ? kHeaderSize : packet.size();
            packet[random() % reach] = uint8_t(random());
        }
        if (random() % 4 == 0)
            packet.resize(random() % 1400);
        return packet;
    }

private:
    static constexpr size_t kHeaderSize = 8;
    using ImageInfo = multicast::ImageInfo;

    void AddResized(Packet packet, size_t size)
    {
        packet.resize(size, 0xFF);
        push_back({m_name + " of length " + std::to_string(size), packet}); // a copy has no room to spare
    }

    template <class Value>
    void AddWith(Packet packet, size_t at, Value value, const std::string& what)
    {
        std::memcpy(&packet[at], &value, sizeof value);
        push_back({m_name + " with " + what + " " + std::to_string(value), packet});
    }

    void AddTruncations(const Packet& good)
    {
        for (size_t size = 0; size < good.size(); ++size)
            AddResized(good, size);
    }

    void AddWrongHeaders(const Packet& good)
    {
        for (uint32_t first = 0; first <= 0xFF; ++first) { // control bit, kind and version
            if (first != good[0])
                AddWith(good, 0, uint8_t(first), "first byte");
        }
        const bool isTrailer = (good[0] & 0x0E) == uint8_t(multicast::PacketKind::Trailer);
        for (uint32_t bit = 8; bit <= (isTrailer ? 28 : 29); ++bit)
            AddWith(good, 0, good[0] | 1u << bit, "header word");
    }

    void AddWrongIds(const std::vector<Packet>& good)
    {
        const auto trailer = uint32_t(good.size() - 1);
        const auto add = [&](const char* name, const Packet& packet, std::initializer_list<uint32_t> ids) {
            m_name = name;
            for (const uint32_t id : ids)
                AddWith(packet, 4, id | uint32_t{packet[7]} << 24, "place");
        };
        add("leader", good[0], {1, 2, trailer, trailer + 1, 0xFFFFFF});
        add("payload", good[2], {0, trailer - 1, trailer, trailer + 1, 0x10002, 0x800000, 0xFFFFFF});
        add("last payload", good[trailer - 1], {0, 2, trailer, 0xFFFFFF});
        add("trailer", good[trailer], {0, 1, 2, trailer - 1, trailer + 1, 0xFFFFFF});
    }

    // The first payload may have any length but 0: it tells how the camera cuts its images from now on.
    void AddWrongLengths(const std::vector<Packet>& good)
    {
        m_name = "first payload";
        AddResized(good[1], kHeaderSize);
        for (const size_t id : {size_t{2}, good.size() - 2}) {
            m_name = "payload " + std::to_string(id);
            for (const size_t size :
                 {good[id].size() + 1, size_t{1400}, size_t{2048}, size_t{2049}, size_t{9000}})
                AddResized(good[id], size);
        }
    }

    void AddWrongFormats(const CameraStream& stream, uint32_t image)
    {
        const struct
        {
            const char* name;
            bool isPossible; // a leader may announce it; a trailer has to agree with its leader
            std::function<void(ImageInfo&)> change;
        } formats[]{
            {"no width", false, [](ImageInfo& info) { info.width = 0; }},
            {"no height", false, [](ImageInfo& info) { info.height = 0; }},
            {"no pitch", false, [](ImageInfo& info) { info.pitch = 0; }},
            {"lines that overlap", false, [](ImageInfo& info) { --info.pitch; }},
            {"the largest width", false, [](ImageInfo& info) { info.width = UINT32_MAX; }},
            {"the largest height", false, [](ImageInfo& info) { info.height = UINT32_MAX; }},
            {"the largest size", false, [](ImageInfo& info) { info.height = info.pitch = UINT32_MAX; }},
            {"size 0 in 32 bits", false, [](ImageInfo& info) { info.height = info.pitch = 0x10000; }},
            {"the right size in 32 bits", false, [](ImageInfo& info) { info.pitch += 0x80000000; }},
            {"a larger pitch", true, [](ImageInfo& info) { info.pitch *= 1000; }},
            {"more lines", true, [](ImageInfo& info) { info.height *= 1000; }},
            {"another pixel type", true, [](ImageInfo& info) { info.pixelType = 0; }},
        };
        for (const auto& format : formats) {
            ImageInfo info = stream.Info(image);
            format.change(info);
            push_back({std::string("trailer with ") + format.name, stream.Trailer(image, info)});
            info.timeStamp += 100 * CameraStream::kTicksAnImage; // would make the next leader look old
            if (!format.isPossible)
                push_back({std::string("leader with ") + format.name, CameraStream::Leader(image, info)});
        }
    }

    std::string m_name; // of the packet that is being damaged
};
