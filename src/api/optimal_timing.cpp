// Searches the fastest pixel clock at which no image gets lost between the camera and this computer.
#include "api/command.h"
#include "api/frame.h"
#include "api/image_area.h"
#include "base/board_types.h"
#include "base/errors.h"
#include "base/sensor_family.h"
#include "device/automatic/auto_contrast.h"
#include "device/capture/engine.h"
#include "device/device.h"
#include "device/sensor/sensor_base.h"
#include "devicedriver/network_requests.h"
#include "platform/system.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

namespace {

// Finds the fastest pixel clock without lost images by running live video at one clock after
// another and watching the counters. TimingSearch notes the settings in Borrowed, lowers the clock
// in FindClockForNetwork and FindClockWithoutLoss, and gives the settings back in its destructor,
// also after an exception. One exported function searches with the present image area, the other
// with the whole sensor and without holding the lock throughout. Automatic exposure and trigger
// must be off before a search starts.
struct Timing
{
    uint32_t mhz = 0;
    double fps = 0; // the highest at this clock
};

struct SearchSteps
{
    bool withTestImage; // the sensor's own picture, which fills the bus evenly
    bool forNetwork;    // first the clock at which images don't pile up in the camera
};

// What a search changes.
struct Borrowed
{
    void GiveBack() const; // throws kCameraRemoved, or kIoFailed when the camera has missed something

    uint32_t camera = 0;
    bool withTestImage = false;
    // Empty unless UseWholeSensor has changed the area, and then nothing is given back.
    std::optional<VY_RECT> area = {};
    // Run replaces it with the clock it found, which is how the result outlasts the search.
    uint32_t clock = 0; // MHz
    double frameRate = 0, exposure = 0;
    uint32_t wasLive = 0;
};

// Takes live images at one clock after the other. In the end area, exposure, frame rate and live images are
// as before, and so is the clock unless one was found. It locks the camera for each step, and not in between.
class TimingSearch
{
public:
    TimingSearch(uint32_t camera, uint32_t testMs, SearchSteps steps);
    ~TimingSearch();

    void UseWholeSensor();
    Timing Run();

private:
    LockedCamera Device() const { return LockedCamera(m_camera); }
    void RunAt(size_t clock);
    std::optional<size_t> FindClockForNetwork();
    size_t FindClockWithoutLoss(size_t highest);
    bool LosesImages(uint32_t ms, uint32_t allowed);
    bool IsCongested(uint32_t ms);
    void Pause();
    uint32_t LostImages();
    uint32_t ReceivedImages();
    uint32_t NetworkLoad();
    double HighestFrameRate();

    const uint32_t m_camera;
    const uint32_t m_testMs;
    std::vector<uint32_t> m_clocks; // MHz, ascending
    const SearchSteps m_steps;
    Borrowed m_before;
};

void Borrowed::GiveBack() const
{
    // Takes the lock for itself and releases it again, so the calls in between don't run under one
    // long lock.
    const auto checkThatItHears = [this](auto recover) {
        const LockedCamera device(camera);
        Check(device->CheckPresence());
        Require(recover(*device), kIoFailed);
    };
    // Live images stop first, and start again only once everything else is set.
    vy_StopLiveVideo(camera, VY_STOP_NOW);
    checkThatItHears([](CDevice& device) { return device.Recover() == kSuccess; });
    if (withTestImage)
        vy_SetSensorTestImage(camera, 0, 0);
    if (area)
        Guarded([this] { SetImageArea(*LockedCamera(camera), *area); });
    vy_SetPixelClock(camera, clock);
    vy_SetFrameRate(camera, frameRate, nullptr); // now that area and clock allow it
    vy_SetExposureTime(camera, exposure, nullptr);
    if (wasLive)
        vy_CaptureVideo(camera, VY_DONT_WAIT);
    // The results of the calls above are not looked at. This flag tells whether the camera has
    // missed one of them.
    checkThatItHears([](CDevice& device) { return !device.missedSettings; });
}

TimingSearch::TimingSearch(uint32_t camera, uint32_t testMs, SearchSteps steps)
    : m_camera(camera), m_testMs(testMs), m_steps(steps)
{
    // The constructor only reads. If it throws, no destructor runs, and nothing needs to be given
    // back.
    const LockedCamera device = Device();
    m_before = {.camera = camera,
                .withTestImage = steps.withTestImage,
                .frameRate = device->sensor.GetFrameRate(),
                .exposure = device->sensor.GetCurrentExposure()};
    uint32_t count = 0;
    const bool hasCount = vy_PixelClock(camera, VY_PIXEL_CLOCK_COUNT, &count, sizeof count) == 0;
    m_clocks.resize(count);
    Require(hasCount && vy_PixelClock(camera, VY_PIXEL_CLOCK_LIST, m_clocks.data(), count * 4) == 0,
            kFailure);
    Check(device->sensor.GetDeviceClockFrequency(&m_before.clock));
    device->link.IsLiveEndless(&m_before.wasLive);
}

// A camera that is away, or goes now, gets its settings when it is back; one that doesn't answer, when it
// does.
TimingSearch::~TimingSearch()
{
    constexpr int kMostAttempts = 100;
    constexpr uint32_t kBetweenAttemptsMs = 100;
    Guarded([this] {
        const LockedCamera device = Device();
        // Set before the first attempt, so a camera that vanishes during it is covered. It holds
        // its own copy of the settings, because this object is gone by the time it may run.
        device->atReturn = [&camera = *device, before = m_before] {
            camera.liveAtRemoval = false; // those were images of the search
            before.GiveBack();
        };
    });
    const auto giveBack = [this] { return Guarded([this] { m_before.GiveBack(); }); };
    int code = giveBack();
    // Only kIoFailed is worth repeating. At most 100 attempts with 99 pauses of 100 ms make about
    // 10 seconds of waiting.
    for (int attempts = 1; code == kIoFailed && attempts < kMostAttempts; ++attempts) {
        platform::SleepMs(kBetweenAttemptsMs);
        code = giveBack();
    }
    // After any failure the handler stays, and the settings are given back later.
    if (code == kSuccess)
        Guarded([this] { Device()->atReturn = nullptr; });
}

void TimingSearch::UseWholeSensor()
{
    const LockedCamera device = Device();
    // Noted before the area changes, so that the destructor restores it even if the next call
    // fails.
    m_before.area = GetAreaToRestore(*device);
    const SensorInfoRecord sensor = SensorInfo(*device);
    Check(SetImageArea(*device, {0, 0, int32_t(sensor.width), int32_t(sensor.height)}));
}

Timing TimingSearch::Run()
{
    if (m_steps.withTestImage)
        Require(vy_SetSensorTestImage(m_camera, VY_TEST_IMAGE_WHITE, 0) == 0, kNotSupported);
    size_t found = m_clocks.size() - 1;
    if (m_steps.forNetwork) {
        const std::optional<size_t> uncongested = FindClockForNetwork();
        Require(uncongested.has_value(), kFailure);
        found = *uncongested;
    }
    found = FindClockWithoutLoss(found);
    // From here on the destructor sets the found clock instead of the earlier one. If the search
    // throws before this, the earlier clock returns.
    m_before.clock = m_clocks[found];
    return {m_before.clock, HighestFrameRate()};
}

void TimingSearch::RunAt(size_t clock)
{
    vy_StopLiveVideo(m_camera, VY_STOP_NOW);
    Require(vy_SetPixelClock(m_camera, m_clocks[clock]) == 0, kFailure);
    // Comes after the clock, because the range of frame times is read at the clock in force. The
    // highest rate puts the greatest load on the connection.
    vy_SetFrameRate(m_camera, HighestFrameRate(), nullptr);
    if (m_steps.withTestImage && Device()->sensor.IsCcdSensor()) // a new clock ends it there
        vy_SetSensorTestImage(m_camera, VY_TEST_IMAGE_WHITE, 0);
    Check(Device()->capture.CaptureVideo(VY_DONT_WAIT, true));
}

// Bisection. None: even the slowest clock is too fast.
std::optional<size_t> TimingSearch::FindClockForNetwork()
{
    const uint32_t ms = std::max(m_testMs, 6000u);
    // The clocks from tooFast on are known to congest. It starts one past the end, as nothing is
    // known yet, and the fastest is tried first.
    size_t tooFast = m_clocks.size(), next = m_clocks.size() - 1;
    std::optional<size_t> best;
    while (true) {
        RunAt(next);
        if (IsCongested(ms))
            tooFast = next;
        else
            best = next;
        const size_t slowest = best ? *best + 1 : 0;
        if (slowest >= tooFast)
            return best;
        // Example with 8 clocks of which 0 to 4 are fine: 7 fails, 3 passes, 5 fails, 4 passes,
        // and 4 is returned.
        next = (slowest + tooFast) / 2;
    }
}

// In great steps down to a clock that seems right, then thoroughly from somewhat above it. The slowest is
// taken as it is.
size_t TimingSearch::FindClockWithoutLoss(size_t highest)
{
    constexpr size_t kStep = 5;
    constexpr uint32_t kQuickMs = 3000;
    size_t clock = highest;
    // RunAt comes before each test, so the clock that ends the loop is already running. At index 0
    // the test is skipped.
    for (RunAt(clock); clock > 0 && LosesImages(kQuickMs, 1); RunAt(clock))
        clock -= std::min(clock, kStep);
    // Example: from 20, with losses at 20 and 15 but not at 10, the thorough part starts at 14, as
    // 15 is known to be too fast. The limit keeps it from passing the clock where the search
    // began.
    clock = std::min(clock + kStep - 1, highest);
    for (RunAt(clock); clock > 0 && LosesImages(m_testMs, 0); RunAt(clock))
        --clock;
    return clock;
}

// Somebody else may need the camera, because it was unplugged.
void TimingSearch::Pause()
{
    constexpr uint32_t kMs = 10;
    // Throws, which ends the search and lets the destructor give the settings back. No lock is
    // held during the sleep, so others get their turn.
    Require(!GetLibrary().IsCurrentHandleBusy() && !Device()->removed, kTimeout);
    platform::SleepMs(kMs);
}

bool TimingSearch::LosesImages(uint32_t ms, uint32_t allowed)
{
    const uint32_t lost = LostImages(), received = ReceivedImages();
    const uint64_t end = platform::TickMs() + ms;
    while (platform::TickMs() < end) {
        Pause();
        // The difference counts only losses since the start of this test.
        if (LostImages() - lost > allowed)
            return true;
    }
    // A clock at which no image arrives counts as a loss, or a stalled camera would look perfect.
    return ReceivedImages() == received;
}

// Network cameras keep the images that the network can't take yet.
bool TimingSearch::IsCongested(uint32_t ms)
{
    constexpr uint32_t kAllowed = 1, kHighLoad = 1, kManyBuffers = 10;
    constexpr double kFilled = 0.25;
    const uint64_t start = platform::TickMs();
    const auto elapsed = [start] { return platform::TickMs() - start; };
    uint32_t failures = 0, received = ReceivedImages(), images = 0;
    uint64_t loadSum = 0, loads = 0, lastLoad = 0;
    VY_IMAGE_INFO info{};

    while (elapsed() < ms && failures <= kAllowed) {
        Pause();
        if (const uint32_t now = ReceivedImages(); now != received) {
            received = now;
            ++images;
            char* memory = nullptr;
            int32_t id = 0;
            if (vy_GetActiveImageMem(m_camera, &memory, &id) == 0)
                vy_GetImageInfo(m_camera, id, &info, sizeof info);
            const bool isFull = info.buffers > 0 && info.buffers_used >= info.buffers;
            // With 10 buffers or more, over a quarter in use counts as a failure, for instance 11
            // of 40. With fewer, only a full memory does.
            failures +=
                isFull || (info.buffers >= kManyBuffers && info.buffers_used > info.buffers * kFilled);
        }
        if (elapsed() - lastLoad < 1000)
            continue;
        lastLoad = elapsed();
        // 0 also comes back when the information can't be read, so it is kept out of the average.
        if (const uint32_t load = NetworkLoad()) {
            ++loads;
            loadSum += load;
            failures += load > 2 * kHighLoad;
        }
        // With 10 buffers the limit is floor(1.25 + 0.5) = 1. A camera this empty ends the test
        // after three quarters of the time, which is 4500 of 6000 ms.
        const bool isIdle =
            info.buffers >= kManyBuffers && info.buffers_used <= std::floor(info.buffers * kFilled / 2 + 0.5);
        if (isIdle && elapsed() >= ms * 3 / 4)
            break;
    }
    // Rounded to the nearest whole number: loads of 2, 2 and 1 give (5 + 1) / 3 = 2.
    const uint64_t averageLoad = loads ? (loadSum + loads / 2) / loads : 0;
    // A high average adds one failure, so alone it is tolerated, but not together with another. No
    // images at all count as congestion.
    return failures + (averageLoad > kHighLoad) > kAllowed || images == 0;
}

uint32_t TimingSearch::LostImages()
{
    VY_CAPTURE_STATUS status{};
    Device()->link.GetCaptureStatus(&status, sizeof status);
    return status.total;
}

uint32_t TimingSearch::ReceivedImages()
{
    ActiveImageState state;
    Device()->capture.GetActiveImageState(state);
    return state.received;
}

uint32_t TimingSearch::NetworkLoad()
{
    DeviceInformationRecord record{};
    VY_DEVICE_INFO info{};
    // The record is copied into the public structure byte by byte, so their sizes must agree.
    static_assert(sizeof record == sizeof info);
    if (devicedriver::ReadDeviceInformation(Device()->GetDeviceId(), &record) == kStatusSuccess)
        std::memcpy(&info, &record, sizeof info);
    return info.load;
}

double TimingSearch::HighestFrameRate()
{
    double shortest = 0, longest = 0, step = 0;
    Check(Device()->sensor.GetFrameTimeRange(&shortest, &longest, &step));
    // A shortest frame time of 0.02 s gives 50 images per second. Without a usable time the rate
    // from before the search is taken.
    return shortest > 0 ? 1 / shortest : m_before.frameRate;
}

bool HasNoChoice(CDevice& device)
{
    return TraitsOf(device.GetSensorId()).choosesClock;
}

void CheckReady(CDevice& device, uint32_t testMs)
{
    constexpr uint32_t kShortest = 4000, kLongest = 20000;
    // Both limits are allowed.
    Require(testMs >= kShortest && testMs <= kLongest);
    Awake(device);
    Require(!device.autoContrast.IsEnabled(CAutoContrastCtrl::Exposure), kNotWithAutoExposure);
    uint32_t trigger = 0;
    device.capture.GetExternalTrigger(&trigger);
    Require(trigger == VY_TRIGGER_OFF, kNotWithTrigger);
}

bool IsReduced(CDevice& device)
{
    return device.sensor.GetBinningMode() || device.sensor.GetSubsamplingMode();
}

bool CanSearchWithWholeSensor(CDevice& device)
{
    return !HasNoChoice(device) && device.sensor.IsNotBlockCamera() && !device.link.board.IsZent() &&
           !device.link.board.Is(board::kUsb3KA) &&
           !IsFeatureOn(device, VY_FEATURE_MEMORY_SWITCH, VY_DEVICE_FEATURE_GET_MEMORY_SWITCH);
}

}

int32_t vy_OptimalCameraTiming(uint32_t camera, uint32_t command, void* parameter, uint32_t size)
{
    return Call("vy_OptimalCameraTiming", camera, [&](CDevice& device) -> Answer {
        constexpr uint32_t kBoth = VY_OPTIMAL_CAMERA_TIMING_PIXEL_CLOCK | VY_OPTIMAL_CAMERA_TIMING_FRAME_RATE;
        const auto wanted = CommandBuffer{parameter, size}.In<VY_TIMING>();
        const bool wantsClock = command & VY_OPTIMAL_CAMERA_TIMING_PIXEL_CLOCK;
        const bool wantsRate = command & VY_OPTIMAL_CAMERA_TIMING_FRAME_RATE;
        // At least one result must be asked for, and each one asked for needs a place to be
        // written to.
        Require((command & kBoth) && (!wantsClock || wanted.mhz) && (!wantsRate || wanted.fps));
        Require(wanted.reserved == 0 && !HasNoChoice(device), kNotSupported);
        CheckReady(device, wanted.ms);
        Require(!IsReduced(device), kInvalidImageSize);

        const Board& board = device.link.board;
        const SearchSteps steps{.withTestImage = board.IsUsb2(),
                                .forNetwork = !board.IsUsb2() && !board.IsUsb3()};
        // The search is a temporary, so its destructor has given the settings back before the
        // results are written.
        const Timing found = TimingSearch(camera, wanted.ms, steps).Run();
        if (wantsClock)
            *wanted.mhz = found.mhz;
        if (wantsRate)
            *wanted.fps = found.fps;
        return kSuccess;
    });
}

// Without the usual frame: other threads may use the camera meanwhile.
int32_t vy_SetOptimalCameraTiming(uint32_t camera, uint32_t mode, uint32_t ms, uint32_t* mhz, double* fps)
{
    return WithoutFrame([&]() -> int32_t {
        constexpr int32_t kRefusedWithBinning = 30; // a code of this function alone
        SearchSteps steps{};
        {
            // This lock ends with the block, before the search begins. The search then locks step
            // by step.
            const LockedCamera device(camera);
            Require(mode == 0 && CanSearchWithWholeSensor(*device), kNotSupported);
            CheckReady(*device, ms);
            if (IsReduced(*device))
                return kRefusedWithBinning;
            steps.withTestImage = !device->link.board.IsGigE();
        }

        TimingSearch search(camera, ms, steps);
        // Must precede Run, so that the clock is tested with the full amount of data.
        search.UseWholeSensor();
        const Timing found = search.Run();
        Store(mhz, found.mhz);
        Store(fps, found.fps);
        return kSuccess;
    });
}
