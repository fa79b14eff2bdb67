// Image memories and the sequence, as applications see them.
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/full_disk.h"
#include "tests/settings_folder.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <fstream>
#include <functional>
#include <thread>
#include <vector>

namespace {

// Every test starts with one open simulated camera that sends a ramp, in MONO8, so a pixel is one
// byte and its value can be worked out from its place. Tests that need another mode, size or
// trigger change it themselves afterwards.
struct ImageMemories : CameraTest
{
    void SetUp() override
    {
        Open(world.Plug({.sensorId = 7}));
        camera->Pattern(sim::Ramp);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    }

    // The check is an EXPECT because ASSERT can't be used in a function that returns a value.
    // After a failed call the caller gets null, and its own comparison then fails as well.
    char* ActiveMemory()
    {
        char* address = nullptr;
        EXPECT_EQ(vy_GetActiveImageMem(handle, &address, nullptr), 0);
        return address;
    }
};

TEST_F(ImageMemories, BelongToTheirNumber)
{
    // Two memories, so that b's number is a valid one and is refused below only because it doesn't
    // go with a's address.
    const Memory a = Allocate(8), b = Allocate(8);
    int32_t w = 0, h = 0, bits = 0, pitch = 0;
    EXPECT_EQ(vy_InquireImageMem(handle, a.address, a.id, &w, &h, &bits, &pitch), 0);
    // The pitch equals the width: at 8 bits a line has no padding here.
    EXPECT_EQ(std::vector({w, h, bits, pitch}), std::vector({width, height, 8, width}));
    for (auto call : {vy_SetImageMem, vy_AddToSequence, vy_FreeImageMem})
        EXPECT_EQ(call(handle, a.address, b.id), -1);
    // `w` only serves as a place for the number; what is tested is the missing place for the
    // address.
    EXPECT_EQ(vy_AllocImageMem(handle, width, height, 8, nullptr, &w), VY_ERROR_PARAMETER);
    // Depths on both sides of what is allowed. With INT32_MAX, 16 * 16 * depth no longer fits in
    // 32 bits, so the depth has to be refused before a size is computed from it.
    for (const int32_t noDepth : {-8, 0, 65, INT32_MAX}) {
        char* memory = nullptr;
        EXPECT_EQ(vy_AllocImageMem(handle, 16, 16, noDepth, &memory, &w), VY_ERROR_PARAMETER) << noDepth;
    }
    EXPECT_EQ(vy_FreeImageMem(handle, a.address, a.id), 0);
    // The pair was known a moment ago. A second free must find it gone and answer -1, not release
    // the block again.
    EXPECT_EQ(vy_FreeImageMem(handle, a.address, a.id), -1);
}

TEST_F(ImageMemories, OfTheApplicationAreFilledAndLeftToIt)
{
    // The buffer is 100 bytes longer than the image and filled with 0x55. The last byte is checked
    // at the end to show that nothing was written there.
    std::vector<char> own(size_t(width) * height + 100, 0x55);
    int32_t id = 0;
    EXPECT_EQ(vy_SetAllocatedImageMem(handle, width, height, 8, nullptr, &id), VY_ERROR_PARAMETER);
    ASSERT_EQ(vy_SetAllocatedImageMem(handle, width, height, 8, own.data(), &id), 0);
    // Described by hand since Allocate didn't make it; this gives the test the same ramp
    // comparison as for the library's own memories.
    const Memory memory{own.data(), id, width, height, 8, width};
    ASSERT_EQ(vy_SetImageMem(handle, own.data(), id), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "");
    EXPECT_EQ(vy_FreeImageMem(handle, own.data(), id), 0);
    // Freeing only makes the library forget the number. The vector still owns the bytes, so the
    // image must be readable and unchanged.
    EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "");
    EXPECT_EQ(own.back(), 0x55);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
// Small blocks that a program keeps between them would hold a heap's pages.
TEST_F(ImageMemories, GoBackToTheSystem)
{
    // The second figure in statm is the number of resident pages. Times the page size and shifted
    // by 20 it gives whole MiB: 25600 pages of 4096 bytes are 100.
    const auto residentMib = [] {
        size_t all = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> all >> resident;
        return resident * size_t(sysconf(_SC_PAGESIZE)) >> 20;
    };
    const size_t before = residentMib();
    // Declared outside the rounds so that these blocks outlive all image memories. They come to 40
    // * 2000 bytes, far less than the 10 MiB allowed at the end.
    std::vector<std::unique_ptr<char[]>> kept;
    for (int round = 0; round < 2;
         ++round) { // a heap gives back the first blocks of a size, and keeps later ones
        std::vector<Memory> memories;
        for (int i = 0; i < 20; ++i) {
            memories.push_back(Allocate(8));
            // Pages count as resident only once they are written to; without this the measurement
            // could pass whatever freeing does.
            memories.back().Fill(1);
            kept.push_back(std::make_unique<char[]>(2000));
        }
        for (const Memory& memory : memories)
            EXPECT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), 0);
    }
    EXPECT_LT(residentMib(), before + 10);
}
#endif

TEST_F(ImageMemories, AreFilledInTurn)
{
    const Memory a = Allocate(8), b = Allocate(8), c = Allocate(8);
    // Makes c the active memory first, to show that the sequence begun by the next call leaves it
    // out: c never turns up below.
    ASSERT_EQ(vy_SetImageMem(handle, c.address, c.id), 0);
    ASSERT_EQ(vy_AddToSequence(handle, a.address, a.id), 0); // a new sequence
    ASSERT_EQ(vy_AddToSequence(handle, b.address, b.id), 0);
    // Three images for two memories: the third goes into a again. Afterwards a holds the newest
    // image and b is the one to be filled next.
    for (const Memory* expected : {&a, &b, &a}) {
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
        void* last = nullptr;
        EXPECT_EQ(vy_GetImageMem(handle, &last), 0);
        EXPECT_EQ(last, expected->address);
    }
    EXPECT_EQ(ActiveMemory(), b.address);

    // What `number` holds on entry selects the answer. With 0x8008 the call gives the id of the
    // memory with the last image, a; with 0 it gives the place of the active one, b, counted from
    // 1 and therefore 2.
    int32_t number = 0x8008;
    char *active = nullptr, *last = nullptr;
    EXPECT_EQ(vy_GetActSeqBuf(handle, &number, &active, &last), 0);
    EXPECT_EQ(number, a.id);
    EXPECT_EQ(active, b.address);
    EXPECT_EQ(last, a.address);
    number = 0;
    EXPECT_EQ(vy_GetActSeqBuf(handle, &number, nullptr, nullptr), 0);
    EXPECT_EQ(number, 2); // place in the sequence
}

TEST_F(ImageMemories, ThatAreLockedKeepTheirImage)
{
    const Memory memory = Allocate(8);
    // The memory is allocated but in no sequence yet, so place 1 doesn't exist. SetImageMem then
    // puts it there, which is why the unlocking by place 1 further down works.
    EXPECT_EQ(vy_LockSeqBuf(handle, 1, nullptr), -1); // no sequence
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    memory.Fill(0xEE);
    EXPECT_EQ(vy_LockSeqBuf(handle, -1, nullptr), VY_ERROR_PARAMETER);
    // Locks by id, while the unlocking below goes by place. Both ways of naming a buffer must
    // reach the same lock.
    EXPECT_EQ(vy_LockSeqBuf(handle, 0x8000 | memory.id, nullptr), 0);
    // The only memory is locked, so there is no room for an image. The call has to fail and leave
    // the 0xEE in place.
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), VY_ERROR_NO_MEMORY);
    EXPECT_EQ(memory.At(0, 0), 0xEEu);
    // A lock also holds off freeing and clearing the sequence, since either would take the memory
    // from whoever locked it.
    EXPECT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), VY_ERROR_LOCKED);
    EXPECT_EQ(vy_ClearSequence(handle), VY_ERROR_LOCKED);
    EXPECT_EQ(vy_UnlockSeqBuf(handle, 1, nullptr), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), 0);
}

TEST_F(ImageMemories, GiveTheirImageWithoutGaps)
{
    const Memory memory = Allocate(8);
    memory.Fill(7);
    // The copy starts with ones and the memory holds sevens, so each byte tells whether it was
    // written.
    std::vector<char> copy(size_t(width) * height, 1);
    EXPECT_EQ(vy_CopyImageMemLines(handle, memory.address, memory.id, -1, copy.data()), VY_ERROR_PARAMETER);
    // Copying no lines needs no destination, so null is accepted here.
    EXPECT_EQ(vy_CopyImageMemLines(handle, memory.address, memory.id, 0, nullptr), 0);
    EXPECT_EQ(vy_CopyImageMemLines(handle, memory.address, memory.id, 2, copy.data()), 0);
    // Two lines end at index 2 * width - 1; the byte after that must still be the old 1.
    EXPECT_EQ(copy[2 * width - 1], 7);
    EXPECT_EQ(copy[2 * width], 1);
    EXPECT_EQ(vy_CopyImageMem(handle, memory.address, memory.id, copy.data()), 0);
    EXPECT_EQ(copy.back(), 7);
}

TEST_F(ImageMemories, TellAboutTheirImage)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    VY_IMAGE_INFO info;
    // A pattern instead of zeros makes both kinds of mistake visible: fields that should have been
    // written and weren't, and fields written although they lie beyond the size given.
    std::memset(&info, 0xAA, sizeof info);
    EXPECT_EQ(vy_GetImageInfo(handle, memory.id, &info, 44), 0); // a program of old days
    // This field lies beyond 44 bytes and keeps the pattern. `inputs` lies within them: a value of
    // at most 7 shows that the pattern there was overwritten.
    EXPECT_EQ(info.embedded_kind, 0xAAAA);
    EXPECT_LE(info.inputs, 7u);
    EXPECT_EQ(vy_GetImageInfo(handle, memory.id, &info, 100), VY_ERROR_PARAMETER);
    // Ids start above 0, so 0 belongs to no memory.
    EXPECT_EQ(vy_GetImageInfo(handle, 0, &info, sizeof info), -1);
    ASSERT_EQ(vy_GetImageInfo(handle, memory.id, &info, sizeof info), 0);
    EXPECT_EQ(info.width, uint32_t(width));
    EXPECT_EQ(info.height, uint32_t(height));
    const std::chrono::year_month_day today{
        std::chrono::floor<std::chrono::days>(std::chrono::system_clock::now())};
    // The day is computed in UTC and after the image was taken, so around New Year the two years
    // may differ by one.
    EXPECT_NEAR(info.year, int(today.year()), 1);
}

TEST_F(ImageMemories, MayChangeWhileImagesCome)
{
    const Memory first = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, first.address, first.id), 0);
    // An image every 2 ms and a pause of 3 ms in each round, so that images keep arriving between
    // adding and freeing.
    camera->FramePeriod(std::chrono::milliseconds(2));
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    for (int i = 0; i < 30; ++i) {
        const Memory more = Allocate(8);
        ASSERT_EQ(vy_AddToSequence(handle, more.address, more.id), 0);
        std::this_thread::sleep_for(std::chrono::milliseconds(3));
        ASSERT_EQ(vy_FreeImageMem(handle, more.address, more.id), 0);
        EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1) << i;
        // The first add begins a new sequence without `first`, so freeing `more` in round 0 leaves
        // live mode with no memory at all, and it must stay live. From then on `first` is back and
        // one memory remains after each round.
        if (i == 0)
            ASSERT_EQ(vy_AddToSequence(handle, first.address, first.id), 0);
    }
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
}

// Such settings pause live images.
TEST_F(ImageMemories, HoldTheNewestImageWhateverIsSetSince)
{
    PrepareSmallImages();
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO12), 0);
    const Memory memories[]{Allocate(16), Allocate(16), Allocate(16), Allocate(16)};
    const auto add = [&](const Memory& memory) {
        ASSERT_EQ(vy_AddToSequence(handle, memory.address, memory.id), 0);
    };
    // The fourth memory is left out on purpose; the third of the settings adds it while images are
    // live.
    for (int i = 0; i < 3; ++i)
        add(memories[i]);
    // One setting per round. The last two are expected to fail, since a refused call must leave
    // the newest image and the next memory alone just as a successful one does.
    const std::function<void()> settings[]{
        [&] { EXPECT_EQ(vy_SetRopEffect(handle, VY_MIRROR_UP_DOWN, 1, 0), 0); },
        [&] { EXPECT_EQ(vy_SetImagePos(handle, 64, 64), 0); },
        [&] { add(memories[3]); },
        [&] { EXPECT_NE(vy_SetPixelClock(handle, 9999), 0); },
        [&] { EXPECT_NE(vy_SetDisplayMode(handle, VY_DISPLAY_OPENGL), 0) << "it shows no such images"; },
    };
    RegisteredEvent images(handle, VY_EV_IMAGE);
    // Images come only on Trigger, one a round, so the round number tells which memory is newest.
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    for (size_t i = 0; i < std::size(settings); ++i) {
        SCOPED_TRACE(i);
        camera->Trigger();
        ASSERT_EQ(images.Take(30000), 1u);
        settings[i]();
        void* last = nullptr;
        EXPECT_EQ(vy_GetImageMem(handle, &last), 0);
        // In round 2 the image is in memories[2] and the next would be memories[0], but the
        // setting adds memories[3], which becomes the next. Round 4 has wrapped around: newest is
        // memories[0], next memories[1].
        EXPECT_EQ(last, memories[i % 4].address);
        EXPECT_EQ(ActiveMemory(), memories[(i + 1) % 4].address) << "the next one's";
    }
}

TEST_F(ImageMemories, MayBeFreedWhileTheCableIsOut)
{
    PrepareSmallImages();
    const Memory memories[]{Allocate(8), Allocate(8), Allocate(8)};
    for (const Memory& memory : memories)
        ASSERT_EQ(vy_AddToSequence(handle, memory.address, memory.id), 0);
    RegisteredEvent images(handle, VY_EV_IMAGE), removed(handle, VY_EV_REMOVED),
        again(handle, VY_EV_CONNECTED_AGAIN);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    // Two images fill memories[0] and memories[1], which leaves memories[2] as the next.
    for (int i = 0; i < 2; ++i) {
        camera->Trigger();
        ASSERT_EQ(images.Take(30000), 1u);
    }
    camera->Unplug();
    // Freeing must wait for this event, or it might happen while the camera still counts as
    // connected.
    ASSERT_EQ(removed.Take(30000), 1u);
    for (const Memory& memory : {memories[1], memories[2]}) // the newest image's, and the next one's
        ASSERT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), 0);
    camera->Replug();
    ASSERT_EQ(again.Take(30000), 1u);
    void* last = nullptr;
    EXPECT_EQ(vy_GetImageMem(handle, &last), 0);
    // Only memories[0] is left, so it has to take over both roles: that of the newest image and
    // that of the next.
    EXPECT_EQ(last, memories[0].address);
    EXPECT_EQ(ActiveMemory(), memories[0].address);
}

TEST_F(ImageMemories, ThatAreBeingSavedTakeTheNextImageAfterwards)
{
    PrepareSmallImages();
    width = 8000; // it takes a while to copy them
    height = 4000;
    const Memory memories[]{Allocate(8), Allocate(8)};
    for (const Memory& memory : memories)
        ASSERT_EQ(vy_AddToSequence(handle, memory.address, memory.id), 0);
    const SettingsFolder folder;
    const std::string file = folder.Path() / "a.raw";
    const FullDisk disk; // else most of the time would go into writing
    // Shared with the saving thread, which reads it anew before each save. It starts with
    // memories[1] because the first image goes into memories[0].
    std::atomic<const Memory*> saved = &memories[1];
    std::atomic<int> times = 0;
    // Declared after everything it uses, so that it is stopped and joined first, also when an
    // ASSERT leaves the test early.
    const std::jthread saves([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            const Memory& memory = *saved;
            vy_SaveImageMemEx(handle, file.c_str(), memory.address, memory.id, VY_FILE_RAW, 0);
            ++times;
        }
    });
    RegisteredEvent images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    for (int i = 0; i < 30; ++i) {
        // Waits for one more save to end, so that the thread is at work on the current memory when
        // the trigger comes.
        for (const int before = times; times == before;)
            std::this_thread::yield();
        camera->Trigger();
        ASSERT_EQ(images.Take(30000), 1u) << i;
        const int32_t newest = VY_SEQ_BUF_BY_ID | memories[i % 2].id;
        // From round 1 on, the only unlocked memory is the one being saved. In round 1,
        // memories[0] is locked and memories[1] is being saved, yet the image must arrive there
        // once the copy is done. Then the roles swap: memories[1] gets locked, memories[0] is
        // saved and unlocked for round 2.
        saved = &memories[(i + 1) % 2];
        while (vy_LockSeqBuf(handle, newest, nullptr) != 0) // it may be the one that is being saved
            std::this_thread::yield();
        // Round 0 has locked nothing before, so there is nothing to unlock.
        if (i > 0)
            ASSERT_EQ(vy_UnlockSeqBuf(handle, VY_SEQ_BUF_BY_ID | saved.load()->id, nullptr), 0);
    }
}

TEST_F(ImageMemories, ThatAreLockedNeedNotFitTheImage)
{
    PrepareSmallImages();
    const Memory fits = Allocate(8);
    // Allocate takes the size from the fixture, so the next memory has only half the lines of an
    // image.
    height /= 2;
    const Memory tooSmall = Allocate(8);
    ASSERT_EQ(vy_ClearSequence(handle), 0);
    for (const Memory& memory : {tooSmall, fits})
        ASSERT_EQ(vy_AddToSequence(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_LockSeqBuf(handle, VY_SEQ_BUF_BY_ID | tooSmall.id, nullptr), 0);
    // The locked memory is passed over when images are placed, so its size doesn't matter and
    // capture starts. Once it is unlocked an image could go there, and the same call must be
    // refused.
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(ActiveMemory(), fits.address);
    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    ASSERT_EQ(vy_UnlockSeqBuf(handle, VY_SEQ_BUF_BY_ID | tooSmall.id, nullptr), 0);
    EXPECT_NE(vy_CaptureVideo(handle, VY_WAIT), 0);
}

TEST_F(ImageMemories, ThatWereLockedForDrawingComeFreeAfterNewerImages)
{
    PrepareSmallImages();
    const Memory memories[]{Allocate(8), Allocate(8), Allocate(8)};
    for (const Memory& memory : memories)
        ASSERT_EQ(vy_AddToSequence(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    // Locks the memory with the newest image. The next image then goes elsewhere, so at the
    // unlock, which names no memory, the newest is no longer the locked one. If the wrong one were
    // unlocked, clearing and freeing below would fail with VY_ERROR_LOCKED.
    ASSERT_EQ(vy_LockDDMem(handle, nullptr, nullptr), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(vy_UnlockDDMem(handle), 0);
    ASSERT_EQ(vy_ClearSequence(handle), 0);
    for (const Memory& memory : memories)
        EXPECT_EQ(vy_FreeImageMem(handle, memory.address, memory.id), 0);
}

}
