// A camera that another host controls, watched as applications do it.
#include "devicedriver/multicast/protocol.h"
#include "tests/api/camera_fixture.h"
#include "tests/other_host.h"
#include "tests/settings_folder.h"

#include <atomic>
#include <chrono>
#include <thread>

namespace {

using namespace multicast;

// Sends 640 x 480 pixels, 8 bits, frame after frame.
class Streamer
{
public:
    static constexpr uint32_t kWidth = 640, kHeight = 480, kPayload = 1400;
    static constexpr const char* kGroup = "239.1.2.3";

    explicit Streamer(OtherHost& host) : m_host(host), m_thread([this] { Run(); }) {}
    ~Streamer()
    {
        m_done = true;
        m_thread.join();
    }

private:
    using Packet = std::vector<uint8_t>;

    template <class Record>
    static void Append(Packet& packet, const Record& record)
    {
        const auto* const bytes = reinterpret_cast<const uint8_t*>(&record);
        packet.insert(packet.end(), bytes, bytes + sizeof record);
    }

    void SendPacket(PacketKind kind, uint32_t id, const Packet& data)
    {
        Packet packet;
        Append(packet, uint32_t{0x10} | static_cast<uint32_t>(kind));
        Append(packet, id | (m_frame & 0xFF) << 24);
        packet.insert(packet.end(), data.begin(), data.end());
        m_host.Send(kGroup, kStreamPort, packet);
    }

    void SendDescription()
    {
        Packet message{0x71, 0, 0xE0, 0, 0, 0, sizeof(DeviceInfo), 0};
        DeviceInfo info{};
        std::strcpy(info.serial, "4002000001");
        info.deviceType = 0x84;
        info.sensorId = 550;
        info.status = 0x480;
        Append(message, info);
        m_host.Send("255.255.255.255", kMessagePort, message);
    }

    void SendFrame()
    {
        ImageInfo info{};
        info.width = info.pitch = kWidth;
        info.height = kHeight;
        info.pixelType = uint64_t{1} << 55; // raw, 8 bits
        info.timeStamp = 10'000 * uint64_t{++m_frame};
        Packet record;
        Append(record, info);
        SendPacket(PacketKind::Leader, 0, record);
        uint32_t id = 1;
        for (uint32_t at = 0; at < kWidth * kHeight; at += kPayload, ++id) {
            Packet payload;
            for (uint32_t i = at; i < std::min(at + kPayload, kWidth * kHeight); ++i)
                payload.push_back(uint8_t(sim::RampValue(i % kWidth, i / kWidth, 0, 8)));
            SendPacket(PacketKind::Payload, id, payload);
        }
        SendPacket(PacketKind::Trailer, id, record);
    }

    void Run()
    {
        while (!m_done) {
            SendDescription();
            SendFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    }

    OtherHost& m_host;
    uint32_t m_frame = 0;
    std::atomic<bool> m_done{false};
    std::thread m_thread;
};

class WatchedCamera : public CameraTest
{
protected:
    SettingsFolder settings;
};

TEST_F(WatchedCamera, DeliversImagesToApplications)
{
    OtherHost host;
    if (!host.IsThere())
        GTEST_SKIP() << "needs root and the ip command for a second network namespace";
    const Streamer streamer(host);
    uint32_t on = 1;
    ASSERT_EQ(vy_Multicast(0, VY_MULTICAST_SET_RECEIVER, &on, sizeof on), 0);
    ASSERT_EQ(vy_Multicast(0, VY_MULTICAST_START, nullptr, 0), 0);
    VY_MULTICAST_DEVICE device{.camera = inet_addr(host.Address().c_str()),
                               .group = inet_addr(Streamer::kGroup),
                               .id = 9,
                               .mode = 1};
    ASSERT_EQ(vy_Multicast(0, VY_MULTICAST_ADD, &device, sizeof device), 0);
    VY_CAMERA_LIST list{};
    for (int i = 0; i < 200 && list.cameras[0].status != 1; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        list.count = 127;
        ASSERT_EQ(vy_GetCameraList(&list), 0);
    }
    ASSERT_EQ(list.cameras[0].status, 1u);

    handle = VY_BY_DEVICE | list.cameras[0].device_id;
    const int32_t opened = vy_InitCamera(&handle, 0);
    if (opened != 0)
        handle = 0;
    ASSERT_EQ(opened, 0);
    VY_SENSOR_INFO sensor{};
    ASSERT_EQ(vy_GetSensorInfo(handle, &sensor), 0);
    EXPECT_EQ(sensor.width, Streamer::kWidth);
    EXPECT_EQ(sensor.height, Streamer::kHeight);
    width = Streamer::kWidth;
    height = Streamer::kHeight;
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    for (int i = 0; i < 3; ++i) {
        memory.Fill(0);
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "");
    }
}

}
