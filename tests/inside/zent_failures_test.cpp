// Each function of the Zent SDK fails once while cameras are listed, opened, take images and are closed.
#include "platform/system.h"
#include "tests/api/registered_event.h"
#include "tests/api/zent_fixture.h"
#include "tests/eventually.h"
#include "tests/process_counts.h"

#include <string>
#include <vector>

namespace {

int32_t OpenAndClose()
{
    // The camera is chosen by its device number, and on success the call replaces this value with
    // the handle to close.
    uint32_t camera = VY_BY_DEVICE | 2001;
    const int32_t code = vy_InitCamera(&camera, 0);
    if (code == 0)
        vy_ExitCamera(camera);
    return code;
}

// Results are ignored on purpose: with a failure planted, either call may go wrong, and what
// counts is what remains afterwards.
void ListAndOpen()
{
    int32_t cameras = 0;
    vy_GetNumberOfCameras(&cameras);
    OpenAndClose();
}

// Each takes its share of the functions.
constexpr size_t kShares = 8;
using ZentFailures = testing::TestWithParam<size_t>;
INSTANTIATE_TEST_SUITE_P(, ZentFailures, testing::Range(size_t{0}, kShares));

TEST_P(ZentFailures, LeaveNothingBehind)
{
    const platform::TimeLapse noWaiting;
    const sim::World world;
    zent_sim::World sdk;
    sdk.Plug({.transport = zent_sim::Transport::GigE, .width = 64, .height = 64});
    uint32_t on = 1;
    ASSERT_EQ(vy_Configuration(VY_CONFIGURATION_SET_ZENT_ONCE, &on, sizeof on), 0);

    // This first run is left out of the count, so that the numbers come from a repeated run, like
    // the ones that follow.
    ListAndOpen();
    sdk.ForgetCalls();
    ListAndOpen();
    size_t number = 0;
    for (const auto& [function, count] : sdk.Calls()) {
        // Functions are dealt out by their position: share 3 takes numbers 3, 11, 19 and so on.
        // Together the eight shares cover the whole list.
        if (number++ % kShares != GetParam())
            continue;
        // Fails the first call and one from the middle: of 6 calls, the first and the fourth. With
        // a single call both rounds are the same.
        for (const uint64_t after : {uint64_t{0}, count / 2}) {
            SCOPED_TRACE(function + " after " + std::to_string(after) + " calls");
            sdk.Fail(function, {.after = static_cast<uint32_t>(after)});
            ListAndOpen();
            // Comes before the check, so that a failure that was not used up cannot reach the next
            // round.
            sdk.StopFailing();
            ASSERT_EQ(sdk.Leftovers(), std::vector<std::string>());
        }
    }
    EXPECT_EQ(OpenAndClose(), 0);
}

struct ZentCaptureFailures : OpenZentCamera
{
    void Plug() override
    {
        Open({.model = zent_sim::Model::Mono, .width = 320, .height = 240});
        zent->Show(zent_sim::Ramp);
        zent->FramePeriod(std::chrono::milliseconds(1));
        // Mode, frame rate and exposure are set before the memory is allocated, and the memory is
        // made active last.
        ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
        ASSERT_EQ(vy_SetFrameRate(handle, 1, nullptr), 0); // time enough also on a busy machine
        double exposure = 10;                              // which the scene is made for
        ASSERT_EQ(vy_SetExposureTime(handle, exposure, &exposure), 0);
        memory = Allocate(8);
        ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    }

    // Of a still image and of live ones, those that succeeded.
    int TakeImages(const std::string& failing = {})
    {
        int images = 0;
        for (const auto capture : {vy_FreezeVideo, vy_CaptureVideo}) {
            memory.Fill(0xEE);
            if (!failing.empty())
                sdk.Fail(failing);
            // Registered before the capture starts, so that an image that arrives at once is not
            // missed.
            RegisteredEvent image(handle, VY_EV_IMAGE);
            const int32_t code = capture(handle, VY_WAIT);
            // Live images go on after one that is lost.
            EXPECT_TRUE(code != 0 || image.Take(30'000)) << "no image, but success";
            // Also done after a failed capture, because the camera must be idle in either case
            // before the next one starts.
            vy_StopLiveVideo(handle, VY_WAIT);
            sdk.StopFailing();
            EXPECT_FALSE(zent->IsAcquiring());
            if (code != 0)
                continue;
            ++images;
            // The last pixel of 320 x 240 shows that the image is complete and has replaced the
            // 0xEE filling. The scene has 16 steps to one grey level: 800 would become 50.
            EXPECT_EQ(memory.At(319, 239), zent_sim::Ramp(319, 239).green >> 4u);
            VY_IMAGE_INFO info{};
            EXPECT_EQ(vy_GetImageInfo(handle, memory.id, &info, sizeof info), 0);
            EXPECT_TRUE(info.year > 2020 && info.year < 2200) << info.year;
        }
        return images;
    }

    const platform::TimeLapse noWaiting;
    Memory memory;
};

TEST_F(ZentCaptureFailures, LeaveAWorkingCamera)
{
    // Forgets the calls of the set-up, so that the loop below fails just the functions that taking
    // images needs.
    sdk.ForgetCalls();
    ASSERT_EQ(TakeImages(), 2);
    // Counted after a successful round, so that threads which stay on after normal use belong to
    // the baseline.
    const size_t threads = CountThreads();
    for (const auto& [function, count] : sdk.Calls()) {
        SCOPED_TRACE(function);
        TakeImages(function);
        // The camera must take both kinds of image again without being reopened.
        ASSERT_EQ(TakeImages(), 2);
        // The expectations inside TakeImages do not end the test, so this stops it at the first
        // function that broke something.
        ASSERT_FALSE(HasFailure());
    }
    // Guards against a test that passes because the planted failures were never met.
    EXPECT_GT(sdk.Failures(), 60u);
    // Threads may need a moment to end, hence the repeated look.
    EXPECT_TRUE(Eventually([&] { return CountThreads() <= threads; }));
}

}
