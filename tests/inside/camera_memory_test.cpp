/*
 * Checks the bookkeeping of a camera's image memory without a camera. The tests hand made-up
 * completion records to the access object, then look at the ranges it tells, the codes it refuses
 * with and the commands it sends. Those commands pass through a recording driver to Keep, which
 * collects them in a list. A part is known by image and part number to the caller, but by its
 * buffer number in the command that requests it.
 */
#include "device/memory/camera_memory.h"

#include "base/errors.h"
#include "link/driver.h"
#include "link/features/records.h"
#include "tests/inside/recording_driver.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <span>
#include <vector>

namespace {

struct StoredImages : testing::Test
{
    CompletionRecord Report(uint32_t buffer, uint32_t image, uint32_t part, bool complete = true,
                            uint32_t overwritten = 0)
    {
        // The lowest bit says that the part is complete, 0x100 that an older buffer was
        // overwritten. A complete part that replaces buffer 100 has state 0x101 and names 100 in
        // the last field.
        const uint32_t state = complete | (overwritten ? 0x100 : 0);
        return {CompletionRecord::Event, 0, {buffer, image, part, state, overwritten}};
    }

    int CodeOf(auto work) { return Guarded(work); }

    NtStatus Keep(uint32_t code, std::span<uint8_t> buffer)
    {
        // Other requests succeed without being collected, so that the size of the list counts
        // memory commands only.
        if (code != request::SetFeature)
            return 0;
        EXPECT_EQ(buffer.size(), sizeof(FeatureHeader) + sizeof(DevFeatureCameraMemory));
        std::memcpy(&sent.emplace_back(), buffer.data() + sizeof(FeatureHeader), sizeof sent.back());
        return 0;
    }

    // The order of these members matters: the driver writes to both lists and the access object
    // uses the driver and the counter, so each is built after what it needs and destroyed before
    // it.
    std::vector<DevFeatureCameraMemory> sent;
    std::vector<RecordedRequest> log;
    CDriver driver{std::make_unique<RecordingDriver>(log, std::bind_front(&StoredImages::Keep, this))};
    uint32_t notified = 0;
    std::shared_ptr<ICameraMemoryAccessProvider> memory =
        CreateCameraMemoryAccess(true, 1, driver, [this] { ++notified; });
};

TEST_F(StoredImages, FollowsWhatTheCameraReports)
{
    EXPECT_EQ(CodeOf([&] { memory->GetImageRange(); }), kFailure);
    memory->OnTransferCompleted(Report(100, 5, 0));
    memory->OnTransferCompleted(Report(101, 5, 1));
    memory->OnTransferCompleted(Report(102, 6, 0, false));
    // The third report is of an incomplete part and must not notify.
    EXPECT_EQ(notified, 2u);
    EXPECT_EQ(memory->GetImageRange().last, 5u) << "6 is not complete";
    EXPECT_EQ(memory->GetImageParts(5).last, 1u);
    // Buffer 100 held part 0 of image 5, so this one report completes a part of image 6 and takes
    // one away from image 5.
    memory->OnTransferCompleted(Report(103, 6, 1, true, 100));
    EXPECT_EQ(memory->GetImageParts(5).first, 1u) << "part 0 was overwritten";
}

TEST_F(StoredImages, OnePartIsRequestedAtATime)
{
    memory->OnTransferCompleted(Report(100, 5, 0));
    memory->RequestPart({5, 0});
    EXPECT_EQ(uint32_t{sent.back().list.images[0]}, 100u);
    EXPECT_EQ(CodeOf([&] { memory->RequestPart({5, 0}); }), 55);
    // The first record ends the request under way. The second meets none, and must not keep the
    // next request from being accepted.
    memory->OnTransferCompleted({}); // the image arrives, and then one of a live capture
    memory->OnTransferCompleted({});
    EXPECT_EQ(CodeOf([&] { memory->RequestPart({5, 0}); }), 0);
}

TEST_F(StoredImages, ReleasesInRecordsOf32AndNothingWhenAnImageIsMissing)
{
    for (uint32_t part = 0; part < 40; ++part)
        memory->OnTransferCompleted(Report(100 + part, 5, part));
    memory->OnTransferCompleted(Report(200, 7, 0));
    EXPECT_EQ(CodeOf([&] { memory->ReleaseImage(7); }), kFailure) << "6 was never reported";
    // The refusal has to come before the first command, so that nothing is released halfway.
    EXPECT_TRUE(sent.empty());
    EXPECT_EQ(memory->GetImageRange().first, 5u);
    memory->ReleaseImage(5);
    // 40 parts need two records, 32 and 8.
    ASSERT_EQ(sent.size(), 2u);
    EXPECT_EQ(sent[0].list.count, 32);
    EXPECT_EQ(sent[1].list.count, 8);
    EXPECT_EQ(memory->GetImageRange().first, 7u);
    EXPECT_EQ(CodeOf([&] { memory->ReleaseImage(5); }), kFailure) << "it is gone";
}

TEST_F(StoredImages, OtherCamerasSayThatTheyHaveNone)
{
    const auto none = CreateCameraMemoryAccess(false, 1, driver, {});
    none->Activate();
    EXPECT_TRUE(sent.empty());
    EXPECT_EQ(CodeOf([&] { none->GetImageRange(); }), 7);
    const auto off = CreateCameraMemoryAccess(true, 2, driver, {});
    // Unlike a camera without memory, this one is told its mode, but it refuses access with the
    // same code.
    off->Activate();
    EXPECT_EQ(sent.back().value, 2u);
    EXPECT_EQ(CodeOf([&] { off->ReleaseAll(); }), 7);
}

}
