#include "tests/eventually.h"
#include "tests/inside/capture_fixture.h"

#include "base/errors.h"

namespace {

using Codes = std::vector<uint32_t>;
constexpr uint32_t kRun = 1, kStop = 2, kRelease = 16, kHold = 32;

TEST_F(CaptureTest, EveryPixelArrivesTwiceInARow)
{
    uint32_t wrong = 0, sequence = 0;
    onImage = [&](const Image& image) {
        ASSERT_TRUE(image.slot);
        EXPECT_EQ(image.slot->trailer->sequence, sequence);
        const renderer::ConversionRequest& layout = image.slot->layout;
        for (int y = 0; y < layout.height(); ++y) {
            const uint8_t* line = layout.sourceBuffer + y * layout.sourcePitch;
            for (int x = 0; x < layout.width(); ++x)
                wrong += line[x] != sim::RampValue(x, y, 0, 8);
        }
    };
    camera.Pattern(sim::Ramp);
    Open();
    for (uint32_t i = 1; i <= 2; ++i) {
        ASSERT_EQ(device->queue.StartCapture(&sequence, 1), 0);
        ASSERT_TRUE(WaitForImages(i));
        ASSERT_EQ(device->queue.StopLive(0), 0);
    }
    EXPECT_EQ(wrong, 0u);
    EXPECT_EQ(CountOf(request::CaptureConfiguration), 1u) << "unchanged, so sent once";
}

TEST_F(CaptureTest, HoldsAreCountedAndSentOnce)
{
    Open();
    CDrvQueueMgr& queue = device->queue;
    EXPECT_EQ(queue.StopLive(0), 0) << "nothing runs";
    uint32_t sequence, live;
    ASSERT_EQ(queue.StartCapture(&sequence, 0), 0);
    EXPECT_EQ(queue.EnterCaptureHold(), 0);
    EXPECT_EQ(queue.EnterCaptureHold(), 0);
    EXPECT_EQ(queue.ReleaseCaptureHold(), 0);
    EXPECT_FALSE(queue.IsLiveEndless(&live)) << "still held once";
    EXPECT_EQ(queue.ReleaseCaptureHold(), 0);
    EXPECT_TRUE(queue.IsLiveEndless(&live)) << "a released capture runs on";
    EXPECT_EQ(queue.StopLive(2), kInvalidParameter);
    EXPECT_EQ(queue.StopLive(0x4000), 0);
    EXPECT_EQ(StateRequests(), (Codes{kRun, kHold, kRelease, kStop}));
}

TEST_F(CaptureTest, StartsAnewWhatWasNeverReleased)
{
    Open();
    CDrvQueueMgr& queue = device->queue;
    uint32_t sequence;
    camera.Silent(true);
    ASSERT_EQ(queue.StartCapture(&sequence, 1), 0);
    ASSERT_EQ(queue.EnterCaptureHold(), 0);
    camera.Answer(request::CaptureState, [](auto) { return kStatusIoError; });
    EXPECT_NE(queue.ReleaseCaptureHold(), 0);
    camera.Answer(request::CaptureState, nullptr);
    camera.Silent(false);
    ASSERT_EQ(queue.StartCapture(&sequence, 1), 0);
    EXPECT_TRUE(WaitForImages(1, 30000));
}

// Whoever has the image goes on at once, and much is refused while a capture runs.
TEST_F(CaptureTest, EndsWithItsOnlyImageThoughTheDriverSaysSoLater)
{
    Open();
    camera.FramePeriod(std::chrono::milliseconds(50));
    uint32_t sequence, running;
    for (uint32_t i = 1; i <= 3; ++i) { // all but the first come when the events wait already
        ASSERT_EQ(device->queue.StartCapture(&sequence, 1), 0);
        const std::lock_guard late(driver->eventList);
        ASSERT_TRUE(WaitForImages(i));
        EXPECT_TRUE(device->queue.IsCapturing(&running));
        EXPECT_EQ(running, 0u);
    }
}

// The driver tells the end of such a capture before it hands the image over.
TEST_F(CaptureTest, OnlyImageComesThoughItsBuffersAreToChangeJustThen)
{
    Open();
    for (uint32_t i = 1; i <= 50; ++i) {
        uint32_t sequence, running = 1;
        ASSERT_EQ(device->queue.StartCapture(&sequence, 1), 0);
        while (running)
            ASSERT_TRUE(device->queue.IsCapturing(&running));
        const uint32_t size = i % 2 ? 320 : 640;
        ASSERT_EQ(device->queue.SetCaptureAoiSize({0, 0, size - 1, size - 1}), 0);
        EXPECT_EQ(arrived, i);
    }
}

TEST_F(CaptureTest, BuffersFollowSensorAndArea)
{
    Open();
    auto buffers = [&] {
        std::vector<DriverBufferRecord> records;
        for (const sim::Request& request : camera.Requests()) {
            if (request.code != request::RegisterBuffers)
                continue;
            uint32_t count;
            std::memcpy(&count, request.bytes.data(), sizeof count);
            records.resize(count);
            std::memcpy(records.data(), request.bytes.data() + 8, count * sizeof records[0]);
        }
        return records;
    };
    EXPECT_EQ(buffers().size(), 6u) << "16 MiB in blocks of one image each";
    EXPECT_EQ(reinterpret_cast<uintptr_t>(buffers()[0].image) % 4096, 0u);

    ASSERT_EQ(device->queue.SetCaptureAoiSize({0, 0, 319, 239}), 0);
    const auto small = buffers();
    ASSERT_EQ(small.size(), 96u) << "16 in each block";
    EXPECT_EQ(small[1].dataArea - small[0].dataArea, 167160);

    device->queue.SetImageMemoryCount(1000);
    EXPECT_EQ(device->queue.GetImageMemoryCount(), 256u);
    device->queue.SetImageMemoryCount(0);
    EXPECT_EQ(device->queue.GetImageMemoryCount(), 5u);
}

TEST_F(CaptureTest, LiveImagesGoOnWhileAreaAndTimeoutsChange)
{
    Open();
    camera.FramePeriod(std::chrono::milliseconds(2));
    CDrvQueueMgr& queue = device->queue;
    onImage = [&](const Image& image) {
        if (image.slot)
            EXPECT_EQ(image.slot->trailer->lines, uint32_t(image.slot->layout.height()));
        queue.GetTimeoutControl()->OnFrame(true);
    };
    uint32_t sequence;
    ASSERT_EQ(queue.StartCapture(&sequence, 0), 0);
    for (uint32_t i = 0; i < 50; ++i) {
        const uint32_t size = i % 2 ? 640 : 320;
        EXPECT_EQ(queue.SetCaptureAoiSize({0, 0, size - 1, size / 2 - 1}), 0);
        EXPECT_EQ(queue.UpdateCaptureTimeout(i), 0);
        if (i % 10 == 0) { // sent when the capture is released
            CaptureHold hold(queue);
            queue.SetAoiRect({0, 0, size - 1, size / 2 - 1});
            EXPECT_EQ(hold.Release(), 0);
        }
        const uint32_t before = arrived;
        EXPECT_TRUE(WaitForImages(before + 1)) << i;
    }
}

TEST_F(CaptureTest, FailuresOfTheDriverAreReported)
{
    Open();
    CDrvQueueMgr& queue = device->queue;
    uint32_t sequence, live;
    for (uint32_t n = 1; n <= 4; ++n) {
        camera.FailRequest(n);
        const bool started = queue.StartCapture(&sequence, 0) == 0;
        queue.IsCapturing(&live);
        EXPECT_EQ(live, started) << n;
        camera.FailRequest(0);
        EXPECT_EQ(queue.StopLive(0), 0) << n;
        queue.Control()->ForceConfigPush();
    }

    std::atomic<uint32_t> tag = 0;
    onImage = [&](const Image& image) {
        if (!image.slot) // images of the starts above may still come
            tag = image.record.tag;
    };
    camera.FailNext(214);
    EXPECT_EQ(queue.StartCapture(&sequence, 1), 0);
    EXPECT_TRUE(Eventually([&] { return tag != 0; }));
    EXPECT_EQ(tag, CompletionRecord::Failed | 214u);
}

}
