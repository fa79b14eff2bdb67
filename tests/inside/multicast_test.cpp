// Cameras of other hosts: what becomes of their packets.
#include "devicedriver/multicast/reassembly.h"
#include "devicedriver/multicast/receive_state.h"
#include "devicedriver/multicast/text.h"
#include "platform/network.h"
#include "tests/damaged_packets.h"

#include <gtest/gtest.h>

namespace {

using namespace multicast;
using Images = std::vector<std::string>; // see CameraStream::Describe

// The format that nearly all tests use, 64 by 32 pixels. One with another width counts as a
// foreign format.
constexpr CameraStream kStream;
constexpr IncompleteFrames kModes[]{IncompleteFrames::Drop, IncompleteFrames::Deliver,
                                    IncompleteFrames::FillUp, IncompleteFrames::Continuous};

// An engine with a few buffers that has been started, and what it delivers.
struct Receiver : devicedriver::CaptureSignals
{
    // The tests count on this number: images 1 to 4 fill the buffers, and the fifth finds none
    // unless Delivered was called in between.
    static constexpr size_t kBuffers = 4;
    static constexpr uint32_t kRaw8Row = 28; // of the table of pixel types

    // A count of 0 runs without an end, any other stops the engine after so many images. The 5 in
    // the request comes back in each trailer, where Delivered checks it.
    explicit Receiver(IncompleteFrames mode, uint32_t count = 0)
    {
        engine.SetIncompleteFrames(mode);
        const int32_t right = kStream.width - 1, bottom = kStream.height - 1;
        DriverBufferRecord records[kBuffers]{};
        for (size_t i = 0; i < kBuffers; ++i) {
            // Each memory holds the image and its trailer right behind it. The filling of 0xEE
            // keeps bytes that nobody wrote from looking like black ones.
            memories[i].assign(kStream.Size() + sizeof(ImageTrailer), 0xEE);
            // Right and bottom are the last pixel and not the one after it: 63 for a width of 64.
            // The engine gets pointers into memories and layouts, so neither may be resized or
            // moved from here on.
            layouts[i] = {memories[i].data(), kStream.width, 0, 0, right, bottom, kRaw8Row, nullptr, 0};
            records[i].image = memories[i].data();
            records[i].bytes = static_cast<uint32_t>(memories[i].size());
            records[i].trailerOffset = kStream.Size();
            records[i].layout = &layouts[i];
        }
        EXPECT_EQ(engine.SetBuffers(records), kStatusSuccess);
        CaptureStateRequest start{static_cast<uint32_t>(CaptureCode::Run), 0, count, 5, 0};
        engine.HandleStateRequest(start);
    }

    void Send(std::span<const Packet> packets)
    {
        for (const Packet& packet : packets)
            assembler.Add(packet);
    }
    void Send(uint32_t image) { Send(kStream.Packets(image)); }

    // With "!code" for notices; buffers go back at once.
    Images Delivered()
    {
        Images images;
        CompletionRecord record;
        // Takes one record at a time until there are no more, so one call empties the queue in the
        // order of delivery.
        while (engine.TakeReady({&record, 1}) == 1) {
            // A notice has no image, so its tag must neither be used as an index nor be queued
            // again. Its code is the low byte.
            if (record.tag & (CompletionRecord::Failed | CompletionRecord::Event)) {
                images.push_back("!" + std::to_string(record.tag & 0xFF));
                continue;
            }
            const uint8_t* memory = memories[record.tag & CompletionRecord::Index].data();
            ImageTrailer trailer;
            // Copied, because a pointer into bytes need not be aligned for the struct.
            std::memcpy(&trailer, memory + kStream.Size(), sizeof trailer);
            EXPECT_EQ(trailer.sequence, 5u);
            // The loss is told by the next image that comes through, so it stands before that one
            // in the list.
            if (trailer.lostFrames > 0)
                images.push_back(std::to_string(trailer.lostFrames) + " lost");
            images.push_back(kStream.Describe(memory, trailer.timeStamp));
            // Only after the image has been read, since the engine may fill the buffer again from
            // then on.
            engine.QueueByIndex(record.tag);
        }
        return images;
    }

    // Nothing waits for the signals: the tests ask with Delivered when they want to know.
    void ImageReady() override {}
    void EventsWaiting() override {}

    std::vector<uint8_t> memories[kBuffers];
    VyraImageLayout layouts[kBuffers];
    // Declared behind the memories and before the assembler that feeds it. Members go in reverse
    // order, so nothing is left pointing at something that is gone.
    CPMCCaptureEngine engine{*this};
    FrameAssembler assembler{engine, [this](const ImageInfo&) { ++formats; }};
    int formats = 0;
};

// What a camera tells of itself, and what its receiver does about it.
struct Listener : ReceiverHost
{
    // Begins at once, so each test starts with a receiver that has already joined the group.
    Listener() { state.Begin(); }

    NtStatus JoinMulticastGroup(uint32_t, uint32_t) override { return Count(memberships, 1); }
    NtStatus LeaveMulticastGroup(uint32_t, uint32_t) override { return Count(memberships, -1); }
    void NotifyDeviceChange() override { ++changes; }

    // Keeps the balance of joining and leaving, so a group joined twice would show as 2.
    static NtStatus Count(int& number, int step)
    {
        number += step;
        return kStatusSuccess;
    }

    int memberships = 0, changes = 0;
    const VirtualMCDeviceConfig config;
    // Comes last, as it is built with the config and calls back into the counters, which must
    // exist by then.
    PMCDeviceState state{config, *this};
};

TEST(Reassembly, CountsImagesDown)
{
    Receiver receiver(IncompleteFrames::Drop, 2);
    for (const uint32_t image : {1, 2, 3, 4, 5})
        receiver.Send(image);
    // Images 3 to 5 are ignored without a notice, although two buffers are still free: the count
    // of 2 has stopped the engine.
    EXPECT_EQ(receiver.Delivered(), (Images{"1", "2"}));
    EXPECT_FALSE(receiver.engine.IsRunning());
    EXPECT_EQ(receiver.engine.RemoveBuffers(2), kStatusSuccess);
}

TEST(Reassembly, FindsBackIntoStepAfterABufferCameInMidImage)
{
    Receiver receiver(IncompleteFrames::FillUp);
    for (const uint32_t image : {1, 2, 3, 4})
        receiver.Send(image);
    const std::vector<Packet> packets = kStream.Packets(5);
    receiver.Send(std::span(packets).first(3)); // no buffer is free
    // Only gives the four buffers back. What came is of no interest here.
    receiver.Delivered();
    receiver.Send(std::span(packets).subspan(3));
    for (const uint32_t image : {6, 7, 8})
        receiver.Send(image);
    // The leader and two of the seven parts of image 5 were lost. Its other five go to their
    // places, and the first two parts of image 6 fill the gap. From image 7 on, each buffer holds
    // one image again.
    EXPECT_EQ(receiver.Delivered(), (Images{"6:6655555", "7", "8"}));
}

// The application's function may keep still for hours, and with it all buffers.
TEST(Reassembly, LeavesManyLostImagesToTheNextOne)
{
    constexpr uint32_t kSent = 5000, kMostWaiting = 1000;
    for (const CameraStream& stream : {kStream, CameraStream{.width = 128}}) { // no buffer, another format
        Receiver receiver(IncompleteFrames::Drop);
        for (uint32_t image = 1; image <= kSent; ++image)
            receiver.Send(stream.Packets(image));
        // The limit holds for images and notices together: with the usual format 4 images and 996
        // notices, with the other one 1000 notices.
        EXPECT_EQ(receiver.Delivered().size(), kMostWaiting);
        receiver.Send(kSent + 1);
        // What no longer found room as a notice is added up for the next image: 5000 - 1000 =
        // 4000.
        EXPECT_EQ(receiver.Delivered().front(), std::to_string(kSent - kMostWaiting) + " lost");
    }
}

// A buffer comes in the middle of image 7.
TEST(Reassembly, TellsOfEachImageThatFindsNoBuffer)
{
    const struct
    {
        IncompleteFrames mode;
        Images expected;
    } cases[]{
        {IncompleteFrames::Drop, {"1", "2", "3", "4", "!178", "!178", "1 lost", "8", "9"}},
        {IncompleteFrames::Deliver, {"1", "2", "3", "4", "!178", "!178", "7:....777", "8", "9"}},
        {IncompleteFrames::FillUp, {"1", "2", "3", "4", "!178", "!178", "8:8888777", "9"}},
        {IncompleteFrames::Continuous, {"1", "2", "3", "4", "!178", "!178", "7:5777777", "8"}},
    };
    for (const auto& [mode, expected] : cases) {
        Receiver receiver(mode);
        // Images 1 to 4 take the buffers, and 5 and 6 each leave a notice.
        for (const uint32_t image : {1, 2, 3, 4, 5, 6})
            receiver.Send(image);
        const std::vector<Packet> packets = kStream.Packets(7);
        // The leader and four of the seven parts, for which there is no buffer yet. Three parts
        // remain: Drop only counts the image as lost, Deliver hands it out with four gaps, and
        // FillUp closes these with parts of image 8.
        receiver.Send(std::span(packets).first(5));
        // Gives the buffers back in the middle of image 7, so this call must stay between the two
        // halves.
        Images came = receiver.Delivered();
        receiver.Send(std::span(packets).subspan(5));
        for (const uint32_t image : {8, 9})
            receiver.Send(image);
        std::ranges::copy(receiver.Delivered(), std::back_inserter(came));
        EXPECT_EQ(came, expected) << "mode " << int(mode);
    }
}

TEST(Reassembly, ReportsImagesOfAnotherFormatAndRefusesOldLeaders)
{
    Receiver receiver(IncompleteFrames::Drop);
    receiver.Send(1);
    receiver.Send(CameraStream{.width = 128}.Packets(2));
    receiver.Send(3);
    // The same image again is refused as not newer than the last one, so 3 appears once and
    // without a notice.
    receiver.Send(3);
    receiver.Send(4);
    EXPECT_EQ(receiver.Delivered(), (Images{"1", "!224", "3", "4"}));
    // Called for a change of format and not for each image: for the first one, for the width of
    // 128, and for the way back.
    EXPECT_EQ(receiver.formats, 3);
}

TEST(ReceiveState, JoinsTheGroupOnlyWhileItsStreamIsNeeded)
{
    Listener listener;
    EXPECT_EQ(listener.memberships, 1) << "to learn the format";
    listener.state.HandleMessagePacket(CameraStream::Description());
    // The description alone isn't enough; the format of the images has to be known too. Once both
    // are there, the group is left until somebody uses the stream.
    EXPECT_FALSE(listener.state.IsAvailable());
    listener.state.SetImageInfo(kStream.Info(1));
    EXPECT_TRUE(listener.state.IsAvailable());
    EXPECT_EQ(listener.memberships, 0);
    listener.state.SetInUse(true);
    EXPECT_EQ(listener.memberships, 1);
}

TEST(ReceiveState, IsLostForGoodWhenAnotherCameraAnswers)
{
    Listener listener;
    Packet other = CameraStream::Description();
    // The device's data start behind 8 bytes of the message. One bit of the sensor id is turned,
    // so that the message is well-formed but comes from another camera.
    other[8 + offsetof(DeviceInfo, sensorId)] ^= 1;
    // The third message is from the first camera again, and it must not bring the receiver back.
    for (const Packet& message : {CameraStream::Description(), other, CameraStream::Description()})
        listener.state.HandleMessagePacket(message);
    EXPECT_TRUE(listener.state.IsLost());
    EXPECT_FALSE(listener.state.GetDeviceInfo());
}

// Before and behind each packet of image 2; as a part of it, and of another one.
TEST(DamagedStream, ChangesNothingWhereverItComes)
{
    const std::vector<Packet> first = kStream.Packets(1), second = kStream.Packets(2),
                              third = kStream.Packets(3);
    // Starts with a new receiver each time, so a failure belongs to this one packet and not to
    // those before it.
    const auto cameWith = [&](IncompleteFrames mode, const Packet& damaged) {
        Receiver receiver(mode);
        receiver.Send(first);
        for (const Packet& packet : second) {
            receiver.assembler.Add(damaged);
            receiver.assembler.Add(packet);
        }
        receiver.assembler.Add(damaged);
        receiver.Send(third);
        // A damaged packet must not pass as a leader with a new format either.
        EXPECT_EQ(receiver.formats, 1);
        return receiver.Delivered();
    };
    for (const uint32_t claimedImage : {2, 7}) {
        const DamagedPackets all = DamagedPackets::OfStream(kStream, claimedImage);
        for (const IncompleteFrames mode : kModes) {
            // In this mode the last image that was sent isn't out yet, so image 3 can't be
            // expected.
            const Images whole =
                mode == IncompleteFrames::Continuous ? Images{"1", "2"} : Images{"1", "2", "3"};
            for (const DamagedPacket& packet : all)
                ASSERT_EQ(cameWith(mode, packet.bytes), whole) << packet.name << " in mode " << int(mode);
        }
    }
}

// It can't be told from a camera that cuts its images another way.
TEST(DamagedStream, FirstPayloadOfAnotherLengthCostsOnlyItsOwnImage)
{
    for (size_t length = 9; length <= 2048; ++length) {
        Receiver receiver(IncompleteFrames::Drop);
        std::vector<Packet> packets = kStream.Packets(1);
        // Packet 0 is the leader and 1 the first payload. A shorter length cuts it, a longer one
        // adds zeros.
        packets[1].resize(length);
        receiver.Send(packets);
        receiver.Send(2);
        const Images came = receiver.Delivered();
        // Image 1 may come in any form or not at all. Only image 2 must be whole and the last. The
        // check for an empty list has to come first, since back() needs an element.
        ASSERT_TRUE(!came.empty() && came.back() == "2") << length;
    }
}

// Such a packet may be well-formed: a time stamp from the future costs the next image too.
TEST(DamagedStream, AtRandomIsForgottenSoon)
{
    // A fixed start value, so that a failing round can be repeated.
    std::mt19937 random(1);
    const std::vector<Packet> images[]{kStream.Packets(1), kStream.Packets(2), kStream.Packets(3),
                                       kStream.Packets(4), kStream.Packets(5)};
    for (int round = 0; round < 4000; ++round) {
        Receiver receiver(kModes[round % std::size(kModes)]);
        // About every third packet of image 1 is damaged, and all later images are sent whole.
        for (const Packet& packet : images[0])
            receiver.assembler.Add(random() % 3 ? packet : DamagedPackets::AtRandom(packet, random));
        Images came;
        for (const std::vector<Packet>& image : std::span(images).subspan(1)) {
            receiver.Send(image);
            // Emptied after each image, so that no image is lost just for want of a buffer.
            std::ranges::copy(receiver.Delivered(), std::back_inserter(came));
        }
        // Images 2 and 3 may still suffer, but 4 must come whole and exactly once. Image 5 is sent
        // behind it because the continuous mode holds the last one back.
        ASSERT_EQ(std::ranges::count(came, "4"), 1) << "round " << round << testing::PrintToString(came);
    }
}

TEST(DamagedMessages, ChangeNothing)
{
    // One has never heard a camera and must not take a damaged message for one. The other knows
    // its camera, which was its one change, and must keep it.
    Listener unheard, heard;
    heard.state.HandleMessagePacket(CameraStream::Description());
    for (const DamagedPacket& packet : DamagedPackets::OfMessages()) {
        unheard.state.HandleMessagePacket(packet.bytes);
        heard.state.HandleMessagePacket(packet.bytes);
        ASSERT_EQ(unheard.changes, 0) << packet.name;
        ASSERT_EQ(heard.changes, 1) << packet.name;
        ASSERT_EQ(heard.state.GetDeviceInfo().value().sensorId, 550) << packet.name;
    }
}

TEST(DamagedMessages, AtRandomLeaveASerialNumberThatEnds)
{
    std::mt19937 random(1);
    Packet good = CameraStream::Description();
    // Fills the whole serial number, so that it has no zero at its end even before the damage.
    std::fill_n(good.begin() + 8, sizeof(DeviceInfo::serial), '7');
    for (int round = 0; round < 4000; ++round) {
        // A new one for each round, since a message that seems to come from another camera would
        // leave it lost for good.
        Listener listener;
        listener.state.HandleMessagePacket(DamagedPackets::AtRandom(good, random));
        CameraInfoRecord entry{};
        listener.state.FillCameraListEntry(entry);
        // At least one character must have given way to the zero: of 12 at most 11 remain.
        ASSERT_LT(strnlen(entry.serial, sizeof entry.serial), sizeof(DeviceInfo::serial));
    }
}

TEST(Reassembly, TellsItsStateInWords)
{
    const Receiver receiver(IncompleteFrames::Drop);
    // All buffers are free, as the constructor has queued them and no image has come.
    EXPECT_EQ(ToText(receiver.engine), "PMCCapEngStatus: { free=4 , finished=0 , ready=0 }\n");
    EXPECT_EQ(ToText(kStream.Info(1)), "ImageInfo() { u32Width_Px=64 , u32Height_Px=32 , u32PitchByte=64 , "
                                       "u64Pixeltype=36028797018963968 , }");
    DeviceInfo device{};
    std::memcpy(device.serial, "123456789012", 12); // no room for an end
    device.deviceType = device.deviceId = 'A';
    device.hostMac[5] = 0x1F;
    device.hostAddress = platform::ParseAddress("10.0.0.7");
    // All twelve characters must appear and nothing behind them, so the text has to end by the
    // size of the field and not by a zero.
    EXPECT_EQ(ToText(device), "DeviceInfo() { abySerialNumbe=123456789012 , byDeviceType=A , byDeviceId=A , "
                              "wSensorId=0 , macPairedHost=00:00:00:00:00:1f , ipPairedHostIp=10.0.0.7 , }");
    const platform::Adapter adapter{
        "eth0", 3, platform::ParseAddress("10.0.0.1"), platform::ParseAddress("255.255.255.0"), {}};
    EXPECT_EQ(ToText(adapter), "CEthAdapter( eth0 (3) , 10.0.0.1 , 255.255.255.0 )");
}

TEST(VirtualDevices, HaveATextForm)
{
    const auto config = ParseVirtualDeviceConfig("5,10.0.0.7,239.0.0.1,4");
    // Stops here on failure, because the next lines use the value.
    ASSERT_TRUE(config);
    EXPECT_EQ(config->cameraAddress, platform::ParseAddress("10.0.0.7"));
    EXPECT_EQ(FormatVirtualDeviceConfig(*config), "5,10.0.0.7,239.0.0.1,4");
    // An id that isn't a number becomes 0, while a bad address or last number makes the whole text
    // invalid.
    EXPECT_EQ(ParseVirtualDeviceConfig("x,10.0.0.7,239.0.0.1,1")->cameraId, 0u);
    // Among them a last number of 5, where 4 is still accepted above, a missing last number, and
    // an address of three parts.
    for (const char* text : {"5,10.0.0.7,239.0.0.1,5", "5,10.0.0.7,239.0.0.1", "5,10.0.0,239.0.0.1,1", ""})
        EXPECT_FALSE(ParseVirtualDeviceConfig(text)) << text;
}

}
