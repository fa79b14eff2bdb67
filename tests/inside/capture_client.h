// Plays the device layer before the driver of one camera: buffers, events and state requests.
#pragma once

#include "devicedriver/driver.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

// The record is both request and answer: the driver writes into it in place, so callers read
// results from the same object after the call.
template <class Record>
NtStatus Send(devicedriver::IDriver& driver, uint32_t code, Record& record)
{
    return driver.IoControl(code, &record, sizeof record, nullptr, nullptr);
}

// Events are registered before the buffers and the buffers go first at the end, so the driver has
// its events for as long as it holds image memory.
class CaptureClient
{
public:
    CaptureClient(uint32_t deviceId, uint32_t pixelType, int width, int height, uint32_t bytesPerPixel)
        : driver(devicedriver::CreateDeviceDriverById(deviceId)), pitch(width * bytesPerPixel)
    {
        EXPECT_EQ(driver->Open(), kStatusSuccess);
        for (size_t i = 0; i < std::size(events); ++i)
            EXPECT_EQ(driver->RegisterRemoteEvent(events[i], devicedriver::CreateEvent, kEvents[i],
                                                  AutomaticReset, 0),
                      kStatusSuccess);
        const uint32_t bytes = pitch * height + sizeof(ImageTrailer);
        // The vectors get their full size before their addresses go into the table. Resizing one
        // later would leave the layouts and the driver with dangling pointers.
        for (auto& memory : images)
            memory.resize(bytes);
        for (uint32_t i = 0; i < images.size(); ++i) {
            uint8_t* const image = images[i].data();
            layouts[i] = {image, pitch, 0, 0, width - 1, height - 1, pixelType, nullptr, 0};
            // The trailer lies directly behind the pixels. With 640 x 480 at one byte per pixel
            // the pitch is 640 and the trailer starts at offset 307200.
            table.records[i] = {.size = 88,
                                .reserved4 = 0,
                                .dataArea = image,
                                .afterPadding = image,
                                .image = image,
                                .image2 = image,
                                .trailer = image + bytes - sizeof(ImageTrailer),
                                .bytes = bytes,
                                .reserved52 = 0,
                                .trailerOffset = bytes - sizeof(ImageTrailer),
                                .driverValue = 0,
                                .index = i,
                                .reserved76 = 0,
                                .layout = &layouts[i]};
        }
        EXPECT_EQ(Send(*driver, request::RegisterBuffers, table), kStatusSuccess);
        // The values began as 0, so a nonzero one in the last record shows that the driver filled
        // in the table to its end.
        EXPECT_NE(table.records[2].driverValue, 0u);
    }

    ~CaptureClient()
    {
        Send(*driver, request::UnregisterBuffers, table);
        for (auto& event : events)
            EXPECT_EQ(driver->UnregisterRemoteEvent(event, devicedriver::DeleteEvent), kStatusSuccess);
        driver->Close();
    }

    // Each call uses the next sequence number, beginning with 1, and returns what the driver wrote
    // into the reply field.
    uint32_t Request(CaptureCode code, uint32_t count)
    {
        CaptureStateRequest request{static_cast<uint32_t>(code), 0, count, ++sequence, 0};
        EXPECT_EQ(Send(*driver, request::CaptureState, request), kStatusSuccess);
        return request.reply;
    }

    CaptureEventEntry NextEvent()
    {
        struct
        {
            // Here sizeof *this is the size of the whole local struct, header and entry together.
            CaptureEventHeader header{sizeof *this, 1, 0, {}};
            CaptureEventEntry entry{};
        } list;
        const int32_t patience = 5000;
        EXPECT_EQ(events[1]->Wait(&patience), kStatusSuccess);
        EXPECT_EQ(Send(*driver, request::CaptureEvents, list), kStatusSuccess);
        EXPECT_EQ(list.header.count, 1u);
        return list.entry;
    }

    // The oldest completion; the buffer of the one before goes back.
    CompletionRecord NextCompletion()
    {
        struct
        {
            CompletionHeader header{1, 0};
            CompletionRecord record{};
            uint8_t tail[4]{};
        } exchange;
        // On the way in, the count says how many buffers go back; on the way out, how many
        // completions came. The first call holds nothing and so sends 0.
        exchange.header.count = held.tag != CompletionRecord::Invalid;
        exchange.record = held;
        const int32_t patience = 5000;
        // Another round happens only when the count came back as 0, so the held buffer is not
        // given back twice. A wait that times out is a test failure and ends the loop.
        do { // the event may tell of images that the driver took back
            EXPECT_EQ(events[0]->Wait(&patience), kStatusSuccess);
            EXPECT_EQ(Send(*driver, request::Completions, exchange), kStatusSuccess);
        } while (exchange.header.count == 0 && !testing::Test::HasFailure());
        held = exchange.record;
        // A failed completion is returned but not kept, so the next call gives nothing back for
        // it.
        if (held.tag & CompletionRecord::Failed)
            return std::exchange(held, {CompletionRecord::Invalid, 0, {}});
        return held;
    }

    ImageTrailer Trailer(uint32_t buffer) const
    {
        ImageTrailer trailer;
        // Copied out because the trailer follows the pixels directly and need not be aligned for
        // its type.
        std::memcpy(&trailer, table.records[buffer].trailer, sizeof trailer);
        return trailer;
    }

    // The order matters: events[i] is registered for kEvents[i], NextCompletion waits on the first
    // and NextEvent on the second.
    static constexpr uint32_t kEvents[] = {TransferWanted, CaptureEventsWaiting, BuffersGivenBack};

    std::unique_ptr<devicedriver::CDriver> driver;
    const uint32_t pitch;
    uint32_t sequence = 0;
    devicedriver::RemoteEventPtr events[3];
    std::array<std::vector<uint8_t>, 3> images;
    VyraImageLayout layouts[3];
    struct
    {
        BufferTableHeader header{3, 3};
        DriverBufferRecord records[3];
        uint8_t tail[8]{};
    } table;
    CompletionRecord held{CompletionRecord::Invalid, 0, {}};
};
