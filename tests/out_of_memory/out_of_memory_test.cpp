// Each allocation of a call fails in turn. A program of its own, because it replaces operator new.
#include "platform/system.h"
#include "tests/api/camera_fixture.h"
#include "tests/eventually.h"
#include "tests/process_counts.h"
#include "tests/settings_folder.h"

#include <algorithm>
#include <cstdlib>
#include <dlfcn.h>
#include <execinfo.h>
#include <functional>
#include <new>
#include <string_view>

namespace {

// Makes one chosen allocation in a series of library calls fail, then checks what the library
// leaves behind or answers. FailAllocation arms this counter, the replaced operator new counts it
// down and throws when it reaches zero, and the tests raise n from 1 until a round ends with the
// counter not used up. The counter belongs to one thread, so allocations in other threads neither
// count nor fail.
thread_local uint32_t allocationsToFailure = 0; // 0: none fails

// Real drivers throw no exceptions.
bool IsInsideDriver()
{
    void* frames[64];
    // The driver counts anywhere among the innermost 64 frames, even when it called other code
    // that allocates.
    return std::any_of(frames, frames + backtrace(frames, std::size(frames)), [](void* frame) {
        Dl_info place{};
        return dladdr(frame, &place) && std::string_view(place.dli_fname).ends_with("vyra_driver.so");
    });
}

// Whether the calls got as far as that allocation.
bool FailAllocation(uint32_t n, const std::function<void()>& calls)
{
    // With n = 5 and three allocations, 2 is left and the answer is false. The exchange also
    // disarms the counter, so that nothing after the calls fails.
    allocationsToFailure = n;
    calls();
    return std::exchange(allocationsToFailure, 0) == 0;
}

}

void* operator new(size_t bytes)
{
    // The counter is already zero when the stack is examined, so allocations made by that
    // examination pass. Inside the driver the allocation goes ahead, but the round is used up.
    if (allocationsToFailure != 0 && --allocationsToFailure == 0 && !IsInsideDriver())
        throw std::bad_alloc();
    if (void* memory = std::malloc(bytes))
        return memory;
    throw std::bad_alloc();
}

void* operator new(size_t bytes, const std::nothrow_t&) noexcept
{
    // Goes through the throwing form, so that these allocations are counted too.
    try {
        return operator new(bytes);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

[[gnu::noinline]] void operator delete(void* memory) noexcept
{
    std::free(memory);
}

[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept
{
    std::free(memory);
}

namespace {

// From opening to closing; answers the first failure.
int32_t SaveAnImage(const char* file)
{
    uint32_t camera = 0;
    if (const int32_t code = vy_InitCamera(&camera, 0))
        return code;
    char* memory = nullptr;
    int32_t id = 0, code = 0;
    // Stores each answer; the && chain stops at the first that is not zero, so code keeps that
    // failure.
    const auto went = [&code](int32_t answer) { return (code = answer) == 0; };
    if (went(vy_SetImageAOI(camera, 0, 0, 320, 16)) && went(vy_SetColorMode(camera, VY_CM_MONO8)) &&
        went(vy_AllocImageMem(camera, 320, 16, 8, &memory, &id)) &&
        went(vy_SetImageMem(camera, memory, id)) && went(vy_FreezeVideo(camera, VY_WAIT)))
        code = vy_SaveImageEx(camera, file, VY_FILE_BMP, 0);
    // Closes after a failure too, since the next round opens the camera again. The answer to
    // closing counts only if nothing failed before.
    const int32_t closed = vy_ExitCamera(camera);
    return code != 0 ? code : closed;
}

struct OutOfMemory : testing::TestWithParam<bool>
{
    const platform::TimeLapse noWaiting;
    const SettingsFolder folder;
    sim::World world;
};

INSTANTIATE_TEST_SUITE_P(Links, OutOfMemory, testing::Bool(),
                         [](const auto& info) { return info.param ? "GigE" : "Usb"; });

TEST_P(OutOfMemory, LeavesTheCameraFreeForTheNextTry)
{
    sim::Camera& camera = GetParam() ? world.PlugGigE({.sensorId = 7}) : world.Plug({.sensorId = 550});
    camera.FramePeriod(std::chrono::microseconds(100));
    camera.Pattern(sim::Flat(1, 2, 3));
    const std::string file = folder.Path() / "image.bmp";
    ASSERT_EQ(SaveAnImage(file.c_str()), 0);
    // Taken after an undisturbed round, so that what stays open after the first use is not
    // mistaken for a leak.
    const size_t files = CountOpenFiles(), threads = CountThreads();

    int32_t code = 0;
    for (uint32_t n = 1; FailAllocation(n, [&] { code = SaveAnImage(file.c_str()); }); ++n) {
        ASSERT_FALSE(camera.InUse()) << n;
        ASSERT_EQ(vy_ExitCamera(1), VY_ERROR_HANDLE) << n;
        ASSERT_TRUE(Eventually([&] { return CountThreads() <= threads && CountOpenFiles() <= files; })) << n;
        camera.ForgetRequests();
    }
    EXPECT_EQ(code, 0) << "of the last round, in which nothing failed";
}

TEST(OutOfMemoryWithoutCamera, IsAnswered)
{
    sim::World world;
    const uint32_t device = VY_BY_DEVICE | world.PlugGigE().DeviceId();
    const uint8_t mac[6]{};
    uint32_t data[100]{};
    const std::function<int32_t()> calls[] = {
        [&] { return vy_AccessAdapterCfg(0, 0, VY_ADAPTER_GET_STATISTICS, data, sizeof data); },
        [&] { return vy_AccessAdapterCfgByMAC(mac, 0, VY_ADAPTER_GET_STATISTICS, data, sizeof data); },
        [&] { return vy_AccessDeviceCfg(device, 0, VY_DEVICE_CFG_BLOCK, data, sizeof data); },
        [&] { return vy_IpConfig(-1, {}, VY_IP_CONFIG_SET, data, sizeof data); },
        [&] { return vy_SetStarterFirmware(device, data, sizeof data); },
        [&] { return vy_BootBoost(0, VY_BOOT_BOOST_ON, data, sizeof data); },
        [&] { return vy_SetPacketFilter(0, 1); },
        [&] {
            VY_CAMERA_LIST list{};
            list.count = 1;
            return vy_GetCameraList(&list);
        },
    };
    for (const auto& call : calls) {
        call(); // the library starts
        // Rounds with another answer are tolerated, but at least one must report the lack of
        // memory.
        int refusals = 0;
        for (uint32_t n = 1; FailAllocation(n, [&] { refusals += call() == VY_ERROR_OUT_OF_MEMORY; }); ++n) {
        }
        EXPECT_GT(refusals, 0) << "call " << &call - calls;
    }
}

}
