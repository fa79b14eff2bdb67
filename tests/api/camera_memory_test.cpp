// Memory inside the camera, and the settings and counts of capture.
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <tuple>
#include <utility>

namespace {

// Checks the bytes a camera stores for its user, the images a network camera keeps back, and the
// driver's buffers and loss counts. CameraMemoryTest opens a camera from Plug in 8 bit grey; the
// two tests on kept images use CameraTest directly, because they need one from PlugGigE. Those
// follow a fixed path: choose trigger and transfer mode, register events, go live, trigger, wait
// until the image is in the camera, then ask for it.
struct CameraMemoryTest : CameraTest
{
    void SetUp() override
    {
        Open(world.Plug({.sensorId = 550}));
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    }
};

TEST_F(CameraMemoryTest, KeepsTheUsersBytes)
{
    // The kind of memory goes in as x and its size comes back in y: kind 1 has 64 bytes.
    VY_PAIR size{1, 0};
    EXPECT_EQ(vy_Memory(handle, VY_MEMORY_SIZE, &size, sizeof size), 0);
    EXPECT_EQ(size.y, 64);

    // Four of the five bytes travel; the zero left at the end of read closes the string for the
    // comparison.
    std::array<char, 5> written{"abcd"}, read{};
    VY_MEMORY memory{.kind = 1, .offset = 3, .data = written.data(), .size = 4};
    EXPECT_EQ(vy_Memory(handle, VY_MEMORY_WRITE, &memory, sizeof memory), 0);
    memory.data = read.data();
    EXPECT_EQ(vy_Memory(handle, VY_MEMORY_READ, &memory, sizeof memory), 0);
    EXPECT_STREQ(read.data(), "abcd");
    EXPECT_EQ(vy_Memory(handle, VY_MEMORY_READ, &memory, sizeof memory - 1), 125);
    // A wrong kind or record size answers 125, while an unknown command answers 155.
    memory.kind = 3;
    EXPECT_EQ(vy_Memory(handle, VY_MEMORY_READ, &memory, sizeof memory), 125);
    EXPECT_EQ(vy_Memory(handle, 4, &memory, sizeof memory), 155);
}

TEST_F(CameraMemoryTest, ASlipInTheSizeLeavesTheBoardsOwnRecordAlone)
{
    VY_BOARD_INFO before{}, after{};
    ASSERT_EQ(vy_GetBoardInfo(handle, &before), 0);
    std::array<char, 64> bytes{"not a serial number"};
    // As an unsigned size, -2 becomes 4294967294, far beyond the 64 bytes. The write must be
    // refused as a whole, and the board information read before and after shows that nothing of it
    // arrived.
    for (const int32_t negative : {-2, -5, -6}) {
        VY_MEMORY memory{.kind = 1, .offset = 0, .data = bytes.data(), .size = uint32_t(negative)};
        EXPECT_EQ(vy_Memory(handle, VY_MEMORY_WRITE, &memory, sizeof memory), 125) << negative;
    }
    ASSERT_EQ(vy_GetBoardInfo(handle, &after), 0);
    EXPECT_EQ(std::memcmp(&after, &before, sizeof after), 0);
}

TEST_F(CameraMemoryTest, IsReadByDeviceIdentifierToo)
{
    std::array<uint8_t, 64> open{}, closed{};
    constexpr uint32_t boardMemory = 1, eeprom = 0x1F00;
    // The high bit marks the rest as a device identifier, so the same call works without the
    // handle.
    const uint32_t device = 0x8000 | camera->DeviceId();
    EXPECT_EQ(vy_MemContent(handle, VY_MEM_CONTENT_READ, boardMemory, eeprom, open.data(), open.size()), 0);
    EXPECT_EQ(vy_MemContent(device, VY_MEM_CONTENT_READ, boardMemory, eeprom, closed.data(), closed.size()),
              0);
    EXPECT_EQ(open, closed);
    // Two arrays that nobody filled would also be equal, so at least one byte must differ from
    // zero.
    EXPECT_NE(std::ranges::count(open, 0), 64);
    EXPECT_EQ(vy_MemContent(device, 9, boardMemory, eeprom, closed.data(), closed.size()), 155);
    EXPECT_EQ(vy_MemContent(handle, VY_MEM_CONTENT_READ, boardMemory, eeprom, nullptr, 64), 125);
    // The mark alone carries identifier 0, which belongs to no camera.
    EXPECT_EQ(
        vy_MemContent(VY_BY_DEVICE, VY_MEM_CONTENT_READ, boardMemory, eeprom, closed.data(), closed.size()),
        VY_ERROR_NO_DEVICE);
}

TEST_F(CameraMemoryTest, IsNoImageStore)
{
    VY_PAIR range;
    EXPECT_EQ(vy_ImageBuffer(handle, VY_IMAGE_BUFFER_IMAGES, &range, sizeof range), 155);
    // A wrong size or a null pointer gives 125 even on this camera, so the parameters are checked
    // before the missing image store is reported.
    EXPECT_EQ(vy_ImageBuffer(handle, VY_IMAGE_BUFFER_IMAGES, &range, 4), 125);
    EXPECT_EQ(vy_ImageBuffer(handle, VY_IMAGE_BUFFER_IMAGES, nullptr, sizeof range), 125);
    // Starts at 1 so that the 0 expected below must have been written by the call.
    int32_t connected = 1;
    EXPECT_EQ(vy_IsMemoryBoardConnected(handle, &connected), 0);
    EXPECT_EQ(connected, 0);
    EXPECT_EQ(vy_GetMemoryStatus(handle), 143);
}

TEST_F(CameraTest, NetworkCameraKeepsImagesUntilTheyAreAskedFor)
{
    constexpr int kLongMs = 30000;
    Open(world.PlugGigE({.sensorId = 550}));
    const Memory memory = PrepareSmallImages();
    camera->Pattern(sim::Ramp);
    const auto tell = [&](auto function, uint32_t command, uint32_t value) {
        return function(handle, command, &value, sizeof value);
    };
    const auto kept = [&] {
        VY_PAIR range{};
        EXPECT_EQ(vy_ImageBuffer(handle, VY_IMAGE_BUFFER_IMAGES, &range, sizeof range), 0);
        return std::pair(range.x, range.y);
    };
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(tell(vy_Trigger, VY_TRIGGER_SET_BURST, 2), 0);
    ASSERT_EQ(tell(vy_Transfer, VY_TRANSFER_SET_MODE, VY_TRANSFER_ON_REQUEST), 0);
    // A single capture is refused in this state, so the images below come from live capture.
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), VY_ERROR_NOT_SUPPORTED);

    // Both events are registered before capture starts, so that no early image goes unnoticed.
    RegisteredEvent inCamera(handle, VY_EV_IMAGE_IN_CAMERA), images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    for (int trigger = 0; trigger < 2; ++trigger) {
        camera->Trigger();
        // Waiting here keeps the second trigger from coming before the first burst is in the
        // camera.
        ASSERT_EQ(inCamera.Take(kLongMs), 1u);
    }
    // Two bursts are complete, yet nothing has been sent to the application.
    EXPECT_EQ(images.Take(), 0u);
    EXPECT_EQ(kept(), std::pair(1, 2));
    VY_IMAGE_PARTS parts{};
    // Images count from 1 and their parts from 0, so a burst of two has parts 0 and 1.
    parts.image = 2;
    EXPECT_EQ(vy_ImageBuffer(handle, VY_IMAGE_BUFFER_PARTS, &parts, sizeof parts), 0);
    EXPECT_EQ(std::pair(parts.first, parts.last), std::pair(0u, 1u));

    // With two frames in each burst, the frame is (image - 1) * 2 + part: image 2, part 1 is frame
    // 3, and image 1, part 0 is frame 0. The later one is asked for first to show that the order
    // is free.
    for (const auto& [image, part, frame] : {std::tuple(2, 1, 3), {1, 0, 0}}) {
        VY_PAIR wanted{image, part};
        ASSERT_EQ(vy_ImageBuffer(handle, VY_IMAGE_BUFFER_REQUEST, &wanted, sizeof wanted), 0);
        ASSERT_EQ(images.Take(kLongMs), 1u);
        EXPECT_EQ(memory.FirstDifferenceFromRamp(frame), "");
    }
    EXPECT_EQ(tell(vy_ImageBuffer, VY_IMAGE_BUFFER_RELEASE, 1), 0);
    // Releasing image 1 moves the start of the range; image 2 stays.
    EXPECT_EQ(kept(), std::pair(2, 2));
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);

    ASSERT_EQ(tell(vy_Transfer, VY_TRANSFER_SET_MODE, VY_TRANSFER_AT_ONCE), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    camera->Trigger();
    // Sent at once, both frames of the burst arrive without a request.
    EXPECT_EQ(images.TakeAll(2), 2u) << "for one trigger";

    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    // Set again so that the reset has a mode to undo. The single capture refused earlier succeeds
    // at the end only if the reset took back what stood in its way.
    ASSERT_EQ(tell(vy_Transfer, VY_TRANSFER_SET_MODE, VY_TRANSFER_ON_REQUEST), 0);
    ASSERT_EQ(vy_ResetToDefault(handle), 0);
    PrepareSmallImages();
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
}

TEST_F(CameraTest, KeptImagesAreOfferedUntilTheAreaHasAnotherSize)
{
    constexpr int kLongMs = 30000;
    Open(world.PlugGigE({.sensorId = 550}));
    const Memory memory = PrepareSmallImages();
    uint32_t onRequest = VY_TRANSFER_ON_REQUEST;
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_RISING | VY_TRIGGER_ALLOW_LIVE), 0);
    ASSERT_EQ(vy_Transfer(handle, VY_TRANSFER_SET_MODE, &onRequest, sizeof onRequest), 0);
    for (uint32_t noMode : {0, 3})
        EXPECT_EQ(vy_Transfer(handle, VY_TRANSFER_SET_MODE, &noMode, sizeof noMode), VY_ERROR_PARAMETER);
    RegisteredEvent inCamera(handle, VY_EV_IMAGE_IN_CAMERA), images(handle, VY_EV_IMAGE);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    camera->Trigger();
    ASSERT_EQ(inCamera.Take(kLongMs), 1u);

    VY_PAIR range{};
    const auto findKept = [&] {
        return vy_ImageBuffer(handle, VY_IMAGE_BUFFER_IMAGES, &range, sizeof range);
    };
    // Setting the same memory again must leave the kept image in place; the smaller area, 100 rows
    // instead of 120, must drop it.
    EXPECT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    EXPECT_EQ(findKept(), 0);
    EXPECT_EQ(vy_SetImageAOI(handle, 0, 0, width, height - 20), 0);
    EXPECT_NE(findKept(), 0);

    camera->Trigger();
    ASSERT_EQ(inCamera.Take(kLongMs), 1u);
    ASSERT_EQ(findKept(), 0);
    // Takes the number from the range just read, so the test does not depend on how images are
    // numbered after the change.
    VY_PAIR wanted{range.x, 0};
    EXPECT_EQ(vy_ImageBuffer(handle, VY_IMAGE_BUFFER_REQUEST, &wanted, sizeof wanted), 0);
    EXPECT_EQ(images.Take(kLongMs), 1u);
}

TEST_F(CameraMemoryTest, DriverBuffersChangeOnlyWhileNothingRuns)
{
    // Reads a value and expects success; set returns the code instead, because refusals are part
    // of the test.
    auto get = [&](uint32_t command) {
        uint32_t value = 0;
        EXPECT_EQ(vy_CaptureConfiguration(handle, command, &value, sizeof value), 0);
        return value;
    };
    auto set = [&](uint32_t command, uint32_t value) {
        return vy_CaptureConfiguration(handle, command, &value, sizeof value);
    };
    EXPECT_EQ(get(VY_CAPTURE_CONFIGURATION_GET_MIB), 16u);
    EXPECT_EQ(get(VY_CAPTURE_CONFIGURATION_BLOCKS_DEFAULT), 5u);
    EXPECT_EQ(set(VY_CAPTURE_CONFIGURATION_SET_MIB, 64), 0);
    EXPECT_EQ(get(VY_CAPTURE_CONFIGURATION_GET_MIB), 64u);
    EXPECT_EQ(set(9, 0), 125);
    EXPECT_EQ(vy_CaptureConfiguration(handle, VY_CAPTURE_CONFIGURATION_GET, nullptr, 4), 123);

    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    // The same change is refused with 140 while capture is live and accepted once it has stopped.
    // The capture at the end shows that the new buffers work.
    EXPECT_EQ(set(VY_CAPTURE_CONFIGURATION_SET_BLOCKS, 8), 140);
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(set(VY_CAPTURE_CONFIGURATION_SET_BLOCKS, 8), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
}

TEST_F(CameraMemoryTest, LostTransfersAreCounted)
{
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    // One failed transfer ends the capture with an error and is counted once under its cause; a
    // record of the wrong size gets no counts.
    camera->FailNext(214);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 122);
    VY_CAPTURE_STATUS status{};
    EXPECT_EQ(vy_CaptureStatus(handle, VY_CAPTURE_STATUS_GET, &status, 1000), 125);
    ASSERT_EQ(vy_CaptureStatus(handle, VY_CAPTURE_STATUS_GET, &status, sizeof status), 0);
    EXPECT_EQ(status.by_cause[VY_LOST_TIMEOUT], 1u);
    EXPECT_EQ(vy_ResetCaptureErrorInfo(handle), 0);
    ASSERT_EQ(vy_GetCaptureErrorInfo(handle, &status, sizeof status), 0);
    EXPECT_EQ(status.total, 0u);
}

}
