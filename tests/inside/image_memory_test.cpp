/*
 * Allocates small image memories and checks who may hold them. Locks are counted and keep a memory
 * from being written or freed; a memory acquired for writing can't be locked by another thread.
 * Sequences and queues know their images by number and work on the same CMemory as the test, so
 * the locks there show what they keep and what they have given back. An image has to be locked
 * before it is pushed into a queue, and one that was handed out stays locked.
 */
#include "base/errors.h"
#include "device/capture/image_queue.h"
#include "display/display.h"
#include "display/surfaces.h"
#include "pictures/image_memory.h"

#include <vyra/vyra.h>

#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <thread>
#include <vector>

namespace {

// The descriptor goes both ways: AllocateMemory writes the new number into it. By default an image
// has 16 * 4 = 64 bytes.
uint32_t Allocate(CMemory& memory, int32_t width = 16, int32_t height = 4, int32_t bits = 8)
{
    ImageMemoryDescriptor wanted;
    wanted.memoryType = kLibraryMemory;
    wanted.width = width;
    wanted.height = height;
    wanted.bitsPerPixel = bits;
    EXPECT_EQ(memory.AllocateMemory(wanted), kSuccess);
    return wanted.memoryId;
}

TEST(ImageMemory, RefusesWhatHasNoSizeOrNoOwner)
{
    uint8_t own[64];
    struct Case
    {
        uint32_t size, type;
        int32_t width, height, bits;
        uint8_t* address;
    };
    // Each row breaks one rule: a wrong size of the descriptor, no width, a negative height, no
    // bits, an address for the library's memory, none for the user's, and an unknown type.
    const Case cases[] = {
        {100, kLibraryMemory, 8, 8, 8, nullptr},
        {120, kLibraryMemory, 0, 8, 8, nullptr},
        {120, kLibraryMemory, 8, -8, 8, nullptr},
        {120, kLibraryMemory, 8, 8, 0, nullptr},
        {120, kLibraryMemory, 8, 8, 8, own},
        {120, kUserMemory, 8, 8, 8, nullptr},
        {120, 2, 8, 8, 8, nullptr},
    };
    CMemory memory;
    for (const Case& c : cases) {
        ImageMemoryDescriptor wanted;
        wanted.size = c.size;
        wanted.memoryType = c.type;
        wanted.width = c.width;
        wanted.height = c.height;
        wanted.bitsPerPixel = c.bits;
        wanted.address = c.address;
        EXPECT_EQ(memory.AllocateMemory(wanted), kInvalidParameter) << &c - cases;
    }
    // The refused ones have used up no number.
    EXPECT_EQ(Allocate(memory), 1u);
}

TEST(ImageMemory, TakesImagesWhileItIsCopied)
{
    CMemory memory;
    const uint32_t id = Allocate(memory);
    // Declared after the memory, so it is stopped and joined before the memory goes.
    const std::jthread saves([&](std::stop_token stop) {
        while (!stop.stop_requested())
            memory.CopyImage(id);
    });
    int refused = 0;
    for (int i = 0; i < 20000; ++i) {
        // The lock is a temporary and ends with this line.
        refused += !memory.AcquireImage(id);
        memory.UnlockImage(id); // of an application that unlocks once too often
    }
    EXPECT_EQ(refused, 0);
}

TEST(ImageMemory, TakesTheLowestFreeNumber)
{
    CMemory memory;
    for (uint32_t id = 1; id <= 9; ++id)
        EXPECT_EQ(Allocate(memory), id);
    EXPECT_EQ(memory.FreeMemory(3), kSuccess);
    EXPECT_EQ(memory.FreeMemory(3), 133);
    // Takes the gap at 3, not the next number, 10.
    EXPECT_EQ(Allocate(memory), 3u);
    EXPECT_EQ(memory.GetElement(10), nullptr);
}

TEST(ImageMemory, ThatIsNotToBeShownIsNotDrawn)
{
    CMemory memory;
    CDisplayManager surfaces;
    CDisplay display(memory, surfaces);
    const auto id = int32_t(Allocate(memory));
    // Shows that the number is valid, so that the error below comes from the display mode.
    EXPECT_EQ(display.RenderImage(id, VY_RENDER_NORMAL), kSuccess) << "it has no window";
    memory.GetElement(id)->SetDisplayMode(2);
    EXPECT_EQ(display.RenderImage(id, VY_RENDER_NORMAL), kInvalidMemoryId);
}

TEST(ImageMemory, LocksAreCountedAndKeepOthersOut)
{
    CMemory memory;
    const uint32_t id = Allocate(memory);
    EXPECT_EQ(memory.LockImage(id), kSuccess);
    EXPECT_EQ(memory.LockImage(id), kSuccess);
    EXPECT_EQ(memory.UnlockImage(id), kSuccess);
    // One unlock for two locks leaves one, which is enough to refuse.
    EXPECT_FALSE(memory.AcquireImage(id));
    EXPECT_EQ(memory.FreeMemory(id), 119);
    EXPECT_EQ(memory.UnlockImage(id), kSuccess);
    EXPECT_EQ(memory.UnlockImage(id), kSuccess); // not below 0

    ImageLock writing = memory.AcquireImage(id);
    ASSERT_TRUE(writing);
    std::thread([&] { EXPECT_EQ(memory.LockImage(id), 119); }).join();
}

TEST(ImageSequence, KeepsOrderAndLockedImages)
{
    CMemory memory;
    CSequence sequence(memory);
    const uint32_t a = Allocate(memory), b = Allocate(memory);
    for (uint32_t id : {a, b, a})
        EXPECT_EQ(sequence.AddImage(id), kSuccess);
    EXPECT_EQ(sequence.AddImage(7), 134);
    // Not 0, so that the check sees it written although the call fails.
    uint32_t at = 99;
    EXPECT_EQ(sequence.GetImageAt(3, &at), kInvalidParameter);
    EXPECT_EQ(at, 0u);

    memory.LockImage(b);
    EXPECT_EQ(sequence.Clear(), 119);
    EXPECT_EQ(sequence.GetLength(), 3u);
    EXPECT_EQ(sequence.RemoveImage(a), kSuccess); // both places
    EXPECT_EQ(sequence.GetLength(), 1u);
    EXPECT_EQ(sequence.RemoveImage(a), 136);

    memory.UnlockImage(b);
    // Empties nothing yet: b goes when a is added.
    sequence.StartAnewWithNextAdd();
    sequence.AddImage(a);
    EXPECT_TRUE(sequence.Contains(a));
    EXPECT_FALSE(sequence.Contains(b));
}

struct ImageQueue : testing::Test
{
    CMemory memory;
    // Declared after the memory that it refers to.
    CImageQueue queue{memory};
    uint32_t ids[3] = {Allocate(memory), Allocate(memory), Allocate(memory)};

    // A negative number marks a damaged image, whose memory is locked like others.
    void Push(int32_t image)
    {
        memory.LockImage(std::abs(image));
        queue.Push(image);
    }
    bool IsLocked(uint32_t id) { return !memory.AcquireImage(id); }
};

TEST_F(ImageQueue, GivesImagesBackThatNobodyTakes)
{
    Push(ids[0]);
    EXPECT_FALSE(IsLocked(ids[0])); // no queue

    queue.Init();
    Push(ids[0]);
    Push(-int32_t(ids[1])); // damaged
    Push(ids[2]);
    // More than the three that wait.
    EXPECT_EQ(queue.KeepNewest(4), kInvalidParameter);
    EXPECT_EQ(queue.KeepNewest(1), kSuccess);
    EXPECT_FALSE(IsLocked(ids[0]));
    EXPECT_FALSE(IsLocked(ids[1]));
    EXPECT_TRUE(IsLocked(ids[2]));
    queue.Init();
    EXPECT_FALSE(IsLocked(ids[2]));
    uint32_t count = 9;
    EXPECT_EQ(queue.GetCount(&count), kSuccess);
    EXPECT_EQ(count, 0u);
}

TEST_F(ImageQueue, FlushLeavesWhatTheApplicationHolds)
{
    queue.Init();
    Push(ids[0]);
    Push(ids[1]);
    int32_t image = 0;
    EXPECT_EQ(queue.WaitForNextImage(0, &image), 0);
    EXPECT_EQ(image, int32_t(ids[0]));
    queue.Flush();
    EXPECT_TRUE(IsLocked(ids[0]));
    EXPECT_FALSE(IsLocked(ids[1]));
}

TEST_F(ImageQueue, WaitsEnd)
{
    EXPECT_EQ(queue.WaitForNextImage(0, nullptr), kFailure);
    queue.Init();
    queue.CancelWait(); // nobody waits: no effect on the next
    EXPECT_EQ(queue.WaitForNextImage(0, nullptr), 1);

    // Repeats the action every 50 ms until the wait ends. The wait returns 0 for an image, 1 when
    // its time is over and 2 when it was cancelled.
    auto answerAfter = [&](auto action) {
        auto wait = std::async(std::launch::async, [&] { return queue.WaitForNextImage(10000, nullptr); });
        while (wait.wait_for(std::chrono::milliseconds(50)) != std::future_status::ready)
            action(); // again on a busy machine, where the wait may begin late
        return wait.get();
    };
    EXPECT_EQ(answerAfter([&] { queue.CancelWait(); }), 2);
    EXPECT_EQ(answerAfter([&] { Push(ids[0]); }), 0);
    // Repeated pushes may have left images behind, which would end the next wait at once.
    queue.Flush();
    EXPECT_EQ(answerAfter([&] { queue.Exit(); }), 2);
}

}
