// Images from simulated cameras into the application's memory.
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "tests/api/camera_fixture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <future>
#include <set>
#include <unistd.h>
#include <vector>

namespace {

// Captures ramp images from simulated cameras and checks that they reach the application's memory
// whole, once and in the right place. WholeImage runs one test over sensors, buses and pixel
// formats, while Capture uses one camera in 8 bit grey for the queue, sequences, timeouts, loss
// counts and driver buffers. The last two tests look at the speed of the link. In most of them the
// path is the same: allocate a memory, set it or add it to the sequence, capture, then compare it
// with the ramp.
struct Format
{
    const char* name;
    uint16_t sensorId;
    bool gige;
    int32_t colorMode, bits;
    bool fastLink = false;
};

struct WholeImage : CameraTest, testing::WithParamInterface<Format>
{
};

// Each capture is expected to start again at frame 0, so both images are compared with the same
// ramp.
TEST_P(WholeImage, HasEveryPixelTwiceInARow)
{
    const Format& format = GetParam();
    const sim::CameraOptions options{.sensorId = format.sensorId, .fastLink = format.fastLink};
    Open(format.gige ? world.PlugGigE(options) : world.Plug(options));
    camera->Pattern(sim::Ramp);
    ASSERT_EQ(vy_SetColorMode(handle, format.colorMode), 0);
    const VY_RECT whole{0, 0, width, height}, odd{200, 302, 344, 122}; // no multiple of any vector's length
    for (VY_RECT area : {whole, odd}) {
        SCOPED_TRACE(area.width);
        ASSERT_EQ(vy_AOI(handle, VY_AOI_SET, &area, sizeof area), 0);
        // Allocate and the comparison use the fixture's size, so it has to follow the area.
        width = area.width;
        height = area.height;
        const Memory memory = Allocate(format.bits);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
        for (int image = 0; image < 2; ++image) {
            // Both images are alike, so without this the first one left in place would pass for
            // the second.
            memory.Fill(0xEE);
            ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0) << image;
            EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "") << image;
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Capture, WholeImage,
                         testing::Values(Format{"Imx249Mono8", 550, false, VY_CM_MONO8, 8},
                                         Format{"Imx249Mono10", 550, false, VY_CM_MONO10, 10},
                                         Format{"Imx249Mono12", 550, false, VY_CM_MONO12, 12},
                                         Format{"Imx249Gige8", 550, true, VY_CM_MONO8, 8},
                                         Format{"Imx249Gige10", 550, true, VY_CM_MONO10, 10},
                                         Format{"Imx249Gige12", 550, true, VY_CM_MONO12, 12},
                                         Format{"Imx249FastLink", 550, false, VY_CM_MONO8, 8, true},
                                         Format{"Mt9d001Mono8", 7, false, VY_CM_MONO8, 8},
                                         Format{"Mt9d001Mono10", 7, false, VY_CM_MONO10, 10},
                                         Format{"Mt9d001Mono12", 7, false, VY_CM_MONO12, 12},
                                         Format{"Mt9d001Gige10", 7, true, VY_CM_MONO10, 10},
                                         Format{"Mt9d001Gige12", 7, true, VY_CM_MONO12, 12},
                                         Format{"Mt9d001Gige8", 7, true, VY_CM_MONO8, 8}),
                         [](const auto& info) { return info.param.name; });

struct Capture : CameraTest
{
    void SetUp() override
    {
        Open(world.Plug({.sensorId = 550}));
        camera->Pattern(sim::Ramp);
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    }

    // The frame that the memory holds; Ramp shows it modulo 256.
    static uint32_t FrameOf(const Memory& memory)
    {
        // The first pixel is 7 times the frame, modulo 256. As 7 * 183 = 1281 = 5 * 256 + 1,
        // multiplying by 183 undoes that: frame 3 shows 21, and 21 * 183 = 3843 leaves 3. This
        // needs an area that starts at 0, 0.
        constexpr uint32_t kInverseOf7 = 183; // modulo 256
        return memory.At(0, 0) * kInverseOf7 & 0xFF;
    }
};

TEST_F(Capture, LiveImagesComeWholeAndOnceThroughTheQueue)
{
    // Stays below 256, after which FrameOf starts over and the set below would meet old numbers.
    constexpr int kImages = 200;
    camera->FramePeriod(std::chrono::milliseconds(10));
    std::vector<Memory> memories;
    for (int i = 0; i < 4; ++i) {
        memories.push_back(Allocate(8));
        ASSERT_EQ(vy_AddToSequence(handle, memories[i].address, memories[i].id), 0);
    }
    // This memory is locked for the whole capture and must keep its filling to the last byte.
    memories[2].Fill(0xEE);
    // Places in the sequence count from 1, so 3 is memories[2].
    ASSERT_EQ(vy_LockSeqBuf(handle, 3, nullptr), 0);
    ASSERT_EQ(vy_InitImageQueue(handle, 0), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 1);
    EXPECT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), VY_ERROR_LIVE);

    std::set<uint32_t> seen;
    for (int i = 0; i < kImages; ++i) {
        char* address = nullptr;
        int32_t id = 0, code = VY_ERROR_OPEN;
        while (code == VY_ERROR_OPEN) // a busy machine loses some
            code = vy_WaitForNextImage(handle, 2000, &address, &id);
        ASSERT_EQ(code, 0) << i;
        // Finds the memory by its id; the address from the queue must then belong to the same one.
        const auto memory = std::ranges::find(memories, id, &Memory::id);
        ASSERT_NE(memory, memories.end());
        EXPECT_EQ(memory->address, address);
        const uint32_t frame = FrameOf(*memory);
        EXPECT_TRUE(seen.insert(frame).second) << "frame " << frame << " again";
        EXPECT_EQ(memory->FirstDifferenceFromRamp(frame), "") << i;
        // Gives the memory back to the sequence. Only three of the four can take images here, so
        // holding on to them would soon leave none.
        ASSERT_EQ(vy_UnlockSeqBuf(handle, 0, address), 0);
    }
    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 0);

    int32_t received = 0;
    // Counted after the stop, when neither side moves any more.
    EXPECT_EQ(vy_GetVsyncCount(handle, &received, nullptr), 0);
    EXPECT_EQ(uint32_t(received), camera->Delivered());
    const size_t bytes = size_t(memories[2].pitch) * height;
    // Without the cast, 0xEE is 238 and would never equal a signed char, which holds -18.
    EXPECT_EQ(size_t(std::count(memories[2].address, memories[2].address + bytes, char(0xEE))), bytes);
    // The lock from the start is still held, so the memory cannot be freed.
    EXPECT_EQ(vy_FreeImageMem(handle, memories[2].address, memories[2].id), VY_ERROR_LOCKED);
}

TEST_F(Capture, QueueTakesCommands)
{
    const auto command = [&](uint32_t number, auto... parameter) {
        // Without a parameter the call gets null and size 0; otherwise the size is that of what
        // the pointer points to, so &count sends 4.
        if constexpr (sizeof...(parameter) == 0)
            return vy_ImageQueue(handle, number, nullptr, 0);
        else
            return vy_ImageQueue(handle, number, parameter..., sizeof(*(parameter, ...)));
    };
    PrepareSmallImages();
    const Memory memories[]{Allocate(8), Allocate(8), Allocate(8)};
    for (const Memory& memory : memories)
        ASSERT_EQ(vy_AddToSequence(handle, memory.address, memory.id), 0);
    uint32_t count = 0;
    EXPECT_EQ(command(VY_IMAGE_QUEUE_COUNT, &count), VY_ERROR_NULL_POINTER) << "there is none";
    ASSERT_EQ(command(VY_IMAGE_QUEUE_INIT), 0);
    for (int n = 0; n < 3; ++n)
        ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    const auto expectCount = [&](uint32_t expected) {
        EXPECT_EQ(command(VY_IMAGE_QUEUE_COUNT, &count), 0);
        EXPECT_EQ(count, expected);
    };
    expectCount(3);
    count = 2;
    // Of three images the oldest goes, which is why the next one out is in memories[1] and not
    // memories[0].
    EXPECT_EQ(command(VY_IMAGE_QUEUE_KEEP_NEWEST, &count), 0);
    expectCount(2);

    char* image = nullptr;
    int32_t id = 0;
    // The record holds pointers to image and id, so each call through it writes those variables.
    // Its wait of 0 makes an empty queue answer at once.
    VY_NEXT_IMAGE next{0, &image, &id};
    EXPECT_EQ(command(VY_IMAGE_QUEUE_NEXT, &next), 0);
    EXPECT_EQ(image, memories[1].address);
    EXPECT_EQ(id, memories[1].id);
    EXPECT_EQ(command(VY_IMAGE_QUEUE_FLUSH), 0);
    expectCount(0);
    EXPECT_EQ(command(VY_IMAGE_QUEUE_NEXT, &next), VY_ERROR_TIMEOUT);
    EXPECT_EQ(image, nullptr);

    next.ms = 60000;
    auto waiter = std::async(std::launch::async, [&] { return command(VY_IMAGE_QUEUE_NEXT, &next); });
    // A cancel can come before the other thread has begun to wait and would then end nothing, so
    // it is repeated every 10 ms until the wait is over. Until then next must not be touched here,
    // since the other thread uses it.
    while (waiter.wait_for(std::chrono::milliseconds(10)) != std::future_status::ready)
        EXPECT_EQ(command(VY_IMAGE_QUEUE_CANCEL), 0);
    EXPECT_EQ(waiter.get(), VY_ERROR_ABORTED);
    EXPECT_EQ(command(VY_IMAGE_QUEUE_EXIT), 0);
    EXPECT_NE(command(VY_IMAGE_QUEUE_FLUSH), 0);
}

TEST_F(Capture, GivesUpOnASilentCameraAndWorksAgain)
{
    using Clock = std::chrono::steady_clock;
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    camera->Silent(true);
    const struct
    {
        int32_t wait;
        double seconds;
    } limits[] = {{2, 0.1}, {100, 1.1}};
    // A wait of 2 must last at least 0.1 seconds and one of 100 at least 1.1. The 5 seconds on top
    // are room for a slow machine.
    for (const auto& [wait, limit] : limits) {
        const auto start = Clock::now();
        EXPECT_EQ(vy_FreezeVideo(handle, wait), VY_ERROR_TIMEOUT);
        const std::chrono::duration<double> seconds = Clock::now() - start;
        EXPECT_GE(seconds.count(), limit);
        EXPECT_LT(seconds.count(), limit + 5);
    }
    camera->Silent(false);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    // The frame is read from the image itself, so the check holds whatever number the camera has
    // reached after the failed captures.
    EXPECT_EQ(memory.FirstDifferenceFromRamp(FrameOf(memory)), "");
}

TEST_F(Capture, TellsWhatHappenedToAnImage)
{
    const Memory memory = Allocate(8);
    // Allocating is not enough: until a memory is set, there is nowhere to put the image.
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), VY_ERROR_NO_MEMORY);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);

    camera->FailNext(214);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), VY_ERROR_TIMEOUT);
    // The call takes a value in and writes its answer over it, so 3 is set before each use. It
    // stays 3 after the lost image and becomes 1 after one that arrived.
    int32_t answer = 3;
    EXPECT_EQ(vy_IsVideoFinish(handle, &answer), 0);
    EXPECT_EQ(answer, 3);

    // Losses inside the camera do not fail the capture; they show only in the counts, beside the
    // timeout from before.
    camera->LoseNext(3);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    answer = 3;
    EXPECT_EQ(vy_IsVideoFinish(handle, &answer), 0);
    EXPECT_EQ(answer, 1);
    VY_CAPTURE_STATUS status{};
    EXPECT_EQ(vy_GetCaptureErrorInfo(handle, &status, sizeof status), 0);
    EXPECT_EQ(status.by_cause[VY_LOST_TIMEOUT], 1u);
    EXPECT_EQ(status.by_cause[VY_LOST_IN_CAMERA], 3u);

    // One row short of the image. It is allocated directly because Allocate takes the full height.
    Memory small{.width = width, .height = height - 1, .bits = 8};
    ASSERT_EQ(vy_AllocImageMem(handle, small.width, small.height, 8, &small.address, &small.id), 0);
    ASSERT_EQ(vy_SetImageMem(handle, small.address, small.id), 0);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), VY_ERROR_BUFFER_SIZE);
}

TEST_F(Capture, GoesOnBehindAMemoryThatIsTooSmall)
{
    const Memory first = PrepareSmallImages();
    char* small = nullptr;
    int32_t id = 0;
    ASSERT_EQ(vy_AllocImageMem(handle, width, height - 1, 8, &small, &id), 0);
    ASSERT_EQ(vy_AddToSequence(handle, first.address, first.id), 0);
    ASSERT_EQ(vy_AddToSequence(handle, small, id), 0);
    // The sequence has two memories, so the captures go to the first, the small one and the first
    // again. The failure uses up the small one's turn instead of blocking the sequence.
    for (const int32_t expected : {0, int32_t{VY_ERROR_BUFFER_SIZE}, 0})
        EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), expected);
}

TEST_F(Capture, GoesOnWithItsBuffersWhenMoreCannotBeHad)
{
    const Memory memory = PrepareSmallImages();
    const auto configure = [&](uint32_t command, uint32_t& value) {
        return vy_CaptureConfiguration(handle, command, &value, sizeof value);
    };
    // Pages times page size, shifted from bytes to MiB: 4194304 pages of 4096 bytes give 16384.
    const auto installedMib = uint32_t(sysconf(_SC_PHYS_PAGES) * sysconf(_SC_PAGESIZE) >> 20);
    uint32_t before = 0, mib = installedMib; // of which other things use some
    ASSERT_EQ(configure(VY_CAPTURE_CONFIGURATION_GET_MIB, before), 0);
    EXPECT_EQ(configure(VY_CAPTURE_CONFIGURATION_SET_MIB, mib), VY_ERROR_OUT_OF_MEMORY);

    // Refuses two registrations and then removes itself: the count goes from 2 to 1, then to 0, so
    // a third attempt reaches the simulator's own answer. The count is shared so that copies of
    // the function use the same one.
    camera->Answer(request::RegisterBuffers, [this, refusals = std::make_shared<int>(2)](auto) {
        if (--*refusals == 0)
            camera->Answer(request::RegisterBuffers, nullptr);
        return kStatusIoError;
    });
    mib = 2 * before;
    EXPECT_NE(configure(VY_CAPTURE_CONFIGURATION_SET_MIB, mib), 0) << "the driver takes no more";

    // Overwrites the size asked for with the one in force, which must be the old one. The capture
    // below shows that the old buffers still work.
    EXPECT_EQ(configure(VY_CAPTURE_CONFIGURATION_GET_MIB, mib), 0);
    EXPECT_EQ(mib, before);
    ASSERT_EQ(vy_FreezeVideo(handle, 3000), 0);
    EXPECT_EQ(memory.FirstDifferenceFromRamp(0), "");
    // The unknown command is reported although the parameter is null as well.
    EXPECT_EQ(vy_CaptureConfiguration(handle, 9, nullptr, 4), VY_ERROR_PARAMETER);
}

TEST_F(CameraTest, UsbCameraOnASlowBusTakesNoImage)
{
    // Replaces the board's answer before the camera is opened. Everything but the sensor is zero,
    // so the record claims no high speed.
    world.Plug({.sensorId = 7}).Answer(request::BoardInformation, [](std::span<uint8_t> buffer) {
        BoardInformationRecord withoutHighSpeed{};
        withoutHighSpeed.sensorId = 7;
        std::memcpy(buffer.data(), &withoutHighSpeed, sizeof withoutHighSpeed);
        return 0;
    });
    Open(world[0]);
    PrepareSmallImages();
    EXPECT_EQ(vy_GetBusSpeed(handle), VY_BUS_USB_1);
    EXPECT_EQ(vy_FreezeVideo(handle, VY_WAIT), 139);
    // The capture is refused before the camera sends a single image.
    EXPECT_EQ(camera->Delivered(), 0u);
}

TEST_F(CameraTest, TellsTheSpeedOfItsLink)
{
    const auto speedOf = [&](sim::Camera& plugged) {
        // Opens by device identifier with a handle of its own and closes it again, so the
        // fixture's handle stays 0 and TearDown has nothing to close for these.
        uint32_t opened = VY_BY_DEVICE | plugged.DeviceId();
        EXPECT_EQ(vy_InitCamera(&opened, 0), 0);
        const int32_t speed = vy_GetBusSpeed(opened);
        vy_ExitCamera(opened);
        return speed;
    };
    EXPECT_EQ(speedOf(world.Plug({.sensorId = 550, .fastLink = true})), VY_BUS_USB_3);
    sim::Camera& network = world.PlugGigE({.sensorId = 7});
    EXPECT_EQ(speedOf(network), VY_BUS_ETHERNET_1000);
    // The camera's link runs at 1000 but the adapter's at 100, and the slower one decides the
    // speed reported.
    world.Answer(request::DeviceInformation, [](std::span<uint8_t> buffer) {
        VY_DEVICE_INFO info{};
        info.link = 1000;
        info.adapter_link = 100;
        std::memcpy(buffer.data(), &info, sizeof info);
        return 0;
    });
    EXPECT_EQ(speedOf(network), VY_BUS_ETHERNET_100);
    // Takes the replaced answer away, so the camera is opened below with the simulator's own
    // information.
    world.Answer(request::DeviceInformation, nullptr);
    // Uses the fixture's handle this time, so TearDown closes the camera.
    handle = VY_BY_DEVICE | network.DeviceId();
    ASSERT_EQ(vy_InitCamera(&handle, 0), 0);
    int32_t port = 0;
    EXPECT_EQ(vy_GetComportNumber(handle, &port), 0);
    EXPECT_GE(port, 100);
}

}
