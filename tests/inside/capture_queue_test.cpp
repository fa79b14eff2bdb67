/*
 * Runs captures through the link to the driver against a simulated camera and checks both the
 * images that arrive and the requests that were sent. The tests cover holds, endings, changes of
 * area during a capture, buffer layout and failing requests. Images are judged in onImage on the
 * capture thread, while the test's own thread starts, changes and stops the capture. Where it
 * matters what the driver was told, the camera's list of requests is compared with the expected
 * one.
 */
#include "tests/eventually.h"
#include "tests/inside/capture_fixture.h"

#include "base/errors.h"

namespace {

using Codes = std::vector<uint32_t>;
// Values as StateRequests returns them, the first byte of each state request.
constexpr uint32_t kRun = 1, kStop = 2, kRelease = 16, kHold = 32;

TEST_F(CaptureTest, EveryPixelArrivesTwiceInARow)
{
    uint32_t wrong = 0, sequence = 0;
    onImage = [&](const Image& image) {
        // A failed ASSERT leaves only this lambda. That is enough to keep the lines below from
        // using a missing slot.
        ASSERT_TRUE(image.slot);
        // StartCapture writes its number into the captured variable, and the image must carry the
        // same one.
        EXPECT_EQ(image.slot->trailer->sequence, sequence);
        const renderer::ConversionRequest& layout = image.slot->layout;
        for (int y = 0; y < layout.height(); ++y) {
            // Lines are found by the pitch, which may be larger than the width.
            const uint8_t* line = layout.sourceBuffer + y * layout.sourcePitch;
            for (int x = 0; x < layout.width(); ++x)
                wrong += line[x] != sim::RampValue(x, y, 0, 8);
        }
    };
    camera.Pattern(sim::Ramp);
    Open();
    for (uint32_t i = 1; i <= 2; ++i) {
        ASSERT_EQ(device->link.StartCapture(&sequence, 1), 0);
        // The second round waits for 2 because arrived counts over both captures.
        ASSERT_TRUE(WaitForImages(i));
        ASSERT_EQ(device->link.StopLive(VY_DONT_WAIT), 0);
    }
    EXPECT_EQ(wrong, 0u);
    EXPECT_EQ(CountOf(request::CaptureConfiguration), 1u) << "unchanged, so sent once";
}

TEST_F(CaptureTest, HoldsAreCountedAndSentOnce)
{
    Open();
    CDrvQueueMgr& link = device->link;
    EXPECT_EQ(link.StopLive(VY_DONT_WAIT), 0) << "nothing runs";
    uint32_t sequence, live;
    // A count of 0 asks for an endless capture, which is what IsLiveEndless looks for.
    ASSERT_EQ(link.StartCapture(&sequence, 0), 0);
    EXPECT_EQ(link.EnterCaptureHold(), 0);
    EXPECT_EQ(link.EnterCaptureHold(), 0);
    EXPECT_EQ(link.ReleaseCaptureHold(), 0);
    EXPECT_FALSE(link.IsLiveEndless(&live)) << "still held once";
    EXPECT_EQ(link.ReleaseCaptureHold(), 0);
    EXPECT_TRUE(link.IsLiveEndless(&live)) << "a released capture runs on";
    EXPECT_EQ(link.StopLive(2), kInvalidParameter);
    EXPECT_EQ(link.StopLive(VY_STOP_NOW), 0);
    // Of two holds and two releases only the first hold and the last release are sent. The stop
    // before the start and the one refused for its parameter leave no request either.
    EXPECT_EQ(StateRequests(), (Codes{kRun, kHold, kRelease, kStop}));
}

TEST_F(CaptureTest, StartsAnewWhatWasNeverReleased)
{
    Open();
    CDrvQueueMgr& link = device->link;
    uint32_t sequence;
    camera.Silent(true);
    ASSERT_EQ(link.StartCapture(&sequence, 1), 0);
    ASSERT_EQ(link.EnterCaptureHold(), 0);
    // Makes the release fail at the driver, so the hold is still in force when the next start
    // comes. That start must bring an image all the same.
    camera.Answer(request::CaptureState, [](auto) { return kStatusIoError; });
    EXPECT_NE(link.ReleaseCaptureHold(), 0);
    camera.Answer(request::CaptureState, nullptr);
    camera.Silent(false);
    ASSERT_EQ(link.StartCapture(&sequence, 1), 0);
    EXPECT_TRUE(WaitForImages(1, 30000));
}

// Whoever has the image goes on at once, and much is refused while a capture runs.
TEST_F(CaptureTest, EndsWithItsOnlyImageThoughTheDriverSaysSoLater)
{
    Open();
    camera.FramePeriod(std::chrono::milliseconds(50));
    uint32_t sequence, running;
    for (uint32_t i = 1; i <= 3; ++i) { // all but the first come when the events wait already
        ASSERT_EQ(device->link.StartCapture(&sequence, 1), 0);
        // Keeps the driver's event list back, so the end of the capture has to be known from the
        // arrival of its only image.
        const std::lock_guard late(driver->eventList);
        ASSERT_TRUE(WaitForImages(i));
        EXPECT_TRUE(device->link.IsCapturing(&running));
        // The return value says that the question was answered; whether a capture runs is in the
        // variable.
        EXPECT_EQ(running, 0u);
    }
}

// The driver tells the end of such a capture before it hands the image over.
TEST_F(CaptureTest, OnlyImageComesThoughItsBuffersAreToChangeJustThen)
{
    Open();
    for (uint32_t i = 1; i <= 50; ++i) {
        uint32_t sequence, running = 1;
        ASSERT_EQ(device->link.StartCapture(&sequence, 1), 0);
        // Asks without a pause, so that the area changes as soon as possible after the capture
        // counts as ended.
        while (running)
            ASSERT_TRUE(device->link.IsCapturing(&running));
        // Alternates between 320 and 640, so every round really changes the area.
        const uint32_t size = i % 2 ? 320 : 640;
        ASSERT_EQ(device->link.SetCaptureAoiSize({0, 0, size - 1, size - 1}), 0);
        // There is no wait before this check: the image must have been handled by the time the
        // change of area returns.
        EXPECT_EQ(arrived, i);
    }
}

TEST_F(CaptureTest, BuffersFollowSensorAndArea)
{
    Open();
    auto buffers = [&] {
        std::vector<DriverBufferRecord> records;
        // Later registrations overwrite earlier ones, so the result is the latest table. Its first
        // word is the count, and the records begin at byte 8.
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

    ASSERT_EQ(device->link.SetCaptureAoiSize({0, 0, 319, 239}), 0);
    const auto small = buffers();
    // The same six blocks are divided more finely: 6 * 16 = 96 buffers.
    ASSERT_EQ(small.size(), 96u) << "16 in each block";
    EXPECT_EQ(small[1].dataArea - small[0].dataArea, 167160);

    device->link.SetImageMemoryCount(1000);
    // Numbers out of range are corrected, not refused: 1000 becomes 256 and 0 becomes 5.
    EXPECT_EQ(device->link.GetImageMemoryCount(), 256u);
    device->link.SetImageMemoryCount(0);
    EXPECT_EQ(device->link.GetImageMemoryCount(), 5u);
}

TEST_F(CaptureTest, LiveImagesGoOnWhileAreaAndTimeoutsChange)
{
    Open();
    camera.FramePeriod(std::chrono::milliseconds(2));
    CDrvQueueMgr& link = device->link;
    onImage = [&](const Image& image) {
        // Images of the old and the new area may both still come, so each is measured against the
        // layout of its own slot.
        if (image.slot)
            EXPECT_EQ(image.slot->trailer->lines, uint32_t(image.slot->layout.height()));
        // Tells the time-out control of each image, as shorter time-outs are held back until one
        // has come.
        link.GetTimeoutControl()->OnFrame(true);
    };
    uint32_t sequence;
    ASSERT_EQ(link.StartCapture(&sequence, 0), 0);
    for (uint32_t i = 0; i < 50; ++i) {
        const uint32_t size = i % 2 ? 640 : 320;
        EXPECT_EQ(link.SetCaptureAoiSize({0, 0, size - 1, size / 2 - 1}), 0);
        EXPECT_EQ(link.UpdateCaptureTimeout(i), 0);
        if (i % 10 == 0) { // sent when the capture is released
            CaptureHold hold(link);
            link.SetAoiRect({0, 0, size - 1, size / 2 - 1});
            EXPECT_EQ(hold.Release(), 0);
        }
        // Read after the changes, so at least one more image has to arrive under the new settings.
        const uint32_t before = arrived;
        EXPECT_TRUE(WaitForImages(before + 1)) << i;
    }
}

TEST_F(CaptureTest, FailuresOfTheDriverAreReported)
{
    Open();
    CDrvQueueMgr& link = device->link;
    uint32_t sequence, live;
    for (uint32_t n = 1; n <= 4; ++n) {
        // Loses the nth request from here on, so each round breaks the start at another step. The
        // start may fail or not, but IsCapturing must agree with it.
        camera.LoseRequest(n);
        const bool started = link.StartCapture(&sequence, 0) == 0;
        link.IsCapturing(&live);
        EXPECT_EQ(live, started) << n;
        camera.LoseRequest(0);
        EXPECT_EQ(link.StopLive(VY_DONT_WAIT), 0) << n;
        // An unchanged configuration is not sent again. Forcing it gives each round the same
        // requests to lose.
        link.Control()->ForceConfigPush();
    }

    std::atomic<uint32_t> tag = 0;
    onImage = [&](const Image& image) {
        if (!image.slot) // images of the starts above may still come
            tag = image.record.tag;
    };
    camera.FailNext(214);
    EXPECT_EQ(link.StartCapture(&sequence, 1), 0);
    EXPECT_TRUE(Eventually([&] { return tag != 0; }));
    // The driver's own code, 214, comes in the tag together with the failure bit, in a record that
    // has no slot.
    EXPECT_EQ(tag, CompletionRecord::Failed | 214u);
}

}
