// Images that have arrived and still wait to be converted when something changes.
#include "devicedriver/requests.h"
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/eventually.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <functional>
#include <future>
#include <set>
#include <span>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;

// Twenty memories for eight images that are compared leave room for those that still arrive until
// the capture stops.
constexpr uint32_t kImages = 8;
constexpr int kMemories = 20;

// Slows the application down so that images pile up, then lets a test change something while they
// wait. SetUp prepares a sequence with a queue, LetImagesArrive starts the capture, and
// ExpectThemWhole compares what comes out of the queue.
struct ArrivedImages : CameraTest
{
    void SetUp() override
    {
        Open(world.Plug({.sensorId = sensorId}));
        camera->Pattern(sim::Ramp);
        // Images come four times as fast as BeSlow handles them at first: eight take about 40 ms
        // to arrive, and two are done by then.
        camera->FramePeriod(5ms);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
        // Allocated before the area gets smaller, so the larger areas that tests set later fit
        // into the same memories.
        for (int i = 0; i < kMemories; ++i) { // for the whole sensor
            memories.push_back(Allocate(8));
            ASSERT_EQ(vy_AddToSequence(handle, memories[i].address, memories[i].id), 0);
        }
        ASSERT_EQ(vy_SetImageAOI(handle, 0, 0, kWidth, kHeight), 0);
        ASSERT_EQ(vy_InitImageQueue(handle, 0), 0);
        VY_CALLBACK callback{1, &BeSlow, this, 0};
        ASSERT_EQ(vy_Callback(handle, VY_CALLBACK_ADD, &callback, sizeof callback), 0);
    }

    // The application's function for images.
    static uint32_t BeSlow(void* context, const void* image, void*)
    {
        // Runs once for each image on the library's thread, with the fixture as its context.
        auto& self = *static_cast<ArrivedImages*>(context);
        self.rawSizes.insert(static_cast<const S_VY_CALLBACK_EVCTX_IMAGE_PROCESSING*>(image)->source_size);
        // Read anew for each image, so a test can change the pace while images already wait.
        std::this_thread::sleep_for(self.timeForEach.load());
        return 0;
    }

    // Most of the images wait then.
    void LetImagesArrive()
    {
        // The camera counts on over several captures, so only the difference says that this one
        // has delivered enough.
        const uint32_t before = camera->Delivered();
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        ASSERT_TRUE(Eventually([&] { return camera->Delivered() >= before + kImages; }));
    }

    // The end of live images may be told in between, which counts as a lost one.
    void ExpectThemWhole(bool endIsTold = false, VY_PAIR place = {})
    {
        for (uint32_t frame = 0; frame < kImages; ++frame) {
            char* address = nullptr;
            int32_t id = 0, code = 0;
            // Where the end may be told, VY_ERROR_OPEN is passed over and the wait repeated for
            // the same frame. Any other code leaves the loop and is judged below.
            do
                code = vy_WaitForNextImage(handle, 2000, &address, &id);
            while (endIsTold && code == VY_ERROR_OPEN);
            ASSERT_EQ(code, 0) << frame;
            // A copy, so the entry in the list keeps its address and size. The memory is as large
            // as the sensor; the copy is cut down to the part where the image lies.
            Memory image = *std::ranges::find(memories, id, &Memory::id);
            image.width = kWidth;
            image.height = kHeight;
            // With one byte per pixel, x counts as bytes. For the place 64, 32 the image starts 32
            // lines and 64 bytes into the memory.
            image.address += place.y * image.pitch + place.x;
            EXPECT_EQ(image.FirstDifferenceFromRamp(frame), "") << frame;
        }
    }

    static constexpr int32_t kWidth = 320, kHeight = 240;
    // Read by SetUp, so a derived fixture has to choose its sensor in the constructor.
    uint16_t sensorId = 551;
    std::vector<Memory> memories;
    std::atomic<std::chrono::milliseconds> timeForEach{20ms};
    std::set<size_t> rawSizes; // bytes; for the capture thread while images come
};

TEST_F(ArrivedImages, ComeWhateverIsSet)
{
    const struct
    {
        const char* name;
        std::function<int32_t()> set;
    } settings[]{
        {"size",
         [&] {
             return Tell(vy_AOI, VY_AOI_SET_SIZE, VY_PAIR{640, 480});
         }},
        {"place",
         [&] {
             return Tell(vy_AOI, VY_AOI_SET_POS, VY_PAIR{64, 64});
         }},
        {"mirror", [&] { return vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0); }},
        {"reset, which chooses another colour mode", [&] { return vy_ResetToDefault(handle); }},
        {"colour mode after a stop without waiting",
         [&] {
             // This stop returns at once, so images can still wait when the colour mode changes.
             EXPECT_EQ(vy_StopLiveVideo(handle, VY_DONT_WAIT), 0);
             return vy_SetColorMode(handle, VY_CM_BGR8_PACKED);
         }},
    };
    for (const auto& setting : settings) {
        SCOPED_TRACE(setting.name);
        LetImagesArrive();
        EXPECT_EQ(setting.set(), 0);
        // Waits for the end before the comparison, so nothing is written to the memories any more.
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        ExpectThemWhole();

        // Goes back to what SetUp has chosen, since each row has changed a part of it. The next
        // capture is compared from frame 0 again.
        EXPECT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 0, 0), 0);
        EXPECT_EQ(vy_SetColorMode(handle, VY_CM_SENSOR_RAW8), 0);
        EXPECT_EQ(vy_SetImageAOI(handle, 0, 0, kWidth, kHeight), 0);
        EXPECT_EQ(vy_InitImageQueue(handle, 0), 0);
    }
}

TEST_F(ArrivedImages, AreToldAsLostWhenTheyTakeTooLong)
{
    LetImagesArrive();
    // Eight waiting images would now take 12 seconds, longer than the change of the size is ready
    // to wait.
    timeForEach = 1500ms;
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_SET_SIZE, VY_PAIR{640, 480}), 0);
    // The remaining images pass quickly, so the stop doesn't take long.
    timeForEach = 0ms;
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    uint32_t told = 0;
    // Each image must be told exactly once, as arrived or as lost. So whatever the wait returns
    // counts, until nothing comes for 50 ms.
    for (int32_t code; (code = vy_WaitForNextImage(handle, 50, nullptr, nullptr)) != VY_ERROR_TIMEOUT;)
        ++told;
    EXPECT_EQ(told, camera->Delivered());
}

TEST_F(ArrivedImages, AreLeftOutWhileMoreWaitThanTheApplicationAllows)
{
    RegisteredEvent dropped(handle, VY_EV_DROPPED);
    // Two images may wait. As four arrive while one is handled, the limit is soon passed.
    ASSERT_EQ(Tell(vy_CaptureConfiguration, VY_CAPTURE_CONFIGURATION_SET, 2u), 0);
    LetImagesArrive();
    EXPECT_TRUE(Eventually([&] { return dropped.Take() > 0; }));
}

TEST_F(ArrivedImages, TellWhenTheyHaveFilledTheSequence)
{
    RegisteredEvent filled(handle, VY_EV_SEQUENCE);
    // Nothing holds the images up now, so the twenty memories are full after about 100 ms.
    timeForEach = 0ms;
    LetImagesArrive();
    EXPECT_TRUE(Eventually([&] { return filled.Take() > 0; }));
}

TEST_F(ArrivedImages, ComeAlthoughTheCableIsPulled)
{
    LetImagesArrive();
    // Slow enough that the setting still waits for images when the camera disappears.
    timeForEach = 100ms;
    RegisteredEvent images(handle, VY_EV_IMAGE), removed(handle, VY_EV_REMOVED);
    // On a thread of its own, because the call waits for the images while this one has to pull the
    // cable.
    std::future<int32_t> setting = std::async(std::launch::async, [&] {
        return Tell(vy_AOI, VY_AOI_SET_SIZE, VY_PAIR{640, 480});
    });
    for (uint64_t done = 0; done < 2;) // the driver has handed all over by then
        done += images.Take(30000);
    camera->Unplug();
    // The images that had arrived are delivered, but the setting itself has no camera left to go
    // to.
    EXPECT_NE(setting.get(), 0);
    EXPECT_EQ(removed.Take(30000), 1u);
    ExpectThemWhole(true);
}

// The driver tells the end of such a capture before it hands the image over.
TEST_F(ArrivedImages, SingleOneComesOnceThoughSomethingIsSetJustThen)
{
    timeForEach = 0ms;
    RegisteredEvent images(handle, VY_EV_IMAGE);
    for (int i = 0; i < 20; ++i) {
        // The size alternates between 640 and 320, so each round really changes something.
        const int32_t size = i % 2 ? 320 : 640;
        ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
        int32_t isAwaited = 1;
        // Asks without a pause, to set the size as soon as possible after the capture has been
        // told as ended.
        while (isAwaited)
            ASSERT_EQ(vy_HasVideoStarted(handle, &isAwaited), 0);
        ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_SIZE, VY_PAIR{size, 240}), 0);
        // Neither lost through the change nor told twice.
        EXPECT_EQ(images.TakeAll(1), 1u) << i;
        EXPECT_EQ(vy_InitImageQueue(handle, 0), 0);
    }
}

TEST_F(ArrivedImages, SingleOneIsStillAwaitedInAnotherDisplayMode)
{
    // Without a trigger no image can come, so the display mode surely changes while the image is
    // still awaited.
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING), 0);
    RegisteredEvent images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
    ASSERT_EQ(vy_SetDisplayMode(handle, VY_DISPLAY_BITMAP), 0);
    camera->Trigger();
    EXPECT_EQ(images.Take(30000), 1u);
}

struct ArrivedWhileTheAreaMoves : ArrivedImages
{
    ArrivedWhileTheAreaMoves() { sensorId = 7; } // moves it without a stop
};

TEST_F(ArrivedWhileTheAreaMoves, LieWhereTheyWereTaken)
{
    constexpr VY_PAIR kFirst{64, 32}, kNext{128, 96};
    // Adds the flag to both coordinates, so the image lies in memory where it lies on the sensor,
    // and not at the start.
    const auto inMemory = [](VY_PAIR place) {
        return VY_PAIR{place.x | VY_AOI_ABSOLUTE, place.y | VY_AOI_ABSOLUTE};
    };
    ASSERT_EQ(Tell(vy_AOI, VY_AOI_SET_POS, inMemory(kFirst)), 0);
    LetImagesArrive();
    EXPECT_EQ(Tell(vy_AOI, VY_AOI_MOVE, inMemory(kNext)), 0);
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    // Looks at the first place: the images were taken there, though the area has moved on by the
    // time they are handed over.
    ExpectThemWhole(false, kFirst);
}

struct ArrivedFormats : ArrivedImages
{
    ArrivedFormats() { sensorId = 11; } // sets a format in several steps
};

TEST_F(ArrivedFormats, AreTheOldOneOrTheNew)
{
    // The head has six words, 24 bytes, which is the 24 in the size passed below. Only the entries
    // that the camera has counted are passed, and there is room for 64.
    struct
    {
        uint32_t entryBytes = sizeof(VY_IMAGE_FORMAT), count = 0, reserved[4] = {};
        VY_IMAGE_FORMAT entries[64];
    } list;
    list.count = Ask(vy_ImageFormat, VY_IMAGE_FORMAT_COUNT);
    ASSERT_EQ(vy_ImageFormat(handle, VY_IMAGE_FORMAT_LIST, &list, 24 + list.count * sizeof list.entries[0]),
              0);
    const VY_IMAGE_FORMAT& smallest =
        *std::ranges::min_element(std::span(list.entries, list.count), {}, &VY_IMAGE_FORMAT::width);
    timeForEach = 0ms;
    camera->FramePeriod(1ms);
    LetImagesArrive();
    ASSERT_EQ(Tell(vy_ImageFormat, VY_IMAGE_FORMAT_SET, smallest.id), 0);
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    const auto size = Ask<VY_PAIR>(vy_AOI, VY_AOI_GET_SIZE);
    // The capture has ended, so no thread adds sizes any more. Each must be 320 * 240 = 76800
    // bytes or that of the new format; anything else would mix steps of the change.
    for (size_t bytes : rawSizes)
        EXPECT_TRUE(bytes == size_t(kWidth * kHeight) || bytes == size_t(size.x * size.y)) << bytes;
}

// The test plays a driver that tells nothing of an image but that it is there.
TEST_F(ArrivedImages, NeedNotTellTheirLines)
{
    constexpr uint8_t kGrey = 0x5A;
    camera->Silent(true);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_DONT_WAIT), 0);
    DriverBufferRecord buffer{};
    // The buffer's addresses are known only from the request that has registered it, where the
    // record follows the table's header. If there were several such requests, the last would
    // count.
    for (const sim::Request& sent : camera->Requests())
        if (sent.code == request::RegisterBuffers)
            std::memcpy(&buffer, sent.bytes.data() + sizeof(BufferTableHeader), sizeof buffer);
    // All fields are zero: the trailer says nothing about the lines that have arrived.
    const ImageTrailer trailer{};
    std::memcpy(buffer.trailer, &trailer, sizeof trailer);
    std::memset(buffer.layout->firstLine, kGrey, size_t(kWidth * kHeight));

    std::atomic<bool> isTold = false;
    camera->Answer(request::Completions, [&](std::span<uint8_t> answer) {
        // The first question is answered with one image, each later one with none, as exchange
        // returns false only once.
        const CompletionHeader header{.capacity = 0, .count = !isTold.exchange(true)};
        const CompletionRecord image{.tag = buffer.index, .sequence = 0, .rest = {}};
        std::memcpy(answer.data(), &header, sizeof header);
        std::memcpy(answer.data() + sizeof header, &image, sizeof image);
        return 0u;
    });
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0); // looks for what has arrived
    // The answer refers to variables of this test, so it is taken away before they go.
    camera->Answer(request::Completions, nullptr);
    char* address = nullptr;
    ASSERT_EQ(vy_WaitForNextImage(handle, 2000, &address, nullptr), 0);
    EXPECT_EQ(uint8_t(address[0]), kGrey);
}

}
