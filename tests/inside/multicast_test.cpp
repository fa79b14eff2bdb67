// Cameras of other hosts: what becomes of their packets, and a camera watched over a network.
#include "devicedriver/multicast/manager.h"
#include "devicedriver/multicast/protocol.h"
#include "devicedriver/multicast/reassembly.h"
#include "devicedriver/multicast/text.h"
#include "platform/network.h"
#include "tests/inside/capture_client.h"
#include "tests/other_host.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <numeric>
#include <thread>

namespace {

using namespace multicast;

constexpr uint32_t kWidth = 50, kHeight = 20; // 1000 bytes: payloads of 400, 400 and 200
constexpr uint32_t kPayload = 400;
constexpr uint32_t kMono8 = 1; // row of the table of pixel types

using Packet = std::vector<uint8_t>;

template <class Value>
void Append(Packet& packet, const Value& value)
{
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
    packet.insert(packet.end(), bytes, bytes + sizeof value);
}

Packet MakePacket(PacketKind kind, uint8_t block, uint32_t id)
{
    Packet packet;
    Append(packet, uint32_t{0x10} | static_cast<uint32_t>(kind));
    Append(packet, id | uint32_t{block} << 24);
    return packet;
}

ImageInfo InfoOf(uint8_t block)
{
    ImageInfo info{};
    info.width = info.pitch = kWidth;
    info.height = kHeight;
    info.pixelType = 1; // Mono8
    info.timeStamp = 1000u * block;
    return info;
}

uint8_t PixelOf(uint8_t block, size_t position)
{
    return static_cast<uint8_t>(position * 7 + block);
}

// Leader, three payloads and trailer of an image.
std::vector<Packet> PacketsOf(uint8_t block)
{
    std::vector<Packet> packets{MakePacket(PacketKind::Leader, block, 0)};
    Append(packets[0], InfoOf(block));
    uint32_t id = 1;
    for (size_t at = 0; at < kWidth * kHeight; at += kPayload, ++id) {
        packets.push_back(MakePacket(PacketKind::Payload, block, id));
        for (size_t i = at; i < std::min<size_t>(at + kPayload, kWidth * kHeight); ++i)
            packets.back().push_back(PixelOf(block, i));
    }
    packets.push_back(MakePacket(PacketKind::Trailer, block, id));
    Append(packets.back(), InfoOf(block));
    return packets;
}

// An engine with two buffers that has been started, and what it delivers.
struct Receiver : devicedriver::CaptureSignals
{
    explicit Receiver(IncompleteFrames mode, uint32_t count = 0)
    {
        engine.SetIncompleteFrames(mode);
        DriverBufferRecord records[2]{};
        for (int i = 0; i < 2; ++i) {
            images[i].assign(kWidth * kHeight + sizeof(ImageTrailer), 0xEE);
            layouts[i] = {images[i].data(), kWidth, 0, 0, kWidth - 1, kHeight - 1, kMono8, nullptr, 0};
            records[i].image = images[i].data();
            records[i].bytes = static_cast<uint32_t>(images[i].size());
            records[i].trailerOffset = kWidth * kHeight;
            records[i].layout = &layouts[i];
        }
        EXPECT_EQ(engine.SetBuffers(records), kStatusSuccess);
        CaptureStateRequest start{static_cast<uint32_t>(CaptureCode::Run), 0, count, 5, 0};
        engine.HandleStateRequest(start);
        assembler.Add(PacketsOf(0)[1]); // the end of an earlier image tells how images are cut
    }

    void Send(uint8_t block, std::vector<uint32_t> missing = {})
    {
        const std::vector<Packet> packets = PacketsOf(block);
        for (uint32_t id = 0; id < packets.size(); ++id) {
            if (std::ranges::find(missing, id) == missing.end())
                assembler.Add(packets[id]);
        }
    }

    // What came, as "block:pixels of that block" and "!code" for notices; buffers go back at once.
    std::vector<std::string> Delivered()
    {
        std::vector<std::string> result;
        CompletionRecord record;
        while (engine.TakeReady({&record, 1}) == 1) {
            if (record.tag & CompletionRecord::Failed) {
                result.push_back("!" + std::to_string(record.tag & 0xFF));
                continue;
            }
            ImageTrailer trailer;
            std::memcpy(&trailer, images[record.tag].data() + kWidth * kHeight, sizeof trailer);
            const auto block = static_cast<uint8_t>(trailer.timeStamp / 1000);
            EXPECT_EQ(trailer.sequence, 5u);
            size_t right = 0;
            for (size_t i = 0; i < kWidth * kHeight; ++i)
                right += images[record.tag][i] == PixelOf(block, i);
            result.push_back(std::to_string(block) + ":" + std::to_string(right) + " lost " +
                             std::to_string(trailer.lostFrames));
            engine.QueueByIndex(record.tag);
        }
        return result;
    }

    void ImageReady() override {}
    void EventsWaiting() override {}

    std::vector<uint8_t> images[2];
    VyraImageLayout layouts[2];
    CPMCCaptureEngine engine{*this};
    FrameAssembler assembler{engine, [this](const ImageInfo&) { ++formats; }};
    int formats = 0;
};

using Results = std::vector<std::string>;

TEST(Reassembly, TreatsIncompleteImagesAsWished)
{
    struct Case
    {
        IncompleteFrames mode;
        std::vector<uint32_t> missing; // packets of image 2
        Results expected;              // until images 3 and 4 have come whole
    };
    const Case cases[] = {
        {IncompleteFrames::Drop, {}, {"2:1000 lost 0", "3:1000 lost 0", "4:1000 lost 0"}},
        {IncompleteFrames::Drop, {2}, {"3:1000 lost 1", "4:1000 lost 0"}},
        {IncompleteFrames::Drop, {4}, {"3:1000 lost 1", "4:1000 lost 0"}},
        {IncompleteFrames::Deliver, {3}, {"2:801 lost 0", "3:1000 lost 0", "4:1000 lost 0"}},
    };
    for (const Case& each : cases) {
        Receiver receiver(each.mode);
        receiver.Send(2, each.missing);
        Results came = receiver.Delivered();
        for (const uint8_t block : {3, 4}) {
            receiver.Send(block);
            for (const std::string& image : receiver.Delivered())
                came.push_back(image);
        }
        EXPECT_EQ(came, each.expected);
        EXPECT_EQ(receiver.formats, 1);
    }
}

TEST(Reassembly, CompletesImagesWithPacketsOfLaterOnes)
{
    Receiver receiver(IncompleteFrames::FillUp);
    receiver.Send(2, {2, 4});
    EXPECT_EQ(receiver.Delivered(), Results{});
    receiver.Send(3, {4});
    EXPECT_EQ(receiver.Delivered(), Results{});
    receiver.Send(4);
    EXPECT_EQ(receiver.Delivered(), Results{"4:1000 lost 0"});
}

TEST(Reassembly, GoesOnContinuously)
{
    Receiver receiver(IncompleteFrames::Continuous);
    receiver.Send(1);
    receiver.Send(2);
    receiver.Delivered();
    receiver.Send(3);
    EXPECT_EQ(receiver.Delivered(), Results{"2:1000 lost 0"}); // when the next one began
}

TEST(Reassembly, CountsImagesDown)
{
    Receiver receiver(IncompleteFrames::Drop, 2);
    for (const uint8_t block : {1, 2, 3, 4, 5})
        receiver.Send(block);
    EXPECT_EQ(receiver.Delivered().size(), 2u);
    EXPECT_FALSE(receiver.engine.IsRunning());
    EXPECT_EQ(receiver.engine.RemoveBuffers(2), kStatusSuccess);
}

// Nothing that a network can send writes past a buffer, stops the receiver or is taken for an image.
TEST(Reassembly, SurvivesMalformedPackets)
{
    const auto change = [](std::function<void(ImageInfo&)> edit) {
        Packet leader = MakePacket(PacketKind::Leader, 9, 0);
        ImageInfo info = InfoOf(9);
        edit(info);
        Append(leader, info);
        return leader;
    };
    Packet reservedBits = PacketsOf(9)[0];
    reservedBits[2] = 1;
    Packet noStart = PacketsOf(9)[0];
    noStart[3] = 0x20;
    Packet farPayload = MakePacket(PacketKind::Payload, 9, 0xFFFFFF);
    farPayload.resize(8 + kPayload);
    Packet longPayload = MakePacket(PacketKind::Payload, 9, 3);
    longPayload.resize(8 + kPayload);
    const Packet cases[] = {
        {},
        {0x18},
        {0x18, 0, 0, 0, 0, 0},
        reservedBits,
        noStart,
        MakePacket(PacketKind::Leader, 9, 0),
        MakePacket(PacketKind::Payload, 9, 0),
        MakePacket(PacketKind::Payload, 9, 1),
        farPayload,
        longPayload,
        change([](ImageInfo& info) { info.height = info.pitch = 0xFFFFFFFF; }),
        change([](ImageInfo& info) { info.height = 0; }),
        change([](ImageInfo& info) { info.pixelType = 0; }),
    };
    for (const Packet& packet : cases) {
        Receiver receiver(IncompleteFrames::Drop);
        receiver.Send(1);
        receiver.Send(2);
        receiver.Delivered();
        receiver.assembler.Add(packet);
        for (const uint8_t block : {10, 11, 12})
            receiver.Send(block);
        const Results came = receiver.Delivered();
        ASSERT_FALSE(came.empty());
        EXPECT_TRUE(came.back().starts_with("12:1000") || came.back().starts_with("11:1000")) << came.back();
    }
}

TEST(Reassembly, TellsItsStateInWords)
{
    const Receiver receiver(IncompleteFrames::Drop);
    EXPECT_EQ(ToText(receiver.engine), "PMCCapEngStatus: { free=2 , finished=0 , ready=0 }\n");
    EXPECT_EQ(ToText(InfoOf(1)), "ImageInfo() { u32Width_Px=50 , u32Height_Px=20 , u32PitchByte=50 , "
                                 "u64Pixeltype=1 , }");
    DeviceInfo device{};
    std::memcpy(device.serial, "123456789012", 12); // no room for an end
    device.deviceType = device.deviceId = 'A';
    device.hostMac[5] = 0x1F;
    device.hostAddress = platform::ParseAddress("10.0.0.7");
    EXPECT_EQ(ToText(device), "DeviceInfo() { abySerialNumbe=123456789012 , byDeviceType=A , byDeviceId=A , "
                              "wSensorId=0 , macPairedHost=00:00:00:00:00:1f , ipPairedHostIp=10.0.0.7 , }");
}

TEST(VirtualDevices, HaveATextForm)
{
    const auto config = ParseVirtualDeviceConfig("5,10.0.0.7,239.0.0.1,4");
    ASSERT_TRUE(config);
    EXPECT_EQ(config->cameraAddress, platform::ParseAddress("10.0.0.7"));
    EXPECT_EQ(FormatVirtualDeviceConfig(*config), "5,10.0.0.7,239.0.0.1,4");
    EXPECT_EQ(ParseVirtualDeviceConfig("x,10.0.0.7,239.0.0.1,1")->cameraId, 0u);
    for (const char* text : {"5,10.0.0.7,239.0.0.1,5", "5,10.0.0.7,239.0.0.1", "5,10.0.0,239.0.0.1,1", ""})
        EXPECT_FALSE(ParseVirtualDeviceConfig(text)) << text;
}

Packet DeviceInfoMessage()
{
    Packet message{0x71, 0, 0xE0, 0, 0, 0, sizeof(DeviceInfo), 0};
    DeviceInfo info{};
    std::strcpy(info.serial, "4002000001");
    info.deviceType = 0x80;
    info.sensorId = 550;
    info.status = 0x480;
    Append(message, info);
    return message;
}

bool Eventually(const std::function<bool()>& condition)
{
    for (int i = 0; i < 200; ++i) {
        if (condition())
            return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return false;
}

TEST(WatchedCamera, AppearsAndDeliversImages)
{
    OtherHost camera;
    if (!camera.IsThere())
        GTEST_SKIP() << "needs root and the ip command for a second network namespace";
    PassiveMulticastManager& manager = GetPassiveMulticastManager();
    ASSERT_EQ(manager.Start(), kStatusSuccess);
    const auto config = ParseVirtualDeviceConfig("7," + camera.Address() + ",239.1.1.1,1");
    ASSERT_EQ(manager.AddVirtualDevice(*config), kStatusSuccess);
    EXPECT_EQ(manager.AddVirtualDevice(*config), kStatusFailed);

    const auto system = devicedriver::CreateSystemDriver(devicedriver::PassiveMulticast);
    CameraListRecord list{};
    const auto read = [&] {
        uint32_t size = sizeof list;
        list.cameraCount = 1;
        return system->GetDeviceList(&list, &size);
    };
    EXPECT_EQ(read(), kStatusSuccess);
    EXPECT_EQ(list.cameras[0].deviceId, 1501u);
    EXPECT_STREQ(list.cameras[0].serial, "239.1.1.1");
    EXPECT_EQ(list.cameras[0].inUse, 1u); // nobody has heard it yet

    uint8_t block = 1;
    const bool found = Eventually([&] {
        camera.Send("255.255.255.255", kMessagePort, DeviceInfoMessage());
        for (const Packet& packet : PacketsOf(block++))
            camera.Send("239.1.1.1", kStreamPort, packet);
        return read() == kStatusSuccess && list.cameras[0].status == 1;
    });
    ASSERT_TRUE(found);
    EXPECT_STREQ(list.cameras[0].serial, "4002000001");
    EXPECT_EQ(list.cameras[0].inUse, 0u);
    {
        CaptureClient client(1501, kMono8, kWidth, kHeight, 1);
        EXPECT_EQ(manager.Stop(), kStatusBusy);
        client.Request(CaptureCode::Run, 3);
        std::atomic<bool> done{false};
        std::thread sender([&] {
            while (!done) {
                for (const Packet& packet : PacketsOf(block++))
                    camera.Send("239.1.1.1", kStreamPort, packet);
                std::this_thread::sleep_for(std::chrono::milliseconds(5));
            }
        });
        for (int i = 0; i < 3; ++i) {
            const CompletionRecord record = client.NextCompletion();
            const auto sent = static_cast<uint8_t>(client.Trailer(record.tag).timeStamp / 1000);
            for (size_t at = 0; at < kWidth * kHeight; ++at)
                ASSERT_EQ(client.images[record.tag][at], PixelOf(sent, at));
        }
        done = true;
        sender.join();
    }
    EXPECT_EQ(manager.RemoveVirtualDevice(config->cameraAddress), kStatusSuccess);
    EXPECT_EQ(manager.Stop(), kStatusSuccess);
}

}
