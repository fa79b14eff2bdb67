// Threads that meet: in the application's function for images, while cameras come, go and are closed, and at
// the end of the process.
#include "devicedriver/requests.h"
#include "oslib/nt_status.h"
#include "tests/api/camera_fixture.h"
#include "tests/api/registered_event.h"
#include "tests/capture_started.h"
#include "tests/eventually.h"
#include "tests/settings_folder.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <future>
#include <iostream>
#include <mutex>
#include <pthread.h>
#include <set>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

using namespace std::chrono_literals;

// Waits return as soon as their event comes, so the length costs time only on failure. One failed
// wait still ends before the alarm that Begin() sets.
constexpr int kLongMs = 30000;

uint32_t OpenCamera(sim::Camera& camera)
{
    // The call reads the device's number from this variable and leaves the camera's handle in it.
    uint32_t handle = VY_BY_DEVICE | camera.DeviceId();
    EXPECT_EQ(vy_InitCamera(&handle, 0), 0);
    return handle;
}

uint32_t OpenLive(sim::Camera& camera)
{
    const uint32_t handle = OpenCamera(camera);
    char* memory = nullptr;
    int32_t id = 0;
    // The mode and the area come before the memory, which has to match them: 320 x 120 pixels of 8
    // bits are 38400 bytes.
    EXPECT_EQ(vy_SetColorMode(handle, VY_CM_MONO8), 0);
    EXPECT_EQ(vy_SetImageAOI(handle, 0, 0, 320, 120), 0);
    EXPECT_EQ(vy_AllocImageMem(handle, 320, 120, 8, &memory, &id), 0);
    EXPECT_EQ(vy_SetImageMem(handle, memory, id), 0);
    EXPECT_EQ(vy_CaptureVideo(handle, VY_WAIT), 0);
    return handle;
}

std::future<int32_t> WaitForTrigger(uint32_t camera)
{
    // The trigger is set first, so that the call in the other thread waits for a signal from
    // outside. The future's destructor waits for that thread too, so a caller has to trigger the
    // camera or close it before it leaves.
    EXPECT_EQ(vy_SetExternalTrigger(camera, VY_TRIGGER_RISING), 0);
    return std::async(std::launch::async, vy_FreezeVideo, camera, VY_WAIT);
}

// A function of the application, for the images of one camera.
class Callback
{
public:
    // The library gets the address of this object as the context, so the object must stay where it
    // is until Remove() or the end of the camera. The destructor doesn't unregister it.
    Callback(uint32_t camera, std::function<void()> work) : m_camera(camera), m_work(std::move(work))
    {
        EXPECT_EQ(vy_Callback(camera, VY_CALLBACK_ADD, &m_record, sizeof m_record), 0);
    }
    // The id starts as 0 in the record and is filled in by the registration. Remove() returns only
    // after a call in progress has returned, as
    // RemovedCallbackHasReturnedAndMayUseTheCameraUntilThen checks.
    int32_t Remove() { return vy_Callback(m_camera, VY_CALLBACK_REMOVE, &m_record.id, sizeof m_record.id); }

private:
    static uint32_t Run(void* self, const void*, void*)
    {
        static_cast<Callback*>(self)->m_work();
        return 0;
    }

    const uint32_t m_camera;
    const std::function<void()> m_work;
    VY_CALLBACK m_record{1, Run, this, 0};
};

// Another one, which hears of each step of a search for the focus.
void HearOfFocus(uint32_t camera, const std::function<void()>& work)
{
    uint32_t middle = 1;
    // The context is the address of the caller's function, not a copy, so that function must live
    // as long as the search can call it. The const that is cast away here is put back before the
    // call.
    VY_SHARPNESS_CALLBACK record{
        [](uint32_t, int32_t, void* context) { (*static_cast<const std::function<void()>*>(context))(); },
        const_cast<std::function<void()>*>(&work)};
    EXPECT_EQ(vy_Focus(camera, VY_FOCUS_SET_AREA_PRESET, &middle, sizeof middle), 0);
    EXPECT_EQ(vy_Focus(camera, VY_FOCUS_SET_CALLBACK, &record, sizeof record), 0);
    EXPECT_EQ(vy_Focus(camera, VY_FOCUS_ONCE, nullptr, 0), 0);
}

const sim::CameraOptions kWithLens{.sensorId = 7,
                                   .capabilities = sim::capability::Usual | sim::capability::LiquidLens};

// Each of these would hang if it failed, so it has a process of its own, which the alarm ends.
class OwnProcess : public testing::Test
{
protected:
    // In this style the child starts the test program anew and runs the test up to its
    // EXPECT_EXIT, instead of going on from a fork in which the parent's other threads are
    // missing.
    OwnProcess() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

void Begin()
{
    // SIGALRM kills the process, which then hasn't exited with code 0, so a hang becomes a failed
    // EXPECT_EXIT. The 100 seconds are for the whole process, not for each step.
    alarm(100);
}

// Tells its failures on the stream that the other process shows.
[[noreturn]] void End()
{
    // Failed expectations are recorded in this process only and the parent never sees them. The
    // text on stderr and the exit code carry them over. _Exit skips destructors of static objects
    // and functions of atexit, so they can't change the result.
    const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int i = 0; i < result.total_part_count(); ++i)
        std::cerr << result.GetTestPartResult(i);
    std::_Exit(result.Failed() ? 1 : 0);
}

// Builds a ring of waits: a setting of camera A waits for A's capture thread, whose callback asks
// camera B, where a setting waits for B's capture thread, whose callback asks A. The library has
// to break the ring, and VY_ERROR_BUSY is an accepted way to do so.
void AskEachOthersCamera()
{
    Begin();
    sim::World world;
    uint32_t handles[2];
    for (uint32_t& handle : handles)
        handle = OpenLive(world.Plug({.sensorId = 7}));
    std::atomic<int> inside = 0;
    std::atomic<bool> areChanging = false;
    const auto ask = [&](uint32_t camera) {
        ++inside;
        // Holds both callbacks inside until the settings begin, which is why the count can be
        // compared with exactly 2 below. Later images pass at once, as the flag stays set.
        Eventually([&] { return areChanging.load(); });
        std::this_thread::sleep_for(100ms); // each camera's setting waits for its capture thread by then
        double exposure = 0;
        const int32_t code = vy_Exposure(camera, VY_EXPOSURE_GET, &exposure, sizeof exposure);
        EXPECT_TRUE(code == 0 || code == VY_ERROR_BUSY) << code;
    };
    Callback first(handles[0], [&] { ask(handles[1]); }), second(handles[1], [&] { ask(handles[0]); });
    EXPECT_TRUE(Eventually([&] { return inside == 2; }));
    const auto change = [&](uint32_t camera) {
        areChanging = true;
        EXPECT_EQ(vy_SetImageAOI(camera, 0, 0, 320, 100), 0);
    };
    // One setting runs in a thread of its own and the other here, so that both are under way
    // together.
    std::thread other(change, handles[0]);
    change(handles[1]);
    other.join();
    EXPECT_EQ(first.Remove(), 0);
    EXPECT_EQ(second.Remove(), 0);
    for (uint32_t handle : handles)
        EXPECT_EQ(vy_ExitCamera(handle), 0);
    End();
}

TEST_F(OwnProcess, CallbacksAskEachOthersCamera)
{
    EXPECT_EXIT(AskEachOthersCamera(), testing::ExitedWithCode(0), "");
}

// The callback waits for a mutex that this thread holds while it changes settings. A setting that
// needs the capture thread to finish would wait for ever, so it has to fail, and the camera has to
// go on as it was.
void ShareAMutexWithTheCallback(uint16_t sensorId)
{
    Begin();
    sim::World world;
    const uint32_t camera = OpenLive(world.Plug({.sensorId = sensorId}));
    std::mutex mutex;
    std::atomic<int> waiting = 0;
    Callback callback(camera, [&] {
        // Counted before the lock and uncounted after it, so a value above 0 while this thread
        // holds the mutex means that a callback is stuck there.
        ++waiting;
        const std::lock_guard lock(mutex);
        --waiting;
    });
    {
        const std::lock_guard lock(mutex);
        EXPECT_TRUE(Eventually([&] { return waiting > 0; }));
        // The exposure can change without the capture thread. The position and the area can't, and
        // their failure must not end the live video.
        double exposure = 2;
        EXPECT_EQ(vy_Exposure(camera, VY_EXPOSURE_SET, &exposure, sizeof exposure), 0);
        EXPECT_NE(vy_SetImagePos(camera, 64, 64), 0);
        EXPECT_NE(vy_SetImageAOI(camera, 0, 0, 320, 100), 0) << "the raw image is still in use";
        EXPECT_EQ(vy_CaptureVideo(camera, VY_GET_LIVE), 1);
    }
    // Registered after the mutex is free, so the images it counts came after the failed settings.
    RegisteredEvent images(camera, VY_EV_IMAGE);
    EXPECT_NE(images.Take(kLongMs), 0u) << "live images go on by themselves";
    {
        // This time the video is stopped between the failed setting and the callback's return. The
        // library must not start it again when the thread is free.
        const std::lock_guard lock(mutex);
        EXPECT_TRUE(Eventually([&] { return waiting > 0; }));
        EXPECT_NE(vy_SetImagePos(camera, 16, 16), 0);
        EXPECT_EQ(vy_StopLiveVideo(camera, VY_DONT_WAIT), 0);
        EXPECT_EQ(vy_CaptureVideo(camera, VY_GET_LIVE), 0);
    }
    // Images that were still on their way are taken off the count first. The wait ends with the
    // first 200 ms in which none came.
    EXPECT_TRUE(Eventually([&] { return images.Take(200) == 0; })) << "unless they were stopped";
    // The same area that was refused above is accepted now that no callback holds the thread.
    EXPECT_EQ(vy_SetImageAOI(camera, 0, 0, 320, 100), 0);
    EXPECT_EQ(vy_FreezeVideo(camera, VY_WAIT), 0);
    EXPECT_EQ(vy_ExitCamera(camera), 0);
    End();
}

struct SharedMutex : OwnProcess, testing::WithParamInterface<uint16_t>
{
};

TEST_P(SharedMutex, SettingGivesUpWhenTheCallbackWaitsForItsThread)
{
    EXPECT_EXIT(ShareAMutexWithTheCallback(GetParam()), testing::ExitedWithCode(0), "");
}

constexpr uint16_t kMt9d001 = 7, kImx249 = 551; // the latter takes a new area in standby only
INSTANTIATE_TEST_SUITE_P(Sensors, SharedMutex, testing::Values(kMt9d001, kImx249));

// The same conflict as in ShareAMutexWithTheCallback(), but the thread is held by the function
// that hears of the sharpness, which is registered in another way.
void ShareAMutexWithTheSharpness()
{
    Begin();
    sim::World world;
    const uint32_t camera = OpenLive(world.Plug(kWithLens));
    std::mutex mutex;
    std::atomic<int> calls = 0;
    // Declared outside the block because HearOfFocus() hands on its address and calls may come
    // until the function is replaced below.
    const std::function<void()> hear = [&] {
        ++calls;
        const std::lock_guard lock(mutex);
    };
    {
        const std::lock_guard lock(mutex);
        HearOfFocus(camera, hear);
        EXPECT_TRUE(Eventually([&] { return calls > 0; }));
        EXPECT_NE(vy_SetImageAOI(camera, 0, 0, 320, 100), 0);
    }
    VY_SHARPNESS_CALLBACK none{};
    EXPECT_EQ(vy_Focus(camera, VY_FOCUS_SET_CALLBACK, &none, sizeof none), 0);
    // Tried repeatedly, since the function may still be returning after the mutex became free.
    EXPECT_TRUE(Eventually([&] { return vy_SetImageAOI(camera, 0, 0, 320, 100) == 0; }));
    EXPECT_EQ(vy_ExitCamera(camera), 0);
    End();
}

TEST_F(OwnProcess, SettingGivesUpWhenTheSharpnessWaitsForItsThread)
{
    EXPECT_EXIT(ShareAMutexWithTheSharpness(), testing::ExitedWithCode(0), "");
}

// The function of a camera that is being closed, or has been unplugged, waits for what other cameras do.
void UseOthersWhileOneIsBusy(bool isUnplugged)
{
    Begin();
    sim::World world;
    sim::Camera &busy = world.Plug({.sensorId = 7}), &other = world.Plug({.sensorId = 7});
    const uint32_t camera = OpenLive(busy), replugged = OpenCamera(other);
    std::atomic<bool> isInside = false, mayReturn = false;
    // Keeps the camera's thread busy from the first image until mayReturn is set, so all that
    // happens in between meets a callback that doesn't return.
    Callback callback(camera, [&] {
        isInside = true;
        while (!mayReturn)
            std::this_thread::sleep_for(1ms);
    });
    EXPECT_TRUE(Eventually([&] { return isInside.load(); }));
    // vy_ExitCamera has to wait for the callback, so it runs in another thread. When the camera is
    // unplugged instead, this future stays empty and must not be asked.
    std::future<int32_t> closing;
    if (isUnplugged)
        busy.Unplug();
    else
        closing = std::async(std::launch::async, vy_ExitCamera, camera);
    std::this_thread::sleep_for(50ms); // for the library to notice

    // Registered before the camera is unplugged, so that its return can't be missed.
    RegisteredEvent again(replugged, VY_EV_CONNECTED_AGAIN);
    other.Unplug();
    other.Replug();
    EXPECT_EQ(again.Take(kLongMs), 1u);
    EXPECT_EQ(vy_ExitCamera(OpenCamera(world.Plug({.sensorId = 7}))), 0);
    double exposure = 0;
    vy_Exposure(camera, VY_EXPOSURE_GET, &exposure, sizeof exposure); // whatever it answers

    if (isUnplugged) {
        // Registered well after the camera was unplugged and yet expected to count the removal: it
        // is announced only once the callback has returned.
        RegisteredEvent removed(camera, VY_EV_REMOVED), back(camera, VY_EV_CONNECTED_AGAIN);
        mayReturn = true;
        EXPECT_EQ(removed.Take(kLongMs), 1u);
        busy.Replug();
        EXPECT_EQ(back.Take(kLongMs), 1u);
        // mayReturn stays true, so from here a call only sets this flag again and leaves. Seeing
        // it set means that a new image arrived.
        isInside = false;
        EXPECT_TRUE(Eventually([&] { return isInside.load(); })) << "it sees the images again";
        EXPECT_EQ(vy_ExitCamera(camera), 0);
    } else {
        mayReturn = true;
        EXPECT_EQ(closing.get(), 0);
    }
    End();
}

TEST_F(OwnProcess, OtherCamerasComeAndGoWhileOneIsBusy)
{
    EXPECT_EXIT(UseOthersWhileOneIsBusy(true), testing::ExitedWithCode(0), "") << "unplugged";
    EXPECT_EXIT(UseOthersWhileOneIsBusy(false), testing::ExitedWithCode(0), "") << "being closed";
}

void ExitFor(bool focus)
{
    Begin();
    // Never destroyed, so the simulated cameras are still there while exit() ends the library.
    static sim::World& world = *new sim::World;
    const uint32_t camera = OpenLive(world.Plug(kWithLens));
    // A second live camera without a callback, so that exit() also meets a capture thread that is
    // in the middle of its work.
    OpenLive(world.Plug({.sensorId = 7}));
    // End() isn't reached on this path, so the exit code has to tell of failures itself. The
    // function runs in a thread of the library, which therefore has to end while one of its own
    // threads waits in exit().
    static const std::function<void()> end = [] { std::exit(testing::Test::HasFailure() ? 1 : 0); };
    if (focus)
        HearOfFocus(camera, end);
    else
        static const Callback callback(camera, end);
    // The main thread only waits here. If the callback never comes, the alarm ends the process.
    pause();
}

TEST_F(OwnProcess, EndsWhenACallbackCallsExit)
{
    EXPECT_EXIT(ExitFor(false), testing::ExitedWithCode(0), "") << "for an image";
    EXPECT_EXIT(ExitFor(true), testing::ExitedWithCode(0), "") << "for the focus";
}

void CountCamerasUntilASignal(std::chrono::milliseconds time)
{
    Begin();
    static sim::World& world = *new sim::World;
    world.Plug();
    // After the library's end: what else ends would wait for the lock of malloc if that was interrupted.
    std::atexit([] { _exit(0); });
    int32_t cameras = 0;
    // Has to follow the call of atexit: its functions run in reverse order, so what the library
    // registers when it starts runs before _exit(0).
    vy_GetNumberOfCameras(&cameras); // starts the library
    std::signal(SIGTERM, [](int) { std::exit(0); });
    // The signal goes to the counting thread itself. One sent to the process could be handled by
    // another thread and would interrupt nothing.
    std::thread([time, caller = pthread_self()] {
        std::this_thread::sleep_for(time);
        pthread_kill(caller, SIGTERM);
    }).detach();
    for (;;)
        vy_GetNumberOfCameras(&cameras);
}

TEST_F(OwnProcess, EndsWhenASignalThatInterruptsTheCountOfCamerasCallsExit)
{
    // Each delay has a process of its own and hits the loop at another point.
    for (const auto time : {5ms, 6ms, 7ms, 8ms, 9ms}) // wherever the call may be
        EXPECT_EXIT(CountCamerasUntilASignal(time), testing::ExitedWithCode(0), "");
}

// Whether the call comes to its end in a thread that is already cancelled.
bool FinishesCancelled(const std::function<void()>& call)
{
    struct Run
    {
        const std::function<void()>& call;
        bool hasReturned = false;
    } run{call};
    const auto start = [](void* argument) -> void* {
        Run& self = *static_cast<Run*>(argument);
        // Only marks the thread: with the default deferred type it ends at the next cancellation
        // point, such as a read or a wait. A call that doesn't hold this off would end there.
        pthread_cancel(pthread_self());
        self.call();
        self.hasReturned = true;
        // The thread must end here at the latest. If the call left cancellation disabled, nullptr
        // is returned instead.
        pthread_testcancel();
        return nullptr;
    };
    pthread_t thread;
    pthread_create(&thread, nullptr, start, &run);
    void* result = nullptr;
    pthread_join(thread, &result);
    // Without hasReturned the thread died inside the call, and with another result the call lost
    // the cancellation. Both have to be right.
    return run.hasReturned && result == PTHREAD_CANCELED;
}

template <class... Rest>
void CallWith(uint32_t camera, int32_t (*function)(uint32_t, Rest...))
{
    // Taken for functions whose first parameter is a uint32_t, as this template is the more
    // specialised one. The other arguments are zeros and null pointers: vy_FreezeVideo becomes
    // vy_FreezeVideo(camera, 0).
    function(camera, Rest{}...);
}

template <class... Arguments>
void CallWith(uint32_t, int32_t (*function)(Arguments...))
{
    // For functions that don't begin with a handle: vy_GetNumberOfCameras gets a null pointer.
    function(Arguments{}...);
}

void CallWith(uint32_t camera, int32_t (*function)(uint32_t, ...))
{
    // Variable arguments have no types to make zeros of, so only the handle is passed.
    function(camera);
}

void CancelInEveryCall()
{
    Begin();
    {
        const SettingsFolder folder; // a thread can end wherever it writes to a file
        folder.Write("machine.ini", "[Software\\Orx\\vyra\\Parameters]\nLogAPI = 1\nLogError = 1\n");
        std::filesystem::current_path(folder.Path());
        sim::World world;
        const uint32_t camera = OpenLive(world.Plug({.sensorId = 7}));
        // Left out below, because the functions that follow in the list still need the open
        // camera.
        const std::set<std::string> closing{"vy_ExitCamera", "vy_ExitBoard", "vy_ExitTorvil"};
// The included list names one function per FUNCTION(name), and each becomes a call in a cancelled
// thread. Only its return counts, not its code, as zeros and null pointers are often no valid
// arguments.
#define FUNCTION(name)                                                                                       \
    if (!closing.contains(#name)) {                                                                          \
        EXPECT_TRUE(FinishesCancelled([&] { CallWith(camera, name); })) << #name;                            \
    }
#include "functions.inc"
#undef FUNCTION

        uint32_t other = VY_BY_DEVICE | world.Plug({.sensorId = 8}).DeviceId();
        char* memory = nullptr;
        int32_t id = 0;
        VY_WAIT_EVENT event{VY_EV_NEW, 10, 0, 0};
        uint32_t off = 0;
        // Zeros may make a function return early, so these calls get real arguments. The order
        // matters: the handle, the memory and its id come from earlier calls, and the last one
        // closes the camera.
        const std::function<void()> calls[]{
            [&] { vy_InitCamera(&other, 0); },
            [&] { vy_AllocImageMem(other, 1600, 1200, 24, &memory, &id); },
            [&] { vy_SetImageMem(other, memory, id); },
            [&] { vy_FreezeVideo(other, VY_WAIT); },
            [&] { vy_SaveImageEx(other, "picture.png", VY_FILE_PNG, 0); },
            [&] { vy_InitImageQueue(other, 0); },
            [&] { vy_WaitForNextImage(other, 10, &memory, &id); },
            [&] { vy_Event(other, VY_EVENT_WAIT, &event, sizeof event); },
            [&] { vy_Configuration(VY_CONFIGURATION_SET_IDLE_STATES_OFF, &off, sizeof off); },
            [&] { vy_StopLiveVideo(other, VY_WAIT); },
            [&] { EXPECT_EQ(vy_ExitCamera(other), 0); },
        };
        // The difference of the addresses is the position in the array, 0 for the call that opens
        // the camera.
        for (const auto& call : calls)
            EXPECT_TRUE(FinishesCancelled(call)) << &call - calls;
        // Shows that saving did its work and didn't merely return.
        EXPECT_TRUE(std::filesystem::exists("picture.png"));
        EXPECT_EQ(vy_ExitCamera(camera), 0);
    }
    End();
}

// It gets its handle before it is set up.
TEST_F(CameraTest, NobodyUsesACameraThatACallbackIsStillOpening)
{
    handle = OpenLive(world.Plug({.sensorId = 7}));
    sim::Camera& second = world.Plug({.sensorId = 7});
    std::atomic<bool> isOpened = false;
    std::atomic<std::thread::id> otherThread;
    // A request from the other thread would mean that it got through to the half-open camera. It
    // is then held until the opening is over, which can't end if it needs what that thread has
    // locked.
    second.Answer(request::ExchangeMessage, [&](auto) {
        if (std::this_thread::get_id() == otherThread.load())
            Eventually([&] { return isOpened.load(); });
        return kStatusPending;
    });
    // Guesses the handle that the second camera will get, the next one after the first. The
    // expectation at the end confirms the guess.
    std::thread other([&, next = handle + 1] {
        otherThread = std::this_thread::get_id();
        while (!isOpened)
            vy_CameraStatus(next, VY_STATUS_TRIGGERS, VY_GET_STATUS);
    });
    uint32_t opened = 0;
    Callback callback(handle, [&] {
        if (isOpened)
            return;
        // Written before the atomic flag and read after it, so the main thread sees the new
        // handle.
        opened = OpenCamera(second);
        isOpened = true;
    });
    EXPECT_TRUE(Eventually([&] { return isOpened.load(); }));
    EXPECT_EQ(callback.Remove(), 0);
    other.join();
    EXPECT_EQ(opened, handle + 1);
    EXPECT_EQ(vy_ExitCamera(opened), 0);
}

TEST_F(OwnProcess, ACancelledThreadFinishesItsCall)
{
    EXPECT_EXIT(CancelInEveryCall(), testing::ExitedWithCode(0), "");
}

TEST_F(CameraTest, ImagesGoOnWhenACallbackCancelsItsThread)
{
    handle = OpenLive(world.Plug({.sensorId = 7}));
    std::atomic<int> calls = 0;
    Callback callback(handle, [&] {
        // Leaves a cancellation pending in the capture thread at each image. More than three calls
        // show that the thread outlives it.
        pthread_cancel(pthread_self());
        ++calls;
    });
    EXPECT_TRUE(Eventually([&] { return calls > 3; }));
    EXPECT_EQ(callback.Remove(), 0);
}

TEST_F(CameraTest, ChildProcessEndsAndLeavesTheCameraAlone)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "its search for leaks can't get locks that other threads held at the fork";
#endif
    handle = OpenLive(world.Plug({.sensorId = 7}));
    // The child has a copy of the library's memory but only the thread that called fork(). Its
    // exit must neither wait for the missing threads nor stop the camera that the parent still
    // uses.
    const pid_t child = fork();
    if (child == 0) {
        // A child doesn't inherit an alarm. If this one goes off, WIFEXITED is false.
        alarm(20);
        std::exit(0);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFEXITED(status)) << "signal " << WTERMSIG(status);
    RegisteredEvent images(handle, VY_EV_IMAGE);
    EXPECT_NE(images.Take(kLongMs), 0u);
}

TEST_F(CameraTest, RemovedCallbackHasReturnedAndMayUseTheCameraUntilThen)
{
    handle = OpenLive(world.Plug({.sensorId = 7}));
    std::atomic<bool> isInside = false, mayReturn = false, hasReturned = false;
    Callback callback(handle, [&] {
        isInside = true;
        Eventually([&] { return mayReturn.load(); });
        double exposure = 0;
        EXPECT_EQ(vy_Exposure(handle, VY_EXPOSURE_GET, &exposure, sizeof exposure), 0);
        // Closing from inside the callback would have to wait for the callback itself, so it is
        // refused.
        EXPECT_EQ(vy_ExitCamera(handle), VY_ERROR_ACCESS);
        hasReturned = true;
    });
    ASSERT_TRUE(Eventually([&] { return isInside.load(); }));
    auto removal = std::async(std::launch::async, [&] {
        const int32_t code = callback.Remove();
        EXPECT_TRUE(hasReturned);
        return code;
    });
    // The removal is still waiting, because the callback is held until mayReturn is set.
    EXPECT_EQ(removal.wait_for(50ms), std::future_status::timeout);
    mayReturn = true;
    EXPECT_EQ(removal.get(), 0);
}

TEST_F(CameraTest, ClosingEndsAWaitForImages)
{
    Open(world.Plug({.sensorId = 7}));
    PrepareSmallImages();
    auto waiting = WaitForTrigger(handle);
    // Closing before the capture has begun would not test the end of a wait.
    ASSERT_TRUE(Eventually([&] { return WasStarted(*camera); }));
    // The handle is taken out of the fixture before the thread starts, so nothing else here uses
    // it while it is being closed.
    auto closing = std::async(std::launch::async, vy_ExitCamera, std::exchange(handle, 0));
    EXPECT_EQ(closing.wait_for(10s), std::future_status::ready);
    camera->Trigger(); // or it would wait for ever
    EXPECT_EQ(closing.get(), 0);
    EXPECT_EQ(waiting.get(), VY_ERROR_TIMEOUT);
}

// They send a signal to each thread that has run their program's code, and wait for its answer.
TEST_F(CameraTest, GarbageCollectorsCanStopAThreadThatHasRunACallback)
{
    handle = OpenLive(world.Plug());
    std::promise<pthread_t> called;
    Callback callback(handle, [&, isFirst = true]() mutable {
        // A promise takes only one value and a second set_value() throws, so later images are
        // ignored.
        if (std::exchange(isFirst, false))
            called.set_value(pthread_self());
    });
    const pthread_t thread = called.get_future().get();
    // The thread has to be there and answer signals even when no images come.
    ASSERT_EQ(vy_StopLiveVideo(handle, VY_WAIT), 0);
    // Static, because a signal handler can't capture anything.
    static std::atomic<int> stopped;
    // A thread that blocks one of these signals would never run the handler, and a collector would
    // wait for it for ever.
    for (const int signal : {SIGPWR, SIGXCPU, SIGRTMIN, SIGRTMIN + 1}) {
        stopped = 0;
        std::signal(signal, [](int number) { stopped = number; });
        pthread_kill(thread, signal);
        ASSERT_TRUE(Eventually([&] { return stopped == signal; })) << signal;
    }
    EXPECT_EQ(callback.Remove(), 0);
}

struct ManagedEvent : CameraTest
{
    void Create(uint32_t manual = 0)
    {
        // A new event has to be enabled before it is used. A failed ASSERT leaves only this
        // function, not the test that called it.
        VY_NEW_EVENT create{event, manual, 0};
        ASSERT_EQ(vy_Event(handle, VY_EVENT_CREATE, &create, sizeof create), 0);
        ASSERT_EQ(Tell(VY_EVENT_ENABLE), 0);
    }
    int32_t Tell(uint32_t command) { return vy_Event(handle, command, &event, sizeof event); }
    int32_t Wait(uint32_t ms, uint32_t* count = nullptr) const
    {
        VY_WAIT_EVENT wait{event, ms, 0, 0};
        const int32_t code = vy_Event(handle, VY_EVENT_WAIT, &wait, sizeof wait);
        if (count)
            *count = wait.count;
        return code;
    }

    uint32_t event = VY_EV_IMAGE;
};

TEST_F(ManagedEvent, NeedsNoTurnOfTheCamera)
{
    Open(world.Plug({.sensorId = 7}));
    PrepareSmallImages();
    auto image = WaitForTrigger(handle);
    ASSERT_TRUE(Eventually([&] { return WasStarted(*camera); }));
    auto events = std::async(std::launch::async, [&] {
        Create();
        EXPECT_EQ(Wait(1), VY_ERROR_TIMEOUT);
        EXPECT_EQ(Tell(VY_EVENT_CLOSE), 0);
    });
    EXPECT_EQ(events.wait_for(20s), std::future_status::ready);
    // The image is still waiting for its trigger, so the event calls were done while another
    // thread was inside a call for the same camera.
    EXPECT_EQ(image.wait_for(0s), std::future_status::timeout);
    while (image.wait_for(100ms) != std::future_status::ready) // it may not be ready for the first
        camera->Trigger();
    EXPECT_EQ(image.get(), 0);
}

TEST_F(ManagedEvent, CountsWhatHasHappenedSinceItWasReset)
{
    Open(world.Plug({.sensorId = 7}));
    Create();
    uint32_t count = 0;
    // The reset discards the first of the two, so one is left to count.
    for (const uint32_t command : {VY_EVENT_SET, VY_EVENT_RESET, VY_EVENT_SET})
        ASSERT_EQ(Tell(command), 0);
    EXPECT_EQ(Wait(1, &count), 0);
    EXPECT_EQ(count, 1u);

    constexpr uint32_t kTimes = 20000;
    std::thread setter([&] {
        for (uint32_t i = 0; i < kTimes; ++i)
            Tell(VY_EVENT_SET);
    });
    // A wait may collect several at once: 5 and then 3 make a total of 8. If one got lost, the
    // last wait would time out, and a wake-up without anything to count is a failure too.
    for (uint32_t total = 0, emptyOnes = 0; total < kTimes; total += count) {
        ASSERT_EQ(Wait(kLongMs, &count), 0) << total;
        emptyOnes += count == 0;
        ASSERT_EQ(emptyOnes, 0u) << "after " << total;
    }
    setter.join();
}

TEST_F(ManagedEvent, WaitThatClosingEndsIsAborted)
{
    constexpr int32_t kBeganTooLate = VY_ERROR_PARAMETER; // on a busy machine: the event was gone already
    sim::Camera& plugged = world.Plug({.sensorId = 7});
    for (const bool closesCamera : {false, true}) {
        int32_t result = kBeganTooLate;
        const auto closeWhileWaiting = [&] {
            // Eventually() repeats the whole round when the wait began too late, so the round
            // opens the camera only if the last one closed it.
            if (handle == 0)
                Open(plugged);
            Create();
            auto wait = std::async(std::launch::async, [this] { return Wait(kLongMs); });
            EXPECT_EQ(wait.wait_for(50ms), std::future_status::timeout);
            EXPECT_EQ(closesCamera ? vy_ExitCamera(handle) : Tell(VY_EVENT_CLOSE), 0);
            result = wait.get();
            // The waiting thread reads this member too, so it is cleared only after that thread is
            // done.
            if (closesCamera)
                handle = 0;
            return result != kBeganTooLate;
        };
        EXPECT_TRUE(Eventually(closeWhileWaiting));
        EXPECT_EQ(result, VY_ERROR_ABORTED);
    }
}

}
