/*
 * Sends register accesses through the command channel to a recorded driver and compares the bytes
 * that go out. A request is a 12-byte header followed by one record per access; outside a batch
 * each access is sent at once, while a batch collects writes until it is flushed. The driver's
 * answer comes back in the same buffer, which is where read values and the firmware's status are
 * found. The last test looks at the fixed layout of feature records, which take another request.
 */
#include "link/features/records.h"
#include "link/features/request_manager.h"
#include "link/recording.h"
#include "recording_driver.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;

constexpr CommandBus kBus{
    .busType = 1,
    .addressBytes = 1,
    .addressBits = 8,
    .dataBytes = 2,
    .dataBits = 16,
    .command = 1,
    .addressOrder = ByteOrder::HighFirst,
    .dataOrder = ByteOrder::LowFirst,
    .clock = 400000,
    .option = 2,
};

TEST(CommandChannel, WritesOneRecordBehindTheHeader)
{
    RecordedDevice device;
    CRequestManager channel(device.base.driver, kBus);
    ASSERT_EQ(channel.WriteRegister(5, 0x1234), 0);
    // Bytes 2 and 3 hold the length of the records, here 12, and the header ends with the clock:
    // 400000 is 0x61A80, so 0x80, 0x1A, 6, 0.
    const Bytes expected{2, 1,  12, 0, 2, 1, 2, 0,  0x80, 0x1A, 6,    0, // header
                         1, 12, 0,  0, 1, 8, 2, 16, 0,    5,    0x34, 0x12};
    ASSERT_EQ(device.log.size(), 1u);
    EXPECT_EQ(device.log[0], (RecordedRequest{request::CommandBuffer, expected}));
}

TEST(CommandChannel, ReadsInTheOrderInWhichItWrites)
{
    RecordedDevice device([](uint32_t code, std::span<uint8_t> buffer) {
        if (code != request::CommandBuffer)
            return 0;
        // A read goes out with 0xFF in its data bytes, and the answer replaces them. They stand at
        // 22 because the header takes 12 bytes and the record 10 before its data.
        EXPECT_EQ(Bytes(buffer.end() - 2, buffer.end()), (Bytes{0xFF, 0xFF}));
        buffer[22] = 0x34;
        buffer[23] = 0x12;
        return 0;
    });
    CRequestManager channel(device.base.driver, kBus);
    uint32_t value = 0;
    EXPECT_EQ(channel.ReadRegister(5, &value), 0);
    EXPECT_EQ(value, 0x1234u);
}

TEST(CommandChannel, SendsABatchAsOneRequest)
{
    RecordedDevice device;
    CRequestManager channel(device.base.driver, kBus);
    channel.BeginBatch();
    uint32_t value = 0;
    // A read needs its answer at once, so it is refused inside a batch and leaves no record there.
    EXPECT_EQ(channel.ReadRegister(1, &value), kNotSupported);
    EXPECT_EQ(channel.WriteRegister(1, 1), 0);
    EXPECT_EQ(channel.Write24(2, 0x030201), 0);
    // A refused flush keeps the batch, so the next flush still sends both writes.
    EXPECT_EQ(channel.FlushBatch(3), kInvalidParameter);
    EXPECT_TRUE(device.log.empty());
    EXPECT_EQ(channel.FlushBatch(0x82), 0);
    EXPECT_EQ(channel.FlushBatch(2), 0); // nothing is left

    ASSERT_EQ(device.log.size(), 1u);
    const Bytes& sent = device.log[0].bytes;
    // The length 25 is 12 for the first record plus 13 for the second, which has three data bytes.
    // The flush argument 0x82 goes out unchanged, followed by the number of records.
    EXPECT_EQ(Bytes(sent.begin(), sent.begin() + 6), (Bytes{2, 1, 25, 0, 0x82, 2}));
    EXPECT_EQ(Bytes(sent.end() - 13, sent.end()), (Bytes{1, 13, 0, 1, 1, 8, 3, 16, 0, 2, 1, 2, 3}));
}

TEST(CommandChannel, IsEmptyAfterAFailure)
{
    for (const bool driverFails : {true, false}) {
        int requests = 0;
        RecordedDevice device([&](uint32_t code, std::span<uint8_t> buffer) -> NtStatus {
            if (code != request::CommandBuffer || ++requests > 1)
                return 0;
            buffer[20] = 1; // the firmware's status
            return driverFails ? 0xC00000B5 : 0;
        });
        CRequestManager channel(device.base.driver, kBus);
        // If the driver fails, its status decides, although the firmware's status is set as well.
        EXPECT_EQ(channel.WriteRegister(1, 1), driverFails ? kTimeout : kIoFailed);
        EXPECT_EQ(channel.WriteRegister(1, 1), 0);
        // The log keeps requests as they were before the answer was filled in. Equal entries
        // therefore show that the failed record was not sent a second time along with the new one.
        EXPECT_EQ(device.log[0], device.log[1]);
    }
}

TEST(CommandChannel, RefusesWhatDoesNotFit)
{
    RecordedDevice device;
    CRequestManager channel(device.base.driver, kBus);
    // With nine bytes of record head and one of address this would make a record of 257 bytes.
    const Bytes tooLong(247);
    EXPECT_EQ(channel.Write(Bytes{1}, tooLong), kInvalidParameter);
    channel.BeginBatch();
    int accepted = 0;
    // The bound of 1000 ends the loop should nothing be refused.
    while (accepted < 1000 && channel.Write(Bytes{1}, Bytes(200)) == 0)
        ++accepted;
    // Each record takes 9 + 1 + 200 = 210 bytes, so 19 records use 3990 of the 4084 bytes and a
    // twentieth would need 4200.
    EXPECT_EQ(accepted, 4084 / 210);
    EXPECT_EQ(channel.AppendRawRecord(Bytes{1, 255, 0, 0, 0, 0, 0, 0, 0}), kInvalidParameter);
    EXPECT_EQ(channel.GetCommandCount(), accepted);
    EXPECT_EQ(channel.FlushBatch(2), 0);
}

TEST(CommandChannel, ShowsWritesToTheSequencerButNoReads)
{
    RecordedDevice device;
    CRequestManager channel(device.base.driver, kBus);
    auto store = std::make_shared<camera::sequencer::Sequencer>();
    auto& exposure = store->AddFeature(sequencer::Exposure);
    store->AddRegister(exposure, sequencer::RegisterKind::Command, 5);
    channel.GetSequencerObserver().Attach(store);

    uint32_t value = 0;
    // A reference, so that it shows what the later write adds. The sequencer gets the record
    // without the request's header.
    const auto& recorded = exposure.begin()->second;
    EXPECT_EQ(channel.ReadRegister(5, &value), 0);
    EXPECT_TRUE(recorded.empty());
    EXPECT_EQ(channel.WriteRegister(5, 0x1234), 0);
    EXPECT_EQ(recorded, (Bytes{1, 12, 0, 0, 1, 8, 2, 16, 0, 5, 0x34, 0x12}));
}

TEST(FeatureRecords, HaveTheirFixedLayout)
{
    RecordedDevice device([](uint32_t code, std::span<uint8_t> buffer) {
        if (code == request::GetFeature)
            buffer[16] = 9; // the firmware's answer
        return 0;
    });
    DevFeatureSequencerStatus status{.command = 5, .value = 0};
    EXPECT_EQ(device.base.driver.GetFeature(capability::Sequencer, status), 0);
    // The logged value is still 0, as the answer 9 arrives afterwards. The 8 is the size of the
    // command and value that follow the 12-byte head.
    EXPECT_EQ(device.log[0].bytes, (Bytes{0, 0, 0x20, 0, 0, 0, 0, 0, 8, 0, 0, 0, 5, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(device.log[0].code, request::GetFeature);
    EXPECT_EQ(status.value, 9u);

    DevFeatureCameraMemoryMultiImage images(1);
    // One record takes 32 images, so the 33rd opens a second record.
    for (uint32_t image = 0; image < 33; ++image)
        images.Add(image);
    ASSERT_EQ(images.records.size(), 2u);
    EXPECT_EQ(images.records.front().list.count, 32);
    EXPECT_EQ(uint32_t{images.records.back().list.images[0]}, 32u);
}

}
