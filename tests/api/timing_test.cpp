// Exposure, frame rate and pixel clock.
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/eventually.h"

#include <atomic>
#include <chrono>
#include <cmath>
#include <functional>
#include <future>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;

// Runs the timing calls of the library against simulated cameras: exposure, frame rate, pixel
// clock and the searches for the best of them. Tests on this fixture start with sensor 550 already
// open, the others plug the sensor whose behaviour they need. Many calls write what was reached
// back into the variable that held the wish, so a test compares that answer with a later query.
// The search tests disturb the camera from a handler or a second thread while the search runs, and
// then compare the settings with those from before.
struct Timing : CameraTest
{
    void SetUp() override { Open(world.Plug({.sensorId = 550})); }

    VY_RANGE_D ExposureRange()
    {
        VY_RANGE_D range{};
        EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_RANGE, &range, sizeof range), 0);
        return range;
    }
};

TEST_F(Timing, ExposureAnswersWhatItReached)
{
    const VY_RANGE_D range = ExposureRange();
    EXPECT_GT(range.max, range.min);
    double ms = 10;
    EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &ms, sizeof ms), 0);
    // The answer may lie up to one step of the range beside the wish, so the tolerance is the
    // increment and not zero.
    EXPECT_NEAR(ms, 10, range.inc);
    double now = 0;
    EXPECT_EQ(vy_SetExposureTime(handle, VY_GET_EXPOSURE, &now), 0);
    // Both calls have to tell the same value, so it is compared exactly: rounding in just one of
    // them would show here.
    EXPECT_EQ(now, ms);
    ms = -0.5;
    EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &ms, sizeof ms), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_GET, nullptr, 4), VY_ERROR_PARAMETER);
    // The size is looked at before the command. The unknown command 25 is not supported with the
    // size of a double, but with 4 bytes it is a wrong parameter.
    EXPECT_EQ(vy_Exposure(handle, 25, &ms, sizeof ms), VY_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(vy_Exposure(handle, 25, &ms, 4), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_SetExposureTime(handle, VY_GET_EXPOSURE, nullptr), -1);
}

TEST_F(Timing, FasterClocksAllowMoreImages)
{
    uint32_t count = 0;
    ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_COUNT, &count, sizeof count), 0);
    std::vector<uint32_t> clocks(count);
    ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_LIST, clocks.data(), count * 4), 0);
    // Sizes are in bytes, 4 for each clock. A list that is one entry too short must be refused as
    // a whole and not filled in part.
    EXPECT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_LIST, clocks.data(), count * 4 - 4), VY_ERROR_PARAMETER);
    ASSERT_GT(count, 1u);
    // Zero lets the first clock pass with whatever rate it has; the second one then has to beat
    // the first. This relies on the slowest clock at the front of the list and the fastest at its
    // back.
    double fastest = 0;
    for (uint32_t mhz : {clocks.front(), clocks.back()}) {
        ASSERT_EQ(vy_SetPixelClock(handle, mhz), 0) << mhz;
        EXPECT_EQ(vy_SetPixelClock(handle, VY_GET_PIXEL_CLOCK), int32_t(mhz));
        double shortest = 0, rate = 0;
        ASSERT_EQ(vy_GetFrameTimeRange(handle, &shortest, nullptr, nullptr), 0);
        // The frame time is in seconds, so its reciprocal is the rate: 0.02 would give 50 images a
        // second.
        EXPECT_GT(1 / shortest, fastest);
        fastest = 1 / shortest;
        EXPECT_EQ(vy_SetFrameRate(handle, fastest, &rate), 0);
        EXPECT_NEAR(rate, fastest, fastest / 100);
    }
    EXPECT_EQ(vy_SetFrameRate(handle, 0, nullptr), VY_ERROR_PARAMETER);
}

TEST_F(Timing, AutomaticExposureFindsTheMiddle)
{
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    // With two memories the camera can fill one while the test reads the other, which stays locked
    // until it is given back.
    const Memory memories[] = {Allocate(8), Allocate(8)};
    for (const Memory& memory : memories)
        ASSERT_EQ(vy_AddToSequence(handle, memory.address, memory.id), 0);
    auto brightness = [&](const char* image) {
        uint64_t sum = 0;
        // The cast matters where char is signed: a pixel of 200 would count as -56 without it. The
        // loop reads one byte a pixel and no gaps between lines, so it fits Mono8 only.
        for (int32_t i = 0; i < width * height; ++i)
            sum += uint8_t(image[i]);
        return double(sum) / (width * height);
    };
    // The regulation has to start from a dark image, or the loop below could end without any
    // regulating.
    ASSERT_EQ(vy_SetExposureTime(handle, 1, nullptr), 0);
    ASSERT_EQ(vy_FreezeVideo(handle, VY_WAIT), 0);
    EXPECT_LT(brightness(memories[0].address), 50);

    camera->FramePeriod(std::chrono::milliseconds(15));
    ASSERT_EQ(vy_SetExposureTime(handle, VY_AUTO_EXPOSURE, nullptr), 0);
    ASSERT_EQ(vy_InitImageQueue(handle, 0), 0);
    ASSERT_EQ(vy_CaptureVideo(handle, VY_DONT_WAIT), 0);
    double reached = 0;
    // With 0 at the start the distance is 128, so at least one image is looked at. After 500
    // images without success the loop gives up, and the comparison behind it fails.
    for (int i = 0; i < 500 && std::abs(reached - 128) > 10; ++i) {
        char* image = nullptr;
        // The code that means "try again" is the first value, so the wait below is entered at
        // least once.
        int32_t code = VY_ERROR_OPEN;
        while (code == VY_ERROR_OPEN) // a busy machine loses some
            code = vy_WaitForNextImage(handle, 5000, &image, nullptr);
        ASSERT_EQ(code, 0);
        reached = brightness(image);
        // Each image is given back before the next wait. With two memories in the sequence, there
        // would soon be none left to fill.
        ASSERT_EQ(vy_UnlockSeqBuf(handle, 0, image), 0);
    }
    EXPECT_NEAR(reached, 128, 10);
    EXPECT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
}

// A link that loses images above a pixel clock.
class WeakLink
{
public:
    WeakLink(sim::Camera& camera, uint32_t highestMhz) : m_camera(camera), m_highestMhz(highestMhz)
    {
        // Runs in the thread that sets the clock, while m_thread renews the fault, so both take
        // the mutex. The handler keeps a pointer to this object, which therefore has to stay where
        // it is until the destructor withdraws it.
        camera.Answer(kPixelClock, [this](std::span<uint8_t> clock) {
            const std::lock_guard lock(m_mutex);
            std::memcpy(&m_mhz, clock.data(), sizeof m_mhz);
            Spoil();
            return 0;
        });
        // Started last, when the members it uses are ready. It sets the fault anew every 5 ms, so
        // that the loss lasts as long as the clock is too high and does not end with the effect of
        // one call.
        m_thread = std::thread([this] {
            while (!m_done) {
                std::this_thread::sleep_for(std::chrono::milliseconds(5));
                const std::lock_guard lock(m_mutex);
                Spoil();
            }
        });
    }
    ~WeakLink()
    {
        // The thread is stopped first, which takes about one pause of 5 ms, because it still uses
        // the mutex and the camera. Then the handler goes, as it points to this object.
        m_done = true;
        m_thread.join();
        m_camera.Answer(kPixelClock, nullptr);
    }

private:
    static constexpr uint32_t kPixelClock = 0x2221E0;

    // The caller must hold the mutex. With a limit of 20, a clock of 21 sets the fault and 20
    // takes it back; m_mhz is 0 until a first clock is written, so nothing is spoilt before that.
    void Spoil()
    {
        constexpr uint8_t kTransferFailed = 214;
        m_camera.FailNext(m_mhz > m_highestMhz ? kTransferFailed : 0);
    }

    sim::Camera& m_camera;
    const uint32_t m_highestMhz;
    std::mutex m_mutex;
    uint32_t m_mhz = 0;
    std::atomic<bool> m_done = false;
    std::thread m_thread;
};

TEST_F(Timing, SearchFindsTheFastestClockWithoutLoss)
{
    PrepareSmallImages();
    camera->FramePeriod(std::chrono::milliseconds(50)); // a busy machine would lose some at full speed
    ASSERT_EQ(vy_SetExposureTime(handle, 5, nullptr), 0);
    uint32_t count = 0;
    ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_COUNT, &count, sizeof count), 0);
    std::vector<uint32_t> clocks(count);
    ASSERT_EQ(vy_PixelClock(handle, VY_PIXEL_CLOCK_LIST, clocks.data(), count * 4), 0);
    // A clock from the middle of the list leaves good ones below and bad ones above. The search
    // must neither stop too early nor keep a clock that loses images: with 9 entries it is the one
    // at index 4.
    const uint32_t best = clocks[count / 2];
    const WeakLink link(*camera, best);
    uint32_t mhz = 0;
    double fps = 0;
    VY_TIMING timing{0, 4000, &mhz, &fps};
    constexpr uint32_t both = VY_OPTIMAL_CAMERA_TIMING_PIXEL_CLOCK | VY_OPTIMAL_CAMERA_TIMING_FRAME_RATE;
    EXPECT_EQ(vy_OptimalCameraTiming(handle, both, &timing, sizeof timing), 0);
    EXPECT_EQ(mhz, best);
    EXPECT_EQ(vy_SetPixelClock(handle, VY_GET_PIXEL_CLOCK), int32_t(best));
    double shortest = 0, exposure = 0;
    EXPECT_EQ(vy_GetFrameTimeRange(handle, &shortest, nullptr, nullptr), 0);
    // The rate that was told must belong to the clock that the search left behind, so it is
    // compared with the frame time that the camera offers now.
    EXPECT_DOUBLE_EQ(fps, 1 / shortest);
    EXPECT_EQ(vy_SetExposureTime(handle, VY_GET_EXPOSURE, &exposure), 0);
    EXPECT_NEAR(exposure, 5, 0.1);
    EXPECT_EQ(vy_CaptureVideo(handle, VY_GET_LIVE), 0);
}

TEST_F(Timing, SearchIsRefusedWithoutAnyChange)
{
    uint32_t mhz = 0;
    // The timing is passed by value, so each search gets a fresh one; only mhz is shared between
    // them.
    const auto search = [&](VY_TIMING timing, uint32_t what) {
        return vy_OptimalCameraTiming(handle, what, &timing, sizeof timing);
    };
    const int32_t before = vy_SetPixelClock(handle, VY_GET_PIXEL_CLOCK);
    // The time may be from 4000 to 20000, and these two lie just outside at either end.
    EXPECT_EQ(search({0, 3999, &mhz, nullptr}, 1), VY_ERROR_PARAMETER);
    EXPECT_EQ(search({0, 20001, &mhz, nullptr}, 1), VY_ERROR_PARAMETER);
    EXPECT_EQ(search({1, 4000, &mhz, nullptr}, 1), VY_ERROR_NOT_SUPPORTED);
    // The same timing gets past these checks with 1. With 2 it is refused, as the pointer for the
    // rate is null, and 0 asks for nothing at all.
    EXPECT_EQ(search({0, 4000, &mhz, nullptr}, 2), VY_ERROR_PARAMETER);
    EXPECT_EQ(search({0, 4000, &mhz, nullptr}, 0), VY_ERROR_PARAMETER);
    EXPECT_NE(search({0, 4000, &mhz, nullptr}, 1), 0) << "there is no memory for images";
    EXPECT_EQ(vy_SetOptimalCameraTiming(handle, 1, 4000, &mhz, nullptr), VY_ERROR_NOT_SUPPORTED);
    ASSERT_EQ(vy_SetExternalTrigger(handle, VY_TRIGGER_SOFTWARE), 0);
    // There is still no memory for images, yet the answer names the trigger: that is checked
    // first.
    EXPECT_EQ(search({0, 4000, &mhz, nullptr}, 1), VY_ERROR_TRIGGER_ON);
    EXPECT_EQ(vy_SetPixelClock(handle, VY_GET_PIXEL_CLOCK), before);
}

TEST_F(CameraTest, OlderTimingSearchGivesTheAreaBack)
{
    Open(world.Plug({.sensorId = 7}));
    ASSERT_EQ(vy_SetImageAOI(handle, 64 | VY_AOI_ABSOLUTE, 32, 320, 240), 0);
    EXPECT_NE(vy_SetOptimalCameraTiming(handle, 0, 4000, nullptr, nullptr), 0)
        << "there is no memory for images";
    VY_RECT area{};
    EXPECT_EQ(vy_AOI(handle, VY_AOI_GET, &area, sizeof area), 0);
    // The area is read back without the flag that went in with its x, so 64 is expected and not 64
    // with VY_AOI_ABSOLUTE. The flag itself is asked for separately below.
    EXPECT_EQ(std::tuple(area.x, area.y, area.width, area.height), std::tuple(64, 32, 320, 240));
    EXPECT_NE(vy_SetImagePos(handle, VY_GET_X_ABSOLUTE, 0), 0);

    ASSERT_EQ(vy_SetSubSampling(handle, VY_BINNING_X2 | VY_BINNING_Y2), 0);
    EXPECT_EQ(vy_SetOptimalCameraTiming(handle, 0, 4000, nullptr, nullptr), 30);
}

TEST_F(CameraTest, TimingSearchThatLosesItsCameraGivesTheSettingsBack)
{
    constexpr int kLongMs = 30000;
    Open(world.Plug({.sensorId = 7}));
    PrepareSmallImages();
    char* whole = nullptr;
    int32_t id = 0;
    // Made active in place of the small memory, so that images of the whole 1600 x 1200 fit as
    // well while a search runs.
    ASSERT_EQ(vy_AllocImageMem(handle, 1600, 1200, 8, &whole, &id), 0);
    ASSERT_EQ(vy_SetImageMem(handle, whole, id), 0);
    ASSERT_EQ(vy_SetPixelClock(handle, 20), 0);
    ASSERT_EQ(vy_SetFrameRate(handle, 5, nullptr), 0);
    // Everything a search may change, in one tuple. The rate is compared exactly, so a search has
    // to bring back the very same value and not one close to it.
    const auto settings = [&] {
        const auto area = Ask<VY_RECT>(vy_AOI, VY_AOI_GET);
        double rate = 0;
        EXPECT_EQ(vy_SetFrameRate(handle, VY_GET_FRAME_RATE, &rate), 0);
        return std::tuple(area.width, area.height, vy_SetPixelClock(handle, VY_GET_PIXEL_CLOCK), rate,
                          vy_CaptureVideo(handle, VY_GET_LIVE));
    };
    const auto before = settings();
    uint32_t mhz = 0;
    const std::function<int32_t()> searches[]{
        [&] { return vy_SetOptimalCameraTiming(handle, 0, 20000, nullptr, nullptr); },
        [&] {
            VY_TIMING timing{0, 20000, &mhz, nullptr};
            return vy_OptimalCameraTiming(handle, VY_OPTIMAL_CAMERA_TIMING_PIXEL_CLOCK, &timing,
                                          sizeof timing);
        }};
    for (const auto& search : searches) {
        RegisteredEvent removed(handle, VY_EV_REMOVED), again(handle, VY_EV_CONNECTED_AGAIN),
            images(handle, VY_EV_IMAGE);
        auto result = std::async(std::launch::async, search);
        // An image means that the search is capturing by now, so the cable is pulled in the middle
        // of its work and not before it.
        EXPECT_NE(images.Take(kLongMs), 0u);
        camera->Unplug();
        EXPECT_NE(result.get(), 0); // it depends on what was just being done
        ASSERT_EQ(removed.Take(kLongMs), 1u);
        camera->Replug();
        ASSERT_EQ(again.Take(kLongMs), 1u);
        EXPECT_EQ(settings(), before);

        // Out of reach for a moment, as a network camera may be, from when the search stops its images.
        camera->FailInARow(~0u);
        std::promise<void> isOut;
        result = std::async(std::launch::async, search);
        EXPECT_NE(images.Take(kLongMs), 0u);
        // The first request for the capture state after an image ends the contact: this handler
        // withdraws itself, fails the request, and FailRequest(1) makes all the following ones
        // fail too, as FailInARow was given the highest number.
        camera->Answer(request::CaptureState, [&](auto) {
            camera->Answer(request::CaptureState, nullptr);
            camera->FailRequest(1);
            isOut.set_value();
            return kStatusIoError;
        });
        isOut.get_future().wait();
        // Keeps the camera silent while the search tries to put its settings back, so the first
        // attempts at that fail as well.
        std::this_thread::sleep_for(300ms);
        camera->FailRequest(0);
        camera->FailInARow(1);
        EXPECT_NE(result.get(), 0);
        EXPECT_EQ(settings(), before);
    }
}

TEST_F(CameraTest, OlderTimingSearchLetsOtherThreadsUseTheCamera)
{
    Open(world.Plug({.sensorId = 7}));
    ASSERT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    const Memory memory = Allocate(8);
    ASSERT_EQ(vy_SetImageMem(handle, memory.address, memory.id), 0);
    EXPECT_EQ(vy_SetOptimalCameraTiming(handle, 0, 3999, nullptr, nullptr), VY_ERROR_PARAMETER);
    // Starts at -1, so the 0 below must come from the call. A refused argument does not become the
    // last error of the camera.
    int32_t lastError = -1;
    vy_GetError(handle, &lastError, nullptr);
    EXPECT_EQ(lastError, 0);

    auto search =
        std::async(std::launch::async, vy_SetOptimalCameraTiming, handle, 0, 20000, nullptr, nullptr);
    // Waits until the search is capturing. That this query gets through shows that the search does
    // not keep other threads out for its whole time.
    EXPECT_TRUE(Eventually([&] { return vy_CaptureVideo(handle, VY_GET_LIVE) == 1; })) << "its own images";
    EXPECT_EQ(vy_ExitCamera(std::exchange(handle, 0)), 0);
    EXPECT_NE(search.get(), 0);
}

TEST_F(CameraTest, ExposureThatIsNoNumberNeverReachesTheSensor)
{
    Open(world.Plug({.sensorId = 7}));
    camera->ForgetRequests();
    // Each comparison with a NaN is false, so a plain test for "below the least or above the most"
    // would let it pass.
    double none = std::nan("");
    EXPECT_EQ(vy_SetExposureTime(handle, none, nullptr), VY_ERROR_PARAMETER);
    EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &none, sizeof none), VY_ERROR_PARAMETER);
    EXPECT_TRUE(camera->Requests().empty());
}

TEST_F(CameraTest, ModuleThatRegulatesItselfTellsItsOwnExposure)
{
    constexpr uint16_t kOv5640 = 119;
    Open(world.Plug({.sensorId = kOv5640}));
    // Two values that differ and that a sensor would hardly reach, so equality at the end shows
    // that both calls wrote the real exposure.
    double reached = 12345, now = 0;
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_SET, &reached, sizeof reached), 0);
    ASSERT_EQ(vy_Exposure(handle, VY_EXPOSURE_GET, &now, sizeof now), 0);
    EXPECT_EQ(reached, now);
}

}
