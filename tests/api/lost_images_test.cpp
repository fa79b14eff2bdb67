// Images that don't arrive: who hears of them, and how they are counted.
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"

#include <chrono>

namespace {

// Makes images fail on their way from a simulated camera and checks that the loss shows up in the
// events, the image queue and the counts by cause. The fixture opens a fast camera and starts the
// queue, the tests then damage, drop or fail images and look at the effect through Lost and
// NextInQueue. Reading the queue takes entries out of it, so the order of those calls is part of
// what is tested. The checksum switch holds for all cameras, which is why TearDown puts it back
// whatever the test did.
constexpr int kLongMs = 30000;

struct LostImages : CameraTest
{
    void SetUp() override
    {
        Open(world.Plug({.sensorId = 550, .fastLink = true}));
        memory = PrepareSmallImages();
        camera->FramePeriod(std::chrono::milliseconds(1));
        ASSERT_EQ(vy_InitImageQueue(handle, 0), 0);
    }

    void TearDown() override
    {
        TestChecksums(0);
        CameraTest::TearDown();
    }

    static void TestChecksums(uint32_t on) // of all cameras
    {
        EXPECT_EQ(vy_Configuration(VY_CONFIGURATION_SET_CHECKSUM_TEST, &on, sizeof on), 0);
    }

    void AddMemoryThatIsTooSmall()
    {
        // One row is missing, so an image gets here but can't be converted into it. The good
        // memory goes into the sequence first.
        char* address = nullptr;
        int32_t id = 0;
        ASSERT_EQ(vy_AllocImageMem(handle, width, height - 1, 8, &address, &id), 0);
        ASSERT_EQ(vy_AddToSequence(handle, memory.address, memory.id), 0);
        ASSERT_EQ(vy_AddToSequence(handle, address, id), 0);
    }

    uint32_t Lost(int cause)
    {
        VY_CAPTURE_STATUS status{};
        EXPECT_EQ(vy_GetCaptureErrorInfo(handle, &status, sizeof status), 0);
        return status.by_cause[cause];
    }

    // Without a wait there are three outcomes: 0 for an image, VY_ERROR_OPEN for a lost one and
    // VY_ERROR_TIMEOUT for an empty queue.
    int32_t NextInQueue(uint32_t ms = 0) { return vy_WaitForNextImage(handle, ms, nullptr, nullptr); }

    int32_t KeepNewest(uint32_t images)
    {
        return vy_ImageQueue(handle, VY_IMAGE_QUEUE_KEEP_NEWEST, &images, sizeof images);
    }

    Memory memory;
};

TEST_F(LostImages, AreToldWhoeverStartedTheLiveImages)
{
    const auto loseOne = [&](int cause) {
        SCOPED_TRACE(cause);
        RegisteredEvent failed(handle, VY_EV_FAILED);
        ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
        EXPECT_NE(failed.Take(kLongMs), 0u);
        EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
        EXPECT_GT(Lost(cause), 0u);
        // Good images may lie before the lost one. They are taken out until the first error, which
        // has to be that of a loss.
        int32_t next = 0;
        while (next == 0)
            next = NextInQueue();
        EXPECT_EQ(next, VY_ERROR_OPEN);
        // Starts the queue anew, so that the next cause doesn't find what this one left.
        EXPECT_EQ(vy_InitImageQueue(handle, 0), 0);
    };
    // Both ends have to agree: the library checks the sums, and the camera sends them.
    TestChecksums(1);
    camera->SendChecksums(true);
    camera->DamageNext();
    loseOne(VY_LOST_CHECKSUM);
    loseOne(VY_LOST_NO_MEMORY); // nobody takes the images out of the queue
    // Comes last, as the short memory stays in the sequence.
    AddMemoryThatIsTooSmall();
    loseOne(VY_LOST_CONVERSION);
}

TEST_F(LostImages, AreCountedOnceOverAllCaptures)
{
    ASSERT_EQ(vy_ExitImageQueue(handle), 0);
    camera->LoseNext(5);
    // The five are lost once. Later captures must neither add them again nor forget them.
    for (int n = 0; n < 3; ++n) {
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        EXPECT_EQ(Lost(VY_LOST_IN_CAMERA), 5u);
    }
    RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN);
    camera->Unplug();
    ASSERT_EQ(removed.Take(kLongMs), 1u);
    camera->Replug();
    ASSERT_EQ(again.Take(kLongMs), 1u);
    camera->LoseNext(2); // it counts from 0 again
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    // 5 from before the replug and 2 after it. The camera's own smaller number must not replace
    // the sum.
    EXPECT_EQ(Lost(VY_LOST_IN_CAMERA), 7u);
}

TEST_F(LostImages, AreToldOnceEach)
{
    constexpr uint8_t kCauseWithoutCount = 161;
    camera->FailNext(kCauseWithoutCount);
    EXPECT_NE(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(NextInQueue(), VY_ERROR_OPEN);
    EXPECT_EQ(NextInQueue(), VY_ERROR_TIMEOUT);
}

TEST_F(LostImages, DoNotTakeThePlaceOfTheNewestImage)
{
    camera->FailNext(214);
    EXPECT_NE(vy_FreezeVideo(handle, VY_WAIT), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    camera->FailNext(214);
    EXPECT_NE(vy_FreezeVideo(handle, VY_WAIT), 0);

    uint32_t count = 0;
    EXPECT_EQ(vy_ImageQueue(handle, VY_IMAGE_QUEUE_COUNT, &count, sizeof count), 0);
    // The queue holds a loss, an image and another loss, but only the image counts.
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(KeepNewest(2), VY_ERROR_PARAMETER);
    // Drops what is older than the image and keeps the loss behind it, hence an image, an error
    // and then nothing.
    EXPECT_EQ(KeepNewest(1), 0);
    EXPECT_EQ(NextInQueue(), 0);
    EXPECT_EQ(NextInQueue(), VY_ERROR_OPEN);
    EXPECT_EQ(NextInQueue(), VY_ERROR_TIMEOUT);
}

}
